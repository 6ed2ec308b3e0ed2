#include "core/unit-types/automount.h"

static constexpr NameTable<AutomountResult, _AUTOMOUNT_RESULT_MAX> results{{
    {AUTOMOUNT_SUCCESS, "success"},
    {AUTOMOUNT_FAILURE_RESOURCES, "resources"},
    {AUTOMOUNT_FAILURE_UNMOUNTED, "unmounted"},
    {AUTOMOUNT_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {AUTOMOUNT_FAILURE_MOUNT_START_LIMIT_HIT, "mount-start-limit-hit"},
}};
DEFINE_NAMES(automount_result, AutomountResult, results);
