#pragma once
// Reads the properties of a bus object into the fields of a record.
//
//     static constexpr BusPropertiesMap map[] = {{"ActiveState", "s", nullptr, offsetof(Unit, active_state)},
//     {}}; bus_map_all_properties(bus, destination, path, map, BUS_MAP_STRDUP, &error, nullptr, &unit)
//
// Without a function a field takes what the property holds: texts, vectors of texts, booleans as int, and
// numbers. An empty text becomes NULL.
#include "fundamental/flags.h"
#include "libcorvane/cv-bus/cv-bus.h"

enum BusMapFlags : unsigned {
    BUS_MAP_STRDUP = 1u << 0,          // the record owns its texts; otherwise they live as long as the reply
    BUS_MAP_BOOLEAN_AS_BOOL = 1u << 1, // not as int
};
CV_FLAGS(BusMapFlags);

typedef int (*bus_property_reader)(cv_bus *bus, const char *member, cv_bus_message *m, cv_bus_error *error,
                                   void *field);

struct BusPropertiesMap {
    const char *member;
    const char *signature; // without a function, values that need another field are refused
    bus_property_reader set;
    size_t offset;
};

CV_API_BEGIN
int bus_map_id128(cv_bus *bus, const char *member, cv_bus_message *m, cv_bus_error *error, void *field);
int bus_map_strv_sort(cv_bus *bus, const char *member, cv_bus_message *m, cv_bus_error *error, void *field);

int bus_message_map_all_properties(cv_bus_message *m, const BusPropertiesMap *map, BusMapFlags flags,
                                   cv_bus_error *error, void *userdata);
int bus_map_all_properties(cv_bus *bus, const char *destination, const char *path,
                           const BusPropertiesMap *map, BusMapFlags flags, cv_bus_error *error,
                           cv_bus_message **ret_reply, void *userdata);
CV_API_END
