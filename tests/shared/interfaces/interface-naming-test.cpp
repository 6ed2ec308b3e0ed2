/*
 * Checks how the naming scheme for interfaces is chosen, what a device's properties say about its
 * name and type, when a link counts as having a carrier, and which hardware addresses are
 * accepted, adjusted or refused. The chosen scheme is remembered for the life of the process, so
 * each of those cases runs in a child. The device cases read from a device tree made for the test.
 * The address cases compare the log as well as the result, because the same correction can be
 * silent or reported.
 */
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-device/device.h"
#include "shared/interfaces/interface-identity.h"
#include "shared/interfaces/interface-naming.h"
#include "tests/support/captured-output.h"
#include "tests/support/device-tree.h"
#include "tests/support/isolated-case.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <linux/if.h>
#include <net/if_arp.h>

namespace {

using std::string;
using testing::HasSubstr;

TEST(InterfaceNaming, FollowsTheChosenScheme) {
    struct Case {
        const char *environment, *arguments, *name;
        unsigned flags;
        const char *message;
    };
    // The environment wins over the command line unless its value starts with a colon, which turns
    // it into a fallback: next to net.naming-scheme=v247, "v250" gives v250 but ":v250" gives
    // v247. An option without a value counts as not given, and an unknown name ends at the
    // default. The flags are compared as whole numbers, so a change to what a scheme contains
    // fails here.
    for (const auto &[environment, arguments, name, flags, message] : std::initializer_list<Case>{
             {nullptr, "", "v255", 0x3bfff, "Using default interface naming scheme 'v255'."},
             {nullptr, "net.naming-scheme", "v255", 0x3bfff, "default"},
             {nullptr, "net.naming-scheme=v247", "v247", 0x3ff, "Using interface naming scheme 'v247'."},
             {":v250", "net.naming-scheme=v247", "v247", 0x3ff, "'v247'"},
             {":v250", "", "v250", 0x3fff, "'v250'"},
             {"v250", "net.naming-scheme=v247", "v250", 0x3fff, "'v250'"},
             {"v244", "", "v255", 0x3bfff, "Unknown interface naming scheme 'v244' requested, ignoring."},
             {"latest", "", "v255", 0x3bfff, "Using interface naming scheme 'v255'."}})
        run_in_child([&] {
            // The variable may be set where the tests run, and a row with null needs it to be
            // absent.
            unsetenv("NET_NAMING_SCHEME");
            if (environment)
                setenv("NET_NAMING_SCHEME", environment, 1);
            setenv("CORVANE_PROC_CMDLINE", arguments, 1);
            const NamingScheme *scheme = nullptr;
            EXPECT_THAT(errors_of([&] { scheme = naming_scheme(); }), HasSubstr(message));
            EXPECT_STREQ(scheme->name, name);
            EXPECT_EQ(scheme->flags, flags);
            // The first answer sticks: the environment now asks for v238, yet the same pointer
            // comes back. Without a child for each row, the first row would decide all the others.
            setenv("NET_NAMING_SCHEME", "v238", 1);
            EXPECT_EQ(naming_scheme(), scheme);
        });
    EXPECT_EQ(name_policy_from_string("kernel"), NAMEPOLICY_KERNEL);
    // Both kinds of policy share one enum, but kernel is a word for the name policy alone.
    EXPECT_EQ(alternative_names_policy_from_string("kernel"), -EINVAL);
    EXPECT_STREQ(alternative_names_policy_to_string(NAMEPOLICY_MAC), "mac");
}

TEST(InterfaceIdentity, ComesFromTheDevice) {
    run_with_devices([] {
        // INTERFACE= is appended straight after the properties, so they have to be empty or end in
        // a newline, or two lines would run together.
        const auto device = [](const char *name, const string &properties) {
            const string path =
                make_device(string("/devices/pci0/net/") + name,
                            {.subsystem = "net", .uevent = properties + "INTERFACE=" + name + "\n"});
            OwnedDevice device;
            EXPECT_EQ(cv_device_new_from_syspath(Out(device), path.c_str()), 0);
            return device;
        };
        const auto type = [](cv_device *device, uint16_t number) {
            OwnedString text;
            const int r = net_get_type_string(device, number, Out(text));
            // A failure becomes the name of its errno, so that it can be compared as text like a
            // type.
            return r < 0 ? strerrorname_np(-r) : string(text.get());
        };
        const OwnedDevice named =
                              device("eth0", "ID_NET_NAME_MAC=enx1\nID_NET_NAME_SLOT=ens3\nDEVTYPE=wlan\n"),
                          same = device("eth1", "ID_NET_NAME_PATH=ens3\n"), unnamed = device("eth2", "");
        // The MAC property is set too, but the name from the slot is preferred.
        EXPECT_STREQ(net_get_persistent_name(named.get()), "ens3");
        EXPECT_EQ(net_get_persistent_name(unnamed.get()), nullptr);
        // DEVTYPE outranks the ARPHRD number. Without it the number is looked up, which also works
        // with no device at all, and 0xfff0 has no name there.
        EXPECT_EQ(type(named.get(), ARPHRD_ETHER), "wlan");
        EXPECT_EQ(type(unnamed.get(), ARPHRD_ETHER), "ether");
        EXPECT_EQ(type(nullptr, 0xfff0), "ENOENT");

        // The same name gives the same number.
        uint64_t a, b, c;
        // One device has ens3 from its slot and the other from its path, and the numbers still
        // agree, because they depend on the name and not on the property that held it. With a
        // persistent name the flag makes no difference. The third device has none: false gives
        // -ENODATA, while true makes a number from something else.
        ASSERT_EQ(net_get_unique_predictable_data(named.get(), false, &a), 0);
        ASSERT_EQ(net_get_unique_predictable_data(same.get(), true, &b), 0);
        EXPECT_EQ(a, b);
        EXPECT_EQ(net_get_unique_predictable_data(unnamed.get(), false, &c), -ENODATA);
        ASSERT_EQ(net_get_unique_predictable_data(unnamed.get(), true, &c), 0);
        EXPECT_NE(a, c);
    });
}

TEST(InterfaceIdentity, CarriersShowInStateOrFlags) {
    constexpr unsigned UP = IFF_UP | IFF_LOWER_UP | IFF_RUNNING;
    // A known state decides by itself: up needs no flags, and down outweighs them. The flags count
    // when the state is unknown, and then adding IFF_DORMANT or leaving out IFF_LOWER_UP is enough
    // to lose the carrier.
    EXPECT_TRUE(netif_has_carrier(IF_OPER_UP, 0));
    EXPECT_TRUE(netif_has_carrier(IF_OPER_UNKNOWN, UP));
    EXPECT_FALSE(netif_has_carrier(IF_OPER_UNKNOWN, UP | IFF_DORMANT));
    EXPECT_FALSE(netif_has_carrier(IF_OPER_UNKNOWN, IFF_UP | IFF_RUNNING));
    EXPECT_FALSE(netif_has_carrier(IF_OPER_DOWN, UP));
}

TEST(InterfaceIdentity, AddressesAreCheckedAndMended) {
    // An InfiniBand address has 20 bytes, here a prefix of 12 and a port part of 8. The port parts
    // begin with a colon so that they can follow either prefix.
    const string prefix = "80:00:00:48:fe:80:00:00:00:00:00:00",
                 zeros = "00:00:00:00:00:00:00:00:00:00:00:00", port = ":00:02:c9:03:00:00:00:01",
                 no_port = ":00:00:00:00:00:00:00:00";
    hw_addr_data current;
    ASSERT_EQ(parse_hw_addr_full((prefix + port).c_str(), 20, &current), 0);
    struct Case {
        bool is_static;
        uint16_t type;
        string address, result, message;
    };
    // In the first byte, bit 0x01 means multicast and 0x02 locally administered. So 03 becomes 02,
    // and 04 becomes 06 if the address is not static; a static 04 is kept as given. Problems are
    // logged just for static addresses. For InfiniBand the first 12 bytes come from the current
    // address, so zeros there turn into the prefix, and a port part of zeros is refused.
    for (const auto &[is_static, type, address, result, message] : std::initializer_list<Case>{
             {false, ARPHRD_ETHER, "03:00:00:00:00:01", "02:00:00:00:00:01", ""},
             {false, ARPHRD_ETHER, "04:00:00:00:00:01", "06:00:00:00:00:01", ""},
             {true, ARPHRD_ETHER, "03:00:00:00:00:01", "02:00:00:00:00:01",
              "multicast bit set, clearing the bit."},
             {true, ARPHRD_ETHER, "04:00:00:00:00:01", "04:00:00:00:00:01", ""},
             {true, ARPHRD_ETHER, "00:00:00:00:00:00", "refused", "is null, refusing."},
             {false, ARPHRD_ETHER, "ff:ff:ff:ff:ff:ff", "refused", ""},
             {true, ARPHRD_ETHER, "ff:ff:ff:ff:ff:ff", "refused", "is broadcast, refusing."},
             {true, ARPHRD_ETHER, "01:02:03:04", "refused", "invalid length (4, expected 6), refusing."},
             {true, ARPHRD_TUNNEL, "01:02:03:04", "refused",
              "Unsupported interface type TUNNEL768 to set MAC address"},
             {true, ARPHRD_INFINIBAND, zeros + port, prefix + port, "ignoring the first 12 bytes."},
             {false, ARPHRD_INFINIBAND, prefix + no_port, "refused", ""}}) {
        hw_addr_data changed;
        // SIZE_MAX lets the parser take any length, so that the address of 4 bytes gets as far as
        // the check under test.
        ASSERT_EQ(parse_hw_addr_full(address.c_str(), SIZE_MAX, &changed), 0) << address;
        int r = 0;
        const string errors =
            errors_of([&] { r = net_verify_hardware_address("eth0", is_static, type, &current, &changed); });
        // The address is corrected in place, so after a success the result is read from the same
        // variable that went in.
        EXPECT_EQ(r < 0 ? "refused" : hw_addr_text(&changed).text, result) << address;
        EXPECT_THAT(errors, HasSubstr(message));
        EXPECT_EQ(errors.empty(), message.empty()) << errors;
    }
}

} // namespace
