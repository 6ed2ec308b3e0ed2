/*
 * Writes an entry in the form that the journal importer takes apart: lines with the cursor, times,
 * sequence number and boot, then the fields, then an empty line as the end. The header is read
 * completely before the first byte is written, so a failure there leaves no partial entry in the
 * stream.
 */
#include "basic/log/log.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "shared/journal/entry-formatters.h"

#include <endian.h>

// "NAME=value", or for values with line ends and other bytes the name, the value's size and the value.
static void export_field(FILE *f, const char *data, size_t size, size_t name_length) {
    // A line end inside of a plain value would be taken for the end of the field.
    if (utf8_is_printable_newline(data, size, false))
        (void) fwrite(data, 1, size, f);
    else {
        // Little endian on each machine. For "A=x\ny" the size is 5 and the name's length 1, which
        // leaves 3 for the value.
        const uint64_t value_size = htole64(size - name_length - 1);
        (void) fwrite(data, 1, name_length, f);
        (void) fputc('\n', f);
        (void) fwrite(reinterpret_cast<const char *>(&value_size), 1, sizeof value_size, f);
        (void) fwrite(data + name_length + 1, 1, size - name_length - 1, f);
    }
    (void) fputc('\n', f);
}

int format_export(const EntryView &view) {
    (void) cv_journal_set_data_threshold(view.j, 0);
    EntryHeader header;
    TRY(read_entry_header(view.j, &header));
    (void) fprintf(view.f,
                   "__CURSOR=%s\n__REALTIME_TIMESTAMP=%lu\n__MONOTONIC_TIMESTAMP=%lu\n__SEQNUM=%lu\n"
                   "__SEQNUM_ID=%s\n_BOOT_ID=%s\n",
                   header.cursor.get(), header.realtime, header.monotonic, header.seqnum,
                   id128_text(header.seqnum_id).text, id128_text(header.boot_id).text);
    // Also where the rest can't be read: the next entry has to begin as one.
    const OnExit end_entry([&] { (void) fputc('\n', view.f); });

    const void *data;
    size_t size, name_length;
    int r;
    cv_journal_restart_data(view.j);
    while ((r = cv_journal_enumerate_data(view.j, &data, &size)) > 0) {
        const char *field = static_cast<const char *>(data);
        // The header has this line already.
        if (is_boot_id(field, size))
            continue;
        TRY(field_name_length(field, size, &name_length));
        if (field_set_test(view.output_fields, field, name_length))
            export_field(view.f, field, size, name_length);
    }
    // A damaged entry ends early with 0, so that the caller can go on to the next.
    return r < 0 ? skip_unreadable(r, "Failed to read journal") : 0;
}
