#include "libcorvane/cv-daemon/socket-activation.h"

#include "basic/files/file-identity.h"
#include "basic/io/descriptor.h"
#include "basic/net/socket-address.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "basic/time/time-units.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>
#include <mqueue.h>
#include <netinet/in.h>
#include <sys/un.h>
#include <unistd.h>

static void forget(const char *variable) { check(unsetenv(variable) == 0); }

static void unsetenv_all(int unset_environment) {
    if (!unset_environment)
        return;
    forget("LISTEN_PID");
    forget("LISTEN_FDS");
    forget("LISTEN_FDNAMES");
}

static int count_passed_fds() {
    const char *value = getenv("LISTEN_PID");
    if (!value)
        return 0;
    pid_t pid;
    TRY(parse_pid(value, &pid));
    if (pid != getpid_cached()) // they are another process's, which our ancestor didn't become
        return 0;
    value = getenv("LISTEN_FDS");
    if (!value)
        return 0;
    int count;
    TRY(safe_atoi(value, &count));
    if (count <= 0 || count > INT_MAX - CV_LISTEN_FDS_START)
        return -EINVAL;
    for (int fd = CV_LISTEN_FDS_START; fd < CV_LISTEN_FDS_START + count; fd++)
        TRY(fd_cloexec(fd, true));
    return count;
}

int cv_listen_fds(int unset_environment) {
    const int r = count_passed_fds();
    unsetenv_all(unset_environment);
    return r;
}

int cv_listen_fds_with_names(int unset_environment, char ***ret_names) {
    if (!ret_names)
        return cv_listen_fds(unset_environment);
    OnExit clean([&] { unsetenv_all(unset_environment); });

    OwnedStrings names;
    const char *list = getenv("LISTEN_FDNAMES");
    constexpr ExtractFlags as_written = EXTRACT_DONT_COALESCE_SEPARATORS | EXTRACT_RETAIN_ESCAPE;
    const int n_names = list ? TRY(strv_split(Out(names), list, ":", as_written)) : 0;
    const int count = TRY(count_passed_fds());
    if (count == 0)
        return 0;
    if (!list)
        TRY(strv_extend_n(InOut(names), "unknown", static_cast<size_t>(count)));
    else if (n_names != count)
        return -EINVAL;
    *ret_names = names.release();
    return count;
}

// Whether a path leads to the same file; 0 when it leads nowhere.
template <typename Same> static int path_leads_to(const char *path, const struct stat &status, Same same) {
    struct stat other;
    if (stat(path, &other) < 0)
        return errno == ENOENT || errno == ENOTDIR ? 0 : -errno;
    return same(status, other);
}

int cv_is_fifo(int fd, const char *path) {
    check_return(fd >= 0, -EBADF);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISFIFO(status.st_mode))
        return 0;
    return !path ? 1 : path_leads_to(path, status, [](const auto &a, const auto &b) {
        return stat_inode_same(&a, &b);
    });
}

int cv_is_special(int fd, const char *path) {
    check_return(fd >= 0, -EBADF);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISREG(status.st_mode) && !S_ISCHR(status.st_mode))
        return 0;
    return !path ? 1 : path_leads_to(path, status, [](const auto &a, const auto &b) {
        return S_ISREG(a.st_mode) ? stat_inode_same(&a, &b) : S_ISCHR(b.st_mode) && a.st_rdev == b.st_rdev;
    });
}

static int read_option(int fd, int option, int *ret) {
    socklen_t length = sizeof(*ret);
    if (getsockopt(fd, SOL_SOCKET, option, ret, &length) < 0)
        return -errno;
    return length == sizeof(*ret) ? 0 : -EINVAL;
}

static int is_socket_internal(int fd, int type, int listening) {
    check_return(fd >= 0, -EBADF);
    check_return(type >= 0, -EINVAL);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISSOCK(status.st_mode))
        return 0;
    int value;
    if (type != 0) {
        TRY(read_option(fd, SO_TYPE, &value));
        if (value != type)
            return 0;
    }
    if (listening < 0)
        return 1;
    TRY(read_option(fd, SO_ACCEPTCONN, &value));
    return !value == !listening;
}

static int own_address(int fd, sockaddr_union *ret, socklen_t *ret_length) {
    *ret = {};
    *ret_length = sizeof(*ret);
    if (getsockname(fd, &ret->sa, ret_length) < 0)
        return -errno;
    return *ret_length < sizeof(sa_family_t) ? -EINVAL : 0;
}

int cv_is_socket(int fd, int family, int type, int listening) {
    check_return(fd >= 0, -EBADF);
    check_return(family >= 0, -EINVAL);
    const int r = is_socket_internal(fd, type, listening);
    if (r <= 0 || family == 0)
        return r;
    sockaddr_union address;
    socklen_t length;
    TRY(own_address(fd, &address, &length));
    return address.sa.sa_family == family;
}

