// Settings that every unit has, and those of the types that run no processes of their own.
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/time/time-parse.h"
#include "shared/bus/setting-encoders.h"
#include "shared/bus/unit-assignments.h"
#include "shared/conditions/start-conditions.h"

// ---- Every unit ----

// -1 leaves the status to the manager.
static int append_exit_status(cv_bus_message *m, const char *name, const char *value) {
    // Handled ahead of the parser, which has no number for an empty text.
    if (is_empty(value))
        return append_setting(m, name, "i", -1);
    // Eight bits bound the status to 0 to 255, so "256" is refused. It is still sent as a signed
    // "i", because the same property must be able to hold -1.
    uint8_t status;
    const int r = safe_atou8(value, &status);
    return r < 0 ? log_error_errno(r, "Failed to parse %s=%s", name, value)
                 : append_setting(m, name, "i", int(status));
}

// Conditions, asserts and dependencies aren't listed here, as bus_append_unit_property()
// recognizes them by their own name lookups.
static constexpr SettingNames unit_settings[] = {
    {bus_append_string,
     {"Description", "SourcePath", "OnFailureJobMode", "JobTimeoutAction", "JobTimeoutRebootArgument",
      "StartLimitAction", "FailureAction", "SuccessAction", "RebootArgument", "CollectMode"}},
    {bus_append_parse_boolean,
     {"DefaultDependencies", "IgnoreOnIsolate", "RefuseManualStart", "RefuseManualStop", "AllowIsolate",
      "StopWhenUnneeded", "SurviveFinalKillSignal"}},
    {bus_append_parse_sec_rename, {"JobTimeoutSec", "JobRunningTimeoutSec", "StartLimitIntervalSec"}},
    {bus_append_safe_atou, {"StartLimitBurst"}},
    {append_exit_status, {"SuccessActionExitStatus", "FailureActionExitStatus"}},
    {append_words, {"Documentation", "RequiresMountsFor", "Markers"}},
};

// "|!/etc/x": one of several that suffice, and it must not hold.
static int append_condition(cv_bus_message *m, const char *name, const char *value) {
    // The setting's name chooses the list and is also sent inside the element, because conditions
    // of different types share one list. A name that is neither kind gives 0, for unknown.
    const char *list = condition_type_from_string(name) >= 0 ? "Conditions"
                       : assert_type_from_string(name) >= 0  ? "Asserts"
                                                             : nullptr;
    if (!list)
        return 0;
    const char *parameter = value;
    // Each mark is 0 or 1, which is both the value sent and the number of characters to skip.
    // "|!/etc/x" gives 1, 1 and "/etc/x". The order is fixed: "!|x" gives 0, 1 and "|x".
    const int trigger = *parameter == '|';
    parameter += trigger;
    const int negate = *parameter == '!';
    parameter += negate;
    // The whole value is tested, not what is left after the marks. An empty value sends the empty
    // list, while "!" alone still adds an element, with an empty parameter.
    return append_element_if(*value, m, list, "a(sbbs)", name, trigger, negate, parameter);
}

// Dependencies such as After= are looked up first and take a list of unit names. The ?: goes on to
// conditions just when the table returns 0; a 1 or an error from the table is final.
int bus_append_unit_property(cv_bus_message *m, const char *name, const char *value) {
    if (unit_dependency_from_string(name) >= 0)
        return append_words(m, name, value);
    return append_listed(unit_settings, m, name, value) ?: append_condition(m, name, value);
}

// ---- Timers ----

static int append_time(cv_bus_message *m, const char *name, const char *value) {
    // An empty value skips the parser and sends the empty list, so this 0 isn't sent then.
    // "OnBootSec=5min" is sent as ("OnBootSec", 300000000); the name keeps its "Sec", though the
    // number is in microseconds.
    usec_t time = 0;
    const int r = is_empty(value) ? 0 : parse_sec(value, &time);
    // These timer settings share one list, so emptying one of them resets the others as well.
    return r < 0 ? log_error_errno(r, "Failed to parse %s=%s: %m", name, value)
                 : append_element_if(*value, m, "TimersMonotonic", "a(st)", name, time);
}
// The calendar expression is passed on as text, so a malformed one isn't refused here.
static int append_calendar(cv_bus_message *m, const char *name, const char *value) {
    return append_element_if(*value, m, "TimersCalendar", "a(ss)", name, value);
}

