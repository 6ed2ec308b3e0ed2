#pragma once
// Two more ways in which processes reach the manager: the kernel's helper for groups that became empty, where
// control groups have the older layout, and starting commands that found out their user and group.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_cgroups_agent(Manager *m);
int manager_dispatch_cgroups_agent_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
int manager_setup_user_lookup_fd(Manager *m);
int manager_dispatch_user_lookup_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
CV_API_END
