#include "shared/interfaces/wifi-queries.h"

#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/generic-netlink.h"

#include <linux/nl80211.h>
#include <net/ethernet.h>

static constexpr NameTable<int, NUM_NL80211_IFTYPES> interface_types{
    {{NL80211_IFTYPE_ADHOC, "ad-hoc"},
     {NL80211_IFTYPE_STATION, "station"},
     {NL80211_IFTYPE_AP, "ap"},
     {NL80211_IFTYPE_AP_VLAN, "ap-vlan"},
     {NL80211_IFTYPE_WDS, "wds"},
     {NL80211_IFTYPE_MONITOR, "monitor"},
     {NL80211_IFTYPE_MESH_POINT, "mesh-point"},
     {NL80211_IFTYPE_P2P_CLIENT, "p2p-client"},
     {NL80211_IFTYPE_P2P_GO, "p2p-go"},
     {NL80211_IFTYPE_P2P_DEVICE, "p2p-device"},
     {NL80211_IFTYPE_OCB, "ocb"},
     {NL80211_IFTYPE_NAN, "nan"}}};
DEFINE_NAMES_WITH_GAPS(nl80211_iftype, int, interface_types);

// By their numbers, from 1 on.
static constexpr const char *commands[] = {
    "get_wiphy",
    "set_wiphy",
    "new_wiphy",
    "del_wiphy",
    "get_interface",
    "set_interface",
    "new_interface",
    "del_interface",
    "get_key",
    "set_key",
    "new_key",
    "del_key",
    "get_beacon",
    "set_beacon",
    "start_ap",
    "stop_ap",
    "get_station",
    "set_station",
    "new_station",
    "del_station",
    "get_mpath",
    "set_mpath",
    "new_mpath",
    "del_mpath",
    "set_bss",
    "set_reg",
    "req_set_reg",
    "get_mesh_config",
    "set_mesh_config",
    "set_mgmt_extra_ie",
    "get_reg",
    "get_scan",
    "trigger_scan",
    "new_scan_results",
    "scan_aborted",
    "reg_change",
    "authenticate",
    "associate",
    "deauthenticate",
    "disassociate",
    "michael_mic_failure",
    "reg_beacon_hint",
    "join_ibss",
    "leave_ibss",
    "testmode",
    "connect",
    "roam",
    "disconnect",
    "set_wiphy_netns",
    "get_survey",
    "new_survey_results",
    "set_pmksa",
    "del_pmksa",
    "flush_pmksa",
    "remain_on_channel",
    "cancel_remain_on_channel",
    "set_tx_bitrate_mask",
    "register_frame",
    "frame",
    "frame_tx_status",
    "set_power_save",
    "get_power_save",
    "set_cqm",
    "notify_cqm",
    "set_channel",
    "set_wds_peer",
    "frame_wait_cancel",
    "join_mesh",
    "leave_mesh",
    "unprot_deauthenticate",
    "unprot_disassociate",
    "new_peer_candidate",
    "get_wowlan",
    "set_wowlan",
    "start_sched_scan",
    "stop_sched_scan",
    "sched_scan_results",
    "sched_scan_stopped",
    "set_rekey_offload",
    "pmksa_candidate",
    "tdls_oper",
    "tdls_mgmt",
    "unexpected_frame",
    "probe_client",
    "register_beacons",
    "unexpected_4addr_frame",
    "set_noack_map",
    "ch_switch_notify",
    "start_p2p_device",
    "stop_p2p_device",
    "conn_failed",
    "set_mcast_rate",
    "set_mac_acl",
    "radar_detect",
    "get_protocol_features",
    "update_ft_ies",
    "ft_event",
    "crit_protocol_start",
    "crit_protocol_stop",
    "get_coalesce",
    "set_coalesce",
    "channel_switch",
    "vendor",
    "set_qos_map",
    "add_tx_ts",
    "del_tx_ts",
    "get_mpp",
    "join_ocb",
    "leave_ocb",
    "ch_switch_started_notify",
    "tdls_channel_switch",
    "tdls_cancel_channel_switch",
    "wiphy_reg_change",
    "abort_scan",
    "start_nan",
    "stop_nan",
    "add_nan_function",
    "del_nan_function",
    "change_nan_config",
    "nan_match",
    "set_multicast_to_unicast",
    "update_connect_params",
    "set_pmk",
    "del_pmk",
    "port_authorized",
    "reload_regdb",
    "external_auth",
    "sta_opmode_changed",
    "control_port_frame",
    "get_ftm_responder_stats",
    "peer_measurement_start",
    "peer_measurement_result",
    "peer_measurement_complete",
    "notify_radar",
    "update_owe_info",
    "probe_mesh_link",
    "set_tid_config",
    "unprot_beacon",
    "control_port_frame_tx_status",
    "set_sar_specs",
    "obss_color_collision",
    "color_change_request",
    "color_change_started",
    "color_change_aborted",
    "color_change_completed",
};
static_assert(ELEMENTSOF(commands) == NL80211_CMD_COLOR_CHANGE_COMPLETED);

const char *nl80211_cmd_to_string(int command) {
    return command >= 1 && static_cast<size_t>(command) <= ELEMENTSOF(commands) ? commands[command - 1]
                                                                                : nullptr;
}

