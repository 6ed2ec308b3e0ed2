#include "shared/tools/wall-messages.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/system/host-names.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-login/login-state.h"

#include <paths.h>
#include <unistd.h>
#include <utmpx.h>

constexpr usec_t PATIENCE = 50 * USEC_PER_MSEC;

int write_to_terminal(const char *tty, const char *message) {
    check(tty && message);
    const OwnedFd fd(open(tty, O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!fd)
        return -errno;
    return isatty(fd.get()) ? loop_write_full(fd.get(), message, SIZE_MAX, PATIENCE) : -ENOTTY;
}

namespace {

struct Broadcast {
    const char *text;
    WallFilter match_tty;
    void *userdata;
    int result = 0; // the first failure

    void note(int r) {
        if (r < 0 && result >= 0)
            result = r;
    }
    void send(const char *tty, bool is_local) {
        if (!match_tty || match_tty(tty, is_local, userdata))
            note(write_to_terminal(tty, text));
    }
};

} // namespace

static int send_to_logins(Broadcast &broadcast) {
    utmpxname(_PATH_UTMPX);
    setutxent();
    const OnExit end([] { endutxent(); });
    while (const struct utmpx *entry = getutxent()) {
        if (entry->ut_type != USER_PROCESS || !entry->ut_user[0])
            continue;
        const OwnedString line = TRY_NEW(OwnedString(strndup(entry->ut_line, sizeof entry->ut_line)));
        const OwnedString tty = TRY_NEW(strjoin(startswith(line.get(), "/dev/") ? "" : "/dev/", line.get()));
        if (!path_is_normalized(tty.get())) // it may lead out of /dev
            continue;
        static constexpr decltype(entry->ut_addr_v6) no_address = {};
        broadcast.send(tty.get(), memcmp(entry->ut_addr_v6, no_address, sizeof no_address) == 0);
    }
    return broadcast.result;
}

static int send_to_sessions(Broadcast &broadcast) {
    OwnedStrings sessions;
    TRY(cv_get_sessions(Out(sessions)));
    for (const char *session : each_string(sessions)) {
        OwnedString name, remote_host;
        const int r = cv_session_get_tty(session, Out(name));
        if (r < 0) {
            if (IN_SET(r, -ENXIO, -ENODATA))
                continue;
            broadcast.note(r);
            break;
        }
        const OwnedString tty = TRY_NEW(strjoin("/dev/", name.get()));
        (void) cv_session_get_remote_host(session, Out(remote_host));
        broadcast.send(tty.get(), !remote_host);
    }
    return broadcast.result;
}

// The message below a line that says where it comes from.
static OwnedString frame(const char *message, const char *username, const char *origin_tty) {
    OwnedString host, user, terminal;
    if (gethostname_full(GET_HOSTNAME_ACCEPT_LOCALHOST | GET_HOSTNAME_USE_DEFAULT, Out(host)) < 0)
        return nullptr;
    if (!username) {
        user.reset(getlogname_malloc());
        if (!user)
            return nullptr;
        username = user.get();
    }
    if (!origin_tty && getttyname_harder(STDIN_FILENO, Out(terminal)) >= 0)
        origin_tty = terminal.get();
    return format_text("\r\nBroadcast message from %s@%s%s%s (%s):\r\n\r\n%s\r\n\r\n", username, host.get(),
                       origin_tty ? " on " : "", or_empty(origin_tty),
                       timestamp_text(now(CLOCK_REALTIME)).text, message);
}

int wall(const char *message, const char *username, const char *origin_tty, WallFilter match_tty,
         void *userdata) {
    check(message);
    const OwnedString text = TRY_NEW(frame(message, username, origin_tty));
    Broadcast broadcast{text.get(), match_tty, userdata};
    if (access(_PATH_UTMPX, F_OK) >= 0)
        return send_to_logins(broadcast);
    return errno == ENOENT ? send_to_sessions(broadcast) : -errno;
}
