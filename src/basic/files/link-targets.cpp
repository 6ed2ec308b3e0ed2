#include "basic/files/link-targets.h"

#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <unistd.h>

int readlinkat_malloc(int dir_fd, const char *path, char **ret) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(path);
    // Links below /proc don't report their length, so only room that is left over proves a whole target.
    size_t size = 4096;
    for (unsigned attempts = 51; attempts > 0; attempts--) {
        OwnedString target(allocate<char>(size + 1));
        if (!target)
            return -ENOMEM;
        const ssize_t length = readlinkat(dir_fd, path, target.get(), size);
        if (length < 0)
            return -errno;
        if (static_cast<size_t>(length) < size) {
            target[length] = '\0';
            if (ret)
                *ret = target.release();
            return 0;
        }
        if (!multiply_fits(size, size_t{2}, &size))
            break;
    }
    return -EFBIG;
}

int readlink_malloc(const char *path, char **ret) { return readlinkat_malloc(AT_FDCWD, path, ret); }

int readlink_value(const char *path, char **ret) {
    OwnedString target, name;
    TRY(readlink_malloc(path, Out(target)));
    if (TRY(path_extract_filename(target.get(), Out(name))) == O_DIRECTORY)
        return -EINVAL;
    *ret = name.release();
    return 0;
}

int readlink_and_make_absolute(const char *path, char **ret) {
    OwnedString target;
    TRY(readlink_malloc(path, Out(target)));
    return file_in_same_dir(path, target.get(), ret);
}
