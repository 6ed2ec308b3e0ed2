/*
 * Sets and reads socket options, passes file descriptors between processes, connects to AF_UNIX
 * sockets and checks names of interfaces. Failed system calls mostly come back as negative errno
 * values. Option calls go through get_number and set_number, and those that differ by address
 * family first pick a row from a small table with find_option. The single-descriptor senders end
 * in send_many_fds_iov_sa, while both receivers go through recvmsg_safe, so that truncated control
 * data is handled in one place. Descriptors that arrive belong to the caller once a receive call
 * succeeds.
 */
#include "basic/net/socket-helpers.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/background-work.h"
#include "basic/text/paths.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <endian.h>
#include <limits.h>
#include <netinet/in.h>
#include <poll.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/un.h>
#include <unistd.h>

#include <linux/if_packet.h>
#include <linux/netlink.h>

// Reads an option that is one number; an answer of another length gives the second error.
static int get_number(int fd, int level, int option, int wrong_length, int *ret) {
    int value = 0;
    socklen_t length = sizeof(value);
    if (getsockopt(fd, level, option, &value, &length) < 0)
        return -errno;
    if (length != sizeof(value))
        return wrong_length;
    *ret = value;
    return 0;
}

static int set_number(int fd, int level, int option, int value) {
    return setsockopt(fd, level, option, &value, sizeof(value)) < 0 ? -errno : 0;
}

// Returns 0 when the buffer already fits and nothing was changed, 1 after setting it. With
// increase, a larger buffer is left alone; without it the size must match exactly. The limit of
// INT_MAX is there because the option takes an int, and it also keeps 2 * size from overflowing.
static int set_buffer_size(int fd, size_t size, bool increase, int option, int forced_option) {
    if (size > INT_MAX)
        return -ERANGE;
    // The kernel doubles what it is given, to make room for its own data.
    const auto fits = [&] {
        // For a wanted size of 65536 the kernel reports 131072, so the comparison is with twice
        // the size. A failed read counts as not fitting, which leads on to the attempt to set it.
        int doubled;
        if (get_number(fd, SOL_SOCKET, option, -EIO, &doubled) < 0)
            return false;
        const size_t current = static_cast<size_t>(doubled);
        return increase ? current >= 2 * size : current == 2 * size;
    };
    if (fits())
        return 0;
    // The plain option succeeds even when the kernel cuts the value down to its system-wide limit,
    // so success alone proves nothing and the size is read again. Only then is the forced option
    // tried, which passes that limit but needs privileges; its error is returned.
    TRY(set_number(fd, SOL_SOCKET, option, static_cast<int>(size)));
    if (!fits())
        TRY(set_number(fd, SOL_SOCKET, forced_option, static_cast<int>(size)));
    return 1;
}

int fd_set_sndbuf(int fd, size_t size, bool increase) {
    return set_buffer_size(fd, size, increase, SO_SNDBUF, SO_SNDBUFFORCE);
}

int fd_set_rcvbuf(int fd, size_t size, bool increase) {
    return set_buffer_size(fd, size, increase, SO_RCVBUF, SO_RCVBUFFORCE);
}

int socket_get_family(int fd) {
    int family;
    TRY(get_number(fd, SOL_SOCKET, SO_DOMAIN, -EINVAL, &family));
    return family;
}

// One question to sockets, which bears another name in each family.
struct FamilyOption {
    int family, level, option;
};

// AF_UNSPEC means that the caller doesn't know the family, which costs one more system call to ask
// the socket. The result points into the caller's table, so it must not outlive that. A family
// without a row gives -EAFNOSUPPORT before any option is touched.
static int find_option(int fd, int family, const FamilyOption *options, size_t n, const FamilyOption **ret) {
    if (family == AF_UNSPEC)
        family = TRY(socket_get_family(fd));
    for (size_t i = 0; i < n; i++)
        if (options[i].family == family) {
            *ret = &options[i];
            return 0;
        }
    return -EAFNOSUPPORT;
}

