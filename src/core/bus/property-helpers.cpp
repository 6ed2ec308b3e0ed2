#include "core/bus/property-helpers.h"

#include "basic/io/streams.h"
#include "basic/process/errands.h"
#include "basic/process/signal-names.h"
#include "basic/system/kernel-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/users/user-identity.h"
#include "core/bus/field-properties.h"
#include "core/manager/manager.h"
#include "core/units/activation-details.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/result.h"
#include "shared/conditions/start-conditions.h"
#include "shared/images/partition-designators.h"

#include <fcntl.h>
#include <sys/stat.h>

bool is_setting_path(const char *path) {
    return path_is_absolute(path) && path_is_safe(path) && is_one_line(path);
}

size_t count_path_marks(const char *path) {
    const bool may_be_missing = *path == '-';
    return may_be_missing + size_t(path[may_be_missing] == '+');
}

OwnedString escape_specifiers(const char *text) { return OwnedString(strreplace(text, "%", "%%")); }

template <typename Value> static int read_value(cv_bus_message *message, char type, Value *ret) {
    return TRY(cv_bus_message_read_basic(message, type, ret)) > 0 ? 0 : -ENXIO;
}

static int refuse(cv_bus_error *error, const char *name, const char *value) {
    return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid %s setting: %s", name, value);
}

// ---- Texts ----

int set_transient_text(Unit *u, const char *name, char **field, cv_bus_message *message, UnitWriteFlags flags,
                       cv_bus_error *error, bool (*is_valid)(const char *value)) {
    const char *value;
    TRY(read_value(message, 's', &value));
    if (!is_setting_text(value) || (*value && !is_valid(value)))
        return refuse(error, name, value);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    TRY(free_and_strdup(field, *value ? value : nullptr));
    (void) unit_write_settingf(u, flags | UNIT_ESCAPE_SPECIFIERS, name, "%s=%s", name, value);
    return 1;
}

TRANSIENT_SETTER(bus_set_transient_string, char *) {
    return set_transient_text(u, name, field, message, flags, error, [](const char *) { return true; });
}
TRANSIENT_SETTER(bus_set_transient_path, char *) {
    return set_transient_text(u, name, field, message, flags, error, is_setting_path);
}
TRANSIENT_SETTER(bus_set_transient_user_relaxed, char *) {
    return set_transient_text(u, name, field, message, flags, error, [](const char *value) {
        return valid_user_group_name(value, VALID_USER_ALLOW_NUMERIC | VALID_USER_RELAX);
    });
}

// ---- Numbers ----

#define NUMBER_SETTER(kind, Field, type, Wire, format, written)                                              \
    TRANSIENT_SETTER(bus_set_transient_##kind, Field) {                                                      \
        Wire value;                                                                                          \
        TRY(read_value(message, type, &value));                                                              \
        if (UNIT_WRITE_FLAGS_NOOP(flags))                                                                    \
            return 1;                                                                                        \
        *field = static_cast<Field>(value);                                                                  \
        (void) unit_write_settingf(u, flags, name, "%s=" format, name, written);                             \
        return 1;                                                                                            \
    }
NUMBER_SETTER(bool, bool, 'b', int, "%s", value ? "yes" : "no")
NUMBER_SETTER(tristate, int, 'b', int, "%s", value ? "yes" : "no")
NUMBER_SETTER(unsigned, unsigned, 'u', uint32_t, "%u", value)
NUMBER_SETTER(int, int, 'i', int32_t, "%i", value)
NUMBER_SETTER(size_t_check_truncation, size_t, 't', uint64_t, "%lu", value)
NUMBER_SETTER(message_queue, long, 'x', int64_t, "%li", value)
#undef NUMBER_SETTER

TRANSIENT_SETTER(bus_set_transient_mode_t, mode_t) {
    uint32_t value;
    TRY(read_value(message, 'u', &value));
    if (value > ALLPERMS)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid %s setting: %o", name, value);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    *field = value;
    (void) unit_write_settingf(u, flags, name, "%s=%04o", name, value);
    return 1;
}

TRANSIENT_SETTER(bus_set_transient_capability, uint64_t) {
    uint64_t value;
    TRY(read_value(message, 't', &value));
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    OwnedString names;
    TRY(capability_set_to_string(value, Out(names)));
    *field = value;
    (void) unit_write_settingf(u, flags, name, "%s=%s", name, names.get());
    return 1;
}

