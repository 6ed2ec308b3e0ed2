/*
 * Checks the tables, the parser and the loading of system call filters, and the restrictions built
 * on them. The parser's tests work on a map from calls to actions without loading anything. The
 * tests that load filters do so in a process of their own, because a loaded filter can't be taken
 * away again and would bind the test program until its end. There each call is made directly and
 * its error compared, often with arguments that can't succeed, so that the error tells whether the
 * filter or the kernel behind it has answered. The last test turns secure bits into text and back.
 */
#include "shared/confinement/system-call-filters.h"

#include "basic/collections/hash-containers.h"
#include "basic/text/string-vector.h"
#include "shared/confinement/power-restrictions.h"
#include "shared/confinement/secure-bits.h"
#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/openat2.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/personality.h>
#include <sys/prctl.h>
#include <sys/shm.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// 0, or the error that a call fails with.
template <typename... Arguments> int error_of(long number, Arguments... arguments) {
    errno = 0;
    // Only a negative return is a failure, so a call that returns an id, such as getppid(), gives
    // 0 here too.
    return syscall(number, arguments...) < 0 ? errno : 0;
}

// A process of its own that may load filters.
void run_filtered(const std::function<void()> &body) {
    if (!is_seccomp_available())
        GTEST_SKIP() << "the kernel filters no system calls";
    run_in_child([&] {
        // Without special rights the kernel takes filters only from a process that has given up
        // gaining new rights. This can't be undone either, so it has to happen in the child.
        ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
        body();
    });
}

int action_of(const Hashmap *map, const char *call) {
    // Keys are the call's number plus 1, since number 0 would otherwise become a null pointer.
    const void *const key = number_pointer(seccomp_syscall_resolve_name(call) + 1);
    // A missing call gives -100, because -1 is a value that the map does hold: a call without an
    // error of its own.
    return hashmap_contains(map, key) ? pointer_number<int>(hashmap_get(map, key)) : -100;
}

TEST(SystemCallGroups, NestedGroupsExist) {
    EXPECT_EQ(syscall_filter_set_find("default"), nullptr);
    EXPECT_EQ(syscall_filter_set_find("@default"), &syscall_filter_sets[SYSCALL_FILTER_SET_DEFAULT]);
    EXPECT_STREQ(syscall_filter_sets[SYSCALL_FILTER_SET_SYNC].name, "@sync");
    for (const SyscallFilterSet &set : syscall_filter_sets)
        for (const char *name : each_nulstr(set.value)) {
            // An entry that starts with @ names another group, and a misspelt one would otherwise
            // be noticed only when somebody uses the group around it.
            EXPECT_TRUE(*name != '@' || syscall_filter_set_find(name)) << set.name << " " << name;
        }
}

TEST(SystemCallFilters, Entries) {
    const struct {
        const char *text;
        int result;
        const char *name;
        int error;
    } cases[] = {{"read", 0, "read", -1},
                 {"read:EPERM", 0, "read", EPERM},
                 {"read:kill", 0, "read", SECCOMP_ERRNO_KILL},
                 {"read:", -EINVAL, nullptr, 7},
                 {":EPERM", -EINVAL, nullptr, 7},
                 {"", -EINVAL, nullptr, 7}};
    for (const auto &[text, result, name, error] : cases) {
        OwnedString found;
        // No case yields 7, so finding it afterwards proves that a failed parse has not touched
        // the number. A result of -1 means that the text named no error.
        int number = 7;
        EXPECT_EQ(parse_syscall_and_errno(text, Out(found), &number), result) << text;
        EXPECT_STREQ(found.get(), name);
        EXPECT_EQ(number, error);
    }
}

