/*
 * Repeats read and write until a count is reached, the input ends or an error stays, and waits
 * with ppoll where a descriptor has nothing to give or take yet. Waits go through
 * fd_wait_for_event to ppoll_usec, which turns the outcome into a negative errno, 0 for time over,
 * or the events that came. sparse_write stands apart: it seeks over zeros and doesn't retry.
 * Failures are returned as negative errno values, so callers needn't look at errno.
 */
#include "basic/io/transfer-loops.h"

#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>
#include <poll.h>
#include <string.h>
#include <unistd.h>

ssize_t loop_read(int fd, void *buffer, size_t n, bool do_poll) {
    check(fd >= 0 && buffer);
    // The count comes back signed, so a larger request could not be told from an error.
    if (n > SSIZE_MAX)
        return -EINVAL;
    char *position = static_cast<char *>(buffer);
    size_t total = 0;
    while (total < n) {
        const ssize_t got = read(fd, position + total, n - total);
        if (got == 0)
            break;
        if (got > 0) {
            total += static_cast<size_t>(got);
            continue;
        }
        if (errno == EINTR)
            continue;
        // Data wins over the error that follows it: 100 bytes and then EIO give 100. Without
        // do_poll, EAGAIN is treated the same way and shows as -EAGAIN just when nothing was read.
        if (errno != EAGAIN || !do_poll)
            return total > 0 ? static_cast<ssize_t>(total) : -errno;
        // Failures show up in the next read.
        (void) fd_wait_for_event(fd, POLLIN, USEC_INFINITY);
    }
    return static_cast<ssize_t>(total);
}

int loop_read_exact(int fd, void *buffer, size_t n, bool do_poll) {
    const ssize_t got = loop_read(fd, buffer, n, do_poll);
    if (got < 0)
        return static_cast<int>(got);
    return static_cast<size_t>(got) == n ? 0 : -EIO;
}

// Waits until a full pipe or socket takes more, up to the deadline.
static int wait_until_writable(int fd, usec_t timeout, usec_t deadline) {
    if (timeout == 0)
        return -EAGAIN;
    if (timeout == USEC_INFINITY) {
        (void) fd_wait_for_event(fd, POLLOUT, USEC_INFINITY);
        return 0;
    }
    const usec_t time = now(CLOCK_MONOTONIC);
    if (time >= deadline)
        return -ETIME;
    const int r = fd_wait_for_event(fd, POLLOUT, deadline - time);
    // 0 means "try the write again", not "there is room". An interrupted wait may end this way
    // because the deadline is absolute: the next wait gets what is left of it.
    if (r == -EAGAIN || r == -EINTR)
        return 0;
    return r == 0 ? -ETIME : r;
}

int loop_write_full(int fd, const void *buffer, size_t n, usec_t timeout) {
    check(fd >= 0 && (buffer || n == 0));
    const char *position = n == 0 ? "" : static_cast<const char *>(buffer);
    // This test has to come before the range check, which would refuse SIZE_MAX.
    if (n == SIZE_MAX)
        n = strlen(position);
    else if (n > SSIZE_MAX)
        return -EINVAL;
    const bool has_deadline = timeout != 0 && timeout != USEC_INFINITY;
    // Fixed once for the whole transfer, so that a reader that takes a few bytes now and then
    // can't stretch the timeout.
    const usec_t deadline = has_deadline ? usec_add(now(CLOCK_MONOTONIC), timeout) : USEC_INFINITY;

    // Nothing to write is written, too: it tells whether the descriptor takes data.
    for (;;) {
        const ssize_t done = write(fd, position, n);
        if (done < 0) {
            if (errno == EINTR)
                continue;
            if (errno != EAGAIN)
                return -errno;
            TRY(wait_until_writable(fd, timeout, deadline));
            continue;
        }
        // Without this, a descriptor that takes nothing would keep the loop spinning.
        if (done == 0 && n > 0)
            return -EIO;
        position += done;
        n -= static_cast<size_t>(done);
        if (n == 0)
            return 0;
    }
}

