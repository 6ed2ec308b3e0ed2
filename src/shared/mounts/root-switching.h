#pragma once
// Makes another directory the root of the mount namespace.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum SwitchRootFlags : unsigned {
    SWITCH_ROOT_CLEAN_OLD_ROOT = 1u << 0, // a root in memory gives it back
    SWITCH_ROOT_NO_SYNC = 1u << 1,
    SWITCH_ROOT_RUN_RECURSIVE = 1u << 2, // take along all that is mounted below /run
};
CV_FLAGS(SwitchRootFlags);

CV_API_BEGIN
// For process 1. The kernel's file systems come along, and the old root stays at the given place below the
// new one.
int switch_root(const char *new_root, const char *old_root_after, SwitchRootFlags flags);
// For a process that is getting a namespace of its own.
int mount_switch_root_full(const char *path, unsigned long propagation, bool force_move);
CV_API_END
