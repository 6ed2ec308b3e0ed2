/*
 * Walks a static tree of object descriptions, either to register it on a connection or to print
 * it. Both ways recurse through the children and rely on the empty entry that ends an array.
 * Printing first looks for the wanted node by path or interface, then writes its interfaces and
 * the names of its child nodes into one document, which goes out when it is complete.
 */
#include "shared/bus/object-trees.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-bus/bus-introspect.h"
#include "libcorvane/cv-bus/bus-names.h"

// for (const cv_bus_vtable *table : each_entry(impl->vtables))
template <typename Entry> struct EntryRange {
    // The end is a condition on the current entry instead of a position, because the length of an
    // array is not known beforehand. An empty type is enough to select the comparison.
    struct End {};
    struct Position {
        Entry const *at;
        Entry const &operator*() const { return *at; }
        Position &operator++() { return ++at, *this; }
        // The pointer is tested before the entry behind it, so an absent array gives a loop
        // without any rounds.
        bool operator!=(End) const { return at && exists(*at); }
        // Arrays of pointers end with a null pointer, arrays of pairs with a pair whose vtable is
        // null. Overloading picks the test that fits the entry.
        static bool exists(const void *entry) { return entry; }
        static bool exists(const BusObjectVtablePair &entry) { return entry.vtable; }
    };
    Entry const *first;
    Position begin() const { return {first}; }
    End end() const { return {}; }
};
template <typename Entry> static EntryRange<Entry> each_entry(Entry const *first) { return {first}; }

// ---- Registering ----

static int log_table_failure(int r, const BusObjectImplementation *impl) {
    return log_error_errno(r, "Failed to register bus path %s with interface %s: %m", impl->path,
                           impl->interface);
}

// Registers a node before its children and hands the same userdata to all of them, so every
// handler in the tree has to expect the same type behind it. The first failure ends the walk.
int bus_add_implementation(cv_bus *bus, const BusObjectImplementation *impl, void *userdata) {
    check(bus);
    check(impl);
    log_debug("Registering bus object implementation for path=%s iface=%s", impl->path, impl->interface);
    int r;
    for (const cv_bus_vtable *table : each_entry(impl->vtables)) {
        r = cv_bus_add_object_vtable(bus, nullptr, impl->path, impl->interface, table, userdata);
        if (r < 0)
            return log_table_failure(r, impl);
    }
    for (const BusObjectVtablePair &pair : each_entry(impl->fallback_vtables)) {
        r = cv_bus_add_fallback_vtable(bus, nullptr, impl->path, impl->interface, pair.vtable,
                                       pair.object_find, userdata);
        if (r < 0)
            return log_table_failure(r, impl);
    }
    if (impl->node_enumerator) {
        r = cv_bus_add_node_enumerator(bus, nullptr, impl->path, impl->node_enumerator, userdata);
        if (r < 0)
            return log_error_errno(r, "Failed to add node enumerator for %s: %m", impl->path);
    }
    if (impl->manager) {
        r = cv_bus_add_object_manager(bus, nullptr, impl->path);
        if (r < 0)
            return log_error_errno(r, "Failed to add object manager for %s: %m", impl->path);
    }
    // The call for the child has logged its own failure, so the code is passed up without a second
    // message.
    for (const BusObjectImplementation *child : each_entry(impl->children))
        TRY(bus_add_implementation(bus, child, userdata));
    return 0;
}

// ---- Describing ----

static void list_implementations(FILE *out, const BusObjectImplementation *const *objects) {
    for (const BusObjectImplementation *impl : each_entry(objects)) {
        fprintf(out, "%s\t%s\n", impl->path, impl->interface);
        list_implementations(out, impl->children);
    }
}

static const BusObjectImplementation *find_implementation(const char *pattern,
                                                          const BusObjectImplementation *const *objects) {
    for (const BusObjectImplementation *impl : each_entry(objects)) {
        // A node is compared before its children, and the first match wins. Where a parent and its
        // child share a path, asking for that path gives the parent, while the child can still be
        // reached by its interface.
        if (streq(impl->path, pattern) || streq(impl->interface, pattern))
            return impl;
        if (const BusObjectImplementation *found = find_implementation(pattern, impl->children))
            return found;
    }
    return nullptr;
}

static int write_tables(BusIntrospect *i, const BusObjectImplementation *impl) {
    for (const cv_bus_vtable *table : each_entry(impl->vtables))
        TRY(introspect_write_interface(i, impl->interface, table));
    for (const BusObjectVtablePair &pair : each_entry(impl->fallback_vtables))
        TRY(introspect_write_interface(i, impl->interface, pair.vtable));
    return 0;
}

static int log_write_failure(int r) { return log_error_errno(r, "Failed to write introspection data: %m"); }

int bus_introspect_implementations(FILE *out, const char *pattern,
                                   const BusObjectImplementation *const *bus_objects) {
    check(out);
    check(pattern);
    if (streq(pattern, "list")) {
        list_implementations(out, bus_objects);
        return 0;
    }
    const bool is_interface = interface_name_is_valid(pattern);
    const BusObjectImplementation *impl = find_implementation(pattern, bus_objects);
    if (!impl)
        return log_error_errno(synthetic_errno(ENOENT), "%s %s not found",
                               is_interface ? "Interface" : "Object path", pattern);

    BusIntrospect i;
    const OnExit done([&] { introspect_done(&i); });
    int r = introspect_begin(&i, false);
    if (r >= 0)
        r = introspect_write_default_interfaces(&i, impl->manager);
    if (r < 0)
        return log_write_failure(r);

    // The objects below a path are described together with the one that lists them.
    const BusObjectImplementation *main =
        impl->fallback_vtables && is_interface ? find_implementation(impl->path, bus_objects) : impl;
    // An interface with fallback tables often shares its path with the node above it. Looking that
    // path up again gives the first node that has it, whose tables are then written before those
    // of the interface asked for. If the search ends at the same node, this step is left out, or
    // its tables would appear twice.
    if (main != impl && (r = write_tables(&i, main)) < 0)
        log_write_failure(r);
    if ((r = write_tables(&i, impl)) < 0)
        log_write_failure(r);

    // Several children may share one path, for example one per interface. The set keeps each path
    // once, so the document names each child node once.
    OwnedOrderedSet nodes;
    for (const BusObjectImplementation *child : each_entry(impl->children))
        if (set_put_strdup(InOut(nodes), child->path) < 0)
            return log_oom();
    OwnedString document;
    r = introspect_write_child_nodes(&i, nodes.get(), impl->path);
    if (r >= 0)
        r = introspect_finish(&i, Out(document));
    if (r < 0)
        return log_write_failure(r);
    // Nothing was printed up to here, so a failure on the way leaves no half document in the
    // output.
    fputs(document.get(), out);
    return 0;
}
