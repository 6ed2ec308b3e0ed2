/*
 * Records which units want to hear of a process's end, sends signals to a unit's processes and
 * works out the exit statuses that its actions report. Each watched process has one reference in
 * the unit's own set, and the manager's two tables borrow that same pointer as their key, so set
 * and tables have to change together. Signals take two paths, one for clients' requests and one
 * for the phases of stopping; both serve the control and main processes directly and then walk the
 * control group, skipping those two. The result of the second path tells the caller whether an end
 * is still to be waited for.
 */
#include "core/units/unit-processes.h"

#include "basic/cgroup/layout.h"
#include "basic/cgroup/members.h"
#include "basic/process/signal-names.h"
#include "basic/system/virtualization.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/manager/child-events.h"
#include "core/manager/event-order.h"
#include "core/manager/manager.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-event/event-loop.h"

#include <initializer_list>
#include <signal.h>
#include <stdlib.h>

// ---- Watching ----
// The first unit that watches a process stands in one table, further ones in arrays in another. The keys are
// the references that the units keep, so a key has to change when its unit stops watching.

static size_t count_units(Unit *const *units) {
    // A missing array counts as empty, and the null pointer that ends an array isn't counted.
    size_t n = 0;
    while (units && units[n])
        n++;
    return n;
}

// Adds the unit behind those that already share the process in the second table. A new array is
// filled while the old one stays in the table, so running out of memory leaves the earlier
// watchers as they were.
static int watch_with_others(Unit *u, PidRef *process) {
    Manager *m = u->manager;
    TRY(hashmap_ensure_allocated(&m->watch_pids_more, &pidref_hash_ops));
    void *key = process;
    auto *before = static_cast<Unit **>(hashmap_get2(m->watch_pids_more, process, &key));
    const size_t n = count_units(before);
    // Room for the new unit and the closing null: with two units before, n is 2 and the array gets
    // four entries.
    auto *units = static_cast<Unit **>(reallocarray(nullptr, n + 2, sizeof(Unit *)));
    if (!units)
        return -ENOMEM;
    for (size_t i = 0; i < n; i++)
        units[i] = before[i];
    units[n] = u;
    units[n + 1] = nullptr;
    // The key that stands there belongs to an earlier unit that goes on watching, so it is kept.
    // The new unit's reference becomes the key only when it is the first in the array.
    const int r = hashmap_replace(m->watch_pids_more, before ? key : process, units);
    // One of the two arrays is in the table now, and the other has no owner left.
    free(r < 0 ? units : before);
    return r < 0 ? r : 0;
}

int unit_watch_pidref(Unit *u, const PidRef *pid, bool exclusive) {
    if (!pidref_is_set(pid))
        return -ESRCH;
    Manager *m = u->manager;
    // This comes before the look at u->pids, so that the set is judged by what is left of it
    // afterwards.
    if (exclusive)
        manager_unwatch_pidref(m, pid);
    if (set_contains(u->pids, pid))
        return 0;

    // The unit needs a copy of its own, because the caller's reference may go while the tables
    // still point to the key.
    Owned<PidRef, pidref_free> process;
    TRY(pidref_dup(pid, Out(process)));
    TRY(set_ensure_put(&u->pids, &pidref_hash_ops_free, process.get()));
    // -EEXIST means that another unit is the first for this process, so this one joins the second
    // table.
    int r = hashmap_ensure_put(&m->watch_pids, &pidref_hash_ops, process.get(), u);
    if (r == -EEXIST)
        r = watch_with_others(u, process.get());
    // set_remove() hands the entry back without freeing it, so after a failure the local owner
    // frees it. After success the set is the owner and the local one has to let go.
    if (r < 0) // or the next call would take the process for watched
        set_remove(u->pids, process.get());
    else
        (void) process.release();
    return r;
}

int unit_watch_pid(Unit *u, pid_t pid, bool exclusive) {
    check(pid > 0);
    // A temporary reference will do, since unit_watch_pidref() keeps a duplicate.
    OwnedPidRef process;
    TRY(pidref_set_pid(&process, pid));
    return unit_watch_pidref(u, &process, exclusive);
}

