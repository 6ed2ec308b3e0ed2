/*
 * Checks a whole journal file for consistency and reports the first problem with its offset. One
 * pass walks all objects in file order, checks each by itself and writes the offsets of data
 * objects, entries and entry arrays to temporary lists. After the totals have been compared with
 * the header, the second pass follows the main entry array down to the data objects, and the third
 * goes from the hash table back to the entries. Both look offsets up in the lists, which must be
 * flushed before that. All mappings share one cache, so object pointers are fetched again after
 * calls that map something else.
 */
#include "shared/journal-files/file-verification.h"

#include "basic/files/temporary-files.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "libcorvane/cv-journal/journal-appending.h"

#include <stddef.h>
#include <stdio.h>
#include <sys/mman.h>
#include <unistd.h>

constexpr usec_t BETWEEN_UPDATES = 40 * USEC_PER_MSEC, BETWEEN_LOOKS = 10 * USEC_PER_MSEC;
// Objects take the range from 0 to 32767, the main entry array begins at 32768 and the hash table
// at 49152. Each of the last two can add up to 16383, so the end is 49152 + 16383 = 65535.
constexpr uint64_t PROGRESS_MAX = 65535, ALL_OBJECTS = 32768, ALL_ENTRIES = 49152, PASS_SHARE = 16383;

// ---- Progress ----

static void clear_progress() {
    if (on_tty()) {
        // The bar takes three quarters of the columns and the percentage behind it 5 places, as in
        // " 100%".
        printf("\r%*s\r", static_cast<int>(columns() * 3 / 4 + 5), "");
        fflush(stdout);
    }
}

namespace {

class Progress {
public:
    explicit Progress(bool show) : show_(show && on_tty()) {}

    void update(uint64_t done) { // of PROGRESS_MAX
        if (!show_)
            return;
        const usec_t time = now(CLOCK_MONOTONIC);
        // Redrawing at each object would cost more than the checks, so updates that come too early
        // are dropped. The first one passes because last_ is still 0.
        if (last_ != 0 && last_ + BETWEEN_UPDATES > time)
            return;
        last_ = time;
        // With 80 columns the width is 60; done = 32768 fills 60 * 32768 / 65535 = 30 of them and
        // shows 50%.
        const uint64_t width = columns() * 3 / 4, filled = width * done / PROGRESS_MAX;
        const bool colors = colors_enabled();
        fputs(colors ? "\r\033[?25l\033[0;1;32m" : "\r", stdout);
        for (uint64_t i = 0; i < width; i++)
            fputs(i < filled ? "█" : i == filled && colors ? "\033[0m░" : "░", stdout);
        // The loop resets the colour at the first empty place. A full bar has none, so it happens
        // here.
        if (filled == width && colors)
            fputs("\033[0m", stdout);
        printf(" %3lu%%\r%s", 100 * done / PROGRESS_MAX, colors ? "\033[?25h" : "");
        fflush(stdout);
    }
    // The share of one pass, which begins at a place of the whole.
    void update(uint64_t begin, uint64_t i, uint64_t n) { update(begin + (n ? PASS_SHARE * i / n : 0)); }

private:
    bool show_;
    usec_t last_ = 0;
};

// The offsets of all objects of one kind, as they come in the file. They may be more than memory holds.
class OffsetList {
public:
    // The mapping goes first: the stream, which is destroyed after this body, closes the
    // descriptor below it.
    ~OffsetList() { mmap_cache_fd_free(mapped_); }

