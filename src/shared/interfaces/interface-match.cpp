/*
 * Decides whether a network interface fits a set of criteria, and parses the settings that fill
 * them. The parsers store words as glob patterns, with a leading "!" kept in the string;
 * net_match_config() later reads that sign back and requires all criteria to hold. A criterion
 * without patterns or addresses set lets anything through, so an empty match fits every interface.
 * The two tables of members below are what clearing and the emptiness test run over.
 */
#include "shared/interfaces/interface-match.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device.h"
#include "shared/conditions/start-conditions.h"
#include "shared/config/setting-parsers.h"
#include "shared/interfaces/interface-identity.h"
#include "shared/interfaces/wifi-queries.h"

#include <fnmatch.h>

// A new set or list in NetMatch must be added to these tables, or net_match_clear() would leak it
// and net_match_is_empty() would overlook it.
static constexpr Set *NetMatch::*sets[] = {&NetMatch::hw_addr, &NetMatch::permanent_hw_addr,
                                           &NetMatch::bssid};
static constexpr strv NetMatch::*lists[] = {&NetMatch::path,        &NetMatch::driver, &NetMatch::iftype,
                                            &NetMatch::kind,        &NetMatch::ifname, &NetMatch::property,
                                            &NetMatch::wlan_iftype, &NetMatch::ssid};

// Frees the contents but not the struct itself. The members are overwritten with what the free
// functions return, so no old pointers stay behind.
void net_match_clear(NetMatch *match) {
    if (!match)
        return;
    for (const auto set : sets)
        match->*set = set_free(match->*set);
    for (const auto list : lists)
        match->*list = strv_free(match->*list);
}

bool net_match_is_empty(const NetMatch *match) {
    check(match);
    for (const auto set : sets)
        if (!set_isempty(match->*set))
            return false;
    for (const auto list : lists)
        if (!strv_is_empty(match->*list))
            return false;
    return true;
}

// ---- Matching ----

// Patterns with a "!" rule out, the others are alternatives.
static bool patterns_match(const char *const *patterns, const auto &fits) {
    // With no positive pattern, whatever isn't ruled out matches. For "!eth*", wlan0 fits and eth0
    // doesn't; for "en*" and "!en5", en1 fits but en5 doesn't, whichever pattern comes first. An
    // empty list fits everything.
    bool matches = false, has_positive = false;
    for (const char *pattern : each_string(patterns)) {
        const bool negative = *pattern == '!';
        has_positive |= !negative;
        // Adding the bool steps over the "!" and leaves other patterns at their first character.
        if (!fits(pattern + negative))
            continue;
        if (negative)
            return false;
        matches = true;
    }
    return matches || !has_positive;
}

bool net_condition_test_strv(const char *const *patterns, const char *text) {
    // A missing text fits no glob: a list with positive patterns then fails, while one with
    // nothing but "!" patterns passes.
    return patterns_match(patterns, [&](const char *glob) { return text && fnmatch(glob, text, 0) == 0; });
}

static bool one_name_matches(const char *const *patterns, const char *ifname,
                             const char *const *alternative_names) {
    // All names are tried within one pattern, not the whole list for each name. So a "!" pattern
    // that hits any alternative name rules the interface out, even if its main name fits a
    // positive pattern.
    return patterns_match(patterns, [&](const char *glob) {
        if (ifname && fnmatch(glob, ifname, 0) == 0)
            return true;
        for (const char *name : each_string(alternative_names))
            if (fnmatch(glob, name, 0) == 0)
                return true;
        return false;
    });
}

// Unlike the other lists, these patterns must all hold, so the first one that fails ends the loop.
// Returns 1 or 0, or a negative error when memory runs out.
static int properties_match(const char *const *patterns, cv_device *device) {
    for (const char *pattern : each_string(patterns)) {
        const bool negative = *pattern == '!';
        pattern += negative;
        const size_t key_length = strcspn(pattern, "=");
        const OwnedString key = TRY_NEW(OwnedString(strndup(pattern, key_length)));
        const char *value;
        // Looks up the part before "=" as a property and matches the part after it as a glob.
        // Without a device, a "=" or the property, this is false, which fails a plain pattern but
        // satisfies a "!" one. The value is read only after the lookup succeeded, so the order of
        // these tests matters.
        const bool matches = device && pattern[key_length] &&
                             cv_device_get_property_value(device, key.get(), &value) >= 0 &&
                             fnmatch(pattern + key_length + 1, value, 0) == 0;
        if (matches == negative)
            return 0;
    }
    return 1;
}

// No set means no restriction. Once there is one, an interface whose address isn't known can't
// match.
static bool is_listed(const Set *set, const void *address) {
    return !set || (address && set_contains(set, address));
}