// Closes the gap in the array in place: from A, B, C with B leaving, left ends as 2 and the array
// reads A, C, null. The caller still holds the removed reference, so it serves for the lookups
// here.
static void unwatch_with_others(Unit *u, const PidRef *process) {
    Manager *m = u->manager;
    auto **units = hashmap_get<Unit *>(m->watch_pids_more, process);
    const size_t n = count_units(units);
    size_t left = 0;
    for (size_t i = 0; i < n; i++)
        if (units[i] != u)
            units[left++] = units[i];
    // The unit wasn't among them, so neither array nor key has to change.
    if (left == n)
        return;
    units[left] = nullptr;
    if (left == 0) {
        hashmap_remove(m->watch_pids_more, process);
        free(units);
        return;
    }
    // The old key may be the reference that the caller is about to free. The first unit that is
    // left has an equal one in its own set, and that becomes the key.
    const auto *key = set_get<PidRef>(units[0]->pids, process);
    check(key);
    // An entry for this process is already there, so replacing it isn't expected to fail.
    check(hashmap_replace(m->watch_pids_more, key, units) >= 0);
}

void unit_unwatch_pidref(Unit *u, const PidRef *pid) {
    check(pidref_is_set(pid));
    // Taking the reference out of the set makes this function its owner. It is freed on return,
    // after the tables have stopped using it as a key.
    const Owned<PidRef, pidref_free> process(set_remove<PidRef>(u->pids, pid));
    if (!process)
        return;
    void *key = nullptr;
    const bool is_first = hashmap_get2(u->manager->watch_pids, process.get(), &key) == u;
    // In the first table the key belongs to the unit that is the value. If only one of the two
    // were ours, the table would be left with a freed key later.
    check(is_first == (key == process.get()));
    // Units in the second table stay where they are; none of them moves up into the first.
    if (is_first)
        hashmap_remove(u->manager->watch_pids, process.get());
    else
        unwatch_with_others(u, process.get());
}

void unit_unwatch_pid(Unit *u, pid_t pid) {
    // The number alone serves for the lookup, and this reference isn't kept anywhere.
    const PidRef process = {.pid = pid};
    unit_unwatch_pidref(u, &process);
}

void unit_unwatch_all_pids(Unit *u) {
    // The first entry is asked for anew each time, because unit_unwatch_pidref() has freed the one
    // it was given.
    while (const auto *process = set_first<PidRef>(u->pids))
        unit_unwatch_pidref(u, process);
    u->pids = set_free(u->pids);
}

// ---- Looking again ----
// The kernel's old control groups don't tell reliably when they become empty.

static bool is_process(const PidRef *a, const PidRef *b) { return pidref_is_set(b) && a->pid == b->pid; }

static int on_rewatch_pids_event(cv_event_source *, void *unit) {
    auto *u = static_cast<Unit *>(unit);
    // Either can be null for types without such a process; is_process() then finds no match. Both
    // stay watched even when they are gone, since their end is still to be handled.
    const PidRef *main_pid = unit_main_pid(u), *control_pid = unit_control_pid(u);
    for (const PidRef *process : keys<PidRef>(u->pids)) // the entry at hand may go
        if (!is_process(process, main_pid) && !is_process(process, control_pid) &&
            pidref_is_unwaited(process) <= 0)
            unit_unwatch_pidref(u, process);
    (void) unit_watch_all_pids(u);
    (void) unit_synthesize_cgroup_empty_event(u);
    return 0;
}

static int add_rewatch_event(Unit *u) {
    const int r =
        add_event_source(EventOrder::LostProcesses, "tidy-watch-pids", &u->rewatch_pids_event_source,
                         cv_event_add_defer, u->manager->event, on_rewatch_pids_event, u);
    return r < 0 ? log_error_errno(r, "Failed to allocate event source for tidying watched PIDs: %m") : 0;
}

