#pragma once
// Names of system calls and of the architectures that have them.
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
const char *seccomp_arch_to_string(uint32_t id); // NULL for an unknown one
int seccomp_arch_from_string(const char *name, uint32_t *ret);
// Of the running program's architecture. NULL when there is none; free() releases it.
char *system_call_name(int number);
CV_API_END
