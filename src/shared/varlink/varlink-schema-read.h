#pragma once
// Reads interface-definition text into a description, and tells whether a description follows the rules.
#include "fundamental/api.h"

struct VarlinkInterface;

CV_API_BEGIN
// The counters are optional; they move on from the values they hold, and stand at the fault after a failure.
int varlink_idl_parse(const char *text, unsigned *line, unsigned *column, VarlinkInterface **ret);

// 0, or the first rule that the description breaks, which is logged at the given level.
int varlink_idl_consistent(const VarlinkInterface *interface, int level);

bool varlink_idl_interface_name_is_valid(const char *name);
bool varlink_idl_symbol_name_is_valid(const char *name);
bool varlink_idl_field_name_is_valid(const char *name);
CV_API_END
