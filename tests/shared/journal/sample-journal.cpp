/*
 * Implements the journal reader's functions over entries held in memory, so that code calling the
 * library runs on what a test made up. The stepping and seeking functions move one position, and
 * the reading functions use the entry at it, so a step must have succeeded before anything is
 * read. Opening a journal hands out the reader of the SampleJournal made last, with its current
 * position and matches. The SampleJournal owns that reader and frees it.
 */
#include "tests/shared/journal/sample-journal.h"

#include "shared/journal-files/journal-access.h"

#include <errno.h>
#include <stdio.h>
#include <string.h>

// This program has its own copy of what the library exports about entries, and the sanitizer may know it.
extern "C" const char *__asan_default_options() { return "detect_odr_violation=0"; }

// Takes the place of the library's reader.
struct cv_journal {
    std::vector<SampleEntry> entries;
    std::vector<std::string> matches;
    // Index of the current entry, -1 before the first and entries.size() behind the last.
    ssize_t at = -1;
    // Index of the field that cv_journal_enumerate_data() gives next.
    size_t field = 0;
    bool blocked = false;

    // Needs a position on an entry, as the index isn't checked.
    const SampleEntry &entry() const { return entries[static_cast<size_t>(at)]; }
    // Knows one kind of matches: the boot. Damaged entries aren't found by it.
    bool matches_entry() const {
        // Applies as soon as there is any match, and just to entries whose sole field is DAMAGED.
        if (!matches.empty() && entry().fields == std::vector<std::string>{DAMAGED})
            return false;
        // Other matches, "AND" and "OR" are passed over, so two different boots joined by "OR"
        // find nothing.
        for (const std::string &match : matches)
            if (match.starts_with("_BOOT_ID=") && match.substr(9) != id128_text(entry().boot_id).text)
                return false;
        return true;
    }
    // Goes on in the direction of by, 1 or -1, to the next entry that fits the matches. Returns 1
    // there, or 0 with the position unchanged if none is left: a step forward from the last entry
    // stays on it.
    int step(int by) {
        const ssize_t end = static_cast<ssize_t>(entries.size());
        for (ssize_t next = at + by; next >= 0 && next < end; next += by) {
            const ssize_t old = at;
            // Set before the check because matches_entry() looks at the current entry.
            at = next;
            field = 0;
            if (matches_entry())
                return 1;
            at = old;
        }
        return 0;
    }
};

// Valid only while the SampleJournal made last exists.
static cv_journal *newest;

SampleJournal::SampleJournal(std::vector<SampleEntry> entries)
    : j_(newest = new cv_journal{std::move(entries), {}}) {}
SampleJournal::~SampleJournal() { delete j_; }
void SampleJournal::block_files() { j_->blocked = true; }
const std::vector<std::string> &SampleJournal::matches() const { return j_->matches; }

int cv_journal_open_namespace(cv_journal **ret, const char *, int) {
    *ret = newest;
    return 0;
}
// The destructor of SampleJournal deletes the reader, so deleting it here would free it twice.
void cv_journal_close(cv_journal *) {}
bool journal_access_blocked(cv_journal *j) { return j->blocked; }

int cv_journal_next(cv_journal *j) { return j->step(1); }
int cv_journal_previous(cv_journal *j) { return j->step(-1); }
// Goes forward from before the first entry, or if the caller has advanced. Behind the last entry
// it goes backward in any case, so after seeking the tail of three entries it lands on index 2.
int cv_journal_step_one(cv_journal *j, int advanced) {
    const bool at_tail = j->at == static_cast<ssize_t>(j->entries.size());
    return j->step(j->at < 0 || (advanced && !at_tail) ? 1 : -1);
}
// Returns how many entries it went back, which may be fewer than asked: from the tail of three
// entries, a skip of 10 gives 3 and ends on the first.
int cv_journal_previous_skip(cv_journal *j, uint64_t skip) {
    int moved = 0;
    while (static_cast<uint64_t>(moved) < skip && j->step(-1) > 0)
        moved++;
    return moved;
}
int cv_journal_seek_head(cv_journal *j) {
    j->at = -1;
    return 0;
}
// Stands behind the last entry, not on it, so a step back is needed before reading.
int cv_journal_seek_tail(cv_journal *j) {
    j->at = static_cast<ssize_t>(j->entries.size());
    return 0;
}

