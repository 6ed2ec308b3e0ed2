#pragma once
// The kernel's helper tells of groups that became empty, where control groups have the older layout.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_cgroups_agent(Manager *m);
int manager_dispatch_cgroups_agent_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
CV_API_END
