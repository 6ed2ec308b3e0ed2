#pragma once
// The processes of a unit: watching them for their end, and signalling them.
#include "basic/process/process-reference.h"
#include "core/execution/kill-settings.h"
#include "core/units/unit.h"

enum KillPhase : int {
    KILL_PHASE_TERMINATE,
    KILL_PHASE_TERMINATE_AND_LOG,
    KILL_PHASE_RESTART,
    KILL_PHASE_FINAL,
    KILL_PHASE_WATCHDOG,
    _KILL_PHASE_MAX,
};
// 1: the process was reported, 0: it was skipped.
typedef int (*leftover_process_handler)(const PidRef *pid, int signal, void *unit);

bool closes_session(pid_t pid); // a login session's, after the command that has it

CV_API_BEGIN
int unit_watch_pidref(Unit *u, const PidRef *pid, bool exclusive);
int unit_watch_pid(Unit *u, pid_t pid, bool exclusive);
void unit_unwatch_pidref(Unit *u, const PidRef *pid);
void unit_unwatch_pid(Unit *u, pid_t pid);
void unit_unwatch_all_pids(Unit *u);
int unit_enqueue_rewatch_pids(Unit *u);
void unit_dequeue_rewatch_pids(Unit *u);

int unit_pid_attachable(Unit *u, const PidRef *pid, cv_bus_error *error);
int unit_kill(Unit *u, KillWho who, int signal, int code, int value, cv_bus_error *error);
// 1: wait for processes to go away, 0: there are none.
int unit_kill_context(Unit *u, const KillContext *c, KillPhase phase, const PidRef *main_pid,
                      const PidRef *control_pid, bool main_pid_alien);
int unit_warn_leftover_processes(Unit *u, leftover_process_handler handler);
int unit_log_leftover_process_start(const PidRef *pid, int signal, void *unit);
int unit_log_leftover_process_stop(const PidRef *pid, int signal, void *unit);

const PidRef *unit_main_pid(Unit *u);
const PidRef *unit_control_pid(Unit *u);
int unit_exit_status(Unit *u);
int unit_failure_action_exit_status(Unit *u);
int unit_success_action_exit_status(Unit *u);
CV_API_END
