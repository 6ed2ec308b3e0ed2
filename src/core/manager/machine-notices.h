#pragma once
// What other parts of the machine learn when units start and stop: the audit log and the boot splash.
#include "core/manager/manager.h"

CV_API_BEGIN
void manager_send_unit_audit(Manager *m, Unit *u, int type, bool success);
void manager_send_unit_plymouth(Manager *m, Unit *u);
CV_API_END
