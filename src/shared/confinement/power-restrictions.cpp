/*
 * Builds seccomp filters that take single powers away from a process, such as setting the
 * hostname, entering namespaces or creating writable and executable memory. Each public function
 * gives load_filters() a log message and a callback that adds rules to the filter of one
 * architecture; a callback returns 0 to leave that architecture out. The callbacks go through
 * add_rule(), mostly by way of refuse(), which logs a failure and reports it as false. A filter
 * sees the registers but not the memory they point to. Calls that keep the deciding value in
 * memory are therefore refused outright or their architecture is skipped.
 */
#include "shared/confinement/power-restrictions.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/namespace-names.h"
#include "basic/system/kernel-names.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "shared/confinement/system-call-filters.h"
#include "shared/confinement/system-call-names.h"

#include <fcntl.h>
#include <initializer_list>
#include <sched.h>
#include <sys/mman.h>
#include <sys/shm.h>
#include <sys/stat.h>

constexpr int FCHMODAT2 = 452; // newer than the system's headers
// EPERM tells the program that it may not. ENOSYS makes it believe that the kernel lacks the call,
// so that it falls back to an older one whose arguments the filter can see.
constexpr uint32_t REFUSED = SCMP_ACT_ERRNO(EPERM), UNKNOWN_TO_KERNEL = SCMP_ACT_ERRNO(ENOSYS);

// ---- Rules ----

constexpr scmp_arg_cmp compares(unsigned argument, scmp_compare how, uint64_t value) {
    // Compares the whole 64-bit register, unsigned; the last field matters just for masked
    // comparisons.
    return {argument, how, value, 0};
}
constexpr scmp_arg_cmp has_bits(unsigned argument, uint64_t bits) {
    // Matches when all the bits are set, not just some. For PROT_WRITE | PROT_EXEC, which is 6, a
    // protection of 7 gives 7 & 6 = 6 and matches, while 5 gives 4 and doesn't.
    return {argument, SCMP_CMP_MASKED_EQ, bits, bits};
}
// The kernel reads an int from half of the register; whatever the other half has mustn't hide it.
constexpr scmp_arg_cmp is_int(unsigned argument, uint32_t value) {
    // For the value 2, a register with 0x100000002 still matches, since the mask leaves 2.
    return {argument, SCMP_CMP_MASKED_EQ, UINT32_MAX, value};
}

// The tests of one rule must all hold; alternatives need a rule each. The exact variant fails
// where libseccomp would otherwise change the rule to suit the architecture.
template <typename... Tests>
static int add_rule(scmp_filter_ctx filter, uint32_t action, int call, Tests... tests) {
    // The empty element at the end keeps the array from having no elements when there are no
    // tests; the count passed on leaves it out.
    const scmp_arg_cmp all[] = {tests..., {}};
    return seccomp_rule_add_exact_array(filter, action, call, sizeof...(tests), all);
}

// Whether the rule is there; without it the architecture is left out.
template <typename... Tests>
static bool refuse(scmp_filter_ctx filter, uint32_t arch, uint32_t action, int call, Tests... tests) {
    const int r = add_rule(filter, action, call, tests...);
    if (r < 0) {
        // The library allocates the name, so it has to be freed; it is NULL for a number it can't
        // resolve.
        const OwnedString name(seccomp_syscall_resolve_num_arch(arch, call));
        log_debug_errno(r, "Failed to add %s() rule for architecture %s, skipping: %m",
                        name ? name.get() : "n/a", seccomp_arch_to_string(arch));
    }
    return r >= 0;
}

// ---- Kernel and machine ----

int seccomp_protect_sysctl(void) {
    return load_filters("Failed to install sysctl protection rules for architecture %s, skipping: %m",
                        [](scmp_filter_ctx filter, uint32_t arch) -> int {
                            // x32 has no _sysctl(), so there is nothing to refuse. The files in
                            // /proc/sys are a separate way to these settings, which this rule
                            // doesn't touch.
                            return arch != SCMP_ARCH_X32 && refuse(filter, arch, REFUSED, SCMP_SYS(_sysctl));
                        });
}

