#pragma once
#include "basic/time/time-units.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/cv-bus.h"

// Handles one message, and waits for it as long as it takes.
inline int bus_process_next(cv_bus *bus) {
    for (;;) {
        const int r = cv_bus_process(bus, nullptr);
        if (r != 0)
            return r;
        TRY(cv_bus_wait(bus, USEC_INFINITY));
    }
}
