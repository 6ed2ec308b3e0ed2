/*
 * Turns an offset in a journal file into an object whose place, size, type and fields have been
 * checked. journal_file_move_to_object() maps the object through the file's cache, while
 * journal_file_read_object_header() copies its fixed part with pread(). Both apply
 * check_object_header() before journal_file_check_object() looks at the rules of the type. What
 * breaks a rule gives -EBADMSG and a debug message. The functions at the end count the items of an
 * object, hash data the way the file does and tell how it compresses.
 */
#include "libcorvane/cv-journal/journal-objects.h"

#include "basic/collections/key-hashing.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "libcorvane/cv-journal/lookup-hash.h"

#include <unistd.h>

// Indexed by the type's number, so the order here has to follow ObjectType.
static constexpr const char *TYPE_NAMES[_OBJECT_TYPE_MAX] = {
    "unused", "data", "field", "entry", "data hash table", "field hash table", "entry array", "tag"};

const char *journal_object_type_to_string(ObjectType type) {
    return type < _OBJECT_TYPE_MAX ? TYPE_NAMES[type] : nullptr;
}

// The fixed part of an object of this type in this file. Hash tables have nothing fixed beyond the
// common header, so they take the default.
static uint64_t minimum_header_size(const JournalFile *f, uint8_t type) {
    switch (type) {
    case OBJECT_DATA:
        return journal_file_data_payload_offset(f);
    case OBJECT_FIELD:
        return sizeof(FieldObject);
    case OBJECT_ENTRY:
        return sizeof(EntryObject);
    case OBJECT_ENTRY_ARRAY:
        return sizeof(EntryArrayObject);
    case OBJECT_TAG:
        return sizeof(TagObject);
    default:
        return sizeof(ObjectHeader);
    }
}

// ---- What an object may look like ----

#define REFUSE(...) log_debug_errno(synthetic_errno(EBADMSG), __VA_ARGS__)

// OBJECT_UNUSED as the expected type means that any type will do. The tests build on each other:
// the size must cover the common header before the type counts, and the type must be in range
// before it chooses a minimum size.
static int check_object_header(const JournalFile *f, const Object *o, ObjectType type, uint64_t offset) {
    const uint64_t size = o->object.size;
    if (size == 0)
        return REFUSE("Attempt to move to uninitialized object: %lu", offset);
    if (size < sizeof(ObjectHeader))
        return REFUSE("Attempt to move to overly short object with size %lu: %lu", size, offset);
    const auto found = static_cast<ObjectType>(o->object.type);
    if (found == OBJECT_UNUSED || found >= _OBJECT_TYPE_MAX)
        return REFUSE("Attempt to move to object with invalid type (%u): %lu", found, offset);
    if (type != OBJECT_UNUSED && found != type)
        return REFUSE("Found %s object while expecting %s object: %lu", journal_object_type_to_string(found),
                      journal_object_type_to_string(type), offset);
    const uint64_t least = minimum_header_size(f, found);
    if (size < least)
        return REFUSE("Size of %s object (%lu) is smaller than the minimum object size (%lu): %lu",
                      journal_object_type_to_string(found), size, least, offset);
    return 0;
}

// Zero passes as well, so an offset that is not set needs no test of its own. 24 passes, 20
// doesn't.
static bool aligned(uint64_t offset) { return offset % 8 == 0; }
template <typename... Offsets> static bool aligned(uint64_t offset, Offsets... more) {
    return aligned(offset) && aligned(more...);
}

static int check_data(const JournalFile *f, const DataObject &d, uint64_t size, uint64_t offset) {
    const size_t fixed = journal_file_data_payload_offset(f);
    // Its writer sets the first entry before it counts it, and readers may come in between.
    const uint64_t n_entries = __atomic_load_n(&d.n_entries, __ATOMIC_ACQUIRE);
    if (n_entries > 0 && d.entry_offset == 0)
        return REFUSE("Bad data n_entries: %lu: %lu", n_entries, offset);
    // A size equal to the fixed part is refused too, because data without a single byte of payload
    // isn't valid.
    if (size <= fixed)
        return REFUSE("Bad data size (<= %zu): %lu: %lu", fixed, size, offset);
    if (!aligned(d.next_hash_offset, d.next_field_offset, d.entry_offset, d.entry_array_offset))
        return REFUSE("Invalid offset, next_hash_offset=%06lx, next_field_offset=%06lx, entry_offset=%06lx, "
                      "entry_array_offset=%06lx: %lu",
                      d.next_hash_offset, d.next_field_offset, d.entry_offset, d.entry_array_offset, offset);
    return 0;
}

