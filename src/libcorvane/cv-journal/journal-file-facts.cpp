// What there is to say about one journal file, and whether it is time for a new one.
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/journal-file.h"
#include "libcorvane/cv-journal/limited-messages.h"

#include <stdio.h>

constexpr uint64_t CHAIN_DEPTH_MAX = 100;

namespace {

// How full a hash table is.
struct Fill {
    uint64_t items, buckets;
    bool is_high() const { return items * 4 > buckets * 3; }
    double percent() const {
        return buckets ? 100.0 * static_cast<double>(items) / static_cast<double>(buckets) : 0;
    }
};

} // namespace

static Fill data_fill(const Header *h) { return {h->n_data, h->data_hash_table_size / sizeof(HashItem)}; }
static Fill field_fill(const Header *h) { return {h->n_fields, h->field_hash_table_size / sizeof(HashItem)}; }

bool journal_file_rotate_suggested(JournalFile *f, usec_t max_file_usec, int log_level) {
    check(f && f->header);
    static constinit MessageLimit old_header, full_data, full_fields, deep_data, deep_fields, no_fields,
        old_entry;
    const Header *h = f->header;
    const auto because = [&](MessageLimit &limit, const char *format, auto... values) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral" // each is a literal below
        log_limited(&limit, log_level, 0, format, values...);
#pragma GCC diagnostic pop
        return true;
    };
    if (h->header_size < sizeof(Header))
        return because(old_header, "%s uses an outdated header, suggesting rotation.", f->path);
    const Fill data = data_fill(h), fields = field_fill(h);
    const uint64_t size = static_cast<uint64_t>(f->last_stat.st_size);
    if (data.is_high())
        return because(full_data,
                       "Data hash table of %s has a fill level at %.1f (%lu of %lu items, %lu file size, "
                       "%lu bytes per hash table item), suggesting rotation.",
                       f->path, data.percent(), data.items, data.buckets, size, size / data.items);
    if (fields.is_high())
        return because(
            full_fields,
            "Field hash table of %s has a fill level at %.1f (%lu of %lu items), suggesting rotation.",
            f->path, fields.percent(), fields.items, fields.buckets);
    if (h->data_hash_chain_depth > CHAIN_DEPTH_MAX)
        return because(deep_data,
                       "Data hash table of %s has deepest hash chain of length %lu, suggesting rotation.",
                       f->path, h->data_hash_chain_depth);
    if (h->field_hash_chain_depth > CHAIN_DEPTH_MAX)
        return because(deep_fields,
                       "Field hash table of %s has deepest hash chain of length at %lu, suggesting rotation.",
                       f->path, h->field_hash_chain_depth);
    if (h->n_data > 0 && h->n_fields == 0)
        return because(no_fields, "Data objects of %s are not indexed by field objects, suggesting rotation.",
                       f->path);
    if (max_file_usec > 0 && h->head_entry_realtime > 0 &&
        usec_add(h->head_entry_realtime, max_file_usec) < now(CLOCK_REALTIME))
        return because(old_entry,
                       "Oldest entry in %s is older than the configured file retention duration (%s), "
                       "suggesting rotation.",
                       f->path, timespan_text(max_file_usec).text);
    return false;
}

static const char *state_name(uint8_t state) {
    return state == STATE_OFFLINE    ? "OFFLINE"
           : state == STATE_ONLINE   ? "ONLINE"
           : state == STATE_ARCHIVED ? "ARCHIVED"
                                     : "UNKNOWN";
}

static const char *time_or_dashes(TimeText &text, usec_t time) {
    return format_timestamp(text.text, sizeof text.text, time) ?: " --- ";
}