template <size_t n>
static int set_family_option(int fd, int family, const FamilyOption (&options)[n], int value) {
    const FamilyOption *option;
    TRY(find_option(fd, family, options, n, &option));
    return set_number(fd, option->level, option->option, value);
}

int socket_set_option(int fd, int family, int ipv4_option, int ipv6_option, int value) {
    const FamilyOption options[] = {{AF_INET, IPPROTO_IP, ipv4_option},
                                    {AF_INET6, IPPROTO_IPV6, ipv6_option}};
    return set_family_option(fd, family, options, value);
}

int socket_set_recvpktinfo(int fd, int family, bool on) {
    static constexpr FamilyOption options[] = {
        {AF_INET, IPPROTO_IP, IP_PKTINFO},
        {AF_INET6, IPPROTO_IPV6, IPV6_RECVPKTINFO},
        {AF_NETLINK, SOL_NETLINK, NETLINK_PKTINFO},
        {AF_PACKET, SOL_PACKET, PACKET_AUXDATA},
    };
    return set_family_option(fd, family, options, on);
}

// Both options take the index in network byte order. On a little-endian machine index 2 is
// therefore passed as 0x02000000; without the swap the kernel would look for another interface.
int socket_set_unicast_if(int fd, int family, int ifindex) {
    return socket_set_option(fd, family, IP_UNICAST_IF, IPV6_UNICAST_IF,
                             static_cast<int>(htobe32(static_cast<uint32_t>(ifindex))));
}

// The kernel knows a path MTU only for a connected socket and otherwise fails with -ENOTCONN. *ret
// is written only on success.
int socket_get_mtu(int fd, int family, size_t *ret) {
    check(ret);
    static constexpr FamilyOption options[] = {{AF_INET, IPPROTO_IP, IP_MTU},
                                               {AF_INET6, IPPROTO_IPV6, IPV6_MTU}};
    const FamilyOption *option;
    TRY(find_option(fd, family, options, ELEMENTSOF(options), &option));
    int mtu;
    TRY(get_number(fd, option->level, option->option, -EIO, &mtu));
    if (mtu <= 0)
        return -EINVAL;
    *ret = static_cast<size_t>(mtu);
    return 0;
}

// A null name is passed with length 0, which removes an existing binding. The length leaves out
// the final NUL, as the kernel ends the name itself.
int socket_bind_to_ifname(int fd, const char *ifname) {
    const socklen_t length = ifname ? static_cast<socklen_t>(strlen(ifname)) : 0;
    return setsockopt(fd, SOL_SOCKET, SO_BINDTODEVICE, ifname, length) < 0 ? -errno : 0;
}

int socket_bind_to_ifindex(int fd, int ifindex) {
    if (ifindex <= 0)
        return socket_bind_to_ifname(fd, nullptr);
    // Kernels that don't know SO_BINDTOIFINDEX answer ENOPROTOOPT, and only then is the index
    // turned into a name for the older option. Any other result, success included, is final.
    const int r = set_number(fd, SOL_SOCKET, SO_BINDTOIFINDEX, ifindex);
    if (r != -ENOPROTOOPT)
        return r;
    char name[IF_NAMESIZE];
    TRY(format_ifname_full(ifindex, FormatIfnameFlags{}, name));
    return socket_bind_to_ifname(fd, name);
}

// Gives a descriptor that serves merely as a handle for ioctl calls, so its family matters little.
// Netlink is the fallback for systems without IPv4. The caller has to close it.
int socket_ioctl_fd(void) {
    int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (fd < 0)
        fd = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_GENERIC);
    return fd < 0 ? -errno : fd;
}

ssize_t next_datagram_size_fd(int fd) {
    // MSG_PEEK leaves the datagram in the queue, and MSG_TRUNC makes the kernel return its full
    // length although the buffer has no room. A result of 0 is ambiguous, an empty datagram or a
    // family that ignores the flag, so it goes on to FIONREAD as well.
    const ssize_t size = recv(fd, nullptr, 0, MSG_PEEK | MSG_TRUNC);
    if (size > 0)
        return size;
    if (size < 0 && errno != EOPNOTSUPP && errno != EFAULT)
        return -errno;
    // Some families don't tell the full length that way.
    int queued;
    return ioctl(fd, FIONREAD, &queued) < 0 ? -errno : queued;
}

