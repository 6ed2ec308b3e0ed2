#include "libcorvane/cv-network/network-state.h"

#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"
#include "libcorvane/descriptor-handle.h"
#include "libcorvane/state-file.h"

#include <poll.h>
#include <stdio.h>
#include <unistd.h>

#define STATE_FILE "/run/corvane/netif/state"
#define LINKS "/run/corvane/netif/links/"

static constexpr NameTable<LinkOperationalState, _LINK_OPERSTATE_MAX> operational_states{{
    {LINK_OPERSTATE_MISSING, "missing"},
    {LINK_OPERSTATE_OFF, "off"},
    {LINK_OPERSTATE_NO_CARRIER, "no-carrier"},
    {LINK_OPERSTATE_DORMANT, "dormant"},
    {LINK_OPERSTATE_DEGRADED_CARRIER, "degraded-carrier"},
    {LINK_OPERSTATE_CARRIER, "carrier"},
    {LINK_OPERSTATE_DEGRADED, "degraded"},
    {LINK_OPERSTATE_ENSLAVED, "enslaved"},
    {LINK_OPERSTATE_ROUTABLE, "routable"},
}};
DEFINE_NAMES(link_operstate, LinkOperationalState, operational_states);

static constexpr NameTable<LinkCarrierState, _LINK_CARRIER_STATE_MAX> carrier_states{{
    {LINK_CARRIER_STATE_OFF, "off"},
    {LINK_CARRIER_STATE_NO_CARRIER, "no-carrier"},
    {LINK_CARRIER_STATE_DORMANT, "dormant"},
    {LINK_CARRIER_STATE_DEGRADED_CARRIER, "degraded-carrier"},
    {LINK_CARRIER_STATE_CARRIER, "carrier"},
    {LINK_CARRIER_STATE_ENSLAVED, "enslaved"},
}};
DEFINE_NAMES_WITH_GAPS(link_carrier_state, LinkCarrierState, carrier_states);

static constexpr NameTable<LinkAddressFamily, _LINK_FAMILY_MAX> address_families{{
    {LINK_FAMILY_ANY, "any"},
    {LINK_FAMILY_IPV4, "ipv4"},
    {LINK_FAMILY_IPV6, "ipv6"},
    {LINK_FAMILY_BOTH, "both"},
}};
DEFINE_NAMES(link_required_address_family, LinkAddressFamily, address_families);

static constexpr NameTable<LinkAddressState, _LINK_ADDRESS_STATE_MAX> address_states{{
    {LINK_ADDRESS_STATE_OFF, "off"},
    {LINK_ADDRESS_STATE_DEGRADED, "degraded"},
    {LINK_ADDRESS_STATE_ROUTABLE, "routable"},
}};
DEFINE_NAMES(link_address_state, LinkAddressState, address_states);

static constexpr NameTable<LinkOnlineState, _LINK_ONLINE_STATE_MAX> online_states{{
    {LINK_ONLINE_STATE_OFFLINE, "offline"},
    {LINK_ONLINE_STATE_PARTIAL, "partial"},
    {LINK_ONLINE_STATE_ONLINE, "online"},
}};
DEFINE_NAMES(link_online_state, LinkOnlineState, online_states);

static constexpr NameTable<BridgeState, _BRIDGE_STATE_MAX> bridge_states{{
    {BRIDGE_STATE_DISABLED, "disabled"},
    {BRIDGE_STATE_LISTENING, "listening"},
    {BRIDGE_STATE_LEARNING, "learning"},
    {BRIDGE_STATE_FORWARDING, "forwarding"},
}};
DEFINE_NAMES_WITH_GAPS(bridge_state, BridgeState, bridge_states);

int parse_operational_state_range(const char *text, LinkOperationalStateRange *ret) {
    check(text);
    check(ret);
    const char *colon = strchr(text, ':'), *max = colon ? colon + 1 : "";
    const OwnedString min = TRY_NEW(OwnedString(strdupcspn(text, ":")));
    if (is_empty(min.get()) && is_empty(max))
        return -EINVAL;
    const LinkOperationalStateRange range = {
        is_empty(min.get()) ? LINK_OPERSTATE_MISSING : link_operstate_from_string(min.get()),
        is_empty(max) ? LINK_OPERSTATE_ROUTABLE : link_operstate_from_string(max),
    };
    if (range.min < 0 || range.max < 0 || range.min > range.max)
        return -EINVAL;
    *ret = range;
    return 0;
}

