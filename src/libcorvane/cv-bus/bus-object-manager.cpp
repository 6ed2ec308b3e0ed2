// Object managers: one call lists everything below a path, and signals tell what comes and goes.
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-slot.h"

#define OBJECT_MANAGER "org.freedesktop.DBus.ObjectManager"

static constexpr const char *standard_interfaces[] = {
    "org.freedesktop.DBus.Peer", "org.freedesktop.DBus.Introspectable", "org.freedesktop.DBus.Properties"};

// ---- Children ----

static int add_enumerated(cv_bus *bus, const char *prefix, BusNodeEnumerator *enumerator,
                          OrderedSet **children, cv_bus_error *error) {
    // Asks one enumerator for paths and adds those at or below the prefix. The callback may change
    // the tree and even drop its own slot, so the enumerator isn't touched after it; the caller
    // compares its watch before it follows the list.
    cv_bus_slot *slot = slot_of<&cv_bus_slot::node_enumerator>(enumerator);
    OwnedStrings paths;
    {
        const BusCurrentSlot current(bus, slot, slot->userdata);
        TRY(enumerator->callback(bus, prefix, slot->userdata, Out(paths), error));
    }
    // A callback may report a failure in `error` alone and still return 0 or more.
    if (cv_bus_error_is_set(error))
        return -cv_bus_error_get_errno(error);
    for (const char *path : each_string(paths)) {
        // One malformed path fails the whole listing, while a well-formed one outside the prefix
        // is just left out. The prefix itself is kept, as its rest is an empty string and not
        // NULL.
        if (!object_path_is_valid(path))
            return -EINVAL;
        if (object_path_startswith(path, prefix))
            TRY(set_put_strdup(children, path));
    }
    return 0;
}

// Collects what the enumerators of a node name and then its child nodes, depth first. The prefix
// stays that of the first call at every depth. When the tree changes it returns 0 with an
// incomplete set, and as the whole recursion shares one watch, each level above stops as well.
static int add_subtree_to_set(cv_bus *bus, const char *prefix, BusNode *node, bool recursive,
                              OrderedSet **children, const ObjectTreeWatch &watch, cv_bus_error *error) {
    for (BusNodeEnumerator *e = node->enumerators; e; e = e->enumerators.next) {
        TRY(add_enumerated(bus, prefix, e, children, error));
        // `e` may have been freed by its callback, so its link must not be read after a change.
        if (watch.changed())
            return 0;
    }
    for (BusNode *child = node->child; child; child = child->siblings.next) {
        TRY(set_put_strdup(children, child->path));
        // What lies below another manager is that one's business.
        if (recursive && !child->object_managers) {
            TRY(add_subtree_to_set(bus, prefix, child, recursive, children, watch, error));
            // The recursion may have run enumerators, after which `child` may be gone.
            if (watch.changed())
                return 0;
        }
    }
    return 0;
}

// Hands over the set on success only. Success includes the case that the tree changed midway, so a
// caller needs a watch of its own, made before this call, to tell a complete set from a partial
// one.
int get_child_nodes(cv_bus *bus, const char *prefix, BusNode *node, bool recursive, OrderedSet **ret,
                    cv_bus_error *error) {
    OwnedOrderedSet children;
    const ObjectTreeWatch watch(bus);
    TRY(add_subtree_to_set(bus, prefix, node, recursive, InOut(children), watch, error));
    *ret = children.release();
    return 0;
}

// ---- One object with all its interfaces ----

// Writes "a{sa{sv}}" or "as" for an object: the deepest registration of an interface wins, and several tables
// of it make one entry.
class ObjectWriter {
public:
    ObjectWriter(cv_bus *bus, cv_bus_message *m, const char *path, bool with_properties)
        : bus_(bus), m_(m), path_(path), with_properties_(with_properties) {}

    int write_standard_interfaces() {
        // No table stands behind these interfaces, so they are written with an empty list of
        // properties.
        for (const char *interface : standard_interfaces)
            TRY(write_empty(interface));
        // The manager interface belongs to the path itself only: a manager further up doesn't
        // count.
        const auto *node = hashmap_get<BusNode>(bus_->nodes, path_);
        return node && node->object_managers ? write_empty(OBJECT_MANAGER) : 0;
    }

