/*
 * Moves a reader through the entries of several journal files as if they were one log, and saves
 * or restores its place as a cursor text. Each step asks every file for its next entry through
 * find_next(), find_first() picks the one that comes first in the direction, and show() makes it
 * the reader's location. Files that lost keep their offer until a later step in the same
 * direction, while copies of what was shown are passed over. A seek stores a location and drops
 * the files' places; no entry is current until the next step.
 */
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-reader.h"

#include <limits.h>
#include <malloc.h>
#include <stdio.h>

// ---- The order of entries: negative, when the first comes before the second ----

static constexpr int compare_numbers(uint64_t a, uint64_t b) { return a < b ? -1 : a > b; }

// Boots of one machine are ordered by their last entries; nothing is known of those of others.
static int compare_boot_ids(cv_journal *j, cv_id128_t a, cv_id128_t b) {
    JournalFile *x, *y;
    // Without a file for both boots, or with files of two machines, the answer is 0, and the
    // callers go on to compare realtime.
    if (journal_file_find_newest_for_boot_id(j, a, &x) < 0 ||
        journal_file_find_newest_for_boot_id(j, b, &y) < 0 ||
        !cv_id128_equal(x->newest_machine_id, y->newest_machine_id))
        return 0;
    return compare_numbers(x->newest_realtime_usec, y->newest_realtime_usec);
}

// Time since boot only compares within one boot, where 500 against 700 gives -1. Otherwise the
// order of the two boots decides.
static int compare_since_boot(cv_journal *j, const JournalFile *f, cv_id128_t boot_id, uint64_t monotonic) {
    return cv_id128_equal(f->current_boot_id, boot_id) ? compare_numbers(f->current_monotonic, monotonic)
                                                       : compare_boot_ids(j, f->current_boot_id, boot_id);
}

