#include "basic/process/background-closing.h"

#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"

#include <sched.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

// The children share the descriptors of the caller, so that what one of them closes is closed for all. They
// run in a copy of its memory and touch next to nothing there: other threads may have held any lock.
namespace {
struct Closing {
    const int *fds;
    size_t n;
    bool by_another;
};
} // namespace

static int close_in_child(void *argument) {
    Closing &closing = *static_cast<Closing *>(argument);
    (void) prctl(PR_SET_NAME, "(cv-close)");
    // The caller waits for this child, which therefore must not wait for the descriptors.
    if (closing.by_another) {
        closing.by_another = false;
        if (clone_with_nested_stack(close_in_child, SIGCHLD | CLONE_FILES, argument) >= 0)
            return 0;
    }
    for (size_t i = 0; i < closing.n; i++)
        (void) close(closing.fds[i]);
    return 0;
}

void asynchronous_close_many(const int *fds, size_t n) {
    if (n == 0)
        return;
    const KeepErrno keep;
    const int reaper = is_reaper_process();
    if (reaper < 0)
        (void) log_debug_errno(reaper,
                               "Cannot determine if we are a reaper process, assuming we are not: %m");

    Closing closing = {fds, n, reaper <= 0};
    const pid_t child =
        clone_with_nested_stack(close_in_child, CLONE_FILES | (reaper > 0 ? SIGCHLD : 0), &closing);
    if (child < 0)
        for (size_t i = 0; i < n; i++)
            check(close_nointr(fds[i]) != -EBADF);
    else if (reaper <= 0)
        while (waitpid(child, nullptr, __WCLONE) < 0 && errno == EINTR)
            ;
}

int asynchronous_close(int fd) {
    asynchronous_close_many(&fd, fd >= 0);
    return -EBADF;
}