TRANSIENT_SETTER(bus_set_transient_exit_status, int) {
    int32_t value;
    TRY(read_value(message, 'i', &value));
    if (value > 255)
        return cv_bus_error_set_const(error, BUS_ERROR_INVALID_ARGS,
                                      "Exit status must be in range 0…255 or negative.");
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    *field = value < 0 ? -1 : value;
    if (value < 0)
        (void) unit_write_settingf(u, flags, name, "%s=", name);
    else
        (void) unit_write_settingf(u, flags, name, "%s=%i", name, value);
    return 1;
}

int bus_set_transient_usec_internal(Unit *u, const char *name, usec_t *field, bool fix_0,
                                    cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *) {
    uint64_t value;
    TRY(read_value(message, 't', &value));
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    *field = fix_0 && value == 0 ? USEC_INFINITY : value;

    const size_t length = strlen(name), stem = length < strlen("USec") ? length : length - strlen("USec");
    char span[64];
    (void) unit_write_settingf(
        u, flags, name, "%.*sSec=%s", int(stem), name,
        format_timespan(span, sizeof span, value, value % USEC_PER_MSEC ? 1 : USEC_PER_MSEC));
    return 1;
}

// ---- Names ----

TRANSIENT_SETTER(bus_set_transient_std_output, ExecOutput) {
    return set_transient_name(u, name, field, message, flags, error, exec_output_from_string);
}
TRANSIENT_SETTER(bus_set_transient_exec_preserve_mode, ExecPreserveMode) {
    return set_transient_name(u, name, field, message, flags, error, exec_preserve_mode_from_string);
}
TRANSIENT_SETTER(bus_set_transient_timeout_failure_mode, ServiceTimeoutFailureMode) {
    return set_transient_name(u, name, field, message, flags, error,
                              service_timeout_failure_mode_from_string);
}
TRANSIENT_SETTER(bus_set_transient_job_mode, JobMode) {
    return set_transient_name(u, name, field, message, flags, error, job_mode_from_string);
}

TRANSIENT_SETTER(bus_set_transient_emergency_action, EmergencyAction) {
    const char *text;
    TRY(read_value(message, 's', &text));
    EmergencyAction value;
    const int r = parse_emergency_action(text, u->manager->runtime_scope, &value);
    if (r == -EOPNOTSUPP)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "%s setting invalid for manager type: %s",
                                 name, text);
    if (r < 0)
        return refuse(error, name, text);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    *field = value;
    (void) unit_write_settingf(u, flags, name, "%s=%s", name, text);
    return 1;
}

// ---- Descriptors ----

int bus_set_transient_std_fd(Unit *, const char *, int *fd, bool *is_set, cv_bus_message *message,
                             UnitWriteFlags flags, cv_bus_error *) {
    int received; // belongs to the message
    TRY(read_value(message, 'h', &received));
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;
    const int copy = fcntl(received, F_DUPFD_CLOEXEC, 3);
    if (copy < 0)
        return -errno;
    asynchronous_close(*fd);
    *fd = copy;
    *is_set = true;
    return 1;
}

// ---- Exit statuses ----

static int add_exit_code(Unit *u, const char *name, ExitStatusSet *set, int code, UnitWriteFlags flags,
                         cv_bus_error *error) {
    if (code < 0 || code > 255)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid status code in %s: %i", name, code);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 0;
    TRY(bitmap_set(&set->status, static_cast<unsigned>(code)));
    (void) unit_write_settingf(u, flags, name, "%s=%i", name, code);
    return 0;
}

// A number without a name would be an exit code when the line is read back.
static int add_exit_signal(Unit *u, const char *name, ExitStatusSet *set, int signal, UnitWriteFlags flags,
                           cv_bus_error *error) {
    const char *signal_name = signal_to_string(signal);
    if (signal <= 0 || is_digit(*signal_name))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid signal in %s: %i", name, signal);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 0;
    TRY(bitmap_set(&set->signal, static_cast<unsigned>(signal)));
    (void) unit_write_settingf(u, flags, name, "%s=%s", name, signal_name);
    return 0;
}

struct Integers {
    const int32_t *first = nullptr;
    size_t size = 0; // in bytes

    int read(cv_bus_message *message) {
        return cv_bus_message_read_array(message, 'i', reinterpret_cast<const void **>(&first), &size);
    }
    const int32_t *begin() const { return first; }
    const int32_t *end() const { return first + size / sizeof *first; }
};

