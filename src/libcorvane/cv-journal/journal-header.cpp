/*
 * Writes the first header of a new journal file, and checks the header of an existing one before
 * anything follows its offsets. Creation combines the wishes of the environment with the numbering
 * of a template and writes the result at offset 0, without tables or objects. Checking goes from
 * the signature to the flags, then to sizes and places, and last to what only appending needs. It
 * reads the header in f->header and the file size in f->last_stat, so both have to be there
 * before. Both ways take the machine ID from the same helper, so a stored ID and a compared one
 * follow the same rule.
 */
#include "libcorvane/cv-journal/journal-header.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/environment-block.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-times.h"

#include <stdlib.h>
#include <string.h>
#include <unistd.h>

// A machine without an ID yields the null ID and success, so journal files work there too. Other
// errors are passed on.
int journal_machine_id(cv_id128_t *ret) {
    const int r = cv_id128_get_machine(ret);
    if (r == -ENOENT || r == -ENOMEDIUM || r == -ENOPKG) {
        *ret = {};
        return 0;
    }
    return r;
}

// ---- A new one ----

static Compression choose_compression() {
    // A boolean is tried before a name: unset or true gives zstd, false gives none. Unknown or
    // unsupported names fall back to zstd, so the result is never negative and can serve as an
    // index.
    const char *text = getenv("CORVANE_JOURNAL_COMPRESS");
    if (!text)
        return COMPRESSION_ZSTD;
    const int wanted = parse_boolean(text);
    if (wanted >= 0)
        return wanted ? COMPRESSION_ZSTD : COMPRESSION_NONE;
    const Compression c = compression_from_string(text);
    if (c < 0)
        log_debug("Failed to parse CORVANE_JOURNAL_COMPRESS value, ignoring: %s", text);
    else if (c != COMPRESSION_NONE && !compression_supported(c))
        log_debug("Unsupported compression algorithm specified, ignoring: %s", text);
    else
        return c;
    return COMPRESSION_ZSTD;
}

static bool is_wanted(const char *variable) {
    const int r = getenv_bool(variable);
    if (r < 0 && r != -ENXIO)
        log_debug_errno(r, "Failed to parse $%s environment variable, ignoring: %m", variable);
    // Only a value that parses as false turns the feature off; unset (-ENXIO) and unreadable
    // values are negative and count as wanted.
    return r != 0;
}

// What the environment wants of new files; each thread asks once.
static uint32_t chosen_flags(bool compress) {
    constexpr uint32_t COMPRESSION_FLAGS[_COMPRESSION_MAX] = {0, HEADER_INCOMPATIBLE_COMPRESSED_XZ,
                                                              HEADER_INCOMPATIBLE_COMPRESSED_LZ4,
                                                              HEADER_INCOMPATIBLE_COMPRESSED_ZSTD};
    // -1 means not asked yet. The compression is looked up only once a file wants it, and later
    // changes of the environment don't reach this thread.
    static constinit thread_local int layout = -1, compression = -1;
    if (layout < 0)
        layout = (is_wanted("CORVANE_JOURNAL_KEYED_HASH") ? int{HEADER_INCOMPATIBLE_KEYED_HASH} : 0) |
                 (is_wanted("CORVANE_JOURNAL_COMPACT") ? int{HEADER_INCOMPATIBLE_COMPACT} : 0);
    if (compress && compression < 0)
        compression = choose_compression();
    return static_cast<uint32_t>(layout) | (compress ? COMPRESSION_FLAGS[compression] : 0);
}

int journal_file_init_header(JournalFile *f, JournalFileFlags file_flags, const JournalFile *template_file) {
    Header h = {};
    memcpy(h.signature, HEADER_SIGNATURE, sizeof h.signature);
    // The flag holds for a file without entries as well: has_tail_entry() accepts it there as long
    // as the boot ID is null.
    h.compatible_flags = HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID;
    h.incompatible_flags = chosen_flags(file_flags & JOURNAL_FILE_COMPRESS);
    h.header_size = sizeof h;
    TRY(cv_id128_randomize(&h.file_id));
    TRY(journal_machine_id(&h.machine_id));
    // Taking over the ID and the last number lets sequence numbers go on across files; otherwise
    // the file begins a numbering named after itself.
    if (template_file && !cv_id128_is_null(template_file->header->seqnum_id)) { // null: it was cut off
        h.seqnum_id = template_file->header->seqnum_id;
        h.tail_entry_seqnum = template_file->header->tail_entry_seqnum;
    } else
        h.seqnum_id = h.file_id;
    const ssize_t n = pwrite(f->fd, &h, sizeof h, 0);
    return n < 0 ? -errno : n == sizeof h ? 0 : -EIO;
}

