#pragma once
// Writes one text into a file: a kernel attribute in a single call, or a state file that readers see whole.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/types.h>

struct timespec;

enum WriteStringFileFlags : unsigned {
    WRITE_STRING_FILE_CREATE = 1u << 0,
    WRITE_STRING_FILE_TRUNC = 1u << 1,
    WRITE_STRING_FILE_VIA_TEMPORARY = 1u << 2, // write beside the target, then replace it
    WRITE_STRING_FILE_NO_NEWLINE = 1u << 3,
    WRITE_STRING_FILE_VERIFY_ON_FAILURE = 1u
                                          << 4, // a failure counts as success when the text is there already
    WRITE_STRING_FILE_VERIFY_ANY_NEWLINE = 1u << 5,
    WRITE_STRING_FILE_SYNC = 1u << 6,
    WRITE_STRING_FILE_UNBUFFERED = 1u << 7, // one write call, as kernel attributes need it
    WRITE_STRING_FILE_NO_SYMLINK = 1u << 8,
    WRITE_STRING_FILE_MAKE_PARENTS = 1u << 9,
    WRITE_STRING_FILE_PRIVATE = 1u << 10,        // a new file is for its owner only
    WRITE_STRING_FILE_SKIP_UNCHANGED = 1u << 11, // for kernel attributes that hold the value already
};
CV_FLAGS(WriteStringFileFlags);

CV_API_BEGIN
int write_string_stream_ts(FILE *f, const char *line, WriteStringFileFlags flags, const struct timespec *ts);
int write_string_file_ts_at(int dir_fd, const char *filename, const char *line, WriteStringFileFlags flags,
                            const struct timespec *ts);
int write_string_filef(const char *filename, WriteStringFileFlags flags, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int write_timestamp_file_atomic(const char *filename, usec_t n);
// 1 when the file holds exactly this text, and at most a newline more when that is accepted.
int verify_file_at(int dir_fd, const char *filename, const char *blob, bool accept_newline);

int fflush_sync_and_check(FILE *f);
int fchmod_umask(int fd, mode_t mode);
CV_API_END

inline int write_string_file_at(int dir_fd, const char *filename, const char *line,
                                WriteStringFileFlags flags) {
    return write_string_file_ts_at(dir_fd, filename, line, flags, nullptr);
}
inline int write_string_file(const char *filename, const char *line, WriteStringFileFlags flags) {
    return write_string_file_ts_at(AT_FDCWD, filename, line, flags, nullptr);
}
inline int write_string_stream(FILE *f, const char *line, WriteStringFileFlags flags) {
    return write_string_stream_ts(f, line, flags, nullptr);
}
