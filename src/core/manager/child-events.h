#pragma once
// Tells units of the end of their processes, each unit once, and reaps the process only after that: until
// then nobody else gets its PID.
#include "core/manager/manager.h"

#include <signal.h>

CV_API_BEGIN
int manager_dispatch_sigchld(cv_event_source *source, void *manager);
// Children have used up their time, so that more may wait by now, such as orphans of somebody who forks
// without end. Processes that units watch go before those.
int manager_on_late_children(cv_event_source *source, void *manager);
void manager_invoke_sigchld_event(Manager *m, Unit *u, const siginfo_t *child);
void manager_unwatch_pidref(Manager *m, const PidRef *pid); // by all units
CV_API_END
