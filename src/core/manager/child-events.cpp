#include "core/manager/child-events.h"

#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "core/control-groups/cgroup-events.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/manager/notify-socket.h"
#include "core/manager/process-units.h"
#include "core/units/unit-processes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"
#include "shared/process/exit-codes.h"

#include <sys/wait.h>

void manager_invoke_sigchld_event(Manager *m, Unit *u, const siginfo_t *child) {
    if (u->sigchld_generation == m->sigchld_generation)
        return;
    u->sigchld_generation = m->sigchld_generation;
    log_unit_debug(u, "Child %i belongs to %s.", child->si_pid, u->id);
    unit_unwatch_pid(u, child->si_pid);
    if (const auto tell = UNIT_VTABLE(u)->sigchld_event)
        tell(u, child->si_pid, child->si_code, child->si_status);
}

void manager_unwatch_pidref(Manager *m, const PidRef *pid) {
    while (Unit *u = manager_get_unit_by_pidref_watching(m, pid))
        unit_unwatch_pidref(u, pid);
}

static void log_end(const siginfo_t &child) {
    if (log_max_level < LOG_DEBUG)
        return;
    OwnedString name;
    (void) pid_get_comm(child.si_pid, Out(name));
    const char *status = child.si_code == CLD_EXITED ? exit_status_to_string(child.si_status, EXIT_CLASS_ALL)
                                                     : signal_to_string(child.si_status);
    log_debug("Child %i (%s) died (code=%s, status=%i/%s)", child.si_pid, or_none(name.get()),
              or_none(sigchld_code_to_string(child.si_code)), child.si_status, or_none(status));
}

static void tell_units(Manager *m, const siginfo_t &child) {
    log_end(child);
    m->sigchld_generation++;
    const ProcessUnits units(m, child.si_pid);
    if (Unit *u = units.by_group()) { // what the kernel did to the group explains the end
        (void) unit_check_oom(u);
        (void) unit_check_zelmd_kill(u);
        if (m->cgroup_inotify_fd < 0) // the kernel doesn't tell when the group is empty
            unit_add_to_cgroup_empty_queue(u);
    }
    units.each([&](Unit *u) { manager_invoke_sigchld_event(m, u, &child); });
}

static bool has_ended(idtype_t which, pid_t pid, siginfo_t &ret) {
    ret = {};
    return waitid(which, static_cast<id_t>(pid), &ret, WEXITED | WNOHANG | WNOWAIT) >= 0 && ret.si_pid > 0;
}

static bool find_watched_end(const Manager *m, siginfo_t &ret) {
    for (const auto &[process, u] : entries<const PidRef, Unit>(m->watch_pids))
        if (has_ended(P_PID, process->pid, ret))
            return true;
    return false;
}

int manager_on_late_children(cv_event_source *, void *manager) {
    static_cast<Manager *>(manager)->watched_children_first = true;
    return 0;
}

int manager_dispatch_sigchld(cv_event_source *source, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    siginfo_t child = {};
    if (m->watched_children_first)
        m->watched_children_first = find_watched_end(m, child);
    const bool failed =
        !m->watched_children_first && waitid(P_ALL, 0, &child, WEXITED | WNOHANG | WNOWAIT) < 0;
    if (failed && errno != ECHILD)
        log_error_errno(errno, "Failed to peek for child with waitid(), ignoring: %m");
    if (failed || child.si_pid <= 0) {
        const int r = cv_event_source_set_enabled(source, CV_EVENT_OFF);
        return r < 0 ? log_error_errno(r, "Failed to disable SIGCHLD event source: %m") : 0;
    }

    const PidRef pid = {.pid = child.si_pid};
    if (hashmap_contains(m->watch_pids, &pid) && !manager_has_heard_all_of(m, child.si_pid))
        return 0;
    if (child.si_code == CLD_EXITED || child.si_code == CLD_KILLED || child.si_code == CLD_DUMPED)
        tell_units(m, child);
    if (waitid(P_PID, static_cast<id_t>(child.si_pid), &child, WEXITED) < 0)
        log_error_errno(errno, "Failed to dequeue child, ignoring: %m");
    return 0;
}
