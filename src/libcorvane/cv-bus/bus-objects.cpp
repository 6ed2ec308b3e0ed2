/*
 * Keeps the tree of objects that a connection publishes and runs incoming method calls on it.
 * Registration creates a node with all its parents, hangs the record of a slot on it and raises
 * nodes_changes; release undoes this and lets bus_node_gc() remove what became empty.
 * bus_process_object() tries the called path and then its prefixes, at each node first the
 * callbacks, then a method from a table or a standard interface. Handlers and finders may change
 * the tree meanwhile, so code that ran one compares an ObjectTreeWatch before it follows a list,
 * and a changed tree means another round.
 */
#include "libcorvane/cv-bus/bus-objects.h"

#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-signature.h"
#include "libcorvane/cv-bus/bus-slot.h"

#include <linux/capability.h>

#define PROPERTIES "org.freedesktop.DBus.Properties"
#define INTROSPECTABLE "org.freedesktop.DBus.Introspectable"
#define OBJECT_MANAGER "org.freedesktop.DBus.ObjectManager"

const unsigned cv_bus_object_vtable_format = 242;

// Remembers the counter that both registration and release raise. Adding something and removing it
// again therefore counts as a change, too, although the tree looks the same.
ObjectTreeWatch::ObjectTreeWatch(cv_bus *bus) : bus_(bus), changes_(bus->nodes_changes) {}
bool ObjectTreeWatch::changed() const { return bus_->nodes_changes != changes_; }

// ---- Nodes ----

BusNode *bus_node_allocate(cv_bus *bus, const char *path) {
    check(object_path_is_valid(path));
    if (auto *node = hashmap_get<BusNode>(bus->nodes, path))
        return node;
    // The parents come first, by recursion up to "/", so a node other than the root has a parent.
    // Getting "/a/b" makes "/", "/a" and "/a/b" where they are missing.
    BusNode *parent = nullptr;
    if (!streq(path, "/")) {
        OwnedString above = copy_text(path);
        if (!above)
            return nullptr;
        char *slash = strrchr(above.get(), '/');
        // The comparison is 1 only when the last slash is the first character. "/a" is then cut
        // after it to "/", while "/a/b" is cut at it to "/a".
        slash[slash == above.get()] = 0;
        parent = bus_node_allocate(bus, above.get());
        if (!parent)
            return nullptr;
    }
    auto *node = allocate_zeroed<BusNode>();
    if (node) {
        node->parent = parent;
        node->path = strdup(path);
        // The map uses node->path as its key without a copy of its own, so the node must leave the
        // map before the string is freed.
        if (node->path && hashmap_ensure_put(&bus->nodes, &string_hash_ops, node->path, node) >= 0) {
            if (parent)
                list_prepend<&BusNode::siblings>(parent->child, node);
            const size_t length = strlen(path);
            // The upper limit for the prefixes that lookups have to try.
            bus->longest_node_path = length > bus->longest_node_path ? length : bus->longest_node_path;
            return node;
        }
        free(node->path);
        free(node);
    }
    // The parents may have been created just for this node; with no child they would stay in the
    // tree for nothing.
    if (parent)
        bus_node_gc(bus, parent);
    return nullptr;
}

// Removes a node that nothing uses any more, then its parent if that became empty by it, and so on
// upwards. A child or a record of any kind keeps a node, so the call changes nothing for one still
// in use. The caller must not touch the node afterwards.
void bus_node_gc(cv_bus *bus, BusNode *node) {
    while (node && !node->child && !node->callbacks && !node->vtables && !node->enumerators &&
           !node->object_managers) {
        BusNode *parent = node->parent;
        // Before the path is freed, as it is the key in the map.
        hashmap_remove(bus->nodes, node->path);
        if (parent)
            list_remove<&BusNode::siblings>(parent->child, node);
        free(node->path);
        free(node);
        node = parent;
    }
    // While nodes remain the value isn't lowered, even if the longest path is gone. It stays an
    // upper bound, which costs lookups some needless steps but no node is missed.
    if (hashmap_isempty(bus->nodes))
        bus->longest_node_path = 0;
}

// ---- Members ----

