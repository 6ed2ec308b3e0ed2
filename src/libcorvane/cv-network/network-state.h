#pragma once
// The state of the network and of its links, as the network daemon publishes it. Every call reads it anew.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/stat.h>

struct cv_network_monitor;

enum LinkOperationalState : int {
    LINK_OPERSTATE_MISSING,
    LINK_OPERSTATE_OFF,
    LINK_OPERSTATE_NO_CARRIER,
    LINK_OPERSTATE_DORMANT,
    LINK_OPERSTATE_DEGRADED_CARRIER,
    LINK_OPERSTATE_CARRIER,
    LINK_OPERSTATE_DEGRADED,
    LINK_OPERSTATE_ENSLAVED,
    LINK_OPERSTATE_ROUTABLE,
    _LINK_OPERSTATE_MAX,
    _LINK_OPERSTATE_INVALID = -EINVAL,
};

// The same numbers, as far as they speak of the carrier.
enum LinkCarrierState : int {
    LINK_CARRIER_STATE_OFF = LINK_OPERSTATE_OFF,
    LINK_CARRIER_STATE_NO_CARRIER = LINK_OPERSTATE_NO_CARRIER,
    LINK_CARRIER_STATE_DORMANT = LINK_OPERSTATE_DORMANT,
    LINK_CARRIER_STATE_DEGRADED_CARRIER = LINK_OPERSTATE_DEGRADED_CARRIER,
    LINK_CARRIER_STATE_CARRIER = LINK_OPERSTATE_CARRIER,
    LINK_CARRIER_STATE_ENSLAVED = LINK_OPERSTATE_ENSLAVED,
    _LINK_CARRIER_STATE_MAX,
    _LINK_CARRIER_STATE_INVALID = -EINVAL,
};

enum LinkAddressFamily : int {
    LINK_FAMILY_ANY,
    LINK_FAMILY_IPV4,
    LINK_FAMILY_IPV6,
    LINK_FAMILY_BOTH,
    _LINK_FAMILY_MAX,
    _LINK_FAMILY_INVALID = -EINVAL,
};

enum LinkAddressState : int {
    LINK_ADDRESS_STATE_OFF,
    LINK_ADDRESS_STATE_DEGRADED,
    LINK_ADDRESS_STATE_ROUTABLE,
    _LINK_ADDRESS_STATE_MAX,
    _LINK_ADDRESS_STATE_INVALID = -EINVAL,
};

enum LinkOnlineState : int {
    LINK_ONLINE_STATE_OFFLINE,
    LINK_ONLINE_STATE_PARTIAL,
    LINK_ONLINE_STATE_ONLINE,
    _LINK_ONLINE_STATE_MAX,
    _LINK_ONLINE_STATE_INVALID = -EINVAL,
};

enum BridgeState : int {
    BRIDGE_STATE_DISABLED,
    BRIDGE_STATE_LISTENING,
    BRIDGE_STATE_LEARNING,
    BRIDGE_STATE_FORWARDING,
    BRIDGE_STATE_BLOCKING, // has no name
    _BRIDGE_STATE_MAX,
    _BRIDGE_STATE_INVALID = -EINVAL,
};

struct LinkOperationalStateRange {
    LinkOperationalState min, max;
};

CV_API_BEGIN
DECLARE_NAMES(link_operstate, LinkOperationalState);
DECLARE_NAMES(link_carrier_state, LinkCarrierState);
DECLARE_NAMES(link_required_address_family, LinkAddressFamily);
DECLARE_NAMES(link_address_state, LinkAddressState);
DECLARE_NAMES(link_online_state, LinkOnlineState);
DECLARE_NAMES(bridge_state, BridgeState);

// "degraded:routable", either of which may be left out; one name alone is the minimum.
int parse_operational_state_range(const char *text, LinkOperationalStateRange *ret);
// Without any state there is nothing that speaks against it.
bool network_is_online(void);

// -ENODATA: unset. Lists return their length.
int cv_network_get_operational_state(char **ret);
int cv_network_get_carrier_state(char **ret);
int cv_network_get_address_state(char **ret);
int cv_network_get_ipv4_address_state(char **ret);
int cv_network_get_ipv6_address_state(char **ret);
int cv_network_get_online_state(char **ret);
int cv_network_get_dns(char ***ret);
int cv_network_get_ntp(char ***ret);
int cv_network_get_search_domains(char ***ret);
int cv_network_get_route_domains(char ***ret);

int cv_network_link_get_setup_state(int ifindex, char **ret);
int cv_network_link_get_network_file(int ifindex, char **ret);
int cv_network_link_get_network_file_dropins(int ifindex, char ***ret);
int cv_network_link_get_operational_state(int ifindex, char **ret);
int cv_network_link_get_required_family_for_online(int ifindex, char **ret);
int cv_network_link_get_carrier_state(int ifindex, char **ret);
int cv_network_link_get_address_state(int ifindex, char **ret);
int cv_network_link_get_ipv4_address_state(int ifindex, char **ret);
int cv_network_link_get_ipv6_address_state(int ifindex, char **ret);
int cv_network_link_get_online_state(int ifindex, char **ret);
int cv_network_link_get_dhcp6_client_iaid_string(int ifindex, char **ret);
int cv_network_link_get_dhcp6_client_duid_string(int ifindex, char **ret);
int cv_network_link_get_required_operstate_for_online(int ifindex, char **ret);
int cv_network_link_get_activation_policy(int ifindex, char **ret);
int cv_network_link_get_llmnr(int ifindex, char **ret);
int cv_network_link_get_mdns(int ifindex, char **ret);
int cv_network_link_get_dns_over_tls(int ifindex, char **ret);
int cv_network_link_get_dnssec(int ifindex, char **ret);
int cv_network_link_get_captive_portal(int ifindex, char **ret);
int cv_network_link_get_dnssec_negative_trust_anchors(int ifindex, char ***ret);
int cv_network_link_get_dns(int ifindex, char ***ret);
int cv_network_link_get_ntp(int ifindex, char ***ret);
int cv_network_link_get_sip(int ifindex, char ***ret);
int cv_network_link_get_search_domains(int ifindex, char ***ret);
int cv_network_link_get_route_domains(int ifindex, char ***ret);
int cv_network_link_get_required_for_online(int ifindex);
int cv_network_link_get_dns_default_route(int ifindex);
int cv_network_link_get_carrier_bound_to(int ifindex, int **ret); // these two end with a 0
int cv_network_link_get_carrier_bound_by(int ifindex, int **ret);
int network_link_get_operational_state(int ifindex, LinkOperationalState *ret);
int cv_network_link_get_stat(int ifindex, struct stat *ret);

// Becomes readable when the state of a link changes. The category is "links" or NULL, which is the same.
int cv_network_monitor_new(cv_network_monitor **ret, const char *category);
cv_network_monitor *cv_network_monitor_unref(cv_network_monitor *monitor);
int cv_network_monitor_flush(cv_network_monitor *monitor);
int cv_network_monitor_get_fd(cv_network_monitor *monitor);
int cv_network_monitor_get_events(cv_network_monitor *monitor);
int cv_network_monitor_get_timeout(cv_network_monitor *monitor, uint64_t *ret_usec);
CV_API_END
