// Limits of control groups: over the bus, in the unit's file, and back.
#include "basic/system/system-facts.h"
#include "core/bus/object-tables.h"
#include "core/bus/transient-units.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/service.h"
#include "tests/core/bus/bus-settings.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

// Sends limits of control groups to a unit as bus values and compares what comes out with text. In
// most tests set() takes a name, a type string and the values, and returns either the lines for
// the unit's file or the message of the refusal, so that one comparison serves both outcomes. A
// unit has to be made before the first set(), and values stay in it between calls, which the tests
// on lists rely on. Shares of memory and tasks use the NewUnit fixture instead. The last test
// changes a loaded slice and reads the drop-ins that this leaves on disk.
static void *group_settings(Unit *u) { return unit_get_cgroup_context(u); }

// Binds the base to one part of the unit: the accessor is a template argument, the table of
// properties goes to the constructor. Both have to speak of the same context.
struct GroupSettings : SettingsReadBack<group_settings> {
    GroupSettings() : SettingsReadBack(bus_cgroup_vtable) {}
};
using testing::HasSubstr;

TEST_F(GroupSettings, Numbers) {
    make<Service>("a.service");
    // The largest 64-bit number stands for "no limit". Its text depends on the setting: infinity
    // for MemoryLow and TasksMax, an empty assignment for CPUWeight and CPUQuota.
    constexpr uint64_t none = UINT64_MAX;
    const auto out_of_range = [](const std::string &name) {
        return "Value specified in " + name + " is out of range";
    };
    // The third column is the text behind the equals sign, or null where the value has to be
    // refused. Rows sit at the edges of the ranges: shares of 2 pass while 1 and 262145 fail, and
    // a weight of 10000 passes while 10001 fails. Zero has no common meaning: it is idle for
    // CPUWeight, a real limit for MemorySwapMax and an error for MemoryMax.
    for (const auto &[name, value, lines] :
         std::initializer_list<std::tuple<const char *, uint64_t, const char *>>{
             {"CPUWeight", 0, "idle"},
             {"CPUWeight", none, ""},
             {"StartupCPUWeight", 10000, "10000"},
             {"CPUWeight", 10001, nullptr},
             {"CPUShares", 1, nullptr},
             {"CPUShares", 2, "2"},
             {"StartupCPUShares", 262145, nullptr},
             {"IOWeight", 0, nullptr},
             {"IOWeight", 7, "7"},
             {"BlockIOWeight", 9, nullptr},
             {"BlockIOWeight", 1000, "1000"},
             {"MemoryMax", 0, nullptr},
             {"MemoryMax", 4097, "4097"},
             {"MemorySwapMax", 0, "0"},
             {"MemoryLow", none, "infinity"},
             {"StartupMemoryHigh", 5, "5"},
             {"TasksMax", 0, nullptr},
             {"TasksMax", none, "infinity"},
             {"TasksMax", 12, "12"},
         })
        EXPECT_EQ(set(name, "t", value), lines ? std::string(name) + "=" + lines + "\n" : out_of_range(name));

    // The value is CPU time per second of real time, so 1500000 of 1000000 microseconds is one and
    // a half CPUs, or 150%.
    EXPECT_EQ(set("CPUQuotaPerSecUSec", "t", uint64_t(1500000)), "CPUQuota=150%\n");
    // 5100 of 1000000 microseconds is 0.51%, so the text needs its two decimals.
    EXPECT_EQ(set("CPUQuotaPerSecUSec", "t", uint64_t(5100)), "CPUQuota=0.51%\n");
    EXPECT_EQ(set("CPUQuotaPerSecUSec", "t", none), "CPUQuota=\n");
    EXPECT_EQ(set("CPUQuotaPerSecUSec", "t", uint64_t(0)), "CPUQuotaPerSecUSec= value out of range");
    EXPECT_EQ(set("CPUQuotaPeriodUSec", "t", uint64_t(2500)), "CPUQuotaPeriodSec=2.500ms\n");
    EXPECT_EQ(set("MemoryAccounting", "b", 1), "MemoryAccounting=yes\n");
    EXPECT_EQ(set("IPAccounting", "b", 1), "IPAccounting=yes\n");
    EXPECT_EQ(set("MemoryPressureThresholdUSec", "t", none), "MemoryPressureThresholdSec=infinity\n");
    // The bytes are a bit mask with the lowest CPU first: 0x0f sets bits 0 to 3, and bit 0 of the
    // second byte is CPU 8. The empty assignment in front clears what was read before, so that the
    // new set replaces it instead of adding to it.
    EXPECT_EQ(set("AllowedCPUs", "ay", 2, 0x0f, 1), "AllowedCPUs=\nAllowedCPUs=0-3 8\n");
    EXPECT_EQ(set("AllowedMemoryNodes", "ay", 0), "AllowedMemoryNodes=\nAllowedMemoryNodes=\n");
}