// A connection may publish thousands of members for a single call. So their names are hashed once.
namespace {
// Turns path, interface and member into one key for the member maps. The constructor hashes the
// first two, and each call goes on from a copy of that state, so a table with 1000 members hashes
// its path and interface once.
class MemberKeys {
public:
    MemberKeys(const char *path, const char *interface) {
        static constexpr uint8_t key[16] = {0x5b, 0xd2, 0x0e, 0x97, 0x3c, 0xa8, 0x61, 0xf4,
                                            0x16, 0x8d, 0xc9, 0x72, 0xe5, 0x3f, 0xb0, 0x4a};
        siphash24_init(&table_, key);
        string_hash_func(path, &table_);
        string_hash_func(interface, &table_);
    }
    const void *operator()(const char *member) const {
        // The copy leaves table_ as it is, so that the object can make any number of keys.
        SiphashState state = table_;
        string_hash_func(member, &state);
        return reinterpret_cast<const void *>(siphash24_finalize(&state) | 1); // NULL is none
    }

private:
    SiphashState table_;
};
} // namespace

// Finds a member by its hash and then compares all three strings, since different names may share
// a hash. `path` is that of the node where the table was registered, which for a fallback is a
// prefix of the called path.
vtable_member *bus_find_member(const Hashmap *members, const char *path, const char *interface,
                               const char *member) {
    auto *found = hashmap_get<vtable_member>(members, MemberKeys(path, interface)(member));
    return found && streq(found->member, member) && streq(found->interface, interface) &&
                   streq(found->parent->node->path, path)
               ? found
               : nullptr;
}

// Steps by the size that the table itself states and not by sizeof, because the program that built
// the table may know elements of another size.
const cv_bus_vtable *bus_vtable_next(const cv_bus_vtable *table, const cv_bus_vtable *element) {
    return reinterpret_cast<const cv_bus_vtable *>(reinterpret_cast<const char *>(element) +
                                                   table->x.start.element_size);
}

bool bus_vtable_has_names(const cv_bus_vtable *table) {
    // The size is tested first: in a table with smaller elements the fields after it need not
    // exist.
    return table->x.start.element_size >= VTABLE_ELEMENT_SIZE_242 && table->x.start.vtable_format_reference &&
           (table->x.start.features & BUS_VTABLE_HAS_NAMES);
}

// ---- Registration ----

static bool member_is_valid(const cv_bus_vtable *table, const cv_bus_vtable *element) {
    // Decides whether an element may be registered. The code that handles calls relies on these
    // rules and doesn't test them again, for instance when it runs a method without a handler.
    const uint64_t flags = element->flags;
    const uint64_t change_flags =
        flags & (CV_BUS_VTABLE_PROPERTY_CONST | CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE |
                 CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION);
    const bool named = bus_vtable_has_names(table);
    switch (element->type) {
    case _CV_BUS_VTABLE_METHOD: {
        const cv_bus_vtable::Method &method = element->x.method;
        // One list names the arguments and then the results. `names` and name_flags are passed by
        // address through both calls below, so the results go on where the arguments stopped, and
        // the order of the calls matters.
        const char *names = named ? or_empty(method.names) : "";
        unsigned name_flags = NAMES_FIRST_PART;
        // A method without a handler is accepted only with neither arguments nor results, because
        // run_method() answers it with an empty reply.
        return member_name_is_valid(method.member) && signature_is_valid(or_empty(method.signature), false) &&
               signature_is_valid(or_empty(method.result), false) &&
               (method.handler || (is_empty(method.signature) && is_empty(method.result))) && !change_flags &&
               names_are_valid(or_empty(method.signature), &names, &name_flags) &&
               names_are_valid(or_empty(method.result), &names, &name_flags);
    }
    case _CV_BUS_VTABLE_SIGNAL: {
        const char *names = named ? or_empty(element->x.signal.names) : "";
        unsigned name_flags = NAMES_SINGLE_PART;
        // Nobody calls a signal, so a flag that opens access to it is refused.
        return member_name_is_valid(element->x.signal.member) &&
               signature_is_valid(or_empty(element->x.signal.signature), false) &&
               names_are_valid(or_empty(element->x.signal.signature), &names, &name_flags) &&
               !(flags & CV_BUS_VTABLE_UNPRIVILEGED);
    }
    case _CV_BUS_VTABLE_PROPERTY:
    case _CV_BUS_VTABLE_WRITABLE_PROPERTY: {
        const cv_bus_vtable::Property &property = element->x.property;
        const bool writable = element->type == _CV_BUS_VTABLE_WRITABLE_PROPERTY;
        // Returns early because the next step reads the first character of the signature, which
        // has to exist.
        if (!member_name_is_valid(property.member) || !signature_is_single(property.signature, false))
            return false;
        const bool basic = bus_type_is_basic(*property.signature);
        // A getter may be missing for basic types and "as", a setter for basic types only. At most
        // one of the three change flags may be set: two of them make a number with two bits, which
        // is no power of two. Unprivileged access is a matter of writing, so a read-only property
        // can't have that flag.
        return (property.get || basic || streq(property.signature, "as")) &&
               (!writable || ((property.set || basic) && !(flags & CV_BUS_VTABLE_PROPERTY_CONST))) &&
               !(flags & CV_BUS_VTABLE_METHOD_NO_REPLY) && (!change_flags || ISPOWEROF2(change_flags)) &&
               !FLAGS_SET(flags, CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE | CV_BUS_VTABLE_PROPERTY_EXPLICIT) &&
               (writable || !(flags & CV_BUS_VTABLE_UNPRIVILEGED));
    }
    default:
        return false;
    }
}

