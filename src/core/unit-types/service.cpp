// The record of a service, its states, and how the manager operates it.
#include "core/unit-types/service.h"

#include "basic/cgroup/layout.h"
#include "basic/cgroup/members.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/execution/execution-queries.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/service-steps.h"
#include "core/units/unit-bus-names.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-processes.h"
#include "shared/config/open-file-entries.h"

#include <initializer_list>
#include <signal.h>

// ---- States ----

static constexpr StateTable<ServiceState, _SERVICE_STATE_MAX> states{{
    {SERVICE_DEAD, UNIT_INACTIVE},
    {SERVICE_CONDITION, UNIT_ACTIVATING},
    {SERVICE_START_PRE, UNIT_ACTIVATING},
    {SERVICE_START, UNIT_ACTIVATING},
    {SERVICE_START_POST, UNIT_ACTIVATING},
    {SERVICE_RUNNING, UNIT_ACTIVE},
    {SERVICE_EXITED, UNIT_ACTIVE},
    {SERVICE_RELOAD, UNIT_RELOADING},
    {SERVICE_RELOAD_SIGNAL, UNIT_RELOADING},
    {SERVICE_RELOAD_NOTIFY, UNIT_RELOADING},
    {SERVICE_STOP, UNIT_DEACTIVATING},
    {SERVICE_STOP_WATCHDOG, UNIT_DEACTIVATING},
    {SERVICE_STOP_SIGTERM, UNIT_DEACTIVATING},
    {SERVICE_STOP_SIGKILL, UNIT_DEACTIVATING},
    {SERVICE_STOP_POST, UNIT_DEACTIVATING},
    {SERVICE_FINAL_WATCHDOG, UNIT_DEACTIVATING},
    {SERVICE_FINAL_SIGTERM, UNIT_DEACTIVATING},
    {SERVICE_FINAL_SIGKILL, UNIT_DEACTIVATING},
    {SERVICE_FAILED, UNIT_FAILED},
    {SERVICE_DEAD_BEFORE_AUTO_RESTART, UNIT_INACTIVE},
    {SERVICE_FAILED_BEFORE_AUTO_RESTART, UNIT_FAILED},
    {SERVICE_DEAD_RESOURCES_PINNED, UNIT_INACTIVE},
    {SERVICE_AUTO_RESTART, UNIT_ACTIVATING},
    {SERVICE_AUTO_RESTART_QUEUED, UNIT_ACTIVATING},
    {SERVICE_CLEANING, UNIT_MAINTENANCE},
}};

// What goes on when a state is entered; everything else ends there.
enum Kept : unsigned {
    KEPT_TIMER = 1u << 0,
    KEPT_MAIN_PID = 1u << 1,
    KEPT_CONTROL_PID = 1u << 2,
    KEPT_WATCHES = 1u << 3, // on all processes of the unit
    KEPT_WATCHDOG = 1u << 4,
};
// Without operators of its own, combining two flags would give a plain integer, which kept_in
// couldn't return as Kept.
CV_FLAGS(Kept);

// The one place that decides this: end_what_is_not_kept acts on the answer, and the predicates
// below report it. A change here therefore alters both what is torn down and what others believe
// is still there.
static Kept kept_in(ServiceState state) {
    switch (state) {
    case SERVICE_DEAD:
    case SERVICE_FAILED:
    case SERVICE_DEAD_BEFORE_AUTO_RESTART:
    case SERVICE_FAILED_BEFORE_AUTO_RESTART:
    case SERVICE_DEAD_RESOURCES_PINNED:
    case SERVICE_AUTO_RESTART_QUEUED:
        return {};
    // Only the pause before the restart is left to wait for. Once the restart is queued, the timer
    // goes too.
    case SERVICE_AUTO_RESTART:
        return KEPT_TIMER;
    // The main process is gone, but others of the unit may be left, so the watches stay.
    case SERVICE_EXITED:
        return KEPT_WATCHES;
    // There is no main process in these states; what runs is a control process under a time limit.
    case SERVICE_CONDITION:
    case SERVICE_START_PRE:
    case SERVICE_CLEANING:
        return KEPT_WATCHES | KEPT_TIMER | KEPT_CONTROL_PID;
    case SERVICE_RUNNING:
        return KEPT_WATCHES | KEPT_TIMER | KEPT_MAIN_PID | KEPT_WATCHDOG;
    case SERVICE_START_POST:
    case SERVICE_RELOAD:
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY:
        return KEPT_WATCHES | KEPT_TIMER | KEPT_MAIN_PID | KEPT_CONTROL_PID | KEPT_WATCHDOG;
    // A state added to the enum lands here unless it gets a case of its own: it would keep its
    // processes and timer but lose the watchdog. Signs of life aren't demanded while a service
    // starts or stops.
    default: // "start" and everything from "stop" to "final-sigkill"
        return KEPT_WATCHES | KEPT_TIMER | KEPT_MAIN_PID | KEPT_CONTROL_PID;
    }
}

