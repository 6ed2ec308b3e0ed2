#pragma once
// Who the calling process is: its cached PID, its main thread, whether it reaps orphans and whether it is
// root.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
pid_t getpid_cached(void);
// For children of a raw clone(); fork() does it by itself.
void reset_cached_pid(void);
bool is_main_thread(void);

// Whether this is the machine's service manager, which nothing may hold up. Containers run any program as
// process 1.
bool is_service_manager(void);
void become_service_manager(void);

int is_reaper_process(void);
int make_reaper_process(bool on);
int must_be_root(void);
CV_API_END

extern pid_t cached_pid; // positive once it is known
// The cached PID for hot paths: most often this is one look into memory.
inline pid_t getpid_inline() {
    const pid_t known = __atomic_load_n(&cached_pid, __ATOMIC_RELAXED);
    return known > 0 ? known : getpid_cached();
}
