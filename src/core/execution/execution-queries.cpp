/*
 * Answers what an ExecContext means in practice: which namespaces it needs, which values its
 * processes get, which names its filters hold, and which terminal and directories it uses. For
 * process attributes a configured value wins, then the value of the calling process counts, and a
 * fixed default covers a failed read. The terminal functions share exec_context_tty_path and
 * streams_use_tty, and those that touch the device log their failures and return nothing.
 * Directories are removed by name below an opened parent, and large runtime directories are moved
 * aside first. Lists of names that are returned belong to the caller.
 */
#include "core/execution/execution-queries.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/file-kinds.h"
#include "basic/files/line-reading.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/background-work.h"
#include "basic/process/io-priority.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-arguments.h"
#include "basic/system/kernel-names.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/execution/shared-runtime.h"
#include "core/execution/system-call-actions.h"
#include "core/manager/manager.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/confinement/system-call-names.h"
#include "shared/mounts/mount-table.h"

#include <algorithm>
#include <limits.h>
#include <sched.h>
#include <span>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// ---- Namespaces ----

bool exec_needs_network_namespace(const ExecContext *c) {
    // Joining an existing namespace by its path counts just as much as getting a new, private one.
    check(c);
    return c->private_network || c->network_namespace_path;
}

bool exec_needs_ipc_namespace(const ExecContext *c) {
    check(c);
    return c->private_ipc || c->ipc_namespace_path;
}

// An explicit setting wins in both directions. Without one, the answer is yes if the unit gets
// another root, be it a directory other than "/" or an image.
bool exec_context_get_effective_mount_apivfs(const ExecContext *c) {
    check(c);
    return c->mount_apivfs_set ? c->mount_apivfs : !empty_or_root(c->root_directory) || c->root_image;
}

// A directory of the host has to be put into the root directory that the unit gets.
static bool needs_host_directories(const ExecContext *c, const ExecParameters *p) {
    // Without parameters nobody knows the prefixes, so any configured directory counts. With them,
    // a type counts only if it has a prefix, as there is no host path to bring in otherwise.
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++)
        if (c->directories[type].n_items > 0 && (!p || (p->prefix && p->prefix[type])))
            return true;
    return false;
}

// Any single setting that changes what the processes see of the file system is enough. p and rt
// may be null. A new setting that works through mounts has to be added here, or a unit with
// nothing else configured would run without a namespace of its own.
bool exec_needs_mount_namespace(const ExecContext *c, const ExecParameters *p, const ExecRuntime *rt) {
    check(c);
    const bool lists_paths = c->read_write_paths || c->read_only_paths || c->inaccessible_paths ||
                             c->exec_paths || c->no_exec_paths || c->extension_directories;
    const bool mounts = c->n_bind_mounts > 0 || c->n_temporary_filesystems > 0 || c->n_mount_images > 0 ||
                        c->n_extension_images > 0;
    // The switch alone isn't enough: the shared runtime must really hold a directory for /tmp or
    // /var/tmp.
    const bool has_private_tmp =
        c->private_tmp && rt && rt->shared && (rt->shared->tmp_dir || rt->shared->var_tmp_dir);
    // Negative means not set, and then the answer follows the network namespace. An explicit 0
    // doesn't ask for a namespace here even if the network is private.
    const bool keeps_mounts_private =
        c->private_mounts > 0 || (c->private_mounts < 0 && exec_needs_network_namespace(c));
    const bool hides_the_kernel = c->protect_kernel_tunables || c->protect_kernel_modules ||
                                  c->protect_kernel_logs || c->protect_control_groups ||
                                  c->protect_proc != PROTECT_PROC_DEFAULT ||
                                  c->proc_subset != PROC_SUBSET_ALL;
    const bool fills_a_root =
        c->root_directory && (exec_context_get_effective_mount_apivfs(c) || needs_host_directories(c, p));
    // With a dynamic user, state, cache and log directories are kept below "private", so the unit
    // needs its own view to find them in their usual place. Runtime directories aren't among the
    // reasons.
    const bool moves_directories = c->dynamic_user && (c->directories[EXEC_DIRECTORY_STATE].n_items > 0 ||
                                                       c->directories[EXEC_DIRECTORY_CACHE].n_items > 0 ||
                                                       c->directories[EXEC_DIRECTORY_LOGS].n_items > 0);
    // MS_SHARED is masked out, so shared propagation alone needs no namespace. With MS_SLAVE a bit
    // remains and the answer is yes.
    return c->root_image || lists_paths || mounts || (c->mount_propagation_flag & ~MS_SHARED) ||
           has_private_tmp || c->private_devices || keeps_mounts_private ||
           c->protect_system != PROTECT_SYSTEM_NO || c->protect_home != PROTECT_HOME_NO || hides_the_kernel ||
           exec_needs_ipc_namespace(c) || fills_a_root || moves_directories || c->log_namespace;
}