static int new_request(cv_netlink *genl, uint8_t command, int ifindex, bool dump, cv_netlink_message **ret) {
    int r = cv_genl_message_new(genl, "nl80211", command, ret);
    if (r < 0)
        return log_debug_errno(r, "Failed to create generic netlink message: %m");
    if (dump)
        r = cv_netlink_message_set_flags(*ret, NLM_F_REQUEST | NLM_F_ACK | NLM_F_DUMP);
    if (r < 0)
        return log_debug_errno(r, "Failed to set dump flag: %m");
    r = cv_netlink_message_append_u32(*ret, NL80211_ATTR_IFINDEX, static_cast<uint32_t>(ifindex));
    return r < 0 ? log_debug_errno(r, "Could not append NL80211_ATTR_IFINDEX attribute: %m") : 0;
}

// 1 for an answer of the right family.
static int check_family(cv_netlink *genl, cv_netlink_message *reply) {
    const char *family;
    const int r = cv_genl_message_get_family_name(genl, reply, &family);
    if (r < 0)
        return log_debug_errno(r, "Failed to determine genl family: %m");
    if (streq(family, "nl80211"))
        return 1;
    log_debug("Received message of unexpected genl family '%s', ignoring.", family);
    return 0;
}

// NULL for a network without a name, or one with a name that is no text.
static int read_ssid(cv_netlink_message *reply, OwnedString *ret) {
    size_t length;
    Owned<void, free> ssid;
    const int r = cv_netlink_message_read_data_suffix0(reply, NL80211_ATTR_SSID, &length, Out(ssid));
    if (r == -ENODATA)
        return 0;
    if (r < 0)
        return log_debug_errno(r, "Failed to get NL80211_ATTR_SSID attribute: %m");
    if (length == 0)
        log_debug("SSID has zero length, ignoring it.");
    else if (strlen(static_cast<char *>(ssid.get())) != length)
        log_debug("SSID contains NUL characters, ignoring it.");
    else
        ret->reset(static_cast<char *>(ssid.release()));
    return 0;
}

// 1 with what the kernel says.
static int ask_for_interface(cv_netlink *genl, int ifindex, int *ret_iftype, OwnedString *ret_ssid) {
    OwnedNetlinkMessage request, reply;
    TRY(new_request(genl, NL80211_CMD_GET_INTERFACE, ifindex, false, Out(request)));
    int r = cv_netlink_call(genl, request.get(), 0, Out(reply));
    if (r == -ENODEV) {
        log_debug("Failed to request information about wifi interface %d. "
                  "The device doesn't seem to have nl80211 interface. Ignoring.",
                  ifindex);
        return 0;
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to request information about wifi interface %d: %m", ifindex);
    if (!reply) {
        log_debug("No reply received to request for information about wifi interface %d, ignoring.", ifindex);
        return 0;
    }
    r = cv_netlink_message_get_errno(reply.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to get information about wifi interface %d: %m", ifindex);
    if (TRY(check_family(genl, reply.get())) == 0)
        return 0;
    uint32_t iftype;
    r = cv_netlink_message_read_u32(reply.get(), NL80211_ATTR_IFTYPE, &iftype);
    if (r < 0)
        return log_debug_errno(r, "Failed to get NL80211_ATTR_IFTYPE attribute: %m");
    TRY(read_ssid(reply.get(), ret_ssid));
    *ret_iftype = static_cast<int>(iftype);
    return 1;
}

int wifi_get_interface(cv_netlink *genl, int ifindex, int *ret_iftype, char **ret_ssid) {
    check(genl && ifindex > 0);
    int iftype = NL80211_IFTYPE_UNSPECIFIED;
    OwnedString ssid;
    const int r = TRY(ask_for_interface(genl, ifindex, &iftype, &ssid));
    if (ret_iftype)
        *ret_iftype = iftype;
    if (ret_ssid)
        *ret_ssid = ssid.release();
    return r;
}

int wifi_get_station(cv_netlink *genl, int ifindex, ether_addr *ret_bssid) {
    check(genl && ifindex > 0 && ret_bssid);
    OwnedNetlinkMessage request, reply;
    TRY(new_request(genl, NL80211_CMD_GET_STATION, ifindex, true, Out(request)));
    int r = cv_netlink_call(genl, request.get(), 0, Out(reply));
    if (r < 0)
        return log_debug_errno(r, "Failed to request information about wifi station: %m");
    if (!reply) {
        log_debug("No reply received to request for information about wifi station, ignoring.");
        *ret_bssid = {};
        return 0;
    }
    r = cv_netlink_message_get_errno(reply.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to get information about wifi station: %m");
    ether_addr bssid = {};
    const bool known = TRY(check_family(genl, reply.get())) > 0;
    r = known ? cv_netlink_message_read_ether_addr(reply.get(), NL80211_ATTR_MAC, &bssid) : -ENODATA;
    if (r < 0 && r != -ENODATA)
        return log_debug_errno(r, "Failed to get NL80211_ATTR_MAC attribute: %m");
    *ret_bssid = bssid;
    return r >= 0;
}