    // Everything that the tables at this level say about the object.
    int write_level(const char *prefix, bool require_fallback, auto before_first, cv_bus_error *error) {
        auto *node = hashmap_get<BusNode>(bus_->nodes, prefix);
        if (!node)
            return 0;
        const ObjectTreeWatch watch(bus_);
        // The interface whose entry is open at this level. Registration keeps the tables of an
        // interface adjacent, so tables A, A, B become an entry A with the properties of both and
        // an entry B.
        const char *open_interface = nullptr;
        for (BusNodeVtable *table = node->vtables; table; table = table->vtables.next) {
            if (require_fallback && !table->is_fallback)
                continue;
            void *userdata;
            const int r = TRY(node_vtable_get_userdata(bus_, path_, table, &userdata, error));
            // The finder may have changed the tree, and then `table` may be gone, so this comes
            // before anything reads it.
            if (watch.changed())
                return 0;
            // written_ holds the interface that is open now, too. The comparison with
            // open_interface lets its next table through, while an interface that an earlier level
            // wrote is skipped.
            if (r == 0 ||
                (!streq(table->interface, open_interface) && set_contains(written_.get(), table->interface)))
                continue;
            if (!streq(table->interface, open_interface)) {
                // Runs ahead of each new interface, not just the first; a callback that must act
                // once keeps track of that itself. It has to come before any write, as it may open
                // the containers that the entry goes into.
                TRY(before_first());
                if (open_interface && with_properties_)
                    TRY(close_entry());
                open_interface = table->interface;
                TRY(set_put_strdup(InOut(written_), open_interface));
                TRY(with_properties_ ? open_entry(open_interface)
                                     : cv_bus_message_append(m_, "s", open_interface));
            }
            if (with_properties_)
                TRY(bus_append_all_properties(bus_, m_, path_, table, userdata, error));
            // Appending properties can run getters that change the tree. The entry then stays
            // open, so the caller must drop the message.
            if (watch.changed())
                return 0;
        }
        // The loop closes an entry when the next interface begins, which leaves the last one to be
        // closed here.
        return open_interface && with_properties_ ? close_entry() : 0;
    }

private:
    int write_empty(const char *interface) {
        return with_properties_ ? cv_bus_message_append(m_, "{sa{sv}}", interface, 0u)
                                : cv_bus_message_append(m_, "s", interface);
    }
    // An entry is two nested containers, the pair and its array of properties, so close_entry()
    // closes twice.
    int open_entry(const char *interface) {
        TRY(cv_bus_message_open_container(m_, CV_BUS_TYPE_DICT_ENTRY, "sa{sv}"));
        TRY(cv_bus_message_append(m_, "s", interface));
        return cv_bus_message_open_container(m_, CV_BUS_TYPE_ARRAY, "{sv}");
    }
    int close_entry() {
        TRY(cv_bus_message_close_container(m_));
        return cv_bus_message_close_container(m_);
    }

    cv_bus *bus_;
    cv_bus_message *m_;
    const char *path_;
    bool with_properties_;
    // Copies of the interface names written so far, across all levels of one object. A writer
    // therefore serves one object and one message.
    OwnedSet written_;
};

// ---- The list ----

// Nothing is written for a path without an object.
static int append_managed_object(cv_bus *bus, cv_bus_message *reply, const char *path,
                                 const ObjectTreeWatch &watch, cv_bus_error *error) {
    ObjectWriter writer(bus, reply, path, true);
    bool opened = false;
    // Opens the object's entry when the first table has something to say. A path that an
    // enumerator named but no table knows leaves no trace in the reply.
    auto open_object = [&]() -> int {
        if (opened)
            return 0;
        opened = true;
        TRY(cv_bus_message_open_container(reply, CV_BUS_TYPE_DICT_ENTRY, "oa{sa{sv}}"));
        TRY(cv_bus_message_append(reply, "o", path));
        TRY(cv_bus_message_open_container(reply, CV_BUS_TYPE_ARRAY, "{sa{sv}}"));
        return writer.write_standard_interfaces();
    };
    TRY(each_lookup_level(path, bus->longest_node_path, watch, [&](const char *prefix, bool above) {
        return writer.write_level(prefix, above, open_object, error);
    }));
    // Without an entry there is nothing to close; after a change the reply is incomplete and the
    // caller drops it.
    if (!opened || watch.changed())
        return 0;
    TRY(cv_bus_message_close_container(reply));
    return cv_bus_message_close_container(reply);
}

