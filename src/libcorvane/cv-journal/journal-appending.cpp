/*
 * Adds entries to a journal file, which is mapped memory made of a header and objects lying one
 * behind the other. An entry's payloads are stored first, each found by its hash or appended and
 * put into the list of its field; then comes the entry object, then the file's list of entries,
 * and last the lists of the single payloads. All new objects get their room from
 * journal_file_append_object(), which grows the file when needed. The header holds the shared
 * state: where the last object is, the counts, the last times and numbers. Fetching an object may
 * end the life of a pointer to an earlier one, so offsets are kept and objects fetched again.
 */
#include "libcorvane/cv-journal/journal-appending.h"

#include "basic/files/making-and-removing.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "libcorvane/cv-journal/journal-header.h"
#include "libcorvane/cv-journal/journal-objects.h"
#include "libcorvane/cv-journal/lookup-hash.h"

#include <algorithm>
#include <string.h>
#include <sys/statvfs.h>

// The file grows in steps of this size, so that most small appends find room without another
// allocation.
constexpr uint64_t GROWTH = 8 * 1024 * 1024;
// While an append needs no growth, the file's status is asked for again only when it is at least
// this old.
constexpr usec_t STATUS_AGE_MAX = 5 * USEC_PER_SEC;
constexpr uint64_t ARRAY_ITEMS_MIN = 4;
// The header has 32 bits for the last array of entries, so no file grows beyond them.
constexpr uint64_t FILE_END_MAX = UINT32_MAX;

// ---- Room for objects ----

static int end_of_object(uint64_t offset, const Object *o, uint64_t *ret) {
    // Objects begin at multiples of 8, while their stored size is the exact one: an object of 61
    // bytes at 1000 ends at 1064. The first test keeps size + 7 from wrapping around, the second
    // catches an end beyond 64 bits, as only damaged data gives.
    const uint64_t size = o->object.size;
    return size > UINT64_MAX - 7 || __builtin_add_overflow(offset, (size + 7) & ~uint64_t{7}, ret) ? -EBADMSG
                                                                                                   : 0;
}

// Gives the place for the next object, which is right behind the last one, or behind the header
// while there is none. This way goes through the mapping, journal_file_tail_end_by_pread() reads
// the object's header from the file instead.
int journal_file_tail_end_by_mmap(JournalFile *f, uint64_t *ret) {
    check(f && ret);
    const uint64_t p = f->header->tail_object_offset;
    if (p == 0) {
        *ret = f->header->header_size;
        return 0;
    }
    Object *o;
    TRY(journal_file_move_to_object(f, OBJECT_UNUSED, p, &o));
    return end_of_object(p, o, ret);
}

int journal_file_tail_end_by_pread(JournalFile *f, uint64_t *ret) {
    check(f && ret);
    const uint64_t p = f->header->tail_object_offset;
    if (p == 0) {
        *ret = f->header->header_size;
        return 0;
    }
    // Only the object header in it gets filled, which is enough for end_of_object().
    Object o;
    TRY(journal_file_read_object_header(f, OBJECT_UNUSED, p, &o));
    return end_of_object(p, &o, ret);
}

// Whether the disk keeps at least keep_free bytes after the growth. With 1 GiB to keep and 1 GiB +
// 4 MiB free, a growth of 4 MiB passes and one of 5 MiB doesn't.
static bool leaves_space(const JournalFile *f, uint64_t growth) {
    struct statvfs status;
    // A file system that can't be asked is no reason to refuse: the allocation itself still fails
    // on a full disk.
    if (fstatvfs(f->fd, &status) < 0)
        return true;
    uint64_t available;
    if (__builtin_mul_overflow(status.f_bfree, status.f_bsize, &available))
        available = 0;
    return growth <= (available > f->metrics.keep_free ? available - f->metrics.keep_free : 0);
}

// Makes sure that the file reaches to offset + size, and leaves it alone when it already does.
// -E2BIG says that a limit of the metrics or of the format was met, other errors come from the
// allocation or from damage.
static int allocate_space(JournalFile *f, uint64_t offset, uint64_t size) {
    // Leaves one page of distance to the highest number, so that neither the sums below nor the
    // rounding up to a page can wrap around.
    const uint64_t page = page_size(), most = UINT64_MAX - page;
    if (size > most || offset > most - size)
        return -EINVAL;
    if (mmap_cache_fd_got_sigbus(f->cache_fd))
        return -EIO;
    const uint64_t header_size = f->header->header_size, arena_size = f->header->arena_size;
    if (arena_size > most || header_size > most - arena_size)
        return -EBADMSG;
    const uint64_t old_end = header_size + arena_size;
    uint64_t new_end = std::max(ALIGN_TO(offset + size, page), header_size);
    // Inside the allocated part there is nothing to do but to renew an outdated status now and
    // then.
    if (new_end <= old_end)
        return f->last_stat_usec + STATUS_AGE_MAX > now(CLOCK_MONOTONIC) ? 0 : journal_file_fstat(f);

    const JournalMetrics &m = f->metrics;
    // The limits are held against what the object needs, not against the rounded size. With
    // max_size at 10 MiB, an object ending at 9 MiB passes; the end is then rounded to 16 MiB and
    // cut back to 10.
    if ((m.max_size > 0 && new_end > m.max_size) || new_end > FILE_END_MAX)
        return -E2BIG;
    // Up to min_size a file may grow without regard to keep_free.
    if (new_end > m.min_size && m.keep_free > 0 && !leaves_space(f, new_end - old_end))
        return -E2BIG;
    new_end = std::min(ALIGN_TO(new_end, GROWTH), FILE_END_MAX);
    if (m.max_size > 0)
        new_end = std::min(new_end, m.max_size);
    // The space comes first and the header after it: if the allocation fails, arena_size still
    // tells the old end, and the header never claims bytes that the file doesn't have.
    TRY(posix_fallocate_loop(f->fd, old_end, new_end - old_end));
    f->header->arena_size = new_end - header_size;
    return journal_file_fstat(f);
}

