#include "libcorvane/cv-journal/entry-search.h"

#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-appending.h"

#include <algorithm>
#include <string.h>

constexpr unsigned CACHED_CHAINS = 20;
// Arrays double in size, so no writer makes more than these. Each way back begins at the first one, which in
// a stranger's file may be millions.
constexpr unsigned ARRAYS_BACK_MAX = 32;
constexpr uint64_t NO_INDEX = UINT64_MAX;

namespace {

// Where in a chain of arrays the last answer was. Reading on from there needs no walk from the chain's
// beginning.
struct ChainCacheItem {
    uint64_t first;        // the chain's first array, which is the key
    uint64_t array, begin; // an array and the first entry in it
    uint64_t total;        // entries in the arrays before it
    uint64_t last_index;
};

// What an entry is compared by.
struct Needle {
    enum Kind { OFFSET, SEQNUM, REALTIME, MONOTONIC } kind;
    uint64_t value;
};

enum Test {
    TEST_FOUND, // the entry is what is looked for
    TEST_LEFT,  // it lies before that
    TEST_RIGHT,
    TEST_GOTO_NEXT, // nothing in this array
    TEST_GOTO_PREVIOUS,
};

// An entry that was found, and its number in the chain. It is mapped only for callers who want to read it:
// most searches pass over many that lie all over the file.
struct Found {
    uint64_t offset = 0, index = 0;
};

} // namespace

static constexpr hash_ops chain_hash_ops =
    typed_hash_ops<uint64_hash_func, uint64_compare_func, nullptr, free>;

static int compare_entry(JournalFile *f, uint64_t p, const Needle &needle) {
    uint64_t value = p;
    if (needle.kind != Needle::OFFSET) {
        Object *o;
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY, p, &o));
        value = needle.kind == Needle::SEQNUM     ? o->entry.seqnum
                : needle.kind == Needle::REALTIME ? o->entry.realtime
                                                  : o->entry.monotonic;
    }
    return value == needle.value ? TEST_FOUND : value < needle.value ? TEST_LEFT : TEST_RIGHT;
}

// ---- Chains of arrays ----

static ChainCacheItem *cached_chain(JournalFile *f, uint64_t first) {
    return hashmap_get<ChainCacheItem>(f->chain_cache, &first);
}

static void remember_chain(JournalFile *f, const ChainCacheItem &place) {
    ChainCacheItem *item = cached_chain(f, place.first);
    if (!item) {
        // In a first array, places are found as fast without help. Only readers of all entries go on from
        // them.
        if (place.array == place.first && place.first != f->header->entry_array_offset)
            return;
        if (hashmap_size(f->chain_cache) >= CACHED_CHAINS)
            item = hashmap_steal_first<ChainCacheItem>(f->chain_cache);
        else
            item = allocate<ChainCacheItem>(1);
        if (!item)
            return;
        item->first = place.first;
        if (hashmap_ensure_put(&f->chain_cache, &chain_hash_ops, &item->first, item) < 0)
            return free(item);
    }
    *item = place;
}

static int move_to_array(JournalFile *f, uint64_t a, Object **ret) {
    return journal_file_move_to_object(f, OBJECT_ENTRY_ARRAY, a, ret);
}

// The array before another one; 0 when that is the first.
static int previous_array(JournalFile *f, uint64_t first, uint64_t a, uint64_t *ret) {
    uint64_t previous = 0;
    for (uint64_t p = first; p != a;) {
        if (p == 0)
            return -EBADMSG;
        Object *o;
        TRY(move_to_array(f, p, &o));
        previous = p;
        p = o->entry_array.next_entry_array_offset;
    }
    *ret = previous;
    return previous > 0;
}

namespace {

// A place in a chain that moves from entry to entry.
struct ChainPlace {
    JournalFile *f;
    uint64_t first, array, index, total; // index in the array, and entries before that
    Object *o = nullptr;
    unsigned n_back = 0;