    // The same temporary file is written through the stream and read through the mapping. Until
    // the stream has taken the descriptor over, fd closes it on errors.
    int open(MMapCache *cache, const char *name) {
        const char *directory;
        int r = var_tmp_dir(&directory);
        if (r < 0)
            return log_error_errno(r, "Failed to determine temporary directory: %m");
        r = open_tmpfile_unlinkable(directory, O_RDWR | O_CLOEXEC);
        if (r < 0)
            return log_error_errno(r, "Failed to create %s file: %m", name);
        OwnedFd fd(r);
        r = mmap_cache_add_fd(cache, fd.get(), PROT_READ | PROT_WRITE, &mapped_);
        if (r < 0)
            return log_error_errno(r, "Failed to cache %s file: %m", name);
        stream_.reset(fdopen(fd.get(), "w+"));
        if (!stream_)
            return log_error_errno(errno, "Failed to open %s file stream: %m", name);
        (void) fd.release();
        return 0;
    }
    int add(uint64_t offset) {
        n_++;
        // A short write needn't set errno. Cleared before, it tells a real cause from none, which
        // becomes -EIO.
        errno = 0;
        return fwrite(&offset, sizeof offset, 1, stream_.get()) == 1 ? 0 : errno > 0 ? -errno : -EIO;
    }
    // Must come between the last add() and the first contains(): offsets still in the stream's
    // buffer wouldn't be seen through the mapping.
    int finish(const char *name) {
        const int r = fflush_and_check(stream_.get());
        return r < 0 ? log_error_errno(r, "Failed to flush %s file stream: %m", name) : 0;
    }
    // A binary search, which works because the walk through the file adds rising offsets. Gives 1
    // or 0, or an error if the list can't be mapped.
    int contains(uint64_t offset) const {
        for (uint64_t low = 0, high = n_; low < high;) {
            const uint64_t middle = (low + high) / 2;
            void *p;
            TRY(mmap_cache_fd_get(mapped_, MMAP_CACHE_CATEGORY_ANY, false, middle * sizeof offset,
                                  sizeof offset, nullptr, &p));
            const uint64_t found = *static_cast<uint64_t *>(p);
            if (found == offset)
                return 1;
            // As low becomes middle and not middle + 1, a range of one would repeat forever. In
            // 256, 512, 768, 1024 the search for 600 meets 768, then 512, then 512 again with low
            // = 1 and high = 2, and ends.
            if (low + 1 >= high)
                return 0;
            (offset < found ? high : low) = middle;
        }
        return 0;
    }
    uint64_t size() const { return n_; }

private:
    MMapFileDescriptor *mapped_ = nullptr;
    OwnedStream stream_;
    uint64_t n_ = 0;
};

class Verification {
public:
    // The header stays mapped and is read live, so its fields may change during the checks if
    // somebody writes to the file.
    Verification(JournalFile *f, bool show_progress) : f_(f), h_(f->header), progress_(show_progress) {}

    int run();
    // After the first pass this stays at the tail object, also when a later pass finds the
    // problem.
    uint64_t reached() const { return p_; }
    bool is_in_use() const;

private:
    int open_lists();
    int check_reserved_bytes();
    int check_all_objects();
    int check_object(uint64_t p, Object *o);
    int check_entry_order(uint64_t p, const EntryObject &e);
    int check_table(uint64_t p, const Object *o, uint64_t offset, uint64_t size, unsigned &seen);
    int check_totals();
    int check_tail();
    int check_entry_array();
    int check_entry(uint64_t p, bool is_last);
    int is_in_hash_table(uint64_t hash, uint64_t p);
    int check_hash_table();
    int check_data(uint64_t p, const Object *o);
    int check_data_entry(uint64_t p, uint64_t entry);

    JournalFile *f_;
    const Header *h_;
    // Taken before the checks begin and compared afterwards by is_in_use(). The initial values use
    // f_ and h_, which therefore have to be declared above.
    const uint64_t n_before_ = h_->n_objects, newest_before_ = journal_file_newest_entry(f_);
    Progress progress_;
    OffsetList data_, entries_, arrays_;
    // p_ is the place in the first pass. Fields are merely counted, as nothing refers to their
    // offsets later.
    uint64_t p_ = 0, n_objects_ = 0, n_fields_ = 0;
    unsigned data_tables_ = 0, field_tables_ = 0;
    bool entry_seen_ = false, main_array_seen_ = false;
    uint64_t entry_ = 0, seqnum_ = 0, realtime_ = 0, monotonic_ = 0; // of the last entry
    cv_id128_t boot_id_ = {};
};

} // namespace

// A problem ends everything: return PROBLEM(offset, "Bad size: %lu", size);
#define REPORT(offset, level, error, format, ...)                                                            \
    (clear_progress(), log_full_errno(level, error, "%06lx: " format,                                        \
                                      static_cast<uint64_t>(offset) __VA_OPT__(, ) __VA_ARGS__))
// Has the negative error as its value, so it can stand behind a return. The bar is wiped first, so
// that the message doesn't end up in it.
#define PROBLEM(offset, ...) REPORT(offset, LOG_ERR, synthetic_errno(EBADMSG), __VA_ARGS__)

// ---- One object by itself ----

static int hash_payload(JournalFile *f, const Object *o, uint64_t offset, const void *payload, uint64_t size,
                        uint64_t *ret) {
    Compression c;
    // The hash is that of the plain payload, so compressed data are unpacked first. With two
    // compression flags at once no case fits, and the object is refused.
    switch (o->object.flags & OBJECT_COMPRESSION_MASK) {
    case 0:
        *ret = journal_file_hash_data(f, payload, size);
        return 0;
    case OBJECT_COMPRESSED_XZ:
        c = COMPRESSION_XZ;
        break;
    case OBJECT_COMPRESSED_LZ4:
        c = COMPRESSION_LZ4;
        break;
    case OBJECT_COMPRESSED_ZSTD:
        c = COMPRESSION_ZSTD;
        break;
    default:
        return -EBADMSG;
    }
    void *buffer = nullptr;
    // Frees the buffer on each way out, also when unpacking fails halfway.
    const OnExit free_buffer([&] { free(buffer); });
    size_t unpacked;
    const int r = decompress_payload(c, payload, size, &buffer, &unpacked);
    if (r < 0)
        return REPORT(offset, LOG_ERR, r, "%s decompression failed: %m", compression_to_string(c));
    *ret = journal_file_hash_data(f, buffer, unpacked);
    return 0;
}

