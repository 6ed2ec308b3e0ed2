#pragma once
// Lines of streams and files, each with a limit. "\n", "\r", NUL and their combinations end a line.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <fcntl.h>
#include <stddef.h>
#include <stdio.h>

enum ReadLineFlags : unsigned {
    READ_LINE_NUL_ONLY = 1u << 0, // "\n" and "\r" are ordinary characters
    READ_LINE_TTY = 1u << 1,      // don't wait for what may follow "\n"
    READ_LINE_NO_TTY = 1u << 2,
};
CV_FLAGS(ReadLineFlags);

constexpr size_t LONG_LINE_MAX = 1024 * 1024;

CV_API_BEGIN
// 1 with the character, 0 at the end.
int safe_fgetc(FILE *f, char *ret);
// The bytes taken, 0 at the end of the file, -ENOBUFS for a line of limit characters. *ret has no line end.
int read_line_full(FILE *f, size_t limit, ReadLineFlags flags, char **ret);
// The same without the whitespace around the line.
int read_stripped_line(FILE *f, size_t limit, char **ret);
int read_one_line_file_at(int dir_fd, const char *path, char **ret);
int read_timestamp_file(const char *path, usec_t *ret);
// 1 with the program that runs the file, 0 when it isn't a script.
int executable_is_script(const char *path, char **ret_interpreter);
CV_API_END

inline int read_line(FILE *f, size_t limit, char **ret) {
    return read_line_full(f, limit, ReadLineFlags{}, ret);
}
inline int read_one_line_file(const char *path, char **ret) {
    return read_one_line_file_at(AT_FDCWD, path, ret);
}
