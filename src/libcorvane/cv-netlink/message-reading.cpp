// Finding and reading the attributes of a message that was received.
#include "basic/log/log.h"
#include "basic/net/ip-address.h"
#include "basic/net/link-address.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/message-attributes.h"
#include "libcorvane/cv-netlink/route-messages.h"

#include <algorithm>
#include <byteswap.h>
#include <string.h>

// Reads a received message by way of an index. Rewinding parses the top level and entering a
// container parses a nested one, and both note for each attribute type where that attribute lies
// in the message's bytes. The readers then look types up in the level that is open, the last one
// of the stack in m->containers, so what they find depends on the enter and exit calls made
// before. The typed readers test the policy first, then the payload's length, and then copy the
// value or point to it. Messages that aren't sealed are refused, and rewinding seals them.
#define check_may_read(m)                                                                                    \
    check_return(m, -EINVAL);                                                                                \
    check_return((m)->sealed, -EPERM)

int cv_netlink_message_get_max_attribute(cv_netlink_message *m, uint16_t *ret) {
    check_may_read(m);
    check_return(ret, -EINVAL);
    *ret = m->containers[m->n_containers].max_attribute;
    return 0;
}

// Returns the payload's length and points *ret_data into the message itself, so nothing is to be
// freed and the pointer lives no longer than the message. Offset 0 can stand for an absent
// attribute because parsing starts behind the message header. Both out parameters may be null,
// which makes it a test for presence.
int netlink_message_read_internal(cv_netlink_message *m, uint16_t type, void **ret_data,
                                  bool *ret_net_byteorder) {
    check_may_read(m);
    const NetlinkContainer &level = m->containers[m->n_containers];
    if (!level.attributes || type > level.max_attribute || level.attributes[type].offset == 0)
        return -ENODATA;
    auto *attribute = reinterpret_cast<rtattr *>(message_bytes(m) + level.attributes[type].offset);
    if (ret_data)
        *ret_data = attribute + 1;
    if (ret_net_byteorder)
        *ret_net_byteorder = level.attributes[type].net_byteorder;
    return static_cast<int>(attribute_length(*attribute));
}

// A payload that is too long is refused, not cut: 6 bytes with a size of 4 give -ENOBUFS, with a
// size of 8 they are copied and 6 is returned. The limit also holds when buffer is null.
int cv_netlink_message_read(cv_netlink_message *m, uint16_t type, size_t size, void *buffer) {
    void *data;
    const int length = TRY(netlink_message_read_internal(m, type, &data, nullptr));
    if (static_cast<size_t>(length) > size)
        return -ENOBUFS;
    if (buffer)
        memcpy_safe(buffer, data, static_cast<size_t>(length));
    return length;
}

// The caller owns the copy. Both *ret_size and the return value are the payload's length, without
// anything that the copy function appends, and they are set or returned only once copying has
// worked.
static int read_copy(cv_netlink_message *m, uint16_t type, size_t *ret_size, void **ret_data,
                     void *(*copy)(const void *, size_t)) {
    void *data;
    const int length = TRY(netlink_message_read_internal(m, type, &data, nullptr));
    if (ret_data)
        *ret_data = TRY_NEW(copy(data, static_cast<size_t>(length)));
    if (ret_size)
        *ret_size = static_cast<size_t>(length);
    return length;
}

int cv_netlink_message_read_data(cv_netlink_message *m, uint16_t type, size_t *ret_size, void **ret_data) {
    return read_copy(m, type, ret_size, ret_data, memdup);
}

int cv_netlink_message_read_data_suffix0(cv_netlink_message *m, uint16_t type, size_t *ret_size,
                                         void **ret_data) {
    return read_copy(m, type, ret_size, ret_data, memdup_suffix0);
}

// The payload's length; -EIO when it is shorter than it must be.
static int read_checked(cv_netlink_message *m, uint16_t type, NetlinkAttributeType wanted, size_t shortest,
                        void **ret_data, bool *ret_net_byteorder = nullptr) {
    check_may_read(m);
    // Comes before the lookup, so asking for the wrong type is an error even when the attribute is
    // absent.
    TRY(message_check_type(m, type, wanted));
    const int length = TRY(netlink_message_read_internal(m, type, ret_data, ret_net_byteorder));
    // Longer payloads pass: with shortest at 4, a length of 2 gives -EIO and a length of 8 is
    // returned as 8.
    return static_cast<size_t>(length) < shortest ? -EIO : length;
}

