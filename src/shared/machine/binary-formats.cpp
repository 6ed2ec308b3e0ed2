#include "shared/machine/binary-formats.h"

#include "basic/files/file-kinds.h"
#include "basic/files/file-writing.h"
#include "basic/log/log.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <unistd.h>

#define BINFMT_FOLDER "/proc/sys/fs/binfmt_misc"

int binfmt_mounted(void) {
    const int r = is_fs_type_at(AT_FDCWD, BINFMT_FOLDER, BINFMTFS_MAGIC);
    if (r <= 0)
        return r == -ENOENT ? 0 : r;
    if (access(BINFMT_FOLDER, W_OK) >= 0)
        return 1;
    return errno == EROFS || errno == EACCES || errno == EPERM || errno == ENOENT ? 0 : -errno;
}

int disable_binfmt(void) {
    int r = binfmt_mounted();
    if (r < 0)
        return log_warning_errno(r, "Failed to determine whether binfmt_misc is mounted: %m");
    if (r == 0) {
        log_debug("binfmt_misc is not mounted in read-write mode, not detaching entries.");
        return 0;
    }
    r = write_string_file(BINFMT_FOLDER "/status", "-1", WRITE_STRING_FILE_UNBUFFERED);
    if (r < 0)
        return log_warning_errno(r, "Failed to unregister binfmt_misc entries: %m");
    log_debug("Unregistered all remaining binfmt_misc entries.");
    return 0;
}
