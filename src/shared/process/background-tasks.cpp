#include "shared/process/background-tasks.h"

#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"

#include <fcntl.h>
#include <stdlib.h>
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
