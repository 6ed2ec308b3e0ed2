/*
 * Feeds control group settings as text to a loaded unit and checks both the messages and the
 * values stored. Calling s() reads the lines in order and returns what was logged, so an empty
 * string means that they were all accepted. The values stay in the same unit from one call to the
 * next, so each step builds on those before it, and a rejected line can be checked by the earlier
 * value it leaves behind.
 */
#include "basic/system/system-facts.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/socket-programs.h"
#include "core/settings/setting-parsers.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/service.h"
#include "tests/core/settings/read-settings.h"

#include <gmock/gmock.h>
#include <netinet/in.h>

using testing::AllOf;
using testing::HasSubstr;

namespace {

struct GroupParsers : testing::Test {
    // The instance name is "b", which is what %i becomes in the paths below.
    const Loading<Service> s{"a@b.service"};
    // Refers into the unit held by s, so it has to be declared after it.
    CGroupContext &c = s->cgroup_context;
};

TEST_F(GroupParsers, Processors) {
    EXPECT_EQ(s("CPUWeight=idle\nIOWeight=200\nCPUQuota=150%\nAllowedCPUs=0-1\nAllowedCPUs=3"), "");
    // CPUWeight= takes "idle" but IOWeight= doesn't. The rejected lines leave the values of the
    // first call in place.
    EXPECT_THAT(s("CPUWeight=0\nIOWeight=idle\nCPUQuota=0%"),
                AllOf(HasSubstr("Invalid CPU weight, ignoring: 0"),
                      HasSubstr("Invalid weight, ignoring: idle"),
                      HasSubstr("Invalid CPU quota '0%', ignoring.")));
    EXPECT_EQ(c.cpu_weight, CGROUP_WEIGHT_IDLE);
    EXPECT_EQ(c.io_weight, 200u);
    // The quota is CPU time per second of real time: 150% gives 1.5 s, or 1500000 µs.
    EXPECT_EQ(c.cpu_quota_per_sec_usec, 1500000u);
    // Repeated lines add up, so 0-1 and 3 are joined.
    EXPECT_STREQ(OwnedString(cpu_set_to_range_string(&c.allowed_cpus)).get(), "0-1 3");
    EXPECT_EQ(s("CPUWeight=\nCPUQuota="), "");
    EXPECT_TRUE(c.cpu_weight == CGROUP_WEIGHT_INVALID && c.cpu_quota_per_sec_usec == USEC_INFINITY);
}

TEST_F(GroupParsers, Memory) {
    EXPECT_EQ(s("MemoryMax=1G\nMemorySwapMax=0\nMemoryHigh=\nMemoryLow=\nDefaultStartupMemoryLow="), "");
    // Zero is out of range here, though MemorySwapMax= accepts it above.
    EXPECT_THAT(s("MemoryMax=0\nMemoryMax=101%"), AllOf(HasSubstr("Memory limit '0' out of range, ignoring."),
                                                        HasSubstr("Invalid memory limit '101%', ignoring")));
    EXPECT_EQ(c.memory_max, 1u << 30);
    EXPECT_EQ(c.memory_swap_max, 0u);
    EXPECT_EQ(c.memory_high, CGROUP_LIMIT_MAX);
    // An empty value sets the protection to 0 and still counts as set, whereas an empty
    // MemoryHigh= means no limit.
    EXPECT_TRUE(c.memory_low_set && c.memory_low == 0);
    EXPECT_TRUE(c.default_startup_memory_low_set && c.default_startup_memory_low == 0);
    EXPECT_EQ(s("MemoryMax=50%"), "");
    // Percentages are taken of the physical memory, so 50% is one half of it.
    EXPECT_EQ(c.memory_max, physical_memory_scale(1, 2));
}

TEST_F(GroupParsers, Tasks) {
    manager.defaults.tasks_max = {15, 100};
    const struct {
        const char *value;
        uint64_t number, scale;
    } cases[] = {{"7", 7, 0}, {"0%", 0, 10000}, {"infinity", UINT64_MAX, 0}, {"", 15, 100}};
    for (const auto &[value, number, scale] : cases) {
        EXPECT_EQ(s(std::string("TasksMax=") + value), "");
        EXPECT_TRUE(c.tasks_max.value == number && c.tasks_max.scale == scale) << value;
    }
    // A plain 0 is refused, unlike the 0% above.
    EXPECT_THAT(s("TasksMax=0"), HasSubstr("Maximum tasks value '0' out of range, ignoring."));
}

TEST_F(GroupParsers, Controllers) {
    EXPECT_EQ(s("Delegate=cpu\nDelegate=memory\nDelegateSubgroup=x"), "");
    EXPECT_TRUE(c.delegate);
    // The second line adds to the first instead of replacing it.
    EXPECT_EQ(c.delegate_controllers, CGROUP_MASK_CPU | CGROUP_MASK_MEMORY);
    EXPECT_THAT(s("DelegateSubgroup=cgroup.x\nDisableControllers=bogus"),
                AllOf(HasSubstr("Invalid control group name, ignoring: cgroup.x"),
                      HasSubstr("Invalid cgroup string: bogus, ignoring")));
    EXPECT_STREQ(c.delegate_subgroup, "x");
    EXPECT_EQ(s("Delegate=no"), "");
    EXPECT_TRUE(!c.delegate && !c.delegate_controllers);
    EXPECT_THAT(s("Delegate=bogus"), HasSubstr("Invalid controller name 'bogus', ignoring"));
    // An unknown controller is dropped, but the line still switches delegation on, with no
    // controllers.
    EXPECT_TRUE(c.delegate && !c.delegate_controllers);

    const Loading<Mount> mount;
    EXPECT_THAT(mount("Delegate=yes"), HasSubstr("not supported for this unit type"));
}

TEST_F(GroupParsers, Devices) {
    EXPECT_EQ(s("IOReadBandwidthMax=/dev/sda 10M\nIOReadIOPSMax=/dev//sda 100\nIOReadBandwidthMax="), "");
    const CGroupIODeviceLimit *limits = c.io_device_limits;
    // The doubled slash is simplified, so both lines share one entry. Clearing the bandwidth
    // resets that limit alone and keeps the entry for the 100 operations.
    ASSERT_TRUE(limits && !limits->device_limits.next);
    EXPECT_EQ(limits->limits[CGROUP_IO_RBPS_MAX], CGROUP_LIMIT_MAX);
    EXPECT_EQ(limits->limits[CGROUP_IO_RIOPS_MAX], 100u);
    EXPECT_EQ(s("IODeviceLatencyTargetSec=/dev/sda 25ms\nIODeviceWeight=/dev/%i 200"), "");
    EXPECT_EQ(c.io_device_latencies->target_usec, 25000u);
    EXPECT_STREQ(c.io_device_weights->path, "/dev/b");
    EXPECT_THAT(s("IODeviceWeight=/dev/sda"),
                HasSubstr("Invalid device path or weight specified in '/dev/sda', ignoring."));
    EXPECT_THAT(s("BlockIOReadBandwidth=/dev/sda 1K\nBlockIOWriteBandwidth=/dev/sda 2K"),
                HasSubstr("Unit uses BlockIOReadBandwidth=; please use IO*= settings instead."));
    // K counts 1000 for bandwidths, while the G of MemoryMax= above counts 1024 cubed.
    EXPECT_EQ(c.blockio_device_bandwidths->rbps, 1000u);
    EXPECT_EQ(c.blockio_device_bandwidths->wbps, 2000u);
    s("BlockIOReadBandwidth=");
    // Only the read side is reset. The write limit in the same entry stays.
    EXPECT_EQ(c.blockio_device_bandwidths->rbps, CGROUP_LIMIT_MAX);
    EXPECT_EQ(c.blockio_device_bandwidths->wbps, 2000u);

    EXPECT_EQ(s("DeviceAllow=/dev/sda\nDeviceAllow=char-pts r"), "");
    // New entries go to the front, so char-pts comes before /dev/sda, which was given no rights
    // and therefore got all of them.
    EXPECT_EQ(c.device_allow->permissions, CGROUP_DEVICE_READ);
    EXPECT_EQ(c.device_allow->device_allow.next->permissions, _CGROUP_DEVICE_PERMISSIONS_ALL);
    EXPECT_THAT(s("DeviceAllow=sda\nDeviceAllow=/dev/sda x\nDevicePolicy="),
                AllOf(HasSubstr("Invalid device node path 'sda', ignoring."),
                      HasSubstr("Invalid device rights 'x', ignoring."),
                      HasSubstr("Failed to parse device policy, ignoring: ")));
}

TEST_F(GroupParsers, Networks) {
    EXPECT_EQ(s("SocketBindAllow=ipv4:tcp:80\nSocketBindAllow=udp:1000-1001"), "");
    // The rule added last is in front, and 1000-1001 makes two ports.
    EXPECT_TRUE(c.socket_bind_allow->ip_protocol == IPPROTO_UDP && c.socket_bind_allow->nr_ports == 2);

    EXPECT_EQ(s("RestrictNetworkInterfaces=eth0\nRestrictNetworkInterfaces=~eth0"), "");
    // "~eth0" takes eth0 out of the allow list again. The list is empty then but remains an allow
    // list.
    EXPECT_TRUE(set_isempty(c.restrict_network_interfaces) && c.restrict_network_interfaces_is_allow_list);
    EXPECT_THAT(s("RestrictNetworkInterfaces=~eth1 a/b"), HasSubstr("Invalid interface name, ignoring: a/b"));
    EXPECT_TRUE(set_contains(c.restrict_network_interfaces, "eth1"));
    // As the set was empty, "~eth1" starts a deny list. The bad name next to it doesn't stop eth1
    // from being stored.
    EXPECT_FALSE(c.restrict_network_interfaces_is_allow_list);

    EXPECT_EQ(s("BPFProgram=egress:/sys/fs/bpf//%i"), "");
    EXPECT_STREQ(c.bpf_foreign_programs->bpffs_path, "/sys/fs/bpf/b");
    EXPECT_THAT(s("BPFProgram=egress\nBPFProgram=x:/y"),
                AllOf(HasSubstr("Invalid syntax in BPFProgram=, ignoring: egress"),
                      HasSubstr("Unknown BPF attach type=x, ignoring: x:/y")));
}

TEST_F(GroupParsers, FileSystems) {
    const ExecContext &e = s->exec_context;
    EXPECT_EQ(s("RestrictFileSystems=ext4\nRestrictFileSystems=~ext4\nRestrictFileSystems=~btrfs"), "");
    // The set exists but is empty. Unlike the interfaces above, an emptied list keeps its kind
    // here, so "~btrfs" doesn't start a deny list.
    EXPECT_TRUE(e.restrict_filesystems && set_isempty(e.restrict_filesystems));
    EXPECT_TRUE(e.restrict_filesystems_allow_list);
    EXPECT_EQ(s("RestrictFileSystems="), "");
    // An empty value drops the set altogether, which differs from a set without members.
    EXPECT_TRUE(!e.restrict_filesystems && !e.restrict_filesystems_allow_list);
}

} // namespace
