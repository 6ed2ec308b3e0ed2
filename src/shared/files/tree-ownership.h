#pragma once
// Gives a whole tree to another user, and takes away what access lists granted to others.
#include "fundamental/api.h"

#include <sys/stat.h>
#include <sys/types.h>

// Until all is done, the top has a special bit that means nothing there, and is root's or in root's group, to
// which nobody else can give it.
constexpr mode_t TREE_IS_HALFWAY = S_ISUID;
constexpr bool tree_is_halfway(const struct stat &top) {
    return (top.st_mode & (TREE_IS_HALFWAY | S_ISGID)) == TREE_IS_HALFWAY &&
           (top.st_uid == 0 || top.st_gid == 0);
}

CV_API_BEGIN
// 1: done, 0: the top was right already and everything below is taken to be. Modes keep the bits of the mask.
int path_chown_recursive(const char *path, uid_t uid, gid_t gid, mode_t mask, int flags);
int fd_chown_recursive(int fd, uid_t uid, gid_t gid, mode_t mask);
CV_API_END
