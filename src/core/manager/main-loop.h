#pragma once
// Work that waits in the manager's queues is done between events, the most basic first.
#include "core/manager/manager.h"

CV_API_BEGIN
unsigned manager_dispatch_cleanup_queue(Manager *m); // how many units it freed
// For units that start and stop by themselves. 1: the unit may do it now, 0: it comes back later.
int manager_ratelimit_check_and_queue(Unit *u);
int manager_ratelimit_requeue(cv_event_source *source, usec_t usec, void *unit);
CV_API_END
