#pragma once
// A mount point that is mounted when somebody first looks into it.
#include "core/units/unit.h"

#include <sys/types.h>

enum AutomountResult : int {
    AUTOMOUNT_SUCCESS,
    AUTOMOUNT_FAILURE_RESOURCES,
    AUTOMOUNT_FAILURE_UNMOUNTED,
    AUTOMOUNT_FAILURE_START_LIMIT_HIT,
    AUTOMOUNT_FAILURE_MOUNT_START_LIMIT_HIT,
    _AUTOMOUNT_RESULT_MAX,
    _AUTOMOUNT_RESULT_INVALID = -EINVAL,
};

struct Automount {
    static constexpr UnitType unit_type = UNIT_AUTOMOUNT;
    Unit meta;

    char *where, *extra_options;
    mode_t directory_mode;
    usec_t timeout_idle_usec; // 0: mounted for good

    AutomountState state, deserialized_state;
    AutomountResult result;

    int pipe_fd; // the kernel's requests
    cv_event_source *pipe_event_source;
    dev_t dev_id;
    Set *tokens, *expire_tokens; // requests to mount and to unmount that wait for an answer
    cv_event_source *expire_event_source;
};

CV_API_BEGIN
DECLARE_NAMES(automount_result, AutomountResult);
CV_API_END
