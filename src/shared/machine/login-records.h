#pragma once
// The accounting files utmp and wtmp: boots, shutdowns, run levels and the processes that serve logins.
// A missing file is no error. The C library keeps one position for the whole process: call from one thread.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// Run levels are characters, such as '5'.
int utmp_get_runlevel(int *ret_runlevel, int *ret_previous);

int utmp_put_shutdown(void);
int utmp_put_reboot(usec_t timestamp); // 0: now
// A previous level of 0 is looked up; the same level again isn't recorded.
int utmp_put_runlevel(int runlevel, int previous);
// The type is how far the process will get: INIT_PROCESS, LOGIN_PROCESS or USER_PROCESS.
int utmp_put_init_process(const char *id, pid_t pid, pid_t sid, const char *line, int ut_type,
                          const char *user);
int utmp_put_dead_process(const char *id, pid_t pid, int code, int status);
CV_API_END
