#pragma once
// What types of units do alike: changing their state, and starting what they trigger.
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "core/bus/unit-signals.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-jobs.h"
#include "core/units/activation-details.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-messages.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "core/units/unit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

// What each state of a type means to the rest of the manager.
template <typename State, auto end> class StateTable {
public:
    struct Entry {
        State state;
        UnitActiveState active;
    };
    template <size_t count> consteval StateTable(const Entry (&entries)[count]) {
        static_assert(count == end, "every state needs an entry");
        for (const Entry &entry : entries)
            active_[entry.state] = entry.active;
    }
    constexpr UnitActiveState active_state(State state) const { return active_[state]; }

private:
    UnitActiveState active_[end] = {};
};

template <typename Type, typename State, auto end>
void change_state(Type *object, State state, const StateTable<State, end> &states, const char *(*name)(State),
                  bool reload_success = true) {
    const State old = object->state;
    if (old != state)
        bus_unit_send_pending_change_signal(&object->meta, false);
    object->state = state;
    // Units that only group others have no log of their own.
    constexpr bool is_group = IN_SET(Type::unit_type, UNIT_SCOPE, UNIT_SLICE, UNIT_TARGET);
    if (old != state && is_group)
        log_debug("%s changed %s -> %s", object->meta.id, name(old), name(state));
    else if (old != state)
        log_unit_debug(&object->meta, "Changed %s -> %s", name(old), name(state));
    unit_notify(&object->meta, states.active_state(old), states.active_state(state), reload_success);
}

// The first failure of a run is its result. Tells the log, and whether the run was a success.
template <typename Type, typename Result>
bool finish_run(Type *object, Result result, const char *(*name)(Result)) {
    constexpr Result success = Result();
    if (object->result == success)
        object->result = result;
    if (object->result == success)
        unit_log_success(&object->meta);
    else
        unit_log_failure(&object->meta, name(object->result));
    return object->result == success;
}

// 1: the unit may start. One that starts too often ends as failed. A start that waits until the unit has
// stopped is tried on every change, and counts only from a state of rest.
template <typename Type, typename Result>
int can_start(Type *object, void (*enter_dead)(Type *, Result), Result start_limit_hit,
              bool restarts = false) {
    Unit *u = &object->meta;
    const bool rests = restarts || UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u));
    const int r = rests ? unit_test_start_limit(u) : 0;
    if (r < 0)
        enter_dead(object, start_limit_hit);
    return r < 0 ? r : 1;
}

// What the kernel lists exists, whatever is wrong with the unit's file, and at the kernel's path. 1: the file
// was refused.
inline int trust_kernel(Unit *u, char **path, const char *kernels_path) {
    if (!IN_SET(u->load_state, UNIT_NOT_FOUND, UNIT_BAD_SETTING, UNIT_ERROR))
        return 0;
    TRY(free_and_strdup(path, kernels_path));
    u->load_state = UNIT_LOADED;
    u->load_error = 0;
    return 1;
}

inline Unit *triggered_unit(const Unit *u) { return unit_has_dependency(u, UNIT_ATOM_TRIGGERS, nullptr); }

// The service of the same name, where the unit's file names no other.
inline int add_triggered_unit(Unit *u) {
    if (triggered_unit(u))
        return 0;
    Unit *service;
    TRY(unit_load_related_unit(u, ".service", &service));
    return unit_add_two_dependencies(u, UNIT_BEFORE, UNIT_TRIGGERS, service, true, UNIT_DEPENDENCY_IMPLICIT);
}

inline Unit *triggered_unit_or_warn(const Unit *u) {
    Unit *triggered = triggered_unit(u);
    if (!triggered)
        log_unit_error(u, "Unit to trigger vanished.");
    return triggered;
}

// Queues a job for the unit that this one triggers. The log is told of a failure.
inline int queue_triggered_job(const Unit *u, JobType type, const char *what,
                               ActivationDetails *details = nullptr) {
    Unit *triggered = triggered_unit_or_warn(u);
    if (!triggered)
        return -ENOENT;
    BusError error;
    Job *job;
    const int r = manager_add_job(u->manager, type, triggered, JOB_REPLACE, nullptr, &error, &job);
    if (r < 0)
        log_unit_warning(u, "Failed to queue %s job: %s", what, BusErrorText(&error, r).text);
    else
        job_set_activation_details(job, details);
    return r;
}

// Everything that isn't needed to shut down goes before.
inline int add_shutdown_dependencies(Unit *u) {
    static constexpr char shutdown[] = "shutdown.target";
    return unit_has_name(u, shutdown)
               ? 0
               : unit_add_two_dependencies_by_name(u, UNIT_BEFORE, UNIT_CONFLICTS, shutdown, true,
                                                   UNIT_DEPENDENCY_DEFAULT);
}
