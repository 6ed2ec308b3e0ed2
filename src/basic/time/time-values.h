#pragma once
// Reading the clocks, and times in the kernel's own structures.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <sys/time.h>
#include <time.h>

CV_API_BEGIN
usec_t now(clockid_t clock);
nsec_t now_nsec(clockid_t clock);

// A time out of range loads as infinity, and infinity is stored as -1 in both fields. Storing returns its
// target.
usec_t timespec_load(const struct timespec *ts);
nsec_t timespec_load_nsec(const struct timespec *ts);
usec_t timeval_load(const struct timeval *tv);
struct timespec *timespec_store(struct timespec *ts, usec_t time);
struct timespec *timespec_store_nsec(struct timespec *ts, nsec_t time);
struct timeval *timeval_store(struct timeval *tv, usec_t time);
CV_API_END