TEST(SystemCallFilters, Maps) {
    OwnedHashmap map(hashmap_new(nullptr));
    const auto parse = [&](const char *name, int error, unsigned flags) {
        return seccomp_parse_syscall_filter(name, error, map.get(), static_cast<SeccompParseFlags>(flags),
                                            nullptr, nullptr, 0);
    };
    EXPECT_EQ(parse("@system-service", -1, SECCOMP_PARSE_ALLOW_LIST | SECCOMP_PARSE_PERMISSIVE), 0);
    EXPECT_EQ(action_of(map.get(), "execve"), -1); // of a group in the group
    // Inverting an entry of an allow list without an error takes the call out of the map again.
    EXPECT_EQ(parse("execve", -1, SECCOMP_PARSE_ALLOW_LIST | SECCOMP_PARSE_INVERT), 0);
    EXPECT_EQ(action_of(map.get(), "execve"), -100);
    // With an error of its own, an inverted entry stays in the map and carries that error. The
    // next line gives the same call another one, and the later error wins.
    EXPECT_EQ(parse("write", EPERM, SECCOMP_PARSE_ALLOW_LIST | SECCOMP_PARSE_INVERT), 0);
    EXPECT_EQ(parse("write", EACCES, SECCOMP_PARSE_ALLOW_LIST | SECCOMP_PARSE_INVERT), 0);
    EXPECT_EQ(action_of(map.get(), "write"), EACCES);
    // A call that is allowed can't fail with an error, so naming one is refused.
    EXPECT_EQ(parse("write", EACCES, SECCOMP_PARSE_ALLOW_LIST), -EINVAL);
    // An unknown name is an error in a strict parse; the permissive one below passes over an
    // unknown group and returns 0.
    EXPECT_EQ(parse("no_such_call", -1, SECCOMP_PARSE_ALLOW_LIST), -EINVAL);
    EXPECT_EQ(parse("@no-such-group", -1, SECCOMP_PARSE_PERMISSIVE), 0);

    // With false the group's calls are removed, those of nested groups included. That the map ends
    // up empty shows that write goes too, although its value was changed to EACCES before.
    EXPECT_EQ(seccomp_filter_set_add(map.get(), false, syscall_filter_set_find("@system-service")), 0);
    EXPECT_TRUE(hashmap_isempty(map.get()));
}

TEST(SystemCallFilters, DenyList) {
    run_filtered([] {
        // EILSEQ is no usual answer to these calls, so seeing it proves that the filter has
        // spoken.
        EXPECT_EQ(seccomp_load_syscall_filter_set(SCMP_ACT_ALLOW, syscall_filter_set_find("@swap"),
                                                  SCMP_ACT_ERRNO(EILSEQ), false),
                  0);
        EXPECT_EQ(error_of(SYS_swapon, "/nowhere", 0), EILSEQ);
        EXPECT_EQ(error_of(SYS_getppid), 0);
    });
}

TEST(SystemCallFilters, AllowListWithActionsOfItsOwn) {
    run_filtered([] {
        OwnedHashmap map(hashmap_new(nullptr));
        ASSERT_EQ(seccomp_filter_set_add(map.get(), true, syscall_filter_set_find("@system-service")), 0);
        const auto set = [&](int number, int action) {
            ASSERT_GE(hashmap_replace(map.get(), number_pointer(number + 1), number_pointer(action)), 0);
        };
        set(SYS_getppid, EILSEQ);
        set(SYS_getsid, ENOSYS); // as unknown calls fail
        set(SYS_getpgid, SECCOMP_ERRNO_KILL);
        // Calls in the map without an action of their own get the ALLOW given here, the three set
        // above keep theirs, and a known call that isn't in the map gets EPERM.
        ASSERT_EQ(
            seccomp_load_syscall_filter_set_raw(SCMP_ACT_ERRNO(EPERM), map.get(), SCMP_ACT_ALLOW, false), 0);
        EXPECT_EQ(error_of(SYS_getppid), EILSEQ);
        EXPECT_EQ(error_of(SYS_getsid, 0), ENOSYS);
        EXPECT_EQ(error_of(SYS_swapon, "/nowhere", 0), EPERM); // known, and not allowed
        EXPECT_EQ(error_of(999), ENOSYS);                      // newer than the program
        // The forbidden call ends the process that makes it, so a further child, which inherits
        // the filter, has to make it. It reaches _exit(0) only if the filter lets the call
        // through.
        const pid_t child = fork();
        if (child == 0) {
            syscall(SYS_getpgid, 0);
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGSYS);
    });
}

