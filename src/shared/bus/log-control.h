#pragma once
// Lets a privileged client read and change how much a daemon logs and where to, and the commands for that.
#include "shared/bus/object-trees.h"
#include "shared/bus/property-values.h"

CV_API_BEGIN
extern const BusObjectImplementation log_control_object;

CV_PROPERTY_GETTER(bus_property_get_log_level);
CV_PROPERTY_SETTER(bus_property_set_log_level);
CV_PROPERTY_GETTER(bus_property_get_log_target);
CV_PROPERTY_SETTER(bus_property_set_log_target);
CV_PROPERTY_GETTER(bus_property_get_syslog_identifier);

// The verb ends in "log-level" or "log-target". Without a value it prints the present one.
int verb_log_control_common(cv_bus *bus, const char *destination, const char *verb, const char *value);
CV_API_END