static int check_entry(const JournalFile *f, const EntryObject &e, uint64_t size, uint64_t offset) {
    // The items fill the rest of the entry exactly. With items of 16 bytes, 32 bytes behind the
    // fixed part are two items and 40 are refused. The test for a size below the fixed part comes
    // first, as the unsigned difference would wrap otherwise.
    const size_t fixed = sizeof(EntryObject), item = journal_file_entry_item_size(f);
    if (size < fixed || (size - fixed) % item != 0)
        return REFUSE("Bad entry size (<= %zu): %lu: %lu", fixed, size, offset);
    if (size == fixed)
        return REFUSE("Invalid number items in entry: %lu: %lu", (size - fixed) / item, offset);
    if (e.seqnum == 0)
        return REFUSE("Invalid entry seqnum: %lx: %lu", e.seqnum, offset);
    if (!valid_realtime(e.realtime))
        return REFUSE("Invalid entry realtime timestamp: %lu: %lu", e.realtime, offset);
    if (!valid_monotonic(e.monotonic))
        return REFUSE("Invalid entry monotonic timestamp: %lu: %lu", e.monotonic, offset);
    if (cv_id128_is_null(e.boot_id))
        return REFUSE("Invalid object entry with an empty boot ID: %lu", offset);
    return 0;
}

// Looks at the size and the fixed fields, not at payload or items. That is why
// journal_file_read_object_header() can pass a copy that ends after the fixed part.
int journal_file_check_object(JournalFile *f, uint64_t offset, const Object *o) {
    const uint64_t size = o->object.size;
    switch (o->object.type) {
    case OBJECT_DATA:
        return check_data(f, o->data, size, offset);
    case OBJECT_FIELD:
        if (size <= sizeof(FieldObject))
            return REFUSE("Bad field size (<= %zu): %lu: %lu", sizeof(FieldObject), size, offset);
        if (!aligned(o->field.next_hash_offset, o->field.head_data_offset))
            return REFUSE("Invalid offset, next_hash_offset=%06lx, head_data_offset=%06lx: %lu",
                          o->field.next_hash_offset, o->field.head_data_offset, offset);
        return 0;
    case OBJECT_ENTRY:
        return check_entry(f, o->entry, size, offset);
    case OBJECT_DATA_HASH_TABLE:
    case OBJECT_FIELD_HASH_TABLE:
        if (size < sizeof(ObjectHeader) + sizeof(HashItem) || size % sizeof(HashItem) != 0)
            return REFUSE("Invalid %s hash table size: %lu: %lu",
                          o->object.type == OBJECT_DATA_HASH_TABLE ? "data" : "field", size, offset);
        return 0;
    case OBJECT_ENTRY_ARRAY: {
        const size_t item = journal_file_entry_array_item_size(f);
        const uint64_t next = o->entry_array.next_entry_array_offset;
        if (size < sizeof(EntryArrayObject) + item || (size - sizeof(EntryArrayObject)) % item != 0)
            return REFUSE("Invalid object entry array size: %lu: %lu", size, offset);
        // A chain of arrays may only lead forward, so that following it must end; 0 is its end. An
        // array at 4096 may name 8192, but neither 4096 nor 2048.
        if (!aligned(next) || (next != 0 && next <= offset))
            return REFUSE("Invalid object entry array next_entry_array_offset: %lu: %lu", next, offset);
        return 0;
    }
    case OBJECT_TAG:
        if (size != sizeof(TagObject))
            return REFUSE("Invalid object tag size: %lu: %lu", size, offset);
        if (!valid_monotonic(o->tag.epoch))
            return REFUSE("Invalid object tag epoch: %lu: %lu", o->tag.epoch, offset);
        return 0;
    default:
        return 0;
    }
}

