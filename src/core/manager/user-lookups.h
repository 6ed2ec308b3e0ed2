#pragma once
// Starting commands tell the manager which user and group they found out.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_user_lookup_fd(Manager *m);
int manager_dispatch_user_lookup_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
CV_API_END
