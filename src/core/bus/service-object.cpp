// Services on the bus, and the settings that new ones take.
#include "core/bus/service-object.h"

#include "basic/process/background-work.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/manager/emergency-actions.h"
#include "core/unit-types/service.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "shared/config/open-file-entries.h"

#include <fcntl.h>
#include <signal.h>

// ---- What clients see ----

static int append_notify_access(const Service *s, cv_bus_message *reply) {
    // A negative override means that none is set, and the configured value is shown. Zero is a
    // real override, so the test must stay >= 0.
    return cv_bus_message_append(reply, "s",
                                 notify_access_to_string(s->notify_access_override >= 0
                                                             ? s->notify_access_override
                                                             : s->notify_access));
}
// Worked out anew at each read and not stored in a field, so its entry in the table has no flag
// that promises change signals.
static int append_next_restart(Service *s, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "t", service_restart_usec_next(s));
}
// Clients see the timeout in effect: without one for aborting, the stop timeout counts. With the
// abort timeout unset and a stop timeout of 90 s, the reply is 90000000.
static int append_abort_timeout(const Service *s, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "t",
                                 s->timeout_abort_set ? s->timeout_abort_usec : s->timeout_stop_usec);
}
// As with NotifyAccess, a runtime override hides the configured value, but here a separate flag
// marks it, so an override of 0 can be told from no override.
static int append_watchdog(const Service *s, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "t",
                                 s->watchdog_override_enable ? s->watchdog_override_usec : s->watchdog_usec);
}
// The property is 32 bits wide. A larger count is capped, since a plain cast would wrap and report
// 4294967296 descriptors as 0.
static int append_stored_count(const Service *s, cv_bus_message *reply) {
    return cv_bus_message_append(
        reply, "u", s->n_fd_store > UINT32_MAX ? UINT32_MAX : static_cast<uint32_t>(s->n_fd_store));
}

// Turns the set bits into a list of their positions: a bitmap with bits 1 and 15 set is sent as
// the array 1, 15. A bitmap without set bits gives an empty array.
static int append_bits(const Bitmap *bitmap, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "i"));
    for (unsigned bit : each_bit(bitmap))
        TRY(cv_bus_message_append(reply, "i", static_cast<int>(bit)));
    return cv_bus_message_close_container(reply);
}
// Exit codes go first and signals second. set_statuses reads the two arrays in the same order, and
// since both have the type "ai", a swap would go unnoticed by the type check.
static int append_statuses(const ExitStatusSet *set, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'r', "aiai"));
    TRY(append_bits(&set->status, reply));
    TRY(append_bits(&set->signal, reply));
    return cv_bus_message_close_container(reply);
}

static int append_open_files(const Service *s, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sst)"));
    // The flags are widened because "t" takes 64 bits from the variable arguments; passing the
    // enum as it is would misread them.
    for (const OpenFile *file : each_in_list<&OpenFile::links>(s->open_files))
        TRY(cv_bus_message_append(reply, "(sst)", file->path, file->fdname,
                                  static_cast<uint64_t>(file->flags)));
    return cv_bus_message_close_container(reply);
}

// Here the offset leads to the set itself, so append_statuses receives an ExitStatusSet. The
// getters registered with offset 0 receive the whole Service.
#define STATUSES(name, field)                                                                                \
    bus_property(name, "(aiai)", bus_getter<append_statuses>, offsetof(Service, field), BUS_CONST)
// Makes two properties out of one field by joining string literals: "WatchdogTimestamp" gives that
// name for the wall clock and "WatchdogTimestampMonotonic" for the monotonic one. The name must
// therefore be a literal.
#define TIMESTAMP(name, field, flags)                                                                        \
    BUS_FIELD(Service, name, field.realtime, flags),                                                         \
        BUS_FIELD(Service, name "Monotonic", field.monotonic, flags)
