/*
 * Takes locks on images through lock files, one kind beside the image and one in a common runtime
 * directory. A path lock pairs the two: the local file goes with the path as given, while the
 * global one is named after what stat() finds, so that two paths to one inode or device meet at
 * the same lock. The local lock is taken first, and the caller's structures are filled only once
 * both steps have succeeded.
 */
#include "shared/images/image-locks.h"

#include "basic/files/directory-making.h"
#include "basic/files/release-files.h"
#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#define LOCKS "/run/corvane/pellux/locks"

static bool locking_is_off() { return getenv_bool("CORVANE_PELLUX_LOCK") == 0; }

static int make_global_lock(const char *path, int operation, LockFile *ret) {
    (void) mkdir_p(LOCKS, 0700);
    return make_lock_file_at(AT_FDCWD, path, operation, ret);
}

// The path of the lock for what the status describes.
static int name_global_lock(const struct stat &status, OwnedString &ret) {
    // A device counts by its own number, so two nodes for device 8:1 both give "block-8:1". Files
    // and directories count by file system and inode.
    if (S_ISBLK(status.st_mode))
        ret = format_text(LOCKS "/block-%u:%u", major(status.st_rdev), minor(status.st_rdev));
    else if (S_ISDIR(status.st_mode) || S_ISREG(status.st_mode))
        ret = format_text(LOCKS "/inode-%lu:%lu", status.st_dev, status.st_ino);
    else
        return -ENOTTY;
    return ret ? 0 : -ENOMEM;
}

int image_path_lock(const char *path, int operation, LockFile *ret_global, LockFile *ret_local) {
    check(path && ret_global && ret_local);
    // Without LOCK_NB, exactly one kind must remain: LOCK_SH | LOCK_EX together matches neither
    // and gives -EINVAL.
    const int kind = operation & (LOCK_SH | LOCK_EX);
    if (!path_is_absolute(path) || (kind != LOCK_SH && kind != LOCK_EX))
        return -EINVAL;
    const bool is_host = path_equal(path, "/");
    if (is_host && kind == LOCK_EX && !locking_is_off())
        return -EBUSY; // it is in use
    if (is_host || locking_is_off()) {
        *ret_global = *ret_local = {};
        return 0;
    }

    OwnedString global_path;
    struct stat status;
    // A path that doesn't exist is no error: global_path stays empty and only the local lock is
    // tried.
    if (stat(path, &status) >= 0)
        TRY(name_global_lock(status, global_path));
    OwnedLockFile local, global;
    // Nothing is created beside a device node, so there the global lock stands alone.
    if (!path_startswith(path, "/dev/")) {
        const int r = make_lock_file_for(path, operation, &local);
        if (r == -EROFS && kind == LOCK_SH) // nobody can change it anyway
            log_debug_errno(r, "Failed to create shared lock for '%s', ignoring: %m", path);
        else if ((r == -ENOSPC || r == -EDQUOT) && global_path) // removing an image makes room again
            log_debug_errno(r, "No room for a lock file beside '%s', ignoring: %m", path);
        else
            TRY(r);
    }
    if (global_path)
        TRY(make_global_lock(global_path.get(), operation, &global));
    *ret_local = local.release();
    *ret_global = global.release();
    return 0;
}

int image_name_lock(const char *name, int operation, LockFile *ret) {
    check(ret);
    // The host's name is refused even while locking is off, because this comes before that test.
    if (streq(name, ".host"))
        return -EBUSY;
    if (!image_name_is_valid(name))
        return -EINVAL;
    if (locking_is_off()) {
        *ret = {};
        return 0;
    }
    return make_global_lock(TRY_NEW(strjoin(LOCKS "/name-", name)).get(), operation, ret);
}
