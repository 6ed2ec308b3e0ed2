// The service manager starts this program for every command of a unit. It reads from a file in memory what
// the command needs, turns itself into such a process, and becomes the command.
#include "basic/cgroup/layout.h"
#include "basic/files/executable-search.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-context.h"
#include "basic/log/log-settings.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/signal-names.h"
#include "basic/terminal/terminal-prompts.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/execution/command-hand-off.h"
#include "core/execution/execution-queries.h"
#include "core/execution/invocation-stream.h"
#include "core/execution/output-writer.h"
#include "core/execution/unit-credentials.h"
#include "core/manager/run-time-settings.h"
#include "libcorvane/cv-daemon/socket-activation.h"
#include "programs/executor/command-environment.h"
#include "programs/executor/command-identity.h"
#include "programs/executor/command-namespaces.h"
#include "programs/executor/command-privileges.h"
#include "programs/executor/late-libraries.h"
#include "programs/executor/login-session.h"
#include "programs/executor/passed-descriptors.h"
#include "programs/executor/process-attributes.h"
#include "programs/executor/standard-streams.h"
#include "programs/executor/unit-directories.h"
#include "shared/collections/descriptor-set.h"
#include "shared/config/open-file-entries.h"
#include "shared/labels/labelled-files.h"
#include "shared/machine/control-group-making.h"

#include <fcntl.h>
#include <getopt.h>
#include <initializer_list>
#include <poll.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/stat.h>

// ---- Why a command couldn't start ----

// Without a log service the reason goes into the kernel's log. Whoever reads the manager's messages on its
// standard error looks for it there.
int manager_error_fd = -EBADF;
static const char *unit_name = "corvane-executor";

void give_up(const char *status, int error, const char *reason, ...) {
    char text[2048];
    va_list arguments;
    va_start(arguments, reason);
    errno = -error;
    (void) vsnprintf(text, sizeof text, reason, arguments);
    va_end(arguments);
    log_error_errno(error, "%s", text);
    if (log_get_target() == LOG_TARGET_KMSG && !log_on_console())
        (void) dprintf(manager_error_fd, "%s: %s\n", unit_name, text);
    _exit(exit_status_from_string(status));
}

// ---- What the manager hands over ----

static int read_arguments(int argc, char *argv[], int *ret_state_fd) {
    static constexpr option options[] = {{"deserialize", required_argument, nullptr, 'd'},
                                         {"log-level", required_argument, nullptr, 'l'},
                                         {"log-target", required_argument, nullptr, 't'},
                                         {}};
    int state = -EINVAL;
    for (int c; (c = getopt_long(argc, argv, "", options, nullptr)) >= 0;)
        switch (c) {
        case 'd':
            state = TRY(parse_fd(optarg));
            break;
        case 'l':
            TRY(log_set_max_level_from_string(optarg));
            break;
        case 't':
            TRY(log_set_target_from_string(optarg));
            break;
        default:
            return -EINVAL;
        }
    *ret_state_fd = TRY(state);
    return 0;
}

static int read_invocation(int state_fd, StartedCommand &c) {
    OwnedFDSet passed;
    TRY(fdset_new_fill(-1, Out(passed)));
    TRY(fdset_remove(passed.get(), state_fd));
    TRY(fdset_cloexec(passed.get(), true));
    const OwnedStream state(TRY_NEW(fdopen(state_fd, "re")));
    exec_context_init(&c.context);
    cgroup_context_init(&c.groups);
    return exec_deserialize_invocation(state.get(), passed.get(), &c.context, &c.line, &c.params, &c.runtime,
                                       &c.groups);
}

