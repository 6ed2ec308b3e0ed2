#include "core/unit-types/scope.h"

#include "basic/cgroup/layout.h"
#include "basic/numbers/number-parse.h"
#include "basic/random/random-source.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/manager/manager-jobs.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/control-processes.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-state-files.h"
#include "fundamental/result.h"
#include "shared/machine/control-group-making.h"
#include "shared/process/exit-codes.h"
#include "shared/state/state-lines.h"

#include <unistd.h>

static constexpr NameTable<ScopeResult, _SCOPE_RESULT_MAX> results{{
    {SCOPE_SUCCESS, "success"},
    {SCOPE_FAILURE_RESOURCES, "resources"},
    {SCOPE_FAILURE_TIMEOUT, "timeout"},
    {SCOPE_FAILURE_OOM_KILL, "oom-kill"},
}};
DEFINE_NAMES(scope_result, ScopeResult, results);

static constexpr StateTable<ScopeState, _SCOPE_STATE_MAX> states{{
    {SCOPE_DEAD, UNIT_INACTIVE},
    {SCOPE_START_CHOWN, UNIT_ACTIVATING},
    {SCOPE_RUNNING, UNIT_ACTIVE},
    {SCOPE_ABANDONED, UNIT_ACTIVE},
    {SCOPE_STOP_SIGTERM, UNIT_DEACTIVATING},
    {SCOPE_STOP_SIGKILL, UNIT_DEACTIVATING},
    {SCOPE_FAILED, UNIT_FAILED},
}};

static bool is_stopping(ScopeState state) { return IN_SET(state, SCOPE_STOP_SIGTERM, SCOPE_STOP_SIGKILL); }
static bool is_over(ScopeState state) { return IN_SET(state, SCOPE_DEAD, SCOPE_FAILED); }
static bool has_timer(ScopeState state) {
    return IN_SET(state, SCOPE_START_CHOWN, SCOPE_RUNNING, SCOPE_STOP_SIGTERM, SCOPE_STOP_SIGKILL);
}

static void set_state(Scope *s, ScopeState state) {
    if (!has_timer(state))
        s->timer_event_source = cv_event_source_disable_unref(s->timer_event_source);
    if (state != SCOPE_START_CHOWN)
        pidref_done(&s->control_pid);
    if (!is_over(s->state) && is_over(state)) {
        unit_unwatch_all_pids(&s->meta);
        unit_dequeue_rewatch_pids(&s->meta);
    }
    change_state(s, state, states, scope_state_to_string);
}

static void scope_init(Unit *u) {
    Scope *s = as<Scope>(u);
    check(u->load_state == UNIT_STUB);
    s->control_pid = PIDREF_NULL;
    s->runtime_max_usec = USEC_INFINITY;
    s->timeout_stop_usec = u->manager->defaults.timeout_stop_usec;
    s->oom_policy = _OOM_POLICY_INVALID;
    u->ignore_on_isolate = true;
}

static void forget_controller(Scope *s) {
    free(s->controller);
    s->controller = nullptr;
    s->controller_track = cv_bus_track_unref(s->controller_track);
}

static void scope_done(Unit *u) {
    Scope *s = as<Scope>(u);
    forget_controller(s);
    s->timer_event_source = cv_event_source_disable_unref(s->timer_event_source);
    pidref_done(&s->control_pid);
    free(s->user);
    free(s->group);
    s->user = s->group = nullptr;
}

// ---- Loading ----

// The manager's own scope is there before anybody asks for it.
static int load_init_scope(Unit *u) {
    if (!unit_has_name(u, SPECIAL_INIT_SCOPE))
        return 0;
    u->transient = u->perpetual = true;
    u->default_dependencies = false;
    if (!u->description)
        TRY(unit_set_description(u, "System and Service Manager"));
    if (!u->documentation)
        TRY(strv_extend(&u->documentation, "man:corvane(1)"));
    return 1;
}

