/*
 * Closes journal files, gives them names of their own and opens their successors. Rotation renames
 * the file and flags it as archived, finishes closings that were put off earlier, opens the next
 * file under the old name and then starts to close the old one. Closing runs go_offline(), in the
 * caller or in a thread, and both sides steer each other by compare-and-swap on the file's
 * offline_state. For an archived file the same pass gives unused space back before it syncs.
 * Opening reliably renames a file that can't be appended to and tries once more.
 */
#include "shared/journal-files/file-archiving.h"

#include "basic/files/inode-flags.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/syncing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/random/random-source.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "shared/files/copying.h"

#include <algorithm>
#include <fcntl.h>
#include <linux/fs.h>
#include <signal.h>
#include <stdio.h>
#include <sys/prctl.h>
#include <unistd.h>

// Spare room below this stays allocated: a gap of 500000 bytes is left alone, one of 524288 is
// punched.
constexpr uint64_t HOLE_MIN = 512 * 1024;
constexpr size_t BUCKETS_AT_ONCE = 1024;

// ---- Giving back what archived files don't need ----

// Whether nothing was ever written there. A damaged size would otherwise take other objects along.
static bool is_unused(const JournalFile *f, uint64_t offset, uint64_t size) {
    char bytes[16 * 1024];
    while (size > 0) {
        const ssize_t n =
            pread(f->fd, bytes, std::min<uint64_t>(size, sizeof bytes), static_cast<off_t>(offset));
        if (n == 0) // the end of the file
            return true;
        // A failed read counts as "used", so in doubt the bytes stay.
        if (n < 0 || !memeqbyte(0, bytes, static_cast<size_t>(n)))
            return false;
        offset += static_cast<uint64_t>(n);
        size -= static_cast<uint64_t>(n);
    }
    return true;
}

// Gives 0 once the range is freed, -EBADMSG if it holds data and -EOPNOTSUPP if the file system
// has no holes. The last is kept apart because the walk over the buckets stops on it: further
// attempts would fail the same way.
static int punch_hole(JournalFile *f, uint64_t offset, uint64_t size) {
    if (!is_unused(f, offset, size))
        return -EBADMSG;
    // The kernel refuses PUNCH_HOLE without KEEP_SIZE. The length of the file stays the same and
    // the range reads as zeros.
    if (fallocate(f->fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(offset),
                  static_cast<off_t>(size)) >= 0)
        return 0;
    if (!ERRNO_IS_NOT_SUPPORTED(errno))
        return -errno;
    log_debug("Hole punching not supported by backing file system, skipping.");
    return -EOPNOTSUPP;
}

static void punch_end(JournalFile *f) {
    uint64_t end;
    int r = journal_file_tail_end_by_pread(f, &end);
    if (r < 0)
        return (void) log_debug_errno(r, "Failed to determine end of tail object: %m");
    const uint64_t size = static_cast<uint64_t>(f->last_stat.st_size);
    // The first comparison also protects the second: both values are unsigned, so with the end
    // past the size the difference would wrap to a huge gap.
    if (end >= size || size - end < HOLE_MIN)
        return;
    r = punch_hole(f, end, size - end);
    if (r < 0 && r != -EOPNOTSUPP)
        log_debug_errno(r, "Failed to punch hole at end of journal file %s: %m", f->path);
}

// The last array of a chain may have room for entries that never come.
static int punch_chain(JournalFile *f, uint64_t a, uint64_t n_entries) {
    // Without entries there is no chain to look at. Data objects with a single entry come here
    // with 0.
    if (n_entries == 0)
        return 0;
    // At the end of the walk capacity counts the items of the whole chain, and before those of all
    // arrays ahead of the last one.
    uint64_t capacity = 0, before = 0, last = 0;
    Object o = {};
    for (; a > 0; a = o.entry_array.next_entry_array_offset) {
        TRY(journal_file_read_object_header(f, OBJECT_ENTRY_ARRAY, a, &o));
        last = a;
        before = capacity;
        capacity += journal_file_entry_array_n_items(f, &o);
    }
    if (last == 0)
        return 0;
    if (n_entries > capacity)
        return -EBADMSG;
    const uint64_t item = journal_file_entry_array_item_size(f);
    // With fewer entries than the earlier arrays hold, n_entries - before would wrap below, so
    // such a chain is left as it is.
    if (n_entries < before || (capacity - n_entries) * item < HOLE_MIN)
        return 0;
    // With items of 8 bytes, arrays of 100000 and 200000 items and 120000 entries, the hole begins
    // after 20000 items of the second array and covers 180000 items, 1440000 bytes.
    const int r = punch_hole(f, last + sizeof(EntryArrayObject) + (n_entries - before) * item,
                             (capacity - n_entries) * item);
    return r < 0 && r != -EOPNOTSUPP
               ? log_debug_errno(r, "Failed to punch hole in entry array of %s: %m", f->path)
               : r;
}

