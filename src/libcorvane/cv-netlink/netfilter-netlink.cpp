/*
 * Builds nftables requests as netlink messages and sends them to the kernel as one batch. The
 * constructors go through cv_nfnl_message_new(), which lays down the netfilter header, and then
 * append attributes; the caller owns the finished message. send_batch() puts the messages between
 * a begin and an end message, gives each a serial and writes them with a single writev().
 * cv_nfnl_send_batch() leaves the answers to the caller, while cv_nfnl_call_batch() collects them
 * by serial. A message that was sent is sealed and is refused in another batch.
 */
#include "libcorvane/cv-netlink/netfilter-netlink.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/netlink-object.h"

#include <arpa/inet.h>
#include <sys/uio.h>

#include <linux/netfilter.h>
#include <linux/netfilter/nf_tables.h>
#include <linux/netfilter/nfnetlink.h>

int cv_nfnl_socket_open(cv_netlink **ret) { return netlink_open_family(ret, NETLINK_NETFILTER); }

// The payload of m must begin with an nfgenmsg, so this is only for netfilter messages.
static nfgenmsg *netfilter_header(const cv_netlink_message *m) {
    return static_cast<nfgenmsg *>(NLMSG_DATA(m->header));
}

// message_new() already asks for an acknowledgement, and the flags given here are added to that.
// On a failure *ret is left alone, as the message is handed over only at the end.
int cv_nfnl_message_new(cv_netlink *nl, cv_netlink_message **ret, int nfproto, uint16_t subsystem,
                        uint16_t message_type, uint16_t flags) {
    check_return(nl, -EINVAL);
    check_return(ret, -EINVAL);
    check_return(IN_SET(nfproto, NFPROTO_UNSPEC, NFPROTO_INET, NFPROTO_IPV4, NFPROTO_ARP, NFPROTO_NETDEV,
                        NFPROTO_BRIDGE, NFPROTO_IPV6),
                 -EINVAL);
    // Both share the 16 bits of the netlink type, so each must fit in 8: subsystem 10 with message
    // type 3 gives 0x0a03.
    check_return(subsystem <= UINT8_MAX && message_type <= UINT8_MAX, -EINVAL);
    OwnedNetlinkMessage m;
    TRY(message_new(nl, Out(m), static_cast<uint16_t>(subsystem << 8 | message_type)));
    m->header->nlmsg_flags |= flags;
    *netfilter_header(m.get()) = {static_cast<uint8_t>(nfproto), NFNETLINK_V0, 0};
    *ret = m.release();
    return 0;
}

int nfnl_message_get_subsys(cv_netlink_message *m, uint8_t *ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    *ret = NFNL_SUBSYS_ID(m->header->nlmsg_type);
    return 0;
}

// The type of a begin or end message has NFNL_SUBSYS_NONE in its high byte. The subsystem that the
// batch is for travels in res_id instead, in network byte order.
int nfnl_message_new_batch(cv_netlink *nl, cv_netlink_message **ret, uint8_t subsystem,
                           uint16_t message_type) {
    check_return(IN_SET(message_type, NFNL_MSG_BATCH_BEGIN, NFNL_MSG_BATCH_END), -EINVAL);
    TRY(cv_nfnl_message_new(nl, ret, NFPROTO_UNSPEC, NFNL_SUBSYS_NONE, message_type, 0));
    netfilter_header(*ret)->res_id = htons(subsystem);
    return 0;
}

// The first or last message of a batch. Newer kernels acknowledge it when asked to; nobody would take that
// off the queue.
static int new_bracket(cv_netlink *nl, uint8_t subsystem, uint16_t message_type, cv_netlink_message **ret) {
    TRY(nfnl_message_new_batch(nl, ret, subsystem, message_type));
    // Replaces all flags, so the NLM_F_ACK that message_new() set is gone.
    return cv_netlink_message_set_flags(*ret, NLM_F_REQUEST);
}

