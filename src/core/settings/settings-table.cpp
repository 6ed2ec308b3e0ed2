/*
 * Maps the keys of unit files, written as "Section.Key", to the parser that reads the value, a
 * number for that parser and the offset of the field in the unit's record. The settings are
 * written down as tables for one record each, and groups says which section has which table and
 * where that record lies in the unit. From this the compiler computes the sizes, joins the names
 * into one block of text, and fills an array of items with a hash table over it, so nothing has to
 * be set up at run time. load_fragment_gperf_lookup searches that hash table, and
 * unit_dump_config_items walks the items in the order of the groups. The passes over groups have
 * to run in the same order, because the names and the items are matched by position alone.
 */
#include "core/settings/settings-table.h"

#include "core/settings/setting-parsers.h"
#include "core/unit-types/automount.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/path.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/unit-types/slice.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/swap.h"
#include "core/unit-types/timer.h"
#include "fundamental/check.h"
#include "fundamental/text-basics.h"
#include "shared/conditions/start-conditions.h"
#include "shared/images/image-policy.h"
#include "shared/net/address-prefixes.h"

#include <array>
#include <span>
#include <stddef.h>

// Without an offset the parser gets the whole record that the group belongs to.
struct Setting {
    // The key without its section. join_names puts the section and a dot in front, which lets one
    // table serve several sections.
    const char *key;
    ConfigParserCallback parse = nullptr; // none: the installation of units reads it, not their loading
    // Handed to the parser along with the value. Its meaning depends on the parser: a
    // UnitDependency for config_parse_unit_deps, a resource such as RLIMIT_CPU for
    // config_parse_rlimit, a ConditionType for the conditions.
    int ltype = 0;
    // Counted from the start of the record that the table describes, not from the start of the
    // unit; make_table adds the group's offset. The parser gets an untyped address, so the
    // compiler doesn't notice when the type of the field and the parser don't fit together. Check
    // both when you change an entry or the type of a field.
    size_t offset = 0;
};
// SIZE_MAX can't be the offset of a real field. make_table replaces it by 0, the start of the
// unit, instead of adding it to the group's offset, where the sum would wrap around to one less
// than that offset.
static constexpr size_t WHOLE_UNIT = SIZE_MAX; // for a setting that a group of a part of the unit has

// Offsets count from Unit. The dependency settings have none, since their parser takes the whole
// Unit and learns from ltype which dependency to add. Some keys are two spellings of one setting
// and have equal entries, such as "BindsTo" and "BindTo", or "StartLimitIntervalSec" and
// "StartLimitInterval". "OnFailureIsolate" is different: it has another parser than
// "OnFailureJobMode" but writes the same field, so the two can override each other.
static constexpr Setting unit_settings[] = {
    {"Description", config_parse_unit_string_printf, 0, offsetof(Unit, description)},
    {"Documentation", config_parse_documentation, 0, offsetof(Unit, documentation)},
    {"SourcePath", config_parse_unit_path_printf, 0, offsetof(Unit, source_path)},
    {"Requires", config_parse_unit_deps, UNIT_REQUIRES},
    {"Requisite", config_parse_unit_deps, UNIT_REQUISITE},
    {"Wants", config_parse_unit_deps, UNIT_WANTS},
    {"BindsTo", config_parse_unit_deps, UNIT_BINDS_TO},
    {"BindTo", config_parse_unit_deps, UNIT_BINDS_TO},
    {"Upholds", config_parse_unit_deps, UNIT_UPHOLDS},
    {"Conflicts", config_parse_unit_deps, UNIT_CONFLICTS},
    {"Before", config_parse_unit_deps, UNIT_BEFORE},
    {"After", config_parse_unit_deps, UNIT_AFTER},
    {"OnSuccess", config_parse_unit_deps, UNIT_ON_SUCCESS},
    {"OnFailure", config_parse_unit_deps, UNIT_ON_FAILURE},
    {"PropagatesReloadTo", config_parse_unit_deps, UNIT_PROPAGATES_RELOAD_TO},
    {"PropagateReloadTo", config_parse_unit_deps, UNIT_PROPAGATES_RELOAD_TO},
    {"ReloadPropagatedFrom", config_parse_unit_deps, UNIT_RELOAD_PROPAGATED_FROM},
    {"PropagateReloadFrom", config_parse_unit_deps, UNIT_RELOAD_PROPAGATED_FROM},
    {"PropagatesStopTo", config_parse_unit_deps, UNIT_PROPAGATES_STOP_TO},
    {"StopPropagatedFrom", config_parse_unit_deps, UNIT_STOP_PROPAGATED_FROM},
    {"PartOf", config_parse_unit_deps, UNIT_PART_OF},
    {"JoinsNamespaceOf", config_parse_unit_deps, UNIT_JOINS_NAMESPACE_OF},
    {"RequiresOverridable", config_parse_obsolete_unit_deps, UNIT_REQUIRES},
    {"RequisiteOverridable", config_parse_obsolete_unit_deps, UNIT_REQUISITE},
    {"RequiresMountsFor", config_parse_unit_requires_mounts_for},
    {"StopWhenUnneeded", config_parse_bool, 0, offsetof(Unit, stop_when_unneeded)},
    {"RefuseManualStart", config_parse_bool, 0, offsetof(Unit, refuse_manual_start)},
    {"RefuseManualStop", config_parse_bool, 0, offsetof(Unit, refuse_manual_stop)},
    {"AllowIsolate", config_parse_bool, 0, offsetof(Unit, allow_isolate)},
    {"DefaultDependencies", config_parse_bool, 0, offsetof(Unit, default_dependencies)},
    {"SurviveFinalKillSignal", config_parse_bool, 0, offsetof(Unit, survive_final_kill_signal)},
    {"OnSuccessJobMode", config_parse_job_mode, 0, offsetof(Unit, on_success_job_mode)},
    {"OnFailureJobMode", config_parse_job_mode, 0, offsetof(Unit, on_failure_job_mode)},
    {"OnFailureIsolate", config_parse_job_mode_isolate, 0, offsetof(Unit, on_failure_job_mode)},
    {"IgnoreOnIsolate", config_parse_bool, 0, offsetof(Unit, ignore_on_isolate)},
    {"IgnoreOnSnapshot", config_parse_warn_compat, DISABLED_LEGACY},
    {"JobTimeoutSec", config_parse_job_timeout_sec},
    {"JobRunningTimeoutSec", config_parse_job_running_timeout_sec},
    {"JobTimeoutAction", config_parse_emergency_action, 0, offsetof(Unit, job_timeout_action)},
    {"JobTimeoutRebootArgument", config_parse_unit_string_printf, 0, offsetof(Unit, job_timeout_reboot_arg)},
    {"StartLimitIntervalSec", config_parse_sec, 0, offsetof(Unit, start_ratelimit.interval)},
    {"StartLimitInterval", config_parse_sec, 0, offsetof(Unit, start_ratelimit.interval)},
    {"StartLimitBurst", config_parse_unsigned, 0, offsetof(Unit, start_ratelimit.burst)},
    {"StartLimitAction", config_parse_emergency_action, 0, offsetof(Unit, start_limit_action)},
    {"FailureAction", config_parse_emergency_action, 0, offsetof(Unit, failure_action)},
    {"SuccessAction", config_parse_emergency_action, 0, offsetof(Unit, success_action)},
    {"FailureActionExitStatus", config_parse_exit_status, 0, offsetof(Unit, failure_action_exit_status)},
    {"SuccessActionExitStatus", config_parse_exit_status, 0, offsetof(Unit, success_action_exit_status)},
    {"RebootArgument", config_parse_unit_string_printf, 0, offsetof(Unit, reboot_arg)},
};

