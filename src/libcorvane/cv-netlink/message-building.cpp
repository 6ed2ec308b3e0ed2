// Appending attributes and containers to a message that isn't sent yet.
#include "basic/net/ip-address.h"
#include "basic/net/link-address.h"
#include "basic/net/socket-address.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/message-attributes.h"
#include "libcorvane/cv-netlink/route-messages.h"

#include <algorithm>
#include <string.h>

constexpr size_t MESSAGE_SIZE_MAX = 8192;

static rtattr *container_attribute(cv_netlink_message *m, unsigned level) {
    return reinterpret_cast<rtattr *>(message_bytes(m) + m->containers[level].offset);
}

// Without data the payload is zero. The position of the new attribute.
static int add_rtattr(cv_netlink_message *m, uint16_t type, const void *data, size_t length) {
    check(!m->sealed && m->header);
    check(!data || length > 0);
    const size_t offset = m->header->nlmsg_len;
    check(offset == NLMSG_ALIGN(offset));
    const size_t limit = std::min(page_size(), MESSAGE_SIZE_MAX);
    if (length > limit || offset + RTA_SPACE(length) > limit)
        return -ENOBUFS;

    void *message = m->header;
    TRY_NEW(greedy_realloc(&message, offset + RTA_SPACE(length), 1));
    m->header = static_cast<nlmsghdr *>(message);
    auto *attribute = reinterpret_cast<rtattr *>(message_bytes(m) + offset);
    *attribute = {static_cast<uint16_t>(RTA_LENGTH(length)), type};
    uint8_t *payload = reinterpret_cast<uint8_t *>(attribute + 1);
    if (data)
        memcpy(payload, data, length);
    const size_t filled = data ? length : 0;
    memset(payload + filled, 0, RTA_ALIGN(length) - filled);

    for (unsigned i = 0; i < m->n_containers; i++)
        container_attribute(m, i)->rta_len += RTA_SPACE(length);
    m->header->nlmsg_len += RTA_SPACE(length);
    return static_cast<int>(offset);
}

static int append_checked(cv_netlink_message *m, uint16_t type, NetlinkAttributeType wanted, const void *data,
                          size_t length) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    TRY(message_check_type(m, type, wanted));
    TRY(add_rtattr(m, type, data, length));
    return 0;
}

int cv_netlink_message_append_string(cv_netlink_message *m, uint16_t type, const char *text) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(text, -EINVAL);
    TRY(message_check_type(m, type, NETLINK_TYPE_STRING));
    const size_t longest = message_policy_of(m, type)->size, length = strlen(text);
    if (longest > 0 && length > longest)
        return -EINVAL;
    TRY(add_rtattr(m, type, text, length + 1));
    return 0;
}

int cv_netlink_message_append_strv(cv_netlink_message *m, uint16_t type, const char *const *texts) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    TRY(message_check_type(m, type, NETLINK_TYPE_STRING));
    for (const char *text : each_string(texts))
        TRY(cv_netlink_message_append_string(m, type, text));
    return 0;
}

int cv_netlink_message_append_flag(cv_netlink_message *m, uint16_t type) {
    return append_checked(m, type, NETLINK_TYPE_FLAG, nullptr, 0);
}
int cv_netlink_message_append_u8(cv_netlink_message *m, uint16_t type, uint8_t value) {
    return append_checked(m, type, NETLINK_TYPE_U8, &value, sizeof value);
}
int cv_netlink_message_append_u16(cv_netlink_message *m, uint16_t type, uint16_t value) {
    return append_checked(m, type, NETLINK_TYPE_U16, &value, sizeof value);
}
int cv_netlink_message_append_u32(cv_netlink_message *m, uint16_t type, uint32_t value) {
    return append_checked(m, type, NETLINK_TYPE_U32, &value, sizeof value);
}
int cv_netlink_message_append_u64(cv_netlink_message *m, uint16_t type, uint64_t value) {
    return append_checked(m, type, NETLINK_TYPE_U64, &value, sizeof value);
}
int cv_netlink_message_append_s8(cv_netlink_message *m, uint16_t type, int8_t value) {
    return append_checked(m, type, NETLINK_TYPE_S8, &value, sizeof value);
}
int cv_netlink_message_append_s16(cv_netlink_message *m, uint16_t type, int16_t value) {
    return append_checked(m, type, NETLINK_TYPE_S16, &value, sizeof value);
}
int cv_netlink_message_append_s32(cv_netlink_message *m, uint16_t type, int32_t value) {
    return append_checked(m, type, NETLINK_TYPE_S32, &value, sizeof value);
}
int cv_netlink_message_append_s64(cv_netlink_message *m, uint16_t type, int64_t value) {
    return append_checked(m, type, NETLINK_TYPE_S64, &value, sizeof value);
}

int cv_netlink_message_append_data(cv_netlink_message *m, uint16_t type, const void *data, size_t length) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(!data || length > 0, -EINVAL);
    TRY(add_rtattr(m, type, data, length));
    return 0;
}