// Asks for one more look at the unit's processes from the event loop. In the unified hierarchy
// there is nothing to do, and the result is 0 as well.
int unit_enqueue_rewatch_pids(Unit *u) {
    if (!u->cgroup_path)
        return -ENOENT;
    if (TRY(cg_unified_controller(MANAGER_HIERARCHY)) > 0)
        return 0;
    if (!u->rewatch_pids_event_source)
        TRY(add_rewatch_event(u));
    // Oneshot turns the source off again after it has run, while the source itself is kept.
    // Several requests before that run therefore lead to a single look.
    const int r = cv_event_source_set_enabled(u->rewatch_pids_event_source, CV_EVENT_ONESHOT);
    if (r < 0)
        return log_error_errno(r, "Failed to enable event source for tidying watched PIDs: %m");
    return 0;
}

void unit_dequeue_rewatch_pids(Unit *u) {
    if (!u->rewatch_pids_event_source)
        return;
    // It is turned off before the reference is dropped, so it can't fire even if somebody else
    // still holds the source.
    const int r = cv_event_source_set_enabled(u->rewatch_pids_event_source, CV_EVENT_OFF);
    if (r < 0)
        (void) log_warning_errno(r, "Failed to disable event source for tidying watched PIDs, ignoring: %m");
    u->rewatch_pids_event_source = cv_event_source_unref(u->rewatch_pids_event_source);
}

// ---- Whose processes they are ----

const PidRef *unit_main_pid(Unit *u) {
    // Null says that this type of unit has no main process at all, while an unset reference says
    // that there is none just now. unit_kill() gives different errors for the two.
    return UNIT_VTABLE(u)->main_pid ? UNIT_VTABLE(u)->main_pid(u) : nullptr;
}

const PidRef *unit_control_pid(Unit *u) {
    return UNIT_VTABLE(u)->control_pid ? UNIT_VTABLE(u)->control_pid(u) : nullptr;
}

int unit_pid_attachable([[maybe_unused]] Unit *u, const PidRef *pid, cv_bus_error *error) {
    if (!pidref_is_set(pid))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Process identifier is not valid.");
    if (pid->pid == 1 || pidref_is_self(pid))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Process %i is a manager process, refusing.",
                                 pid->pid);
    // Three outcomes matter here: negative for a failed look, with -ESRCH told apart as a process
    // that is gone, positive for a kernel thread, and 0 for one that may be attached.
    const int r = pidref_is_kernel_thread(pid);
    if (r == -ESRCH)
        return cv_bus_error_setf(error, "org.freedesktop.DBus.Error.UnixProcessIdUnknown",
                                 "Process with ID %i does not exist.", pid->pid);
    if (r < 0)
        return cv_bus_error_set_errnof(
            error, r, "Failed to determine whether process %i is a kernel thread: %m", pid->pid);
    if (r > 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Process %i is a kernel thread, refusing.",
                                 pid->pid);
    return 0;
}

// The name for messages; it lives as long as this.
class CommandName {
public:
    // A name that can't be read leaves name_ null, and the conversion below then gives a
    // substitute text. In calls with variable arguments the conversion has to be written out,
    // because an object can't go through the ellipsis as a string.
    explicit CommandName(const PidRef *process) { (void) pidref_get_comm(process, Out(name_)); }
    operator const char *() const { return or_none(name_.get()); }
    bool is_helper() const { return name_ && name_[0] == '('; } // of the manager's own, and gone soon

private:
    OwnedString name_;
};

// The processes that have been signalled already, as the walks over control groups want them.
static OwnedSet unit_pid_set(const PidRef *main_pid, const PidRef *control_pid) {
    // Gives null when memory runs out, which callers have to tell from an empty set. Process
    // numbers are stored as pointer values, so nothing in the set has to be freed.
    OwnedSet set(set_new(nullptr));
    for (const PidRef *process : {main_pid, control_pid})
        if (set && pidref_is_set(process) && set_put(set.get(), number_pointer(process->pid)) < 0)
            set.reset();
    return set;
}

// ---- Signals that clients ask for ----

static int kill_or_sigqueue(const PidRef *process, int signal, int code, int value) {
    // Only a queued signal can carry the value; for SI_USER it is dropped.
    if (code == SI_QUEUE) {
        log_debug("Enqueuing value %i to %i on signal SIG%s.", value, process->pid, signal_to_string(signal));
        return pidref_sigqueue(process, signal, value);
    }
    log_debug("Killing %i with signal SIG%s.", process->pid, signal_to_string(signal));
    return pidref_kill(process, signal);
}

