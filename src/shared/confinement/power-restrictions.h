#pragma once
// Each of these takes one kind of power from the calling thread and all that it starts, for good.
#include "fundamental/api.h"

#include <stdint.h>

struct Set;

CV_API_BEGIN
int seccomp_restrict_namespaces(unsigned long retain); // clone flags of the types that stay
int seccomp_protect_sysctl(void);
int seccomp_protect_syslog(void);
int seccomp_protect_hostname(void);
int seccomp_restrict_realtime_full(int error_code); // what refused calls fail with
int seccomp_memory_deny_write_execute(void);        // the number of architectures where it is in force
int seccomp_lock_personality(unsigned long personality);
int seccomp_restrict_suid_sgid(void);
int seccomp_suppress_sync(void); // writing to storage succeeds without doing anything
int seccomp_restrict_address_families(Set *address_families, bool allow_list);
CV_API_END
