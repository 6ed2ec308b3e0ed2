#pragma once
// One journal file that is open, for reading or for appending, and access to the objects in it.
//
//     OwnedMMapCache cache(mmap_cache_new());
//     OwnedJournalFile f;
//     TRY(journal_file_open(-EBADF, "/var/log/a.journal", O_RDWR | O_CREAT, JOURNAL_FILE_COMPRESS, 0640,
//     UINT64_MAX,
//                           nullptr, cache.get(), nullptr, Out(f)));
//
// One thread works with a file; only its closing may go on in another, see
// shared/journal-files/file-archiving.h.
#include "basic/collections/hash-containers.h"
#include "basic/collections/priority-queue.h"
#include "basic/io/compression.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"
#include "libcorvane/cv-journal/journal-format.h"
#include "libcorvane/cv-journal/mapped-files.h"

#include <errno.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <sys/uio.h>

struct cv_event;
struct cv_event_source;

enum JournalFileFlags : unsigned {
    JOURNAL_FILE_COMPRESS = 1u << 0,
    JOURNAL_FILE_SEAL = 1u << 1, // has no effect
    JOURNAL_FILE_STRICT_ORDER = 1u << 2,
    _JOURNAL_FILE_FLAGS_MAX = (1u << 3) - 1,
};
CV_FLAGS(JournalFileFlags);

struct JournalMetrics {                   // in bytes; UINT64_MAX: chosen automatically, 0: without limit
    uint64_t max_size;                    // of one file
    uint64_t min_size;                    // to which a file may grow on a full disk, too
    uint64_t max_use, min_use, keep_free; // of all files
    uint64_t n_max_files;
};

// What a reader has found in a file, or looks for.
enum LocationType : int {
    LOCATION_HEAD,
    LOCATION_TAIL,
    LOCATION_DISCRETE, // at an entry
    LOCATION_SEEK,     // next to one
};

enum Direction : int { DIRECTION_UP, DIRECTION_DOWN }; // to older entries, to newer ones

enum OfflineState : int {
    OFFLINE_JOINED, // there is no thread
    OFFLINE_SYNCING,
    OFFLINE_OFFLINING,
    OFFLINE_CANCEL,
    OFFLINE_AGAIN_FROM_SYNCING,
    OFFLINE_AGAIN_FROM_OFFLINING,
    OFFLINE_DONE, // it may be joined
};

struct JournalFile {
    int fd;
    mode_t mode;
    int open_flags;
    bool close_fd, archive, strict_order;
    char *path;
    struct stat last_stat;
    usec_t last_stat_usec;

    Header *header;
    HashItem *data_hash_table, *field_hash_table; // mapped when they are first needed
    MMapFileDescriptor *cache_fd;
    OrderedHashmap *chain_cache; // see entry-search.cpp

    JournalMetrics metrics;
    uint64_t compress_threshold_bytes;
    void *compress_buffer; // holds the payload that was last unpacked
    cv_event_source *post_change_timer;
    usec_t post_change_timer_period;
    OfflineState offline_state; // atomic
    pthread_t offline_thread;

    // The place of a reader. The entries that begin before it lie before the reader, the others behind.
    uint64_t place; // 0: not known yet
    // From that place on, nothing matches up to this entry.
    uint64_t searched_place, searched_until;
    LocationType location_type;
    int last_direction;         // -EINVAL: none
    uint64_t last_newest_entry; // as the reader saw it
    unsigned last_look;         // at which it was new
    cv_id128_t file_id;         // also when the header can't be read any more
    // The entry that the file offers next.
    uint64_t current_offset, current_seqnum, current_realtime, current_monotonic, current_xor_hash;
    cv_id128_t current_boot_id;

    // The newest entry, as readers last saw it.
    cv_id128_t newest_boot_id, newest_machine_id;
    uint64_t newest_monotonic_usec, newest_realtime_usec;
    usec_t newest_mtime;
    unsigned newest_boot_id_prioq_idx;
    unsigned last_seen_generation; // the scan that found the file
};

CV_API_BEGIN
// Owns the descriptor on success. A new file goes on where the template ends. -EBADMSG, -ENODATA: damaged,
// -EHOSTDOWN: another machine's, -EPROTONOSUPPORT: of another version, -EBUSY: not closed, -ESHUTDOWN:
// archived.
int journal_file_open(int fd, const char *path, int open_flags, JournalFileFlags file_flags, mode_t mode,
                      uint64_t compress_threshold_bytes, JournalMetrics *metrics, MMapCache *mmap_cache,
                      JournalFile *template_file, JournalFile **ret);
JournalFile *journal_file_close(JournalFile *f); // what was appended needs journal_file_offline_close()
int journal_file_fstat(JournalFile *f);          // -EIDRM: somebody deleted the file
void journal_reset_metrics(JournalMetrics *m);
int journal_file_parse_uid_from_filename(const char *path, uid_t *ret);

