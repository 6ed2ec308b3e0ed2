#include "programs/executor/login-session.h"

#include "basic/cgroup/members.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/process-reference.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "core/execution/execution-queries.h"
#include "programs/executor/command-environment.h"
#include "shared/machine/login-records.h"

#include <poll.h>
#include <security/pam_appl.h>
#include <sys/prctl.h>
#include <utmpx.h>

// A service has nobody to ask.
static int refuse_questions(int, const pam_message **, pam_response **, void *) { return PAM_CONV_ERR; }

static int start_session(const StartedCommand &c, pam_handle_t *session, strv *variables) {
    if (const char *terminal =
            exec_context_may_touch_tty(&c.context) ? exec_context_tty_path(&c.context) : nullptr)
        if (const int r = pam_set_item(session, PAM_TTY, terminal); r != PAM_SUCCESS)
            return r;
    for (const char *variable : each_string(c.environment))
        if (const int r = pam_putenv(session, variable); r != PAM_SUCCESS)
            return r;
    if (const int r = pam_acct_mgmt(session, PAM_SILENT); r != PAM_SUCCESS)
        return r;
    if (const int r = pam_setcred(session, PAM_ESTABLISH_CRED | PAM_SILENT); r != PAM_SUCCESS)
        log_debug("Failed to establish credentials, going on: %s", pam_strerror(session, r));
    if (const int r = pam_open_session(session, PAM_SILENT); r != PAM_SUCCESS)
        return r;
    *variables = pam_getenvlist(session);
    return *variables ? PAM_SUCCESS : PAM_BUF_ERR;
}

static constexpr char HELPER[] = "(cv-session)";

// A service may go on after its command, as a forking one does: then its other processes have the session.
static bool find_next_user(const StartedCommand &c, PidRef &ret) {
    const cg_kill_log_func keep_first = [](const PidRef *process, int, void *first) {
        OwnedString name;
        const bool is_helper = pidref_get_comm(process, Out(name)) >= 0 && streq(name.get(), HELPER);
        return is_helper || pidref_is_set(static_cast<PidRef *>(first))
                   ? 0
                   : pidref_set_pid(static_cast<PidRef *>(first), process->pid);
    };
    pidref_done(&ret);
    if (c.params.cgroup_path && !(c.params.flags & EXEC_IS_CONTROL))
        (void) cg_kill_recursive(c.params.cgroup_path, 0, CGROUP_IGNORE_SELF, nullptr, keep_first, &ret);
    return pidref_is_set(&ret);
}

// The command's signals reach this process, too, where all are blocked. The end of a process is told also to
// those whom it may not signal.
[[noreturn]] static void end_session_after(const StartedCommand &c, pid_t command, pam_handle_t *session) {
    OwnedPidRef user;
    (void) pidref_set_pid(&user, command);
    while (getppid() == command || find_next_user(c, user)) // older kernels have no such descriptor
        (void) fd_wait_for_event(user.fd, POLLIN, user.fd >= 0 ? USEC_INFINITY : USEC_PER_SEC);
    int r = pam_close_session(session, PAM_SILENT);
    if (r == PAM_SUCCESS)
        r = pam_setcred(session, PAM_DELETE_CRED | PAM_SILENT);
    (void) pam_end(session, r | PAM_DATA_SILENT);
    _exit(r == PAM_SUCCESS ? EXIT_SUCCESS : exit_status_from_string("PAM"));
}

void open_login_session(StartedCommand &c) {
    if (!c.context.pam_name)
        return;
    const pam_conv conversation = {refuse_questions, nullptr};
    pam_handle_t *session = nullptr;
    strv variables = nullptr;
    int r = pam_start(c.context.pam_name, c.user_name ?: "root", &conversation, &session);
    if (r == PAM_SUCCESS)
        r = start_session(c, session, &variables);
    NEED("PAM", r == PAM_SUCCESS ? 0 : -EPERM, "Failed to open a login session: %s",
         pam_strerror(session, r));

    // The manager has to know the helper from its first moment, as the command may end before it even runs.
    const pid_t command = getpid();
    char own_name[16];
    (void) prctl(PR_GET_NAME, own_name);
    (void) prctl(PR_SET_NAME, HELPER);
    if (NEED("PAM", safe_fork(HELPER, FORK_CLOSE_ALL_FDS | FORK_REOPEN_LOG, nullptr),
             "Failed to start the process that ends the login session: %m") == 0)
        end_session_after(c, command, session);
    (void) prctl(PR_SET_NAME, own_name);
    add_login_variables(c, variables);
    strv_free(variables);
}

void record_login(const StartedCommand &c) {
    if (!c.context.utmp_id)
        return;
    // Whoever may read the records can lock them. The C library gives up after some time, if it hears its
    // alarm.
    sigset_t alarm, before;
    sigemptyset(&alarm);
    sigaddset(&alarm, SIGALRM);
    (void) sigprocmask(SIG_UNBLOCK, &alarm, &before);
    const OnExit restore([&] { (void) sigprocmask(SIG_SETMASK, &before, nullptr); });
    static constexpr short kinds[] = {INIT_PROCESS, LOGIN_PROCESS, USER_PROCESS};
    const char *const terminal = exec_context_tty_path(&c.context);
    const int r = utmp_put_init_process(c.context.utmp_id, getpid(), getsid(0),
                                        path_startswith(terminal, "/dev/") ?: terminal,
                                        kinds[c.context.utmp_mode], c.user_name ?: "root");
    if (r < 0)
        log_warning_errno(r, "Failed to record the login, going on: %m");
}
