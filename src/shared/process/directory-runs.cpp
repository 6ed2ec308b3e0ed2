#include "shared/process/directory-runs.h"

#include "basic/files/config-lists.h"
#include "basic/files/environment-files.h"
#include "basic/files/file-kinds.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "shared/state/state-lines.h"

#include <limits.h>
#include <stdlib.h>
#include <unistd.h>

static constexpr int EXIT_STATUS_SKIP_REMAINING = 77;

namespace {

// What all programs of one run have in common.
struct Run {
    const char *root;
    usec_t timeout;
    const GatherCallback *callbacks;
    void *const *userdata;
    char **argv, **envp;
    ExecDirFlags flags;
};

} // namespace

[[noreturn]] static void become_program(const Run *run, const char *path, int output_fd) {
    if (output_fd >= 0 && rearrange_stdio(STDIN_FILENO, output_fd, STDERR_FILENO) < 0)
        _exit(EXIT_FAILURE);
    if (FLAGS_SET(run->flags, EXEC_DIR_SET_EXEC_PID)) {
        const int r = setenv_corvane_exec_pid(false);
        if (r < 0)
            (void) log_warning_errno(r, "Failed to set $CORVANE_EXEC_PID, ignoring: %m");
    }
    char *alone[] = {const_cast<char *>(path), nullptr};
    char **argv = alone;
    if (!strv_is_empty(run->argv)) {
        argv = run->argv;
        argv[0] = alone[0];
    }
    execv(path, argv);
    (void) log_error_errno(errno, "Failed to execute %s: %m", path);
    _exit(EXIT_FAILURE);
}

// 1 when the program was started, 0 when its name is masked.
static int start_program(const Run *run, const char *path, int output_fd, pid_t *ret_pid) {
    if (null_or_empty_path_with_root(path, run->root) > 0) {
        log_debug("%s is empty (a mask).", path);
        return 0;
    }
    const int r = safe_fork("(direxec)", FORK_DEATHSIG_SIGTERM | FORK_LOG | FORK_RLIMIT_NOFILE_SAFE, ret_pid);
    if (r == 0)
        become_program(run, path, output_fd);
    return r;
}

static void log_start(const char *path, char **argv) {
    if (log_get_max_level() < LOG_DEBUG)
        return;
    OwnedString arguments(strv_is_empty(argv) ? nullptr : quote_command_line(argv + 1, SHELL_ESCAPE_EMPTY));
    log_debug("About to execute %s%s%s", path, argv ? " " : "",
              argv ? (arguments ? arguments.get() : "(null)") : "");
}

static int open_program_output(const char *path, OwnedFd *ret) {
    OwnedString name;
    int r = path_extract_filename(path, Out(name));
    if (r < 0)
        return log_error_errno(r, "Failed to extract filename from path '%s': %m", path);
    r = open_serialization_fd(name.get());
    if (r < 0)
        return log_error_errno(r, "Failed to open serialization file: %m");
    ret->reset(r);
    return 0;
}

static int process_program_output(const Run *run, const char *path, OwnedFd output) {
    if (lseek(output.get(), 0, SEEK_SET) < 0)
        return log_error_errno(errno, "Failed to seek on serialization fd: %m");
    const int r = run->callbacks[STDOUT_GENERATE](output.release(), run->userdata[STDOUT_GENERATE]);
    return r < 0 ? log_error_errno(r, "Failed to process output from %s: %m", path) : 0;
}

