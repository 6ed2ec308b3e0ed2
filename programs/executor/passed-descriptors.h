#pragma once
// The sockets and files that the command is given, numbered from 3 on.
#include "programs/executor/started-command.h"

void open_passed_files(StartedCommand &c);
void number_passed_descriptors(StartedCommand &c); // everything else is closed when the program runs
