#pragma once
// What the command sees of the system: the file system, the network, users and the host's name.
#include "programs/executor/started-command.h"

// While /proc is the host's and can be written. An ordinary user enters it at once, and may then make the
// others; root enters it when its rights have done their work.
void make_user_namespace(StartedCommand &c);
void enter_user_namespace(const StartedCommand &c);
void enter_shared_namespaces(const StartedCommand &c); // network and IPC, which units can have in common
void set_up_file_system(const StartedCommand &c);
void enter_working_directory(const StartedCommand &c);
