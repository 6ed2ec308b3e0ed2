#pragma once
// What the manager says over Varlink. That of the system answers questions about dynamic users, and tells the
// daemon that watches for memory pressure which control groups it may end. A user's manager tells it, too.
#include "core/manager/manager.h"

CV_API_BEGIN
// 1: it serves or is connected, 0: there is nothing to do here.
int manager_varlink_init(Manager *m);
void manager_varlink_done(Manager *m);
int manager_varlink_send_managed_oom_update(Unit *u);
CV_API_END