// "ConditionHost" and "AssertHost", and so on for each kind. They are listed in the order of these runs.
static constexpr struct {
    // Both ends belong to the run, so a run of a single kind names it twice, as
    // CONDITION_CPU_FEATURE does. A run relies on the order of the enum: a kind added between its
    // ends is picked up without a change here, a kind added outside of all runs needs one.
    ConditionType first, last;
} conditions[] = {
    {CONDITION_PATH_EXISTS, CONDITION_FILE_IS_EXECUTABLE},
    {CONDITION_NEEDS_UPDATE, CONDITION_FIRST_BOOT},
    {CONDITION_ARCHITECTURE, CONDITION_MEMORY},
    {CONDITION_CPU_FEATURE, CONDITION_CPU_FEATURE},
    {CONDITION_CPUS, CONDITION_ENVIRONMENT},
    {CONDITION_USER, CONDITION_CONTROL_GROUP_CONTROLLER},
    {CONDITION_OS_RELEASE, CONDITION_IO_PRESSURE},
};
// Makes one entry for each kind in the runs. The name comes from the table passed in, ltype
// carries the kind, and the offset is the same for all entries because they go into one list.
// condition_takes_path chooses the parser, so that kinds with a path are read as paths and the
// others as plain strings.
static constexpr auto condition_settings(const NameTable<ConditionType, _CONDITION_TYPE_MAX> &names,
                                         size_t offset) {
    // The elements start without a key. The runs must therefore fill the array exactly: with too
    // few entries a key stays uninitialized, with too many the index leaves the array, and in both
    // cases the compiler refuses the constexpr variables made from it.
    std::array<Setting, _CONDITION_TYPE_MAX> settings;
    size_t n = 0;
    // The inner loop counts in an int because an enum has no ++, hence the casts back to
    // ConditionType.
    for (const auto &[first, last] : conditions)
        for (int type = first; type <= last; type++)
            settings[n++] = {names.name(ConditionType(type)),
                             condition_takes_path(ConditionType(type)) ? config_parse_unit_condition_path
                                                                       : config_parse_unit_condition_string,
                             type, offset};
    return settings;
}
// Both arrays come from the same runs, so every kind of condition has its assertion too. They
// differ in the names and in the list of the Unit that the parser adds to.
static constexpr auto unit_conditions = condition_settings(condition_types, offsetof(Unit, conditions)),
                      unit_asserts = condition_settings(assert_types, offsetof(Unit, asserts));
// A table of its own because a group refers to one contiguous array. That way "CollectMode" can
// follow the conditions and assertions, which are generated, in the order of the items and of the
// dump.
static constexpr Setting last_unit_settings[] = {
    {"CollectMode", config_parse_collect_mode, 0, offsetof(Unit, collect_mode)},
};

// The Exec settings share the offset of the array exec_command, and ltype selects the list within
// it. The start limits, "FailureAction" and "RebootArgument" reach through meta into the Unit
// inside the Service, so they set the same fields as their namesakes in the section "Unit".
// "TimeoutSec" and "TimeoutStartSec" have equal entries without a field: their parser gets the
// whole Service and only the key tells the two apart. "NonBlocking" lies in the ExecContext but is
// a setting of services alone, which is why it isn't in execution_settings.
static constexpr Setting service_settings[] = {
    {"PIDFile", config_parse_pid_file, 0, offsetof(Service, pid_file)},
    {"ExecCondition", config_parse_exec, SERVICE_EXEC_CONDITION, offsetof(Service, exec_command)},
    {"ExecStartPre", config_parse_exec, SERVICE_EXEC_START_PRE, offsetof(Service, exec_command)},
    {"ExecStart", config_parse_exec, SERVICE_EXEC_START, offsetof(Service, exec_command)},
    {"ExecStartPost", config_parse_exec, SERVICE_EXEC_START_POST, offsetof(Service, exec_command)},
    {"ExecReload", config_parse_exec, SERVICE_EXEC_RELOAD, offsetof(Service, exec_command)},
    {"ExecStop", config_parse_exec, SERVICE_EXEC_STOP, offsetof(Service, exec_command)},
    {"ExecStopPost", config_parse_exec, SERVICE_EXEC_STOP_POST, offsetof(Service, exec_command)},
    {"RestartSec", config_parse_sec, 0, offsetof(Service, restart_usec)},
    {"RestartSteps", config_parse_unsigned, 0, offsetof(Service, restart_steps)},
    {"RestartMaxDelaySec", config_parse_sec, 0, offsetof(Service, restart_max_delay_usec)},
    {"TimeoutSec", config_parse_service_timeout},
    {"TimeoutStartSec", config_parse_service_timeout},
    {"TimeoutStopSec", config_parse_sec_fix_0, 0, offsetof(Service, timeout_stop_usec)},
    {"TimeoutAbortSec", config_parse_service_timeout_abort},
    {"TimeoutStartFailureMode", config_parse_service_timeout_failure_mode, 0,
     offsetof(Service, timeout_start_failure_mode)},
    {"TimeoutStopFailureMode", config_parse_service_timeout_failure_mode, 0,
     offsetof(Service, timeout_stop_failure_mode)},
    {"RuntimeMaxSec", config_parse_sec, 0, offsetof(Service, runtime_max_usec)},
    {"RuntimeRandomizedExtraSec", config_parse_sec, 0, offsetof(Service, runtime_rand_extra_usec)},
    {"WatchdogSec", config_parse_sec, 0, offsetof(Service, watchdog_usec)},
    {"StartLimitInterval", config_parse_sec, 0, offsetof(Service, meta.start_ratelimit.interval)},
    {"StartLimitBurst", config_parse_unsigned, 0, offsetof(Service, meta.start_ratelimit.burst)},
    {"StartLimitAction", config_parse_emergency_action, 0, offsetof(Service, meta.start_limit_action)},
    {"FailureAction", config_parse_emergency_action, 0, offsetof(Service, meta.failure_action)},
    {"RebootArgument", config_parse_unit_string_printf, 0, offsetof(Service, meta.reboot_arg)},
    {"Type", config_parse_service_type, 0, offsetof(Service, type)},
    {"ExitType", config_parse_service_exit_type, 0, offsetof(Service, exit_type)},
    {"Restart", config_parse_service_restart, 0, offsetof(Service, restart)},
    {"RestartMode", config_parse_service_restart_mode, 0, offsetof(Service, restart_mode)},
    {"PermissionsStartOnly", config_parse_bool, 0, offsetof(Service, permissions_start_only)},
    {"RootDirectoryStartOnly", config_parse_bool, 0, offsetof(Service, root_directory_start_only)},
    {"RemainAfterExit", config_parse_bool, 0, offsetof(Service, remain_after_exit)},
    {"GuessMainPID", config_parse_bool, 0, offsetof(Service, guess_main_pid)},
    {"RestartPreventExitStatus", config_parse_set_status, 0, offsetof(Service, restart_prevent_status)},
    {"RestartForceExitStatus", config_parse_set_status, 0, offsetof(Service, restart_force_status)},
    {"SuccessExitStatus", config_parse_set_status, 0, offsetof(Service, success_status)},
    {"SysVStartPriority", config_parse_warn_compat, DISABLED_LEGACY},
    {"NonBlocking", config_parse_bool, 0, offsetof(Service, exec_context.non_blocking)},
    {"BusName", config_parse_bus_name, 0, offsetof(Service, bus_name)},
    {"FileDescriptorStoreMax", config_parse_unsigned, 0, offsetof(Service, n_fd_store_max)},
    {"FileDescriptorStorePreserve", config_parse_exec_preserve_mode, 0,
     offsetof(Service, fd_store_preserve_mode)},
    {"NotifyAccess", config_parse_notify_access, 0, offsetof(Service, notify_access)},
    {"Sockets", config_parse_service_sockets},
    {"BusPolicy", config_parse_warn_compat, DISABLED_LEGACY},
    {"USBFunctionDescriptors", config_parse_unit_path_printf, 0, offsetof(Service, usb_function_descriptors)},
    {"USBFunctionStrings", config_parse_unit_path_printf, 0, offsetof(Service, usb_function_strings)},
    {"OOMPolicy", config_parse_oom_policy, 0, offsetof(Service, oom_policy)},
    {"OpenFile", config_parse_open_file, 0, offsetof(Service, open_files)},
    {"ReloadSignal", config_parse_signal, 0, offsetof(Service, reload_signal)},
};

