/*
 * Opens a file for reading only once its type is known. A lookup yields a descriptor that merely
 * holds the object, the type is checked on that, and the same object is then reopened through its
 * descriptor, so nobody can swap in another between check and open. The functions build on each
 * other, from descriptor to stream to contents.
 */
#include "basic/files/regular-files.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/streams.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

int reopen_regular(int path_fd) {
    struct stat status;
    TRY(fd_stat_cached(path_fd, &status));
    TRY(stat_verify_regular(&status));
    // Not waiting matters for regular files, too: whoever holds a lease on one keeps others from opening it.
    return fd_reopen(path_fd, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK);
}

// The path is handed over only after the reopening has worked, so a failure leaves *ret_path
// untouched.
static int open_found(const OwnedFd &place, OwnedString &path, char **ret_path) {
    const int fd = TRY(reopen_regular(place.get()));
    if (ret_path)
        *ret_path = path.release();
    return fd;
}

int open_regular_at(int dir_fd, const char *path, ChaseFlags flags, char **ret_path) {
    OwnedString resolved;
    OwnedFd place;
    // Asking for the path only when the caller wants it lets chaseat() finish with a single
    // openat() when no flag needs a walk.
    TRY(chaseat(dir_fd, path, flags, ret_path ? Out(resolved) : nullptr, Out(place)));
    return open_found(place, resolved, ret_path);
}

int open_regular(const char *path, const char *root, ChaseFlags flags, char **ret_path) {
    OwnedString resolved;
    OwnedFd place;
    TRY(chase(path, root, flags, ret_path ? Out(resolved) : nullptr, Out(place)));
    return open_found(place, resolved, ret_path);
}

int fopen_regular(const char *path, const char *root, ChaseFlags flags, char **ret_path, FILE **ret_file) {
    OwnedString resolved;
    // The path waits in an owner, as making the stream can still fail.
    OwnedFd fd(TRY(open_regular(path, root, flags, ret_path ? Out(resolved) : nullptr)));
    TRY(take_fdopen_unlocked(InOut(fd), "re", ret_file));
    if (ret_path)
        *ret_path = resolved.release();
    return 0;
}

int read_regular(const char *path, const char *root, ChaseFlags flags, size_t size_max, char **ret_contents,
                 size_t *ret_size) {
    OwnedStream f;
    TRY(fopen_regular(path, root, flags, nullptr, Out(f)));
    return read_full_stream_full(f.get(), path, UINT64_MAX, size_max, READ_FULL_FILE_FAIL_WHEN_LARGER,
                                 ret_contents, ret_size);
}
