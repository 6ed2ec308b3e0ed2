/*
 * Starts a pager as a child process and leads standard output and standard error into a pipe to
 * it. pager_open() picks a command, forks, redirects both streams and then learns through a second
 * pipe which program started. The child tries the user's command, then common pagers, and at last
 * copies the text itself. pager_close() puts the streams back, which ends the pager's input, and
 * waits for the child. The state lies in static variables without a lock, and a pager_pid above 0
 * means that a pager is open.
 */
#include "shared/tools/pager.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/process/signal-names.h"
#include "basic/terminal/locale-names.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-login/login-state.h"
#include "shared/files/copying.h"

#include <initializer_list>
#include <stdio.h>
#include <unistd.h>

// The loop over the fallbacks finds its end by the address of this array, not by its text, so the
// list must hold this very object.
constexpr char BUILT_IN[] = "(built-in)";

// A standard stream of this process, and where it led before.
struct Redirection {
    int fd;
    FILE *const *stream;
    // A duplicate of the earlier descriptor; negative while there is none or when duplicating
    // failed.
    int stored = -EBADF;
    bool active = false;

    int lead_to(int target);
    void restore();
};

static pid_t pager_pid;
static struct sigaction interrupt_action; // while the pager alone gets the signal
static bool ignores_interrupt;
static constinit Redirection output{STDOUT_FILENO, &stdout}, errors{STDERR_FILENO, &stderr};

// If the copy can't be made, for example because fd was closed, the redirection goes on all the
// same and restore() closes fd later.
int Redirection::lead_to(int target) {
    // The 3 keeps the copy clear of the standard descriptors 0 to 2.
    stored = fcntl(fd, F_DUPFD_CLOEXEC, 3);
    if (dup2(target, fd) < 0) {
        // Kept before safe_close(), which may change errno.
        const int error = errno;
        stored = safe_close(stored);
        return -error;
    }
    active = true;
    return 0;
}

// Flushes first, so that buffered text still goes to the pager and not to the old target. On a
// stream that was never redirected only the flush has an effect.
void Redirection::restore() {
    (void) fflush(*stream);
    // If the old target can't be put back, fd has to be closed: an open write end would keep the
    // pager waiting for more text, and pager_close() waiting for the pager.
    if (active && (stored < 0 || dup2(stored, fd) < 0))
        (void) close(fd);
    stored = safe_close(stored);
    active = false;
}

// The result is above 0 if a pager is wanted and 0 if not. With neither variable set it is 1 and
// the list stays empty, which leaves the choice to the fallbacks. A variable that is set but
// blank, or just "cat", gives 0. CORVANE_PAGER wins over PAGER even when blank.
static int choose_pager(OwnedStrings *ret) {
    const char *command = getenv("CORVANE_PAGER");
    if (!command)
        command = getenv("PAGER");
    if (!command)
        return 1;
    if (strv_split(Out(*ret), command, WHITESPACE) < 0)
        return log_oom();
    return !strv_is_empty(ret->get()) && !strv_equal(ret->get(), strv_new("cat").get());
}

// ---- In the child ----

struct Child {
    strv_view command; // of the user's choice
    const char *less_options;
    OwnedFdPair &text, &names; // the parent reads from the second pipe which program runs
    // set_variables() fills both, so it must run before run() looks at them.
    bool secure = false, trusts_environment = false;

    void prepare_input();
    void set_variables();
    void announce(const char *name);
    void run_own_choice();
    [[noreturn]] void run();
};

// _exit() skips the exit handlers and the stdio buffers inherited from the parent, whose text
// would otherwise appear twice.
[[noreturn]] static void fail() { _exit(EXIT_FAILURE); }

void Child::prepare_input() {
    // The copy made by dup2() isn't close-on-exec, so it survives the start of the pager.
    if (dup2(text[0], STDIN_FILENO) < 0) {
        log_error_errno(errno, "Failed to duplicate file descriptor to STDIN: %m");
        fail();
    }
    text.close(0);
    // As long as the child itself held the write end, its input would never end.
    text.close(1);
}