// ---- One that exists ----

static int check_flags(const JournalFile *f) {
    const Header *h = f->header;
    // An unknown incompatible flag keeps out readers too, since the layout may differ.
    const uint32_t unknown = h->incompatible_flags & ~uint32_t{HEADER_INCOMPATIBLE_ANY};
    if (unknown) {
        log_debug("Journal file %s has unknown %s flags 0x%x", f->path, "incompatible", unknown);
        return -EPROTONOSUPPORT;
    }
    // Compatible flags don't hinder reading, but a writer would have to maintain what they
    // promise. With compatible_flags 3, a remainder of 1 (sealed) is left: a reader gets 0, a
    // writer -EPROTONOSUPPORT.
    const uint32_t others = h->compatible_flags & ~uint32_t{HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID};
    if (!journal_file_writable(f) || !others)
        return 0;
    if (others & ~uint32_t{HEADER_COMPATIBLE_ANY})
        log_debug("Journal file %s has unknown %s flags 0x%x", f->path, "compatible",
                  others & ~uint32_t{HEADER_COMPATIBLE_ANY});
    const bool is_sealed = others & HEADER_COMPATIBLE_SEALED,
               is_continuous = others & HEADER_COMPATIBLE_SEALED_CONTINUOUS;
    if (is_sealed || is_continuous)
        log_debug("Journal file %s uses %s %s %s disabled at compilation time.", f->path, "compatible",
                  is_sealed && is_continuous ? "flags" : "flag",
                  !is_continuous ? "sealed"
                  : is_sealed    ? "sealed, sealed-continuous"
                                 : "sealed-continuous");
    return -EPROTONOSUPPORT;
}

namespace {

// The places that the header names must lie between its end and that of the last object.
// Its writer may go on meanwhile, so a place is read before the last object's.
struct Arena {
    const Header *h;
    uint64_t end;

    // Without any object the tail is 0, so no offset passes.
    bool has_object(uint64_t offset) const {
        return offset % 8 == 0 && offset >= h->header_size && offset <= h->tail_object_offset;
    }
    // The offset is that of the buckets, 16 bytes behind the start of their object: buckets at 288
    // belong to an object at 272, right behind a header of full size. Both values 0 mean that
    // there is no table yet.
    bool has_table(uint64_t offset, uint64_t size) const {
        if (offset == 0 && size == 0)
            return true;
        if (offset <= sizeof(ObjectHeader) || size == 0)
            return false;
        const uint64_t object = offset - sizeof(ObjectHeader);
        return has_object(object) && size <= end - object;
    }
    bool has_places() const {
        const uint64_t tail = h->tail_object_offset;
        // The tail is compared with the end before the subtraction, which would wrap otherwise.
        // The other checks measure their room from places up to the tail, so this one has to come
        // first.
        if (tail != 0 &&
            (tail % 8 != 0 || tail < h->header_size || tail > end || end - tail < sizeof(ObjectHeader)))
            return false;
        return has_table(h->data_hash_table_offset, h->data_hash_table_size) &&
               has_table(h->field_hash_table_offset, h->field_hash_table_size) &&
               (h->entry_array_offset == 0 || has_object(h->entry_array_offset));
    }
    bool has_tail_array() const {
        if (!HEADER_HAS(h, tail_entry_array_offset))
            return true;
        // Loaded before has_object() reads the tail, so that an array appended meanwhile doesn't
        // seem to lie behind the last object.
        const uint64_t offset = __atomic_load_n(&h->tail_entry_array_offset, __ATOMIC_ACQUIRE);
        const uint64_t count = HEADER_HAS(h, tail_entry_array_n_entries) ? h->tail_entry_array_n_entries : 1;
        if (h->entry_array_offset == 0)
            return offset == 0 && (!HEADER_HAS(h, tail_entry_array_n_entries) || count == 0);
        const uint64_t item = JOURNAL_HEADER_COMPACT(h) ? sizeof(uint32_t) : sizeof(uint64_t);
        // The last array can't precede the first, as objects are only appended. With 4096 bytes
        // left, a count of 1000 is refused at 8 bytes per item (8000) but passes in a compact file
        // (4000). The count has 32 bits, so the product can't overflow.
        return has_object(offset) && offset >= h->entry_array_offset && count > 0 &&
               count * item <= end - offset;
    }
    bool has_tail_entry() const {
        if (!HEADER_HAS(h, tail_entry_offset))
            return true;
        // Without an entry, its times must be 0, and the boot ID null if the flag vouches for it.
        if (h->tail_entry_offset == 0)
            return (!(h->compatible_flags & HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID) ||
                    cv_id128_is_null(h->tail_entry_boot_id)) &&
                   h->head_entry_realtime == 0 && h->tail_entry_realtime == 0;
        return has_object(__atomic_load_n(&h->tail_entry_offset, __ATOMIC_ACQUIRE)) &&
               !cv_id128_is_null(h->tail_entry_boot_id) && valid_realtime(h->head_entry_realtime) &&
               valid_realtime(h->tail_entry_realtime);
    }
    bool has_counts() const {
        const uint64_t n = h->n_objects;
        // An object takes at least its header of 16 bytes, so an arena of 4096 bytes holds 256 at
        // most. Counters that a shorter header lacks are skipped, as objects may lie in their
        // place.
        return n <= h->arena_size / sizeof(ObjectHeader) && h->n_entries <= n &&
               !(HEADER_HAS(h, n_data) && h->n_data > n) && !(HEADER_HAS(h, n_fields) && h->n_fields > n) &&
               !(HEADER_HAS(h, n_tags) && h->n_tags > n) &&
               !(HEADER_HAS(h, n_entry_arrays) && h->n_entry_arrays > n) &&
               !(HEADER_HAS(h, tail_entry_array_n_entries) && h->tail_entry_array_n_entries > h->n_entries);
    }
};

} // namespace