// The Listen settings hand the whole Socket to their parser. ltype gives the type of port, but
// "ListenStream", "ListenDatagram", "ListenSequentialPacket" and "ListenNetlink" all pass
// SOCKET_SOCKET, so the parser needs the key to tell these four apart. Renaming one of them here
// therefore concerns the parser as well. The Exec settings select their list by ltype, as those of
// services do, but with the constants of sockets.
static constexpr Setting socket_settings[] = {
    {"ListenStream", config_parse_socket_listen, SOCKET_SOCKET},
    {"ListenDatagram", config_parse_socket_listen, SOCKET_SOCKET},
    {"ListenSequentialPacket", config_parse_socket_listen, SOCKET_SOCKET},
    {"ListenFIFO", config_parse_socket_listen, SOCKET_FIFO},
    {"ListenNetlink", config_parse_socket_listen, SOCKET_SOCKET},
    {"ListenSpecial", config_parse_socket_listen, SOCKET_SPECIAL},
    {"ListenMessageQueue", config_parse_socket_listen, SOCKET_MESSAGE_QUEUE},
    {"ListenUSBFunction", config_parse_socket_listen, SOCKET_USB_FUNCTION},
    {"SocketProtocol", config_parse_socket_protocol, 0, offsetof(Socket, socket_protocol)},
    {"BindIPv6Only", config_parse_socket_bind, 0, offsetof(Socket, bind_ipv6_only)},
    {"Backlog", config_parse_unsigned, 0, offsetof(Socket, backlog)},
    {"BindToDevice", config_parse_socket_bindtodevice, 0, offsetof(Socket, bind_to_device)},
    {"ExecStartPre", config_parse_exec, SOCKET_EXEC_START_PRE, offsetof(Socket, exec_command)},
    {"ExecStartPost", config_parse_exec, SOCKET_EXEC_START_POST, offsetof(Socket, exec_command)},
    {"ExecStopPre", config_parse_exec, SOCKET_EXEC_STOP_PRE, offsetof(Socket, exec_command)},
    {"ExecStopPost", config_parse_exec, SOCKET_EXEC_STOP_POST, offsetof(Socket, exec_command)},
    {"TimeoutSec", config_parse_sec_fix_0, 0, offsetof(Socket, timeout_usec)},
    {"SocketUser", config_parse_user_group_compat, 0, offsetof(Socket, user)},
    {"SocketGroup", config_parse_user_group_compat, 0, offsetof(Socket, group)},
    {"SocketMode", config_parse_mode, 0, offsetof(Socket, socket_mode)},
    {"DirectoryMode", config_parse_mode, 0, offsetof(Socket, directory_mode)},
    {"Accept", config_parse_bool, 0, offsetof(Socket, accept)},
    {"FlushPending", config_parse_bool, 0, offsetof(Socket, flush_pending)},
    {"Writable", config_parse_bool, 0, offsetof(Socket, writable)},
    {"MaxConnections", config_parse_unsigned, 0, offsetof(Socket, max_connections)},
    {"MaxConnectionsPerSource", config_parse_unsigned, 0, offsetof(Socket, max_connections_per_source)},
    {"KeepAlive", config_parse_bool, 0, offsetof(Socket, keep_alive)},
    {"KeepAliveTimeSec", config_parse_sec, 0, offsetof(Socket, keep_alive_time)},
    {"KeepAliveIntervalSec", config_parse_sec, 0, offsetof(Socket, keep_alive_interval)},
    {"KeepAliveProbes", config_parse_unsigned, 0, offsetof(Socket, keep_alive_cnt)},
    {"DeferAcceptSec", config_parse_sec, 0, offsetof(Socket, defer_accept)},
    {"NoDelay", config_parse_bool, 0, offsetof(Socket, no_delay)},
    {"Priority", config_parse_int, 0, offsetof(Socket, priority)},
    {"ReceiveBuffer", config_parse_iec_size, 0, offsetof(Socket, receive_buffer)},
    {"SendBuffer", config_parse_iec_size, 0, offsetof(Socket, send_buffer)},
    {"IPTOS", config_parse_ip_tos, 0, offsetof(Socket, ip_tos)},
    {"IPTTL", config_parse_int, 0, offsetof(Socket, ip_ttl)},
    {"Mark", config_parse_int, 0, offsetof(Socket, mark)},
    {"PipeSize", config_parse_iec_size, 0, offsetof(Socket, pipe_size)},
    {"FreeBind", config_parse_bool, 0, offsetof(Socket, free_bind)},
    {"Transparent", config_parse_bool, 0, offsetof(Socket, transparent)},
    {"Broadcast", config_parse_bool, 0, offsetof(Socket, broadcast)},
    {"PassCredentials", config_parse_bool, 0, offsetof(Socket, pass_cred)},
    {"PassSecurity", config_parse_bool, 0, offsetof(Socket, pass_sec)},
    {"PassPacketInfo", config_parse_bool, 0, offsetof(Socket, pass_pktinfo)},
    {"Timestamping", config_parse_socket_timestamping, 0, offsetof(Socket, timestamping)},
    {"TCPCongestion", config_parse_string, 0, offsetof(Socket, tcp_congestion)},
    {"ReusePort", config_parse_bool, 0, offsetof(Socket, reuse_port)},
    {"MessageQueueMaxMessages", config_parse_long, 0, offsetof(Socket, mq_maxmsg)},
    {"MessageQueueMessageSize", config_parse_long, 0, offsetof(Socket, mq_msgsize)},
    {"RemoveOnStop", config_parse_bool, 0, offsetof(Socket, remove_on_stop)},
    {"Symlinks", config_parse_unit_path_strv_printf, 0, offsetof(Socket, symlinks)},
    {"FileDescriptorName", config_parse_fdname},
    {"Service", config_parse_socket_service},
    {"TriggerLimitIntervalSec", config_parse_sec, 0, offsetof(Socket, trigger_limit.interval)},
    {"TriggerLimitBurst", config_parse_unsigned, 0, offsetof(Socket, trigger_limit.burst)},
    {"PollLimitIntervalSec", config_parse_sec, 0, offsetof(Socket, poll_limit_interval)},
    {"PollLimitBurst", config_parse_unsigned, 0, offsetof(Socket, poll_limit_burst)},
    {"SmackLabel", config_parse_unit_string_printf, 0, offsetof(Socket, smack)},
    {"SmackLabelIPIn", config_parse_unit_string_printf, 0, offsetof(Socket, smack_ip_in)},
    {"SmackLabelIPOut", config_parse_unit_string_printf, 0, offsetof(Socket, smack_ip_out)},
    {"SELinuxContextFromNet", config_parse_bool, 0, offsetof(Socket, selinux_context_from_net)},
};

// The source, the type and the options go into parameters_fragment, the parameters that come from
// the unit file. "What" is read as a string here, whereas swap_settings reads its "What" as a
// path. "Where" leaves ltype at 0, so a bad path is ignored with a warning and doesn't keep the
// unit from loading.
static constexpr Setting mount_settings[] = {
    {"What", config_parse_unit_string_printf, 0, offsetof(Mount, parameters_fragment.what)},
    {"Where", config_parse_unit_path_printf, 0, offsetof(Mount, where)},
    {"Options", config_parse_unit_string_printf, 0, offsetof(Mount, parameters_fragment.options)},
    {"Type", config_parse_unit_string_printf, 0, offsetof(Mount, parameters_fragment.fstype)},
    {"TimeoutSec", config_parse_sec_fix_0, 0, offsetof(Mount, timeout_usec)},
    {"DirectoryMode", config_parse_mode, 0, offsetof(Mount, directory_mode)},
    {"SloppyOptions", config_parse_bool, 0, offsetof(Mount, sloppy_options)},
    {"LazyUnmount", config_parse_bool, 0, offsetof(Mount, lazy_unmount)},
    {"ForceUnmount", config_parse_bool, 0, offsetof(Mount, force_unmount)},
    {"ReadWriteOnly", config_parse_bool, 0, offsetof(Mount, read_write_only)},
};

// An automount has just these settings besides those of "Unit" and "Install". No group gives it an
// ExecContext, a CGroupContext or a KillContext, so keys such as "Slice" aren't found in its
// section.
static constexpr Setting automount_settings[] = {
    {"Where", config_parse_unit_path_printf, 0, offsetof(Automount, where)},
    {"ExtraOptions", config_parse_unit_string_printf, 0, offsetof(Automount, extra_options)},
    {"DirectoryMode", config_parse_mode, 0, offsetof(Automount, directory_mode)},
    {"TimeoutIdleSec", config_parse_sec_fix_0, 0, offsetof(Automount, timeout_idle_usec)},
};

// "Priority" has no offset, so its parser gets the whole Swap and decides itself which fields to
// write. The other entries name their field.
static constexpr Setting swap_settings[] = {
    {"What", config_parse_unit_path_printf, 0, offsetof(Swap, parameters_fragment.what)},
    {"Priority", config_parse_swap_priority},
    {"Options", config_parse_unit_string_printf, 0, offsetof(Swap, parameters_fragment.options)},
    {"TimeoutSec", config_parse_sec_fix_0, 0, offsetof(Swap, timeout_usec)},
};

// The settings from "OnCalendar" to "OnUnitInactiveSec" pass the whole Timer, and ltype tells the
// parser what the time is measured from. "OnClockChange" and "OnTimezoneChange" look similar but
// are plain booleans with a field each. "Unit" also lacks an offset; its parser works on the Unit
// at the start of the record.
static constexpr Setting timer_settings[] = {
    {"OnCalendar", config_parse_timer, TIMER_CALENDAR},
    {"OnActiveSec", config_parse_timer, TIMER_ACTIVE},
    {"OnBootSec", config_parse_timer, TIMER_BOOT},
    {"OnStartupSec", config_parse_timer, TIMER_STARTUP},
    {"OnUnitActiveSec", config_parse_timer, TIMER_UNIT_ACTIVE},
    {"OnUnitInactiveSec", config_parse_timer, TIMER_UNIT_INACTIVE},
    {"OnClockChange", config_parse_bool, 0, offsetof(Timer, on_clock_change)},
    {"OnTimezoneChange", config_parse_bool, 0, offsetof(Timer, on_timezone_change)},
    {"Persistent", config_parse_bool, 0, offsetof(Timer, persistent)},
    {"WakeSystem", config_parse_bool, 0, offsetof(Timer, wake_system)},
    {"RemainAfterElapse", config_parse_bool, 0, offsetof(Timer, remain_after_elapse)},
    {"FixedRandomDelay", config_parse_bool, 0, offsetof(Timer, fixed_random_delay)},
    {"AccuracySec", config_parse_sec, 0, offsetof(Timer, accuracy_usec)},
    {"RandomizedDelaySec", config_parse_sec, 0, offsetof(Timer, random_usec)},
    {"Unit", config_parse_trigger_unit},
};