int seccomp_protect_syslog(void) {
    return load_filters("Failed to install syslog protection rules for architecture %s, skipping %m",
                        [](scmp_filter_ctx filter, uint32_t arch) -> int {
                            // This is the system call that reads and controls the kernel's log;
                            // the C library's function of the same name sends messages through a
                            // socket and goes on working.
                            return refuse(filter, arch, REFUSED, SCMP_SYS(syslog));
                        });
}

int seccomp_protect_hostname(void) {
    return load_filters("Failed to apply hostname restrictions for architecture %s, skipping: %m",
                        [](scmp_filter_ctx filter, uint32_t arch) -> int {
                            // Both rules must be in, or the architecture is left out.
                            return refuse(filter, arch, REFUSED, SCMP_SYS(sethostname)) &&
                                   refuse(filter, arch, REFUSED, SCMP_SYS(setdomainname));
                        });
}

// ---- Processes ----

int seccomp_restrict_namespaces(unsigned long retain) {
    OwnedString names;
    (void) namespace_flags_to_string(retain, Out(names));
    log_debug("Restricting namespace to: %s.", names ? names.get() : "n/a");
    // With all types retained there is nothing to refuse, so no filter is installed.
    if (FLAGS_SET(retain, NAMESPACE_FLAGS_ALL))
        return 0;
    // Decides how setns() is treated. With no type retained it is refused whatever its arguments;
    // otherwise there is a rule for type 0 and one for each type that isn't retained.
    const bool retains_some = retain & NAMESPACE_FLAGS_ALL;
    for (const NamespaceInfo *type = namespace_info; type->name; type++)
        if (FLAGS_SET(retain, type->clone_flag))
            log_debug("Permitting %s.", type->name);

    return load_filters(
        "Failed to install namespace restriction rules for architecture %s, skipping: %m",
        [&](scmp_filter_ctx filter, uint32_t arch) -> int {
            // Its flags are in memory, where no filter looks; programs go on with clone().
            const int r = add_rule(filter, UNKNOWN_TO_KERNEL, SCMP_SYS(clone3));
            // Not being able to add this rule doesn't leave the architecture out; the rules below
            // are still added.
            if (r < 0)
                log_debug_errno(r, "Failed to add clone3() rule for architecture %s, ignoring: %m",
                                seccomp_arch_to_string(arch));
            // 0 enters a namespace of any type.
            if (!(retains_some ? refuse(filter, arch, REFUSED, SCMP_SYS(setns), is_int(1, 0))
                               : refuse(filter, arch, REFUSED, SCMP_SYS(setns))))
                return 0;
            // One rule per type, because a request may combine several. If just CLONE_NEWNET is
            // retained, unshare(CLONE_NEWNET) passes, but unshare(CLONE_NEWNET | CLONE_NEWNS)
            // meets the rule for CLONE_NEWNS and is refused.
            for (const NamespaceInfo *type = namespace_info; type->name; type++) {
                const unsigned long flag = type->clone_flag;
                if (FLAGS_SET(retain, flag))
                    continue;
                if (!refuse(filter, arch, REFUSED, SCMP_SYS(unshare), has_bits(0, flag)) ||
                    !refuse(filter, arch, REFUSED, SCMP_SYS(clone), has_bits(0, flag)) ||
                    (retains_some && !refuse(filter, arch, REFUSED, SCMP_SYS(setns), has_bits(1, flag))))
                    return 0;
            }
            return 1;
        });
}