// The caller must have made sure that the object is larger than its fixed part, or the subtraction
// would wrap to a huge payload size.
static int verify_payload(JournalFile *f, uint64_t offset, const Object *o, size_t fixed, uint64_t stored) {
    uint64_t hash;
    TRY(hash_payload(f, o, offset, object_items<char>(o, fixed), o->object.size - fixed, &hash));
    if (hash != stored)
        return PROBLEM(offset, "Invalid hash (%08lx vs. %08lx)", stored, hash);
    return 0;
}

// Objects begin at multiples of 8, and 0, which stands for "none", passes as well. Several offsets
// can be tested at once by joining them with "|", because a low bit set in one shows in the
// result: 16 | 24 | 12 is 28, and 28 % 8 is 4.
static constexpr bool is_aligned(uint64_t offset) { return offset % 8 == 0; }

static int verify_data_object(JournalFile *f, uint64_t offset, const Object *o) {
    const DataObject &d = o->data;
    const size_t fixed = journal_file_data_payload_offset(f);
    // Data without entries are reported but accepted, as long as the count is 0 too. A writer adds
    // the data before the entry that refers to them.
    if (d.entry_offset == 0)
        REPORT(offset, LOG_WARNING, 0, "Unused data (entry_offset==0)");
    if ((d.entry_offset == 0) != (d.n_entries == 0))
        return PROBLEM(offset, "Bad n_entries: %lu", d.n_entries);
    // This must precede the payload check, which subtracts the fixed part from the size.
    if (o->object.size <= fixed)
        return PROBLEM(offset, "Bad object size (<= %zu): %lu", fixed, o->object.size);
    TRY(verify_payload(f, offset, o, fixed, d.hash));
    if (!is_aligned(d.next_hash_offset | d.next_field_offset | d.entry_offset | d.entry_array_offset))
        return PROBLEM(offset,
                       "Invalid offset (next_hash_offset=%06lx, next_field_offset=%06lx, entry_offset=%06lx, "
                       "entry_array_offset=%06lx",
                       d.next_hash_offset, d.next_field_offset, d.entry_offset, d.entry_array_offset);
    return 0;
}

static int verify_entry_object(JournalFile *f, uint64_t offset, const Object *o) {
    const EntryObject &e = o->entry;
    const uint64_t size = o->object.size, n = journal_file_entry_n_items(f, o);
    // The items have to fill the object exactly. Their size depends on the file, hence the call.
    if ((size - sizeof(EntryObject)) % journal_file_entry_item_size(f) != 0)
        return PROBLEM(offset, "Bad entry size (<= %zu): %lu", sizeof(EntryObject), size);
    if (n == 0)
        return PROBLEM(offset, "Invalid number items in entry: %lu", n);
    if (e.seqnum == 0)
        return PROBLEM(offset, "Invalid entry seqnum: %lx", e.seqnum);
    if (!valid_realtime(e.realtime))
        return PROBLEM(offset, "Invalid entry realtime timestamp: %lu", e.realtime);
    if (!valid_monotonic(e.monotonic))
        return PROBLEM(offset, "Invalid entry monotonic timestamp: %lu", e.monotonic);
    // Unlike in entry arrays, 0 is no free slot here: each item of an entry must lead to a data
    // object.
    for (uint64_t i = 0; i < n; i++)
        if (const uint64_t q = journal_file_entry_item_object_offset(f, o, i); q == 0 || !is_aligned(q))
            return PROBLEM(offset, "Invalid entry item (%lu/%lu) offset: %06lx", i, n, q);
    return 0;
}

// Looks at the offsets alone. Whether the chains behind them hold together is for
// check_hash_table() to find out, once all data objects are known.
static int verify_table_object(uint64_t offset, const Object *o) {
    const char *name = journal_object_type_to_string(static_cast<ObjectType>(o->object.type));
    const uint64_t size = o->object.size, n = journal_file_hash_table_n_items(o);
    if (n == 0 || size % sizeof(HashItem) != 0)
        return PROBLEM(offset, "Invalid %s size: %lu", name, size);
    const char *kind = o->object.type == OBJECT_DATA_HASH_TABLE ? "data" : "field";
    const HashItem *items = object_items<HashItem>(o, sizeof(ObjectHeader));
    for (uint64_t i = 0; i < n; i++) {
        const uint64_t head = items[i].head_hash_offset, tail = items[i].tail_hash_offset;
        if (!is_aligned(head))
            return PROBLEM(offset, "Invalid %s hash table item (%lu/%lu) head_hash_offset: %06lx", kind, i, n,
                           head);
        if (!is_aligned(tail))
            return PROBLEM(offset, "Invalid %s hash table item (%lu/%lu) tail_hash_offset: %06lx", kind, i, n,
                           tail);
        // A bucket is either empty, with both offsets 0, or has both a first and a last object.
        if ((head == 0) != (tail == 0))
            return PROBLEM(
                offset, "Invalid %s hash table item (%lu/%lu): head_hash_offset=%06lx tail_hash_offset=%06lx",
                kind, i, n, head, tail);
    }
    return 0;
}

