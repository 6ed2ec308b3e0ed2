#include "shared/machine/final-kill.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/placement.h"
#include "basic/collections/hash-containers.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/background-work.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-reference.h"
#include "basic/system/system-facts.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

static OwnedString name_of(pid_t pid) {
    OwnedString name;
    (void) pid_get_comm(pid, Out(name));
    return name;
}

// Who is spared

static bool is_in_surviving_group(const PidRef &process) {
    OwnedString group;
    int r = cg_pidref_get_path("_corvane", &process, Out(group));
    if (r < 0) {
        log_warning_errno(r, "Failed to get cgroup path of process %i, ignoring: %m", process.pid);
        return false;
    }
    r = cg_get_xattr_bool(group.get(), "user.survive_final_kill_signal");
    if (r < 0 && ERRNO_IS_XATTR_ABSENT(r))
        r = cg_get_xattr_bool(group.get(), "trusted.survive_final_kill_signal");
    if (r < 0 && !ERRNO_IS_XATTR_ABSENT(r))
        log_debug_errno(r, "Failed to get survive_final_kill_signal xattr of %s, ignoring: %m", group.get());
    return r > 0;
}

// Programs that keep the root file system going write an "@" over the first character of their command line.
static bool marks_itself(pid_t pid) {
    const ProcPath path(pid, "cmdline");
    const OwnedFd file(open(path, O_RDONLY | O_CLOEXEC));
    if (!file) {
        log_debug_errno(errno, "Failed to open %s, ignoring: %m", path.text);
        return true;
    }
    char first;
    return read(file.get(), &first, 1) == 1 && first == '@';
}

static bool is_spared(const PidRef &process, bool warn_about_root_fs) {
    if (process.pid == 1 || pidref_is_self(&process) || pidref_is_kernel_thread(&process) != 0 ||
        is_in_surviving_group(process))
        return true;
    uid_t uid;
    if (pidref_get_uid(&process, &uid) < 0)
        return true;
    if (uid != 0 || !marks_itself(process.pid))
        return false;
    if (warn_about_root_fs && pid_from_same_root_fs(process.pid) > 0)
        log_notice(
            "Process %i (%s) has been marked to be excluded from killing. It is running from the root file "
            "system, and thus likely to block re-mounting of the root file system to read-only. Please "
            "consider moving it into an initrd file system instead.",
            process.pid, or_none(name_of(process.pid).get()));
    return true;
}

// Signalling

// 1 when the process got the signal.
static int signal_process(const PidRef &process, int signal) {
    if (signal == SIGKILL)
        log_notice("Sending SIGKILL to PID %i (%s).", process.pid, or_none(name_of(process.pid).get()));
    const int r = pidref_kill(&process, signal);
    if (r < 0 && r != -ESRCH)
        log_warning_errno(r, "Could not kill %i, ignoring: %m", process.pid);
    return r >= 0;
}

// Shells ignore SIGTERM, but not that their terminal goes away. The kernel tells nobody the terminal of a
// process that is just executing a program, which may take as long as its owner likes.
static void hang_up_terminals(const Set *processes) {
    for (const void *process : values<void>(processes)) {
        const pid_t pid = pointer_number<pid_t>(process);
        run_in_background(
            [](const void *data) {
                const pid_t pid = *static_cast<const pid_t *>(data);
                if (get_ctty_devnr(pid, nullptr) >= 0)
                    (void) kill(pid, SIGHUP);
            },
            &pid, sizeof pid);
    }
}

static int signal_all(int signal, Set *signalled) {
    OwnedDirectory processes;
    int r = proc_dir_open(Out(processes));
    if (r < 0)
        return log_warning_errno(r, "opendir(/proc) failed: %m");
    const bool warn_about_root_fs = signal == SIGKILL && !in_initrd();
    for (int n_signalled = 0;;) {
        OwnedPidRef process;
        r = proc_dir_read_pidref(processes.get(), &process);
        if (r < 0)
            return log_warning_errno(r, "Failed to enumerate /proc: %m");
        if (r == 0)
            return n_signalled;
        if (is_spared(process, warn_about_root_fs) || !signal_process(process, signal))
            continue;
        n_signalled++;
        if (set_put(signalled, number_pointer(process.pid)) < 0)
            log_oom_full(LOG_WARNING);
    }
}

