/*
 * Serves the properties in the vtables of objects: it answers Get, Set and GetAll and sends
 * PropertiesChanged. Values pass through a getter or setter if the vtable names one, and otherwise
 * go straight between the message and a field of the object. Callbacks may add or remove vtables
 * while a walk over them is under way, so the functions keep an ObjectTreeWatch and stop touching
 * tables once it reports a change. A result of 0 then discards the unfinished message and lets the
 * lookup start over, except for a Set, which must not run twice.
 */
#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-slot.h"

#include <unistd.h>

// The result of a callback, where a filled error counts as failure, too.
static int callback_result(int r, const cv_bus_error *error) {
    return r >= 0 && cv_bus_error_is_set(error) ? -cv_bus_error_get_errno(error) : r;
}

// ---- Values ----

// Without a getter the object's field holds the value.
static int append_field(cv_bus_message *reply, const char *signature, const void *field) {
    // The first character of the signature decides how the field is read: an array is a list of
    // strings, a type with a fixed size lies in the field itself, and for the rest the field holds
    // a pointer to the text.
    const char type = *signature;
    if (type == CV_BUS_TYPE_ARRAY)
        return cv_bus_message_append_strv(reply, *static_cast<char **const *>(field));
    if (bus_type_facts[type].size)
        return cv_bus_message_append_basic(reply, type, field);
    const char *text = *static_cast<const char *const *>(field);
    // A null string can go out as an empty one, but an empty text is no valid object path, so such
    // a field must be filled.
    check(text || type != CV_BUS_TYPE_OBJECT_PATH);
    return cv_bus_message_append_basic(reply, type, or_empty(text));
}

// The counterpart of append_field for properties without a setter. What it stores belongs to the
// object, so descriptors and texts are copied out of the message.
static int read_field(cv_bus_message *value, const char *signature, void *field) {
    const char type = *signature;
    if (type == CV_BUS_TYPE_UNIX_FD) {
        // The message closes its own one.
        int received;
        TRY(cv_bus_message_read_basic(value, type, &received));
        // The copy gets a number of 3 or more and so can't take the place of a standard stream
        // that happens to be closed.
        const int copy = fcntl(received, F_DUPFD_CLOEXEC, 3);
        if (copy < 0)
            return -errno;
        int *fd = static_cast<int *>(field);
        // The old descriptor is replaced only after the copy succeeded, so a failure leaves the
        // field as it was. Negative values and the standard streams 0 to 2 are not closed.
        if (*fd > STDERR_FILENO)
            safe_close(*fd);
        *fd = copy;
        return 1;
    }
    if (bus_type_facts[type].size)
        return cv_bus_message_read_basic(value, type, field);
    const char *text;
    TRY(cv_bus_message_read_basic(value, type, &text));
    // The text lives in the message, so the field gets a copy of its own and the old one is freed.
    TRY(free_and_strdup(static_cast<char **>(field), text));
    return 1;
}

static int invoke_property_get(cv_bus *bus, BusNodeVtable *table, const cv_bus_vtable *element,
                               const char *path, cv_bus_message *reply, void *userdata, cv_bus_error *error) {
    const cv_bus_vtable::Property &property = element->x.property;
    // The offset from the vtable leads from the object's userdata to the field, and a getter
    // receives this pointer in place of the userdata.
    void *field = bus_vtable_field(element, property.offset, userdata);
    if (!property.get)
        return append_field(reply, property.signature, field);
    // Marks the slot as current for as long as the getter runs; a plain field needs no such thing,
    // as no foreign code is called.
    const BusCurrentSlot current(bus, slot_of<&cv_bus_slot::node_vtable>(table), field);
    return callback_result(property.get(bus, path, table->interface, property.member, reply, field, error),
                           error);
}

