#pragma once
// Starting a program inside of a control group: the kernel takes ten milliseconds and more to move a process.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// The program finds every signal blocked. It isn't waited for, since its group may be frozen or have used up
// its share of time: when it can't be executed, the process ends with status 203. Negative where the kernel
// or a filter makes no process in that group.
int start_in_group(int group, const char *path, char *const *argv, char *const *envp, pid_t *ret);
CV_API_END
