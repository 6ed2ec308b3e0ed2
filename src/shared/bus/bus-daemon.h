#pragma once
// What daemons on the bus have in common: they leave in good order when nobody needs them, and tell about
// their memory.
#include "libcorvane/cv-bus/cv-bus.h"
#include "libcorvane/cv-event/event-loop.h"

typedef bool (*bus_idle_check)(void *userdata);

CV_API_BEGIN
// Gives up the name, and ends the loop once the broker has confirmed that no more calls will come.
int bus_async_unregister_and_exit(cv_event *event, cv_bus *bus, const char *name);
// Runs the loop until the daemon has been idle for the given time; the loop's exit code.
int bus_event_loop_with_idle(cv_event *event, cv_bus *bus, const char *name, usec_t timeout,
                             bus_idle_check check_idle, void *userdata);

// Answers GetMallocInfo() calls to the name with the C library's statistics.
int bus_register_malloc_status(cv_bus *bus, const char *destination);
CV_API_END
