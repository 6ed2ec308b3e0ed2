#pragma once
// Temporary files and directories, and moving a finished one to its final name, so that readers never see
// half. A linkable file has a temporary path, or none while the file system lets it live without a name.
//
// Settings and whatever else must outlive a boot are written so, and moved with LINK_TMPFILE_REPLACE and
// LINK_TMPFILE_SYNC: after a power cut there is the old file or the new one, and once the call has returned,
// the new one.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stdio.h>

enum LinkTmpfileFlags : unsigned {
    LINK_TMPFILE_REPLACE = 1u << 0, // without it the target must not exist
    LINK_TMPFILE_SYNC = 1u << 1,    // what lies in memory anyway costs nothing
};
CV_FLAGS(LinkTmpfileFlags);

CV_API_BEGIN
int mkostemp_safe(char *pattern);
int fmkostemp_safe(char *pattern, const char *mode, FILE **ret);
int open_tmpfile_unlinkable(const char *directory, int flags);
int open_tmpfile_linkable_at(int dir_fd, const char *target, int flags, char **ret_path);
int fopen_tmpfile_linkable(const char *target, int flags, char **ret_path, FILE **ret_file);
int fopen_temporary_at(int dir_fd, const char *target, FILE **ret_file, char **ret_path);
int fopen_temporary_child_at(int dir_fd, const char *directory, FILE **ret_file, char **ret_path);
int mkdtemp_malloc(const char *pattern, char **ret);
int mkdtemp_open(const char *pattern, int flags, char **ret);

int link_fd(int fd, int new_dir_fd, const char *new_path);
int link_tmpfile_at(int fd, int dir_fd, const char *path, const char *target, LinkTmpfileFlags flags);
int flink_tmpfile(FILE *f, const char *path, const char *target, LinkTmpfileFlags flags);
int flink_tmpfile_at(FILE *f, int dir_fd, const char *path, const char *target, LinkTmpfileFlags flags);

// Scope-exit clean-up for a buffer that held a pattern ending in ".XXXXXX".
void unlink_tempfilep(char (*path)[]);
CV_API_END
