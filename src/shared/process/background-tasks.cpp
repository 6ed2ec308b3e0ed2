#include "shared/process/background-tasks.h"

#include "basic/files/file-reading.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "fundamental/memory-blocks.h"

#include <fcntl.h>
#include <initializer_list>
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

// How much waits to be written, in KiB.
static uint64_t unsaved() {
    uint64_t sum = 0;
    for (const char *field : {"Dirty", "Writeback"}) {
        OwnedString amount;
        if (get_proc_field("/proc/meminfo", field, " ", Out(amount)) >= 0)
            sum += strtoull(amount.get(), nullptr, 10);
    }
    return sum;
}

void wait_until_saved(pid_t helper) {
    for (uint64_t before = unsaved(), left;; before = left)
        if (wait_for_terminate_with_timeout(helper, 5 * USEC_PER_MINUTE) != -ETIMEDOUT)
            return;
        else if ((left = unsaved()) >= before)
            return static_cast<void>(log_error("Some file systems can't be put away, going on without."));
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
