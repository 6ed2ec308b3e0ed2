#pragma once
// The manager's Varlink interfaces.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_varlink_send_managed_oom_update(Unit *u);
CV_API_END
