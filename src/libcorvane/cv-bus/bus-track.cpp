/*
 * Keeps sets of bus names and calls a set's handler when it is empty, for instance because the
 * last client has gone. Adding a name goes through a watch that the tracks of a connection share;
 * a change of owner or a refusal by the broker drops the name from the tracks on the connection's
 * list. An empty track waits in the connection's queue for bus_track_dispatch(), except on
 * closing, which runs the handler directly. A track holds a reference to its connection, but list
 * and queue hold plain pointers, so the last unref takes it out of both.
 */
#include "libcorvane/cv-bus/bus-track.h"

#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"

// One rule for each name, however many tracks hold it: brokers allow a connection only some hundred.
struct NameWatch {
    unsigned n_ref;
    char *name;
    // slot is the match rule; question is the GetNameOwner call, made only where the bus takes
    // turns.
    cv_bus_slot *slot, *question;
};

struct TrackItem {
    unsigned n_ref; // how often the name was added
    cv_bus *bus;    // which the track keeps
    NameWatch *watch;
};

static void release_watch(cv_bus *bus, NameWatch *watch) {
    if (!watch || --watch->n_ref > 0)
        return;
    // The key of the table is watch->name, so the entry has to go before the name is freed.
    hashmap_remove(bus->watched_names, watch->name);
    cv_bus_slot_unref(watch->slot);
    cv_bus_slot_unref(watch->question);
    free(watch->name);
    free(watch);
}

static TrackItem *track_item_free(TrackItem *item) {
    if (item)
        release_watch(item->bus, item->watch);
    free(item);
    return nullptr;
}
using OwnedItem = Owned<TrackItem, track_item_free>;

// The key belongs to the watch and gets no destructor. The value has one, so clearing or freeing a
// table also gives back its watches.
static constexpr hash_ops track_item_hash_ops =
    typed_hash_ops<string_hash_func, strcmp, nullptr, track_item_free>;

// ---- The queue of tracks whose handler is to run ----

static void bus_track_add_to_queue(cv_bus_track *track) {
    // A track is queued once at most, and only while it is empty, has a handler and is on the
    // connection's list. n_adding holds it back while a new name is being checked.
    if (track->in_queue || track->n_adding > 0 || !hashmap_isempty(track->names) || !track->handler ||
        !track->in_list)
        return;
    // At the end: whoever stays empty lets the others go first.
    list_append<&cv_bus_track::queue>(track->bus->track_queue, track);
    track->in_queue = true;
}

static void bus_track_remove_from_queue(cv_bus_track *track) {
    if (track->in_queue)
        list_remove<&cv_bus_track::queue>(track->bus->track_queue, track);
    track->in_queue = false;
}

static void remove_from_list(cv_bus_track *track) {
    if (track->in_list)
        list_remove<&cv_bus_track::tracks>(track->bus->tracks, track);
    track->in_list = false;
}

void bus_track_dispatch(cv_bus_track *track) {
    check(track->handler);
    bus_track_remove_from_queue(track);
    // The handler may give up the last reference; this one keeps the track for the lines after it.
    const OwnedTrack keep(cv_bus_track_ref(track));
    // 0 asks for another call if the track is still empty. A positive result leaves it out of the
    // queue until it is emptied again.
    const int r = track->handler(track, track->userdata);
    if (r < 0)
        log_debug_errno(r, "Failed to process track handler: %m");
    else if (r == 0)
        bus_track_add_to_queue(track);
}

void bus_track_close(cv_bus_track *track) {
    if (!track->in_list)
        return;
    // Noted before the names are cleared: an empty track that isn't queued gets no further call.
    // Off the list a track can't be queued any more, so the handler runs here, and returning 0
    // doesn't repeat it.
    const bool waits = track->in_queue || !hashmap_isempty(track->names);
    bus_track_remove_from_queue(track);
    remove_from_list(track);
    hashmap_clear(track->names);
    track->modified = true;
    if (waits && track->handler)
        bus_track_dispatch(track);
}

