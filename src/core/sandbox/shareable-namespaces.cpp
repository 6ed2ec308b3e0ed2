/*
 * Shares one namespace among processes through a socket pair that holds at most one file
 * descriptor for it. Under a lock on the first socket, a process peeks for a descriptor; if there
 * is one it uses that, otherwise it creates or opens a namespace and sends its descriptor into the
 * pair. The lock has to cover all of this, or two processes could both find the pair empty and end
 * up in different namespaces.
 */
#include "core/sandbox/shareable-namespaces.h"

#include "basic/files/file-kinds.h"
#include "basic/files/file-locks.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/net/local-addresses.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/file.h>
#include <unistd.h>

// The table ends with an entry whose name is null.
static const NamespaceInfo *find_namespace(unsigned long flag) {
    for (const NamespaceInfo *info = namespace_info; info->name; info++)
        if (info->clone_flag == flag)
            return info;
    return nullptr;
}

namespace {
// Taking the namespace, or seeing that there is none and leaving one, is a single step for all processes.
struct StorageLock {
    int fd;
    int result;
    explicit StorageLock(int storage)
        : fd(storage), result(lock_generic(storage, LOCK_TYPE_POSIX, LOCK_EX)) {}
    StorageLock(const StorageLock &) = delete;
    // Unlocks only what was locked: after a failed attempt there is nothing to give back.
    ~StorageLock() {
        if (result >= 0)
            (void) lock_generic(fd, LOCK_TYPE_POSIX, LOCK_UN);
    }
};
} // namespace

// It stays there for the next one.
static int peek(const int storage[2], OwnedFd &ret) {
    // MSG_PEEK hands out a descriptor but leaves the message queued for later callers.
    // MSG_DONTWAIT turns an empty queue into -EAGAIN, which is reported as 0 and not as an error.
    const int fd = receive_one_fd(storage[0], MSG_PEEK | MSG_DONTWAIT);
    if (fd == -EAGAIN)
        return 0;
    ret.reset(TRY(fd));
    return 1;
}

static int leave(const int storage[2], const OwnedFd &fd) {
    TRY(send_one_fd(storage[1], fd.get(), MSG_DONTWAIT));
    return 1;
}

int setup_shareable_ns(const int ns_storage_socket[2], unsigned long nsflag) {
    check(ns_storage_socket && ns_storage_socket[0] >= 0 && ns_storage_socket[1] >= 0);
    const NamespaceInfo *info = find_namespace(nsflag);
    check(info);
    const StorageLock lock(ns_storage_socket[0]);
    TRY(lock.result);
    OwnedFd fd;
    if (TRY(peek(ns_storage_socket, fd)) > 0)
        return setns(fd.get(), static_cast<int>(nsflag)) < 0 ? -errno : 0;
    if (unshare(static_cast<int>(nsflag)) < 0)
        return -errno;
    // A new network namespace starts with its loopback interface down. Failing to bring it up
    // doesn't fail the call.
    if (nsflag == CLONE_NEWNET)
        (void) loopback_setup();
    // This must come after unshare(), since the link then leads to the new namespace and not to
    // the one left behind.
    const OwnedString path = TRY_NEW(strjoin("/proc/self/ns/", info->name));
    fd.reset(open(path.get(), O_RDONLY | O_CLOEXEC | O_NOCTTY));
    return fd ? leave(ns_storage_socket, fd) : -errno;
}

int open_shareable_ns_path(const int ns_storage_socket[2], const char *path, unsigned long nsflag) {
    check(ns_storage_socket && ns_storage_socket[0] >= 0 && ns_storage_socket[1] >= 0 && path);
    const StorageLock lock(ns_storage_socket[0]);
    TRY(lock.result);
    OwnedFd fd;
    if (TRY(peek(ns_storage_socket, fd)) > 0) {
        // The namespace shared first wins. The warning appears if the path is known to lead
        // elsewhere; a failed comparison is passed over.
        if (inode_same_at(fd.get(), "", AT_FDCWD, path, AT_EMPTY_PATH) == 0)
            log_warning("The namespace %s isn't used: another one is shared already.", path);
        return 0;
    }
    // O_NONBLOCK keeps open() from hanging if the path turns out to be a FIFO.
    fd.reset(open(path, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
    if (!fd)
        return -errno;
    const int right = fd_is_ns(fd.get(), nsflag);
    if (right == 0)
        return -EINVAL;
    if (right < 0 && right != -EUCLEAN) // otherwise it can't be told
        return right;
    return leave(ns_storage_socket, fd);
}

// The range check also covers _NAMESPACE_TYPE_INVALID, which must not be used as an index.
const char *namespace_type_to_string(NamespaceType type) {
    return type >= 0 && type < _NAMESPACE_TYPE_MAX ? namespace_info[type].name : nullptr;
}

NamespaceType namespace_type_from_string(const char *name) {
    for (int i = 0; name && i < _NAMESPACE_TYPE_MAX; i++)
        if (streq(namespace_info[i].name, name))
            return static_cast<NamespaceType>(i);
    return _NAMESPACE_TYPE_INVALID;
}

// Running out of memory for the path also yields false.
bool ns_type_supported(NamespaceType type) {
    const char *name = namespace_type_to_string(type);
    const OwnedString path = name ? strjoin("/proc/self/ns/", name) : nullptr;
    return path && access(path.get(), F_OK) >= 0;
}
