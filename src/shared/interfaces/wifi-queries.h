#pragma once
// What the kernel knows about a Wi-Fi interface: its type and its network. The types and commands are those
// of <linux/nl80211.h>.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

struct cv_netlink;
struct ether_addr;

CV_API_BEGIN
DECLARE_NAMES(nl80211_iftype, int);
const char *nl80211_cmd_to_string(int command);

// The connection is one for generic netlink. 1 with the answer; 0: this is no Wi-Fi interface, and for a
// station also that it is connected to nobody. Then type, name and address are 0, NULL and zeros.
int wifi_get_interface(cv_netlink *genl, int ifindex, int *ret_iftype, char **ret_ssid);
int wifi_get_station(cv_netlink *genl, int ifindex, ether_addr *ret_bssid);
CV_API_END