// Files have hundredths of a percent, so that these don't come back to the byte.
TEST_F(NewUnit, SharesOfMemoryAndTasks) {
    const Service *s = make<Service>("a.service");
    // A reference, not a copy, so that the checks below see what each set() has changed.
    const CGroupContext &c = s->cgroup_context;
    // Shares are fractions of the 32-bit range: 1u << 31 is half of it, and UINT32_MAX below is
    // the whole of the memory.
    EXPECT_EQ(set("MemoryMaxScale", "u", 1u << 31), "MemoryMax=50.00%\n");
    EXPECT_NEAR(double(c.memory_max), double(physical_memory()) / 2, 4096);
    EXPECT_EQ(set("MemoryMaxScale", "u", 0), "Value specified in MemoryMaxScale is out of range");
    EXPECT_EQ(set("MemoryHighScale", "u", UINT32_MAX), "MemoryHigh=100.00%\n");
    EXPECT_EQ(c.memory_high, physical_memory());
    // Zero is a proper value for MemoryMin, so the number alone can't tell "set to zero" from "not
    // set". The flag does, and must turn true even though the limit is 0.
    EXPECT_FALSE(c.memory_min_set);
    EXPECT_EQ(set("MemoryMinScale", "u", 0), "MemoryMin=0.00%\n");
    EXPECT_TRUE(c.memory_min_set);
    // A share of 1 would round to 0.00%, but is written as 0.01%, so it doesn't turn into zero.
    // 429496730 is a hair more than a tenth and still gives 10.00, so shares are not simply
    // rounded up.
    for (const auto &[share, text] : {std::pair{1u, "0.01"}, {1u << 31, "50.00"}, {429496730u, "10.00"}})
        EXPECT_EQ(set("TasksMaxScale", "u", share), std::string("TasksMax=") + text + "%\n");
    // Unlike MemoryHighScale above, the scale for tasks refuses its largest value.
    EXPECT_EQ(set("TasksMaxScale", "u", UINT32_MAX), "Value specified in TasksMaxScale is out of range");
}

TEST_F(GroupSettings, Devices) {
    make<Service>("a.service");
    // The space makes quotes necessary, and the percent sign is doubled because a single one
    // starts a specifier in unit files.
    EXPECT_EQ(set("IODeviceWeight", "a(st)", 1, "/dev/a b%c", uint64_t(5)),
              "IODeviceWeight=\nIODeviceWeight=\"/dev/a b%%c\" 5\n");
    EXPECT_EQ(set("IODeviceWeight", "a(st)", 0), "IODeviceWeight=\n");
    EXPECT_EQ(set("IODeviceWeight", "a(st)", 1, "/dev/sda", uint64_t(0)),
              "IODeviceWeight= value out of range");
    EXPECT_EQ(set("IODeviceWeight", "a(st)", 1, "/dev/../sda", uint64_t(1)),
              "Path '/dev/../sda' specified in IODeviceWeight= is not normalized.");
    // A line break in the path would end the line in the unit's file and make User=root a setting
    // of its own, so the path must be refused before anything is written.
    EXPECT_EQ(set("IODeviceWeight", "a(st)", 1, "/dev/x 1\nUser=root", uint64_t(1)),
              "Path '/dev/x 1\nUser=root' specified in IODeviceWeight= is not normalized.");
    EXPECT_EQ(set("IODeviceLatencyTargetUSec", "a(st)", 1, "/dev/sda", uint64_t(1500)),
              "IODeviceLatencyTargetSec=\nIODeviceLatencyTargetSec=/dev/sda 1.500ms\n");
    EXPECT_EQ(set("IOReadBandwidthMax", "a(st)", 1, "/dev/sda", uint64_t(9)),
              "IOReadBandwidthMax=\nIOReadBandwidthMax=/dev/sda 9\n");
    EXPECT_EQ(set("IOWriteIOPSMax", "a(st)", 1, "/dev/sda", uint64_t(3)),
              "IOWriteIOPSMax=\nIOWriteIOPSMax=/dev/sda 3\n");
    EXPECT_EQ(set("IOReadBandwidthMax", "a(st)", 0), "IOReadBandwidthMax=\n"); // the other limit stays
    EXPECT_EQ(set("BlockIOWriteBandwidth", "a(st)", 1, "/dev/sda", uint64_t(0)),
              "BlockIOWriteBandwidth= value out of range");
    EXPECT_EQ(set("DeviceAllow", "a(ss)", 1, "char-pts", ""), "DeviceAllow=\nDeviceAllow=char-pts rwm\n");
    EXPECT_EQ(set("DeviceAllow", "a(ss)", 0), "DeviceAllow=\n");
    EXPECT_EQ(set("DeviceAllow", "a(ss)", 1, "/dev/sda", "x"),
              "DeviceAllow= requires combination of rwm flags");
    // An existing absolute path is not enough: /etc is neither a device node nor a pattern such as
    // char-pts.
    EXPECT_EQ(set("DeviceAllow", "a(ss)", 1, "/etc", "r"), "DeviceAllow= requires device node or pattern");
    EXPECT_EQ(set("DevicePolicy", "s", "closed"), "DevicePolicy=closed\n");
}

