#include "libcorvane/cv-journal/journal-file.h"

#include "basic/files/extended-attributes.h"
#include "basic/files/file-kinds.h"
#include "basic/files/inode-flags.h"
#include "basic/files/syncing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/journal-header.h"
#include "libcorvane/cv-journal/journal-metrics.h"
#include "libcorvane/cv-journal/journal-objects.h"
#include "libcorvane/cv-journal/limited-messages.h"

#include <algorithm>
#include <fcntl.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <unistd.h>

constexpr uint64_t COMPRESS_THRESHOLD = 512, COMPRESS_THRESHOLD_MIN = 8;
constexpr uint64_t FIELD_BUCKETS = 333, DATA_BUCKETS_MIN = 2047,
                   BYTES_FOR_BUCKET = 2304 / 4; // three quarters stay free

// ---- Status ----

int journal_file_fstat(JournalFile *f) {
    check(f && f->fd >= 0);
    if (fstat(f->fd, &f->last_stat) < 0)
        return -errno;
    f->last_stat_usec = now(CLOCK_MONOTONIC);
    TRY(stat_verify_regular(&f->last_stat));
    return f->last_stat.st_nlink == 0 ? -EIDRM : 0;
}

int journal_file_parse_uid_from_filename(const char *path, uid_t *ret) {
    const char *slash = strrchr(path, '/'), *name = slash ? slash + 1 : path;
    if (slash && !*name)
        return -EISDIR;
    const char *begin = startswith(name, "user-"), *end = begin ? endswith(begin, ".journal") : nullptr;
    if (!end || memchr(begin, '@', static_cast<size_t>(end - begin)))
        return -EREMOTE;
    const OwnedString text = TRY_NEW(OwnedString(strndup(begin, static_cast<size_t>(end - begin))));
    return parse_uid(text.get(), ret);
}

// ---- Opening ----

static void warn_of_copying_on_write(const JournalFile *f) {
    static constinit MessageLimit unknown_type, unknown_flags, copies;
    const int r = is_fs_type_at(f->fd, nullptr, BTRFS_SUPER_MAGIC);
    if (r < 0)
        return log_limited(&unknown_type, LOG_WARNING, r, "Failed to determine if journal is on btrfs: %m");
    if (r == 0)
        return;
    unsigned flags;
    const int q = read_attr_fd(f->fd, &flags);
    if (q < 0)
        return log_limited(&unknown_flags, LOG_WARNING, q, "Failed to read file attributes: %m");
    if (flags & FS_NOCOW_FL)
        log_debug("Detected btrfs file system with copy-on-write disabled, all is good.");
    else
        log_limited(&copies, LOG_NOTICE, 0,
                    "Creating journal file %s on a btrfs file system, and copy-on-write is enabled. This is "
                    "likely to slow down journal access substantially, please consider turning off the "
                    "copy-on-write file attribute on the journal directory, using chattr +C.",
                    f->path);
}

static int add_hash_table(JournalFile *f, ObjectType type, uint64_t buckets, uint64_t *ret_offset,
                          uint64_t *ret_size) {
    const uint64_t size = buckets * sizeof(HashItem);
    Object *o;
    uint64_t offset;
    TRY(journal_file_append_object(f, type, sizeof(ObjectHeader) + size, &o, &offset));
    memset(object_items<char>(o, sizeof(ObjectHeader)), 0, size);
    *ret_offset = offset + sizeof(ObjectHeader);
    *ret_size = size;
    return 0;
}

static int add_hash_tables(JournalFile *f) {
    const uint64_t size = f->metrics.max_size > 0 ? f->metrics.max_size : JOURNAL_FILE_SIZE_USUAL,
                   data_buckets = std::max(size / BYTES_FOR_BUCKET, DATA_BUCKETS_MIN);
    log_debug("Reserving %lu entries in field hash table.", FIELD_BUCKETS);
    TRY(add_hash_table(f, OBJECT_FIELD_HASH_TABLE, FIELD_BUCKETS, &f->header->field_hash_table_offset,
                       &f->header->field_hash_table_size));
    log_debug("Reserving %lu entries in data hash table.", data_buckets);
    return add_hash_table(f, OBJECT_DATA_HASH_TABLE, data_buckets, &f->header->data_hash_table_offset,
                          &f->header->data_hash_table_size);
}

