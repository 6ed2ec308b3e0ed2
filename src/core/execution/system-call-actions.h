#pragma once
// What happens at a filtered system call, beside the filter's own action: an errno value, or the end of the
// process.
#include "basic/log/error-names.h"
#include "shared/confinement/system-call-filters.h"

#include <stdio.h>

struct ActionText {
    char text[32];
};
inline ActionText action_text(int action) {
    ActionText result;
    const char *name = action == SECCOMP_ERRNO_KILL ? "kill" : errno_to_name(action);
    if (name)
        snprintf(result.text, sizeof result.text, "%s", name);
    else
        snprintf(result.text, sizeof result.text, "%d", action);
    return result;
}
