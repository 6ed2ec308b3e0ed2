#pragma once
// The objects that a program offers on the message bus, as one static tree: it is registered with one call,
// and described without any connection.
//
//     static constexpr BusObjectImplementation manager_object = {
//         .path = "/org/example/door1", .interface = "org.example.door1.Manager", .vtables = manager_tables};
#include "fundamental/api.h"
#include "libcorvane/cv-bus/cv-bus-vtable.h"

#include <stdio.h>

// For objects that come and go below a path: find says whether one exists, and what belongs to it.
struct BusObjectVtablePair {
    const cv_bus_vtable *vtable;
    cv_bus_object_finder object_find;
};

// Arrays end with an empty entry, and may be absent.
struct BusObjectImplementation {
    const char *path;
    const char *interface;
    const cv_bus_vtable *const *vtables = nullptr;
    const BusObjectVtablePair *fallback_vtables = nullptr;
    cv_bus_node_enumerator node_enumerator = nullptr;
    bool manager = false;
    const BusObjectImplementation *const *children = nullptr;
};

CV_API_BEGIN
// What was registered before a failure stays for as long as the connection.
int bus_add_implementation(cv_bus *bus, const BusObjectImplementation *impl, void *userdata);
// The description of an interface or object path, or a table of all for "list".
int bus_introspect_implementations(FILE *out, const char *pattern,
                                   const BusObjectImplementation *const *bus_objects);
CV_API_END
