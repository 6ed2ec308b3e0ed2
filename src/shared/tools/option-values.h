#pragma once
// Values of common options. What can't be understood is reported and gives a negative result; 0 means that
// the answer was printed and the tool is done, as after "help".
#include "fundamental/api.h"
#include "shared/json/json-write.h"

CV_API_BEGIN
int parse_json_argument(const char *text, JsonFormatFlags *ret); // --json=
int parse_signal_argument(const char *text, int *ret);
// Without a value the option means yes. The result is the value.
int parse_boolean_argument(const char *option, const char *text, bool *ret);
// Replaces *path by the absolute path, or by NULL: for "", and for "/" where that means the usual place.
int parse_path_argument(const char *text, bool suppress_root, char **path);
CV_API_END