static int scope_load(Unit *u) {
    Scope *s = as<Scope>(u);
    check(u->load_state == UNIT_STUB);
    if (!u->transient && !MANAGER_IS_RELOADING(u->manager)) // somebody has to bring the processes
        return -ENOENT;
    TRY(load_init_scope(u));
    TRY(unit_load_fragment_and_dropin(u, false));
    if (u->load_state != UNIT_LOADED)
        return 0;
    TRY(unit_patch_contexts(u));
    TRY(unit_set_default_slice(u));
    if (s->oom_policy < 0)
        s->oom_policy = s->cgroup_context.delegate ? OOM_CONTINUE : u->manager->defaults.oom_policy;
    s->cgroup_context.memory_oom_group = s->oom_policy == OOM_KILL;
    if (u->default_dependencies)
        TRY(add_shutdown_dependencies(u));
    if (set_isempty(u->pids) && !MANAGER_IS_RELOADING(u->manager) && !unit_has_name(u, SPECIAL_INIT_SCOPE))
        return log_unit_error_errno(u, ENOENT, "Scope has no PIDs. Refusing.");
    return 0;
}

static void scope_enumerate_perpetual(Manager *m) {
    check(m);
    Unit *u = manager_get_unit(m, SPECIAL_INIT_SCOPE);
    if (!u) {
        const int r = unit_new_for_name(m, sizeof(Scope), SPECIAL_INIT_SCOPE, &u);
        if (r < 0)
            return static_cast<void>(
                log_error_errno(r, "Failed to allocate the special init.scope unit: %m"));
    }
    u->transient = u->perpetual = true;
    as<Scope>(u)->deserialized_state = SCOPE_RUNNING;
    unit_add_to_load_queue(u);
    unit_add_to_dbus_queue(u);
    unit_add_to_cgroup_realize_queue(u); // the group is there already, its settings aren't
}

// ---- Stopping ----

static void enter_dead(Scope *s, ScopeResult result) {
    set_state(s, finish_run(s, result, scope_result_to_string) ? SCOPE_DEAD : SCOPE_FAILED);
}

static int dispatch_timer(cv_event_source *source, usec_t, void *scope);

static int arm_timer(Scope *s, bool relative, usec_t time) {
    return unit_arm_timer(&s->meta, &s->timer_event_source, relative, time, dispatch_timer);
}

// 1: processes are still there, 0: there are none.
static int signal_processes(Scope *s, ScopeState state) {
    const bool terminate = state == SCOPE_STOP_SIGTERM;
    if (terminate && bus_scope_send_request_stop(s) > 0) // the controller stops them
        return 1;
    const KillPhase phase = !terminate         ? KILL_PHASE_FINAL
                            : s->was_abandoned ? KILL_PHASE_TERMINATE_AND_LOG
                                               : KILL_PHASE_TERMINATE;
    return unit_kill_context(&s->meta, &s->kill_context, phase, nullptr, nullptr, false);
}

static void enter_signal(Scope *s, ScopeState state, ScopeResult result) {
    Unit *u = &s->meta;
    if (s->result == SCOPE_SUCCESS)
        s->result = result;
    (void) unit_watch_all_pids(u);
    (void) unit_enqueue_rewatch_pids(u);

    int r = signal_processes(s, state);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to kill processes: %m");
        return enter_dead(s, SCOPE_FAILURE_RESOURCES);
    }
    if (r == 0)
        return state == SCOPE_STOP_SIGTERM ? enter_signal(s, SCOPE_STOP_SIGKILL, SCOPE_SUCCESS)
                                           : enter_dead(s, SCOPE_SUCCESS);
    r = arm_timer(s, true, s->timeout_stop_usec);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to install timer: %m");
        return enter_dead(s, SCOPE_FAILURE_RESOURCES);
    }
    set_state(s, state);
}

static int scope_stop(Unit *u) {
    Scope *s = as<Scope>(u);
    if (is_stopping(s->state))
        return 0;
    check(IN_SET(s->state, SCOPE_START_CHOWN, SCOPE_RUNNING, SCOPE_ABANDONED));
    enter_signal(s, SCOPE_STOP_SIGTERM, SCOPE_SUCCESS);
    return 1;
}