static int kill_common_log(const PidRef *process, int signal, void *unit) {
    log_unit_info(static_cast<Unit *>(unit), "Sending signal SIG%s to process %i (%s) on client request.",
                  signal_to_string(signal), process->pid, static_cast<const char *>(CommandName(process)));
    // The walk takes this as a process that was reached, and ClientKill::group() reads it from the
    // walk's result.
    return 1;
}

static constexpr char NO_SUCH_PROCESS[] = "org.freedesktop.corvane1.NoSuchProcess";

// One request. It goes on after a failure; the client hears of the first one.
struct ClientKill {
    Unit *unit;
    int signal, code, value;
    cv_bus_error *error;
    // The first error, or 0. Later errors are logged but don't replace it, so it keeps matching
    // the bus error.
    int result = 0;
    // Whether at least one process got the signal, which the failing variants of the request ask
    // about.
    bool killed = false;

    void process(const PidRef *target, const char *kind) {
        if (!pidref_is_set(target))
            return;
        // The name is read before the signal is sent, as the process may be gone right after it.
        const CommandName name(target);
        const char *command = name, *signal_name = signal_to_string(signal);
        const int r = kill_or_sigqueue(target, signal, code, value);
        if (r >= 0) {
            killed = true;
            log_unit_info(unit, "Sent signal SIG%s to %s process %i (%s) on client request.", signal_name,
                          kind, target->pid, command);
            return;
        }
        if (result >= 0) {
            result = r;
            cv_bus_error_set_errnof(error, r, "Failed to send signal SIG%s to %s process %i (%s): %m",
                                    signal_name, kind, target->pid, command);
        }
        (void) log_unit_warning_errno(
            unit, r, "Failed to send signal SIG%s to %s process %i (%s) on client request: %m", signal_name,
            kind, target->pid, command);
    }

    // Reaches the rest of the group; the set keeps the main and control processes from getting the
    // signal twice. Only a lack of memory is returned, other failures go into result.
    int group(const PidRef *main_pid, const PidRef *control_pid) {
        const OwnedSet signalled = unit_pid_set(main_pid, control_pid);
        if (!signalled)
            return log_oom();
        const int r = cg_kill_recursive(unit->cgroup_path, signal, CGroupFlags(), signalled.get(),
                                        kill_common_log, unit);
        if (r >= 0) {
            killed = killed || r > 0;
            return 0;
        }
        // A group that is empty or has vanished just has nobody to signal, which is no failure.
        if (IN_SET(r, -ESRCH, -ENOENT))
            return 0;
        if (result >= 0) {
            result = r;
            cv_bus_error_set_errnof(error, r, "Failed to send signal SIG%s to auxiliary processes: %m",
                                    signal_to_string(signal));
        }
        (void) log_unit_warning_errno(
            unit, r, "Failed to send signal SIG%s to auxiliary processes on client request: %m",
            signal_to_string(signal));
        return 0;
    }
};

