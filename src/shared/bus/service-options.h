#pragma once
// The command line that all bus services have: --help, --version and --bus-introspect=PATH.
#include "fundamental/api.h"

struct BusObjectImplementation;

CV_API_BEGIN
// 1: start the service, 0: all was said, negative: wrong usage. The manual page is one of section 8.
int service_parse_argv(const char *man_page, const char *summary,
                       const BusObjectImplementation *const *bus_objects, int argc, char *argv[]);
CV_API_END
