#pragma once
// What the service manager handed to this process: sockets, and a watchdog's time.
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
int cv_watchdog_enabled(int unset_environment, uint64_t *ret_usec);
CV_API_END
