#include "core/units/unit-starting.h"

#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/manager/manager.h"
#include "core/units/activation-details.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "shared/conditions/start-conditions.h"

// ---- What must hold before a start ----

static bool conditions_hold(Unit *u, Condition *list, ConditionTypeName type_name) {
    OwnedStrings environment;
    const int r = manager_get_effective_environment(u->manager, Out(environment));
    if (r < 0) {
        (void) log_unit_error_errno(u, r, "Failed to determine effective environment: %m");
        return true;
    }
    return condition_test_list(list, environment.get(), type_name,
                               reinterpret_cast<ConditionLogger>(log_unit_internal), u);
}

static int test_conditions_and_asserts(Unit *u) {
    dual_timestamp_now(&u->condition_timestamp);
    u->condition_result = conditions_hold(u, u->conditions, condition_type_to_string);
    unit_add_to_dbus_queue(u);
    if (!u->condition_result)
        return log_unit_debug_errno(u, -ECOMM,
                                    "Starting requested but condition not met. Not starting unit.");

    dual_timestamp_now(&u->assert_timestamp);
    u->assert_result = conditions_hold(u, u->asserts, assert_type_to_string);
    unit_add_to_dbus_queue(u);
    if (!u->assert_result)
        return log_unit_notice_errno(u, -EPROTO, "Starting requested but asserts failed.");
    return 0;
}

// A unit that is ordered after those it is bound to can't start without them.
static int verify_bound_units(Unit *u) {
    for (Unit *other : units_over(u, UNIT_ATOM_BOUND_TO_ACTIVE))
        if (unit_has_dependency(u, UNIT_ATOM_AFTER, other) &&
            !UNIT_IS_ACTIVE_OR_RELOADING(unit_active_state(other)))
            return log_unit_notice_errno(u, -ENOLINK, "Bound to unit %s, but unit isn't active.", other->id);
    return 0;
}

// The unit that acts in the place of this one, or NULL.
static Unit *redirect(Unit *u, const char *request) {
    Unit *following = unit_following(u);
    if (following)
        log_unit_debug(u, "Redirecting %s request from %s to %s.", request, u->id, following->id);
    return following;
}

static void prepare(Unit *u) {
    unit_add_to_dbus_queue(u);
    (void) unit_cgroup_freezer_action(u, FREEZER_THAW); // frozen processes would never answer
}

// ---- The operations ----

int unit_start(Unit *u, ActivationDetails *details) {
    const UnitVTable *type = UNIT_VTABLE(u);
    if (type->subsystem_ratelimited && type->subsystem_ratelimited(u->manager))
        return -EAGAIN; // what is known of the unit may be out of date

    const UnitActiveState state = unit_active_state(u);
    if (UNIT_IS_ACTIVE_OR_RELOADING(state))
        return -EALREADY;
    if (u->cgroup_removal) // or it is gone with that of its slice
        unit_prune_cgroup(u);
    if (state == UNIT_MAINTENANCE || u->cgroup_removal)
        return -EAGAIN;
    if (u->load_state != UNIT_LOADED)
        return -EINVAL;
    if (type->once_only && dual_timestamp_is_set(&u->inactive_enter_timestamp))
        return -ESTALE;
    if (state != UNIT_ACTIVATING) // a repeated request may hurry a start that waits
        TRY(test_conditions_and_asserts(u));
    if (!unit_type_supported(u->type))
        return -EOPNOTSUPP;
    TRY(verify_bound_units(u));
    if (Unit *following = redirect(u, "start"))
        return unit_start(following, details);
    if (type->can_start)
        TRY(type->can_start(u));
    if (!type->start)
        return -EBADR;

    prepare(u);
    // Each run learns what triggered it; a request that is repeated meanwhile changes nothing.
    if (UNIT_IS_INACTIVE_OR_FAILED(state))
        u->activation_details = activation_details_unref(u->activation_details);
    if (!u->activation_details)
        u->activation_details = activation_details_ref(details);
    return type->start(u);
}

int unit_stop(Unit *u) {
    if (UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)))
        return -EALREADY;
    if (Unit *following = redirect(u, "stop"))
        return unit_stop(following);
    if (!UNIT_VTABLE(u)->stop)
        return -EBADR;
    prepare(u);
    return UNIT_VTABLE(u)->stop(u);
}

