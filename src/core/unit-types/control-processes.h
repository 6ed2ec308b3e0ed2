#pragma once
// Sockets, mounts and swap areas change by one short command at a time. This is what they share.
#include "core/execution/command-hand-off.h"
#include "core/execution/execution-queries.h"
#include "core/manager/manager.h"
#include "core/unit-types/common-steps.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-processes.h"
#include "fundamental/result.h"
#include "shared/process/exit-codes.h"

template <typename Type> void forget_control_process(Type *o) {
    if (!pidref_is_set(&o->control_pid))
        return;
    unit_unwatch_pidref(&o->meta, &o->control_pid);
    pidref_done(&o->control_pid);
}

template <typename Type> void drop_timer(Type *o) {
    o->timer_event_source = cv_event_source_disable_unref(o->timer_event_source);
}

// In states without a command there is none of this.
template <typename Type, typename Command> void forget_command(Type *o, Command none) {
    drop_timer(o);
    forget_control_process(o);
    o->control_command = nullptr;
    o->control_command_id = none;
}

template <typename Type> int spawn_control_command(Type *o, cv_event_time_handler on_timeout) {
    Unit *u = &o->meta;
    forget_control_process(o);
    TRY(unit_prepare_exec(u));
    TRY(unit_arm_timer(u, &o->timer_event_source, true, o->timeout_usec, on_timeout));
    ExecParameters params = {};
    const bool is_starting =
        UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)) || unit_active_state(u) == UNIT_ACTIVATING;
    params.flags = EXEC_APPLY_SANDBOXING | EXEC_APPLY_CHROOT | EXEC_APPLY_TTY_STDIN |
                   (is_starting ? EXEC_WRITE_CREDENTIALS : ExecFlags());
    OnExit clear([&] { exec_params_shallow_clear(&params); });
    TRY(unit_set_exec_params(u, &params));
    pid_t pid;
    TRY(exec_spawn(u, o->control_command, &o->exec_context, &params, o->exec_runtime, &o->cgroup_context,
                   &pid));
    PidRef process;
    TRY(pidref_set_pid(&process, pid));
    const int r = unit_watch_pidref(u, &process, true);
    if (r < 0) {
        pidref_done(&process);
        return r;
    }
    o->control_pid = process;
    return 0;
}

// A unit that starts again at once may tell its processes so.
inline KillPhase first_kill_phase(const Unit *u) {
    return u->job && u->job->type == JOB_RESTART ? KILL_PHASE_RESTART : KILL_PHASE_TERMINATE;
}

// Signals what runs and gives it time to end. 0: nobody is left to wait for; negative: the log says why.
template <typename Type> int signal_processes(Type *o, KillPhase phase, cv_event_time_handler on_timeout) {
    Unit *u = &o->meta;
    int r = unit_kill_context(u, &o->kill_context, phase, nullptr, &o->control_pid, false);
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to kill processes: %m");
    if (r == 0)
        return 0;
    r = unit_arm_timer(u, &o->timer_event_source, true, o->timeout_usec, on_timeout);
    return r < 0 ? log_unit_warning_errno(u, r, "Failed to install timer: %m") : 1;
}

template <typename Type> usec_t deadline_of_state(const Type *o) {
    return usec_add(o->meta.state_change_timestamp.monotonic, o->timeout_usec);
}

// After a reload, a command that is still running is watched, and the unit waits for the rest of its time:
// also where only others than the command are left to end.
template <typename Type>
int resume_control_process(Type *o, cv_event_time_handler on_timeout, usec_t extended = 0) {
    Unit *u = &o->meta;
    if (pidref_is_set(&o->control_pid) && pidref_is_unwaited(&o->control_pid) > 0)
        TRY(unit_watch_pidref(u, &o->control_pid, false));
    const usec_t deadline = deadline_of_state(o);
    return unit_arm_timer(u, &o->timer_event_source, false, deadline < extended ? extended : deadline,
                          on_timeout);
}

// What the end of a run leaves behind.
template <typename Type> void release_runtime(Type *o) {
    o->exec_runtime = exec_runtime_destroy(o->exec_runtime);
    unit_destroy_runtime_data(&o->meta, &o->exec_context);
    unit_unref_uid_gid(&o->meta, true);
}

// Removes the unit's directories of the given kinds in a child process, which counts as the control process.
template <typename Type, typename Result, typename Command>
int spawn_cleaning(Type *o, unsigned mask, Result resources, Command none, cv_event_time_handler on_timeout) {
    Unit *u = &o->meta;
    OwnedStrings paths;
    TRY(exec_context_get_clean_directories(&o->exec_context, u->manager->prefix,
                                           static_cast<ExecCleanMask>(mask), Out(paths)));
    if (!paths || !paths[0])
        return -EUNATCH;
    forget_control_process(o);
    o->clean_result = Result();
    o->control_command = nullptr;
    o->control_command_id = none;

    int r = unit_arm_timer(u, &o->timer_event_source, true, o->exec_context.timeout_clean_usec, on_timeout);
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to install timer: %m");
    else if ((r = unit_fork_and_watch_rm_rf(u, paths.get(), &o->control_pid)) < 0)
        log_unit_warning_errno(u, r, "Failed to spawn cleaning task: %m");
    if (r < 0) {
        o->clean_result = resources;
        drop_timer(o);
    }
    return r;
}

// 1 with the time when the running command has to be done.
template <typename Type> int time_of_timer(const Type *o, usec_t *ret) {
    if (!o->timer_event_source)
        return 0;
    usec_t time;
    TRY(cv_event_source_get_time(o->timer_event_source, &time));
    if (time == USEC_INFINITY)
        return 0;
    *ret = time;
    return 1;
}

template <typename Result> void keep_first(Result &stored, Result result) {
    if (stored == Result())
        stored = result;
}

// How a short command ended.
template <typename Result>
Result result_of_exit(int code, int status, Result success, Result exit_code, Result signal,
                      Result core_dump) {
    return is_clean_exit(code, status, EXIT_CLEAN_AS_COMMAND, nullptr) ? success
           : code == CLD_EXITED                                        ? exit_code
           : code == CLD_KILLED                                        ? signal
                                                                       : core_dump;
}

// Notes and logs the end of the command at hand. The name is that of its setting, NULL for a cleaning.
template <typename Type>
void finish_command(Type *o, const char *kind, const char *name, bool success, pid_t pid, int code,
                    int status) {
    if (o->control_command)
        exec_status_exit(&o->control_command->exec_status, &o->exec_context, pid, code, status);
    o->control_command = nullptr;
    unit_log_process_exit(&o->meta, kind, name, success, code, status);
}

template <typename Type> int can_clean_directories(Unit *u, unsigned *ret_mask) {
    ExecCleanMask mask;
    TRY(exec_context_get_clean_mask(&as<Type>(u)->exec_context, &mask));
    *ret_mask = mask;
    return 0;
}
