#pragma once
// Starts helper programs that live as long as the caller, such as agents that ask for passwords on its
// terminal.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

CV_API_BEGIN
// The arguments begin with the program's name and end with NULL. Only the given descriptors stay open.
int fork_agent(const char *name, const int except_fds[], size_t n_except_fds, pid_t *ret_pid,
               const char *path, ...) __attribute__((sentinel));
CV_API_END
