#pragma once
// How the kernel treats the process: scheduling, limits, and what happens when memory is short.
#include "programs/executor/started-command.h"

void set_process_attributes(const StartedCommand &c);
void allow_resource_limits(const StartedCommand &c); // as long as root's rights allow that
void set_resource_limits(const StartedCommand &c);   // they may stand in the way of everything before