// The log stays open until the command runs: the unit may have no way to it, and its standard error isn't
// ours to write to. It must not get a number that the command's own descriptors will have.
static void open_log_out_of_the_way(const StartedCommand &c) {
    // A login prompt may have hung up the machine's console. A user's terminal may be somebody else's by now.
    // A serial line may have lost its carrier, for which nobody waits.
    if (c.params.runtime_scope == RUNTIME_SCOPE_SYSTEM && !isatty(STDERR_FILENO) && errno == EIO) {
        const OwnedFd terminal(open("/proc/self/fd/2", O_WRONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
        if (terminal)
            (void) dup2(terminal.get(), STDERR_FILENO);
    }
    size_t n = c.params.n_socket_fds + c.params.n_storage_fds;
    for (const OpenFile *file = c.params.open_files; file; file = file->links.next)
        n++;
    const OwnedFDSet fillers = NEED_MEMORY(OwnedFDSet(fdset_new()));
    for (int fd = 0; fd >= 0 && fd < CV_LISTEN_FDS_START + static_cast<int>(n);)
        fd = fdset_put_dup(fillers.get(), STDIN_FILENO);
    log_set_open_when_needed(false);
    (void) log_open();
    (void) log_dup_console();
    unit_name = c.params.unit_id;
    manager_error_fd = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
}

// ---- Before the command may run ----

// A command that writes to the console can wait until the others are done with it, though not for long.
static void wait_until_others_started(const StartedCommand &c) {
    if (!c.params.idle_pipe)
        return;
    const auto [done, others_done, reader, impatience] =
        reinterpret_cast<const int(&)[4]>(*c.params.idle_pipe);
    (void) close(others_done);
    (void) close(reader);
    pollfd jobs = {done, POLLIN, 0};
    sigset_t none; // of the signals is blocked: whoever waits can be stopped
    sigemptyset(&none);
    constexpr timespec patience = {5, 0}, last_words = {1, 0};
    if (ppoll(&jobs, 1, &patience, &none) == 0 && write(impatience, "x", 1) == 1)
        (void) ppoll(&jobs, 1, &last_words, &none); // the manager stops writing to the console
    (void) close(done);
    (void) close(impatience);
}

static void ask_for_permission(StartedCommand &c) {
    const auto is_disabled = [] { return access("/run/corvane/confirm_spawn_disabled", F_OK) == 0; };
    if (!c.params.shall_confirm_spawn || !c.params.confirm_spawn || is_disabled())
        return;
    const char *const console = c.params.confirm_spawn;
    if (!freopen(console, "re", stdin) || !freopen(console, "we", stdout)) {
        log_warning_errno(errno, "Couldn't ask on %s whether to run the command, running it: %m", console);
        return;
    }
    // One after the other, or the answer to one question would reach another.
    (void) flock(fileno(stdin), LOCK_EX);
    const OnExit next([] { (void) flock(fileno(stdin), LOCK_UN); });
    if (is_disabled())
        return;
    const OwnedString line(strv_join_full(c.line.argv, " ", nullptr, false));
    char answer = 'y';
    (void) ask_char(&answer, "yfsc", "%s: Execute %s? [y: yes, f: fail, s: skip, c: yes, and ask no more] ",
                    c.params.unit_id, or_none(line.get()));
    if (answer == 'f')
        NEED("CONFIRM", -ECANCELED, "The command was refused at the console: %m");
    if (answer == 's')
        _exit(EXIT_SUCCESS);
    if (answer == 'c')
        (void) manager_disable_confirm_spawn();
}

static OwnedString control_group(const StartedCommand &c) {
    OwnedString group;
    NEED("CGROUP", exec_params_get_cgroup_path(&c.params, &c.groups, Out(group)),
         "Failed to acquire cgroup path: %m");
    return group;
}

// The manager starts nothing in the group: it may be frozen or out of memory, which would hit whatever still
// has the manager's memory and descriptors.
static void enter_control_group(const StartedCommand &c) {
    if (!c.params.cgroup_path)
        return;
    const OwnedString group = control_group(c);
    NEED("CGROUP", cg_attach_everywhere(c.params.cgroup_supported, group.get(), 0, nullptr, nullptr),
         "Failed to attach to cgroup %s: %m", group.get());
}

// A terminal may be somebody else's for long, and a FIFO without a partner.
static void open_streams_and_enter_group(StartedCommand &c) {
    connect_standard_streams(c);
    give_terminal_to_user(c);
    open_passed_files(c);
    enter_control_group(c);
    connect_log(c);
}

// What the user made below is left alone: it may belong to users that only a container knows.
static void give_control_group_to_user(const StartedCommand &c) {
    if (!c.params.cgroup_path || !(c.params.flags & EXEC_CGROUP_DELEGATE) || !uid_is_valid(c.uid))
        return;
    const OwnedString own = control_group(c);
    for (const char *group : {c.params.cgroup_path, own.get()})
        NEED("CGROUP", cg_set_access(MANAGER_HIERARCHY, group, c.uid, c.gid),
             "Failed to adjust control group access: %m");
}

// ---- The last steps ----

static OwnedString find_program(const StartedCommand &c) {
    OwnedString program;
    NEED("EXEC",
         find_executable_full(c.line.path, nullptr, c.context.exec_search_path, false, Out(program), nullptr),
         "Unable to locate executable '%s': %m", c.line.path);
    return program;
}

static OwnedStrings expand_arguments(const StartedCommand &c) {
    if (c.line.flags & EXEC_COMMAND_NO_ENV_EXPAND)
        return NEED_MEMORY(strv_copy(c.line.argv));
    OwnedStrings arguments, unset, bad;
    NEED("MEMORY", replace_env_argv(c.line.argv, c.environment, Out(arguments), InOut(unset), InOut(bad)),
         "Failed to replace environment variables: %m");
    for (const char *name : each_string(unset))
        log_warning("Referenced but unset environment variable evaluates to an empty string: %s", name);
    for (const char *name : each_string(bad))
        log_warning("Invalid environment variable name evaluates to an empty string: %s", name);
    return arguments;
}

// The manager learns that the program runs when this descriptor closes after the first byte.
static void tell_that_program_starts(const StartedCommand &c, char state) {
    if (c.params.exec_fd >= 0)
        NEED("EXEC", checked(write(c.params.exec_fd, &state, 1)),
             "Failed to tell the manager about the start: %m");
}

// ---- All of it, in the order of the rights that are left ----

// Whoever waits for others can be stopped.
static void wait_in(void (*step)(StartedCommand &), StartedCommand &c) {
    sigset_t none, before;
    sigemptyset(&none);
    (void) sigprocmask(SIG_SETMASK, &none, &before);
    step(c);
    (void) sigprocmask(SIG_SETMASK, &before, nullptr);
}

// With root's rights on the host, whatever belongs to the unit is made, opened and given to its user: first
// its directories, where the streams may lead, then the streams, which the group's rules for devices could
// forbid.
static void prepare(StartedCommand &c) {
    (void) reset_all_signal_handlers();
    if (c.context.ignore_sigpipe)
        NEED("SIGNAL_MASK", ignore_signals(SIGPIPE), "Failed to ignore SIGPIPE: %m");
    wait_until_others_started(c);
    if (!c.context.same_pgrp)
        NEED("SETSID", checked(setsid()), "Failed to create a new process session: %m");
    wait_in(ask_for_permission, c);

    find_identity(c);
    tell_identity_to_manager(c);
    make_unit_directories(c);
    wait_in(open_streams_and_enter_group, c);
    give_control_group_to_user(c);

    set_process_attributes(c);
    record_login(c);
    if (c.params.flags & EXEC_WRITE_CREDENTIALS)
        NEED("CREDENTIALS", exec_setup_credentials(&c.context, &c.params, c.params.unit_id, c.uid, c.gid),
             "Failed to set up credentials: %m");
    build_environment(c);
    open_session_keyring(c);
    umask(c.context.umask); // nothing is made for others any more, and a login may have its own
    if (c.changes_user())
        open_login_session(c);
    open_libraries_for_rights(c);
}

// From here on a path may lead to files that somebody else put together.
static void enter_namespaces(StartedCommand &c) {
    if (c.is_sandboxed()) {
        restrict_file_systems(c);
        make_user_namespace(c);
        enter_shared_namespaces(c);
    }
    set_up_file_system(c);
    open_no_more_libraries();
}

// At the end this process may open and enter what the command may, and nothing else.
static void give_up_rights(const StartedCommand &c, const char *program) {
    allow_resource_limits(c);
    if (c.changes_user())
        join_groups(c);
    if (c.is_sandboxed()) {
        enter_user_namespace(c);
        set_security_labels(c, program);
        become_user(c);
    }
    enter_working_directory(c);
}

// The command's limits and filters hold for this process, too, which does nothing more than it must.
[[noreturn]] static void run(const StartedCommand &c, const char *program, char **arguments) {
    set_resource_limits(c);
    (void) reset_signal_mask();
    if (c.is_sandboxed())
        filter_system_calls(c);
    tell_that_program_starts(c, 1);
    (void) execve(program, arguments, c.environment);
    const int error = errno;
    tell_that_program_starts(c, 0);
    NEED("EXEC", -error, "Failed to execute %s: %m", program);
    _exit(EXIT_FAILURE);
}

[[noreturn]] static void become_command(StartedCommand &c) {
    prepare(c);
    enter_namespaces(c);
    const OwnedString program = find_program(c);
    const OwnedStrings arguments = expand_arguments(c);
    number_passed_descriptors(c);
    give_up_rights(c, program.get());
    run(c, program.get(), arguments.get());
}

int main(int argc, char *argv[]) {
    if (streq(argv[0], OUTPUT_WRITER))
        write_output();
    log_set_open_when_needed(true); // until it is known which descriptors are the command's
    int state_fd;
    NEED("EXCEPTION", read_arguments(argc, argv, &state_fd), "Not started by the service manager: %m");
    StartedCommand c;
    NEED("FDS", read_invocation(state_fd, c), "Failed to read what the command needs: %m");
    open_log_out_of_the_way(c);
    const OwnedString name = strjoin("(", last_path_component(c.line.path), ")");
    (void) prctl(PR_SET_NAME, name.get()); // until the command has its own

    const bool is_system = c.params.runtime_scope == RUNTIME_SCOPE_SYSTEM;
    const LogFields unit(log_context_new(is_system ? "UNIT=" : "USER_UNIT=", c.params.unit_id)),
        invocation(log_context_new(is_system ? "INVOCATION_ID=" : "USER_INVOCATION_ID=",
                                   c.params.invocation_id_string));
    const LogPrefix prefix(c.params.unit_id);
    (void) mac_init_lazy(); // whatever is made for the command gets the label of its path
    become_command(c);
}