// Takes room behind the last object and writes just the object header; the caller fills in the
// rest. The new object counts as the file's last from here on, so its size must be right before
// the next one is appended. The size includes the object header but no padding.
int journal_file_append_object(JournalFile *f, ObjectType type, uint64_t size, Object **ret,
                               uint64_t *ret_offset) {
    check(f && type > OBJECT_UNUSED && type < _OBJECT_TYPE_MAX && size >= sizeof(ObjectHeader));
    TRY(journal_file_set_online(f));
    uint64_t p;
    TRY(journal_file_tail_end_by_mmap(f, &p));
    TRY(allocate_space(f, p, size));
    void *mapped;
    TRY(journal_file_move_to(f, static_cast<MMapCacheCategory>(type), false, p, size, &mapped));
    Object *o = static_cast<Object *>(mapped);
    o->object = {.type = type, .flags = 0, .reserved = {}, .size = size};
    f->header->tail_object_offset = p;
    f->header->n_objects++;
    if (ret)
        *ret = o;
    if (ret_offset)
        *ret_offset = p;
    return 0;
}

// ---- Hash tables ----

namespace {

// The two tables, and how objects are chained in them.
struct HashTable {
    // Also decides which mapping the objects are fetched through.
    ObjectType type; // of the objects
    uint64_t size;   // in bytes
    HashItem *items;
    uint64_t *chain_depth; // may be NULL

    uint64_t buckets() const { return size / sizeof(HashItem); }
    // The remainder picks the bucket: hash 23 goes to bucket 3 of 10. There must be at least one
    // bucket, which open_table() makes sure of.
    HashItem &bucket(uint64_t hash) const { return items[hash % buckets()]; }
    // Data and field objects keep the link to the next one at different places. Whatever isn't a
    // data object is taken for a field, so no other type may get here.
    static uint64_t &next(Object *o) {
        return o->object.type == OBJECT_DATA ? o->data.next_hash_offset : o->field.next_hash_offset;
    }
};

} // namespace

// Maps a table once and keeps the pointer in the JournalFile; later calls return at once. That is
// why it asks for a lasting mapping, where objects pass false.
static int map_table(JournalFile *f, ObjectType type, uint64_t offset, uint64_t size, HashItem **table) {
    if (*table)
        return 0;
    void *p;
    TRY(journal_file_move_to(f, static_cast<MMapCacheCategory>(type), true, offset, size, &p));
    *table = static_cast<HashItem *>(p);
    return 0;
}

int journal_file_map_data_hash_table(JournalFile *f) {
    check(f);
    return map_table(f, OBJECT_DATA_HASH_TABLE, f->header->data_hash_table_offset,
                     f->header->data_hash_table_size, &f->data_hash_table);
}

int journal_file_map_field_hash_table(JournalFile *f) {
    check(f);
    return map_table(f, OBJECT_FIELD_HASH_TABLE, f->header->field_hash_table_offset,
                     f->header->field_hash_table_size, &f->field_hash_table);
}

// Maps the table that belongs to the type and collects what is needed to search it. Headers may be
// too short for the chain depth, and the pointer to it is null then.
static int open_table(JournalFile *f, ObjectType type, HashTable *ret) {
    Header *h = f->header;
    if (type == OBJECT_DATA) {
        TRY(journal_file_map_data_hash_table(f));
        *ret = {type, h->data_hash_table_size, f->data_hash_table,
                HEADER_HAS(h, data_hash_chain_depth) ? &h->data_hash_chain_depth : nullptr};
    } else {
        TRY(journal_file_map_field_hash_table(f));
        *ret = {type, h->field_hash_table_size, f->field_hash_table,
                HEADER_HAS(h, field_hash_chain_depth) ? &h->field_hash_chain_depth : nullptr};
    }
    // bucket() would divide by zero in an empty table.
    return ret->buckets() == 0 ? -EBADMSG : 0;
}

// The first object with the hash for which the function says 1.
static int find_in_chain(JournalFile *f, ObjectType type, uint64_t hash, auto matches, Object **ret,
                         uint64_t *ret_offset) {
    HashTable table;
    TRY(open_table(f, type, &table));
    // Offset 0 stands for the end of a chain, as no object can lie where the header is.
    uint64_t p = table.bucket(hash).head_hash_offset, depth = 0;
    while (p > 0) {
        Object *o;
        TRY(journal_file_move_to_object(f, type, p, &o));
        // The hashes are compared first, because the function may have to decompress a whole
        // payload. Its errors end the search.
        if ((type == OBJECT_DATA ? o->data.hash : o->field.hash) == hash && TRY(matches(o)) > 0) {
            if (ret)
                *ret = o;
            if (ret_offset)
                *ret_offset = p;
            return 1;
        }
        // Moves p on to the next object, and counts the steps in depth.
        TRY(journal_file_next_hash_offset(f, HashTable::next(o), &p, &depth, table.chain_depth));
    }
    return 0;
}