static int verify_array_object(JournalFile *f, uint64_t offset, const Object *o) {
    const uint64_t size = o->object.size, n = journal_file_entry_array_n_items(f, o);
    if (n == 0 || (size - sizeof(EntryArrayObject)) % journal_file_entry_array_item_size(f) != 0)
        return PROBLEM(offset, "Invalid object entry array size: %lu", size);
    if (!is_aligned(o->entry_array.next_entry_array_offset))
        return PROBLEM(offset, "Invalid object entry array next_entry_array_offset: %06lx",
                       o->entry_array.next_entry_array_offset);
    // 0 is allowed, because arrays are made larger than needed and unused slots at the end stay 0.
    for (uint64_t i = 0; i < n; i++)
        if (const uint64_t q = journal_file_entry_array_item(f, o, i); !is_aligned(q))
            return PROBLEM(offset, "Invalid object entry array item (%lu/%lu): %06lx", i, n, q);
    return 0;
}

// Checks what can be told from one object without looking at any other. It runs before the offset
// gets into a list, so later passes meet objects that have passed.
static int journal_file_object_verify(JournalFile *f, uint64_t offset, const Object *o) {
    const auto type = static_cast<ObjectType>(o->object.type);
    if (o->object.flags & OBJECT_COMPRESSION_MASK && type != OBJECT_DATA)
        return PROBLEM(offset,
                       "Found compressed object of type %s that isn't of type data, which is not allowed.",
                       journal_object_type_to_string(type));
    switch (type) {
    case OBJECT_DATA:
        return verify_data_object(f, offset, o);
    case OBJECT_FIELD:
        // A field without a name is refused, and the size is known to be large enough before the
        // payload is hashed.
        if (o->object.size <= sizeof(FieldObject))
            return PROBLEM(offset, "Bad field size (<= %zu): %lu", sizeof(FieldObject), o->object.size);
        TRY(verify_payload(f, offset, o, sizeof(FieldObject), o->field.hash));
        if (!is_aligned(o->field.next_hash_offset | o->field.head_data_offset))
            return PROBLEM(offset, "Invalid offset (next_hash_offset=%06lx, head_data_offset=%06lx",
                           o->field.next_hash_offset, o->field.head_data_offset);
        return 0;
    case OBJECT_ENTRY:
        return verify_entry_object(f, offset, o);
    case OBJECT_DATA_HASH_TABLE:
    case OBJECT_FIELD_HASH_TABLE:
        return verify_table_object(offset, o);
    case OBJECT_ENTRY_ARRAY:
        return verify_array_object(f, offset, o);
    default:
        return 0; // tags were checked when they were mapped
    }
}

// ---- All objects in their order ----

int Verification::open_lists() {
    // The lists share the cache of the journal file itself. Looking something up in them may
    // therefore push out a window in which an object was mapped.
    MMapCache *cache = mmap_cache_fd_cache(f_->cache_fd);
    TRY(data_.open(cache, "data"));
    TRY(entries_.open(cache, "entry"));
    return arrays_.open(cache, "entry array");
}

int Verification::check_reserved_bytes() {
    // The offset in the message is that of the very byte that isn't 0.
    for (size_t i = 0; i < sizeof h_->reserved; i++)
        if (h_->reserved[i] != 0)
            return PROBLEM(offsetof(Header, reserved) + i, "Reserved field is non-zero");
    return 0;
}

int Verification::check_entry_order(uint64_t p, const EntryObject &e) {
    // The first entry has no predecessor, so it is compared with what the header says about the
    // head.
    if (!entry_seen_) {
        if (e.seqnum != h_->head_entry_seqnum)
            return PROBLEM(p, "Head entry sequence number incorrect (%lu != %lu)", e.seqnum,
                           h_->head_entry_seqnum);
        if (e.realtime != h_->head_entry_realtime)
            return PROBLEM(p, "Head entry realtime timestamp incorrect (%lu != %lu)", e.realtime,
                           h_->head_entry_realtime);
    } else if (seqnum_ >= e.seqnum)
        return PROBLEM(p, "Entry sequence number out of synchronization (%lu >= %lu)", seqnum_, e.seqnum);
    else if (cv_id128_equal(boot_id_, e.boot_id) && monotonic_ > e.monotonic)
        return PROBLEM(p, "Entry timestamp out of synchronization (%lu > %lu)", monotonic_, e.monotonic);
    // Remembered for the next entry and, after the last one, for check_tail().
    entry_seen_ = true;
    entry_ = p;
    seqnum_ = e.seqnum;
    realtime_ = e.realtime;
    monotonic_ = e.monotonic;
    boot_id_ = e.boot_id;
    return 0;
}

