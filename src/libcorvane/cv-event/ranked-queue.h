#pragma once
// Gives out first what ranks first. The ranks stand in the queue itself, so that sorting leaves the items
// alone but for the place that each keeps of its own. An item can rest: it keeps its room, but isn't sorted
// or given out.
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <malloc.h>

template <typename Item, unsigned Item::*place, typename Rank> struct RankedQueue {
    struct Entry {
        Rank rank;
        Item *item;
    };
    Entry *entries; // a heap with its top at 0, where each entry has four below it; behind it those that rest
    size_t active, count, room;

    const Entry *first() const { return active > 0 ? entries : nullptr; }
    Item *first_item() const { return active > 0 ? entries->item : nullptr; }

    // Makes room for so many items in all: putting them in can't fail then.
    int reserve(size_t wanted) { return wanted <= room || grow(wanted) ? 0 : -ENOMEM; }

    void put(Item *item, Rank rank) {
        if (active < count)
            lay(count, entries[active].item);
        count++;
        rise(active++, rank, item);
    }

    // The item rests until it gets a rank.
    void put_to_rest(Item *item) { lay(count++, item); }

    void sort(Item *item, Rank rank) {
        const size_t i = item->*place;
        if (i >= count)
            return;
        if (i < active) {
            replace(i, rank, item);
        } else {
            if (i > active)
                lay(i, entries[active].item);
            rise(active++, rank, item);
        }
    }

    void rest(Item *item) {
        const size_t i = item->*place;
        if (i >= active)
            return;
        const Entry &last = entries[--active];
        if (last.rank == entries[i].rank) // as is common; the last itself just stays
            lay(i, last.item);
        else
            replace(i, last.rank, last.item);
        lay(active, item);
    }

    void remove(Item *item) {
        size_t gap = item->*place;
        if (gap >= count)
            return;
        if (gap < active) {
            const Entry &last = entries[--active];
            if (gap < active)
                replace(gap, last.rank, last.item);
            gap = active;
        }
        if (gap < --count)
            lay(gap, entries[count].item);
        item->*place = UINT32_MAX;
    }

private:
    [[gnu::noinline]] bool grow(size_t wanted) {
        if (!greedy_realloc(entries, wanted))
            return false;
        room = malloc_usable_size(entries) / sizeof(Entry);
        return true;
    }

    void lay(size_t i, Item *item) { // to rest, or where the rank is right already
        entries[i].item = item;
        item->*place = static_cast<unsigned>(i);
    }

    // All of these take an entry's parts, which fit into registers.
    void store(size_t i, Rank rank, Item *item) {
        entries[i] = {rank, item};
        item->*place = static_cast<unsigned>(i);
    }

    // One of the same rank, as it is common, may stand there as well.
    void replace(size_t i, Rank rank, Item *item) {
        if (rank < entries[i].rank)
            rise(i, rank, item);
        else if (entries[i].rank < rank)
            settle(i, rank, item);
        else
            store(i, rank, item);
    }

    void rise(size_t i, Rank rank, Item *item) {
        for (size_t above; i > 0 && rank < entries[above = (i - 1) / 4].rank; i = above)
            store(i, entries[above].rank, entries[above].item);
        store(i, rank, item);
    }

    void settle(size_t i, Rank rank, Item *item) {
        for (size_t below; (below = 4 * i + 1) < active;) {
            size_t next = below;
            for (size_t k = below + 1; k < below + 4 && k < active; k++)
                if (entries[k].rank < entries[next].rank)
                    next = k;
            if (!(entries[next].rank < rank))
                break;
            store(i, entries[next].rank, entries[next].item);
            i = next;
        }
        store(i, rank, item);
    }
};