// The peer or the network went away, which says nothing about the next connection.
static bool accept_again(int error) {
    return error == EINTR || error == EOPNOTSUPP || ERRNO_IS_DISCONNECT(error);
}

// Throws away the connections that wait on a listening socket. A socket that doesn't listen gives
// -ENOTTY.
int flush_accept(int fd) {
    int listening;
    TRY(get_number(fd, SOL_SOCKET, SO_ACCEPTCONN, -EINVAL, &listening));
    if (!listening)
        return -ENOTTY;

    // The timeout of 0 makes the wait a mere question: 0 means that the queue is empty and ends
    // the loop with success. Interrupted waits count as turns too, so the loop ends in any case.
    for (unsigned turns = 0;; turns++) {
        const int ready = fd_wait_for_event(fd, POLLIN, 0);
        if (ready == -EINTR)
            continue;
        if (ready <= 0)
            return ready;
        // Peers may connect faster than this closes.
        if (turns >= 1024)
            return log_debug_errno(synthetic_errno(EBUSY),
                                   "Failed to flush connections within 1024 iterations.");
        // The connection may vanish between the wait and this call; EAGAIN then means there is
        // nothing left to flush and counts as success.
        const int connection = accept4(fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (connection < 0 && !accept_again(errno))
            return errno == EAGAIN ? 0 : -errno;
        close_received(&connection, 1); // descriptors may wait in there
    }
}

// The kernel records these credentials when the connection is made, so they don't follow later
// changes in the peer. They are read into a local first, which leaves *ret untouched on every
// failure.
int getpeercred(int fd, struct ucred *ret) {
    check(fd >= 0 && ret);
    struct ucred credentials;
    socklen_t length = sizeof(credentials);
    if (getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &credentials, &length) < 0)
        return -errno;
    if (length != sizeof(credentials))
        return -EIO;
    if (credentials.pid <= 0)
        return -ENODATA; // the peer lives in a PID namespace that isn't visible from here
    *ret = credentials;
    return 0;
}

// An option without a fixed size. The kernel says how much room it wants; a NUL follows the data.
static int get_block(int fd, int option, socklen_t first_size, OwnedBlock<char> *ret, socklen_t *ret_size) {
    // On ERANGE the kernel writes the needed length into size, and the next turn allocates that
    // much. If 64 bytes are offered and 100 are needed, the second block has 101: the extra zeroed
    // byte ends a string and isn't counted in *ret_size.
    for (socklen_t size = first_size;;) {
        OwnedBlock<char> block(allocate_zeroed<char>(size + 1));
        if (!block)
            return -ENOMEM;
        if (getsockopt(fd, SOL_SOCKET, option, block.get(), &size) >= 0) {
            *ret = static_cast<OwnedBlock<char> &&>(block);
            *ret_size = size;
            return 0;
        }
        if (errno != ERANGE)
            return -errno;
    }
}

// An empty label is reported as -EOPNOTSUPP, so a caller that gets 0 has a non-empty string, which
// it must free.
int getpeersec(int fd, char **ret) {
    check(fd >= 0 && ret);
    OwnedBlock<char> label;
    socklen_t length;
    TRY(get_block(fd, SO_PEERSEC, 64, &label, &length));
    if (is_empty(label.get()))
        return -EOPNOTSUPP;
    *ret = label.release();
    return 0;
}

// Returns the number of groups: 12 bytes with a gid_t of 4 bytes make 3. Even for a count of 0 the
// caller receives a block that it has to free.
int getpeergroups(int fd, gid_t **ret) {
    check(fd >= 0 && ret);
    OwnedBlock<char> groups;
    socklen_t size;
    TRY(get_block(fd, SO_PEERGROUPS, 64 * sizeof(gid_t), &groups, &size));
    check(size % sizeof(gid_t) == 0);
    *ret = reinterpret_cast<gid_t *>(groups.release());
    return static_cast<int>(size / sizeof(gid_t));
}

