#pragma once
// Writes the XML that describes an object: its interfaces and the objects below it.
#include "basic/text/text-stream.h"
#include "libcorvane/cv-bus/cv-bus-vtable.h"

struct OrderedSet;

struct BusIntrospect {
    MemStream m;
    FILE *f = nullptr;
    char *interface_name = nullptr; // whose element is open
    bool trusted = false;           // without the notes on who may call what
};

CV_API_BEGIN
int introspect_begin(BusIntrospect *i, bool trusted);
int introspect_write_default_interfaces(BusIntrospect *i, bool object_manager);
int introspect_write_interface(BusIntrospect *i, const char *interface_name, const cv_bus_vtable *table);
int introspect_write_child_nodes(BusIntrospect *i, OrderedSet *children, const char *prefix);
int introspect_finish(BusIntrospect *i, char **ret);
void introspect_done(BusIntrospect *i);
CV_API_END