// In secure mode less starts no other programs and writes no files. That is what a user gets who runs with
// somebody else's rights, for example under sudo.
static bool wants_secure_mode(int asked) {
    if (asked >= 0)
        return asked;
    if (asked != -ENXIO) {
        log_warning_errno(asked, "Unable to parse $CORVANE_PAGERSECURE, assuming true: %m");
        return true;
    }
    uid_t owner;
    const int r = cv_pid_get_owner_uid(0, &owner);
    if (r < 0)
        log_debug_errno(r, "cv_pid_get_owner_uid() failed, enabling pager secure mode: %m");
    // An owner of 1000 with an effective user of 0 gives true, and 1000 with 1000 gives false. An
    // unknown owner counts as a foreign one.
    return r < 0 || owner != geteuid();
}

void Child::set_variables() {
    // The message is a format whose %s takes the name. A failure ends the child, so no pager
    // starts with half of its settings.
    const auto set = [](const char *name, const char *value, const char *message) {
        if (set_unset_env(name, value, true) < 0) {
            log_error_errno(errno, message, name);
            fail();
        }
    };
    set("LESS", less_options, "Failed to set environment variable %s: %m");
    const char *charset = getenv("CORVANE_LESSCHARSET");
    if (!charset && is_locale_utf8())
        charset = "utf-8";
    if (charset)
        set("LESSCHARSET", charset, "Failed to set environment variable %s: %m");

    const int asked = getenv_bool_secure("CORVANE_PAGERSECURE");
    // True for any readable setting, be it yes or no; unset or unreadable gives false.
    trusts_environment = asked >= 0;
    secure = wants_secure_mode(asked);
    set("LESSSECURE", secure ? "1" : nullptr, "Failed to adjust environment variable %s: %m");
}

void Child::announce(const char *name) {
    // The ending NUL is sent too, because the parent splits the names there: "less" takes 5 bytes.
    const int r = loop_write(names[1], name, strlen(name) + 1);
    if (r < 0) {
        log_error_errno(r, "Failed to write pager name to socket: %m");
        fail();
    }
}

// A pager that isn't installed is an ordinary case on the way down the list. It reads errno, so
// nothing may come between it and the failed exec.
static int level_of_exec_failure() { return errno == ENOENT ? LOG_DEBUG : LOG_WARNING; }

// Returns only if the program couldn't be started; run() then goes on to the fallbacks.
void Child::run_own_choice() {
    announce(command[0]);
    execvp(command[0], const_cast<char *const *>(command));
    log_full_errno(level_of_exec_failure(), errno, "Failed to execute '%s', using fallback pagers: %m",
                   command[0]);
}

void Child::run() {
    prepare_input();
    set_variables();
    // Without a readable $CORVANE_PAGERSECURE the user's command is skipped and the fallbacks are
    // tried at once.
    if (command && trusts_environment)
        run_own_choice();

    static constexpr const char *fallbacks[] = {"pager", "less", "more", BUILT_IN};
    for (size_t i = 0; fallbacks[i] != BUILT_IN; i++) {
        const char *name = fallbacks[i];
        if (secure && !streq(name, "less")) // the others know no secure mode
            continue;
        // Announced beforehand, since a successful exec never returns and closes the pipe.
        announce(name);
        execlp(name, name, nullptr);
        log_full_errno(level_of_exec_failure(), errno, "Failed to execute '%s', will try '%s' next: %m", name,
                       secure ? BUILT_IN : fallbacks[i + 1]);
    }
    announce(BUILT_IN);
    // No exec closes this end here, and the parent would wait in read_pager_name() for as long as
    // it stayed open.
    names.close(1);
    const int r = copy_bytes(STDIN_FILENO, STDOUT_FILENO, UINT64_MAX, CopyFlags{});
    if (r < 0) {
        log_error_errno(r, "Internal pager failed: %m");
        fail();
    }
    _exit(EXIT_SUCCESS);
}

// ---- In the parent ----

