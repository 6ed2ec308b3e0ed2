/*
 * Turns the process that still has root's rights into one with only the rights the unit grants,
 * step by step and ending just before execve. While the host's files are still in view, it sets up
 * a session keyring and opens the libraries needed later. Then come the labels, the bounding set,
 * the user and the capabilities, and last the system call filters. The static helpers return a
 * negative errno, and the public functions decide whether that ends the start (NEED) or is only
 * logged (WISH). What the steps share is the state the kernel keeps for this process, so their
 * order matters. The tables of restrictions settle which filters are loaded and also which
 * libraries are opened and whether new privileges are given up.
 */
#include "programs/executor/command-privileges.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/file-writing.h"
#include "basic/log/log.h"
#include "basic/process/capabilities.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-names.h"
#include "core/control-groups/socket-programs.h"
#include "core/execution/execution-queries.h"
#include "programs/executor/late-libraries.h"
#include "shared/confinement/power-restrictions.h"
#include "shared/confinement/system-call-filters.h"
#include "shared/confinement/system-call-groups.h"
#include "shared/labels/security-modules.h"
#include "shared/labels/selinux-labels.h"
#include "shared/labels/smack-labels.h"

#include <algorithm>
#include <iterator>
#include <limits.h>
#include <linux/keyctl.h>
#include <selinux/selinux.h>
#include <span>
#include <sys/capability.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

// ---- Keys ----

// Root of a container may have few keys, as any user, and commands do without.
static int checked_key(long result) { return result < 0 && errno == EDQUOT ? -EPERM : checked(result); }

static int keyctl(int operation, unsigned long a, unsigned long b = 0) {
    return checked_key(syscall(SYS_keyctl, operation, a, b, 0, 0));
}

// Programs that no environment reaches find the invocation's identifier here; only root can have put it
// there.
static int leave_invocation_id(const StartedCommand &c) {
    constexpr unsigned long look = 0x01 | 0x02 | 0x08; // view, read, search
    // The payload is the identifier in its binary form, not as text. On success the result is the
    // key's serial number, which the next call needs.
    const int key = TRY(checked_key(syscall(SYS_add_key, "user", "invocation_id", &c.params.invocation_id,
                                            sizeof c.params.invocation_id, KEY_SPEC_SESSION_KEYRING)));
    // The top byte of the mask is for whoever possesses the key, the next for the user who owns
    // it, then come group and others. With look at 0x0b the mask is 0x0b0b0000: possessor and
    // owner may view, read and search, nobody gets write, link or set-attribute, and group and
    // others get nothing.
    return keyctl(KEYCTL_SETPERM, static_cast<unsigned long>(key), look << 24 | look << 16);
}

// The user's keyring belongs to whoever links it, so that the process has to be that user for a moment.
static int link_user_keyring(const StartedCommand &c) {
    // Without a valid ID the process keeps its own, and the switch below changes nothing.
    const uid_t uid = uid_is_valid(c.uid) ? c.uid : getuid();
    const gid_t gid = gid_is_valid(c.gid) ? c.gid : getgid();
    const uid_t old_uid = getuid();
    const gid_t old_gid = getgid();
    // Only the real IDs change, because the kernel picks the user's keyring by the real UID. The
    // effective UID stays as it was, which is what allows the switch back. The guards run in
    // reverse order, user before group, and the group is restored even if setreuid fails.
    TRY(checked(setregid(gid, static_cast<gid_t>(-1))));
    const OnExit restore_group([&] { (void) !setregid(old_gid, static_cast<gid_t>(-1)); });
    TRY(checked(setreuid(uid, static_cast<uid_t>(-1))));
    const OnExit restore_user([&] { (void) !setreuid(old_uid, static_cast<uid_t>(-1)); });
    return keyctl(KEYCTL_LINK, static_cast<unsigned long>(KEY_SPEC_USER_KEYRING),
                  static_cast<unsigned long>(KEY_SPEC_SESSION_KEYRING));
}

