#pragma once
// What is mounted below one directory, shown below another as well.
#include "fundamental/api.h"

CV_API_BEGIN
// Mount points that the target has already stay. The result is the first failure; the others are tried all
// the same.
int bind_mount_submounts(const char *source, const char *target);
CV_API_END
