/*
 * Reads the lists of members and children that control groups keep in their directories, and
 * builds on them the tests for emptiness, the removal and the killing of groups. A recursive kill
 * goes from a group to its children: Killing::from() has cg_kill() signal one group, and
 * meet_subgroups() then calls it again for the groups below. One set of PIDs goes along with the
 * walk, so a process that shows up in two lists is signalled once. Where no single process needs
 * attention, or where the walk fails, SIGKILL may be left to the kernel.
 */
#include "basic/cgroup/members.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/member-walk.h"
#include "basic/cgroup/placement.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-reading.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-reference.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"

#include <algorithm>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

// Lists

static int open_list(const char *controller, const char *path, const char *name, FILE **ret) {
    OwnedString file;
    TRY(cg_get_path(controller, path, name, Out(file)));
    return xfopenat_full(AT_FDCWD, file.get(), "re", 0, XFOPEN_NO_LOCKING, nullptr, ret);
}

int cg_enumerate_processes(const char *controller, const char *path, FILE **ret) {
    check(ret);
    return open_list(controller, path, "cgroup.procs", ret);
}

int cg_read_pid(FILE *f, pid_t *ret) {
    check(f && ret);
    char line[32];
    errno = 0;
    if (!fgets_unlocked(line, sizeof(line), f)) {
        // A group that was removed since the file was opened has no members.
        if (ferror_unlocked(f) && errno != ENODEV)
            return errno > 0 ? -errno : -EIO;
        *ret = 0;
        return 0;
    }
    // The buffer takes 31 characters. The rest of a longer line is read away here, or the next
    // call would take that tail for a PID of its own.
    char *end = strchr(line, '\n');
    if (end)
        *end = '\0';
    else
        for (int c = 0; c != '\n' && c != EOF;)
            c = getc_unlocked(f);
    // This -EIO leaves the error flag of the stream unset. By that flag cg_is_empty() and
    // meet_members() tell an odd line, after which reading can go on, from a failed read.
    return parse_pid(line, ret) < 0 ? -EIO : 1;
}

int cg_read_pidref(FILE *f, PidRef *ret) {
    check(f && ret);
    for (;;) {
        pid_t pid;
        if (TRY(cg_read_pid(f, &pid)) == 0) {
            *ret = PIDREF_NULL;
            return 0;
        }
        // A process may exit between the reading of its number and this call. It is passed over,
        // and the next line is tried.
        const int r = pidref_set_pid(ret, pid);
        if (r != -ESRCH)
            return r < 0 ? r : 1;
    }
}

int cg_enumerate_subgroups(const char *controller, const char *path, DIR **ret) {
    check(ret);
    OwnedString directory;
    TRY(cg_get_path(controller, path, nullptr, Out(directory)));
    DIR *opened = opendir(directory.get());
    if (!opened)
        return -errno;
    *ret = opened;
    return 0;
}

int cg_read_subgroup(DIR *directory, char **ret) {
    check(directory && ret);
    for (;;) {
        errno = 0;
        const struct dirent *entry = readdir_no_dot(directory);
        if (!entry) {
            if (errno > 0)
                return -errno;
            *ret = nullptr;
            return 0;
        }
        if (entry->d_type != DT_DIR)
            continue;
        *ret = TRY_NEW(strdup(entry->d_name));
        return 1;
    }
}

int list_subgroups(const char *controller, const char *path, OwnedStrings *ret) {
    // Who owns a group may nest others without end, and the deeper they lie, the longer takes each look.
    constexpr ptrdiff_t DEPTH_MAX = 100;
    OwnedDirectory directory;
    TRY(cg_enumerate_subgroups(controller, path, Out(directory)));
    for (;;) {
        OwnedString name;
        if (TRY(cg_read_subgroup(directory.get(), Out(name))) == 0)
            return 0;
        // The slashes of the parent are counted, and only once it turns out to have a child.
        // "/a/b" counts 2; a path with 100 fails here if anything lies below it, but yields an
        // empty list with 0 if nothing does.
        if (std::count(path, path + strlen(path), '/') >= DEPTH_MAX)
            return -ENAMETOOLONG;
        TRY(strv_take(InOut(*ret), path_join(is_empty(path) ? "/" : path, name.get())));
    }
}

