#pragma once
// Work that takes as long as others choose. A lasting helper process does it, which shares the descriptors of
// the caller: closing what strangers sent (a file whose file system doesn't answer), removing what they made
// any number of. It is for service managers.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
// For a program with one thread, which collects its children one by one and calls end_background_work()
// before another program takes its place.
void begin_background_work(void);
// Calls the function with a copy of the data, in a process that has the caller's memory of an earlier time
// and no descriptors but the standard ones.
void run_in_background(void (*work)(const void *data), const void *data, size_t size);
// Always -EBADF, to store in the closed variable. Programs without background work have it closed by a child
// that they never see.
int asynchronous_close(int fd);
// What strangers sent. Programs without background work have the time to close it themselves.
void close_received(const int *fds, size_t n);
// What is under way goes on, but without descriptors of the caller.
void end_background_work(void);

// For helper processes, as it uses their alarm clock: whatever the function closes, connections that linger
// aren't waited for.
void without_lingering(void (*close_some)(int fd), int fd);
CV_API_END
