#pragma once
// The directories that a unit gets for its state, logs and so on: made, given to its user, and linked.
#include "programs/executor/started-command.h"

void make_unit_directories(const StartedCommand &c);
// What the environment says about them: "RUNTIME_DIRECTORY=/run/a:/run/b".
OwnedStrings directory_variables(const StartedCommand &c);
// Where a directory is on the host, and where the unit finds it.
OwnedString directory_on_host(const StartedCommand &c, int type, const char *item);
OwnedString directory_for_unit(const StartedCommand &c, int type, const char *item);
