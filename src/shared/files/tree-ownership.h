#pragma once
// Gives a whole tree to another user, and takes away what access lists granted to others.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// 1: done, 0: the top was right already and everything below is taken to be. Modes keep the bits of the mask.
int path_chown_recursive(const char *path, uid_t uid, gid_t gid, mode_t mask, int flags);
int fd_chown_recursive(int fd, uid_t uid, gid_t gid, mode_t mask);
CV_API_END
