/*
 * Walks directories with readdir(), filling in each entry's type before a caller sees it, and with
 * getdents64() on a descriptor of its own when only emptiness matters. readdir_no_dot() and
 * get_files_in_directory() build on readdir_ensure_type(). The filters judge by name and type
 * alone and make no system calls.
 */
#include "basic/files/directory-entries.h"

#include "basic/files/file-identity.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/streams.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <fcntl.h>

static bool names_directory_itself(const char *name) { return streq_any(name, ".", ".."); }

// Some file systems report DT_UNKNOWN. The inode is then asked without following links, so a link
// becomes DT_LNK and not the type of its target.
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
        // readdir() returns NULL at the end as well as on an error, and only an error changes
        // errno, so it has to be zero before each call.
        errno = 0;
        struct dirent *entry = readdir(directory);
        if (!entry)
            return nullptr;
        const int r = dirent_ensure_type(dirfd(directory), entry);
        if (r >= 0)
            return entry;
        // An entry deleted between the listing and the look at its type gives -ENOENT and is
        // passed over.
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

int dir_is_empty_at(int dir_fd, const char *path, bool ignore_hidden_or_backup) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    constexpr int flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
    // A new opening, because the caller's descriptor keeps its reading position.
    OwnedFd fd(path || dir_fd == AT_FDCWD ? openat(dir_fd, path ? path : ".", flags)
                                          : fd_reopen(dir_fd, flags));
    // openat() reports through errno, while the result of fd_reopen() is itself the error value to
    // hand on.
    if (!fd)
        return path || dir_fd == AT_FDCWD ? -errno : fd.get();

    // The first entry decides, so a few are read at a time and a huge directory isn't read in full.
    constexpr size_t largest_entry = 280;
    alignas(struct dirent64) char buffer[16 * largest_entry];
    // Three of the largest entries, 840 bytes, hold ".", ".." and the one that settles the matter.
    // With more names to ignore it's 16, or 4480 bytes.
    const size_t room = (ignore_hidden_or_backup ? 16 : 3) * largest_entry;
    for (;;) {
        const ssize_t length = getdents64(fd.get(), buffer, room);
        if (length < 0)
            return -errno;
        if (length == 0)
            return 1;
        for (ssize_t at = 0; at < length;) {
            const auto *entry = reinterpret_cast<const struct dirent64 *>(buffer + at);
            at += entry->d_reclen;
            if (!names_directory_itself(entry->d_name) &&
                !(ignore_hidden_or_backup && hidden_or_backup_file(entry->d_name)))
                return 0;
        }
    }
}

int get_files_in_directory(const char *path, char ***ret_list) {
    check(path);
    const OwnedDirectory directory(opendir(path));
    if (!directory)
        return -errno;

    OwnedStrings names;
    size_t listed = 0;
    int count = 0;
    while (const struct dirent *entry = readdir_ensure_type(directory.get())) {
        if (!dirent_is_file(entry))
            continue;
        if (ret_list)
            TRY(strv_extend_with_size(InOut(names), &listed, entry->d_name));
        count++;
    }
    // The loop ends only on NULL, and that last call zeroed errno before reading, so a value found
    // here is its error and not a leftover.
    if (errno > 0)
        return -errno;
    if (ret_list)
        *ret_list = names.release();
    return count;
}

bool hidden_or_backup_file(const char *filename) {
    check(filename);
    if (filename[0] == '.' || streq_any(filename, "lost+found", "aquota.user", "aquota.group") ||
        endswith(filename, "~"))
        return true;
    // Only what follows the last dot counts: "a.conf.dpkg-old" gives "dpkg-old" and is a backup,
    // "a.old.conf" gives "conf" and isn't.
    const char *dot = strrchr(filename, '.');
    return dot && nulstr_get("rpmnew\0rpmsave\0rpmorig\0"
                             "dpkg-old\0dpkg-new\0dpkg-tmp\0dpkg-dist\0dpkg-bak\0dpkg-backup\0dpkg-remove\0"
                             "ucf-new\0ucf-old\0ucf-dist\0"
                             "swp\0bak\0old\0new\0",
                             dot + 1);
}

bool dirent_is_file(const struct dirent *entry) {
    return (entry->d_type == DT_UNKNOWN || entry->d_type == DT_REG || entry->d_type == DT_LNK) &&
           !hidden_or_backup_file(entry->d_name);
}

// Unlike dirent_is_file() this leaves out only names with a leading dot, so "a~" passes when the
// suffix is NULL.
bool dirent_is_file_with_suffix(const struct dirent *entry, const char *suffix) {
    return (entry->d_type == DT_UNKNOWN || entry->d_type == DT_REG || entry->d_type == DT_LNK) &&
           entry->d_name[0] != '.' && (!suffix || endswith(entry->d_name, suffix));
}
