/*
 * Checks how control group settings are parsed, stored and resolved, without touching a real
 * group. The first tests work on bare values or on a context that they initialize and clear
 * themselves. The last ones load small services into one slice and look at the controllers that
 * the slice then needs for its members.
 */
#include "core/control-groups/cgroup-settings.h"

#include "basic/system/system-facts.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/units/unit-queues.h"
#include "tests/core/support/test-manager.h"

TEST(DevicePermissions, AreAnyOrderOfLetters) {
    // The letters are bits that are or-ed together: m is 1, r and w together are 6, so rmwr gives
    // 7 and the repeated r changes nothing.
    for (const auto &[text, bits] : std::initializer_list<std::pair<const char *, int>>{
             {"", 0}, {"m", 1}, {"rmwr", 7}, {"wr", 6}, {"rx", -EINVAL}, {nullptr, -EINVAL}})
        EXPECT_EQ(cgroup_device_permissions_from_string(text), bits) << (text ? text : "(none)");
    EXPECT_STREQ(cgroup_device_permissions_to_string(CGroupDevicePermissions(6)), "rw");
    EXPECT_EQ(cgroup_device_permissions_to_string(CGroupDevicePermissions(8)), nullptr);
}

TEST(CGroupContext, KeepsTheNewestDeviceFirst) {
    CGroupContext c;
    cgroup_context_init(&c);
    EXPECT_EQ(c.memory_pressure_watch, -EINVAL);
    ASSERT_EQ(cgroup_context_add_device_allow(&c, "/dev/null", CGroupDevicePermissions{}), 0);
    ASSERT_EQ(cgroup_context_add_device_allow(&c, "/dev/zero", CGROUP_DEVICE_READ), 0);
    EXPECT_STREQ(c.device_allow->path, "/dev/zero");
    // The doubled slash still means /dev/null, so its entry changes in place and stays second
    // behind /dev/zero. Had a new entry gone to the front, /dev/zero with its read permission
    // would now be second.
    ASSERT_EQ(cgroup_context_add_or_update_device_allow(&c, "/dev//null", CGROUP_DEVICE_WRITE), 0);
    CGroupDeviceAllow *second = c.device_allow->device_allow.next;
    EXPECT_EQ(second->permissions, CGROUP_DEVICE_WRITE);
    cgroup_context_free_device_allow(&c, c.device_allow);
    EXPECT_EQ(c.device_allow, second);
    EXPECT_EQ(cgroup_context_add_bpf_foreign_program(&c, 0, "/sys/fs/bpf/../x"), -EINVAL);
    EXPECT_EQ(cgroup_context_add_bpf_foreign_program(&c, 0, "sys/fs/bpf/x"), -EINVAL);
    ASSERT_EQ(cgroup_context_add_bpf_foreign_program(&c, 0, "/sys/fs/bpf/x"), 0);
    cgroup_context_done(&c);
    EXPECT_EQ(c.device_allow, nullptr);
    EXPECT_EQ(c.bpf_foreign_programs, nullptr);
}

TEST(CGroupContext, TakesTheWeightOfThePhase) {
    CGroupContext c;
    cgroup_context_init(&c);
    EXPECT_EQ(cgroup_context_cpu_weight(&c, MANAGER_RUNNING), 100u);
    c.cpu_weight = CGROUP_WEIGHT_IDLE;
    // The startup weight also counts while the manager is stopping. The idle weight set above
    // comes out as 0.
    c.startup_cpu_weight = 50;
    EXPECT_EQ(cgroup_context_cpu_weight(&c, MANAGER_RUNNING), 0u);
    EXPECT_EQ(cgroup_context_cpu_weight(&c, MANAGER_STOPPING), 50u);
    cgroup_context_done(&c);
}

TEST(TasksMax, IsANumberOrAShare) {
    // The second member is the scale: 2000 of 10000 is a fifth of the system's limit, while a
    // scale of 0 marks a plain number.
    const CGroupTasksMax share = {2000, 10000}, number = {7, 0};
    EXPECT_EQ(cgroup_tasks_max_resolve(&share), system_tasks_max() / 5);
    EXPECT_EQ(cgroup_tasks_max_resolve(&number), 7u);
    EXPECT_FALSE(cgroup_tasks_max_isset(&CGROUP_TASKS_MAX_UNSET));
}

struct MembersOfASlice : TestManager {
    // Memory accounting is off so that a service asks for the memory controller just when its own
    // setting needs it.
    Unit *add(const std::string &name, const std::string &setting) {
        return load(name,
                    "[Service]\nExecStart=/bin/true\nSlice=a.slice\nMemoryAccounting=no\n" + setting + "\n");
    }
    unsigned needs() { return unit_get_members_mask(manager_get_unit(m, "a.slice")) & (CPU | MEMORY | IO); }
    enum : unsigned { CPU = CGROUP_MASK_CPU, MEMORY = CGROUP_MASK_MEMORY, IO = CGROUP_MASK_IO };
};

TEST_F(MembersOfASlice, DecideWhichControllersItOffers) {
    add("cpu.service", "CPUWeight=50");
    EXPECT_EQ(needs(), CPU);
    Unit *memory = add("memory.service", "MemoryMax=1G");
    add("io.service", "IOWeight=5");
    EXPECT_EQ(needs(), CPU | MEMORY | IO);
    // The slice has to work out its mask anew once a member is gone, or MEMORY would remain.
    unit_free(memory);
    EXPECT_EQ(needs(), CPU | IO);
}
