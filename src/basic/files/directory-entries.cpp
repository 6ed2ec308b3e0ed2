#include "basic/files/directory-entries.h"

#include "basic/files/file-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <fcntl.h>

static bool names_directory_itself(const char *name) { return streq_any(name, ".", ".."); }

int dirent_ensure_type(int dir_fd, struct dirent *entry) {
    check(entry);
    if (entry->d_type != DT_UNKNOWN)
        return 0;
    if (names_directory_itself(entry->d_name)) {
        entry->d_type = DT_DIR;
        return 0;
    }
    struct statx stx;
    TRY(statx_fallback(dir_fd, entry->d_name, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT, STATX_TYPE, &stx));
    entry->d_type = IFTODT(stx.stx_mode);
    if (stx.stx_mask & STATX_INO)
        entry->d_ino = stx.stx_ino;
    return 0;
}

struct dirent *readdir_ensure_type(DIR *directory) {
    check(directory);
    for (;;) {
        errno = 0;
        struct dirent *entry = readdir(directory);
        if (!entry)
            return nullptr;
        const int r = dirent_ensure_type(dirfd(directory), entry);
        if (r >= 0)
            return entry;
        if (r != -ENOENT) {
            errno = -r;
            return nullptr;
        }
    }
}

struct dirent *readdir_no_dot(DIR *directory) {
    for (;;) {
        struct dirent *entry = readdir_ensure_type(directory);
        if (!entry || !names_directory_itself(entry->d_name))
            return entry;
    }
}
