#pragma once
// Doubly linked lists through members of their items: an item can be in several lists, and joining one
// allocates nothing. The member is named at each call:
//     list_prepend<&Job::links>(unit->jobs, job);
//     for (Job *job : each_in_list<&Job::links>(unit->jobs))   // the one at hand may leave the list

template <typename Item> struct ListLinks { Item *next = nullptr, *previous = nullptr; };

template <auto links, typename Item> void list_prepend(Item *&head, Item *item) {
    (item->*links).previous = nullptr;
    (item->*links).next = head;
    if (head)
        (head->*links).previous = item;
    head = item;
}

// NULL puts the item first.
template <auto links, typename Item> void list_insert_after(Item *&head, Item *before, Item *item) {
    if (!before)
        return list_prepend<links>(head, item);
    ListLinks<Item> &place = item->*links;
    place.previous = before;
    place.next = (before->*links).next;
    if (place.next)
        (place.next->*links).previous = item;
    (before->*links).next = item;
}

template <auto links, typename Item> Item *list_last(Item *head) {
    while (head && (head->*links).next)
        head = (head->*links).next;
    return head;
}

template <auto links, typename Item> void list_append(Item *&head, Item *item) {
    list_insert_after<links>(head, list_last<links>(head), item);
}

template <auto links, typename Item> void list_remove(Item *&head, Item *item) {
    ListLinks<Item> &place = item->*links;
    if (place.next)
        (place.next->*links).previous = place.previous;
    if (place.previous)
        (place.previous->*links).next = place.next;
    else
        head = place.next;
    place = {};
}

template <auto links, typename Item, bool backwards = false> struct ListRange {
    static Item *next_of(Item *item) {
        return !item ? nullptr : backwards ? (item->*links).previous : (item->*links).next;
    }
    struct End {};
    struct Position {
        Item *item, *next;
        Item *operator*() const { return item; }
        Position &operator++() {
            item = next;
            next = next_of(item);
            return *this;
        }
        bool operator!=(End) const { return item; }
    };
    Item *head;
    Position begin() const { return {head, next_of(head)}; }
    End end() const { return {}; }
};

template <auto links, typename Item> ListRange<links, Item> each_in_list(Item *head) { return {head}; }
// From the last item to the first.
template <auto links, typename Item> ListRange<links, Item, true> each_in_list_backwards(Item *head) {
    return {list_last<links>(head)};
}
