// Notices what happens to the files and directories of a reader.
#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-reader.h"

#include <poll.h>
#include <string.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

// Counted from the last cv_journal_process(): cv_journal_get_timeout() makes the caller look again
// after at most these two seconds.
constexpr usec_t NETWORK_PERIOD = 2 * USEC_PER_SEC; // what others change there raises no events

// Enumerates only the directories of files the reader already holds. A path without a directory
// part gives -EDESTADDRREQ and counts as lying in ".", while other failures end the walk.
static int add_current_paths(cv_journal *j) {
    for (const auto *f : values<JournalFile>(j->files)) {
        OwnedString directory;
        const int r = path_extract_directory(f->path, Out(directory));
        if (r < 0 && r != -EDESTADDRREQ)
            return r;
        TRY(add_directory(j, r < 0 ? "." : directory.get(), nullptr));
    }
    return 0;
}

// The order of the tests matters: a reader that takes no new files must not reach a search, and
// the path only counts when neither the flag nor a root descriptor decides.
static int reiterate_all_paths(cv_journal *j) {
    if (j->no_new_files)
        return add_current_paths(j);
    if (j->flags & CV_JOURNAL_OS_ROOT)
        return add_search_paths(j);
    if (j->root_fd >= 0)
        return add_root_directory(j, nullptr, false);
    return j->path ? add_root_directory(j, j->path, true) : add_search_paths(j);
}

// Closing the descriptor ends its watches, so their numbers must go from the table and from each
// directory too. A number left behind could match a watch of a later descriptor. The directories
// themselves stay known.
static void forget_watches(cv_journal *j) {
    j->inotify_fd = safe_close(j->inotify_fd);
    hashmap_clear(j->directories_by_wd);
    for (auto *d : values<Directory>(j->directories_by_path))
        d->wd = -1;
}

// The first call opens the descriptor and enumerates again, because what was added before then has
// no watch. Later calls return the same descriptor.
int cv_journal_get_fd(cv_journal *j) {
    CHECK_READER(j);
    if (j->no_inotify)
        return -EMEDIUMTYPE;
    if (j->inotify_fd >= 0)
        return j->inotify_fd;
    TRY(hashmap_ensure_allocated(&j->directories_by_wd, nullptr));
    j->inotify_fd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (j->inotify_fd < 0)
        return -errno;
    log_debug("Reiterating files to get inotify watches established.");
    const int r = reiterate_all_paths(j);
    // If the descriptor stayed, the next call would return it as though all watches were in place.
    if (r < 0) {
        forget_watches(j);
        return r;
    }
    return j->inotify_fd;
}

int cv_journal_get_events(cv_journal *j) {
    TRY(cv_journal_get_fd(j));
    return POLLIN;
}

// The result is a point on CLOCK_MONOTONIC, not a duration: on a network, processing at 10 s gives
// 12 s. Elsewhere it is USEC_INFINITY, and the return value is 0 instead of 1.
int cv_journal_get_timeout(cv_journal *j, uint64_t *ret) {
    check_return(ret, -EINVAL);
    TRY(cv_journal_get_fd(j));
    *ret = j->on_network ? usec_add(j->last_process_usec, NETWORK_PERIOD) : USEC_INFINITY;
    return j->on_network;
}

int cv_journal_reliable_fd(cv_journal *j) {
    CHECK_READER(j);
    return !j->on_network;
}

// ---- Events ----

// Files that the caller named aren't searched for.
static bool is_gone(cv_journal *j, JournalFile *f) {
    // An unlinked file shows as -EIDRM; other fstat errors don't count as gone. Files that are
    // searched for must carry the number of the latest enumeration.
    return j->no_new_files ? journal_file_fstat(f) == -EIDRM : f->last_seen_generation != j->generation;
}

// Some were lost: what a new scan doesn't find is gone.
static void process_q_overflow(cv_journal *j) {
    log_debug("Inotify queue overrun, reiterating everything.");
    // This must rise before the scan: with 4 becoming 5, whatever is still at 4 afterwards wasn't
    // found.
    j->generation++;
    (void) reiterate_all_paths(j);
    for (auto *f : values<JournalFile>(j->files))
        if (is_gone(j, f)) {
            log_debug("File '%s' hasn't been seen in this enumeration, removing.", f->path);
            remove_file_real(j, f);
        }
    for (auto *d : values<Directory>(j->directories_by_path))
        if (!d->is_root && d->last_seen_generation != j->generation) {
            log_debug("Directory '%s' hasn't been seen in this enumeration, removing.", d->path);
            remove_directory(j, d);
        }
    log_debug("Reiteration complete.");
}

static void process_inotify_event(cv_journal *j, const struct inotify_event *e) {
    constexpr uint32_t appeared = IN_CREATE | IN_MOVED_TO | IN_MODIFY | IN_ATTRIB;
    // This comes before the lookup because an overflow has no watch of its own, its number being
    // -1.
    if (e->mask & IN_Q_OVERFLOW)
        return process_q_overflow(j);
    auto *d = hashmap_get<Directory>(j->directories_by_wd, number_pointer(e->wd));
    if (!d) {
        // The kernel sends IN_IGNORED once a watch has ended, so an unknown number is expected
        // there, also after leave_event().
        if (!(e->mask & IN_IGNORED))
            log_debug("Unexpected inotify event.");
        return;
    }
    const char *name = e->len > 0 ? e->name : "";
    if (!(e->mask & IN_ISDIR) && (endswith(name, ".journal") || endswith(name, ".journal~"))) {
        JournalFile *f = find_file_by_name(j, d->path, name);
        // The mask must be IN_MODIFY and the file known. One that isn't known goes on and is
        // added.
        if (e->mask == IN_MODIFY && f) // every entry does that, and its mapping shows it
            return;
        // A file moved away is dropped only if the reader searches for files: one that the caller
        // named is kept through a rename.
        if (e->mask & appeared)
            add_file_by_name(j, d->path, name);
        else if (f && e->mask & (IN_DELETE | IN_UNMOUNT | (j->no_new_files ? 0 : IN_MOVED_FROM)))
            remove_file_real(j, f);
    } else if (!d->is_root && !*name) {
        // Without a name the event is about the watched directory itself. Roots don't come here,
        // so they outlive even their own deletion.
        if (e->mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT))
            remove_directory(j, d);
    } else if (d->is_root && e->mask & IN_ISDIR && e->mask & appeared && id128_is_valid(name))
        (void) add_directory(j, d->path, name);
}

