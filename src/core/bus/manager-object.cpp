// The manager as an object on the bus: all of its properties, methods and signals.
#include "core/bus/field-properties.h"
#include "core/bus/job-object.h"
#include "core/bus/manager-methods.h"
#include "core/bus/manager-properties.h"
#include "core/bus/manager-signals.h"
#include "core/bus/object-tables.h"
#include "core/bus/object-tree.h"
#include "core/bus/property-helpers.h"
#include "core/bus/service-object.h"
#include "core/bus/transient-units.h"
#include "core/bus/unit-object.h"
#include "core/manager/run-time-settings.h"
#include "fundamental/result.h"
#include "shared/bus/log-control.h"
#include "shared/machine/hardware-watchdog.h"

#include <linux/capability.h>

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

// ---- Members that differ in one thing ----

template <WatchdogType type> static CV_PROPERTY_GETTER(show_watchdog) {
    return cv_bus_message_append(reply, "t", manager_get_watchdog(manager_of(userdata), type));
}
template <WatchdogType type> static CV_PROPERTY_SETTER(set_watchdog) {
    uint64_t timeout;
    TRY(cv_bus_message_read(value, "t", &timeout));
    manager_override_watchdog(manager_of(userdata), type, timeout);
    return 0;
}
template <clockid_t clock> static CV_PROPERTY_GETTER(show_last_ping) {
    return cv_bus_message_append(reply, "t", watchdog_get_last_ping(clock));
}

template <JobType type, bool reload_if_possible = false> static MANAGER_METHOD(queue) {
    return manager_queue_job(manager_of(manager), message, type, reload_if_possible, error);
}
template <cv_bus_message_handler handler, UnitLookup lookup = UNIT_LOOKUP_GET>
static MANAGER_METHOD(of_unit) {
    return manager_call_unit(manager_of(manager), message, handler, lookup, error);
}
template <cv_bus_message_handler handler> static MANAGER_METHOD(of_job) {
    return manager_call_job(manager_of(manager), message, handler, error);
}
template <UnitFileOperation operation, InstallForm form = INSTALL_RUNTIME> static MANAGER_METHOD(install) {
    return manager_install(manager_of(manager), message, operation, form, error);
}
static MANAGER_METHOD(refuse_snapshot) {
    return cv_bus_error_set(error, "org.freedesktop.DBus.Error.NotSupported",
                            "Support for snapshots has been removed.");
}

// ---- How the rows are written ----

// The names are those of the arguments and then of the results.
static consteval cv_bus_vtable method(const char *name, const char *arguments, const char *results,
                                      cv_bus_message_handler handler, const char *names = "",
                                      uint64_t flags = CV_BUS_VTABLE_UNPRIVILEGED) {
    return bus_method(name, arguments, results, handler, flags, 0, names);
}

