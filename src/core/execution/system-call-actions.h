#pragma once
// What happens at a filtered system call, beside the filter's own action: an errno value, or the end of the
// process.
#include "basic/log/error-names.h"

#include <stdint.h>
#include <stdio.h>

constexpr int SYSTEM_CALL_KILLS = INT32_MAX - 1; // in place of an errno value

struct ActionText {
    char text[32];
};
inline ActionText action_text(int action) {
    ActionText result;
    const char *name = action == SYSTEM_CALL_KILLS ? "kill" : errno_to_name(action);
    if (name)
        snprintf(result.text, sizeof result.text, "%s", name);
    else
        snprintf(result.text, sizeof result.text, "%d", action);
    return result;
}