// AccuracySec and RandomizedDelaySec are properties of their own and get renamed, while the
// settings of append_time() become list elements under their full names.
static constexpr SettingNames timer_settings[] = {
    {bus_append_parse_boolean,
     {"WakeSystem", "RemainAfterElapse", "Persistent", "OnTimezoneChange", "OnClockChange",
      "FixedRandomDelay"}},
    {bus_append_parse_sec_rename, {"AccuracySec", "RandomizedDelaySec"}},
    {append_time, {"OnActiveSec", "OnBootSec", "OnStartupSec", "OnUnitActiveSec", "OnUnitInactiveSec"}},
    {append_calendar, {"OnCalendar"}},
};
int bus_append_timer_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(timer_settings, m, name, value);
}

// ---- Paths ----

static int append_watch(cv_bus_message *m, const char *name, const char *value) {
    // The setting's name tells the kind of watch within the shared list: PathExists=/run/x becomes
    // ("PathExists", "/run/x"). An empty value for one kind sends the empty list for all kinds.
    return append_element_if(*value, m, "Paths", "a(ss)", name, value);
}

static constexpr SettingNames path_settings[] = {
    {bus_append_parse_boolean, {"MakeDirectory"}},
    {bus_append_parse_mode, {"DirectoryMode"}},
    {append_watch, {"PathExists", "PathExistsGlob", "PathChanged", "PathModified", "DirectoryNotEmpty"}},
    {bus_append_safe_atou, {"TriggerLimitBurst", "PollLimitBurst"}},
    {bus_append_parse_sec_rename, {"TriggerLimitIntervalSec", "PollLimitIntervalSec"}},
};
int bus_append_path_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(path_settings, m, name, value);
}

// ---- Mounts ----

static int append_read_write_only(cv_bus_message *m, const char *, const char *value) {
    // Both spellings are sent under this one name, so the receiver needs to know no other. Errors
    // show it, too.
    return bus_append_parse_boolean(m, "ReadWriteOnly", value);
}

// What, Where and Options go out as they were written; paths aren't checked or normalized here.
static constexpr SettingNames mount_settings[] = {
    {bus_append_string, {"What", "Where", "Options", "Type"}},
    {bus_append_parse_sec_rename, {"TimeoutSec"}},
    {bus_append_parse_mode, {"DirectoryMode"}},
    {bus_append_parse_boolean, {"SloppyOptions", "LazyUnmount", "ForceUnmount"}},
    {append_read_write_only, {"ReadWriteOnly", "ReadwriteOnly"}}, // the latter is how it was first spelled
};
int bus_append_mount_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(mount_settings, m, name, value);
}

// TimeoutIdleSec is sent as TimeoutIdleUSec, in microseconds.
static constexpr SettingNames automount_settings[] = {
    {bus_append_string, {"Where", "ExtraOptions"}},
    {bus_append_parse_mode, {"DirectoryMode"}},
    {bus_append_parse_sec_rename, {"TimeoutIdleSec"}},
};
int bus_append_automount_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(automount_settings, m, name, value);
}

// ---- Scopes ----

static constexpr SettingNames scope_settings[] = {
    {bus_append_parse_sec_rename, {"RuntimeMaxSec", "RuntimeRandomizedExtraSec", "TimeoutStopSec"}},
    {bus_append_string, {"User", "Group", "OOMPolicy"}},
};
// The processes of a scope aren't settings with a text value; bus_append_scope_pidref() adds them.
int bus_append_scope_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(scope_settings, m, name, value);
}

// Unlike the encoders, this logs nothing about a failed append and returns the bus library's own
// result, so the caller has to report errors.
int bus_append_scope_pidref(cv_bus_message *m, const PidRef *process) {
    check(m);
    // Without a process there is nothing to put into the scope, and the message is left as it was.
    if (!pidref_is_set(process))
        return -ESRCH;
    // A descriptor is preferred, because it stays tied to its process, whereas a number can be
    // reused once the process is gone. The 1 is the number of array elements.
    if (process->fd >= 0)
        return cv_bus_message_append(m, "(sv)", "PIDFDs", "ah", 1, process->fd);
    // The cast makes the argument match "u", as pid_t is signed.
    return cv_bus_message_append(m, "(sv)", "PIDs", "au", 1, uint32_t(process->pid));
}
