#pragma once
// The state of the system as a whole, and the report that it has started.
#include "core/manager/manager.h"

CV_API_BEGIN
ManagerState manager_state(Manager *m);
ManagerTimestamp manager_timestamp_initrd_mangle(ManagerTimestamp s);
void manager_check_finished(Manager *m);
void manager_notify_finished(Manager *m);
double manager_get_progress(Manager *m);
int manager_update_failed_units(Manager *m, Unit *u, bool failed);
void manager_reset_failed(Manager *m);
bool manager_unit_inactive_or_pending(Manager *m, const char *name);
CV_API_END
