#pragma once
// Makes files, directories, links and nodes that bear the security label which the policy gives their path.
// Without a policy these do what their plain namesakes do.
#include "basic/files/directory-making.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stdio.h>
#include <sys/types.h>

struct timespec;

enum LabelFixFlags : unsigned {
    LABEL_IGNORE_ENOENT = 1u << 0,
    LABEL_IGNORE_EROFS = 1u << 1,
};
CV_FLAGS(LabelFixFlags);

CV_API_BEGIN
// Programs that make files call one of these first. The second reads the policy only when it is needed.
int mac_init(void);
int mac_init_lazy(void);

// Gives an existing file the label that the policy has for the path.
int label_fix_full(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags);

int mkdirat_label(int dir_fd, const char *path, mode_t mode);
int mkdirat_safe_label(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags);
int mkdirat_parents_label(int dir_fd, const char *path, mode_t mode);
int mkdir_parents_safe_label(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                             MkdirFlags flags);
int mkdir_p_label(const char *path, mode_t mode);
int btrfs_subvol_make_label(const char *path);

// For paths of a unit's settings, with CHASE_TO_WRITE: a directory and all above it; and the directory of
// a file, made if it is missing, with the file's name.
int mkdir_among_others(const char *path, mode_t mode);
int make_parent_among_others(const char *path, mode_t mode, char **ret_name);

int symlink_label(const char *old_path, const char *new_path);
int symlink_atomic_full_label(const char *from, const char *to, bool make_relative);
int mknod_label(const char *path, mode_t mode, dev_t device);

int write_string_file_atomic_label_ts(const char *path, const char *line, const struct timespec *ts);
int write_env_file_label(int dir_fd, const char *path, char **headers, char **assignments);
int write_vconsole_conf_label(char **assignments);
// The temporary file bears the label of the target.
int fopen_temporary_at_label(int dir_fd, const char *target, const char *path, FILE **ret_file,
                             char **ret_temp_path);

// Keeps ordinary users from logging in from now on.
int create_shutdown_run_nologin_or_warn(void);
CV_API_END