// Empty groups

int cg_is_empty(const char *controller, const char *path) {
    OwnedStream processes;
    int r = cg_enumerate_processes(controller, path, Out(processes));
    if (r == -ENOENT)
        return 1;
    TRY(r);
    pid_t pid;
    r = cg_read_pid(processes.get(), &pid);
    // A line that can't be parsed still stands for a member, so the group counts as populated and
    // the answer is 0. Only a read that failed is passed on as an error.
    return r < 0 && ferror(processes.get()) ? r : r == 0;
}

int cg_is_empty_recursive(const char *controller, const char *path) {
    if (controller && empty_or_root(path))
        return 0;
    if (TRY(cg_unified_controller(controller))) {
        OwnedString populated;
        // In the unified hierarchy the kernel keeps this value for the whole subtree, so there is
        // no need to descend.
        const int r = cg_read_event(controller, path, "populated", Out(populated));
        return r == -ENOENT ? 1 : r < 0 ? r : streq(populated.get(), "0");
    }
    if (TRY(cg_is_empty(controller, path)) == 0)
        return 0;
    OwnedStrings subgroups;
    const int r = list_subgroups(controller, path, &subgroups);
    TRY(r == -ENOENT ? 0 : r);
    for (const char *subgroup : each_string(subgroups))
        if (TRY(cg_is_empty_recursive(controller, subgroup)) == 0)
            return 0;
    return 1;
}

int cg_rmdir(const char *controller, const char *path) {
    OwnedString directory;
    TRY(cg_get_path(controller, path, nullptr, Out(directory)));
    if (rmdir(directory.get()) < 0 && errno != ENOENT)
        return -errno;
    if (has_compatibility_group(controller)) {
        const int r = cg_rmdir(COMPATIBILITY_HIERARCHY, path);
        if (r < 0)
            log_warning_errno(r, "Failed to remove compat corvane cgroup %s: %m", path);
    }
    return 0;
}

int remove_when_asked(const char *controller, const char *path, CGroupFlags flags, int result) {
    if (!(flags & CGROUP_REMOVE))
        return result;
    const int r = cg_rmdir(controller, path);
    // An earlier error outranks that of the removal, and a busy group is no error. With a result
    // of 1, -EBUSY leaves the 1 standing, while -EACCES replaces it.
    return r >= 0 || r == -EBUSY || result < 0 ? result : r;
}

// Killing

int open_members(const char *controller, const char *path, MemberList list, FILE **ret) {
    return open_list(controller, path, list == MemberList::Threads ? "cgroup.threads" : "cgroup.procs", ret);
}

// References can be had for processes only.
static int process_of_thread(pid_t thread, pid_t *ret) {
    OwnedString process;
    TRY(get_proc_field(ProcPath(thread, "status"), "Tgid", WHITESPACE, Out(process)));
    return parse_pid(process.get(), ret);
}

int read_member(FILE *f, MemberList list, const Set *met, pid_t *ret) {
    for (;;) {
        const int r = cg_read_pid(f, ret);
        // A number in the set belongs to a process already met, which saves the look into /proc.
        // Otherwise the thread's number is replaced by that of its process: thread 4203 of process
        // 4200 comes out as 4200. If the lookup fails, the next line is read.
        if (r <= 0 || list == MemberList::Processes || set_contains(met, number_pointer(*ret)) ||
            process_of_thread(*ret, ret) >= 0)
            return r;
    }
}

static int kill_members(const char *path, MemberList list, int signal, CGroupFlags flags, Set *signalled,
                        cg_kill_log_func log, void *userdata) {
    int answer = 0;
    const int r = meet_members("_corvane", path, list, flags, signalled, [&](pid_t pid) {
        // The reference is taken before the log function runs, so that the process logged is also
        // the one signalled, even if its number is reused in between.
        OwnedPidRef process;
        TRY(pidref_set_pid(&process, pid));
        const int logged = log ? log(&process, signal, userdata) : 1;
        TRY(flags & CGROUP_SIGCONT ? pidref_kill_and_sigcont(&process, signal)
                                   : pidref_kill(&process, signal));
        if (answer == 0)
            answer = logged;
        return 0;
    });
    return r < 0 ? r : answer;
}