// Reads the property's field for whatever is no method, so it isn't meant for signals;
// add_members() skips those.
static constexpr const char *member_name(const cv_bus_vtable *element) {
    return element->type == _CV_BUS_VTABLE_METHOD ? element->x.method.member : element->x.property.member;
}

// Methods and properties have separate maps, as a method and a property of the same name in one
// interface get the same key.
static Hashmap *&members_like(cv_bus *bus, const cv_bus_vtable *element) {
    return element->type == _CV_BUS_VTABLE_METHOD ? bus->vtable_methods : bus->vtable_properties;
}

static int add_members(cv_bus *bus, BusNodeVtable *record) {
    // The first pass checks and counts the whole table before anything is stored. A bad element at
    // its end thus leaves both maps untouched and n_members at 0.
    size_t n = 0;
    for (const cv_bus_vtable *element : each_member(record->vtable)) {
        if (!member_is_valid(record->vtable, element))
            return -EINVAL;
        n += element->type != _CV_BUS_VTABLE_SIGNAL;
    }
    // The spare element avoids a request for zero bytes when a table holds signals only. The array
    // must not move later, since the maps keep pointers into it.
    record->members = TRY_NEW(allocate_zeroed<vtable_member>(n + 1));
    const MemberKeys keys(record->node->path, record->interface);
    for (const cv_bus_vtable *element : each_member(record->vtable)) {
        if (element->type == _CV_BUS_VTABLE_SIGNAL)
            continue;
        vtable_member &member = record->members[record->n_members];
        member = {
            .key = keys(member_name(element)),
            .interface = record->interface,
            .member = member_name(element),
            .parent = record,
            .last_iteration = 0,
            .vtable = element,
        };
        // Fails when the key is taken by another member, such as one of the same name in a second
        // table for this interface at this path.
        TRY(hashmap_ensure_put(&members_like(bus, element), nullptr, member.key, &member));
        // Counted only after it is in the map. When the put fails, remove_members() leaves the key
        // alone, which may belong to another record.
        record->n_members++;
    }
    return 0;
}

static void remove_members(cv_bus *bus, BusNodeVtable *record) {
    // Reads the type from the caller's table to choose the map, so that table has to stay in place
    // until its slot is released.
    for (size_t i = 0; i < record->n_members; i++)
        hashmap_remove(members_like(bus, record->members[i].vtable), record->members[i].key);
    free(record->members);
}

// Drops both maps at once. The members themselves belong to the arrays of their records and are
// freed with these.
void bus_forget_members(cv_bus *bus) {
    bus->vtable_methods = hashmap_free(bus->vtable_methods);
    bus->vtable_properties = hashmap_free(bus->vtable_properties);
}

