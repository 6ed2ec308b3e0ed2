/*
 * Makes single directories, the parents of a path or whole paths, with the function that makes a
 * directory passed down as an argument. The prefix and parents functions walk a path and end in
 * mkdirat_safe_internal(), which makes one directory and sets its mode and owner, or judges what
 * was there before. mkdir_p_internal() makes the parents first and the last component after them.
 * mkdir_p_root() goes its own way: it recurses up to the root and makes the levels on the way
 * back, opening each parent inside the given root.
 */
#include "basic/files/directory-making.h"

#include "basic/files/file-kinds.h"
#include "basic/files/ownership.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <stdio.h>
#include <unistd.h>

// chown() leaves an id of -1 as it is, so these two stand for "no owner asked for".
constexpr uid_t NO_UID = static_cast<uid_t>(-1);
constexpr gid_t NO_GID = static_cast<gid_t>(-1);

int mkdirat_errno_wrapper(int dir_fd, const char *path, mode_t mode) {
    return mkdirat(dir_fd, path, mode) < 0 ? -errno : 0;
}

// An owner as a message names it: "-" when none was asked for.
struct OwnerText {
    // The largest 32-bit id has ten digits, so it fits with its NUL.
    char text[12] = "-";
    explicit OwnerText(uid_t id) {
        if (uid_is_valid(id))
            snprintf(text, sizeof(text), "%u", id);
    }
};

static int accept_existing(const char *path, const struct stat &status, mode_t mode, uid_t uid, gid_t gid,
                           MkdirFlags flags) {
    const int level = flags & MKDIR_LOG_WARNING ? LOG_WARNING : LOG_DEBUG;
    if (!S_ISDIR(status.st_mode))
        return log_full_errno(level, synthetic_errno(ENOTDIR),
                              "Path \"%s\" already exists and is not a directory, refusing.", path);
    // Only bits beyond the request count: 0755 against a requested 0700 leaves 0055 and is
    // refused, 0700 against 0755 leaves 0 and passes.
    if (status.st_mode & ~mode & 0777)
        return log_full_errno(level, synthetic_errno(EEXIST),
                              "Directory \"%s\" already exists, but has mode %04o that is too permissive "
                              "(%04o was requested), refusing.",
                              path, status.st_mode & 0777, mode);
    if ((uid_is_valid(uid) && status.st_uid != uid) || (gid_is_valid(gid) && status.st_gid != gid))
        return log_full_errno(
            level, synthetic_errno(EEXIST),
            "Directory \"%s\" already exists, but is owned by %u:%u (%s:%s was requested), refusing.", path,
            status.st_uid, status.st_gid, OwnerText(uid).text, OwnerText(gid).text);
    return 0;
}