// The five settings that name a path to watch have equal entries: no ltype and no offset. The
// parser gets the whole Path and has to take the kind of watch from the key, so a new kind needs a
// change there and not just a line here.
static constexpr Setting path_settings[] = {
    {"PathExists", config_parse_path_spec},
    {"PathExistsGlob", config_parse_path_spec},
    {"PathChanged", config_parse_path_spec},
    {"PathModified", config_parse_path_spec},
    {"DirectoryNotEmpty", config_parse_path_spec},
    {"Unit", config_parse_trigger_unit},
    {"MakeDirectory", config_parse_bool, 0, offsetof(Path, make_directory)},
    {"DirectoryMode", config_parse_mode, 0, offsetof(Path, directory_mode)},
    {"TriggerLimitIntervalSec", config_parse_sec, 0, offsetof(Path, trigger_limit.interval)},
    {"TriggerLimitBurst", config_parse_unsigned, 0, offsetof(Path, trigger_limit.burst)},
};

// "TimeoutStopSec" is read with config_parse_sec here, but with config_parse_sec_fix_0 in
// service_settings. The two entries aren't interchangeable although the key is the same.
static constexpr Setting scope_settings[] = {
    {"RuntimeMaxSec", config_parse_sec, 0, offsetof(Scope, runtime_max_usec)},
    {"RuntimeRandomizedExtraSec", config_parse_sec, 0, offsetof(Scope, runtime_rand_extra_usec)},
    {"TimeoutStopSec", config_parse_sec, 0, offsetof(Scope, timeout_stop_usec)},
    {"OOMPolicy", config_parse_oom_policy, 0, offsetof(Scope, oom_policy)},
};

// These entries exist so that a lookup finds the keys. Their parser is null, so whoever uses the
// item has to test for that before calling it. The dump lists them with the kind "OTHER".
static constexpr Setting install_settings[] = {
    {"Alias"}, {"WantedBy"}, {"RequiredBy"}, {"UpheldBy"}, {"Also"}, {"DefaultInstance"},
};