// The header's offset points behind the object header, to the items, and its size leaves that
// header out too. Serves both kinds of tables; seen is the counter of the kind in question.
int Verification::check_table(uint64_t p, const Object *o, uint64_t offset, uint64_t size, unsigned &seen) {
    const char *name = journal_object_type_to_string(static_cast<ObjectType>(o->object.type));
    if (seen > 1)
        return PROBLEM(p, "More than one %s: %u", name, seen);
    if (offset != p + sizeof(ObjectHeader))
        return PROBLEM(p, "Header offset for %s invalid (%lu != %lu)", name, offset,
                       p + sizeof(ObjectHeader));
    if (size != o->object.size - sizeof(ObjectHeader))
        return PROBLEM(p, "Header size for %s invalid (%lu != %lu)", name, size,
                       o->object.size - sizeof(ObjectHeader));
    seen++;
    return 0;
}

int Verification::check_object(uint64_t p, Object *o) {
    const int r = journal_file_object_verify(f_, p, o);
    if (r < 0)
        return REPORT(p, LOG_ERR, r, "Invalid object contents: %m");
    constexpr struct {
        ObjectFlags object;
        HeaderIncompatibleFlags header;
        const char *name;
    } compressions[] = {{OBJECT_COMPRESSED_XZ, HEADER_INCOMPATIBLE_COMPRESSED_XZ, "XZ"},
                        {OBJECT_COMPRESSED_LZ4, HEADER_INCOMPATIBLE_COMPRESSED_LZ4, "LZ4"},
                        {OBJECT_COMPRESSED_ZSTD, HEADER_INCOMPATIBLE_COMPRESSED_ZSTD, "ZSTD"}};
    // The header has to announce each compression in use, since readers decide by its flags
    // whether they can handle the file.
    for (const auto &c : compressions)
        if (o->object.flags & c.object && !(h_->incompatible_flags & c.header))
            return PROBLEM(p, "%s compressed object in file without %s compression", c.name, c.name);

    switch (o->object.type) {
    case OBJECT_DATA:
        return data_.add(p);
    case OBJECT_FIELD:
        n_fields_++;
        return 0;
    case OBJECT_ENTRY:
        // The offset is recorded before the order is checked, so entries_.size() also serves as
        // the count of entries.
        TRY(entries_.add(p));
        return check_entry_order(p, o->entry);
    case OBJECT_DATA_HASH_TABLE:
        return check_table(p, o, h_->data_hash_table_offset, h_->data_hash_table_size, data_tables_);
    case OBJECT_FIELD_HASH_TABLE:
        return check_table(p, o, h_->field_hash_table_offset, h_->field_hash_table_size, field_tables_);
    case OBJECT_ENTRY_ARRAY:
        // The header names the first array of the main chain. Here it is noted that an array
        // really begins there, which check_totals() asks for later.
        if (p == h_->entry_array_offset) {
            if (main_array_seen_)
                return PROBLEM(p, "More than one main entry array");
            main_array_seen_ = true;
        }
        return arrays_.add(p);
    // Sealed files are turned away before the checks start, so there can be no tags here.
    case OBJECT_TAG:
        return PROBLEM(p, "Tag object in file without sealing");
    default:
        return 0;
    }
}

int Verification::check_all_objects() {
    // A tail offset of 0 means that there are no objects, and the loop doesn't start.
    const uint64_t tail = h_->tail_object_offset;
    for (p_ = h_->header_size; tail != 0;) {
        // p_ may already lie beyond a wrong tail offset, so the share is capped.
        progress_.update(p_ < tail ? (ALL_OBJECTS - 1) * p_ / tail : ALL_OBJECTS - 1);
        Object *o;
        // OBJECT_UNUSED stands for any type, as it isn't known yet what is there.
        const int r = journal_file_move_to_object(f_, OBJECT_UNUSED, p_, &o);
        if (r < 0)
            return REPORT(p_, LOG_ERR, r, "Invalid object: %m");
        // The walk has stepped over the tail without landing on it, so the header's offset isn't
        // the beginning of an object.
        if (p_ > tail)
            return PROBLEM(offsetof(Header, tail_object_offset), "Invalid tail object pointer (%lu > %lu)",
                           p_, tail);
        n_objects_++;
        const uint64_t size = o->object.size;
        TRY(check_object(p_, o));
        if (p_ == tail)
            break;
        // The next object begins at the next multiple of 8: a size of 75 moves on by 80, one of 80
        // also by 80.
        p_ += (size + 7) & ~uint64_t{7};
    }
    return 0;
}

