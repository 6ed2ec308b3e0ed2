#pragma once
// Mounts whose files belong to other users than on the disk, by the user namespace that they are seen
// through.
#include "fundamental/api.h"

#include <errno.h>
#include <sys/types.h>

enum RemountIdmapping : int {
    REMOUNT_IDMAP_SHIFT,           // the users from 0 on become those from the shift on
    REMOUNT_IDMAP_SHIFT_HOST_ROOT, // and the host's root becomes the last user
    REMOUNT_IDMAP_OWNER,           // only the owner becomes the first of them
    _REMOUNT_IDMAPPING_MAX,
    _REMOUNT_IDMAPPING_INVALID = -EINVAL,
};

CV_API_BEGIN
int make_userns(uid_t shift, uid_t range, uid_t owner, RemountIdmapping idmapping);

// Replace the mounts at the paths; one that lies below another comes later in the list.
int remount_idmap_fd(char **paths, int userns_fd);
int remount_idmap(char **paths, uid_t shift, uid_t range, uid_t owner, RemountIdmapping idmapping);
CV_API_END