// ---- Settings that are asked for by name ----

bool exec_context_maintains_privileges(const ExecContext *c) {
    check(c);
    // Compares the configured text only and looks up no user. No user at all means that the
    // processes keep the identity they start with.
    return !c->user || streq(c->user, "root") || streq(c->user, "0");
}

bool exec_context_get_cpu_affinity_from_numa(const ExecContext *c) {
    check(c);
    return c->cpu_affinity_from_numa;
}

bool exec_context_restrict_filesystems_set(const ExecContext *c) {
    check(c);
    // An empty allow list is still a restriction, as it lets nothing through. An empty deny list
    // is none.
    return c->restrict_filesystems_allow_list || !set_isempty(c->restrict_filesystems);
}

const char *exec_context_fdname(const ExecContext *c, int stream) {
    check(c);
    const bool by_name = stream == STDIN_FILENO    ? c->std_input == EXEC_INPUT_NAMED_FD
                         : stream == STDOUT_FILENO ? c->std_output == EXEC_OUTPUT_NAMED_FD
                         : stream == STDERR_FILENO ? c->std_error == EXEC_OUTPUT_NAMED_FD
                                                   : false;
    // Also keeps every stream other than 0, 1 and 2 away from the arrays below, since by_name is
    // false for those.
    if (!by_name)
        return nullptr;
    static constexpr const char *usual[] = {"stdin", "stdout", "stderr"};
    // A stream that asks for a named descriptor without giving a name gets the usual name of the
    // stream.
    return c->stdio_fdname[stream] ? c->stdio_fdname[stream] : usual[stream];
}

// ---- What the processes get ----

int exec_context_get_oom_score_adjust(const ExecContext *c) {
    check(c);
    if (c->oom_score_adjust_set)
        return c->oom_score_adjust;
    // What the caller has is what a child would inherit, so this is the value in effect without a
    // setting.
    int own = 0;
    const int r = get_oom_score_adjust(&own);
    if (r < 0)
        log_debug_errno(r, "Failed to read /proc/self/oom_score_adj, ignoring: %m");
    return r < 0 ? 0 : own;
}

uint64_t exec_context_get_coredump_filter(const ExecContext *c) {
    check(c);
    // The same filter is given back whether the file can't be read or can't be parsed.
    static constexpr uint64_t kernel_default = 0x33;
    if (c->coredump_filter_set)
        return c->coredump_filter;
    OwnedString text;
    int r = read_one_line_file("/proc/self/coredump_filter", Out(text));
    if (r < 0)
        return log_debug_errno(r, "Failed to read /proc/self/coredump_filter, ignoring: %m"), kernel_default;
    uint64_t own;
    // The kernel writes this file in hexadecimal without "0x". "00000033" has to become 51, and
    // base 10 would make 33 of it.
    r = safe_atollu_full(text.get(), 16, &own);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse \"%s\" from /proc/self/coredump_filter, ignoring: %m",
                               text.get()),
               kernel_default;
    return own;
}

int exec_context_get_nice(const ExecContext *c) {
    check(c);
    if (c->nice_set)
        return c->nice;
    // Has to be cleared first, because getpriority can return -1 as a valid result and only errno
    // tells that from a failure. An old value would look like an error.
    errno = 0;
    const int own = getpriority(PRIO_PROCESS, 0); // -1 is a priority, too
    if (errno > 0)
        return log_debug_errno(errno, "Failed to get process nice value, ignoring: %m"), 0;
    return own;
}