bool network_is_online(void) {
    OwnedString online, carrier, address;
    if (cv_network_get_online_state(Out(online)) >= 0) {
        const LinkOnlineState state = link_online_state_from_string(online.get());
        if (state >= 0)
            return state >= LINK_ONLINE_STATE_PARTIAL;
    }
    if (cv_network_get_carrier_state(Out(carrier)) < 0 || cv_network_get_address_state(Out(address)) < 0)
        return true;
    return streq_any(carrier.get(), "degraded-carrier", "carrier") &&
           streq_any(address.get(), "degraded", "routable");
}

#define NETWORK_TEXT(name, key)                                                                              \
    int cv_network_get_##name(char **ret) {                                                                  \
        check_return(ret, -EINVAL);                                                                          \
        return read_state(STATE_FILE, key, ret);                                                             \
    }
#define NETWORK_LIST(name, key)                                                                              \
    int cv_network_get_##name(char ***ret) {                                                                 \
        check_return(ret, -EINVAL);                                                                          \
        return read_state_words(STATE_FILE, key, ret);                                                       \
    }
NETWORK_TEXT(operational_state, "OPER_STATE")
NETWORK_TEXT(carrier_state, "CARRIER_STATE")
NETWORK_TEXT(address_state, "ADDRESS_STATE")
NETWORK_TEXT(ipv4_address_state, "IPV4_ADDRESS_STATE")
NETWORK_TEXT(ipv6_address_state, "IPV6_ADDRESS_STATE")
NETWORK_TEXT(online_state, "ONLINE_STATE")
NETWORK_LIST(dns, "DNS")
NETWORK_LIST(ntp, "NTP")
NETWORK_LIST(search_domains, "DOMAINS")
NETWORK_LIST(route_domains, "ROUTE_DOMAINS")

struct LinkFile {
    char path[sizeof(LINKS) + 11];
    explicit LinkFile(int ifindex) { snprintf(path, sizeof(path), LINKS "%i", ifindex); }
};

#define LINK_PROPERTY(name, Value, reader, key)                                                              \
    int cv_network_link_get_##name(int ifindex, Value *ret) {                                                \
        check_return(ifindex > 0, -EINVAL);                                                                  \
        check_return(ret, -EINVAL);                                                                          \
        return reader(LinkFile(ifindex).path, key, ret);                                                     \
    }
#define LINK_TEXT(name, key) LINK_PROPERTY(name, char *, read_state, key)
#define LINK_LIST(name, key) LINK_PROPERTY(name, char **, read_state_words, key)
LINK_TEXT(setup_state, "ADMIN_STATE")
LINK_TEXT(network_file, "NETWORK_FILE")
LINK_TEXT(operational_state, "OPER_STATE")
LINK_TEXT(required_family_for_online, "REQUIRED_FAMILY_FOR_ONLINE")
LINK_TEXT(carrier_state, "CARRIER_STATE")
LINK_TEXT(address_state, "ADDRESS_STATE")
LINK_TEXT(ipv4_address_state, "IPV4_ADDRESS_STATE")
LINK_TEXT(ipv6_address_state, "IPV6_ADDRESS_STATE")
LINK_TEXT(online_state, "ONLINE_STATE")
LINK_TEXT(dhcp6_client_iaid_string, "DHCP6_CLIENT_IAID")
LINK_TEXT(dhcp6_client_duid_string, "DHCP6_CLIENT_DUID")
LINK_TEXT(required_operstate_for_online, "REQUIRED_OPER_STATE_FOR_ONLINE")
LINK_TEXT(activation_policy, "ACTIVATION_POLICY")
LINK_TEXT(llmnr, "LLMNR")
LINK_TEXT(mdns, "MDNS")
LINK_TEXT(dns_over_tls, "DNS_OVER_TLS")
LINK_TEXT(dnssec, "DNSSEC")
LINK_TEXT(captive_portal, "CAPTIVE_PORTAL")
LINK_LIST(dnssec_negative_trust_anchors, "DNSSEC_NTA")
LINK_LIST(dns, "DNS")
LINK_LIST(ntp, "NTP")
LINK_LIST(sip, "SIP")
LINK_LIST(search_domains, "DOMAINS")
LINK_LIST(route_domains, "ROUTE_DOMAINS")

static int read_escaped_paths(const char *path, const char *key, char ***ret) {
    OwnedString value;
    TRY(read_state(path, key, Out(value)));
    TRY(strv_split(ret, value.get(), ":", EXTRACT_CUNESCAPE));
    return 0;
}
LINK_PROPERTY(network_file_dropins, char **, read_escaped_paths, "NETWORK_FILE_DROPINS")

