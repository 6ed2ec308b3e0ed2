#pragma once
// Bus properties that are fields of a record; the field's type says how the bus sees it:
//     BUS_FIELD(Socket, "Backlog", backlog, CV_BUS_VTABLE_PROPERTY_CONST),
//     BUS_NAME(Socket, "Result", result, socket_result_to_string, CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE),
#include "fundamental/result.h"
#include "libcorvane/cv-bus/cv-bus-vtable.h"
#include "shared/bus/property-values.h"
#include "shared/collections/bit-sets.h"

#include <stddef.h>
#include <type_traits>

template <typename Field> consteval const char *bus_signature_of() {
    if constexpr (std::is_same_v<Field, bool>)
        return "b";
    else if constexpr (std::is_same_v<Field, int>)
        return "i";
    else if constexpr (std::is_same_v<Field, unsigned>)
        return "u";
    else if constexpr (std::is_same_v<Field, int64_t>)
        return "x";
    else if constexpr (std::is_same_v<Field, uint64_t>)
        return "t";
    else if constexpr (std::is_same_v<Field, char *>)
        return "s";
    else {
        static_assert(std::is_same_v<Field, char **>, "the bus has no such type");
        return "as";
    }
}

// A getter made of a function that appends what it finds in the record: bus_getter<append_ports>
template <typename Record>
int bus_append_of(int (*append)(Record *, cv_bus_message *), void *record, cv_bus_message *reply) {
    return append(static_cast<Record *>(record), reply);
}
template <auto append>
int bus_getter(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply, void *record,
               cv_bus_error *) {
    return bus_append_of(append, record, reply);
}

template <typename Field>
consteval cv_bus_vtable bus_field_property(const char *name, size_t offset, uint64_t flags) {
    return bus_property(name, bus_signature_of<Field>(),
                        std::is_same_v<Field, bool> ? bus_property_get_bool : nullptr, offset, flags);
}
#define BUS_FIELD(Type, name, field, flags)                                                                  \
    bus_field_property<decltype(static_cast<Type *>(nullptr)->field)>(name, offsetof(Type, field), flags)

// A value of an enumeration, which clients see by its name.
template <typename Value, const char *(*to_string)(Value)>
int bus_append_name(const Value *value, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", to_string(*value));
}
#define BUS_NAME(Type, name, field, to_string, flags)                                                        \
    bus_property(name, "s",                                                                                  \
                 bus_getter<bus_append_name<decltype(static_cast<Type *>(nullptr)->field), to_string>>,      \
                 offsetof(Type, field), flags)

// A set of processors or memory nodes, as bytes.
inline int bus_append_bits(const CPUSet *set, cv_bus_message *reply) {
    return cv_bus_message_append_array(reply, 'y', set->set, set->allocated);
}

// What clients of a unit see of a field, once and later.
constexpr uint64_t BUS_CONST = CV_BUS_VTABLE_PROPERTY_CONST,
                   BUS_CHANGES = CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE,
                   BUS_INVALIDATES = CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION;

// The process at hand; 0: none.
#define BUS_PID(Type, name, field) bus_property(name, "u", nullptr, offsetof(Type, field.pid), BUS_CHANGES)
