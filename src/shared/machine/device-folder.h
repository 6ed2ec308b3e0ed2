#pragma once
// What every /dev has besides device nodes, and the nodes that stand in for what a service may not see.
// What can't be made, or exists already, is only logged. Owners that aren't valid are left as they come.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
int dev_setup(const char *prefix, uid_t uid, gid_t gid);
int make_inaccessible_nodes(const char *directory, uid_t uid, gid_t gid); // NULL: those of the system
CV_API_END