// Each ?: goes on to the next test only on 0. Sequence numbers count within one series, so with
// different ids the times decide. The location's _set flags aren't looked at: was_shown() gets
// here only after show() has filled in all the fields.
static int compare_with_location(cv_journal *j, const JournalFile *f, const Location &l) {
    int r = 0;
    if (cv_id128_equal(f->header->seqnum_id, l.seqnum_id))
        r = compare_numbers(f->current_seqnum, l.seqnum);
    return r ?: compare_since_boot(j, f, l.boot_id, l.monotonic)
               ?: compare_numbers(f->current_realtime, l.realtime) ?: compare_numbers(f->current_xor_hash, l.xor_hash);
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

// Whether a file offers the entry that the reader is at, or a copy of it.
static bool is_shown_now(const cv_journal *j, const JournalFile *f) {
    // Two equal entries within one file are separate entries, so there the offset has to match as
    // well; in another file equal contents make a copy.
    const Location &l = j->location;
    return f->current_xor_hash == l.xor_hash && f->current_realtime == l.realtime &&
           f->current_monotonic == l.monotonic && cv_id128_equal(f->current_boot_id, l.boot_id) &&
           (f != j->current_file || f->current_offset == j->current_offset);
}

enum class Offer {
    Waits,  // since before the last entry was shown
    Next,   // behind what the file has shown
    First,  // from a file that came later
    Sought, // from the reader's place
};

// Whether what a file offers was shown already. For files whose place comes from the reader's, the order of
// entries tells that; others may have entries that come late.
static bool was_shown(cv_journal *j, const JournalFile *f, Direction direction, Offer offer) {
    const Location &l = j->location;
    if (l.type != LOCATION_DISCRETE)
        return false;
    // Such an offer was checked in full when it was found. Each step comes by here again, so only
    // the entry shown last has to be compared.
    if (offer == Offer::Waits)
        return is_shown_now(j, f);
    const bool is_sought = offer == Offer::Sought;
    const int order = is_sought ? compare_with_location(j, f, l)
                      : cv_id128_equal(f->current_boot_id, l.boot_id)
                          ? compare_numbers(f->current_monotonic, l.monotonic)
                          : compare_numbers(f->current_realtime, l.realtime);
    // The first entry of a new file may stand at the end of the full one, too.
    if (direction == DIRECTION_DOWN ? order > 0 && offer != Offer::First : order < 0)
        return false;
    // An entry behind the reader isn't taken as shown by that alone. Going down with the reader at
    // monotonic 900, one of 850 from the same boot that reached a file late is still offered,
    // unless another file had it.
    return is_sought || is_shown_now(j, f) || was_shown_by_others(j, f, direction);
}

// A place is a gap between entries: going down looks from it on, going up below it. Passing the
// entry at 4096 downwards leaves 4097. Turning round then finds 4096 again, which is_shown_now()
// recognises, and passing it upwards leaves 4096.
static void pass_over(JournalFile *f, Direction direction) {
    f->place = f->current_offset + (direction == DIRECTION_DOWN ? 1 : 0);
    f->location_type = LOCATION_DISCRETE;
}

// Finds the next entry that a file has to offer: 1, or 0 without one.
static int find_next(cv_journal *j, JournalFile *f, Direction direction) {
    const bool goes_on = f->last_direction == direction,
               is_new = f->place == BEGINNING && f->last_direction != DIRECTION_UP;
    const uint64_t newest = journal_file_newest_entry(f);
    if (newest == 0 && mmap_cache_fd_got_sigbus(f->cache_fd)) // there are zeros in place of the file
        return -EIO;
    if (newest != f->last_newest_entry) { // the order of boots depends on their newest entries
        f->newest_mtime = 0;              // which shows later than what was written to mapped memory
        (void) journal_file_read_tail_timestamp(j, f);
        f->last_look = j->n_looks;
    } else if (goes_on && f->location_type == LOCATION_TAIL)
        return 0;
    f->last_newest_entry = newest;
    f->last_direction = direction;

    // A waiting offer was found in this direction and not passed over, so it needs no new search;
    // a turn drops it. A place is sought when the file has none (0), or when the reader was sent
    // somewhere and has shown nothing since.
    Offer offer = goes_on && f->location_type == LOCATION_SEEK         ? Offer::Waits
                  : f->place == 0 || j->location.type == LOCATION_SEEK ? Offer::Sought
                  : is_new                                             ? Offer::First
                                                                       : Offer::Next;
    if (offer == Offer::Sought)
        TRY(find_place(j, j->location, f, direction, &f->place));
    for (;;) {
        if (offer != Offer::Waits) {
            Object *o;
            uint64_t p;
            const int r = next_from_place(j, f, direction, &o, &p);
            if (r <= 0) {
                // Lets later calls in this direction return 0 at once until a newer entry is
                // written.
                f->location_type = LOCATION_TAIL;
                return r;
            }
            journal_file_save_location(f, o, p);
            if (p > newest) // written just now
                f->last_look = j->n_looks;
            // The place stays on the near side of the offer, so that a turn doesn't run into an
            // entry that was never shown: for an offer at 4096 it is 4096 going down and 4097
            // going up.
            f->place = direction == DIRECTION_DOWN ? p : p + 1;
        }
        if (!was_shown(j, f, direction, offer))
            return 1;
        pass_over(f, direction);
        offer = offer == Offer::Sought ? offer : Offer::Next;
    }
}

// Each file keeps what it unpacked last. Of large values, only those of the present one have to stay.
static void forget_large_value(JournalFile *f) {
    constexpr size_t LARGE = 1024 * 1024;
    if (malloc_usable_size(f->compress_buffer) > LARGE) {
        free(f->compress_buffer);
        f->compress_buffer = nullptr;
    }
}

static void show(cv_journal *j, JournalFile *f, const Object *o, Direction direction) {
    if (j->current_file && j->current_file != f)
        forget_large_value(j->current_file);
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
    j->current_file_id = f->file_id;
    j->current_offset = f->current_offset;
    j->current_field = 0;
    pass_over(f, direction);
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
        // Of equal offers the first one met stays. Once it is shown, the copy that waits in the
        // other file equals the reader's location, and the next step in this direction passes over
        // it.
        const int r = find_next(j, f, direction);
        if (r < 0)
            leave_out(j, f, r);
        else if (r > 0 && (!first || (direction == DIRECTION_DOWN ? compare_locations(j, f, first) < 0
                                                                  : compare_locations(j, f, first) > 0)))
            first = f;
    }
    *ret = first;
    return 0;
}

