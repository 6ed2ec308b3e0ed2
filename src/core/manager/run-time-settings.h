#pragma once
// Settings of the manager that signals, the bus or a kept state can override while it runs. The configured
// value stays stored beside the override and comes back with its end.
#include "core/manager/manager.h"

CV_API_BEGIN
// USEC_INFINITY as an override: none.
usec_t manager_get_watchdog(Manager *m, WatchdogType type);
void manager_set_watchdog(Manager *m, WatchdogType type, usec_t timeout);
void manager_override_watchdog(Manager *m, WatchdogType type, usec_t timeout);
int manager_set_watchdog_pretimeout_governor(Manager *m, const char *governor);
int manager_override_watchdog_pretimeout_governor(Manager *m, const char *governor);

// An invalid value as an override: none. The reason is for the log.
bool manager_get_show_status_on(Manager *m);
void manager_set_show_status(Manager *m, ShowStatus mode, const char *reason);
void manager_override_show_status(Manager *m, ShowStatus mode, const char *reason);

void manager_override_log_level(Manager *m, int level);
void manager_restore_original_log_level(Manager *m);
void manager_override_log_target(Manager *m, LogTarget target);
void manager_restore_original_log_target(Manager *m);

// The terminal on which each command is confirmed, NULL for no confirmation.
const char *manager_get_confirm_spawn(Manager *m);
int manager_disable_confirm_spawn(void);
void manager_set_first_boot(Manager *m, bool first_boot);
void disable_printk_ratelimit(void);
CV_API_END
