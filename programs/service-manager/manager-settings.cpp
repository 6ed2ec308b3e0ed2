/*
 * Puts the manager and the defaults for units back to built-in values, reads system.conf or
 * user.conf over them, and then hands on what can't be written straight to its place. A table ties
 * each setting to a parser and a target. Most targets are fields of the manager or of the unit
 * defaults. Watchdog times, the governor and the environment go through locals first, because the
 * manager takes them by calls once parsing is over. Two settings have parsers of their own here,
 * as each fills a value and a flag that tells whether it was set.
 */
#include "programs/service-manager/manager-settings.h"

#include "basic/log/log-records.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "core/manager/generators.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/unit-defaults.h"
#include "core/settings/setting-parsers.h"

// Its table entry passes the whole UnitDefaults, not one field, because both the timeout and its
// flag change.
static CONFIG_PARSER(parse_abort_timeout) {
    auto *units = static_cast<UnitDefaults *>(data);
    const int r = config_parse_timeout_abort(unit, filename, line, section, section_line, lvalue, ltype,
                                             rvalue, &units->timeout_abort_usec, userdata);
    // The result doubles as the flag: zero clears it, a positive number sets it. A negative one
    // leaves the flag as it was.
    if (r >= 0)
        units->timeout_abort_set = r;
    // Zero even if r is negative, so a bad timeout isn't passed on as an error.
    return 0;
}

static CONFIG_PARSER(parse_oom_score) {
    auto *units = static_cast<UnitDefaults *>(data);
    int score = 0;
    // An empty value skips the number parser and counts as success with a score of 0.
    const int r = is_empty(rvalue) ? 0 : parse_oom_score_adjust(rvalue, &score);
    if (r < 0) {
        (void) log_syntax(unit, LOG_WARNING, filename, line, r, "Failed to parse %s, ignoring: %s", lvalue,
                          rvalue);
        // Leaves before either field is written, so an earlier valid score stays in force: after
        // "100", a line with "abc" still gives 100.
        return 0;
    }
    units->oom_score_adjust = score;
    // The flag tells a chosen 0 from none at all: "0" gives score 0 and true, an empty value gives
    // score 0 and false.
    units->oom_score_adjust_set = !is_empty(rvalue);
    return 0;
}

