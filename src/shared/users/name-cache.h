#pragma once
// The C library's cache of user and group names, which a daemon keeps.
#include "fundamental/api.h"

CV_API_BEGIN
// Makes it forget "passwd", "group" and the like. Returns the first failure after trying all; within 5 s.
int nscd_flush_cache(char **databases);
CV_API_END
