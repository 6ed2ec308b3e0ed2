#pragma once
// The objects that a program offers on the message bus.
#include "fundamental/api.h"

#include <stdio.h>

struct BusObjectImplementation;

CV_API_BEGIN
// The description of an interface or object path, or a table of all for "list".
int bus_introspect_implementations(FILE *out, const char *pattern,
                                   const BusObjectImplementation *const *bus_objects);
CV_API_END