// ---- Access ----

int journal_file_move_to(JournalFile *f, MMapCacheCategory category, bool keep_always, uint64_t offset,
                         uint64_t size, void **ret) {
    uint64_t end;
    if (size == 0)
        return -EINVAL;
    // Offsets come from the file and may be anything; without this test a sum that wraps round
    // would look like a small end within the file.
    if (__builtin_add_overflow(offset, size, &end))
        return -EBADMSG;
    // The size known from the last fstat() is enough as long as the range fits. With 1050 known,
    // offset 1000 and size 100 end at 1100, so the file is asked again; if it has 2000 by now, the
    // range is mapped, and if not, the result is -EADDRNOTAVAIL.
    if (end > static_cast<uint64_t>(f->last_stat.st_size)) { // it may have grown
        TRY(journal_file_fstat(f));
        if (end > static_cast<uint64_t>(f->last_stat.st_size))
            return -EADDRNOTAVAIL;
    }
    return mmap_cache_fd_get(f->cache_fd, category, keep_always, offset, size, &f->last_stat, ret);
}

// How long an object is stands in its header, so the header is mapped first and the whole object
// afterwards if need be. ret may be null for callers that just want the checks.
static int map_object(JournalFile *f, ObjectType type, uint64_t offset, Object **ret) {
    if (!aligned(offset))
        return REFUSE("Attempt to move to %s object at non-64-bit boundary: %lu",
                      journal_object_type_to_string(type), offset);
    if (offset < f->header->header_size)
        return REFUSE("Attempt to move to %s object located in file header: %lu",
                      journal_object_type_to_string(type), offset);
    // Types share their numbers with the cache's categories; one that is out of range goes to
    // category 0.
    const auto category = static_cast<MMapCacheCategory>(type < _OBJECT_TYPE_MAX ? type : 0);
    void *p;
    TRY(journal_file_move_to(f, category, false, offset, sizeof(ObjectHeader), &p));
    auto *o = static_cast<Object *>(p);
    TRY(check_object_header(f, o, type, offset));
    // A second mapping is needed when the object reaches beyond the room that the cache has at
    // this offset. It may lie at another address, so o is set anew from p.
    if (const uint64_t size = o->object.size;
        size > mmap_cache_fd_room(f->cache_fd, category, offset, &f->last_stat)) {
        TRY(journal_file_move_to(f, category, false, offset, size, &p));
        o = static_cast<Object *>(p);
        TRY(check_object_header(f, o, type, offset)); // a stranger may write to it meanwhile
    }
    TRY(journal_file_check_object(f, offset, o));
    if (ret)
        *ret = o;
    return 0;
}

// *ret points into the mapping, so others who write to the file can change what is seen there.
// After a failure *ret stays as it was.
int journal_file_move_to_object(JournalFile *f, ObjectType type, uint64_t offset, Object **ret) {
    check(f);
    const int r = map_object(f, type, offset, ret);
    // Where a file was cut off there are zeros. Who went on through them would meet more faults than are
    // kept.
    return r == -EBADMSG && mmap_cache_fd_got_sigbus(f->cache_fd) ? -EIO : r;
}

// Gets at the object without the cache. *ret is the caller's own copy, holds no more than
// sizeof(Object) bytes and is written after the last check.
int journal_file_read_object_header(JournalFile *f, ObjectType type, uint64_t offset, Object *ret) {
    check(f);
    const char *name = journal_object_type_to_string(type);
    if (!aligned(offset))
        return REFUSE("Attempt to read %s object at non-64-bit boundary: %lu", name, offset);
    if (offset < f->header->header_size)
        return REFUSE("Attempt to read %s object located in file header: %lu", name, offset);
    // Zeroed because pread() may fill just a part of it.
    Object o = {};
    // Fewer bytes than asked for are normal for a small object at the end of the file. What came
    // must cover the common header here, and further down, once the type is known, the fixed part
    // of that type.
    const ssize_t n = pread(f->fd, &o, sizeof o, static_cast<off_t>(offset));
    if (n < 0)
        return log_debug_errno(errno, "Failed to read journal %s object at offset: %lu", name, offset);
    if (static_cast<size_t>(n) < sizeof(ObjectHeader))
        return log_debug_errno(synthetic_errno(EIO), "Failed to read short %s object at offset: %lu", name,
                               offset);
    TRY(check_object_header(f, &o, type, offset));
    if (static_cast<uint64_t>(n) < minimum_header_size(f, o.object.type))
        return log_debug_errno(synthetic_errno(EIO), "Short read while reading %s object: %lu", name, offset);
    TRY(journal_file_check_object(f, offset, &o));
    *ret = o;
    return 0;
}