// Goes along the data objects of one hash bucket. A broken object or chain ends or skips the work
// without an error, as this is about saving space; -EOPNOTSUPP alone is passed on.
static int punch_chains_of_bucket(JournalFile *f, uint64_t p) {
    while (p > 0) {
        Object o;
        int r = journal_file_read_object_header(f, OBJECT_DATA, p, &o);
        if (r < 0) {
            log_debug_errno(r, "Invalid data object: %m, ignoring");
            return 0;
        }
        // A data object keeps its first entry in itself, so its arrays hold one fewer than
        // n_entries.
        if (o.data.n_entries > 0 &&
            punch_chain(f, o.data.entry_array_offset, o.data.n_entries - 1) == -EOPNOTSUPP)
            return -EOPNOTSUPP;
        if (o.data.next_hash_offset != 0 && o.data.next_hash_offset <= p) // a loop
            return 0;
        p = o.data.next_hash_offset;
    }
    return 0;
}

static int punch_chains(JournalFile *f) {
    // The main chain comes first. If it is damaged or the file system can't punch, the buckets
    // aren't read at all.
    TRY(punch_chain(f, f->header->entry_array_offset, f->header->n_entries));
    const uint64_t begin = f->header->data_hash_table_offset, end = begin + f->header->data_hash_table_size;
    HashItem items[BUCKETS_AT_ONCE];
    for (uint64_t p = begin; p < end;) {
        const ssize_t n =
            pread(f->fd, items, end - p < sizeof items ? end - p : sizeof items, static_cast<off_t>(p));
        if (n < 0)
            return log_debug_errno(errno, "Failed to read hash table items: %m");
        // Only whole items count. A piece of an item at the end of a short read is read again,
        // because p moves on by whole items; less than one item means that the file ends here.
        const size_t count = static_cast<size_t>(n) / sizeof(HashItem);
        if (count == 0)
            return 0;
        for (size_t i = 0; i < count; i++)
            TRY(punch_chains_of_bucket(f, items[i].head_hash_offset));
        p += count * sizeof(HashItem);
    }
    return 0;
}

// Nobody writes to it any more, so copies may share its data.
static void allow_copying_on_write(JournalFile *f) {
    // The value 0 under the mask FS_NOCOW_FL clears this one flag and leaves the others.
    int r = chattr_full(f->fd, nullptr, 0, FS_NOCOW_FL, nullptr, nullptr, CHATTR_FALLBACK_BITWISE);
    if (r >= 0)
        return;
    struct stat status;
    if (fstat(f->fd, &status) < 0 || status.st_nlink == 0) // a copy would bring back what somebody deleted
        return;
    log_debug_errno(r, "Failed to re-enable copy-on-write for %s: %m, rewriting file", f->path);
    // The source is the open descriptor, not the name, so the copy is made from this very file.
    // Afterwards f->fd still belongs to the old one, and the path leads to the copy.
    r = copy_file_atomic_at_full(AT_FDCWD, ProcFdPath(f->fd), AT_FDCWD, f->path, f->mode, 0, FS_NOCOW_FL,
                                 COPY_REPLACE | COPY_FSYNC | COPY_HOLES | COPY_ALL_XATTRS, nullptr, nullptr);
    if (r < 0)
        log_debug_errno(r, "Failed to rewrite %s: %m", f->path);
}

// ---- Marking a file as closed ----

static int sync_file(const JournalFile *f) {
    // Some can't sync.
    const bool is_good = fsync(f->fd) >= 0 || errno == EINVAL || ERRNO_IS_NOT_SUPPORTED(errno);
    return is_good ? 0 : log_debug_errno(errno, "Failed to sync a journal file: %m");
}