static int dispatch_timer(cv_event_source *source, usec_t, void *scope) {
    Scope *s = static_cast<Scope *>(scope);
    Unit *u = &s->meta;
    check(source == s->timer_event_source);
    switch (s->state) {
    case SCOPE_RUNNING:
        log_unit_warning(u, "Scope reached runtime time limit. Stopping.");
        enter_signal(s, SCOPE_STOP_SIGTERM, SCOPE_FAILURE_TIMEOUT);
        break;
    case SCOPE_STOP_SIGTERM:
        if (s->kill_context.send_sigkill) {
            log_unit_warning(u, "Stopping timed out. Killing.");
            enter_signal(s, SCOPE_STOP_SIGKILL, SCOPE_FAILURE_TIMEOUT);
        } else {
            log_unit_warning(u, "Stopping timed out. Skipping SIGKILL.");
            enter_dead(s, SCOPE_FAILURE_TIMEOUT);
        }
        break;
    case SCOPE_STOP_SIGKILL:
        log_unit_warning(u, "Still around after SIGKILL. Ignoring.");
        enter_dead(s, SCOPE_FAILURE_TIMEOUT);
        break;
    case SCOPE_START_CHOWN:
        log_unit_warning(u, "User lookup timed out. Entering failed state.");
        enter_dead(s, SCOPE_FAILURE_TIMEOUT);
        break;
    default:
        check(!"a state without a time-out");
    }
    return 0;
}

// ---- Starting ----

static usec_t runtime_deadline(Scope *s) {
    usec_t extra = 0;
    if (s->runtime_rand_extra_usec != 0) {
        extra = random_u64_range(s->runtime_rand_extra_usec);
        log_unit_debug(&s->meta, "Adding delta of %s sec to timeout", timespan_text(extra).text);
    }
    return usec_add(usec_add(s->meta.active_enter_timestamp.monotonic, s->runtime_max_usec), extra);
}

static int enter_running(Scope *s) {
    Unit *u = &s->meta;
    (void) bus_scope_track_controller(s);
    TRY(unit_acquire_invocation_id(u));
    unit_export_state_files(u);

    const int n = unit_attach_pids_to_cgroup(u, u->pids, nullptr);
    if (n < 0) {
        log_unit_warning_errno(u, n, "Failed to add PIDs to scope's control group: %m");
        enter_dead(s, SCOPE_FAILURE_RESOURCES);
        return n;
    }
    if (n == 0) {
        log_unit_warning(u, "No PIDs left to attach to the scope's control group, refusing.");
        enter_dead(s, SCOPE_FAILURE_RESOURCES);
        return -ECHILD;
    }
    log_unit_debug(u, "%i %s added to scope's control group.", n, n == 1 ? "process" : "processes");

    s->result = SCOPE_SUCCESS;
    set_state(s, SCOPE_RUNNING);
    (void) arm_timer(s, false, runtime_deadline(s));
    // Now the group tells when they are gone.
    unit_unwatch_all_pids(u);
    (void) unit_enqueue_rewatch_pids(u);
    return 1;
}

// In a child process, because the user database may take its time.
[[noreturn]] static void hand_over_group(const Scope *s) {
    const Unit *u = &s->meta;
    const char *user = s->user, *group = s->group;
    uid_t uid = UID_INVALID;
    gid_t gid = GID_INVALID;
    int r;
    if (!is_empty(user) && (r = get_user_creds(&user, &uid, &gid, nullptr, nullptr, UserCredsFlags{})) < 0) {
        log_unit_error_errno(u, r, "Failed to resolve user \"%s\": %m", user);
        _exit(EXIT_USER);
    }
    if (!is_empty(group) && (r = get_group_creds(&group, &gid, UserCredsFlags{})) < 0) {
        log_unit_error_errno(u, r, "Failed to resolve group \"%s\": %m", group);
        _exit(EXIT_GROUP);
    }
    r = cg_set_access(MANAGER_HIERARCHY, u->cgroup_path, uid, gid);
    if (r < 0) {
        log_unit_error_errno(u, r, "Failed to adjust control group access: %m");
        _exit(EXIT_CGROUP);
    }
    _exit(EXIT_SUCCESS);
}

