// Switching a swap area on and off, each by a command that may fail or take too long.
#include "core/unit-types/swap.h"

#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "basic/text/text-edit.h"
#include "core/unit-types/control-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"
#include "shared/mounts/fstab-options.h"
#include "shared/state/state-lines.h"

// Both ways into a new run come through here, swap_start before its swapon and is_newly_on for an
// area that somebody else switched on, so that an old failure isn't reported for the new run.
void swap_cycle_clear(Swap *s) {
    s->result = SWAP_SUCCESS;
    exec_command_reset_status_array(s->exec_command, _SWAP_EXEC_COMMAND_MAX);
    s->meta.reset_accounting = true;
}

// ---- The end of a command ----

void swap_enter_dead(Swap *s, SwapResult f) {
    const bool success = finish_run(s, f, swap_result_to_string);
    (void) unit_warn_leftover_processes(&s->meta, unit_log_leftover_process_stop);
    swap_set_state(s, success ? SWAP_DEAD : SWAP_FAILED);
    release_runtime(s);
}

static void enter_active(Swap *s, SwapResult f) {
    keep_first(s->result, f);
    swap_set_state(s, SWAP_ACTIVE);
}

// The kernel's table decides. Other units of the device that wait for a job learn it in the same go; what
// they pass on stays with them, or two of them would never come to an end.
static void enter_dead_or_active(Swap *s, SwapResult f) {
    // A swapoff that exits with 1 while the table still lists the area ends in SWAP_ACTIVE with
    // SWAP_FAILURE_EXIT_CODE; had the area gone, swap_enter_dead would take the same failure.
    if (!s->from_proc_swaps)
        return swap_enter_dead(s, f);
    enter_active(s, f);
    for (Swap *other : each_in_list<&Swap::same_devnode>(swap_chain(s)))
        if (other != s && other->meta.job)
            other->from_proc_swaps ? enter_active(other, f) : swap_enter_dead(other, f);
}

// ---- Signals and time-outs ----

static int dispatch_timer(cv_event_source *source, usec_t, void *swap);

// Signals the command and waits in the given state. If signal_processes returns 0 there is nothing
// to wait for and the next step follows at once: with send_sigkill set and 0 both times, one call
// goes through SIGTERM and SIGKILL to enter_dead_or_active. The later steps get SWAP_SUCCESS
// because f is recorded by then.
static void enter_signal(Swap *s, SwapState state, SwapResult f) {
    keep_first(s->result, f);
    const KillPhase phase =
        state == SWAP_DEACTIVATING_SIGTERM ? first_kill_phase(&s->meta) : KILL_PHASE_FINAL;
    const int r = signal_processes(s, phase, dispatch_timer);
    if (r > 0)
        return swap_set_state(s, state);
    if (r < 0)
        return enter_dead_or_active(s, SWAP_FAILURE_RESOURCES);
    if (state == SWAP_DEACTIVATING_SIGTERM && s->kill_context.send_sigkill)
        enter_signal(s, SWAP_DEACTIVATING_SIGKILL, SWAP_SUCCESS);
    else
        enter_dead_or_active(s, SWAP_SUCCESS);
}

static int dispatch_timer(cv_event_source *, usec_t, void *swap) {
    Swap *s = static_cast<Swap *>(swap);
    Unit *u = &s->meta;
    // The state tells which wait ran out, and a time-out moves one step further. With send_sigkill
    // set, a hanging swapon gets SIGTERM, then SIGKILL, and after a third time-out the unit stops
    // waiting and goes by the table.
    switch (s->state) {
    case SWAP_ACTIVATING:
    case SWAP_ACTIVATING_DONE:
        log_unit_warning(u, "Activation timed out. Stopping.");
        enter_signal(s, SWAP_DEACTIVATING_SIGTERM, SWAP_FAILURE_TIMEOUT);
        break;
    case SWAP_DEACTIVATING:
        log_unit_warning(u, "Deactivation timed out. Stopping.");
        enter_signal(s, SWAP_DEACTIVATING_SIGTERM, SWAP_FAILURE_TIMEOUT);
        break;
    case SWAP_DEACTIVATING_SIGTERM:
        if (s->kill_context.send_sigkill) {
            log_unit_warning(u, "Swap process timed out. Killing.");
            enter_signal(s, SWAP_DEACTIVATING_SIGKILL, SWAP_FAILURE_TIMEOUT);
        } else {
            log_unit_warning(u, "Swap process timed out. Skipping SIGKILL. Ignoring.");
            enter_dead_or_active(s, SWAP_FAILURE_TIMEOUT);
        }
        break;
    case SWAP_DEACTIVATING_SIGKILL:
        log_unit_warning(u, "Swap process still around after SIGKILL. Ignoring.");
        enter_dead_or_active(s, SWAP_FAILURE_TIMEOUT);
        break;
    // Cleaning has a result of its own and goes straight to SIGKILL. The time-out isn't passed on
    // to enter_signal as a failure of the swap.
    case SWAP_CLEANING:
        log_unit_warning(u, "Cleaning timed out. killing.");
        keep_first(s->clean_result, SWAP_FAILURE_TIMEOUT);
        enter_signal(s, SWAP_DEACTIVATING_SIGKILL, SWAP_SUCCESS);
        break;
    default:
        check(!"a state without a time-out");
    }
    return 0;
}

