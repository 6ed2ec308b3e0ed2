/*
 * Lets two processes count barriers against each other through two event descriptors, while a pipe
 * without data shows by its closing that one of them is gone. After barrier_create and the fork,
 * each side takes its role once, then writes to its own descriptor and reads the other's. Both
 * directions meet in count, which a write raises and a read lowers, so waiting means polling until
 * it has dropped to a target. Once a side gives up, count holds a marker instead and placed
 * barriers no longer change it.
 */
#include "shared/process/process-barrier.h"

#include "basic/io/descriptor.h"
#include "fundamental/check.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

// What an event descriptor carries when its side gives up. Placed barriers add up to far less.
constexpr uint64_t BARRIER_ABORT_VALUE = INT64_MAX;

static bool i_aborted(const Barrier *barrier) {
    return barrier->count == BARRIER_BOTH_ABORTED || barrier->count == BARRIER_SELF_ABORTED;
}

static bool they_aborted(const Barrier *barrier) {
    return barrier->count == BARRIER_BOTH_ABORTED || barrier->count == BARRIER_PEER_ABORTED;
}

int barrier_create(Barrier *barrier) {
    check(barrier);
    *barrier = {};
    barrier->me = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (barrier->me >= 0)
        barrier->other = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (barrier->other >= 0 && pipe2(barrier->pipe, O_CLOEXEC | O_NONBLOCK) >= 0)
        return 0;
    // Saved before barrier_destroy, whose closing may change errno.
    const int r = -errno;
    barrier_destroy(barrier);
    return r;
}

void barrier_destroy(Barrier *barrier) {
    if (!barrier)
        return;
    safe_close(barrier->me);
    safe_close(barrier->other);
    safe_close_pair(barrier->pipe);
    *barrier = {};
}

void barrier_set_role(Barrier *barrier, BarrierRole role) {
    check(barrier);
    check(role == BARRIER_PARENT || role == BARRIER_CHILD);
    check(barrier->pipe[0] >= 0 && barrier->pipe[1] >= 0);
    // Each side keeps a single pipe end: a process that held both would keep the pipe open itself
    // and never see it close. The child also swaps the descriptors, so that its own is the one the
    // parent reads.
    if (role == BARRIER_PARENT) {
        barrier->pipe[1] = safe_close(barrier->pipe[1]);
        return;
    }
    barrier->pipe[0] = safe_close(barrier->pipe[0]);
    const int me = barrier->me;
    barrier->me = barrier->other;
    barrier->other = me;
}

// The other side sees the pipe close and takes this one for gone.
static void fail(Barrier *barrier) {
    safe_close_pair(barrier->pipe);
    barrier->count = BARRIER_BOTH_ABORTED;
}

static bool barrier_write(Barrier *barrier, uint64_t value) {
    if (i_aborted(barrier))
        return false;
    ssize_t n;
    do
        n = write(barrier->me, &value, sizeof value);
    while (n < 0 && (errno == EAGAIN || errno == EINTR));
    if (n != sizeof value) {
        fail(barrier);
        return false;
    }
    if (value == BARRIER_ABORT_VALUE)
        barrier->count = they_aborted(barrier) ? BARRIER_BOTH_ABORTED : BARRIER_SELF_ABORTED;
    else if (!barrier_is_aborted(barrier))
        barrier->count++;
    return true;
}

static void barrier_wait(Barrier *barrier, int64_t target) {
    if (they_aborted(barrier))
        return;
    while (barrier->count > target) {
        // The parent polls the read end, which hangs up; the child polls the write end, where poll
        // reports a missing reader as POLLERR without being asked.
        pollfd fds[] = {{barrier->pipe[0] >= 0 ? barrier->pipe[0] : barrier->pipe[1], POLLHUP, 0},
                        {barrier->other, POLLIN, 0}};
        if (poll(fds, 2, -1) < 0) {
            if (errno == EINTR)
                continue;
            return fail(barrier);
        }

        uint64_t placed = 0;
        // Barriers that come together with the end of the other side still count.
        if (fds[1].revents) {
            // A read takes the whole sum and resets it: with count 1, target 0 and three barriers
            // placed, count becomes -2 and the next syncs pass at once.
            const ssize_t n = read(barrier->other, &placed, sizeof placed);
            if (n < 0 && (errno == EAGAIN || errno == EINTR))
                continue;
            if (n != sizeof placed)
                return fail(barrier);
        } else if (fds[0].revents & (POLLHUP | POLLERR | POLLNVAL))
            placed = BARRIER_ABORT_VALUE;
        else
            continue;

        // An abortion adds to unread barriers, so two of them before it read as INT64_MAX + 2.
        if (placed >= BARRIER_ABORT_VALUE) {
            barrier->count = i_aborted(barrier) ? BARRIER_BOTH_ABORTED : BARRIER_PEER_ABORTED;
            return;
        }
        if (!barrier_is_aborted(barrier))
            barrier->count -= static_cast<int64_t>(placed);
    }
}

bool barrier_place(Barrier *barrier) {
    check(barrier);
    return !barrier_is_aborted(barrier) && barrier_write(barrier, 1);
}

bool barrier_abort(Barrier *barrier) {
    check(barrier);
    (void) barrier_write(barrier, BARRIER_ABORT_VALUE);
    return barrier->count == BARRIER_SELF_ABORTED;
}

static bool wait_until(Barrier *barrier, int64_t target) {
    if (barrier_is_aborted(barrier))
        return false;
    barrier_wait(barrier, target);
    return !barrier_is_aborted(barrier);
}

bool barrier_wait_next(Barrier *barrier) {
    check(barrier);
    return wait_until(barrier, barrier->count - 1);
}

bool barrier_sync_next(Barrier *barrier) {
    check(barrier);
    // Ahead by 3, this waits for count to reach 2; at 0 or behind, the target 0 is already met.
    return wait_until(barrier, barrier->count > 1 ? barrier->count - 1 : 0);
}

bool barrier_sync(Barrier *barrier) {
    check(barrier);
    return wait_until(barrier, 0);
}

bool barrier_wait_abortion(Barrier *barrier) {
    check(barrier);
    barrier_wait(barrier, INT64_MIN); // no count gets there
    return barrier->count == BARRIER_PEER_ABORTED;
}
