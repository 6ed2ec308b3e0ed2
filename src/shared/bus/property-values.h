#pragma once
// Getters and setters for properties that are plain fields of the published object.
#include "basic/collections/hash-containers.h"
#include "libcorvane/cv-bus/cv-bus.h"

#define CV_PROPERTY_GETTER(name)                                                                             \
    int name([[maybe_unused]] cv_bus *bus, [[maybe_unused]] const char *path,                                \
             [[maybe_unused]] const char *interface, [[maybe_unused]] const char *property,                  \
             cv_bus_message *reply, [[maybe_unused]] void *userdata, [[maybe_unused]] cv_bus_error *error)
#define CV_PROPERTY_SETTER(name)                                                                             \
    int name([[maybe_unused]] cv_bus *bus, [[maybe_unused]] const char *path,                                \
             [[maybe_unused]] const char *interface, [[maybe_unused]] const char *property,                  \
             cv_bus_message *value, [[maybe_unused]] void *userdata, [[maybe_unused]] cv_bus_error *error)

CV_API_BEGIN
CV_PROPERTY_GETTER(bus_property_get_bool); // bool
CV_PROPERTY_SETTER(bus_property_set_bool);
CV_PROPERTY_GETTER(bus_property_get_tristate);   // int, where a negative one is unset and reads as false
CV_PROPERTY_GETTER(bus_property_get_id128);      // cv_id128_t, whose null is an empty array
CV_PROPERTY_GETTER(bus_property_get_string_set); // Set *
// rlimit *, which is this process's own where it is NULL. "LimitNOFILESoft" is the soft one, "LimitNOFILE"
// the other.
CV_PROPERTY_GETTER(bus_property_get_rlimit);

int bus_message_append_string_set(cv_bus_message *m, const Set *set);
// Names and values in turns, as "a{ss}".
int bus_reply_pair_array(cv_bus_message *call, char **pairs);
CV_API_END
