/*
 * Makes netlink messages, shares them by counting references, and reads or changes their headers.
 * message_new() finds the layout for a type, and message_new_full() allocates the header and the
 * outermost attribute level from it. containers is a stack of nested levels, with n_containers as
 * the index of the innermost. The parts of a long answer are linked through next, and each part
 * owns the one after it.
 */
#include "libcorvane/cv-netlink/netlink-message.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/message-attributes.h"
#include "libcorvane/cv-netlink/netlink-object.h"
#include "libcorvane/cv-netlink/netlink-policy.h"

#include <linux/rtnetlink.h>

// Leaves header null; the caller has to supply it.
int message_new_empty(cv_netlink *nl, cv_netlink_message **ret) {
    check(nl && ret);
    OwnedNetlinkMessage m(TRY_NEW(allocate_zeroed<cv_netlink_message>()));
    m->n_ref = 1;
    m->protocol = nl->protocol;
    m->containers = TRY_NEW(allocate_zeroed<NetlinkContainer>());
    *ret = m.release();
    return 0;
}

// Makes room for one level below the current one and clears it, but leaves n_containers for the
// caller to raise. At level 0 the array grows to 2 entries and entry 1 is cleared.
int message_add_level(cv_netlink_message *m) {
    TRY_NEW(greedy_realloc(m->containers, m->n_containers + 2));
    m->containers[m->n_containers + 1] = {};
    return 0;
}

int message_new_full(cv_netlink *nl, uint16_t type, const NetlinkPolicySet *policy_set, size_t header_size,
                     cv_netlink_message **ret) {
    check(policy_set);
    OwnedNetlinkMessage m;
    TRY(message_new_empty(nl, Out(m)));
    // Padded to 4 bytes, so that the attributes start aligned: a header_size of 5 gives 16 + 8 =
    // 24.
    const size_t size = NLMSG_SPACE(header_size);
    m->header = reinterpret_cast<nlmsghdr *>(TRY_NEW(allocate_zeroed<uint8_t>(size)));
    m->header->nlmsg_len = static_cast<uint32_t>(size);
    m->header->nlmsg_type = type;
    m->header->nlmsg_flags = NLM_F_REQUEST | NLM_F_ACK;
    m->containers[0].policy_set = policy_set;
    *ret = m.release();
    return 0;
}

// A type without a policy set can't be built and gives -EOPNOTSUPP.
int message_new(cv_netlink *nl, cv_netlink_message **ret, uint16_t type) {
    check_return(nl, -EINVAL);
    const NetlinkPolicySet *policy_set;
    size_t header_size;
    TRY(netlink_get_policy_set_and_header_size(nl, type, &policy_set, &header_size));
    return policy_set ? message_new_full(nl, type, policy_set, header_size, ret) : -EOPNOTSUPP;
}

// To a reader this looks like the kernel's own answer to the request with this serial. error is a
// negative errno or 0.
int message_new_synthetic_error(cv_netlink *nl, int error, uint32_t serial, cv_netlink_message **ret) {
    check(error <= 0);
    TRY(message_new(nl, ret, NLMSG_ERROR));
    (*ret)->header->nlmsg_seq = serial;
    static_cast<nlmsgerr *>(NLMSG_DATA((*ret)->header))->error = error;
    message_seal(*ret);
    return 0;
}

// Only sets the mark; the sending functions refuse a message that has it.
void message_seal(cv_netlink_message *m) {
    check(m);
    m->sealed = true;
}

cv_netlink_message *cv_netlink_message_ref(cv_netlink_message *m) {
    if (m)
        m->n_ref++;
    return m;
}

cv_netlink_message *cv_netlink_message_unref(cv_netlink_message *m) {
    // The answer to a dump has thousands of parts: one after the other, not one inside the other.
    while (m && --m->n_ref == 0) {
        // Read before m is freed. The loop ends at a part that somebody else still holds.
        cv_netlink_message *next = m->next;
        // Levels run from 0 to n_containers inclusive. containers is null if message_new_empty()
        // failed halfway.
        for (unsigned i = 0; m->containers && i <= m->n_containers; i++)
            free(m->containers[i].attributes);
        free(m->containers);
        free(m->header);
        free(m);
        m = next;
    }
    return nullptr;
}

// The array must end with a null pointer, and it isn't freed itself.
void netlink_message_unref_manyp(cv_netlink_message ***messages) {
    check(messages);
    for (cv_netlink_message **m = *messages; m && *m; m++)
        *m = cv_netlink_message_unref(*m);
}

int cv_netlink_message_get_type(cv_netlink_message *m, uint16_t *ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    *ret = m->header->nlmsg_type;
    return 0;
}

// Replaces all flags, NLM_F_REQUEST and NLM_F_ACK included, so the caller names those it still
// wants.
int cv_netlink_message_set_flags(cv_netlink_message *m, uint16_t flags) {
    check_return(m, -EINVAL);
    check_return(flags != 0, -EINVAL);
    m->header->nlmsg_flags = flags;
    return 0;
}

int cv_netlink_message_set_request_dump(cv_netlink_message *m, int dump) {
    check_return(m, -EINVAL);
    check_return(m->protocol != NETLINK_ROUTE ||
                     IN_SET(m->header->nlmsg_type, RTM_GETLINK, RTM_GETLINKPROP, RTM_GETADDR, RTM_GETROUTE,
                            RTM_GETNEIGH, RTM_GETRULE, RTM_GETADDRLABEL, RTM_GETNEXTHOP, RTM_GETQDISC,
                            RTM_GETTCLASS),
                 -EINVAL);
    // NLM_F_DUMP is two bits, and both are cleared first: the flags 0x005 of a new message become
    // 0x305 with dump and stay 0x005 without.
    const unsigned others = m->header->nlmsg_flags & ~unsigned(NLM_F_DUMP);
    m->header->nlmsg_flags = static_cast<uint16_t>(others | flag_if<unsigned>(dump, NLM_F_DUMP));
    return 0;
}

int cv_netlink_message_is_broadcast(cv_netlink_message *m) {
    check_return(m, -EINVAL);
    return m->multicast_group != 0;
}

// True for an acknowledgement too, which is an NLMSG_ERROR with error 0;
// cv_netlink_message_get_errno() tells them apart.
int cv_netlink_message_is_error(cv_netlink_message *m) {
    check_return(m, -EINVAL);
    return m->header->nlmsg_type == NLMSG_ERROR;
}

int cv_netlink_message_get_errno(cv_netlink_message *m) {
    check_return(m, -EINVAL);
    return m->header->nlmsg_type == NLMSG_ERROR ? static_cast<nlmsgerr *>(NLMSG_DATA(m->header))->error : 0;
}

// The part stays owned by m; a caller who keeps it longer takes a reference.
cv_netlink_message *cv_netlink_message_next(cv_netlink_message *m) {
    check_return(m, nullptr);
    return m->next;
}