// The header is all of the mapped memory that this touches: the rest belongs to the thread that appends. A
// file whose entries may be lost isn't marked.
static int go_offline(JournalFile *f) {
    // When a swap fails, the other side was faster, and the next turn acts on the state it left.
    // The first error stays in result through later rounds, so after a failed sync no round marks
    // the header.
    for (int result = 0;;) {
        const OfflineState state = journal_file_offline_state(f);
        switch (state) {
        case OFFLINE_CANCEL:
            if (journal_file_swap_offline_state(f, state, OFFLINE_DONE))
                return result;
            break;
        case OFFLINE_AGAIN_FROM_SYNCING:
        case OFFLINE_AGAIN_FROM_OFFLINING:
            (void) journal_file_swap_offline_state(f, state, OFFLINE_SYNCING);
            break;
        case OFFLINE_SYNCING: {
            // Whoever archives the file meanwhile asks for another round.
            const bool archive = __atomic_load_n(&f->archive, __ATOMIC_ACQUIRE);
            // Holes come before the sync, so that it covers them too.
            if (archive) {
                punch_end(f);
                (void) punch_chains(f);
            }
            const int r = sync_file(f);
            result = result ?: r;
            // The swap fails if somebody cancelled or asked for another round, and then the header
            // must keep its state. After an error the swap is still tried, so that the next turn
            // can get from OFFLINE_OFFLINING to OFFLINE_DONE.
            if (!journal_file_swap_offline_state(f, state, OFFLINE_OFFLINING) || result < 0)
                break;
            // The contents were synced above, so the disk can't show a closed header ahead of
            // them. The second sync is for the state itself.
            f->header->state = archive ? STATE_ARCHIVED : STATE_OFFLINE;
            result = sync_file(f);
            // This follows the change of state because a rewritten copy must contain the final
            // header.
            if (archive)
                allow_copying_on_write(f);
            break;
        }
        case OFFLINE_OFFLINING:
            if (journal_file_swap_offline_state(f, state, OFFLINE_DONE))
                return result;
            break;
        case OFFLINE_DONE:
            return result;
        case OFFLINE_JOINED:
            log_debug("OFFLINE_JOINED unexpected offline state for journal_file_set_offline_internal()");
            return -EINVAL;
        }
    }
}

static void *run_offline_thread(void *userdata) {
    (void) prctl(PR_SET_NAME, "journal-offline");
    // The int travels as the thread's return value to whoever joins it.
    return number_pointer(go_offline(static_cast<JournalFile *>(userdata)));
}

// A cancelled thread still counts, since it runs until it has set OFFLINE_DONE. After that it
// needs no more time, but it must still be joined.
bool journal_file_is_offlining(JournalFile *f) {
    check(f);
    const OfflineState state = journal_file_offline_state(f);
    return state != OFFLINE_JOINED && state != OFFLINE_DONE;
}

// Makes a thread that is at it do everything once more.
static bool restart_going_offline(JournalFile *f) {
    for (;;) {
        const OfflineState state = journal_file_offline_state(f);
        switch (state) {
        case OFFLINE_AGAIN_FROM_SYNCING:
        case OFFLINE_AGAIN_FROM_OFFLINING:
            return true;
        case OFFLINE_CANCEL:
        case OFFLINE_SYNCING:
            if (journal_file_swap_offline_state(f, state, OFFLINE_AGAIN_FROM_SYNCING))
                return true;
            break;
        case OFFLINE_OFFLINING:
            if (journal_file_swap_offline_state(f, state, OFFLINE_AGAIN_FROM_OFFLINING))
                return true;
            break;
        // OFFLINE_JOINED and OFFLINE_DONE: no thread is left to take the request, so the caller
        // has to begin anew.
        default:
            return false;
        }
    }
}

static int start_offline_thread(JournalFile *f) {
    sigset_t all_but_faults, before;
    sigfillset(&all_but_faults);
    // Access to a mapped file that was truncated raises SIGBUS. If the thread blocked it, the
    // kernel would kill the process instead of calling a handler.
    sigdelset(&all_but_faults, SIGBUS);
    int r = pthread_sigmask(SIG_SETMASK, &all_but_faults, &before); // the thread inherits it
    if (r > 0)
        return -r;
    r = pthread_create(&f->offline_thread, nullptr, run_offline_thread, f);
    const int restored = pthread_sigmask(SIG_SETMASK, &before, nullptr);
    // No thread came into being, so the state must not promise one that could be joined.
    if (r > 0)
        __atomic_store_n(&f->offline_state, OFFLINE_JOINED, __ATOMIC_SEQ_CST);
    return -(r > 0 ? r : restored);
}

