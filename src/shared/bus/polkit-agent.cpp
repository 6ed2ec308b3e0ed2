/*
 * Keeps at most one password agent running for this process. Opening starts it and waits until it
 * is ready, closing ends it, and the static PID connects the two.
 */
#include "shared/bus/polkit-agent.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "shared/process/agent-start.h"

#include <poll.h>
#include <stdio.h>
#include <unistd.h>

#define AGENT "/usr/bin/pkttyagent"

static pid_t agent_pid = 0;

int polkit_agent_open(void) {
    if (agent_pid > 0 || geteuid() == 0 || !isatty(STDIN_FILENO))
        return 0;
    if (!is_main_thread())
        return -EPERM;
    OwnedFdPair ready;
    if (pipe(ready.fds) < 0)
        return -errno;
    // Room for the longest int, "-2147483648", and its NUL.
    char notify_fd[12];
    snprintf(notify_fd, sizeof notify_fd, "%i", ready[1]);
    const int r = fork_agent("(polkit-agent)", &ready.fds[1], 1, &agent_pid, AGENT, AGENT, "--notify-fd",
                             notify_fd, "--fallback", nullptr);
    // A pipe hangs up when its last writer is gone. With our copy still open, the wait below would
    // never end.
    ready.close(1);
    if (r < 0)
        log_error_errno(r, "Failed to fork TTY ask password agent: %m");
    else // the agent closes its end once polkit knows it
        (void) fd_wait_for_event(ready[0], POLLHUP, USEC_INFINITY);
    return r;
}

void polkit_agent_close(void) {
    if (agent_pid <= 0)
        return;
    const pid_t pid = agent_pid;
    // Forgotten before the wait, so that a second close does nothing and a later open starts a new
    // agent.
    agent_pid = 0;
    (void) sigterm_wait(pid);
}

int polkit_agent_open_if_enabled(BusTransport transport, bool ask_password) {
    return transport == BUS_TRANSPORT_LOCAL && ask_password ? polkit_agent_open() : 0;
}
