#pragma once
// How the processes of a unit are stopped.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>
#include <stdio.h>

enum KillMode : int {
    KILL_CONTROL_GROUP, // everything in it
    KILL_PROCESS,       // the main process alone
    KILL_MIXED,         // the main process first, at last everything
    KILL_NONE,
    _KILL_MODE_MAX,
    _KILL_MODE_INVALID = -EINVAL,
};

enum KillWho : int {
    KILL_MAIN,
    KILL_CONTROL,
    KILL_ALL,
    KILL_MAIN_FAIL, // a missing process is a failure
    KILL_CONTROL_FAIL,
    KILL_ALL_FAIL,
    _KILL_WHO_MAX,
    _KILL_WHO_INVALID = -EINVAL,
};

struct KillContext {
    KillMode kill_mode;
    int kill_signal;
    int restart_kill_signal; // 0: kill_signal
    int final_kill_signal;
    int watchdog_signal;
    bool send_sigkill, send_sighup;
};

CV_API_BEGIN
void kill_context_init(KillContext *c);
void kill_context_dump(const KillContext *c, FILE *f, const char *prefix);
DECLARE_NAMES(kill_mode, KillMode);
DECLARE_NAMES(kill_who, KillWho);
CV_API_END

inline int restart_kill_signal(const KillContext *c) {
    return c->restart_kill_signal ? c->restart_kill_signal : c->kill_signal;
}