// Waiting

static int forget_ended(Set *processes) {
    for (;;) {
        const pid_t child = waitpid(-1, nullptr, WNOHANG);
        if (child == 0 || (child < 0 && errno == ECHILD))
            break;
        if (child < 0)
            return log_error_errno(errno, "waitpid() failed: %m");
        set_remove(processes, number_pointer(child));
    }
    // Others have parents of their own.
    for (const void *process : values<void>(processes))
        if (kill(pointer_number<pid_t>(process), 0) < 0 && errno == ESRCH)
            set_remove(processes, process);
    return 0;
}

static void log_remaining(const Set *processes) {
    OwnedString list;
    for (const void *process : values<void>(processes)) {
        const pid_t pid = pointer_number<pid_t>(process);
        const OwnedString name = name_of(pid);
        const int r = name ? strextendf_with_separator(InOut(list), ", ", "%i (%s)", pid, name.get())
                           : strextendf_with_separator(InOut(list), ", ", "%i", pid);
        if (r < 0) {
            log_oom_full(LOG_WARNING);
            return;
        }
    }
    if (list)
        log_warning("Waiting for process: %s", list.get());
}

static int wait_for_next_exit(const sigset_t &child_signal, usec_t until) {
    constexpr usec_t STEP = 20 * USEC_PER_MSEC; // nobody signals the end of other processes' children
    struct timespec time;
    const usec_t left = usec_sub(until, now(CLOCK_MONOTONIC));
    const int r = sigtimedwait(&child_signal, nullptr, timespec_store(&time, left < STEP ? left : STEP));
    if (r < 0 && errno != EAGAIN && errno != EINTR)
        return log_error_errno(errno, "sigtimedwait() failed: %m");
    if (r >= 0 && r != SIGCHLD)
        log_warning("sigtimedwait() returned unexpected signal.");
    return 0;
}

static int wait_for_exits(Set *processes, const sigset_t &child_signal, usec_t timeout) {
    const usec_t start = now(CLOCK_MONOTONIC), end = usec_add(start, timeout);
    usec_t list_at = usec_add(start, timeout < 10 * USEC_PER_SEC ? timeout / 2 : 10 * USEC_PER_SEC);
    for (;;) {
        TRY(forget_ended(processes));
        if (set_isempty(processes))
            return 0;
        const usec_t time = now(CLOCK_MONOTONIC);
        if (time >= list_at) {
            log_remaining(processes);
            list_at = USEC_INFINITY;
        }
        if (time >= end)
            return static_cast<int>(set_size(processes));
        TRY(wait_for_next_exit(child_signal, list_at < end ? list_at : end));
    }
}

static void signal_everybody(int signal, const char *name) {
    if (kill(-1, signal) < 0 && errno != ESRCH)
        log_warning_errno(errno, "kill(-1, %s) failed: %m", name);
}

int broadcast_signal(int signal, bool wait_for_exit, bool send_sighup, usec_t timeout) {
    const OwnedSet signalled(set_new(nullptr));
    sigset_t child_signal, old_mask;
    sigemptyset(&child_signal);
    sigaddset(&child_signal, SIGCHLD);
    check(sigprocmask(SIG_BLOCK, &child_signal, &old_mask) == 0);

    // While nobody runs, nobody can fork out of the way.
    signal_everybody(SIGSTOP, "SIGSTOP");
    int r = signal_all(signal, signalled.get());
    if (send_sighup)
        hang_up_terminals(signalled.get());
    signal_everybody(SIGCONT, "SIGCONT");
    if (r > 0 && wait_for_exit)
        r = wait_for_exits(signalled.get(), child_signal, timeout);
    if (send_sighup)
        end_background_work();

    check(sigprocmask(SIG_SETMASK, &old_mask, nullptr) == 0);
    return r;
}
