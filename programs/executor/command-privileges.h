#pragma once
// What the command may do: capabilities, labels of the security modules, keys, and the rules that the kernel
// applies to its system calls. In this order, since each step takes rights that the one before needs.
#include "programs/executor/started-command.h"

void open_session_keyring(const StartedCommand &c);
// Those that the steps below call, while the file system is still the host's.
void open_libraries_for_rights(const StartedCommand &c);
void restrict_file_systems(const StartedCommand &c);
void set_security_labels(const StartedCommand &c, const char *program);
void become_user(const StartedCommand &c); // what is left of root's rights goes when the program runs
void filter_system_calls(const StartedCommand &c);
