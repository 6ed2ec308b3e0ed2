#include "core/bus/property-helpers.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/manager/manager.h"
#include "core/units/activation-details.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/result.h"
#include "shared/images/partition-designators.h"

bool is_setting_path(const char *path) {
    return path_is_absolute(path) && path_is_safe(path) && is_one_line(path);
}

size_t count_path_marks(const char *path) {
    const bool may_be_missing = *path == '-';
    return may_be_missing + size_t(path[may_be_missing] == '+');
}

OwnedString escape_specifiers(const char *text) { return OwnedString(strreplace(text, "%", "%%")); }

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