void journal_file_print_header(JournalFile *f) {
    check(f && f->header);
    const Header *h = f->header;
    const auto flag = [](uint32_t flags, uint32_t mask, const char *name) {
        return flags & mask ? name : "";
    };
    const uint32_t compatible = h->compatible_flags, incompatible = h->incompatible_flags;
    TimeText head, tail;
    printf("File path: %s\nFile ID: %s\nMachine ID: %s\nBoot ID: %s\nSequential number ID: %s\nState: %s\n"
           "Compatible flags:%s%s%s%s\nIncompatible flags:%s%s%s%s%s%s\nHeader size: %lu\nArena size: %lu\n"
           "Data hash table size: %lu\nField hash table size: %lu\nRotate suggested: %s\n"
           "Head sequential number: %lu (%lx)\nTail sequential number: %lu (%lx)\n"
           "Head realtime timestamp: %s (%lx)\nTail realtime timestamp: %s (%lx)\nTail monotonic timestamp: "
           "%s (%lx)\n"
           "Objects: %lu\nEntry objects: %lu\n",
           f->path, id128_text(h->file_id).text, id128_text(h->machine_id).text,
           id128_text(h->tail_entry_boot_id).text, id128_text(h->seqnum_id).text, state_name(h->state),
           flag(compatible, HEADER_COMPATIBLE_SEALED, " SEALED"),
           flag(compatible, HEADER_COMPATIBLE_SEALED_CONTINUOUS, " SEALED_CONTINUOUS"),
           flag(compatible, HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID, " TAIL_ENTRY_BOOT_ID"),
           flag(compatible, ~uint32_t{HEADER_COMPATIBLE_ANY}, " ???"),
           flag(incompatible, HEADER_INCOMPATIBLE_COMPRESSED_XZ, " COMPRESSED-XZ"),
           flag(incompatible, HEADER_INCOMPATIBLE_COMPRESSED_LZ4, " COMPRESSED-LZ4"),
           flag(incompatible, HEADER_INCOMPATIBLE_COMPRESSED_ZSTD, " COMPRESSED-ZSTD"),
           flag(incompatible, HEADER_INCOMPATIBLE_KEYED_HASH, " KEYED-HASH"),
           flag(incompatible, HEADER_INCOMPATIBLE_COMPACT, " COMPACT"),
           flag(incompatible, ~uint32_t{HEADER_INCOMPATIBLE_ANY}, " ???"), h->header_size, h->arena_size,
           h->data_hash_table_size / sizeof(HashItem), h->field_hash_table_size / sizeof(HashItem),
           yes_no(journal_file_rotate_suggested(f, 0, LOG_DEBUG)), h->head_entry_seqnum, h->head_entry_seqnum,
           h->tail_entry_seqnum, h->tail_entry_seqnum, time_or_dashes(head, h->head_entry_realtime),
           h->head_entry_realtime, time_or_dashes(tail, h->tail_entry_realtime), h->tail_entry_realtime,
           timespan_text(h->tail_entry_monotonic, USEC_PER_MSEC).text, h->tail_entry_monotonic, h->n_objects,
           h->n_entries);
    if (HEADER_HAS(h, n_data))
        printf("Data objects: %lu\nData hash table fill: %.1f%%\n", h->n_data, data_fill(h).percent());
    if (HEADER_HAS(h, n_fields))
        printf("Field objects: %lu\nField hash table fill: %.1f%%\n", h->n_fields, field_fill(h).percent());
    if (HEADER_HAS(h, n_tags))
        printf("Tag objects: %lu\n", h->n_tags);
    if (HEADER_HAS(h, n_entry_arrays))
        printf("Entry array objects: %lu\n", h->n_entry_arrays);
    if (HEADER_HAS(h, field_hash_chain_depth))
        printf("Deepest field hash chain: %lu\n", h->field_hash_chain_depth);
    if (HEADER_HAS(h, data_hash_chain_depth))
        printf("Deepest data hash chain: %lu\n", h->data_hash_chain_depth);
    struct stat status;
    if (fstat(f->fd, &status) >= 0)
        printf("Disk usage: %s\n", format_bytes(static_cast<uint64_t>(status.st_blocks) * 512).text);
}

static void dump_object(const Object *o) {
    const auto type = static_cast<ObjectType>(o->object.type);
    const char *name = journal_object_type_to_string(type);
    if (type == OBJECT_ENTRY)
        printf("Type: %s seqnum=%lu monotonic=%lu realtime=%lu\n", name, o->entry.seqnum, o->entry.monotonic,
               o->entry.realtime);
    else if (type == OBJECT_TAG)
        printf("Type: %s seqnum=%lu epoch=%lu\n", name, o->tag.seqnum, o->tag.epoch);
    else if (name)
        printf("Type: %s \n", name);
    else
        printf("Type: unknown (%i)", type);
    const uint8_t flags = o->object.flags;
    if (flags & OBJECT_COMPRESSION_MASK)
        printf("Flags: %s\n", compression_to_string(flags & OBJECT_COMPRESSED_XZ    ? COMPRESSION_XZ
                                                    : flags & OBJECT_COMPRESSED_LZ4 ? COMPRESSION_LZ4
                                                                                    : COMPRESSION_ZSTD));
}

void journal_file_dump(JournalFile *f) {
    check(f && f->header);
    journal_file_print_header(f);
    for (uint64_t p = f->header->header_size; p != 0;) {
        Object *o;
        const int r = journal_file_move_to_object(f, OBJECT_UNUSED, p, &o);
        if (r < 0)
            return (void) log_error_errno(r, "File corrupt");
        dump_object(o);
        p = p == f->header->tail_object_offset ? 0 : p + ((o->object.size + 7) & ~uint64_t{7});
    }
}
