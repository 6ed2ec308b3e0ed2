// Scopes on the bus, and the clients that look after them.
#include "core/bus/scope-object.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "core/bus/bus-access.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/object-tree.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/manager/manager.h"
#include "core/unit-types/scope.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "libcorvane/cv-bus/bus-names.h"

// ---- What clients see and ask for ----

int bus_scope_method_abandon(cv_bus_message *message, void *userdata, cv_bus_error *error) {
    Scope *s = static_cast<Scope *>(userdata);
    // Both access checks come before scope_abandon, so a caller who is refused has changed nothing
    // in the scope.
    TRY(mac_selinux_unit_access_check(&s->meta, message, "stop", error));
    REQUIRE_ACCESS(bus_verify_manage_units_async(s->meta.manager, message, error));
    const int r = scope_abandon(s);
    // A scope that isn't running gets an error name of its own, so that clients can tell this case
    // from other failures, which leave through TRY with their plain errno.
    if (r == -ESTALE)
        return cv_bus_error_setf(error, "org.freedesktop.corvane1.ScopeNotRunning",
                                 "Scope %s is not running, cannot abandon.", s->meta.id);
    TRY(r);
    return cv_bus_reply_method_return(message, nullptr);
}

// Controller is marked as changing because on_controller_gone clears it while the scope lives.
// RequestStop is the signal that bus_scope_send_request_stop sends. Abandon is open to
// unprivileged callers, so the decision rests with the checks inside its handler.
constexpr cv_bus_vtable bus_scope_vtable[] = {
    bus_vtable_start(),
    BUS_FIELD(Scope, "Controller", controller, BUS_CHANGES),
    BUS_FIELD(Scope, "TimeoutStopUSec", timeout_stop_usec, BUS_CONST),
    BUS_NAME(Scope, "Result", result, scope_result_to_string, BUS_CHANGES),
    BUS_FIELD(Scope, "RuntimeMaxUSec", runtime_max_usec, BUS_CONST),
    BUS_FIELD(Scope, "RuntimeRandomizedExtraUSec", runtime_rand_extra_usec, BUS_CONST),
    BUS_NAME(Scope, "OOMPolicy", oom_policy, oom_policy_to_string, BUS_CONST),
    bus_signal("RequestStop", nullptr),
    bus_method("Abandon", nullptr, nullptr, bus_scope_method_abandon, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_vtable_end(),
};

// ---- Settings of a new scope ----

// Takes a process into the scope, when the caller may put it there.
static int attach(const TransientSetting &setting, PidRef &process) {
    // The check runs in a validating pass too, where applies() is false, so an unsuitable process
    // is refused before anything is registered.
    TRY(unit_pid_attachable(setting.unit, &process, setting.error));
    if (!setting.applies())
        return 0;
    const int r = unit_watch_pidref(setting.unit, &process, false);
    // -EEXIST counts as success: a process that is already registered must not fail the request.
    return r == -EEXIST ? 0 : r;
}

// Like the other setters here it returns 0 when the name isn't its own, 1 when it took the value,
// and a negative errno on failure. For the list 0, 0, 812 it attaches the sender twice and then
// 812, and returns 1.
static int set_pids(const TransientSetting &setting) {
    if (!setting.is("PIDs"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "u"));
    unsigned n = 0;
    pid_t sender = 0;
    for (uint32_t pid; TRY(cv_bus_message_read(setting.message, "u", &pid)) > 0; n++) {
        // Zero stands for the sender. The lookup happens at the first zero and the result is kept,
        // so further zeros cost no new query.
        if (pid == 0 && sender == 0)
            TRY(bus_get_sender_pid(setting.message, &sender));
        OwnedPidRef process;
        TRY(pidref_set_pid(&process, pid == 0 ? sender : static_cast<pid_t>(pid)));
        TRY(attach(setting, process));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    // An empty list is an error and not a silent success, as it would give the scope no process.
    return n > 0 ? 1 : -EINVAL;
}

// Works as set_pids does, but without the shorthand for the sender. A pidfd stays bound to its
// process, so a reused number can't lead to another one.
static int set_pidfds(const TransientSetting &setting) {
    if (!setting.is("PIDFDs"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "h"));
    unsigned n = 0;
    for (int fd; TRY(cv_bus_message_read(setting.message, "h", &fd)) > 0; n++) {
        OwnedPidRef process;
        TRY(pidref_set_pidfd(&process, fd));
        TRY(attach(setting, process));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return n > 0 ? 1 : -EINVAL;
}

static int set_controller(Scope *s, const TransientSetting &setting) {
    if (!setting.is("Controller"))
        return 0;
    // The stop signal and the tracking both go through api_bus, and a name from another connection
    // would mean nothing there.
    if (cv_bus_message_get_bus(setting.message) != s->meta.manager->api_bus)
        return cv_bus_error_set(setting.error, "org.freedesktop.DBus.Error.NotSupported",
                                "Sorry, Controller= logic only supported via the bus.");
    const char *controller;
    TRY(cv_bus_message_read(setting.message, "s", &controller));
    // An empty name is valid and is stored as null below, which the functions at the end of the
    // file read as "no controller".
    if (!is_empty(controller) && !service_name_is_valid(controller))
        return setting.refuse("Controller '%s' is not a valid bus name.", controller);
    if (setting.applies())
        TRY(free_and_strdup(&s->controller, is_empty(controller) ? nullptr : controller));
    return 1;
}

// Only the start needs the two, so the unit's file has no place for them.
static int set_owner(const TransientSetting &setting, const char *own, char *&field) {
    // Serves User and Group alike: own picks the property and field is the member to fill. An
    // empty name skips the validity test and clears the field.
    if (!setting.is(own))
        return 0;
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    if (*name && !is_user_or_group(name))
        return setting.refuse_value(name);
    if (setting.applies())
        TRY(free_and_strdup(&field, null_if_empty(name)));
    return 1;
}

int bus_scope_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                           cv_bus_error *error) {
    Scope *s = as<Scope>(u);
    // Control group settings are tried first and in whatever load state the unit is, so they can
    // change on a running scope. The settings further down need a unit that is still a stub.
    if (const int r = bus_cgroup_set_property(u, &s->cgroup_context, name, message, flags, error))
        return r;
    if (u->load_state != UNIT_STUB)
        return 0;
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    // Each link gives 0 for a foreign name, and the first other result ends the chain. Thus one
    // setter consumes the value: for Group, the call for User gives 0, the next one gives 1, and
    // take_as_read isn't reached. A new setter must test the name before it reads from the
    // message.
    return set.word(oom_policy_from_string, "OOMPolicy") ?: set_pids(set) ?: set_pidfds(set) ?: set_controller(s, set)
        ?: bus_kill_context_set_transient_property(u, &s->kill_context, name, message, flags, error)
        ?: set_owner(set, "User", s->user) ?: set_owner(set, "Group", s->group) ?: set.take_as_read();
}

int bus_scope_commit_properties(Unit *u) {
    (void) unit_realize_cgroup(u);
    return 0;
}

// ---- The controller ----

int bus_scope_send_request_stop(Scope *s) {
    check(s);
    // Without a controller nothing is sent and the result is 0, which is no error.
    if (!s->controller)
        return 0;
    const OwnedString path(TRY_NEW(unit_dbus_path(&s->meta)));
    OwnedMessage m;
    TRY(cv_bus_message_new_signal(s->meta.manager->api_bus, Out(m), path.get(),
                                  "org.freedesktop.corvane1.Scope", "RequestStop"));
    // Addressed to the controller's name, so the signal isn't broadcast to other clients.
    return cv_bus_send_to(nullptr, m.get(), s->controller, nullptr);
}

// Runs as the tracker's callback and is also called directly, with a null tracker, when tracking
// fails. Hence it ignores its first argument and works on s->controller_track.
static int on_controller_gone(cv_bus_track *, void *userdata) {
    Scope *s = static_cast<Scope *>(userdata);
    if (s->controller) {
        log_unit_debug(&s->meta, "Controller %s disappeared from bus.", s->controller);
        // Queues the unit so that clients learn of the changed Controller property.
        unit_add_to_dbus_queue(&s->meta);
        (void) free_and_strdup(&s->controller, nullptr);
    }
    // Resets the field as well, since bus_scope_track_controller takes a non-null tracker as a
    // sign that tracking is under way.
    s->controller_track = cv_bus_track_unref(s->controller_track);
    return 0;
}

int bus_scope_track_controller(Scope *s) {
    check(s);
    // Makes repeated calls harmless: a scope that is already tracked keeps its tracker.
    if (!s->controller || s->controller_track)
        return 0;
    int r = cv_bus_track_new(s->meta.manager->api_bus, &s->controller_track, on_controller_gone, s);
    if (r >= 0)
        r = cv_bus_track_add_name(s->controller_track, s->controller);
    if (r < 0) // nobody would stop the processes when they have to end
        (void) on_controller_gone(nullptr, s);
    return r < 0 ? r : 0;
}