bool service_keeps_main_pid(ServiceState state) { return kept_in(state) & KEPT_MAIN_PID; }
bool service_keeps_control_pid(ServiceState state) { return kept_in(state) & KEPT_CONTROL_PID; }
bool service_keeps_watchdog(ServiceState state) { return kept_in(state) & KEPT_WATCHDOG; }
// Cleaning keeps watches too, but its processes don't count as the service's here.
bool service_has_processes(ServiceState state) {
    return kept_in(state) & KEPT_WATCHES && state != SERVICE_CLEANING;
}

// Not the opposite of service_has_processes: for SERVICE_CLEANING both are false. A service that
// waits for its automatic restart counts as over.
bool service_is_over(ServiceState state) { return !(kept_in(state) & KEPT_WATCHES); }

bool service_had_no_room(const Unit *u) {
    if (u->type != UNIT_SERVICE)
        return false;
    const Service *s = as<Service>(u);
    const ExecStatus &end = s->main_exec_status;
    // The code is compared first because status is an exit status only after a normal exit; after
    // a kill it holds a signal number.
    return s->lacked_room || (end.code == CLD_EXITED && end.status == EXIT_CGROUP);
}

// The state is a parameter, so that service_set_state can ask about the old one as well as the
// new. SERVICE_START gives UNIT_ACTIVE for an idle service and UNIT_ACTIVATING for a simple one.
UnitActiveState service_active_state_of(const Service *s, ServiceState state) {
    // Nobody has to wait for a service that starts when everything else is done.
    if (s->type == SERVICE_IDLE &&
        IN_SET(state, SERVICE_CONDITION, SERVICE_START_PRE, SERVICE_START, SERVICE_START_POST))
        return UNIT_ACTIVE;
    return states.active_state(state);
}

static void end_what_is_not_kept(Service *s, ServiceState state) {
    const Kept kept = kept_in(state);
    // This ends on every call, whatever the state, so a watch on the PID file has to be set up
    // after service_set_state, not before.
    service_unwatch_pid_file(s);
    if (!(kept & KEPT_TIMER))
        drop_timer(s);
    if (!(kept & KEPT_MAIN_PID)) {
        service_unwatch_main_pid(s);
        s->main_command = nullptr;
    }
    // Process, command and command id go together, so that no command seems to be running without
    // a process.
    if (!(kept & KEPT_CONTROL_PID)) {
        service_unwatch_control_pid(s);
        s->control_command = nullptr;
        s->control_command_id = _SERVICE_EXEC_COMMAND_INVALID;
    }
    // A rewatch still in the queue would bring back the watches that were just dropped.
    if (!(kept & KEPT_WATCHES)) {
        unit_unwatch_all_pids(&s->meta);
        unit_dequeue_rewatch_pids(&s->meta);
    }
    // on_exec_pipe moves the service on only from SERVICE_START, so the pipe has no use in other
    // states. Dropping the source also closes the descriptor that it owns.
    if (state != SERVICE_START)
        s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    if (!(kept & KEPT_WATCHDOG))
        service_stop_watchdog(s);
}

void service_set_state(Service *s, ServiceState state) {
    Unit *u = &s->meta;
    const ServiceState old = s->state;
    // This has to come before the new state is stored, so that a change still waiting to be
    // announced goes out with the old state.
    if (old != state)
        bus_unit_send_pending_change_signal(u, false);
    s->state = state;
    end_what_is_not_kept(s, state);
    if (state == SERVICE_EXITED && !MANAGER_IS_RELOADING(u->manager))
        unit_prune_cgroup(u); // for states that count as inactive the unit does it
    if (old != state)
        log_unit_debug(u, "Changed %s -> %s", service_state_to_string(old), service_state_to_string(state));
    // Called even when the state stays the same. Several states share one active state, so old and
    // new can be equal here: SERVICE_START to SERVICE_START_POST is activating both times.
    unit_notify(u, service_active_state_of(s, old), service_active_state_of(s, state),
                s->reload_result == SERVICE_SUCCESS);
}

// Both results count as inactive. Stored descriptors alone aren't enough: with two of them and the
// initial EXEC_PRESERVE_RESTART the answer is still SERVICE_DEAD.
ServiceState service_dead_state(const Service *s) {
    return s->n_fd_store > 0 && s->fd_store_preserve_mode == EXEC_PRESERVE_YES ? SERVICE_DEAD_RESOURCES_PINNED
                                                                               : SERVICE_DEAD;
}

// ---- Processes ----