// Runs one program to its end. *ret_last: it asked for the end of the run.
static int run_program(const Run *run, const char *path, bool *ret_last) {
    OwnedFd output;
    if (run->callbacks)
        TRY(open_program_output(path, &output));
    log_start(path, run->argv);
    pid_t pid;
    if (start_program(run, path, output.get(), &pid) <= 0)
        return 0;
    const int status = TRY(wait_for_terminate_and_check(path, pid, WAIT_LOG_ABNORMAL));
    if (status == EXIT_STATUS_SKIP_REMAINING && FLAGS_SET(run->flags, EXEC_DIR_SKIP_REMAINING)) {
        log_info("%s succeeded with exit status %i, not executing remaining executables.", path, status);
        *ret_last = true;
    } else if (status > 0 && FLAGS_SET(run->flags, EXEC_DIR_IGNORE_ERRORS))
        log_warning("%s failed with exit status %i, ignoring.", path, status);
    else if (status > 0) {
        log_error("%s failed with exit status %i.", path, status);
        return status;
    }
    return run->callbacks ? process_program_output(run, path, static_cast<OwnedFd &&>(output)) : 0;
}

static int run_in_turn(const Run *run, char **paths) {
    bool last = false;
    for (const char *path : each_string(paths)) {
        const int r = run_program(run, path, &last);
        if (r != 0)
            return r;
        if (last)
            break;
    }
    return 0;
}

static int run_at_once(const Run *run, char **paths) {
    OwnedBlock<pid_t> pids(allocate_zeroed<pid_t>(strv_length(paths)));
    if (!pids)
        return log_oom();
    for (size_t i = 0; paths[i]; i++) {
        log_start(paths[i], run->argv);
        if (start_program(run, paths[i], -EBADF, &pids[i]) <= 0)
            pids[i] = 0;
    }
    for (size_t i = 0; paths[i]; i++) {
        if (pids[i] == 0)
            continue;
        const int r = wait_for_terminate_and_check(paths[i], pids[i], WAIT_LOG);
        if (r < 0 || (r > 0 && !FLAGS_SET(run->flags, EXEC_DIR_IGNORE_ERRORS)))
            return r;
    }
    return 0;
}

// The process that runs all programs has the time limit: SIGALRM ends it, and its children end with it.
static void arm_time_limit(usec_t timeout) {
    if (timeout == USEC_INFINITY)
        return;
    const usec_t seconds = timeout / USEC_PER_SEC + (timeout % USEC_PER_SEC > 0);
    alarm(seconds > UINT_MAX ? UINT_MAX : static_cast<unsigned>(seconds));
}

static int run_all(const Run *run, const char *const *paths, OwnedFd output) {
    arm_time_limit(run->timeout);
    for (char *assignment : each_string(run->envp))
        if (putenv(assignment) != 0)
            return log_error_errno(errno, "Failed to set environment variable: %m");

    OwnedStrings targets;
    for (const char *path : each_string(paths))
        if (strv_take(InOut(targets), path_join(run->root, path)) < 0)
            return log_oom();

    const bool parallel = FLAGS_SET(run->flags, EXEC_DIR_PARALLEL) && !run->callbacks;
    int r = parallel ? run_at_once(run, targets.get()) : run_in_turn(run, targets.get());
    if (r != 0 || !run->callbacks)
        return r;
    r = run->callbacks[STDOUT_COLLECT](output.release(), run->userdata[STDOUT_COLLECT]);
    return r < 0 ? log_error_errno(r, "Callback two failed: %m") : 0;
}

