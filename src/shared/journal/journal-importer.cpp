/*
 * Takes a stream of exported entries apart, one small step for each call of
 * journal_importer_process_data(). Bytes are collected in a single buffer, read from the
 * descriptor or pushed by the caller, and the entry's fields in iovw point into that buffer.
 * Whatever moves the buffer or its contents therefore has to rebase them. A text field takes one
 * line; a binary one goes through the states for size, value and line end, and back to lines. A
 * step returns 1 when the entry is complete. The caller then uses the fields and calls
 * journal_importer_drop_iovw() before the next entry.
 */
#include "shared/journal/journal-importer.h"

#include "basic/io/descriptor.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/display-text.h"
#include "basic/text/text-escape.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-times.h"

#include <algorithm>
#include <endian.h>
#include <string.h>
#include <unistd.h>

constexpr size_t KEPT_BUFFER = 16 * LINE_CHUNK; // between entries

namespace {

// The start of a stranger's text, fit for a message.
struct Shown {
    char text[64];
    // The length limits the read where the text has no terminator. start holds up to 64
    // characters, one more than text can, so cellescape() can tell that something is cut.
    explicit Shown(const char *from, size_t length = SIZE_MAX) {
        char start[sizeof text + 1];
        (void) strnscpy_full(start, sizeof start, from, strnlen(from, std::min(length, sizeof text)),
                             nullptr);
        (void) cellescape(text, sizeof text, start);
    }
};

} // namespace

// Asks the allocator, so no separate capacity has to be kept in step with the buffer.
static size_t capacity_of(const JournalImporter *i) { return i->buf ? malloc_usable_size(i->buf) : 0; }

// Where the entry begins, as far as it is still needed: at its first field, or at the name of one to come.
static size_t entry_start(const JournalImporter *i) {
    // Fields are added in the order of the stream, so the first one lies furthest in front.
    if (i->iovw.count > 0)
        return static_cast<size_t>(static_cast<char *>(i->iovw.iovec[0].iov_base) - i->buf);
    switch (i->state) {
    // With a name line of 4 bytes at 100, the offset is 104 here and 112 once the 8 bytes of the
    // size are read. Both cases lead back to 100.
    case IMPORTER_STATE_DATA_START:
        return i->offset - i->binary_name_len;
    case IMPORTER_STATE_DATA:
        return i->offset - i->binary_name_len - sizeof(uint64_t);
    default:
        return i->offset;
    }
}

static void move_to_front(JournalImporter *i) {
    const size_t start = entry_start(i);
    if (start == 0)
        return;
    // The two ranges may overlap. The order matters too: the fields are rebased by the same
    // distance, and then the positions follow.
    memmove(i->buf, i->buf + start, i->filled - start);
    iovw_rebase(&i->iovw, i->buf + start, i->buf);
    i->offset -= start;
    i->filled -= start;
    // The searched part may end before the new start; it then becomes 0 and doesn't wrap around.
    i->scanned -= std::min(i->scanned, start);
}

static int grow_buffer(JournalImporter *i, size_t size) {
    char *const old = i->buf;
    if (!greedy_realloc(i->buf, size))
        return -ENOMEM;
    // The block may have moved, and the fields still point into the old one. The old address
    // serves only to compute the distance.
    iovw_rebase(&i->iovw, old, i->buf);
    return 0;
}

// Room behind the filled part. Lines that were ignored make way for it first.
static int make_room(JournalImporter *i, size_t size) {
    if (std::min(capacity_of(i), ENTRY_SIZE_MAX) >= i->filled + size)
        return 0;
    // Moving first means that the limit below counts only the current entry, not what was read
    // before it.
    move_to_front(i);
    if (i->filled + size > ENTRY_SIZE_MAX)
        return log_warning_errno(synthetic_errno(ENOBUFS), "Entry is bigger than %zu bytes.", ENTRY_SIZE_MAX);
    return grow_buffer(i, i->filled + size) < 0 ? log_oom() : 0;
}

// 1 when bytes came, 0 at the end of the stream.
static int read_more(JournalImporter *i, size_t at_least) {
    // Here bytes come only by journal_importer_push_data(). The state is unchanged, so the same
    // step can be repeated after a push.
    if (i->passive)
        return -EAGAIN;
    TRY(make_room(i, at_least));
    // Reads as much as fits, which may be more than was asked for and reach into the next entries.
    const size_t room = std::min(capacity_of(i), ENTRY_SIZE_MAX) - i->filled;
    const ssize_t got = read(i->fd, i->buf + i->filled, room);
    if (got < 0)
        return errno == EAGAIN ? -EAGAIN : log_error_errno(errno, "read(%d, ..., %zu): %m", i->fd, room);
    // Set here for all steps: they return 0, and the caller has to ask journal_importer_eof()
    // before it calls again.
    if (got == 0)
        i->state = IMPORTER_STATE_EOF;
    i->filled += static_cast<size_t>(got);
    return got > 0;
}