int exec_context_get_cpu_sched_policy(const ExecContext *c) {
    check(c);
    if (c->cpu_sched_set)
        return c->cpu_sched_policy;
    const int own = sched_getscheduler(0);
    // The fallback SCHED_OTHER goes with the fallback priority 0 of the next function, the only
    // static priority that policy accepts.
    if (own < 0)
        return log_debug_errno(errno, "Failed to get scheduler policy, ignoring: %m"), SCHED_OTHER;
    return own;
}

int exec_context_get_cpu_sched_priority(const ExecContext *c) {
    check(c);
    if (c->cpu_sched_set)
        return c->cpu_sched_priority;
    sched_param own = {};
    if (sched_getparam(0, &own) < 0)
        return log_debug_errno(errno, "Failed to get scheduler priority, ignoring: %m"), 0;
    return own.sched_priority;
}

// NSEC_INFINITY is the marker for "not set" here, so a configured 0 is returned as it is.
uint64_t exec_context_get_timer_slack_nsec(const ExecContext *c) {
    check(c);
    if (c->timer_slack_nsec != NSEC_INFINITY)
        return c->timer_slack_nsec;
    const int own = prctl(PR_GET_TIMERSLACK);
    if (own < 0)
        return log_debug_errno(errno, "Failed to get timer slack, ignoring: %m"), 0;
    return static_cast<uint64_t>(own);
}

int exec_context_get_effective_ioprio(const ExecContext *c) {
    check(c);
    if (c->ioprio_set)
        return c->ioprio;
    const int own = static_cast<int>(syscall(SYS_ioprio_get, IO_PRIORITY_OF_PROCESS, 0));
    // The sign is tested first, as a failed call has no class to look at. A process without a
    // class of its own is reported as best effort with the normal level, so callers never see the
    // class "none" from this branch.
    return own < 0 || io_priority_class(own) == IO_CLASS_NONE
               ? io_priority(IO_CLASS_BEST_EFFORT, IO_LEVEL_NORMAL)
               : own;
}

// ---- Sorted names ----

// Gives a list even when nothing is in it.
static char **sorted(OwnedStrings names, int result) {
    // Null is kept for failure, so a caller can tell it from a list without entries. The names
    // collected so far are freed with the parameter.
    if (result < 0)
        return nullptr;
    return names ? strv_sort(names.release()) : strv_new().release();
}

// Collects the names behind the keys of a map from call to action. A negative action means that
// the entry has none of its own. With default_only, entries that have one are skipped. The list
// may be partly filled when an error is returned.
static int list_system_calls(const Hashmap *calls, bool with_actions, bool default_only, OwnedStrings &list) {
    for (const auto &[key, value] : entries<const void, void>(calls)) {
        const int action = pointer_number<int>(value);
        if (default_only && action >= 0)
            continue;
        // The key is the call number plus one, so that call 0 isn't a null pointer. Numbers
        // without a name on this system are left out.
        OwnedString name(system_call_name(pointer_number<int>(key) - 1));
        if (!name)
            continue;
        // An entry with an action reads "name:action", the same form that the dump of the filter
        // uses.
        if (with_actions && action >= 0)
            TRY_NEW(strextend(InOut(name), ":", action_text(action).text));
        TRY(strv_take(InOut(list), static_cast<OwnedString &&>(name)));
    }
    return 0;
}

char **exec_context_get_syscall_filter(const ExecContext *c) {
    check(c);
    // In a list of what is allowed, an action stands for a call that isn't.
    OwnedStrings names;
    // For an allow list, entries with their own action are therefore dropped. For a deny list they
    // stay, with the action behind the name.
    const int r = list_system_calls(c->syscall_filter, true, c->syscall_allow_list, names);
    return sorted(static_cast<OwnedStrings &&>(names), r);
}

char **exec_context_get_syscall_log(const ExecContext *c) {
    check(c);
    OwnedStrings names;
    // The log list gives bare names of all its entries, whatever values the map holds.
    const int r = list_system_calls(c->syscall_log, false, false, names);
    return sorted(static_cast<OwnedStrings &&>(names), r);
}

