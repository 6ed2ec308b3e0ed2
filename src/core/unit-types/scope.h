#pragma once
// A scope groups processes that others started, so that they can be limited and stopped together.
#include "basic/process/process-reference.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/kill-settings.h"
#include "core/manager/manager.h"
#include "core/units/unit.h"

enum ScopeResult : int {
    SCOPE_SUCCESS,
    SCOPE_FAILURE_RESOURCES,
    SCOPE_FAILURE_TIMEOUT,
    SCOPE_FAILURE_OOM_KILL,
    _SCOPE_RESULT_MAX,
    _SCOPE_RESULT_INVALID = -EINVAL,
};

struct Scope {
    static constexpr UnitType unit_type = UNIT_SCOPE;
    Unit meta;

    CGroupContext cgroup_context;
    KillContext kill_context;

    ScopeState state, deserialized_state;
    ScopeResult result;
    usec_t runtime_max_usec, runtime_rand_extra_usec, timeout_stop_usec;

    char *controller; // bus name of the client that looks after the scope
    cv_bus_track *controller_track;
    bool was_abandoned;
    cv_event_source *timer_event_source;
    PidRef control_pid; // gives a delegated group to its owner

    char *user, *group; // whom a delegated control group belongs to
    OOMPolicy oom_policy;
};

CV_API_BEGIN
int scope_abandon(Scope *s); // its controller gives it up
DECLARE_NAMES(scope_result, ScopeResult);
CV_API_END