// 1 with the next line and its "\n", 0 at the end of the stream.
static int get_line(JournalImporter *i, char **ret, size_t *ret_length) {
    for (;;) {
        // What was searched without success isn't searched again when a long line comes in pieces.
        // The offset is ahead of it when binary data was taken since.
        const size_t from = std::max(i->scanned, i->offset);
        const char *end =
            i->filled > from ? static_cast<char *>(memchr(i->buf + from, '\n', i->filled - from)) : nullptr;
        if (end) {
            *ret = i->buf + i->offset;
            *ret_length = static_cast<size_t>(end + 1 - *ret);
            i->offset += *ret_length;
            return 1;
        }
        i->scanned = i->filled;
        // Without this a stream that never sends a line end would fill the buffer up to the limit
        // for whole entries.
        if (i->filled - i->offset >= DATA_SIZE_MAX)
            return log_warning_errno(synthetic_errno(ENOBUFS), "Entry is bigger than %zu bytes.",
                                     DATA_SIZE_MAX);
        if (TRY(read_more(i, LINE_CHUNK)) == 0)
            return 0;
    }
}

// 1 with that many bytes, 0 at the end of the stream.
static int get_bytes(JournalImporter *i, size_t size, char **ret) {
    // The buffer may move with each read, so the pointer is taken only after the loop. It holds
    // until the next read or push.
    while (i->filled - i->offset < size)
        if (TRY(read_more(i, size - (i->filled - i->offset))) == 0)
            return 0;
    *ret = i->buf + i->offset;
    i->offset += size;
    return 1;
}

static int parse_time(const char *name, const char *value, bool (*valid)(usec_t), usec_t *ret) {
    uint64_t time;
    if (const int r = safe_atollu(value, &time); r < 0)
        return log_warning_errno(r, "Failed to parse %s '%s': %m", name, Shown(value).text);
    if (!valid(time))
        return log_warning_errno(synthetic_errno(ERANGE), "%s out of range, ignoring: %lu", name, time);
    *ret = time;
    return 0;
}

// The lines that say something about the entry. 1 when this is one, so that it is no field.
static int process_special_field(JournalImporter *i, const char *line) {
    if (const char *value = startswith(line, "_BOOT_ID=")) {
        if (const int r = cv_id128_from_string(value, &i->boot_id); r < 0)
            return log_warning_errno(r, "Failed to parse _BOOT_ID '%s': %m", Shown(value).text);
        // 0, so the boot is noted and also stays a field of the entry.
        return 0;
    }
    const char *name = startswith(line, "__");
    if (!name)
        return 0;
    // Cursor and sequence number are passed over in silence, unknown names with a notice. All of
    // them count as special and don't become fields.
    if (const char *value = startswith(name, "REALTIME_TIMESTAMP="))
        TRY(parse_time("__REALTIME_TIMESTAMP", value, valid_realtime, &i->timestamps.realtime));
    else if (const char *monotonic = startswith(name, "MONOTONIC_TIMESTAMP="))
        TRY(parse_time("__MONOTONIC_TIMESTAMP", monotonic, valid_monotonic, &i->timestamps.monotonic));
    else if (!startswith(name, "CURSOR=") && !startswith(name, "SEQNUM=") && !startswith(name, "SEQNUM_ID="))
        log_notice("Unknown dunder line __%s, ignoring.", Shown(name).text);
    return 1;
}

static int process_line(JournalImporter *i) {
    check(i->data_size == 0);
    char *line;
    size_t length;
    if (TRY(get_line(i, &line, &length)) == 0)
        return 0;
    // Nothing but the line end: the entry is complete.
    if (length == 1)
        return 1;

    // For "FOO=bar\n" the length is 8, end is at index 7 and the name has 3 bytes. The field then
    // gets the 7 bytes before the line end.
    char *const end = line + length - 1;
    const char *equals = static_cast<char *>(memchr(line, '=', length - 1));
    const size_t name_length = static_cast<size_t>((equals ? equals : end) - line);
    // Only this line is dropped; the entry goes on with the next.
    if (!journal_field_valid(line, name_length, true)) {
        log_debug("Ignoring invalid field: \"%s\"", Shown(line, name_length).text);
        return 0;
    }
    // A name alone announces a binary value. Its line end becomes the "=" that will join name and
    // value, and is counted in binary_name_len.
    if (!equals) {
        *end = '=';
        i->binary_name_len = length;
        i->state = IMPORTER_STATE_DATA_START;
        return 0;
    }
    *end = 0;
    // The line end is now a terminator, which the text functions in there rely on.
    if (TRY(process_special_field(i, line)) > 0)
        return 0;
    return iovw_put(&i->iovw, line, length - 1);
}

static int process_data_size(JournalImporter *i) {
    check(i->data_size == 0);
    char *bytes;
    if (TRY(get_bytes(i, sizeof i->data_size, &bytes)) == 0)
        return 0;
    uint64_t size;
    // The bytes may lie at an address that isn't aligned for a uint64_t, so they are copied.
    memcpy(&size, bytes, sizeof size);
    size = le64toh(size);
    // Tested before process_data() makes room, so that a huge number doesn't lead to a huge
    // buffer.
    if (size > DATA_SIZE_MAX)
        return log_warning_errno(synthetic_errno(EINVAL),
                                 "Stream declares field with size %zu > DATA_SIZE_MAX = %zu", size,
                                 DATA_SIZE_MAX);
    if (size == 0)
        log_warning("Binary field with zero length");
    i->data_size = size;
    // An empty value goes straight to its line end and adds no field.
    i->state = size == 0 ? IMPORTER_STATE_DATA_FINISH : IMPORTER_STATE_DATA;
    return 0;
}