// Turns each member of a set into a name by the given function and sorts the copies. Sets have no
// fixed order, so sorting is what makes the result repeatable. Members without a name are skipped,
// and a failed addition gives null.
template <typename NameOf> static char **sorted_names(const Set *members, NameOf name_of) {
    OwnedStrings names;
    for (const void *member : values<const void>(members))
        if (const char *name = name_of(member))
            if (strv_extend(InOut(names), name) < 0)
                return nullptr;
    return sorted(static_cast<OwnedStrings &&>(names), 0);
}

char **exec_context_get_syscall_archs(const ExecContext *c) {
    check(c);
    return sorted_names(c->syscall_archs, [](const void *member) {
        // Undoes the offset of one, by which architecture 0 can be a member of the set, too.
        return seccomp_arch_to_string(pointer_number<uint32_t>(member) - 1);
    });
}

char **exec_context_get_address_families(const ExecContext *c) {
    check(c);
    return sorted_names(c->address_families,
                        [](const void *member) { return af_to_name(pointer_number<int>(member)); });
}

char **exec_context_get_restrict_filesystems(const ExecContext *c) {
    check(c);
    return sorted_names(c->restrict_filesystems,
                        [](const void *member) { return static_cast<const char *>(member); });
}

// ---- The terminal ----

const char *exec_context_tty_path(const ExecContext *c) {
    check(c);
    // Null means that the streams are given descriptors and no terminal is known by path. Callers
    // have to test for it before they use the result.
    return c->stdio_as_fds ? nullptr : c->tty_path ? c->tty_path : "/dev/console";
}

// True if a stream is connected to the terminal. Two output kinds count although their names speak
// of a log, because they copy to the console as well.
static bool streams_use_tty(const ExecContext *c) {
    const auto writes_to_tty = [](ExecOutput output) {
        return output == EXEC_OUTPUT_TTY || output == EXEC_OUTPUT_KMSG_AND_CONSOLE ||
               output == EXEC_OUTPUT_JOURNAL_AND_CONSOLE;
    };
    return c->std_input == EXEC_INPUT_TTY || c->std_input == EXEC_INPUT_TTY_FORCE ||
           c->std_input == EXEC_INPUT_TTY_FAIL || writes_to_tty(c->std_output) || writes_to_tty(c->std_error);
}

bool exec_context_may_touch_tty(const ExecContext *c) {
    check(c);
    return c->tty_reset || c->tty_vhangup || c->tty_vt_disallocate || streams_use_tty(c);
}

// Leans towards yes: if the terminal is unknown or the console can't be resolved, the unit is
// taken as one that may touch it.
bool exec_context_may_touch_console(const ExecContext *c) {
    if (!exec_context_may_touch_tty(c))
        return false;
    const char *tty = exec_context_tty_path(c);
    if (!tty || tty_is_console(tty))
        return true;
    const char *below = startswith(tty, "/dev/");
    OwnedString console;
    // The order matters, as console is filled only if the first test doesn't end the expression.
    // Names are compared without "/dev/", so "/dev/ttyS0" matches "ttyS0". A console of "tty0" is
    // whichever virtual terminal is in front, so any of them may be it.
    return resolve_dev_console(Out(console)) < 0 || streq(console.get(), below ? below : tty) ||
           (streq(console.get(), "tty0") && tty_is_vc(tty));
}

int exec_context_apply_tty_size(const ExecContext *c, int fd, const char *tty_path) {
    check(c);
    check(fd >= 0);
    if (!tty_path)
        tty_path = exec_context_tty_path(c);
    unsigned rows = c->tty_rows, columns = c->tty_cols;
    // UINT_MAX marks a dimension as not set, and only such a one is looked up on the kernel
    // command line. With 50 rows configured and no columns, the rows stay 50 and only the columns
    // are asked for.
    if (tty_path && (rows == UINT_MAX || columns == UINT_MAX))
        (void) proc_cmdline_tty_size(tty_path, rows == UINT_MAX ? &rows : nullptr,
                                     columns == UINT_MAX ? &columns : nullptr);
    return terminal_set_size_fd(fd, tty_path, rows, columns);
}

