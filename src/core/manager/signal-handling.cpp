/*
 * Reads one signal at a time from the manager's signal descriptor and turns it into an action.
 * SIGRTMIN+18 carries a command in its value, the other real-time signals are told apart by their
 * distance from SIGRTMIN, and the rest are handled by name. An action either queues a job for a
 * special unit, overrides a log or status setting, logs a dump, or stores a new m->objective.
 * Storing the objective is all that happens here for a reload, a re-execution or a shutdown, and a
 * later signal may replace it.
 */
#include "core/manager/signal-handling.h"

#include "basic/process/signal-names.h"
#include "core/bus/bus-connections.h"
#include "core/bus/run-space.h"
#include "core/manager/essential-services.h"
#include "core/manager/manager-dump.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/run-time-settings.h"
#include "core/units/unit-states.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-daemon/readiness-message.h"
#include "shared/process/control-signal.h"

#include <sys/epoll.h>
#include <sys/signalfd.h>
#include <unistd.h>

// If no job could be queued, nothing else changes: no status is sent and status_ready keeps its
// value.
void manager_start_special(Manager *m, const char *name, JobMode mode) {
    Job *j;
    if (manager_add_job_by_name_and_warn(m, JOB_START, name, mode, nullptr, &j) < 0)
        return;
    OwnedString buffer;
    const char *label = unit_status_string(j->unit, Out(buffer));
    log_info("Activating special unit %s...", label);
    (void) cv_notifyf(false, "STATUS=Activating special unit %s...", label);
    m->status_ready = false; // "ready" is told again after it
}

// ---- Dumps for the log ----

static void log_text(int r, OwnedString text, const char *what) {
    // The text is used only if r isn't negative, so callers can pass both on without checking.
    if (r < 0)
        log_warning_errno(r, "Failed to acquire manager %s: %m", what);
    else
        (void) log_dump_internal(LOG_INFO, 0, __FILE__, __LINE__, __func__, text.get());
}

// The dump is built completely in memory before any of it is logged, so a failure yields one
// warning and no half dump.
static void log_everything(Manager *m) {
    OwnedString text;
    const int r = manager_get_dump_string(m, nullptr, Out(text));
    log_text(r, static_cast<OwnedString &&>(text), "dump");
}

static void log_jobs(Manager *m) {
    OwnedString text;
    const int r = manager_get_dump_jobs_string(m, nullptr, "  ", Out(text));
    log_text(r, static_cast<OwnedString &&>(text), "jobs dump");
}

// ---- What each signal does ----

static void on_ctrl_alt_del(Manager *m) {
    // The rate limit is asked first so that each press is counted, even with no burst action
    // configured. With the limit that the message names, the first 7 presses within 2s start the
    // target and the eighth triggers the burst action.
    if (ratelimit_below(&m->ctrl_alt_del_ratelimit) || m->cad_burst_action == EMERGENCY_ACTION_NONE)
        manager_start_special(m, "ctrl-alt-del.target", JOB_REPLACE_IRREVERSIBLY);
    else
        emergency_action(m, m->cad_burst_action, EMERGENCY_ACTION_WARN, nullptr, -1,
                         "Ctrl-Alt-Del was pressed more than 7 times within 2s");
}

// The private connection is set up in any case, since it doesn't depend on the bus daemon. If that
// daemon isn't running, it is only started and no bus connection is attempted in this call.
static void reconnect_bus(Manager *m) {
    (void) bus_init_private(m);
    if (!manager_dbus_is_running(m, false))
        return manager_start_special(m, "dbus.service", JOB_REPLACE);
    log_info("Trying to reconnect to bus...");
    (void) bus_init_api(m);
    if (MANAGER_IS_SYSTEM(m))
        (void) bus_init_system(m);
}

// Reaps nothing itself but switches on the event source that is there for it. Pending SIGCHLDs
// merge into one, so a single signal may stand for several children.
static void expect_children(Manager *m) {
    const int r = cv_event_source_set_enabled(m->sigchld_event_source, CV_EVENT_ON);
    if (r < 0)
        log_warning_errno(r, "Failed to enable SIGCHLD event source, ignoring: %m");
}