// Offsets count from ExecContext, since services, sockets, mounts and swaps all use this table.
// Several keys can aim at one field: "ReadWriteDirectories" and "ReadWritePaths" extend the same
// list, "SyslogFacility" and "SyslogLevel" both work on syslog_priority, "NUMAPolicy" and
// "NUMAMask" on numa_policy. The limits share the array rlimit and select the element by ltype.
// "BindPaths" and "BindReadOnlyPaths" have equal entries and are told apart by the key, as are
// "StandardOutput" and "StandardError". For paths, an ltype of 1 makes a bad value fatal, so a
// wrong "RootDirectory" stops the unit from loading.
static constexpr Setting execution_settings[] = {
    {"WorkingDirectory", config_parse_working_directory},
    {"RootDirectory", config_parse_unit_path_printf, 1, offsetof(ExecContext, root_directory)},
    {"RootImage", config_parse_unit_path_printf, 1, offsetof(ExecContext, root_image)},
    {"RootImageOptions", config_parse_root_image_options},
    {"RootImagePolicy", config_parse_image_policy, 0, offsetof(ExecContext, root_image_policy)},
    {"RootHash", config_parse_exec_root_hash},
    {"RootHashSignature", config_parse_exec_root_hash_sig},
    {"RootVerity", config_parse_unit_path_printf, 1, offsetof(ExecContext, root_verity)},
    {"RootEphemeral", config_parse_bool, 0, offsetof(ExecContext, root_ephemeral)},
    {"ExtensionDirectories", config_parse_namespace_path_strv, 0,
     offsetof(ExecContext, extension_directories)},
    {"ExtensionImages", config_parse_extension_images},
    {"ExtensionImagePolicy", config_parse_image_policy, 0, offsetof(ExecContext, extension_image_policy)},
    {"MountImages", config_parse_mount_images},
    {"MountImagePolicy", config_parse_image_policy, 0, offsetof(ExecContext, mount_image_policy)},
    {"User", config_parse_user_group_compat, 0, offsetof(ExecContext, user)},
    {"Group", config_parse_user_group_compat, 0, offsetof(ExecContext, group)},
    {"SupplementaryGroups", config_parse_user_group_strv_compat, 0,
     offsetof(ExecContext, supplementary_groups)},
    {"SetLoginEnvironment", config_parse_tristate, 0, offsetof(ExecContext, set_login_environment)},
    {"Nice", config_parse_exec_nice},
    {"OOMScoreAdjust", config_parse_exec_oom_score_adjust},
    {"CoredumpFilter", config_parse_exec_coredump_filter},
    {"IOSchedulingClass", config_parse_exec_io_class},
    {"IOSchedulingPriority", config_parse_exec_io_priority},
    {"CPUSchedulingPolicy", config_parse_exec_cpu_sched_policy},
    {"CPUSchedulingPriority", config_parse_exec_cpu_sched_prio},
    {"CPUSchedulingResetOnFork", config_parse_bool, 0, offsetof(ExecContext, cpu_sched_reset_on_fork)},
    {"CPUAffinity", config_parse_exec_cpu_affinity},
    {"NUMAPolicy", config_parse_numa_policy, 0, offsetof(ExecContext, numa_policy)},
    {"NUMAMask", config_parse_numa_mask, 0, offsetof(ExecContext, numa_policy)},
    {"UMask", config_parse_mode, 0, offsetof(ExecContext, umask)},
    {"Environment", config_parse_environ, 0, offsetof(ExecContext, environment)},
    {"EnvironmentFile", config_parse_unit_env_file, 0, offsetof(ExecContext, environment_files)},
    {"PassEnvironment", config_parse_pass_environ, 0, offsetof(ExecContext, pass_environment)},
    {"UnsetEnvironment", config_parse_unset_environ, 0, offsetof(ExecContext, unset_environment)},
    {"DynamicUser", config_parse_bool, 1, offsetof(ExecContext, dynamic_user)},
    {"RemoveIPC", config_parse_bool, 0, offsetof(ExecContext, remove_ipc)},
    {"StandardInput", config_parse_exec_input},
    {"StandardOutput", config_parse_exec_output},
    {"StandardError", config_parse_exec_output},
    {"StandardInputText", config_parse_exec_input_text},
    {"StandardInputData", config_parse_exec_input_data},
    {"TTYPath", config_parse_unit_path_printf, 0, offsetof(ExecContext, tty_path)},
    {"TTYReset", config_parse_bool, 0, offsetof(ExecContext, tty_reset)},
    {"TTYVHangup", config_parse_bool, 0, offsetof(ExecContext, tty_vhangup)},
    {"TTYVTDisallocate", config_parse_bool, 0, offsetof(ExecContext, tty_vt_disallocate)},
    {"TTYRows", config_parse_tty_size, 0, offsetof(ExecContext, tty_rows)},
    {"TTYColumns", config_parse_tty_size, 0, offsetof(ExecContext, tty_cols)},
    {"SyslogIdentifier", config_parse_unit_string_printf, 0, offsetof(ExecContext, syslog_identifier)},
    {"SyslogFacility", config_parse_log_facility, 0, offsetof(ExecContext, syslog_priority)},
    {"SyslogLevel", config_parse_log_level, 0, offsetof(ExecContext, syslog_priority)},
    {"SyslogLevelPrefix", config_parse_bool, 0, offsetof(ExecContext, syslog_level_prefix)},
    {"LogLevelMax", config_parse_log_level, 0, offsetof(ExecContext, log_level_max)},
    {"LogRateLimitIntervalSec", config_parse_sec, 0, offsetof(ExecContext, log_ratelimit_interval_usec)},
    {"LogRateLimitBurst", config_parse_unsigned, 0, offsetof(ExecContext, log_ratelimit_burst)},
    {"LogExtraFields", config_parse_log_extra_fields},
    {"LogFilterPatterns", config_parse_log_filter_patterns},
    {"Capabilities", config_parse_warn_compat, DISABLED_LEGACY},
    {"SecureBits", config_parse_exec_secure_bits, 0, offsetof(ExecContext, secure_bits)},
    {"CapabilityBoundingSet", config_parse_capability_set, 0, offsetof(ExecContext, capability_bounding_set)},
    {"AmbientCapabilities", config_parse_capability_set, 0, offsetof(ExecContext, capability_ambient_set)},
    {"TimerSlackNSec", config_parse_nsec, 0, offsetof(ExecContext, timer_slack_nsec)},
    {"NoNewPrivileges", config_parse_bool, 0, offsetof(ExecContext, no_new_privileges)},
    {"KeyringMode", config_parse_exec_keyring_mode, 0, offsetof(ExecContext, keyring_mode)},
    {"ProtectProc", config_parse_protect_proc, 0, offsetof(ExecContext, protect_proc)},
    {"ProcSubset", config_parse_proc_subset, 0, offsetof(ExecContext, proc_subset)},
    {"SystemCallFilter", config_parse_syscall_filter},
    {"SystemCallArchitectures", config_parse_syscall_archs, 0, offsetof(ExecContext, syscall_archs)},
    {"SystemCallErrorNumber", config_parse_syscall_errno, 0, offsetof(ExecContext, syscall_errno)},
    {"SystemCallLog", config_parse_syscall_log},
    {"MemoryDenyWriteExecute", config_parse_bool, 0, offsetof(ExecContext, memory_deny_write_execute)},
    {"RestrictNamespaces", config_parse_restrict_namespaces},
    {"RestrictRealtime", config_parse_bool, 0, offsetof(ExecContext, restrict_realtime)},
    {"RestrictSUIDSGID", config_parse_bool, 0, offsetof(ExecContext, restrict_suid_sgid)},
    {"RestrictAddressFamilies", config_parse_address_families},
    {"LockPersonality", config_parse_bool, 0, offsetof(ExecContext, lock_personality)},
    {"RestrictFileSystems", config_parse_restrict_filesystems},
    {"LimitCPU", config_parse_rlimit, RLIMIT_CPU, offsetof(ExecContext, rlimit)},
    {"LimitFSIZE", config_parse_rlimit, RLIMIT_FSIZE, offsetof(ExecContext, rlimit)},
    {"LimitDATA", config_parse_rlimit, RLIMIT_DATA, offsetof(ExecContext, rlimit)},
    {"LimitSTACK", config_parse_rlimit, RLIMIT_STACK, offsetof(ExecContext, rlimit)},
    {"LimitCORE", config_parse_rlimit, RLIMIT_CORE, offsetof(ExecContext, rlimit)},
    {"LimitRSS", config_parse_rlimit, RLIMIT_RSS, offsetof(ExecContext, rlimit)},
    {"LimitNOFILE", config_parse_rlimit, RLIMIT_NOFILE, offsetof(ExecContext, rlimit)},
    {"LimitAS", config_parse_rlimit, RLIMIT_AS, offsetof(ExecContext, rlimit)},
    {"LimitNPROC", config_parse_rlimit, RLIMIT_NPROC, offsetof(ExecContext, rlimit)},
    {"LimitMEMLOCK", config_parse_rlimit, RLIMIT_MEMLOCK, offsetof(ExecContext, rlimit)},
    {"LimitLOCKS", config_parse_rlimit, RLIMIT_LOCKS, offsetof(ExecContext, rlimit)},
    {"LimitSIGPENDING", config_parse_rlimit, RLIMIT_SIGPENDING, offsetof(ExecContext, rlimit)},
    {"LimitMSGQUEUE", config_parse_rlimit, RLIMIT_MSGQUEUE, offsetof(ExecContext, rlimit)},
    {"LimitNICE", config_parse_rlimit, RLIMIT_NICE, offsetof(ExecContext, rlimit)},
    {"LimitRTPRIO", config_parse_rlimit, RLIMIT_RTPRIO, offsetof(ExecContext, rlimit)},
    {"LimitRTTIME", config_parse_rlimit, RLIMIT_RTTIME, offsetof(ExecContext, rlimit)},
    {"ReadWriteDirectories", config_parse_namespace_path_strv, 0, offsetof(ExecContext, read_write_paths)},
    {"ReadOnlyDirectories", config_parse_namespace_path_strv, 0, offsetof(ExecContext, read_only_paths)},
    {"InaccessibleDirectories", config_parse_namespace_path_strv, 0,
     offsetof(ExecContext, inaccessible_paths)},
    {"ReadWritePaths", config_parse_namespace_path_strv, 0, offsetof(ExecContext, read_write_paths)},
    {"ReadOnlyPaths", config_parse_namespace_path_strv, 0, offsetof(ExecContext, read_only_paths)},
    {"InaccessiblePaths", config_parse_namespace_path_strv, 0, offsetof(ExecContext, inaccessible_paths)},
    {"ExecPaths", config_parse_namespace_path_strv, 0, offsetof(ExecContext, exec_paths)},
    {"NoExecPaths", config_parse_namespace_path_strv, 0, offsetof(ExecContext, no_exec_paths)},
    {"ExecSearchPath", config_parse_colon_separated_paths, 0, offsetof(ExecContext, exec_search_path)},
    {"BindPaths", config_parse_bind_paths},
    {"BindReadOnlyPaths", config_parse_bind_paths},
    {"TemporaryFileSystem", config_parse_temporary_filesystems},
    {"PrivateTmp", config_parse_bool, 0, offsetof(ExecContext, private_tmp)},
    {"PrivateDevices", config_parse_bool, 0, offsetof(ExecContext, private_devices)},
    {"ProtectKernelTunables", config_parse_bool, 0, offsetof(ExecContext, protect_kernel_tunables)},
    {"ProtectKernelModules", config_parse_bool, 0, offsetof(ExecContext, protect_kernel_modules)},
    {"ProtectKernelLogs", config_parse_bool, 0, offsetof(ExecContext, protect_kernel_logs)},
    {"ProtectClock", config_parse_bool, 0, offsetof(ExecContext, protect_clock)},
    {"ProtectControlGroups", config_parse_bool, 0, offsetof(ExecContext, protect_control_groups)},
    {"NetworkNamespacePath", config_parse_unit_path_printf, 0, offsetof(ExecContext, network_namespace_path)},
    {"IPCNamespacePath", config_parse_unit_path_printf, 0, offsetof(ExecContext, ipc_namespace_path)},
    {"LogNamespace", config_parse_log_namespace},
    {"PrivateNetwork", config_parse_bool, 0, offsetof(ExecContext, private_network)},
    {"PrivateUsers", config_parse_bool, 0, offsetof(ExecContext, private_users)},
    {"PrivateMounts", config_parse_tristate, 0, offsetof(ExecContext, private_mounts)},
    {"PrivateIPC", config_parse_bool, 0, offsetof(ExecContext, private_ipc)},
    {"ProtectSystem", config_parse_protect_system, 0, offsetof(ExecContext, protect_system)},
    {"ProtectHome", config_parse_protect_home, 0, offsetof(ExecContext, protect_home)},
    {"MountFlags", config_parse_exec_mount_propagation_flag, 0,
     offsetof(ExecContext, mount_propagation_flag)},
    {"MountAPIVFS", config_parse_exec_mount_apivfs},
    {"Personality", config_parse_personality, 0, offsetof(ExecContext, personality)},
    {"RuntimeDirectoryPreserve", config_parse_exec_preserve_mode, 0,
     offsetof(ExecContext, runtime_directory_preserve_mode)},
    {"RuntimeDirectoryMode", config_parse_mode, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_RUNTIME].mode)},
    {"RuntimeDirectory", config_parse_exec_directories, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_RUNTIME])},
    {"StateDirectoryMode", config_parse_mode, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_STATE].mode)},
    {"StateDirectory", config_parse_exec_directories, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_STATE])},
    {"CacheDirectoryMode", config_parse_mode, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_CACHE].mode)},
    {"CacheDirectory", config_parse_exec_directories, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_CACHE])},
    {"LogsDirectoryMode", config_parse_mode, 0, offsetof(ExecContext, directories[EXEC_DIRECTORY_LOGS].mode)},
    {"LogsDirectory", config_parse_exec_directories, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_LOGS])},
    {"ConfigurationDirectoryMode", config_parse_mode, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_CONFIGURATION].mode)},
    {"ConfigurationDirectory", config_parse_exec_directories, 0,
     offsetof(ExecContext, directories[EXEC_DIRECTORY_CONFIGURATION])},
    {"SetCredential", config_parse_set_credential},
    {"SetCredentialEncrypted", config_parse_set_credential, 1},
    {"LoadCredential", config_parse_load_credential},
    {"LoadCredentialEncrypted", config_parse_load_credential, 1},
    {"ImportCredential", config_parse_import_credential},
    {"TimeoutCleanSec", config_parse_sec, 0, offsetof(ExecContext, timeout_clean_usec)},
    {"PAMName", config_parse_unit_string_printf, 0, offsetof(ExecContext, pam_name)},
    {"IgnoreSIGPIPE", config_parse_bool, 0, offsetof(ExecContext, ignore_sigpipe)},
    {"UtmpIdentifier", config_parse_unit_string_printf, 0, offsetof(ExecContext, utmp_id)},
    {"UtmpMode", config_parse_exec_utmp_mode, 0, offsetof(ExecContext, utmp_mode)},
    {"SELinuxContext", config_parse_exec_selinux_context},
    {"AppArmorProfile", config_parse_apparmor_profile_of_client},
    {"SmackProcessLabel", config_parse_exec_smack_process_label},
    {"ProtectHostname", config_parse_bool, 0, offsetof(ExecContext, protect_hostname)},
    {"MemoryKSM", config_parse_tristate, 0, offsetof(ExecContext, memory_ksm)},
};

