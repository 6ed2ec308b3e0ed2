#pragma once
// Entries of directories: reading them with their types, and telling configuration files from the rest.
#include "fundamental/api.h"

#include <dirent.h>

CV_API_BEGIN
// Fills in the type of an entry that came without it.
int dirent_ensure_type(int dir_fd, struct dirent *entry);
// The next entry; NULL at the end (errno 0) or on an error. The second one skips "." and "..".
struct dirent *readdir_ensure_type(DIR *directory);
struct dirent *readdir_no_dot(DIR *directory);

int dir_is_empty_at(int dir_fd, const char *path, bool ignore_hidden_or_backup);
// The number of plain files in a directory, hidden and backup names left out; their names too when asked for.
int get_files_in_directory(const char *path, char ***ret_list);

// Hidden names and what editors and package managers leave behind.
bool hidden_or_backup_file(const char *filename);
bool dirent_is_file(const struct dirent *entry);
bool dirent_is_file_with_suffix(const struct dirent *entry, const char *suffix);
CV_API_END
