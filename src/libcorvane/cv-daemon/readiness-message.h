#pragma once
// Tells the service manager how this service is doing, and leaves descriptors in its care.
// Without a manager that listens, every call does nothing and returns 0; 1 when the message was sent.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

CV_API_BEGIN
int cv_notify(int unset_environment, const char *state);
int cv_notifyf(int unset_environment, const char *format, ...) __attribute__((format(printf, 2, 3)));
// On behalf of another process; 0 stands for the caller.
int cv_pid_notify(pid_t pid, int unset_environment, const char *state);
int cv_pid_notifyf(pid_t pid, int unset_environment, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int cv_pid_notify_with_fds(pid_t pid, int unset_environment, const char *state, const int *fds,
                           unsigned n_fds);
int cv_pid_notifyf_with_fds(pid_t pid, int unset_environment, const int *fds, size_t n_fds,
                            const char *format, ...) __attribute__((format(printf, 5, 6)));

// Returns when the manager has handled all earlier messages, or -ETIMEDOUT.
int cv_notify_barrier(int unset_environment, uint64_t timeout);
int cv_pid_notify_barrier(pid_t pid, int unset_environment, uint64_t timeout);

// The manager keeps a descriptor under a name over restarts of the service, until it is removed.
int notify_push_fd(int fd, const char *name);
int notify_push_fdf(int fd, const char *format, ...) __attribute__((format(printf, 2, 3)));
int notify_remove_fd_warn(const char *name);
int notify_remove_fd_warnf(const char *format, ...) __attribute__((format(printf, 1, 2)));
int close_and_notify_warn(int fd, const char *name);
CV_API_END
