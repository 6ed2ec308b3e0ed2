#pragma once
// A unit's directory or PID file may lie in a directory of another user, who can put links there. They aren't
// followed: what they lead to isn't the unit's.
#include "basic/files/safe-lookup.h"

#include <errno.h>
#include <unistd.h>

// The directory that holds the last part of the path, and that part's name.
inline int open_parent_of_unit_directory(const char *path, char **ret_name) {
    constexpr ChaseFlags last_as_it_is = CHASE_NOFOLLOW_FINAL;
    if (geteuid() != 0) // all of it is the user's own
        return chase_and_open_parent(path, nullptr, last_as_it_is, ret_name);
    const int fd = chase_and_open_parent(path, nullptr, last_as_it_is | CHASE_SAFE_OWNERSHIP, ret_name);
    return fd == -ENOLINK
               ? chase_and_open_parent(path, nullptr, last_as_it_is | CHASE_REFUSE_SYMLINKS, ret_name)
               : fd;
}
