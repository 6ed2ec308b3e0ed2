#pragma once
// Prints 128-bit identifiers: plain, as UUID, or the way programs write them in their sources.
#include "basic/identifier-type.h"
#include "fundamental/api.h"

enum Id128PrettyPrintMode : int {
    ID128_PRINT_ID128,
    ID128_PRINT_UUID,
    ID128_PRINT_PRETTY,
    _ID128_PRETTY_PRINT_MODE_MAX,
};

CV_API_BEGIN
int id128_pretty_print(cv_id128_t id, Id128PrettyPrintMode mode);
int id128_print_new(Id128PrettyPrintMode mode); // a random one
int id128_pretty_print_sample(const char *name, cv_id128_t id);
CV_API_END
