/*
 * Helpers that the entry formats share: they match raw "NAME=value" data against wanted fields,
 * write values to a stream and read what identifies an entry. Field data comes as a pointer and a
 * length, so the helpers compare by length and copy where a terminated string is needed. They keep
 * no state between calls; results go to the caller's targets.
 */
#include "basic/collections/hash-containers.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "shared/journal/entry-formatters.h"

#include <string.h>
#include <unistd.h>

int parse_fieldv(const void *data, size_t length, const FieldSlot *fields, size_t n_fields) {
    const char *text = static_cast<const char *>(data);
    // The first slot that matches wins. The "=" belongs to the prefix, so "PRIORITY=" doesn't
    // match "PRIORITY_X=3".
    for (size_t i = 0; i < n_fields; i++) {
        const size_t prefix = strlen(fields[i].prefix);
        if (length < prefix || memcmp(text, fields[i].prefix, prefix) != 0)
            continue;
        char *value = static_cast<char *>(TRY_NEW(memdup_suffix0(text + prefix, length - prefix)));
        // The old value goes only after the copy succeeded. When a field occurs twice, the last
        // value stays.
        free(*fields[i].target);
        *fields[i].target = value;
        if (fields[i].target_length)
            *fields[i].target_length = length - prefix;
        return 1;
    }
    return 0;
}

bool field_set_test(const Set *fields, const char *name, size_t length) {
    if (!fields)
        return true;
    char key[FIELD_NAME_MAX + 1];
    // A name of 64 bytes still fits with its terminator; one of 65 can't be in the set.
    if (length >= sizeof key)
        return false;
    (void) strnscpy_full(key, sizeof key, name, length, nullptr);
    return set_contains(fields, key);
}

bool is_boot_id(const char *data, size_t length) {
    return length >= strlen("_BOOT_ID=") && memcmp(data, "_BOOT_ID=", strlen("_BOOT_ID=")) == 0;
}

int field_name_length(const char *data, size_t length, size_t *ret) {
    const char *equals = static_cast<const char *>(memchr(data, '=', length));
    // Without "=" an empty name goes to the test.
    const size_t name = equals ? static_cast<size_t>(equals - data) : 0;
    if (!journal_field_valid(data, name, true))
        return log_error_errno(synthetic_errno(EINVAL), "Invalid field.");
    *ret = name;
    return 0;
}

int parse_priority(const char *value, size_t length) {
    // "3" gives 3, while "8", "10" and an empty value give LOG_INFO. The length is tested first,
    // so an empty value isn't read.
    return length == 1 && *value >= '0' && *value <= '7' ? *value - '0' : LOG_INFO;
}

int skip_unreadable(int error, const char *message) {
    if (error == -EBADMSG || error == -EADDRNOTAVAIL) {
        (void) log_debug_errno(error, "Skipping message we can't read: %m");
        return 0;
    }
    return error == -ENOMEM ? log_oom() : log_error_errno(error, "%s: %m", message);
}

void put_field(FILE *f, const char *text, size_t length) {
    if (utf8_is_printable(text, length) || !isatty(fileno(f))) {
        (void) fwrite(text, 1, length, f);
        return;
    }
    // Goes character by character. A byte that begins no valid character counts as one of its own,
    // so the loop moves on in each round. An unprintable character of several bytes has each byte
    // escaped.
    while (length > 0) {
        const int size = utf8_encoded_valid_unichar(text, length);
        const size_t taken = size > 0 ? static_cast<size_t>(size) : 1;
        if (utf8_is_printable(text, taken))
            (void) fwrite(text, 1, taken, f);
        else
            for (size_t i = 0; i < taken; i++) {
                char escaped[4];
                (void) fwrite(escaped, 1, static_cast<size_t>(cescape_char(text[i], escaped)), f);
            }
        text += taken;
        length -= taken;
    }
}

int read_entry_header(cv_journal *j, EntryHeader *ret) {
    int r = cv_journal_get_cursor(j, Out(ret->cursor));
    if (r < 0)
        return log_error_errno(r, "Failed to get cursor: %m");
    r = cv_journal_get_realtime_usec(j, &ret->realtime);
    if (r < 0)
        return log_error_errno(r, "Failed to get realtime timestamp: %m");
    // The boot comes together with the monotonic time, which means nothing without it.
    r = cv_journal_get_monotonic_usec(j, &ret->monotonic, &ret->boot_id);
    if (r < 0)
        return log_error_errno(r, "Failed to get monotonic timestamp: %m");
    r = cv_journal_get_seqnum(j, &ret->seqnum, &ret->seqnum_id);
    if (r < 0)
        return log_error_errno(r, "Failed to get seqnum: %m");
    return 0;
}