int execute_strv(const char *name, const char *const *paths, const char *root, usec_t timeout,
                 const GatherCallback *callbacks, void *const *userdata, char **argv, char **envp,
                 ExecDirFlags flags) {
    check(!FLAGS_SET(flags, EXEC_DIR_PARALLEL | EXEC_DIR_SKIP_REMAINING));
    if (strv_is_empty(paths))
        return 0;

    OwnedFd output;
    if (callbacks) {
        check(name && userdata && callbacks[STDOUT_GENERATE] && callbacks[STDOUT_COLLECT] &&
              callbacks[STDOUT_CONSUME]);
        output.reset(open_serialization_fd(name));
        if (!output)
            return log_error_errno(output.get(), "Failed to open serialization file: %m");
    }

    pid_t pid;
    int r = safe_fork("(cv-exec-strv)", FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM | FORK_LOG, &pid);
    if (r < 0)
        return r;
    if (r == 0) {
        const Run run = {root, timeout, callbacks, userdata, argv, envp, flags};
        r = run_all(&run, paths, static_cast<OwnedFd &&>(output));
        _exit(r < 0 ? EXIT_FAILURE : r);
    }

    r = wait_for_terminate_and_check("(cv-exec-strv)", pid, WaitFlags{});
    if (r == -EPROTO && timeout != USEC_INFINITY)
        log_error("%s or a program run with it didn't end within %s.", paths[0], timespan_text(timeout).text);
    TRY(r);
    if (r > 0 && !FLAGS_SET(flags, EXEC_DIR_IGNORE_ERRORS))
        return r;
    if (!callbacks)
        return 0;
    if (lseek(output.get(), 0, SEEK_SET) < 0)
        return log_error_errno(errno, "Failed to rewind serialization fd: %m");
    r = callbacks[STDOUT_CONSUME](output.release(), userdata[STDOUT_CONSUME]);
    return r < 0 ? log_error_errno(r, "Failed to parse returned data: %m") : 0;
}

int execute_directories(const char *const *directories, usec_t timeout, const GatherCallback *callbacks,
                        void *const *userdata, char **argv, char **envp, ExecDirFlags flags) {
    check(!strv_is_empty(directories));
    OwnedStrings paths;
    int r = conf_files_list_strv(Out(paths), nullptr, nullptr,
                                 CONF_FILES_EXECUTABLE | CONF_FILES_REGULAR | CONF_FILES_FILTER_MASKED,
                                 directories);
    if (r < 0)
        return log_error_errno(r, "Failed to enumerate executables: %m");
    if (strv_is_empty(paths.get())) {
        log_debug("No executables found.");
        return 0;
    }

    OwnedString name;
    if (callbacks) {
        r = path_extract_filename(directories[0], Out(name));
        if (r < 0)
            return log_error_errno(r, "Failed to extract file name from '%s': %m", directories[0]);
    }
    return execute_strv(name.get(), paths.get(), nullptr, timeout, callbacks, userdata, argv, envp, flags);
}

static int open_gathered(int fd, const char *mode, OwnedStream *ret) {
    OwnedFd owned(fd);
    ret->reset(take_fdopen(InOut(owned), mode));
    return *ret ? 0 : -errno;
}

int gather_environment_generate(int fd, void *environment) {
    strv *block = static_cast<strv *>(environment);
    check(block);
    OwnedStream stream;
    TRY(open_gathered(fd, "r", &stream));
    OwnedStrings pairs;
    TRY(load_env_file_pairs(stream.get(), nullptr, Out(pairs)));
    for (auto [name, value] : each_pair(pairs)) {
        if (!env_name_is_valid(name)) {
            log_warning("Invalid variable assignment \"%s=...\", ignoring.", name);
            continue;
        }
        TRY(strv_env_assign(block, name, value));
        if (setenv(name, value, true) < 0)
            return -errno;
    }
    return 0;
}

int gather_environment_collect(int fd, void *environment) {
    const strv *block = static_cast<const strv *>(environment);
    check(block);
    OwnedStream stream;
    TRY(open_gathered(fd, "w", &stream));
    TRY(serialize_strv(stream.get(), "env", *block));
    return fflush_and_check(stream.get());
}

int gather_environment_consume(int fd, void *environment) {
    strv *block = static_cast<strv *>(environment);
    check(block);
    OwnedStream stream;
    TRY(open_gathered(fd, "r", &stream));
    int first_error = 0;
    for (;;) {
        OwnedString line;
        if (TRY(read_line(stream.get(), LONG_LINE_MAX, Out(line))) == 0)
            return first_error;
        int r = -EINVAL;
        if (const char *value = startswith(static_cast<const char *>(line.get()), "env=")) {
            r = deserialize_environment(value, block);
            if (r < 0)
                (void) log_debug_errno(r, "Invalid serialization line \"%s\": %m", line.get());
        } else
            log_debug("Serialization line \"%s\" unexpectedly didn't start with \"env=\".", line.get());
        if (r < 0 && first_error == 0)
            first_error = r;
    }
}

