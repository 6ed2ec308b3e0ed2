#include "core/unit-types/mount.h"

static constexpr NameTable<MountExecCommand, _MOUNT_EXEC_COMMAND_MAX> commands{{
    {MOUNT_EXEC_MOUNT, "ExecMount"},
    {MOUNT_EXEC_UNMOUNT, "ExecUnmount"},
    {MOUNT_EXEC_REMOUNT, "ExecRemount"},
}};
DEFINE_NAMES(mount_exec_command, MountExecCommand, commands);

static constexpr NameTable<MountResult, _MOUNT_RESULT_MAX> results{{
    {MOUNT_SUCCESS, "success"},
    {MOUNT_FAILURE_RESOURCES, "resources"},
    {MOUNT_FAILURE_TIMEOUT, "timeout"},
    {MOUNT_FAILURE_EXIT_CODE, "exit-code"},
    {MOUNT_FAILURE_SIGNAL, "signal"},
    {MOUNT_FAILURE_CORE_DUMP, "core-dump"},
    {MOUNT_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {MOUNT_FAILURE_PROTOCOL, "protocol"},
}};
DEFINE_NAMES(mount_result, MountResult, results);
