#pragma once
// Closes all descriptors above standard error but some, before another program runs.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
int close_all_fds(const int except[], size_t n);
// For signal handlers and children of a process with threads: neither allocates nor opens anything.
int close_all_fds_without_malloc(const int except[], size_t n);

// The highest number that a descriptor of this process may have.
int get_max_fd(void);
// The highest limit that the kernel grants any process.
int read_nr_open(void);
CV_API_END