static void unwatch(Service *s, PidRef *pid) {
    // An unset reference is left alone, so the callers can unwatch in any state and more than
    // once.
    if (!pidref_is_set(pid))
        return;
    // The watch is removed while the reference still names the process; pidref_done clears it.
    unit_unwatch_pidref(&s->meta, pid);
    pidref_done(pid);
}
void service_unwatch_main_pid(Service *s) { unwatch(s, &s->main_pid); }
void service_unwatch_control_pid(Service *s) { unwatch(s, &s->control_pid); }

// Positive means there is a main process, 0 means there is none, and negative means that it can't
// be told. A plain truth test would take -EAGAIN for a yes.
int service_main_pid_good(const Service *s) {
    if (!s->main_pid_known)
        return -EAGAIN;
    // The end of a process that is no child isn't reported.
    return s->main_pid_alien ? pidref_is_alive(&s->main_pid) : pidref_is_set(&s->main_pid);
}

// Answers like service_main_pid_good: positive for processes in the cgroup, 0 for none or no
// cgroup, negative if it can't be told.
int service_cgroup_good(const Service *s) {
    if (s->type == SERVICE_FORKING && s->meta.manager->pin_cgroupfs_fd < 0)
        return -EROFS; // its daemon runs, but nobody can tell
    if (!s->meta.cgroup_path)
        return 0;
    const int empty = cg_is_empty_recursive(MANAGER_HIERARCHY, s->meta.cgroup_path);
    // Errors are passed on before the negation, which would turn a negative value into 0 and so
    // report an empty cgroup.
    return empty < 0 ? empty : !empty;
}

// ---- Life of the record ----

static void service_init(Unit *u) {
    Service *s = as<Service>(u);
    const UnitDefaults &defaults = u->manager->defaults;
    // The values below are defaults that loading may replace, so they must be set before it, never
    // on a loaded unit.
    check(u->load_state == UNIT_STUB);
    s->type = _SERVICE_TYPE_INVALID;
    s->restart_usec = defaults.restart_usec;
    s->restart_max_delay_usec = USEC_INFINITY;
    s->timeout_start_usec = defaults.timeout_start_usec;
    s->timeout_stop_usec = defaults.timeout_stop_usec;
    s->timeout_abort_usec = defaults.timeout_abort_usec;
    s->timeout_abort_set = defaults.timeout_abort_set;
    s->runtime_max_usec = USEC_INFINITY;
    // Infinity means no watchdog, as service_start_watchdog reads it.
    s->watchdog_original_usec = USEC_INFINITY;
    s->reload_begin_usec = USEC_INFINITY;
    s->reload_signal = SIGHUP;
    s->guess_main_pid = true;
    s->oom_policy = _OOM_POLICY_INVALID;
    s->notify_access_override = _NOTIFY_ACCESS_INVALID;
    s->fd_store_preserve_mode = EXEC_PRESERVE_RESTART;
    s->control_command_id = _SERVICE_EXEC_COMMAND_INVALID;
    s->main_pid = s->control_pid = PIDREF_NULL;
    // 0 is a valid descriptor, so a negative value has to stand for none.
    s->socket_fd = s->stdin_fd = s->stdout_fd = s->stderr_fd = -EBADF;
    s->exec_context.keyring_mode =
        MANAGER_IS_SYSTEM(u->manager) ? EXEC_KEYRING_PRIVATE : EXEC_KEYRING_INHERIT;
}

// Takes the pointer by reference and clears it, so a second call only frees null.
static void free_text(char *&text) {
    free(text);
    text = nullptr;
}

static void service_done(Unit *u) {
    Service *s = as<Service>(u);
    open_file_free_many(&s->open_files);
    s->exec_runtime = exec_runtime_free(s->exec_runtime);
    exec_command_free_array(s->exec_command, _SERVICE_EXEC_COMMAND_MAX);
    // Both point to items of exec_command, which was just freed.
    s->control_command = s->main_command = nullptr;
    for (ExitStatusSet *set : {&s->restart_prevent_status, &s->restart_force_status, &s->success_status})
        exit_status_set_free(set);

    service_unwatch_main_pid(s);
    service_unwatch_control_pid(s);
    service_unwatch_pid_file(s);
    // The watch is looked up by the name, so it has to go before the name is freed below.
    if (s->bus_name)
        unit_unwatch_bus_name(u, s->bus_name);
    free_text(s->pid_file);
    free_text(s->status_text);
    free_text(s->bus_name);
    free_text(s->bus_name_owner);
    free_text(s->usb_function_descriptors);
    free_text(s->usb_function_strings);
    s->bus_name_pid_lookup_slot = cv_bus_slot_unref(s->bus_name_pid_lookup_slot);

    // The watchdog and exec pipe callbacks hold a bare pointer to this record, so their sources
    // must be gone before its memory is.
    service_stop_watchdog(s);
    drop_timer(s);
    s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    service_release_socket_fd(s);
    service_release_stdio_fd(s);
    service_release_fd_store(s);
}

