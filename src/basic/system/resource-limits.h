#pragma once
// Resource limits of this process and of what it starts.
#include "fundamental/api.h"

CV_API_BEGIN
// Programs that use select() need descriptors below 1024: lowers the soft limit to that. 1 when it was
// higher.
int rlimit_nofile_safe(void);
CV_API_END