TEST(SystemCallFilters, RefusalByTheKernelIsNoSuccess) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs the right to change the user";
    // Uses run_in_child() directly, as run_filtered() would set the very flag whose absence makes
    // the kernel refuse the filter.
    run_in_child([] {
        ASSERT_EQ(setresuid(65534, 65534, 65534), 0); // may load no filter without giving up new rights
        EXPECT_EQ(seccomp_protect_syslog(), -EACCES);
    });
}

TEST(SystemCallFilters, Architectures) {
    run_filtered([] {
        OwnedSet allowed;
        ASSERT_EQ(parse_syscall_archs(OwnedStrings(strv_new("native")).get(), Out(allowed)), 0);
        EXPECT_EQ(parse_syscall_archs(OwnedStrings(strv_new("vax")).get(), Out(allowed)), -EINVAL);
        ASSERT_EQ(seccomp_restrict_archs(allowed.get()), 0);
        // The restriction also blanks the forbidden architectures in the global list of local
        // ones, so that later filters are built for the remaining one only. The change stays in
        // this child.
        EXPECT_TRUE(seccomp_local_archs[0] == 0 && seccomp_local_archs[1] == 0);
        EXPECT_EQ(seccomp_local_archs[2], SCMP_ARCH_X86_64);
        EXPECT_EQ(seccomp_restrict_archs(allowed.get()), 0);
        // The result counts architectures: only one is left here, whereas
        // WritableAndExecutableMemory, which restricts none, expects 3.
        EXPECT_EQ(seccomp_memory_deny_write_execute(), 1);
    });
}

TEST(PowerRestrictions, Namespaces) {
    // Without a filter, descriptor -1 gives EBADF, so EPERM here must come from a filter that was
    // there before.
    if (error_of(SYS_setns, -1, CLONE_NEWNET) == EPERM)
        GTEST_SKIP() << "the container has such a filter already";
    run_filtered([] {
        // The mask names the kinds that stay allowed. A permitted setns() therefore gets as far as
        // the kernel, which complains about descriptor -1.
        ASSERT_EQ(seccomp_restrict_namespaces(CLONE_NEWNET), 0);
        EXPECT_EQ(error_of(SYS_unshare, CLONE_NEWUTS), EPERM);
        EXPECT_EQ(error_of(SYS_setns, -1, CLONE_NEWNET), EBADF);
        EXPECT_EQ(error_of(SYS_setns, -1, CLONE_NEWIPC), EPERM);
        // Type 0 lets setns() join whatever kind the descriptor stands for, so it has to be
        // refused as soon as one kind is.
        EXPECT_EQ(error_of(SYS_setns, -1, 0), EPERM);
        // The filter sees all 64 bits of the argument, but setns() takes an int and drops the
        // upper half, so both halves must not be judged as one large number.
        EXPECT_EQ(error_of(SYS_setns, -1, 1ul << 32), EPERM); // 0 for the kernel
        // The flags of clone3() lie behind a pointer, where a filter can't look. ENOSYS makes the
        // call seem absent, and callers can fall back to clone().
        EXPECT_EQ(error_of(SYS_clone3, nullptr, 0), ENOSYS);
    });
    run_filtered([] {
        ASSERT_EQ(seccomp_restrict_namespaces(0x7e020000), 0);
        // This EINVAL is the kernel's own answer to a structure of size 0, unlike the ENOSYS
        // above.
        EXPECT_EQ(error_of(SYS_clone3, nullptr, 0), EINVAL); // no filter at all
    });
}