// Hands out a pointer into the message, so the terminating zero must lie within the payload, or
// callers would read on into the next attribute. The five bytes of "eth0" with its zero pass; the
// four letters alone, or an empty payload, give -EIO.
int cv_netlink_message_read_string(cv_netlink_message *m, uint16_t type, const char **ret) {
    void *data;
    const int length = TRY(read_checked(m, type, NETLINK_TYPE_STRING, 0, &data));
    if (!memchr(data, 0, static_cast<size_t>(length)))
        return -EIO;
    if (ret)
        *ret = static_cast<const char *>(data);
    return 0;
}

// Needs no terminator in the payload, as strndup stops at the length or at the first zero and adds
// its own. The caller frees the result.
int cv_netlink_message_read_string_strdup(cv_netlink_message *m, uint16_t type, char **ret) {
    void *data;
    const int length = TRY(read_checked(m, type, NETLINK_TYPE_STRING, 0, &data));
    if (ret)
        *ret = TRY_NEW(strndup(static_cast<const char *>(data), static_cast<size_t>(length)));
    return 0;
}

// Collects the strings of a container without entering it, so the open level stays as it is.
int cv_netlink_message_read_strv(cv_netlink_message *m, uint16_t container_type, uint16_t type, char ***ret) {
    check_may_read(m);
    check_return(ret, -EINVAL);
    TRY(message_check_type(m, container_type, NETLINK_TYPE_NESTED));
    // The policy is used without a null test, relying on the type check just before.
    const NetlinkPolicySet *set = message_policy_of(m, container_type)->set;
    const NetlinkPolicy *policy = set ? policy_set_get_policy(set, type) : nullptr;
    if (!policy)
        return -EOPNOTSUPP;
    if (policy->type != NETLINK_TYPE_STRING)
        return -EINVAL;

    void *data;
    const int length = TRY(netlink_message_read_internal(m, container_type, &data, nullptr));
    OwnedStrings texts;
    // The bytes are walked directly because the index keeps one attribute per type, while here the
    // same type may come many times. With two attributes of the wanted type and one of another,
    // the list gets two strings, in message order.
    for (const rtattr &attribute : AttributeRange(data, static_cast<size_t>(length)))
        if (attribute_type(attribute) == type)
            TRY(strv_take(InOut(texts),
                          OwnedString(strndup(static_cast<const char *>(attribute_data(attribute)),
                                              attribute_length(attribute)))));
    *ret = texts.release();
    return 0;
}

// Copies the first sizeof(Value) bytes, which asks nothing of the payload's alignment and ignores
// what follows. With ret null, type and length are still checked.
template <typename Value>
static int read_value(cv_netlink_message *m, uint16_t type, NetlinkAttributeType wanted, Value *ret,
                      bool *ret_net_byteorder = nullptr) {
    void *data;
    TRY(read_checked(m, type, wanted, sizeof(Value), &data, ret_net_byteorder));
    if (ret)
        memcpy(ret, data, sizeof(Value));
    return 0;
}

int cv_netlink_message_read_u8(cv_netlink_message *m, uint16_t type, uint8_t *ret) {
    return read_value(m, type, NETLINK_TYPE_U8, ret);
}
// The sender marks big-endian values with a flag on the attribute. On a little-endian host the
// bytes 01 BB load as 0xBB01, and the swap makes them 0x01BB, which is 443.
int cv_netlink_message_read_u16(cv_netlink_message *m, uint16_t type, uint16_t *ret) {
    bool swapped;
    TRY(read_value(m, type, NETLINK_TYPE_U16, ret, &swapped));
    if (ret && swapped)
        *ret = bswap_16(*ret);
    return 0;
}
int cv_netlink_message_read_u32(cv_netlink_message *m, uint16_t type, uint32_t *ret) {
    bool swapped;
    TRY(read_value(m, type, NETLINK_TYPE_U32, ret, &swapped));
    if (ret && swapped)
        *ret = bswap_32(*ret);
    return 0;
}
int cv_netlink_message_read_ether_addr(cv_netlink_message *m, uint16_t type, ether_addr *ret) {
    return read_value(m, type, NETLINK_TYPE_ETHER_ADDR, ret);
}
int cv_netlink_message_read_cache_info(cv_netlink_message *m, uint16_t type, ifa_cacheinfo *ret) {
    return read_value(m, type, NETLINK_TYPE_CACHE_INFO, ret);
}
int cv_netlink_message_read_in_addr(cv_netlink_message *m, uint16_t type, in_addr *ret) {
    return read_value(m, type, NETLINK_TYPE_IN_ADDR, ret);
}
// IPv4 and IPv6 addresses share one policy type, so only the length test tells them apart. Four
// bytes read as IPv6 give -EIO, but sixteen read as IPv4 would pass and yield the first four, so
// the caller has to know the family.
int cv_netlink_message_read_in6_addr(cv_netlink_message *m, uint16_t type, in6_addr *ret) {
    return read_value(m, type, NETLINK_TYPE_IN_ADDR, ret);
}
int netlink_message_read_in_addr_union(cv_netlink_message *m, uint16_t type, int family, in_addr_union *ret) {
    check_return(family == AF_INET || family == AF_INET6, -EINVAL);
    return family == AF_INET ? cv_netlink_message_read_in_addr(m, type, ret ? &ret->in : nullptr)
                             : cv_netlink_message_read_in6_addr(m, type, ret ? &ret->in6 : nullptr);
}