int seccomp_restrict_realtime_full(int error_code) {
    // An action with error 0 would skip the call and report success to the program.
    check(error_code > 0);
    const uint32_t action = SCMP_ACT_ERRNO(static_cast<uint32_t>(error_code));
    return load_filters("Failed to install realtime protection rules for architecture %s, skipping: %m",
                        [&](scmp_filter_ctx filter, uint32_t arch) -> int {
                            // Its policy is in memory, where no filter looks.
                            if (!refuse(filter, arch, UNKNOWN_TO_KERNEL, SCMP_SYS(sched_setattr)))
                                return 0;
                            // Lies between SCHED_BATCH (3) and SCHED_IDLE (5), so the comparison
                            // with SCHED_IDLE below doesn't reach it.
                            constexpr int RESERVED = 4;
                            const auto refuse_policy = [&](scmp_arg_cmp test) {
                                const int r = add_rule(filter, action, SCMP_SYS(sched_setscheduler), test);
                                if (r < 0)
                                    log_debug_errno(
                                        r, "Failed to add scheduler rule for architecture %s, skipping: %m",
                                        seccomp_arch_to_string(arch));
                                return r >= 0;
                            };
                            // Policies 1, 2 and 4 are refused one by one, and all above 5 by the
                            // last rule, which leaves 0, 3 and 5: other, batch and idle.
                            for (const int policy : {SCHED_FIFO, SCHED_RR, RESERVED})
                                refuse_policy(compares(1, SCMP_CMP_EQ, static_cast<uint64_t>(policy)));
                            // The comparison is unsigned and covers the whole register, so
                            // negative numbers, later policies and values with SCHED_RESET_ON_FORK
                            // added are refused too. This rule alone decides whether the
                            // architecture is kept.
                            return refuse_policy(compares(1, SCMP_CMP_GT, SCHED_IDLE));
                        });
}

int seccomp_memory_deny_write_execute(void) {
    // Counts the architectures for which all rules could be added, so that the caller can tell
    // success without any effect from real coverage.
    int covered = 0;
    const int r = load_filters(
        "Failed to install MemoryDenyWriteExecute= rule for architecture %s, skipping: %m",
        [&](scmp_filter_ctx filter, uint32_t arch) -> int {
            constexpr unsigned PROTECTION = 2;
            // There mmap() has its arguments in memory, and shmat() is a part of ipc().
            const bool is_x86 = arch == SCMP_ARCH_X86;
            // mmap() is refused just for write and execute together, since libraries have to be
            // mapped with read and execute. The two mprotect() calls are refused for execute
            // alone, because otherwise memory could be written first and made executable
            // afterwards. The chain ends at the first rule that fails.
            const bool complete =
                refuse(filter, arch, REFUSED, is_x86 ? SCMP_SYS(mmap2) : SCMP_SYS(mmap),
                       has_bits(PROTECTION, PROT_WRITE | PROT_EXEC)) &&
                refuse(filter, arch, REFUSED, SCMP_SYS(mprotect), has_bits(PROTECTION, PROT_EXEC)) &&
                refuse(filter, arch, REFUSED, SCMP_SYS(pkey_mprotect), has_bits(PROTECTION, PROT_EXEC)) &&
                (is_x86 ? refuse(filter, arch, REFUSED, SCMP_SYS(mmap))
                        : refuse(filter, arch, REFUSED, SCMP_SYS(shmat), has_bits(2, SHM_EXEC)));
            covered += complete;
            return complete;
        });
    if (r < 0)
        return r;
    if (covered == 0)
        log_debug("Failed to install any seccomp rules for MemoryDenyWriteExecute=.");
    return covered;
}

int seccomp_lock_personality(unsigned long personality) {
    constexpr unsigned long INVALID = 0xffffffff;
    // personality(0xffffffff) changes nothing and just asks for the current value, so it can't be
    // the one to lock.
    if (personality >= INVALID)
        return -EINVAL;
    return load_filters("Failed to enable personality lock for architecture %s, skipping: %m",
                        [&](scmp_filter_ctx filter, uint32_t arch) -> int {
                            // Any other value is refused, and that includes the query with
                            // 0xffffffff.
                            return refuse(filter, arch, REFUSED, SCMP_SYS(personality),
                                          compares(0, SCMP_CMP_NE, personality));
                        });
}

// ---- Files ----