// Puts a new object at the end of its chain.
static int link_into_table(JournalFile *f, Object *o, uint64_t offset, uint64_t hash) {
    HashTable table;
    // The type is read before another object is fetched; after that the new one isn't touched any
    // more. Callers have to fetch it again if they still need it.
    TRY(open_table(f, static_cast<ObjectType>(o->object.type), &table));
    HashItem &bucket = table.bucket(hash);
    // An empty bucket has no tail, and the new object becomes its head as well. Otherwise the
    // former tail is made to point to it, before the bucket's tail moves on.
    if (bucket.tail_hash_offset == 0)
        bucket.head_hash_offset = offset;
    else {
        Object *tail; // may end the life of the new one's mapping
        TRY(journal_file_move_to_object(f, table.type, bucket.tail_hash_offset, &tail));
        HashTable::next(tail) = offset;
    }
    bucket.tail_hash_offset = offset;
    return 0;
}

// ---- Payloads ----

static int unpack(JournalFile *f, Compression compression, const char *payload, size_t size,
                  const char *field, size_t field_length, void **ret_data, size_t *ret_size) {
    // Looks at the beginning first, so that a payload of another field needn't be unpacked as a
    // whole. In that case 0 is returned and the results stay untouched.
    if (field) {
        const int r =
            decompress_startswith(compression, payload, size, &f->compress_buffer, field, field_length, '=');
        if (r < 0)
            return log_debug_errno(r, "Cannot decompress %s object of length %lu: %m",
                                   compression_to_string(compression), size);
        if (r == 0)
            return 0;
    }
    size_t unpacked;
    // The result lies in the file's own buffer: it lasts until the next payload of the same file
    // is unpacked.
    TRY(decompress_payload(compression, payload, size, &f->compress_buffer, &unpacked));
    *ret_data = f->compress_buffer;
    *ret_size = unpacked;
    return 1;
}

// No flag means uncompressed and exactly one names the method. Two at once match no case and are
// refused like an unknown one.
static int compression_of(const Object *o) {
    switch (o->object.flags & OBJECT_COMPRESSION_MASK) {
    case 0:
        return COMPRESSION_NONE;
    case OBJECT_COMPRESSED_XZ:
        return COMPRESSION_XZ;
    case OBJECT_COMPRESSED_LZ4:
        return COMPRESSION_LZ4;
    case OBJECT_COMPRESSED_ZSTD:
        return COMPRESSION_ZSTD;
    default:
        return -EPROTONOSUPPORT;
    }
}

// Gives the payload of a data object, or fetches the object by its offset when o is null. An
// uncompressed payload is returned as a pointer into the mapping, a compressed one as a pointer
// into compress_buffer. With a field, 1 says that the payload belongs to it, and 0 comes with a
// null pointer and length 0.
int journal_file_data_payload(JournalFile *f, Object *o, uint64_t offset, const char *field,
                              size_t field_length, size_t, void **ret_data, size_t *ret_size) {
    check(f);
    if (!o)
        TRY(journal_file_move_to_object(f, OBJECT_DATA, offset, &o));
    const size_t fixed = journal_file_data_payload_offset(f);
    const uint64_t whole = o->object.size;
    // Without this test, the subtraction below would wrap around to a huge length.
    if (whole < fixed)
        return -EBADMSG;
    char *payload = object_items<char>(o, fixed);
    const size_t size = whole - fixed;
    const auto compression = static_cast<Compression>(TRY(compression_of(o)));

    // A field matches only with the '=' right behind it: "UNIT" fits "UNIT=a" but not "UNITS=a",
    // where an S is at index 4. The size must exceed the field's length, or reading that index
    // would go past the payload.
    void *data = nullptr;
    size_t length = 0;
    int r = 1;
    if (compression != COMPRESSION_NONE)
        r = TRY(unpack(f, compression, payload, size, field, field_length, &data, &length));
    else if (field && !(size > field_length && memcmp(payload, field, field_length) == 0 &&
                        payload[field_length] == '='))
        r = 0;
    else {
        data = payload;
        length = size;
    }
    if (ret_data)
        *ret_data = data;
    if (ret_size)
        *ret_size = length;
    return r;
}

// Searches the chain of the hash, which must be the one journal_file_hash_data() gives for this
// file. Returns 1 when the payload is there, otherwise 0.
int journal_file_find_data_object_with_hash(JournalFile *f, const void *data, uint64_t size, uint64_t hash,
                                            Object **ret, uint64_t *ret_offset) {
    check(f && (data || size == 0));
    // A file without a table simply has no payloads; open_table() would call it damaged.
    if (f->header->data_hash_table_size == 0)
        return 0;
    // Compares unpacked payloads, so a compressed object is found by its plain content. As
    // unpacking writes to the file's compress_buffer, the sought data mustn't lie there.
    const auto is_same = [&](Object *o) {
        void *payload;
        size_t length;
        TRY(journal_file_data_payload(f, o, 0, nullptr, 0, 0, &payload, &length));
        return length == size && memcmp(payload, data, size) == 0 ? 1 : 0;
    };
    return find_in_chain(f, OBJECT_DATA, hash, is_same, ret, ret_offset);
}