// Returns once a pager runs: that closes the child's end of the pipe.
static int read_pager_name(OwnedFdPair &names, OwnedString *ret) {
    // With its own write end open the parent would never see the end of the pipe.
    names.close(1);
    OwnedStream f;
    const int opened = fdopen_unlocked(names[0], "r", Out(f));
    if (opened < 0)
        return log_error_errno(opened, "Failed to create FILE object: %m");
    (void) names.release(0);
    // Each attempt sends a name and the last one stays: after "pager" and "less" it is less that
    // runs.
    for (;;) {
        OwnedString name;
        const int r = read_line_full(f.get(), LONG_LINE_MAX, READ_LINE_NUL_ONLY, Out(name));
        if (r < 0)
            return log_error_errno(r, "Failed to read from socket: %m");
        if (r == 0)
            return 0;
        *ret = static_cast<OwnedString &&>(name);
    }
}

void pager_open(PagerFlags flags) {
    if ((flags & PAGER_DISABLE) || pager_pid > 0 || terminal_is_dumb())
        return;
    if (!is_main_thread()) {
        log_error("Pager invoked from wrong thread.");
        return;
    }
    OwnedStrings command;
    if (choose_pager(&command) <= 0)
        return;

    // Afterwards standard output can't be asked any more.
    (void) columns();
    (void) lines();

    OwnedFdPair text, names;
    if (pipe2(text.fds, O_CLOEXEC) < 0) {
        log_error_errno(errno, "Failed to create pager pipe: %m");
        return;
    }
    // Close-on-exec matters here: the start of a pager closes the child's write end, and that is
    // what the parent waits for.
    if (pipe2(names.fds, O_CLOEXEC) < 0) {
        log_error_errno(errno, "Failed to create exe_name pipe: %m");
        return;
    }
    const char *options = getenv("CORVANE_LESS");
    if (!options)
        options = "FRSXMK";
    const OwnedString less_options = strjoin(options, flags & PAGER_JUMP_TO_END ? " +G" : "");
    if (!less_options) {
        log_oom();
        return;
    }

    const int r =
        safe_fork("(pager)", FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGINT | FORK_RLIMIT_NOFILE_SAFE | FORK_LOG,
                  &pager_pid);
    if (r < 0)
        return;
    if (r == 0)
        Child{command.get(), less_options.get(), text, names}.run();

    // Redirected only after the fork, so that the child keeps the terminal for its own output.
    // After a failure pager_pid stays set, and pager_close() still puts back what was changed.
    for (Redirection *stream : {&output, &errors}) {
        const int led = stream->lead_to(text[1]);
        if (led < 0) {
            log_error_errno(led, "Failed to duplicate pager pipe: %m");
            return;
        }
    }
    // Now only the two redirected streams hold the write end, so restoring them ends the pager's
    // input.
    text.close(1);

    OwnedString name;
    if (read_pager_name(names, &name) < 0)
        return;
    // K makes less quit on Ctrl-C, and the default options have it. The signal is ignored here
    // only if less runs without K, as the user then goes on reading after Ctrl-C.
    const bool quits_on_interrupt = !streq(name.get(), "less") || strchr(less_options.get(), 'K');
    if (!quits_on_interrupt) {
        struct sigaction ignored = {};
        ignored.sa_handler = SIG_IGN;
        ignores_interrupt = sigaction(SIGINT, &ignored, &interrupt_action) >= 0;
    }
    log_debug("Pager executable is \"%s\", options \"%s\", quit_on_interrupt: %s", or_none(name.get()),
              less_options.get(), yes_no(quits_on_interrupt));
}

void pager_close(void) {
    if (pager_pid <= 0)
        return;
    // Both streams must be restored before the wait, or the pager would never see the end of its
    // text.
    output.restore();
    errors.restore();
    // A stopped pager would never exit, so SIGCONT comes before the wait.
    const pid_t pid = pager_pid;
    pager_pid = 0;
    (void) kill(pid, SIGCONT);
    (void) wait_for_terminate(pid, nullptr);
    // Put back only after the wait, so that Ctrl-C inside the pager doesn't hit this process.
    if (ignores_interrupt)
        (void) sigaction(SIGINT, &interrupt_action, nullptr);
    ignores_interrupt = false;
}

bool pager_have(void) { return pager_pid > 0; }