// Room for the control data of so many descriptors, aligned as the kernel wants it.
template <size_t n> union DescriptorMessage {
    struct cmsghdr header;
    char bytes[CMSG_SPACE(sizeof(int) * n)];
};

// The caller keeps its own descriptors open and still has to close them, since the kernel hands
// the receiver new references. A call with neither descriptors nor data is refused.
ssize_t send_many_fds_iov_sa(int transport_fd, int *fds, size_t n_fds, const struct iovec *iov, size_t iovlen,
                             const struct sockaddr *address, socklen_t length, int flags) {
    check(transport_fd >= 0 && (fds || n_fds == 0));
    if (n_fds > SCM_RIGHTS_MAX)
        return -E2BIG;
    if (n_fds == 0 && !iov)
        return -EINVAL;

    struct msghdr message = {};
    message.msg_name = const_cast<struct sockaddr *>(address);
    message.msg_namelen = length;
    message.msg_iov = const_cast<struct iovec *>(iov);
    message.msg_iovlen = iovlen;

    DescriptorMessage<SCM_RIGHTS_MAX> control;
    if (n_fds > 0) {
        // CMSG_LEN counts the header and the data, CMSG_SPACE also the padding behind them. For 3
        // descriptors on a 64-bit machine that is 28 and 32 bytes. Only the part that is sent gets
        // cleared, padding included, so no stale stack bytes go into it.
        const size_t size = n_fds * sizeof(int);
        memset(&control, 0, CMSG_SPACE(size));
        control.header.cmsg_level = SOL_SOCKET;
        control.header.cmsg_type = SCM_RIGHTS;
        control.header.cmsg_len = CMSG_LEN(size);
        memcpy(CMSG_DATA(&control.header), fds, size);
        message.msg_control = &control;
        message.msg_controllen = CMSG_SPACE(size);
    }
    // MSG_NOSIGNAL turns a vanished peer into -EPIPE; otherwise SIGPIPE could end the process.
    const ssize_t sent = sendmsg(transport_fd, &message, MSG_NOSIGNAL | flags);
    return sent < 0 ? -errno : sent;
}

ssize_t send_one_fd_iov_sa(int transport_fd, int fd, const struct iovec *iov, size_t iovlen,
                           const struct sockaddr *address, socklen_t length, int flags) {
    // The comparison serves as the count: a negative fd gives 0 descriptors, so only the data is
    // sent, and then iov must not be null.
    return send_many_fds_iov_sa(transport_fd, &fd, fd >= 0, iov, iovlen, address, length, flags);
}

ssize_t send_one_fd_sa(int transport_fd, int fd, const struct sockaddr *address, socklen_t length,
                       int flags) {
    check(fd >= 0);
    return send_one_fd_iov_sa(transport_fd, fd, nullptr, 0, address, length, flags);
}

ssize_t recvmsg_safe(int fd, struct msghdr *message, int flags) {
    check(message);
    const ssize_t received = recvmsg(fd, message, flags);
    if (received < 0)
        return -errno;
    // When the control buffer was too small, some descriptors may have been installed already.
    // They are closed here, because the caller sees only an error and couldn't know of them.
    if (message->msg_flags & MSG_CTRUNC) {
        cmsg_close_all(message);
        return -EXFULL;
    }
    return received;
}

// A length of -1 accepts any size; otherwise it is compared with cmsg_len, which includes the
// header, so callers pass CMSG_LEN of the data size. The result points into the message's control
// buffer.
struct cmsghdr *cmsg_find(struct msghdr *message, int level, int type, socklen_t length) {
    check(message);
    for (struct cmsghdr *part = CMSG_FIRSTHDR(message); part; part = CMSG_NXTHDR(message, part))
        if (part->cmsg_level == level && part->cmsg_type == type &&
            (length == static_cast<socklen_t>(-1) || part->cmsg_len == length))
            return part;
    return nullptr;
}