static int invoke_property_set(cv_bus *bus, BusNodeVtable *table, const cv_bus_vtable *element,
                               const char *path, cv_bus_message *value, void *userdata, cv_bus_error *error) {
    const cv_bus_vtable::Property &property = element->x.property;
    void *field = bus_vtable_field(element, property.offset, userdata);
    if (!property.set)
        return read_field(value, property.signature, field);
    const BusCurrentSlot current(bus, slot_of<&cv_bus_slot::node_vtable>(table), field);
    return callback_result(property.set(bus, path, table->interface, property.member, value, field, error),
                           error);
}

// The value in its variant.
static int append_variant(cv_bus *bus, BusNodeVtable *table, const cv_bus_vtable *element, const char *path,
                          cv_bus_message *reply, void *userdata, cv_bus_error *error) {
    TRY(cv_bus_message_open_container(reply, CV_BUS_TYPE_VARIANT, element->x.property.signature));
    // If the getter fails, the variant stays open and the message can't be used any more; callers
    // give it up and report the error.
    TRY(invoke_property_get(bus, table, element, path, reply, userdata, error));
    return cv_bus_message_close_container(reply);
}

static int append_one_property(cv_bus *bus, BusNodeVtable *table, const cv_bus_vtable *element,
                               const char *path, cv_bus_message *reply, void *userdata, cv_bus_error *error) {
    // The mark is set before the value goes into the message.
    if (table->vtable->flags & CV_BUS_VTABLE_SENSITIVE)
        TRY(cv_bus_message_sensitive(reply));
    TRY(cv_bus_message_open_container(reply, CV_BUS_TYPE_DICT_ENTRY, "sv"));
    TRY(cv_bus_message_append(reply, "s", element->x.property.member));
    TRY(append_variant(bus, table, element, path, reply, userdata, error));
    return cv_bus_message_close_container(reply);
}

// Returns 1 when the table is done, also if it is hidden and adds nothing, and 0 when a getter
// changed the tree of objects. In the latter case the message is incomplete and must not be sent.
int bus_append_all_properties(cv_bus *bus, cv_bus_message *reply, const char *path, BusNodeVtable *table,
                              void *userdata, cv_bus_error *error) {
    if (table->vtable->flags & CV_BUS_VTABLE_HIDDEN)
        return 1;
    const ObjectTreeWatch watch(bus);
    // Anything but a method return is taken for a signal. There, properties that announce only
    // their invalidation are left out, while a GetAll shows their values.
    const bool is_signal = reply->header->type != CV_BUS_MESSAGE_METHOD_RETURN;
    for (const cv_bus_vtable *element : each_member(table->vtable)) {
        if (!is_property(element) ||
            (element->flags & (CV_BUS_VTABLE_HIDDEN | CV_BUS_VTABLE_PROPERTY_EXPLICIT)) ||
            (is_signal && (element->flags & CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION)))
            continue;
        TRY(append_one_property(bus, table, element, path, reply, userdata, error));
        // The table may be gone along with the element, so the loop must not take another step.
        if (watch.changed())
            return 0;
    }
    return 1;
}

// ---- Get, Set and GetAll ----

static int set_property(cv_bus *bus, cv_bus_message *m, vtable_member *member, void *userdata) {
    const cv_bus_vtable *element = member->vtable;
    const char *signature = element->x.property.signature;
    if (element->type != _CV_BUS_VTABLE_WRITABLE_PROPERTY)
        return cv_bus_reply_method_errorf(m, BUS_ERROR_PROPERTY_READ_ONLY, "Property '%s' is not writable.",
                                          member->member);
    // This member has had its turn for the message already. The caller turns the 0 into 1, so the
    // setter doesn't run a second time.
    if (member->last_iteration == bus->iteration_counter)
        return 0;
    member->last_iteration = bus->iteration_counter;

    char type;
    const char *contents;
    if (const int r = cv_bus_message_peek_type(m, &type, &contents); r < 0)
        return bus_maybe_reply_error(m, r, nullptr);
    // The value has to come in a variant. At the end of the message there is no type to print, and
    // the error shows '-' for it.
    if (type != CV_BUS_TYPE_VARIANT)
        return cv_bus_reply_method_errorf(
            m, BUS_ERROR_INVALID_SIGNATURE,
            "Incorrect signature when setting property '%s', expected 'v', got '%c'.", member->member,
            type ? type : '-');
    // The type inside must be exactly the one in the vtable, because read_field stores it into the
    // field without looking at it again.
    if (!streq(contents, signature))
        return cv_bus_reply_method_errorf(m, BUS_ERROR_INVALID_ARGS,
                                          "Incorrect parameters for property '%s', expected '%s', got '%s'.",
                                          member->member, signature, or_empty(contents));
    TRY(cv_bus_message_enter_container(m, CV_BUS_TYPE_VARIANT, contents));
    BusError error;
    // Access is checked before anything is written. A refusal skips the setter and is answered
    // like a failure of it.
    int r = bus_check_access(m, member, &error);
    if (r >= 0)
        r = invoke_property_set(bus, member->parent, element, m->path, m, userdata, &error);
    if (r < 0)
        return bus_maybe_reply_error(m, r, &error);
    // The value is set: the caller hears of it even when the setter changed the tree of objects.
    return cv_bus_reply_method_return(m, nullptr);
}