static int read_interfaces(const char *path, const char *key, int **ret) {
    OwnedStrings words;
    const int count = TRY(read_state_words(path, key, Out(words)));
    OwnedBlock<int> indices(allocate_zeroed<int>(static_cast<size_t>(count) + 1));
    if (!indices)
        return -ENOMEM;
    for (int i = 0; i < count; i++)
        indices[i] = TRY(parse_ifindex(words[i]));
    *ret = indices.release();
    return count;
}
LINK_PROPERTY(carrier_bound_to, int *, read_interfaces, "CARRIER_BOUND_TO")
LINK_PROPERTY(carrier_bound_by, int *, read_interfaces, "CARRIER_BOUND_BY")

int cv_network_link_get_required_for_online(int ifindex) {
    check_return(ifindex > 0, -EINVAL);
    return read_state_boolean(LinkFile(ifindex).path, "REQUIRED_FOR_ONLINE");
}

int cv_network_link_get_dns_default_route(int ifindex) {
    check_return(ifindex > 0, -EINVAL);
    return read_state_boolean(LinkFile(ifindex).path, "DNS_DEFAULT_ROUTE");
}

int network_link_get_operational_state(int ifindex, LinkOperationalState *ret) {
    check(ifindex > 0);
    check(ret);
    OwnedString name;
    TRY(cv_network_link_get_operational_state(ifindex, Out(name)));
    const LinkOperationalState state = link_operstate_from_string(name.get());
    if (state < 0)
        return state;
    *ret = state;
    return 0;
}

int cv_network_link_get_stat(int ifindex, struct stat *ret) {
    check_return(ifindex > 0, -EINVAL);
    struct stat status;
    if (stat(LinkFile(ifindex).path, &status) < 0)
        return -errno;
    if (ret)
        *ret = status;
    return 0;
}

static constexpr struct {
    const char *folder;
    uint32_t mask;
} watched[] = {
    {LINKS, IN_MOVED_TO | IN_DELETE},
    {"/run/corvane/netif/", IN_CREATE | IN_ISDIR},
    {"/run/corvane/", IN_CREATE | IN_ISDIR},
};

// Watches the links, or until they appear the deepest folder above them that exists.
static int monitor_add_inotify_watch(int fd) {
    for (size_t i = 0; i < ELEMENTSOF(watched); i++) {
        const int watch = inotify_add_watch(fd, watched[i].folder, watched[i].mask);
        if (watch < 0 && errno == ENOENT)
            continue;
        if (watch < 0)
            return -errno;
        if (i == 0 || access(watched[i - 1].folder, F_OK) < 0)
            return watch;
        // The next folder appeared before its parent was watched: nobody would tell.
        (void) inotify_rm_watch(fd, watch);
        return monitor_add_inotify_watch(fd);
    }
    return -ENOENT;
}

int cv_network_monitor_new(cv_network_monitor **ret, const char *category) {
    check_return(ret, -EINVAL);
    if (category && !streq(category, "links"))
        return -EINVAL;
    OwnedFd fd(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    if (!fd)
        return -errno;
    TRY(monitor_add_inotify_watch(fd.get()));
    *ret = fd_to_handle<cv_network_monitor>(fd.release());
    return 0;
}

cv_network_monitor *cv_network_monitor_unref(cv_network_monitor *monitor) {
    if (monitor)
        safe_close(handle_to_fd(monitor));
    return nullptr;
}

int cv_network_monitor_flush(cv_network_monitor *monitor) {
    check_return(monitor, -EINVAL);
    const int fd = handle_to_fd(monitor);
    InotifyEventBuffer buffer;
    const ssize_t length = read(fd, &buffer, sizeof(buffer));
    if (length < 0)
        return errno == EAGAIN || errno == EINTR ? 0 : -errno;
    const struct inotify_event *event = nullptr;
    while (inotify_event_next(&buffer, static_cast<size_t>(length), &event, LOG_DEBUG) > 0) {
        if (!(event->mask & (IN_ISDIR | IN_IGNORED))) // with the latter, the folder is gone
            continue;
        const int watch = TRY(monitor_add_inotify_watch(fd));
        if (watch != event->wd && inotify_rm_watch(fd, event->wd) < 0 && errno != EINVAL)
            return -errno;
    }
    return 0;
}

int cv_network_monitor_get_fd(cv_network_monitor *monitor) {
    check_return(monitor, -EINVAL);
    return handle_to_fd(monitor);
}

int cv_network_monitor_get_events(cv_network_monitor *monitor) {
    check_return(monitor, -EINVAL);
    return POLLIN;
}

int cv_network_monitor_get_timeout(cv_network_monitor *monitor, uint64_t *ret_usec) {
    check_return(monitor, -EINVAL);
    check_return(ret_usec, -EINVAL);
    *ret_usec = UINT64_MAX;
    return 0;
}