// ---- Life ----

int cv_bus_track_new(cv_bus *bus, cv_bus_track **ret, cv_bus_track_handler handler, void *userdata) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    if (!bus->bus_client)
        return -EINVAL;
    auto *track = allocate_zeroed<cv_bus_track>();
    if (!track)
        return -ENOMEM;
    track->n_ref = 1;
    track->handler = handler;
    track->userdata = userdata;
    track->bus = cv_bus_ref(bus);
    list_prepend<&cv_bus_track::tracks>(bus->tracks, track);
    track->in_list = true;
    // A new track is empty, so its handler is due unless a name is added before the queue is
    // worked off.
    bus_track_add_to_queue(track);
    *ret = track;
    return 0;
}

cv_bus_track *cv_bus_track_ref(cv_bus_track *track) {
    if (track) {
        check(track->n_ref > 0 && track->n_ref < UINT_MAX);
        ++track->n_ref;
    }
    return track;
}

cv_bus_track *cv_bus_track_unref(cv_bus_track *track) {
    if (!track)
        return nullptr;
    check(track->n_ref > 0);
    if (--track->n_ref > 0)
        return nullptr;
    remove_from_list(track);
    bus_track_remove_from_queue(track);
    // Freeing the names gives watches back through the connection, so this comes before
    // cv_bus_unref().
    hashmap_free(track->names);
    cv_bus_unref(track->bus);
    if (track->destroy_callback)
        track->destroy_callback(track->userdata);
    free(track);
    return nullptr;
}

// ---- Names ----

// Whatever its count, the name is gone.
static void drop_name(cv_bus_track *track, const char *name) {
    const OwnedItem item(hashmap_remove<TrackItem>(track->names, name));
    if (!item)
        return;
    bus_track_add_to_queue(track);
    track->modified = true;
}

static void drop_name_everywhere(cv_bus *bus, const char *name) {
    // drop_name() only queues tracks and runs no handler, so no handler can change the list under
    // this loop.
    for (cv_bus_track *track = bus->tracks; track; track = track->tracks.next)
        drop_name(track, name);
}

static int on_name_owner_changed(cv_bus_message *m, void *, cv_bus_error *) {
    const char *name, *old_owner, *new_owner;
    // new_owner isn't looked at: a name that passes to someone else is dropped, too, as its former
    // owner no longer has it.
    if (cv_bus_message_read(m, "sss", &name, &old_owner, &new_owner) > 0)
        drop_name_everywhere(m->bus, name);
    return 0;
}

// A client too many, whom the broker won't watch, isn't held: the connection, which would end, is for
// everybody.
static int on_rule_answered(cv_bus_message *m, void *watch, cv_bus_error *) {
    // Serves both the match rule and the question who owns the name. A missing answer proves
    // nothing about the name, so NO_REPLY keeps it.
    if (cv_bus_message_is_method_error(m, nullptr) > 0 &&
        !cv_bus_message_is_method_error(m, BUS_ERROR_NO_REPLY)) {
        const OwnedString name =
            TRY_NEW(copy_text(static_cast<NameWatch *>(watch)->name)); // goes with the last track
        log_debug("Can't watch %s, letting go of it.", name.get());
        drop_name_everywhere(m->bus, name.get());
    }
    return 1;
}

