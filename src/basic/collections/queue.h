#pragma once
// Queues of items that wait for their turn, each at most once. An item has a place in it for each queue that
// it can join, and the queue names that:
//     struct Unit { QueuePlace<Unit> gc_queue; … };
//     struct Manager { Queue<&Unit::gc_queue> gc_queue; … };
//     while (Unit *u = m->gc_queue.take()) …
// Zeroed ones are empty, and a queue that isn't empty stays where it is.
template <typename Item> struct QueuePlace {
    Item *next;
    Item **at; // what leads to this item

    bool waits() const { return at; }
};

template <auto place> struct Queue;
template <typename Item, QueuePlace<Item> Item::*place> struct Queue<place> {
    Item *first; // the latest

    explicit operator bool() const { return first; }
    void add(Item *item) { // nothing if it waits already
        if ((item->*place).waits())
            return;
        item->*place = {first, &first};
        if (first)
            (first->*place).at = &(item->*place).next;
        first = item;
    }
    bool remove(Item *item) { // whether it waited
        const auto [next, at] = item->*place;
        if (!at)
            return false;
        *at = next;
        if (next)
            (next->*place).at = at;
        item->*place = {};
        return true;
    }
    Item *take() {
        Item *item = first;
        if (item)
            remove(item);
        return item;
    }
};