// Either a running thread is sent round again, or the work starts afresh in a new thread or right
// here. Without wait, 0 means that it is under way; errors of the sync come out when the thread is
// joined.
int journal_file_set_offline(JournalFile *f, bool wait) {
    check(f);
    if (!journal_file_writable(f))
        return -EPERM;
    if (f->fd < 0 || !f->header)
        return -EINVAL;
    // The header is looked at only while no thread may be changing it. A file that went offline
    // and was archived later has STATE_OFFLINE where STATE_ARCHIVED is wanted, so it goes through
    // everything again.
    if (!journal_file_is_offlining(f) && f->header->state == (f->archive ? STATE_ARCHIVED : STATE_OFFLINE))
        return journal_file_set_offline_thread_join(f);
    if (restart_going_offline(f))
        return wait ? journal_file_set_offline_thread_join(f) : 0;
    // A thread that has ended must be joined before offline_thread is overwritten. Its error ends
    // the call here.
    TRY(journal_file_set_offline_thread_join(f));
    // This has to come before the start: go_offline() gives up with -EINVAL if it finds
    // OFFLINE_JOINED.
    __atomic_store_n(&f->offline_state, OFFLINE_SYNCING, __ATOMIC_SEQ_CST);
    if (!wait)
        return start_offline_thread(f);
    const int r = go_offline(f);
    check(journal_file_offline_state(f) == OFFLINE_DONE);
    // The work was done without a thread, so there is none to join later.
    __atomic_store_n(&f->offline_state, OFFLINE_JOINED, __ATOMIC_SEQ_CST);
    return r;
}

int journal_file_write_final_tag(JournalFile *) { return 0; }

// Takes the file over and waits for the sync. Errors of going offline are ignored, so a file that
// isn't writable is simply closed.
JournalFile *journal_file_offline_close(JournalFile *f) {
    if (!f)
        return nullptr;
    (void) journal_file_write_final_tag(f);
    if (f->post_change_timer) {
        int enabled = CV_EVENT_OFF;
        // An enabled timer means that a change is still to be announced. That happens now, because
        // the timer goes away.
        if (cv_event_source_get_enabled(f->post_change_timer, &enabled) >= 0 && enabled != CV_EVENT_OFF)
            journal_file_post_change(f);
        f->post_change_timer = cv_event_source_disable_unref(f->post_change_timer);
    }
    (void) journal_file_set_offline(f, true);
    return journal_file_close(f);
}

// A null return means that the set has the file now, also if it was in there before. If it can't
// be added, the caller waits for the closing instead.
JournalFile *journal_file_initiate_close(JournalFile *f, Set *deferred_closes) {
    check(f);
    if (deferred_closes) {
        const int r = set_put(deferred_closes, f);
        if (r >= 0) {
            (void) journal_file_set_offline(f, false);
            return nullptr;
        }
        log_debug_errno(r, "Failed to add file to deferred close set, closing immediately.");
    }
    return journal_file_offline_close(f);
}

// ---- New names ----

static int name_without_suffix(const char *path, int *ret_length) {
    // The length leaves out the suffix and is an int because "%.*s" takes one: "system.journal"
    // gives 6.
    const char *suffix = endswith(path, ".journal");
    if (!suffix)
        return -EINVAL;
    *ret_length = static_cast<int>(suffix - path);
    return 0;
}

// The header's first entry makes the name: "system.journal" whose entries begin with number 26
// becomes "system@", the sequence ID, "-000000000000001a-", the time in hex and ".journal".
static OwnedString archived_name(const char *path, int length, const Header *h) {
    return format_text("%.*s@%s-%016lx-%016lx.journal", length, path, id128_text(h->seqnum_id).text,
                       h->head_entry_seqnum, h->head_entry_realtime);
}

// Needs nothing from the file, so it works for damaged ones. Because of the "~" the result no
// longer ends in ".journal", and name_without_suffix() refuses it from then on.
static OwnedString disposed_name(const char *path, int length) {
    return format_text("%.*s@%016lx-%016lx.journal~", length, path, now(CLOCK_REALTIME), random_u64());
}

