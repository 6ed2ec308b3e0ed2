/*
 * Answers how the process was started from its arguments and from CORVANE_EXEC_PID, keeping no
 * state of its own.
 */
#include "basic/process/invocation.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "fundamental/text-basics.h"

#include <stdlib.h>

bool invoked_as(char **argv, const char *token) {
    return argv && !is_empty(argv[0]) && !is_empty(token) && strstr(last_path_component(argv[0]), token);
}

bool invoked_by_corvane() {
    const char *value = getenv("CORVANE_EXEC_PID");
    if (!value)
        return false;
    if (streq(value, "*"))
        return true;
    pid_t pid;
    const int r = parse_pid(value, &pid);
    if (r < 0) {
        (void) log_debug_errno(r, "Failed to parse \"CORVANE_EXEC_PID=%s\", ignoring: %m", value);
        return false;
    }
    // Children inherit the variable, so that it is set isn't enough: with "CORVANE_EXEC_PID=100",
    // process 100 gets true and its child 101 false.
    return pid == getpid_cached();
}

bool argv_looks_like_help(int argc, char **argv) {
    return argc <= 1 || streq(argv[1], "help") || strv_contains(argv, "--help") || strv_contains(argv, "-h");
}
