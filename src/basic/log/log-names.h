#pragma once
// The names of syslog levels and facilities, and the priority in angle brackets that begins a log line.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
// A name or a number. The value, or -EINVAL.
int log_level_from_string(const char *name);
int log_facility_unshifted_from_string(const char *name);

int log_level_to_string_alloc(int level, char **ret);
int log_facility_unshifted_to_string_alloc(int facility, char **ret);
bool log_level_is_valid(int level);
bool log_facility_unshifted_is_valid(int facility);

// Takes "<N>" off the front of *text. 1 when there was one, else 0 and nothing changes.
int syslog_parse_priority(const char **text, int *priority, bool with_facility);

bool log_namespace_name_valid(const char *name);
// Names of the fields of log records; protected ones begin with "_". Without a length (SIZE_MAX) NUL ends the
// name.
bool journal_field_valid(const char *name, size_t length, bool allow_protected);
CV_API_END