// Renames the file and sets the flag, but leaves the header as it is: that changes when the file
// goes offline next. The old path goes to the caller, who then owns it, or is freed.
int journal_file_archive(JournalFile *f, char **ret_previous_path) {
    check(f);
    int length;
    if (!journal_file_writable(f) || startswith(f->path, "/proc/self/fd"))
        return -EINVAL;
    TRY(name_without_suffix(f->path, &length));
    // After a fault there are zeros in memory. With them, each such file would take the last one's name.
    const bool has_header = !mmap_cache_fd_got_sigbus(f->cache_fd) ||
                            pread(f->fd, f->header, sizeof *f->header, 0) == sizeof *f->header;
    OwnedString path =
        TRY_NEW(has_header ? archived_name(f->path, length, f->header) : disposed_name(f->path, length));
    if (rename(f->path, path.get()) < 0 && errno != ENOENT) // somebody may have deleted it
        return -errno;
    (void) fsync_directory_of_file(f->fd);
    if (ret_previous_path)
        *ret_previous_path = f->path;
    else
        free(f->path);
    f->path = path.release();
    __atomic_store_n(&f->archive, true, __ATOMIC_RELEASE); // with the path: a thread may be closing the file
    return 0;
}

int journal_file_rotate(JournalFile **f, MMapCache *mmap_cache, JournalFileFlags file_flags,
                        uint64_t compress_threshold_bytes, Set *deferred_closes) {
    check(f && *f && mmap_cache);
    OwnedString path;
    (void) journal_file_write_final_tag(*f);
    // If this fails, the caller keeps the file as it was. From here on path is the old name, which
    // is free for the next file.
    TRY(journal_file_archive(*f, Out(path)));
    // Closings that were put off are finished here, one after the other, before another file joins
    // the set.
    while (auto *closing = set_steal_first<JournalFile>(deferred_closes))
        journal_file_offline_close(closing);
    JournalFile *next = nullptr;
    // The old file serves as the template and must stay open until this is over.
    const int r = journal_file_open(-EBADF, path.get(), (*f)->open_flags, file_flags, (*f)->mode,
                                    compress_threshold_bytes, nullptr, mmap_cache, *f, &next);
    // The old file is given away even if the new one couldn't be opened. *f then holds whatever is
    // in next, which starts as null.
    journal_file_initiate_close(*f, deferred_closes);
    *f = next;
    return r;
}

int journal_file_dispose(int dir_fd, const char *name) {
    check(name);
    int length;
    TRY(name_without_suffix(name, &length));
    const OwnedString path = TRY_NEW(disposed_name(name, length));
    return renameat(dir_fd, name, dir_fd, path.get()) < 0 ? -errno : 0;
}

// Errors that speak of the file's own state. With others, such as missing rights or memory, a new
// file wouldn't help.
static bool may_be_replaced(int error) {
    switch (error) {
    case -EBADMSG:       // corrupted
    case -EADDRNOTAVAIL: // shorter than it says
    case -ENODATA:
    case -EHOSTDOWN: // of another machine
    case -EPROTONOSUPPORT:
    case -EBUSY:     // not closed
    case -ESHUTDOWN: // archived
    case -EIO:
    case -EIDRM:
        return true;
    default:
        return false;
    }
}

int journal_file_open_reliably(const char *path, int open_flags, JournalFileFlags file_flags, mode_t mode,
                               uint64_t compress_threshold_bytes, JournalMetrics *metrics,
                               MMapCache *mmap_cache, JournalFile *template_file, JournalFile **ret) {
    const auto open = [&](JournalFile *model) {
        return journal_file_open(-EBADF, path, open_flags, file_flags, mode, compress_threshold_bytes,
                                 metrics, mmap_cache, model, ret);
    };
    int r = open(template_file);
    // Success ends here too, as it isn't among the errors that count. A file is put aside only for
    // a caller who wants to write and may create a new one.
    if (!may_be_replaced(r) || (open_flags & O_ACCMODE) != O_RDWR || !(open_flags & O_CREAT) ||
        !endswith(path, ".journal"))
        return r;
    log_warning_errno(r, "File %s corrupted or uncleanly shut down, renaming and replacing.", path);
    OwnedJournalFile old;
    if (!template_file) {
        // Without the removed flags this opens for reading and creates nothing. It has to happen
        // before the renaming, while the path still leads to the old file. Failure costs the
        // continued sequence, not the new file.
        r = journal_file_open(-EBADF, path, open_flags & ~(O_ACCMODE | O_CREAT | O_EXCL), file_flags, 0,
                              compress_threshold_bytes, nullptr, mmap_cache, nullptr, Out(old));
        if (r < 0)
            log_debug_errno(r, "Failed to continue sequence from file %s, ignoring: %m", path);
        else
            template_file = old.get();
    }
    TRY(journal_file_dispose(AT_FDCWD, path));
    // The second attempt is the last. The old file stays open until the return, as the template
    // may point to it.
    return open(template_file);
}
