#pragma once
// Prints the properties of a bus object as lines of name, "=" and value. Names tell what numbers mean: a
// time, a mode, a limit that isn't set.
#include "basic/collections/hash-containers.h"
#include "fundamental/flags.h"
#include "libcorvane/cv-bus/cv-bus.h"

enum BusPrintPropertyFlags : unsigned {
    BUS_PRINT_PROPERTY_ONLY_VALUE = 1u << 0,
    BUS_PRINT_PROPERTY_SHOW_EMPTY = 1u << 1,
};
CV_FLAGS(BusPrintPropertyFlags);

// 1: printed, or not wanted; 0: the usual way will do, and nothing has been read yet.
typedef int (*bus_message_print_t)(const char *name, const char *expected_value, cv_bus_message *m,
                                   BusPrintPropertyFlags flags);

CV_API_BEGIN
// Nothing is printed unless the value is the expected one, where there is such.
int bus_print_property_value(const char *name, const char *expected_value, BusPrintPropertyFlags flags,
                             const char *value);
int bus_print_property_valuef(const char *name, const char *expected_value, BusPrintPropertyFlags flags,
                              const char *format, ...) __attribute__((format(printf, 4, 5)));

// The filter holds names, and NAME=VALUE for properties that are wanted only with that value. All names that
// the object has are added to the set, where one is given.
int bus_message_print_all_properties(cv_bus_message *m, bus_message_print_t func, char **filter,
                                     BusPrintPropertyFlags flags, Set **found_properties);
int bus_print_all_properties(cv_bus *bus, const char *destination, const char *path, bus_message_print_t func,
                             char **filter, BusPrintPropertyFlags flags, Set **found_properties);
CV_API_END
