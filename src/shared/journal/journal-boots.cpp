/*
 * Finds the boots in a journal and limits a reader to one of them, by matches on _BOOT_ID.
 * BootWalk takes the next entry of a boot it hasn't met, sets a match to find both ends of that
 * boot, and drops the match while the reader is at the far end. So the search goes on behind the
 * boot without a look at the entries in between. Position and matches belong to the reader that
 * all steps share, which is why the order of seeking, stepping and flushing matters. The boot of a
 * container is read by a child process in its namespaces.
 */
#include "shared/journal/journal-boots.h"

#include "basic/collections/hash-containers.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-facts.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"

#include <stdio.h>
#include <sys/socket.h>
#include <unistd.h>

// Without the terminator, which neither the file nor the message of the child carries.
constexpr size_t UUID_LENGTH = CV_ID128_UUID_STRING_MAX - 1;

int add_match_boot_id(cv_journal *j, cv_id128_t id) {
    check(j && !cv_id128_is_null(id));
    char match[sizeof "_BOOT_ID=" + CV_ID128_STRING_MAX];
    (void) snprintf(match, sizeof match, "_BOOT_ID=%s", id128_text(id).text);
    return cv_journal_add_match(j, match, 0);
}

// Runs inside of the container, whose /proc may hold anything.
[[noreturn]] static void send_boot_id(int to) {
    char text[UUID_LENGTH];
    // O_NONBLOCK keeps the open from hanging on a FIFO in that place, and O_NOCTTY keeps a
    // terminal there from becoming the controlling one.
    const OwnedFd fd(open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
    // Only the length is tested here; the parent parses the text. MSG_NOSIGNAL turns a closed
    // other end into an error in place of SIGPIPE.
    if (!fd || loop_read_exact(fd.get(), text, sizeof text, false) < 0 ||
        send(to, text, sizeof text, MSG_NOSIGNAL) != sizeof text)
        _exit(EXIT_FAILURE);
    // Unlike exit(), this runs no exit handlers and flushes no stdio buffers that were copied from
    // the parent.
    _exit(EXIT_SUCCESS);
}

static int get_boot_id_of_container(const char *machine, cv_id128_t *ret) {
    pid_t leader, child;
    TRY(container_get_leader(machine, &leader));
    OwnedFd pid_space, mount_space, root;
    TRY(namespace_open(leader, Out(pid_space), Out(mount_space), nullptr, nullptr, Out(root)));
    OwnedFdPair ends;
    // Datagrams keep their limits, so one recv() gets the message whole and its size can be
    // tested.
    if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, ends.fds) < 0)
        return -errno;
    // 0 means that this is the child. send_boot_id() doesn't return, so the child never reaches
    // the code behind the block.
    if (TRY(namespace_fork("(cv-bootidns)", "(cv-bootid)", nullptr, 0,
                           FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGKILL, pid_space.get(), mount_space.get(),
                           -EBADF, -EBADF, root.get(), &child)) == 0) {
        ends.close(0);
        send_boot_id(ends[1]);
    }
    ends.close(1);
    // Once the child has ended with success its message is in the queue, so the recv() below needs
    // no waiting.
    if (TRY(wait_for_terminate_and_check("(cv-bootidns)", child, WaitFlags{})) != EXIT_SUCCESS)
        return -EIO;
    // The extra byte makes a message that is too long show up as a wrong size, and later takes the
    // terminator.
    char text[UUID_LENGTH + 1];
    const ssize_t size = recv(ends[0], text, sizeof text, MSG_DONTWAIT);
    if (size != UUID_LENGTH)
        return size < 0 ? -errno : -EIO;
    text[UUID_LENGTH] = 0;
    return cv_id128_from_string(text, ret);
}

int add_match_this_boot(cv_journal *j, const char *machine) {
    check(j);
    cv_id128_t id;
    int r = machine ? get_boot_id_of_container(machine, &id) : cv_id128_get_boot(&id);
    if (r < 0)
        return machine ? log_error_errno(r, "Failed to get boot id of container %s: %m", machine)
                       : log_error_errno(r, "Failed to get boot id: %m");
    r = add_match_boot_id(j, id);
    if (r < 0)
        return log_error_errno(r, "Failed to add match: %m");
    // Sets the boot's match apart, so that matches added later have to hold in addition to it.
    r = cv_journal_add_conjunction(j);
    return r < 0 ? log_error_errno(r, "Failed to add conjunction: %m") : 0;
}

int journal_find_boot_by_id(cv_journal *j, cv_id128_t id) {
    check(j);
    cv_journal_flush_matches(j);
    TRY(add_match_boot_id(j, id));
    TRY(cv_journal_seek_head(j));
    const int found = TRY(cv_journal_next(j));
    // Dropped only after the step, which needed the match to land on the boot's first entry.
    cv_journal_flush_matches(j);
    return found > 0;
}

namespace {

// Goes from boot to boot, in one direction.
class BootWalk {
public:
    BootWalk(cv_journal *j, bool to_newer) : j_(j), to_newer_(to_newer) {}