    uint64_t capacity() const { return journal_file_entry_array_n_items(f, o); }
    // 0 at the end of the chain.
    int bump(Direction direction) {
        if (direction == DIRECTION_DOWN) {
            total += capacity();
            array = o->entry_array.next_entry_array_offset;
            index = 0;
            if (array == 0)
                return 0;
            const int r = move_to_array(f, array, &o);
            return is_damaged(r) ? 0 : r < 0 ? r : capacity() > 0; // there is no way beyond damage
        }
        if (n_back++ == ARRAYS_BACK_MAX)
            return -EBADMSG;
        if (TRY(previous_array(f, first, array, &array)) == 0)
            return 0;
        TRY(move_to_array(f, array, &o));
        const uint64_t n = capacity(); // once: whoever deletes a file may clear it meanwhile
        if (n == 0)
            return 0;
        if (total < n)
            return -EBADMSG;
        total -= n;
        index = n - 1;
        return 1;
    }
    int step(Direction direction) {
        if (direction == DIRECTION_DOWN ? index + 1 < capacity() : index > 0) {
            index += direction == DIRECTION_DOWN ? 1 : UINT64_MAX;
            return 1;
        }
        return bump(direction);
    }
};

} // namespace

// The i-th entry of a chain, or the next good one in the direction.
static int generic_array_get(JournalFile *f, uint64_t first, uint64_t i, Direction direction, Found *ret) {
    ChainPlace place = {f, first, first, i, 0};
    if (const ChainCacheItem *cached = cached_chain(f, first); cached && i > cached->total) {
        place.array = cached->array;
        place.index -= cached->total;
        place.total = cached->total;
    }
    for (;;) {
        const int r = place.array == 0 ? -EBADMSG : move_to_array(f, place.array, &place.o);
        if (is_damaged(r)) { // a power cut may leave fewer entries in a list than were counted
            if (direction == DIRECTION_DOWN || TRY(place.bump(DIRECTION_UP)) == 0)
                return 0;
            break;
        }
        TRY(r);
        const uint64_t capacity = place.capacity();
        if (capacity == 0)
            return 0;
        if (place.index < capacity)
            break;
        place.index -= capacity;
        place.total += capacity;
        place.array = place.o->entry_array.next_entry_array_offset;
    }

    for (;;) {
        const uint64_t p = journal_file_entry_array_item(f, place.o, place.index);
        const int r = journal_file_move_to_object(f, OBJECT_ENTRY, p, nullptr);
        if (r >= 0) {
            *ret = {.offset = p, .index = place.total + place.index};
            remember_chain(f, {first, place.array, journal_file_entry_array_item(f, place.o, 0), place.total,
                               place.index});
            return 1;
        }
        if (!is_damaged(r))
            return r;
        log_debug_errno(r, "Entry item %lu is bad, skipping over it.", place.index);
        if (TRY(place.step(direction)) == 0)
            return 0;
    }
}

// ---- Bisection ----

namespace {

// The part of one array in which the answer must be.
struct Bounds {
    uint64_t m; // usable items
    uint64_t left, right;
};

} // namespace

static int bisect_step(JournalFile *f, Object *array, uint64_t i, const Needle &needle, Direction direction,
                       Bounds *b) {
    check(b->left <= i && i <= b->right && b->right < b->m);
    const uint64_t p = journal_file_entry_array_item(f, array, i);
    int r = p == 0 ? -EBADMSG : compare_entry(f, p, needle);
    if (is_damaged(r)) {
        log_debug_errno(r, "Encountered invalid entry while bisecting, cutting algorithm short.");
        if (i == b->left)
            return TEST_GOTO_PREVIOUS;
        b->m = i;
        b->right = i - 1;
        return TEST_RIGHT;
    }
    TRY(r);
    const bool down = direction == DIRECTION_DOWN;
    if (r == TEST_FOUND) // of several, the first going down and the last going up
        r = down ? TEST_RIGHT : TEST_LEFT;
    if (r == TEST_RIGHT) {
        if (down)
            b->right = i;
        else if (i == 0)
            return TEST_GOTO_PREVIOUS;
        else
            b->right = i - 1;
    } else if (!down)
        b->left = i;
    else if (i == b->m - 1)
        return TEST_GOTO_NEXT;
    else
        b->left = i + 1;
    return r;
}

