/*
 * Loads device programs into the kernel and finds out by opening device nodes what they let
 * through. One part builds a program step by step from a table of policies and enters the group
 * itself. Another installs it through a unit's settings and lets a child process in the group try.
 * The last test checks the life of a single program: naming, loading, attaching and detaching.
 * Where the kernel lacks such programs, the parts that need them are skipped.
 */
#include "core/control-groups/device-program.h"

#include "shared/collections/descriptor-set.h"
#include "tests/core/control-groups/scope-in-group.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

struct Device {
    const char *node;
    int flags;
    bool allowed;
};
struct Policy {
    const char *name;
    CGroupDevicePolicy policy;
    std::vector<std::pair<const char *, int>> rules; // "char-mem" or a node
    std::vector<Device> devices;
};

// In a group with the program, opens devices.
static void expect_access(const Policy &p) {
    OwnedBPFProgram program;
    BPFProgram *installed = nullptr;
    ASSERT_EQ(bpf_devices_cgroup_init(Out(program), p.policy, !p.rules.empty()), 0);
    if (p.policy == CGROUP_DEVICE_POLICY_CLOSED)
        (void) bpf_devices_allow_list_static(program.get(), "/a");
    // A rule that begins with a slash is a device node. Other rules are patterns for the names of
    // character device drivers, hence the 'c'.
    for (const auto &[rule, permissions] : p.rules)
        if (rule[0] == '/')
            EXPECT_EQ(bpf_devices_allow_list_device(program.get(), "/a", rule,
                                                    CGroupDevicePermissions(permissions)),
                      0);
        else
            EXPECT_EQ(bpf_devices_allow_list_major(program.get(), "/a", rule, 'c',
                                                   CGroupDevicePermissions(permissions)),
                      0);
    // The rules have to be in before this call, because a program that is attached takes no more
    // instructions. What is then in force comes back in installed, which this function frees at
    // its end.
    ASSERT_EQ(bpf_devices_apply_policy(InOut(program), p.policy,
                                       !p.rules.empty() || p.policy == CGROUP_DEVICE_POLICY_CLOSED, "/a",
                                       &installed),
              0);
    // The program judges the process that opens a device by its group, so this process moves in
    // for the attempts. It can move out again below because cgroup.procs is no device.
    std::ofstream("/sys/fs/cgroup/a/cgroup.procs") << getpid();
    for (const Device &d : p.devices) {
        const int fd = open(d.node, d.flags | O_CLOEXEC);
        EXPECT_EQ(fd >= 0, d.allowed) << d.node << ", " << d.flags << ", errno " << errno;
        if (fd >= 0)
            close(fd);
    }
    std::ofstream("/sys/fs/cgroup/cgroup.procs") << getpid();
    bpf_program_free(installed);
}

// Reading alone does not cover O_RDWR, which asks for writing too. The pattern m?m matches the
// driver mem, which serves /dev/zero and /dev/null but not /dev/ptmx. The closed policy brings its
// own list, with /dev/null on it and /dev/kmsg not, although the same driver serves both.
TEST(DeviceProgram, LetsOpenWhatTheRulesAllow) {
    for (const Policy &p : std::initializer_list<Policy>{
             {"nothing", CGROUP_DEVICE_POLICY_STRICT, {}, {{"/dev/null", O_RDONLY, false}}},
             {"one node to read",
              CGROUP_DEVICE_POLICY_STRICT,
              {{"/dev/zero", CGROUP_DEVICE_READ}},
              {{"/dev/zero", O_RDONLY, true}, {"/dev/zero", O_RDWR, false}, {"/dev/null", O_RDONLY, false}}},
             {"a driver",
              CGROUP_DEVICE_POLICY_STRICT,
              {{"m?m", 7}},
              {{"/dev/zero", O_RDWR, true}, {"/dev/null", O_WRONLY, true}, {"/dev/ptmx", O_RDWR, false}}},
             {"a whole type", CGROUP_DEVICE_POLICY_STRICT, {{"*", 7}}, {{"/dev/ptmx", O_RDWR, true}}},
             {"harmless ones",
              CGROUP_DEVICE_POLICY_CLOSED,
              {},
              {{"/dev/null", O_RDWR, true}, {"/dev/kmsg", O_RDONLY, false}}}})
        run_in_own_groups([&] {
            SCOPED_TRACE(p.name);
            if (bpf_devices_supported() <= 0)
                GTEST_SKIP() << "this kernel runs no programs for devices";
            mkdir("/sys/fs/cgroup/a", 0755);
            expect_access(p);
        });
}

