// Parsers of [SR-IOV] sections. One bad value spoils its section: half of the settings could do harm.
#include "shared/interfaces/virtual-functions.h"

#include "basic/net/link-address.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/result.h"
#include "shared/config/setting-parsers.h"

#include <limits.h>
#include <linux/if_ether.h>

constexpr uint32_t MAX_FUNCTIONS = INT_MAX, MAX_VLAN = 4095;

// Begins a parser with the record that it fills in.
#define SECTION(sr_iov)                                                                                      \
    TARGET(OrderedHashmap *, sections);                                                                      \
    SriovSection *sr_iov;                                                                                    \
    TRY(sr_iov_new_static(sections, filename, section_line, &sr_iov))
#define drop_section(error, ...) (sr_iov_free_or_set_invalidp(&sr_iov), ignore_setting(error, __VA_ARGS__))

static constexpr struct {
    const char *setting;
    uint32_t SriovSection::*field;
    uint32_t unset, min, max;
    const char *message; // for a number out of range
} numbers[] = {
    {"VirtualFunction", &SriovSection::vf, UINT32_MAX, 0, MAX_FUNCTIONS - 1,
     "Invalid SR-IOV virtual function: %u"},
    {"VLANId", &SriovSection::vlan, 0, 1, MAX_VLAN, "Invalid SR-IOV VLANId: %u"},
    {"QualityOfService", &SriovSection::qos, 0, 0, UINT32_MAX, nullptr},
};

CONFIG_PARSER(config_parse_sr_iov_uint32) {
    SECTION(sr_iov);
    for (const auto &[setting, field, unset, min, max, message] : numbers) {
        if (!streq(lvalue, setting))
            continue;
        uint32_t number = unset;
        const int r = is_empty(rvalue) ? 0 : safe_atou(rvalue, &number);
        if (r < 0)
            return drop_section(r, "Failed to parse SR-IOV '%s=', ignoring assignment: %s", lvalue, rvalue);
        if (!is_empty(rvalue) && (number < min || number > max))
            return drop_section(0, message, number);
        sr_iov->*field = number;
        return 0;
    }
    check_not_reached();
}

CONFIG_PARSER(config_parse_sr_iov_vlan_proto) {
    SECTION(sr_iov);
    if (is_empty(rvalue) || streq(rvalue, "802.1Q"))
        sr_iov->vlan_proto = ETH_P_8021Q;
    else if (streq(rvalue, "802.1ad"))
        sr_iov->vlan_proto = ETH_P_8021AD;
    else
        return drop_section(0, "Invalid SR-IOV '%s=', ignoring assignment: %s", lvalue, rvalue);
    return 0;
}

static constexpr struct {
    const char *setting;
    int SriovSection::*field;
} switches[] = {
    {"MACSpoofCheck", &SriovSection::vf_spoof_check_setting},
    {"QueryReceiveSideScaling", &SriovSection::query_rss},
    {"Trust", &SriovSection::trust},
};

CONFIG_PARSER(config_parse_sr_iov_boolean) {
    SECTION(sr_iov);
    const int value = is_empty(rvalue) ? -1 : parse_boolean(rvalue);
    if (!is_empty(rvalue) && value < 0)
        return drop_section(value, "Failed to parse '%s=', ignoring: %s", lvalue, rvalue);
    for (const auto &[setting, field] : switches)
        if (streq(lvalue, setting)) {
            sr_iov->*field = value;
            return 0;
        }
    check_not_reached();
}

CONFIG_PARSER(config_parse_sr_iov_link_state) {
    SECTION(sr_iov);
    if (is_empty(rvalue))
        sr_iov->link_state = _SR_IOV_LINK_STATE_INVALID;
    else if (streq(rvalue, "auto"))
        sr_iov->link_state = SR_IOV_LINK_STATE_AUTO;
    else if (const int r = parse_boolean(rvalue); r >= 0)
        sr_iov->link_state = r ? SR_IOV_LINK_STATE_ENABLE : SR_IOV_LINK_STATE_DISABLE;
    else
        return drop_section(r, "Failed to parse SR-IOV '%s=', ignoring assignment: %s", lvalue, rvalue);
    return 0;
}

CONFIG_PARSER(config_parse_sr_iov_mac) {
    SECTION(sr_iov);
    if (is_empty(rvalue))
        sr_iov->mac = {};
    else if (const int r = parse_ether_addr(rvalue, &sr_iov->mac); r < 0)
        return drop_section(r, "Failed to parse SR-IOV '%s=', ignoring assignment: %s", lvalue, rvalue);
    return 0;
}

CONFIG_PARSER(config_parse_sr_iov_num_vfs) {
    TARGET(uint32_t, target);
    uint32_t number = UINT32_MAX;
    if (const int r = is_empty(rvalue) ? 0 : safe_atou(rvalue, &number); r < 0)
        return ignore_setting(r, "Failed to parse %s=, ignoring assignment: %s", lvalue, rvalue);
    if (!is_empty(rvalue) && number > MAX_FUNCTIONS)
        return ignore_setting(0,
                              "The number of SR-IOV virtual functions is too large. It must be equal to "
                              "or smaller than 2147483647. Ignoring assignment: %u",
                              number);
    *target = number;
    return 0;
}