// Offsets count from CGroupContext, which services, sockets, mounts, swaps, slices and scopes
// have. "Slice" is the exception: its parser works on the Unit, so WHOLE_UNIT cancels the offset
// of the group. The memory limits share one parser that gets the whole CGroupContext and picks the
// field by the key, and the limits of I/O bandwidth and operations do likewise. A new limit of
// this sort needs its key in the parser too.
static constexpr Setting group_settings[] = {
    {"Slice", config_parse_unit_slice, 0, WHOLE_UNIT},
    {"AllowedCPUs", config_parse_allowed_cpuset, 0, offsetof(CGroupContext, allowed_cpus)},
    {"StartupAllowedCPUs", config_parse_allowed_cpuset, 0, offsetof(CGroupContext, startup_allowed_cpus)},
    {"AllowedMemoryNodes", config_parse_allowed_cpuset, 0, offsetof(CGroupContext, allowed_memory_nodes)},
    {"StartupAllowedMemoryNodes", config_parse_allowed_cpuset, 0,
     offsetof(CGroupContext, startup_allowed_memory_nodes)},
    {"CPUAccounting", config_parse_bool, 0, offsetof(CGroupContext, cpu_accounting)},
    {"CPUWeight", config_parse_cg_cpu_weight, 0, offsetof(CGroupContext, cpu_weight)},
    {"StartupCPUWeight", config_parse_cg_cpu_weight, 0, offsetof(CGroupContext, startup_cpu_weight)},
    {"CPUShares", config_parse_cpu_shares, 0, offsetof(CGroupContext, cpu_shares)},
    {"StartupCPUShares", config_parse_cpu_shares, 0, offsetof(CGroupContext, startup_cpu_shares)},
    {"CPUQuota", config_parse_cpu_quota},
    {"CPUQuotaPeriodSec", config_parse_sec_def_infinity, 0, offsetof(CGroupContext, cpu_quota_period_usec)},
    {"MemoryAccounting", config_parse_bool, 0, offsetof(CGroupContext, memory_accounting)},
    {"MemoryMin", config_parse_memory_limit},
    {"DefaultMemoryMin", config_parse_memory_limit},
    {"DefaultMemoryLow", config_parse_memory_limit},
    {"DefaultStartupMemoryLow", config_parse_memory_limit},
    {"MemoryLow", config_parse_memory_limit},
    {"StartupMemoryLow", config_parse_memory_limit},
    {"MemoryHigh", config_parse_memory_limit},
    {"StartupMemoryHigh", config_parse_memory_limit},
    {"MemoryMax", config_parse_memory_limit},
    {"StartupMemoryMax", config_parse_memory_limit},
    {"MemorySwapMax", config_parse_memory_limit},
    {"StartupMemorySwapMax", config_parse_memory_limit},
    {"MemoryZSwapMax", config_parse_memory_limit},
    {"StartupMemoryZSwapMax", config_parse_memory_limit},
    {"MemoryLimit", config_parse_memory_limit},
    {"DeviceAllow", config_parse_device_allow},
    {"DevicePolicy", config_parse_device_policy, 0, offsetof(CGroupContext, device_policy)},
    {"IOAccounting", config_parse_bool, 0, offsetof(CGroupContext, io_accounting)},
    {"IOWeight", config_parse_cg_weight, 0, offsetof(CGroupContext, io_weight)},
    {"StartupIOWeight", config_parse_cg_weight, 0, offsetof(CGroupContext, startup_io_weight)},
    {"IODeviceWeight", config_parse_io_device_weight},
    {"IOReadBandwidthMax", config_parse_io_limit},
    {"IOWriteBandwidthMax", config_parse_io_limit},
    {"IOReadIOPSMax", config_parse_io_limit},
    {"IOWriteIOPSMax", config_parse_io_limit},
    {"IODeviceLatencyTargetSec", config_parse_io_device_latency},
    {"BlockIOAccounting", config_parse_bool, 0, offsetof(CGroupContext, blockio_accounting)},
    {"BlockIOWeight", config_parse_blockio_weight, 0, offsetof(CGroupContext, blockio_weight)},
    {"StartupBlockIOWeight", config_parse_blockio_weight, 0, offsetof(CGroupContext, startup_blockio_weight)},
    {"BlockIODeviceWeight", config_parse_blockio_device_weight},
    {"BlockIOReadBandwidth", config_parse_blockio_bandwidth},
    {"BlockIOWriteBandwidth", config_parse_blockio_bandwidth},
    {"TasksAccounting", config_parse_bool, 0, offsetof(CGroupContext, tasks_accounting)},
    {"TasksMax", config_parse_tasks_max, 0, offsetof(CGroupContext, tasks_max)},
    {"Delegate", config_parse_delegate},
    {"DelegateSubgroup", config_parse_delegate_subgroup},
    {"DisableControllers", config_parse_disable_controllers},
    {"IPAccounting", config_parse_bool, 0, offsetof(CGroupContext, ip_accounting)},
    {"IPAddressAllow", config_parse_in_addr_prefixes, 0, offsetof(CGroupContext, ip_address_allow)},
    {"IPAddressDeny", config_parse_in_addr_prefixes, 0, offsetof(CGroupContext, ip_address_deny)},
    {"IPIngressFilterPath", config_parse_ip_filter_bpf_progs, 0,
     offsetof(CGroupContext, ip_ingress_filter_paths)},
    {"IPEgressFilterPath", config_parse_ip_filter_bpf_progs, 0,
     offsetof(CGroupContext, ip_egress_filter_paths)},
    {"ManagedOOMSwap", config_parse_managed_oom_mode, 0, offsetof(CGroupContext, managed_oom_swap)},
    {"ManagedOOMMemoryPressure", config_parse_managed_oom_mode, 0,
     offsetof(CGroupContext, managed_oom_memory_pressure)},
    {"ManagedOOMMemoryPressureLimit", config_parse_managed_oom_mem_pressure_limit, 0,
     offsetof(CGroupContext, managed_oom_memory_pressure_limit)},
    {"ManagedOOMPreference", config_parse_managed_oom_preference, 0,
     offsetof(CGroupContext, managed_oom_preference)},
    {"NetClass", config_parse_warn_compat, DISABLED_LEGACY},
    {"BPFProgram", config_parse_bpf_foreign_program},
    {"SocketBindAllow", config_parse_cgroup_socket_bind, 0, offsetof(CGroupContext, socket_bind_allow)},
    {"SocketBindDeny", config_parse_cgroup_socket_bind, 0, offsetof(CGroupContext, socket_bind_deny)},
    {"RestrictNetworkInterfaces", config_parse_restrict_network_interfaces},
    {"MemoryPressureThresholdSec", config_parse_sec, 0,
     offsetof(CGroupContext, memory_pressure_threshold_usec)},
    {"MemoryPressureWatch", config_parse_memory_pressure_watch, 0,
     offsetof(CGroupContext, memory_pressure_watch)},
    {"NFTSet", config_parse_cgroup_nft_set, NFT_SET_PARSE_CGROUP},
    {"CoredumpReceive", config_parse_bool, 0, offsetof(CGroupContext, coredump_receive)},
};

// Offsets count from KillContext. Services, sockets, mounts, swaps and scopes use this table;
// slices have no such group.
static constexpr Setting kill_settings[] = {
    {"SendSIGKILL", config_parse_bool, 0, offsetof(KillContext, send_sigkill)},
    {"SendSIGHUP", config_parse_bool, 0, offsetof(KillContext, send_sighup)},
    {"KillMode", config_parse_kill_mode, 0, offsetof(KillContext, kill_mode)},
    {"KillSignal", config_parse_signal, 0, offsetof(KillContext, kill_signal)},
    {"RestartKillSignal", config_parse_signal, 0, offsetof(KillContext, restart_kill_signal)},
    {"FinalKillSignal", config_parse_signal, 0, offsetof(KillContext, final_kill_signal)},
    {"WatchdogSignal", config_parse_signal, 0, offsetof(KillContext, watchdog_signal)},
};

