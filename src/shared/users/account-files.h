#pragma once
// Users and groups that files define, one JSON record each: "lena.user" or "1000.user", with the part that
// only root may read in "lena.user-privileged".
#include "shared/users/account-types.h"

// Earlier ones win.
#define USERDB_DROPIN_DIRECTORIES                                                                            \
    "/etc/userdb\0"                                                                                          \
    "/run/userdb\0"                                                                                          \
    "/run/host/userdb\0"                                                                                     \
    "/usr/local/lib/userdb\0"                                                                                \
    "/usr/lib/userdb\0"

CV_API_BEGIN
// Without a path the directories are searched. -ESRCH: there is no such file, -EINVAL: it defines another
// account.
int dropin_user_record_by_name(const char *name, const char *path, UserdbFlags flags, UserRecord **ret);
int dropin_user_record_by_uid(uid_t uid, const char *path, UserdbFlags flags, UserRecord **ret);
int dropin_group_record_by_name(const char *name, const char *path, UserdbFlags flags, GroupRecord **ret);
int dropin_group_record_by_gid(gid_t gid, const char *path, UserdbFlags flags, GroupRecord **ret);
CV_API_END