TEST_F(GroupSettings, Network) {
    make<Service>("a.service");
    EXPECT_EQ(set("IPAddressDeny", "a(iayu)", 1, AF_INET, 4, 10, 1, 2, 3, 8),
              "IPAddressDeny=\nIPAddressDeny=10.0.0.0/8\n");
    // A further address joins the list, so the first one must still be in the text. An empty
    // array, as in the next call, is what clears it.
    EXPECT_THAT(set("IPAddressDeny", "a(iayu)", 1, AF_INET, 4, 127, 0, 0, 1, 32), HasSubstr("=10.0.0.0/8\n"));
    EXPECT_EQ(set("IPAddressDeny", "a(iayu)", 0), "IPAddressDeny=\n");
    EXPECT_EQ(set("IPAddressAllow", "a(iayu)", 1, AF_INET, 5, 1, 2, 3, 4, 5, 8),
              "IP address has wrong size for family (AF_INET, expected 4, got 5)");
    EXPECT_EQ(set("IPAddressAllow", "a(iayu)", 1, AF_INET, 4, 1, 2, 3, 4, 33),
              "Prefix length 33 too large for address family AF_INET.");
    EXPECT_EQ(set("IPAddressAllow", "a(iayu)", 1, AF_UNIX, 0, 8),
              "IPAddressAllow= expects IPv4 or IPv6 addresses only.");

    EXPECT_EQ(set("SocketBindAllow", "a(iiqq)", 1, 0, 0, 0, 0), "SocketBindAllow=\nSocketBindAllow=any\n");
    // The numbers are family, protocol, count of ports and first port: 17 is UDP, and 3 ports from
    // 53 on end at 55.
    EXPECT_EQ(set("SocketBindDeny", "a(iiqq)", 1, AF_INET6, 17, 3, 53),
              "SocketBindDeny=\nSocketBindDeny=ipv6:udp:53-55\n");
    // Ten ports from 65530 on would end at 65539, beyond the last port, although both numbers are
    // valid alone.
    EXPECT_EQ(set("SocketBindAllow", "a(iiqq)", 1, AF_INET, 6, 10, 65530),
              "SocketBindAllow= expects maximum port value lesser than 65536.");
    EXPECT_EQ(set("SocketBindAllow", "a(iiqq)", 1, 0, 0, 5, 0),
              "SocketBindAllow= expects port range starting with positive value.");

    constexpr const char *interfaces = "RestrictNetworkInterfaces";
    const std::string reset = std::string(interfaces) + "=\n";
    // The leading boolean is 0 for a list of what is denied, written with a tilde. Allowing eth0
    // next takes it off that list and leaves nothing. In the third call a/b can't be the name of
    // an interface and is left out without an error.
    EXPECT_EQ(set(interfaces, "(bas)", 0, 1, "eth0"), reset + "RestrictNetworkInterfaces=~eth0\n");
    EXPECT_EQ(set(interfaces, "(bas)", 1, 1, "eth0"), reset);
    EXPECT_EQ(set(interfaces, "(bas)", 1, 2, "eth1", "a/b"), reset + "RestrictNetworkInterfaces=eth1\n");

    EXPECT_EQ(set("NFTSet", "a(iiss)", 1, 3, 1, "t", "s"), "NFTSet=\nNFTSet=cgroup:inet:t:s\n");
    // The set from the call before is written again in front of the new one, since the list grows.
    EXPECT_EQ(set("NFTSet", "a(iiss)", 1, 4, 10, "t", "u"),
              "NFTSet=\nNFTSet=cgroup:inet:t:s\nNFTSet=user:ip6:t:u\n");
    EXPECT_EQ(set("NFTSet", "a(iiss)", 1, 1, 1, "t", "s"), "Invalid source 1.");
    EXPECT_EQ(set("NFTSet", "a(iiss)", 1, 3, 1, "t\n", "s"), "Invalid NFT table name t\\n.");
    // There is no resetting line here, unlike with the lists above.
    EXPECT_EQ(set("BPFProgram", "a(ss)", 1, "egress", "/sys/fs/bpf/a%b"),
              "BPFProgram=egress:/sys/fs/bpf/a%%b\n");
    EXPECT_EQ(set("IPIngressFilterPath", "as", 1, "/a/../b"),
              "IPIngressFilterPath= expects a normalized absolute path.");
    EXPECT_EQ(set("BPFProgram", "a(ss)", 1, "egress", "a"),
              "BPFProgram= expects a normalized absolute path.");
}

