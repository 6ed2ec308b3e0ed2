/*
 * Keeps items in a binary heap within one array, so that the smallest is at slot 0 and the
 * children of slot i are at 2i + 1 and 2i + 2. Adding, removing and reshuffling change one slot
 * and then sift that item up or down until the order holds again. Whenever an item changes its
 * slot, the new number goes to its owner's index, which later calls use to find it without a
 * search. The binary search at the end works on plain sorted arrays and has nothing to do with the
 * heap.
 */
#include "basic/collections/priority-queue.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <errno.h>

Prioq *prioq_new(int (*compare)(const void *a, const void *b)) {
    auto *queue = allocate_zeroed<Prioq>();
    if (queue)
        queue->compare = compare;
    return queue;
}

// Frees the array but not the items' data, which stays with the owners.
Prioq *prioq_free(Prioq *queue) {
    if (queue) {
        free(queue->items);
        free(queue);
    }
    return nullptr;
}

// A queue that exists keeps its own compare function; the given one then goes unused.
int prioq_ensure_allocated(Prioq **queue, int (*compare)(const void *a, const void *b)) {
    check(queue);
    if (!*queue)
        *queue = prioq_new(compare);
    return *queue ? 0 : -ENOMEM;
}

// Overwrites the slot, so whoever calls this has to hold a copy of an item there that is still
// needed.
static void place(Prioq *queue, unsigned i, const PrioqItem &item) {
    queue->items[i] = item;
    if (item.idx)
        *item.idx = i;
}

static void move_item(Prioq *queue, size_t from, unsigned to) {
    const PrioqItem &item = queue->items[from];
    check(!item.idx || *item.idx == from); // its owner may not reset the index while it is queued
    place(queue, to, item);
}

// Both move the others out of the way first, and write the item once, where it ends up.
static unsigned sift_up(Prioq *queue, unsigned i) {
    const PrioqItem item = queue->items[i];
    while (i > 0) {
        const unsigned parent = (i - 1) / 2;
        // Equal items don't pass each other here, which saves moves; the heap still promises no
        // order among equals.
        if (queue->compare(queue->items[parent].data, item.data) <= 0)
            break;
        move_item(queue, parent, i);
        i = parent;
    }
    place(queue, i, item);
    return i;
}

static unsigned sift_down(Prioq *queue, unsigned i) {
    const PrioqItem *items = queue->items, item = items[i];
    for (;;) {
        // Computed as size_t, since doubling a large unsigned slot number could wrap.
        const size_t left = size_t(i) * 2 + 1, right = left + 1;
        if (left >= queue->n_items)
            break;
        // The smaller child has to move up, or it would end up below its larger sibling. On a tie
        // the left one goes.
        const size_t smaller =
            right < queue->n_items && queue->compare(items[right].data, items[left].data) < 0 ? right : left;
        if (queue->compare(items[smaller].data, item.data) >= 0)
            break;
        move_item(queue, smaller, i);
        i = static_cast<unsigned>(smaller);
    }
    place(queue, i, item);
    return i;
}

// Stores the pointers as they are: idx has to stay valid while the item is queued. When memory
// runs out the queue is unchanged.
int prioq_put(Prioq *queue, void *data, unsigned *idx) {
    check(queue);
    if (queue->n_items >= queue->capacity) {
        unsigned capacity;
        // Twice the size needed, but at least 16: an empty queue gets 16 slots, and a full one of
        // 16 grows to (16 + 1) * 2 = 34.
        if (!add_fits(queue->n_items, 1u, &capacity) || !multiply_fits(capacity, 2u, &capacity))
            return -ENOMEM;
        capacity = capacity < 16 ? 16 : capacity;
        auto *items = static_cast<PrioqItem *>(reallocarray(queue->items, capacity, sizeof(PrioqItem)));
        if (!items)
            return -ENOMEM;
        queue->items = items;
        queue->capacity = capacity;
    }
    const unsigned i = queue->n_items++;
    queue->items[i] = {data, idx};
    if (idx)
        *idx = i;
    sift_up(queue, i);
    return 0;
}

int prioq_ensure_put(Prioq **queue, int (*compare)(const void *a, const void *b), void *data, unsigned *idx) {
    TRY(prioq_ensure_allocated(queue, compare));
    return prioq_put(*queue, data, idx);
}

static void remove_at(Prioq *queue, unsigned i) {
    const unsigned last = --queue->n_items;
    if (i == last)
        return;
    queue->items[i] = queue->items[last];
    if (queue->items[i].idx)
        *queue->items[i].idx = i;
    // The item from the end may belong further down or further up. In the heap 1, 10, 2, 11, 12,
    // 3, removing 11 puts 3 below 10, so it has to rise. If it sank, sift_up() finds it in order
    // and leaves it there.
    sift_up(queue, sift_down(queue, i));
}

// The item's position; PRIOQ_IDX_NULL when it isn't queued.
static unsigned find(const Prioq *queue, const void *data, const unsigned *idx) {
    if (!queue)
        return PRIOQ_IDX_NULL;
    // An index may be out of date, as removal doesn't reset the removed item's own; it counts only
    // if its slot still holds this data.
    if (idx)
        return *idx < queue->n_items && queue->items[*idx].data == data ? *idx : PRIOQ_IDX_NULL;
    for (unsigned i = 0; i < queue->n_items; i++)
        if (queue->items[i].data == data)
            return i;
    return PRIOQ_IDX_NULL;
}

int prioq_remove(Prioq *queue, const void *data, unsigned *idx) {
    const unsigned i = find(queue, data, idx);
    if (i == PRIOQ_IDX_NULL)
        return 0;
    remove_at(queue, i);
    return 1;
}

void *prioq_pop(Prioq *queue) {
    if (prioq_isempty(queue))
        return nullptr;
    // Read first, because remove_at() fills slot 0 with another item.
    void *data = queue->items[0].data;
    remove_at(queue, 0);
    return data;
}

// Does nothing for an item that isn't queued. The priority may have changed either way, hence both
// sifts.
void prioq_reshuffle(Prioq *queue, const void *data, unsigned *idx) {
    check(queue);
    const unsigned i = find(queue, data, idx);
    if (i != PRIOQ_IDX_NULL)
        sift_up(queue, sift_down(queue, i));
}

// Positions are heap slots, not ranks: slot 0 has the smallest item, but slot 1 needn't have the
// second smallest.
void *prioq_peek_by_index(const Prioq *queue, unsigned position) {
    return position < prioq_size(queue) ? queue->items[position].data : nullptr;
}
unsigned prioq_size(const Prioq *queue) { return queue ? queue->n_items : 0; }
bool prioq_isempty(const Prioq *queue) { return prioq_size(queue) == 0; }

int cmp_int(const int *a, const int *b) { return compare_values(*a, *b); }
int cmp_uint16(const uint16_t *a, const uint16_t *b) { return compare_values(*a, *b); }

// The array must be sorted in the order of compare. With several matches it returns whichever it
// hits first. For a match at 3 of 5 elements it tries 2, 4 and 3.
void *xbsearch_r(const void *key, const void *base, size_t count, size_t size,
                 int (*compare)(const void *key, const void *element, void *userdata), void *userdata) {
    size_t total;
    // Once the whole size fits, middle * size below can't wrap.
    check(multiply_fits(count, size, &total));
    for (size_t low = 0, high = count; low < high;) {
        const size_t middle = low + (high - low) / 2;
        const void *element = static_cast<const uint8_t *>(base) + middle * size;
        const int order = compare(key, element, userdata);
        if (order == 0)
            return const_cast<void *>(element);
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return nullptr;
}