// Others that reset the console at the same time would undo half of it. But whoever has it open can hold the
// lock for ever, and the manager has to go on.
static int lock_console_if_free_soon(OwnedFd &ret) {
    constexpr int attempts_max = 20;
    constexpr useconds_t pause = 5000;
    ret.reset(TRY(open_terminal("/dev/console", O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW)));
    // LOCK_NB makes each try return at once. There are 20 tries with 19 pauses of 5 ms between
    // them, so the wait is about 95 ms at most.
    for (int attempt = 1; flock(ret.get(), LOCK_EX | LOCK_NB) < 0; attempt++) {
        if (errno != EWOULDBLOCK)
            return -errno;
        if (attempt == attempts_max)
            return 0;
        (void) usleep(pause);
    }
    return 1;
}

// Brings the terminal back to a usable state in a fixed order: hang up, reset, set the size,
// close, free the virtual terminal. A terminal already on standard input is preferred to opening
// one by path. p may be null.
void exec_context_tty_reset(const ExecContext *c, const ExecParameters *p) {
    check(c);
    constexpr int open_flags = O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK;
    const char *path = exec_context_tty_path(c);
    OwnedFd opened;
    int fd;
    // This descriptor is borrowed from the parameters, so it isn't put into opened and stays open
    // afterwards. The one opened below belongs to this function.
    if (p && p->stdin_fd >= 0 && isatty(p->stdin_fd))
        fd = p->stdin_fd;
    else if (path && (c->tty_path || streams_use_tty(c))) {
        // O_NOCTTY keeps the terminal from becoming the controlling one of this process, and
        // O_NONBLOCK keeps the open from waiting for a line to come up.
        fd = open_terminal(path, open_flags);
        if (fd < 0)
            return static_cast<void>(log_debug_errno(fd, "Failed to open terminal '%s', ignoring: %m", path));
        opened = OwnedFd(fd);
    } else
        return;

    OwnedFd lock;
    const int locked = lock_console_if_free_soon(lock);
    if (locked < 0)
        return static_cast<void>(log_debug_errno(locked, "Failed to lock /dev/console: %m"));
    if (locked == 0)
        log_debug("Somebody holds the lock of /dev/console, going on without it.");
    if (c->tty_vhangup && terminal_vhangup_fd(fd) >= 0) {
        // That cut off everybody who had it open, also this descriptor.
        fd = open_terminal(ProcFdPath(fd), open_flags);
        if (fd < 0)
            return static_cast<void>(log_debug_errno(fd, "Failed to open terminal again, ignoring: %m"));
        opened = OwnedFd(fd);
    }
    if (c->tty_reset)
        (void) reset_terminal_fd(fd, true);
    (void) exec_context_apply_tty_size(c, fd, path);
    opened.reset(); // a virtual console that is open can't be given back
    // The path can be null if the terminal came from standard input, and without it there is
    // nothing to name.
    if (c->tty_vt_disallocate && path)
        (void) vt_disallocate(path);
}