// ---- What others ask ----

static const char *service_finished_job(Unit *u, JobType type, JobResult result) {
    // A command that did its work hasn't "started".
    return type == JOB_START && result == JOB_DONE && as<Service>(u)->type == SERVICE_ONESHOT ? "Finished %s."
                                                                                              : nullptr;
}

// An exit with 3 gives 3, and a death by signal gives -EBADE. Without a main process, or while it
// still runs, the answer is -ENODATA.
static int service_exit_status(Unit *u) {
    const ExecStatus &status = as<Service>(u)->main_exec_status;
    if (status.pid <= 0 || !dual_timestamp_is_set(&status.exit_timestamp))
        return -ENODATA;
    return status.code == CLD_EXITED ? status.status : -EBADE;
}

static bool service_needs_console(Unit *u) {
    const Service *s = as<Service>(u);
    // The two ranges rest on the order of ServiceState, so moving or adding a state in that enum
    // can change the answer here.
    return exec_context_may_touch_console(&s->exec_context) &&
           ((s->state >= SERVICE_CONDITION && s->state <= SERVICE_RUNNING) ||
            (s->state >= SERVICE_RELOAD && s->state <= SERVICE_FINAL_SIGKILL));
}

static int service_thaw(Unit *u) {
    Service *s = as<Service>(u);
    // The deadline from before the freeze may be long past, and would strike as soon as the
    // service is thawed; hence the reset comes first. In other states a reset would start a timer
    // that service_set_state had stopped.
    if (service_keeps_watchdog(s->state)) // its signs of life are due from now on
        service_reset_watchdog(s);
    return unit_thaw_vtable_common(u);
}

// The offsets let code that knows only a Unit find the settings inside the Service record. The
// section names are separated by null bytes, and the literal's own closing null makes the empty
// string that ends the list.
constinit const UnitVTable service_vtable = {
    .object_size = sizeof(Service),
    .exec_context_offset = offsetof(Service, exec_context),
    .cgroup_context_offset = offsetof(Service, cgroup_context),
    .kill_context_offset = offsetof(Service, kill_context),
    .exec_runtime_offset = offsetof(Service, exec_runtime),
    .private_section = "Service",
    .sections = "Unit\0Service\0Install\0",
    .init = service_init,
    .done = service_done,
    .load = service_load,
    .coldplug = service_coldplug,
    .catchup = service_catchup,
    .dump = service_dump,
    .start = service_start,
    .stop = service_stop,
    .reload = service_reload,
    .clean = service_clean,
    .freeze = unit_freeze_vtable_common,
    .thaw = service_thaw,
    .can_clean = service_can_clean,
    .can_reload = service_can_reload,
    .serialize = service_serialize,
    .deserialize_item = service_deserialize_item,
    .active_state = [](Unit *u) { return service_active_state_of(as<Service>(u), as<Service>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return service_state_to_string(as<Service>(u)->state); },
    .will_restart = service_will_restart,
    .may_gc = service_may_gc,
    .release_resources = service_release_resources,
    .sigchld_event = service_sigchld_event,
    .reset_failed = service_reset_failed,
    .notify_cgroup_empty = service_notify_cgroup_empty_event,
    .notify_cgroup_oom = service_notify_cgroup_oom_event,
    .notify_message = service_notify_message,
    .bus_name_owner_change = service_bus_name_owner_change,
    .bus_set_property = bus_service_set_property,
    .bus_commit_properties = bus_service_commit_properties,
    .job_ended = service_job_ended,
    .fails_soon = service_fails_soon,
    .get_timeout = [](Unit *u, usec_t *ret) { return time_of_timer(as<Service>(u), ret); },
    .get_timeout_start_usec = [](Unit *u) { return as<Service>(u)->timeout_start_usec; },
    .main_pid = [](Unit *u) -> const PidRef * { return &as<Service>(u)->main_pid; },
    .control_pid = [](Unit *u) -> const PidRef * { return &as<Service>(u)->control_pid; },
    .needs_console = service_needs_console,
    .exit_status = service_exit_status,
    .status_text = [](Unit *u) -> const char * { return as<Service>(u)->status_text; },
    .can_start = service_can_start,
    .status_message_formats = {.finished_start_job = {nullptr, nullptr, nullptr, "Failed to start %s."},
                               .finished_stop_job = {"Stopped %s.", nullptr, nullptr,
                                                     "Stopped (with error) %s."},
                               .finished_job = service_finished_job},
    .can_transient = true,
    .can_delegate = true,
    .can_fail = true,
    .can_set_managed_oom = true,
    .notify_plymouth = true,
    .audit_start_message_type = 1130,
    .audit_stop_message_type = 1131,
};
