#pragma once
// Users and groups of the system by number and by name.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// A heap copy; the number as text when nobody bears it.
char *uid_to_name(uid_t uid);
char *gid_to_name(gid_t gid);
bool uid_is_valid(uid_t uid); // not the marks for none
bool gid_is_valid(gid_t gid);

// Joins only these groups. An empty list is left out where the user namespace forbids changes.
int maybe_setgroups(size_t n, const gid_t groups[]);
// Becomes root of the user namespace that was entered.
int reset_uid_gid(void);
CV_API_END