// Calls with a mode among their arguments.
struct ModeCall {
    // Just for the log.
    const char *name;
    int number;
    // Position of the mode, counted from 0: 1 in chmod(path, mode), 2 in fchmodat(directory, path,
    // mode).
    unsigned argument;
};
static constexpr ModeCall mode_calls[] = {
    {"chmod", SCMP_SYS(chmod), 1}, {"fchmod", SCMP_SYS(fchmod), 1},   {"fchmodat", SCMP_SYS(fchmodat), 2},
    {"fchmodat2", FCHMODAT2, 2},   {"mkdir", SCMP_SYS(mkdir), 1},     {"mkdirat", SCMP_SYS(mkdirat), 2},
    {"mknod", SCMP_SYS(mknod), 1}, {"mknodat", SCMP_SYS(mknodat), 2}, {"creat", SCMP_SYS(creat), 1},
};

// Returns r unchanged, so callers can log and go on judging it.
static int log_filter_failure(int r, const char *name) {
    return r < 0 ? log_debug_errno(r, "Failed to add filter for %s: %m", name) : r;
}

// Nobody gives a file this bit. Negative when no call at all could be refused.
static int seccomp_restrict_sxid(scmp_filter_ctx filter, mode_t bit) {
    int last = 0;
    bool any = false;
    // Each rule is tried even if others fail, as architectures differ in the calls they have; one
    // that could be added is enough for success.
    const auto note = [&](int r, const char *name) {
        last = log_filter_failure(r, name);
        any |= r >= 0;
    };
    // open() ignores its mode unless it creates a file, and the register may then hold anything,
    // so the rule asks for a creating flag as well. O_TMPFILE contains the bit of O_DIRECTORY, but
    // has_bits() wants all its bits, so merely opening a directory doesn't match.
    for (const uint64_t creating : {O_CREAT, O_TMPFILE}) {
        note(add_rule(filter, REFUSED, SCMP_SYS(open), has_bits(1, creating), has_bits(2, bit)), "open");
        note(add_rule(filter, REFUSED, SCMP_SYS(openat), has_bits(2, creating), has_bits(3, bit)), "openat");
    }
    note(add_rule(filter, UNKNOWN_TO_KERNEL, SCMP_SYS(openat2)), "openat2"); // its mode is in memory
    for (const ModeCall &call : mode_calls)
        note(add_rule(filter, REFUSED, call.number, has_bits(call.argument, bit)), call.name);
    return any ? 0 : last;
}

int seccomp_restrict_suid_sgid(void) {
    return load_filters(
        "Failed to apply suid/sgid restrictions for architecture %s, skipping: %m",
        [](scmp_filter_ctx filter, uint32_t arch) -> int {
            // The two bits need separate passes. A single test for both would match 06755 but let
            // 04755 and 02755 through.
            const int suid = seccomp_restrict_sxid(filter, S_ISUID);
            if (suid < 0)
                log_debug_errno(suid, "Failed to add suid rule for architecture %s, ignoring: %m",
                                seccomp_arch_to_string(arch));
            const int sgid = seccomp_restrict_sxid(filter, S_ISGID);
            if (sgid < 0)
                log_debug_errno(sgid, "Failed to add sgid rule for architecture %s, ignoring: %m",
                                seccomp_arch_to_string(arch));
            // One of the two bits is enough to keep the filter; the failure of the other has been
            // logged.
            return suid >= 0 || sgid >= 0;
        });
}

// Refuses opening with this flag instead of dropping it, since a filter can't change arguments.
// Failures are logged and otherwise ignored.
static void block_open_flag(scmp_filter_ctx filter, int flag) {
    constexpr uint32_t INVALID = SCMP_ACT_ERRNO(EINVAL);
    const uint64_t bits = static_cast<uint64_t>(flag);
    log_filter_failure(add_rule(filter, INVALID, SCMP_SYS(open), has_bits(1, bits)), "open");
    log_filter_failure(add_rule(filter, INVALID, SCMP_SYS(openat), has_bits(2, bits)), "openat");
    log_filter_failure(add_rule(filter, UNKNOWN_TO_KERNEL, SCMP_SYS(openat2)), "openat2");
}

