/*
 * Turns "Name=value" strings into records of a bus message by offering the split name and value to
 * a row of encoders picked by unit type. An encoder answers zero for a name it doesn't take, which
 * passes the setting on to the next; any other answer, success or error, ends the search. The
 * encoder for settings common to all units comes last, and a name that it leaves too is reported
 * as unknown.
 */
#include "shared/bus/unit-assignments.h"

#include "basic/log/log.h"
#include "fundamental/result.h"
#include "shared/bus/setting-encoders.h"

// A unit type without a row here gets only the common settings.
static constexpr struct {
    UnitType type;
    std::initializer_list<SettingEncoder *> subjects;
} unit_types[] = {
    {UNIT_SERVICE,
     {bus_append_cgroup_property, bus_append_execute_property, bus_append_kill_property,
      bus_append_service_property}},
    {UNIT_MOUNT,
     {bus_append_cgroup_property, bus_append_execute_property, bus_append_kill_property,
      bus_append_mount_property}},
    {UNIT_SOCKET,
     {bus_append_cgroup_property, bus_append_execute_property, bus_append_kill_property,
      bus_append_socket_property}},
    {UNIT_SCOPE, {bus_append_cgroup_property, bus_append_kill_property, bus_append_scope_property}},
    {UNIT_SLICE, {bus_append_cgroup_property}},
    {UNIT_AUTOMOUNT, {bus_append_automount_property}},
    {UNIT_TIMER, {bus_append_timer_property}},
    {UNIT_PATH, {bus_append_path_property}},
};

static int append_assignment(cv_bus_message *m, UnitType type, const char *name, const char *value) {
    for (const auto &known : unit_types)
        if (known.type == type)
            for (SettingEncoder *append : known.subjects)
                if (const int r = append(m, name, value))
                    return r;
    return bus_append_unit_property(m, name, value);
}

int bus_append_unit_property_assignment(cv_bus_message *m, UnitType type, const char *assignment) {
    check(m);
    check(type >= 0 && type < _UNIT_TYPE_MAX);
    check(assignment);
    const char *equals = strchr(assignment, '=');
    if (!equals)
        return log_error_errno(-EINVAL, "Not an assignment: %s", assignment);
    // The first '=' ends the name, so "Environment=A=B" gives the name "Environment" and the value
    // "A=B".
    const OwnedString name(strndup(assignment, size_t(equals - assignment)));
    if (!name)
        return log_oom();
    const int r = append_assignment(m, type, name.get(), equals + 1);
    if (r != 0)
        return r;
    // The value of a credential must not reach the log, so for these names the message shows the
    // name alone.
    const bool is_secret = startswith(name.get(), "SetCredential");
    return log_error_errno(-EINVAL, "Unknown assignment: %s", is_secret ? name.get() : assignment);
}

int bus_append_unit_property_assignment_many(cv_bus_message *m, UnitType type, char **assignments) {
    // Stops at the first setting that fails; the records of those before it are in the message
    // already.
    for (const char *assignment : each_string(assignments))
        TRY(bus_append_unit_property_assignment(m, type, assignment));
    return 0;
}