int journal_file_find_data_object(JournalFile *f, const void *data, uint64_t size, Object **ret,
                                  uint64_t *ret_offset) {
    return journal_file_find_data_object_with_hash(f, data, size, journal_file_hash_data(f, data, size), ret,
                                                   ret_offset);
}

int journal_file_find_field_object_with_hash(JournalFile *f, const void *field, uint64_t size, uint64_t hash,
                                             Object **ret, uint64_t *ret_offset) {
    check(f && field && size > 0);
    if (f->header->field_hash_table_size == 0)
        return 0;
    // Field names are stored uncompressed, so the object's size tells the exact length of the
    // name, and different lengths need no look at the bytes.
    const auto is_same = [&](const Object *o) {
        return o->object.size == sizeof(FieldObject) + size &&
                       memcmp(object_items<char>(o, sizeof(FieldObject)), field, size) == 0
                   ? 1
                   : 0;
    };
    return find_in_chain(f, OBJECT_FIELD, hash, is_same, ret, ret_offset);
}

int journal_file_find_field_object(JournalFile *f, const void *field, uint64_t size, Object **ret,
                                   uint64_t *ret_offset) {
    return journal_file_find_field_object_with_hash(f, field, size, journal_file_hash_data(f, field, size),
                                                    ret, ret_offset);
}

// Returns the object of a field name and stores one if there is none yet. Either way the result is
// 0; names that aren't valid get -EBADMSG.
int journal_file_append_field(JournalFile *f, const void *field, uint64_t size, Object **ret,
                              uint64_t *ret_offset) {
    check(f && field);
    if (!journal_field_valid(static_cast<const char *>(field), size, true))
        return -EBADMSG;
    const uint64_t hash = journal_file_hash_data(f, field, size);
    // The search has already filled in the results.
    if (TRY(journal_file_find_field_object_with_hash(f, field, size, hash, ret, ret_offset)) > 0)
        return 0;
    Object *o;
    uint64_t p;
    TRY(journal_file_append_object(f, OBJECT_FIELD, sizeof(FieldObject) + size, &o, &p));
    // The object is complete before link_into_table() lets a search find it.
    o->field.hash = hash;
    o->field.next_hash_offset = o->field.head_data_offset = 0;
    memcpy(object_items<char>(o, sizeof(FieldObject)), field, size);
    TRY(link_into_table(f, o, p, hash));
    if (HEADER_HAS(f->header, n_fields))
        f->header->n_fields++;
    TRY(journal_file_move_to_object(f, OBJECT_FIELD, p, &o)); // the table may have taken its place
    if (ret)
        *ret = o;
    if (ret_offset)
        *ret_offset = p;
    return 0;
}

// The size of what was stored; nothing is when the payload doesn't get smaller.
static size_t store_compressed(JournalFile *f, Object *o, char *payload, const void *data, uint64_t size) {
    // Indexed by the compression, so the order must be that of the enumeration. The empty first
    // one belongs to COMPRESSION_NONE, which returns before the table is used.
    constexpr struct {
        int (*compress)(const void *source, uint64_t source_size, void *target, size_t capacity,
                        size_t *ret_size);
        ObjectFlags flag;
    } WAYS[_COMPRESSION_MAX] = {{},
                                {compress_blob_xz, OBJECT_COMPRESSED_XZ},
                                {compress_blob_lz4, OBJECT_COMPRESSED_LZ4},
                                {compress_blob_zstd, OBJECT_COMPRESSED_ZSTD}};
    const Compression c = JOURNAL_FILE_COMPRESSION(f);
    if (c == COMPRESSION_NONE || size < f->compress_threshold_bytes)
        return 0;
    size_t stored = 0;
    // One byte less than the plain size is offered, so that a success always saves something: 1000
    // bytes must fit into 999. A failure isn't passed on; the 0 makes the caller store the plain
    // payload over whatever was written.
    const int r = WAYS[c].compress(data, size, payload, size - 1, &stored);
    if (r < 0) {
        log_debug_errno(r, "Failed to compress data object using %s, ignoring: %m", compression_to_string(c));
        return 0;
    }
    o->object.flags |= WAYS[c].flag;
    memset(payload + stored, 0,
           size - stored); // what the compressor left there; new objects begin with zeros
    log_debug("Compressed data object %lu -> %zu using %s", size, stored, compression_to_string(c));
    return stored;
}

// Puts a payload into the list of its field, where newer ones come first, unless it is there.
static int add_to_field(JournalFile *f, const char *name, size_t name_length, uint64_t p, Object **ret) {
    Object *field, *o;
    TRY(journal_file_append_field(f, name, name_length, &field, nullptr));
    // The list runs from high offsets to low ones. With 900, 500 and 200 in it, 600 is put between
    // 900 and 500, while 500 is found and left alone. A payload just appended lies behind the
    // others and goes to the head without any step; the walk is for older ones that may be
    // missing.
    uint64_t newer = 0, next = field->field.head_data_offset;
    while (next > p) {
        TRY(journal_file_move_to_object(f, OBJECT_DATA, next, &o));
        newer = next;
        next = o->data.next_field_offset;
        // Offsets must fall with each step, otherwise damaged links could keep this going forever.
        if (next >= newer) // a loop
            return -EBADMSG;
    }
    TRY(journal_file_move_to_object(f, OBJECT_DATA, p, ret));
    if (next == p)
        return 0;
    (*ret)->data.next_field_offset = next;
    // No step was made, so the payload becomes the head of the list.
    if (newer == 0) {
        field->field.head_data_offset = p;
        return 0;
    }
    // The payload already points to the rest of the list when the newer one is made to point to
    // it, so the list is whole at every moment.
    TRY(journal_file_move_to_object(f, OBJECT_DATA, newer, &o));
    o->data.next_field_offset = p;
    // Fetching the newer one may have replaced the mapping that the caller's pointer was from.
    return journal_file_move_to_object(f, OBJECT_DATA, p, ret);
}