static void on_ordinary_signal(Manager *m, int signal) {
    switch (signal) {
    case SIGCHLD:
        return expect_children(m);
    case SIGHUP:
        // If the check of the run space fails, the request is dropped and the objective stays as
        // it was.
        if (verify_run_space_and_log("Refusing to reload") >= 0)
            m->objective = MANAGER_RELOAD;
        return;
    // The same signal means different things: a user manager shuts down through exit.target, the
    // system manager executes itself anew.
    case SIGTERM:
        if (MANAGER_IS_USER(m))
            return manager_start_special(m, "exit.target", JOB_REPLACE_IRREVERSIBLY);
        if (verify_run_space_and_log("Refusing to reexecute") >= 0)
            m->objective = MANAGER_REEXECUTE;
        return;
    // For the system manager the kernel sends this on Ctrl-Alt-Del, once the immediate reboot by
    // that key has been turned off.
    case SIGINT:
        return MANAGER_IS_USER(m) ? manager_start_special(m, "exit.target", JOB_REPLACE_IRREVERSIBLY)
                                  : on_ctrl_alt_del(m);
    // The kernel's keyboard request and, below it, the power signal concern the system manager
    // only; a user manager ignores both without a message.
    case SIGWINCH:
        return MANAGER_IS_SYSTEM(m) ? manager_start_special(m, "kbrequest.target", JOB_REPLACE) : void();
    case SIGPWR:
        return MANAGER_IS_SYSTEM(m) ? manager_start_special(m, "sigpwr.target", JOB_REPLACE) : void();
    case SIGUSR1:
        return reconnect_bus(m);
    case SIGUSR2:
        return log_everything(m);
    default:
        log_warning("Got unhandled signal <%s>.", signal_to_string(signal));
    }
}

// By their distance from the first real-time signal.
static constexpr struct {
    // The position in the table is the signal number, so SIGRTMIN+0 starts default.target and
    // SIGRTMIN+5 starts reboot.target. Inserting or reordering entries would change what existing
    // senders trigger.
    const char *target;
    JobMode mode;
} special_targets[] = {
    {"default.target", JOB_ISOLATE},
    {"rescue.target", JOB_ISOLATE},
    {"emergency.target", JOB_ISOLATE},
    {"halt.target", JOB_REPLACE_IRREVERSIBLY},
    {"poweroff.target", JOB_REPLACE_IRREVERSIBLY},
    {"reboot.target", JOB_REPLACE_IRREVERSIBLY},
    {"kexec.target", JOB_REPLACE_IRREVERSIBLY},
    {"soft-reboot.target", JOB_REPLACE_IRREVERSIBLY},
};
// These signals set the objective directly instead of starting a target. Each lies ten above its
// target's signal: SIGRTMIN+5 starts reboot.target, and SIGRTMIN+15 gives index 2, MANAGER_REBOOT.
// The last one is 17.
static constexpr int FIRST_OBJECTIVE = 13;
static constexpr ManagerObjective objectives[] = {MANAGER_HALT, MANAGER_POWEROFF, MANAGER_REBOOT,
                                                  MANAGER_KEXEC, MANAGER_SOFT_REBOOT};

// The caller has made sure that n isn't negative and has already dealt with 18. Numbers in the
// gaps, such as 8 to 12 and 19, reach the warning at the end.
static void on_real_time_signal(Manager *m, int n) {
    if (n < static_cast<int>(ELEMENTSOF(special_targets)))
        return manager_start_special(m, special_targets[n].target, special_targets[n].mode);
    if (n >= FIRST_OBJECTIVE && n < FIRST_OBJECTIVE + static_cast<int>(ELEMENTSOF(objectives))) {
        m->objective = objectives[n - FIRST_OBJECTIVE];
        return;
    }
    switch (n) {
    case 20:
        return manager_override_show_status(m, SHOW_STATUS_YES, "signal");
    case 21:
        return manager_override_show_status(m, SHOW_STATUS_NO, "signal");
    case 22:
        return manager_override_log_level(m, LOG_DEBUG);
    case 23:
        return manager_restore_original_log_level(m);
    case 24:
        // Without effect on the system manager, which has no exit of this kind by signal.
        if (MANAGER_IS_USER(m))
            m->objective = MANAGER_EXIT;
        return;
    case 25:
        // Works for both kinds of manager and, unlike SIGTERM, doesn't ask for the run space
        // first.
        m->objective = MANAGER_REEXECUTE;
        return;
    case 26:
    case 29:
        return manager_restore_original_log_target(m);
    case 27:
        return manager_override_log_target(m, LOG_TARGET_CONSOLE);
    case 28:
        return manager_override_log_target(m, LOG_TARGET_KMSG);
    default:
        log_warning("Got unhandled signal <%s>.", signal_to_string(SIGRTMIN + n));
    }
}