// After the reset, gives the device node back to root and the terminal group, so that a user who
// got the terminal for the unit doesn't keep it. Each failure ends the function with a log line
// only.
void exec_context_revert_tty(ExecContext *c) {
    exec_context_tty_reset(c, nullptr);
    const char *path = exec_context_may_touch_tty(c) ? exec_context_tty_path(c) : nullptr;
    if (!path)
        return;
    // O_PATH gets hold of the node without opening the device itself. The checks and the change of
    // owner then all concern this one node, even if the path comes to lead elsewhere.
    const OwnedFd fd(open(path, O_PATH | O_CLOEXEC));
    if (!fd)
        return static_cast<void>(log_full_errno(
            errno == ENOENT ? LOG_DEBUG : LOG_WARNING, errno,
            "Failed to open TTY inode of '%s' to adjust ownership/access mode, ignoring: %m", path));
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return static_cast<void>(log_warning_errno(errno, "Failed to stat TTY '%s', ignoring: %m", path));
    if (!S_ISCHR(status.st_mode))
        return log_warning("Configured TTY '%s' is not actually a character device, ignoring.", path);
    // Everybody needs /dev/null as it is.
    const OwnedFd device(fd_reopen(fd.get(), O_RDONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
    if (device && !isatty(device.get()))
        return log_warning("Configured TTY '%s' is not actually a terminal, ignoring.", path);
    static constexpr gid_t tty_group = 5;
    // Mode 0620 lets the owner read and write and the group only write.
    const int r = fchmod_and_chown_with_fallback(fd.get(), nullptr, 0620, 0, tty_group);
    if (r < 0)
        log_warning_errno(r, "Failed to reset TTY ownership/access mode of %s, ignoring: %m", path);
}

// ---- Directories ----

bool exec_directory_is_private(const ExecContext *c, ExecDirectoryType type) {
    check(c);
    // Configuration is never private, and a runtime directory is so only if it is to outlast a
    // run. With a dynamic user, state is private at once, while runtime with EXEC_PRESERVE_NO is
    // not.
    return c->dynamic_user && type != EXEC_DIRECTORY_CONFIGURATION &&
           !(type == EXEC_DIRECTORY_RUNTIME && c->runtime_directory_preserve_mode == EXEC_PRESERVE_NO);
}

int exec_context_get_clean_mask(ExecContext *c, ExecCleanMask *ret) {
    check(c);
    check(ret);
    unsigned mask = 0;
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++)
        if (c->directories[type].n_items > 0)
            mask |= 1u << type;
    *ret = static_cast<ExecCleanMask>(mask);
    return 0;
}

static int list_directories(const ExecDirectory &directory, const char *prefix, bool with_private,
                            OwnedStrings &list) {
    for (size_t i = 0; i < directory.n_items; i++) {
        const ExecDirectoryItem &item = directory.items[i];
        TRY(strv_take(InOut(list), path_join(prefix, item.path)));
        // The private place is listed beside the plain one without asking whether the unit uses a
        // dynamic user now, so data from a time with the other setting is found as well.
        if (with_private)
            TRY(strv_take(InOut(list), path_join(prefix, "private", item.path)));
        for (const char *link : each_string(item.symlinks))
            TRY(strv_take(InOut(list), path_join(prefix, link)));
    }
    return 0;
}

// prefix is an array indexed by directory type, and types with a null prefix or without their bit
// in mask are skipped. ret is written only on success and then belongs to the caller.
int exec_context_get_clean_directories(ExecContext *c, char **prefix, ExecCleanMask mask, char ***ret) {
    check(c);
    check(prefix);
    check(ret);
    OwnedStrings list;
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++)
        if ((mask & (1u << type)) && prefix[type])
            TRY(list_directories(c->directories[type], prefix[type], type != EXEC_DIRECTORY_CONFIGURATION,
                                 list));
    *ret = list.release();
    return 0;
}

int remove_unit_directory(const char *path, RemoveFlags flags) {
    OwnedString name;
    const int fd = open_parent_among_others(path, Out(name));
    // Only a missing parent is forgiven, and only if the caller asks for it. Any other error goes
    // back to the caller through TRY.
    if (fd == -ENOENT && flags & REMOVE_IGNORE_MISSING)
        return 0;
    const OwnedFd parent(TRY(fd));
    return rm_rf_at(parent.get(), name.get(), flags);
}

// In memory an entry takes 20 bytes of its directory's size, and a folder in it is one more link.
static bool is_removed_soon(const struct stat &status) {
    // A directory with 900 files has 18000 bytes and is below the limit of 20000, one with 1500
    // files has 30000 and is not. Any subfolder raises the link count above 2 and counts as slow,
    // since its contents aren't known.
    return !S_ISDIR(status.st_mode) || (status.st_nlink <= 2 && status.st_size <= 1000 * 20);
}

static bool has_mounts(const char *path) {
    // The callback stops at the first mount at or below the path by returning 1. An error becomes
    // true as well, and the caller then takes the slower way that moves nothing.
    return for_each_mount(nullptr, LOG_DEBUG, [&](libmnt_fs *fs) {
        const char *target = mnt_fs_get_target(fs);
        return target && path_startswith(target, path) ? 1 : 0;
    });
}

