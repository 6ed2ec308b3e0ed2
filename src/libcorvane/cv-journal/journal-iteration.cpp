#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-reader.h"
#include <initializer_list>

#include <limits.h>
#include <stdio.h>

// ---- The order of entries: negative, when the first comes before the second ----

static constexpr int compare_numbers(uint64_t a, uint64_t b) { return a < b ? -1 : a > b; }

// Boots of one machine are ordered by their last entries; nothing is known of those of others.
static int compare_boot_ids(cv_journal *j, cv_id128_t a, cv_id128_t b) {
    JournalFile *x, *y;
    if (journal_file_find_newest_for_boot_id(j, a, &x) < 0 ||
        journal_file_find_newest_for_boot_id(j, b, &y) < 0 ||
        !cv_id128_equal(x->newest_machine_id, y->newest_machine_id))
        return 0;
    return compare_numbers(x->newest_realtime_usec, y->newest_realtime_usec);
}

static int compare_since_boot(cv_journal *j, const JournalFile *f, cv_id128_t boot_id, uint64_t monotonic) {
    return cv_id128_equal(f->current_boot_id, boot_id) ? compare_numbers(f->current_monotonic, monotonic)
                                                       : compare_boot_ids(j, f->current_boot_id, boot_id);
}

static int compare_with_location(cv_journal *j, const JournalFile *f, const Location &l) {
    int r = 0;
    if (l.seqnum_set && cv_id128_equal(f->header->seqnum_id, l.seqnum_id))
        r = compare_numbers(f->current_seqnum, l.seqnum);
    if (r == 0 && l.monotonic_set)
        r = compare_since_boot(j, f, l.boot_id, l.monotonic);
    if (r == 0 && l.realtime_set)
        r = compare_numbers(f->current_realtime, l.realtime);
    if (r == 0 && l.xor_hash_set)
        r = compare_numbers(f->current_xor_hash, l.xor_hash);
    return r;
}

static int compare_locations(cv_journal *j, const JournalFile *a, const JournalFile *b) {
    int r = 0;
    if (cv_id128_equal(a->header->seqnum_id, b->header->seqnum_id))
        r = compare_numbers(a->current_seqnum, b->current_seqnum);
    return r ?: compare_since_boot(j, a, b->current_boot_id, b->current_monotonic)
               ?: compare_numbers(a->current_realtime, b->current_realtime)
               ?: compare_numbers(a->current_xor_hash, b->current_xor_hash);
}

// ---- Steps ----

// Finds the next entry that a file has to offer: 1, or 0 without one.
static int next_beyond_location(cv_journal *j, JournalFile *f, Direction direction) {
    const bool down = direction == DIRECTION_DOWN;
    const uint64_t n_entries = f->header->n_entries;
    if (n_entries == 0 && mmap_cache_fd_got_sigbus(f->cache_fd)) // there are zeros in place of the file
        return -EIO;
    if (n_entries != f->last_n_entries) { // the order of boots depends on their newest entries
        f->newest_mtime = 0;              // which shows later than what was written to mapped memory
        (void) journal_file_read_tail_timestamp(j, f);
    }
    const bool is_exhausted = f->location_type == (down ? LOCATION_TAIL : LOCATION_HEAD);
    if (f->last_direction == direction && is_exhausted && n_entries == f->last_n_entries)
        return 0;
    // A file that had nothing more goes on behind its last entry of then, whatever others have shown since:
    // their clocks may be ahead.
    const bool goes_on = j->location.type == LOCATION_DISCRETE && f->last_direction == direction && down &&
                         is_exhausted && HEADER_HAS(f->header, tail_entry_offset);
    const bool searches_anew =
        !goes_on && (f->last_direction != direction || f->current_offset == 0 || (down && is_exhausted));
    const uint64_t tail = down && HEADER_HAS(f->header, tail_entry_offset) ? f->header->tail_entry_offset : 0;
    const auto at_end = [&] {
        // The values of the last one may not lead to it yet: it is looked at again.
        if (f != j->current_file && tail > f->current_offset)
            f->current_offset = tail - (j->level0 ? 1 : 0);
        return 0;
    };
    f->last_n_entries = n_entries;
    f->last_direction = direction;
    const uint64_t looked_at_again = goes_on && f->current_offset % 8 != 0 ? f->current_offset + 1 : 0;

    Object *o;
    uint64_t offset;
    if (searches_anew || f->location_type != LOCATION_SEEK) {
        const int r = searches_anew ? find_location(j, f, direction, &o, &offset)
                                    : next_with_matches(j, f, direction, &o, &offset);
        if (r <= 0)
            return r < 0 ? r : at_end();
        journal_file_save_location(f, o, offset);
    }
    // What was shown already, also from another file, is passed over.
    while (j->location.type == LOCATION_DISCRETE) {
        const int order = compare_with_location(j, f, j->location);
        if (searches_anew || f->current_offset == looked_at_again ? (down ? order > 0 : order < 0)
                                                                  : order != 0)
            break;
        const int r = next_with_matches(j, f, direction, &o, &offset);
        if (r <= 0)
            return r < 0 ? r : at_end();
        journal_file_save_location(f, o, offset);
    }
    return 1;
}