#define TIMESTAMP(name, time)                                                                                \
    BUS_FIELD(Manager, name "Timestamp", timestamps[MANAGER_TIMESTAMP_##time].realtime, BUS_CONST),          \
        BUS_FIELD(Manager, name "TimestampMonotonic", timestamps[MANAGER_TIMESTAMP_##time].monotonic,        \
                  BUS_CONST)
#define WATCHDOG(name, type, flags)                                                                          \
    bus_writable_property(name, "t", show_watchdog<WATCHDOG_##type>, set_watchdog<WATCHDOG_##type>, 0, flags)
#define DEFAULT(name, field, flags) BUS_FIELD(Manager, "Default" name, defaults.field, flags)
#define LIMIT(name)                                                                                          \
    bus_property("DefaultLimit" #name, "t", bus_property_get_rlimit,                                         \
                 offsetof(Manager, defaults.rlimit[RLIMIT_##name]), BUS_CONST),                              \
        bus_property("DefaultLimit" #name "Soft", "t", bus_property_get_rlimit,                              \
                     offsetof(Manager, defaults.rlimit[RLIMIT_##name]), BUS_CONST)

static constexpr uint64_t MAY_REBOOT = CV_BUS_VTABLE_CAPABILITY(CAP_SYS_BOOT), HIDDEN = CV_BUS_VTABLE_HIDDEN;
#define UNITS "a(ssssssouso)"
#define JOBS "a(usssoo)"
#define CHANGES "a(sss)"
static constexpr UnitLookup LOAD = UNIT_LOOKUP_LOAD, VALIDATE = UNIT_LOOKUP_VALIDATE;
static constexpr InstallForm FORCE = INSTALL_FORCE, FLAGS = INSTALL_FLAGS, INFO = INSTALL_TELL_INFO;

constexpr cv_bus_vtable bus_manager_vtable[] = {
    bus_vtable_start(),

    bus_property("Version", "s", show_version, 0, BUS_CONST),
    bus_property("Features", "s", show_features, 0, BUS_CONST),
    bus_property("Virtualization", "s", show_virtualization, 0, BUS_CONST),
    bus_property("ConfidentialVirtualization", "s", show_confidential_virtualization, 0, BUS_CONST),
    bus_property("Architecture", "s", show_architecture, 0, BUS_CONST),
    bus_property("Tainted", "s", show_taints, 0, BUS_CONST),
    TIMESTAMP("Firmware", FIRMWARE),
    TIMESTAMP("Loader", LOADER),
    TIMESTAMP("Kernel", KERNEL),
    TIMESTAMP("InitRD", INITRD),
    TIMESTAMP("Userspace", USERSPACE),
    TIMESTAMP("Finish", FINISH),
    TIMESTAMP("SecurityStart", SECURITY_START),
    TIMESTAMP("SecurityFinish", SECURITY_FINISH),
    TIMESTAMP("GeneratorsStart", GENERATORS_START),
    TIMESTAMP("GeneratorsFinish", GENERATORS_FINISH),
    TIMESTAMP("UnitsLoadStart", UNITS_LOAD_START),
    TIMESTAMP("UnitsLoadFinish", UNITS_LOAD_FINISH),
    TIMESTAMP("UnitsLoad", UNITS_LOAD),
    TIMESTAMP("InitRDSecurityStart", INITRD_SECURITY_START),
    TIMESTAMP("InitRDSecurityFinish", INITRD_SECURITY_FINISH),
    TIMESTAMP("InitRDGeneratorsStart", INITRD_GENERATORS_START),
    TIMESTAMP("InitRDGeneratorsFinish", INITRD_GENERATORS_FINISH),
    TIMESTAMP("InitRDUnitsLoadStart", INITRD_UNITS_LOAD_START),
    TIMESTAMP("InitRDUnitsLoadFinish", INITRD_UNITS_LOAD_FINISH),
    bus_writable_property("LogLevel", "s", bus_property_get_log_level, set_log_level),
    bus_writable_property("LogTarget", "s", bus_property_get_log_target, set_log_target),
    bus_property("NNames", "u", show_count, offsetof(Manager, units)),
    bus_property("NFailedUnits", "u", show_count, offsetof(Manager, failed_units), BUS_CHANGES),
    bus_property("NJobs", "u", show_count, offsetof(Manager, jobs)),
    BUS_FIELD(Manager, "NInstalledJobs", n_installed_jobs, 0),
    BUS_FIELD(Manager, "NFailedJobs", n_failed_jobs, 0),
    bus_property("Progress", "d", show_progress),
    bus_property("Environment", "as", show_environment),
    bus_property("ConfirmSpawn", "b", show_confirm_spawn, 0, BUS_CONST),
    bus_property("ShowStatus", "b", show_status_output),
    BUS_FIELD(Manager, "UnitPath", lookup_paths.search_path, BUS_CONST),
    bus_property("DefaultStandardOutput", "s", bus_property_get_exec_output,
                 offsetof(Manager, defaults.std_output), BUS_CONST),
    bus_property("DefaultStandardError", "s", bus_property_get_exec_output,
                 offsetof(Manager, defaults.std_error), BUS_CONST),
    bus_property("WatchdogDevice", "s", show_watchdog_device, 0, BUS_CONST),
    bus_property("WatchdogLastPingTimestamp", "t", show_last_ping<CLOCK_REALTIME>),
    bus_property("WatchdogLastPingTimestampMonotonic", "t", show_last_ping<CLOCK_MONOTONIC>),
    WATCHDOG("RuntimeWatchdogUSec", RUNTIME, 0),
    WATCHDOG("RuntimeWatchdogPreUSec", PRETIMEOUT, 0),
    bus_writable_property("RuntimeWatchdogPreGovernor", "s", show_watchdog_governor, set_watchdog_governor),
    WATCHDOG("RebootWatchdogUSec", REBOOT, 0),
    WATCHDOG("ShutdownWatchdogUSec", REBOOT, HIDDEN), // its former name
    WATCHDOG("KExecWatchdogUSec", KEXEC, 0),
    bus_writable_property("ServiceWatchdogs", "b", bus_property_get_bool, bus_property_set_bool,
                          offsetof(Manager, service_watchdogs)),
    BUS_FIELD(Manager, "ControlGroup", cgroup_root, 0),
    bus_property("SystemState", "s", show_system_state),
    bus_property("ExitCode", "y", nullptr, offsetof(Manager, return_value)),
    DEFAULT("TimerAccuracyUSec", timer_accuracy_usec, BUS_CONST),
    DEFAULT("TimeoutStartUSec", timeout_start_usec, BUS_CONST),
    DEFAULT("TimeoutStopUSec", timeout_stop_usec, BUS_CONST),
    bus_property("DefaultTimeoutAbortUSec", "t", show_default_abort_timeout),
    DEFAULT("DeviceTimeoutUSec", device_timeout_usec, BUS_CONST),
    DEFAULT("RestartUSec", restart_usec, BUS_CONST),
    DEFAULT("StartLimitIntervalUSec", start_limit_interval_usec, BUS_CONST),
    DEFAULT("StartLimitIntervalSec", start_limit_interval_usec, BUS_CONST | HIDDEN), // former names
    DEFAULT("StartLimitInterval", start_limit_interval_usec, BUS_CONST | HIDDEN),
    DEFAULT("StartLimitBurst", start_limit_burst, BUS_CONST),
    DEFAULT("CPUAccounting", cpu_accounting, BUS_CONST),
    DEFAULT("BlockIOAccounting", blockio_accounting, BUS_CONST),
    DEFAULT("IOAccounting", io_accounting, BUS_CONST),
    DEFAULT("IPAccounting", ip_accounting, BUS_CONST),
    DEFAULT("MemoryAccounting", memory_accounting, BUS_CONST),
    DEFAULT("TasksAccounting", tasks_accounting, BUS_CONST),
    EACH_RESOURCE(LIMIT),
    bus_property("DefaultTasksMax", "t", bus_property_get_tasks_max, offsetof(Manager, defaults.tasks_max)),
    DEFAULT("MemoryPressureThresholdUSec", memory_pressure_threshold_usec, 0),
    bus_property("DefaultMemoryPressureWatch", "s", bus_property_get_cgroup_pressure_watch,
                 offsetof(Manager, defaults.memory_pressure_watch)),
    bus_property("TimerSlackNSec", "t", show_timer_slack, 0, BUS_CONST),
    bus_property("DefaultOOMPolicy", "s", bus_property_get_oom_policy, offsetof(Manager, defaults.oom_policy),
                 BUS_CONST),
    bus_property("DefaultOOMScoreAdjust", "i", show_default_oom_score, 0, BUS_CONST),
    bus_property("CtrlAltDelBurstAction", "s", bus_property_get_emergency_action,
                 offsetof(Manager, cad_burst_action), BUS_CONST),

    method("GetUnit", "s", "o", manager_method_get_unit, "name\0unit\0"),
    method("GetUnitByPID", "u", "o", manager_method_get_unit_by_pid, "pid\0unit\0"),
    method("GetUnitByInvocationID", "ay", "o", manager_method_get_unit_by_invocation_id,
           "invocation_id\0unit\0"),
    method("GetUnitByControlGroup", "s", "o", manager_method_get_unit_by_control_group, "cgroup\0unit\0"),
    method("GetUnitByPIDFD", "h", "osay", manager_method_get_unit_by_pidfd,
           "pidfd\0unit\0unit_id\0invocation_id\0"),
    method("LoadUnit", "s", "o", manager_method_load_unit, "name\0unit\0"),
    method("StartUnit", "ss", "o", queue<JOB_START>, "name\0mode\0job\0"),
    method("StartUnitWithFlags", "sst", "o", queue<JOB_START>, "name\0mode\0flags\0job\0"),
    method("StartUnitReplace", "sss", "o", manager_method_start_unit_replace,
           "old_unit\0new_unit\0mode\0job\0"),
    method("StopUnit", "ss", "o", queue<JOB_STOP>, "name\0mode\0job\0"),
    method("ReloadUnit", "ss", "o", queue<JOB_RELOAD>, "name\0mode\0job\0"),
    method("RestartUnit", "ss", "o", queue<JOB_RESTART>, "name\0mode\0job\0"),
    method("TryRestartUnit", "ss", "o", queue<JOB_TRY_RESTART>, "name\0mode\0job\0"),
    method("ReloadOrRestartUnit", "ss", "o", queue<JOB_RESTART, true>, "name\0mode\0job\0"),
    method("ReloadOrTryRestartUnit", "ss", "o", queue<JOB_TRY_RESTART, true>, "name\0mode\0job\0"),
    method("EnqueueUnitJob", "sss", "uososa(uosos)", of_unit<bus_unit_method_enqueue_job, LOAD>,
           "name\0job_type\0job_mode\0job_id\0job_path\0unit_id\0unit_path\0job_type\0affected_jobs\0"),
    method("KillUnit", "ssi", nullptr, of_unit<bus_unit_method_kill>, "name\0whom\0signal\0"),
    method("QueueSignalUnit", "ssii", nullptr, of_unit<bus_unit_method_kill>, "name\0whom\0signal\0value\0"),
    method("CleanUnit", "sas", nullptr, of_unit<bus_unit_method_clean, LOAD | VALIDATE>, "name\0mask\0"),
    method("FreezeUnit", "s", nullptr, of_unit<bus_unit_method_freeze>, "name\0"),
    method("ThawUnit", "s", nullptr, of_unit<bus_unit_method_thaw>, "name\0"),
    method("ResetFailedUnit", "s", nullptr, of_unit<bus_unit_method_reset_failed>, "name\0"),
    method("SetUnitProperties", "sba(sv)", nullptr, of_unit<bus_unit_method_set_properties, LOAD | VALIDATE>,
           "name\0runtime\0properties\0"),
    method("BindMountUnit", "sssbb", nullptr, of_unit<bus_service_method_bind_mount, VALIDATE>,
           "name\0source\0destination\0read_only\0mkdir\0"),
    method("MountImageUnit", "sssbba(ss)", nullptr, of_unit<bus_service_method_mount_image, VALIDATE>,
           "name\0source\0destination\0read_only\0mkdir\0options\0"),
    method("RefUnit", "s", nullptr, of_unit<bus_unit_method_ref, LOAD | VALIDATE>, "name\0"),
    method("UnrefUnit", "s", nullptr, of_unit<bus_unit_method_unref>, "name\0"),
    method("StartTransientUnit", "ssa(sv)a(sa(sv))", "o", manager_method_start_transient_unit,
           "name\0mode\0properties\0aux\0job\0"),
    method("GetUnitProcesses", "s", "a(sus)", of_unit<bus_unit_method_get_processes>, "name\0processes\0"),
    method("AttachProcessesToUnit", "ssau", nullptr, of_unit<bus_unit_method_attach_processes, VALIDATE>,
           "unit_name\0subcgroup\0pids\0"),
    method("AbandonScope", "s", nullptr, manager_method_abandon_scope, "name\0"),
    method("GetJob", "u", "o", manager_method_get_job, "id\0job\0"),
    method("GetJobAfter", "u", JOBS, of_job<bus_job_method_get_waiting_jobs>, "id\0jobs\0"),
    method("GetJobBefore", "u", JOBS, of_job<bus_job_method_get_waiting_jobs>, "id\0jobs\0"),
    method("CancelJob", "u", nullptr, of_job<bus_job_method_cancel>, "id\0"),
    method("ClearJobs", nullptr, nullptr, manager_method_clear_jobs),
    method("ResetFailed", nullptr, nullptr, manager_method_reset_failed),
    method("SetShowStatus", "s", nullptr, manager_method_set_show_status, "mode\0"),
    method("ListUnits", nullptr, UNITS, manager_method_list_units, "units\0"),
    method("ListUnitsFiltered", "as", UNITS, manager_method_list_units_filtered, "states\0units\0"),
    method("ListUnitsByPatterns", "asas", UNITS, manager_method_list_units_by_patterns,
           "states\0patterns\0units\0"),
    method("ListUnitsByNames", "as", UNITS, manager_method_list_units_by_names, "names\0units\0"),
    method("ListJobs", nullptr, JOBS, manager_method_list_jobs, "jobs\0"),
    method("Subscribe", nullptr, nullptr, manager_method_subscribe),
    method("Unsubscribe", nullptr, nullptr, manager_method_unsubscribe),
    method("Dump", nullptr, "s", manager_method_dump, "output\0"),
    method("DumpUnitsMatchingPatterns", "as", "s", manager_method_dump_matching, "patterns\0output\0"),
    method("DumpByFileDescriptor", nullptr, "h", manager_method_dump_by_descriptor, "fd\0"),
    method("DumpUnitsMatchingPatternsByFileDescriptor", "as", "h", manager_method_dump_matching_by_descriptor,
           "patterns\0fd\0"),
    method("CreateSnapshot", "sb", "o", refuse_snapshot, "name\0cleanup\0unit\0",
           CV_BUS_VTABLE_UNPRIVILEGED | HIDDEN),
    method("RemoveSnapshot", "s", nullptr, refuse_snapshot, "name\0", CV_BUS_VTABLE_UNPRIVILEGED | HIDDEN),
    method("Reload", nullptr, nullptr, manager_method_reload),
    method("Reexecute", nullptr, nullptr, manager_method_reexecute, "",
           CV_BUS_VTABLE_UNPRIVILEGED | CV_BUS_VTABLE_METHOD_NO_REPLY),
    method("Exit", nullptr, nullptr, manager_method_exit, "", 0),
    method("Reboot", nullptr, nullptr, manager_method_reboot, "", MAY_REBOOT),
    method("SoftReboot", "s", nullptr, manager_method_soft_reboot, "new_root\0", MAY_REBOOT),
    method("PowerOff", nullptr, nullptr, manager_method_poweroff, "", MAY_REBOOT),
    method("Halt", nullptr, nullptr, manager_method_halt, "", MAY_REBOOT),
    method("KExec", nullptr, nullptr, manager_method_kexec, "", MAY_REBOOT),
    method("SwitchRoot", "ss", nullptr, manager_method_switch_root, "new_root\0init\0", MAY_REBOOT),
    method("SetEnvironment", "as", nullptr, manager_method_set_environment, "assignments\0"),
    method("UnsetEnvironment", "as", nullptr, manager_method_unset_environment, "names\0"),
    method("UnsetAndSetEnvironment", "asas", nullptr, manager_method_unset_and_set_environment,
           "names\0assignments\0"),
    method("EnqueueMarkedJobs", nullptr, "ao", manager_method_enqueue_marked_jobs, "jobs\0"),
    method("ListUnitFiles", nullptr, "a(ss)", manager_method_list_unit_files, "unit_files\0"),
    method("ListUnitFilesByPatterns", "asas", "a(ss)", manager_method_list_unit_files_by_patterns,
           "states\0patterns\0unit_files\0"),
    method("GetUnitFileState", "s", "s", manager_method_get_unit_file_state, "file\0state\0"),
    method("EnableUnitFiles", "asbb", "b" CHANGES, install<unit_file_enable, FORCE | INFO>,
           "files\0runtime\0force\0carries_install_info\0changes\0"),
    method("DisableUnitFiles", "asb", CHANGES, install<unit_file_disable>, "files\0runtime\0changes\0"),
    method("EnableUnitFilesWithFlags", "ast", "b" CHANGES, install<unit_file_enable, FLAGS | FORCE | INFO>,
           "files\0flags\0carries_install_info\0changes\0"),
    method("DisableUnitFilesWithFlags", "ast", CHANGES, install<unit_file_disable, FLAGS>,
           "files\0flags\0changes\0"),
    method("DisableUnitFilesWithFlagsAndInstallInfo", "ast", "b" CHANGES,
           install<unit_file_disable, FLAGS | INFO>, "files\0flags\0carries_install_info\0changes\0"),
    method("ReenableUnitFiles", "asbb", "b" CHANGES, install<unit_file_reenable, FORCE | INFO>,
           "files\0runtime\0force\0carries_install_info\0changes\0"),
    method("LinkUnitFiles", "asbb", CHANGES, install<unit_file_link, FORCE>,
           "files\0runtime\0force\0changes\0"),
    method("PresetUnitFiles", "asbb", "b" CHANGES, manager_method_preset_unit_files,
           "files\0runtime\0force\0carries_install_info\0changes\0"),
    method("PresetUnitFilesWithMode", "assbb", "b" CHANGES, manager_method_preset_unit_files_with_mode,
           "files\0mode\0runtime\0force\0carries_install_info\0changes\0"),
    method("MaskUnitFiles", "asbb", CHANGES, install<unit_file_mask, FORCE>,
           "files\0runtime\0force\0changes\0"),
    method("UnmaskUnitFiles", "asb", CHANGES, install<unit_file_unmask>, "files\0runtime\0changes\0"),
    method("RevertUnitFiles", "as", CHANGES, manager_method_revert_unit_files, "files\0changes\0"),
    method("SetDefaultTarget", "sb", CHANGES, manager_method_set_default_target, "name\0force\0changes\0"),
    method("GetDefaultTarget", nullptr, "s", manager_method_get_default_target, "name\0"),
    method("PresetAllUnitFiles", "sbb", CHANGES, manager_method_preset_all_unit_files,
           "mode\0runtime\0force\0changes\0"),
    method("AddDependencyUnitFiles", "asssbb", CHANGES, manager_method_add_dependency_unit_files,
           "files\0target\0type\0runtime\0force\0changes\0"),
    method("GetUnitFileLinks", "sb", "as", manager_method_get_unit_file_links, "name\0runtime\0links\0"),
    method("SetExitCode", "y", nullptr, manager_method_set_exit_code, "number\0"),
    method("LookupDynamicUserByName", "s", "u", manager_method_lookup_dynamic_user_by_name, "name\0uid\0"),
    method("LookupDynamicUserByUID", "u", "s", manager_method_lookup_dynamic_user_by_uid, "uid\0name\0"),
    method("GetDynamicUsers", nullptr, "a(us)", manager_method_get_dynamic_users, "users\0"),
    method("DumpUnitFileDescriptorStore", "s", "a(suuutuusu)", manager_method_dump_unit_descriptor_store,
           "name\0entries\0"),

    bus_signal("UnitNew", "so", "id\0unit\0"),
    bus_signal("UnitRemoved", "so", "id\0unit\0"),
    bus_signal("JobNew", "uos", "id\0job\0unit\0"),
    bus_signal("JobRemoved", "uoss", "id\0job\0unit\0result\0"),
    bus_signal("StartupFinished", "tttttt", "firmware\0loader\0kernel\0initrd\0userspace\0total\0"),
    bus_signal("UnitFilesChanged", nullptr),
    bus_signal("Reloading", "b", "active\0"),
    bus_vtable_end(),
};

int emit_manager_signal(cv_bus *bus, const char *name, ...) {
    const cv_bus_vtable *row = std::end(bus_manager_vtable) - 1; // signals stand last
    while (row->type != _CV_BUS_VTABLE_SIGNAL || !streq(row->x.signal.member, name))
        check(row-- > bus_manager_vtable);
    va_list values;
    va_start(values, name);
    const int r = cv_bus_emit_signalv(bus, BUS_MANAGER_PATH, BUS_MANAGER_NAME ".Manager", name,
                                      row->x.signal.signature, values);
    va_end(values);
    return r;
}
