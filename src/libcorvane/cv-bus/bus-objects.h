#pragma once
// The tree of objects that a connection publishes: one node for each path with a registration and for the
// paths above it. Fallback registrations serve everything below their path, too.
#include "basic/collections/linked-list.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/cv-bus-vtable.h"

struct BusNode;
struct Hashmap;
struct OrderedSet;
struct vtable_member;

struct BusNodeCallback {
    BusNode *node;
    bool is_fallback;
    unsigned last_iteration;
    cv_bus_message_handler callback;
    ListLinks<BusNodeCallback> callbacks;
};

struct BusNodeEnumerator {
    BusNode *node;
    cv_bus_node_enumerator callback;
    unsigned last_iteration;
    ListLinks<BusNodeEnumerator> enumerators;
};

struct BusNodeVtable {
    BusNode *node;
    bool is_fallback;
    unsigned last_iteration;
    char *interface;
    const cv_bus_vtable *vtable;
    cv_bus_object_finder find;
    vtable_member *members; // that can be found
    size_t n_members;
    ListLinks<BusNodeVtable> vtables;
};

struct BusNodeObjectManager {
    BusNode *node;
    ListLinks<BusNodeObjectManager> object_managers;
};

struct BusNode {
    char *path;
    BusNode *parent, *child;
    ListLinks<BusNode> siblings;
    BusNodeCallback *callbacks;
    BusNodeVtable *vtables;
    BusNodeEnumerator *enumerators;
    BusNodeObjectManager *object_managers;
};

// A method or a property, found by the path of its node, its interface and its name.
struct vtable_member {
    const void *key; // made from these three
    const char *interface, *member;
    BusNodeVtable *parent;
    unsigned last_iteration;
    const cv_bus_vtable *vtable;
};

CV_API_BEGIN
int bus_process_object(cv_bus *bus, cv_bus_message *m);
BusNode *bus_node_allocate(cv_bus *bus, const char *path);
void bus_node_gc(cv_bus *bus, BusNode *node);
const cv_bus_vtable *bus_vtable_next(const cv_bus_vtable *table, const cv_bus_vtable *element);
bool bus_vtable_has_names(const cv_bus_vtable *table);

// Below: shared by the files that serve properties, object managers and introspection.

int introspect_path(cv_bus *bus, const char *path, BusNode *node, bool require_fallback,
                    bool ignore_nodes_modified, bool *ret_found_object, char **ret, cv_bus_error *error);
int get_child_nodes(cv_bus *bus, const char *prefix, BusNode *node, bool recursive, OrderedSet **ret,
                    cv_bus_error *error);
CV_API_END

// Whether registrations came or went since the walk began: its records may be gone then.
class ObjectTreeWatch {
public:
    explicit ObjectTreeWatch(cv_bus *bus);
    bool changed() const;

private:
    cv_bus *bus_;
    uint64_t changes_;
};

// The elements of a table between its start and its end.
struct VtableRange {
    struct End {};
    struct Position {
        const cv_bus_vtable *table, *element;
        const cv_bus_vtable *operator*() const { return element; }
        Position &operator++() { return element = bus_vtable_next(table, element), *this; }
        bool operator!=(End) const { return element->type != _CV_BUS_VTABLE_END; }
    };
    const cv_bus_vtable *table;
    Position begin() const { return {table, bus_vtable_next(table, table)}; }
    End end() const { return {}; }
};
inline VtableRange each_member(const cv_bus_vtable *table) { return {table}; }

constexpr bool is_property(const cv_bus_vtable *element) {
    return element->type == _CV_BUS_VTABLE_PROPERTY || element->type == _CV_BUS_VTABLE_WRITABLE_PROPERTY;
}

// The object of a table at a path: 1 and its user data, 0: there is none.
int node_vtable_get_userdata(cv_bus *bus, const char *path, BusNodeVtable *table, void **ret_userdata,
                             cv_bus_error *error);
void *bus_vtable_field(const cv_bus_vtable *element, size_t offset, void *userdata);
int bus_check_access(cv_bus_message *m, vtable_member *member, cv_bus_error *error);
int bus_node_exists(cv_bus *bus, BusNode *node, const char *path, bool require_fallback);
vtable_member *bus_find_member(const Hashmap *members, const char *path, const char *interface,
                               const char *member);
void bus_forget_members(cv_bus *bus); // of all tables, which go next

// What the lookup of a call finds at one node. 0: nothing, look on.
int bus_property_get_set(cv_bus *bus, cv_bus_message *m, vtable_member *member, bool require_fallback,
                         bool is_get, bool *found_object);
int bus_property_get_all(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                         const char *interface, bool *found_object);
int bus_get_managed_objects(cv_bus *bus, cv_bus_message *m, BusNode *node, bool require_fallback,
                            bool *found_object);
int bus_append_all_properties(cv_bus *bus, cv_bus_message *reply, const char *path, BusNodeVtable *table,
                              void *userdata, cv_bus_error *error);

// Runs a step for a node's own path and then for each path above it, the longest first, until one gives a
// result. Above the node itself only fallbacks count.
template <typename Step>
int each_lookup_level(const char *path, size_t longest, const ObjectTreeWatch &watch, Step step) {
    if (const int r = step(path, false))
        return r;
    OwnedString prefix = TRY_NEW(copy_text(path));
    size_t length = strlen(path);
    while (length > 1 && !watch.changed()) {
        while (length > 0 && prefix[length - 1] != '/')
            --length;
        length = length > 1 ? length - 1 : 1;
        prefix[length] = 0;
        if (length <= longest)
            if (const int r = step(prefix.get(), true))
                return r;
    }
    return 0;
}