static int open_descriptor(JournalFile *f, int fd, bool *ret_new) {
    if (fd >= 0) {
        f->fd = fd;
        TRY(journal_file_fstat(f));
        *ret_new = f->last_stat.st_size == 0 && journal_file_writable(f);
        return 0;
    }
    // Without waiting for somebody at the other end of a pipe.
    f->fd =
        TRY(openat_report_new(AT_FDCWD, f->path, f->open_flags | O_CLOEXEC | O_NONBLOCK, f->mode, ret_new));
    f->close_fd = true;
    TRY(fd_nonblock(f->fd, false));
    return *ret_new ? 0 : journal_file_fstat(f);
}

static void log_settings(const JournalFile *f) {
    struct Settings {
        int keyed, compression;
        uint64_t threshold;
        bool operator==(const Settings &) const = default;
    };
    static constinit Settings last = {-1, -1, 0};
    const Settings current = {JOURNAL_HEADER_KEYED_HASH(f->header), JOURNAL_FILE_COMPRESSION(f),
                              f->compress_threshold_bytes};
    if (log_get_max_level() < LOG_DEBUG || last == current)
        return;
    log_debug("Journal effective settings seal=%s keyed_hash=%s compress=%s compress_threshold_bytes=%s",
              "no", yes_no(current.keyed), compression_to_string(JOURNAL_FILE_COMPRESSION(f)),
              format_bytes(current.threshold).text);
    last = current;
}

static int open_file(JournalFile *f, int fd, JournalFileFlags file_flags, JournalMetrics *metrics,
                     MMapCache *mmap_cache, JournalFile *template_file, bool *newly_created) {
    TRY(open_descriptor(f, fd, newly_created));
    const bool writable = journal_file_writable(f);
    MMapFileDescriptor *cache_fd;
    if (TRY(mmap_cache_add_fd(mmap_cache, f->fd, writable ? PROT_READ | PROT_WRITE : PROT_READ, &cache_fd)) ==
        0)
        return -EEXIST; // it belongs to another JournalFile, which unmaps it in the end
    f->cache_fd = cache_fd;
    if (*newly_created) {
        warn_of_copying_on_write(f);
        (void) fd_setcrtime(f->fd, 0);
        TRY(journal_file_init_header(f, file_flags, template_file));
        TRY(journal_file_fstat(f));
    }
    if (static_cast<uint64_t>(f->last_stat.st_size) < HEADER_SIZE_MIN)
        return -ENODATA;
    void *header;
    const int r = mmap_cache_fd_get(f->cache_fd, MMAP_CACHE_CATEGORY_HEADER, true, 0,
                                    ALIGN_TO(sizeof(Header), page_size()), &f->last_stat, &header);
    if (r < 0)
        return r == -EINVAL ? -EAFNOSUPPORT : r; // the file system can't map files
    f->header = static_cast<Header *>(header);
    if (!*newly_created)
        TRY(journal_file_verify_header(f));

    // Before the file is marked: what fails after that leaves it marked, and the next writer puts it aside.
    if (template_file && template_file->post_change_timer)
        TRY(journal_file_enable_post_change_timer(f,
                                                  cv_event_source_get_event(template_file->post_change_timer),
                                                  template_file->post_change_timer_period));
    if (writable) {
        if (metrics) {
            journal_default_metrics(metrics, f->fd, JOURNAL_HEADER_COMPACT(f->header));
            f->metrics = *metrics;
        } else if (template_file)
            f->metrics = template_file->metrics;
        TRY(journal_file_set_online(f));
        (void) fsync_full(f->fd);
    }
    if (*newly_created)
        TRY(add_hash_tables(f));
    if (mmap_cache_fd_got_sigbus(f->cache_fd))
        return -EIO;
    log_settings(f);
    return 0;
}

int journal_file_open(int fd, const char *path, int open_flags, JournalFileFlags file_flags, mode_t mode,
                      uint64_t compress_threshold_bytes, JournalMetrics *metrics, MMapCache *mmap_cache,
                      JournalFile *template_file, JournalFile **ret) {
    check((fd >= 0 || path) && mmap_cache && ret && (file_flags & ~unsigned{_JOURNAL_FILE_FLAGS_MAX}) == 0);
    const int access = open_flags & O_ACCMODE;
    if ((access != O_RDONLY && access != O_RDWR) || (access == O_RDONLY && open_flags & O_CREAT) ||
        (open_flags & O_CREAT && path && !endswith(path, ".journal")))
        return -EINVAL;

    OwnedJournalFile f(TRY_NEW(allocate_zeroed<JournalFile>()));
    f->fd = -EBADF;
    f->mode = mode;
    f->open_flags = open_flags;
    f->strict_order = file_flags & JOURNAL_FILE_STRICT_ORDER;
    f->compress_threshold_bytes = compress_threshold_bytes == UINT64_MAX
                                      ? COMPRESS_THRESHOLD
                                      : std::max(compress_threshold_bytes, COMPRESS_THRESHOLD_MIN);
    f->newest_boot_id_prioq_idx = PRIOQ_IDX_NULL;
    journal_file_reset_location(f.get());
    f->path = TRY_NEW(path ? strdup(path) : format_text("/proc/self/%i", fd).release());

    bool newly_created = false;
    int r = open_file(f.get(), fd, file_flags, metrics, mmap_cache, template_file, &newly_created);
    if (r >= 0) {
        f->close_fd = true;
        *ret = f.release();
        return 0;
    }
    if (f->cache_fd && mmap_cache_fd_got_sigbus(f->cache_fd))
        r = -EIO;
    if (newly_created && fd < 0)
        (void) unlink(path);
    f->post_change_timer = cv_event_source_disable_unref(f->post_change_timer);
    return r;
}