int cv_is_socket_inet(int fd, int family, int type, int listening, uint16_t port) {
    check_return(fd >= 0, -EBADF);
    check_return(family == 0 || family == AF_INET || family == AF_INET6, -EINVAL);
    const int r = is_socket_internal(fd, type, listening);
    if (r <= 0)
        return r;
    sockaddr_union address;
    socklen_t length;
    TRY(own_address(fd, &address, &length));
    const int own_family = address.sa.sa_family;
    if ((own_family != AF_INET && own_family != AF_INET6) || (family != 0 && family != own_family))
        return 0;
    if (port == 0)
        return 1;
    unsigned own_port;
    TRY(sockaddr_port(&address.sa, &own_port));
    return own_port == port;
}

// A part of the wanted address that isn't given matches any.
static bool matches(auto wanted, auto own) { return wanted == 0 || wanted == own; }

int cv_is_socket_sockaddr(int fd, int type, const struct sockaddr *address, unsigned length, int listening) {
    check_return(fd >= 0, -EBADF);
    check_return(address, -EINVAL);
    check_return(length >= sizeof(sa_family_t), -ENOBUFS);
    check_return(address->sa_family == AF_INET || address->sa_family == AF_INET6, -EPFNOSUPPORT);
    const int r = is_socket_internal(fd, type, listening);
    if (r <= 0)
        return r;
    sockaddr_union own;
    socklen_t own_length;
    TRY(own_address(fd, &own, &own_length));
    if (own.sa.sa_family != address->sa_family)
        return 0;

    if (address->sa_family == AF_INET) {
        if (length < sizeof(struct sockaddr_in) || own_length < sizeof(struct sockaddr_in))
            return -EINVAL;
        const auto *wanted = reinterpret_cast<const struct sockaddr_in *>(address);
        return matches(wanted->sin_port, own.in.sin_port) &&
               wanted->sin_addr.s_addr == own.in.sin_addr.s_addr;
    }
    if (length < sizeof(struct sockaddr_in6) || own_length < sizeof(struct sockaddr_in6))
        return -EINVAL;
    const auto *wanted = reinterpret_cast<const struct sockaddr_in6 *>(address);
    return matches(wanted->sin6_port, own.in6.sin6_port) &&
           matches(wanted->sin6_flowinfo, own.in6.sin6_flowinfo) &&
           matches(wanted->sin6_scope_id, own.in6.sin6_scope_id) &&
           memcmp(&wanted->sin6_addr, &own.in6.sin6_addr, sizeof(wanted->sin6_addr)) == 0;
}

int cv_is_socket_unix(int fd, int type, int listening, const char *path, size_t length) {
    check_return(fd >= 0, -EBADF);
    const int r = is_socket_internal(fd, type, listening);
    if (r <= 0)
        return r;
    sockaddr_union own;
    socklen_t own_length;
    TRY(own_address(fd, &own, &own_length));
    if (own.sa.sa_family != AF_UNIX)
        return 0;
    if (!path)
        return 1;

    constexpr size_t head = offsetof(struct sockaddr_un, sun_path);
    if (length == 0)
        length = strlen(path);
    if (length == 0)
        return own_length == head;
    if (length > sizeof(own.un.sun_path) || memcmp(own.un.sun_path, path, length) != 0)
        return 0;
    if (path[0] == '\0') // abstract names end without a NUL
        return own_length == head + length;
    return own_length >= head + length + 1 && own.un.sun_path[length] == '\0';
}

int cv_is_mq(int fd, const char *path) {
    check_return(fcntl(fd, F_GETFD) >= 0, -errno);
    check_return(!path || path_is_absolute(path), -EINVAL);
    struct mq_attr attributes;
    if (mq_getattr(fd, &attributes) < 0)
        return errno == EBADF ? 0 : -errno;
    if (!path)
        return 1;
    struct stat own, named;
    if (fstat(fd, &own) < 0)
        return -errno;
    if (stat(TRY_NEW(path_join("/dev/mqueue", path)).get(), &named) < 0)
        return -errno;
    return stat_inode_same(&own, &named);
}

int cv_booted(void) {
    if (faccessat(AT_FDCWD, "/run/corvane/system/", F_OK, AT_SYMLINK_NOFOLLOW) >= 0)
        return 1;
    return errno == ENOENT ? 0 : -errno;
}

static int read_watchdog(uint64_t *ret_usec) {
    const char *value = getenv("WATCHDOG_USEC"), *owner = getenv("WATCHDOG_PID");
    if (!value)
        return 0;
    uint64_t usec;
    TRY(safe_atollu(value, &usec));
    if (usec == 0 || usec == USEC_INFINITY)
        return -EINVAL;
    if (owner) {
        pid_t pid;
        TRY(parse_pid(owner, &pid));
        if (pid != getpid_cached())
            return 0;
    }
    if (ret_usec)
        *ret_usec = usec;
    return 1;
}

int cv_watchdog_enabled(int unset_environment, uint64_t *ret_usec) {
    const int r = read_watchdog(ret_usec);
    if (unset_environment) {
        forget("WATCHDOG_USEC");
        forget("WATCHDOG_PID");
    }
    return r;
}
