#pragma once
// Shared memory, semaphores and message queues that a user or group leaves behind.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// 1: something was found, and removed if asked for; 0: nothing; negative: something couldn't be removed.
// Anybody may give numbered objects to a user, so only those that he made are found without being removed.
int clean_ipc_internal(uid_t uid, gid_t gid, bool rm);
int clean_ipc_by_uid(uid_t uid);
int clean_ipc_by_gid(gid_t gid);
void clean_ipc_soon(uid_t uid, gid_t gid); // neither is root's
CV_API_END
