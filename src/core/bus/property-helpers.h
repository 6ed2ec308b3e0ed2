#pragma once
// What settings and properties of several interfaces have in common.
#include "core/execution/execution-records.h"
#include "core/unit-types/service.h"
#include "core/units/transient-files.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "shared/bus/property-values.h"
#include "shared/config/setting-text.h"
#include "shared/process/exit-codes.h"

CV_API_BEGIN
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
