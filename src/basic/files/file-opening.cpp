#include "basic/files/file-opening.h"

#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <fcntl.h>

int open_parent_at(int dir_fd, const char *path, int flags, mode_t mode) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(path);
    OwnedString parent;
    const int r = path_extract_directory(path, Out(parent));
    if (r < 0 && r != -EDESTADDRREQ && r != -EADDRNOTAVAIL)
        return r;
    // An unnamed temporary file is made in the parent, everything else opens the parent itself.
    if ((flags & O_PATH) || (flags & O_TMPFILE) != O_TMPFILE)
        flags |= O_DIRECTORY;
    const int fd = openat(dir_fd, r >= 0 ? parent.get() : r == -EDESTADDRREQ ? "." : path, flags, mode);
    return fd < 0 ? -errno : fd;
}