// Stores a payload of the form NAME=value, or finds the one that is already there, so that equal
// payloads of many entries take room once. A missing '=' or an empty payload gives -EINVAL.
int journal_file_append_data(JournalFile *f, const void *data, uint64_t size, Object **ret,
                             uint64_t *ret_offset) {
    check(f);
    if (!data || size == 0)
        return -EINVAL;
    const uint64_t hash = journal_file_hash_data(f, data, size);
    const char *name = static_cast<const char *>(data),
               *equals = static_cast<const char *>(memchr(data, '=', size));
    if (!equals)
        return -EINVAL;
    const auto name_length = static_cast<size_t>(equals - name);
    Object *o;
    uint64_t p;
    if (TRY(journal_file_find_data_object_with_hash(f, data, size, hash, &o, &p)) > 0) {
        if (o->data.n_entries == 0) // the field may have been refused, or have found no room
            TRY(add_to_field(f, name, name_length, p, &o));
        if (ret)
            *ret = o;
        if (ret_offset)
            *ret_offset = p;
        return 0;
    }

    const size_t fixed = journal_file_data_payload_offset(f);
    // Room is taken for the plain payload, as nobody knows yet whether it gets smaller.
    TRY(journal_file_append_object(f, OBJECT_DATA, fixed + size, &o, &p));
    o->data.hash = hash;
    char *payload = object_items<char>(o, fixed);
    // The size must shrink before anything else is appended, because the next object's place is
    // computed from it. With a fixed part of 64 bytes, 1000 bytes compressed to 300 give a size of
    // 364, and the next object begins 368 bytes after this one instead of 1064.
    if (const size_t stored = store_compressed(f, o, payload, data, size))
        o->object.size = fixed + stored;
    else
        memcpy(payload, data, size);
    o->data.next_hash_offset = o->data.next_field_offset = o->data.entry_offset = o->data.entry_array_offset =
        0;
    o->data.n_entries = 0;
    // From here on the payload can be found by its hash, even if the step for the field fails. A
    // later call then finds it with no entries and tries that step again.
    TRY(link_into_table(f, o, p, hash));
    if (HEADER_HAS(f->header, n_data))
        f->header->n_data++;

    TRY(add_to_field(f, name, name_length, p, &o));
    if (ret)
        *ret = o;
    if (ret_offset)
        *ret_offset = p;
    return 0;
}

// ---- Lists of entries ----

static void set_array_item(JournalFile *f, Object *o, uint64_t i, uint64_t p) {
    // Compact files have items of 32 bits. The cast loses nothing, since allocate_space() keeps
    // files below FILE_END_MAX.
    if (JOURNAL_HEADER_COMPACT(f->header))
        object_items<uint32_t>(o, sizeof(EntryArrayObject))[i] = static_cast<uint32_t>(p);
    else
        object_items<uint64_t>(o, sizeof(EntryArrayObject))[i] = p;
}

namespace {

// A chain of arrays: where it begins and how many entries are in it. Where its last array is known, with the
// number of entries there, it needn't be walked.
struct EntryChain {
    // These point to the header's or the data object's own numbers, or to a caller's copy, and are
    // changed in place.
    uint64_t *first, *count;
    uint32_t *tail = nullptr, *tail_count = nullptr;
};

} // namespace

// Puts the entry into the first free slot, and appends a new array when all are full. Here i is
// the slot counted from array a: with arrays for 4 and 10 items and 6 entries, the walk takes 4
// off and arrives at slot 2 of the second. With a known tail it begins there, with the number of
// entries in that array.
static int link_entry_into_array(JournalFile *f, const EntryChain &chain, uint64_t p) {
    uint64_t a = chain.tail ? *chain.tail : *chain.first,
             i = chain.tail_count ? *chain.tail_count : *chain.count;
    uint64_t capacity = 0, last = 0;
    Object *o;
    while (a > 0) {
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY_ARRAY, a, &o));
        capacity = journal_file_entry_array_n_items(f, o);
        if (i < capacity) {
            set_array_item(f, o, i, p);
            // Counted once the item is written, so that the count doesn't include an empty slot.
            ++*chain.count;
            if (chain.tail_count)
                ++*chain.tail_count;
            return 0;
        }
        i -= capacity;
        last = a;
        a = o->entry_array.next_entry_array_offset;
    }

    // Arrays grow with the list, which keeps the chain short. The first has 4 items; when it is
    // full, 4 entries and a capacity of 4 give 8, then 12 entries and 8 give 26, as (12 + 1) * 2.
    // In a sound chain i is 0 here, because the arrays before are full.
    capacity = std::max(*chain.count > capacity ? (*chain.count + 1) * 2 : capacity * 2, ARRAY_ITEMS_MIN);
    if (i >= capacity) // the numbers of a damaged chain
        return -EBADMSG;
    uint64_t q;
    TRY(journal_file_append_object(
        f, OBJECT_ENTRY_ARRAY, sizeof(EntryArrayObject) + capacity * journal_file_entry_array_item_size(f),
        &o, &q));
    // The entry is in the new array before the array is hung into the chain. If there was no room
    // for it, the chain is still as it was.
    set_array_item(f, o, i, p);
    if (last == 0)
        *chain.first = q;
    else {
        // Appending may have replaced the mapping of the former last array, so it is fetched
        // again.
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY_ARRAY, last, &o));
        o->entry_array.next_entry_array_offset = q;
    }
    if (chain.tail)
        *chain.tail = static_cast<uint32_t>(q);
    if (chain.tail_count)
        *chain.tail_count = 1;
    if (HEADER_HAS(f->header, n_entry_arrays))
        f->header->n_entry_arrays++;
    ++*chain.count;
    return 0;
}