// The checks on the messages come before the first is sealed, so a batch that they refuse can be
// corrected and sent again. After a failed writev() the messages stay sealed.
static int send_batch(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint32_t *ret_first,
                      uint32_t **ret_serials) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    check_return(messages && count > 0, -EINVAL);
    uint8_t subsystem;
    TRY(nfnl_message_get_subsys(messages[0], &subsystem));
    for (size_t i = 0; i < count; i++) {
        check_return(!messages[i]->sealed, -EPERM);
        // The begin message names one subsystem for the batch, that of messages[0], so the others
        // must have it too.
        check_return(NFNL_SUBSYS_ID(messages[i]->header->nlmsg_type) == subsystem, -EINVAL);
    }

    OwnedNetlinkMessage begin, end;
    TRY(new_bracket(nl, subsystem, NFNL_MSG_BATCH_BEGIN, Out(begin)));
    TRY(new_bracket(nl, subsystem, NFNL_MSG_BATCH_END, Out(end)));
    // With a count of 3 there are 5 entries: begin at 0, the messages at 1 to 3 and end at 4. The
    // array only borrows them.
    const OwnedBlock<cv_netlink_message *> all(TRY_NEW(allocate<cv_netlink_message *>(count + 2)));
    all[0] = begin.get();
    all[count + 1] = end.get();
    for (size_t i = 0; i < count; i++)
        all[i + 1] = messages[i];

    const OwnedBlock<iovec> parts(TRY_NEW(allocate<iovec>(count + 2)));
    OwnedBlock<uint32_t> serials(TRY_NEW(allocate<uint32_t>(count)));
    // begin is sealed in the first round, so its serial is known when later rounds copy the low 16
    // bits of it into res_id.
    for (size_t i = 0; i < count + 2; i++) {
        nlmsghdr *header = all[i]->header;
        netlink_seal_message(nl, all[i]);
        parts[i] = {header, header->nlmsg_len};
        // serials has no entries for begin and end, hence the shift by one: all[1] fills
        // serials[0].
        if (i >= 1 && i <= count) {
            serials[i - 1] = header->nlmsg_seq;
            netfilter_header(all[i])->res_id = htons(static_cast<uint16_t>(begin->header->nlmsg_seq));
        }
    }
    // One writev() makes one datagram, so the kernel gets the batch as a whole.
    if (writev(nl->fd, parts.get(), static_cast<int>(count + 2)) < 0)
        return -errno;
    *ret_first = begin->header->nlmsg_seq;
    if (ret_serials)
        *ret_serials = serials.release();
    return 0;
}

// The array in *ret_serials becomes the caller's and is in the order of the messages. The serial
// of the begin message isn't passed on.
int cv_nfnl_send_batch(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint32_t **ret_serials) {
    uint32_t first;
    return send_batch(nl, messages, count, &first, ret_serials);
}

// Sends the batch, moves what the socket holds into the queue and then takes out the answer to
// each message by its serial. The time-out holds for each message by itself, not for the batch as
// a whole. The first error met is the result.
int cv_nfnl_call_batch(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint64_t timeout_usec,
                       cv_netlink_message ***ret_replies) {
    uint32_t first;
    OwnedBlock<uint32_t> serials;
    OwnedBlock<cv_netlink_message *> replies(TRY_NEW(allocate_zeroed<cv_netlink_message *>(count)));
    TRY(send_batch(nl, messages, count, &first, Out(serials)));

    // What stops the whole batch is answered to its first message, and maybe only there. All answers have
    // come by now.
    while (TRY(socket_read_message(nl)) > 0)
        ;
    int result = 0;
    // No acknowledgement was asked of the begin message, so an error answered to it concerns the
    // batch as a whole and comes before those of single messages.
    if (hashmap_contains(nl->received_by_serial, serial_key(first))) {
        result = cv_netlink_read(nl, first, 1, nullptr);
        // The other answers may never come, so they are hardly waited for. It is 1 because 0 would
        // mean the default time-out.
        timeout_usec = 1;
    }
    // Goes on after an error, so that answers to the later messages don't stay behind in the
    // queue.
    for (size_t i = 0; i < count; i++) {
        const int r = cv_netlink_read(nl, serials[i], timeout_usec, &replies[i]);
        result = result == 0 && r < 0 ? r : result;
    }
    if (result == 0 && ret_replies) {
        *ret_replies = replies.release();
        return 0;
    }
    // Reached on an error and also when the caller wants no replies. Entries without a reply are
    // still null from allocate_zeroed().
    for (size_t i = 0; i < count; i++)
        cv_netlink_message_unref(replies[i]);
    return result;
}

// NLM_F_EXCL makes the kernel refuse a table that exists already; the other constructors here
// don't set it.
int cv_nfnl_nft_message_new_table(cv_netlink *nl, cv_netlink_message **ret, int nfproto, const char *table) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_message_new(nl, Out(m), nfproto, NFNL_SUBSYS_NFTABLES, NFT_MSG_NEWTABLE,
                            NLM_F_CREATE | NLM_F_EXCL));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_TABLE_NAME, table));
    *ret = m.release();
    return 0;
}

