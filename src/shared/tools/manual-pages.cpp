#include "shared/tools/manual-pages.h"

#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <unistd.h>

int show_man_page(const char *page, bool null_stdio) {
    check(page);
    const char *arguments[] = {"man", page, nullptr, nullptr};
    OwnedString name, section;
    const char *opening = strrchr(page, '('), *closing = endswith(page, ")");
    if (opening && closing) {
        name = TRY_NEW(OwnedString(strndup(page, static_cast<size_t>(opening - page))));
        section = TRY_NEW(OwnedString(strndup(opening + 1, static_cast<size_t>(closing - opening - 1))));
        arguments[1] = section.get();
        arguments[2] = name.get();
    }
    // Units name their pages: none of them is to become an option, with which man would run other programs.
    for (const char *const *argument = arguments + 1; *argument; argument++)
        if (**argument == '-')
            return log_error_errno(synthetic_errno(EINVAL), "Not a manual page: %s", page);

    static constexpr int no_stdio[3] = {-EBADF, -EBADF, -EBADF};
    pid_t pid;
    const int r = safe_fork_full("(man)", null_stdio ? no_stdio : nullptr, nullptr, 0,
                                 FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM | FORK_RLIMIT_NOFILE_SAFE |
                                     FORK_LOG | flag_if(null_stdio, FORK_REARRANGE_STDIO),
                                 &pid);
    if (r < 0)
        return r;
    if (r == 0) {
        execvp(arguments[0], const_cast<char *const *>(arguments));
        log_error_errno(errno, "Failed to execute man: %m");
        _exit(EXIT_FAILURE);
    }
    return wait_for_terminate_and_check(nullptr, pid, WaitFlags{});
}
