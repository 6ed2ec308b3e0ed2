#pragma once
// The highest capability that the running kernel knows, at most 62.
#include "fundamental/api.h"

CV_API_BEGIN
unsigned cap_last_cap(void);
CV_API_END
