#pragma once
// What clients may do to a scope.
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
int bus_scope_method_abandon(cv_bus_message *message, void *scope, cv_bus_error *error);
CV_API_END
