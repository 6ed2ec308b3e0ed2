#pragma once
// Namespaces of processes: opening, comparing and entering them, and starting children inside of them.
// Negative descriptors stand for namespaces that are left alone.
#include "basic/process/child-process.h"
#include "fundamental/api.h"

#include <errno.h>
#include <sys/types.h>

enum NamespaceType {
    NAMESPACE_CGROUP,
    NAMESPACE_IPC,
    NAMESPACE_NET,
    NAMESPACE_MOUNT,
    NAMESPACE_PID,
    NAMESPACE_USER,
    NAMESPACE_UTS,
    NAMESPACE_TIME,
    _NAMESPACE_TYPE_MAX,
    _NAMESPACE_TYPE_INVALID = -EINVAL,
};

struct NamespaceInfo {
    const char *name;
    const char *path; // below the process's directory in /proc
    unsigned long clone_flag;
};

CV_API_BEGIN
extern const NamespaceInfo namespace_info[_NAMESPACE_TYPE_MAX + 1];

// Each output may be NULL.
int namespace_open(pid_t pid, int *ret_pidns_fd, int *ret_mntns_fd, int *ret_netns_fd, int *ret_userns_fd,
                   int *ret_root_fd);
int namespace_enter(int pidns_fd, int mntns_fd, int netns_fd, int userns_fd, int root_fd);
// 1, 0, or -EUCLEAN when it can't be told.
int fd_is_ns(int fd, unsigned long clone_flag);
int in_same_namespace(pid_t a, pid_t b, NamespaceType type);
// The outermost ancestor that shares the namespace with the process.
int namespace_get_leader(pid_t pid, NamespaceType type, pid_t *ret);
// A descriptor of a new user namespace with these maps.
int userns_acquire(const char *uid_map, const char *gid_map);
int detach_mount_namespace(void);
// Like safe_fork_full(). The PID is that of a process in between, which ends with the child's exit status.
int namespace_fork(const char *outer_name, const char *inner_name, const int except_fds[],
                   size_t n_except_fds, ForkFlags flags, int pidns_fd, int mntns_fd, int netns_fd,
                   int userns_fd, int root_fd, pid_t *ret_pid);
CV_API_END