int cg_kill(const char *path, int signal, CGroupFlags flags, Set *signalled, cg_kill_log_func log,
            void *userdata) {
    check(signal >= 0);
    OwnedSet own;
    if (!signalled) {
        own = TRY_NEW(OwnedSet(set_new(nullptr)));
        signalled = own.get();
    }
    const int r = kill_members(path, MemberList::Processes, signal, flags, signalled, log, userdata);
    // Processes may have nothing but some of their threads here. A threaded group lists only those.
    const bool is_threaded = r == -EOPNOTSUPP;
    // The second pass is for threaded groups with any signal, and for others only with SIGKILL in
    // a unified hierarchy. SIGTERM to an ordinary group ends here. The shared set keeps the second
    // pass from signalling a process again.
    if (!is_threaded && (r < 0 || signal != SIGKILL || !TRY(cg_unified_controller("_corvane"))))
        return r;
    const int more = TRY(kill_members(path, MemberList::Threads, signal, flags, signalled, log, userdata));
    return r > 0 || more > 0;
}

int cg_kill_kernel_sigkill(const char *path) {
    return cg_kill_supported() ? cg_set_attribute("_corvane", path, "cgroup.kill", "1") : -EOPNOTSUPP;
}

// Whether the caller is in the group or below; also when that can't be told.
static bool is_inside(const char *path) {
    OwnedString own;
    return empty_or_root(path) || cg_pid_get_path("_corvane", 0, Out(own)) < 0 ||
           path_startswith(own.get(), path);
}

namespace {
struct Killing {
    int signal;
    CGroupFlags flags;
    Set *signalled;
    cg_kill_log_func log;
    void *userdata;
    // Who owns a group may make any number below it. After so many empty ones the others count as too far
    // away.
    unsigned n_empty_left = 5000;

    int from(const char *path) {
        const int r = cg_kill(path, signal, flags, signalled, log, userdata);
        // With CGROUP_REMOVE even a group without children must go on, because meet_subgroups()
        // removes it at its end, after all groups below.
        if (!(flags & CGROUP_REMOVE) && !has_inner_groups(path))
            return r;
        return meet_subgroups("_corvane", path, flags, r, [this](const char *subgroup) {
            if (n_empty_left == 0)
                return -ENAMETOOLONG;
            // For removal empty groups have to be visited too, and they don't use up the
            // allowance. Without it, a group whose state can't be told is entered like a populated
            // one.
            if (flags & CGROUP_REMOVE || cg_is_empty_recursive("_corvane", subgroup) <= 0)
                return from(subgroup);
            n_empty_left--;
            return 0;
        });
    }

private:
    static bool has_inner_groups(const char *group) {
        OwnedString directory;
        struct stat status;
        // A directory has two links of its own and one more from each child directory, so three
        // children make 5. If that can't be found out, the answer is yes and the walk looks for
        // itself.
        return cg_get_path("_corvane", group, nullptr, Out(directory)) < 0 ||
               stat(directory.get(), &status) < 0 || status.st_nlink > 2;
    }
};
} // namespace

int cg_kill_recursive(const char *path, int signal, CGroupFlags flags, Set *signalled, cg_kill_log_func log,
                      void *userdata) {
    check(signal >= 0);
    if (signal == SIGKILL && !(flags & CGROUP_IGNORE_SELF) && !signalled && !log && cg_kill_supported())
        return remove_when_asked("_corvane", path, flags, cg_kill_kernel_sigkill(path));

    OwnedSet own;
    if (!signalled) {
        own = TRY_NEW(OwnedSet(set_new(nullptr)));
        signalled = own.get();
    }
    const int r = Killing{signal, flags, signalled, log, userdata}.from(path);
    if (r >= 0)
        return r;
    // Of processes in groups that are nested too deep for this walk only the kernel knows.
    const bool populated = cg_is_empty_recursive("_corvane", path) <= 0;
    // The kernel kills everything in the group and below without exception, so it isn't asked when
    // the caller is to be spared and may be inside. The look at the population has to come first,
    // as the kill changes it.
    const bool killed = signal == SIGKILL && !((flags & CGROUP_IGNORE_SELF) && is_inside(path)) &&
                        cg_kill_kernel_sigkill(path) >= 0;
    return killed || r == -ENAMETOOLONG ? populated : r;
}