// Hook number and priority belong inside the nested NFTA_CHAIN_HOOK, so the container is closed
// before the message is handed over. nftables takes these integers in network byte order.
int cv_nfnl_nft_message_new_basechain(cv_netlink *nl, cv_netlink_message **ret, int nfproto,
                                      const char *table, const char *chain, const char *type, uint8_t hook,
                                      int priority) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_message_new(nl, Out(m), nfproto, NFNL_SUBSYS_NFTABLES, NFT_MSG_NEWCHAIN, NLM_F_CREATE));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_CHAIN_TABLE, table));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_CHAIN_NAME, chain));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_CHAIN_TYPE, type));
    TRY(cv_netlink_message_open_container(m.get(), NFTA_CHAIN_HOOK));
    TRY(cv_netlink_message_append_u32(m.get(), NFTA_HOOK_HOOKNUM, htonl(hook)));
    // A negative priority goes out in two's complement: -100 is sent as 0xffffff9c.
    TRY(cv_netlink_message_append_u32(m.get(), NFTA_HOOK_PRIORITY, htonl(static_cast<uint32_t>(priority))));
    TRY(cv_netlink_message_close_container(m.get()));
    *ret = m.release();
    return 0;
}

// Gives only the place of the rule; its expressions are still to be appended. Without NLM_F_APPEND
// the kernel puts a new rule at the head of the chain, so of two rules sent in turn the second is
// tried first.
int cv_nfnl_nft_message_new_rule(cv_netlink *nl, cv_netlink_message **ret, int nfproto, const char *table,
                                 const char *chain) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_message_new(nl, Out(m), nfproto, NFNL_SUBSYS_NFTABLES, NFT_MSG_NEWRULE, NLM_F_CREATE));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_RULE_TABLE, table));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_RULE_CHAIN, chain));
    *ret = m.release();
    return 0;
}

int cv_nfnl_nft_message_new_set(cv_netlink *nl, cv_netlink_message **ret, int nfproto, const char *table,
                                const char *set_name, uint32_t set_id, uint32_t key_length) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_message_new(nl, Out(m), nfproto, NFNL_SUBSYS_NFTABLES, NFT_MSG_NEWSET, NLM_F_CREATE));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_SET_TABLE, table));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_SET_NAME, set_name));
    // Shifted by one, so that a set_id of 0 is sent as 1.
    TRY(cv_netlink_message_append_u32(m.get(), NFTA_SET_ID, set_id + 1)); // only compared within the batch
    TRY(cv_netlink_message_append_u32(m.get(), NFTA_SET_KEY_LEN, htonl(key_length)));
    *ret = m.release();
    return 0;
}

// Names only the set; the elements are added with cv_nfnl_nft_message_append_setelem(). With add 0
// it is a deletion, which has nothing to create and goes without NLM_F_CREATE.
int cv_nfnl_nft_message_new_setelems(cv_netlink *nl, cv_netlink_message **ret, int add, int nfproto,
                                     const char *table, const char *set_name) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_message_new(nl, Out(m), nfproto, NFNL_SUBSYS_NFTABLES,
                            add ? NFT_MSG_NEWSETELEM : NFT_MSG_DELSETELEM, add ? NLM_F_CREATE : 0));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_SET_ELEM_LIST_TABLE, table));
    TRY(cv_netlink_message_append_string(m.get(), NFTA_SET_ELEM_LIST_SET, set_name));
    *ret = m.release();
    return 0;
}

// Fills the element that the caller has opened and closes it as the last step. Null data and flags
// of 0 leave their attributes out.
static int append_element(cv_netlink_message *m, const void *key, size_t key_length, const void *data,
                          size_t data_length, uint32_t flags) {
    TRY(cv_netlink_message_append_container_data(m, NFTA_SET_ELEM_KEY, NFTA_DATA_VALUE, key, key_length));
    if (data)
        TRY(cv_netlink_message_append_container_data(m, NFTA_SET_ELEM_DATA, NFTA_DATA_VALUE, data,
                                                     data_length));
    if (flags != 0)
        TRY(cv_netlink_message_append_u32(m, NFTA_SET_ELEM_FLAGS, htonl(flags)));
    return cv_netlink_message_close_container(m);
}

// An element that fails halfway is taken out again, so that no half-built one stays in the
// message.
int cv_nfnl_nft_message_append_setelem(cv_netlink_message *m, uint32_t index, const void *key,
                                       size_t key_length, const void *data, size_t data_length,
                                       uint32_t flags) {
    check_return(m, -EINVAL);
    check_return(key && key_length > 0, -EINVAL);
    check_return((index & ~unsigned(NLA_TYPE_MASK)) == 0, -EINVAL);
    TRY(cv_netlink_message_open_array(m, static_cast<uint16_t>(index)));
    // Taken after the element is opened: levels above this one on a failure were opened by
    // append_element() and must be closed before the element can be cancelled.
    const unsigned level = m->n_containers;
    const int r = append_element(m, key, key_length, data, data_length, flags);
    if (r < 0) {
        while (m->n_containers > level) // the key or the data may be what didn't fit
            (void) cv_netlink_message_close_container(m);
        (void) cv_netlink_message_cancel_array(m);
    }
    return r;
}
