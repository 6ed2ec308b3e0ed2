#pragma once
// Slow or blocking operations run in short-lived child processes, so that the caller never waits for them.
#include "fundamental/api.h"
#include "shared/files/tree-removal.h"

#include <sys/types.h>

CV_API_BEGIN
int asynchronous_sync(pid_t *ret_pid); // with ret_pid the caller reaps the child
// Whoever touches a file system whose server is gone may wait for ever, and a machine would never end. Slow
// disks get all the time that they need.
void wait_until_saved(pid_t helper);
int asynchronous_rm_rf(const char *path, RemoveFlags flags); // positive when a child is at it
CV_API_END
