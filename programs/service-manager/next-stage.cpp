#include "programs/service-manager/next-stage.h"

#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/signal-names.h"
#include "basic/system/resource-limits.h"
#include "basic/system/virtualization.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "core/manager/manager-state-lines.h"
#include "core/manager/run-time-settings.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/machine/final-kill.h"
#include "shared/machine/hardware-watchdog.h"
#include "shared/mounts/mounting.h"
#include "shared/mounts/root-switching.h"
#include "shared/power/reboot-parameter.h"
#include "shared/process/background-tasks.h"
#include "shared/state/state-lines.h"

#include <linux/reboot.h>
#include <sys/mount.h>
#include <sys/reboot.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static constexpr char NEXT_ROOT[] = "/run/nextroot";
static constexpr char INSTALLED_EXECUTOR[] = "/usr/lib/corvane/corvane-executor";
static constexpr usec_t PATIENCE = 10 * USEC_PER_SEC;

// ---- When nothing goes on ----

// Some containers bear no mark, but none has the first PID namespace.
bool owns_machine() {
    constexpr ino_t FIRST_PID_NAMESPACE = 0xEFFFFFFC;
    struct stat status; // none where the kernel knows no others
    return getpid() == 1 && detect_container() <= 0 &&
           (stat("/proc/self/ns/pid", &status) < 0 || status.st_ino == FIRST_PID_NAMESPACE);
}

static constexpr int NOT_EXECUTABLE = 127;

// Whoever leaves the shell starts the machine again.
static void offer_shell() {
    pid_t shell;
    const int r = safe_fork("(shell)", FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_LOG, &shell);
    if (r < 0)
        return;
    if (r == 0) {
        (void) setsid();
        if (make_console_stdio() < 0 || !isatty(STDIN_FILENO))
            _exit(NOT_EXECUTABLE);            // a shell that nobody can use would end at once
        if (access("/etc/shadow", F_OK) >= 0) // who has passwords is asked for one
            execl("/usr/sbin/sulogin", "sulogin", nullptr);
        else
            execl("/bin/sh", "sh", nullptr);
        _exit(NOT_EXECUTABLE);
    }
    if (wait_for_terminate_and_check("(shell)", shell, WAIT_LOG_ABNORMAL) == NOT_EXECUTABLE)
        return;
    sync();
    (void) reboot(RB_AUTOBOOT);
}

void give_up() {
    if (!owns_machine())
        _exit(EXIT_FAILURE);
    offer_shell();
    log_emergency("Freezing execution.");
    freeze();
}

// From here on there is no way back.
static int must(const char *what, int result) {
    if (result >= 0)
        return result;
    log_emergency_errno(result, "%s: %m", what);
    give_up();
}

// ---- The next manager ----

namespace {

struct KeptState {
    OwnedStream lines;
    OwnedFDSet fds;
};

} // namespace

static int has_program(const char *root, const char *path) {
    return chase_and_access(path, root, CHASE_PREFIX_ROOT, X_OK, nullptr);
}

// Not while it is being upgraded, or when somebody only made a folder for another system.
static int has_manager(const char *root, const char *path) {
    TRY(has_program(root, path));
    return has_program(root, INSTALLED_EXECUTOR);
}

static int write_state(Manager *m, KeptState &state) {
    TRY(manager_open_serialization(m, Out(state.lines)));
    state.fds = OwnedFDSet(TRY_NEW(fdset_new()));
    TRY(manager_serialize(m, state.lines.get(), state.fds.get(), m->switching_root));
    TRY(fflush_and_check(state.lines.get()));
    return fseeko(state.lines.get(), 0, SEEK_SET) < 0 ? -errno : 0;
}

// For the next program or root, when that is there. Otherwise the manager can go on as it was.
static int keep_state(Manager *m, bool switching_root, int is_there, KeptState &state) {
    TRY(is_there);
    manager_set_switching_root(m, switching_root);
    const int r = write_state(m, state);
    if (r < 0)
        manager_set_switching_root(m, false);
    else
        watchdog_close(true); // nobody pings it until the next manager starts it again, if that wants one
    return r;
}

static void go_on_as_before(Manager *m, int r, const char *root, const char *next) {
    log_error_errno(r, "Failed to hand all units over to %s%s, going on as before: %m", or_empty(root), next);
    m->objective = MANAGER_OK;
}

static bool is_about_state(const char *argument) {
    return startswith(argument, "--deserialize=") || startswith(argument, "--usual-files=") ||
           streq(argument, "--switched-root");
}

// Signals that come meanwhile wait for the next manager. Other programs find none of them blocked.
static void leave_signals_to(bool is_manager) {
    (void) reset_all_signal_handlers();
    sigset_t signals;
    sigfillset(&signals);
    (void) sigprocmask(is_manager ? SIG_BLOCK : SIG_UNBLOCK, &signals, nullptr);
}

static int execute(const char *path, const Program &old, const KeptState *state, bool switched_root) {
    // Behind a "--" an option is none, so these come before the others.
    OwnedStrings arguments;
    TRY(strv_extend(InOut(arguments), old.arguments[0]));
    if (switched_root)
        TRY(strv_extend(InOut(arguments), "--switched-root"));
    if (state) {
        TRY(strv_extendf(InOut(arguments), "--deserialize=%i", fileno(state->lines.get())));
        OwnedString usual_files;
        TRY(rlimit_format(&old.usual_files, Out(usual_files)));
        TRY(strv_extendf(InOut(arguments), "--usual-files=%s", usual_files.get()));
        TRY(fd_cloexec(fileno(state->lines.get()), false));
        TRY(fdset_cloexec(state->fds.get(), false));
    }
    for (const char *argument : each_string(old.arguments + 1))
        if (!is_about_state(argument))
            TRY(strv_extend(InOut(arguments), argument));
    leave_signals_to(state);
    (void) execv(path, arguments.get());
    return -errno;
}

