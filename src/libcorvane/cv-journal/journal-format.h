#pragma once
// What a journal file holds: a header, then objects, each aligned to 8 bytes. Entries refer to payloads
// ("NAME=value"), of which each is stored once. A hash table finds payloads, another one the names of fields;
// chains of arrays list the entries in their order: all of them, and those with one payload.
//
// Everything is little-endian, as on the machines that this runs on. An offset counts from the beginning of
// the file; 0 stands for nothing. Objects are only ever appended.
#include "basic/identifier-type.h"

#include <stddef.h>
#include <stdint.h>

enum FileState : uint8_t {
    STATE_OFFLINE,
    STATE_ONLINE, // somebody appends, or ended without closing the file
    STATE_ARCHIVED,
    _STATE_MAX,
};

enum HeaderCompatibleFlags : uint32_t {
    HEADER_COMPATIBLE_SEALED = 1 << 0,
    HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID = 1 << 1, // tail_entry_boot_id is that of an entry
    HEADER_COMPATIBLE_SEALED_CONTINUOUS = 1 << 2,
    HEADER_COMPATIBLE_ANY = (1 << 3) - 1,
};

enum HeaderIncompatibleFlags : uint32_t {
    HEADER_INCOMPATIBLE_COMPRESSED_XZ = 1 << 0,
    HEADER_INCOMPATIBLE_COMPRESSED_LZ4 = 1 << 1,
    HEADER_INCOMPATIBLE_KEYED_HASH = 1 << 2,
    HEADER_INCOMPATIBLE_COMPRESSED_ZSTD = 1 << 3,
    HEADER_INCOMPATIBLE_COMPACT = 1 << 4, // offsets of 32 bits, and nothing beyond 4 GiB
    HEADER_INCOMPATIBLE_ANY = (1 << 5) - 1,
};

constexpr char HEADER_SIGNATURE[] = {'L', 'P', 'K', 'S', 'H', 'H', 'R', 'H'};

struct Header {
    char signature[8];
    uint32_t compatible_flags, incompatible_flags;
    uint8_t state, reserved[7];
    cv_id128_t file_id, machine_id, tail_entry_boot_id, seqnum_id;
    uint64_t header_size;                                  // older files have less of what follows
    uint64_t arena_size;                                   // the room for objects
    uint64_t data_hash_table_offset, data_hash_table_size; // of the buckets, in bytes
    uint64_t field_hash_table_offset, field_hash_table_size;
    uint64_t tail_object_offset;
    uint64_t n_objects, n_entries;
    uint64_t tail_entry_seqnum, head_entry_seqnum;
    uint64_t entry_array_offset;
    uint64_t head_entry_realtime, tail_entry_realtime, tail_entry_monotonic;
    uint64_t n_data, n_fields, n_tags, n_entry_arrays;
    uint64_t data_hash_chain_depth, field_hash_chain_depth; // of the longest chain that was seen
    uint32_t tail_entry_array_offset, tail_entry_array_n_entries;
    uint64_t tail_entry_offset;
};
constexpr uint64_t HEADER_SIZE_MIN = offsetof(Header, n_data);
static_assert(HEADER_SIZE_MIN == 208 && sizeof(Header) == 272);

// Whether a file's header reaches as far as the field.
#define HEADER_HAS(header, field)                                                                            \
    ((header)->header_size >= offsetof(Header, field) + sizeof(static_cast<Header *>(nullptr)->field))

enum ObjectType : uint8_t {
    OBJECT_UNUSED, // as an argument: any
    OBJECT_DATA,
    OBJECT_FIELD,
    OBJECT_ENTRY,
    OBJECT_DATA_HASH_TABLE,
    OBJECT_FIELD_HASH_TABLE,
    OBJECT_ENTRY_ARRAY,
    OBJECT_TAG,
    _OBJECT_TYPE_MAX,
};

enum ObjectFlags : uint8_t {
    OBJECT_COMPRESSED_XZ = 1 << 0,
    OBJECT_COMPRESSED_LZ4 = 1 << 1,
    OBJECT_COMPRESSED_ZSTD = 1 << 2,
    OBJECT_COMPRESSION_MASK = (1 << 3) - 1,
};

struct ObjectHeader {
    uint8_t type, flags, reserved[6];
    uint64_t size; // the next object begins at the next multiple of 8 behind it
};

struct HashItem { // a bucket
    uint64_t head_hash_offset, tail_hash_offset;
};

struct EntryItem { // compact files have the offset only, in 32 bits
    uint64_t object_offset, hash;
};

struct DataObject {
    ObjectHeader object;
    uint64_t hash, next_hash_offset, next_field_offset;
    uint64_t entry_offset, entry_array_offset; // the first entry, and the list of the others
    uint64_t n_entries;
    // In compact files only; in others the payload begins here.
    uint32_t tail_entry_array_offset, tail_entry_array_n_entries;
};

struct FieldObject {
    ObjectHeader object;
    uint64_t hash, next_hash_offset, head_data_offset;
    // The name follows.
};

struct EntryObject {
    ObjectHeader object;
    uint64_t seqnum, realtime, monotonic;
    cv_id128_t boot_id;
    uint64_t xor_hash;
    // The items follow.
};

struct EntryArrayObject {
    ObjectHeader object;
    uint64_t next_entry_array_offset;
    // Offsets of entries follow, of 64 bits or, in compact files, 32.
};

struct TagObject {
    ObjectHeader object;
    uint64_t seqnum, epoch;
    uint8_t tag[32];
};

union Object {
    ObjectHeader object;
    DataObject data;
    FieldObject field;
    EntryObject entry;
    EntryArrayObject entry_array;
    TagObject tag;
};

constexpr size_t DATA_PAYLOAD_REGULAR = offsetof(DataObject, tail_entry_array_offset),
                 DATA_PAYLOAD_COMPACT = sizeof(DataObject);
static_assert(DATA_PAYLOAD_REGULAR == 64 && DATA_PAYLOAD_COMPACT == 72 && sizeof(FieldObject) == 40);
static_assert(sizeof(EntryObject) == 64 && sizeof(EntryArrayObject) == 24 && sizeof(TagObject) == 64);