TEST(PowerRestrictions, ProcessesAndMachine) {
    run_filtered([] {
        ASSERT_EQ(seccomp_restrict_realtime_full(EILSEQ), 0);
        const sched_param none = {}, some = {.sched_priority = 1};
        EXPECT_EQ(error_of(SYS_sched_setscheduler, 0, SCHED_IDLE, &none), 0);
        EXPECT_EQ(error_of(SYS_sched_setscheduler, 0, SCHED_FIFO, &some), EILSEQ);
        EXPECT_EQ(error_of(SYS_sched_setscheduler, 0, 6, &none), EILSEQ);
        // The policy is behind a pointer here as well, so the call is refused as a whole, whatever
        // it asks for.
        EXPECT_EQ(error_of(SYS_sched_setattr, 0, nullptr, 0), ENOSYS);

        // personality(0xffffffff) only asks for the current value, so it is nothing that could be
        // locked.
        EXPECT_EQ(seccomp_lock_personality(0xffffffff), -EINVAL);
        ASSERT_EQ(seccomp_lock_personality(PER_LINUX), 0);
        EXPECT_EQ(error_of(SYS_personality, PER_LINUX), 0);
        EXPECT_EQ(error_of(SYS_personality, PER_LINUX32), EPERM);

        // Filters add up: each further one is asked along with those before it, and the strictest
        // answer counts.
        ASSERT_EQ(seccomp_protect_syslog(), 0);
        ASSERT_EQ(seccomp_protect_hostname(), 0);
        ASSERT_EQ(seccomp_protect_sysctl(), 0);
        EXPECT_EQ(error_of(SYS_syslog, 10, nullptr, 0), EPERM);
        // A length of -1 is invalid, so the name couldn't change even if the call got through.
        EXPECT_EQ(error_of(SYS_sethostname, nullptr, -1), EPERM);
        EXPECT_EQ(error_of(SYS_setdomainname, nullptr, -1), EPERM);
        EXPECT_EQ(error_of(SYS__sysctl, nullptr), EPERM);
    });
}