TEST_F(GroupSettings, Delegation) {
    make<Service>("a.service");
    EXPECT_EQ(set("DelegateControllers", "as", 2, "cpu", "memory"), "Delegate=cpu memory\n");
    EXPECT_EQ(set("DelegateControllers", "as", 1, "spoon"), "Unknown cgroup controller 'spoon'");
    EXPECT_EQ(set("Delegate", "b", 0), "Delegate=no\n");
    EXPECT_EQ(set("DelegateSubgroup", "s", "sub"), "DelegateSubgroup=sub\n");
    EXPECT_EQ(set("DelegateSubgroup", "s", "../x"), "Invalid control group name: ../x");
    EXPECT_EQ(set("CoredumpReceive", "b", 1), "CoredumpReceive=yes\n");
    // The text is the setting's own word: the boolean "yes" comes back as "on".
    EXPECT_EQ(set("MemoryPressureWatch", "s", "yes"), "MemoryPressureWatch=on\n");
    EXPECT_EQ(set("MemoryPressureWatch", "s", ""), "MemoryPressureWatch=\n");
    EXPECT_EQ(set("DisableControllers", "as", 1, "io"), "DisableControllers=\nDisableControllers=io\n");
    EXPECT_EQ(set("ManagedOOMPreference", "s", "avoid"), "ManagedOOMPreference=avoid\n");

    // From here on set() works on the mount, a type of unit that refuses delegation and
    // ManagedOOMSwap, both by name in the error.
    make<Mount>("mnt.mount");
    EXPECT_EQ(set("Delegate", "b", 1), "Delegation not available for unit type");
    EXPECT_EQ(set("ManagedOOMSwap", "s", "kill"), "Cannot set ManagedOOMSwap for this unit type");
}

TEST_F(NewUnit, ListsOfDevicesAreWrittenWhole) {
    make<Service>("a.service");
    EXPECT_EQ(set("DeviceAllow", "a(ss)", 1, "/dev/sda", "r"), "DeviceAllow=\nDeviceAllow=/dev/sda r\n");
    // The list is written from its beginning, and /dev/sda has one line whose r has become w, not
    // a second line.
    EXPECT_EQ(set("DeviceAllow", "a(ss)", 2, "/dev/sdb", "m", "/dev/sda", "w"),
              "DeviceAllow=\nDeviceAllow=/dev/sdb m\nDeviceAllow=/dev/sda w\n");
}

// Each setting of a unit that runs has a drop-in, which its next value replaces.
TEST_F(BusSettings, LimitsOfARunningUnit) {
    Unit *u = load("a.slice");
    // Sends one property in the form that clients use, an array of names and variants. The result
    // is 1 for the one setting made, or negative if it is refused.
    const auto change = [&](const char *name, const char *types, auto... values) {
        BusError error;
        return bus_unit_set_properties(u, message("a(sv)", 1, name, types, values...).get(), UNIT_RUNTIME,
                                       false, &error);
    };
    // Cuts off what stands before the section and the section's header, so that tests compare the
    // settings alone.
    const auto drop_in = [&](const char *name) {
        const std::string text =
            text_of_file(folder.path("run.control/a.slice.d/50-" + std::string(name) + ".conf"));
        return text.substr(text.find('[') + strlen("[Slice]\n"));
    };
    // The share and the limit in bytes go to the same drop-in, named after MemoryMax. With the one
    // for DisableControllers that makes the two paths counted below; a file of its own for the
    // share would make three.
    EXPECT_EQ(change("MemoryMaxScale", "u", 1u << 31), 1);
    EXPECT_EQ(change("MemoryMax", "t", uint64_t(4096)), 1);
    EXPECT_EQ(drop_in("MemoryMax"), "MemoryMax=4096\n");
    EXPECT_EQ(change("DisableControllers", "as", 1, "cpu"), 1);
    // A drop-in is replaced as a whole, so it has to hold the list gathered so far. With io alone
    // in it, cpu would be lost at the next reading.
    EXPECT_EQ(change("DisableControllers", "as", 1, "io"), 1);
    EXPECT_EQ(drop_in("DisableControllers"), "DisableControllers=\nDisableControllers=cpu io\n");
    EXPECT_EQ(strv_length(u->dropin_paths), 2u);
    EXPECT_LT(change("Delegate", "b", 1), 0);
}
