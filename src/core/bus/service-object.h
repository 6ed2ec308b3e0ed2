#pragma once
// What clients may do to a running service.
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
int bus_service_method_bind_mount(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_service_method_mount_image(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_service_method_dump_file_descriptor_store(cv_bus_message *message, void *unit, cv_bus_error *error);
CV_API_END
