#pragma once
// Namespace types as settings and properties write them: "ipc net".
#include "fundamental/api.h"

#include <sched.h>

// The types that settings mean by "all"; that of the clocks isn't among them.
constexpr unsigned long NAMESPACE_FLAGS_ALL =
    CLONE_NEWCGROUP | CLONE_NEWIPC | CLONE_NEWNET | CLONE_NEWNS | CLONE_NEWPID | CLONE_NEWUSER | CLONE_NEWUTS;

CV_API_BEGIN
const char *namespace_single_flag_to_string(unsigned long flag); // NULL unless it is exactly one type
int namespace_flags_from_string(const char *text, unsigned long *ret);
int namespace_flags_to_string(unsigned long flags, char **ret); // NULL when there is none
CV_API_END
