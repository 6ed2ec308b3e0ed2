#pragma once
// Which control-group hierarchies the system has, and where they are mounted.
#include "fundamental/api.h"

CV_API_BEGIN
int cg_all_unified(void);
CV_API_END