static int add_object_vtable_internal(cv_bus *bus, cv_bus_slot **ret_slot, const char *path,
                                      const char *interface, const cv_bus_vtable *vtable, bool fallback,
                                      cv_bus_object_finder find, void *userdata) {
    BUS_ARGUMENT(bus);
    check_return(object_path_is_valid(path), -EINVAL);
    check_return(interface_name_is_valid(interface), -EINVAL);
    check_return(vtable, -EINVAL);
    check_return(vtable->type == _CV_BUS_VTABLE_START, -EINVAL);
    // Steps through the table depend on this number, so a size that matches no known layout is
    // refused before any element is read.
    check_return(vtable->x.start.element_size == VTABLE_ELEMENT_SIZE_221 ||
                     vtable->x.start.element_size >= VTABLE_ELEMENT_SIZE_242,
                 -EINVAL);
    // The dispatcher answers these interfaces itself.
    check_return(
        !streq_any(interface, PROPERTIES, INTROSPECTABLE, "org.freedesktop.DBus.Peer", OBJECT_MANAGER),
        -EINVAL);
    BUS_ORIGIN(bus);

    BusNode *node = bus_node_allocate(bus, path);
    if (!node)
        return -ENOMEM;
    // Covers the returns up to the creation of the slot: a node made only for this call goes away
    // again, one in use stays.
    OnExit collect([&] { bus_node_gc(bus, node); });
    BusNodeVtable *same_interface = nullptr;
    for (BusNodeVtable *other : each_in_list<&BusNodeVtable::vtables>(node->vtables)) {
        // The tables of a node are either all fallbacks or all for the exact path, so comparing
        // any of them is enough.
        if (other->is_fallback != fallback)
            return -EPROTOTYPE;
        if (streq(other->interface, interface)) {
            // The same table twice for one interface is an error, but a different one may add
            // members to it.
            if (other->vtable == vtable)
                return -EEXIST;
            same_interface = other;
        }
    }
    // Copied before the slot exists, so that between the slot's creation and its complete record
    // nothing can fail.
    OwnedString interface_copy = TRY_NEW(copy_text(interface));
    cv_bus_slot *slot = bus_slot_allocate(bus, !ret_slot, BUS_NODE_VTABLE, sizeof(BusNodeVtable), userdata);
    if (!slot)
        return -ENOMEM;
    OwnedSlot owner(slot);
    collect.dismiss(); // the slot's release does it from here on

    // The record has to be complete and in the node's list before add_members() runs. If that
    // fails, `owner` releases the slot, and bus_release_node_vtable() then frees the interface,
    // unlinks the record and follows its node.
    BusNodeVtable &record = slot->node_vtable;
    record.node = node;
    record.is_fallback = fallback;
    record.vtable = vtable;
    record.find = find;
    record.interface = interface_copy.release();
    // Tables of one interface stay next to each other.
    list_insert_after<&BusNodeVtable::vtables>(node->vtables, same_interface, &record);
    // Raised before the members are added; on failure the release raises it once more, so a
    // running lookup notices either way.
    ++bus->nodes_changes;
    TRY(add_members(bus, &record));
    (void) owner.release();
    if (ret_slot)
        *ret_slot = slot;
    return 0;
}

// The members go first, as they point to the interface string and their keys lead to this record.
// The node goes last, because it holds the list from which the record is removed.
void bus_release_node_vtable(cv_bus_slot *slot) {
    BusNodeVtable &record = slot->node_vtable;
    remove_members(slot->bus, &record);
    free(record.interface);
    list_remove<&BusNodeVtable::vtables>(record.node->vtables, &record);
    ++slot->bus->nodes_changes;
    bus_node_gc(slot->bus, record.node);
}

int cv_bus_add_object_vtable(cv_bus *bus, cv_bus_slot **ret_slot, const char *path, const char *interface,
                             const cv_bus_vtable *vtable, void *userdata) {
    return add_object_vtable_internal(bus, ret_slot, path, interface, vtable, false, nullptr, userdata);
}

int cv_bus_add_fallback_vtable(cv_bus *bus, cv_bus_slot **ret_slot, const char *prefix, const char *interface,
                               const cv_bus_vtable *vtable, cv_bus_object_finder find, void *userdata) {
    return add_object_vtable_internal(bus, ret_slot, prefix, interface, vtable, true, find, userdata);
}

// The other kinds are records in a list of their node: fill() sets what is particular to them.
template <auto record, auto links, auto head>
static int add_to_node(cv_bus *bus, cv_bus_slot **ret_slot, const char *path, BusSlotType type,
                       void *userdata, auto fill) {
    BUS_ARGUMENT(bus);
    check_return(object_path_is_valid(path), -EINVAL);
    BUS_ORIGIN(bus);
    BusNode *node = bus_node_allocate(bus, path);
    if (!node)
        return -ENOMEM;
    constexpr size_t size = sizeof(static_cast<cv_bus_slot *>(nullptr)->*record);
    cv_bus_slot *slot = bus_slot_allocate(bus, !ret_slot, type, size, userdata);
    if (!slot) {
        // There is no slot yet whose release would do this.
        bus_node_gc(bus, node);
        return -ENOMEM;
    }
    auto &added = slot->*record;
    added.node = node;
    // Runs before the record enters the list, so that whoever walks the list finds it filled in.
    fill(added);
    list_prepend<links>(node->*head, &added);
    ++bus->nodes_changes;
    if (ret_slot)
        *ret_slot = slot;
    return 0;
}