// The same commands as for every daemon. Those for the log are overrides here, which can be taken back.
static int on_command(Manager *m, cv_event_source *source, const signalfd_siginfo *info) {
    constexpr int DUMP_JOBS = 0x500;
    static constexpr struct {
        int command;
        LogTarget target;
    } targets[] = {
        {COMMAND_CONSOLE, LOG_TARGET_CONSOLE},
        {COMMAND_JOURNAL, LOG_TARGET_JOURNAL},
        {COMMAND_KMSG, LOG_TARGET_KMSG},
        {COMMAND_NULL, LOG_TARGET_NULL},
    };
    // Only a signal sent with sigqueue() brings a value along. For one from kill() the field means
    // nothing, so -1 stands for no command.
    const int command = info->ssi_code == SI_QUEUE ? info->ssi_int : -1;
    // The level is the distance from the base: the base itself gives LOG_EMERG (0), and base + 7
    // gives LOG_DEBUG, the last one accepted.
    if (command >= COMMAND_LOG_LEVEL_BASE && command <= COMMAND_LOG_LEVEL_BASE + LOG_DEBUG)
        return manager_override_log_level(m, command - COMMAND_LOG_LEVEL_BASE), 0;
    for (const auto &t : targets)
        if (command == t.command)
            return manager_override_log_target(m, t.target), 0;
    if (command == DUMP_JOBS)
        return log_jobs(m), 0;
    // What isn't overridden above, including the -1 for no command, is left to the handler shared
    // with the daemons.
    return sigrtmin18_handler(source, info, nullptr);
}

// Returns 0 for whatever was handled or ignored; only a real read error comes back negative.
int manager_dispatch_signal_fd(cv_event_source *source, int fd, uint32_t revents, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    check(m->signal_fd == fd);
    if (revents != EPOLLIN) {
        log_warning("Got unexpected events from signal file descriptor.");
        return 0;
    }
    signalfd_siginfo info;
    // Takes a single signal. Further pending ones stay in the descriptor for later calls.
    const ssize_t n = read(fd, &info, sizeof info);
    if (n < 0) {
        // Nothing to read, or an interrupted read, is no failure: the signal, if there is one, can
        // still be read next time.
        if (IN_SET(errno, EAGAIN, EINTR))
            return 0;
        return log_error_errno(errno, "Reading from signal fd failed: %m");
    }
    if (n != sizeof info) {
        log_warning("Truncated read from signal fd (%zi bytes), ignoring!", n);
        return 0;
    }

    const int signal = static_cast<int>(info.ssi_signo);
    // These arrive in normal operation, SIGCHLD with child processes coming and going, and would
    // flood the log at the info level.
    const bool expected = signal == SIGCHLD || (signal == SIGTERM && MANAGER_IS_USER(m));
    log_received_signal(expected ? LOG_DEBUG : LOG_INFO, &info);
    // Must come before the general test below, which would also match. SIGRTMIN is a run-time
    // value in glibc and can't be a case label, hence the comparisons.
    if (signal == SIGRTMIN + 18)
        return on_command(m, source, &info);
    if (signal >= SIGRTMIN)
        on_real_time_signal(m, signal - SIGRTMIN);
    else
        on_ordinary_signal(m, signal);
    return 0;
}