int net_match_config(const NetMatch *match, cv_device *device, const hw_addr_data *hw_addr,
                     const hw_addr_data *permanent_hw_addr, const char *driver, uint16_t iftype,
                     const char *kind, const char *ifname, const char *const *alternative_names,
                     int wlan_iftype, const char *ssid, const ether_addr *bssid) {
    check(match);
    OwnedString type;
    // Other errors, such as an unknown type, leave the string NULL and are judged like any missing
    // text. Running out of memory must not pass for a mismatch.
    if (net_get_type_string(device, iftype, Out(type)) == -ENOMEM)
        return -ENOMEM;
    const char *path = nullptr;
    if (device)
        (void) cv_device_get_property_value(device, "ID_PATH", &path);

    // 1 when everything fits and 0 when something doesn't; TRY leaves the function with the
    // negative error if the property check fails.
    return is_listed(match->hw_addr, hw_addr) && is_listed(match->permanent_hw_addr, permanent_hw_addr) &&
           net_condition_test_strv(match->path, path) && net_condition_test_strv(match->driver, driver) &&
           net_condition_test_strv(match->iftype, type.get()) && net_condition_test_strv(match->kind, kind) &&
           one_name_matches(match->ifname, ifname, alternative_names) &&
           TRY(properties_match(match->property, device)) &&
           net_condition_test_strv(match->wlan_iftype, nl80211_iftype_to_string(wlan_iftype)) &&
           net_condition_test_strv(match->ssid, ssid) && is_listed(match->bssid, bssid);
}

// ---- Settings ----

// A "!" in front is for all words.
static int add_patterns(strv *patterns, const char *value, ExtractFlags flags, const auto &accepts) {
    // An empty assignment drops the patterns collected so far; others add to them.
    if (is_empty(value)) {
        *patterns = strv_free(*patterns);
        return 0;
    }
    // The sign is taken off once and put before each word, so "!eth* wl*" is stored as "!eth*" and
    // "!wl*". Mixing both kinds takes separate assignments.
    const char *sign = *value == '!' ? "!" : "";
    SettingWords words(value + strlen(sign), flags);
    while (words.next())
        if (accepts(words.word.get()))
            TRY(strv_take(patterns, strjoin(sign, words.word.get())));
    // Words accepted before a splitting error stay in the list, although the callers then log the
    // value as ignored.
    return words.result;
}

CONFIG_PARSER(config_parse_match_strv) {
    TARGET(strv, target);
    // Backslashes are kept in the words, as fnmatch() gives them a meaning of its own.
    const int r = add_patterns(target, rvalue, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE,
                               [](const char *) { return true; });
    return r == -ENOMEM ? log_oom() : r < 0 ? ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_match_ifnames) {
    TARGET(strv, target);
    const int r = add_patterns(target, rvalue, ExtractFlags{}, [&](const char *word) {
        // The parser table's ltype carries the flags that say which names are valid here. The word
        // is judged without its "!", which add_patterns() has already taken off.
        const bool valid = ifname_valid_full(word, static_cast<IfnameValidFlags>(ltype));
        if (!valid)
            ignore_setting(0, "Interface name is not valid or too long, ignoring assignment: %s", word);
        return valid;
    });
    return r == -ENOMEM ? log_oom()
           : r < 0      ? ignore_setting(r, "Failed to parse interface name list, ignoring: %s", rvalue)
                        : 0;
}

CONFIG_PARSER(config_parse_match_property) {
    TARGET(strv, target);
    const int r = add_patterns(target, rvalue, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE, [&](const char *word) {
        // Insists on the form of an assignment, because properties_match() splits each pattern at
        // its first "=".
        const bool valid = env_assignment_is_valid(word);
        if (!valid)
            ignore_setting(0, "Invalid property or value, ignoring assignment: %s", word);
        return valid;
    });
    return r == -ENOMEM ? log_oom() : r < 0 ? ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_net_condition) {
    TARGET(Condition *, conditions);
    const auto type = static_cast<ConditionType>(ltype);
    Condition *condition = nullptr;
    if (!is_empty(rvalue)) {
        const bool negate = *rvalue == '!';
        // The new condition is made before the old ones are freed, so that running out of memory
        // leaves the list as it was.
        condition = condition_new(type, rvalue + negate, false, negate);
        if (!condition)
            return log_oom();
    }
    *conditions = condition_free_list_type(*conditions, type);
    // The list is shared by several types. Those of this type have just been removed, so the
    // latest assignment replaces earlier ones, and an empty value merely removes them.
    if (condition)
        list_prepend<&Condition::links>(*conditions, condition);
    return 0;
}
