#pragma once
// One netlink message: built attribute by attribute, or received and read. Each attribute is checked against
// the protocol's tables. A message that was sent or received is sealed: from then on it can only be read.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <netinet/in.h>
#include <stddef.h>
#include <stdint.h>

#include <linux/if_addr.h>
#include <linux/netlink.h>

struct cv_netlink;
struct ether_addr;
struct hw_addr_data;
struct NetlinkPolicySet;
union in_addr_union;
union sockaddr_union;

constexpr unsigned NETLINK_CONTAINER_DEPTH = 32;

// Where an attribute of a received message stands.
struct NetlinkAttribute {
    uint32_t offset; // 0: absent
    bool nested;
    bool net_byteorder;
};

struct NetlinkContainer {
    const NetlinkPolicySet *policy_set;
    NetlinkAttribute *attributes; // while reading: by type
    uint32_t offset;              // while building: the attribute that opened the next deeper level
    uint16_t max_attribute;
};

struct cv_netlink_message {
    unsigned n_ref;
    int protocol;
    nlmsghdr *header;
    unsigned n_containers; // open ones; the message itself is level 0
    uint32_t multicast_group;
    bool sealed;
    cv_netlink_message *next;     // of a reply in several parts
    NetlinkContainer *containers; // as many as were ever open at once, and the message itself
};

CV_API_BEGIN
int message_new_empty(cv_netlink *nl, cv_netlink_message **ret);
int message_new_full(cv_netlink *nl, uint16_t type, const NetlinkPolicySet *policy_set, size_t header_size,
                     cv_netlink_message **ret);
int message_new(cv_netlink *nl, cv_netlink_message **ret, uint16_t type);
int message_new_synthetic_error(cv_netlink *nl, int error, uint32_t serial, cv_netlink_message **ret);
void message_seal(cv_netlink_message *m);

cv_netlink_message *cv_netlink_message_ref(cv_netlink_message *m);
cv_netlink_message *cv_netlink_message_unref(cv_netlink_message *m);
void netlink_message_unref_manyp(cv_netlink_message ***messages); // a list ended by NULL; the list stays

int cv_netlink_message_get_type(cv_netlink_message *m, uint16_t *ret);
int cv_netlink_message_set_flags(cv_netlink_message *m, uint16_t flags);
int cv_netlink_message_set_request_dump(cv_netlink_message *m, int dump);
int cv_netlink_message_is_broadcast(cv_netlink_message *m);
int cv_netlink_message_is_error(cv_netlink_message *m);
int cv_netlink_message_get_errno(cv_netlink_message *m);
cv_netlink_message *cv_netlink_message_next(cv_netlink_message *m);
int cv_netlink_message_get_max_attribute(cv_netlink_message *m, uint16_t *ret);

// Appending. -EOPNOTSUPP: the protocol has no such attribute here, -EINVAL: it carries something else.
int cv_netlink_message_append_string(cv_netlink_message *m, uint16_t type, const char *text);
int cv_netlink_message_append_strv(cv_netlink_message *m, uint16_t type, const char *const *texts);
int cv_netlink_message_append_flag(cv_netlink_message *m, uint16_t type);
int cv_netlink_message_append_u8(cv_netlink_message *m, uint16_t type, uint8_t value);
int cv_netlink_message_append_u16(cv_netlink_message *m, uint16_t type, uint16_t value);
int cv_netlink_message_append_u32(cv_netlink_message *m, uint16_t type, uint32_t value);
int cv_netlink_message_append_u64(cv_netlink_message *m, uint16_t type, uint64_t value);
int cv_netlink_message_append_s8(cv_netlink_message *m, uint16_t type, int8_t value);
int cv_netlink_message_append_s16(cv_netlink_message *m, uint16_t type, int16_t value);
int cv_netlink_message_append_s32(cv_netlink_message *m, uint16_t type, int32_t value);
int cv_netlink_message_append_s64(cv_netlink_message *m, uint16_t type, int64_t value);
int cv_netlink_message_append_data(cv_netlink_message *m, uint16_t type, const void *data, size_t length);
int cv_netlink_message_append_in_addr(cv_netlink_message *m, uint16_t type, const in_addr *address);
int cv_netlink_message_append_in6_addr(cv_netlink_message *m, uint16_t type, const in6_addr *address);
int netlink_message_append_in_addr_union(cv_netlink_message *m, uint16_t type, int family,
                                         const in_addr_union *address);