// Looks for the answer in one array: TEST_FOUND with its index, or a TEST_GOTO_…; before the latter, going
// up, the index is the answer unless the next array has a better one.
static int bisect_array(JournalFile *f, Object *array, uint64_t usable, uint64_t last_index,
                        const Needle &needle, Direction direction, uint64_t *ret) {
    const bool down = direction == DIRECTION_DOWN;
    Bounds b = {.m = usable, .left = 0, .right = usable - 1};
    const auto test = [&](uint64_t i) { return bisect_step(f, array, i, needle, direction, &b); };
    const auto leads_away = [](int r) { return r == TEST_GOTO_PREVIOUS || r == TEST_GOTO_NEXT; };

    // The ends first, then the neighbours of the last answer.
    if (!down && TRY(test(0)) == TEST_GOTO_PREVIOUS)
        return TEST_GOTO_PREVIOUS;
    *ret = b.right;
    const int r = TRY(test(b.right));
    if (leads_away(r))
        return r;
    if (r == TEST_LEFT)
        return TEST_GOTO_NEXT;
    if (last_index != NO_INDEX)
        for (const uint64_t i : {last_index - 1, last_index + 1})
            if (b.left < i && i < b.right && TRY(test(i)) == TEST_GOTO_PREVIOUS)
                return TEST_GOTO_PREVIOUS;

    while (b.left < b.right)
        if (const int q = TRY(test((b.left + b.right + (down ? 0 : 1)) / 2)); leads_away(q))
            return q;
    // When the search was cut short, this one wasn't looked at.
    if (down && b.m < usable && leads_away(TRY(test(b.left))))
        return TEST_GOTO_NEXT;
    *ret = b.left;
    return TEST_FOUND;
}

static int generic_array_bisect(JournalFile *f, uint64_t first, uint64_t n, const Needle &needle,
                                Direction direction, Found *ret) {
    ChainCacheItem at = {.first = first, .array = first, .begin = 0, .total = 0, .last_index = NO_INDEX},
                   answer = at;
    if (const ChainCacheItem *cached = cached_chain(f, first);
        cached && n > cached->total && cached->begin != 0) {
        const int r = compare_entry(f, cached->begin, needle);
        if (is_damaged(r))
            log_debug_errno(r, "Cached entry is corrupted, ignoring: %m");
        else if (TRY(r) == TEST_LEFT)
            at = *cached;
    }

    uint64_t p = 0;
    while (at.array > 0 && at.total < n) {
        Object *o;
        const int moved = move_to_array(f, at.array, &o);
        if (is_damaged(moved)) // a power cut may leave fewer entries in a list than were counted
            break;
        TRY(moved);
        const uint64_t capacity = journal_file_entry_array_n_items(f, o);
        if (capacity == 0) // whoever deletes a file may clear it meanwhile
            break;
        uint64_t i;
        const int r =
            TRY(bisect_array(f, o, std::min(capacity, n - at.total), at.last_index, needle, direction, &i));
        if (r == TEST_FOUND || (r == TEST_GOTO_NEXT && direction == DIRECTION_UP)) {
            answer = {first, at.array, journal_file_entry_array_item(f, o, 0), at.total, i};
            p = journal_file_entry_array_item(f, o, i);
        }
        if (r == TEST_FOUND || (r == TEST_GOTO_PREVIOUS && direction == DIRECTION_UP))
            break;
        at = {first, o->entry_array.next_entry_array_offset, 0, at.total + capacity, NO_INDEX};
    }
    if (p == 0)
        return 0;
    if (answer.begin > 0)
        remember_chain(f, answer);
    *ret = {.offset = p, .index = answer.total + answer.last_index};
    return 1;
}

