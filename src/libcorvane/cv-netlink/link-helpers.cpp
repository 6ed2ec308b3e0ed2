#include "libcorvane/cv-netlink/link-helpers.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/message-attributes.h"
#include "libcorvane/cv-netlink/route-messages.h"

#include <algorithm>
#include <net/if.h>
#include <string.h>

static int new_link_message(cv_netlink **nl, uint16_t type, int ifindex, cv_netlink_message **ret) {
    check(nl);
    if (!*nl)
        TRY(cv_netlink_open(nl));
    return cv_rtnl_message_new_link(*nl, ret, type, ifindex);
}

// The kernel calls an interface that isn't there an invalid argument.
static int ask_for_link(cv_netlink *nl, cv_netlink_message *question, cv_netlink_message **ret) {
    const int r = cv_netlink_call(nl, question, 0, ret);
    return r == -EINVAL ? -ENODEV : r;
}

constexpr int absent_is_fine(int result) { return result == -ENODATA ? 0 : result; }

int rtnl_get_link_alternative_names(cv_netlink **nl, int ifindex, char ***ret) {
    check(ifindex > 0 && ret);
    OwnedNetlinkMessage question, reply;
    TRY(new_link_message(nl, RTM_GETLINK, ifindex, Out(question)));
    TRY(cv_netlink_call(*nl, question.get(), 0, Out(reply)));
    OwnedStrings names;
    TRY(absent_is_fine(
        cv_netlink_message_read_strv(reply.get(), IFLA_PROP_LIST, IFLA_ALT_IFNAME, Out(names))));
    *ret = names.release();
    return 0;
}

static int send_alternative_names(cv_netlink *nl, cv_netlink_message *m, const char *const *names) {
    TRY(cv_netlink_message_open_container(m, IFLA_PROP_LIST));
    TRY(cv_netlink_message_append_strv(m, IFLA_ALT_IFNAME, names));
    TRY(cv_netlink_message_close_container(m));
    TRY(cv_netlink_call(nl, m, 0, nullptr));
    return 0;
}

int rtnl_update_link_alternative_names(cv_netlink **nl, uint16_t message_type, int ifindex,
                                       const char *const *names) {
    check(ifindex > 0);
    check(message_type == RTM_NEWLINKPROP || message_type == RTM_DELLINKPROP);
    if (strv_is_empty(names))
        return 0;
    OwnedNetlinkMessage m;
    TRY(new_link_message(nl, message_type, ifindex, Out(m)));
    return send_alternative_names(*nl, m.get(), names);
}

int rtnl_set_link_alternative_names(cv_netlink **nl, int ifindex, const char *const *names) {
    return rtnl_update_link_alternative_names(nl, RTM_NEWLINKPROP, ifindex, names);
}

int rtnl_delete_link_alternative_names(cv_netlink **nl, int ifindex, const char *const *names) {
    return rtnl_update_link_alternative_names(nl, RTM_DELLINKPROP, ifindex, names);
}

int rtnl_set_link_alternative_names_by_ifname(cv_netlink **nl, const char *ifname, const char *const *names) {
    check(ifname);
    if (strv_is_empty(names))
        return 0;
    OwnedNetlinkMessage m;
    TRY(new_link_message(nl, RTM_NEWLINKPROP, 0, Out(m)));
    TRY(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, ifname));
    return send_alternative_names(*nl, m.get(), names);
}

static int rename_link(cv_netlink **nl, int ifindex, const char *name) {
    OwnedNetlinkMessage m;
    TRY(new_link_message(nl, RTM_SETLINK, ifindex, Out(m)));
    TRY(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, name));
    TRY(cv_netlink_call(*nl, m.get(), 0, nullptr));
    return 0;
}

// An alternative name can only become the name after it was given up.
static int rename_to_alternative(cv_netlink **nl, int ifindex, const char *name) {
    const char *const names[] = {name, nullptr};
    int r = rtnl_delete_link_alternative_names(nl, ifindex, names);
    if (r < 0)
        return log_debug_errno(r, "Failed to remove '%s' from alternative names on network interface %i: %m",
                               name, ifindex);
    const int result = rename_link(nl, ifindex, name);
    if (result < 0) {
        r = rtnl_set_link_alternative_names(nl, ifindex, names);
        if (r < 0)
            log_debug_errno(
                r, "Failed to restore '%s' as an alternative name on network interface %i, ignoring: %m",
                name, ifindex);
    }
    return result;
}

