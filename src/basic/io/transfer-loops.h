#pragma once
// Whole transfers over descriptors: reading and writing go on after short and interrupted calls,
// and wait for descriptors that don't block.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

struct pollfd;

CV_API_BEGIN
// The bytes read: fewer than asked for at the end of the file, or when an error follows some data.
ssize_t loop_read(int fd, void *buffer, size_t n, bool do_poll);
// 0 for exactly n bytes, -EIO for fewer.
int loop_read_exact(int fd, void *buffer, size_t n, bool do_poll);
// SIZE_MAX writes a whole string. Timeout 0 doesn't wait (-EAGAIN), others end in -ETIME.
int loop_write_full(int fd, const void *buffer, size_t n, usec_t timeout);
// Writes at the current offset and leaves holes for runs of more than run_length zero bytes.
ssize_t sparse_write(int fd, const void *buffer, size_t n, size_t run_length);

// The number of entries with events, 0 when the time is over.
int ppoll_usec(struct pollfd *fds, size_t n, usec_t timeout);
// The events that came, 0 when the time is over.
int fd_wait_for_event(int fd, int events, usec_t timeout);
// 1 when the other end is closed.
int pipe_eof(int fd);
// Throws away what can be read without waiting; the result is the number of bytes.
int flush_fd(int fd);
CV_API_END

inline int loop_write(int fd, const void *buffer, size_t n) { return loop_write_full(fd, buffer, n, 0); }
