#pragma once
// Reads regular files at places that somebody else controls: a service's PID file, a setting in an image. A
// FIFO, a device or a socket there is refused before it is opened, so that it can neither hold the caller nor
// have an effect.
//
// Refusals are those of stat_verify_regular(), and -EAGAIN for a file that somebody holds a lease on. Paths
// are looked up as safe-lookup.h does.
#include "basic/files/file-reading.h"
#include "basic/files/safe-lookup.h"
#include "fundamental/api.h"

CV_API_BEGIN
// A descriptor for reading.
int open_regular(const char *path, const char *root, ChaseFlags flags, char **ret_path);
int open_regular_at(int dir_fd, const char *path, ChaseFlags flags, char **ret_path);
int fopen_regular(const char *path, const char *root, ChaseFlags flags, char **ret_path, FILE **ret_file);
// The same for what an O_PATH descriptor holds.
int reopen_regular(int path_fd);

// The whole file, with -E2BIG above the limit. Without ret_size a NUL in the data is refused with -EBADMSG.
int read_regular(const char *path, const char *root, ChaseFlags flags, size_t size_max, char **ret_contents,
                 size_t *ret_size);
CV_API_END
