#pragma once
// Entries of directories, with their types also where the file system doesn't report them.
#include "fundamental/api.h"

#include <dirent.h>

CV_API_BEGIN
// Fills in the type of an entry that came without it.
int dirent_ensure_type(int dir_fd, struct dirent *entry);
// The next entry; NULL at the end (errno 0) or on an error. The second one skips "." and "..".
struct dirent *readdir_ensure_type(DIR *directory);
struct dirent *readdir_no_dot(DIR *directory);
CV_API_END
