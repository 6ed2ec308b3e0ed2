#pragma once
// Which network interfaces a configuration file is for. Lists of patterns are alternatives; one that begins
// with "!" rules out what it matches.
#include "basic/net/link-address.h"
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "shared/config/config-files.h"

struct Set;
struct cv_device;

// What is empty matches everything.
struct NetMatch {
    Set *hw_addr, *permanent_hw_addr; // of hw_addr_data
    strv path;
    strv driver;
    strv iftype;
    strv kind;
    strv ifname;
    strv property; // "KEY=PATTERN", all of which must hold
    strv wlan_iftype;
    strv ssid;
    Set *bssid; // of ether_addr
};

CV_API_BEGIN
void net_match_clear(NetMatch *match);
bool net_match_is_empty(const NetMatch *match);
bool net_condition_test_strv(const char *const *patterns, const char *text);
// 1 or 0. What isn't known about the interface is NULL.
int net_match_config(const NetMatch *match, cv_device *device, const hw_addr_data *hw_addr,
                     const hw_addr_data *permanent_hw_addr, const char *driver, uint16_t iftype,
                     const char *kind, const char *ifname, const char *const *alternative_names,
                     int wlan_iftype, const char *ssid, const ether_addr *bssid);

CONFIG_PARSER(config_parse_match_strv);    // these three: char **, appends
CONFIG_PARSER(config_parse_match_ifnames); // ltype: IfnameValidFlags
CONFIG_PARSER(config_parse_match_property);
CONFIG_PARSER(config_parse_net_condition); // Condition *, ltype: ConditionType; one of each type
CV_API_END