    int begin() { return to_newer_ ? cv_journal_seek_head(j_) : cv_journal_seek_tail(j_); }
    // 1 with the next boot. The reader is at its last entry in this direction.
    int next(JournalBoot *ret);

private:
    int begin_at_end() { return to_newer_ ? cv_journal_seek_tail(j_) : cv_journal_seek_head(j_); }
    int find_new_boot(cv_id128_t *ret);
    int read_boot(cv_id128_t id, JournalBoot *ret);
    int return_to_previous();

    cv_journal *j_;
    bool to_newer_;
    cv_id128_t previous_ = {};
    OwnedSet known_; // also those that can't be read. In damaged files they come again and again.
};

} // namespace

int BootWalk::find_new_boot(cv_id128_t *ret) {
    // Passes over the entries of boots that are known, and ends with 0 where the journal does. The
    // monotonic call is used for the boot alone, hence no place for the time.
    do {
        if (TRY(cv_journal_step_one(j_, to_newer_)) == 0)
            return 0;
        TRY(cv_journal_get_monotonic_usec(j_, nullptr, ret));
    } while (set_contains(known_.get(), ret));
    // The set keeps ids for the whole walk, longer than the caller's variable lives. The id is
    // added before the boot is read, so one that can't be read isn't tried again.
    void *copy = TRY_NEW(memdup(ret, sizeof *ret));
    TRY(set_ensure_consume(InOut(known_), &id128_hash_ops_free, copy));
    return 1;
}

// 0 when the boot's entries can't be found again by its id.
int BootWalk::read_boot(cv_id128_t id, JournalBoot *ret) {
    // Expects a reader without matches. On each way out the match is still set, and next() or
    // return_to_previous() drops it.
    TRY(add_match_boot_id(j_, id));
    usec_t times[2]; // in the order of the walk
    TRY(begin());
    if (TRY(cv_journal_step_one(j_, 0)) == 0) {
        log_debug("Whoopsie! We found a boot ID %s but can't read its first entry. "
                  "The journal seems to be corrupted. Ignoring the boot ID.",
                  id128_text(id).text);
        return 0;
    }
    TRY(cv_journal_get_realtime_usec(j_, &times[0]));
    // This end comes second because the reader has to stay there: the next step without matches
    // then leaves the boot.
    TRY(begin_at_end());
    if (TRY(cv_journal_step_one(j_, 0)) == 0) {
        log_debug("Whoopsie! We found a boot ID %s but can't read its last entry. "
                  "The journal seems to be corrupted. Ignoring the boot ID.",
                  id128_text(id).text);
        return 0;
    }
    // In a walk to older boots times[0] belongs to the last entry and times[1] to the first, so
    // the result swaps them.
    TRY(cv_journal_get_realtime_usec(j_, &times[1]));
    *ret = {id, times[to_newer_ ? 0 : 1], times[to_newer_ ? 1 : 0]};
    return 1;
}

// After a boot that couldn't be read the reader's place is of no use. This puts it back at the far
// end of the last good boot, or at the start when there was none yet.
int BootWalk::return_to_previous() {
    cv_journal_flush_matches(j_);
    if (cv_id128_is_null(previous_))
        return begin();
    TRY(add_match_boot_id(j_, previous_));
    TRY(begin_at_end());
    const bool found = TRY(cv_journal_step_one(j_, 0)) > 0;
    cv_journal_flush_matches(j_);
    return found ? 0 : begin(); // somebody deleted it meanwhile; those that are known are passed over
}

int BootWalk::next(JournalBoot *ret) {
    cv_journal_flush_matches(j_);
    cv_id128_t id;
    while (TRY(find_new_boot(&id)) > 0) {
        if (TRY(read_boot(id, ret)) > 0) {
            cv_journal_flush_matches(j_);
            // Only boots with two readable ends get here, so a damaged one never becomes the place
            // to return to.
            previous_ = id;
            return 1;
        }
        TRY(return_to_previous());
    }
    return 0;
}

int journal_find_boot_by_offset(cv_journal *j, int offset, cv_id128_t *ret) {
    check(j && ret);
    const bool to_newer = offset > 0;
    BootWalk walk(j, to_newer);
    TRY(walk.begin());
    JournalBoot boot;
    // Counting begins at 1 towards newer boots and at 0 towards older ones. Offset 2 takes the
    // steps 1 and 2, offset -1 the steps 0 and -1.
    for (int at = to_newer; TRY(walk.next(&boot)) > 0; at += to_newer ? 1 : -1) {
        log_debug("Found boot ID %s by offset %i", id128_text(boot.boot_id).text, at);
        if (at == offset) {
            *ret = boot.boot_id;
            return 1;
        }
    }
    *ret = CV_ID128_NULL;
    return 0;
}

int journal_get_boots(cv_journal *j, JournalBoot **ret, size_t *ret_n) {
    check(j && ret && ret_n);
    BootWalk walk(j, true);
    TRY(walk.begin());
    // Owns the list until release(), so that an error in the middle of the walk frees it.
    OwnedBlock<JournalBoot> boots;
    size_t n = 0;
    for (JournalBoot boot; TRY(walk.next(&boot)) > 0;)
        if (!greedy_append(*InOut(boots), n, boot))
            return -ENOMEM;
    *ret = boots.release();
    *ret_n = n;
    return n > 0;
}