// Joins a table to a section. A section may have several groups, one for each record that its
// settings are spread over.
struct Group {
    const char *section;
    // Only refers to the table, which therefore has to be static. Thanks to the span, arrays of
    // different lengths and the std::array of the conditions fit into the same field.
    std::span<const Setting> settings;
    size_t offset = 0; // of the record in the unit
};
// The order counts. Groups of one section must stand next to each other, because the dump prints a
// heading whenever the section changes. Within a section a key may occur once: of two equal ones a
// lookup finds just the first. A group without an offset describes the record at the start of the
// unit, be it the Unit or the Service, so both have to begin at the same address. Otherwise the
// offsets add up: if exec_context lay at 400 in Service and umask at 24 in ExecContext,
// "Service.UMask" would get 424.
static constexpr Group groups[] = {
    {"Unit", unit_settings},
    {"Unit", unit_conditions},
    {"Unit", unit_asserts},
    {"Unit", last_unit_settings},

    {"Service", service_settings},
    {"Service", execution_settings, offsetof(Service, exec_context)},
    {"Service", group_settings, offsetof(Service, cgroup_context)},
    {"Service", kill_settings, offsetof(Service, kill_context)},

    {"Socket", socket_settings},
    {"Socket", execution_settings, offsetof(Socket, exec_context)},
    {"Socket", group_settings, offsetof(Socket, cgroup_context)},
    {"Socket", kill_settings, offsetof(Socket, kill_context)},

    {"Mount", mount_settings},
    {"Mount", execution_settings, offsetof(Mount, exec_context)},
    {"Mount", group_settings, offsetof(Mount, cgroup_context)},
    {"Mount", kill_settings, offsetof(Mount, kill_context)},

    {"Automount", automount_settings},

    {"Swap", swap_settings},
    {"Swap", execution_settings, offsetof(Swap, exec_context)},
    {"Swap", group_settings, offsetof(Swap, cgroup_context)},
    {"Swap", kill_settings, offsetof(Swap, kill_context)},

    {"Timer", timer_settings},
    {"Path", path_settings},
    {"Slice", group_settings, offsetof(Slice, cgroup_context)},

    {"Scope", group_settings, offsetof(Scope, cgroup_context)},
    {"Scope", kill_settings, offsetof(Scope, kill_context)},
    {"Scope", scope_settings},

    {"Install", install_settings},
};

// The table that lookups use is made of the groups by the compiler.
static constexpr size_t key_length(const Group &group, const Setting &setting) {
    // The 1 is for the dot; the terminating zero isn't counted. "Unit.Description" gives 4 + 1 +
    // 11 = 16. The lengths used for the size of the text, the hash and the steps from name to name
    // all come from here, so they can't disagree.
    return __builtin_strlen(group.section) + 1 + __builtin_strlen(setting.key);
}

// What has to be known before the arrays can be declared, and the range of lengths that a lookup
// uses to turn keys away early.
struct TableSize {
    // names starts at 1 for the additional zero that ends the whole list. longest and shortest
    // start at the opposite extremes, so the first key replaces both.
    size_t n_settings = 0, names = 1, longest = 0, shortest = SIZE_MAX;
};
// The first pass over the groups. It only counts, because the size of an array must be a constant
// before another function can fill the array.
static constexpr TableSize measure() {
    TableSize size;
    for (const Group &group : groups)
        for (const Setting &setting : group.settings) {
            const size_t length = key_length(group, setting);
            size.n_settings++;
            // One byte more than the length for the zero behind each name, so "Unit.Description"
            // takes 17 bytes.
            size.names += length + 1;
            size.longest = length > size.longest ? length : size.longest;
            size.shortest = length < size.shortest ? length : size.shortest;
        }
    return size;
}
// Being constexpr, its members can serve as array sizes below. A new setting thus enlarges the
// text and the items without a number to adjust.
static constexpr TableSize table_size = measure();

// A struct around the array, since a function can't return a plain array. The text is its only
// member and so begins at the address of the struct, which the alias below relies on.
struct Names {
    char text[table_size.names] = {};
};
// Writes all names one after another, each with a zero behind it, and one more zero at the end.
// The start is "Unit.Description", a zero, then "Unit.Documentation" from position 17 on. The
// loops are the same as in make_table, which finds the names again by walking through this text.
static constexpr Names join_names() {
    Names names;
    char *end = names.text;
    for (const Group &group : groups)
        for (const Setting &setting : group.settings) {
            // Copied character by character without the zero of the literal, so that the dot and
            // the key follow directly.
            for (const char *c = group.section; *c; c++)
                *end++ = *c;
            *end++ = '.';
            for (const char *c = setting.key; *c; c++)
                *end++ = *c;
            // Nothing is written here: the array was filled with zeros, so stepping over a byte
            // ends the name. After the last name one zero is left over, and this empty string
            // marks the end of the list.
            end++;
        }
    return names;
}
// extern "C" gives the variable external linkage, which constexpr alone would not, and a symbol
// without C++ mangling. The alias in the next declaration refers to it by exactly that name.
// Hidden visibility keeps this second name out of the interface of a shared library.
extern "C" constexpr Names setting_names __attribute__((visibility("hidden"))) = join_names();
// The same bytes under another name and as an array of char, so the list isn't stored twice. An
// alias must be defined in the same translation unit as its target. Code that walks the list goes
// from string to string until it meets the empty one.
extern "C" const char load_fragment_gperf_nulstr[table_size.names] __attribute__((alias("setting_names")));

// There must be more slots than settings. Searching stops at an empty slot, so in a full table the
// search for an unknown key would go round forever. Free slots also keep the runs of occupied ones
// short. When the number of settings grows a lot, raise this value.
static constexpr size_t N_SLOTS = 4096; // a third of them full
// Used by the compiler to fill the table and at run time to search it, so a change here applies to
// both sides together. It takes the length as an argument because the key of a lookup needn't end
// there. The arithmetic is unsigned and wraps around by definition, and the cast to unsigned char
// keeps bytes above 127 from being extended with their sign.
static constexpr uint32_t hash_key(const char *key, size_t length) {
    uint32_t hash = 2166136261u;
    for (size_t i = 0; i < length; i++)
        hash = (hash ^ static_cast<unsigned char>(key[i])) * 16777619u;
    // The shift binds tighter than the "^", so this is hash ^ (hash >> 15). With 4096 slots the
    // remainder keeps just the lowest 12 bits; the shift mixes bits 15 to 26 into them, which
    // otherwise would have no influence on the slot.
    return (hash ^ hash >> 15) % N_SLOTS;
}

// The items stay in the order of the groups, which the dump needs, and the slots hold small
// numbers that refer to them. An empty slot so costs two bytes and not a whole item.
struct Table {
    // The keys in the items point into setting_names, so the text has to live as long as the
    // table. Both are static.
    ConfigPerfItem items[table_size.n_settings] = {};
    uint16_t slots[N_SLOTS] = {}; // position in items plus 1
};
// The second stage, which needs the finished names. For each setting it fills the next item,
// enters it in the hash table and moves on to the next name. It runs in the compiler, so an access
// outside of the arrays would be an error of the build.
static constexpr Table make_table() {
    Table table;
    // Walks through the joined names in step with the loops. Nothing compares the text with the
    // setting, so the loops must visit the settings in the same order as join_names does.
    const char *key = setting_names.text;
    uint16_t n = 0;
    for (const Group &group : groups)
        for (const Setting &setting : group.settings) {
            // n is raised here already, so below it is the position plus 1: the first setting goes
            // to items[0] and its slot gets 1. The offset becomes relative to the start of the
            // unit, as the group's offset is added to that of the field, except for WHOLE_UNIT.
            table.items[n++] = {key, setting.parse, setting.ltype,
                                setting.offset == WHOLE_UNIT ? 0 : group.offset + setting.offset};
            const size_t length = key_length(group, setting);
            size_t slot = hash_key(key, length);
            // On a collision the next free slot is taken, and after slot 4095 the search goes on
            // at 0. A lookup has to follow the same steps, or it would miss the settings that were
            // moved on.
            while (table.slots[slot])
                slot = (slot + 1) % N_SLOTS;
            // Stores the position plus 1, since 0 means that the slot is empty. The item at
            // position 0 would otherwise look like a free slot.
            table.slots[slot] = n;
            // Steps over the name and its zero to the start of the next name. From
            // "Unit.Description" that is 16 + 1 = 17 bytes.
            key += length + 1;
        }
    return table;
}
// As a constexpr object the table is complete before the program starts. Lookups don't depend on
// any order of initialization and don't change it.
static constexpr Table table = make_table();

