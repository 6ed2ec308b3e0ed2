#pragma once
// Descriptors as /proc shows them: their paths, and opening the same file anew.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

constexpr size_t PROC_FD_PATH_MAX = sizeof("/proc/self/fd/") - 1 + 12;
constexpr size_t PROC_PID_FD_PATH_MAX = sizeof("/proc//fd/") - 1 + 24;

CV_API_BEGIN
char *format_proc_fd_path(char buffer[PROC_FD_PATH_MAX], int fd);
char *format_proc_pid_fd_path(char buffer[PROC_PID_FD_PATH_MAX], pid_t pid, int fd);

// A new descriptor for the same file, with its own flags and position.
int fd_reopen(int fd, int flags);
// The given descriptor when its flags agree in the bits of the mask, else a new one that *ret_new_fd holds,
// too.
int fd_reopen_condition(int fd, int flags, int mask, int *ret_new_fd);
int fd_get_path(int fd, char **ret);
// 1 or 0, or negative when it can't be told.
int proc_mounted(void);
CV_API_END

// The path of a descriptor for one call: mount(ProcFdPath(fd), …).
struct ProcFdPath {
    char text[PROC_FD_PATH_MAX];

    explicit ProcFdPath(int fd) { format_proc_fd_path(text, fd); }
    operator const char *() const { return text; }
};

// What a missing path below /proc/self/fd means: no such descriptor, or no /proc.
int proc_fd_enoent_errno(void);
