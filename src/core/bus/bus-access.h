#pragma once
// Who may call what on the bus. A handler first asks the security policy of the kernel, reads and checks its
// arguments, and asks polkit right before it acts:
//     TRY(mac_selinux_access_check(message, "reload", error));
//     …
//     REQUIRE_ACCESS(bus_verify_reload_daemon_async(m, message, error));
#include "core/manager/manager.h"
#include "fundamental/result.h"

// Ends the handler unless polkit allows the call. When polkit has answered, the handler runs again with the
// same message.
#define REQUIRE_ACCESS(verification)                                                                         \
    if (TRY(verification) == 0)                                                                              \
    return 1

CV_API_BEGIN
// 0: allowed, or there is no policy to ask. Without a context the manager itself is what is accessed.
int mac_selinux_access_check_internal(cv_bus_message *message, const char *unit_path,
                                      const char *unit_context, const char *permission, const char *function,
                                      cv_bus_error *error);
// Sees every message first.
int mac_selinux_filter(cv_bus_message *message, void *manager, cv_bus_error *error);

// 1: allowed, 0: polkit was asked, negative: refused or failed.
int bus_verify_manage_units_async(Manager *m, cv_bus_message *call, cv_bus_error *error);
int bus_verify_manage_unit_files_async(Manager *m, cv_bus_message *call, cv_bus_error *error);
int bus_verify_reload_daemon_async(Manager *m, cv_bus_message *call, cv_bus_error *error);
int bus_verify_set_environment_async(Manager *m, cv_bus_message *call, cv_bus_error *error);
int bus_verify_bypass_dump_ratelimit_async(Manager *m, cv_bus_message *call, cv_bus_error *error);
CV_API_END

// For the calling handler, on the manager or on a unit.
inline int mac_selinux_access_check(cv_bus_message *message, const char *permission, cv_bus_error *error,
                                    const char *function = __builtin_FUNCTION()) {
    return mac_selinux_access_check_internal(message, nullptr, nullptr, permission, function, error);
}
inline int mac_selinux_unit_access_check(const Unit *u, cv_bus_message *message, const char *permission,
                                         cv_bus_error *error, const char *function = __builtin_FUNCTION()) {
    return mac_selinux_access_check_internal(message, u->fragment_path, u->access_selinux_context, permission,
                                             function, error);
}
