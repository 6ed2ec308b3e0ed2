#pragma once
// The connection of this process to the kernel's audit log.
#include "fundamental/api.h"

CV_API_BEGIN
int get_audit_fd(void);    // opened by the first call
void close_audit_fd(void); // for good
CV_API_END
