// Where a reader is in each of its files. A place moves over entries that were shown and over copies of them,
// never over others: they may come late, from another clock or in a new file.
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-reader.h"

#include <algorithm>

// ---- Entries and their copies ----

namespace {

// What an entry has in common with its copies in other files.
struct EntryTraits {
    cv_id128_t boot_id;
    uint64_t monotonic, realtime, xor_hash;
};

} // namespace

static EntryTraits traits_of(const EntryObject &e) {
    return {e.boot_id, e.monotonic, e.realtime, e.xor_hash};
}

constexpr unsigned MANY_AT_ONCE = 16;

// Where a file has the entry; 0 when it doesn't.
static uint64_t find_entry(JournalFile *f, const EntryTraits &e) {
    Object *o;
    uint64_t p;
    int r = journal_file_move_to_entry_by_monotonic(f, e.boot_id, e.monotonic, DIRECTION_DOWN, &o, &p);
    for (unsigned n = 0; r > 0 && o->entry.monotonic == e.monotonic; n++) {
        const usec_t realtime = o->entry.realtime;
        if (o->entry.xor_hash == e.xor_hash && realtime == e.realtime)
            return p;
        // Whoever imported them may not have known their times since the boot, which are all 0 then.
        if (n == MANY_AT_ONCE && realtime < e.realtime)
            r = journal_file_move_to_entry_by_realtime(f, e.realtime, DIRECTION_DOWN, &o, &p);
        else if (n > MANY_AT_ONCE && realtime > e.realtime)
            return 0;
        else
            r = journal_file_next_entry(f, p, DIRECTION_DOWN, &o, &p);
    }
    return 0;
}

static bool has_series_of(const JournalFile *f, const Location &l) {
    return l.seqnum_set && cv_id128_equal(l.seqnum_id, f->header->seqnum_id);
}

static uint64_t find_entry(JournalFile *f, const Location &l) {
    if (!l.monotonic_set || !l.realtime_set || !l.xor_hash_set)
        return 0;
    Object *o;
    uint64_t p;
    // Without times since the boot only the number finds it: those of day may be in any order.
    if (l.monotonic == 0 && has_series_of(f, l) &&
        journal_file_move_to_entry_by_seqnum(f, l.seqnum, DIRECTION_DOWN, &o, &p) > 0 &&
        o->entry.xor_hash == l.xor_hash && o->entry.realtime == l.realtime)
        return p;
    return find_entry(f, {l.boot_id, l.monotonic, l.realtime, l.xor_hash});
}

// ---- From the reader's place to one in a file ----

// A power cut takes back the last entries, and the next boot gives their numbers to others. Whoever can't be
// told from the ones before and after counts as later: entries that come twice do less harm than lost ones.

static bool has_numbers_of(const JournalFile *f, const Location &l) {
    const Header *h = f->header;
    return has_series_of(f, l) &&
           !(l.realtime_set && h->head_entry_seqnum <= l.seqnum && h->head_entry_realtime > l.realtime);
}

static int find_first_of_boot(JournalFile *f, cv_id128_t boot_id, Object **ret) {
    return journal_file_move_to_entry_by_monotonic(f, boot_id, 0, DIRECTION_DOWN, ret, nullptr);
}

// Whether the boot before the sought one ended right before its first number. Otherwise a power cut may have
// taken its beginning, and others have those numbers.
static bool has_beginning(cv_journal *j, const Location &l) {
    for (auto *f : values<JournalFile>(j->files)) {
        const uint64_t before = l.boot_seqnum - 1;
        Object *o;
        uint64_t p;
        if (!has_series_of(f, l) ||
            journal_file_move_to_entry_by_seqnum(f, before, DIRECTION_DOWN, &o, &p) <= 0 ||
            o->entry.seqnum != before)
            continue;
        const cv_id128_t boot_id = o->entry.boot_id;
        if (journal_file_next_entry(f, p, DIRECTION_DOWN, &o, nullptr) <= 0 ||
            !cv_id128_equal(o->entry.boot_id, boot_id))
            return true;
    }
    return false;
}

void recognise_boot(cv_journal *j, Location *l) {
    l->boot_seqnum = 0;
    l->is_lost = true;
    if (!l->seqnum_set || !l->monotonic_set)
        return;
    for (auto *f : values<JournalFile>(j->files)) {
        Object *o;
        if (!has_series_of(f, *l) || find_first_of_boot(f, l->boot_id, &o) <= 0)
            continue;
        l->boot_seqnum = l->boot_seqnum > 0 ? std::min(l->boot_seqnum, o->entry.seqnum) : o->entry.seqnum;
        l->is_lost = l->is_lost && find_entry(f, *l) == 0;
    }
    l->has_beginning = l->boot_seqnum > 0 && has_beginning(j, *l);
}

