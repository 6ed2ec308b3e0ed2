#pragma once
// What exit codes of programs mean, and which ends of a process count as clean.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "shared/collections/bit-sets.h"

#include <stdint.h>

// Who gave a code its meaning.
enum ExitStatusClass : unsigned {
    EXIT_CLASS_LIBC = 1u << 0,
    EXIT_CLASS_MANAGER = 1u << 1, // the executor couldn't start the program
    EXIT_CLASS_LSB = 1u << 2,     // init scripts
    EXIT_CLASS_BSD = 1u << 3,
    EXIT_CLASS_ALL = EXIT_CLASS_LIBC | EXIT_CLASS_MANAGER | EXIT_CLASS_LSB | EXIT_CLASS_BSD,
};
CV_FLAGS(ExitStatusClass);

// Those that programs of the manager end with.
enum : int { EXIT_GROUP = 216, EXIT_USER = 217, EXIT_CGROUP = 219, EXIT_NETWORK = 225, EXIT_CHOWN = 235 };

struct ExitStatusMapping {
    const char *name; // NULL for a code without a meaning
    ExitStatusClass status_class;
};

// A zeroed set is empty.
struct ExitStatusSet {
    Bitmap status;
    Bitmap signal;
};

enum ExitCleanMode {
    EXIT_CLEAN_AS_DAEMON, // some signals are a usual end
    EXIT_CLEAN_AS_COMMAND,
};

CV_API_BEGIN
extern const ExitStatusMapping exit_status_mappings[256];

// NULL when the code has no name in these classes.
const char *exit_status_to_string(int code, ExitStatusClass classes);
const char *exit_status_class(int code);
int exit_status_from_string(const char *text); // a name or a number

// The code is that of siginfo_t: CLD_EXITED and its likes.
bool is_clean_exit(int code, int status, ExitCleanMode mode, const ExitStatusSet *success_status);
bool exit_status_set_test(const ExitStatusSet *set, int code, int status);
bool exit_status_set_is_empty(const ExitStatusSet *set);
void exit_status_set_free(ExitStatusSet *set); // empties it
CV_API_END
