#pragma once
// Single values of settings that arrive over the bus: each setter reads one from the message, refuses it or
// stores it, and writes it down as a line of a unit file. Without a place to write to it only checks the
// value. Also the getters that several interfaces share.
//
//     if (streq(name, "TTYPath"))
//         return bus_set_transient_path(u, name, &c->tty_path, message, flags, error);
#include "core/execution/execution-records.h"
#include "core/unit-types/service.h"
#include "core/units/transient-files.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "shared/bus/property-values.h"
#include "shared/config/setting-text.h"
#include "shared/process/exit-codes.h"

struct Condition;

// 1: the value was taken. The name is also the key of the line.
#define TRANSIENT_SETTER(setter, Field)                                                                      \
    int setter(Unit *u, const char *name, Field *field, cv_bus_message *message, UnitWriteFlags flags,       \
               [[maybe_unused]] cv_bus_error *error)

CV_API_BEGIN
TRANSIENT_SETTER(bus_set_transient_string, char *); // an empty text becomes NULL
TRANSIENT_SETTER(bus_set_transient_path, char *);
TRANSIENT_SETTER(bus_set_transient_user_relaxed, char *);

TRANSIENT_SETTER(bus_set_transient_bool, bool);
TRANSIENT_SETTER(bus_set_transient_tristate, int);
TRANSIENT_SETTER(bus_set_transient_unsigned, unsigned);
TRANSIENT_SETTER(bus_set_transient_int, int);
TRANSIENT_SETTER(bus_set_transient_mode_t, mode_t);
TRANSIENT_SETTER(bus_set_transient_size_t_check_truncation, size_t);
TRANSIENT_SETTER(bus_set_transient_message_queue, long);
TRANSIENT_SETTER(bus_set_transient_capability, uint64_t);
TRANSIENT_SETTER(bus_set_transient_exit_status, int); // -1: unset

TRANSIENT_SETTER(bus_set_transient_std_output, ExecOutput);
TRANSIENT_SETTER(bus_set_transient_exec_preserve_mode, ExecPreserveMode);
TRANSIENT_SETTER(bus_set_transient_timeout_failure_mode, ServiceTimeoutFailureMode);
TRANSIENT_SETTER(bus_set_transient_job_mode, JobMode);
TRANSIENT_SETTER(bus_set_transient_emergency_action, EmergencyAction);

// These add to what is there, and an empty array resets it.
TRANSIENT_SETTER(bus_set_transient_exit_status_set, ExitStatusSet);
TRANSIENT_SETTER(bus_set_transient_exec_command, ExecCommand *);
int bus_set_transient_conditions(Unit *u, const char *name, Condition **list, bool is_condition,
                                 cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *error);

// "TimeoutUSec" is written as "TimeoutSec". fix_0: zero means no limit.
int bus_set_transient_usec_internal(Unit *u, const char *name, usec_t *field, bool fix_0,
                                    cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *error);
// A descriptor can't be written down.
int bus_set_transient_std_fd(Unit *u, const char *name, int *fd, bool *is_set, cv_bus_message *message,
                             UnitWriteFlags flags, cv_bus_error *error);

// Extends the list and the text, which gets "root:ro,noatime" and the like. Each may be absent.
int bus_read_mount_options(cv_bus_message *message, cv_bus_error *error, MountOptions **list, char **text,
                           const char *separator);

CV_PROPERTY_GETTER(bus_property_get_exec_command);         // ExecCommand
CV_PROPERTY_GETTER(bus_property_get_exec_command_list);    // ExecCommand *
CV_PROPERTY_GETTER(bus_property_get_exec_ex_command_list); // the same, with the names of flags
CV_PROPERTY_GETTER(bus_property_get_exec_output);
CV_PROPERTY_GETTER(bus_property_get_exec_preserve_mode);
CV_PROPERTY_GETTER(bus_property_get_tasks_max);             // CGroupTasksMax
CV_PROPERTY_GETTER(bus_property_get_cgroup_pressure_watch); // CGroupPressureWatch; unset reads as ""
CV_PROPERTY_GETTER(bus_property_get_oom_policy);
CV_PROPERTY_GETTER(bus_property_get_emergency_action);
CV_PROPERTY_GETTER(bus_property_get_triggered_unit);     // Unit
CV_PROPERTY_GETTER(bus_property_get_activation_details); // ActivationDetails *
CV_API_END

// A text that has to be valid; an empty one takes the old value away.
int set_transient_text(Unit *u, const char *name, char **field, cv_bus_message *message, UnitWriteFlags flags,
                       cv_bus_error *error, bool (*is_valid)(const char *value));
// A value with a name. The unit file gets the text as it came.
template <typename Value>
int set_transient_name(Unit *u, const char *name, Value *field, cv_bus_message *message, UnitWriteFlags flags,
                       cv_bus_error *error, Value (*from_string)(const char *)) {
    const char *text;
    TRY(cv_bus_message_read(message, "s", &text));
    const Value value = from_string(text);
    if (value < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid %s setting: %s", name, text);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    *field = value;
    (void) unit_write_settingf(u, flags, name, "%s=%s", name, text);
    return 1;
}

// An absolute path that a word of a unit file can hold: the readers of settings refuse those with "..".
bool is_setting_path(const char *path);
// How many marks stand before a path: "-" when it may be missing, and "+" when it lies in the root directory.
size_t count_path_marks(const char *path);
// The text with what would begin a specifier protected, for lines that aren't escaped as a whole.
OwnedString escape_specifiers(const char *text);

// A row of a table for each resource that processes have limits for.
#define EACH_RESOURCE(row)                                                                                   \
    row(CPU), row(FSIZE), row(DATA), row(STACK), row(CORE), row(RSS), row(NOFILE), row(AS), row(NPROC),      \
        row(MEMLOCK), row(LOCKS), row(SIGPENDING), row(MSGQUEUE), row(NICE), row(RTPRIO), row(RTTIME)