void hand_over_to_new_manager(OwnedManager &m, const Program &program) {
    log_info("Reexecuting.");
    KeptState state;
    int r = keep_state(m.get(), false, has_manager(nullptr, program.path), state);
    if (r < 0)
        return go_on_as_before(m.get(), r, nullptr, program.path);
    m.reset();
    r = execute(program.path, program, &state, false);
    log_error_errno(r, "Failed to execute the new manager, going on with the old one: %m");
    must("Failed to execute the old manager", execute("/proc/self/exe", program, &state, false));
}

int take_over_state(int fd, FILE **ret_state, FDSet **ret_fds) {
    OwnedFDSet fds;
    TRY(fdset_new_fill(0, Out(fds))); // what this process has opened itself isn't the former manager's
    TRY(fdset_remove(fds.get(), fd));
    TRY(fd_cloexec(fd, true));
    TRY(fdset_cloexec(fds.get(), true));
    *ret_state = TRY_NEW(fdopen(fd, "r"));
    *ret_fds = fds.release();
    return 0;
}

// ---- Another root ----

static void end_all_processes() {
    (void) broadcast_signal(SIGTERM, true, true, PATIENCE);
    (void) broadcast_signal(SIGKILL, true, false, PATIENCE);
}

void go_on_in_next_root(OwnedManager &m, const Program &program) {
    const OwnedString chosen(m->switch_root_dir), init(m->switch_root_init);
    m->switch_root_dir = m->switch_root_init = nullptr;
    const bool is_reboot = m->objective == MANAGER_SOFT_REBOOT;
    const char *const root = !is_empty(chosen.get())                                       ? chosen.get()
                             : is_reboot && has_program(NEXT_ROOT, INSTALLED_MANAGER) >= 0 ? NEXT_ROOT
                                                                                           : nullptr;
    const char *next = !is_empty(init.get()) ? init.get() : root ? INSTALLED_MANAGER : program.path;
    KeptState state;
    const int kept = keep_state(
        m.get(), true, is_empty(init.get()) ? has_manager(root, next) : has_program(root, next), state);
    if (kept < 0 && is_reboot)
        return go_on_as_before(m.get(), kept, root, next);
    must("Failed to find the next system's manager", kept); // an initrd has nothing else left to do
    m.reset();
    end_all_processes(); // but for those of units that are to survive
    const int switched =
        root ? switch_root(root, nullptr, is_reboot ? SWITCH_ROOT_RUN_RECURSIVE : SWITCH_ROOT_CLEAN_OLD_ROOT)
             : 0;
    if (switched < 0 && is_reboot) {
        log_error_errno(switched, "Failed to switch to the new root, starting again in the old one: %m");
        next = program.path;
    } else
        must("Failed to switch to the new root", switched);
    if (!is_empty(init.get())) // a program of the new system's choice, which needn't know our state
        must("Failed to execute the new system's first program", execute(next, program, nullptr, false));
    must("Failed to execute the next manager", execute(next, program, &state, true));
}

// ---- The end ----

static void put_file_systems_away() {
    static constexpr const char *needed[] = {"/proc", "/sys", "/dev", "/run/corvane", nullptr};
    sync();
    (void) umount_recursive_full("/", 0, const_cast<char *const *>(needed));
    // We need these ourselves. Where one is no file system of its own, the call is invalid.
    for (const char *place : {"/etc", "/usr", "/"})
        if (mount(nullptr, place, nullptr, MS_REMOUNT | MS_RDONLY, nullptr) < 0 && errno != EINVAL)
            log_warning_errno(errno, "Failed to make the file system at %s read-only, going on: %m", place);
    sync();
}

static void save_files(bool put_away) {
    pid_t helper;
    const int r = safe_fork("(save)", FORK_LOG, &helper);
    if (r <= 0)
        put_away ? put_file_systems_away() : sync();
    if (r == 0)
        _exit(EXIT_SUCCESS);
    if (r > 0)
        wait_until_saved(helper);
}

// Who ends the machine if we hang. One that is to stay off must not be started again.
static usec_t watchdog_of(Manager *m) {
    return m->objective == MANAGER_REBOOT  ? manager_get_watchdog(m, WATCHDOG_REBOOT)
           : m->objective == MANAGER_KEXEC ? manager_get_watchdog(m, WATCHDOG_KEXEC)
                                           : 0;
}

void end_machine(OwnedManager m) {
    const ManagerObjective objective = m->objective;
    const bool owner = owns_machine();
    if (owner)
        (void) watchdog_setup(watchdog_of(m.get())); // nobody pings it any more
    m.reset();
    end_all_processes();
    save_files(owner);
    switch (objective) {
    case MANAGER_HALT:
        (void) reboot(RB_HALT_SYSTEM);
        break;
    case MANAGER_POWEROFF:
        (void) reboot(RB_POWER_OFF);
        break;
    case MANAGER_KEXEC:
        (void) reboot(static_cast<int>(LINUX_REBOOT_CMD_KEXEC));
        log_warning_errno(errno, "Failed to start the loaded kernel, rebooting: %m");
        [[fallthrough]];
    default:
        (void) reboot_with_parameter(owner ? REBOOT_LOUD | REBOOT_PLAIN_FALLBACK : REBOOT_PLAIN_FALLBACK);
    }
    if (!owner && errno == EPERM)
        _exit(EXIT_SUCCESS); // whoever started the container sees to the rest
    must("The machine didn't end", -errno);
    _exit(EXIT_FAILURE);
}
