#pragma once
// The methods of "io.corvane.service", which every daemon can offer: add vl_interface_io_corvane_service to a
// server and bind these to their names.
#include "shared/varlink/varlink-link.h"

CV_API_BEGIN
int varlink_method_ping(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags, void *userdata);
int varlink_method_set_log_level(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                                 void *userdata);
CV_API_END
