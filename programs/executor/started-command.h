#pragma once
// The command that this process is about to become: all that the manager wrote about it, and what the steps
// on the way to it found out.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/users/user-identity.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/execution-records.h"
#include "core/execution/shared-runtime.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/process/exit-codes.h"

#include <unistd.h>

struct StartedCommand {
    ExecContext context;
    ExecCommand line = {};
    ExecParameters params = {};
    CGroupContext groups;
    ExecSharedRuntime shared = {.netns_storage_socket = {-EBADF, -EBADF},
                                .ipcns_storage_socket = {-EBADF, -EBADF}};
    DynamicCreds dynamic = {};
    ExecRuntime runtime = {.shared = &shared,
                           .dynamic_creds = &dynamic,
                           .ephemeral_copy = nullptr,
                           .ephemeral_storage_socket = {-EBADF, -EBADF}};

    // The unit's user, to whom its files belong. Invalid numbers: the same as the manager's.
    uid_t uid = UID_INVALID;
    gid_t gid = GID_INVALID;
    char *user_name = nullptr, *home = nullptr, *shell = nullptr;
    gid_t *groups_of_user = nullptr;
    size_t n_groups_of_user = 0;

    char **environment = nullptr;
    int user_namespace = -EBADF; // that is still to be entered

    // "+" before a command line takes it out of the sandbox and the unit's root, "!" lets it keep the
    // manager's user.
    bool is_sandboxed() const {
        return params.flags & EXEC_APPLY_SANDBOXING && !(line.flags & EXEC_COMMAND_FULLY_PRIVILEGED);
    }
    bool changes_user() const { return is_sandboxed() && !(line.flags & EXEC_COMMAND_NO_SETUID); }
    bool has_own_root() const {
        return params.flags & EXEC_APPLY_CHROOT && !(line.flags & EXEC_COMMAND_FULLY_PRIVILEGED) &&
               (!empty_or_root(context.root_directory) || context.root_image);
    }
};

// System calls tell their errors beside the result.
inline int checked(long result) { return result < 0 ? -errno : static_cast<int>(result); }

extern int manager_error_fd; // the manager's standard error, whatever becomes of ours

// Ends the process with the status of this name, by which the manager and people know the step that failed.
[[noreturn]] void give_up(const char *status, int error, const char *reason, ...)
    __attribute__((format(printf, 3, 4)));

// A step without which the command must not run.
#define NEED(status, step, ...)                                                                              \
    ({                                                                                                       \
        const int step_result = (step);                                                                      \
        if (step_result < 0)                                                                                 \
            give_up(status, step_result, __VA_ARGS__);                                                       \
        step_result;                                                                                         \
    })

// What containers refuse: there is no right to it, no such thing, or no such call. Where there only is no
// room for more, another try may find some.
constexpr bool is_refusal(int result) {
    return result < 0 && (ERRNO_IS_PRIVILEGE(result) || ERRNO_IS_NOT_SUPPORTED(result) ||
                          ERRNO_IS_DEVICE_ABSENT(result) || result == -EROFS);
}

// A step that the command does without where it is refused: false then.
#define WISH(level, status, step, what)                                                                      \
    ({                                                                                                       \
        const int wish_result = (step);                                                                      \
        if (is_refusal(wish_result))                                                                         \
            log_full_errno(level, wish_result,                                                               \
                           "This machine gives the command no %s, starting it without: %m", what);           \
        else if (wish_result < 0)                                                                            \
            give_up(status, wish_result, "Failed to set up the command's %s: %m", what);                     \
        wish_result >= 0;                                                                                    \
    })

#define NEED_MEMORY(object)                                                                                  \
    ({                                                                                                       \
        auto made = (object);                                                                                \
        NEED("MEMORY", made ? 0 : -ENOMEM, "Out of memory.");                                                \
        static_cast<decltype(made) &&>(made);                                                                \
    })
