#pragma once
// The login that the kernel's audit subsystem counts a process to. PID 0 is the caller.
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

CV_API_BEGIN
// -ENODATA for processes that no login started.
int audit_session_from_pid(pid_t pid, uint32_t *ret);
int audit_loginuid_from_pid(pid_t pid, uid_t *ret);
// Whether the subsystem is there and talks to us.
bool use_audit(void);
CV_API_END