int seccomp_suppress_sync(void) {
    return load_filters(
        "Failed to apply sync() suppression for architecture %s, skipping: %m",
        [](scmp_filter_ctx filter, uint32_t) -> int {
            for (const char *name : each_nulstr(syscall_filter_sets[SYSCALL_FILTER_SET_SYNC].value)) {
                const int number = seccomp_syscall_resolve_name(name);
                // The library may be older than the list of names; an unknown call is passed over
                // and the rest still get their rules.
                if (number == __NR_SCMP_ERROR) {
                    log_debug("System call %s is not known, ignoring.", name);
                    continue;
                }
                // With error 0 the kernel skips the call and returns 0, so the program believes
                // that its data was written out.
                const int r = add_rule(filter, SCMP_ACT_ERRNO(0), number);
                if (r < 0)
                    log_debug_errno(r, "Failed to add filter for system call %s, ignoring: %m", name);
            }
            block_open_flag(filter, O_SYNC);
            // O_SYNC contains the bits of O_DSYNC, and has_bits() wants all of them, so the rule
            // before this one doesn't match O_DSYNC alone.
            block_open_flag(filter, O_DSYNC);
            return 1;
        });
}

// ---- Sockets ----

static bool refuse_other_families(scmp_filter_ctx filter, uint32_t arch, const Set *allowed) {
    // The answer of a kernel without the family, which programs that try several families can
    // handle.
    constexpr uint32_t UNSUPPORTED = SCMP_ACT_ERRNO(EAFNOSUPPORT);
    // The lowest and the highest allowed family; 0 means that none was found, which works because
    // the search starts at 1.
    int first = 0, last = 0;
    for (int family = 1; family < af_max(); family++)
        if (set_contains(allowed, number_pointer(family))) {
            first = first ?: family;
            last = family;
        }
    // An empty list allows nothing, so socket() is refused whatever the family.
    if (first == 0)
        return refuse(filter, arch, UNSUPPORTED, SCMP_SYS(socket));
    // With families 1 and 10 allowed, these two rules refuse 0 and everything from 11 on,
    // including numbers that af_max() doesn't reach. The loop below then adds one rule each for 2
    // to 9.
    if (!refuse(filter, arch, UNSUPPORTED, SCMP_SYS(socket),
                compares(0, SCMP_CMP_LT, static_cast<uint64_t>(first))) ||
        !refuse(filter, arch, UNSUPPORTED, SCMP_SYS(socket),
                compares(0, SCMP_CMP_GT, static_cast<uint64_t>(last))))
        return false;
    for (int family = first; family < last; family++)
        if (!set_contains(allowed, number_pointer(family)) &&
            !refuse(filter, arch, UNSUPPORTED, SCMP_SYS(socket), is_int(0, static_cast<uint32_t>(family))))
            return false;
    return true;
}

// With allow_list the set names the families that stay, otherwise those that are refused. Just the
// creation by socket() is looked at; sockets that the process already has keep working.
int seccomp_restrict_address_families(Set *address_families, bool allow_list) {
    return load_filters("Failed to install socket family rules for architecture %s, skipping: %m",
                        [&](scmp_filter_ctx filter, uint32_t arch) -> int {
                            if (arch == SCMP_ARCH_X86) // socketcall() has the family in memory
                                return 0;
                            if (allow_list)
                                return refuse_other_families(filter, arch, address_families);
                            // The set holds the numbers themselves in place of pointers, so its
                            // elements mustn't be dereferenced.
                            for (const void *family : values<const void>(address_families))
                                if (!refuse(filter, arch, SCMP_ACT_ERRNO(EAFNOSUPPORT), SCMP_SYS(socket),
                                            is_int(0, pointer_number<uint32_t>(family))))
                                    return 0;
                            // Also reached with an empty set, which refuses nothing.
                            return 1;
                        });
}
