#pragma once
// Waits for a lock with a time limit.
#include "basic/files/file-locks.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

CV_API_BEGIN
// -ETIMEDOUT when the lock stays busy, -EAGAIN when the caller didn't want to wait.
int lock_generic_with_timeout(int fd, LockType type, int operation, usec_t timeout);
CV_API_END