void open_session_keyring(const StartedCommand &c) {
    if (c.context.keyring_mode == EXEC_KEYRING_INHERIT || !c.is_sandboxed())
        return;
    // Joining without a name makes a new, empty session keyring. Both steps below write to
    // whatever session keyring is current, so if this fails they must not run: they would change
    // the one inherited from the manager.
    if (!WISH(LOG_DEBUG, "KEYRING", keyctl(KEYCTL_JOIN_SESSION_KEYRING, 0), "keyring"))
        return;
    if (!cv_id128_is_null(c.params.invocation_id))
        (void) WISH(LOG_DEBUG, "KEYRING", leave_invocation_id(c), "key with the identifier of this start");
    if (c.context.keyring_mode == EXEC_KEYRING_SHARED)
        (void) WISH(LOG_DEBUG, "KEYRING", link_user_keyring(c), "link to the user's keyring");
}

// ---- Security modules ----

void restrict_file_systems(const StartedCommand &c) {
    if (!exec_context_restrict_filesystems_set(&c.context))
        return;
    // Most kernels are started without that module: no reason to keep the service down.
    if (c.params.bpf_outer_map_fd < 0)
        return log_warning("This kernel can't restrict file systems, ignoring RestrictFileSystems=.");
    NEED("BPF",
         lsm_bpf_restrict_filesystems(c.context.restrict_filesystems, c.params.cgroup_id,
                                      c.params.bpf_outer_map_fd, c.context.restrict_filesystems_allow_list),
         "Failed to restrict filesystems: %m");
}

// With exactly one socket passed, the label can be derived from that connection; with several it
// would be unclear which one counts. Otherwise the configured context is used, and a null one
// makes setexeccon go back to the policy's default. The context takes hold at the next execve, so
// the steps still to come run under the present one.
static int set_selinux_context(const StartedCommand &c, const char *program) {
    if (!mac_selinux_use())
        return -EOPNOTSUPP;
    OwnedLabel from_network;
    if (c.params.selinux_context_net && c.params.n_socket_fds == 1)
        TRY(mac_selinux_get_child_mls_label(c.params.fds[0], program, c.context.selinux_context,
                                            Out(from_network)));
    return checked(setexeccon(from_network ? from_network.get() : c.context.selinux_context));
}

// Like the SELinux context, the profile is only noted here, and the kernel switches to it at
// execve.
static int set_apparmor_profile(const char *profile) {
    return mac_apparmor_use() ? write_string_filef("/proc/self/attr/apparmor/exec",
                                                   WRITE_STRING_FILE_UNBUFFERED, "exec %s", profile)
                              : -EOPNOTSUPP;
}

static int set_smack_label(const char *label) {
    return mac_smack_use() ? mac_smack_apply_pid(0, label) : -EOPNOTSUPP;
}

void set_security_labels(const StartedCommand &c, const char *program) {
    const ExecContext &x = c.context;
    // An optional label turns any error into 0. On a kernel without SELinux, a configured context
    // gives -EOPNOTSUPP, which ends the start unless selinux_context_ignore is set.
    const auto forgive = [](int r, bool is_optional) { return is_optional && r < 0 ? 0 : r; };
    if (x.smack_process_label)
        NEED("SMACK_PROCESS_LABEL",
             forgive(set_smack_label(x.smack_process_label), x.smack_process_label_ignore),
             "Failed to set the SMACK process label %s: %m", x.smack_process_label);
    else if (c.params.fallback_smack_process_label && mac_smack_use())
        NEED("SMACK_PROCESS_LABEL", set_smack_label(c.params.fallback_smack_process_label),
             "Failed to set the SMACK process label %s: %m", c.params.fallback_smack_process_label);
    // A context that was asked for is tried even without SELinux, so that its absence is reported.
    // A label from the network alone is skipped quietly there.
    if (x.selinux_context || (c.params.selinux_context_net && mac_selinux_use()))
        NEED("SELINUX_CONTEXT", forgive(set_selinux_context(c, program), x.selinux_context_ignore),
             "Failed to change the SELinux context to %s: %m", or_none(x.selinux_context));
    if (x.apparmor_profile)
        NEED("APPARMOR", forgive(set_apparmor_profile(x.apparmor_profile), x.apparmor_profile_ignore),
             "Failed to prepare the AppArmor profile %s: %m", x.apparmor_profile);
}

// ---- Capabilities ----

static constexpr uint64_t bit(int capability) { return UINT64_C(1) << capability; }

