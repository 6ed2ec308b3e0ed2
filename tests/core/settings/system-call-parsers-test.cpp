/*
 * Feeds lines of settings to a loaded unit and looks at both the messages and the fields they
 * leave behind. Calling s with a text gives back what was logged, so an empty string means that
 * nothing was complained about. Within a test the calls add up, as later lines work on the lists
 * that earlier ones left; each test starts with a new service.
 */
#include "core/control-groups/cgroup-settings.h"
#include "core/settings/setting-parsers.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/service.h"
#include "shared/confinement/system-call-filters.h"
#include "tests/core/settings/read-settings.h"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/syscall.h>

using testing::HasSubstr;

namespace {

struct SystemCallParsers : testing::Test {
    const Loading<Service> s;
    // Refers into the service behind s, so it has to stay declared after it.
    ExecContext &c = s->exec_context;

    // Calls are stored as their number plus one, because number 0 is a real call (read on x86-64)
    // and would otherwise be a null key.
    bool has(const Hashmap *map, int call) { return hashmap_contains(map, number_pointer(call + 1)); }
};

TEST_F(SystemCallParsers, Filters) {
    // The first line makes an allow list. The second takes the group @mount out of it again, but
    // getppid has an error number and therefore stays in the map, with EPERM as its value.
    EXPECT_EQ(s("SystemCallFilter=@system-service @mount\nSystemCallFilter=~@mount getppid:EPERM"), "");
    EXPECT_TRUE(c.syscall_allow_list && has(c.syscall_filter, SYS_execve) && has(c.syscall_filter, SYS_read));
    EXPECT_FALSE(has(c.syscall_filter, SYS_mount));
    EXPECT_EQ(pointer_number<int>(hashmap_get(c.syscall_filter, number_pointer(SYS_getppid + 1))), EPERM);
    // Bad words are reported and left out one by one: swapon, in the same line, is still added.
    EXPECT_THAT(s("SystemCallFilter=reboot:EPERM bogus swapon"),
                testing::AllOf(
                    HasSubstr("Allow-listed system calls cannot take error number, ignoring: reboot:EPERM"),
                    HasSubstr("System call bogus is not known, ignoring.")));
    EXPECT_TRUE(has(c.syscall_filter, SYS_swapon) && !has(c.syscall_filter, SYS_reboot));
    // An empty value forgets the kind of the list along with its entries. Without this the "~" in
    // the next step would take calls from an allow list instead of beginning a deny list.
    EXPECT_EQ(s("SystemCallFilter="), "");
    EXPECT_TRUE(!c.syscall_filter && !c.syscall_allow_list);

    // In a deny list a line without "~" takes calls out: of reboot and swapon, swapon alone is
    // left.
    EXPECT_EQ(s("SystemCallFilter=~reboot:EPERM swapon\nSystemCallFilter=reboot"), "");
    EXPECT_FALSE(c.syscall_allow_list || has(c.syscall_filter, SYS_reboot));
    EXPECT_EQ(hashmap_size(c.syscall_filter), 1u);

    EXPECT_EQ(s("SystemCallLog=read\nSystemCallArchitectures=native x86"), "");
    EXPECT_TRUE(c.syscall_log_allow_list && hashmap_size(c.syscall_log) == 1);
    EXPECT_THAT(s("SystemCallArchitectures=vax"), HasSubstr("system call architecture \"vax\""));
    // The two architectures are those of the call before; the unknown one neither adds to them nor
    // clears them.
    EXPECT_TRUE(set_size(c.syscall_archs) == 2 && set_contains(c.syscall_archs, number_pointer(1)));
}

TEST_F(SystemCallParsers, ErrorNumber) {
    EXPECT_EQ(s("SystemCallErrorNumber=EACCES"), "");
    // A number that is out of range and a word that is no error have messages of their own.
    // Neither may touch the EACCES that was set before.
    EXPECT_THAT(s("SystemCallErrorNumber=0\nSystemCallErrorNumber=x"),
                testing::AllOf(HasSubstr("Invalid error number, ignoring: 0"),
                               HasSubstr("Failed to parse error number, ignoring: x")));
    EXPECT_EQ(c.syscall_errno, EACCES);
    // The word "kill" is no errno; it is kept as a special value in the same field.
    EXPECT_EQ(s("SystemCallErrorNumber=kill"), "");
    EXPECT_EQ(c.syscall_errno, SECCOMP_ERRNO_KILL);
}

TEST_F(SystemCallParsers, AddressFamilies) {
    EXPECT_EQ(s("RestrictAddressFamilies=AF_INET AF_INET6\nRestrictAddressFamilies=~AF_INET6"), "");
    EXPECT_TRUE(c.address_families_allow_list && set_size(c.address_families) == 1);
    EXPECT_TRUE(set_contains(c.address_families, number_pointer(AF_INET)));
    // An allow list without a set means that no family is allowed, unlike the empty value further
    // down, which lifts the restriction.
    EXPECT_EQ(s("RestrictAddressFamilies=none"), "");
    EXPECT_TRUE(c.address_families_allow_list && !c.address_families);
    // Taking a family from an empty allow list must leave it an allow list. If it turned into a
    // deny list, all families but AF_PACKET would be allowed. The set may exist by now, so it is
    // checked for being empty and not for null.
    EXPECT_EQ(s("RestrictAddressFamilies=~AF_PACKET"), "");
    EXPECT_TRUE(c.address_families_allow_list && set_isempty(c.address_families)) << "still none";
    EXPECT_EQ(s("RestrictAddressFamilies="), "");
    EXPECT_FALSE(c.address_families_allow_list);
    EXPECT_THAT(s("RestrictAddressFamilies=~x"), HasSubstr("Failed to parse address family, ignoring: x"));
}

TEST_F(SystemCallParsers, ManagedMemoryPressure) {
    const CGroupContext &group = s->cgroup_context;
    EXPECT_EQ(s("ManagedOOMSwap=kill\nManagedOOMMemoryPressureLimit=50%"), "");
    EXPECT_EQ(group.managed_oom_swap, MANAGED_OOM_KILL);
    // A share is stored on a scale of 32 bits: 50% is half of 2^32, which is 2147483648.
    EXPECT_EQ(group.managed_oom_memory_pressure_limit, 2147483648u);
    const Loading<Mount> mount;
    EXPECT_THAT(mount("ManagedOOMMemoryPressureLimit=50%"),
                HasSubstr("ManagedOOMMemoryPressureLimit= is not supported for this unit type, ignoring."));
    // Mounts refuse the pressure limit but not its neighbours, so the preference is taken without
    // a message.
    EXPECT_EQ(mount("ManagedOOMPreference=avoid"), "");
    EXPECT_EQ(mount->cgroup_context.managed_oom_preference, MANAGED_OOM_PREFERENCE_AVOID);
}

} // namespace