static int enter_start_chown(Scope *s) {
    Unit *u = &s->meta;
    TRY(arm_timer(s, true, u->manager->defaults.timeout_start_usec));
    OnExit disarm([&] { s->timer_event_source = cv_event_source_disable_unref(s->timer_event_source); });
    PidRef child;
    OnExit done([&] { pidref_done(&child); });
    if (TRY(unit_fork_helper_process(u, "(cv-chown-cgroup)", &child)) == 0)
        hand_over_group(s);
    TRY(unit_watch_pidref(u, &child, true));
    s->control_pid = child;
    child = PIDREF_NULL;
    disarm.dismiss();
    set_state(s, SCOPE_START_CHOWN);
    return 1;
}

static int scope_start(Unit *u) {
    Scope *s = as<Scope>(u);
    if (unit_has_name(u, SPECIAL_INIT_SCOPE) || s->state == SCOPE_FAILED)
        return -EPERM;
    if (is_stopping(s->state))
        return -EAGAIN;
    check(s->state == SCOPE_DEAD);
    if (!u->transient && !MANAGER_IS_RELOADING(u->manager))
        return -ENOENT;
    (void) unit_realize_cgroup(u);
    (void) unit_reset_accounting(u);
    return s->user && unit_cgroup_delegate(u) ? enter_start_chown(s) : enter_running(s);
}

// ---- Events ----

static void scope_sigchld_event(Unit *u, pid_t pid, int code, int status) {
    Scope *s = as<Scope>(u);
    if (s->state != SCOPE_START_CHOWN || pid != s->control_pid.pid) {
        (void) unit_enqueue_rewatch_pids(u);
        return;
    }
    if (is_clean_exit(code, status, EXIT_CLEAN_AS_COMMAND, nullptr))
        (void) enter_running(s);
    else
        enter_dead(s, SCOPE_FAILURE_RESOURCES);
}

static void scope_notify_cgroup_empty(Unit *u) {
    Scope *s = as<Scope>(u);
    log_unit_debug(u, "cgroup is empty");
    if (s->state != SCOPE_START_CHOWN && !is_over(s->state))
        enter_dead(s, SCOPE_SUCCESS);
}

static void scope_notify_cgroup_oom(Unit *u, bool managed_oom) {
    Scope *s = as<Scope>(u);
    log_unit_debug(u, "%s",
                   managed_oom ? "Process(es) of control group were killed by corvane-zelmd."
                               : "Process of control group was killed by the OOM killer.");
    if (s->oom_policy == OOM_CONTINUE)
        return;
    if (IN_SET(s->state, SCOPE_START_CHOWN, SCOPE_RUNNING))
        enter_signal(s, SCOPE_STOP_SIGTERM, SCOPE_FAILURE_OOM_KILL);
    else if (s->state == SCOPE_STOP_SIGTERM)
        enter_signal(s, SCOPE_STOP_SIGKILL, SCOPE_FAILURE_OOM_KILL);
    else if (s->state == SCOPE_STOP_SIGKILL && s->result == SCOPE_SUCCESS)
        s->result = SCOPE_FAILURE_OOM_KILL;
}

static void scope_reset_failed(Unit *u) {
    Scope *s = as<Scope>(u);
    if (s->state == SCOPE_FAILED)
        set_state(s, SCOPE_DEAD);
    s->result = SCOPE_SUCCESS;
}

static int scope_get_timeout(Unit *u, usec_t *ret_timeout) {
    return time_of_timer(as<Scope>(u), ret_timeout);
}

int scope_abandon(Scope *s) {
    check(s);
    if (unit_has_name(&s->meta, SPECIAL_INIT_SCOPE))
        return -EPERM;
    if (!IN_SET(s->state, SCOPE_RUNNING, SCOPE_ABANDONED))
        return -ESTALE;
    s->was_abandoned = true;
    forget_controller(s);
    set_state(s, SCOPE_ABANDONED);
    (void) unit_enqueue_rewatch_pids(&s->meta);
    return 0;
}

// ---- Telling and restoring ----