static int process_data(JournalImporter *i) {
    char *value;
    if (TRY(get_bytes(i, i->data_size, &value)) == 0)
        return 0;
    // The size stands between name and value.
    char *const field = value - i->binary_name_len;
    // Moves the name 8 bytes on, over the size, so that "NAME=" and the value become one piece and
    // the value stays in place. Names longer than 8 bytes overlap their new place.
    memmove(field, field - sizeof(uint64_t), i->binary_name_len);
    TRY(iovw_put(&i->iovw, field, i->binary_name_len + i->data_size));
    i->state = IMPORTER_STATE_DATA_FINISH;
    return 0;
}

static int process_data_end(JournalImporter *i) {
    char *end;
    if (TRY(get_bytes(i, 1, &end)) == 0)
        return 0;
    // Anything else means that the declared size doesn't fit the stream, and the start of the next
    // field can't be known.
    if (*end != '\n') {
        char escaped[4];
        const int length = cescape_char(*end, escaped);
        return log_warning_errno(synthetic_errno(EINVAL), "Expected newline, got '%.*s'", length, escaped);
    }
    // The steps that begin a field check for this 0.
    i->data_size = 0;
    i->state = IMPORTER_STATE_FIELD_LINE;
    return 0;
}

int journal_importer_process_data(JournalImporter *importer) {
    check(importer && importer->fd >= 0);
    switch (importer->state) {
    case IMPORTER_STATE_FIELD_LINE:
        return process_line(importer);
    case IMPORTER_STATE_DATA_START:
        return process_data_size(importer);
    case IMPORTER_STATE_DATA:
        return process_data(importer);
    case IMPORTER_STATE_DATA_FINISH:
        return process_data_end(importer);
    default:
        check_not_reached();
    }
}

int journal_importer_push_data(JournalImporter *importer, const char *data, size_t size) {
    check(importer && importer->state != IMPORTER_STATE_EOF);
    check(data || size == 0);
    // Drops what is already processed before the buffer has to grow. Fields collected so far are
    // rebased, so a push may come in the middle of an entry.
    if (capacity_of(importer) < importer->filled + size)
        move_to_front(importer);
    if (grow_buffer(importer, importer->filled + size) < 0)
        return log_error_errno(ENOMEM,
                               "Failed to store received data of size %zu (in addition to existing %zu bytes "
                               "with %zu filled): %m",
                               size, capacity_of(importer), importer->filled);
    (void) memcpy_safe(importer->buf + importer->filled, data, size);
    importer->filled += size;
    return 0;
}

static void shrink_buffer(JournalImporter *i) {
    const size_t capacity = capacity_of(i);
    size_t target = capacity;
    // With 64 chunks of capacity and 3 filled this goes to 32 and 16 and stops there. Halving only
    // while less than half is filled keeps the remaining bytes inside.
    while (target > KEPT_BUFFER && i->filled < target / 2)
        target /= 2;
    if (target == capacity)
        return;
    // The block may move, but the only caller has just emptied the list of fields, so nothing
    // needs a rebase. On failure the old buffer stays in use.
    if (char *smaller = static_cast<char *>(realloc(i->buf, target))) {
        i->buf = smaller;
        log_debug("Reallocated buffer from %zu to %zu bytes", capacity, target);
    } else
        log_warning("Failed to reallocate buffer to (smaller) size %zu", target);
}

void journal_importer_drop_iovw(JournalImporter *importer) {
    check(importer);
    // false, because the fields lie in the buffer and aren't blocks of their own. Pointers that
    // the caller took from them end here.
    iovw_free_contents(&importer->iovw, false);
    // Bytes of the next entry that came with earlier reads. With a capacity of 100, 90 filled and
    // the offset at 60, 30 are left; 60 is more than the 10 free ones and the 30 to move, so they
    // are moved.
    const size_t left = importer->filled - importer->offset;
    // Moving costs less than the room it makes is worth.
    if (left == 0 || (importer->offset > capacity_of(importer) - importer->filled && importer->offset > left))
        move_to_front(importer);
    shrink_buffer(importer);
}

bool journal_importer_eof(const JournalImporter *importer) { return importer->state == IMPORTER_STATE_EOF; }

void journal_importer_cleanup(JournalImporter *importer) {
    // A passive importer doesn't own its descriptor and leaves it open.
    if (importer->fd >= 0 && !importer->passive) {
        log_debug("Closing %s (fd=%d)", importer->name ? importer->name : "importer", importer->fd);
        importer->fd = safe_close(importer->fd);
    }
    free(importer->name);
    // Name and buffer are set to null, so a second cleanup doesn't free them again.
    importer->name = nullptr;
    free(importer->buf);
    importer->buf = nullptr;
    iovw_free_contents(&importer->iovw, false);
}
