#include "shared/process/agent-start.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/string-vector.h"

#include <stdarg.h>
#include <stdlib.h>
#include <unistd.h>

// The caller's output may go to a pipe or a file; an agent talks to the person at the terminal.
static int write_to_terminal(void) {
    const bool output = isatty(STDOUT_FILENO), errors = isatty(STDERR_FILENO);
    if (output && errors)
        return 0;
    const OwnedFd terminal(open("/dev/tty", O_WRONLY | O_CLOEXEC));
    if (!terminal)
        return errno == ENXIO ? 0 : log_error_errno(errno, "Failed to open /dev/tty: %m");
    if ((!output && dup2(terminal.get(), STDOUT_FILENO) < 0) ||
        (!errors && dup2(terminal.get(), STDERR_FILENO) < 0))
        return log_error_errno(errno, "Failed to dup2 /dev/tty: %m");
    return 0;
}

int fork_agent(const char *name, const int except_fds[], size_t n_except_fds, pid_t *ret_pid,
               const char *path, ...) {
    check(path);
    va_list arguments;
    va_start(arguments, path);
    const char *first = va_arg(arguments, const char *);
    const OwnedStrings argv(first ? strv_new_ap(first, arguments) : nullptr);
    va_end(arguments);
    if (first && !argv)
        return -ENOMEM;

    const int r = safe_fork_full(name, nullptr, except_fds, n_except_fds,
                                 FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM | FORK_CLOSE_ALL_FDS |
                                     FORK_REOPEN_LOG | FORK_RLIMIT_NOFILE_SAFE,
                                 ret_pid);
    if (r != 0)
        return r < 0 ? r : 0;
    if (write_to_terminal() >= 0)
        execv(path, argv.get());
    _exit(EXIT_FAILURE);
}
