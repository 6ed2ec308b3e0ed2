#pragma once
// Files of KEY=value lines that a shell can read, too: os-release, locale.conf, environment files of units.
#include "fundamental/api.h"

#include <errno.h>
#include <stdarg.h>
#include <stdio.h>
#include <string.h>

CV_API_BEGIN
// Pairs of a key and a char **, ended by NULL. Each assignment of a key replaces that text, NULL for an empty
// value.
int parse_env_file_sentinel(FILE *f, const char *fname, ...) __attribute__((sentinel));
int parse_env_filev(FILE *f, const char *fname, va_list pairs);
int parse_env_file_fd_sentinel(int fd, const char *fname, ...) __attribute__((sentinel));
int parse_env_file_fdv(int fd, const char *fname, va_list pairs);

int load_env_file(FILE *f, const char *fname, char ***ret);       // KEY=value
int load_env_file_pairs(FILE *f, const char *fname, char ***ret); // keys and values in turn
int load_env_file_pairs_fd(int fd, const char *fname, char ***ret);
// Expands references to variables that the block holds already.
int merge_env_file(char ***env, FILE *f, const char *fname);

// Replace the file as a whole. Headers are comment lines.
int write_env_file(int dir_fd, const char *fname, char **headers, char **assignments);
int write_vconsole_conf(int dir_fd, const char *fname, char **assignments);
CV_API_END

// parse_env_file(nullptr, "/etc/os-release", "ID", InOut(id), "NAME", InOut(name))
template <typename... Pairs> int parse_env_file(FILE *f, const char *fname, Pairs... pairs) {
    return parse_env_file_sentinel(f, fname, pairs..., nullptr);
}
// The same from a text; the name is for messages only.
template <typename... Pairs> int parse_env_text(const char *text, const char *name, Pairs... pairs) {
    FILE *f = fmemopen(const_cast<char *>(text), strlen(text), "r");
    if (!f)
        return -errno;
    const int r = parse_env_file_sentinel(f, name, pairs..., nullptr);
    fclose(f);
    return r;
}
template <typename... Pairs> int parse_env_file_fd(int fd, const char *fname, Pairs... pairs) {
    return parse_env_file_fd_sentinel(fd, fname, pairs..., nullptr);
}
