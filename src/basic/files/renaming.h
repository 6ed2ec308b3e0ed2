#pragma once
// Renames that never lose a file.
#include "fundamental/api.h"

CV_API_BEGIN
// -EEXIST when the new name is taken, on every file system.
int rename_noreplace(int old_dir_fd, const char *old_path, int new_dir_fd, const char *new_path);
// Leaves the new file alone when it already says the same: 0 then, 1 when the old file took its place.
int conservative_renameat(int old_dir_fd, const char *old_path, int new_dir_fd, const char *new_path);
CV_API_END
