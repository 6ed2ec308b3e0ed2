#pragma once
// The helper that asks for passwords on the terminal while a command-line tool waits for polkit.
#include "shared/bus/bus-connecting.h"

CV_API_BEGIN
// Does nothing where nobody needs to be asked, or nobody could answer.
int polkit_agent_open(void);
int polkit_agent_open_if_enabled(BusTransport transport, bool ask_password);
void polkit_agent_close(void);
CV_API_END