int unit_kill(Unit *u, KillWho who, int signal, int code, int value, cv_bus_error *error) {
    check(who >= 0 && who < _KILL_WHO_MAX);
    check(signal > 0 && signal < _NSIG);
    check(IN_SET(code, SI_USER, SI_QUEUE));
    // What is neither main nor control is taken as all, so the failing variants behave like the
    // plain ones until the last check.
    const bool is_main = IN_SET(who, KILL_MAIN, KILL_MAIN_FAIL),
               is_control = IN_SET(who, KILL_CONTROL, KILL_CONTROL_FAIL), is_all = !is_main && !is_control;
    const PidRef *main_pid = unit_main_pid(u), *control_pid = unit_control_pid(u);

    if (!main_pid && !control_pid && !UNIT_HAS_CGROUP_CONTEXT(u))
        return cv_bus_error_setf(error, "org.freedesktop.DBus.Error.NotSupported",
                                 "Unit type does not support process killing.");
    // A process asked for by name has to exist, even in the variants that don't insist on success.
    // This is settled before any signal is sent.
    if (!is_all) {
        const PidRef *wanted = is_main ? main_pid : control_pid;
        const char *kind = is_main ? "main" : "control";
        if (!wanted)
            return cv_bus_error_setf(error, NO_SUCH_PROCESS, "%s units have no %s processes",
                                     unit_type_to_string(u->type), kind);
        if (!pidref_is_set(wanted))
            return cv_bus_error_setf(error, NO_SUCH_PROCESS, "No %s process to kill", kind);
    }

    // The control process gets the signal before the main one. For a request to all, an unset
    // reference is passed over silently in process().
    ClientKill request = {u, signal, code, value, error};
    if (!is_main)
        request.process(control_pid, "control");
    if (!is_control)
        request.process(main_pid, "main");
    if (is_all && u->cgroup_path && code == SI_USER) // a value is meant for somebody who waits for it
        TRY(request.group(main_pid, control_pid));
    // Without processes, KILL_ALL ends with result 0 and killed false and succeeds, while
    // KILL_ALL_FAIL reports that nothing matched. An earlier error takes precedence.
    if (request.result >= 0 && !request.killed &&
        IN_SET(who, KILL_MAIN_FAIL, KILL_CONTROL_FAIL, KILL_ALL_FAIL))
        return cv_bus_error_set_const(error, NO_SUCH_PROCESS, "No matching processes to kill");
    return request.result;
}

// ---- Signals of the manager's own ----

static int operation_to_signal(const KillContext *c, KillPhase phase, bool *ret_announce) {
    *ret_announce = IN_SET(phase, KILL_PHASE_FINAL, KILL_PHASE_WATCHDOG);
    switch (phase) {
    case KILL_PHASE_TERMINATE:
    case KILL_PHASE_TERMINATE_AND_LOG:
        return c->kill_signal;
    case KILL_PHASE_RESTART:
        return restart_kill_signal(c);
    case KILL_PHASE_FINAL:
        return c->final_kill_signal;
    case KILL_PHASE_WATCHDOG:
        return c->watchdog_signal;
    default:
        check(!"a phase of stopping");
        return -EINVAL;
    }
}

static int log_kill(const PidRef *process, int signal, void *unit) {
    const CommandName name(process);
    // The helper is left out of the log only. The 1 below still counts it, so the manager waits
    // for it too.
    if (!name.is_helper())
        log_unit_notice(static_cast<Unit *>(unit), "Killing process %i (%s) with signal SIG%s.", process->pid,
                        static_cast<const char *>(name), signal_to_string(signal));
    return 1;
}

// Whether the group will tell when it is empty, so that it makes sense to wait.
static bool group_tells_its_end(Unit *u) {
    // Without the unified hierarchy, word of an empty group is relied on only outside containers
    // and for groups that aren't delegated. A failed detection is negative and counts as
    // unreliable.
    return cg_unified_controller(MANAGER_HIERARCHY) > 0 ||
           (detect_container() == 0 && !unit_cgroup_delegate(u));
}

// After a command's end its login session is closed, which may lock the home or take tickets back. That is
// done by a process of the manager's own and what it starts. The way up to it is short for users' processes.
// Those that began before the manager was replaced still wait for its signal.
static constexpr char FORMER_HELPER[] = "(cv-pam)";
bool closes_session(pid_t pid) {
    uid_t owner;
    // Climbs from parent to parent. If "(cv-session)" is process 500 and started 510, then 510
    // doesn't match by name but its parent does, so both count as closing. A process of another
    // user ends the climb at once.
    while (pid > 1 && pid_get_uid(pid, &owner) >= 0 && owner == geteuid()) {
        OwnedString name;
        // A name that can't be read doesn't settle the matter; the climb goes on with the parent.
        if (pid_get_comm(pid, Out(name)) >= 0 &&
            (streq(name.get(), "(cv-session)") || streq(name.get(), FORMER_HELPER)))
            return true;
        if (get_process_ppid(pid, &pid) < 0)
            return false;
    }
    return false;
}

