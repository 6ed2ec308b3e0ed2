#include "programs/executor/standard-streams.h"

#include "basic/files/file-opening.h"
#include "basic/files/memory-files.h"
#include "basic/files/ownership.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/process/child-process.h"
#include "basic/process/signal-names.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-queries.h"
#include "core/execution/output-writer.h"

#include <initializer_list>
#include <stdio.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

static constexpr mode_t TTY_MODE = 0620;

static bool is_terminal(ExecInput input) {
    return IN_SET(input, EXEC_INPUT_TTY, EXEC_INPUT_TTY_FORCE, EXEC_INPUT_TTY_FAIL);
}

// Only some command lines of a unit may take the terminal's input.
static ExecInput input_of(const StartedCommand &c) {
    const ExecInput input = c.context.std_input;
    return is_terminal(input) && !(c.params.flags & EXEC_APPLY_TTY_STDIN) ? EXEC_INPUT_NULL : input;
}

// ---- Sources and targets ----

static int passed_socket(const StartedCommand &c) {
    return c.params.n_socket_fds == 1 ? fcntl(c.params.fds[0], F_DUPFD_CLOEXEC, 3) : -EINVAL;
}

static int passed_by_name(const StartedCommand &c, int stream) {
    const char *const name = exec_context_fdname(&c.context, stream);
    for (size_t i = 0; i < c.params.n_socket_fds + c.params.n_storage_fds; i++)
        if (name && c.params.fd_names && c.params.fd_names[i] && streq(name, c.params.fd_names[i]))
            return fcntl(c.params.fds[i], F_DUPFD_CLOEXEC, 3);
    return -ENOENT;
}

static int open_terminal_input(const StartedCommand &c, ExecInput input) {
    const char *const path = exec_context_tty_path(&c.context);
    const int fd = TRY(acquire_terminal(path,
                                        input == EXEC_INPUT_TTY_FAIL    ? ACQUIRE_TERMINAL_TRY
                                        : input == EXEC_INPUT_TTY_FORCE ? ACQUIRE_TERMINAL_FORCE
                                                                        : ACQUIRE_TERMINAL_WAIT,
                                        USEC_INFINITY));
    (void) exec_context_apply_tty_size(&c.context, fd, path);
    return fd;
}

static int open_data(const ExecContext &x) {
    OwnedFd data(TRY(memfd_new_and_seal("stdin", x.stdin_data, x.stdin_data_size)));
    return lseek(data.get(), 0, SEEK_SET) < 0 ? -errno : data.release();
}

// The unit's output may go to its input file, too. Nobody else may write to that: it is opened by root.
static int open_input_file(const ExecContext &x) {
    const auto is_input = [&](ExecOutput output, int stream) {
        return output == EXEC_OUTPUT_FILE && path_equal(x.stdio_file[0], x.stdio_file[stream]);
    };
    const bool is_written =
        x.std_output == EXEC_OUTPUT_INHERIT || is_input(x.std_output, 1) || is_input(x.std_error, 2);
    return open_among_others(x.stdio_file[0], (is_written ? O_RDWR : O_RDONLY) | O_NOCTTY | O_CLOEXEC, 0);
}

static int open_output_file(const ExecContext &x, ExecOutput output, int stream) {
    const int how = output == EXEC_OUTPUT_FILE_APPEND     ? O_APPEND
                    : output == EXEC_OUTPUT_FILE_TRUNCATE ? O_TRUNC
                                                          : 0;
    return open_among_others(x.stdio_file[stream], O_WRONLY | O_CREAT | O_NOCTTY | O_CLOEXEC | how,
                             0666 & ~x.umask);
}

static const char *identifier(const StartedCommand &c) {
    return c.context.syslog_identifier ?: last_path_component(c.line.path);
}

// The log service reads a few lines about the sender before the text.
static int connect_journal(const StartedCommand &c) {
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd)
        return -errno;
    const OwnedString path = TRY_NEW(strjoin("/run/corvane/journal", c.context.log_namespace ? "." : "",
                                             c.context.log_namespace, "/stdout"));
    sockaddr_un address;
    const int length = TRY(sockaddr_un_set_path(&address, path.get()));
    if (connect(fd.get(), reinterpret_cast<const sockaddr *>(&address), static_cast<socklen_t>(length)) < 0 ||
        shutdown(fd.get(), SHUT_RD) < 0)
        return -errno;
    // This process may not be in the unit's group yet, by which the service would know it.
    const char *const unit = c.params.flags & EXEC_PASS_LOG_UNIT ? c.params.unit_id : "";
    TRY(dprintf(fd.get(), "%s\n%s\n%i\n%i\n0\n0\n0\n", identifier(c), unit, c.context.syslog_priority,
                c.context.syslog_level_prefix) < 0
            ? -errno
            : 0);
    return fd.release();
}