int cv_netlink_message_append_sockaddr_in(cv_netlink_message *m, uint16_t type, const sockaddr_in *address);
int cv_netlink_message_append_sockaddr_in6(cv_netlink_message *m, uint16_t type, const sockaddr_in6 *address);
int netlink_message_append_sockaddr_union(cv_netlink_message *m, uint16_t type,
                                          const sockaddr_union *address);
int cv_netlink_message_append_ether_addr(cv_netlink_message *m, uint16_t type, const ether_addr *address);
int netlink_message_append_hw_addr(cv_netlink_message *m, uint16_t type, const hw_addr_data *address);
int cv_netlink_message_append_cache_info(cv_netlink_message *m, uint16_t type, const ifa_cacheinfo *info);

// Attributes appended from here on stand inside the container, until it is closed.
int cv_netlink_message_open_container(cv_netlink_message *m, uint16_t type);
int cv_netlink_message_open_container_union(cv_netlink_message *m, uint16_t type, const char *key);
int cv_netlink_message_open_array(cv_netlink_message *m, uint16_t type);
int cv_netlink_message_close_container(cv_netlink_message *m);
int cv_netlink_message_cancel_array(cv_netlink_message *m); // takes the innermost container out again
int cv_netlink_message_append_container_data(cv_netlink_message *m, uint16_t container_type, uint16_t type,
                                             const void *data, size_t length);

// Reading. -ENODATA: the attribute is absent, -EIO: it is too short. Without a place for the value, a call
// only tells whether the attribute is there.
int netlink_message_read_internal(cv_netlink_message *m, uint16_t type, void **ret_data,
                                  bool *ret_net_byteorder);
int cv_netlink_message_read(cv_netlink_message *m, uint16_t type, size_t size, void *buffer);
int cv_netlink_message_read_data(cv_netlink_message *m, uint16_t type, size_t *ret_size, void **ret_data);
int cv_netlink_message_read_data_suffix0(cv_netlink_message *m, uint16_t type, size_t *ret_size,
                                         void **ret_data);
// Lives in the message.
int cv_netlink_message_read_string(cv_netlink_message *m, uint16_t type, const char **ret);
int cv_netlink_message_read_string_strdup(cv_netlink_message *m, uint16_t type, char **ret);
int cv_netlink_message_read_strv(cv_netlink_message *m, uint16_t container_type, uint16_t type, char ***ret);
int cv_netlink_message_read_u8(cv_netlink_message *m, uint16_t type, uint8_t *ret);
int cv_netlink_message_read_u16(cv_netlink_message *m, uint16_t type, uint16_t *ret);
int cv_netlink_message_read_u32(cv_netlink_message *m, uint16_t type, uint32_t *ret);
int cv_netlink_message_read_ether_addr(cv_netlink_message *m, uint16_t type, ether_addr *ret);
int netlink_message_read_hw_addr(cv_netlink_message *m, uint16_t type, hw_addr_data *ret);
int cv_netlink_message_read_cache_info(cv_netlink_message *m, uint16_t type, ifa_cacheinfo *ret);
int cv_netlink_message_read_in_addr(cv_netlink_message *m, uint16_t type, in_addr *ret);
int cv_netlink_message_read_in6_addr(cv_netlink_message *m, uint16_t type, in6_addr *ret);
int netlink_message_read_in_addr_union(cv_netlink_message *m, uint16_t type, int family, in_addr_union *ret);
int cv_netlink_message_has_flag(cv_netlink_message *m, uint16_t type);

int cv_netlink_message_enter_container(cv_netlink_message *m, uint16_t type);
int cv_netlink_message_enter_array(cv_netlink_message *m, uint16_t type);
int cv_netlink_message_exit_container(cv_netlink_message *m);
int cv_netlink_message_rewind(cv_netlink_message *m, cv_netlink *nl);
CV_API_END

using OwnedNetlinkMessage = Owned<cv_netlink_message, cv_netlink_message_unref>;
