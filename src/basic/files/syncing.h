#pragma once
// Makes files and their directory entries durable.
#include "fundamental/api.h"

CV_API_BEGIN
// The directory that holds the file.
int fsync_directory_of_file(int fd);
// The file, then its directory.
int fsync_full(int fd);

// The same by name below a directory; without a path the directory itself is meant.
int fsync_path_at(int dir_fd, const char *path);
int fsync_parent_at(int dir_fd, const char *path);
int fsync_path_and_parent_at(int dir_fd, const char *path);
// The whole file system that holds the path.
int syncfs_path(int dir_fd, const char *path);
CV_API_END