static usec_t restored_deadline(Scope *s) {
    if (s->deserialized_state == SCOPE_RUNNING)
        return runtime_deadline(s);
    const usec_t since = s->meta.state_change_timestamp.monotonic;
    if (s->deserialized_state == SCOPE_START_CHOWN)
        return usec_add(since, s->meta.manager->defaults.timeout_start_usec);
    if (is_stopping(s->deserialized_state))
        return usec_add(since, s->timeout_stop_usec);
    return USEC_INFINITY;
}

static int scope_coldplug(Unit *u) {
    Scope *s = as<Scope>(u);
    check(s->state == SCOPE_DEAD);
    if (s->deserialized_state == s->state)
        return 0;
    TRY(arm_timer(s, false, restored_deadline(s)));
    if (!is_over(s->deserialized_state)) {
        for (const PidRef *pid : values<PidRef>(u->pids)) {
            const int r = unit_watch_pidref(u, pid, false);
            if (r < 0 && r != -EEXIST)
                return r;
        }
        if (!u->pids)
            (void) unit_enqueue_rewatch_pids(u);
    }
    (void) bus_scope_track_controller(s);
    set_state(s, s->deserialized_state);
    return 0;
}

static void scope_dump(Unit *u, FILE *f, const char *prefix) {
    const Scope *s = as<Scope>(u);
    prefix = or_empty(prefix);
    fprintf(f,
            "%sScope State: %s\n%sResult: %s\n%sRuntimeMaxSec: %s\n%sRuntimeRandomizedExtraSec: "
            "%s\n%sOOMPolicy: %s\n",
            prefix, scope_state_to_string(s->state), prefix, scope_result_to_string(s->result), prefix,
            timespan_text(s->runtime_max_usec).text, prefix, timespan_text(s->runtime_rand_extra_usec).text,
            prefix, or_empty(oom_policy_to_string(s->oom_policy)));
    cgroup_context_dump(u, f, prefix);
    kill_context_dump(&s->kill_context, f, prefix);
}

static int write_processes(const Scope &s, const char *key, FILE *f, FDSet *fds) {
    for (const PidRef *pid : values<PidRef>(s.meta.pids))
        TRY(serialize_pidref(f, fds, key, pid));
    return 0;
}
static int watch_process(Scope &s, const char *value, FDSet *fds) {
    OwnedPidRef pid;
    if (deserialize_pidref(fds, value, &pid) >= 0 && unit_watch_pidref(&s.meta, &pid, false) < 0)
        log_unit_debug(&s.meta, "Failed to watch PID, ignoring: %s", value);
    return 0;
}

using StreamRecord = Scope;
static constexpr StreamLine<Scope> lines[] = {
    STATE(scope_state),
    RESULT("result", result, scope_result),
    YES_NO("was-abandoned", was_abandoned),
    TEXT("controller", controller),
    PROCESS("control-pid", control_pid),
    LINE("pids", write_processes(r, key, f, fds), watch_process(r, value, fds)),
};

constinit const UnitVTable scope_vtable = {
    .object_size = sizeof(Scope),
    .cgroup_context_offset = offsetof(Scope, cgroup_context),
    .kill_context_offset = offsetof(Scope, kill_context),
    .private_section = "Scope",
    .sections = "Unit\0Scope\0Install\0",
    .init = scope_init,
    .done = scope_done,
    .load = scope_load,
    .coldplug = scope_coldplug,
    .dump = scope_dump,
    .start = scope_start,
    .stop = scope_stop,
    .freeze = unit_freeze_vtable_common,
    .thaw = unit_thaw_vtable_common,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Scope>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return scope_state_to_string(as<Scope>(u)->state); },
    .sigchld_event = scope_sigchld_event,
    .reset_failed = scope_reset_failed,
    .notify_cgroup_empty = scope_notify_cgroup_empty,
    .notify_cgroup_oom = scope_notify_cgroup_oom,
    .bus_set_property = bus_scope_set_property,
    .bus_commit_properties = bus_scope_commit_properties,
    .get_timeout = scope_get_timeout,
    .enumerate_perpetual = scope_enumerate_perpetual,
    .can_transient = true,
    .can_delegate = true,
    .can_fail = true,
    .once_only = true,
    .can_set_managed_oom = true,
};