template <auto record, auto links, auto head> static void remove_from_node(cv_bus_slot *slot) {
    auto &removed = slot->*record;
    list_remove<links>(removed.node->*head, &removed);
    ++slot->bus->nodes_changes;
    // Must be last: it may free the node whose list was just changed.
    bus_node_gc(slot->bus, removed.node);
}

static int bus_add_object(cv_bus *bus, cv_bus_slot **ret_slot, bool fallback, const char *path,
                          cv_bus_message_handler callback, void *userdata) {
    check_return(callback, -EINVAL);
    return add_to_node<&cv_bus_slot::node_callback, &BusNodeCallback::callbacks, &BusNode::callbacks>(
        bus, ret_slot, path, BUS_NODE_CALLBACK, userdata, [&](BusNodeCallback &added) {
            added.is_fallback = fallback;
            added.callback = callback;
        });
}
int cv_bus_add_object(cv_bus *bus, cv_bus_slot **ret_slot, const char *path, cv_bus_message_handler callback,
                      void *userdata) {
    return bus_add_object(bus, ret_slot, false, path, callback, userdata);
}
int cv_bus_add_fallback(cv_bus *bus, cv_bus_slot **ret_slot, const char *prefix,
                        cv_bus_message_handler callback, void *userdata) {
    return bus_add_object(bus, ret_slot, true, prefix, callback, userdata);
}
void bus_release_node_callback(cv_bus_slot *slot) {
    remove_from_node<&cv_bus_slot::node_callback, &BusNodeCallback::callbacks, &BusNode::callbacks>(slot);
}

int cv_bus_add_node_enumerator(cv_bus *bus, cv_bus_slot **ret_slot, const char *path,
                               cv_bus_node_enumerator callback, void *userdata) {
    check_return(callback, -EINVAL);
    return add_to_node<&cv_bus_slot::node_enumerator, &BusNodeEnumerator::enumerators, &BusNode::enumerators>(
        bus, ret_slot, path, BUS_NODE_ENUMERATOR, userdata,
        [&](BusNodeEnumerator &added) { added.callback = callback; });
}
void bus_release_node_enumerator(cv_bus_slot *slot) {
    remove_from_node<&cv_bus_slot::node_enumerator, &BusNodeEnumerator::enumerators, &BusNode::enumerators>(
        slot);
}

int cv_bus_add_object_manager(cv_bus *bus, cv_bus_slot **ret_slot, const char *path) {
    // There is nothing to fill in: that the node's list isn't empty is what makes it a manager.
    return add_to_node<&cv_bus_slot::node_object_manager, &BusNodeObjectManager::object_managers,
                       &BusNode::object_managers>(bus, ret_slot, path, BUS_NODE_OBJECT_MANAGER, nullptr,
                                                  [](BusNodeObjectManager &) {});
}
void bus_release_node_object_manager(cv_bus_slot *slot) {
    remove_from_node<&cv_bus_slot::node_object_manager, &BusNodeObjectManager::object_managers,
                     &BusNode::object_managers>(slot);
}

// ---- Objects behind tables ----

int node_vtable_get_userdata(cv_bus *bus, const char *path, BusNodeVtable *table, void **ret_userdata,
                             cv_bus_error *error) {
    // Finds the object behind a table: 1 with its userdata, 0 if this path has none, or a negative
    // error. Without a finder the object exists at each path that the table serves. The finder may
    // change the tree, so after this call `table` must not be used until a watch has been
    // compared.
    cv_bus_slot *slot = slot_of<&cv_bus_slot::node_vtable>(table);
    void *userdata = slot->userdata;
    if (table->find) {
        const BusCurrentSlot current(bus, slot, userdata);
        // A finder that returns 1 and leaves this alone gets the userdata of the registration.
        void *found = userdata;
        const int r = TRY(table->find(bus, path, table->interface, userdata, &found, error));
        // An error that the finder has set counts even if it returned 0 or more.
        if (cv_bus_error_is_set(error))
            return -cv_bus_error_get_errno(error);
        if (r == 0)
            return 0;
        userdata = found;
    }
    if (ret_userdata)
        *ret_userdata = userdata;
    return 1;
}

