#pragma once
// Runs the programs of a list of directories within one time limit: generators, environment generators and
// hooks. What they print can be gathered: environment generators print variables, which those after them see
// already.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <errno.h>

enum ExecDirFlags : unsigned {
    EXEC_DIR_PARALLEL = 1u << 0, // all at once; only without callbacks
    EXEC_DIR_IGNORE_ERRORS = 1u << 1,
    EXEC_DIR_SET_EXEC_PID = 1u << 2,   // each program finds its own PID in $CORVANE_EXEC_PID
    EXEC_DIR_SKIP_REMAINING = 1u << 3, // exit status 77 ends the run, and is no error
};
CV_FLAGS(ExecDirFlags);

// How a command line of a service is run.
enum ExecCommandFlags : int {
    EXEC_COMMAND_IGNORE_FAILURE = 1 << 0,
    EXEC_COMMAND_FULLY_PRIVILEGED = 1 << 1,
    EXEC_COMMAND_NO_SETUID = 1 << 2,
    EXEC_COMMAND_AMBIENT_MAGIC = 1 << 3,
    EXEC_COMMAND_NO_ENV_EXPAND = 1 << 4,
    _EXEC_COMMAND_FLAGS_INVALID = -EINVAL,
};
CV_FLAGS(ExecCommandFlags);

// Takes the descriptor over.
typedef int (*GatherCallback)(int fd, void *userdata);

enum {
    STDOUT_GENERATE, // reads what one program printed
    STDOUT_COLLECT,  // writes the sum of it to the output file
    STDOUT_CONSUME,  // reads that file in the calling process
    _STDOUT_CONSUME_MAX,
};

CV_API_BEGIN
// 0, the exit status of the first program that failed, or a negative errno value.
int execute_directories(const char *const *directories, usec_t timeout, const GatherCallback *callbacks,
                        void *const *userdata, char **argv, char **envp, ExecDirFlags flags);
// The name is that of the output file. Slot 0 of the arguments is where each program finds its own path.
int execute_strv(const char *name, const char *const *paths, const char *root, usec_t timeout,
                 const GatherCallback *callbacks, void *const *userdata, char **argv, char **envp,
                 ExecDirFlags flags);

// The callbacks for environment generators. Each gets a pointer to an environment block.
int gather_environment_generate(int fd, void *environment);
int gather_environment_collect(int fd, void *environment);
int gather_environment_consume(int fd, void *environment);
extern const GatherCallback gather_environment[_STDOUT_CONSUME_MAX];

const char *exec_command_flags_to_string(ExecCommandFlags flag);
ExecCommandFlags exec_command_flags_from_string(const char *name);
int exec_command_flags_to_strv(ExecCommandFlags flags, char ***ret);
int exec_command_flags_from_strv(const char *const *names, ExecCommandFlags *ret);
// Takes the marks off the front of a command line, "-+/bin/true", and returns what follows. With "@" the
// program's path stands before all arguments.
const char *exec_command_skip_marks(const char *command, ExecCommandFlags *ret_flags, bool *ret_has_path);

// Only returns when the program can't be started.
int fexecve_or_execve(int executable_fd, const char *executable, char *const *argv, char *const *envp);
CV_API_END
