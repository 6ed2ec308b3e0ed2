#pragma once
// In which control group a process lies, and what a group's path says of its unit, slice, session, user and
// machine. PID 0 is the calling process. -ENXIO: the path names no such thing.
#include "fundamental/api.h"

#include <sys/types.h>

struct PidRef;

CV_API_BEGIN
// A group as tools take it: a controller, a path, or both with a colon between them.
int cg_split_spec(const char *spec, char **ret_controller, char **ret_path);
int cg_mangle_path(const char *path, char **ret);

int cg_path_decode_unit(const char *cgroup, char **ret_unit);
int cg_path_get_unit(const char *path, char **ret);
int cg_path_get_unit_path(const char *path, char **ret);
int cg_path_get_slice(const char *path, char **ret);
int cg_path_get_session(const char *path, char **ret);
int cg_path_get_owner_uid(const char *path, uid_t *ret);
int cg_path_get_user_unit(const char *path, char **ret);
int cg_path_get_user_slice(const char *path, char **ret);
int cg_path_get_machine_name(const char *path, char **ret);

// Without a controller the service manager's own hierarchy is meant.
int cg_pid_get_path(const char *controller, pid_t pid, char **ret_path);
int cg_pidref_get_path(const char *controller, const PidRef *pid, char **ret_path);
int cg_get_root_path(char **ret_path);
int cg_shift_path(const char *cgroup, const char *root, const char **ret_shifted);
int cg_pid_get_path_shifted(pid_t pid, const char *root, char **ret_cgroup);

int cg_pid_get_unit(pid_t pid, char **ret);
int cg_pidref_get_unit(const PidRef *pid, char **ret);
int cg_pid_get_slice(pid_t pid, char **ret);
int cg_pid_get_session(pid_t pid, char **ret);
int cg_pid_get_owner_uid(pid_t pid, uid_t *ret);
int cg_pid_get_user_unit(pid_t pid, char **ret);
int cg_pid_get_user_slice(pid_t pid, char **ret);
int cg_pid_get_machine_name(pid_t pid, char **ret);
CV_API_END
