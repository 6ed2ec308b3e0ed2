#pragma once
// What comes after a manager: another manager that goes on with its units, a new root, or the machine's end.
#include "core/manager/manager.h"

#include <sys/resource.h>

constexpr char INSTALLED_MANAGER[] = "/usr/lib/corvane/corvane";

struct Program {
    const char *path;   // of this program, or of what has taken its place
    char **arguments;   // as it was started
    rlimit usual_files; // the limit of open files before it was raised for the manager itself
};

// These come back only where the state of the units can't be written down: then the manager goes on.
void hand_over_to_new_manager(OwnedManager &m, const Program &program);
// From an initrd to the real system, or from this user space to a fresh one, which may have the same root.
void go_on_in_next_root(OwnedManager &m, const Program &program);

// Whether file systems, clock and hardware are ours. In a container they are the host's.
bool owns_machine();
[[noreturn]] void end_machine(OwnedManager m);
// The kernel panics without process 1, so it stays, and offers a shell. A container can simply end.
[[noreturn]] void give_up();

// The state that an old manager left in a descriptor, and all that it names.
int take_over_state(int fd, FILE **ret_state, FDSet **ret_fds);
