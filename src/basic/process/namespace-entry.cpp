/*
 * Opens, compares and enters the namespaces of processes through their files in /proc. Descriptors
 * from namespace_open() are what namespace_enter() takes, and namespace_fork() wraps the entering
 * in two forks, so that the caller itself stays where it is. userns_acquire() needs a short-lived
 * child to get a user namespace that nobody has entered yet. The table namespace_info joins names,
 * paths and clone flags; it is indexed by NamespaceType, so both have to keep the same order, and
 * its last row, without a name, ends loops over it.
 */
#include "basic/process/namespace-entry.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-writing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <linux/magic.h>
#include <linux/nsfs.h>

#ifndef CLONE_NEWTIME
#define CLONE_NEWTIME 0x00000080
#endif

const NamespaceInfo namespace_info[_NAMESPACE_TYPE_MAX + 1] = {
    {"cgroup", "ns/cgroup", CLONE_NEWCGROUP},
    {"ipc", "ns/ipc", CLONE_NEWIPC},
    {"net", "ns/net", CLONE_NEWNET},
    {"mnt", "ns/mnt", CLONE_NEWNS},
    {"pid", "ns/pid", CLONE_NEWPID},
    {"user", "ns/user", CLONE_NEWUSER},
    {"uts", "ns/uts", CLONE_NEWUTS},
    {"time", "ns/time", CLONE_NEWTIME},
    {nullptr, nullptr, 0},
};

