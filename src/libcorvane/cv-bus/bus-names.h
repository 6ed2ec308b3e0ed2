#pragma once
// Names on the bus: object paths, services, interfaces, members and message types, and the prefixes of them
// that match rules compare.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

constexpr size_t BUS_PATH_SIZE_MAX = 64 * 1024;
constexpr size_t BUS_NAME_SIZE_MAX = 255;

CV_API_BEGIN
// NULL is no valid name.
bool object_path_is_valid(const char *path);
bool object_path_is_well_formed(const char *path); // of any length
bool service_name_is_valid(const char *name);      // a unique name like ":1.7", too
bool interface_name_is_valid(const char *name);    // and errors
bool member_name_is_valid(const char *name);

// 1 or 0.
int cv_bus_object_path_is_valid(const char *path);
int cv_bus_service_name_is_valid(const char *name);
int cv_bus_interface_name_is_valid(const char *name);
int cv_bus_member_name_is_valid(const char *name);

// What follows the prefix and its "/" in a path at or below it, else NULL.
const char *object_path_startswith(const char *path, const char *prefix);

// Simple: the value is the pattern or lies below it. Complex: one of them lies below the other, whose end is
// marked by a separator.
bool path_simple_pattern(const char *pattern, const char *value);
bool path_complex_pattern(const char *pattern, const char *value);
bool namespace_simple_pattern(const char *pattern, const char *value);
bool namespace_complex_pattern(const char *pattern, const char *value);

const char *bus_message_type_to_string(uint8_t type);
int bus_message_type_from_string(const char *name, uint8_t *ret);

// A value as it stands in the address of a bus.
char *bus_address_escape(const char *value);
CV_API_END