// The length of the address is that of the payload, since not all link layers use Ethernet's 6
// bytes; only an upper bound is enforced.
int netlink_message_read_hw_addr(cv_netlink_message *m, uint16_t type, hw_addr_data *ret) {
    void *data;
    const int length = TRY(read_checked(m, type, NETLINK_TYPE_ETHER_ADDR, 0, &data));
    if (static_cast<size_t>(length) > HW_ADDR_MAX_SIZE)
        return -EIO;
    if (ret)
        hw_addr_set(ret, data, static_cast<size_t>(length));
    return 0;
}

// A flag has no value, its presence is the answer: absent gives 0, present gives 1 whatever its
// length, and other errors, such as a type mismatch, are passed on.
int cv_netlink_message_has_flag(cv_netlink_message *m, uint16_t type) {
    const int r = read_checked(m, type, NETLINK_TYPE_FLAG, 0, nullptr);
    return r == -ENODATA ? 0 : r < 0 ? r : 1;
}

// Builds the index of one level in two passes, the first to size the table and the second to fill
// it. Types 1 and 3 give four slots, with 0 and 2 left at offset 0, and a max_attribute of 3. Of
// repeated attributes the last one wins.
static int netlink_container_parse(cv_netlink_message *m, NetlinkContainer *level, const void *data,
                                   size_t length) {
    const AttributeRange range(data, length);
    size_t count = 0; // the highest type and one
    for (const rtattr &attribute : range)
        count = std::max<size_t>(count, attribute_type(attribute) + 1u);
    OwnedBlock<NetlinkAttribute> attributes;
    if (count > 0)
        attributes.reset(TRY_NEW(allocate_zeroed<NetlinkAttribute>(count)));
    for (const rtattr &attribute : range) {
        const uint16_t type = attribute_type(attribute);
        if (attributes[type].offset != 0)
            log_debug("cv-netlink: message parse - overwriting repeated attribute");
        // Counted from the start of the message and not of the container, so that one lookup
        // serves levels of any depth.
        attributes[type] = {
            .offset = static_cast<uint32_t>(reinterpret_cast<const uint8_t *>(&attribute) - message_bytes(m)),
            .nested = (attribute.rta_type & NLA_F_NESTED) != 0,
            .net_byteorder = (attribute.rta_type & NLA_F_NET_BYTEORDER) != 0,
        };
    }
    // The old table goes only now that nothing can fail any more; an error above leaves the level
    // as it was.
    free(level->attributes);
    level->attributes = attributes.release();
    // An empty level and one with only type 0 both get 0 here; the null table tells them apart.
    level->max_attribute = static_cast<uint16_t>(count > 0 ? count - 1 : 0);
    return 0;
}

static int enter_level(cv_netlink_message *m, uint16_t type, size_t header_size,
                       const NetlinkPolicySet *set) {
    void *data;
    const size_t length = static_cast<size_t>(TRY(netlink_message_read_internal(m, type, &data, nullptr)));
    // Skips a fixed header in front of the nested attributes, with its padding: a header of 6
    // bytes takes 8. If the payload has only 4, all 4 are skipped and the level is empty.
    const size_t skipped = RTA_ALIGN(header_size) < length ? RTA_ALIGN(header_size) : length;
    TRY(message_add_level(m));
    NetlinkContainer *level = &m->containers[m->n_containers + 1];
    TRY(netlink_container_parse(m, level, static_cast<uint8_t *>(data) + skipped, length - skipped));
    level->policy_set = set;
    // Raised last, so that after a failure the caller still stands on the level it came from.
    m->n_containers++;
    return 0;
}