int Verification::check_totals() {
    const struct {
        const char *what;
        size_t field;
        uint64_t counted, stated;
        // Headers of older files are shorter and lack some counters. Those are skipped, as
        // whatever lies there isn't a count.
        bool has_field = true;
    } totals[] = {
        {"Object", offsetof(Header, n_objects), n_objects_, h_->n_objects},
        {"Entry", offsetof(Header, n_entries), entries_.size(), h_->n_entries},
        {"Data", offsetof(Header, n_data), data_.size(), h_->n_data, HEADER_HAS(h_, n_data)},
        {"Field", offsetof(Header, n_fields), n_fields_, h_->n_fields, HEADER_HAS(h_, n_fields)},
        {"Tag", offsetof(Header, n_tags), 0, h_->n_tags, HEADER_HAS(h_, n_tags)},
        {"Entry array", offsetof(Header, n_entry_arrays), arrays_.size(), h_->n_entry_arrays,
         HEADER_HAS(h_, n_entry_arrays)},
    };
    for (const auto &t : totals)
        if (t.has_field && t.counted != t.stated)
            return PROBLEM(t.field, "%s number mismatch (%lu != %lu)", t.what, t.counted, t.stated);
    // The header may name an offset at which the walk met no entry array.
    if (h_->entry_array_offset != 0 && !main_array_seen_)
        return PROBLEM(0, "Missing main entry array");
    // Without entries there is nothing with which the tail fields could be compared.
    return entry_seen_ ? check_tail() : 0;
}

int Verification::check_tail() {
    if (seqnum_ != h_->tail_entry_seqnum)
        return PROBLEM(offsetof(Header, tail_entry_seqnum),
                       "Tail entry sequence number incorrect (%lu != %lu)", seqnum_, h_->tail_entry_seqnum);
    // The monotonic time counts from the start of the machine, so it is compared only if the
    // header's boot ID is that of the last entry and the flag vouches for its meaning.
    if (cv_id128_equal(boot_id_, h_->tail_entry_boot_id) &&
        h_->compatible_flags & HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID && monotonic_ != h_->tail_entry_monotonic)
        return PROBLEM(0, "Invalid tail monotonic timestamp (%lu != %lu)", monotonic_,
                       h_->tail_entry_monotonic);
    if (realtime_ != h_->tail_entry_realtime)
        return PROBLEM(0, "Invalid tail realtime timestamp (%lu != %lu)", realtime_, h_->tail_entry_realtime);
    if (HEADER_HAS(h_, tail_entry_offset) && entry_ != h_->tail_entry_offset) // where readers end
        return PROBLEM(offsetof(Header, tail_entry_offset), "Invalid tail entry offset (%lu != %lu)", entry_,
                       h_->tail_entry_offset);
    return 0;
}

// ---- Entries, and what they refer to ----

int Verification::is_in_hash_table(uint64_t hash, uint64_t p) {
    const uint64_t n = h_->data_hash_table_size / sizeof(HashItem);
    if (n == 0)
        return 0;
    const int r = journal_file_map_data_hash_table(f_);
    if (r < 0)
        return log_error_errno(r, "Failed to map data hash table: %m");
    // Offsets in a chain must rise. The condition q > last ends the search both at the 0 after the
    // last object and at a jump backwards, so a loop can't hold it up.
    for (uint64_t q = f_->data_hash_table[hash % n].head_hash_offset, last = 0; q > last;) {
        if (q == p)
            return 1;
        Object *o;
        TRY(journal_file_move_to_object(f_, OBJECT_DATA, q, &o));
        last = q;
        q = o->data.next_hash_offset;
    }
    return 0;
}

// Follows an entry to each of its data objects, and from there back: the object must be known, be
// found by its hash and refer to this entry.
int Verification::check_entry(uint64_t p, bool is_last) {
    Object *o;
    TRY(journal_file_move_to_object(f_, OBJECT_ENTRY, p, &o));
    for (uint64_t i = 0, n = journal_file_entry_n_items(f_, o); i < n; i++) {
        // The checks of the previous item mapped other objects, so the entry is fetched anew for
        // each one.
        TRY(journal_file_move_to_object(f_, OBJECT_ENTRY, p, &o));
        const uint64_t q = journal_file_entry_item_object_offset(f_, o, i);
        // An offset in no list may point into the middle of an object. Asking first keeps the code
        // from reading such bytes as a data object.
        if (TRY(data_.contains(q)) == 0)
            return PROBLEM(p, "Invalid data object of entry");
        Object *d;
        TRY(journal_file_move_to_object(f_, OBJECT_DATA, q, &d));
        if (TRY(is_in_hash_table(d->data.hash, q)) == 0)
            return PROBLEM(p, "Data object missing from hash table");
        // The search in the hash table may have moved the window away from this object.
        TRY(journal_file_move_to_object(f_, OBJECT_DATA, q, &d));
        // Whoever wrote the last one may have been stopped before its end.
        if (TRY(journal_file_move_to_entry_by_offset_for_data(f_, d, p, DIRECTION_DOWN, nullptr, nullptr)) ==
                0 &&
            !is_last)
            return PROBLEM(p, "Entry object not referenced by linked data object at %06lx", q);
    }
    return 0;
}