static bool has_users_of_sessions(const Unit *u) {
    // Signal 0 makes the walk a mere look. The callback gives 0 for those that close a session and
    // 1 for others, so a positive sum means that somebody else is left; a failed walk counts as
    // nobody.
    const cg_kill_log_func uses = [](const PidRef *process, int, void *) -> int {
        return !closes_session(process->pid);
    };
    return u->cgroup_path && cg_kill_recursive(u->cgroup_path, 0, CGroupFlags(), nullptr, uses, nullptr) > 0;
}

struct PhaseKill {
    Unit *unit;
    int signal;
    // Sends SIGHUP after the main signal, for processes such as shells that would ignore the first
    // one.
    bool and_sighup;
    cg_kill_log_func announce;
    // Spares the processes that close a login session and signals the others one by one.
    bool lets_sessions_close;

    // Whether the process was there, or ended just now: its end is still to be told.
    bool process(const PidRef *target, const char *kind) const {
        if (!pidref_is_set(target))
            return false;
        // Announced beforehand, while the name can still be read.
        if (announce)
            announce(target, signal, unit);
        // A stopped process would not act on most signals until it is continued, hence the
        // SIGCONT.
        const int r = pidref_kill_and_sigcont(target, signal);
        if (r < 0 && r != -ESRCH) {
            (void) log_unit_warning_errno(unit, r, "Failed to kill %s process %i (%s), ignoring: %m", kind,
                                          target->pid, static_cast<const char *>(CommandName(target)));
            return false;
        }
        if (r >= 0 && and_sighup)
            (void) pidref_kill(target, SIGHUP);
        return true;
    }

    int group(const PidRef *main_pid, const PidRef *control_pid) const {
        OwnedSet signalled = unit_pid_set(main_pid, control_pid);
        if (!signalled)
            return -ENOMEM;
        // To let sessions close, the walk itself sends only signal 0 and other_process() decides
        // about each process. Otherwise the walk sends the real signal. The cast is harmless to
        // the const object, as the callback calls a const method only.
        const int r = lets_sessions_close
                          ? cg_kill_recursive(unit->cgroup_path, 0, CGROUP_IGNORE_SELF, signalled.get(),
                                              other_process, const_cast<PhaseKill *>(this))
                          : cg_kill_recursive(unit->cgroup_path, signal, CGROUP_SIGCONT | CGROUP_IGNORE_SELF,
                                              signalled.get(), announce, unit);
        if (r < 0 && !IN_SET(r, -EAGAIN, -ESRCH, -ENOENT))
            (void) log_unit_warning_errno(unit, r, "Failed to kill control group %s, ignoring: %m",
                                          is_empty(unit->cgroup_path) ? "/" : unit->cgroup_path);
        if (r <= 0)
            return 0;
        // When sessions may close, process() has already sent SIGHUP to each one it signalled.
        if (and_sighup && !lets_sessions_close) {
            // A fresh set, because the first walk may have added the processes it signalled, and
            // the second one would then pass over them.
            signalled = unit_pid_set(main_pid, control_pid);
            if (!signalled)
                return -ENOMEM;
            (void) cg_kill_recursive(unit->cgroup_path, SIGHUP, CGROUP_IGNORE_SELF, signalled.get(), nullptr,
                                     nullptr);
        }
        // Processes were reached, but waiting makes sense only if the group will report its end.
        return group_tells_its_end(unit);
    }

private:
    static int other_process(const PidRef *process, int, void *kill) {
        if (!closes_session(process->pid))
            return static_cast<PhaseKill *>(kill)->process(process, "other");
        // Those that close a session are left to finish, except the former helper, which waits for
        // SIGTERM. All of them count as somebody to wait for.
        if (streq(CommandName(process), FORMER_HELPER))
            (void) pidref_kill(process, SIGTERM);
        return 1;
    }
};