// ---- All entries ----

static int give(JournalFile *f, const Found &found, Object **ret, uint64_t *ret_offset) {
    if (ret)
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY, found.offset, ret));
    if (ret_offset)
        *ret_offset = found.offset;
    return 1;
}

static int find_in_file(JournalFile *f, const Needle &needle, Direction direction, Object **ret,
                        uint64_t *ret_offset) {
    check(f);
    Found found;
    const int r = generic_array_bisect(f, f->header->entry_array_offset, f->header->n_entries, needle,
                                       direction, &found);
    return r > 0 ? give(f, found, ret, ret_offset) : r;
}

int journal_file_move_to_entry_by_offset(JournalFile *f, uint64_t p, Direction direction, Object **ret,
                                         uint64_t *ret_offset) {
    return find_in_file(f, {Needle::OFFSET, p}, direction, ret, ret_offset);
}

int journal_file_move_to_entry_by_seqnum(JournalFile *f, uint64_t seqnum, Direction direction, Object **ret,
                                         uint64_t *ret_offset) {
    return find_in_file(f, {Needle::SEQNUM, seqnum}, direction, ret, ret_offset);
}

int journal_file_move_to_entry_by_realtime(JournalFile *f, uint64_t realtime, Direction direction,
                                           Object **ret, uint64_t *ret_offset) {
    return find_in_file(f, {Needle::REALTIME, realtime}, direction, ret, ret_offset);
}

// Whoever reads on from the last answer, or from just before it, needs no search for it, which damage beside
// it could lead astray.
static bool was_last_answer(JournalFile *f, uint64_t p, Direction direction, Found *ret) {
    const ChainCacheItem *last = cached_chain(f, f->header->entry_array_offset);
    Object *o;
    if (!last || move_to_array(f, last->array, &o) < 0 ||
        last->last_index >= journal_file_entry_array_n_items(f, o))
        return false;
    const uint64_t i = last->last_index, found = journal_file_entry_array_item(f, o, i);
    if (found != p) {
        const uint64_t before =
            direction == DIRECTION_DOWN && i > 0 ? journal_file_entry_array_item(f, o, i - 1) : 0;
        if (before == 0 || before >= p || found < p)
            return false;
    }
    *ret = {.offset = found, .index = last->total + i};
    return true;
}

int journal_file_next_entry(JournalFile *f, uint64_t p, Direction direction, Object **ret,
                            uint64_t *ret_offset) {
    check(f);
    const uint64_t first = f->header->entry_array_offset, n = f->header->n_entries;
    const bool down = direction == DIRECTION_DOWN;
    if (n == 0)
        return 0;
    Found found;
    uint64_t i = down ? 0 : n - 1;
    if (p > 0) {
        const int r = was_last_answer(f, p, direction, &found)
                          ? 1
                          : generic_array_bisect(f, first, n, {Needle::OFFSET, p}, direction, &found);
        if (r <= 0)
            return r;
        if (found.offset == p && found.index == (down ? n - 1 : 0))
            return 0;
        i = found.offset != p ? found.index : down ? found.index + 1 : found.index - 1;
    }
    if (found.offset == p) { // or nothing was sought
        const int r = generic_array_get(f, first, i, direction, &found);
        if (r <= 0)
            return r;
    }
    if (found.offset == 0 || (p > 0 && (down ? found.offset <= p : found.offset >= p)))
        return log_debug_errno(synthetic_errno(EBADMSG),
                               "%s: entry array not properly ordered at entry index %lu", f->path, i);
    return give(f, found, ret, ret_offset);
}

// ---- Entries with one payload ----

