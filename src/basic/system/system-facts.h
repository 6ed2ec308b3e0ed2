#pragma once
// What this system has: memory, processors, tasks, and what the kernel can tell about pressure on them.
#include "fundamental/api.h"

CV_API_BEGIN
int is_pressure_supported(void);
CV_API_END
