// What is in the entry that a reader is at.
#include "basic/log/log.h"
#include "basic/text/label-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/journal-reader.h"
#include "libcorvane/cv-journal/message-catalog.h"

#include <stdlib.h>
#include <string.h>

// Reads the entry that a reader stands on: its fields, its times and sequence number, and the
// catalog text that explains it. The calls that take a reader check it, and those that need the
// entry first call move_to_current_entry(). Field access goes through read_item(), which passes
// over damaged items. Enumeration keeps its position in j->current_field between calls, whereas a
// lookup by name scans from the first item. The catalog call builds on that lookup, for the
// message id and again for each field named in the text.
constexpr char CATALOG_DATABASE[] = "/var/lib/corvane/catalog/database";
// Compared with the whole payload, name and equals sign included. A field above it shows up in the
// text as its bare name.
constexpr size_t CATALOG_VALUE_MAX = 4096;

// ---- Fields ----

// A payload of the present entry. 0: it's damaged or, when a field is wanted, another one's.
static int read_item(cv_journal *j, const Object *o, uint64_t i, const char *field, const void **ret,
                     size_t *ret_size) {
    JournalFile *f = j->current_file;
    void *data;
    const int r = journal_file_data_payload(f, nullptr, journal_file_entry_item_object_offset(f, o, i), field,
                                            field ? strlen(field) : 0, j->data_threshold, &data, ret_size);
    // Damage counts as no match, so one bad item doesn't hide the rest of the entry. Other errors
    // go back to the caller.
    if (is_damaged(r)) {
        log_debug_errno(r, "Entry item %lu data object is bad, skipping over it: %m", i);
        return 0;
    }
    if (r > 0)
        *ret = data;
    return r;
}

// Where a field occurs more than once, the first item wins. The scan has its own counter, so it
// doesn't use up an enumeration in progress.
int cv_journal_get_data(cv_journal *j, const char *field, const void **ret, size_t *ret_size) {
    CHECK_READER(j);
    check_return(field && ret && ret_size, -EINVAL);
    check_return(field_is_valid(field), -EINVAL);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    const uint64_t n = journal_file_entry_n_items(j->current_file, o);
    for (uint64_t i = 0; i < n; i++)
        if (TRY(read_item(j, o, i, field, ret, ret_size)) > 0)
            return 0;
    return -ENOENT;
}

int cv_journal_enumerate_data(cv_journal *j, const void **ret, size_t *ret_size) {
    CHECK_READER(j);
    check_return(ret && ret_size, -EINVAL);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    const uint64_t n = journal_file_entry_n_items(j->current_file, o);
    for (; j->current_field < n; j->current_field++)
        if (TRY(read_item(j, o, j->current_field, nullptr, ret, ret_size)) > 0) {
            // Must move on before returning, or the next call would give the same item again. On
            // an error it stays at the failing item.
            j->current_field++;
            return 1;
        }
    return 0;
}

// Steps over the item at which the enumeration stopped. With items 0 to 2 and item 1 unavailable,
// the second call fails at 1, moves to 2 and returns that.
int cv_journal_enumerate_available_data(cv_journal *j, const void **ret, size_t *ret_size) {
    for (;;) {
        const int r = cv_journal_enumerate_data(j, ret, ret_size);
        if (!is_unavailable(r))
            return r;
        j->current_field++;
    }
}

void cv_journal_restart_data(cv_journal *j) {
    if (j && !journal_origin_changed(j))
        j->current_field = 0;
}

int cv_journal_set_data_threshold(cv_journal *j, size_t size) {
    CHECK_READER(j);
    j->data_threshold = size;
    return 0;
}

int cv_journal_get_data_threshold(cv_journal *j, size_t *ret) {
    CHECK_READER(j);
    check_return(ret, -EINVAL);
    *ret = j->data_threshold;
    return 0;
}

// ---- Times and numbers ----

int cv_journal_get_realtime_usec(cv_journal *j, uint64_t *ret) {
    CHECK_READER(j);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    if (!valid_realtime(o->entry.realtime))
        return -EBADMSG;
    if (ret)
        *ret = o->entry.realtime;
    return 0;
}

int cv_journal_get_monotonic_usec(cv_journal *j, uint64_t *ret, cv_id128_t *ret_boot_id) {
    CHECK_READER(j);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    // Monotonic clocks start anew with each boot. A caller who doesn't ask for the boot id
    // couldn't tell which boot the time belongs to, so only the running one is accepted.
    if (!ret_boot_id) {
        cv_id128_t boot_id;
        TRY(cv_id128_get_boot(&boot_id));
        if (!cv_id128_equal(boot_id, o->entry.boot_id))
            return -ESTALE;
    }
    if (!valid_monotonic(o->entry.monotonic))
        return -EBADMSG;
    if (ret)
        *ret = o->entry.monotonic;
    if (ret_boot_id)
        *ret_boot_id = o->entry.boot_id;
    return 0;
}

int cv_journal_get_seqnum(cv_journal *j, uint64_t *ret, cv_id128_t *ret_seqnum_id) {
    CHECK_READER(j);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    if (ret)
        *ret = o->entry.seqnum;
    if (ret_seqnum_id)
        *ret_seqnum_id = j->current_file->header->seqnum_id;
    return 0;
}

// ---- Explanations ----

// The value of a field; the name itself where the entry has none.
static char *lookup_field(const char *name, void *userdata) {
    const void *data;
    size_t size;
    const size_t length = strlen(name);
    if (!field_is_valid(name) ||
        cv_journal_get_data(static_cast<cv_journal *>(userdata), name, &data, &size) < 0 ||
        size > CATALOG_VALUE_MAX)
        return strdup(name);
    // Skips the name and the equals sign: for UNIT=a.service, 14 bytes, length is 4 and 9 bytes
    // are copied from position 5.
    return strndup(static_cast<const char *>(data) + length + 1, size - length - 1);
}

int cv_journal_get_catalog(cv_journal *j, char **ret) {
    CHECK_READER(j);
    check_return(ret, -EINVAL);
    const void *data;
    size_t size;
    TRY(cv_journal_get_data(j, "MESSAGE_ID", &data, &size));
    // sizeof counts the terminating null byte, hence 12 - 1 = 11 bytes to skip.
    constexpr size_t prefix = sizeof("MESSAGE_ID=") - 1;
    const OwnedString id_text =
        TRY_NEW(OwnedString(strndup(static_cast<const char *>(data) + prefix, size - prefix)));
    cv_id128_t id;
    TRY(cv_id128_from_string(id_text.get(), &id));
    // secure_getenv() gives null in a process running with raised privileges, which then gets the
    // default database.
    const char *database = secure_getenv("CORVANE_CATALOG");
    OwnedString text;
    TRY(catalog_get(database ? database : CATALOG_DATABASE, id, Out(text)));
    *ret = TRY_NEW(replace_var(text.get(), lookup_field, j));
    return 0;
}

// Without a reader there are no fields to fill in, so the text is returned without replacing
// variables.
int cv_journal_get_catalog_for_message_id(cv_id128_t id, char **ret) {
    check_return(ret, -EINVAL);
    return catalog_get(CATALOG_DATABASE, id, ret);
}
