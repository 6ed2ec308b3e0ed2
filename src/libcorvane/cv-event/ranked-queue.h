#pragma once
// Gives out first what ranks first. The ranks stand in the queue itself, so that sorting leaves the items alone but for
// the place that each keeps of its own. An item can rest: it keeps its room, but isn't sorted or given out.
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

    // The item rests until it gets a rank.
    int put(Item *item) {
        if (count == room) {
            if (!greedy_realloc(entries, count + 1))
                return -ENOMEM;
            room = malloc_usable_size(entries) / sizeof(Entry);
        }
        store(count++, {{}, item});
        return 0;
    }

    void sort(Item *item, const Rank &rank) {
        if (!contains(item))
            return;
        if (item->*place >= active) {
            store(item->*place, entries[active]);
            rise(active++, {rank, item});
        } else {
            replace(item->*place, {rank, item});
        }
    }

    void rest(Item *item) {
        if (!contains(item) || item->*place >= active)
            return;
        const size_t i = item->*place;
        const Entry last = entries[--active], leaving = entries[i];
        if (i != active)
            replace(i, last);
        store(active, leaving);
    }

    void remove(Item *item) {
        if (!contains(item))
            return;
        rest(item);
        store(item->*place, entries[--count]);
        item->*place = UINT32_MAX;
    }

private:
    bool contains(const Item *item) const { return item->*place < count && entries[item->*place].item == item; }

    void store(size_t i, const Entry &entry) {
        entries[i] = entry;
        entry.item->*place = static_cast<unsigned>(i);
    }

    // One of the same rank, as it is common, may stand there as well.
    void replace(size_t i, const Entry &entry) {
        if (entry.rank < entries[i].rank)
            rise(i, entry);
        else if (entries[i].rank < entry.rank)
            settle(i, entry);
        else
            store(i, entry);
    }

    void rise(size_t i, const Entry &entry) {
        for (; i > 0 && entry.rank < entries[(i - 1) / 4].rank; i = (i - 1) / 4)
            store(i, entries[(i - 1) / 4]);
        store(i, entry);
    }

    void settle(size_t i, const Entry &entry) {
        for (size_t below; (below = 4 * i + 1) < active;) {
            size_t next = below;
            for (size_t k = below + 1; k < below + 4 && k < active; k++)
                if (entries[k].rank < entries[next].rank)
                    next = k;
            if (!(entries[next].rank < entry.rank))
                break;
            store(i, entries[next]);
            i = next;
        }
        store(i, entry);
    }
};
