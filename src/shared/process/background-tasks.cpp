#include "shared/process/background-tasks.h"

#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"

#include <fcntl.h>
#include <limits.h>
#include <sched.h>
#include <signal.h>
#include <stdint.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

constexpr ForkFlags ALONE = FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS;

int asynchronous_sync(pid_t *ret_pid) {
    const int r = safe_fork("(cv-sync)", ret_pid ? ALONE : ALONE | FORK_DETACH, ret_pid);
    if (r < 0)
        return r;
    if (r == 0) {
        sync();
        _exit(EXIT_SUCCESS);
    }
    return 0;
}

int asynchronous_rm_rf(const char *path, RemoveFlags flags) {
    check(path);
    int r = safe_fork("(cv-rmrf)", ALONE | FORK_DETACH, nullptr);
    if (r != 0)
        return r;
    r = rm_rf_at(AT_FDCWD, path, flags);
    if (r < 0)
        (void) log_debug_errno(r, "Failed to rm -rf '%s', ignoring: %m", path);
    _exit(r < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
}

// The children share the descriptors of the caller, so that what one of them closes is closed for all. They
// run in a copy of its memory and touch next to nothing there: other threads may have held any lock.
constexpr uintptr_t LET_ANOTHER_CLOSE = uintptr_t{1} << (sizeof(uintptr_t) * CHAR_BIT - 1);

static int close_in_child(void *argument) {
    const uintptr_t value = reinterpret_cast<uintptr_t>(argument);
    const int fd = static_cast<int>(value & ~LET_ANOTHER_CLOSE);
    (void) prctl(PR_SET_NAME, "(cv-close)");
    // The caller waits for this child, which therefore must not wait for the descriptor.
    if ((value & LET_ANOTHER_CLOSE) &&
        clone_with_nested_stack(close_in_child, SIGCHLD | CLONE_FILES,
                                reinterpret_cast<void *>(value & ~LET_ANOTHER_CLOSE)) >= 0)
        return 0;
    (void) close(fd);
    return 0;
}

int asynchronous_close(int fd) {
    if (fd < 0)
        return -EBADF;
    const KeepErrno keep;
    const int reaper = is_reaper_process();
    if (reaper < 0)
        (void) log_debug_errno(reaper,
                               "Cannot determine if we are a reaper process, assuming we are not: %m");

    const uintptr_t value = static_cast<uintptr_t>(fd) | (reaper > 0 ? 0 : LET_ANOTHER_CLOSE);
    const pid_t child = clone_with_nested_stack(close_in_child, CLONE_FILES | (reaper > 0 ? SIGCHLD : 0),
                                                reinterpret_cast<void *>(value));
    if (child < 0)
        check(close_nointr(fd) != -EBADF);
    else if (reaper <= 0)
        while (waitpid(child, nullptr, __WCLONE) < 0 && errno == EINTR)
            ;
    return -EBADF;
}