static int watch_name(cv_bus *bus, const char *name, NameWatch **ret) {
    if (auto *watch = hashmap_get<NameWatch>(bus->watched_names, name)) {
        ++watch->n_ref;
        *ret = watch;
        return 0;
    }
    const OwnedString match =
        TRY_NEW(strjoin("type='signal',sender='org.freedesktop.DBus',path='/org/freedesktop/DBus',"
                        "interface='org.freedesktop.DBus',member='NameOwnerChanged',arg0='",
                        name, "'"));
    OwnedString copy = TRY_NEW(copy_text(name));
    // Declared before the slot, so that on failure the slot is dropped first and then the memory
    // that its handlers are given.
    OwnedBlock<NameWatch> watch(TRY_NEW(allocate_zeroed<NameWatch>()));
    OwnedSlot slot;
    TRY(cv_bus_add_match_async(bus, Out(slot), match.get(), on_name_owner_changed, on_rule_answered,
                               watch.get()));
    TRY(hashmap_ensure_put(&bus->watched_names, &string_hash_ops, copy.get(), watch.get()));
    *watch = {1, copy.release(), slot.release(), nullptr};
    *ret = watch.release();
    return 0;
}

// Returns 1 for a new name and 0 for one already there. Adding a name twice counts 2 in a
// recursive track; otherwise it stays 1, and one removal is enough.
int cv_bus_track_add_name(cv_bus_track *track, const char *name) {
    check_return(track, -EINVAL);
    check_return(service_name_is_valid(name), -EINVAL);
    if (auto *item = hashmap_get<TrackItem>(track->names, name)) {
        if (track->recursive) {
            if (item->n_ref == UINT_MAX)
                return -EOVERFLOW;
            ++item->n_ref;
        }
        bus_track_remove_from_queue(track);
        return 0;
    }
    TRY(hashmap_ensure_allocated(&track->names, &track_item_hash_ops));
    OwnedItem item(allocate_zeroed<TrackItem>());
    if (!item)
        return -ENOMEM;
    item->n_ref = 1;
    item->bus = track->bus;

    bus_track_remove_from_queue(track);
    int r = watch_name(track->bus, name, &item->watch);
    // The key is the watch's copy of the name, which lives as long as the item; the caller's
    // string needn't.
    if (r >= 0)
        r = hashmap_put(track->names, item->watch->name, item.get());
    if (r < 0) {
        bus_track_add_to_queue(track);
        return r;
    }
    NameWatch *watch = item.release()->watch;

    // The owner may have gone before the rule was there.
    if (track->bus->takes_turns) { // nobody waits for the broker here
        // The answer goes to on_rule_answered(), which drops the name if nobody owns it. Tracks
        // that share the watch share the question.
        if (!watch->question)
            (void) cv_bus_call_method_async(track->bus, &watch->question, BUS_DRIVER_NAME, BUS_DRIVER_PATH,
                                            BUS_DRIVER_NAME, "GetNameOwner", on_rule_answered, watch, "s",
                                            name);
        track->modified = true;
        return 1;
    }
    const OwnedTrack keep(cv_bus_track_ref(track)); // other tracks' handlers may run meanwhile
    // What is handled during the call may empty the track again. The count stops it from being
    // queued before the result is known.
    ++track->n_adding;
    r = cv_bus_get_name_creds(track->bus, name, 0, nullptr);
    --track->n_adding;
    if (r < 0) {
        // Looked up again instead of using a kept pointer, since the item may have been dropped
        // during the call.
        const OwnedItem added(hashmap_remove<TrackItem>(track->names, name));
        bus_track_add_to_queue(track);
        return r;
    }
    bus_track_remove_from_queue(track);
    track->modified = true;
    return 1;
}

int cv_bus_track_remove_name(cv_bus_track *track, const char *name) {
    check_return(name, -EINVAL);
    if (!track)
        return 0;
    auto *item = hashmap_get<TrackItem>(track->names, name);
    if (!item)
        return 0;
    // From a count of 3, two calls lower it to 1 and the third drops the name, which queues the
    // handler if no other name is left.
    if (item->n_ref > 1)
        --item->n_ref;
    else
        drop_name(track, name);
    return 1;
}

const char *cv_bus_track_contains(cv_bus_track *track, const char *name) {
    check_return(name, nullptr);
    return track && hashmap_contains(track->names, name) ? name : nullptr;
}