void *bus_vtable_field(const cv_bus_vtable *element, size_t offset, void *userdata) {
    // With the flag, or without an object to start from, the offset itself becomes the pointer.
    // Otherwise it counts in bytes: offset 16 in an object at 0x1000 gives 0x1010.
    if (!userdata || (element->flags & CV_BUS_VTABLE_ABSOLUTE_OFFSET))
        return reinterpret_cast<void *>(offset);
    return static_cast<char *>(userdata) + offset;
}

int bus_node_exists(cv_bus *bus, BusNode *node, const char *path, bool require_fallback) {
    // Enumerators and managers speak for their own path only, so they don't prove that an object
    // below it exists.
    if (!require_fallback && (node->enumerators || node->object_managers))
        return true;
    for (BusNodeCallback *callback : each_in_list<&BusNodeCallback::callbacks>(node->callbacks))
        if (callback->is_fallback || !require_fallback)
            return true;
    const ObjectTreeWatch watch(bus);
    for (BusNodeVtable *table = node->vtables; table; table = table->vtables.next) {
        if (require_fallback && !table->is_fallback)
            continue;
        BusError error;
        const int r = node_vtable_get_userdata(bus, path, table, nullptr, &error);
        // Both an object found and an error end the search, before the watch is looked at; the
        // caller compares its own.
        if (r != 0)
            return r;
        // Compared before the loop goes on to the table's link, as the finder may have removed the
        // table.
        if (watch.changed())
            return 0;
    }
    return 0;
}

int bus_check_access(cv_bus_message *m, vtable_member *member, cv_bus_error *error) {
    // Allows the call with 0 or fails with an error. The capability sits in 16 bits of the flags,
    // from bit 40 up, as its number plus one, so that 0 can mean that none is given.
    constexpr uint64_t capability_field = 0xffff;
    if (m->bus->trusted || (member->vtable->flags & CV_BUS_VTABLE_UNPRIVILEGED))
        return 0;
    // The member's own value comes first, then the one at the start of its table, then
    // CAP_SYS_ADMIN. A field of 13 stands for capability 12, CAP_NET_ADMIN.
    uint64_t capability = member->vtable->flags >> 40 & capability_field;
    if (capability == 0)
        capability = member->parent->vtable->flags >> 40 & capability_field;
    capability = capability ? capability - 1 : CAP_SYS_ADMIN;
    // A failed query is returned as it is and denies the call as well; only a result above 0 lets
    // it through.
    if (TRY(cv_bus_query_sender_privilege(m, static_cast<int>(capability))) > 0)
        return 0;
    return cv_bus_error_setf(error, BUS_ERROR_ACCESS_DENIED, "Access to %s.%s() not permitted.",
                             member->interface, member->member);
}

// ---- Calls ----

static int answered(int r) { return r < 0 ? r : 1; }

// Runs the callbacks of one node until one answers, fails or changes the tree. With
// require_fallback the node lies above the called path, and only fallback callbacks count.
static int run_node_callbacks(cv_bus *bus, cv_bus_message *m, BusNodeCallback *first, bool require_fallback,
                              const ObjectTreeWatch &watch, bool *found_object) {
    for (BusNodeCallback *callback = first; callback; callback = callback->callbacks.next) {
        if (require_fallback && !callback->is_fallback)
            continue;
        *found_object = true;
        // When a change of the tree starts the lookup anew, callbacks that already ran for this
        // message are skipped. They still count as an object found, which is why that is set
        // before.
        if (callback->last_iteration == bus->iteration_counter)
            continue;
        // Marked before the call, because afterwards the callback may no longer exist.
        callback->last_iteration = bus->iteration_counter;
        // An earlier callback may have read some of the message, and each one expects it from its
        // beginning.
        TRY(cv_bus_message_rewind(m, true));
        BusError error;
        int r = bus_call_handler(bus, slot_of<&cv_bus_slot::node_callback>(callback), callback->callback, m,
                                 &error);
        r = bus_maybe_reply_error(m, r, &error);
        if (r != 0 || watch.changed()) // the callback may be gone
            return r;
    }
    return 0;
}

