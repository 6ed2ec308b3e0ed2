#pragma once
// Settings of units that arrive over the bus. Each type's setter gives 1 when it took the setting and 0 when
// the name isn't one of its own.
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"
#include "core/units/unit.h"

CV_API_BEGIN
#define UNIT_SETTER(type)                                                                                    \
    int bus_##type##_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,        \
                                  cv_bus_error *error)
UNIT_SETTER(service);
UNIT_SETTER(socket);
UNIT_SETTER(mount);
UNIT_SETTER(swap);
UNIT_SETTER(automount);
UNIT_SETTER(timer);
UNIT_SETTER(path);
UNIT_SETTER(scope);
UNIT_SETTER(slice);
#undef UNIT_SETTER

// After all settings of a request.
int bus_service_commit_properties(Unit *u);
int bus_socket_commit_properties(Unit *u);
int bus_mount_commit_properties(Unit *u);
int bus_swap_commit_properties(Unit *u);
int bus_scope_commit_properties(Unit *u);
int bus_slice_commit_properties(Unit *u);

int bus_cgroup_set_property(Unit *u, CGroupContext *c, const char *name, cv_bus_message *message,
                            unsigned flags, cv_bus_error *error);
int bus_exec_context_set_transient_property(Unit *u, ExecContext *c, const char *name,
                                            cv_bus_message *message, unsigned flags, cv_bus_error *error);
int bus_kill_context_set_transient_property(Unit *u, KillContext *c, const char *name,
                                            cv_bus_message *message, unsigned flags, cv_bus_error *error);

// The client that looks after a scope.
int bus_scope_track_controller(struct Scope *s);
int bus_scope_send_request_stop(struct Scope *s); // 1: it was asked, and the processes get no signal
CV_API_END
