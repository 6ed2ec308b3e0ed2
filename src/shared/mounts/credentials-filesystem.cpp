/*
 * Mounts a small private file system for credentials, trying tmpfs without swap, then ramfs, then
 * plain tmpfs.
 */
#include "shared/mounts/credentials-filesystem.h"

#include "basic/files/mount-points.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/mounts/mounting.h"

#include <sys/mount.h>

unsigned long credentials_fs_mount_flags(bool ro) {
    // The symlink flag is added only where the kernel knows it, as older ones lack it.
    return MS_NOSUID | MS_NODEV | MS_NOEXEC | (ro ? MS_RDONLY : 0) |
           (ms_nosymfollow_supported() ? MS_NOSYMFOLLOW : 0);
}

int mount_credentials_fs(const char *path, size_t size, bool ro) {
    check(path);
    const auto mount_it = [&](const char *type, const char *options) {
        return mount_verbose_full(LOG_DEBUG, type, path, type, credentials_fs_mount_flags(ro), options,
                                  false);
    };
    const OwnedString limited = TRY_NEW(format_text("mode=0700,nr_inodes=1024,size=%zu", size)),
                      pinned = TRY_NEW(strjoin(limited.get(), ",noswap"));
    // Both "unsupported" and "can't tell" lead on to ramfs.
    if (mount_option_supported("tmpfs", "noswap", nullptr) > 0 && mount_it("tmpfs", pinned.get()) >= 0)
        return 0;
    // ramfs is never swapped out, but it knows no size limit, so size is not passed.
    if (mount_it("ramfs", "mode=0700") >= 0)
        return 0;
    return mount_it("tmpfs", limited.get());
}