static int run_method(cv_bus *bus, cv_bus_message *m, vtable_member *member, bool require_fallback,
                      const ObjectTreeWatch &watch, bool *found_object) {
    // The member was found by the path of its node, so this test is what keeps a table for the
    // exact path from serving paths below it.
    if (require_fallback && !member->parent->is_fallback)
        return 0;
    const cv_bus_vtable *element = member->vtable;
    const cv_bus_vtable::Method &method = element->x.method;
    // Marks the message before any handler or error reply deals with its contents.
    if (element->flags & CV_BUS_VTABLE_SENSITIVE)
        TRY(cv_bus_message_sensitive(m));
    BusError error;
    // Comes before the object is looked up, so a caller without the privilege doesn't set off the
    // finder.
    int r = bus_check_access(m, member, &error);
    if (r < 0)
        return bus_maybe_reply_error(m, r, &error);
    void *userdata;
    r = node_vtable_get_userdata(bus, m->path, member->parent, &userdata, &error);
    if (r <= 0)
        return bus_maybe_reply_error(m, r, &error);
    // Past this point `member` is read and written, which is allowed only while its table is still
    // registered.
    if (watch.changed())
        return 0;
    *found_object = true;
    // The method already ran in an earlier round of the same call, before the tree changed.
    if (member->last_iteration == bus->iteration_counter)
        return 0;
    member->last_iteration = bus->iteration_counter;

    TRY(cv_bus_message_rewind(m, true));
    const char *signature = cv_bus_message_get_signature(m, true);
    // The handler can rely on the signature: a call with "s" to a method declared with "u" gets an
    // error reply and never reaches it.
    if (!streq(signature, or_empty(method.signature)))
        return answered(cv_bus_reply_method_errorf(
            m, BUS_ERROR_INVALID_ARGS, "Invalid arguments '%s' to call %s.%s(), expecting '%s'.", signature,
            member->interface, member->member, or_empty(method.signature)));
    // A reply of another form can't even be sealed.
    m->enforced_reply_signature = or_empty(method.result);
    // Registration makes sure that such a method has neither arguments nor results, so the empty
    // reply fits.
    if (!method.handler)
        return answered(cv_bus_reply_method_return(m, nullptr));

    cv_bus_slot *slot = slot_of<&cv_bus_slot::node_vtable>(member->parent);
    void *object = bus_vtable_field(element, method.offset, userdata);
    {
        // In its own block, so that the slot counts as the current one just while the handler
        // runs. Afterwards `member` isn't used any more, since the handler may have removed its
        // table.
        const BusCurrentSlot current(bus, slot, object, method.handler);
        r = method.handler(m, object, &error);
    }
    return bus_maybe_reply_error(m, r, &error);
}

static int run_properties(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                          bool *found_object) {
    const bool is_get = streq(m->member, "Get");
    if (is_get || streq(m->member, "Set")) {
        const char *interface, *name;
        // Callbacks of this or a deeper node may have read the message before.
        TRY(cv_bus_message_rewind(m, true));
        if (cv_bus_message_read(m, "ss", &interface, &name) <= 0)
            return answered(cv_bus_reply_method_errorf(m, BUS_ERROR_INVALID_ARGS,
                                                       "Expected interface and member parameters"));
        // Properties are filed under the path of the node that registered them. For a call to
        // "/a/b" served by a fallback at "/a" that is "/a", not m->path.
        vtable_member *member = bus_find_member(bus->vtable_properties, node->path, interface, name);
        return member ? bus_property_get_set(bus, m, member, require_fallback, is_get, found_object) : 0;
    }
    if (streq(m->member, "GetAll")) {
        const char *interface;
        TRY(cv_bus_message_rewind(m, true));
        if (cv_bus_message_read(m, "s", &interface) <= 0)
            return answered(
                cv_bus_reply_method_errorf(m, BUS_ERROR_INVALID_ARGS, "Expected interface parameter"));
        // An empty interface name is turned into NULL, so that the callee tells it from a named
        // interface.
        return bus_property_get_all(bus, m, node, require_fallback, null_if_empty(interface), found_object);
    }
    return 0;
}

static int run_introspect(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                          bool *found_object) {
    BusError error;
    OwnedString xml;
    const int r =
        introspect_path(bus, m->path, node, require_fallback, false, found_object, Out(xml), &error);
    // 0 means that this node has nothing to say, and the lookup may go on to the next prefix.
    if (r <= 0)
        return bus_maybe_reply_error(m, r, &error);
    return answered(cv_bus_reply_method_return(m, "s", xml.get()));
}

