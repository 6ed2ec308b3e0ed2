/*
 * Makes a btrfs subvolume through an ioctl on its parent directory, or a plain directory where the
 * file system knows no subvolumes.
 */
#include "basic/files/subvolumes.h"

#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <linux/btrfs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

int btrfs_subvol_make(int dir_fd, const char *path) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(!is_empty(path));

    OwnedString name, parent;
    TRY(path_extract_filename(path, Out(name)));
    struct btrfs_ioctl_vol_args arguments = {};
    // Checked first, so that the copy below never has to cut the name.
    if (strlen(name.get()) > BTRFS_SUBVOL_NAME_MAX)
        return -E2BIG;
    strscpy(arguments.name, name.get());

    OwnedFd fd;
    // -EDESTADDRREQ stands for a bare name without a directory, which is then made in dir_fd
    // itself.
    const int r = path_extract_directory(path, Out(parent));
    if (r < 0 && r != -EDESTADDRREQ)
        return r;
    // An O_PATH descriptor can't take the request.
    fd.reset(openat(dir_fd, r < 0 ? "." : parent.get(), O_DIRECTORY | O_RDONLY | O_CLOEXEC));
    if (!fd)
        return -errno;
    return ioctl(fd.get(), BTRFS_IOC_SUBVOL_CREATE, &arguments) < 0 ? -errno : 0;
}

int btrfs_subvol_make_fallback(int dir_fd, const char *path, mode_t mode) {
    // The kernel gives a subvolume 0777 less the umask: put the wanted mode into the umask.
    const mode_t old = umask(~mode);
    // Bits that the caller's umask takes away stay away: mode 0775 with an old umask of 022 gives
    // 002 | 022 = 022, so 0755, as mkdirat() would.
    if (old & mode)
        umask(~mode | old);
    int r = btrfs_subvol_make(dir_fd, path);
    // Put back before the fallback, because mkdirat() applies the umask to the mode itself.
    umask(old);
    if (r >= 0)
        return 1;
    if (!ERRNO_IS_NOT_SUPPORTED(r))
        return r;
    return mkdirat(dir_fd, path, mode) < 0 ? -errno : 0;
}