static void set_location(cv_journal *j, JournalFile *f, const Object *o) {
    j->location = {.type = LOCATION_DISCRETE,
                   .seqnum_set = true,
                   .realtime_set = true,
                   .monotonic_set = true,
                   .xor_hash_set = true,
                   .seqnum = o->entry.seqnum,
                   .seqnum_id = f->header->seqnum_id,
                   .realtime = o->entry.realtime,
                   .monotonic = o->entry.monotonic,
                   .boot_id = o->entry.boot_id,
                   .xor_hash = o->entry.xor_hash};
    j->current_file = f;
    j->current_field = 0;
    f->location_type = LOCATION_DISCRETE;
}

static void leave_out(cv_journal *j, JournalFile *f, int error) {
    log_debug_errno(error, "Can't iterate through %s, ignoring: %m", f->path);
    remove_file_real(j, f);
}

// The file whose next entry comes first; NULL when none has any.
static int find_first(cv_journal *j, Direction direction, JournalFile **ret) {
    const void **files;
    unsigned n_files;
    TRY(iterated_cache_get(j->files_cache, nullptr, &files, &n_files));
    JournalFile *first = nullptr;
    for (unsigned i = 0; i < n_files; i++) {
        auto *f = static_cast<JournalFile *>(const_cast<void *>(files[i]));
        const int r = next_beyond_location(j, f, direction);
        if (r < 0)
            leave_out(j, f, r);
        else if (r == 0)
            f->location_type = direction == DIRECTION_DOWN ? LOCATION_TAIL : LOCATION_HEAD;
        else if (!first || (direction == DIRECTION_DOWN ? compare_locations(j, f, first) < 0
                                                        : compare_locations(j, f, first) > 0))
            first = f;
    }
    *ret = first;
    return 0;
}

// Whether a file that had no more entries may have got one before that which was found now. It may also have
// been counted already, but not have been in the lists of its values yet.
static bool must_ask_again(const cv_journal *j, const JournalFile *found) {
    const bool is_newest = found->current_offset == found->header->tail_entry_offset;
    bool any = false;
    for (auto *f : values<JournalFile>(j->files))
        if (f->location_type == LOCATION_TAIL &&
            (f->header->n_entries != f->last_n_entries ||
             (is_newest && j->level0 && f->header->state == STATE_ONLINE))) {
            f->last_n_entries = 0;
            any = true;
        }
    return any;
}

