#pragma once
// The system clock at boot: the real-time clock device, the kernel's time zone, and the earliest time that is
// believed.
#include "fundamental/api.h"

#include <time.h>

enum EpochAdjustment {
    EPOCH_UNCHANGED,
    EPOCH_MOVED_FORWARD,
    EPOCH_MOVED_BACK,
};

CV_API_BEGIN
int clock_get_hwclock(struct tm *tm);
int clock_set_hwclock(const struct tm *tm);
// Whether the hardware clock keeps local time; NULL reads /etc/adjtime.
int clock_is_localtime(const char *adjtime_path);

// Tells the kernel the time zone of this moment.
int clock_set_timezone(int *ret_minutes);
// The kernel's first time zone moves its clock: this call uses that up without a move.
int clock_reset_timewarp(void);

// Sets a clock that can't be right to the time this system was made. 1 when it was set; the adjustment says
// what was tried also when that failed.
int clock_apply_epoch(EpochAdjustment *ret_adjustment);
CV_API_END