// Adds the entry to those of a payload. The first is kept in the data object itself, and just the
// others need arrays, so a payload that occurs once costs none.
static int link_entry_to_data(JournalFile *f, uint64_t data_offset, uint64_t p) {
    Object *o;
    TRY(journal_file_move_to_object(f, OBJECT_DATA, data_offset, &o));
    DataObject &d = o->data;
    if (d.n_entries == UINT64_MAX)
        return -EBADMSG;
    if (d.n_entries == 0)
        d.entry_offset = p;
    else {
        // The chain holds one less than n_entries: with 3 entries so far, the fourth goes to index
        // 2. This is a copy, and what link_entry_into_array() adds to it is dropped; n_entries
        // itself is raised below.
        uint64_t others = d.n_entries - 1;
        EntryChain chain = {.first = &d.entry_array_offset, .count = &others};
        // Data objects know their last array only in compact files; in others the chain is walked
        // from its beginning.
        if (JOURNAL_HEADER_COMPACT(f->header)) {
            chain.tail = &d.tail_entry_array_offset;
            chain.tail_count = &d.tail_entry_array_n_entries;
        }
        TRY(link_entry_into_array(f, chain, p));
    }
    __atomic_store_n(&d.n_entries, d.n_entries + 1, __ATOMIC_RELEASE); // what it counts is there
    return 0;
}

// ---- Entries ----

static int list_entry(JournalFile *f, const Object *o, uint64_t p) {
    __atomic_thread_fence(__ATOMIC_SEQ_CST); // readers find it from here on
    Header *h = f->header;
    TRY(link_entry_into_array(
        f,
        {&h->entry_array_offset, &h->n_entries, &h->tail_entry_array_offset, &h->tail_entry_array_n_entries},
        p));
    // Set by the first entry and kept; the tail values follow each new one.
    if (h->head_entry_realtime == 0)
        h->head_entry_realtime = o->entry.realtime;
    h->tail_entry_realtime = o->entry.realtime;
    h->tail_entry_monotonic = o->entry.monotonic;
    __atomic_store_n(&h->tail_entry_offset, p, __ATOMIC_RELEASE); // by which readers see that there is more
    f->newest_mtime = 0;
    return 0;
}

static int link_entry_to_all_data(JournalFile *f, uint64_t p, const EntryItem items[], size_t n_items) {
    int result = 0;
    for (size_t i = 0; i < n_items; i++) {
        const int r = link_entry_to_data(f, items[i].object_offset, p);
        // Running out of room isn't the end, while other errors are. The first lack of room is
        // returned after all payloads were tried, and the entry stays in the file's list.
        if (r < 0 && r != -E2BIG && r != -ENOSPC)
            return r;
        result = result ?: r; // on a full disk, those that need no new array are linked all the same
    }
    return result;
}

// An entry that isn't in the list would make the file count as damaged.
static void take_back_entry(Header *h, const Header &before, Object *o) {
    // The size is read before it is wiped. The zeros matter because the next object takes this
    // same place and relies on finding them.
    memset(o, 0, o->object.size);
    h->tail_object_offset = before.tail_object_offset;
    h->n_objects = before.n_objects;
    h->head_entry_seqnum = before.head_entry_seqnum;
    h->tail_entry_seqnum = before.tail_entry_seqnum;
    h->tail_entry_boot_id = before.tail_entry_boot_id;
}

// Numbers run from 1 to UINT64_MAX - 1 and then begin again at 1, so 0 can stand for no number.
static uint64_t successor(uint64_t seqnum) { return seqnum >= UINT64_MAX - 1 ? 1 : seqnum + 1; }

// Takes the next number and stores it in the header. With a counter from the caller, the higher
// successor wins, and the counter follows: for a file at 7, a counter at 12 gives 13 and one at 3
// gives 8.
static uint64_t next_seqnum(JournalFile *f, uint64_t *counter) {
    uint64_t next = successor(f->header->tail_entry_seqnum);
    if (counter)
        next = *counter = std::max(next, successor(*counter));
    f->header->tail_entry_seqnum = next;
    if (f->header->head_entry_seqnum == 0)
        f->header->head_entry_seqnum = next;
    return next;
}

namespace {

// An entry before it is written. add() doesn't check for room, so items must be allocated for as
// many payloads as will be added.
struct NewEntry {
    dual_timestamp time;
    cv_id128_t boot_id, machine_id; // the latter may be null
    // Being a XOR, it doesn't depend on the order in which the payloads come.
    uint64_t xor_hash = 0;
    OwnedBlock<EntryItem> items = {};
    size_t n_items = 0;