bool take_in_changes(cv_journal *j);
static int step(cv_journal *j, Direction direction) {
    for (;;) {
        JournalFile *first;
        TRY(find_first(j, direction, &first));
        if (first && direction == DIRECTION_DOWN && first->header->state == STATE_ONLINE &&
            must_ask_again(j, first))
            TRY(find_first(j, direction, &first));
        if (first && direction == DIRECTION_DOWN && first->header->state == STATE_ONLINE &&
            take_in_changes(j))
            TRY(find_first(j, direction, &first));
        if (!first) {
            if (direction == DIRECTION_UP && j->location.type == LOCATION_TAIL)
                j->location.type = LOCATION_HEAD; // nothing there yet: whatever comes is new
            return 0;
        }
        Object *o;
        const int r = journal_file_move_to_object(first, OBJECT_ENTRY, first->current_offset, &o);
        if (r >= 0) {
            set_location(j, first, o);
            return 1;
        }
        leave_out(j, first, r); // somebody deleted it since its entry was found
    }
}

static int skip_steps(cv_journal *j, Direction direction, uint64_t skip) {
    check_return(skip <= INT_MAX, -ERANGE);
    if (skip == 0) { // only finds out where the reader is
        if (j->location.type != LOCATION_DISCRETE)
            TRY(step(j, direction));
        return 0;
    }
    for (uint64_t i = 0; i < skip; i++)
        if (TRY(step(j, direction)) == 0)
            return static_cast<int>(i);
    return static_cast<int>(skip);
}

int cv_journal_next(cv_journal *j) {
    CHECK_READER(j);
    return step(j, DIRECTION_DOWN);
}

int cv_journal_previous(cv_journal *j) {
    CHECK_READER(j);
    return step(j, DIRECTION_UP);
}

int cv_journal_step_one(cv_journal *j, int advanced) {
    check_return(j, -EINVAL);
    if (j->location.type == LOCATION_HEAD)
        return cv_journal_next(j);
    if (j->location.type == LOCATION_TAIL)
        return cv_journal_previous(j);
    return step(j, advanced ? DIRECTION_DOWN : DIRECTION_UP);
}

int cv_journal_next_skip(cv_journal *j, uint64_t skip) {
    CHECK_READER(j);
    return skip_steps(j, DIRECTION_DOWN, skip);
}

int cv_journal_previous_skip(cv_journal *j, uint64_t skip) {
    CHECK_READER(j);
    return skip_steps(j, DIRECTION_UP, skip);
}

// ---- Places to go on from ----

static int seek(cv_journal *j, const Location &location) {
    CHECK_READER(j);
    detach_location(j);
    j->location = location;
    return 0;
}

int cv_journal_seek_head(cv_journal *j) { return seek(j, {.type = LOCATION_HEAD}); }
int cv_journal_seek_tail(cv_journal *j) { return seek(j, {.type = LOCATION_TAIL}); }

int cv_journal_seek_monotonic_usec(cv_journal *j, cv_id128_t boot_id, uint64_t usec) {
    Location l = {.type = LOCATION_SEEK, .monotonic_set = true};
    l.monotonic = usec;
    l.boot_id = boot_id;
    CHECK_READER(j);
    uint64_t nearest =
        UINT64_MAX; // its time of day leads to the place in files that have none of the boot there
    for (auto *f : values<JournalFile>(j->files))
        for (const Direction d : {DIRECTION_DOWN, DIRECTION_UP}) {
            Object *o;
            if (journal_file_move_to_entry_by_monotonic(f, boot_id, usec, d, &o, nullptr) <= 0)
                continue;
            const uint64_t m = o->entry.monotonic, distance = m > usec ? m - usec : usec - m;
            if (distance < nearest) {
                nearest = distance;
                l.realtime = o->entry.realtime - m + usec;
                l.realtime_set = true;
            }
        }
    return seek(j, l);
}

int cv_journal_seek_realtime_usec(cv_journal *j, uint64_t usec) {
    Location l = {.type = LOCATION_SEEK, .realtime_set = true};
    l.realtime = usec;
    return seek(j, l);
}

