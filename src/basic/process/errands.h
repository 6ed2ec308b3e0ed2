#pragma once
// Work that takes as long as others choose. A lasting helper process does it, which shares the descriptors of
// the caller: closing what strangers sent (a file whose file system doesn't answer), removing what they made
// any number of. The helper is for process 1: others close in a child that they never see.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
void begin_errands(void); // the caller has one thread, and calls end_errands() before it executes a program
// Calls the function with a copy of the data, in a process that has the caller's memory of an earlier time
// and no descriptors but the standard ones.
void run_errand(void (*work)(const void *data), const void *data, size_t size);
int asynchronous_close(int fd); // always -EBADF, to store in the closed variable
void asynchronous_close_many(const int *fds, size_t n);
// Before another program takes the caller's place: what is under way goes on, but without descriptors of the
// caller.
void end_errands(void);

// For helper processes, as it uses their alarm clock: whatever the function closes, connections that linger
// aren't waited for.
void without_lingering(void (*close_some)(int fd), int fd);
CV_API_END
