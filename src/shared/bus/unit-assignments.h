#pragma once
// Settings of units as users give them to command-line tools, "MemoryMax=50%", become records that the
// service manager takes. What a tool builds is an array of them, "a(sv)", which it opens before and closes
// after.
#include "basic/process/process-reference.h"
#include "basic/units/unit-kinds.h"
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
// 1, or an error that the user has been told about. After one the message is of no use.
int bus_append_unit_property_assignment(cv_bus_message *m, UnitType type, const char *assignment);
int bus_append_unit_property_assignment_many(cv_bus_message *m, UnitType type, char **assignments); // 0

// The process that a new scope begins with.
int bus_append_scope_pidref(cv_bus_message *m, const PidRef *process);
CV_API_END