int move_to_current_entry(cv_journal *j, Object **ret) {
    if (!j->current_file || j->current_file->current_offset == 0)
        return -EADDRNOTAVAIL;
    return journal_file_move_to_object(j->current_file, OBJECT_ENTRY, j->current_file->current_offset, ret);
}

// ---- Cursors ----

int cv_journal_get_cursor(cv_journal *j, char **ret) {
    CHECK_READER(j);
    check_return(ret, -EINVAL);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    *ret = TRY_NEW(format_text("s=%s;i=%lx;b=%s;m=%lx;t=%lx;x=%lx",
                               id128_text(j->current_file->header->seqnum_id).text, o->entry.seqnum,
                               id128_text(o->entry.boot_id).text, o->entry.monotonic, o->entry.realtime,
                               o->entry.xor_hash))
               .release();
    return 0;
}

namespace {

// The words of a cursor: a letter, "=" and an identifier (s, b) or a hexadecimal number. Others are left out.
class CursorWords {
public:
    explicit CursorWords(const char *cursor) : rest_(cursor) {}

    char key = 0;
    cv_id128_t id = {};
    uint64_t number = 0;

    int next() { // 1, or 0 at the end
        for (;;) {
            const int r = extract_first_word(&rest_, Out(word_), ";", EXTRACT_DONT_COALESCE_SEPARATORS);
            if (r <= 0)
                return r;
            if (!word_[0] || word_[1] != '=')
                return -EINVAL;
            key = word_[0];
            const char *value = word_.get() + 2;
            if (key == 's' || key == 'b')
                return cv_id128_from_string(value, &id) < 0 ? -EINVAL : 1;
            if (key == 'i' || key == 'm' || key == 't' || key == 'x')
                return sscanf(value, "%lx", &number) == 1 ? 1 : -EINVAL;
        }
    }

private:
    const char *rest_;
    OwnedString word_;
};

} // namespace

int cv_journal_seek_cursor(cv_journal *j, const char *cursor) {
    CHECK_READER(j);
    check_return(!is_empty(cursor), -EINVAL);
    Location l = {.type = LOCATION_SEEK};
    bool has_series = false, has_boot = false, has_seqnum = false, has_monotonic = false;
    CursorWords words(cursor);
    while (TRY(words.next()) > 0)
        switch (words.key) {
        case 's':
            l.seqnum_id = words.id;
            has_series = true;
            break;
        case 'i':
            l.seqnum = words.number;
            has_seqnum = true;
            break;
        case 'b':
            l.boot_id = words.id;
            has_boot = true;
            break;
        case 'm':
            l.monotonic = words.number;
            has_monotonic = true;
            break;
        case 't':
            l.realtime = words.number;
            l.realtime_set = true;
            break;
        default:
            l.xor_hash = words.number;
            l.xor_hash_set = true;
        }
    l.seqnum_set = has_series && has_seqnum;
    l.monotonic_set = has_boot && has_monotonic;
    return l.seqnum_set || l.monotonic_set || l.realtime_set ? seek(j, l) : -EINVAL;
}

int cv_journal_test_cursor(cv_journal *j, const char *cursor) {
    CHECK_READER(j);
    check_return(!is_empty(cursor), -EINVAL);
    Object *o;
    TRY(move_to_current_entry(j, &o));
    const EntryObject &e = o->entry;
    CursorWords words(cursor);
    while (TRY(words.next()) > 0) {
        const bool same = words.key == 's'   ? cv_id128_equal(words.id, j->current_file->header->seqnum_id)
                          : words.key == 'b' ? cv_id128_equal(words.id, e.boot_id)
                          : words.key == 'i' ? words.number == e.seqnum
                          : words.key == 'm' ? words.number == e.monotonic
                          : words.key == 't' ? words.number == e.realtime
                                             : words.number == e.xor_hash;
        if (!same)
            return 0;
    }
    return 1;
}