// exec_command is an array of list heads, and id picks the slot by adding id pointer sizes to the
// offset. Each list appears twice: the "Ex" form carries an array of strings where the plain form
// has a boolean, so clients of the plain form keep a type they know.
#define COMMANDS(name, id)                                                                                   \
    bus_property(name, "a(sasbttttuii)", bus_property_get_exec_command_list,                                 \
                 offsetof(Service, exec_command) + id * sizeof(ExecCommand *), BUS_INVALIDATES),             \
        bus_property(name "Ex", "a(sasasttttuii)", bus_property_get_exec_ex_command_list,                    \
                     offsetof(Service, exec_command) + id * sizeof(ExecCommand *), BUS_INVALIDATES)
// Hidden entries are left out of introspection but still answer a read by name, so clients that
// ask the service interface go on working.
static constexpr uint64_t FORMER = BUS_CONST | CV_BUS_VTABLE_HIDDEN; // its place is now the unit's interface

// Names and signatures are what clients depend on, and the offsets count from the Service that is
// passed as userdata. BUS_CHANGES obliges the code that alters such a field to queue the unit;
// entries without flags promise no signal. The argument names of a method are separated by null
// characters and follow the signature, inputs before outputs: "ssbb" has four names, and the image
// variant has a fifth for its options. Change both together.
constexpr cv_bus_vtable bus_service_vtable[] = {
    bus_vtable_start(),
    BUS_NAME(Service, "Type", type, service_type_to_string, BUS_CONST),
    BUS_NAME(Service, "ExitType", exit_type, service_exit_type_to_string, BUS_CONST),
    BUS_NAME(Service, "Restart", restart, service_restart_to_string, BUS_CONST),
    BUS_NAME(Service, "RestartMode", restart_mode, service_restart_mode_to_string, BUS_CONST),
    BUS_FIELD(Service, "PIDFile", pid_file, BUS_CONST),
    bus_property("NotifyAccess", "s", bus_getter<append_notify_access>, 0, BUS_CHANGES),
    BUS_FIELD(Service, "RestartUSec", restart_usec, BUS_CONST),
    BUS_FIELD(Service, "RestartSteps", restart_steps, BUS_CONST),
    BUS_FIELD(Service, "RestartMaxDelayUSec", restart_max_delay_usec, BUS_CONST),
    bus_property("RestartUSecNext", "t", bus_getter<append_next_restart>),
    BUS_FIELD(Service, "TimeoutStartUSec", timeout_start_usec, BUS_CONST),
    BUS_FIELD(Service, "TimeoutStopUSec", timeout_stop_usec, BUS_CONST),
    bus_property("TimeoutAbortUSec", "t", bus_getter<append_abort_timeout>),
    BUS_NAME(Service, "TimeoutStartFailureMode", timeout_start_failure_mode,
             service_timeout_failure_mode_to_string, BUS_CONST),
    BUS_NAME(Service, "TimeoutStopFailureMode", timeout_stop_failure_mode,
             service_timeout_failure_mode_to_string, BUS_CONST),
    BUS_FIELD(Service, "RuntimeMaxUSec", runtime_max_usec, BUS_CONST),
    BUS_FIELD(Service, "RuntimeRandomizedExtraUSec", runtime_rand_extra_usec, BUS_CONST),
    bus_property("WatchdogUSec", "t", bus_getter<append_watchdog>),
    TIMESTAMP("WatchdogTimestamp", watchdog_timestamp, 0),
    BUS_FIELD(Service, "PermissionsStartOnly", permissions_start_only, FORMER),
    BUS_FIELD(Service, "RootDirectoryStartOnly", root_directory_start_only, BUS_CONST),
    BUS_FIELD(Service, "RemainAfterExit", remain_after_exit, BUS_CONST),
    BUS_FIELD(Service, "GuessMainPID", guess_main_pid, BUS_CONST),
    STATUSES("RestartPreventExitStatus", restart_prevent_status),
    STATUSES("RestartForceExitStatus", restart_force_status),
    STATUSES("SuccessExitStatus", success_status),
    BUS_PID(Service, "MainPID", main_pid),
    BUS_PID(Service, "ControlPID", control_pid),
    BUS_FIELD(Service, "BusName", bus_name, BUS_CONST),
    BUS_FIELD(Service, "FileDescriptorStoreMax", n_fd_store_max, BUS_CONST),
    bus_property("NFileDescriptorStore", "u", bus_getter<append_stored_count>),
    BUS_NAME(Service, "FileDescriptorStorePreserve", fd_store_preserve_mode, exec_preserve_mode_to_string, 0),
    BUS_FIELD(Service, "StatusText", status_text, BUS_CHANGES),
    BUS_FIELD(Service, "StatusErrno", status_errno, BUS_CHANGES),
    BUS_NAME(Service, "Result", result, service_result_to_string, BUS_CHANGES),
    BUS_NAME(Service, "ReloadResult", reload_result, service_result_to_string, BUS_CHANGES),
    BUS_NAME(Service, "CleanResult", clean_result, service_result_to_string, BUS_CHANGES),
    BUS_FIELD(Service, "USBFunctionDescriptors", usb_function_descriptors, BUS_CONST),
    BUS_FIELD(Service, "USBFunctionStrings", usb_function_strings, BUS_CONST),
    BUS_FIELD(Service, "UID", meta.ref_uid, BUS_CHANGES),
    BUS_FIELD(Service, "GID", meta.ref_gid, BUS_CHANGES),
    BUS_FIELD(Service, "NRestarts", n_restarts, BUS_CHANGES),
    BUS_NAME(Service, "OOMPolicy", oom_policy, oom_policy_to_string, BUS_CONST),
    bus_property("OpenFile", "a(sst)", bus_getter<append_open_files>, 0, BUS_CONST),
    BUS_FIELD(Service, "ReloadSignal", reload_signal, BUS_CONST),
    TIMESTAMP("ExecMainStartTimestamp", main_exec_status.start_timestamp, BUS_CHANGES),
    TIMESTAMP("ExecMainExitTimestamp", main_exec_status.exit_timestamp, BUS_CHANGES),
    BUS_PID(Service, "ExecMainPID", main_exec_status),
    BUS_FIELD(Service, "ExecMainCode", main_exec_status.code, BUS_CHANGES),
    BUS_FIELD(Service, "ExecMainStatus", main_exec_status.status, BUS_CHANGES),
    COMMANDS("ExecCondition", SERVICE_EXEC_CONDITION),
    COMMANDS("ExecStartPre", SERVICE_EXEC_START_PRE),
    COMMANDS("ExecStart", SERVICE_EXEC_START),
    COMMANDS("ExecStartPost", SERVICE_EXEC_START_POST),
    COMMANDS("ExecReload", SERVICE_EXEC_RELOAD),
    COMMANDS("ExecStop", SERVICE_EXEC_STOP),
    COMMANDS("ExecStopPost", SERVICE_EXEC_STOP_POST),
    bus_method("BindMount", "ssbb", nullptr, bus_service_method_bind_mount, CV_BUS_VTABLE_UNPRIVILEGED, 0,
               "source\0destination\0read_only\0mkdir\0"),
    bus_method("MountImage", "ssbba(ss)", nullptr, bus_service_method_mount_image, CV_BUS_VTABLE_UNPRIVILEGED,
               0, "source\0destination\0read_only\0mkdir\0options\0"),
    bus_method("DumpFileDescriptorStore", nullptr, "a(suuutuusu)",
               bus_service_method_dump_file_descriptor_store, CV_BUS_VTABLE_UNPRIVILEGED, 0, "entries\0"),
    BUS_FIELD(Service, "StartLimitInterval", meta.start_ratelimit.interval, FORMER),
    BUS_FIELD(Service, "StartLimitBurst", meta.start_ratelimit.burst, FORMER),
    BUS_NAME(Service, "StartLimitAction", meta.start_limit_action, emergency_action_to_string, FORMER),
    BUS_NAME(Service, "FailureAction", meta.failure_action, emergency_action_to_string, FORMER),
    BUS_FIELD(Service, "RebootArgument", meta.reboot_arg, FORMER),
    bus_vtable_end(),
};

