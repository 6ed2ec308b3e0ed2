#pragma once
// Closes descriptors whose ends may take their time, such as a connection that lingers or a file whose file
// system doesn't answer, in a short-lived child process.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
int asynchronous_close(int fd); // always -EBADF, to store in the closed variable
void asynchronous_close_many(const int *fds, size_t n);
CV_API_END