// ---- Start and stop ----

static ExecCommand *choose_command(Swap *s, SwapExecCommand id) {
    // control_command points into exec_command and owns nothing. The id is kept beside it because
    // swap_sigchld_event needs it for the command's name.
    s->control_command_id = id;
    return s->control_command = s->exec_command + id;
}

// The options with the priority among them.
static int options_with_priority(Swap *s, OwnedString &ret) {
    const SwapParameters *p = &s->parameters_fragment;
    if (!s->from_fragment)
        return 0;
    int priority;
    // Only the return value counts: above 0 the options hold a priority of their own, which wins
    // over Priority=; below 0 it can't be read, which is logged but doesn't stop the start.
    const int r = fstab_find_pri(p->options, &priority);
    if (r < 0)
        log_unit_warning_errno(&s->meta, r, "Failed to parse swap priority \"%s\", ignoring: %m",
                               or_empty(p->options));
    else if (r > 0 && p->priority_set)
        log_unit_warning(&s->meta, "Duplicate swap priority configuration by Priority= and Options= fields.");
    // Options of "discard" with a priority of 5 give "discard,pri=5", and no options give "pri=5".
    if (r <= 0 && p->priority_set) {
        char *text;
        if (asprintf(&text, "%s%spri=%i", or_empty(p->options), is_empty(p->options) ? "" : ",",
                     p->priority) < 0)
            return log_oom();
        ret.reset(text);
    } else if (p->options && !(ret = copy_text(p->options)))
        return log_oom();
    return 0;
}

static int set_swapon_command(Swap *s, ExecCommand *c) {
    OwnedString options;
    TRY(options_with_priority(s, options));
    int r = exec_command_set(c, "/sbin/swapon", "--fixpgsz", nullptr);
    if (r < 0)
        return log_unit_warning_errno(&s->meta, r, "Failed to initialize swapon command line: %m");
    // Without a text behind it, -o would take the path as its argument.
    if (options)
        r = exec_command_append(c, "-o", options.get(), nullptr);
    if (r >= 0)
        r = exec_command_append(c, s->what, nullptr);
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to prepare swapon command line: %m") : 0;
}

static int set_swapoff_command(Swap *s, ExecCommand *c) {
    const int r = exec_command_set(c, "/sbin/swapoff", s->what, nullptr);
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to prepare swapoff command line: %m") : 0;
}

// Enters the next state only once the command is running. If building or spawning it fails the
// table decides instead, so a failed swapoff leaves a listed area active. The set functions log
// their own errors, so only the spawning is reported here.
static void run(Swap *s, SwapExecCommand id, const char *name, int (*set)(Swap *s, ExecCommand *c),
                SwapState next) {
    int r = set(s, choose_command(s, id));
    if (r >= 0) {
        r = spawn_control_command(s, dispatch_timer);
        if (r < 0)
            log_unit_warning_errno(&s->meta, r, "Failed to spawn '%s' task: %m", name);
    }
    r < 0 ? enter_dead_or_active(s, SWAP_FAILURE_RESOURCES) : swap_set_state(s, next);
}

// One area can have several units, and their commands must not run side by side. A unit without a
// device node has no chain, so the answer is false.
static bool other_job_runs(const Swap *s) {
    for (const Swap *other : each_in_list<&Swap::same_devnode>(swap_chain(s)))
        if (other != s && other->meta.job && other->meta.job->state == JOB_RUNNING)
            return true;
    return false;
}

int swap_start(Unit *u) {
    Swap *s = as<Swap>(u);
    if (IN_SET(s->state, SWAP_DEACTIVATING, SWAP_DEACTIVATING_SIGTERM, SWAP_DEACTIVATING_SIGKILL,
               SWAP_CLEANING))
        return -EAGAIN;
    if (s->state == SWAP_ACTIVATING)
        return 0;
    check(IN_SET(s->state, SWAP_DEAD, SWAP_FAILED));
    if (detect_container() > 0)
        return -EPERM;
    // The start is only put off: when a unit of the same device changes state, swap_set_state
    // queues the jobs of the others again.
    if (other_job_runs(s))
        return -EAGAIN;
    TRY(unit_acquire_invocation_id(u));
    // Has to come before run, which may already record SWAP_FAILURE_RESOURCES.
    swap_cycle_clear(s);
    (void) unit_warn_leftover_processes(u, unit_log_leftover_process_start);
    run(s, SWAP_EXEC_ACTIVATE, "swapon", set_swapon_command, SWAP_ACTIVATING);
    return 1;
}