// Protection of the system also takes the capabilities away that would undo it.
static uint64_t bounding_set(const ExecContext &x) {
    // Bits that are set stand for capabilities to keep. The protections only clear bits, so a unit
    // that lists CAP_SYSLOG still loses it with protect_kernel_logs.
    uint64_t set = x.capability_bounding_set;
    if (x.private_devices)
        set &= ~(bit(CAP_MKNOD) | bit(CAP_SYS_RAWIO));
    if (x.protect_kernel_modules)
        set &= ~bit(CAP_SYS_MODULE);
    if (x.protect_kernel_logs)
        set &= ~bit(CAP_SYSLOG);
    if (x.protect_clock)
        set &= ~(bit(CAP_SYS_TIME) | bit(CAP_WAKE_ALARM));
    return set;
}

// A process that changes its user loses the effective capabilities, though it may keep the permitted ones.
static int raise_permitted(uint64_t wanted) {
    const Owned<_cap_struct, cap_free> own(cap_get_proc());
    if (!own)
        return -errno;
    for (cap_value_t capability = 0; capability <= CAP_LIMIT; capability++) {
        cap_flag_value_t value;
        if (cap_get_flag(own.get(), capability, CAP_PERMITTED, &value) < 0)
            break; // the last one that the library knows
        // The effective flag is copied from the permitted one instead of simply being set: the
        // kernel refuses a set with an effective capability that isn't permitted, and one missing
        // capability would make cap_set_proc fail for all.
        if (wanted & bit(capability) && cap_set_flag(own.get(), CAP_EFFECTIVE, 1, &capability, value) < 0)
            return -errno;
    }
    return checked(cap_set_proc(own.get()));
}

// What comes now still takes these two, which open no file that is closed to the user.
static void change_user(uid_t uid, uint64_t ambient) {
    // Without this, leaving UID 0 would empty the permitted set as well, and raise_permitted would
    // find nothing to raise. The kernel clears the flag again at execve.
    NEED("CAPABILITIES", checked(prctl(PR_SET_KEEPCAPS, 1)), "Failed to keep capabilities: %m");
    NEED("USER", checked(setresuid(uid, uid, uid)), "Failed to change UID to %u: %m", uid);
    NEED("CAPABILITIES", raise_permitted(bit(CAP_SETPCAP) | bit(CAP_SYS_ADMIN) | ambient),
         "Failed to go on with the capabilities that were kept: %m");
}

static bool loses_new_privileges(const ExecContext &x);

// The bounding set goes first, as dropping from it takes CAP_SETPCAP, which is surely at hand only
// before the user changes. Ambient capabilities have to wait until after the change, since leaving
// UID 0 clears them. Secure bits come last: they can forbid raising ambient capabilities, and
// setting them needs the CAP_SETPCAP that change_user raised again.
void become_user(const StartedCommand &c) {
    const ExecContext &x = c.context;
    const uint64_t bounding = bounding_set(x);
    if (bounding != CAP_MASK_UNSET) {
        const int r = capability_bounding_set_drop(bounding, false);
        // An ordinary user may not, and needn't where no program can give a capability.
        NEED("CAPABILITIES", r == -EPERM && loses_new_privileges(x) ? 0 : r,
             "Failed to drop capabilities of the bounding set: %m");
    }
    if (c.changes_user() && uid_is_valid(c.uid) && c.uid != getuid())
        change_user(c.uid, x.capability_ambient_set);
    if (x.capability_ambient_set != 0)
        NEED("CAPABILITIES", capability_ambient_set_apply(x.capability_ambient_set, true),
             "Failed to apply ambient capabilities: %m");
    if (x.secure_bits != 0)
        NEED("SECUREBITS", checked(prctl(PR_SET_SECUREBITS, x.secure_bits)),
             "Failed to set process secure bits: %m");
}

// ---- System calls ----

static uint32_t refusal(const ExecContext &x) {
    return x.syscall_errno == SECCOMP_ERRNO_KILL ? scmp_act_kill_process()
                                                 : SCMP_ACT_ERRNO(static_cast<uint32_t>(x.syscall_errno));
}

// The condition has to call its parameter x. As the lambda captures nothing, it converts to a
// plain function pointer, which lets the tables be constexpr.
#define WANTED(condition) [](const ExecContext &x) -> bool { return condition; }