// Expects a header that passed the other checks. Two machines without an ID both have the null one
// and count as the same.
static int check_appending(const JournalFile *f) {
    const Header *h = f->header;
    cv_id128_t machine_id;
    TRY(journal_machine_id(&machine_id));
    if (!cv_id128_equal(machine_id, h->machine_id))
        return log_debug_errno(synthetic_errno(EHOSTDOWN),
                               "Trying to open journal file from different host for writing, refusing.");
    if (h->state == STATE_ARCHIVED)
        return -ESHUTDOWN;
    if (h->state == STATE_ONLINE)
        return log_debug_errno(synthetic_errno(EBUSY),
                               "Journal file %s is already online. Assuming unclean closing.", f->path);
    // Appending needs both hash tables. A header fresh from journal_file_init_header() fails here
    // until they are entered.
    return h->field_hash_table_size == 0 || h->data_hash_table_size == 0 ? -EBADMSG : 0;
}

int journal_file_verify_header(JournalFile *f) {
    const Header *h = f->header;
    const bool writable = journal_file_writable(f);
    if (memcmp(h->signature, HEADER_SIGNATURE, sizeof h->signature) != 0)
        return -EBADMSG;
    // Comes before the size checks, so that a file with unknown features is reported as
    // unsupported and not as damaged.
    TRY(check_flags(f));
    if (h->state >= _STATE_MAX || h->header_size < HEADER_SIZE_MIN)
        return -EBADMSG;
    // A writer needs every field of the header, thus exactly 272 bytes; readers make do with 208
    // and ask HEADER_HAS() for the rest.
    if (writable &&
        (h->header_size != sizeof(Header) || !(h->compatible_flags & HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID)))
        return -EPROTONOSUPPORT;
    if (h->compatible_flags & HEADER_COMPATIBLE_SEALED && !HEADER_HAS(h, n_entry_arrays))
        return -EBADMSG;

    Arena arena = {.h = h, .end = 0};
    // A sum beyond 64 bits would wrap to a small end, against which the later comparisons mean
    // nothing.
    if (__builtin_add_overflow(h->header_size, h->arena_size, &arena.end))
        return -ENODATA;
    if (arena.end > static_cast<uint64_t>(f->last_stat.st_size)) // its writer may have let it grow since
        TRY(journal_file_fstat(f));
    // A power cut may take back the size of a file that nobody closed. What lay beyond its end is damaged.
    const bool may_be_cut = !writable && h->state == STATE_ONLINE;
    // has_places() runs before the checks that rely on its bounds for the tail.
    if ((arena.end > static_cast<uint64_t>(f->last_stat.st_size) && !may_be_cut) || !arena.has_places() ||
        !arena.has_tail_array() || !arena.has_tail_entry() || !arena.has_counts())
        return -ENODATA;
    return writable ? check_appending(f) : 0;
}
