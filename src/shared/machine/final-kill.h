#pragma once
// The end of all processes at shutdown.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

CV_API_BEGIN
// Signals every process of the system but process 1, the caller, the kernel's own and those that are marked
// to survive. Without waiting the result is how many were signalled, else how many of them are still there
// after the time-out.
int broadcast_signal(int signal, bool wait_for_exit, bool send_sighup, usec_t timeout);
CV_API_END