static int run_standard_interface(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                                  bool *found_object) {
    if (streq(m->interface, PROPERTIES))
        return run_properties(bus, m, node, require_fallback, found_object);
    const bool introspect = streq(m->interface, INTROSPECTABLE) && streq(m->member, "Introspect");
    // Other members of these two interfaces aren't an error yet: returning 0 leaves the call to
    // the nodes further up, and at last to answer_unknown_member().
    if (!introspect && !(streq(m->interface, OBJECT_MANAGER) && streq(m->member, "GetManagedObjects")))
        return 0;
    if (!cv_bus_message_is_empty(m))
        return answered(cv_bus_reply_method_errorf(m, BUS_ERROR_INVALID_ARGS, "Expected no parameters"));
    return introspect ? run_introspect(bus, m, node, require_fallback, found_object)
                      : bus_get_managed_objects(bus, m, node, require_fallback, found_object);
}

static int object_find_and_run(cv_bus *bus, cv_bus_message *m, const char *path, bool require_fallback,
                               bool *found_object) {
    auto *node = hashmap_get<BusNode>(bus->nodes, path);
    if (!node)
        return 0;
    const ObjectTreeWatch watch(bus);
    // Callbacks come before the tables and also see messages without an interface, which the
    // tables can't serve.
    if (const int r = run_node_callbacks(bus, m, node->callbacks, require_fallback, watch, found_object))
        return r;
    // `node` may have been freed if the tree changed, and the code below needs it.
    if (watch.changed() || !m->interface || !m->member)
        return 0;
    // A method in a table takes precedence; the standard interfaces are tried only if there is
    // none.
    vtable_member *method = bus_find_member(bus->vtable_methods, path, m->interface, m->member);
    const int r = method ? run_method(bus, m, method, require_fallback, watch, found_object)
                         : run_standard_interface(bus, m, node, require_fallback, found_object);
    if (r != 0 || watch.changed())
        return r;
    // Nobody has claimed the object so far. Whether it exists still matters, since that decides
    // between an error reply for an unknown member and no reply from here.
    if (!*found_object) {
        const int exists = bus_node_exists(bus, node, m->path, require_fallback);
        if (exists < 0)
            return bus_maybe_reply_error(m, exists, nullptr);
        *found_object = exists > 0 && !watch.changed();
    }
    return 0;
}

// Writes the error reply for an object that exists but has no such member. For Get and Set it
// names the property that was asked for, since the member of the message would only repeat "Get"
// or "Set".
static int answer_unknown_member(cv_bus_message *m) {
    if (cv_bus_message_is_method_call(m, PROPERTIES, "Get") > 0 ||
        cv_bus_message_is_method_call(m, PROPERTIES, "Set") > 0) {
        const char *interface = nullptr, *property = nullptr;
        // A failure here is no reason to stay silent: what couldn't be read stays NULL and appears
        // as "(null)".
        if (cv_bus_message_rewind(m, true) >= 0)
            (void) cv_bus_message_read(m, "ss", &interface, &property);
        return cv_bus_reply_method_errorf(m, BUS_ERROR_UNKNOWN_PROPERTY,
                                          "Unknown interface %s or property %s.",
                                          interface ? interface : "(null)", property ? property : "(null)");
    }
    return cv_bus_reply_method_errorf(m, BUS_ERROR_UNKNOWN_METHOD, "Unknown method %s or interface %s.",
                                      m->member ? m->member : "(null)",
                                      m->interface ? m->interface : "(null)");
}

int bus_process_object(cv_bus *bus, cv_bus_message *m) {
    // In these cases 0 leaves the message unanswered. Without nodes there is nothing to look up,
    // so the walk over the prefixes is saved.
    if (bus->is_monitor || m->header->type != CV_BUS_MESSAGE_METHOD_CALL || hashmap_isempty(bus->nodes) ||
        (bus->bus_client && !m->destination)) // nobody answers a call to everybody
        return 0;
    // Lives outside the loop, so an object found in one round still counts after a change of the
    // tree.
    bool found_object = false, changed;
    do {
        // A new watch for each round; the old one would report the same change for good. A new
        // round doesn't repeat handlers, because last_iteration marks those that ran, and nothing
        // here raises the counter it is compared with.
        const ObjectTreeWatch watch(bus);
        const int r = each_lookup_level(
            m->path, bus->longest_node_path, watch, [&](const char *path, bool require_fallback) {
                return object_find_and_run(bus, m, path, require_fallback, &found_object);
            });
        // An answer or an error ends the call even if the handler changed the tree, so that there
        // is no second reply.
        if (r != 0)
            return r;
        changed = watch.changed(); // the handlers see the tree as it is now
    } while (changed);
    // Reached when a whole round passed without change or answer. With no object found, 0 leaves
    // the decision to the caller.
    return found_object ? answered(answer_unknown_member(m)) : 0;
}
