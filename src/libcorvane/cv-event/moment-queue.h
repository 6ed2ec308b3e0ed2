#pragma once
// Gives out first what is due first. The moments stand in the queue itself, so that sorting leaves the items alone but
// for the place that each keeps of its own.
#include "basic/time/time-units.h"
#include "fundamental/memory-blocks.h"

#include <errno.h>

template <typename Item, unsigned Item::*place> struct MomentQueue {
    struct Entry {
        usec_t moment;
        Item *item;
    };
    Entry *entries; // a heap with its top at 0, where each entry has four below it
    size_t count;

    Entry first() const { return count > 0 ? entries[0] : Entry{USEC_INFINITY, nullptr}; }

    int put(Item *item, usec_t moment) {
        if (!greedy_append(entries, count, Entry{moment, item}))
            return -ENOMEM;
        rise(count - 1, {moment, item});
        return 0;
    }

    void move(Item *item, usec_t moment) {
        if (contains(item))
            settle(item->*place, {moment, item});
    }

    void remove(Item *item) {
        if (!contains(item))
            return;
        const Entry last = entries[--count];
        if (last.item != item)
            settle(item->*place, last);
        item->*place = UINT32_MAX;
    }

private:
    bool contains(const Item *item) const { return item->*place < count && entries[item->*place].item == item; }

    void store(size_t i, const Entry &entry) {
        entries[i] = entry;
        entry.item->*place = static_cast<unsigned>(i);
    }

    void rise(size_t i, const Entry &entry) {
        for (; i > 0 && entry.moment < entries[(i - 1) / 4].moment; i = (i - 1) / 4)
            store(i, entries[(i - 1) / 4]);
        store(i, entry);
    }

    void settle(size_t i, const Entry &entry) {
        for (size_t below; (below = 4 * i + 1) < count;) {
            size_t next = below;
            for (size_t k = below + 1; k < below + 4 && k < count; k++)
                if (entries[k].moment < entries[next].moment)
                    next = k;
            if (entries[next].moment >= entry.moment)
                break;
            store(i, entries[next]);
            i = next;
        }
        rise(i, entry);
    }
};