int Verification::check_entry_array() {
    const uint64_t n = h_->n_entries;
    uint64_t i = 0, last = 0;
    // The loop runs until all entries that the header counts have been met, not until the chain
    // ends. Slots and arrays beyond them aren't looked at.
    for (uint64_t a = h_->entry_array_offset, next; i < n; a = next) {
        progress_.update(ALL_OBJECTS, i, n);
        if (a == 0)
            return PROBLEM(0, "Array chain too short at %lu of %lu", i, n);
        if (TRY(arrays_.contains(a)) == 0)
            return PROBLEM(a, "Invalid array %lu of %lu", i, n);
        Object *o;
        TRY(journal_file_move_to_object(f_, OBJECT_ENTRY_ARRAY, a, &o));
        next = o->entry_array.next_entry_array_offset;
        // Arrays are appended to the file, so a later one lies further on. Demanding this rules
        // out loops without a list of visited arrays.
        if (next != 0 && next <= a)
            return PROBLEM(a, "Array chain has cycle at %lu of %lu (jumps back from to %06lx)", i, n, next);
        for (uint64_t j = 0, m = journal_file_entry_array_n_items(f_, o); i < n && j < m; i++, j++) {
            const uint64_t p = journal_file_entry_array_item(f_, o, j);
            // As last begins at 0, this also catches an empty slot among the used ones, besides
            // duplicates and wrong order.
            if (p <= last)
                return PROBLEM(a, "Entry array not sorted at %lu of %lu", i, n);
            last = p;
            if (TRY(entries_.contains(p)) == 0)
                return PROBLEM(a, "Invalid array entry at %lu of %lu", i, n);
            // For the newest entry a missing reference from its data is accepted, so it has to be
            // marked.
            TRY(check_entry(p, i + 1 == n));
            TRY(journal_file_move_to_object(f_, OBJECT_ENTRY_ARRAY, a, &o)); // others took its place
        }
    }
    return 0;
}

// ---- Payloads, and the entries that have them ----

int Verification::check_data_entry(uint64_t p, uint64_t entry) {
    if (TRY(entries_.contains(entry)) == 0)
        return PROBLEM(p, "Data object references invalid entry at %06lx", entry);
    if (TRY(journal_file_move_to_entry_by_offset(f_, entry, DIRECTION_DOWN, nullptr, nullptr)) == 0)
        return PROBLEM(entry, "Entry object doesn't exist in the main entry array");
    return 0;
}

// Goes through the entries of one data object. Their number, the array and the first entry are
// copied at the start, because o may become invalid as soon as something else is mapped.
int Verification::check_data(uint64_t p, const Object *o) {
    const uint64_t n = o->data.n_entries;
    uint64_t a = o->data.entry_array_offset, last = o->data.entry_offset;
    // The first entry stands in the object itself, so an array makes sense from the second one on.
    if (a != 0 && n < 2)
        return PROBLEM(p, "Entry array present (entry_array_offset=%06lx, but n_entries=%lu)", a, n);
    if (n == 0)
        return 0;
    TRY(check_data_entry(p, last));
    // Counting starts at 1 for the entry already checked. With 4 entries and a first array of 2
    // items, that one supplies two and the next array the last.
    for (uint64_t i = 1, next; i < n; a = next) {
        if (a == 0)
            return PROBLEM(p, "Array chain too short");
        if (TRY(arrays_.contains(a)) == 0)
            return PROBLEM(p, "Invalid array offset %06lx", a);
        Object *array;
        TRY(journal_file_move_to_object(f_, OBJECT_ENTRY_ARRAY, a, &array));
        next = array->entry_array.next_entry_array_offset;
        // The same rule as for the main chain: going forward only, the walk must end.
        if (next != 0 && next <= a)
            return PROBLEM(p, "Array chain has cycle (jumps back from %06lx to %06lx)", a, next);
        for (uint64_t j = 0, m = journal_file_entry_array_n_items(f_, array); i < n && j < m; i++, j++) {
            const uint64_t q = journal_file_entry_array_item(f_, array, j);
            // In the first array, last is the entry in the object itself, so the items must also
            // lie behind that one.
            if (q <= last)
                return PROBLEM(p, "Data object's entry array not sorted (%lu <= %lu)", q, last);
            last = q;
            TRY(check_data_entry(p, q));
            // Checking the entry mapped other objects, and the loop still needs this array.
            TRY(journal_file_move_to_object(f_, OBJECT_ENTRY_ARRAY, a, &array));
        }
    }
    return 0;
}