TEST(PowerRestrictions, WritableAndExecutableMemory) {
    run_filtered([] {
        EXPECT_EQ(seccomp_memory_deny_write_execute(), 3);
        const auto map = [](int protection) {
            return error_of(SYS_mmap, nullptr, 4096, protection, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        };
        EXPECT_EQ(map(PROT_WRITE | PROT_EXEC), EPERM);
        EXPECT_EQ(map(PROT_READ | PROT_EXEC), 0);
        // For a length of 0 the kernel itself would return 0, and for segment -1 below EINVAL, so
        // EPERM can only be the filter's.
        EXPECT_EQ(error_of(SYS_mprotect, nullptr, 0, PROT_EXEC), EPERM);
        EXPECT_EQ(error_of(SYS_shmat, -1, nullptr, SHM_EXEC), EPERM);
    });
}

TEST(PowerRestrictions, Files) {
    run_filtered([] {
        ASSERT_EQ(seccomp_restrict_suid_sgid(), 0);
        // The folder doesn't exist, so a call that passes the filter ends with ENOENT and leaves
        // no file behind.
        const char *const nowhere = "/nowhere/x";
        EXPECT_EQ(error_of(SYS_chmod, nowhere, 04755), EPERM);
        EXPECT_EQ(error_of(SYS_chmod, nowhere, 0755), ENOENT);
        EXPECT_EQ(error_of(SYS_openat, AT_FDCWD, nowhere, O_CREAT | O_WRONLY, 02755), EPERM);
        // Without O_CREAT the mode has no meaning, so the same 02755 that was refused above has to
        // pass.
        EXPECT_EQ(error_of(SYS_openat, AT_FDCWD, nowhere, O_WRONLY, 02755), ENOENT);
        // O_TMPFILE creates a file too, so its mode counts although O_CREAT isn't given.
        EXPECT_EQ(error_of(SYS_open, "/tmp", O_TMPFILE | O_WRONLY, 04755), EPERM);
        EXPECT_EQ(error_of(SYS_openat, AT_FDCWD, "/tmp", O_TMPFILE | O_WRONLY, 04755), EPERM);
        EXPECT_EQ(error_of(452, AT_FDCWD, nowhere, 04755, 0), EPERM); // fchmodat2()
        EXPECT_EQ(error_of(SYS_mkdirat, AT_FDCWD, nowhere, 02755), EPERM);

        ASSERT_EQ(seccomp_suppress_sync(), 0);
        // The kernel would answer EBADF, so 0 shows that the filter reports success without the
        // call being run.
        EXPECT_EQ(error_of(SYS_fsync, -1), 0);
        // A filter can't strip a flag from a call, so the whole open fails.
        EXPECT_EQ(error_of(SYS_openat, AT_FDCWD, "/dev/null", O_RDWR | O_SYNC, 0), EINVAL);
        open_how how = {};
        // These flags lie behind a pointer too, which leaves only refusing the call altogether.
        EXPECT_EQ(error_of(SYS_openat2, AT_FDCWD, "/dev/null", &how, sizeof how), ENOSYS);
    });
}

TEST(PowerRestrictions, AddressFamilies) {
    const auto families = [](std::initializer_list<int> members) {
        OwnedSet set(set_new(nullptr));
        for (const int family : members)
            EXPECT_EQ(set_put(set.get(), number_pointer(family)), 1);
        return set;
    };
    // The family has 64 bits here so that a test can fill the upper half, which socket() ignores
    // but a filter sees.
    const auto open_socket = [](uint64_t family) { return error_of(SYS_socket, family, SOCK_DGRAM, 0); };
    run_filtered([&] {
        ASSERT_EQ(seccomp_restrict_address_families(families({AF_UNIX, AF_INET6}).get(), true), 0);
        EXPECT_EQ(open_socket(AF_UNIX), 0);
        // With 1 and 10 allowed, these are one family below them (0), one between (2) and one
        // above (16), so ranges are tried on every side.
        for (const int family : {AF_UNSPEC, AF_INET, AF_NETLINK})
            EXPECT_EQ(open_socket(static_cast<uint64_t>(family)), EAFNOSUPPORT) << family;
    });
    run_filtered([&] {
        ASSERT_EQ(seccomp_restrict_address_families(families({AF_INET}).get(), false), 0);
        EXPECT_EQ(open_socket(AF_UNIX), 0);
        EXPECT_EQ(open_socket(AF_INET), EAFNOSUPPORT);
        EXPECT_EQ(open_socket(AF_INET | 1ull << 32), EAFNOSUPPORT); // the same for the kernel
    });
    run_filtered([&] {
        // Null counts as an empty set, and an allow list without members allows no family.
        ASSERT_EQ(seccomp_restrict_address_families(nullptr, true), 0);
        EXPECT_EQ(open_socket(AF_UNIX), EAFNOSUPPORT);
    });
}

TEST(SecureBits, NamesAndBits) {
    // Unknown words are passed over: keep-caps is 0x10 and noroot 0x01, together 0x11.
    EXPECT_EQ(secure_bits_from_string("keep-caps bogus noroot"), 0x11);
    // The unclosed quote ends the reading, but the bits found before it are kept.
    EXPECT_EQ(secure_bits_from_string("noroot 'x"), 0x01);
    OwnedString names;
    // All six bits are set. The names come in a fixed order of their own, not by bit: noroot is
    // the lowest bit but stands fifth.
    ASSERT_EQ(secure_bits_to_string_alloc(0x3f, Out(names)), 0);
    EXPECT_STREQ(names.get(),
                 "keep-caps keep-caps-locked no-setuid-fixup no-setuid-fixup-locked noroot noroot-locked");
    ASSERT_EQ(secure_bits_to_string_alloc(0, Out(names)), 0);
    EXPECT_STREQ(names.get(), "");
}

} // namespace