namespace {

// The first entry with a payload stands in its object, the others in a chain. The object itself may be mapped
// away.
struct DataEntries {
    uint64_t extra, first, n;
    explicit DataEntries(const Object *d)
        : extra(d->data.entry_offset), first(d->data.entry_array_offset), n(d->data.n_entries) {}
};

} // namespace

static int bisect_for_data(JournalFile *f, const DataEntries &d, const Needle &needle, Direction direction,
                           Found *ret) {
    if (d.n == 0)
        return 0;
    const int extra = TRY(compare_entry(f, d.extra, needle));
    const bool down = direction == DIRECTION_DOWN;
    if (!down && extra == TEST_RIGHT)
        return 0;
    if (!down || extra == TEST_LEFT) {
        const int r = generic_array_bisect(f, d.first, d.n - 1, needle, direction, ret);
        if (r != 0 || down)
            return r;
    }
    *ret = {.offset = d.extra};
    return 1;
}

static int take_if_good(JournalFile *f, uint64_t p, Found *ret) {
    TRY(journal_file_move_to_object(f, OBJECT_ENTRY, p, nullptr));
    *ret = {.offset = p};
    return 1;
}

static int last_or_first_for_data(JournalFile *f, const DataEntries &d, Direction direction, Found *ret) {
    if (d.n == 0)
        return 0;
    const bool down = direction == DIRECTION_DOWN;
    if (down && d.extra > 0) {
        const int r = take_if_good(f, d.extra, ret);
        if (r >= 0 || !is_damaged(r) || d.n == 1)
            return r;
    }
    int r = 0;
    if (d.n > 1) {
        r = generic_array_get(f, d.first, down ? 0 : d.n - 2, direction, ret);
        if (r > 0 || (r < 0 && !is_damaged(r)))
            return r;
    }
    return !down && d.extra > 0 ? take_if_good(f, d.extra, ret) : r;
}

int journal_file_move_to_entry_for_data(JournalFile *f, Object *d, Direction direction, Object **ret,
                                        uint64_t *ret_offset) {
    check(f && d);
    Found found;
    const int r = last_or_first_for_data(f, DataEntries(d), direction, &found);
    return r > 0 ? give(f, found, ret, ret_offset) : r;
}

static int find_for_data(JournalFile *f, const Object *d, const Needle &needle, Direction direction,
                         Object **ret, uint64_t *ret_offset) {
    check(f && d);
    Found found;
    const int r = bisect_for_data(f, DataEntries(d), needle, direction, &found);
    return r > 0 ? give(f, found, ret, ret_offset) : r;
}

int journal_file_move_to_entry_by_offset_for_data(JournalFile *f, Object *d, uint64_t p, Direction direction,
                                                  Object **ret, uint64_t *ret_offset) {
    return find_for_data(f, d, {Needle::OFFSET, p}, direction, ret, ret_offset);
}

int journal_file_move_to_entry_by_seqnum_for_data(JournalFile *f, Object *d, uint64_t seqnum,
                                                  Direction direction, Object **ret, uint64_t *ret_offset) {
    return find_for_data(f, d, {Needle::SEQNUM, seqnum}, direction, ret, ret_offset);
}

int journal_file_move_to_entry_by_realtime_for_data(JournalFile *f, Object *d, uint64_t realtime,
                                                    Direction direction, Object **ret, uint64_t *ret_offset) {
    return find_for_data(f, d, {Needle::REALTIME, realtime}, direction, ret, ret_offset);
}

// ---- Entries of one boot ----

static int find_boot(JournalFile *f, cv_id128_t boot_id, Object **ret) {
    char text[sizeof("_BOOT_ID=") - 1 + CV_ID128_STRING_MAX] = "_BOOT_ID=";
    cv_id128_to_string(boot_id, text + strlen(text));
    return journal_file_find_data_object(f, text, strlen(text), ret, nullptr);
}