TRANSIENT_SETTER(bus_set_transient_exit_status_set, ExitStatusSet) {
    Integers codes, signals;
    TRY(cv_bus_message_enter_container(message, 'r', "aiai"));
    TRY(codes.read(message));
    TRY(signals.read(message));
    TRY(cv_bus_message_exit_container(message));

    if (codes.size == 0 && signals.size == 0 && !UNIT_WRITE_FLAGS_NOOP(flags)) {
        exit_status_set_free(field);
        (void) unit_write_settingf(u, flags, name, "%s=", name);
    }
    for (const int code : codes)
        TRY(add_exit_code(u, name, field, code, flags, error));
    for (const int signal : signals)
        TRY(add_exit_signal(u, name, field, signal, flags, error));
    return 1;
}

// ---- Conditions ----

static bool needs_path(ConditionType type) {
    return type == CONDITION_NEEDS_UPDATE ||
           (type >= CONDITION_PATH_EXISTS && type <= CONDITION_FILE_IS_EXECUTABLE);
}

static int add_condition(Unit *u, const char *name, Condition **list, bool is_condition,
                         cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *error) {
    const char *type_name, *parameter;
    int trigger, negate;
    const int r = cv_bus_message_read(message, "(sbbs)", &type_name, &trigger, &negate, &parameter);
    if (r <= 0)
        return r;

    const ConditionType type =
        is_condition ? condition_type_from_string(type_name) : assert_type_from_string(type_name);
    if (type < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid condition type: %s", type_name);
    if (!*parameter)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Condition parameter in %s is empty",
                                 type_name);
    if (needs_path(type) && !path_is_absolute(parameter))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Path in condition %s is not absolute: %s",
                                 type_name, parameter);
    // Without marks of its own before it, a parameter's first character could be taken for one.
    if (!is_setting_text(parameter) || (!negate && (*parameter == '!' || (!trigger && *parameter == '|'))))
        return refuse(error, type_name, parameter);
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 1;

    list_prepend<&Condition::links>(*list, TRY_NEW(condition_new(type, parameter, trigger, negate)));
    (void) unit_write_settingf(u, flags | UNIT_ESCAPE_SPECIFIERS, name, "%s=%s%s%s", type_name,
                               trigger ? "|" : "", negate ? "!" : "", parameter);
    return 1;
}

int bus_set_transient_conditions(Unit *u, const char *name, Condition **list, bool is_condition,
                                 cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *error) {
    TRY(cv_bus_message_enter_container(message, 'a', "(sbbs)"));
    bool empty = true;
    while (TRY(add_condition(u, name, list, is_condition, message, flags, error)) > 0)
        empty = false;
    TRY(cv_bus_message_exit_container(message));
    if (empty && !UNIT_WRITE_FLAGS_NOOP(flags)) {
        *list = condition_free_list_type(*list, _CONDITION_TYPE_INVALID);
        (void) unit_write_settingf(u, flags, name, "%sNull=", is_condition ? "Condition" : "Assert");
    }
    return 1;
}

// ---- Commands ----

static int read_command_flags(cv_bus_message *message, bool named, ExecCommandFlags *ret) {
    *ret = {};
    if (!named) {
        int ignore_failure;
        TRY(read_value(message, 'b', &ignore_failure));
        if (ignore_failure)
            *ret = EXEC_COMMAND_IGNORE_FAILURE;
        return 0;
    }
    OwnedStrings names;
    TRY(cv_bus_message_read_strv(message, Out(names)));
    return exec_command_flags_from_strv(names.get(), ret);
}

// 1: there was a command, 0: there is none left.
static int add_command(const char *name, bool named_flags, ExecCommand **list, cv_bus_message *message,
                       bool apply, cv_bus_error *error) {
    const int r = cv_bus_message_enter_container(message, 'r', named_flags ? "sasas" : "sasb");
    if (r <= 0)
        return r;
    const char *path;
    TRY(read_value(message, 's', &path));
    // In the unit's file a name could begin with the marks of a command.
    if (!string_is_safe(path) ||
        !(path_is_absolute(path) || (filename_is_valid(path) && !strchr("-@:+!", *path))))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS,
                                 "\"%s\" is neither a valid executable name nor an absolute path", path);
    OwnedStrings arguments;
    TRY(cv_bus_message_read_strv(message, Out(arguments)));
    if (strv_is_empty(arguments.get()))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "\"%s\" argv cannot be empty", name);
    ExecCommandFlags command_flags;
    TRY(read_command_flags(message, named_flags, &command_flags));
    TRY(cv_bus_message_exit_container(message));
    if (!apply)
        return 1;

    OwnedString path_copy = TRY_NEW(copy_text(path));
    ExecCommand *command = TRY_NEW(make_object(ExecCommand{}));
    command->path = path_simplify(path_copy.release());
    command->argv = arguments.release();
    command->flags = command_flags;
    exec_command_append_list(list, command);
    return 1;
}

