/*
 * Checks which text ends up in which file of a control group when a unit's settings are applied.
 * Each test mounts a tmpfs over the group's folder, loads services from settings, points them at
 * the group, applies the chosen controllers and reads the files back. The first test covers limits
 * that are set, the second lines left over for devices that no setting names.
 */
#include "core/control-groups/cgroup-attributes.h"

#include "tests/core/support/test-manager.h"
#include "tests/support/own-groups.h"

#include <fcntl.h>
#include <fstream>
#include <sys/mount.h>

// Plain files take the place of the kernel's, whose controllers belong to other hierarchies on many machines.
TEST(GroupAttributes, LimitsReachTheKernel) {
    // CPUQuota=50% is 50000 of every 100000 microseconds, and 1K is 1024 bytes.
    // StartupCPUWeight=60 leaves the usual 100, as the manager is applied as running, not
    // starting.
    static constexpr struct {
        const char *setting, *file, *text;
    } cases[] = {
        {"CPUWeight=50", "cpu.weight", "50\n"},
        {"CPUWeight=idle", "cpu.idle", "1\n"},
        {"StartupCPUWeight=60", "cpu.weight", "100\n"},
        {"CPUQuota=50%", "cpu.max", "50000 100000\n"},
        {"AllowedCPUs=0-2 5", "cpuset.cpus", "0-2 5\n"},
        {"AllowedMemoryNodes=0", "cpuset.mems", "0\n"},
        {"IOWeight=77", "io.weight", "default 77\n"},
        {"MemoryMin=1K", "memory.min", "1024\n"},
        {"MemoryLow=2K", "memory.low", "2048\n"},
        {"MemoryHigh=3K", "memory.high", "3072\n"},
        {"MemoryMax=4K", "memory.max", "4096\n"},
        {"MemoryMax=infinity", "memory.max", "max\n"},
        {"MemoryLimit=4K", "memory.max", "4096\n"},
        {"MemorySwapMax=5K", "memory.swap.max", "5120\n"},
        {"MemoryZSwapMax=6K", "memory.zswap.max", "6144\n"},
        {"OOMPolicy=kill", "memory.oom.group", "1\n"},
        {"TasksMax=9", "pids.max", "9\n"},
    };
    run_in_own_groups([] {
        const std::string group = make_group("/a") + "/";
        ASSERT_EQ(mount("tmpfs", group.c_str(), "tmpfs", 0, nullptr), 0) << strerror(errno);
        ManagerInFolder in;
        for (const auto &c : cases) {
            // The position in the table gives each case a unit of its own, from 0.service on.
            Unit *u = in.load(std::to_string(&c - cases) + ".service",
                              std::string("[Service]\nExecStart=/bin/true\n") + c.setting + "\n");
            // creat also empties a file that exists, so a value left by an earlier case can't
            // satisfy a later one that shares the file, as several do with memory.max.
            for (const auto &any : cases)
                close(creat((group + any.file).c_str(), 0644));
            u->cgroup_path = const_cast<char *>("/a");
            cgroup_context_apply(u,
                                 CGROUP_MASK_CPU | CGROUP_MASK_CPUSET | CGROUP_MASK_IO | CGROUP_MASK_MEMORY |
                                     CGROUP_MASK_PIDS,
                                 MANAGER_RUNNING);
            EXPECT_EQ(text_of_file(group + c.file), c.text) << c.setting;
            // The path is a literal that the unit must not own, so it is taken back before the
            // unit goes away.
            u->cgroup_path = nullptr;
        }
    });
}

TEST(GroupAttributes, DevicesWithoutASettingAreFree) {
    static constexpr struct {
        const char *file, *before, *after;
    } cases[] = {
        {"io.max", "7:0 rbps=9 wbps=max riops=max wiops=max\n",
         "7:0 rbps=max wbps=max riops=max wiops=max\n"},
        {"io.latency", "7:0 target=9\n", "7:0 target=max\n"},
    };
    run_in_own_groups([] {
        const std::string group = make_group("/a") + "/";
        ASSERT_EQ(mount("tmpfs", group.c_str(), "tmpfs", 0, nullptr), 0) << strerror(errno);
        ManagerInFolder in;
        Unit *u = in.load("a.service", "[Service]\nExecStart=/bin/true\n");
        // The limit of 9 plays a leftover from earlier settings. The unit names no device, so
        // applying it must lift the limit to max.
        for (const auto &c : cases)
            std::ofstream(group + c.file) << c.before;
        u->cgroup_path = const_cast<char *>("/a");
        cgroup_context_apply(u, CGROUP_MASK_IO, MANAGER_RUNNING);
        for (const auto &c : cases)
            EXPECT_EQ(text_of_file(group + c.file), c.after) << c.file;
        u->cgroup_path = nullptr;
    });
}
