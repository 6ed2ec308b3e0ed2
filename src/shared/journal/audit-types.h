#pragma once
// The types of the kernel's audit records, by number.
#include "fundamental/api.h"

CV_API_BEGIN
const char *audit_type_to_string(int type); // "SERVICE_START"; NULL for a number without a name
CV_API_END