int Verification::check_hash_table() {
    const uint64_t n = h_->data_hash_table_size / sizeof(HashItem);
    // Without buckets the division by n below would fail.
    if (n == 0)
        return 0;
    const int r = journal_file_map_data_hash_table(f_);
    if (r < 0)
        return log_error_errno(r, "Failed to map data hash table: %m");
    for (uint64_t i = 0; i < n; i++) {
        progress_.update(ALL_ENTRIES, i, n);
        uint64_t last = 0;
        // next is read from the object before check_data() runs, because the object may no longer
        // be mapped after that.
        for (uint64_t p = f_->data_hash_table[i].head_hash_offset, next; p != 0; p = next) {
            if (TRY(data_.contains(p)) == 0)
                return PROBLEM(p, "Invalid data object at hash entry %lu of %lu", i, n);
            Object *o;
            TRY(journal_file_move_to_object(f_, OBJECT_DATA, p, &o));
            next = o->data.next_hash_offset;
            if (next != 0 && next <= p)
                return PROBLEM(p, "Hash chain has a cycle in hash entry %lu of %lu", i, n);
            // An object belongs in the bucket that its hash gives: with 2048 buckets, hash 4099
            // belongs in bucket 3. Elsewhere readers wouldn't find it.
            if (o->data.hash % n != i)
                return PROBLEM(p, "Hash value mismatch in hash entry %lu of %lu", i, n);
            TRY(check_data(p, o));
            last = p;
        }
        // For an empty bucket last is still 0, which must then be the tail as well. Writers append
        // at the tail, so a wrong one would cut objects off.
        if (last != f_->data_hash_table[i].tail_hash_offset)
            return PROBLEM(0, "Tail hash pointer mismatch in hash table (%lu != %lu)", last,
                           f_->data_hash_table[i].tail_hash_offset);
    }
    return 0;
}

int Verification::run() {
    TRY(open_lists());
    // Other compatible flags don't keep readers out, but they may stand for things this code knows
    // nothing of, so no verdict is given.
    if (h_->compatible_flags & ~uint32_t{HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID})
        return log_error_errno(synthetic_errno(EOPNOTSUPP), "Cannot verify file with unknown extensions.");
    TRY(check_reserved_bytes());
    TRY(check_all_objects());
    TRY(check_totals());
    // From here on the lists are complete and are only read.
    TRY(data_.finish("data"));
    TRY(entries_.finish("entry"));
    TRY(arrays_.finish("entry array"));
    TRY(check_entry_array());
    return check_hash_table();
}

// A busy machine may hold a writer up in the middle of an entry, so this one gets a second to go on.
bool Verification::is_in_use() const {
    // The first look comes at once, then up to 100 more follow, 10 ms apart.
    for (usec_t waited = 0;; waited += BETWEEN_LOOKS, usleep(BETWEEN_LOOKS)) {
        if (h_->n_objects != n_before_ || journal_file_newest_entry(f_) != newest_before_)
            return true;
        // A file that isn't marked as online has no writer to wait for, so damage there is
        // reported without delay.
        if (h_->state != STATE_ONLINE || waited >= USEC_PER_SEC)
            return false;
    }
}

// Gives 0 for a sound file, -EBUSY if problems may come from a writer at work, and otherwise the
// error of the first problem. The times are set only on success; the unnamed one isn't touched.
int journal_file_verify(JournalFile *f, const char *key, usec_t *ret_first_contained, usec_t *,
                        usec_t *ret_last_contained, bool show_progress) {
    check(f);
    // Keys belong to sealed files. Neither a key nor a sealed file is accepted, as nothing here
    // could check the seals.
    if (key)
        return -EOPNOTSUPP;
    if (f->header->compatible_flags & HEADER_COMPATIBLE_SEALED)
        return -ENOKEY;
    Verification verification(f, show_progress);
    const int r = verification.run();
    if (show_progress)
        clear_progress();
    // Other errors, such as a lack of memory or of temporary space, say nothing about the file and
    // are passed on without talk of corruption.
    const bool seems_damaged = is_damaged(r) || r == -EIO;
    if (seems_damaged && verification.is_in_use())
        return log_error_errno(synthetic_errno(EBUSY),
                               "%s is being written to, so what doesn't fit together there may be sound.",
                               f->path);
    if (seems_damaged) {
        const uint64_t size = static_cast<uint64_t>(f->last_stat.st_size), reached = verification.reached();
        // An empty size would mean a division by 0, hence the test.
        log_error("File corruption detected at %s:%lu (of %lu bytes, %lu%%).", f->path, reached, size,
                  size ? 100 * reached / size : 0);
    }
    TRY(r);
    // If there are entries, the checks above have compared these header fields with the first and
    // the last of them.
    if (ret_first_contained)
        *ret_first_contained = f->header->head_entry_realtime;
    if (ret_last_contained)
        *ret_last_contained = f->header->tail_entry_realtime;
    return 0;
}