// Returns 1 with an entry shown, 0 when there is none in this direction, or an error. Without an
// entry the location stays as it was, so a later call finds what was added after it.
static int step(cv_journal *j, Direction direction) {
    if (!j->has_places)
        recognise_boot(j, &j->location);
    for (;;) {
        JournalFile *first;
        TRY(find_first(j, direction, &first));
        // What is new since the last look may come behind what was written to others meanwhile, also to new
        // files.
        if (first && direction == DIRECTION_DOWN && first->last_look == j->n_looks) {
            take_in_changes(j);
            // With the count raised, only a file that changes after this point gets marked again.
            // The search isn't repeated for that, so steady writing can't hold up the step.
            j->n_looks++;
            TRY(find_first(j, direction, &first));
        }
        // Set even without an entry, so that detach_location() can keep the places of a reader at
        // the tail.
        j->has_places = true;
        if (!first)
            return 0;
        Object *o;
        const int r = journal_file_move_to_object(first, OBJECT_ENTRY, first->current_offset, &o);
        if (r >= 0) {
            show(j, first, o, direction);
            return 1;
        }
        leave_out(j, first, r); // somebody deleted it since its entry was found
    }
}

static int skip_steps(cv_journal *j, Direction direction, uint64_t skip) {
    // The steps taken are returned as an int, hence the limit. With 3 entries left, a skip of 10
    // returns 3 and the reader stays on the last of them.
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

void detach_location(cv_journal *j) {
    // Where the files ended when the reader went there is the same place whatever it looks for.
    const bool stays = j->has_places && j->location.type == LOCATION_TAIL;
    j->current_file = nullptr;
    j->current_file_id = {};
    j->current_field = 0;
    j->has_places = stays;
    if (!stays)
        hashmap_clear(j->places_left);
    for (auto *f : values<JournalFile>(j->files)) {
        // Saved before the reset and put back after it. A place of 0 makes find_next() work out a
        // new one from the reader's location.
        const uint64_t place = stays ? f->place : 0;
        journal_file_reset_location(f);
        f->place = place;
    }
}

static int seek(cv_journal *j, Location location) {
    CHECK_READER(j);
    if (location.type == LOCATION_SEEK && !location.realtime_set)
        estimate_realtime(j, &location);
    // Emptied first, because detach_location() would keep the old places of a reader that is at
    // the tail already, and a second seek to the tail would miss what was written since.
    j->location = {};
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
    return seek(j, l);
}

int cv_journal_seek_realtime_usec(cv_journal *j, uint64_t usec) {
    Location l = {.type = LOCATION_SEEK, .realtime_set = true};
    l.realtime = usec;
    return seek(j, l);
}

// Maps the entry again from the offset that show() kept. After a seek there is none until a step
// has shown one, hence -EADDRNOTAVAIL.
int move_to_current_entry(cv_journal *j, Object **ret) {
    return j->current_file
               ? journal_file_move_to_object(j->current_file, OBJECT_ENTRY, j->current_offset, ret)
               : -EADDRNOTAVAIL;
}

// ---- Cursors ----

int cv_journal_get_cursor(cv_journal *j, char **ret) {
    CHECK_READER(j);
    check_return(ret, -EINVAL);
    Object *o;
    // The numbers go out in hexadecimal, as CursorWords reads them: a seqnum of 255 becomes i=ff.
    // The text then belongs to the caller.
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
            // Separators aren't merged, so two in a row give an empty word, which is refused here
            // before its second character is read. A longer key such as "ab=1" fails too.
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
        // Only x is left, since next() passes over words with other letters.
        default:
            l.xor_hash = words.number;
            l.xor_hash_set = true;
        }
    // A sequence number means nothing without its series, nor a monotonic time without its boot.
    // From "i=5;t=10" only the realtime is used, and "x=1" alone gives no place to seek, so it is
    // -EINVAL.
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
    // Only the words that the cursor has are compared, and the first that differs ends it with 0.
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
