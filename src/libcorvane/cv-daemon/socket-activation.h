#pragma once
// What the service manager handed to this process: descriptors that were opened for it, and a watchdog's
// time.
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/socket.h>

constexpr int CV_LISTEN_FDS_START = 3; // passed descriptors have the numbers from here on

CV_API_BEGIN
// How many descriptors were passed to this process.
int cv_listen_fds(int unset_environment);
int cv_listen_fds_with_names(int unset_environment, char ***ret_names);

// Whether a passed descriptor is what the service expects: 1 or 0. NULL, 0 and for listening -1 accept any.
int cv_is_fifo(int fd, const char *path);
int cv_is_special(int fd, const char *path);
int cv_is_socket(int fd, int family, int type, int listening);
int cv_is_socket_inet(int fd, int family, int type, int listening, uint16_t port);
int cv_is_socket_sockaddr(int fd, int type, const struct sockaddr *address, unsigned length, int listening);
int cv_is_socket_unix(int fd, int type, int listening, const char *path, size_t length);
int cv_is_mq(int fd, const char *path);

// 1 when this init system booted the machine.
int cv_booted(void);
// 1 with the time within which the manager wants to hear from this process.
int cv_watchdog_enabled(int unset_environment, uint64_t *ret_usec);
CV_API_END