    // Finds or stores a payload, and adds it.
    int add(JournalFile *f, const void *data, size_t size) {
        Object *o;
        uint64_t p;
        TRY(journal_file_append_data(f, data, size, &o, &p));
        // The same in all files, whatever their own hashes are keyed with.
        xor_hash ^= JOURNAL_HEADER_KEYED_HASH(f->header) ? jenkins_hash64(data, size) : o->data.hash;
        items[n_items++] = {p, o->data.hash};
        return 0;
    }
};

} // namespace

// Refuses entries that would go back in time; equal times pass. The time since the boot is
// compared just within one boot, as it starts over with the next: 5 may follow 900 there. The two
// cases have different error codes, so callers can tell them apart.
static int check_order(const JournalFile *f, const NewEntry &e) {
    const Header *h = f->header;
    if (e.time.realtime < h->tail_entry_realtime)
        return log_debug_errno(
            synthetic_errno(EREMCHG),
            "Realtime timestamp %lu smaller than previous realtime timestamp %lu, refusing entry.",
            e.time.realtime, h->tail_entry_realtime);
    if (cv_id128_equal(e.boot_id, h->tail_entry_boot_id) && e.time.monotonic < h->tail_entry_monotonic)
        return log_debug_errno(
            synthetic_errno(ENOTNAM),
            "Monotonic timestamp %lu smaller than previous monotonic timestamp %lu while having the same "
            "boot ID, refusing entry.",
            e.time.monotonic, h->tail_entry_monotonic);
    return 0;
}

// A caller without an ID gets the file's. A different one is taken over by a file that has no
// entries, and refused by others, where numbers of two series would mix.
static int agree_on_seqnum_id(Header *h, cv_id128_t *seqnum_id) {
    if (cv_id128_is_null(*seqnum_id))
        *seqnum_id = h->seqnum_id;
    else if (!cv_id128_equal(*seqnum_id, h->seqnum_id)) {
        if (h->n_entries > 0)
            return log_debug_errno(synthetic_errno(EILSEQ),
                                   "Sequence number IDs don't match, refusing entry.");
        h->seqnum_id = *seqnum_id;
    }
    return 0;
}

// Writes the entry object and links it. What may refuse the entry comes before the object is
// appended, so that a refusal leaves no trace of it. The payloads must already be in this file,
// since the items hold their offsets.
static int write_entry(JournalFile *f, const NewEntry &e, uint64_t *seqnum, cv_id128_t *seqnum_id,
                       Object **ret, uint64_t *ret_offset) {
    check(!cv_id128_is_null(e.boot_id) && e.n_items > 0);
    Header *h = f->header;
    if (f->strict_order)
        TRY(check_order(f, e));
    if (seqnum_id)
        TRY(agree_on_seqnum_id(h, seqnum_id));
    // The first machine whose ID is known gives it to the file, and later entries don't change it.
    if (!cv_id128_is_null(e.machine_id) && cv_id128_is_null(h->machine_id))
        h->machine_id = e.machine_id;

    // Taken before the object and the number, which are what take_back_entry() undoes.
    const Header before = *h;
    Object *o;
    uint64_t p;
    TRY(journal_file_append_object(
        f, OBJECT_ENTRY, sizeof(EntryObject) + e.n_items * journal_file_entry_item_size(f), &o, &p));
    o->entry.seqnum = next_seqnum(f, seqnum);
    o->entry.realtime = e.time.realtime;
    o->entry.monotonic = e.time.monotonic;
    o->entry.xor_hash = e.xor_hash;
    o->entry.boot_id = h->tail_entry_boot_id = e.boot_id;
    for (size_t i = 0; i < e.n_items; i++)
        if (JOURNAL_HEADER_COMPACT(h)) {
            // Holds because no file grows beyond FILE_END_MAX.
            check(e.items[i].object_offset <= UINT32_MAX);
            object_items<uint32_t>(o, sizeof(EntryObject))[i] =
                static_cast<uint32_t>(e.items[i].object_offset);
        } else
            object_items<EntryItem>(o, sizeof(EntryObject))[i] = e.items[i];
    const int r = list_entry(f, o, p);
    // The room can be given back only while the entry is still the last object. If an array was
    // appended behind it, moving the end back would cut that off, too.
    if (r < 0 && h->tail_object_offset == p)
        take_back_entry(h, before, o);
    TRY(r);
    TRY(link_entry_to_all_data(f, p, e.items.get(), e.n_items));
    if (ret)
        *ret = o;
    if (ret_offset)
        *ret_offset = p;
    return 0;
}

// With a timer, readers hear of many entries at once.
static void schedule_post_change(JournalFile *f) {
    int state = CV_EVENT_OFF, r;
    cv_event_source *timer = f->post_change_timer;
    // Without a timer it is as with a loop that has ended: nothing would fire later, so readers
    // are told at once.
    const int loop = timer ? cv_event_get_state(cv_event_source_get_event(timer)) : CV_EVENT_FINISHED;
    if (loop == CV_EVENT_EXITING || loop == CV_EVENT_FINISHED)
        return journal_file_post_change(f);
    // A timer that is already running will announce this change with the others. Any failure to
    // read or start it leads to the call at the end, so that the change doesn't go unannounced.
    if ((r = cv_event_source_get_enabled(timer, &state)) < 0)
        log_debug_errno(r, "Failed to get ftruncate timer state: %m");
    else if (r > 0)
        return;
    else if ((r = cv_event_source_set_time_relative(timer, f->post_change_timer_period)) < 0)
        log_debug_errno(r, "Failed to set time for scheduling ftruncate: %m");
    else if ((r = cv_event_source_set_enabled(timer, CV_EVENT_ONESHOT)) < 0)
        log_debug_errno(r, "Failed to enable scheduled ftruncate: %m");
    else
        return;
    journal_file_post_change(f);
}