static int open_nothing(int mode) { return checked(open("/dev/null", mode | O_NOCTTY | O_CLOEXEC)); }

// Daemons that log to a file are often told to use /dev/stdout. Only its owner may open a pipe anew.
static int give_to_user(const StartedCommand &c, int pipe) {
    if (pipe >= 0 && uid_is_valid(c.uid))
        (void) !fchown(pipe, c.uid, GID_INVALID);
    return pipe;
}

// Early at boot, and in small systems, the log service isn't there. Users' services then write where their
// manager does.
enum class Log { Service, Kernel };
static int open_log(const StartedCommand &c, Log log) {
    int fd = log == Log::Kernel ? -ENOENT : connect_journal(c);
    if (IN_SET(fd, -ENOENT, -ECONNREFUSED))
        fd = give_to_user(
            c, open_output_writer(identifier(c), c.context.syslog_priority, c.context.syslog_level_prefix));
    if (fd < 0 && c.params.runtime_scope != RUNTIME_SCOPE_SYSTEM)
        fd = checked(fcntl(manager_error_fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (fd >= 0)
        return fd;
    log_warning_errno(fd, "There is no log for the output of the command, dropping it: %m");
    return open_nothing(O_WRONLY);
}

// No log copies what it gets to the console: a process that ends with the last writer gives it to both.
static int open_with_console(const StartedCommand &c, int log_fd) {
    OwnedFd log(TRY(log_fd));
    const OwnedFd console(open_terminal(exec_context_tty_path(&c.context), O_WRONLY | O_NOCTTY | O_CLOEXEC));
    if (!WISH(LOG_DEBUG, "STDOUT", console.get(), "copy of its output on a console"))
        return log.release();
    OwnedFdPair stream;
    TRY(checked(pipe2(stream.fds, O_CLOEXEC)));
    const int needed[] = {log.get(), console.get(), stream[0]};
    if (TRY(safe_fork_full("(cv-console)", nullptr, needed, ELEMENTSOF(needed),
                           FORK_CLOSE_ALL_FDS | FORK_DETACH, nullptr)) > 0)
        return give_to_user(c, stream.release(1));
    (void) ignore_signals(SIGTERM, SIGINT, SIGHUP, SIGPIPE); // they are for the command
    char text[4096];
    for (ssize_t n; (n = read(stream[0], text, sizeof text)) > 0;)
        for (const int target : {log.get(), console.get()})
            (void) loop_write(target, text, static_cast<size_t>(n));
    _exit(EXIT_SUCCESS);
}

// Whoever asks for a command may bring its streams along.
static int given_stream(const StartedCommand &c, int stream) {
    const int given[] = {c.params.stdin_fd, c.params.stdout_fd, c.params.stderr_fd};
    return c.context.stdio_as_fds ? given[stream] : -1;
}

static int open_input(const StartedCommand &c) {
    if (const int given = given_stream(c, STDIN_FILENO); given >= 0)
        return checked(fcntl(given, F_DUPFD_CLOEXEC, 3));
    switch (const ExecInput input = input_of(c)) {
    case EXEC_INPUT_TTY:
    case EXEC_INPUT_TTY_FORCE:
    case EXEC_INPUT_TTY_FAIL:
        return open_terminal_input(c, input);
    case EXEC_INPUT_SOCKET:
        return passed_socket(c);
    case EXEC_INPUT_NAMED_FD:
        return passed_by_name(c, STDIN_FILENO);
    case EXEC_INPUT_DATA:
        return open_data(c.context);
    case EXEC_INPUT_FILE:
        return open_input_file(c.context);
    default:
        return open_nothing(O_RDONLY);
    }
}

// Output goes where the stream before goes; but nobody can write to an input that holds only data.
static int inherit(const StartedCommand &c, int stream) {
    const bool is_writable =
        stream == STDERR_FILENO || !IN_SET(input_of(c), EXEC_INPUT_NULL, EXEC_INPUT_DATA);
    return is_writable ? checked(fcntl(stream - 1, F_DUPFD_CLOEXEC, 3)) : open_nothing(O_WRONLY);
}

static ExecOutput output_of(const StartedCommand &c, int stream) {
    return stream == STDOUT_FILENO ? c.context.std_output : c.context.std_error;
}

static int open_output(const StartedCommand &c, int stream) {
    if (const int given = given_stream(c, stream); given >= 0)
        return checked(fcntl(given, F_DUPFD_CLOEXEC, 3));
    switch (const ExecOutput output = output_of(c, stream)) {
    case EXEC_OUTPUT_INHERIT:
        return inherit(c, stream);
    case EXEC_OUTPUT_TTY:
        return is_terminal(input_of(c))
                   ? checked(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3))
                   : open_terminal(exec_context_tty_path(&c.context), O_RDWR | O_NOCTTY | O_CLOEXEC);
    case EXEC_OUTPUT_KMSG:
        return open_log(c, Log::Kernel);
    case EXEC_OUTPUT_JOURNAL:
        return open_log(c, Log::Service);
    case EXEC_OUTPUT_KMSG_AND_CONSOLE:
        return open_with_console(c, open_log(c, Log::Kernel));
    case EXEC_OUTPUT_JOURNAL_AND_CONSOLE:
        return open_with_console(c, open_log(c, Log::Service));
    case EXEC_OUTPUT_SOCKET:
        return passed_socket(c);
    case EXEC_OUTPUT_NAMED_FD:
        return passed_by_name(c, stream);
    case EXEC_OUTPUT_FILE:
    case EXEC_OUTPUT_FILE_APPEND:
    case EXEC_OUTPUT_FILE_TRUNCATE:
        return open_output_file(c.context, output, stream);
    default:
        return open_nothing(O_WRONLY);
    }
}

// ---- In order ----

static int install(int fd, int stream) {
    TRY(fd);
    return move_fd(fd, stream, false);
}

static bool leads_to_log(const StartedCommand &c, int stream) {
    if (given_stream(c, stream) >= 0)
        return false;
    const ExecOutput output = output_of(c, stream);
    return output == EXEC_OUTPUT_JOURNAL ||
           (output == EXEC_OUTPUT_INHERIT && stream == STDERR_FILENO && leads_to_log(c, STDOUT_FILENO));
}

static void connect_outputs(const StartedCommand &c, bool to_log) {
    if (leads_to_log(c, STDOUT_FILENO) == to_log)
        NEED("STDOUT", install(open_output(c, STDOUT_FILENO), STDOUT_FILENO),
             "Failed to set up standard output (%s): %m", exec_output_to_string(c.context.std_output));
    if (leads_to_log(c, STDERR_FILENO) == to_log)
        NEED("STDERR", install(open_output(c, STDERR_FILENO), STDERR_FILENO),
             "Failed to set up standard error output (%s): %m", exec_output_to_string(c.context.std_error));
}

void connect_standard_streams(const StartedCommand &c) {
    exec_context_tty_reset(&c.context, &c.params);
    NEED("STDIN", install(open_input(c), STDIN_FILENO), "Failed to set up standard input (%s): %m",
         exec_input_to_string(c.context.std_input));
    connect_outputs(c, false);
}

void connect_log(const StartedCommand &c) { connect_outputs(c, true); }

void give_terminal_to_user(const StartedCommand &c) {
    if (is_terminal(input_of(c)) && uid_is_valid(c.uid))
        NEED("STDIN", fchmod_and_chown(STDIN_FILENO, TTY_MODE, c.uid, GID_INVALID),
             "Failed to change ownership of terminal: %m");
}

OwnedString journal_stream_id(const StartedCommand &c) {
    struct stat status;
    char text[48];
    const int stream =
        IN_SET(c.context.std_error, EXEC_OUTPUT_JOURNAL, EXEC_OUTPUT_INHERIT) ? STDERR_FILENO : STDOUT_FILENO;
    if (!IN_SET(EXEC_OUTPUT_JOURNAL, c.context.std_output, c.context.std_error) ||
        fstat(stream, &status) < 0 || !S_ISSOCK(status.st_mode))
        return {};
    snprintf(text, sizeof text, "%lu:%lu", status.st_dev, status.st_ino);
    return NEED_MEMORY(OwnedString(strdup(text)));
}
