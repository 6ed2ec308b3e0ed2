#pragma once
// Files of assignments as a shell reads them: os-release, locale.conf, environment files of units.
// A stream or a file name is needed; with a stream the name only appears in messages.
#include "fundamental/api.h"

#include <stdarg.h>
#include <stdio.h>

CV_API_BEGIN
// Pairs of a key and a char ** output, ended by NULL. Keys that the file lacks leave their output alone.
int parse_env_file_sentinel(FILE *f, const char *path, ...) __attribute__((sentinel));
int parse_env_filev(FILE *f, const char *path, va_list pairs);
int parse_env_file_fd_sentinel(int fd, const char *path, ...) __attribute__((sentinel));
int parse_env_file_fdv(int fd, const char *path, va_list pairs);

// As "KEY=value" entries, or with keys and values in turns.
int load_env_file(FILE *f, const char *path, char ***ret);
int load_env_file_pairs(FILE *f, const char *path, char ***ret);
int load_env_file_pairs_fd(int fd, const char *path, char ***ret);
// References to variables in the file take their values from the environment so far.
int merge_env_file(char ***environment, FILE *f, const char *path);

int write_env_file(int dir_fd, const char *path, char **headers, char **assignments);
int write_vconsole_conf(int dir_fd, const char *path, char **assignments);
CV_API_END

// parse_env_file(nullptr, "/etc/os-release", "ID", Out(id), "VERSION_ID", Out(version))
template <typename... Pairs> int parse_env_file(FILE *f, const char *path, Pairs... pairs) {
    return parse_env_file_sentinel(f, path, pairs..., nullptr);
}
template <typename... Pairs> int parse_env_file_fd(int fd, const char *path, Pairs... pairs) {
    return parse_env_file_fd_sentinel(fd, path, pairs..., nullptr);
}