// Finds the item for a key of the form "Section.Key", or returns null when there is none. Upper
// and lower case differ. The key needn't be terminated at length. The result points into the
// static table, so the caller must not free it and may keep it.
const ConfigPerfItem *load_fragment_gperf_lookup(const char *key, size_t length) {
    // Keys outside the range of known lengths can't match, so they are refused before the work of
    // hashing. An empty key ends here too.
    if (length < table_size.shortest || length > table_size.longest)
        return nullptr;
    // Starts at the slot of the hash and goes on as make_table did when it placed the items. The
    // first empty slot proves that the key is unknown, because make_table would have used that
    // slot for it. This holds as long as nothing is ever removed from the table.
    for (size_t slot = hash_key(key, length); table.slots[slot]; slot = (slot + 1) % N_SLOTS) {
        const ConfigPerfItem &item = table.items[table.slots[slot] - 1];
        // strncmp compares just the given length, so the item's name must also end there. For
        // "Service.Restart" with 15 characters, "Service.RestartSec" agrees in all of them, but
        // its character at index 15 is "S" and not the zero, so it is passed over.
        if (strncmp(item.key, key, length) == 0 && !item.key[length])
            return &item;
    }
    return nullptr;
}

// Pairs a parser with the word that the dump prints in place of a value. The word belongs to the
// parser and not to the setting, so all settings with the same parser show the same one.
struct ValueKind {
    ConfigParserCallback parse;
    const char *name;
};
// Searched from the top, so the first entry of a parser counts. Several parsers may share a word,
// as the different sizes do. A parser that isn't listed is no error: config_parse_tristate has no
// entry, so "PrivateMounts" is shown as "OTHER". Give a new parser a line here if its settings
// should say more.
static constexpr ValueKind value_kinds[] = {
    {config_parse_warn_compat, "NOTSUPPORTED"},
    {config_parse_apparmor_profile_of_client, "NOTSUPPORTED"},
    {config_parse_int, "INTEGER"},
    {config_parse_unsigned, "UNSIGNED"},
    {config_parse_iec_size, "SIZE"},
    {config_parse_iec_uint64, "SIZE"},
    {config_parse_si_uint64, "SIZE"},
    {config_parse_bool, "BOOLEAN"},
    {config_parse_string, "STRING"},
    {config_parse_path, "PATH"},
    {config_parse_unit_path_printf, "PATH"},
    {config_parse_colon_separated_paths, "PATH"},
    {config_parse_strv, "STRING [...]"},
    {config_parse_exec_nice, "NICE"},
    {config_parse_exec_oom_score_adjust, "OOMSCOREADJUST"},
    {config_parse_exec_io_class, "IOCLASS"},
    {config_parse_exec_io_priority, "IOPRIORITY"},
    {config_parse_exec_cpu_sched_policy, "CPUSCHEDPOLICY"},
    {config_parse_exec_cpu_sched_prio, "CPUSCHEDPRIO"},
    {config_parse_exec_cpu_affinity, "CPUAFFINITY"},
    {config_parse_mode, "MODE"},
    {config_parse_unit_env_file, "FILE"},
    {config_parse_exec_output, "OUTPUT"},
    {config_parse_exec_input, "INPUT"},
    {config_parse_log_facility, "FACILITY"},
    {config_parse_log_level, "LEVEL"},
    {config_parse_exec_secure_bits, "SECUREBITS"},
    {config_parse_capability_set, "BOUNDINGSET"},
    {config_parse_rlimit, "LIMIT"},
    {config_parse_unit_deps, "UNIT [...]"},
    {config_parse_exec, "PATH [ARGUMENT [...]]"},
    {config_parse_service_type, "SERVICETYPE"},
    {config_parse_service_exit_type, "SERVICEEXITTYPE"},
    {config_parse_service_restart, "SERVICERESTART"},
    {config_parse_service_restart_mode, "SERVICERESTARTMODE"},
    {config_parse_service_timeout_failure_mode, "TIMEOUTMODE"},
    {config_parse_kill_mode, "KILLMODE"},
    {config_parse_signal, "SIGNAL"},
    {config_parse_socket_listen, "SOCKET [...]"},
    {config_parse_socket_bind, "SOCKETBIND"},
    {config_parse_socket_bindtodevice, "NETWORKINTERFACE"},
    {config_parse_sec, "SECONDS"},
    {config_parse_nsec, "NANOSECONDS"},
    {config_parse_namespace_path_strv, "PATH [...]"},
    {config_parse_bind_paths, "PATH[:PATH[:OPTIONS]] [...]"},
    {config_parse_unit_requires_mounts_for, "PATH [...]"},
    {config_parse_exec_mount_propagation_flag, "MOUNTFLAG"},
    {config_parse_unit_string_printf, "STRING"},
    {config_parse_trigger_unit, "UNIT"},
    {config_parse_timer, "TIMER"},
    {config_parse_path_spec, "PATH"},
    {config_parse_notify_access, "ACCESS"},
    {config_parse_ip_tos, "TOS"},
    {config_parse_unit_condition_path, "CONDITION"},
    {config_parse_unit_condition_string, "CONDITION"},
    {config_parse_unit_slice, "SLICE"},
    {config_parse_documentation, "URL"},
    {config_parse_service_timeout, "SECONDS"},
    {config_parse_emergency_action, "ACTION"},
    {config_parse_set_status, "STATUS"},
    {config_parse_service_sockets, "SOCKETS"},
    {config_parse_environ, "ENVIRON"},
    {config_parse_syscall_filter, "SYSCALLS"},
    {config_parse_syscall_archs, "ARCHS"},
    {config_parse_syscall_errno, "ERRNO"},
    {config_parse_syscall_log, "SYSCALLS"},
    {config_parse_address_families, "FAMILIES"},
    {config_parse_restrict_namespaces, "NAMESPACES"},
    {config_parse_restrict_filesystems, "FILESYSTEMS"},
    {config_parse_cpu_shares, "SHARES"},
    {config_parse_cg_weight, "WEIGHT"},
    {config_parse_cg_cpu_weight, "CPUWEIGHT"},
    {config_parse_memory_limit, "LIMIT"},
    {config_parse_device_allow, "DEVICE"},
    {config_parse_device_policy, "POLICY"},
    {config_parse_io_limit, "LIMIT"},
    {config_parse_io_device_weight, "DEVICEWEIGHT"},
    {config_parse_io_device_latency, "DEVICELATENCY"},
    {config_parse_blockio_bandwidth, "BANDWIDTH"},
    {config_parse_blockio_weight, "WEIGHT"},
    {config_parse_blockio_device_weight, "DEVICEWEIGHT"},
    {config_parse_long, "LONG"},
    {config_parse_socket_service, "SERVICE"},
    {config_parse_exec_selinux_context, "LABEL"},
    {config_parse_job_mode, "MODE"},
    {config_parse_job_mode_isolate, "BOOLEAN"},
    {config_parse_personality, "PERSONALITY"},
    {config_parse_log_filter_patterns, "REGEX"},
};

// A plain search through the list, once for each printed setting. Only the dump uses it, so it
// doesn't slow down the loading of units.
static const char *value_kind(ConfigParserCallback parse) {
    for (const ValueKind &kind : value_kinds)
        if (kind.parse == parse)
            return kind.name;
    // Reached for parsers without an entry and for the null of the install settings, which equals
    // no function in the list.
    return "OTHER";
}

// Prints the known settings in the form of a unit file, with the kind of value in place of the
// value. The output starts with "[Unit]" and "Description=STRING". It walks the items and not the
// slots, so the order is that of the groups and not that of the hashes.
void unit_dump_config_items(FILE *f) {
    check(f);
    // The section printed last, or null before the first heading. It points into the key of an
    // item, where the name of the section ends at a dot and not at a zero, so its length is kept
    // beside it.
    const char *section = nullptr;
    size_t section_length = 0;
    for (const ConfigPerfItem &item : table.items) {
        // Settings that are still recognized but have no effect, such as "NetClass", aren't
        // listed. Both conditions count: warn_compat with another ltype would be printed as
        // "NOTSUPPORTED".
        if (item.parse == config_parse_warn_compat && item.ltype == DISABLED_LEGACY)
            continue;
        // There is a dot in every key, because join_names writes one behind the section, so the
        // result needn't be tested for null. The first dot is the right one as long as the names
        // of sections contain none.
        const char *dot = strchr(item.key, '.');
        const size_t length = static_cast<size_t>(dot - item.key);
        // The length alone isn't enough: "Slice" and "Scope" follow each other and both have five
        // characters, so the bytes are compared as well. Several groups of the same section run on
        // under one heading.
        if (!section || length != section_length || memcmp(section, item.key, length) != 0) {
            // An empty line goes before each heading but the first. The precision limits the
            // output to the section, since the text goes on with the dot and the key; printf
            // expects it as an int, hence the cast.
            fprintf(f, "%s[%.*s]\n", section ? "\n" : "", static_cast<int>(length), item.key);
            section = item.key;
            section_length = length;
        }
        // Behind the dot the text is just the key and ends with its zero, so it can be printed as
        // it is.
        fprintf(f, "%s=%s\n", dot + 1, value_kind(item.parse));
    }
}