static int get_property(cv_bus *bus, cv_bus_message *m, vtable_member *member, void *userdata) {
    // The watch starts before the getter can run. If the getter changes the tree, the reply is
    // dropped and the 0 makes the lookup begin again.
    const ObjectTreeWatch watch(bus);
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(m, Out(reply)));
    if (member->vtable->flags & CV_BUS_VTABLE_SENSITIVE)
        TRY(cv_bus_message_sensitive(reply.get()));
    BusError error;
    const int r = append_variant(bus, member->parent, member->vtable, m->path, reply.get(), userdata, &error);
    if (r < 0)
        return bus_maybe_reply_error(m, r, &error);
    return watch.changed() ? 0 : cv_bus_send(bus, reply.get(), nullptr);
}

int bus_property_get_set(cv_bus *bus, cv_bus_message *m, vtable_member *member, bool require_fallback,
                         bool is_get, bool *found_object) {
    // Above the object's own path only tables registered as fallback speak for it.
    if (require_fallback && !member->parent->is_fallback)
        return 0;
    if (member->vtable->flags & CV_BUS_VTABLE_SENSITIVE)
        TRY(cv_bus_message_sensitive(m));
    const ObjectTreeWatch watch(bus);
    BusError error;
    void *userdata;
    // A result of 0 means that this table has no object at the path, and it goes back to the
    // lookup as such. A failure is answered to the caller here.
    int r = node_vtable_get_userdata(bus, m->path, member->parent, &userdata, &error);
    if (r <= 0)
        return bus_maybe_reply_error(m, r, &error);
    // Finding the userdata may have run a callback that removed the very table member points to.
    if (watch.changed())
        return 0;
    *found_object = true;
    r = is_get ? get_property(bus, m, member, userdata) : set_property(bus, m, member, userdata);
    // Only a Get starts over; a Set is done, also when its caller wants no reply.
    return r == 0 && !is_get ? 1 : r;
}

// Gathers the properties of all matching tables on one node into a single reply. It returns 0 if
// the node doesn't have the object or the tree changed, and in both cases the reply is thrown
// away.
int bus_property_get_all(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                         const char *interface, bool *found_object) {
    const ObjectTreeWatch watch(bus);
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(m, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), CV_BUS_TYPE_ARRAY, "{sv}"));
    bool found_here = false;
    // Without a name every interface fits. The three standard ones exist on each object without a
    // table here, so asking for them gives an empty list and not an error.
    bool found_interface =
        !interface || streq_any(interface, "org.freedesktop.DBus.Properties", "org.freedesktop.DBus.Peer",
                                "org.freedesktop.DBus.Introspectable");
    for (BusNodeVtable *table = node->vtables; table; table = table->vtables.next) {
        if (require_fallback && !table->is_fallback)
            continue;
        BusError error;
        void *userdata;
        int r = node_vtable_get_userdata(bus, m->path, table, &userdata, &error);
        if (r < 0)
            return bus_maybe_reply_error(m, r, &error);
        if (watch.changed())
            return 0;
        if (r == 0)
            continue;
        *found_object = found_here = true;
        // The object counts as found before its interface is compared. That is how a wrong
        // interface on an existing object gets the error for unknown interfaces further down.
        if (interface && !streq(table->interface, interface))
            continue;
        found_interface = true;
        r = bus_append_all_properties(bus, reply.get(), m->path, table, userdata, &error);
        if (r < 0)
            return bus_maybe_reply_error(m, r, &error);
        if (watch.changed())
            return 0;
    }
    if (!found_here)
        return 0;
    int r;
    if (!found_interface)
        r = cv_bus_reply_method_errorf(m, BUS_ERROR_UNKNOWN_INTERFACE, "Unknown interface '%s'.", interface);
    else {
        TRY(cv_bus_message_close_container(reply.get()));
        r = cv_bus_send(bus, reply.get(), nullptr);
    }
    return r < 0 ? r : 1;
}

