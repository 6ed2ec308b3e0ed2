#pragma once
// A mount point of the file system, as the unit file wants it and as the kernel reports it.
#include "basic/process/process-reference.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"
#include "core/units/unit.h"

enum MountExecCommand : int {
    MOUNT_EXEC_MOUNT,
    MOUNT_EXEC_UNMOUNT,
    MOUNT_EXEC_REMOUNT,
    _MOUNT_EXEC_COMMAND_MAX,
    _MOUNT_EXEC_COMMAND_INVALID = -EINVAL,
};
enum MountResult : int {
    MOUNT_SUCCESS,
    MOUNT_FAILURE_RESOURCES,
    MOUNT_FAILURE_TIMEOUT,
    MOUNT_FAILURE_EXIT_CODE,
    MOUNT_FAILURE_SIGNAL,
    MOUNT_FAILURE_CORE_DUMP,
    MOUNT_FAILURE_START_LIMIT_HIT,
    MOUNT_FAILURE_PROTOCOL,
    _MOUNT_RESULT_MAX,
    _MOUNT_RESULT_INVALID = -EINVAL,
};

// What one reading of the kernel's mount table found.
enum MountProcFlags : unsigned {
    MOUNT_PROC_IS_MOUNTED = 1u << 0,
    MOUNT_PROC_JUST_MOUNTED = 1u << 1,
    MOUNT_PROC_JUST_CHANGED = 1u << 2,
};
CV_FLAGS(MountProcFlags);

struct MountParameters {
    char *what, *options, *fstype;
};

struct Mount {
    static constexpr UnitType unit_type = UNIT_MOUNT;
    Unit meta;

    char *where;
    MountParameters parameters_proc_self_mountinfo, parameters_fragment;
    bool from_proc_self_mountinfo, from_fragment;
    bool invalidated_state; // the mount table must be read again before the next stop
    MountProcFlags proc_flags;
    bool sloppy_options, lazy_unmount, force_unmount, read_write_only;

    MountResult result, reload_result, clean_result;
    mode_t directory_mode;
    usec_t timeout_usec;

    ExecCommand exec_command[_MOUNT_EXEC_COMMAND_MAX];
    ExecContext exec_context;
    KillContext kill_context;
    CGroupContext cgroup_context;
    ExecRuntime *exec_runtime;

    MountState state, deserialized_state;
    ExecCommand *control_command; // an item of exec_command
    MountExecCommand control_command_id;
    PidRef control_pid;
    cv_event_source *timer_event_source;
    unsigned n_retry_umount;
};

CV_API_BEGIN
// Texts for the bus, always valid UTF-8.
char *mount_get_what_escaped(const Mount *m);
char *mount_get_options_escaped(const Mount *m);
const char *mount_get_fstype(const Mount *m);
// Somebody else unmounted the path: the table is read again before the next stop.
int mount_invalidate_state_by_path(Manager *manager, const char *path);

DECLARE_NAMES(mount_exec_command, MountExecCommand);
DECLARE_NAMES(mount_result, MountResult);
CV_API_END

// Between the unit, its commands and the kernel's table.
const MountParameters *mount_parameters(const Mount *m); // in force
bool mount_is_bind(const MountParameters *p);
int mount_add_non_exec_dependencies(Mount *m);

inline bool mount_has_command(MountState state) {
    return !IN_SET(state, MOUNT_DEAD, MOUNT_MOUNTED, MOUNT_FAILED);
}
void mount_set_state(Mount *m, MountState state);
void mount_enter_dead(Mount *m, MountResult f);
void mount_enter_mounted(Mount *m, MountResult f);
void mount_cycle_clear(Mount *m);
int mount_start(Unit *u);
int mount_stop(Unit *u);
int mount_reload(Unit *u);
int mount_clean(Unit *u, unsigned mask);
int mount_can_start(Unit *u);
int mount_coldplug(Unit *u);
void mount_sigchld_event(Unit *u, pid_t pid, int code, int status);
void mount_reset_failed(Unit *u);

int mount_process_proc_self_mountinfo(Manager *manager);
void mount_enumerate_perpetual(Manager *manager);
void mount_enumerate(Manager *manager);
void mount_shutdown(Manager *manager);
bool mount_subsystem_ratelimited(Manager *manager);
void mount_catchup(Unit *u);
