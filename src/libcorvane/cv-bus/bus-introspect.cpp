#include "libcorvane/cv-bus/bus-introspect.h"

#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-signature.h"
#include "libcorvane/cv-bus/bus-slot.h"

#define DOCUMENT_TYPE                                                                                        \
    "<!DOCTYPE node PUBLIC \"-//freedesktop//DTD D-BUS Object Introspection 1.0//EN\"\n"                     \
    "\"https://www.freedesktop.org/standards/dbus/1.0/introspect.dtd\">\n"

int introspect_begin(BusIntrospect *i, bool trusted) {
    i->trusted = trusted;
    i->f = memstream_init(&i->m);
    if (!i->f)
        return -ENOMEM;
    fputs(DOCUMENT_TYPE "<node>\n", i->f);
    return 0;
}

void introspect_done(BusIntrospect *i) {
    free(i->interface_name);
    i->interface_name = nullptr;
    memstream_done(&i->m);
    i->f = nullptr;
}

// Closes the interface that is open, and opens the next one unless the name is NULL.
static int set_interface_name(BusIntrospect *i, const char *name) {
    if (streq(i->interface_name, name))
        return 0;
    if (i->interface_name)
        fputs(" </interface>\n", i->f);
    if (name)
        fprintf(i->f, " <interface name=\"%s\">\n", name);
    TRY(free_and_strdup(&i->interface_name, name));
    return 0;
}

int introspect_write_default_interfaces(BusIntrospect *i, bool object_manager) {
    fputs(" <interface name=\"org.freedesktop.DBus.Peer\">\n"
          "  <method name=\"Ping\"/>\n"
          "  <method name=\"GetMachineId\">\n"
          "   <arg type=\"s\" name=\"machine_uuid\" direction=\"out\"/>\n"
          "  </method>\n"
          " </interface>\n"
          " <interface name=\"org.freedesktop.DBus.Introspectable\">\n"
          "  <method name=\"Introspect\">\n"
          "   <arg name=\"xml_data\" type=\"s\" direction=\"out\"/>\n"
          "  </method>\n"
          " </interface>\n"
          " <interface name=\"org.freedesktop.DBus.Properties\">\n"
          "  <method name=\"Get\">\n"
          "   <arg name=\"interface_name\" direction=\"in\" type=\"s\"/>\n"
          "   <arg name=\"property_name\" direction=\"in\" type=\"s\"/>\n"
          "   <arg name=\"value\" direction=\"out\" type=\"v\"/>\n"
          "  </method>\n"
          "  <method name=\"GetAll\">\n"
          "   <arg name=\"interface_name\" direction=\"in\" type=\"s\"/>\n"
          "   <arg name=\"props\" direction=\"out\" type=\"a{sv}\"/>\n"
          "  </method>\n"
          "  <method name=\"Set\">\n"
          "   <arg name=\"interface_name\" direction=\"in\" type=\"s\"/>\n"
          "   <arg name=\"property_name\" direction=\"in\" type=\"s\"/>\n"
          "   <arg name=\"value\" direction=\"in\" type=\"v\"/>\n"
          "  </method>\n"
          "  <signal name=\"PropertiesChanged\">\n"
          "   <arg type=\"s\" name=\"interface_name\"/>\n"
          "   <arg type=\"a{sv}\" name=\"changed_properties\"/>\n"
          "   <arg type=\"as\" name=\"invalidated_properties\"/>\n"
          "  </signal>\n"
          " </interface>\n",
          i->f);
    if (object_manager)
        fputs(" <interface name=\"org.freedesktop.DBus.ObjectManager\">\n"
              "  <method name=\"GetManagedObjects\">\n"
              "   <arg type=\"a{oa{sa{sv}}}\" name=\"object_paths_interfaces_and_properties\" "
              "direction=\"out\"/>\n"
              "  </method>\n"
              "  <signal name=\"InterfacesAdded\">\n"
              "   <arg type=\"o\" name=\"object_path\"/>\n"
              "   <arg type=\"a{sa{sv}}\" name=\"interfaces_and_properties\"/>\n"
              "  </signal>\n"
              "  <signal name=\"InterfacesRemoved\">\n"
              "   <arg type=\"o\" name=\"object_path\"/>\n"
              "   <arg type=\"as\" name=\"interfaces\"/>\n"
              "  </signal>\n"
              " </interface>\n",
              i->f);
    return 0;
}

static void write_annotation(BusIntrospect *i, const char *name, const char *value) {
    fprintf(i->f, "   <annotation name=\"%s\" value=\"%s\"/>\n", name, value);
}

static void introspect_write_flags(BusIntrospect *i, const cv_bus_vtable *element) {
    const uint64_t flags = element->flags;
    if (flags & CV_BUS_VTABLE_DEPRECATED)
        write_annotation(i, "org.freedesktop.DBus.Deprecated", "true");
    if (element->type == _CV_BUS_VTABLE_METHOD && (flags & CV_BUS_VTABLE_METHOD_NO_REPLY))
        write_annotation(i, "org.freedesktop.DBus.Method.NoReply", "true");
    if (is_property(element)) {
        if (flags & CV_BUS_VTABLE_PROPERTY_EXPLICIT)
            write_annotation(i, "org.freedesktop.corvane1.Explicit", "true");
        if (!(flags & CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE))
            write_annotation(i, "org.freedesktop.DBus.Property.EmitsChangedSignal",
                             flags & CV_BUS_VTABLE_PROPERTY_CONST                ? "const"
                             : flags & CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION ? "invalidates"
                                                                                 : "false");
    }
    if (!i->trusted && !(flags & CV_BUS_VTABLE_UNPRIVILEGED) &&
        (element->type == _CV_BUS_VTABLE_METHOD || element->type == _CV_BUS_VTABLE_WRITABLE_PROPERTY))
        write_annotation(i, "org.freedesktop.corvane1.Privileged", "true");
}

