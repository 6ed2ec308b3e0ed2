#include "core/bus/transient-units.h"

#include "basic/text/label-text.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/bus/bus-access.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-object.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/manager/emergency-actions.h"
#include "core/manager/manager-jobs.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "shared/conditions/start-conditions.h"

#include <linux/capability.h>

#define BAD_SETTING "org.freedesktop.corvane1.BadUnitSetting"

// ---- Settings of a unit that is being made ----

static int set_documentation(const TransientSetting &setting) {
    if (!setting.is("Documentation"))
        return 0;
    OwnedStrings addresses;
    TRY(cv_bus_message_read_strv(setting.message, Out(addresses)));
    for (const char *address : each_string(addresses.get())) {
        if (!documentation_url_is_valid(address) || !is_one_line(address) ||
            (strchr(address, '"') && strchr(address, '\'')))
            return setting.refuse("Invalid URL in %s: %s", setting.name, address);
        // This reader knows quotes but no escapes.
        const char *const quote = strchr(address, '"') ? "'" : strpbrk(address, WHITESPACE "'") ? "\"" : "";
        TRY(setting.take(TRY_NEW(strjoin(quote, address, quote)).get(), UNIT_ESCAPE_SPECIFIERS));
    }
    return strv_is_empty(addresses.get()) ? setting.take("") : 1;
}

static int set_slice(const TransientSetting &setting) {
    if (!setting.is("Slice"))
        return 0;
    Unit *u = setting.unit;
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return setting.refuse("The slice property is only available for units with control groups.");
    if (u->type == UNIT_SLICE)
        return setting.refuse("Slice may not be set for slice units.");
    if (unit_has_name(u, SPECIAL_INIT_SCOPE))
        return setting.refuse("Cannot set slice for init.scope");
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    if (!unit_name_is_valid(name, UNIT_NAME_PLAIN))
        return setting.refuse("Invalid unit name '%s'", name);
    Unit *slice;
    TRY(manager_load_unit_prepare(u->manager, name, nullptr, setting.error, &slice));
    if (slice->type != UNIT_SLICE)
        return setting.refuse("Unit name '%s' is not a slice", name);
    if (setting.applies()) {
        TRY(unit_set_slice(u, slice));
        (void) unit_write_settingf(u, setting.flags | UNIT_PRIVATE, "Slice", "Slice=%s", name);
    }
    return 1;
}

static int set_required_mounts(const TransientSetting &setting) {
    if (!setting.is("RequiresMountsFor"))
        return 0;
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    for (char *path : each_string(paths.get())) {
        path_simplify(path);
        if (!path_is_absolute(path))
            return setting.refuse("Path specified in %s is not absolute: %s", setting.name, path);
        if (!path_is_valid(path))
            return setting.refuse("Path specified in %s has invalid length: %s", setting.name, path);
        if (!path_is_normalized(path))
            return setting.refuse("Path specified in %s is not normalized: %s", setting.name, path);
        TRY(setting.check_word(path));
        if (!setting.applies())
            continue;
        const int r = unit_require_mounts_for(setting.unit, path, UNIT_DEPENDENCY_FILE);
        if (r < 0)
            return setting.refuse("Failed to add required mount \"%s\": %s", path, strerror(-r));
        const OwnedString word(TRY_NEW(setting_word(path)));
        setting.write(word.get(), UNIT_ESCAPE_SPECIFIERS);
    }
    return 1;
}

static bool may_be_created(UnitDependency d) {
    return IN_SET(d, UNIT_REQUIRES, UNIT_REQUISITE, UNIT_WANTS, UNIT_BINDS_TO, UNIT_PART_OF, UNIT_UPHOLDS,
                  UNIT_CONFLICTS, UNIT_BEFORE, UNIT_AFTER, UNIT_ON_SUCCESS, UNIT_ON_FAILURE,
                  UNIT_PROPAGATES_RELOAD_TO, UNIT_RELOAD_PROPAGATED_FROM, UNIT_PROPAGATES_STOP_TO,
                  UNIT_STOP_PROPAGATED_FROM, UNIT_JOINS_NAMESPACE_OF);
}

static int set_dependencies(const TransientSetting &setting) {
    const UnitDependency d = setting.is("RequiresOverridable")    ? UNIT_REQUIRES
                             : setting.is("RequisiteOverridable") ? UNIT_REQUISITE
                                                                  : unit_dependency_from_string(setting.name);
    if (d < 0)
        return 0;
    if (!may_be_created(d))
        return setting.refuse("Dependency type %s may not be created transiently.",
                              unit_dependency_to_string(d));
    OwnedStrings names;
    TRY(cv_bus_message_read_strv(setting.message, Out(names)));
    for (const char *name : each_string(names.get())) {
        if (!unit_name_is_valid(name, UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE))
            return setting.refuse("Invalid unit name %s", name);
        if (!setting.applies())
            continue;
        TRY(unit_add_dependency_by_name(setting.unit, d, name, true, UNIT_DEPENDENCY_FILE));
        const OwnedString key = TRY_NEW(strjoin(setting.name, "-", name)); // each in a drop-in of its own
        (void) unit_write_settingf(setting.unit, setting.flags, key.get(), "%s=%s",
                                   unit_dependency_to_string(d), name);
    }
    return 1;
}