// Settings that refuse whole calls share a filter, as the kernel makes a program of its own of each.
static constexpr struct {
    bool (*is_wanted)(const ExecContext &x);
    const char *call; // or a group of them
} refused_calls[] = {
    {WANTED(x.protect_hostname), "sethostname"},    {WANTED(x.protect_hostname), "setdomainname"},
    {WANTED(x.protect_kernel_tunables), "_sysctl"}, {WANTED(x.protect_kernel_modules), "@module"},
    {WANTED(x.protect_kernel_logs), "syslog"},      {WANTED(x.protect_clock), "@clock"},
    {WANTED(x.private_devices), "@raw-io"},
};

static bool refuses_calls(const ExecContext &x) {
    return std::any_of(std::begin(refused_calls), std::end(refused_calls),
                       [&](const auto &refused) { return refused.is_wanted(x); });
}

// The parse flag only says that names are added to the map. What becomes of them is decided when
// it is loaded: listed calls fail with EPERM and the rest pass. With protect_hostname alone, the
// map holds just sethostname and setdomainname.
static int refuse_calls(const ExecContext &x) {
    const OwnedHashmap filter(TRY_NEW(hashmap_new(nullptr)));
    for (const auto &refused : refused_calls)
        if (refused.is_wanted(x))
            TRY(seccomp_parse_syscall_filter(refused.call, -1, filter.get(), SECCOMP_PARSE_ALLOW_LIST,
                                             nullptr, nullptr, 0));
    return seccomp_load_syscall_filter_set_raw(SCMP_ACT_ALLOW, filter.get(), SCMP_ACT_ERRNO(EPERM), false);
}

// The listed calls are logged with an allow list, and all but the listed ones without it. The
// actions therefore stand the other way round than in filter_calls. Logged calls are still carried
// out.
static int log_calls(const ExecContext &x) {
    return x.syscall_log_allow_list
               ? seccomp_load_syscall_filter_set_raw(SCMP_ACT_ALLOW, x.syscall_log, SCMP_ACT_LOG, false)
               : seccomp_load_syscall_filter_set_raw(SCMP_ACT_LOG, x.syscall_log, SCMP_ACT_ALLOW, false);
}

static int filter_calls(const ExecContext &x) {
    return x.syscall_allow_list
               ? seccomp_load_syscall_filter_set_raw(refusal(x), x.syscall_filter, SCMP_ACT_ALLOW, false)
               : seccomp_load_syscall_filter_set_raw(SCMP_ACT_ALLOW, x.syscall_filter, refusal(x), false);
}

// Zero architectures means that the rule took hold nowhere. NEED would take that for success, so
// it becomes an error.
static int deny_write_execute() {
    const int architectures = seccomp_memory_deny_write_execute();
    return architectures == 0 ? -EOPNOTSUPP : architectures;
}

// A unit that sets no personality is locked to the one the process has now, and to 0, the ordinary
// Linux one, if that can't be named either.
static int lock_personality(const ExecContext &x) {
    unsigned long current = x.personality;
    if (current == PERSONALITY_INVALID)
        TRY(opinionated_personality(&current));
    return seccomp_lock_personality(current == PERSONALITY_INVALID ? 0 : current);
}

namespace {

// One row of the tables below: if is_wanted holds, apply is called, and a negative result ends the
// start with status as the exit status and setting named in the message.
struct Restriction {
    const char *status;
    const char *setting;
    bool (*is_wanted)(const ExecContext &x);
    int (*apply)(const ExecContext &x);
};

} // namespace

#define APPLY(call) [](const ExecContext &x [[maybe_unused]]) -> int { return call; }

// What is refused for some arguments only.
static constexpr Restriction restrictions_of_arguments[] = {
    {"ADDRESS_FAMILIES",
     "RestrictAddressFamilies=", WANTED(x.address_families || x.address_families_allow_list),
     APPLY(seccomp_restrict_address_families(x.address_families, x.address_families_allow_list))},
    {"SECCOMP", "MemoryDenyWriteExecute=", WANTED(x.memory_deny_write_execute), APPLY(deny_write_execute())},
    {"SECCOMP", "RestrictRealtime=", WANTED(x.restrict_realtime),
     APPLY(seccomp_restrict_realtime_full(EPERM))},
    {"SECCOMP", "RestrictSUIDSGID=", WANTED(x.restrict_suid_sgid), APPLY(seccomp_restrict_suid_sgid())},
    {"SECCOMP", "RestrictNamespaces=", WANTED(x.restrict_namespaces != ULONG_MAX),
     APPLY(seccomp_restrict_namespaces(x.restrict_namespaces))},
    {"SECCOMP", "LockPersonality=", WANTED(x.lock_personality), APPLY(lock_personality(x))},
};