static void add_alternative_names(cv_netlink **nl, int ifindex, const char *const *names) {
    int r = rtnl_set_link_alternative_names(nl, ifindex, names);
    if (r == -EEXIST) { // one of them belongs to another link, and the kernel has refused all
        for (const char *name : each_string(names)) {
            const char *const one[] = {name, nullptr};
            r = rtnl_set_link_alternative_names(nl, ifindex, one);
            if (r < 0)
                log_debug_errno(
                    r, "Failed to assign '%s' as an alternative name on network interface %i, ignoring: %m",
                    name, ifindex);
        }
    } else if (r < 0) {
        log_debug_errno(r, "Failed to assign alternative names on network interface %i, ignoring: %m",
                        ifindex);
    }
}

int rtnl_set_link_name(cv_netlink **nl, int ifindex, const char *name, const char *const *alternative_names) {
    check(nl && ifindex > 0);
    if (is_empty(name) && strv_is_empty(alternative_names))
        return 0;
    if (name && !ifname_valid(name))
        return -EINVAL;

    OwnedStrings current, missing;
    const int r = rtnl_get_link_alternative_names(nl, ifindex, Out(current));
    if (r < 0)
        log_debug_errno(r, "Failed to get alternative names on network interface %i, ignoring: %m", ifindex);
    if (name)
        TRY(strv_contains(current.get(), name) ? rename_to_alternative(nl, ifindex, name)
                                               : rename_link(nl, ifindex, name));

    for (const char *candidate : each_string(alternative_names))
        if (!streq(candidate, name) && !strv_contains(current.get(), candidate) &&
            !strv_contains(missing.get(), candidate) &&
            ifname_valid_full(candidate, IFNAME_VALID_ALTERNATIVE))
            TRY(strv_extend(InOut(missing), candidate));
    strv_sort(missing.get());
    add_alternative_names(nl, ifindex, missing.get());
    return 0;
}

int rtnl_set_link_properties(cv_netlink **nl, int ifindex, const char *alias, const hw_addr_data *hw_addr,
                             uint32_t tx_queues, uint32_t rx_queues, uint32_t tx_queue_length, uint32_t mtu,
                             uint32_t gso_max_size, size_t gso_max_segments) {
    check(nl && ifindex > 0);
    const bool has_address = hw_addr && hw_addr->length > 0, has_length = tx_queue_length != UINT32_MAX;
    const struct {
        uint16_t attribute;
        bool given;
        uint32_t value;
    } numbers[] = {
        {IFLA_NUM_TX_QUEUES, tx_queues > 0, tx_queues},
        {IFLA_NUM_RX_QUEUES, rx_queues > 0, rx_queues},
        {IFLA_TXQLEN, has_length, tx_queue_length},
        {IFLA_MTU, mtu > 0, mtu},
        {IFLA_GSO_MAX_SIZE, gso_max_size > 0, gso_max_size},
        {IFLA_GSO_MAX_SEGS, gso_max_segments > 0, static_cast<uint32_t>(gso_max_segments)},
    };
    if (!alias && !has_address &&
        std::ranges::none_of(numbers, [](const auto &number) { return number.given; }))
        return 0;

    OwnedNetlinkMessage m;
    TRY(new_link_message(nl, RTM_SETLINK, ifindex, Out(m)));
    if (alias)
        TRY(cv_netlink_message_append_string(m.get(), IFLA_IFALIAS, alias));
    if (has_address)
        TRY(netlink_message_append_hw_addr(m.get(), IFLA_ADDRESS, hw_addr));
    for (const auto &number : numbers)
        if (number.given)
            TRY(cv_netlink_message_append_u32(m.get(), number.attribute, number.value));
    TRY(cv_netlink_call(*nl, m.get(), 0, nullptr));
    return 0;
}

