/*
 * Opens a socket for a given address, binds it and, if its type can accept connections, puts it in
 * the listening state. The steps depend on their order: the label is set before the socket exists,
 * the options come before the bind, and listening comes last. Addresses with a path take a longer
 * way, which makes the folder, narrows the process's mask, binds with the label of the path, and
 * for root compares the file with the name in the folder. A failure on the way closes the socket
 * and comes back as a negative errno.
 */
#include "shared/labels/labelled-sockets.h"

#include "basic/files/file-identity.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"
#include "shared/labels/selinux-labels.h"

#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

static int set_option(int fd, int level, int option, int value) {
    return setsockopt(fd, level, option, &value, sizeof(value)) < 0 ? -errno : 0;
}

// The label is a setting that waits for the next socket, so it is cleared whether or not socket()
// succeeded; otherwise later, unrelated sockets would bear it too. If preparing fails, no socket
// is made.
static int make_socket(const SocketAddress *a, int flags, const char *label, OwnedFd &ret) {
    if (label)
        TRY(mac_selinux_create_socket_prepare(label));
    ret.reset(socket(a->sockaddr.sa.sa_family, a->type | flags, a->protocol));
    const int r = ret ? 0 : -errno;
    if (label)
        mac_selinux_create_socket_clear();
    return r;
}

// These options are extras: a failure is logged as a warning and the socket is used without the
// option.
static void set_ip_options(int fd, int family, bool reuse_port, bool free_bind, bool transparent) {
    int r = reuse_port ? set_option(fd, SOL_SOCKET, SO_REUSEPORT, true) : 0;
    if (r < 0)
        log_warning_errno(r, "SO_REUSEPORT failed: %m");
    r = free_bind ? socket_set_option(fd, family, IP_FREEBIND, IPV6_FREEBIND, true) : 0;
    if (r < 0)
        log_warning_errno(r, "IP_FREEBIND/IPV6_FREEBIND failed: %m");
    r = transparent ? socket_set_option(fd, family, IP_TRANSPARENT, IPV6_TRANSPARENT, true) : 0;
    if (r < 0)
        log_warning_errno(r, "IP_TRANSPARENT/IPV6_TRANSPARENT failed: %m");
}

// The address has to have the path as it was given, since programs look at it, so the kernel follows that
// anew: somebody may have changed a folder into a link meanwhile.
static int verify_place(int fd, int folder_fd, const char *name) {
    // SIOCUNIXFILE, whose header doesn't go with the C library's
    const OwnedFd file(ioctl(fd, SIOCPROTOPRIVATE));
    struct stat bound, expected;
    // A kernel that doesn't know the request, or a process that may not make it, skips the check
    // and counts as success. Other errors are passed on.
    if (!file)
        return ERRNO_IS_NOT_SUPPORTED(errno) || ERRNO_IS_PRIVILEGE(errno) ? 0 : -errno;
    if (fstat(file.get(), &bound) < 0)
        return -errno;
    // Device and inode are compared rather than paths. The lookup goes through the folder's
    // descriptor, which stays with the same folder even if its path is changed.
    if (fstatat(folder_fd, name, &expected, AT_SYMLINK_NOFOLLOW) >= 0 && stat_inode_same(&bound, &expected))
        return 0;
    // The kernel put the file somewhere else, so it is removed there as far as possible. The
    // result is -ENOLINK whether or not that works.
    OwnedString elsewhere;
    if (fd_get_path(file.get(), Out(elsewhere)) >= 0)
        (void) chase_and_unlink(elsewhere.get(), nullptr, CHASE_TO_WRITE, 0, nullptr);
    return -ENOLINK;
}

// The mode of a socket's file is what the process's mask leaves of it.
static int bind_file(int fd, const SocketAddress *a, const char *path, mode_t directory_mode,
                     mode_t socket_mode) {
    OwnedString name;
    // The descriptor is kept so that the later unlink, touch and check act in this very folder.
    const OwnedFd folder(TRY(make_parent_among_others(path, directory_mode, Out(name))));
    // With socket_mode 0660 the mask becomes 0117, and the file gets 0777 & ~0117 = 0660. The mask
    // belongs to the whole process, so files made by other threads are affected until it is
    // restored on return.
    const mode_t old_mask = umask(~socket_mode & 0777);
    const OnExit restore([=] { umask(old_mask); });
    int r = mac_selinux_bind(fd, &a->sockaddr.sa, a->size);
    struct stat status;
    // Only a socket is removed to make room. A regular file or a link under that name stays, and
    // the caller gets -EADDRINUSE. There is one retry.
    if (r == -EADDRINUSE && fstatat(folder.get(), name.get(), &status, AT_SYMLINK_NOFOLLOW) >= 0 &&
        S_ISSOCK(status.st_mode) && unlinkat(folder.get(), name.get(), 0) >= 0)
        r = mac_selinux_bind(fd, &a->sockaddr.sa, a->size);
    TRY(r);
    // So that nobody takes the file for an old one.
    (void) utimensat(folder.get(), name.get(), nullptr, AT_SYMLINK_NOFOLLOW);
    return geteuid() == 0 ? verify_place(fd, folder.get(), name.get()) : 0;
}

int socket_address_listen(const SocketAddress *a, int flags, int backlog, SocketAddressBindIPv6Only only,
                          const char *bind_to_device, bool reuse_port, bool free_bind, bool transparent,
                          mode_t directory_mode, mode_t socket_mode, const char *label) {
    check(a);
    TRY(socket_address_verify(a, true));
    const int family = a->sockaddr.sa.sa_family;
    if (family == AF_INET6 && !socket_ipv6_is_supported())
        return -EAFNOSUPPORT;
    OwnedFd fd;
    TRY(make_socket(a, flags, label, fd));
    // The kernel takes this option only before the bind. The default leaves the system's own
    // setting alone.
    if (family == AF_INET6 && only != SOCKET_ADDRESS_DEFAULT)
        TRY(set_option(fd.get(), IPPROTO_IPV6, IPV6_V6ONLY, only == SOCKET_ADDRESS_IPV6_ONLY));
    if (family == AF_INET || family == AF_INET6) {
        if (bind_to_device)
            TRY(socket_bind_to_ifname(fd.get(), bind_to_device));
        set_ip_options(fd.get(), family, reuse_port, free_bind, transparent);
    }
    TRY(set_option(fd.get(), SOL_SOCKET, SO_REUSEADDR, true));

    const char *path = socket_address_get_path(a);
    if (path)
        TRY(bind_file(fd.get(), a, path, directory_mode, socket_mode));
    else if (bind(fd.get(), &a->sockaddr.sa, a->size) < 0)
        return -errno;
    if (socket_address_can_accept(a) && listen(fd.get(), backlog) < 0)
        return -errno;
    // Ownership passes to the caller only here; each earlier return lets the destructor close the
    // socket.
    return fd.release();
}