// A short write is -EIO and isn't continued; the offset is then somewhere inside the piece.
static int write_piece(int fd, const char *from, const char *to) {
    if (from == to)
        return 0;
    const ssize_t done = write(fd, from, static_cast<size_t>(to - from));
    return done < 0 ? -errno : done == to - from ? 0 : -EIO;
}

// With run_length 4, "ab", six zeros and "cd" become a write of 2, a seek of 6 and a write of 2,
// and the result is 10. Zeros at the very end just move the offset, which by itself doesn't
// lengthen the file.
ssize_t sparse_write(int fd, const void *buffer, size_t n, size_t run_length) {
    check(fd >= 0 && (buffer || n == 0));
    const char *const start = static_cast<const char *>(buffer), *const end = start + n;
    const char *pending = start;
    for (const char *q = start; q < end;) {
        const char *run = static_cast<const char *>(memchr(q, 0, static_cast<size_t>(end - q)));
        if (!run)
            break;
        q = run;
        while (q < end && *q == 0)
            q++;
        // Short runs stay data, but for those at the edges: they may continue in the pieces before and after.
        if (static_cast<size_t>(q - run) <= run_length && run != start && q != end)
            continue;
        // From pending to run lies data not yet written, with the short runs that were passed
        // over. It must go out before the seek, as both move the same offset.
        TRY(write_piece(fd, pending, run));
        if (lseek(fd, q - run, SEEK_CUR) < 0)
            return -errno;
        pending = q;
    }
    TRY(write_piece(fd, pending, end));
    return static_cast<ssize_t>(n);
}

int ppoll_usec(struct pollfd *fds, size_t n, usec_t timeout) {
    check(fds || n == 0);
    if (n == 0)
        return 0;
    struct timespec ts;
    const int ready =
        ppoll(fds, n, timeout == USEC_INFINITY ? nullptr : timespec_store(&ts, timeout), nullptr);
    if (ready < 0)
        return -errno;
    // ppoll counts an invalid descriptor as an entry with events, not as a failure, so the entries
    // are searched for it. The search ends once as many entries with events were seen as ppoll
    // reported.
    for (size_t i = 0, seen = 0; i < n && seen < static_cast<size_t>(ready); i++) {
        if (fds[i].revents & POLLNVAL)
            return -EBADF;
        seen += fds[i].revents != 0;
    }
    return ready;
}

int fd_wait_for_event(int fd, int events, usec_t timeout) {
    struct pollfd entry = {.fd = fd, .events = static_cast<short>(events), .revents = 0};
    return TRY(ppoll_usec(&entry, 1, timeout)) == 0 ? 0 : entry.revents;
}

// POLLHUP is reported without being asked for. Unread data may still be in the pipe when the
// result is 1.
int pipe_eof(int fd) { return (TRY(fd_wait_for_event(fd, POLLIN, 0)) & POLLHUP) != 0; }

int flush_fd(int fd) {
    int total = 0;
    for (;;) {
        // Asking before each read keeps a blocking descriptor from hanging here once it is empty.
        const int ready = fd_wait_for_event(fd, POLLIN, 0);
        if (ready == -EINTR)
            continue;
        if (ready <= 0)
            return ready < 0 ? ready : total;
        char thrown_away[2048];
        const ssize_t got = read(fd, thrown_away, sizeof(thrown_away));
        if (got < 0) {
            if (errno == EINTR)
                continue;
            // Another reader may have taken the data between the poll and the read.
            return errno == EAGAIN ? total : -errno;
        }
        if (got == 0)
            return total;
        // The count stays at INT_MAX from here on, while the draining continues.
        if (__builtin_add_overflow(total, static_cast<int>(got), &total))
            total = INT_MAX;
    }
}