// ---- Change signals ----

struct ChangeKinds {
    // Tells after the first pass whether there is any signal to send, and whether a second pass
    // for the names is needed.
    bool changed, invalidated;
};

// Appends the changed values of one table, or the names that are merely invalid.
class ChangeSignal {
public:
    ChangeSignal(cv_bus *bus, cv_bus_message *m, const char *path, char **names)
        : bus_(bus), m_(m), path_(path), names_(names) {}

    int append_values(BusNodeVtable *table, void *userdata, ChangeKinds *kinds) {
        auto append = [&](const cv_bus_vtable *element) -> int {
            // The flag for invalidation wins if a property has both: its value stays out of the
            // signal and only its name is sent later.
            if (element->flags & CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION)
                kinds->invalidated = true;
            else if (element->flags & CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE) {
                kinds->changed = true;
                BusError error;
                return append_one_property(bus_, table, element, path_, m_, userdata, &error);
            }
            return 0;
        };
        return each_property(table, append);
    }

    // Walks the same properties again, since the names go into an array that follows the one with
    // the values.
    int append_invalidated_names(BusNodeVtable *table) {
        return each_property(table, [&](const cv_bus_vtable *element) -> int {
            return element->flags & CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION
                       ? cv_bus_message_append(m_, "s", element->x.property.member)
                       : 0;
        });
    }

private:
    // Those that were asked for, or all that tell of their changes.
    int each_property(BusNodeVtable *table, auto act) {
        const ObjectTreeWatch watch(bus_);
        // Without a list all visible properties are offered, and the action itself passes over
        // those that don't announce changes.
        if (!names_) {
            for (const cv_bus_vtable *element : each_member(table->vtable))
                if (is_property(element) && !(element->flags & CV_BUS_VTABLE_HIDDEN)) {
                    TRY(act(element));
                    if (watch.changed())
                        return 0;
                }
            return 0;
        }
        for (char **name = names_; *name; ++name) {
            check_return(member_name_is_valid(*name), -EINVAL);
            const vtable_member *member =
                bus_find_member(bus_->vtable_properties, table->node->path, table->interface, *name);
            // A name asked for must exist and announce its changes. An unknown one gives -ENOENT,
            // one that is hidden or silent gives -EDOM, and the signal isn't sent in either case.
            if (!member)
                return -ENOENT;
            if (member->parent != table)
                continue; // another table of the interface has it
            const cv_bus_vtable *element = member->vtable;
            if (!(element->flags &
                  (CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE | CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION)) ||
                (element->flags & CV_BUS_VTABLE_HIDDEN))
                return -EDOM;
            TRY(act(element));
            if (watch.changed())
                return 0;
        }
        return 0;
    }

    cv_bus *bus_;
    cv_bus_message *m_;
    const char *path_;
    char **names_;
};

