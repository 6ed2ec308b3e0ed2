// The words that stand for types, commands and results of services.
#include "core/unit-types/service.h"

// Pairs the values of the service enums with their words, and turns each table into the name
// functions that service.h declares. Every table is sized by the _MAX value of its enum, so a
// value added there needs a row here as well. The _INVALID values are negative and have no row.
// The tables share no state and need no order of calls; each DEFINE_NAMES only has to follow its
// own table.
static constexpr NameTable<ServiceType, _SERVICE_TYPE_MAX> types{{
    {SERVICE_SIMPLE, "simple"},
    {SERVICE_FORKING, "forking"},
    {SERVICE_ONESHOT, "oneshot"},
    {SERVICE_DBUS, "dbus"},
    {SERVICE_NOTIFY, "notify"},
    {SERVICE_NOTIFY_RELOAD, "notify-reload"},
    {SERVICE_IDLE, "idle"},
    {SERVICE_EXEC, "exec"},
}};
// The first argument has to match the one given to DECLARE_NAMES in the header. A service that was
// only initialised has _SERVICE_TYPE_INVALID, for which this table holds no word.
DEFINE_NAMES(service_type, ServiceType, types);

static constexpr NameTable<ServiceExitType, _SERVICE_EXIT_TYPE_MAX> exit_types{{
    {SERVICE_EXIT_MAIN, "main"},
    {SERVICE_EXIT_CGROUP, "cgroup"},
}};
DEFINE_NAMES(service_exit_type, ServiceExitType, exit_types);

static constexpr NameTable<ServiceRestart, _SERVICE_RESTART_MAX> restarts{{
    {SERVICE_RESTART_NO, "no"},
    {SERVICE_RESTART_ON_SUCCESS, "on-success"},
    {SERVICE_RESTART_ON_FAILURE, "on-failure"},
    {SERVICE_RESTART_ON_ABNORMAL, "on-abnormal"},
    {SERVICE_RESTART_ON_WATCHDOG, "on-watchdog"},
    {SERVICE_RESTART_ON_ABORT, "on-abort"},
    {SERVICE_RESTART_ALWAYS, "always"},
}};
DEFINE_NAMES(service_restart, ServiceRestart, restarts);

static constexpr NameTable<ServiceRestartMode, _SERVICE_RESTART_MODE_MAX> restart_modes{{
    {SERVICE_RESTART_MODE_NORMAL, "normal"},
    {SERVICE_RESTART_MODE_DIRECT, "direct"},
}};
DEFINE_NAMES(service_restart_mode, ServiceRestartMode, restart_modes);

static constexpr NameTable<ServiceExecCommand, _SERVICE_EXEC_COMMAND_MAX> commands{{
    {SERVICE_EXEC_CONDITION, "ExecCondition"},
    {SERVICE_EXEC_START_PRE, "ExecStartPre"},
    {SERVICE_EXEC_START, "ExecStart"},
    {SERVICE_EXEC_START_POST, "ExecStartPost"},
    {SERVICE_EXEC_RELOAD, "ExecReload"},
    {SERVICE_EXEC_STOP, "ExecStop"},
    {SERVICE_EXEC_STOP_POST, "ExecStopPost"},
}};
DEFINE_NAMES(service_exec_command, ServiceExecCommand, commands);

// A second set of words for the same enum: SERVICE_EXEC_STOP is "ExecStop" in the table above and
// "ExecStopEx" here. A new command needs a row in both.
static constexpr NameTable<ServiceExecCommand, _SERVICE_EXEC_COMMAND_MAX> extended_commands{{
    {SERVICE_EXEC_CONDITION, "ExecConditionEx"},
    {SERVICE_EXEC_START_PRE, "ExecStartPreEx"},
    {SERVICE_EXEC_START, "ExecStartEx"},
    {SERVICE_EXEC_START_POST, "ExecStartPostEx"},
    {SERVICE_EXEC_RELOAD, "ExecReloadEx"},
    {SERVICE_EXEC_STOP, "ExecStopEx"},
    {SERVICE_EXEC_STOP_POST, "ExecStopPostEx"},
}};
// The prefix differs from that of the plain commands, since both sets of functions work on
// ServiceExecCommand and would clash under one name.
DEFINE_NAMES(service_exec_ex_command, ServiceExecCommand, extended_commands);

static constexpr NameTable<NotifyState, _NOTIFY_STATE_MAX> notify_states{{
    {NOTIFY_UNKNOWN, "unknown"},
    {NOTIFY_READY, "ready"},
    {NOTIFY_RELOADING, "reloading"},
    {NOTIFY_STOPPING, "stopping"},
}};
DEFINE_NAMES(notify_state, NotifyState, notify_states);

// These words also serve reload_result and clean_result, which have the same type. The last row
// doesn't follow the pattern of the others: SERVICE_SKIP_CONDITION is "exec-condition", so a word
// can't be derived from the enum's name.
static constexpr NameTable<ServiceResult, _SERVICE_RESULT_MAX> results{{
    {SERVICE_SUCCESS, "success"},
    {SERVICE_FAILURE_RESOURCES, "resources"},
    {SERVICE_FAILURE_PROTOCOL, "protocol"},
    {SERVICE_FAILURE_TIMEOUT, "timeout"},
    {SERVICE_FAILURE_EXIT_CODE, "exit-code"},
    {SERVICE_FAILURE_SIGNAL, "signal"},
    {SERVICE_FAILURE_CORE_DUMP, "core-dump"},
    {SERVICE_FAILURE_WATCHDOG, "watchdog"},
    {SERVICE_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {SERVICE_FAILURE_OOM_KILL, "oom-kill"},
    {SERVICE_SKIP_CONDITION, "exec-condition"},
}};
DEFINE_NAMES(service_result, ServiceResult, results);

// One set of words for two settings, the failure modes of the start timeout and of the stop
// timeout.
static constexpr NameTable<ServiceTimeoutFailureMode, _SERVICE_TIMEOUT_FAILURE_MODE_MAX> failure_modes{{
    {SERVICE_TIMEOUT_TERMINATE, "terminate"},
    {SERVICE_TIMEOUT_ABORT, "abort"},
    {SERVICE_TIMEOUT_KILL, "kill"},
}};
DEFINE_NAMES(service_timeout_failure_mode, ServiceTimeoutFailureMode, failure_modes);
