#pragma once
// Tables that describe one interface of an object: its methods, signals and properties.
//
//     static const cv_bus_vtable door_table[] = {
//         bus_vtable_start(),
//         bus_method("Open", "u", "b", open_door, CV_BUS_VTABLE_UNPRIVILEGED, 0, "angle\0done\0"),
//         bus_signal("Opened", "u"),
//         bus_property("Angle", "u", nullptr, offsetof(Door, angle), CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE),
//         bus_vtable_end(),
//     };
//
// A property without a getter is the field of the object at its offset.
#include "libcorvane/cv-bus/cv-bus.h"

enum : char {
    _CV_BUS_VTABLE_START = '<',
    _CV_BUS_VTABLE_END = '>',
    _CV_BUS_VTABLE_METHOD = 'M',
    _CV_BUS_VTABLE_SIGNAL = 'S',
    _CV_BUS_VTABLE_PROPERTY = 'P',
    _CV_BUS_VTABLE_WRITABLE_PROPERTY = 'W',
};

enum : uint64_t {
    CV_BUS_VTABLE_DEPRECATED = 1ULL << 0,
    CV_BUS_VTABLE_HIDDEN = 1ULL << 1,
    CV_BUS_VTABLE_UNPRIVILEGED = 1ULL << 2, // anybody may call or set it
    CV_BUS_VTABLE_METHOD_NO_REPLY = 1ULL << 3,
    CV_BUS_VTABLE_PROPERTY_CONST = 1ULL << 4,
    CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE = 1ULL << 5,       // signals carry the new value
    CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION = 1ULL << 6, // signals carry the name alone
    CV_BUS_VTABLE_PROPERTY_EXPLICIT = 1ULL << 7,           // read only when asked for by name
    CV_BUS_VTABLE_SENSITIVE = 1ULL << 8,
    CV_BUS_VTABLE_ABSOLUTE_OFFSET = 1ULL << 9,
};
// The capability that a caller needs; CAP_SYS_ADMIN where none is named.
constexpr uint64_t CV_BUS_VTABLE_CAPABILITY(unsigned capability) { return uint64_t(capability + 1) << 40; }

constexpr uint64_t BUS_VTABLE_HAS_NAMES = 1 << 0;
constexpr size_t VTABLE_ELEMENT_SIZE_221 = 48; // before there were names of parameters
constexpr size_t VTABLE_ELEMENT_SIZE_242 = 56;

CV_API_BEGIN
extern const unsigned cv_bus_object_vtable_format;
CV_API_END

// Programs are built against this layout.
struct cv_bus_vtable {
    struct Start {
        size_t element_size;
        uint64_t features;
        const unsigned *vtable_format_reference;
    };
    struct Method {
        const char *member, *signature, *result;
        cv_bus_message_handler handler;
        size_t offset; // added to the user data
        const char *names;
    };
    struct Signal {
        const char *member, *signature, *names;
    };
    struct Property {
        const char *member, *signature;
        cv_bus_property_getter get;
        cv_bus_property_setter set;
        size_t offset;
    };

    uint64_t type : 8;
    uint64_t flags : 56;
    union {
        Start start;
        Method method;
        Signal signal;
        Property property;
        size_t reserved[6];
    } x;
};
static_assert(sizeof(cv_bus_vtable) == VTABLE_ELEMENT_SIZE_242);

constexpr cv_bus_vtable bus_vtable_start(uint64_t flags = 0) {
    return {.type = _CV_BUS_VTABLE_START,
            .flags = flags,
            .x = {.start = {sizeof(cv_bus_vtable), BUS_VTABLE_HAS_NAMES, &cv_bus_object_vtable_format}}};
}
constexpr cv_bus_vtable bus_vtable_end() {
    return {.type = _CV_BUS_VTABLE_END, .flags = 0, .x = {.reserved = {}}};
}

// The names are those of the arguments and then of the results: "name\0size\0".
constexpr cv_bus_vtable bus_method(const char *member, const char *signature, const char *result,
                                   cv_bus_message_handler handler, uint64_t flags = 0, size_t offset = 0,
                                   const char *names = "") {
    return {.type = _CV_BUS_VTABLE_METHOD,
            .flags = flags,
            .x = {.method = {member, signature, result, handler, offset, names}}};
}
constexpr cv_bus_vtable bus_signal(const char *member, const char *signature, const char *names = "",
                                   uint64_t flags = 0) {
    return {.type = _CV_BUS_VTABLE_SIGNAL, .flags = flags, .x = {.signal = {member, signature, names}}};
}
constexpr cv_bus_vtable bus_property(const char *member, const char *signature,
                                     cv_bus_property_getter get = nullptr, size_t offset = 0,
                                     uint64_t flags = 0) {
    return {.type = _CV_BUS_VTABLE_PROPERTY,
            .flags = flags,
            .x = {.property = {member, signature, get, nullptr, offset}}};
}
constexpr cv_bus_vtable bus_writable_property(const char *member, const char *signature,
                                              cv_bus_property_getter get = nullptr,
                                              cv_bus_property_setter set = nullptr, size_t offset = 0,
                                              uint64_t flags = 0) {
    return {.type = _CV_BUS_VTABLE_WRITABLE_PROPERTY,
            .flags = flags,
            .x = {.property = {member, signature, get, set, offset}}};
}