// The defaults must be in place before the file is parsed, as a setting that is absent writes
// nothing. The parser's result is dropped, so a file that can't be read doesn't stop the steps
// after it.
void read_manager_settings(Manager *m, UnitDefaults &units, ShowStatus &show_status) {
    (void) unit_defaults_init(&units, m->runtime_scope);
    // These fields belong to the manager, so the call above, which gets only the unit defaults,
    // doesn't reset them. Without this, a line removed from the file would keep its old effect on
    // the next read.
    m->status_unit_format = STATUS_UNIT_FORMAT_COMBINED;
    m->cad_burst_action = EMERGENCY_ACTION_NONE;
    m->reload_ratelimit.interval = m->reload_ratelimit.burst = 0;
    // All zero at first, so a type the file doesn't mention is handed over as 0.
    usec_t watchdogs[_WATCHDOG_TYPE_MAX] = {};
    // Parsers allocate these, and this function frees them at its end. They stay null if the file
    // sets neither.
    char *governor = nullptr, **environment = nullptr;

    // The fourth column reaches the parser as ltype. The limits all share the target units.rlimit,
    // so there this number alone tells them apart: DefaultLimitNOFILE passes RLIMIT_NOFILE. The
    // empty last entry ends the table.
    const ConfigTableItem items[] = {
        {"Manager", "ShowStatus", config_parse_show_status, 0, &show_status},
        {"Manager", "StatusUnitFormat", config_parse_status_unit_format, 0, &m->status_unit_format},
        {"Manager", "CtrlAltDelBurstAction", config_parse_emergency_action, m->runtime_scope,
         &m->cad_burst_action},
        {"Manager", "ReloadLimitIntervalSec", config_parse_sec, 0, &m->reload_ratelimit.interval},
        {"Manager", "ReloadLimitBurst", config_parse_unsigned, 0, &m->reload_ratelimit.burst},
        {"Manager", "RuntimeWatchdogSec", config_parse_watchdog_sec, 0, &watchdogs[WATCHDOG_RUNTIME]},
        {"Manager", "RuntimeWatchdogPreSec", config_parse_watchdog_sec, 0, &watchdogs[WATCHDOG_PRETIMEOUT]},
        {"Manager", "RuntimeWatchdogPreGovernor", config_parse_string, 0, &governor},
        {"Manager", "RebootWatchdogSec", config_parse_watchdog_sec, 0, &watchdogs[WATCHDOG_REBOOT]},
        {"Manager", "KExecWatchdogSec", config_parse_watchdog_sec, 0, &watchdogs[WATCHDOG_KEXEC]},
        {"Manager", "DefaultStandardOutput", config_parse_output_restricted, 0, &units.std_output},
        {"Manager", "DefaultStandardError", config_parse_output_restricted, 0, &units.std_error},
        {"Manager", "DefaultRestartSec", config_parse_sec, 0, &units.restart_usec},
        {"Manager", "DefaultTimeoutStartSec", config_parse_sec_fix_0, 0, &units.timeout_start_usec},
        {"Manager", "DefaultTimeoutStopSec", config_parse_sec_fix_0, 0, &units.timeout_stop_usec},
        {"Manager", "DefaultTimeoutAbortSec", parse_abort_timeout, 0, &units},
        {"Manager", "DefaultDeviceTimeoutSec", config_parse_sec_fix_0, 0, &units.device_timeout_usec},
        {"Manager", "DefaultStartLimitIntervalSec", config_parse_sec, 0, &units.start_limit_interval_usec},
        {"Manager", "DefaultStartLimitBurst", config_parse_unsigned, 0, &units.start_limit_burst},
        {"Manager", "DefaultTimerAccuracySec", config_parse_sec, 0, &units.timer_accuracy_usec},
        {"Manager", "DefaultCPUAccounting", config_parse_bool, 0, &units.cpu_accounting},
        {"Manager", "DefaultMemoryAccounting", config_parse_bool, 0, &units.memory_accounting},
        {"Manager", "DefaultIOAccounting", config_parse_bool, 0, &units.io_accounting},
        {"Manager", "DefaultIPAccounting", config_parse_bool, 0, &units.ip_accounting},
        {"Manager", "DefaultTasksAccounting", config_parse_bool, 0, &units.tasks_accounting},
        {"Manager", "DefaultTasksMax", config_parse_tasks_max, 0, &units.tasks_max},
        {"Manager", "DefaultOOMPolicy", config_parse_oom_policy, 0, &units.oom_policy},
        {"Manager", "DefaultOOMScoreAdjust", parse_oom_score, 0, &units},
        {"Manager", "DefaultMemoryPressureWatch", config_parse_memory_pressure_watch, 0,
         &units.memory_pressure_watch},
        {"Manager", "DefaultMemoryPressureThresholdSec", config_parse_sec, 0,
         &units.memory_pressure_threshold_usec},
        {"Manager", "DefaultEnvironment", config_parse_environ, m->runtime_scope, &environment},
        {"Manager", "DefaultLimitCPU", config_parse_rlimit, RLIMIT_CPU, units.rlimit},
        {"Manager", "DefaultLimitFSIZE", config_parse_rlimit, RLIMIT_FSIZE, units.rlimit},
        {"Manager", "DefaultLimitDATA", config_parse_rlimit, RLIMIT_DATA, units.rlimit},
        {"Manager", "DefaultLimitSTACK", config_parse_rlimit, RLIMIT_STACK, units.rlimit},
        {"Manager", "DefaultLimitCORE", config_parse_rlimit, RLIMIT_CORE, units.rlimit},
        {"Manager", "DefaultLimitRSS", config_parse_rlimit, RLIMIT_RSS, units.rlimit},
        {"Manager", "DefaultLimitNOFILE", config_parse_rlimit, RLIMIT_NOFILE, units.rlimit},
        {"Manager", "DefaultLimitAS", config_parse_rlimit, RLIMIT_AS, units.rlimit},
        {"Manager", "DefaultLimitNPROC", config_parse_rlimit, RLIMIT_NPROC, units.rlimit},
        {"Manager", "DefaultLimitMEMLOCK", config_parse_rlimit, RLIMIT_MEMLOCK, units.rlimit},
        {"Manager", "DefaultLimitLOCKS", config_parse_rlimit, RLIMIT_LOCKS, units.rlimit},
        {"Manager", "DefaultLimitSIGPENDING", config_parse_rlimit, RLIMIT_SIGPENDING, units.rlimit},
        {"Manager", "DefaultLimitMSGQUEUE", config_parse_rlimit, RLIMIT_MSGQUEUE, units.rlimit},
        {"Manager", "DefaultLimitNICE", config_parse_rlimit, RLIMIT_NICE, units.rlimit},
        {"Manager", "DefaultLimitRTPRIO", config_parse_rlimit, RLIMIT_RTPRIO, units.rlimit},
        {"Manager", "DefaultLimitRTTIME", config_parse_rlimit, RLIMIT_RTTIME, units.rlimit},
        {}};
    (void) config_parse_config_file(MANAGER_IS_SYSTEM(m) ? "system.conf" : "user.conf", "Manager\0",
                                    config_item_table_lookup, items, CONFIG_PARSE_WARN, nullptr);

    if (units.memory_pressure_watch < 0) // set to nothing
        units.memory_pressure_watch = CGROUP_PRESSURE_WATCH_AUTO;
    // Generators add to this afterwards.
    if (manager_default_environment(m) < 0 || manager_transient_environment_add(m, environment) < 0)
        log_warning("Failed to set the environment of services, ignoring.");
    // Freed whether or not the calls above worked. If the first of them fails, the second is
    // skipped and the file's variables aren't added.
    strv_free(environment);
    // Goes through every type, also those at 0, so that an older time is replaced. With only
    // RebootWatchdogSec=10min, WATCHDOG_REBOOT gets 600000000 microseconds and the others 0. The
    // times for reboot and kexec are read back when the machine ends.
    for (int type = 0; type < _WATCHDOG_TYPE_MAX; type++)
        manager_set_watchdog(m, static_cast<WatchdogType>(type), watchdogs[type]);
    if (governor)
        (void) manager_set_watchdog_pretimeout_governor(m, governor);
    // Needs no check, as free() accepts null.
    free(governor);
}