static int read_kind(cv_netlink_message *m, char **ret) {
    const int r = cv_netlink_message_enter_container(m, IFLA_LINKINFO);
    if (r < 0)
        return absent_is_fine(r);
    TRY(absent_is_fine(cv_netlink_message_read_string_strdup(m, IFLA_INFO_KIND, ret)));
    return cv_netlink_message_exit_container(m);
}

int rtnl_get_link_info(cv_netlink **nl, int ifindex, unsigned short *ret_iftype, unsigned *ret_flags,
                       char **ret_kind, hw_addr_data *ret_hw_addr, hw_addr_data *ret_permanent_hw_addr) {
    check(nl && ifindex > 0);
    if (!ret_iftype && !ret_flags && !ret_kind && !ret_hw_addr && !ret_permanent_hw_addr)
        return 0;
    OwnedNetlinkMessage question, reply;
    TRY(new_link_message(nl, RTM_GETLINK, ifindex, Out(question)));
    TRY(ask_for_link(*nl, question.get(), Out(reply)));

    uint16_t type;
    unsigned flags;
    OwnedString kind;
    hw_addr_data address = {}, permanent_address = {};
    TRY(cv_rtnl_message_link_get_type(reply.get(), &type));
    TRY(cv_rtnl_message_link_get_flags(reply.get(), &flags));
    if (ret_kind)
        TRY(read_kind(reply.get(), Out(kind)));
    TRY(absent_is_fine(netlink_message_read_hw_addr(reply.get(), IFLA_ADDRESS, &address)));
    TRY(absent_is_fine(netlink_message_read_hw_addr(reply.get(), IFLA_PERM_ADDRESS, &permanent_address)));

    if (ret_iftype)
        *ret_iftype = type;
    if (ret_flags)
        *ret_flags = flags;
    if (ret_kind)
        *ret_kind = kind.release();
    if (ret_hw_addr)
        *ret_hw_addr = address;
    if (ret_permanent_hw_addr)
        *ret_permanent_hw_addr = permanent_address;
    return 0;
}

int rtnl_resolve_link_alternative_name(cv_netlink **nl, const char *name, char **ret_ifname) {
    check(name);
    if (!ifname_valid_full(name, IFNAME_VALID_ALTERNATIVE))
        return -EINVAL;
    OwnedNetlink temporary;
    if (!nl)
        nl = InOut(temporary);
    OwnedNetlinkMessage question, reply;
    TRY(new_link_message(nl, RTM_GETLINK, 0, Out(question)));
    TRY(cv_netlink_message_append_string(question.get(), IFLA_ALT_IFNAME, name));
    TRY(ask_for_link(*nl, question.get(), Out(reply)));
    int ifindex;
    TRY(cv_rtnl_message_link_get_ifindex(reply.get(), &ifindex));
    if (ret_ifname)
        TRY(cv_netlink_message_read_string_strdup(reply.get(), IFLA_IFNAME, ret_ifname));
    return ifindex;
}

int rtnl_resolve_ifname(cv_netlink **nl, const char *name) {
    check(name);
    const unsigned ifindex = if_nametoindex(name);
    return ifindex > 0 ? static_cast<int>(ifindex) : rtnl_resolve_link_alternative_name(nl, name, nullptr);
}

int rtnl_resolve_interface(cv_netlink **nl, const char *text) {
    check(text);
    const int ifindex = parse_ifindex(text);
    return ifindex > 0 ? ifindex : rtnl_resolve_ifname(nl, text);
}

int rtnl_resolve_interface_or_warn(cv_netlink **nl, const char *text) {
    const int r = rtnl_resolve_interface(nl, text);
    return r < 0 ? log_error_errno(r, "Failed to resolve interface \"%s\": %m", text) : r;
}

int rtnl_log_parse_error(int error) { return log_error_errno(error, "Failed to parse netlink message: %m"); }
int rtnl_log_create_error(int error) {
    return log_error_errno(error, "Failed to create netlink message: %m");
}