int netlink_message_append_in_addr_union(cv_netlink_message *m, uint16_t type, int family,
                                         const in_addr_union *address) {
    check_return(address, -EINVAL);
    check_return(family == AF_INET || family == AF_INET6, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_IN_ADDR, address, FAMILY_ADDRESS_SIZE(family));
}
int cv_netlink_message_append_in_addr(cv_netlink_message *m, uint16_t type, const in_addr *address) {
    check_return(address, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_IN_ADDR, address, sizeof *address);
}
int cv_netlink_message_append_in6_addr(cv_netlink_message *m, uint16_t type, const in6_addr *address) {
    check_return(address, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_IN_ADDR, address, sizeof *address);
}

int netlink_message_append_sockaddr_union(cv_netlink_message *m, uint16_t type,
                                          const sockaddr_union *address) {
    check_return(address, -EINVAL);
    const int family = address->sa.sa_family;
    check_return(family == AF_INET || family == AF_INET6, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_SOCKADDR, address,
                          family == AF_INET ? sizeof address->in : sizeof address->in6);
}
int cv_netlink_message_append_sockaddr_in(cv_netlink_message *m, uint16_t type, const sockaddr_in *address) {
    check_return(address && address->sin_family == AF_INET, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_SOCKADDR, address, sizeof *address);
}
int cv_netlink_message_append_sockaddr_in6(cv_netlink_message *m, uint16_t type,
                                           const sockaddr_in6 *address) {
    check_return(address && address->sin6_family == AF_INET6, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_SOCKADDR, address, sizeof *address);
}

int cv_netlink_message_append_ether_addr(cv_netlink_message *m, uint16_t type, const ether_addr *address) {
    check_return(address, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_ETHER_ADDR, address, ETH_ALEN);
}
int netlink_message_append_hw_addr(cv_netlink_message *m, uint16_t type, const hw_addr_data *address) {
    check_return(address && address->length > 0, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_ETHER_ADDR, address->bytes, address->length);
}

int cv_netlink_message_append_cache_info(cv_netlink_message *m, uint16_t type, const ifa_cacheinfo *info) {
    check_return(info, -EINVAL);
    return append_checked(m, type, NETLINK_TYPE_CACHE_INFO, info, sizeof *info);
}

static int open_level(cv_netlink_message *m, uint16_t type, size_t header_size, const NetlinkPolicySet *set) {
    TRY(message_add_level(m));
    m->containers[m->n_containers].offset =
        static_cast<uint32_t>(TRY(add_rtattr(m, type | NLA_F_NESTED, nullptr, header_size)));
    m->containers[++m->n_containers].policy_set = set;
    return 0;
}

#define check_may_open(m)                                                                                    \
    check_return(m, -EINVAL);                                                                                \
    check_return(!(m)->sealed, -EPERM);                                                                      \
    check_return((m)->n_containers < NETLINK_CONTAINER_DEPTH - 1, -ERANGE)

int cv_netlink_message_open_container(cv_netlink_message *m, uint16_t type) {
    check_may_open(m);
    const NetlinkPolicy *policy = message_policy_of(m, type);
    if (!policy)
        return -EOPNOTSUPP;
    const NetlinkPolicySet *set = policy->set;
    if (policy->type == NETLINK_TYPE_NESTED_UNION_BY_FAMILY) {
        int family;
        TRY(cv_rtnl_message_get_family(m, &family));
        set = policy_set_union_get_policy_set_by_family(policy->choices, family);
    } else if (policy->type != NETLINK_TYPE_NESTED) {
        return -EINVAL;
    }
    return set ? open_level(m, type, policy->size, set) : -EOPNOTSUPP;
}

int cv_netlink_message_open_container_union(cv_netlink_message *m, uint16_t type, const char *key) {
    check_may_open(m);
    check_return(key, -EINVAL);
    TRY(message_check_type(m, type, NETLINK_TYPE_NESTED_UNION_BY_STRING));
    const NetlinkPolicySetUnion *choices = message_policy_of(m, type)->choices;
    const NetlinkPolicySet *set = policy_set_union_get_policy_set_by_string(choices, key);
    if (!set)
        return -EOPNOTSUPP;
    TRY(cv_netlink_message_append_string(m, policy_set_union_get_match_attribute(choices), key));
    return open_level(m, type, 0, set);
}

int cv_netlink_message_open_array(cv_netlink_message *m, uint16_t type) {
    check_may_open(m);
    return open_level(m, type, 0, m->containers[m->n_containers].policy_set);
}

int cv_netlink_message_close_container(cv_netlink_message *m) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(m->n_containers > 0, -EINVAL);
    m->containers[m->n_containers--].policy_set = nullptr;
    m->containers[m->n_containers].offset = 0;
    return 0;
}

int cv_netlink_message_cancel_array(cv_netlink_message *m) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(m->n_containers > 1, -EINVAL);
    const uint16_t size = container_attribute(m, m->n_containers - 1)->rta_len;
    for (unsigned i = 0; i < m->n_containers; i++)
        container_attribute(m, i)->rta_len -= size;
    m->header->nlmsg_len -= size;
    return cv_netlink_message_close_container(m);
}

int cv_netlink_message_append_container_data(cv_netlink_message *m, uint16_t container_type, uint16_t type,
                                             const void *data, size_t length) {
    TRY(cv_netlink_message_open_container(m, container_type));
    TRY(cv_netlink_message_append_data(m, type, data, length));
    return cv_netlink_message_close_container(m);
}
