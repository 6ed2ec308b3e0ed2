#pragma once
// The device that resets the machine when process 1 doesn't ping it any more. A process has one.
// Times are microseconds; a timeout of 0 is no watchdog, infinity keeps what the hardware has.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <time.h>

CV_API_BEGIN
int watchdog_set_device(const char *path); // NULL finds one
const char *watchdog_get_device(void);
int watchdog_setup(usec_t timeout);
// An earlier warning, and who in the kernel handles it.
int watchdog_setup_pretimeout(usec_t timeout);
int watchdog_setup_pretimeout_governor(const char *governor);
// Pings when it is time to, and opens the device when it isn't open.
int watchdog_ping(void);
// How long the caller may sleep before the next ping.
usec_t watchdog_runtime_wait(void);
usec_t watchdog_get_last_ping(clockid_t clock); // infinity before the first
void watchdog_close(bool disarm);
CV_API_END