// The filter of the unit's own choice comes last: it may forbid what loads the others.
static constexpr Restriction restrictions_of_calls[] = {
    {"SECCOMP", "ProtectKernelModules= or the like", WANTED(refuses_calls(x)), APPLY(refuse_calls(x))},
    {"SECCOMP", "SystemCallLog=", WANTED(x.syscall_log || x.syscall_log_allow_list), APPLY(log_calls(x))},
    {"SECCOMP", "SystemCallFilter=", WANTED(x.syscall_filter || x.syscall_allow_list),
     APPLY(filter_calls(x))},
};

// Has to cover whatever filter_system_calls may load. If a filter were missing here, libseccomp
// might not be opened in time and new privileges might not be given up, without which the kernel
// refuses filters from a process lacking CAP_SYS_ADMIN. Rows added to the tables are covered by
// themselves; only syscall_archs is asked for separately.
static bool filters_anything(const ExecContext &x) {
    const auto is_wanted = [&](const Restriction &r) { return r.is_wanted(x); };
    return !set_isempty(x.syscall_archs) || std::ranges::any_of(restrictions_of_arguments, is_wanted) ||
           std::ranges::any_of(restrictions_of_calls, is_wanted);
}

// Without root's rights one may only filter oneself when no program can raise them any more.
static bool loses_new_privileges(const ExecContext &x) {
    // The answer depends on when it is asked, as it looks at the capabilities of that moment. An
    // error while looking counts as not having the right.
    return x.no_new_privileges || (filters_anything(x) && have_effective_cap(CAP_SYS_ADMIN) <= 0);
}

// After the file system is set up no more libraries are opened, so these conditions must be at
// least as wide as those of the steps that use them. Filters count for libcap too, because
// loses_new_privileges then asks about a capability.
void open_libraries_for_rights(const StartedCommand &c) {
    const ExecContext &x = c.context;
    const bool filters = filters_anything(x);
    if (filters)
        open_library("libseccomp.so.2");
    if (filters || x.capability_ambient_set != 0 || bounding_set(x) != CAP_MASK_UNSET ||
        (c.changes_user() && uid_is_valid(c.uid)))
        open_library("libcap.so.2");
    if (x.selinux_context || c.params.selinux_context_net)
        open_library("libselinux.so.1");
}

// New privileges are given up first, even if the kernel turns out to have no seccomp; in that case
// the command runs unfiltered after a warning. Of several filters the kernel obeys the strictest
// answer, so a call that an earlier one refuses can't be allowed again by the unit's own list.
void filter_system_calls(const StartedCommand &c) {
    const ExecContext &x = c.context;
    if (loses_new_privileges(x))
        NEED("NO_NEW_PRIVILEGES", checked(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0)),
             "Failed to disable new privileges: %m");
    if (filters_anything(x) &&
        !WISH(LOG_WARNING, "SECCOMP", is_seccomp_available() ? 0 : -EOPNOTSUPP, "filter for system calls"))
        return;
    const auto apply = [&x](std::span<const Restriction> restrictions) {
        for (const Restriction &r : restrictions)
            if (r.is_wanted(x))
                NEED(r.status, r.apply(x), "Failed to apply %s: %m", r.setting);
    };
    // First, as what is out of reach needs no more filters.
    if (!set_isempty(x.syscall_archs))
        NEED("SECCOMP", seccomp_restrict_archs(x.syscall_archs),
             "Failed to apply SystemCallArchitectures=: %m");
    // Has to exist before the rows for arguments are applied, and is loaded before those for whole
    // calls, since the last of these may forbid the very call that loads a filter.
    CollectedFilters together;
    apply(restrictions_of_arguments);
    NEED("SECCOMP", together.load(), "Failed to filter the arguments of system calls: %m");
    apply(restrictions_of_calls);
}
