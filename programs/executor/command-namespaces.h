#pragma once
// What the command sees of the system: the file system, the network, users and the host's name.
#include "programs/executor/started-command.h"

void enter_user_namespace(const StartedCommand &c); // as an ordinary user
void make_user_namespace(StartedCommand &c); // as root, who enters it when there is nothing else left to do
void enter_shared_namespaces(const StartedCommand &c); // network and IPC, which units can have in common
void set_up_file_system(const StartedCommand &c);
void enter_working_directory(const StartedCommand &c);
