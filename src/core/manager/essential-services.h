#pragma once
// Whether the services that the manager itself uses are there: the journal and the message bus.
#include "core/manager/manager.h"

CV_API_BEGIN
bool manager_journal_is_running(Manager *m);
// deserialized: as a reload read their states, before they are applied.
bool manager_dbus_is_running(Manager *m, bool deserialized);
LogTarget manager_get_executor_log_target(Manager *m);
void manager_send_reloading(Manager *m); // to the manager's own supervisor
CV_API_END
