/*
 * Drives the matching of a network interface against settings by feeding text through the config
 * parsers and asking the matcher for a verdict. One table checks bare pattern lists. AMatch then
 * fills a NetMatch through the parsers and compares it with one fixed interface, so a case names
 * just the field that it changes. The remaining tests look at what the parsers store and log, and
 * at how conditions replace one another in a list.
 */
#include "shared/interfaces/interface-match.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/net/socket-helpers.h"
#include "libcorvane/cv-device/device.h"
#include "shared/conditions/start-conditions.h"
#include "shared/config/config-values.h"
#include "tests/support/captured-output.h"
#include "tests/support/device-tree.h"

#include <gmock/gmock.h>
#include <linux/nl80211.h>
#include <net/if_arp.h>

using std::string;
using testing::HasSubstr;

namespace {

// Feeds the values one after another to the same target, like repeated assignments of one setting,
// and returns what was logged meanwhile. The parser has to return 0 for bad input too, so a
// rejected value shows up in the returned text and not as a failure.
template <typename Target>
string parse(ConfigParserCallback parser, int ltype, Target *target,
             std::initializer_list<const char *> values) {
    return errors_of([&] {
        for (const char *value : values)
            EXPECT_EQ(parser(nullptr, "test", 1, "Match", 1, "Name", ltype, value, target, nullptr), 0);
    });
}

TEST(InterfaceMatch, PatternsAreAlternativesOrVetoes) {
    struct Case {
        std::initializer_list<const char *> patterns;
        const char *text;
        bool matches;
    };
    // With en* and !enp3s0, enp4s0 fits the plain pattern and no veto, enp3s0 fits both and the
    // veto wins, and wlan0 is not vetoed but fits no plain pattern. A list of vetoes alone accepts
    // whatever they don't name, even a missing text, while a plain pattern needs a text to match.
    for (const auto &[patterns, text, matches] :
         std::initializer_list<Case>{{{}, nullptr, true},
                                     {{"!eth0"}, "eth1", true},
                                     {{"!eth0"}, nullptr, true},
                                     {{"!eth0"}, "eth0", false},
                                     {{"en*", "!enp3s0"}, "enp4s0", true},
                                     {{"en*", "!enp3s0"}, "enp3s0", false},
                                     {{"en*", "!enp3s0"}, "wlan0", false},
                                     {{"en*"}, nullptr, false},
                                     {{"a", "b"}, "b", true}}) {
        OwnedStrings list;
        for (const char *pattern : patterns)
            ASSERT_EQ(strv_extend(InOut(list), pattern), 0);
        EXPECT_EQ(net_condition_test_strv(list.get(), text), matches) << (text ? text : "NULL");
    }
}

// An interface with everything, and a match that the test fills in.
class AMatch {
public:
    // A temporary lives until the end of the full expression, so in AMatch().with(...).fits(...)
    // the lists are still there when the verdict is made.
    ~AMatch() { net_match_clear(&match); }
    AMatch &with(strv NetMatch::*list, const char *value) {
        // The pointer to member selects the field and also picks the parser: entries of property
        // are checked to be assignments, the other lists take any pattern.
        const auto parser =
            list == &NetMatch::property ? config_parse_match_property : config_parse_match_strv;
        EXPECT_EQ(parse(parser, 0, &(match.*list), {value}), "");
        return *this;
    }
    AMatch &with(Set *NetMatch::*set, const char *value) {
        // A bssid is compared as an ether_addr and the other addresses as hw_addr_data, as the
        // call in fits shows, so each set has to be filled by the parser for its own kind.
        const auto parser = set == &NetMatch::bssid ? config_parse_ether_addrs : config_parse_hw_addrs;
        EXPECT_EQ(parse(parser, 0, &(match.*set), {value}), "");
        return *this;
    }
    // The interface is the same for each case except for the device, which is the source of
    // ID_PATH and the properties. The null after the address is the permanent address, left
    // unknown on purpose.
    int fits(cv_device *device) {
        static constexpr const char *others[] = {"lan", "office", nullptr};
        const hw_addr_data address = {6, {2, 0, 0, 0, 0, 1}};
        const ether_addr bssid = {{2, 0, 0, 0, 0, 2}};
        return net_match_config(&match, device, &address, nullptr, "e1000", ARPHRD_ETHER, "vlan", "eth0",
                                others, NL80211_IFTYPE_STATION, "home", &bssid);
    }
    NetMatch match = {};
};

TEST(InterfaceMatch, EverythingMustFit) {
    run_with_devices([] {
        const string path =
            make_device("/devices/net/eth0", {.subsystem = "net", .uevent = "ID_PATH=pci-3\nID_BUS=pci\n"});
        OwnedDevice device;
        ASSERT_EQ(cv_device_new_from_syspath(Out(device), path.c_str()), 0);

        EXPECT_EQ(AMatch().fits(device.get()), 1);
        // An empty match demands nothing, so not even a device is needed.
        EXPECT_EQ(AMatch().fits(nullptr), 1);
        // Each row has a value that fits and one that doesn't. Several properties in one value
        // must all hold: in "ID_BUS=pci ID_PATH=usb" the first is true of the device, but the
        // second fails and the result is 0. The veto on ID_OTHER holds because the device has no
        // such property.
        for (const auto &[list, good, bad] :
             std::initializer_list<std::tuple<strv NetMatch::*, const char *, const char *>>{
                 {&NetMatch::path, "pci-*", "usb-*"},
                 {&NetMatch::driver, "e100*", "!e1000"},
                 {&NetMatch::iftype, "ether", "wlan"},
                 {&NetMatch::kind, "vlan", "bond"},
                 {&NetMatch::ifname, "office", "home"},
                 {&NetMatch::ifname, "!home", "!office"}, // whatever its other names are
                 {&NetMatch::property, "ID_BUS=p* ID_PATH=*", "ID_BUS=pci ID_PATH=usb"},
                 {&NetMatch::property, "!ID_BUS=usb", "!ID_BUS=pci"},
                 {&NetMatch::property, "!ID_OTHER=*", "ID_OTHER=*"},
                 {&NetMatch::wlan_iftype, "station", "ap"},
                 {&NetMatch::ssid, "home", "!home"}}) {
            EXPECT_EQ(AMatch().with(list, good).fits(device.get()), 1) << good;
            EXPECT_EQ(AMatch().with(list, bad).fits(device.get()), 0) << bad;
        }
        // Addresses reach the matcher as arguments, so no device is passed. The bad address ends
        // in 03, which is neither the hardware address (01) nor the bssid (02).
        for (const auto &[set, good] : std::initializer_list<std::pair<Set * NetMatch::*, const char *>>{
                 {&NetMatch::hw_addr, "02:00:00:00:00:01"}, {&NetMatch::bssid, "02:00:00:00:00:02"}}) {
            EXPECT_EQ(AMatch().with(set, good).fits(nullptr), 1) << good;
            EXPECT_EQ(AMatch().with(set, "02:00:00:00:00:03").fits(nullptr), 0) << good;
        }
        EXPECT_EQ(AMatch().with(&NetMatch::permanent_hw_addr, "02:00:00:00:00:01").fits(nullptr), 0)
            << "not known";
        // Without a device there are no properties, so a demand for one fails and a veto on one
        // holds.
        EXPECT_EQ(AMatch().with(&NetMatch::property, "ID_BUS=pci").fits(nullptr), 0);
        EXPECT_EQ(AMatch().with(&NetMatch::property, "!ID_BUS=pci").fits(nullptr), 1);
    });
    AMatch some;
    EXPECT_TRUE(net_match_is_empty(&some.match));
    some.with(&NetMatch::bssid, "02:00:00:00:00:02").with(&NetMatch::ssid, "a");
    EXPECT_FALSE(net_match_is_empty(&some.match));
    // The destructor clears the same match again, so clearing has to leave it in a state that can
    // be cleared twice.
    net_match_clear(&some.match);
    EXPECT_TRUE(net_match_is_empty(&some.match));
}

TEST(InterfaceMatch, PatternsAreReadFromSettings) {
    struct Case {
        ConfigParserCallback parser;
        std::initializer_list<const char *> values;
        const char *patterns, *message;
    };
    // An empty value drops what came before it, so x is gone from the first result. A leading '!'
    // applies to each word of its value, hence !d and !\e. Words read before a syntax error stay,
    // and a bad name or property is skipped without losing its neighbours. The backslash survives
    // in config_parse_match_strv but is resolved in config_parse_match_ifnames.
    for (const auto &[parser, values, patterns, message] : std::initializer_list<Case>{
             {config_parse_match_strv, {"x", "", "a 'b c'", "!d \\e"}, "a|b c|!d|!\\e", ""},
             {config_parse_match_strv, {"a 'b"}, "a", "Invalid syntax, ignoring: a 'b"},
             {config_parse_match_ifnames,
              {"!en* far-too-long-a-name wl\\*"},
              "!en*|!wl*",
              "Interface name is not valid or too long, ignoring assignment: far-too-long-a-name"},
             {config_parse_match_property,
              {"A=1 '=x' \"B=a\\x20b\""},
              "A=1|B=a b",
              "Invalid property or value, ignoring assignment: =x"}}) {
        OwnedStrings list;
        const string errors = parse(parser, 0, InOut(list), values);
        EXPECT_THAT(errors, HasSubstr(message));
        // HasSubstr("") accepts any text, so silence needs a check of its own.
        EXPECT_EQ(errors.empty(), !*message) << errors;
        EXPECT_STREQ(strv_join(list.get(), "|").get(), patterns);
    }
}

TEST(InterfaceMatch, HasOneConditionOfEachType) {
    Condition *conditions = nullptr;
    const auto listed = [&] {
        string text;
        for (const Condition *c : each_in_list<&Condition::links>(conditions))
            text += string(condition_type_to_string(c->type)) + (c->negate ? "=!" : "=") + c->parameter + " ";
        return text;
    };
    // The second value replaces the first because both have the same type. The virtualization
    // condition has another type, so it is added, and it goes in front.
    EXPECT_EQ(parse(config_parse_net_condition, CONDITION_HOST, &conditions, {"a", "!b"}), "");
    EXPECT_EQ(parse(config_parse_net_condition, CONDITION_VIRTUALIZATION, &conditions, {"yes"}), "");
    EXPECT_EQ(listed(), "ConditionVirtualization=yes ConditionHost=!b ");
    // An empty value removes the conditions of its own type and leaves the others.
    EXPECT_EQ(parse(config_parse_net_condition, CONDITION_HOST, &conditions, {""}), "");
    EXPECT_EQ(listed(), "ConditionVirtualization=yes ");
    // The virtualization condition is still in the list, and the test has to free it by hand.
    condition_free_list_type(conditions, _CONDITION_TYPE_INVALID);
}

} // namespace