int unit_reload(Unit *u) {
    if (u->load_state != UNIT_LOADED)
        return -EINVAL;
    if (!unit_can_reload(u))
        return -EBADR;
    const UnitActiveState state = unit_active_state(u);
    if (state == UNIT_RELOADING)
        return -EAGAIN;
    if (state != UNIT_ACTIVE)
        return log_unit_warning_errno(u, -ENOEXEC, "Unit cannot be reloaded because it is inactive.");
    if (Unit *following = redirect(u, "reload"))
        return unit_reload(following);
    if (!UNIT_VTABLE(u)->reload) { // it only passes reloads on, and those have jobs of their own
        unit_add_to_dbus_queue(u);
        unit_notify(u, state, state, true);
        return 0;
    }
    prepare(u);
    return UNIT_VTABLE(u)->reload(u);
}

// ---- What a unit can do ----

bool unit_can_start(const Unit *u) {
    return u->load_state == UNIT_LOADED && unit_type_supported(u->type) &&
           !(UNIT_VTABLE(u)->once_only && dual_timestamp_is_set(&u->inactive_exit_timestamp)) &&
           UNIT_VTABLE(u)->start;
}
bool unit_can_stop(const Unit *u) {
    return unit_type_supported(u->type) && !u->perpetual && UNIT_VTABLE(u)->stop;
}
bool unit_can_isolate(const Unit *u) { return unit_can_start(u) && u->allow_isolate; }
bool unit_can_reload(Unit *u) {
    if (UNIT_VTABLE(u)->can_reload)
        return UNIT_VTABLE(u)->can_reload(u);
    return unit_has_dependency(u, UNIT_ATOM_PROPAGATES_RELOAD_TO, nullptr) || UNIT_VTABLE(u)->reload;
}
bool unit_can_start_refuse_manual(const Unit *u) { return unit_can_start(u) && !u->refuse_manual_start; }
bool unit_can_stop_refuse_manual(const Unit *u) { return unit_can_stop(u) && !u->refuse_manual_stop; }
bool unit_can_isolate_refuse_manual(const Unit *u) { return unit_can_isolate(u) && !u->refuse_manual_start; }

bool unit_job_is_applicable(Unit *u, JobType j) {
    check(j >= 0 && j < _JOB_TYPE_MAX);
    switch (j) {
    case JOB_STOP:
        return !u->perpetual;
    case JOB_RELOAD:
    case JOB_TRY_RELOAD:
        return unit_can_reload(u);
    case JOB_RESTART:
    case JOB_TRY_RESTART:
        return unit_can_stop(u) && unit_can_start(u);
    case JOB_RELOAD_OR_START:
        return unit_can_reload(u) && unit_can_start(u);
    default: // one can wait for the start of a device, which nobody can start
        return true;
    }
}

// ---- Tests of the unit types ----

int unit_test_start_limit(Unit *u) {
    if (ratelimit_below(&u->start_ratelimit)) {
        u->start_limit_hit = false;
        return 0;
    }
    log_unit_warning(u, "Start request repeated too quickly.");
    u->start_limit_hit = true;
    const OwnedString reason = format_text("unit %s failed", u->id);
    emergency_action(u->manager, u->start_limit_action, EMERGENCY_ACTION_IS_WATCHDOG | EMERGENCY_ACTION_WARN,
                     u->reboot_arg, -1, reason ? reason.get() : "unit failed");
    return -ECANCELED;
}

int unit_test_trigger_loaded(Unit *u) {
    const Unit *trigger = unit_has_dependency(u, UNIT_ATOM_TRIGGERS, nullptr);
    if (!trigger)
        return log_unit_error_errno(u, -ENOENT, "Refusing to start, no unit to trigger.");
    if (trigger->load_state != UNIT_LOADED)
        return log_unit_error_errno(u, -ENOENT, "Refusing to start, unit %s to trigger not loaded.",
                                    trigger->id);
    return 0;
}

Condition *unit_find_failed_condition(Unit *u) {
    if (u->condition_result)
        return nullptr;
    Condition *failed_trigger = nullptr;
    bool triggered = false;
    for (Condition *c : each_in_list<&Condition::links>(u->conditions)) {
        const bool holds = c->result == CONDITION_SUCCEEDED;
        if (!c->trigger && !holds)
            return c;
        if (c->trigger && holds)
            triggered = true;
        else if (c->trigger && !failed_trigger)
            failed_trigger = c;
    }
    return triggered ? nullptr : failed_trigger;
}

int unit_validate_on_failure_job_mode(Unit *u, const char *job_mode_setting, JobMode job_mode,
                                      const char *dependency_name, UnitDependencyAtom atom) {
    if (job_mode != JOB_ISOLATE)
        return 0;
    const Unit *first = nullptr;
    for (const Unit *other : units_over(u, atom)) {
        if (first && first != other)
            return log_unit_error_errno(
                u, -ENOEXEC, "More than one %s dependencies specified but %sisolate set. Refusing.",
                dependency_name, job_mode_setting);
        first = other;
    }
    return 0;
}