static int set_client(const TransientSetting &setting) {
    if (!setting.is("AddRef"))
        return 0;
    int on;
    TRY(cv_bus_message_read(setting.message, "b", &on));
    if (on && cv_bus_is_bus_client(cv_bus_message_get_bus(setting.message)) <= 0)
        return setting.refuse("Only clients of a message broker can hold units.");
    if (setting.applies())
        setting.unit->bus_track_add = on;
    return 1;
}

static int set_emergency_action(const TransientSetting &setting) {
    if (!setting.is("JobTimeoutAction", "StartLimitAction", "FailureAction", "SuccessAction"))
        return 0;
    const char *text;
    TRY(cv_bus_message_read(setting.message, "s", &text));
    EmergencyAction action;
    const int r = parse_emergency_action(text, setting.unit->manager->runtime_scope, &action);
    return r == -EOPNOTSUPP ? setting.refuse("%s setting invalid for manager type: %s", setting.name, text)
           : r < 0          ? setting.refuse_value(text)
                            : setting.take(text);
}

static int set_exit_status(const TransientSetting &setting) {
    if (!setting.is("FailureActionExitStatus", "SuccessActionExitStatus"))
        return 0;
    int status;
    TRY(cv_bus_message_read(setting.message, "i", &status));
    return status > 255 ? setting.refuse("Exit status must be in range 0…255 or negative.")
           : status < 0 ? setting.take("")
                        : setting.take(TRY_NEW(format_text("%i", status)).get());
}