int mkdirat_safe_internal(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags,
                          DirectoryMaker make) {
    check(path);
    check(mode != MODE_INVALID);
    // Plain mkdirat() returns -1 on failure, which would be read here as -EPERM, so the check for
    // -EEXIST would miss.
    check(make && make != mkdirat);

    const int r = make(dir_fd, path, mode);
    if (r >= 0) {
        // Who owns the folder around it may have put a file of somebody else in its place.
        const OwnedFd made(openat(dir_fd, path, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        // The umask may have taken bits from the mode when the directory was made, so the full
        // mode is set again, on the descriptor.
        return made ? fchmod_and_chown(made.get(), mode, uid, gid) : -errno;
    }
    if (r != -EEXIST)
        return r;

    struct stat status;
    if (fstatat(dir_fd, path, &status, AT_SYMLINK_NOFOLLOW) < 0)
        return -errno;
    if ((flags & MKDIR_FOLLOW_SYMLINK) && S_ISLNK(status.st_mode)) {
        OwnedString target;
        // 0 means that the link's target doesn't exist yet, so the target is made. Clearing the
        // flag keeps this recursion to a single level.
        if (TRY(chaseat(dir_fd, path, CHASE_NONEXISTENT, Out(target), nullptr)) == 0)
            return mkdirat_safe_internal(dir_fd, target.get(), mode, uid, gid, flags & ~MKDIR_FOLLOW_SYMLINK,
                                         make);
        if (fstatat(dir_fd, target.get(), &status, AT_SYMLINK_NOFOLLOW) < 0)
            return -errno;
    }
    // With MKDIR_IGNORE_EXISTING even something that isn't a directory counts as success.
    return flags & MKDIR_IGNORE_EXISTING ? 0 : accept_existing(path, status, mode, uid, gid, flags);
}

int mkdirat_safe(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags) {
    return mkdirat_safe_internal(dir_fd, path, mode, uid, gid, flags, mkdirat_errno_wrapper);
}

int mkdirat_parents_internal(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid,
                             MkdirFlags flags, DirectoryMaker make) {
    check(path);
    if (is_empty(path))
        return 0;
    if (!path_is_safe(path))
        return -ENOTDIR;

    const char *last = nullptr;
    if (TRY(path_find_last_component(path, false, nullptr, &last)) == 0 || last == path)
        return 0;
    const OwnedString parent = TRY_NEW(OwnedString(strndup(path, static_cast<size_t>(last - path))));
    // Parents that exist already end the work here. Only a negative result, as for a missing
    // directory, leads on to the loop.
    const int r = is_dir_full(dir_fd, parent.get(), true);
    if (r > 0)
        return 0;
    if (r == 0)
        return -ENOTDIR;

    for (const char *rest = parent.get();;) {
        const char *component;
        const int length = TRY(path_find_first_component(&rest, false, &component));
        if (length == 0)
            return 0;
        // The one buffer serves for all prefixes: it's cut behind the current component for the
        // call and mended afterwards. For "a/b/c" the parent is "a/b/", tried as "a" and then as
        // "a/b". Without the mending the next search would stop at the NUL.
        char *end = parent.get() + (component + length - parent.get());
        const char after = *end;
        *end = '\0';
        const int made =
            mkdirat_safe_internal(dir_fd, parent.get(), mode, uid, gid, flags | MKDIR_IGNORE_EXISTING, make);
        *end = after;
        if (made < 0 && made != -EEXIST)
            return made;
    }
}

int mkdirat_parents(int dir_fd, const char *path, mode_t mode) {
    return mkdirat_parents_internal(dir_fd, path, mode, NO_UID, NO_GID, MkdirFlags{}, mkdirat_errno_wrapper);
}

int mkdir_parents_internal(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                           MkdirFlags flags, DirectoryMaker make) {
    if (!prefix)
        return mkdirat_parents_internal(AT_FDCWD, path, mode, uid, gid, flags, make);
    const char *inside = path_startswith_full(path, prefix, PATH_STARTSWITH_NO_DOTDOT);
    if (!inside)
        return -ENOTDIR;
    // The prefix must exist, as it's never made here. With "/run" and "/run/a/b" the rest is
    // looked up from this descriptor, and only "a" is made.
    const OwnedFd fd(open(prefix, O_PATH | O_CLOEXEC | O_DIRECTORY));
    if (!fd)
        return -errno;
    return mkdirat_parents_internal(fd.get(), inside, mode, uid, gid, flags, make);
}

int mkdir_parents_safe(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                       MkdirFlags flags) {
    return mkdir_parents_internal(prefix, path, mode, uid, gid, flags, mkdirat_errno_wrapper);
}

int mkdir_p_internal(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                     MkdirFlags flags, DirectoryMaker make) {
    check(make && make != mkdirat);
    TRY(mkdir_parents_internal(prefix, path, mode, uid, gid, flags | MKDIR_FOLLOW_SYMLINK, make));

    // In this plain case no mode is set after the making, and an existing directory passes
    // whatever its mode, also behind a link. The test is on the caller's flags, without the
    // MKDIR_FOLLOW_SYMLINK added for the parents.
    if (!uid_is_valid(uid) && !gid_is_valid(gid) && !flags) {
        const int r = make(AT_FDCWD, path, mode);
        if (r != -EEXIST)
            return r < 0 ? r : 0;
        return is_dir(path, true) > 0 ? 0 : r;
    }
    const int r = mkdirat_safe_internal(AT_FDCWD, path, mode, uid, gid, flags, make);
    // An existing directory with the wrong mode or owner gives -EEXIST, which is logged but isn't
    // a failure here. -ENOTDIR is one.
    return r < 0 && r != -EEXIST ? r : 0;
}

int mkdir_p(const char *path, mode_t mode) {
    return mkdir_p_internal(nullptr, path, mode, NO_UID, NO_GID, MkdirFlags{}, mkdirat_errno_wrapper);
}

int mkdir_p_safe(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags) {
    return mkdir_p_internal(prefix, path, mode, uid, gid, flags, mkdirat_errno_wrapper);
}

int mkdir_p_root(const char *root, const char *path, uid_t uid, gid_t gid, mode_t mode, char **subvolumes) {
    check(path);
    OwnedString parent, name;
    int r = path_extract_directory(path, Out(parent));
    if (r == -EADDRNOTAVAIL) // the root itself
        return 0;
    if (r == -EDESTADDRREQ) // a bare name lies in the root, or in the current directory without one
        parent = TRY_NEW(copy_text(root ? "/" : "."));
    else
        TRY(r);
    // Parents come first, because the parent is opened below. "/a/b" recurses to "/a" and then to
    // "/", which returns 0 at once.
    if (r >= 0)
        TRY(mkdir_p_root(root, parent.get(), uid, gid, mode, subvolumes));

    const OwnedFd fd(
        TRY(chase_and_open(parent.get(), root, CHASE_PREFIX_ROOT, O_CLOEXEC | O_DIRECTORY, nullptr)));
    r = path_extract_filename(path, Out(name));
    if (r == -EADDRNOTAVAIL)
        return 0;
    TRY(r);
    // The list is matched against the path of each level of the recursion, so parents can become
    // subvolumes, too.
    if (path_strv_contains(subvolumes, path))
        r = btrfs_subvol_make_fallback(fd.get(), name.get(), mode);
    else
        r = mkdirat_errno_wrapper(fd.get(), name.get(), mode);
    // What exists keeps its owner and mode, and its kind isn't looked at.
    if (r == -EEXIST)
        return 0;
    TRY(r);

    // Only a directory made by this call gets here. O_NOFOLLOW keeps the change of owner from
    // reaching through a link put in its place.
    if (uid_is_valid(uid) || gid_is_valid(gid)) {
        const OwnedFd made(openat(fd.get(), name.get(), O_CLOEXEC | O_NOFOLLOW | O_DIRECTORY));
        if (!made || fchown(made.get(), uid, gid) < 0)
            return -errno;
    }
    return 1;
}