int swap_stop(Unit *u) {
    Swap *s = as<Swap>(u);
    switch (s->state) {
    // The running swapon is signalled, and no swapoff follows from here. If the area came up all
    // the same, enter_dead_or_active brings the unit back to SWAP_ACTIVE.
    case SWAP_ACTIVATING:
    case SWAP_ACTIVATING_DONE:
        enter_signal(s, SWAP_DEACTIVATING_SIGTERM, SWAP_SUCCESS);
        return 0;
    case SWAP_ACTIVE:
        if (detect_container() > 0)
            return -EPERM;
        s->result = SWAP_SUCCESS; // whatever an earlier stop failed with
        run(s, SWAP_EXEC_DEACTIVATE, "swapoff", set_swapoff_command, SWAP_DEACTIVATING);
        return 1;
    case SWAP_CLEANING:
        enter_signal(s, SWAP_DEACTIVATING_SIGKILL, SWAP_SUCCESS);
        return 0;
    default:
        return 0;
    }
}

// ---- The command's exit ----

void swap_sigchld_event(Unit *u, pid_t pid, int code, int status) {
    Swap *s = as<Swap>(u);
    if (pid != s->control_pid.pid)
        return;
    // The kernel's news may still be waiting behind the command's end.
    (void) swap_process_proc_swaps(u->manager);
    // The table is read while the state still names the running command. After a swapoff, is_off
    // clears from_proc_swaps there, and enter_dead_or_active below then finds the area gone
    // instead of calling the unit active again.
    pidref_done(&s->control_pid);

    const SwapResult f = result_of_exit(code, status, SWAP_SUCCESS, SWAP_FAILURE_EXIT_CODE,
                                        SWAP_FAILURE_SIGNAL, SWAP_FAILURE_CORE_DUMP);
    keep_first(s->result, f);
    finish_command(s, "Swap process", swap_exec_command_to_string(s->control_command_id), f == SWAP_SUCCESS,
                   pid, code, status);
    s->control_command_id = _SWAP_EXEC_COMMAND_INVALID;

    switch (s->state) {
    case SWAP_ACTIVATING:
    case SWAP_ACTIVATING_DONE:
        // A swapon that succeeded counts even if the table hasn't shown the area yet, and one that
        // failed still ends in SWAP_ACTIVE if the area is listed.
        f == SWAP_SUCCESS || s->from_proc_swaps ? enter_active(s, f) : swap_enter_dead(s, f);
        break;
    case SWAP_DEACTIVATING:
    case SWAP_DEACTIVATING_SIGTERM:
    case SWAP_DEACTIVATING_SIGKILL:
        enter_dead_or_active(s, f);
        break;
    case SWAP_CLEANING:
        keep_first(s->clean_result, f);
        swap_enter_dead(s, SWAP_SUCCESS);
        break;
    default: // the table moved the unit on before
        break;
    }
    unit_add_to_dbus_queue(u);
}

// ---- Other operations ----

int swap_clean(Unit *u, unsigned mask) {
    Swap *s = as<Swap>(u);
    check(mask != 0);
    // SWAP_FAILED is refused too; swap_reset_failed brings such a unit to SWAP_DEAD first.
    if (s->state != SWAP_DEAD)
        return -EBUSY;
    TRY(spawn_cleaning(s, mask, SWAP_FAILURE_RESOURCES, _SWAP_EXEC_COMMAND_INVALID, dispatch_timer));
    swap_set_state(s, SWAP_CLEANING);
    return 0;
}

int swap_can_start(Unit *u) {
    Swap *s = as<Swap>(u);
    // While another unit of the device has a running job, swap_start would only answer -EAGAIN, so
    // the start limit isn't consulted for such an attempt.
    return other_job_runs(s) ? 1 : can_start(s, swap_enter_dead, SWAP_FAILURE_START_LIMIT_HIT);
}

void swap_reset_failed(Unit *u) {
    Swap *s = as<Swap>(u);
    if (s->state == SWAP_FAILED)
        swap_set_state(s, SWAP_DEAD);
    s->result = s->clean_result = SWAP_SUCCESS;
}

int swap_coldplug(Unit *u) {
    Swap *s = as<Swap>(u);
    check(s->state == SWAP_DEAD);
    // The remembered state comes first, then the table. swap_enumerate sets from_proc_swaps
    // without touching a state, so this is where a listed area becomes SWAP_ACTIVE. A remembered
    // SWAP_DEACTIVATING stays, even if the area is still listed.
    const SwapState state = s->deserialized_state != SWAP_DEAD ? s->deserialized_state
                            : s->from_proc_swaps               ? SWAP_ACTIVE
                                                               : SWAP_DEAD;
    if (state == SWAP_DEAD)
        return 0;
    // The command is taken up again before the state says that one is running; if that fails the
    // unit stays dead.
    if (swap_has_command(state))
        TRY(resume_control_process(s, dispatch_timer));
    if (state != SWAP_FAILED)
        (void) unit_setup_exec_runtime(u);
    swap_set_state(s, state);
    return 0;
}