static int set_conditions(const TransientSetting &setting) {
    const bool are_asserts = setting.is("Asserts");
    if (!are_asserts && !setting.is("Conditions"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(sbbs)"));
    bool any = false;
    const char *name, *parameter;
    int trigger, negate;
    while (TRY(cv_bus_message_read(setting.message, "(sbbs)", &name, &trigger, &negate, &parameter)) > 0) {
        any = true;
        const ConditionType type =
            are_asserts ? assert_type_from_string(name) : condition_type_from_string(name);
        if (type < 0)
            return setting.refuse("Invalid condition type: %s", name);
        if (!*parameter)
            return setting.refuse("Condition parameter in %s is empty", name);
        if (condition_takes_path(type) && !path_is_absolute(parameter))
            return setting.refuse("Path in condition %s is not absolute: %s", name, parameter);
        // Without marks of its own before it, a parameter's first character could be taken for one.
        if (!is_setting_text(parameter) || (condition_takes_path(type) && !is_setting_path(parameter)) ||
            (!negate && (*parameter == '!' || (!trigger && *parameter == '|'))))
            return setting.refuse("Invalid %s setting: %s", name, parameter);
        TRY(setting.take_line(name, TRY_NEW(strjoin(trigger ? "|" : "", negate ? "!" : "", parameter)).get(),
                              UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    // Whichever it is, an empty one takes all of them away.
    return any ? 1 : setting.take_line(are_asserts ? "AssertPathExists" : "ConditionPathExists", "");
}

static int set_of_new_unit(const TransientSetting &set) {
    return set.word(job_mode_from_string, "OnSuccessJobMode", "OnFailureJobMode")
        ?: set.time("JobTimeoutUSec", "JobRunningTimeoutUSec") ?: set.word(collect_mode_from_string, "CollectMode")
        ?: set_emergency_action(set) ?: set_exit_status(set) ?: set_conditions(set) ?: set_documentation(set)
        ?: set_slice(set) ?: set_required_mounts(set) ?: set_dependencies(set) ?: set_client(set) ?: set.take_as_read();
}

// ---- Settings of any unit, at any time ----

static int set_description(const TransientSetting &setting) {
    if (!setting.is("Description"))
        return 0;
    const char *description;
    TRY(cv_bus_message_read(setting.message, "s", &description));
    if (setting.applies()) {
        TRY(unit_set_description(setting.unit, description));
        const OwnedString line = TRY_NEW(copy_text(description)); // which only the file needs to be
        for (char *end = line.get(); (end = strpbrk(end, NEWLINE));)
            *end = ' ';
        setting.write(line.get(), UNIT_ESCAPE_SPECIFIERS);
    }
    return 1;
}

// "+needs-reload" and "-needs-reload" change one marker; without signs the words are all that remain.
static int set_markers(const TransientSetting &setting) {
    if (!setting.is("Markers"))
        return 0;
    OwnedStrings words;
    TRY(cv_bus_message_read_strv(setting.message, Out(words)));
    unsigned on = 0, named = 0;
    bool has_signs = false, has_bare = false;
    for (const char *word : each_string(words.get())) {
        const bool has_sign = word[0] == '+' || word[0] == '-';
        const UnitMarker marker = unit_marker_from_string(word + has_sign);
        if (marker < 0)
            return cv_bus_error_setf(setting.error, BAD_SETTING, "Unknown marker \"%s\".", word + has_sign);
        (has_sign ? has_signs : has_bare) = true;
        named |= 1u << marker;
        on = word[0] == '-' ? on & ~(1u << marker) : on | 1u << marker;
    }
    if (has_signs && has_bare)
        return cv_bus_error_set(setting.error, BAD_SETTING, "Bad marker syntax.");
    if (setting.applies())
        setting.unit->markers = has_signs ? (setting.unit->markers & ~named) | on : on;
    return 1;
}

// ---- A request ----

static int set_one(Unit *u, const char *name, cv_bus_message *message, UnitWriteFlags flags,
                   cv_bus_error *error) {
    const TransientSetting setting(u, name, message, flags, error);
    int r = set_description(setting) ?: set_markers(setting);
    if (r == 0 && u->transient && u->load_state == UNIT_STUB)
        r = set_of_new_unit(setting);
    if (r == 0 && UNIT_VTABLE(u)->bus_set_property)
        r = UNIT_VTABLE(u)->bus_set_property(u, name, message, flags, error);
    return r != 0 ? r
                  : cv_bus_error_setf(error, "org.freedesktop.DBus.Error.PropertyReadOnly",
                                      "Cannot set property %s, or unknown property.", name);
}

// The number of settings.
static int set_each(Unit *u, cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *error) {
    int n = 0;
    for (; TRY(cv_bus_message_enter_container(message, 'r', "sv")) > 0; n++) {
        const char *name;
        TRY(cv_bus_message_read(message, "s", &name));
        TRY(cv_bus_message_enter_container(message, 'v', nullptr));
        TRY(set_one(u, name, message, flags, error));
        TRY(cv_bus_message_exit_container(message));
        TRY(cv_bus_message_exit_container(message));
    }
    return n;
}

static int set_all(Unit *u, cv_bus_message *message, UnitWriteFlags flags, cv_bus_error *error) {
    TRY(cv_bus_message_enter_container(message, 'a', "(sv)"));
    TRY(set_each(u, message, flags & ~(UNIT_RUNTIME | UNIT_PERSISTENT), error));
    int n = 0;
    if (!UNIT_WRITE_FLAGS_NOOP(flags)) {
        TRY(cv_bus_message_rewind(message, false)); // to the beginning of the array
        n = TRY(set_each(u, message, flags, error));
    }
    TRY(cv_bus_message_exit_container(message));
    return n;
}

int bus_unit_set_properties(Unit *u, cv_bus_message *message, UnitWriteFlags flags, bool commit,
                            cv_bus_error *error) {
    check(u && message);
    u->unwritten_setting = 0;
    const int n = set_all(u, message, flags, error);
    if (n < 0)
        return cv_bus_error_is_set(error) ? n
               : n == -ENXIO              ? cv_bus_error_set_errnof(
                                                error, n, "Failed to set unit properties: Unexpected message contents")
                             : cv_bus_error_set_errnof(error, n, "Failed to set unit properties: %m");
    if (commit && n > 0 && UNIT_VTABLE(u)->bus_commit_properties) {
        unit_invalidate_cgroup_members_masks(u);
        // A unit at rest has no control group: it gets one when it starts.
        if (u->cgroup_realized || !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)))
            UNIT_VTABLE(u)->bus_commit_properties(u);
    }
    if (u->unwritten_setting < 0)
        return cv_bus_error_set_errnof(error, u->unwritten_setting,
                                       "The settings are in effect, but can't be kept for later: %m");
    return n;
}

int bus_unit_method_set_properties(cv_bus_message *message, void *unit, cv_bus_error *error) {
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "start", error));
    int runtime;
    TRY(cv_bus_message_read(message, "b", &runtime));
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(
        u, "set-property", CAP_SYS_ADMIN, "Authentication is required to set properties on '$(unit)'.", true,
        message, error));
    TRY(bus_unit_set_properties(u, message, runtime ? UNIT_RUNTIME : UNIT_PERSISTENT, true, error));
    return cv_bus_reply_method_return(message, nullptr);
}