static int append_command_line(char **lines, const char *key, const ExecCommand *command) {
    static constexpr struct {
        ExecCommandFlags flag;
        const char *prefix;
    } prefixes[] = {
        {EXEC_COMMAND_IGNORE_FAILURE, "-"},   {EXEC_COMMAND_NO_ENV_EXPAND, ":"},
        {EXEC_COMMAND_FULLY_PRIVILEGED, "+"}, {EXEC_COMMAND_NO_SETUID, "!"},
        {EXEC_COMMAND_AMBIENT_MAGIC, "!!"},
    };
    TRY_NEW(strextend(lines, key, "="));
    for (const auto &[flag, prefix] : prefixes)
        if (command->flags & flag)
            TRY_NEW(strextend(lines, prefix));

    const UnitWriteFlags syntax =
        command->flags & EXEC_COMMAND_NO_ENV_EXPAND ? UNIT_ESCAPE_EXEC_SYNTAX : UNIT_ESCAPE_EXEC_SYNTAX_ENV;
    const OwnedString arguments(TRY_NEW(unit_concat_strv(command->argv, UNIT_ESCAPE_SPECIFIERS | syntax)));
    if (!streq(command->argv[0], command->path) || strchr(command->path, '$')) {
        // Variables are looked for in arguments alone, so that a dollar in the path stays one.
        const OwnedString word(TRY_NEW(setting_word(command->path)));
        TRY_NEW(strextend(lines, "@", TRY_NEW(escape_specifiers(word.get())).get(), " "));
    }
    TRY_NEW(strextend(lines, arguments.get(), "\n"));
    return 0;
}

TRANSIENT_SETTER(bus_set_transient_exec_command, ExecCommand *) {
    const char *suffix = endswith(name, "Ex");
    const bool named_flags = suffix, apply = !UNIT_WRITE_FLAGS_NOOP(flags);
    TRY(cv_bus_message_enter_container(message, 'a', named_flags ? "(sasas)" : "(sasb)"));
    bool empty = true;
    while (TRY(add_command(name, named_flags, field, message, apply, error)) > 0)
        empty = false;
    TRY(cv_bus_message_exit_container(message));
    if (!apply)
        return 1;
    if (empty)
        *field = exec_command_free_list(*field);

    // The whole list, as the file may have held other commands.
    const OwnedString key(TRY_NEW(suffix ? strndup(name, size_t(suffix - name)) : strdup(name)));
    OwnedString lines = TRY_NEW(strjoin(key.get(), "=\n"));
    for (const ExecCommand *command : each_in_list<&ExecCommand::command>(*field))
        TRY(append_command_line(InOut(lines), key.get(), command));
    (void) unit_write_setting(u, flags, name, lines.get());
    return 1;
}

// ---- Mount options ----

static int add_mount_options(cv_bus_message *message, cv_bus_error *error, MountOptions **list, char **text,
                             const char *separator) {
    const char *partition, *options;
    const int r = cv_bus_message_read(message, "(ss)", &partition, &options);
    if (r <= 0)
        return r;
    if (strpbrk(options, WHITESPACE))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS,
                                 "Invalid mount options string, contains whitespace character(s): %s",
                                 options);
    const PartitionDesignator designator = partition_designator_from_string(partition);
    if (designator < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid partition name %s", partition);

    const OwnedString escaped(TRY_NEW(setting_field(options)));
    TRY_NEW(strextend_with_separator(text, separator, strjoin(partition, ":", escaped.get()).get()));
    OwnedString copy = TRY_NEW(copy_text(options));
    TRY(mount_options_append(list, designator, InOut(copy)));
    return 1;
}