int cv_journal_add_match(cv_journal *j, const void *data, size_t size) {
    const char *text = static_cast<const char *>(data);
    // A size of 0 means that the text ends at its null byte.
    j->matches.emplace_back(text, size > 0 ? size : strlen(text));
    return 0;
}
int cv_journal_add_conjunction(cv_journal *j) {
    j->matches.emplace_back("AND");
    return 0;
}
int cv_journal_add_disjunction(cv_journal *j) {
    j->matches.emplace_back("OR");
    return 0;
}
void cv_journal_flush_matches(cv_journal *j) { j->matches.clear(); }

void cv_journal_restart_data(cv_journal *j) { j->field = 0; }
void cv_journal_restart_unique(cv_journal *) {}
void cv_journal_restart_fields(cv_journal *) {}
int cv_journal_set_data_threshold(cv_journal *, size_t) { return 0; }

// Returns 1 with a field and 0 after the last. The field index doesn't move past a damaged field,
// so asking again gives -EBADMSG again. The data points into the entry and must not be freed.
int cv_journal_enumerate_data(cv_journal *j, const void **ret, size_t *ret_size) {
    const std::vector<std::string> &fields = j->entry().fields;
    if (j->field == fields.size())
        return 0;
    const std::string &field = fields[j->field];
    if (field == DAMAGED)
        return -EBADMSG;
    *ret = field.data();
    *ret_size = field.size();
    j->field++;
    return 1;
}

// The "=" keeps MESSAGE from finding MESSAGE_ID=. The first field with the name wins, and success
// is 0 here, not 1.
int cv_journal_get_data(cv_journal *j, const char *name, const void **ret, size_t *ret_size) {
    for (const std::string &field : j->entry().fields)
        if (field.starts_with(std::string(name) + "=")) {
            *ret = field.data();
            *ret_size = field.size();
            return 0;
        }
    return -ENOENT;
}

int cv_journal_get_realtime_usec(cv_journal *j, uint64_t *ret) {
    *ret = j->entry().realtime;
    return 0;
}
int cv_journal_get_monotonic_usec(cv_journal *j, uint64_t *ret, cv_id128_t *ret_boot_id) {
    cv_id128_t boot;
    // A caller that doesn't ask for the boot id takes the time as one of the running boot, so an
    // entry of another boot is refused.
    if (!ret_boot_id && (cv_id128_get_boot(&boot) < 0 || !cv_id128_equal(boot, j->entry().boot_id)))
        return -ESTALE;
    if (ret)
        *ret = j->entry().monotonic;
    if (ret_boot_id)
        *ret_boot_id = j->entry().boot_id;
    return 0;
}
// Takes the first entry of the boot in list order, whatever the matches are. The end of the range
// is not set.
int cv_journal_get_cutoff_monotonic_usec(cv_journal *j, cv_id128_t boot_id, uint64_t *ret_from, uint64_t *) {
    for (const SampleEntry &entry : j->entries)
        if (cv_id128_equal(entry.boot_id, boot_id)) {
            *ret_from = entry.monotonic;
            return 1;
        }
    return 0;
}
int cv_journal_get_seqnum(cv_journal *j, uint64_t *ret, cv_id128_t *ret_seqnum_id) {
    *ret = static_cast<uint64_t>(j->at) + 1;
    *ret_seqnum_id = {};
    return 0;
}
// Has the number of cv_journal_get_seqnum() in hexadecimal, so the first entry gives "s=0;i=1".
// The caller frees the text.
int cv_journal_get_cursor(cv_journal *j, char **ret) {
    return asprintf(ret, "s=0;i=%zx", j->at + 1) < 0 ? -ENOMEM : 0;
}
// Any entry with a MESSAGE_ID gets this same text, which the caller frees.
int cv_journal_get_catalog(cv_journal *j, char **ret) {
    const void *data;
    size_t size;
    if (cv_journal_get_data(j, "MESSAGE_ID", &data, &size) < 0)
        return -ENOENT;
    *ret = strdup("Subject: S\nDocumentation: man:x(1)\n\nBody\n");
    return 0;
}
