#pragma once
// The manager leaves its state below /run for a reload, a new manager program and a new root. These look
// whether there is room for it.
#include "libcorvane/cv-bus/bus-error.h"

CV_API_BEGIN
// The message says what is refused otherwise.
int verify_run_space_and_log(const char *message);
CV_API_END

int verify_run_space(const char *message, cv_bus_error *error);
// Goes on with a warning, which says what may go wrong.
int verify_run_space_permissive(const char *message, cv_bus_error *error);
