#pragma once
// The manager as an object on the bus.
#include "core/manager/manager.h"

CV_API_BEGIN
// A reload and a new manager program need room for their state.
int verify_run_space_and_log(const char *message);
CV_API_END