int bus_get_managed_objects(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                            bool *found_object) {
    // A manager answers only at its own path, not as a fallback for paths below. Returning 0 lets
    // the lookup go on.
    if (require_fallback || !node->object_managers)
        return 0;
    *found_object = true;
    // Made before the paths are collected, so that it covers the enumerators as well as the
    // tables. After a change 0 is returned, the unfinished reply is freed, and
    // bus_process_object() starts the call again.
    const ObjectTreeWatch watch(bus);
    OwnedOrderedSet paths;
    BusError error;
    int r = get_child_nodes(bus, m->path, node, true, InOut(paths), &error);
    if (r < 0)
        return bus_maybe_reply_error(m, r, &error);
    if (watch.changed())
        return 0;
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(m, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), CV_BUS_TYPE_ARRAY, "{oa{sa{sv}}}"));
    for (const char *path : values<const char>(paths)) {
        r = append_managed_object(bus, reply.get(), path, watch, &error);
        if (r < 0)
            return bus_maybe_reply_error(m, r, &error);
        if (watch.changed())
            return 0;
    }
    TRY(cv_bus_message_close_container(reply.get()));
    r = cv_bus_send(bus, reply.get(), nullptr);
    // 1 marks the call as answered and ends the lookup.
    return r < 0 ? r : 1;
}

// ---- Signals ----

static int bus_find_parent_object_manager(cv_bus *bus, const char *path, BusNode **ret) {
    const ObjectTreeWatch watch(bus);
    BusNode *node = nullptr;
    // The path itself needs no node: the walk stops at the first level that has one, as a nonzero
    // result ends it. For "/a/b/c" with nodes "/a" and "/" that is "/a".
    TRY(each_lookup_level(path, bus->longest_node_path, watch, [&](const char *prefix, bool) -> int {
        node = hashmap_get<BusNode>(bus->nodes, prefix);
        return !!node;
    }));
    // From there the parent links suffice, because a node is created together with all nodes above
    // it.
    while (node && !node->object_managers)
        node = node->parent;
    if (!node)
        return -ESRCH;
    *ret = node;
    return 0;
}

static int check_emission(cv_bus **bus, const char *path) {
    BUS_ARGUMENT(*bus);
    check_return(object_path_is_valid(path), -EINVAL);
    BUS_ORIGIN((*bus));
    return BUS_IS_OPEN((*bus)->state) ? 0 : -ENOTCONN;
}

// Builds and sends a signal about an object; fill() writes its last argument and is run again when the tree
// changed.
static int emit_from_manager(cv_bus *bus, const char *path, const char *member, const char *contents,
                             auto fill) {
    for (;;) {
        // Each attempt has its own watch, manager and message. A message begun before a change is
        // freed with its scope, so entries of the old tree can't end up in the signal.
        const ObjectTreeWatch watch(bus);
        BusNode *manager;
        // Without a manager at or above the path this fails with -ESRCH and no signal is sent.
        TRY(bus_find_parent_object_manager(bus, path, &manager));
        OwnedMessage m;
        TRY(cv_bus_message_new_signal(bus, Out(m), manager->path, OBJECT_MANAGER, member));
        TRY(cv_bus_message_append(m.get(), "o", path));
        TRY(cv_bus_message_open_container(m.get(), CV_BUS_TYPE_ARRAY, contents));
        TRY(fill(m.get(), watch));
        // The array is still open here and may hold half an entry, so the message can be neither
        // closed nor sent.
        if (watch.changed())
            continue;
        TRY(cv_bus_message_close_container(m.get()));
        return cv_bus_send(bus, m.get(), nullptr);
    }
}

static int emit_object(cv_bus *bus, const char *path, bool added) {
    TRY(check_emission(&bus, path));
    return emit_from_manager(bus, path, added ? "InterfacesAdded" : "InterfacesRemoved",
                             added ? "{sa{sv}}" : "s",
                             [&](cv_bus_message *m, const ObjectTreeWatch &watch) -> int {
                                 // Created inside the callback, so that each attempt starts with
                                 // an empty set of written interfaces. With `added` false the
                                 // writer lists names only, which fits the contents "s".
                                 ObjectWriter writer(bus, m, path, added);
                                 BusError error;
                                 TRY(writer.write_standard_interfaces());
                                 return each_lookup_level(path, bus->longest_node_path, watch,
                                                          [&](const char *prefix, bool above) {
                                                              // emit_from_manager() has already written the path
                                                              // and opened the array, so there is nothing to do
                                                              // before the first entry.
                                                              return writer.write_level(
                                                                  prefix, above, [] { return 0; }, &error);
                                                          });
                             });
}

