#pragma once
// Standard input, output and error of the command.
#include "programs/executor/started-command.h"

// All but those to the log service. The terminal is hung up and reset first, where the unit asks for that.
void connect_standard_streams(const StartedCommand &c);
void connect_log(const StartedCommand &c); // which knows who writes by the control group
void give_terminal_to_user(const StartedCommand &c);
// "DEVICE:INODE" when standard error or output goes to the log service, so that programs can tell; else NULL.
OwnedString journal_stream_id(const StartedCommand &c);
