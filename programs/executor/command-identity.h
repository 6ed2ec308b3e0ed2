#pragma once
// The user and the groups of the command, by number and with all that its environment says about them.
#include "programs/executor/started-command.h"

void find_identity(StartedCommand &c);
void tell_identity_to_manager(const StartedCommand &c); // which counts who uses a number
void join_groups(const StartedCommand &c);