// One element for each complete type; the names move on with them.
static void introspect_write_arguments(BusIntrospect *i, const char *signature, const char **names,
                                       const char *direction) {
    size_t length;
    for (const char *type = or_empty(signature); *type && signature_element_length(type, &length) >= 0;
         type += length) {
        fprintf(i->f, "   <arg type=\"%.*s\"", static_cast<int>(length), type);
        if (**names) {
            fprintf(i->f, " name=\"%s\"", *names);
            *names += strlen(*names) + 1;
        }
        if (direction)
            fprintf(i->f, " direction=\"%s\"", direction);
        fputs("/>\n", i->f);
    }
}

int introspect_write_interface(BusIntrospect *i, const char *interface_name, const cv_bus_vtable *table) {
    TRY(set_interface_name(i, interface_name));
    if (table->flags & CV_BUS_VTABLE_DEPRECATED)
        fputs("  <annotation name=\"org.freedesktop.DBus.Deprecated\" value=\"true\"/>\n", i->f);
    const bool named = bus_vtable_has_names(table);
    for (const cv_bus_vtable *element : each_member(table)) {
        if (element->flags & CV_BUS_VTABLE_HIDDEN)
            continue;
        if (element->type == _CV_BUS_VTABLE_METHOD) {
            const cv_bus_vtable::Method &method = element->x.method;
            const char *names = named ? or_empty(method.names) : "";
            fprintf(i->f, "  <method name=\"%s\">\n", method.member);
            introspect_write_arguments(i, method.signature, &names, "in");
            introspect_write_arguments(i, method.result, &names, "out");
            introspect_write_flags(i, element);
            fputs("  </method>\n", i->f);
        } else if (element->type == _CV_BUS_VTABLE_SIGNAL) {
            const char *names = named ? or_empty(element->x.signal.names) : "";
            fprintf(i->f, "  <signal name=\"%s\">\n", element->x.signal.member);
            introspect_write_arguments(i, element->x.signal.signature, &names, nullptr);
            introspect_write_flags(i, element);
            fputs("  </signal>\n", i->f);
        } else {
            fprintf(i->f, "  <property name=\"%s\" type=\"%s\" access=\"%s\">\n", element->x.property.member,
                    element->x.property.signature,
                    element->type == _CV_BUS_VTABLE_WRITABLE_PROPERTY ? "readwrite" : "read");
            introspect_write_flags(i, element);
            fputs("  </property>\n", i->f);
        }
    }
    return 0;
}

int introspect_write_child_nodes(BusIntrospect *i, OrderedSet *children, const char *prefix) {
    TRY(set_interface_name(i, nullptr));
    while (const OwnedString path = OwnedString(set_steal_first<char>(children))) {
        const char *name = object_path_startswith(path.get(), prefix);
        if (!is_empty(name))
            fprintf(i->f, " <node name=\"%s\"/>\n", name);
    }
    return 0;
}

int introspect_finish(BusIntrospect *i, char **ret) {
    TRY(set_interface_name(i, nullptr));
    fputs("</node>\n", i->f);
    return memstream_finalize(&i->m, ret, nullptr);
}

int introspect_path(cv_bus *bus, const char *path, BusNode *node, bool require_fallback,
                    bool ignore_nodes_modified, bool *ret_found_object, char **ret, cv_bus_error *error) {
    node = node ? node : hashmap_get<BusNode>(bus->nodes, path);
    if (!node)
        return -ENOENT;
    const ObjectTreeWatch watch(bus);
    auto start_over = [&] { return watch.changed() && !ignore_nodes_modified; };
    OwnedOrderedSet children;
    TRY(get_child_nodes(bus, path, node, false, InOut(children), error));
    if (start_over())
        return 0;

    BusIntrospect i;
    const OnExit done([&] { introspect_done(&i); });
    TRY(introspect_begin(&i, bus->trusted));
    TRY(introspect_write_default_interfaces(&i, !require_fallback && node->object_managers));
    bool exists = false;
    for (const char *child : values<const char>(children)) // a node above the path has others, too
        exists |= !!object_path_startswith(child, path);
    for (BusNodeVtable *table = node->vtables; table; table = table->vtables.next) {
        if (require_fallback && !table->is_fallback)
            continue;
        const int r = TRY(node_vtable_get_userdata(bus, path, table, nullptr, error));
        if (start_over())
            return 0;
        if (r == 0)
            continue;
        exists = true;
        if (!(table->vtable->flags & CV_BUS_VTABLE_HIDDEN))
            TRY(introspect_write_interface(&i, table->interface, table->vtable));
    }
    if (!exists) {
        const int r = bus_node_exists(bus, node, path, require_fallback);
        if (r <= 0 || start_over())
            return r < 0 ? r : 0;
    }
    if (ret_found_object)
        *ret_found_object = true;
    TRY(introspect_write_child_nodes(&i, children.get(), path));
    TRY(introspect_finish(&i, ret));
    return 1;
}