// Whether a file has numbers that one with the sought boot has, too. Several machines may have common ones.
static bool shares_numbers(cv_journal *j, const Location &l, const JournalFile *f) {
    const Header *h = f->header;
    for (auto *other : values<JournalFile>(j->files))
        if (h->head_entry_seqnum <= other->header->tail_entry_seqnum &&
            h->tail_entry_seqnum >= other->header->head_entry_seqnum && has_series_of(other, l) &&
            cv_id128_equal(other->newest_machine_id, f->newest_machine_id) &&
            find_first_of_boot(other, l.boot_id, nullptr) > 0)
            return true;
    return false;
}

// Of two boots with the same numbers, the later one begins with a higher one.
static int find_later_boots(const Location &l, JournalFile *f, uint64_t *ret) {
    Object *o;
    int r = journal_file_move_to_entry_by_seqnum(f, l.boot_seqnum, DIRECTION_DOWN, &o, ret);
    if (r <= 0 || !l.has_beginning)
        return r;
    const cv_id128_t boot_id = o->entry.boot_id;
    uint64_t last;
    r = find_first_of_boot(f, boot_id, &o);
    if (r > 0 && o->entry.seqnum < l.boot_seqnum &&
        journal_file_move_to_entry_by_monotonic(f, boot_id, UINT64_MAX, DIRECTION_UP, nullptr, &last) > 0)
        *ret = last + 1;
    return 1;
}

// What a search in a direction found, as a place.
static int take_found(JournalFile *f, int r, uint64_t p, Direction direction, uint64_t *ret) {
    const bool down = direction == DIRECTION_DOWN;
    if (r < 0)
        return is_damaged(r) ? 0 : r;
    *ret = r == 0 ? (down ? journal_file_newest_entry(f) + 1 : BEGINNING) : down ? p : p + 1;
    return 0;
}

// In the sought boot, or right before or behind it. 0: the file has nothing of it.
static int find_place_in_boot(const Location &l, JournalFile *f, Direction direction, uint64_t *ret) {
    const bool down = direction == DIRECTION_DOWN;
    uint64_t p;
    int r = journal_file_move_to_entry_by_monotonic(f, l.boot_id, l.monotonic, direction, nullptr, &p);
    if (r > 0)
        *ret = down ? p : p + 1;
    else if (r == 0 &&
             (r = journal_file_move_to_entry_by_monotonic(
                  f, l.boot_id, l.monotonic, down ? DIRECTION_UP : DIRECTION_DOWN, nullptr, &p)) > 0)
        *ret = down ? p + 1 : p;
    return is_damaged(r) ? 0 : r;
}

// By the number. in_boot: the place in the sought boot, 0 when the file has nothing of it.
static int find_place_in_series(cv_journal *j, const Location &l, JournalFile *f, Direction direction,
                                uint64_t in_boot, uint64_t *ret) {
    if (in_boot == 0 && !l.has_beginning && !has_numbers_of(f, l)) {
        *ret = BEGINNING;
        return 0;
    }
    uint64_t p;
    const int r = journal_file_move_to_entry_by_seqnum(f, l.seqnum, direction, nullptr, &p);
    TRY(take_found(f, r, p, direction, ret));
    if (l.boot_seqnum == 0)
        return 0;
    if (in_boot > 0)
        *ret = l.is_lost ? std::min(*ret, in_boot) : *ret;
    else if (find_later_boots(l, f, &p) > 0 && p < *ret && (l.is_lost || shares_numbers(j, l, f)))
        *ret = p;
    return 0;
}

int find_place(cv_journal *j, const Location &l, JournalFile *f, Direction direction, uint64_t *ret) {
    const bool down = direction == DIRECTION_DOWN;
    const bool from_beginning = l.type == LOCATION_HEAD || (l.type != LOCATION_TAIL && down);
    *ret = from_beginning ? BEGINNING // also when the file knows none of the values
                          : journal_file_newest_entry(f) + 1;
    if (l.type == LOCATION_HEAD || l.type == LOCATION_TAIL)
        return 0;
    uint64_t p = find_entry(f, l), in_boot = 0;
    if (p > 0)
        return take_found(f, 1, p, direction, ret);
    if (l.monotonic_set)
        TRY(find_place_in_boot(l, f, direction, &in_boot));
    if (has_series_of(f, l))
        return find_place_in_series(j, l, f, direction, in_boot, ret);
    if (in_boot > 0) {
        *ret = in_boot;
        return 0;
    }
    if (!l.realtime_set)
        return 0;
    const int r = journal_file_move_to_entry_by_realtime(f, l.realtime, direction, nullptr, &p);
    return take_found(f, r, p, direction, ret);
}

