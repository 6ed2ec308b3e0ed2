#pragma once
// Streams and directory handles of the C library: ownership, opening, and errors as results.
#include "basic/io/descriptor.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"

#include <dirent.h>
#include <stdio.h>

enum StreamOpenFlags : unsigned {
    XFOPEN_NO_LOCKING = 1u << 0,   // the caller keeps other threads away
    XFOPEN_CONNECT_UNIX = 1u << 1, // the path of a listening socket gives what its server writes
};
CV_FLAGS(StreamOpenFlags);

CV_API_BEGIN
// Closing keeps errno and returns NULL.
FILE *safe_fclose(FILE *f);
DIR *safe_closedir(DIR *directory);
int fclose_nointr(FILE *f);

// The open flags of a mode like "re".
int fopen_mode_to_flags(const char *mode);
int xfopenat_full(int dir_fd, const char *path, const char *mode, int open_flags, StreamOpenFlags flags,
                  const char *bind, FILE **ret);
int fdopen_unlocked(int fd, const char *mode, FILE **ret);
// A stream with its own position in the file that the descriptor refers to.
int fdopen_independent(int fd, const char *mode, FILE **ret);
// On success these take the descriptor over. NULL and errno on failure.
FILE *take_fdopen(int *fd, const char *mode);
DIR *take_fdopendir(int *dir_fd);
int take_fdopen_unlocked(int *fd, const char *mode, FILE **ret);
DIR *xopendirat(int dir_fd, const char *name, int flags);

FILE *open_memstream_unlocked(char **text, size_t *size);
FILE *fmemopen_unlocked(void *buffer, size_t size, const char *mode);

int fflush_and_check(FILE *f);
// Writes the separator first when *space is set, and sets it. NULL writes to standard output.
int fputs_with_space(FILE *f, const char *s, const char *separator, bool *space);
CV_API_END

using OwnedStream = Owned<FILE, safe_fclose>;
using OwnedDirectory = Owned<DIR, safe_closedir>;