int journal_file_pin_object(JournalFile *f, Object *o) {
    // Works on a copy of the header, so that the values that were tested are the ones handed to
    // the cache.
    const ObjectHeader h = o->object;
    if (h.size == 0 || h.type >= _OBJECT_TYPE_MAX) // whoever deletes a file may clear it meanwhile
        return -EBADMSG;
    return mmap_cache_fd_pin(f->cache_fd, static_cast<MMapCacheCategory>(h.type), o, h.size);
}

int journal_file_next_hash_offset(JournalFile *f, uint64_t next, uint64_t *offset, uint64_t *depth,
                                  uint64_t *header_depth) {
    // Chains lead to higher offsets, which makes a loop impossible. A refusal leaves *offset and
    // *depth as they were.
    if (next > 0 && next <= *offset)
        return REFUSE("Detected hash item loop in %s, refusing.", f->path);
    ++*depth;
    // From offset 4096 with depth 1, a next of 8192 gives depth 2, and a recorded depth of 1 rises
    // to 2. A next of 0 ends the chain with *offset 0 and is counted too. The record lies in the
    // file's header, so a file open for reading keeps it unchanged.
    if (header_depth && journal_file_writable(f) && *depth > *header_depth)
        *header_depth = *depth;
    *offset = next;
    return 0;
}

// ---- Counts and hashes ----

static uint64_t count_items(const Object *o, ObjectType type, size_t fixed, size_t item) {
    // Another type or a size below the fixed part counts as no items, which also keeps the
    // subtraction from wrapping.
    return o->object.type == type && o->object.size >= fixed ? (o->object.size - fixed) / item : 0;
}

uint64_t journal_file_entry_n_items(JournalFile *f, const Object *o) {
    return count_items(o, OBJECT_ENTRY, sizeof(EntryObject), journal_file_entry_item_size(f));
}

uint64_t journal_file_entry_array_n_items(JournalFile *f, const Object *o) {
    return count_items(o, OBJECT_ENTRY_ARRAY, sizeof(EntryArrayObject),
                       journal_file_entry_array_item_size(f));
}

uint64_t journal_file_hash_table_n_items(const Object *o) {
    // Both kinds of hash table are counted alike. Any other type is compared with the data hash
    // table and so gives 0.
    const auto type =
        o->object.type == OBJECT_FIELD_HASH_TABLE ? OBJECT_FIELD_HASH_TABLE : OBJECT_DATA_HASH_TABLE;
    return count_items(o, type, sizeof(ObjectHeader), sizeof(HashItem));
}

uint64_t journal_file_hash_data(JournalFile *f, const void *data, size_t size) {
    check(f && (data || size == 0));
    // With a keyed hash the file's ID is the key, so equal data has different hashes in different
    // files, and a hash worked out for one file can't be looked up in another.
    return JOURNAL_HEADER_KEYED_HASH(f->header)
               ? siphash24(data, size, reinterpret_cast<const uint8_t *>(&f->header->file_id))
               : jenkins_hash64(data, size);
}

Compression JOURNAL_FILE_COMPRESSION(const JournalFile *f) {
    const uint32_t flags = f->header->incompatible_flags;
    // If several flags are set, the first in this order decides.
    return flags & HEADER_INCOMPATIBLE_COMPRESSED_XZ     ? COMPRESSION_XZ
           : flags & HEADER_INCOMPATIBLE_COMPRESSED_LZ4  ? COMPRESSION_LZ4
           : flags & HEADER_INCOMPATIBLE_COMPRESSED_ZSTD ? COMPRESSION_ZSTD
                                                         : COMPRESSION_NONE;
}
