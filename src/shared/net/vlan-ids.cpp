/*
 * Reads VLAN numbers and ranges from text and offers configuration parsers on top, which report a
 * bad value through ignore_setting.
 */
#include "shared/net/vlan-ids.h"

#include "basic/numbers/number-parse.h"
#include "fundamental/result.h"
#include "shared/config/setting-parsers.h"

int parse_vlanid(const char *text, uint16_t *ret) {
    check(text && ret);
    uint16_t id;
    TRY(safe_atou16(text, &id));
    // 4095 fits the 12-bit field but is reserved by the standard.
    if (id > VLANID_MAX)
        return -ERANGE;
    *ret = id;
    return 0;
}

int parse_vid_range(const char *text, uint16_t *ret_first, uint16_t *ret_last) {
    check(text && ret_first && ret_last);
    unsigned first, last;
    TRY(parse_range(text, &first, &last));
    // Checked while still unsigned, since narrowing would turn 65546 into 10. Equal ends are
    // allowed, reversed ones are not.
    if (first > VLANID_MAX || last > VLANID_MAX || last < first)
        return -EINVAL;
    *ret_first = static_cast<uint16_t>(first);
    *ret_last = static_cast<uint16_t>(last);
    return 0;
}

CONFIG_PARSER(config_parse_vlanid) {
    TARGET(uint16_t, target);
    const int r = parse_vlanid(rvalue, target);
    if (r == -ERANGE)
        return ignore_setting(r, "VLAN identifier outside of valid range 0…4094, ignoring: %s", rvalue);
    return r < 0 ? ignore_setting(r, "Failed to parse VLAN identifier value, ignoring: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_default_port_vlanid) {
    TARGET(uint16_t, target);
    // Has to come before the number parser, which would refuse the word.
    if (streq(rvalue, "none")) {
        *target = 0;
        return 0;
    }
    return config_parse_vlanid(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                               userdata);
}
