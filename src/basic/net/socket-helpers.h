#pragma once
// Sockets: options, peers, descriptors that travel in messages, connecting, and names of network interfaces.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <sys/socket.h>
#include <sys/types.h>
#include <sys/uio.h>

enum IfnameValidFlags : unsigned {
    IFNAME_VALID_ALTERNATIVE = 1u << 0, // the longer alternative names, too
    IFNAME_VALID_NUMERIC = 1u << 1,     // an interface index
    IFNAME_VALID_SPECIAL = 1u << 2,     // "all" and "default"
    _IFNAME_VALID_ALL = IFNAME_VALID_ALTERNATIVE | IFNAME_VALID_NUMERIC | IFNAME_VALID_SPECIAL,
};
CV_FLAGS(IfnameValidFlags);

constexpr size_t SCM_RIGHTS_MAX = 253; // descriptors in one message

CV_API_BEGIN
// 1 when the size changed. With increase set, a larger buffer stays.
int fd_set_sndbuf(int fd, size_t size, bool increase);
int fd_set_rcvbuf(int fd, size_t size, bool increase);
int socket_get_family(int fd);
int socket_set_option(int fd, int family, int ipv4_option, int ipv6_option, int value);
int socket_set_recvpktinfo(int fd, int family, bool on);
int socket_set_unicast_if(int fd, int family, int ifindex);
int socket_get_mtu(int fd, int family, size_t *ret);
int socket_bind_to_ifname(int fd, const char *ifname);
int socket_bind_to_ifindex(int fd, int ifindex);
// A new socket for questions about network interfaces.
int socket_ioctl_fd(void);

ssize_t next_datagram_size_fd(int fd);
// Accepts and closes what waits at a listening socket.
int flush_accept(int fd);

int getpeercred(int fd, struct ucred *ret);
int getpeersec(int fd, char **ret);
int getpeergroups(int fd, gid_t **ret);

ssize_t send_many_fds_iov_sa(int transport_fd, int *fds, size_t n_fds, const struct iovec *iov, size_t iovlen,
                             const struct sockaddr *address, socklen_t length, int flags);
ssize_t send_one_fd_iov_sa(int transport_fd, int fd, const struct iovec *iov, size_t iovlen,
                           const struct sockaddr *address, socklen_t length, int flags);
ssize_t send_one_fd_sa(int transport_fd, int fd, const struct sockaddr *address, socklen_t length, int flags);
// The bytes received; the descriptor is -EBADF when only data came.
ssize_t receive_one_fd_iov(int transport_fd, struct iovec *iov, size_t iovlen, int flags, int *ret_fd);
int receive_one_fd(int transport_fd, int flags);
ssize_t receive_many_fds_iov(int transport_fd, struct iovec *iov, size_t iovlen, int **ret_fds,
                             size_t *ret_n_fds, int flags);
int receive_many_fds(int transport_fd, int **ret_fds, size_t *ret_n_fds, int flags);
// -EXFULL when descriptors got lost on the way; those that came are closed.
ssize_t recvmsg_safe(int fd, struct msghdr *message, int flags);
struct cmsghdr *cmsg_find(struct msghdr *message, int level, int type, socklen_t length);
void *cmsg_find_and_copy_data(struct msghdr *message, int level, int type, void *buffer, size_t size);

// Connects to a socket file of any path length, or to the one that a descriptor refers to.
int connect_unix_path(int fd, int dir_fd, const char *path);
int connect_unix_inode(int fd, int inode_fd);

bool ifname_valid_char(char c);
bool ifname_valid_full(const char *name, IfnameValidFlags flags);
bool address_label_valid(const char *label);
bool socket_ipv6_is_supported(void);
CV_API_END

inline bool ifname_valid(const char *name) { return ifname_valid_full(name, IfnameValidFlags{}); }
inline int send_one_fd(int transport_fd, int fd, int flags) {
    return static_cast<int>(send_one_fd_iov_sa(transport_fd, fd, nullptr, 0, nullptr, 0, flags));
}
