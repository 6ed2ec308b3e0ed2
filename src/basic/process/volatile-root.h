#pragma once
// What of the system lives in memory only, as the kernel command line asks for.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

enum VolatileMode : int {
    VOLATILE_NO,
    VOLATILE_YES,
    VOLATILE_STATE,
    VOLATILE_OVERLAY,
    _VOLATILE_MODE_MAX,
    _VOLATILE_MODE_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(volatile_mode, VolatileMode);
int query_volatile_mode(VolatileMode *ret); // 1 when the command line says anything
CV_API_END
