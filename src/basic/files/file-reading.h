#pragma once
// Reads whole files: ordinary ones with a size limit, secrets that leave no copy behind, and kernel files
// below /proc and /sys, whose size can't be known in advance.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <fcntl.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/stat.h>

enum ReadFullFileFlags : unsigned {
    READ_FULL_FILE_WIPE = 1u << 0, // erase every buffer that is given up
    READ_FULL_FILE_UNBASE64 = 1u << 1,
    READ_FULL_FILE_UNHEX = 1u << 2,
    READ_FULL_FILE_WARN_ACCESSIBLE = 1u << 3,  // say so when others may access the file
    READ_FULL_FILE_SOCKET = 1u << 4,           // a listening socket gives what its server writes
    READ_FULL_FILE_FAIL_WHEN_LARGER = 1u << 5, // the size is a limit: -E2BIG above it
};
CV_FLAGS(ReadFullFileFlags);

constexpr size_t READ_VIRTUAL_BYTES_MAX = 4 * 1024 * 1024 - 2;

CV_API_BEGIN
// Offset UINT64_MAX: none; size SIZE_MAX: all. Without ret_size a NUL in the data is refused with -EBADMSG.
int read_full_stream_full(FILE *f, const char *filename, uint64_t offset, size_t size,
                          ReadFullFileFlags flags, char **ret_contents, size_t *ret_size);
int read_full_file_full(int dir_fd, const char *filename, uint64_t offset, size_t size,
                        ReadFullFileFlags flags, const char *bind, char **ret_contents, size_t *ret_size);
int warn_file_is_world_accessible(const char *filename, const struct stat *status, const char *unit,
                                  unsigned line);

// For kernel files that give their record in one read: 1 when all was read, 0 when it was cut at max_size.
// Not for long lists such as mountinfo or smaps, which the kernel hands out in pieces.
int read_virtual_file_fd(int fd, size_t max_size, char **ret_contents, size_t *ret_size);
int read_virtual_file_at(int dir_fd, const char *filename, size_t max_size, char **ret_contents,
                         size_t *ret_size);

// One field of a status file: get_proc_field("/proc/self/status", "PPid", "\n", &text).
int get_proc_field(const char *filename, const char *pattern, const char *terminator, char **ret_field);
CV_API_END

inline int read_full_file(const char *filename, char **ret_contents, size_t *ret_size) {
    return read_full_file_full(AT_FDCWD, filename, UINT64_MAX, SIZE_MAX, ReadFullFileFlags{}, nullptr,
                               ret_contents, ret_size);
}
inline int read_full_stream(FILE *f, char **ret_contents, size_t *ret_size) {
    return read_full_stream_full(f, nullptr, UINT64_MAX, SIZE_MAX, ReadFullFileFlags{}, ret_contents,
                                 ret_size);
}
inline int read_virtual_file(const char *filename, size_t max_size, char **ret_contents, size_t *ret_size) {
    return read_virtual_file_at(AT_FDCWD, filename, max_size, ret_contents, ret_size);
}
inline int read_full_virtual_file(const char *filename, char **ret_contents, size_t *ret_size) {
    return read_virtual_file(filename, SIZE_MAX, ret_contents, ret_size);
}