rtattr *rtattr_append_attribute_internal(rtattr *at, uint16_t type, const void *data, size_t length) {
    check(at);
    check(!data || length > 0);
    *at = {static_cast<uint16_t>(RTA_LENGTH(length)), type};
    uint8_t *payload = reinterpret_cast<uint8_t *>(at + 1);
    memset(payload, 0, RTA_ALIGN(length));
    if (data)
        memcpy(payload, data, length);
    return reinterpret_cast<rtattr *>(payload + RTA_ALIGN(length));
}

int rtattr_append_attribute(rtattr **attribute, uint16_t type, const void *data, size_t length) {
    check(attribute && *attribute);
    const size_t end = RTA_ALIGN((*attribute)->rta_len), limit = std::min<size_t>(page_size(), 8192);
    if (length > limit || end + RTA_SPACE(length) > limit)
        return -ENOBUFS;
    auto *grown = static_cast<uint8_t *>(TRY_NEW(realloc(*attribute, end + RTA_SPACE(length))));
    *attribute = reinterpret_cast<rtattr *>(grown);
    rtattr_append_attribute_internal(reinterpret_cast<rtattr *>(grown + end), type, data, length);
    (*attribute)->rta_len = static_cast<uint16_t>(end + RTA_SPACE(length));
    return 0;
}

MultipathNexthop *multipath_route_free(MultipathNexthop *route) {
    if (route)
        free(route->ifname);
    free(route);
    return nullptr;
}
using OwnedNexthop = Owned<MultipathNexthop, multipath_route_free>;

int multipath_route_dup(const MultipathNexthop *route, MultipathNexthop **ret) {
    check(route && ret);
    OwnedNexthop copy(TRY_NEW(allocate<MultipathNexthop>(1)));
    *copy = *route;
    copy->ifname = nullptr;
    if (route->ifname)
        copy->ifname = TRY_NEW(strdup(route->ifname));
    *ret = copy.release();
    return 0;
}

// 1: this attribute was the gateway
static int read_gateway(const rtattr &attribute, int family, GatewayAddress *ret) {
    const size_t length = attribute_length(attribute);
    if (attribute_type(attribute) == RTA_GATEWAY) {
        if (length != FAMILY_ADDRESS_SIZE(family))
            return -EBADMSG;
        ret->family = static_cast<uint16_t>(family);
        memcpy(&ret->address, attribute_data(attribute), length);
        return 1;
    }
    if (attribute_type(attribute) == RTA_VIA) { // an IPv4 route through an IPv6 gateway
        if (family != AF_INET)
            return -EINVAL;
        GatewayAddress via;
        if (length != sizeof via)
            return -EBADMSG;
        memcpy(&via, attribute_data(attribute), sizeof via);
        if (via.family != AF_INET6)
            return -EBADMSG;
        *ret = via;
        return 1;
    }
    return 0;
}

static int read_nexthop(const rtnexthop *record, int family, OrderedSet *routes) {
    OwnedNexthop route(TRY_NEW(allocate_zeroed<MultipathNexthop>()));
    route->weight = record->rtnh_hops;
    route->ifindex = record->rtnh_ifindex;
    for (const rtattr &attribute : AttributeRange(record + 1, record->rtnh_len - sizeof(rtnexthop)))
        if (TRY(read_gateway(attribute, family, &route->gateway)) > 0)
            break;
    TRY(set_put(routes, route.get()));
    (void) route.release();
    return 0;
}

static constexpr hash_ops nexthop_ops = {trivial_hash_func, trivial_compare_func,
                                         untyped_free<multipath_route_free>, nullptr};

int rtattr_read_nexthop(const rtnexthop *records, size_t size, int family, OrderedSet **ret) {
    check(records && ret);
    check(family == AF_INET || family == AF_INET6);
    OwnedOrderedSet routes;
    TRY(set_ensure_allocated(InOut(routes), &nexthop_ops));
    do {
        if (size < sizeof(rtnexthop) || records->rtnh_len < sizeof(rtnexthop))
            return -EBADMSG;
        const size_t step = RTA_ALIGN(records->rtnh_len);
        if (step > size)
            return -EBADMSG;
        TRY(read_nexthop(records, family, routes.get()));
        size -= step;
        records = RTNH_NEXT(records);
    } while (size >= sizeof(rtnexthop));
    *ret = routes.release();
    return 0;
}
