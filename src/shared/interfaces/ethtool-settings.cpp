/*
 * Turns the text of network card settings into the values that the setters of ethtool.h take. In
 * the parsers written out here, an empty value puts the target back to unset, and a bad single
 * value is logged and leaves the target as it was. The two lists of words skip a bad word, keep
 * the others and add to what earlier assignments stored.
 */
#include "shared/interfaces/ethtool-settings.h"

#include "basic/numbers/number-parse.h"
#include "basic/time/time-parse.h"
#include "shared/config/setting-parsers.h"
#include "shared/interfaces/ethtool.h"

#include <linux/ethtool.h>

NAME_PARSER(duplex, Duplex, duplex_from_string, "Failed to parse duplex setting, ignoring: %s")
NAME_PARSER(port, EthernetPort, port_from_string, "Failed to parse Port setting, ignoring: %s")

CONFIG_PARSER(config_parse_mdi) {
    TARGET(uint8_t, target);
    if (is_empty(rvalue))
        *target = ETH_TP_MDI_INVALID;
    else if (streq_any(rvalue, "mdi", "straight"))
        *target = ETH_TP_MDI;
    else if (streq_any(rvalue, "mdi-x", "mdix", "crossover"))
        *target = ETH_TP_MDI_X;
    else if (streq(rvalue, "auto"))
        *target = ETH_TP_MDI_AUTO;
    else
        return ignore_setting(0, "Failed to parse %s= setting, ignoring assignment: %s", lvalue, rvalue);
    return 0;
}

// Bits go straight into the target, so modes accepted before a splitting error stay set. Mode bit
// 37 lands in word 37 / 32 = 1 as 1 << 5. The target has 4 words, so a bit from the name table
// must stay below 128.
CONFIG_PARSER(config_parse_advertise) {
    TARGET(uint32_t, target);
    if (is_empty(rvalue)) {
        memset(target, 0, N_ADVERTISE * sizeof *target);
        return 0;
    }
    SettingWords words(rvalue);
    while (words.next()) {
        const int mode = ethtool_link_mode_bit_from_string(words.word.get());
        if (mode < 0)
            ignore_setting(mode, "Failed to parse advertise mode, ignoring: %s", words.word.get());
        else
            target[mode / 32] |= uint32_t(1) << mode % 32;
    }
    return finish_words(words, "Failed to split advertise modes '%s', ignoring assignment: %m", rvalue);
}

CONFIG_PARSER(config_parse_wol) {
    TARGET(uint32_t, target);
    if (is_empty(rvalue)) {
        *target = WOL_UNSET;
        return 0;
    }
    if (streq(rvalue, "off")) {
        *target = 0;
        return 0;
    }
    // Gathered apart from the target, so that a value which can't be split to its end changes
    // nothing.
    uint32_t options = 0;
    SettingWords words(rvalue);
    while (words.next()) {
        const uint32_t option = wol_option_from_string(words.word.get());
        if (option == 0)
            ignore_setting(0, "Unknown wake-on-lan mode '%s', ignoring.", words.word.get());
        options |= option;
    }
    // WOL_UNSET has all bits set, so adding to it would lose the new options; the first list
    // replaces it instead. "phy" and then "magic" give 1 and then 1 | 32 = 33.
    if (words.result == 0)
        *target = *target == WOL_UNSET ? options : *target | options;
    return finish_words(words, "Failed to split wake-on-lan modes '%s', ignoring assignment: %m", rvalue);
}

CONFIG_PARSER(config_parse_ring_buffer_or_channel) {
    TARGET(OptionalU32, target);
    if (is_empty(rvalue)) {
        *target = {};
        return 0;
    }
    // "max" leaves the count at 0 but marks it as set, which change_counts() takes for the card's
    // maximum. A written 0 is refused below, so it can't be mistaken for that.
    uint32_t count = 0;
    if (!streq(rvalue, "max")) {
        if (const int r = safe_atou(rvalue, &count); r < 0)
            return ignore_setting(r, "Failed to parse %s=, ignoring: %s", lvalue, rvalue);
        if (count == 0)
            return ignore_setting(0, "Invalid %s= value, ignoring: %s", lvalue, rvalue);
    }
    *target = {count, true};
    return 0;
}

CONFIG_PARSER(config_parse_coalesce_u32) {
    TARGET(OptionalU32, target);
    if (is_empty(rvalue)) {
        *target = {};
        return 0;
    }
    uint32_t value;
    if (const int r = safe_atou(rvalue, &value); r < 0)
        return ignore_setting(r, "Failed to parse %s=, ignoring: %s", lvalue, rvalue);
    *target = {value, true};
    return 0;
}

CONFIG_PARSER(config_parse_coalesce_sec) {
    TARGET(OptionalU32, target);
    if (is_empty(rvalue)) {
        *target = {};
        return 0;
    }
    usec_t time;
    if (const int r = parse_sec(rvalue, &time); r < 0)
        return ignore_setting(r, "Failed to parse coalesce setting value, ignoring: %s", rvalue);
    // The target holds microseconds in 32 bits, so about 71 minutes is the longest time; a longer
    // one would be cut off by the cast.
    if (time > UINT32_MAX)
        return ignore_setting(0, "Too large %s= value, ignoring: %s", lvalue, rvalue);
    if (time == 0 && streq_any(lvalue, "StatisticsBlockCoalesceSec", "CoalescePacketRateSampleIntervalSec"))
        return ignore_setting(0, "Invalid %s= value, ignoring: %s", lvalue, rvalue);
    *target = {static_cast<uint32_t>(time), true};
    return 0;
}
