#pragma once
// The top-level directories and links that an operating system's tree needs before anything runs in it.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// Makes what is missing and leaves the rest alone. Invalid ids: the caller's own.
int base_filesystem_create(const char *root, uid_t uid, gid_t gid);
int base_filesystem_create_fd(int fd, const char *root, uid_t uid, gid_t gid);
CV_API_END
