#pragma once
// People and the kernel steer the manager by signals, too: to reload, to switch targets, to shut down, and to
// change what is logged.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_dispatch_signal_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
void manager_start_special(Manager *m, const char *name, JobMode mode);
CV_API_END