// What the container holds, which another attribute or the message's address family may decide.
static int choose_contents(cv_netlink_message *m, const NetlinkPolicy *policy, const NetlinkPolicySet **ret) {
    switch (policy->type) {
    case NETLINK_TYPE_NESTED:
        *ret = policy->set;
        break;
    case NETLINK_TYPE_NESTED_UNION_BY_STRING: {
        const char *key;
        // The key is a sibling of the container, so it must be read while the outer level is still
        // open. For an nftables expression it is the name: "cmp" selects the attributes of cmp.
        TRY(cv_netlink_message_read_string(m, policy_set_union_get_match_attribute(policy->choices), &key));
        *ret = policy_set_union_get_policy_set_by_string(policy->choices, key);
        break;
    }
    case NETLINK_TYPE_NESTED_UNION_BY_FAMILY: {
        int family;
        TRY(cv_rtnl_message_get_family(m, &family));
        *ret = policy_set_union_get_policy_set_by_family(policy->choices, family);
        break;
    }
    default:
        return -EINVAL;
    }
    return *ret ? 0 : -EOPNOTSUPP;
}

int cv_netlink_message_enter_container(cv_netlink_message *m, uint16_t type) {
    check_may_read(m);
    // The new level takes the slot after the current one, so the last slot that can be entered is
    // NETLINK_CONTAINER_DEPTH - 1.
    check_return(m->n_containers < NETLINK_CONTAINER_DEPTH - 1, -EINVAL);
    const NetlinkPolicy *policy = message_policy_of(m, type);
    if (!policy)
        return -EOPNOTSUPP;
    const NetlinkPolicySet *set;
    TRY(choose_contents(m, policy, &set));
    return enter_level(m, type, policy->size, set);
}

// Consults no policy for the type, which in an array may be a mere index. The new level inherits
// the policy set of the current one, so that set has to describe what an element holds.
int cv_netlink_message_enter_array(cv_netlink_message *m, uint16_t type) {
    check_may_read(m);
    check_return(m->n_containers < NETLINK_CONTAINER_DEPTH - 1, -EINVAL);
    return enter_level(m, type, 0, m->containers[m->n_containers].policy_set);
}

// Needs an open nested level. Clearing the slot matters, because the next parse into it frees
// whatever table it finds there.
static void leave_level(cv_netlink_message *m) {
    NetlinkContainer *level = &m->containers[m->n_containers--];
    free(level->attributes);
    *level = {};
}

int cv_netlink_message_exit_container(cv_netlink_message *m) {
    check_may_read(m);
    check_return(m->n_containers > 0, -EINVAL);
    leave_level(m);
    return 0;
}

// Where the attributes begin. The kernel's refusals repeat the request, whole or only its header, before they
// say more.
static size_t attributes_offset(const cv_netlink_message *m, size_t header_size) {
    const nlmsghdr *header = m->header;
    if (header->nlmsg_type != NLMSG_ERROR)
        return NLMSG_SPACE(header_size);
    // Nothing to parse: an offset equal to the length makes the caller skip parsing.
    if (!(header->nlmsg_flags & NLM_F_ACK_TLVS) || header->nlmsg_len < NLMSG_LENGTH(sizeof(nlmsgerr)))
        return header->nlmsg_len;
    if (header->nlmsg_flags & NLM_F_CAPPED)
        return NLMSG_LENGTH(sizeof(nlmsgerr));
    // With the whole request repeated, its padded length counts: a request of 45 bytes puts the
    // attributes at 16 + 4 + 48 = 68. A capped one has them at 16 + 20 = 36.
    const size_t request = static_cast<const nlmsgerr *>(NLMSG_DATA(header))->msg.nlmsg_len;
    return NLMSG_LENGTH(sizeof(int)) + NLMSG_ALIGN(request);
}

// Returns to the top level and parses it if it has no table yet. After that nl may be null, except
// for a message without attributes, whose table stays null and which takes the long way each time.
int cv_netlink_message_rewind(cv_netlink_message *m, cv_netlink *nl) {
    check_return(m, -EINVAL);
    m->sealed = true;
    while (m->n_containers > 0)
        leave_level(m);
    NetlinkContainer *top = &m->containers[0];
    if (top->attributes)
        return 0;

    check_return(nl, -EINVAL);
    size_t header_size;
    TRY(netlink_get_policy_set_and_header_size(nl, m->header->nlmsg_type, &top->policy_set, &header_size));
    const size_t offset = attributes_offset(m, header_size), length = m->header->nlmsg_len;
    return offset < length ? netlink_container_parse(m, top, message_bytes(m) + offset, length - offset) : 0;
}
