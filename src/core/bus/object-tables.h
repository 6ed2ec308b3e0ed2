#pragma once
// The interfaces that the manager, its units and jobs offer on the bus, as tables of their members. The
// object that a table's offsets lead into stands beside it.
#include "libcorvane/cv-bus/cv-bus-vtable.h"

CV_API_BEGIN
extern const cv_bus_vtable bus_manager_vtable[], bus_manager_log_control_vtable[]; // Manager
extern const cv_bus_vtable bus_job_vtable[];                                       // Job
extern const cv_bus_vtable bus_unit_vtable[], bus_unit_cgroup_vtable[];            // Unit

// The record of the unit's own type.
extern const cv_bus_vtable bus_automount_vtable[], bus_device_vtable[], bus_mount_vtable[], bus_path_vtable[],
    bus_scope_vtable[], bus_service_vtable[], bus_slice_vtable[], bus_socket_vtable[], bus_swap_vtable[],
    bus_target_vtable[], bus_timer_vtable[];

extern const cv_bus_vtable bus_cgroup_vtable[]; // CGroupContext
extern const cv_bus_vtable bus_exec_vtable[];   // ExecContext
extern const cv_bus_vtable bus_kill_vtable[];   // KillContext
CV_API_END