// Tell readers of changes: now, or with the timer some time after the first one.
void journal_file_post_change(JournalFile *f);
int journal_file_enable_post_change_timer(JournalFile *f, cv_event *e, usec_t period);

bool journal_file_rotate_suggested(JournalFile *f, usec_t max_file_usec, int log_level);
void journal_file_print_header(JournalFile *f);
void journal_file_dump(JournalFile *f);

// Make a file ready for appending, and wait for a thread that closes it.
int journal_file_set_online(JournalFile *f);
int journal_file_set_offline_thread_join(JournalFile *f);

// Objects last until the next one of their type is asked for. -EBADMSG: it's damaged, -EADDRNOTAVAIL: beyond
// the end.
int journal_file_move_to_object(JournalFile *f, ObjectType type, uint64_t offset, Object **ret);
// Without mapping.
int journal_file_read_object_header(JournalFile *f, ObjectType type, uint64_t offset, Object *ret);
int journal_file_pin_object(JournalFile *f, Object *o);
uint64_t journal_file_entry_n_items(JournalFile *f, const Object *o);
uint64_t journal_file_entry_array_n_items(JournalFile *f, const Object *o);
uint64_t journal_file_hash_table_n_items(const Object *o);
uint64_t journal_file_hash_data(JournalFile *f, const void *data, size_t size);
const char *journal_object_type_to_string(ObjectType type);
CV_API_END

using OwnedJournalFile = Owned<JournalFile, journal_file_close>;

inline bool journal_file_writable(const JournalFile *f) { return (f->open_flags & O_ACCMODE) != O_RDONLY; }
inline bool JOURNAL_HEADER_COMPACT(const Header *h) {
    return h->incompatible_flags & HEADER_INCOMPATIBLE_COMPACT;
}
inline bool JOURNAL_HEADER_KEYED_HASH(const Header *h) {
    return h->incompatible_flags & HEADER_INCOMPATIBLE_KEYED_HASH;
}
Compression JOURNAL_FILE_COMPRESSION(const JournalFile *f); // of new payloads

// The thread that closes a file and the one that appends agree by this only.
inline OfflineState journal_file_offline_state(const JournalFile *f) {
    return __atomic_load_n(&f->offline_state, __ATOMIC_SEQ_CST);
}
inline bool journal_file_swap_offline_state(JournalFile *f, OfflineState from, OfflineState to) {
    return __atomic_compare_exchange_n(&f->offline_state, &from, to, false, __ATOMIC_SEQ_CST,
                                       __ATOMIC_SEQ_CST);
}

// Where the newest entry is; 0 without any. All lists of the older ones are complete, and it is in that of
// all.
inline uint64_t journal_file_newest_entry(const JournalFile *f) {
    const Header *h = f->header; // nobody appends to files with shorter ones
    return HEADER_HAS(h, tail_entry_offset) ? __atomic_load_n(&h->tail_entry_offset, __ATOMIC_ACQUIRE)
           : h->n_entries > 0               ? h->tail_object_offset
                                            : 0;
}

// Whether an error means damage, around which there is a way.
constexpr bool is_damaged(int error) { return error == -EBADMSG || error == -EADDRNOTAVAIL; }

// ---- What lies behind the fixed parts of objects ----

inline size_t journal_file_data_payload_offset(const JournalFile *f) {
    return JOURNAL_HEADER_COMPACT(f->header) ? DATA_PAYLOAD_COMPACT : DATA_PAYLOAD_REGULAR;
}
inline size_t journal_file_entry_item_size(const JournalFile *f) {
    return JOURNAL_HEADER_COMPACT(f->header) ? sizeof(uint32_t) : sizeof(EntryItem);
}
inline size_t journal_file_entry_array_item_size(const JournalFile *f) {
    return JOURNAL_HEADER_COMPACT(f->header) ? sizeof(uint32_t) : sizeof(uint64_t);
}
template <typename Item> Item *object_items(const void *o, size_t fixed_size) { // they are aligned
    return reinterpret_cast<Item *>(const_cast<char *>(static_cast<const char *>(o)) + fixed_size);
}
inline uint64_t journal_file_entry_item_object_offset(const JournalFile *f, const Object *o, uint64_t i) {
    return JOURNAL_HEADER_COMPACT(f->header)
               ? object_items<uint32_t>(o, sizeof(EntryObject))[i]
               : object_items<EntryItem>(o, sizeof(EntryObject))[i].object_offset;
}
inline uint64_t journal_file_entry_array_item(const JournalFile *f, const Object *o, uint64_t i) {
    return JOURNAL_HEADER_COMPACT(f->header) ? object_items<uint32_t>(o, sizeof(EntryArrayObject))[i]
                                             : object_items<uint64_t>(o, sizeof(EntryArrayObject))[i];
}