// For times that a caller gives. A time of day of 0 is refused, while 0 since the boot is allowed.
static int check_times(const dual_timestamp &time) {
    if (!valid_realtime(time.realtime))
        return log_debug_errno(synthetic_errno(EBADMSG), "Invalid realtime timestamp %lu, refusing entry.",
                               time.realtime);
    if (!valid_monotonic(time.monotonic))
        return log_debug_errno(synthetic_errno(EBADMSG), "Invalid monotomic timestamp %lu, refusing entry.",
                               time.monotonic);
    return 0;
}

// Writes one entry from its fields, each a payload of the form NAME=value. Without a time it takes
// the current one, without a boot ID that of the running system. If a field can't be stored, no
// entry is written, but the payloads stored before it remain and can be used by later entries.
int journal_file_append_entry(JournalFile *f, const dual_timestamp *ts, const cv_id128_t *boot_id,
                              const iovec fields[], size_t n_fields, uint64_t *seqnum, cv_id128_t *seqnum_id,
                              Object **ret, uint64_t *ret_offset) {
    check(f && fields && n_fields > 0);
    NewEntry e = {.time = {}, .boot_id = {}, .machine_id = {}};
    if (ts) {
        TRY(check_times(*ts));
        e.time = *ts;
    } else
        dual_timestamp_now(&e.time);
    if (boot_id)
        e.boot_id = *boot_id;
    else
        TRY(cv_id128_get_boot(&e.boot_id));
    if (cv_id128_is_null(e.boot_id))
        return log_debug_errno(synthetic_errno(EBADMSG), "Empty boot ID, refusing entry.");
    TRY(journal_machine_id(&e.machine_id));

    e.items.reset(TRY_NEW(allocate<EntryItem>(n_fields)));
    for (size_t i = 0; i < n_fields; i++)
        TRY(e.add(f, fields[i].iov_base, fields[i].iov_len));
    // In the order of the disk, each once.
    EntryItem *begin = e.items.get(), *end = begin + e.n_items;
    std::sort(begin, end,
              [](const EntryItem &a, const EntryItem &b) { return a.object_offset < b.object_offset; });
    // std::unique() drops equal neighbours only, which is why the items are sorted first. Offsets
    // 900, 200, 900 and 500 become 200, 500 and 900, and n_items goes from 4 to 3.
    end = std::unique(begin, end, [](const EntryItem &a, const EntryItem &b) {
        return a.object_offset == b.object_offset;
    });
    e.n_items = static_cast<size_t>(end - begin);

    int r = write_entry(f, e, seqnum, seqnum_id, ret, ret_offset);
    // Writing to the mapping reports no errors by itself; a SIGBUS noted by the cache is the only
    // sign, and it overrides even a success.
    if (mmap_cache_fd_got_sigbus(f->cache_fd))
        r = -EIO;
    // Called after a failure as well, because the file may have changed by then.
    schedule_post_change(f);
    return r;
}

// Copies an entry to another file with its times and its boot, but with a number of the target's
// series. The payloads are stored anew there, since offsets and perhaps hashes differ between the
// files.
int journal_file_copy_entry(JournalFile *from, JournalFile *to, Object *o, uint64_t p, uint64_t *seqnum,
                            cv_id128_t *seqnum_id) {
    check(from && to && o && p > 0);
    if (!journal_file_writable(to))
        return -EPERM;
    const uint64_t n = journal_file_entry_n_items(from, o);
    if (n == 0)
        return 0;
    NewEntry e = {.time = {.realtime = o->entry.realtime, .monotonic = o->entry.monotonic},
                  .boot_id = o->entry.boot_id,
                  .machine_id = from->header->machine_id};
    e.items.reset(TRY_NEW(allocate<EntryItem>(n)));
    for (uint64_t i = 0; i < n; i++) {
        TRY(journal_file_move_to_object(from, OBJECT_ENTRY, p, &o)); // the target may share the cache
        const uint64_t q = journal_file_entry_item_object_offset(from, o, i);
        Object *data_object;
        void *data;
        size_t size;
        int r = journal_file_move_to_object(from, OBJECT_DATA, q, &data_object);
        if (r >= 0)
            r = journal_file_data_payload(from, data_object, q, nullptr, 0, 0, &data, &size);
        // A damaged payload costs the entry just that one field. Other errors end the copying
        // before the entry is written.
        if (is_damaged(r)) {
            log_debug_errno(r, "Entry item %lu data object is bad, skipping over it: %m", i);
            continue;
        }
        TRY(r);
        if (size == 0)
            return -EBADMSG;
        // The data may point into the source's mapping, and add() fetches objects of the target
        // meanwhile. Pinning keeps the source object in place until its payload is stored.
        TRY(journal_file_pin_object(from, data_object));
        TRY(e.add(to, data, size));
    }
    // When every payload was damaged nothing is left to write, and write_entry() demands at least
    // one item.
    if (e.n_items == 0)
        return 0;
    const int r = write_entry(to, e, seqnum, seqnum_id, nullptr, nullptr);
    return mmap_cache_fd_got_sigbus(to->cache_fd) ? -EIO : r;
}