// All or nothing: the descriptors stay in the local entries until each requested one is open, so a
// failure closes those already opened and leaves the caller's outputs untouched.
int namespace_open(pid_t pid, int *ret_pidns_fd, int *ret_mntns_fd, int *ret_netns_fd, int *ret_userns_fd,
                   int *ret_root_fd) {
    check(pid >= 0);
    // All descriptors come through this one, so that they belong to one process even if the PID is used
    // again.
    const OwnedFd process(open(ProcPath(pid, ""), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!process)
        return -errno;
    struct {
        int *ret;
        const char *path;
        int flags;
        OwnedFd fd;
    } entries[] = {
        {ret_mntns_fd, "ns/mnt", 0, OwnedFd()},        {ret_pidns_fd, "ns/pid", 0, OwnedFd()},
        {ret_netns_fd, "ns/net", 0, OwnedFd()},        {ret_userns_fd, "ns/user", 0, OwnedFd()},
        {ret_root_fd, "root", O_DIRECTORY, OwnedFd()},
    };
    for (auto &entry : entries) {
        if (!entry.ret)
            continue;
        entry.fd.reset(openat(process.get(), entry.path, O_RDONLY | O_NOCTTY | O_CLOEXEC | entry.flags));
        const bool may_be_missing = entry.ret == ret_userns_fd; // kernels without user namespaces
        // Only a missing user namespace is let pass, and its output then gets what an empty
        // OwnedFd releases. Another missing file is an error.
        if (!entry.fd && !(errno == ENOENT && may_be_missing))
            return -errno;
    }
    for (auto &entry : entries)
        if (entry.ret)
            *entry.ret = entry.fd.release();
    return 0;
}

// Steps that succeeded before a failure aren't undone, so after an error the process may be in
// some of the namespaces. It should be one that can end, as in namespace_fork().
int namespace_enter(int pidns_fd, int mntns_fd, int netns_fd, int userns_fd, int root_fd) {
    // The kernel refuses to enter the user namespace that one is in.
    if (userns_fd >= 0 && TRY(inode_same_at(userns_fd, "", AT_FDCWD, "/proc/self/ns/user", AT_EMPTY_PATH)))
        userns_fd = -EBADF;

    // The user namespace comes last: entering it may cost the rights to enter the others.
    const struct {
        int fd, flag;
    } order[] = {{pidns_fd, CLONE_NEWPID},
                 {mntns_fd, CLONE_NEWNS},
                 {netns_fd, CLONE_NEWNET},
                 {userns_fd, CLONE_NEWUSER}};
    for (const auto &[fd, flag] : order)
        if (fd >= 0 && setns(fd, flag) < 0)
            return -errno;
    // Changing the directory first makes "." the new root, and leaves no working directory outside
    // of it.
    if (root_fd >= 0 && (fchdir(root_fd) < 0 || chroot(".") < 0))
        return -errno;
    return reset_uid_gid();
}

int fd_is_ns(int fd, unsigned long clone_flag) {
    check(fd >= 0);
    struct statfs file, sample;
    if (fstatfs(fd, &file) < 0)
        return -errno;
    if (is_fs_type(&file, NSFS_MAGIC)) {
        const int type = ioctl(fd, NS_GET_NSTYPE);
        // ENOTTY comes from a kernel that has such files but doesn't know the request, so the type
        // can't be told.
        if (type < 0)
            return errno == ENOTTY ? -EUCLEAN : -errno;
        return static_cast<unsigned long>(type) == clone_flag;
    }
    // Old kernels keep namespaces among the files of /proc.
    if (!is_fs_type(&file, PROC_SUPER_MAGIC))
        return 0;
    if (statfs("/proc/self/ns/net", &sample) < 0)
        return -errno;
    // If the caller's own namespace file is on the same kind of file system, the descriptor may be
    // a namespace or any other file of /proc. Otherwise namespaces live elsewhere, and it is none.
    return sample.f_type == file.f_type ? -EUCLEAN : 0;
}

// The files in /proc lead to one inode per namespace, so two processes share a namespace when
// device and inode agree.
int in_same_namespace(pid_t a, pid_t b, NamespaceType type) {
    check(type >= 0 && type < _NAMESPACE_TYPE_MAX);
    if (a == b)
        return 1;
    struct stat status_a, status_b;
    if (stat(ProcPath(a, namespace_info[type].path), &status_a) < 0 ||
        stat(ProcPath(b, namespace_info[type].path), &status_b) < 0)
        return -errno;
    return stat_inode_same(&status_a, &status_b);
}

// Climbs while the parent shares the namespace: if 300 and its parent 200 share it, but 100, the
// parent of 200, doesn't, the answer is 200.
int namespace_get_leader(pid_t pid, NamespaceType type, pid_t *ret) {
    check(ret);
    for (;;) {
        pid_t parent;
        TRY(get_process_ppid(pid, &parent));
        if (TRY(in_same_namespace(pid, parent, type)) == 0) {
            *ret = pid;
            return 0;
        }
        pid = parent;
    }
}

// The caller never enters the new namespace. A child is created in it and sleeps while its maps
// are written from outside, and the descriptor keeps the namespace alive once the child is gone.
int userns_acquire(const char *uid_map, const char *gid_map) {
    check(uid_map && gid_map);
    pid_t pid = 0;
    if (TRY(safe_fork("(cv-mkuserns)", FORK_CLOSE_ALL_FDS | FORK_DEATHSIG_SIGKILL | FORK_NEW_USERNS, &pid)) ==
        0)
        freeze();
    // Runs on each way out from here, after the namespace was opened: without the child, its files
    // in /proc would be gone.
    const OnExit end([&] { sigkill_waitp(&pid); });

    int r = write_string_file(ProcPath(pid, "uid_map"), uid_map, WRITE_STRING_FILE_UNBUFFERED);
    if (r < 0)
        return log_error_errno(r, "Failed to write UID map: %m");
    r = write_string_file(ProcPath(pid, "gid_map"), gid_map, WRITE_STRING_FILE_UNBUFFERED);
    if (r < 0)
        return log_error_errno(r, "Failed to write GID map: %m");
    int userns_fd;
    r = namespace_open(pid, nullptr, nullptr, nullptr, &userns_fd, nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to open userns fd: %m");
    return userns_fd;
}

int detach_mount_namespace(void) {
    if (unshare(CLONE_NEWNS) < 0)
        return log_debug_errno(errno, "Failed to acquire mount namespace: %m");
    // First nothing leads back to the old namespace any more, then the new one shares with those made from
    // it.
    if (mount(nullptr, "/", nullptr, MS_SLAVE | MS_REC, nullptr) < 0)
        return log_debug_errno(errno, "Failed to set mount propagation to MS_SLAVE for all mounts: %m");
    if (mount(nullptr, "/", nullptr, MS_SHARED | MS_REC, nullptr) < 0)
        return log_debug_errno(errno, "Failed to set mount propagation back to MS_SHARED for all mounts: %m");
    return 0;
}

int namespace_fork(const char *outer_name, const char *inner_name, const int except_fds[],
                   size_t n_except_fds, ForkFlags flags, int pidns_fd, int mntns_fd, int netns_fd,
                   int userns_fd, int root_fd, pid_t *ret_pid) {
    // Only a child of whoever enters a PID namespace lives in it, so there is a process in between.
    constexpr ForkFlags for_child_only = FORK_REOPEN_LOG | FORK_NEW_MOUNTNS | FORK_MOUNTNS_SLAVE;
    // The process in between has applied these to itself, and the child inherits the result. The
    // waiting for the child is done at the end of this function.
    constexpr ForkFlags done_before =
        FORK_WAIT | FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_REARRANGE_STDIO;
    const int outer = safe_fork_full(
        outer_name, nullptr, except_fds, n_except_fds,
        (flags | FORK_DEATHSIG_SIGTERM | FORK_DEATHSIG_SIGINT | FORK_DEATHSIG_SIGKILL) & ~for_child_only,
        ret_pid);
    // The caller leaves here, with the PID or an error. What follows runs in the process in
    // between, which must end by _exit() and never return; only its child returns, with 0.
    if (outer != 0)
        return outer;

    const int r = namespace_enter(pidns_fd, mntns_fd, netns_fd, userns_fd, root_fd);
    if (r < 0) {
        log_full_errno(flags & FORK_LOG ? LOG_ERR : LOG_DEBUG, r, "Failed to join namespace: %m");
        _exit(EXIT_FAILURE);
    }
    pid_t pid;
    const int inner =
        safe_fork_full(inner_name, nullptr, except_fds, n_except_fds, flags & ~done_before, &pid);
    if (inner < 0)
        _exit(EXIT_FAILURE);
    if (inner == 0) {
        if (ret_pid)
            *ret_pid = pid;
        return 0;
    }
    // Hands the child's exit status on: when it exits with 3, so does this process. A failed wait
    // becomes EXIT_FAILURE.
    const int status = wait_for_terminate_and_check(inner_name, pid, flag_if(flags & FORK_LOG, WAIT_LOG));
    _exit(status < 0 ? EXIT_FAILURE : status);
}