// ---- Settings of a new service ----

static int set_pid_file(const TransientSetting &setting) {
    if (!setting.is("PIDFile"))
        return 0;
    const char *given;
    TRY(cv_bus_message_read(setting.message, "s", &given));
    // An empty value is passed on as it is; made absolute, it would turn into a path below the
    // runtime directory.
    if (is_empty(given))
        return setting.take("");
    // A relative name is placed below the manager's runtime directory: with the prefix /run,
    // "app.pid" becomes /run/app.pid. An absolute path stays as given.
    const OwnedString path(
        TRY_NEW(path_make_absolute(given, setting.unit->manager->prefix[EXEC_DIRECTORY_RUNTIME])));
    // Works in place and before the test, so doubled slashes are tidied up instead of refused.
    path_simplify(path.get());
    // The specifiers are escaped because the path is meant literally, and a percent sign must not
    // be expanded when the setting is read back.
    return path_is_normalized(path.get()) && is_setting_text(path.get())
               ? setting.take(path.get(), UNIT_ESCAPE_SPECIFIERS)
               : setting.refuse("PIDFile= path '%s' is not valid", path.get());
}

// Passes every array element on as a setting of its own. An empty array takes nothing and still
// returns 1, so the property counts as handled.
static int set_open_files(const TransientSetting &setting) {
    if (!setting.is("OpenFile"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(sst)"));
    const char *path, *name;
    uint64_t flags;
    while (TRY(cv_bus_message_read(setting.message, "(sst)", &path, &name, &flags)) > 0) {
        // The range is tested on the 64-bit value from the message, before the cast to the enum,
        // where an excessive value could pass for another one.
        if (flags >= _OPENFILE_MAX * 2)
            return -EINVAL;
        // Borrows both strings from the message; the const_cast is there because the members
        // aren't const. The value serves this round of the loop and must not be kept or freed.
        const OpenFile file = {
            const_cast<char *>(path), const_cast<char *>(name), static_cast<OpenFileFlag>(flags), {}};
        // Validation comes before the conversion, so the text is made from an entry that has
        // already passed.
        TRY(open_file_validate(&file));
        OwnedString text;
        const int r = open_file_to_string(&file, Out(text));
        if (r < 0)
            return cv_bus_error_set_errnof(setting.error, r,
                                           "Failed to convert OpenFile= value to string: %m");
        // Behind a blank at the end an empty field follows, so that the reader sees it.
        TRY(setting.take(TRY_NEW(strjoin(text.get(), is_setting_text(text.get()) ? "" : ":")).get()));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return 1;
}

// Exit codes fit in one byte: 255 is taken as the text "255", while 256 and -1 are refused.
static int add_exit_code(const TransientSetting &setting, int code) {
    return code < 0 || code > 255 ? setting.refuse("Invalid status code in %s: %i", setting.name, code)
                                  : setting.take(TRY_NEW(format_text("%i", code)).get());
}

// A number without a name would be an exit code when the line is read back.
static int add_exit_signal(const TransientSetting &setting, int signal) {
    const char *const name = signal_to_string(signal);
    // The number is tested first, so for zero or less the name isn't looked into. Signal 15 is
    // taken as TERM; a signal for which signal_to_string gives digits is refused.
    return signal <= 0 || is_digit(*name) ? setting.refuse("Invalid signal in %s: %i", setting.name, signal)
                                          : setting.take(name);
}

static int set_statuses(const TransientSetting &setting) {
    if (!setting.is("RestartPreventExitStatus", "RestartForceExitStatus", "SuccessExitStatus"))
        return 0;
    // Records whether either array held an entry, since two empty arrays need a different ending.
    bool any = false;
    TRY(cv_bus_message_enter_container(setting.message, 'r', "aiai"));
    // The order of the functions is the order of the arrays: the first holds exit codes, the
    // second signals. The codes 0 and 1 with signal 15 lead to three calls of take, with "0", "1"
    // and "TERM".
    for (const auto add : {add_exit_code, add_exit_signal}) {
        TRY(cv_bus_message_enter_container(setting.message, 'a', "i"));
        for (int value; TRY(cv_bus_message_read(setting.message, "i", &value)) > 0; any = true)
            TRY(add(setting, value));
        TRY(cv_bus_message_exit_container(setting.message));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    // With both arrays empty, one empty value is taken, so the request still leaves a trace in the
    // settings.
    return any ? 1 : setting.take("");
}

// A descriptor can't be written down.
static int set_stream(const TransientSetting &setting, const char *own, int &fd, bool &is_set) {
    if (!setting.is(own))
        return 0;
    int received; // belongs to the message
    TRY(cv_bus_message_read(setting.message, "h", &received));
    // Tested after the read, so that a validating pass also moves the message past the descriptor.
    if (!setting.applies())
        return 1;
    // The service needs a copy that outlives the message. Starting at 3 keeps it clear of the
    // manager's own standard streams, and close-on-exec keeps it from leaking into programs that
    // are started.
    const int copy = fcntl(received, F_DUPFD_CLOEXEC, 3);
    if (copy < 0)
        return -errno;
    // The old descriptor goes after the copy has succeeded, so a failure leaves the former stream
    // in place. It is closed in the background because closing can block.
    asynchronous_close(fd);
    fd = copy;
    is_set = true;
    return 1;
}

// The operands are evaluated one by one until one isn't 0, so a single handler reads the value.
// "BusName" passes the words, times and PID file with 0, is settled by checked_text, and the later
// handlers don't run. A handler that returned 0 after reading would leave the message in the wrong
// position for the next.
static int set_own(const TransientSetting &set, Service *s) {
    return set.word(service_type_from_string, "Type") ?: set.word(service_exit_type_from_string, "ExitType")
        ?: set.word(oom_policy_from_string, "OOMPolicy") ?: set.word(service_restart_from_string, "Restart")
        ?: set.word(service_restart_mode_from_string, "RestartMode")
        ?: set.word(notify_access_from_string, "NotifyAccess")
        ?: set.time("TimeoutStartUSec", "TimeoutAbortUSec")
        ?: set.word(service_timeout_failure_mode_from_string, "TimeoutStartFailureMode", "TimeoutStopFailureMode")
        ?: set.word(exec_preserve_mode_from_string, "FileDescriptorStorePreserve") ?: set_pid_file(set)
        ?: set.checked_text(service_name_is_valid, "BusName") ?: set_statuses(set)
        ?: set.commands("ExecCondition", "ExecStartPre", "ExecStart", "ExecStartPost", "ExecReload", "ExecStop",
                        "ExecStopPost")
        ?: set_stream(set, "StandardInputFileDescriptor", s->stdin_fd, s->exec_context.stdio_as_fds)
        ?: set_stream(set, "StandardOutputFileDescriptor", s->stdout_fd, s->exec_context.stdio_as_fds)
        ?: set_stream(set, "StandardErrorFileDescriptor", s->stderr_fd, s->exec_context.stdio_as_fds)
        ?: set_open_files(set);
}

int bus_service_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                             cv_bus_error *error) {
    Service *s = as<Service>(u);
    // A result other than 0, be it success or failure, settles the property here. This works for
    // loaded and running services too, as the test for a stub comes later.
    if (const int r = bus_cgroup_set_property(u, &s->cgroup_context, name, message, flags, error))
        return r;
    // The remaining settings describe a service that is still being put together, so they are
    // limited to transient units that haven't been loaded. Otherwise 0 tells the caller that
    // nobody took the name.
    if (!u->transient || u->load_state != UNIT_STUB)
        return 0;
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    // The service's own names are tried before those for execution and killing, so a name known to
    // several is decided by set_own. take_as_read comes last and sees what the others left.
    return set_own(set, s)
        ?: bus_exec_context_set_transient_property(u, &s->exec_context, name, message, flags, error)
        ?: bus_kill_context_set_transient_property(u, &s->kill_context, name, message, flags, error)
        ?: set.take_as_read();
}

// Applies changed control group settings once the properties are set. The result is dropped on
// purpose: a failure there doesn't undo the settings or fail the request.
int bus_service_commit_properties(Unit *u) {
    (void) unit_realize_cgroup(u);
    return 0;
}