void estimate_realtime(cv_journal *j, Location *l) {
    uint64_t nearest = UINT64_MAX;
    for (auto *f : values<JournalFile>(j->files))
        for (const Direction d : {DIRECTION_DOWN, DIRECTION_UP}) {
            const bool by_number = has_numbers_of(f, *l);
            Object *o;
            if (by_number ? journal_file_move_to_entry_by_seqnum(f, l->seqnum, d, &o, nullptr) <= 0
                          : !l->monotonic_set || journal_file_move_to_entry_by_monotonic(
                                                     f, l->boot_id, l->monotonic, d, &o, nullptr) <= 0)
                continue;
            const uint64_t found = by_number ? o->entry.seqnum : o->entry.monotonic,
                           sought = by_number ? l->seqnum : l->monotonic,
                           distance = std::max(found, sought) - std::min(found, sought);
            if (distance >= nearest)
                continue;
            nearest = distance;
            l->realtime =
                by_number ? o->entry.realtime : usec_sub(usec_add(o->entry.realtime, sought), found);
        }
    l->realtime_set = nearest != UINT64_MAX;
}

// ---- Copies ----

bool was_shown_by_others(cv_journal *j, const JournalFile *f, Direction direction) {
    const EntryTraits offered = {f->current_boot_id, f->current_monotonic, f->current_realtime,
                                 f->current_xor_hash};
    for (auto *other : values<JournalFile>(j->files)) {
        if (other == f || other->place == 0 ||
            !cv_id128_equal(other->header->machine_id, f->header->machine_id))
            continue;
        if (const uint64_t p = find_entry(other, offered);
            p > 0 && (direction == DIRECTION_DOWN) == (p < other->place))
            return true;
    }
    return false;
}

// Somebody may have moved the entries of a file that is gone to this one, as when the log gets its lasting
// place.
static void pass_over_copies(JournalFile *f, const EntryTraits &last) {
    if (const uint64_t p = find_entry(f, last); p >= f->place) {
        f->place = p + 1;
        f->location_type = LOCATION_DISCRETE;
    }
}

// ---- Files that come and go ----

namespace {

// How far a reader came in a file that is gone.
struct LeftPlace {
    cv_id128_t file_id;
    uint64_t place;
    EntryTraits last; // the entry before that
};

} // namespace

static constexpr hash_ops left_place_ops = typed_hash_ops<id128_hash_func, id128_compare_func, nullptr, free>;

// Whether a file has entries to show before its copies of another one's. With a wrong clock, the newest boot
// may come first.
static bool has_others_first(const cv_journal *j, JournalFile *f, JournalFile *copied) {
    Object *o;
    uint64_t p;
    return next_from_place(j, f, DIRECTION_DOWN, &o, &p) > 0 && find_entry(copied, traits_of(o->entry)) == 0;
}

static void take_current_entry(cv_journal *j, JournalFile *f) {
    if (!j->current_file && cv_id128_equal(f->file_id, j->current_file_id))
        j->current_file = f;
}

void leave_place(cv_journal *j, JournalFile *f) {
    OwnedBlock<LeftPlace> left(f->place > 0 ? allocate_zeroed<LeftPlace>() : nullptr);
    if (!left)
        return;
    left->file_id = f->file_id;
    left->place = f->place;
    Object *o;
    uint64_t p;
    if (next_from_place(j, f, DIRECTION_UP, &o, &p) > 0)
        left->last = traits_of(o->entry);
    for (auto *other : values<JournalFile>(j->files)) {
        take_current_entry(j, other);
        if (other->place > 0 && other->header->state == STATE_ONLINE && !has_others_first(j, other, f))
            pass_over_copies(other, left->last);
    }
    free(hashmap_remove<LeftPlace>(j->places_left, &f->file_id));
    if (hashmap_ensure_put(&j->places_left, &left_place_ops, &left->file_id, left.get()) > 0)
        (void) left.release();
}

void take_place(cv_journal *j, JournalFile *f) {
    f->file_id = f->header->file_id;
    if (!j->has_places || j->location.type == LOCATION_SEEK) // it will be sought
        return;
    take_current_entry(j, f);
    for (const auto *other : values<JournalFile>(j->files))
        if (other != f && cv_id128_equal(other->file_id, f->file_id)) { // it still has its old name, too
            f->place = other->place;
            return;
        }
    if (const auto *left = hashmap_get<LeftPlace>(j->places_left, &f->file_id)) {
        f->place = left->place;
        return;
    }
    f->place = BEGINNING;
    for (const auto *left : values<LeftPlace>(j->places_left))
        pass_over_copies(f, left->last);
}
