#pragma once
// Ready-made requests about network interfaces: names, alternative names, properties, and a route's next
// hops. Where a call takes the address of a connection, one is opened there when it holds none.
#include "basic/net/ip-address.h"
#include "basic/net/link-address.h"
#include "fundamental/api.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/netlink-message.h"

struct OrderedSet;
struct rtattr;
struct rtnexthop;

// As the kernel's "via" attribute has it.
struct GatewayAddress {
    uint16_t family;
    in_addr_union address;
} __attribute__((packed));

struct MultipathNexthop {
    GatewayAddress gateway;
    uint32_t weight;
    int ifindex;
    char *ifname;
};

CV_API_BEGIN
int rtnl_get_link_alternative_names(cv_netlink **nl, int ifindex, char ***ret);
int rtnl_update_link_alternative_names(cv_netlink **nl, uint16_t message_type, int ifindex,
                                       const char *const *names);
int rtnl_set_link_alternative_names(cv_netlink **nl, int ifindex, const char *const *names);
int rtnl_delete_link_alternative_names(cv_netlink **nl, int ifindex, const char *const *names);
int rtnl_set_link_alternative_names_by_ifname(cv_netlink **nl, const char *ifname, const char *const *names);
int rtnl_set_link_name(cv_netlink **nl, int ifindex, const char *name, const char *const *alternative_names);

// Values that are NULL or 0 stay as they are; for tx_queue_length that is UINT32_MAX.
int rtnl_set_link_properties(cv_netlink **nl, int ifindex, const char *alias, const hw_addr_data *hw_addr,
                             uint32_t tx_queues, uint32_t rx_queues, uint32_t tx_queue_length, uint32_t mtu,
                             uint32_t gso_max_size, size_t gso_max_segments);
int rtnl_get_link_info(cv_netlink **nl, int ifindex, unsigned short *ret_iftype, unsigned *ret_flags,
                       char **ret_kind, hw_addr_data *ret_hw_addr, hw_addr_data *ret_permanent_hw_addr);

// The interface's index; -ENODEV when there is none. These work without a place for a connection, too.
int rtnl_resolve_link_alternative_name(cv_netlink **nl, const char *name, char **ret_ifname);
int rtnl_resolve_ifname(cv_netlink **nl, const char *name);
int rtnl_resolve_interface(cv_netlink **nl, const char *text);
int rtnl_resolve_interface_or_warn(cv_netlink **nl, const char *text);

int rtnl_log_parse_error(int error);
int rtnl_log_create_error(int error);

// Attributes outside of a message.
rtattr *rtattr_append_attribute_internal(rtattr *at, uint16_t type, const void *data, size_t length);
int rtattr_append_attribute(rtattr **attribute, uint16_t type, const void *data, size_t length);

int rtattr_read_nexthop(const rtnexthop *records, size_t size, int family, OrderedSet **ret);
MultipathNexthop *multipath_route_free(MultipathNexthop *route);
int multipath_route_dup(const MultipathNexthop *route, MultipathNexthop **ret);
CV_API_END
