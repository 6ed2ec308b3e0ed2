#pragma once
// Time spans and points in time as people write them: "1h 30min", "yesterday", "2012-09-22 16:34:22 UTC".
// -EINVAL: bad syntax, -ERANGE: negative or too large.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

CV_API_BEGIN
// The default unit is that of a bare number.
int parse_time(const char *text, usec_t *ret, usec_t default_unit);
int parse_sec(const char *text, usec_t *ret);
int parse_sec_fix_0(const char *text, usec_t *ret);        // 0 means infinity
int parse_sec_def_infinity(const char *text, usec_t *ret); // an empty text does, too
int parse_nsec(const char *text, nsec_t *ret);
int parse_timestamp(const char *text, usec_t *ret); // on the realtime clock
CV_API_END