const GatherCallback gather_environment[_STDOUT_CONSUME_MAX] = {
    gather_environment_generate,
    gather_environment_collect,
    gather_environment_consume,
};

// In order of the bits.
static constexpr const char *command_flags[] = {"ignore-failure", "privileged", "no-setuid", "ambient",
                                                "no-env-expand"};

const char *exec_command_flags_to_string(ExecCommandFlags flag) {
    for (size_t i = 0; i < ELEMENTSOF(command_flags); i++)
        if (flag == 1 << i)
            return command_flags[i];
    return nullptr;
}

ExecCommandFlags exec_command_flags_from_string(const char *name) {
    const ssize_t index = string_table_lookup(command_flags, ELEMENTSOF(command_flags), name);
    return index < 0 ? _EXEC_COMMAND_FLAGS_INVALID : static_cast<ExecCommandFlags>(1 << index);
}

int exec_command_flags_to_strv(ExecCommandFlags flags, char ***ret) {
    check(ret);
    if (flags < 0)
        return flags;
    OwnedStrings names;
    for (int rest = flags; rest != 0; rest &= rest - 1) {
        const char *name = exec_command_flags_to_string(static_cast<ExecCommandFlags>(rest & -rest));
        if (!name)
            return -EINVAL;
        TRY(strv_extend(InOut(names), name));
    }
    *ret = names.release();
    return 0;
}

int exec_command_flags_from_strv(const char *const *names, ExecCommandFlags *ret) {
    check(ret);
    ExecCommandFlags flags = {};
    for (const char *name : each_string(names)) {
        const ExecCommandFlags flag = exec_command_flags_from_string(name);
        if (flag < 0)
            return flag;
        flags |= flag;
    }
    *ret = flags;
    return 0;
}

const char *exec_command_skip_marks(const char *command, ExecCommandFlags *ret_flags, bool *ret_has_path) {
    constexpr ExecCommandFlags identity =
        EXEC_COMMAND_FULLY_PRIVILEGED | EXEC_COMMAND_NO_SETUID | EXEC_COMMAND_AMBIENT_MAGIC;
    ExecCommandFlags flags = {};
    bool has_path = false;
    for (;; ++command) {
        if (*command == '-' && !(flags & EXEC_COMMAND_IGNORE_FAILURE))
            flags |= EXEC_COMMAND_IGNORE_FAILURE;
        else if (*command == '@' && !has_path)
            has_path = true;
        else if (*command == ':' && !(flags & EXEC_COMMAND_NO_ENV_EXPAND))
            flags |= EXEC_COMMAND_NO_ENV_EXPAND;
        else if (*command == '+' && !(flags & identity))
            flags |= EXEC_COMMAND_FULLY_PRIVILEGED;
        else if (*command == '!' && !(flags & identity))
            flags |= EXEC_COMMAND_NO_SETUID;
        else if (*command == '!' && (flags & identity) == EXEC_COMMAND_NO_SETUID)
            flags = (flags & ~EXEC_COMMAND_NO_SETUID) | EXEC_COMMAND_AMBIENT_MAGIC;
        else
            break;
    }
    *ret_flags = flags;
    *ret_has_path = has_path;
    return command;
}

// By path, so that the program finds itself under its name and scripts can be read.
int fexecve_or_execve(int executable_fd, const char *executable, char *const *argv, char *const *envp) {
    if (executable_fd < 0)
        return -EBADF;
    if (is_empty(executable) || strv_is_empty(argv))
        return -EINVAL;
    execve(executable, argv, envp);
    return -errno;
}