int journal_file_move_to_entry_by_monotonic(JournalFile *f, cv_id128_t boot_id, uint64_t monotonic,
                                            Direction direction, Object **ret, uint64_t *ret_offset) {
    check(f);
    Object *boot;
    const int r = find_boot(f, boot_id, &boot);
    return r > 0 ? find_for_data(f, boot, {Needle::MONOTONIC, monotonic}, direction, ret, ret_offset) : r;
}

int journal_file_move_to_entry_by_monotonic_for_data(JournalFile *f, Object *d, cv_id128_t boot_id,
                                                     uint64_t monotonic, Direction direction, Object **ret,
                                                     uint64_t *ret_offset) {
    check(f && d);
    const DataEntries wanted(d);
    Object *boot_object;
    int r = find_boot(f, boot_id, &boot_object);
    if (r <= 0)
        return r;
    const DataEntries boot(boot_object);
    Found of_boot, of_data;
    r = bisect_for_data(f, boot, {Needle::MONOTONIC, monotonic}, direction, &of_boot);
    // Both lists move on until they meet.
    while (r > 0) {
        r = bisect_for_data(f, wanted, {Needle::OFFSET, of_boot.offset}, direction, &of_data);
        if (r <= 0)
            break;
        const uint64_t before = of_boot.offset;
        r = bisect_for_data(f, boot, {Needle::OFFSET, of_data.offset}, direction, &of_boot);
        if (r > 0 && of_boot.offset == of_data.offset)
            return give(f, of_boot, ret, ret_offset);
        if (r > 0 && (direction == DIRECTION_DOWN ? of_boot.offset <= before : of_boot.offset >= before))
            return -EBADMSG; // a damaged list, in which this could go round for ever
    }
    return r;
}

// ---- Places and times ----

void journal_file_reset_location(JournalFile *f) {
    check(f);
    f->place = 0;
    f->location_type = LOCATION_HEAD;
    f->last_direction = -EINVAL;
    f->current_offset = f->current_seqnum = f->current_realtime = f->current_monotonic = f->current_xor_hash =
        0;
    f->current_boot_id = {};
    f->searched_place = 0;
}

void journal_file_save_location(JournalFile *f, const Object *o, uint64_t offset) {
    check(f && o);
    f->location_type = LOCATION_SEEK;
    f->current_offset = offset;
    f->current_seqnum = o->entry.seqnum;
    f->current_realtime = o->entry.realtime;
    f->current_monotonic = o->entry.monotonic;
    f->current_boot_id = o->entry.boot_id;
    f->current_xor_hash = o->entry.xor_hash;
}

int journal_file_get_cutoff_realtime_usec(JournalFile *f, usec_t *ret_from, usec_t *ret_to) {
    check(f && (ret_from || ret_to));
    const uint64_t from = f->header->head_entry_realtime, to = f->header->tail_entry_realtime;
    if ((ret_from && from == 0) || (ret_to && to == 0))
        return -ENOENT;
    if (ret_from)
        *ret_from = from;
    if (ret_to)
        *ret_to = to;
    return 1;
}

int journal_file_get_cutoff_monotonic_usec(JournalFile *f, cv_id128_t boot_id, usec_t *ret_from,
                                           usec_t *ret_to) {
    check(f && (ret_from || ret_to));
    Object *boot;
    int r = find_boot(f, boot_id, &boot);
    if (r <= 0)
        return r;
    const DataEntries entries(boot);
    if (entries.n == 0)
        return 0;
    Object *entry;
    usec_t from = 0, to = 0;
    if (ret_from) {
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY, entries.extra, &entry));
        from = entry->entry.monotonic;
    }
    if (ret_to) {
        Found last;
        r = last_or_first_for_data(f, entries, DIRECTION_UP, &last);
        if (r <= 0)
            return r;
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY, last.offset, &entry));
        to = entry->entry.monotonic;
    }
    if (ret_from)
        *ret_from = from;
    if (ret_to)
        *ret_to = to;
    return 1;
}
