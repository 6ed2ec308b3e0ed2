#pragma once
// The variables that the command finds, from the least to the most specific: the manager's, those about this
// start, and the unit's own.
#include "programs/executor/started-command.h"

void build_environment(StartedCommand &c);
void add_login_variables(StartedCommand &c, strv_view variables);
