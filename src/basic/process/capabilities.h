#pragma once
// The capabilities of this process.
#include "fundamental/api.h"

CV_API_BEGIN
// 1 or 0.
int have_effective_cap(int capability);
CV_API_END
