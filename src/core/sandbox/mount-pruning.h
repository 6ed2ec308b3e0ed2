#pragma once
// Leaves out the mounts that nobody would notice.
#include "core/sandbox/mount-plan.h"
#include "fundamental/api.h"

CV_API_BEGIN
// Sorts as well. To be done again whenever a path turned out to be another one.
void drop_unused_mounts(MountList *ml, const char *root);
CV_API_END
