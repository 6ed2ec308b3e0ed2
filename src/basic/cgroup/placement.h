#pragma once
// In which control group a process lies, and what the path says of its unit, user and session.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
int cg_pid_get_path(const char *controller, pid_t pid, char **ret);
int cg_get_root_path(char **ret); // the group of process 1
CV_API_END
