#pragma once
// What makes a command a person's login: a session with the login modules, and a record for "who".
#include "programs/executor/started-command.h"

// Adds the variables that the modules set. A second process stays behind and ends the session after the
// command.
void open_login_session(StartedCommand &c);
void record_login(const StartedCommand &c);
