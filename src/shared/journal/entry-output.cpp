/*
 * Collects what a format needs to know about the entry under the reader in an EntryView, and hands
 * that to the formatter for the mode. Finding the time to show reads through the entry's data, so
 * the reader is rewound before the formatter starts. Afterwards the entry's time and boot are
 * stored with the caller, and reach the formatter of the next entry as the previous ones.
 */
#include "shared/journal/entry-output.h"

#include "basic/numbers/number-parse.h"
#include "basic/terminal/terminal-output.h"
#include "fundamental/check.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "shared/journal/entry-formatters.h"

static int format_entry(const EntryView &view) {
    switch (view.mode) {
    case OUTPUT_VERBOSE:
        return format_verbose(view);
    case OUTPUT_EXPORT:
        return format_export(view);
    case OUTPUT_JSON:
    case OUTPUT_JSON_PRETTY:
    case OUTPUT_JSON_SSE:
    case OUTPUT_JSON_SEQ:
        return format_json(view);
    case OUTPUT_CAT:
        return format_cat(view);
    default: // one line for each entry
        return format_short(view);
    }
}

static usec_t parse_time(const OwnedString &text, bool (*valid)(usec_t)) {
    uint64_t time;
    // Text that is missing, no number or out of range gives USEC_INFINITY, so the caller needs one
    // test for all three.
    return text && safe_atollu(text.get(), &time) >= 0 && valid(time) ? time : USEC_INFINITY;
}

// When the entry was written, by what its source says or else by the log daemon's clock.
static int get_display_timestamp(cv_journal *j, dual_timestamp *ret, cv_id128_t *ret_boot_id) {
    OwnedString realtime, monotonic;
    const FieldSlot slots[] = {{"_SOURCE_REALTIME_TIMESTAMP=", InOut(realtime), nullptr},
                               {"_SOURCE_MONOTONIC_TIMESTAMP=", InOut(monotonic), nullptr}};
    const void *data;
    size_t size;
    int r;
    cv_journal_restart_data(j);
    while ((r = cv_journal_enumerate_data(j, &data, &size)) > 0) {
        r = parse_fieldv(data, size, slots, ELEMENTSOF(slots));
        if (r < 0)
            return r;
        // Both source times are found, so the rest of the fields needn't be read. r is 1 here and
        // passes the check below.
        if (realtime && monotonic)
            break;
    }
    if (r < 0)
        return r;

    ret->realtime = parse_time(realtime, valid_realtime);
    if (ret->realtime == USEC_INFINITY && cv_journal_get_realtime_usec(j, &ret->realtime) < 0)
        ret->realtime = USEC_INFINITY;
    ret->monotonic = parse_time(monotonic, valid_monotonic);
    // With a monotonic time from the source the journal's own isn't asked for, so the boot has
    // still to be fetched below.
    if (ret->monotonic != USEC_INFINITY ||
        cv_journal_get_monotonic_usec(j, &ret->monotonic, ret_boot_id) < 0) {
        // The boot may be known where the time isn't.
        if (cv_journal_get_monotonic_usec(j, nullptr, ret_boot_id) < 0)
            *ret_boot_id = CV_ID128_NULL;
    }
    // The search above may have stopped in the middle of the fields.
    cv_journal_restart_data(j);
    cv_journal_restart_unique(j);
    cv_journal_restart_fields(j);
    return 0;
}

int show_journal_entry(FILE *f, cv_journal *j, OutputMode mode, unsigned n_columns, OutputFlags flags,
                       Set *output_fields, const size_t highlight[2], bool *ellipsized,
                       dual_timestamp *previous_display_ts, cv_id128_t *previous_boot_id) {
    check(mode >= 0);
    check(mode < _OUTPUT_MODE_MAX);
    check(previous_display_ts);
    check(previous_boot_id);
    EntryView view = {
        .f = f,
        .j = j,
        .mode = mode,
        .n_columns = n_columns > 0 ? n_columns : columns(),
        .flags = flags,
        .output_fields = output_fields,
        .highlight = highlight,
        .time = {USEC_INFINITY, USEC_INFINITY},
        .boot_id = {},
        .previous_time = *previous_display_ts,
        .previous_boot_id = *previous_boot_id,
    };
    int r = get_display_timestamp(j, &view.time, &view.boot_id);
    // Returns before the records of the previous entry are touched, so the next entry is still
    // compared with the last one that got as far as a formatter.
    if (r < 0)
        return skip_unreadable(r, "Failed to get journal fields");

    r = format_entry(view);
    // Whoever deletes old files clears them, also while they are shown. The others can still be read.
    usec_t time;
    // Other errors are dropped only when the entry's time can't be read any more either. If it
    // can, the entry is still there and the error goes to the caller.
    if (r == -EBADMSG || r == -EADDRNOTAVAIL || (r < 0 && cv_journal_get_realtime_usec(j, &time) < 0))
        r = 0;
    *previous_display_ts = view.time;
    *previous_boot_id = view.boot_id;
    // The flag is only ever set here, so one variable can collect the answer over many entries.
    if (ellipsized && r > 0)
        *ellipsized = true;
    return r;
}
