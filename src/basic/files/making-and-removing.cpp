#include "basic/files/making-and-removing.h"

#include "basic/files/directory-making.h"
#include "basic/files/link-targets.h"
#include "basic/files/ownership.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/random/random-source.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

int touch_file(const char *path, bool parents, usec_t stamp, uid_t uid, gid_t gid, mode_t mode) {
    check(path);
    if (parents)
        (void) mkdirat_parents(AT_FDCWD, path, 0755);

    OwnedFd fd(open(path, O_PATH | O_CLOEXEC | O_NOFOLLOW));
    if (!fd && errno == ENOENT)
        fd.reset(open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC,
                      IN_SET(mode, 0U, MODE_INVALID) ? 0644 : mode));
    if (!fd)
        return -errno;

    // The times are set even when the mode or the owner can't be.
    const int owned = fchmod_and_chown(fd.get(), mode == 0 ? MODE_INVALID : mode, uid, gid);
    struct timespec times[2];
    timespec_store(&times[0], stamp);
    times[1] = times[0];
    const int timed = futimens_opath(fd.get(), stamp == USEC_INFINITY ? nullptr : times);
    return owned < 0 ? owned : timed < 0 ? timed : owned;
}

// What a link at the path "to" has to say to point to "from".
static int link_target(const char **from, const char *to, bool make_relative, OwnedString *buffer) {
    if (!make_relative)
        return 0;
    TRY(path_make_relative_parent(to, *from, Out(*buffer)));
    *from = buffer->get();
    return 0;
}

int symlink_idempotent(const char *from, const char *to, bool make_relative) {
    check(from);
    check(to);
    OwnedString relative, existing;
    TRY(link_target(&from, to, make_relative, &relative));
    if (symlink(from, to) >= 0)
        return 0;
    if (errno != EEXIST)
        return -errno;
    const int r = readlink_malloc(to, Out(existing));
    if (r == -EINVAL) // no link
        return -EEXIST;
    TRY(r);
    return streq(existing.get(), from) ? 0 : -EEXIST;
}

// Makes an object under a temporary name and moves it over the path.
template <typename Make> static int make_atomically(int dir_fd, const char *path, Make make) {
    check(path);
    OwnedString temporary;
    TRY(tempfn_random(path, nullptr, Out(temporary)));
    if (make(temporary.get()) < 0)
        return -errno;
    if (renameat(dir_fd, temporary.get(), dir_fd, path) < 0) {
        const int error = errno;
        (void) unlinkat(dir_fd, temporary.get(), 0);
        return -error;
    }
    return 0;
}

int symlinkat_atomic_full(const char *from, int dir_fd, const char *to, bool make_relative) {
    check(from);
    OwnedString relative;
    TRY(link_target(&from, to, make_relative, &relative));
    return make_atomically(dir_fd, to, [&](const char *name) { return symlinkat(from, dir_fd, name); });
}

int mknodat_atomic(int dir_fd, const char *path, mode_t mode, dev_t device) {
    return make_atomically(dir_fd, path,
                           [&](const char *name) { return mknodat(dir_fd, name, mode, device); });
}

int mkfifoat_atomic(int dir_fd, const char *path, mode_t mode) {
    return make_atomically(dir_fd, path, [&](const char *name) { return mkfifoat(dir_fd, name, mode); });
}

int unlink_or_warn(const char *path) {
    if (unlink(path) >= 0 || errno == ENOENT)
        return 0;
    // On a read-only file system a missing file is reported the same way.
    if (errno == EROFS && access(path, F_OK) < 0)
        return 0;
    return log_error_errno(-errno, "Failed to remove \"%s\": %m", path);
}

int rmdir_parents(const char *path, const char *stop) {
    if (!path_is_safe(path) || !path_is_safe(stop))
        return -EINVAL;
    const OwnedString parent = TRY_NEW(copy_text(path));
    for (;;) {
        const char *last = nullptr;
        if (TRY(path_find_last_component(parent.get(), false, nullptr, &last)) == 0 || last == parent.get())
            return 0;
        parent[last - parent.get() - 1] = '\0';
        if (path_startswith_full(stop, parent.get(), PATH_STARTSWITH_NO_DOTDOT))
            return 0;
        if (rmdir(parent.get()) < 0 && errno != ENOENT)
            return -errno;
    }
}

static void overwrite(int fd, off_t size, const char *name) {
    constexpr size_t block = 64 * 1024;
    const OwnedBlock<char> noise(allocate<char>(block));
    if (!noise)
        return;
    random_bytes(noise.get(), block);
    for (off_t at = 0; at < size;) {
        const size_t length = static_cast<size_t>(size - at) < block ? static_cast<size_t>(size - at) : block;
        const ssize_t written = pwrite(fd, noise.get(), length, at);
        if (written <= 0) {
            log_debug("Failed to erase data in file '%s', ignoring.", name);
            return;
        }
        at += written;
    }
}

int unlinkat_deallocate(int dir_fd, const char *name, UnlinkDeallocateFlags flags) {
    check(!(flags & ~(UNLINK_REMOVEDIR | UNLINK_ERASE)));
    OwnedFd fd;
    if (!(flags & UNLINK_REMOVEDIR)) {
        fd.reset(openat(dir_fd, name, O_WRONLY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW | O_NONBLOCK));
        if (!fd && (errno == ENOENT || errno == EISDIR))
            return -errno;
        if (!fd && errno != ELOOP)
            log_debug_errno(errno, "Failed to open file '%s' for deallocation, ignoring: %m", name);
    }
    if (unlinkat(dir_fd, name, flags & UNLINK_REMOVEDIR ? AT_REMOVEDIR : 0) < 0)
        return -errno;
    if (!fd)
        return 0;

    // The file is gone; all that follows only frees its space sooner.
    struct stat status;
    const auto look = [&] {
        if (fstat(fd.get(), &status) >= 0)
            return true;
        log_debug_errno(errno, "Failed to stat file '%s' for deallocation, ignoring: %m", name);
        return false;
    };
    if (!look() || !S_ISREG(status.st_mode))
        return 0;
    if ((flags & UNLINK_ERASE) && status.st_size > 0 && status.st_nlink == 0) {
        overwrite(fd.get(), status.st_size, name);
        if (!look())
            return 0;
    }
    if (status.st_blocks == 0 || status.st_nlink > 0)
        return 0;

    const uint64_t unit = status.st_blksize < 512 ? 512 : static_cast<uint64_t>(status.st_blksize);
    const uint64_t length = (static_cast<uint64_t>(status.st_size) + unit - 1) / unit * unit;
    if (fallocate(fd.get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(length)) < 0 &&
        ftruncate(fd.get(), 0) < 0)
        log_debug_errno(errno, "Failed to truncate file to 0, ignoring: %m");
    return 0;
}

void unlink_and_freep(char **path) {
    if (*path)
        (void) unlink(*path);
    free(*path);
    *path = nullptr;
}

void rmdir_and_freep(char **path) {
    const int error = errno;
    if (*path)
        (void) rmdir(*path);
    free(*path);
    *path = nullptr;
    errno = error;
}

int posix_fallocate_loop(int fd, uint64_t offset, uint64_t size) {
    RateLimit limit{.interval = 10 * USEC_PER_SEC, .burst = 16, .num = 0, .begin = 0};
    for (;;) {
        const int error = posix_fallocate(fd, static_cast<off_t>(offset), static_cast<off_t>(size));
        if (error != EINTR)
            return -error;
        if (!ratelimit_below(&limit))
            return -EINTR;
    }
}