JournalFile *journal_file_close(JournalFile *f) {
    if (!f)
        return nullptr;
    check(f->newest_boot_id_prioq_idx == PRIOQ_IDX_NULL);
    mmap_cache_fd_free(f->cache_fd);
    if (f->close_fd)
        safe_close(f->fd);
    free(f->path);
    hashmap_free(f->chain_cache); // frees the items, too
    free(f->compress_buffer);
    free(f);
    return nullptr;
}

// ---- Ready for appending ----

int journal_file_set_offline_thread_join(JournalFile *f) {
    check(f);
    if (journal_file_offline_state(f) == OFFLINE_JOINED)
        return 0;
    void *result;
    const int r = pthread_join(f->offline_thread, &result);
    if (r > 0)
        return -r;
    __atomic_store_n(&f->offline_state, OFFLINE_JOINED, __ATOMIC_SEQ_CST);
    return mmap_cache_fd_got_sigbus(f->cache_fd) ? -EIO
                                                 : static_cast<int>(reinterpret_cast<intptr_t>(result));
}

// Calls off a thread that is only syncing; one that writes the state already is waited for, and so is one
// that gives back the end of an archived file: it would take along what is appended now.
static int stop_going_offline(JournalFile *f) {
    if (__atomic_load_n(&f->archive, __ATOMIC_ACQUIRE))
        return journal_file_set_offline_thread_join(f);
    for (;;) {
        const OfflineState state = journal_file_offline_state(f);
        switch (state) {
        case OFFLINE_JOINED:
        case OFFLINE_CANCEL: // it ends without touching the header
            return 0;
        case OFFLINE_SYNCING:
        case OFFLINE_AGAIN_FROM_SYNCING:
            if (journal_file_swap_offline_state(f, state, OFFLINE_CANCEL))
                return 0;
            break;
        case OFFLINE_AGAIN_FROM_OFFLINING:
            if (journal_file_swap_offline_state(f, state, OFFLINE_CANCEL))
                return journal_file_set_offline_thread_join(f);
            break;
        default:
            return journal_file_set_offline_thread_join(f);
        }
    }
}

int journal_file_set_online(JournalFile *f) {
    check(f);
    if (!journal_file_writable(f))
        return -EPERM;
    if (f->fd < 0 || !f->header)
        return -EINVAL;
    TRY(stop_going_offline(f));
    if (mmap_cache_fd_got_sigbus(f->cache_fd))
        return -EIO;
    if (f->header->state == STATE_ONLINE)
        return 0;
    if (f->header->state != STATE_OFFLINE)
        return -EINVAL;
    f->header->state = STATE_ONLINE;
    (void) fsync(f->fd);
    return 0;
}

// ---- Telling readers ----

void journal_file_post_change(JournalFile *f) {
    check(f);
    if (f->fd < 0)
        return;
    // Changes of mapped memory raise no events; this does, and readers that it wakes must see everything.
    __atomic_thread_fence(__ATOMIC_SEQ_CST);
    if (ftruncate(f->fd, f->last_stat.st_size) < 0)
        log_debug_errno(errno, "Failed to truncate file to its own size: %m");
}

static int on_post_change(cv_event_source *, uint64_t, void *userdata) {
    journal_file_post_change(static_cast<JournalFile *>(userdata));
    return 1;
}

int journal_file_enable_post_change_timer(JournalFile *f, cv_event *e, usec_t period) {
    check(f && e && period > 0);
    if (f->post_change_timer)
        return -EINVAL;
    OwnedEventSource timer;
    TRY(cv_event_add_time(e, Out(timer), CLOCK_MONOTONIC, 0, 0, on_post_change, f));
    TRY(cv_event_source_set_enabled(timer.get(), CV_EVENT_OFF));
    f->post_change_timer = timer.release();
    f->post_change_timer_period = period;
    return 0;
}
