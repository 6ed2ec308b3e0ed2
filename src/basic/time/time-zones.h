#pragma once
// The time zones that the system knows by name.
#include "basic/text/string-vector.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

CV_API_BEGIN
// 0 when the name is a usable zone. Problems with its file are logged at the given level.
int verify_timezone(const char *name, int log_level);
int get_timezones(strv *ret);
int get_timezone(char **ret); // the local one
CV_API_END

// Works out a time in another zone. The C library knows one zone for the whole process, so a child of the
// given name does the work.
int time_in_zone(const char *child, const char *zone, int (*work)(void *argument, usec_t *ret),
                 void *argument, usec_t *ret);

inline bool timezone_is_valid(const char *name, int log_level) {
    return verify_timezone(name, log_level) >= 0;
}
