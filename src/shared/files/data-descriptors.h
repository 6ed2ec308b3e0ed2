#pragma once
// Data as a descriptor: what is read from it is fixed, and another process can be given it in place of the
// bytes.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>

// What may not carry the data.
enum AcquireDataFdFlags : unsigned {
    ACQUIRE_NO_DEV_NULL = 1u << 0, // empty data
    ACQUIRE_NO_MEMFD = 1u << 1,
    ACQUIRE_NO_PIPE = 1u << 2,
    ACQUIRE_NO_TMPFILE = 1u << 3, // without a name
    ACQUIRE_NO_REGULAR = 1u << 4,
};
CV_FLAGS(AcquireDataFdFlags);

CV_API_BEGIN
// A new descriptor for reading.
int acquire_data_fd(const void *data, size_t size, AcquireDataFdFlags flags);
// All that the descriptor gives from its position on.
int copy_data_fd(int fd);
// A whole file as one in memory, at its start. The mode is O_RDONLY (then it is sealed) or O_RDWR, with
// O_CLOEXEC.
int memfd_clone_fd(int fd, const char *name, int mode);
CV_API_END