int unit_kill_context(Unit *u, const KillContext *c, KillPhase phase, const PidRef *main_pid,
                      const PidRef *control_pid, bool main_pid_alien) {
    if (c->kill_mode == KILL_NONE)
        return 0;
    bool announce;
    const int signal = operation_to_signal(c, phase, &announce);
    // SIGHUP isn't sent twice when it is the main signal already, and only an ordinary stop adds
    // it.
    const bool and_sighup = c->send_sighup && signal != SIGHUP &&
                            IN_SET(phase, KILL_PHASE_TERMINATE, KILL_PHASE_TERMINATE_AND_LOG);
    const ExecContext *const x = unit_get_exec_context(u);
    // In the last phase, a user's process still running beside "(cv-session)" makes this true: it
    // gets the final signal and the helper is spared. With only "(cv-session)" left it is false,
    // and the helper gets the final signal too.
    const bool lets_sessions_close =
        x && x->pam_name && (phase != KILL_PHASE_FINAL || has_users_of_sessions(u)); // who end only now
    PhaseKill kill = {u, signal, and_sighup, announce ? log_kill : nullptr, lets_sessions_close};

    // Nobody tells of the end of a process that isn't a child of the manager.
    bool wait = kill.process(main_pid, "main") && !main_pid_alien;
    wait |= kill.process(control_pid, "control");
    // In mixed mode the first signal goes to the main and control processes alone, and the rest of
    // the group waits for the last phase.
    bool is_for_group =
        c->kill_mode == KILL_CONTROL_GROUP || (c->kill_mode == KILL_MIXED && phase == KILL_PHASE_FINAL);
    // If the main process is gone on a stop in mixed mode, and a child and "(cv-session)" are
    // left, the child gets the final signal now and the helper can finish. Without send_sigkill
    // the child is left alone.
    if (c->kill_mode == KILL_MIXED && lets_sessions_close && !wait && c->send_sigkill) {
        // The others would get their last signal next, and a session that is being closed with them.
        kill = {u, c->final_kill_signal, false, log_kill, true};
        is_for_group = true;
    }
    if (u->cgroup_path && is_for_group)
        wait |= TRY(kill.group(main_pid, control_pid)) > 0;
    return wait;
}

// ---- Processes that are left ----

int unit_warn_leftover_processes(Unit *u, leftover_process_handler handler) {
    (void) unit_pick_cgroup_path(u);
    if (!u->cgroup_path)
        return 0;
    // Signal 0 only visits the processes. No set is given, so the main and control processes are
    // reported as well.
    return cg_kill_recursive(u->cgroup_path, 0, CGroupFlags(), nullptr, handler, u);
}

int unit_log_leftover_process_start(const PidRef *pid, int, void *unit) {
    const CommandName name(pid);
    // The 0 keeps a helper out of the count that unit_warn_leftover_processes() returns.
    if (name.is_helper())
        return 0;
    log_unit_warning(
        static_cast<Unit *>(unit),
        "Found left-over process %i (%s) in control group while starting unit. Ignoring.\n"
        "This usually indicates unclean termination of a previous run, or service implementation "
        "deficiencies.",
        pid->pid, static_cast<const char *>(name));
    return 1;
}

int unit_log_leftover_process_stop(const PidRef *pid, int, void *unit) {
    const CommandName name(pid);
    if (name.is_helper())
        return 0;
    log_unit_info(static_cast<Unit *>(unit), "Unit process %i (%s) remains running after unit stopped.",
                  pid->pid, static_cast<const char *>(name));
    return 1;
}

// ---- Exit statuses ----

int unit_exit_status(Unit *u) {
    return UNIT_VTABLE(u)->exit_status ? UNIT_VTABLE(u)->exit_status(u) : -EOPNOTSUPP;
}

// A configured status of 0 or more wins; a negative one means that the unit's own is used. With
// setting -1, a unit that exited with 3 gives 3 and one ended by a signal gives 255. Other errors
// are passed on as negative values.
static int action_exit_status(Unit *u, int setting) {
    if (setting >= 0)
        return setting;
    const int r = unit_exit_status(u);
    return r == -EBADE ? 255 : r; // a signal ended the process
}

int unit_failure_action_exit_status(Unit *u) { return action_exit_status(u, u->failure_action_exit_status); }
int unit_success_action_exit_status(Unit *u) { return action_exit_status(u, u->success_action_exit_status); }