// Builds the signal in two passes over the node's tables: first the values, then the names of
// invalidated properties. It returns 1 once the signal is sent, and 0 if this node has nothing to
// tell or the tree changed on the way.
static int emit_changes_on_node(cv_bus *bus, const char *prefix, const char *path, const char *interface,
                                bool require_fallback, char **names, bool *found_interface) {
    auto *node = hashmap_get<BusNode>(bus->nodes, prefix);
    if (!node)
        return 0;
    const ObjectTreeWatch watch(bus);
    OwnedMessage m;
    TRY(cv_bus_message_new_signal(bus, Out(m), path, "org.freedesktop.DBus.Properties", "PropertiesChanged"));
    TRY(cv_bus_message_append(m.get(), "s", interface));
    ChangeSignal signal(bus, m.get(), path, names);

    // Runs a step for each table of the interface that has the object.
    auto each_table = [&](auto step) -> int {
        for (BusNodeVtable *table = node->vtables; table; table = table->vtables.next) {
            // A node above the path contributes only its fallback tables, and only those of the
            // interface in question.
            if ((require_fallback && !table->is_fallback) || !streq(table->interface, interface))
                continue;
            BusError error;
            void *userdata;
            const int r = TRY(node_vtable_get_userdata(bus, path, table, &userdata, &error));
            if (watch.changed())
                return 0;
            if (r == 0)
                continue;
            *found_interface = true;
            TRY(step(table, userdata));
            if (watch.changed())
                return 0;
        }
        return 0;
    };
    ChangeKinds kinds{};
    TRY(cv_bus_message_open_container(m.get(), CV_BUS_TYPE_ARRAY, "{sv}"));
    TRY(each_table(
        [&](BusNodeVtable *table, void *userdata) { return signal.append_values(table, userdata, &kinds); }));
    // With neither values nor names the signal would say nothing, so it is dropped.
    if (watch.changed() || (!kinds.changed && !kinds.invalidated))
        return 0;
    TRY(cv_bus_message_close_container(m.get()));
    TRY(cv_bus_message_open_container(m.get(), CV_BUS_TYPE_ARRAY, "s"));
    if (kinds.invalidated)
        TRY(each_table([&](BusNodeVtable *table, void *) { return signal.append_invalidated_names(table); }));
    // A callback in the second pass may have changed the tree, and then values and names might no
    // longer belong together.
    if (watch.changed())
        return 0;
    TRY(cv_bus_message_close_container(m.get()));
    TRY(cv_bus_send(bus, m.get(), nullptr));
    return 1;
}

int cv_bus_emit_properties_changed_strv(cv_bus *bus, const char *path, const char *interface, char **names) {
    BUS_ARGUMENT(bus);
    check_return(object_path_is_valid(path), -EINVAL);
    check_return(interface_name_is_valid(interface), -EINVAL);
    BUS_ORIGIN(bus);
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    // An empty list asks for nothing, whereas a null one asks for all properties that announce
    // changes.
    if (names && !*names)
        return 0;
    const Owned<cv_bus, cv_bus_unref> keep(cv_bus_ref(bus));
    bool found_interface, changed;
    // Goes from the object's path up through its parents until a node sends the signal or fails.
    // When a callback changes the tree, the whole search starts again with a fresh watch.
    do {
        found_interface = false;
        const ObjectTreeWatch watch(bus);
        const int r =
            each_lookup_level(path, bus->longest_node_path, watch, [&](const char *prefix, bool above) {
                return emit_changes_on_node(bus, prefix, path, interface, above, names, &found_interface);
            });
        if (r != 0)
            return r;
        changed = watch.changed();
    } while (changed);
    // The interface may be there without anything to announce, which is no error. Only when no
    // table has both the interface and the object does the caller get -ENOENT.
    return found_interface ? 0 : -ENOENT;
}

// The names end with a null pointer. A call whose first name is null does nothing, unlike a null
// list in cv_bus_emit_properties_changed_strv, which stands for all.
int cv_bus_emit_properties_changed(cv_bus *bus, const char *path, const char *interface, const char *name,
                                   ...) {
    if (!name)
        return 0;
    va_list more;
    va_start(more, name);
    const OwnedStrings names(strv_new_ap(name, more));
    va_end(more);
    return names ? cv_bus_emit_properties_changed_strv(bus, path, interface, names.get()) : -ENOMEM;
}