// A service can fill its directory with so many files that their removal takes the manager many seconds. They
// disappear in the background then, and the next run can have a new directory at once.
static int remove_runtime_directory(const char *path) {
    OwnedString name, aside, folder, left;
    const OwnedFd parent(TRY(open_parent_among_others(path, Out(name))));
    struct stat status;
    // The entry itself is examined, so a symbolic link isn't followed but counted as something
    // quickly removed.
    if (fstatat(parent.get(), name.get(), &status, AT_SYMLINK_NOFOLLOW) < 0)
        return -errno;
    // Everything that speaks against moving, and every failed preparation, leads to removal on the
    // spot. The size estimate holds only for a file system in memory, hence that test. The rename
    // comes last, so the directory still has its old name whenever this branch is taken. The new
    // name lies in the same parent, so the move takes no copying.
    if (is_removed_soon(status) || fd_is_temporary_fs(parent.get()) <= 0 || has_mounts(path) ||
        tempfn_random(name.get(), nullptr, Out(aside)) < 0 || path_extract_directory(path, Out(folder)) < 0 ||
        !(left = path_join(folder.get(), aside.get())) ||
        renameat(parent.get(), name.get(), parent.get(), aside.get()) < 0)
        return rm_rf_at(parent.get(), name.get(), REMOVE_TOP);
    // The callback gets its path as bytes, and the length includes the terminating null because
    // the function reads it as a string. The return value says only that the old name is free, not
    // that the files are gone.
    run_in_background(
        [](const void *tree) { (void) remove_unit_directory(static_cast<const char *>(tree), REMOVE_TOP); },
        left.get(), strlen(left.get()) + 1);
    return 0;
}

static int remove_unit_link(const char *prefix, const char *between, const char *link) {
    const OwnedString path = TRY_NEW(path_join(prefix, between, link));
    OwnedString name;
    // The flag 0 makes unlinkat refuse directories, so a real directory in the place of the link
    // stays. A missing parent or link is no error, and only a failure to build the path is
    // returned.
    if (const OwnedFd parent(open_parent_among_others(path.get(), Out(name))); parent)
        (void) unlinkat(parent.get(), name.get(), 0);
    return 0;
}

int exec_context_destroy_runtime_directory(const ExecContext *c, const char *runtime_prefix) {
    check(c);
    if (!runtime_prefix)
        return 0;
    // Without a private place this is null, and path_join has to leave out a null part.
    const char *between = exec_directory_is_private(c, EXEC_DIRECTORY_RUNTIME) ? "private" : nullptr;
    const ExecDirectory &directory = c->directories[EXEC_DIRECTORY_RUNTIME];
    for (const ExecDirectoryItem &item : std::span(directory.items, directory.n_items)) {
        // For prefix /run and item "app" in the private case, this removes /run/private/app and
        // then the link /run/app. A failed removal is ignored so that the remaining directories
        // still get their turn.
        const OwnedString path = TRY_NEW(path_join(runtime_prefix, between, item.path));
        (void) remove_runtime_directory(path.get());
        if (between) // a link leads there
            TRY(remove_unit_link(runtime_prefix, nullptr, item.path));
        for (const char *link : each_string(item.symlinks)) {
            TRY(remove_unit_link(runtime_prefix, between, link));
            if (between)
                TRY(remove_unit_link(runtime_prefix, nullptr, link));
        }
    }
    return 0;
}

// Does nothing without a unit or manager, and nothing for the manager of a user.
int exec_context_destroy_mount_ns_dir(Unit *u) {
    if (!u || !u->manager || !MANAGER_IS_SYSTEM(u->manager))
        return 0;
    const OwnedString path = TRY_NEW(path_join("/run/corvane/propagate/", u->id));
    // rmdir takes only an empty directory, so contents are never lost here. A directory that
    // doesn't exist is the normal case for many units and isn't even logged.
    if (rmdir(path.get()) < 0 && errno != ENOENT)
        log_debug_errno(errno, "Unable to remove propagation dir '%s', ignoring: %m", path.get());
    return 0;
}