void *cmsg_find_and_copy_data(struct msghdr *message, int level, int type, void *buffer, size_t size) {
    check(buffer && size > 0);
    const struct cmsghdr *part = cmsg_find(message, level, type, static_cast<socklen_t>(CMSG_LEN(size)));
    // Copying avoids reading through a pointer that may not be aligned for the caller's type. As
    // the length must match exactly, neither a shorter nor a longer part is taken.
    return part ? memcpy(buffer, CMSG_DATA(part), size) : nullptr;
}

ssize_t receive_one_fd_iov(int transport_fd, struct iovec *iov, size_t iovlen, int flags, int *ret_fd) {
    check(transport_fd >= 0 && ret_fd);
    DescriptorMessage<1> control;
    struct msghdr message = {};
    message.msg_iov = iov;
    message.msg_iovlen = iovlen;
    message.msg_control = &control;
    message.msg_controllen = sizeof(control);
    // MSG_CMSG_CLOEXEC sets the flag as the descriptor arrives, leaving no moment in which another
    // thread's fork and exec could pass it on.
    const ssize_t received = recvmsg_safe(transport_fd, &message, flags | MSG_CMSG_CLOEXEC);
    if (received < 0)
        return received;

    int fd = -EBADF;
    // On a 64-bit machine one descriptor has a cmsg_len of 20, but the buffer holds 24, enough for
    // two. Data without a single descriptor is still a success, with *ret_fd at -EBADF.
    if (!cmsg_find_and_copy_data(&message, SOL_SOCKET, SCM_RIGHTS, &fd, sizeof(fd))) {
        // Alignment leaves room for two descriptors: a pair came, and nobody would close it.
        cmsg_close_all(&message);
        if (received == 0)
            return -EIO;
    }
    *ret_fd = fd;
    return received;
}

// A message without exactly one descriptor gives a negative result either way: -EIO if nothing was
// received, else the -EBADF left in fd.
int receive_one_fd(int transport_fd, int flags) {
    int fd;
    const ssize_t r = receive_one_fd_iov(transport_fd, nullptr, 0, flags, &fd);
    return r < 0 ? static_cast<int>(r) : fd;
}

ssize_t receive_many_fds_iov(int transport_fd, struct iovec *iov, size_t iovlen, int **ret_fds,
                             size_t *ret_n_fds, int flags) {
    check(transport_fd >= 0 && ret_fds && ret_n_fds);
    DescriptorMessage<SCM_RIGHTS_MAX> control;
    struct msghdr message = {};
    message.msg_iov = iov;
    message.msg_iovlen = iovlen;
    message.msg_control = &control;
    message.msg_controllen = sizeof(control);
    const ssize_t received = recvmsg_safe(transport_fd, &message, flags | MSG_CMSG_CLOEXEC);
    if (received < 0)
        return received;

    OwnedBlock<int> fds;
    size_t n_fds = 0;
    for (struct cmsghdr *part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
        if (part->cmsg_level != SOL_SOCKET || part->cmsg_type != SCM_RIGHTS)
            continue;
        // Takes the header off the length: 28 - 16 leaves 12 bytes, thus 3 descriptors. Several
        // such parts are joined into one array.
        const size_t n = (part->cmsg_len - CMSG_LEN(0)) / sizeof(int);
        if (!greedy_realloc_append(*InOut(fds), n_fds, reinterpret_cast<int *>(CMSG_DATA(part)), n)) {
            // The message still lists all descriptors, those already copied too, so this closes
            // each of them; fds frees only the array of numbers.
            cmsg_close_all(&message);
            return -ENOMEM;
        }
    }
    if (n_fds == 0 && received == 0)
        return -EIO;
    *ret_fds = n_fds > 0 ? fds.release() : nullptr;
    *ret_n_fds = n_fds;
    return received;
}

int receive_many_fds(int transport_fd, int **ret_fds, size_t *ret_n_fds, int flags) {
    const ssize_t r = receive_many_fds_iov(transport_fd, nullptr, 0, ret_fds, ret_n_fds, flags);
    return r < 0 ? static_cast<int>(r) : 0;
}

