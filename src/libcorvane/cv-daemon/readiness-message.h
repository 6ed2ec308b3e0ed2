#pragma once
// Tells the service manager how this service is doing.
#include "fundamental/api.h"

CV_API_BEGIN
int cv_notify(int unset_environment, const char *state);
CV_API_END
