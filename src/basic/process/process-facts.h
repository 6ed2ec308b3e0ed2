#pragma once
// What /proc tells about a process. A PID of 0 is the caller; a process that is gone gives -ESRCH.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"

#include <dirent.h>
#include <errno.h>
#include <stddef.h>
#include <sys/types.h>

enum ProcessCmdlineFlags : unsigned {
    PROCESS_CMDLINE_COMM_FALLBACK = 1u << 0, // "[name]" for a process without a command line
    PROCESS_CMDLINE_USE_LOCALE = 1u << 1,    // let 8-bit characters through where the locale isn't UTF-8
    PROCESS_CMDLINE_QUOTE = 1u << 2,         // for a shell
    PROCESS_CMDLINE_QUOTE_POSIX = 1u << 3,
};
CV_FLAGS(ProcessCmdlineFlags);

constexpr int OOM_SCORE_ADJ_MIN = -1000;
constexpr int OOM_SCORE_ADJ_MAX = 1000;
constexpr unsigned long PERSONALITY_INVALID = 0xffffffffUL;

CV_API_BEGIN
int get_process_state(pid_t pid);
int pid_is_alive(pid_t pid);    // neither gone nor a zombie
int pid_is_unwaited(pid_t pid); // not gone
int pid_is_my_child(pid_t pid);
int pid_is_kernel_thread(pid_t pid);
int pid_from_same_root_fs(pid_t pid);

int get_process_ppid(pid_t pid, pid_t *ret);
int pid_get_comm(pid_t pid, char **ret);
int pid_get_cmdline(pid_t pid, size_t max_columns, ProcessCmdlineFlags flags, char **ret);
int pid_get_cmdline_strv(pid_t pid, ProcessCmdlineFlags flags, char ***ret);
int pid_get_uid(pid_t pid, uid_t *ret);
int get_process_gid(pid_t pid, gid_t *ret);
int get_process_capeff(pid_t pid, char **ret);
int get_process_umask(pid_t pid, mode_t *ret);
int get_process_exe(pid_t pid, char **ret);
int get_process_cwd(pid_t pid, char **ret);
int get_process_root(pid_t pid, char **ret);
int get_process_threads(pid_t pid);
// One variable a line.
int get_process_environ(pid_t pid, char **ret);
// 1 with the value, 0 when it isn't set.
int getenv_for_pid(pid_t pid, const char *name, char **ret);

// The first process of a registered container, 1 for ".host".
int container_get_leader(const char *machine, pid_t *ret);

int proc_dir_open(DIR **ret);
// 1 with the next process, 0 at the end.
int proc_dir_read(DIR *proc, pid_t *ret);

bool oom_score_adjust_is_valid(int value);
int get_oom_score_adjust(int *ret);
int set_oom_score_adjust(int value);
// 1: as asked, 0: as near as the limits allow.
int setpriority_closest(int priority);

int sched_policy_to_string_alloc(int policy, char **ret);
int sched_policy_from_string(const char *name);
int ioprio_class_to_string_alloc(int ioprio_class, char **ret);
int ioprio_class_from_string(const char *name);
int ioprio_parse_priority(const char *text, int *ret);
const char *sigchld_code_to_string(int code);
int sigchld_code_from_string(const char *name);

int safe_personality(unsigned long personality);
int opinionated_personality(unsigned long *ret);
unsigned long personality_from_string(const char *name);
const char *personality_to_string(unsigned long personality);
CV_API_END

// A file of a process for one call: open(ProcPath(pid, "stat"), …). A PID of 0 is the caller.
struct ProcPath {
    char text[64];

    ProcPath(pid_t pid, const char *name);
    operator const char *() const { return text; }
};

// Reads /proc/PID/stat and finds the fields that follow the name, which may itself hold any character.
int read_process_stat(pid_t pid, OwnedString *buffer, const char **ret_fields);