TEST(DeviceProgram, ProtectsAlsoWhereAHarmlessDeviceIsMissing) {
    run_in_own_groups([] {
        if (bpf_devices_supported() <= 0)
            GTEST_SKIP() << "this kernel runs no programs for devices";
        // The bind mount puts a regular file where the node was, so /dev/full cannot be allowed as
        // a device. The installation must still succeed, allow /dev/null and refuse /dev/kmsg.
        ASSERT_EQ(mount("/proc/version", "/dev/full", nullptr, MS_BIND, nullptr), 0) << strerror(errno);
        ScopeInGroup s;
        s.cgroup_context.device_policy = CGROUP_DEVICE_POLICY_CLOSED;
        make_group("/a");
        EXPECT_EQ(bpf_devices_install(&s.meta), 0);
        // An assertion in the child would not reach this process, so the child aborts and the
        // signal tells of the failure.
        const pid_t child = start_in_group("/a", [] {
            if (open("/dev/null", O_RDWR) < 0 || open("/dev/kmsg", O_RDONLY) >= 0)
                abort();
        });
        EXPECT_EQ(signal_that_ended(child), 0);
    });
}

TEST(DeviceProgram, CanBeTakenOffAfterNobodyTookItOver) {
    run_in_own_groups([] {
        if (bpf_devices_supported() <= 0)
            GTEST_SKIP() << "this kernel runs no programs for devices";
        ScopeInGroup s;
        s.cgroup_context.device_policy = CGROUP_DEVICE_POLICY_STRICT;
        make_group("/a");
        ASSERT_EQ(bpf_devices_install(&s.meta), 0);
        const OwnedFDSet fds(fdset_new());
        FILE *lines = tmpfile();
        unit_serialize_bpf(&s.meta, lines, fds.get());
        fclose(lines);
        // The lines and descriptors were written as for a successor, but this unit goes on using
        // its program. It must still be able to remove it: if the strict program stayed attached
        // after the next installation, the child could not open /dev/null.
        unit_take_back_bpf(&s.meta);

        s.cgroup_context.device_policy = CGROUP_DEVICE_POLICY_AUTO;
        ASSERT_EQ(bpf_devices_install(&s.meta), 0);
        const pid_t child = start_in_group("/a", [] {
            if (open("/dev/null", O_RDWR) < 0)
                abort();
        });
        EXPECT_EQ(signal_that_ended(child), 0);
    });
}

TEST(BpfProgram, IsLoadedOnceAndAttachedToOneGroup) {
    run_in_own_groups([] {
        BPFProgram *long_name = nullptr;
        // The kernel keeps 16 bytes for a name with its terminator, so 15 letters are the most.
        // This needs no kernel support and comes before the skip.
        EXPECT_EQ(bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, "sixteen_letters_", &long_name),
                  -ENAMETOOLONG);
        if (bpf_devices_supported() <= 0)
            GTEST_SKIP() << "this kernel runs no programs for devices";
        mkdir("/sys/fs/cgroup/a", 0755);
        mkdir("/sys/fs/cgroup/b", 0755);
        OwnedBPFProgram p;
        // Sets the return register to 1 and exits, which allows every access.
        const bpf_insn allow[] = {{BPF_ALU64 | BPF_MOV | BPF_K, 0, 0, 0, 1},
                                  {BPF_JMP | BPF_EXIT, 0, 0, 0, 0}};
        ASSERT_EQ(bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, "fifteen_letters", Out(p)), 0);
        ASSERT_EQ(bpf_program_add_instructions(p.get(), allow, 2), 0);
        EXPECT_EQ(bpf_program_cgroup_attach(p.get(), BPF_CGROUP_DEVICE, "/sys/fs/cgroup/a", 3), -EINVAL);
        ASSERT_EQ(
            bpf_program_cgroup_attach(p.get(), BPF_CGROUP_DEVICE, "/sys/fs/cgroup/a", BPF_F_ALLOW_MULTI), 0);
        // The trailing slash still names the same group, and attaching there again succeeds
        // without doing harm. A different group is refused while the program is attached.
        EXPECT_EQ(
            bpf_program_cgroup_attach(p.get(), BPF_CGROUP_DEVICE, "/sys/fs/cgroup/a/", BPF_F_ALLOW_MULTI), 0);
        EXPECT_EQ(
            bpf_program_cgroup_attach(p.get(), BPF_CGROUP_DEVICE, "/sys/fs/cgroup/b", BPF_F_ALLOW_MULTI),
            -EBUSY);
        EXPECT_EQ(bpf_program_add_instructions(p.get(), allow, 1), -EBUSY);
        // Removing the group detaches the program in the kernel. The first detach must accept that
        // and forget the group, so that the second one finds nothing attached.
        rmdir("/sys/fs/cgroup/a");
        EXPECT_EQ(bpf_program_cgroup_detach(p.get()), 0) << "the group took the program along";
        EXPECT_EQ(bpf_program_cgroup_detach(p.get()), -EUNATCH);
    });
}