int cv_bus_emit_object_added(cv_bus *bus, const char *path) { return emit_object(bus, path, true); }
int cv_bus_emit_object_removed(cv_bus *bus, const char *path) { return emit_object(bus, path, false); }

// 1 when tables at this level have the object; all of them go into one entry.
static int append_interface_at(cv_bus *bus, cv_bus_message *m, const char *prefix, const char *path,
                               const char *interface, bool require_fallback) {
    auto *node = hashmap_get<BusNode>(bus->nodes, prefix);
    if (!node)
        return 0;
    const ObjectTreeWatch watch(bus);
    bool found = false;
    for (BusNodeVtable *table = node->vtables; table; table = table->vtables.next) {
        if ((require_fallback && !table->is_fallback) || !streq(table->interface, interface))
            continue;
        BusError error;
        void *userdata;
        const int r = TRY(node_vtable_get_userdata(bus, path, table, &userdata, &error));
        // A change gives 0, just like a level without the object; the caller tells them apart by
        // its watch.
        if (watch.changed())
            return 0;
        if (r == 0)
            continue;
        // The name and the array are opened by the first table that has the object, so a level
        // without it writes nothing and the next level can still do so.
        if (!found) {
            found = true;
            TRY(cv_bus_message_append(m, "s", interface));
            TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_ARRAY, "{sv}"));
        }
        TRY(bus_append_all_properties(bus, m, path, table, userdata, &error));
        if (watch.changed())
            return 0;
    }
    if (!found)
        return 0;
    TRY(cv_bus_message_close_container(m));
    // The 1 ends the walk, so a table of the same interface further up adds nothing.
    return 1;
}

int cv_bus_emit_interfaces_added_strv(cv_bus *bus, const char *path, char **interfaces) {
    TRY(check_emission(&bus, path));
    // An empty list is success without a signal, but only after the connection and the path have
    // passed their checks.
    if (strv_is_empty(interfaces))
        return 0;
    return emit_from_manager(
        bus, path, "InterfacesAdded", "{sa{sv}}",
        [&](cv_bus_message *m, const ObjectTreeWatch &watch) -> int {
            for (const char *interface : each_string(interfaces)) {
                check_return(interface_name_is_valid(interface), -EINVAL);
                // Opened before it is known that any table has the interface; the failures below
                // abandon the whole message.
                TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_DICT_ENTRY, "sa{sv}"));
                const int r = TRY(each_lookup_level(
                    path, bus->longest_node_path, watch, [&](const char *prefix, bool above) {
                        return append_interface_at(bus, m, prefix, path, interface, above);
                    }));
                // Must come before the test for 0: after a change 0 says nothing about the object,
                // and -ENOENT would prevent the new attempt.
                if (watch.changed())
                    return 0;
                if (r == 0)
                    return -ENOENT;
                TRY(cv_bus_message_close_container(m));
            }
            return 0;
        });
}

int cv_bus_emit_interfaces_removed_strv(cv_bus *bus, const char *path, char **interfaces) {
    TRY(check_emission(&bus, path));
    if (strv_is_empty(interfaces))
        return 0;
    return emit_from_manager(bus, path, "InterfacesRemoved", "s",
                             [&](cv_bus_message *m, const ObjectTreeWatch &) -> int {
                                 // The names go out as given, without a lookup, so the tables may
                                 // already be gone when this is called.
                                 for (const char *interface : each_string(interfaces))
                                     TRY(cv_bus_message_append(m, "s", interface));
                                 return 0;
                             });
}

static int emit_listed(int (*emit)(cv_bus *, const char *, char **), cv_bus *bus, const char *path,
                       const char *interface, va_list more) {
    // A NULL as the first name is an empty list and returns 0 before the connection and the path
    // are checked.
    if (!interface)
        return 0;
    const OwnedStrings interfaces(TRY_NEW(strv_new_ap(interface, more)));
    return emit(bus, path, interfaces.get());
}

int cv_bus_emit_interfaces_added(cv_bus *bus, const char *path, const char *interface, ...) {
    va_list more;
    va_start(more, interface);
    // The result is kept in a variable because va_end() has to run on failure, too.
    const int r = emit_listed(cv_bus_emit_interfaces_added_strv, bus, path, interface, more);
    va_end(more);
    return r;
}
int cv_bus_emit_interfaces_removed(cv_bus *bus, const char *path, const char *interface, ...) {
    va_list more;
    va_start(more, interface);
    const int r = emit_listed(cv_bus_emit_interfaces_removed_strv, bus, path, interface, more);
    va_end(more);
    return r;
}