static int connect_short_path(int fd, const char *path) {
    struct sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    const size_t length = strlen(path);
    // An empty path would leave a leading NUL, which Linux takes as an abstract or unnamed address
    // and not as a file. The upper bound keeps room for the final NUL, which the size below
    // counts.
    check(length > 0 && length < sizeof(address.sun_path));
    memcpy(address.sun_path, path, length);
    const size_t size = offsetof(struct sockaddr_un, sun_path) + length + 1;
    return connect(fd, reinterpret_cast<struct sockaddr *>(&address), static_cast<socklen_t>(size)) < 0
               ? -errno
               : 0;
}

int connect_unix_inode(int fd, int inode_fd) {
    check(fd >= 0 && inode_fd >= 0);
    return connect_short_path(fd, ProcFdPath(inode_fd));
}

// A null path means that dir_fd is itself the socket's inode. Short paths from the current
// directory are connected directly, the others through a descriptor.
int connect_unix_path(int fd, int dir_fd, const char *path) {
    check(fd >= 0 && (dir_fd >= 0 || dir_fd == AT_FDCWD));
    if (!path)
        return connect_unix_inode(fd, dir_fd);
    if (!*path)
        return -EINVAL;
    if (dir_fd == AT_FDCWD && strlen(path) < sizeof(sockaddr_un::sun_path))
        return connect_short_path(fd, path);
    // sun_path can't hold a long path or one relative to a directory descriptor, so the inode is
    // opened first and reached through its short ProcFdPath. O_PATH is needed because an ordinary
    // open of a socket file fails.
    const OwnedFd inode(openat(dir_fd, path, O_PATH | O_CLOEXEC));
    return inode ? connect_unix_inode(fd, inode.get()) : -errno;
}

// Bytes above 127 fail whether char is signed or not: they are either negative or too large. A '%'
// would be read as a template by the kernel, as in "eth%d".
bool ifname_valid_char(char c) { return c > ' ' && c < 127 && c != ':' && c != '/' && c != '%'; }

bool ifname_valid_full(const char *name, IfnameValidFlags flags) {
    check((flags & ~_IFNAME_VALID_ALL) == 0);
    constexpr size_t alternative_size = 128;
    if (is_empty(name))
        return false;
    // Numbers are settled before the other checks: a valid index such as "12" passes only if the
    // flag allows it.
    if (parse_ifindex(name) >= 0)
        return flags & IFNAME_VALID_NUMERIC;
    if (strlen(name) >= (flags & IFNAME_VALID_ALTERNATIVE ? alternative_size : IF_NAMESIZE))
        return false;
    if (dot_or_dot_dot(name))
        return false;
    // The kernel has folders of these names among those of the interfaces.
    if (!(flags & IFNAME_VALID_SPECIAL) && streq_any(name, "all", "default"))
        return false;
    for (const char *c = name; *c; c++)
        if (!ifname_valid_char(*c))
            return false;
    // Digits that parse_ifindex refused still get here, and are turned down lest a name be
    // mistaken for an index.
    return !only_characters(name, DIGITS);
}

// Looser than the check for interface names: spaces and ':' are allowed, so "eth0:1" passes. At
// most 15 characters fit beside the NUL.
bool address_label_valid(const char *label) {
    if (is_empty(label) || strlen(label) >= IF_NAMESIZE)
        return false;
    for (const char *c = label; *c; c++)
        if (*c < ' ' || *c >= 127)
            return false;
    return true;
}

bool socket_ipv6_is_supported(void) {
    static int supported = -1;
    if (supported >= 0)
        return supported;
    if (access("/proc/net/if_inet6", F_OK) < 0) {
        // Only a clear answer is stored. After another error the result is false for this call
        // alone, and the next call looks again.
        if (errno != ENOENT) {
            log_debug_errno(errno, "Unexpected error when checking whether /proc/net/if_inet6 exists: %m");
            return false;
        }
        supported = false;
    } else
        supported = true;
    return supported;
}