int cv_bus_track_count_name(cv_bus_track *track, const char *name) {
    check_return(service_name_is_valid(name), -EINVAL);
    const auto *item = track ? hashmap_get<TrackItem>(track->names, name) : nullptr;
    // Cut at INT_MAX, so that a huge count doesn't turn into a negative result, which would mean
    // an error.
    return item ? static_cast<int>(item->n_ref > INT_MAX ? INT_MAX : item->n_ref) : 0;
}

unsigned cv_bus_track_count(cv_bus_track *track) { return track ? hashmap_size(track->names) : 0; }

static const char *next_name(cv_bus_track *track) {
    const void *name;
    void *item;
    return _hashmap_iterate(track->names, &track->iterator, &item, &name) ? static_cast<const char *>(name)
                                                                          : nullptr;
}

const char *cv_bus_track_first(cv_bus_track *track) {
    if (!track)
        return nullptr;
    // The position is kept in the track, so there can be only one walk at a time.
    track->modified = false;
    track->iterator = ITERATOR_START;
    return next_name(track);
}

const char *cv_bus_track_next(cv_bus_track *track) {
    // A name added or dropped since cv_bus_track_first() ends the walk with null, as the iterator
    // may no longer fit the table. To see the rest, start over.
    return track && !track->modified ? next_name(track) : nullptr;
}

// ---- The same for the sender of a message ----

template <auto function> static int for_sender(cv_bus_track *track, cv_bus_message *m) {
    check_return(m, -EINVAL);
    // The same sender name may stand for different clients on different buses.
    if (m->bus != track->bus)
        return -EINVAL;
    return m->sender ? function(track, m->sender) : -EINVAL;
}

int cv_bus_track_add_sender(cv_bus_track *track, cv_bus_message *m) {
    check_return(track, -EINVAL);
    return for_sender<cv_bus_track_add_name>(track, m);
}
int cv_bus_track_remove_sender(cv_bus_track *track, cv_bus_message *m) {
    check_return(m, -EINVAL);
    return track ? for_sender<cv_bus_track_remove_name>(track, m) : 0;
}
int cv_bus_track_count_sender(cv_bus_track *track, cv_bus_message *m) {
    check_return(m, -EINVAL);
    return track ? for_sender<cv_bus_track_count_name>(track, m) : 0;
}

// ---- Settings ----

int cv_bus_track_set_recursive(cv_bus_track *track, int on) {
    check_return(track, -EINVAL);
    if (track->recursive == !!on)
        return 0;
    // Counts gathered in one mode would be wrong in the other, so the mode can change only while
    // the track is empty.
    if (!hashmap_isempty(track->names))
        return -EBUSY;
    track->recursive = on;
    return 0;
}

int cv_bus_track_get_recursive(cv_bus_track *track) {
    check_return(track, -EINVAL);
    return track->recursive;
}

cv_bus *cv_bus_track_get_bus(cv_bus_track *track) {
    check_return(track, nullptr);
    // No reference is added: the caller takes one to keep the bus longer than the track.
    return track->bus;
}

void *cv_bus_track_get_userdata(cv_bus_track *track) {
    check_return(track, nullptr);
    return track->userdata;
}

void *cv_bus_track_set_userdata(cv_bus_track *track, void *userdata) {
    check_return(track, nullptr);
    // The old pointer goes back to the caller; the destroy callback isn't run for it.
    void *previous = track->userdata;
    track->userdata = userdata;
    return previous;
}

int cv_bus_track_set_destroy_callback(cv_bus_track *track, cv_bus_destroy_handler callback) {
    check_return(track, -EINVAL);
    // Runs at the last unref with the userdata set by then, after the names and the reference to
    // the bus are gone.
    track->destroy_callback = callback;
    return 0;
}

int cv_bus_track_get_destroy_callback(cv_bus_track *track, cv_bus_destroy_handler *ret) {
    check_return(track, -EINVAL);
    if (ret)
        *ret = track->destroy_callback;
    return !!track->destroy_callback;
}