int bus_read_mount_options(cv_bus_message *message, cv_bus_error *error, MountOptions **list, char **text,
                           const char *separator) {
    OwnedMountOptions added;
    OwnedString added_text;
    TRY(cv_bus_message_enter_container(message, 'a', "(ss)"));
    while (TRY(add_mount_options(message, error, InOut(added), InOut(added_text), separator)) > 0)
        ;
    TRY(cv_bus_message_exit_container(message));
    if (text && added)
        TRY_NEW(strextend_with_separator(text, separator, added_text.get()));
    while (list && added) {
        MountOptions *const item = added.get();
        list_remove<&MountOptions::mount_options>(*InOut(added), item);
        list_append<&MountOptions::mount_options>(*list, item);
    }
    return 0;
}

// ---- Getters ----

enum class CommandFlagsAs { Boolean, Names };

static int append_command(cv_bus_message *reply, const ExecCommand *command, CommandFlagsAs form) {
    if (!command->path)
        return 0;
    const bool names = form == CommandFlagsAs::Names;
    TRY(cv_bus_message_open_container(reply, 'r', names ? "sasasttttuii" : "sasbttttuii"));
    TRY(cv_bus_message_append(reply, "s", command->path));
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    for (const char *argument : each_string(command->argv))
        TRY(cv_bus_message_append(reply, "s", argument));
    TRY(cv_bus_message_close_container(reply));
    if (names) {
        OwnedStrings flags;
        TRY(exec_command_flags_to_strv(command->flags, Out(flags)));
        TRY(cv_bus_message_append_strv(reply, flags.get()));
    } else
        TRY(cv_bus_message_append(reply, "b", command->flags & EXEC_COMMAND_IGNORE_FAILURE ? 1 : 0));
    const ExecStatus &status = command->exec_status;
    TRY(cv_bus_message_append(reply, "ttttuii", status.start_timestamp.realtime,
                              status.start_timestamp.monotonic, status.exit_timestamp.realtime,
                              status.exit_timestamp.monotonic, uint32_t(status.pid), status.code,
                              status.status));
    return cv_bus_message_close_container(reply);
}

static int append_commands(cv_bus_message *reply, const ExecCommand *first, CommandFlagsAs form) {
    TRY(cv_bus_message_open_container(reply, 'a',
                                      form == CommandFlagsAs::Names ? "(sasasttttuii)" : "(sasbttttuii)"));
    for (const ExecCommand *command : each_in_list<&ExecCommand::command>(first))
        TRY(append_command(reply, command, form));
    return cv_bus_message_close_container(reply);
}

CV_PROPERTY_GETTER(bus_property_get_exec_command) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sasbttttuii)"));
    TRY(append_command(reply, static_cast<ExecCommand *>(userdata), CommandFlagsAs::Boolean));
    return cv_bus_message_close_container(reply);
}
CV_PROPERTY_GETTER(bus_property_get_exec_command_list) {
    return append_commands(reply, *static_cast<ExecCommand **>(userdata), CommandFlagsAs::Boolean);
}
CV_PROPERTY_GETTER(bus_property_get_exec_ex_command_list) {
    return append_commands(reply, *static_cast<ExecCommand **>(userdata), CommandFlagsAs::Names);
}

CV_PROPERTY_GETTER(bus_property_get_exec_output) {
    return cv_bus_message_append(reply, "s", exec_output_to_string(*static_cast<ExecOutput *>(userdata)));
}
CV_PROPERTY_GETTER(bus_property_get_exec_preserve_mode) {
    return cv_bus_message_append(reply, "s",
                                 exec_preserve_mode_to_string(*static_cast<ExecPreserveMode *>(userdata)));
}

CV_PROPERTY_GETTER(bus_property_get_oom_policy) {
    return cv_bus_message_append(reply, "s", oom_policy_to_string(*static_cast<OOMPolicy *>(userdata)));
}
CV_PROPERTY_GETTER(bus_property_get_emergency_action) {
    return cv_bus_message_append(reply, "s",
                                 emergency_action_to_string(*static_cast<EmergencyAction *>(userdata)));
}

CV_PROPERTY_GETTER(bus_property_get_triggered_unit) {
    const Unit *triggered = unit_has_dependency(static_cast<Unit *>(userdata), UNIT_ATOM_TRIGGERS, nullptr);
    return cv_bus_message_append(reply, "s", triggered ? triggered->id : "");
}

CV_PROPERTY_GETTER(bus_property_get_activation_details) {
    OwnedStrings pairs;
    TRY(activation_details_append_pair(*static_cast<ActivationDetails **>(userdata), InOut(pairs)));
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const auto &[key, value] : each_pair(pairs))
        TRY(cv_bus_message_append(reply, "(ss)", key, value));
    return cv_bus_message_close_container(reply);
}