// Taking over the counter makes each change count once: with 3 before and 5 now this is
// CV_JOURNAL_INVALIDATE, and the next call gives CV_JOURNAL_APPEND if nothing more happens.
static int determine_change(cv_journal *j) {
    const bool changed = j->invalidate_counter != j->last_invalidate_counter;
    j->last_invalidate_counter = j->invalidate_counter;
    return changed ? CV_JOURNAL_INVALIDATE : CV_JOURNAL_APPEND;
}

// What waits in the queue: 1, or 0 when there was nothing.
static int process_events(cv_journal *j) {
    // With changes still untold the old value must stay, or determine_change() would no longer see
    // them.
    if (!j->has_untold_changes)
        j->last_invalidate_counter = j->invalidate_counter;
    // Acted on only when the queue is empty, so ten such deletions cost one enumeration.
    bool has_moved = false;
    for (int any = 0;; any = 1) {
        InotifyEventBuffer buffer;
        const ssize_t n = read(j->inotify_fd, &buffer, sizeof buffer);
        if (n < 0) {
            // An empty queue is the normal way out: 0 if the first read finds it so, 1 after a
            // read that brought events.
            const int r = errno != EAGAIN && errno != EINTR ? -errno : any;
            if (has_moved) // to a directory that wasn't there before
                (void) reiterate_all_paths(j);
            return r;
        }
        const struct inotify_event *e = nullptr;
        while (inotify_event_next(&buffer, static_cast<size_t>(n), &e, LOG_DEBUG) > 0) {
            process_inotify_event(j, e);
            // A vacuum only takes archived files, whose names have an "@".
            has_moved = has_moved || (e->mask & IN_DELETE && e->len > 0 && endswith(e->name, ".journal") &&
                                      !strchr(e->name, '@'));
        }
    }
}

// A watch that ends leaves an event, which nothing else comes of.
static bool leave_event(int inotify_fd) {
    // IN_MASK_CREATE refuses a directory that is already watched; otherwise the removal below
    // could end a watch that is in use.
    const int wd = inotify_add_watch(inotify_fd, "/", IN_DELETE_SELF | IN_MASK_CREATE);
    return wd >= 0 && inotify_rm_watch(inotify_fd, wd) >= 0;
}

void take_in_changes(cv_journal *j) {
    int waiting;
    // A single event without a name is just one header, as is the one from leave_event(). Reading
    // that here would make each call consume it and leave another.
    if (j->inotify_fd < 0 || ioctl(j->inotify_fd, FIONREAD, &waiting) < 0 ||
        static_cast<size_t>(waiting) <= sizeof(struct inotify_event)) // those of files have names, too
        return;
    (void) process_events(j);
    // Whoever waits for the descriptor must still hear of it.
    j->has_untold_changes = true;
    // The queue has been emptied, so without a new event poll() would not wake up for the changes
    // taken in.
    if (!leave_event(j->inotify_fd))
        log_debug_errno(errno, "Failed to leave an event for later, ignoring: %m");
}

int cv_journal_process(cv_journal *j) {
    CHECK_READER(j);
    if (j->inotify_fd < 0)
        return CV_JOURNAL_NOP;
    j->last_process_usec = now(CLOCK_MONOTONIC);
    const int r = TRY(process_events(j));
    // An empty queue doesn't settle it: take_in_changes() may have read the events already.
    if (r == 0 && !j->has_untold_changes)
        return CV_JOURNAL_NOP;
    j->has_untold_changes = false;
    return determine_change(j);
}

// Nobody watched until now, so anything may have happened.
static int begin_watching(cv_journal *j) {
    TRY(cv_journal_get_fd(j));
    // Files unlinked before their watch existed leave no event, so each is checked once the
    // watches stand.
    for (auto *f : values<JournalFile>(j->files)) {
        const int r = journal_file_fstat(f);
        if (r == -EIDRM)
            remove_file_real(j, f);
        else if (r < 0)
            log_debug_errno(r, "Failed to fstat() journal file '%s', ignoring: %m", f->path);
    }
    return determine_change(j);
}

int cv_journal_wait(cv_journal *j, uint64_t timeout_usec) {
    CHECK_READER(j);
    // The first call never sleeps, whatever the timeout, since the caller must first catch up.
    if (j->inotify_fd < 0)
        return begin_watching(j);
    if (j->has_untold_changes)
        return cv_journal_process(j);
    uint64_t due;
    if (TRY(cv_journal_get_timeout(j, &due)) > 0) {
        // Turns the point in time into a duration: due at 12 s and now 11.5 s, an endless timeout
        // shrinks to 0.5 s.
        const usec_t left = usec_sub(due, now(CLOCK_MONOTONIC));
        if (timeout_usec > left)
            timeout_usec = left;
    }
    int r;
    do
        r = fd_wait_for_event(j->inotify_fd, POLLIN, timeout_usec);
    while (r == -EINTR);
    TRY(r);
    return cv_journal_process(j);
}
