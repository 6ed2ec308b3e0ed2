/*
 * Looks a name up in one directory after another and gives the first hit as a plain success, a
 * descriptor or a stream, with its path if wanted. The two fopen variants bring their lists into
 * one form for search_stream(), which leaves the lookup to search_and_open(). That one resolves a
 * copy of the list, so its caller's list stays as it was, while path_strv_resolve() and
 * path_strv_resolve_uniq() rewrite the list they are given. paths_check_timestamp() stands apart
 * and compares modification times.
 */
#include "basic/files/file-search.h"

#include "basic/files/regular-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <sys/stat.h>
#include <unistd.h>

// Below a root a link must not lead out of it.
static int open_candidate(const char *path, int mode, const char *root, int *ret_fd) {
    // The plain calls report errors through errno, the chase calls return them as negative values,
    // and both leave here in the second form.
    if (!ret_fd)
        return empty_or_root(root) ? (access(path, mode) < 0 ? -errno : 0)
                                   : chase_and_access(path, root, ChaseFlags{}, mode, nullptr);
    const int fd =
        empty_or_root(root) ? open(path, mode) : chase_and_open(path, root, ChaseFlags{}, mode, nullptr);
    if (fd < 0)
        return empty_or_root(root) ? -errno : fd;
    *ret_fd = fd;
    return 0;
}

// Takes ownership of both and passes on only what was asked for; the rest is released with the
// parameters.
static int found(OwnedString path, OwnedFd fd, int *ret_fd, char **ret_path) {
    if (ret_path)
        *ret_path = path_simplify(path.release());
    if (ret_fd)
        *ret_fd = fd.release();
    return 0;
}

int search_and_open(const char *path, int mode, const char *root, char **search, int *ret_fd,
                    char **ret_path) {
    check(path);
    // O_CREAT would need a creation mode, and open_candidate() passes none to open().
    check(!ret_fd || !(mode & O_CREAT));

    OwnedFd fd;
    // A name with its place in front of it is not searched for.
    if (path_is_absolute(path) || startswith(path, "./")) {
        // Neither root nor the search list is applied to such a path, and its error is returned at
        // once.
        TRY(open_candidate(path, mode, nullptr, ret_fd ? Out(fd) : nullptr));
        return found(TRY_NEW(copy_text(path)), static_cast<OwnedFd &&>(fd), ret_fd, ret_path);
    }

    OwnedStrings directories(TRY_NEW(strv_copy(search)));
    if (!path_strv_resolve_uniq(directories.get(), root))
        return -ENOMEM;
    for (const char *directory : each_string(directories)) {
        OwnedString candidate = TRY_NEW(path_join(root, directory, path));
        // open_regular() returns the descriptor itself, while open_candidate() returns 0 and fills
        // fd. So r goes into fd only in the first case.
        const bool reads = ret_fd && (mode & ~O_CLOEXEC) == O_RDONLY;
        const int r = reads ? open_regular(candidate.get(), root, ChaseFlags{}, nullptr)
                            : open_candidate(candidate.get(), mode, root, ret_fd ? Out(fd) : nullptr);
        if (reads)
            fd.reset(r);
        if (r >= 0)
            return found(static_cast<OwnedString &&>(candidate), static_cast<OwnedFd &&>(fd), ret_fd,
                         ret_path);
        // Only a missing file moves the search on. One that is there but can't be opened, say with
        // -EACCES, ends it, so that a later directory doesn't quietly take its place.
        if (r != -ENOENT)
            return r;
    }
    return -ENOENT;
}

// Without ret_file this only tests whether the file exists, and mode is not used.
static int search_stream(const char *path, const char *mode, const char *root, char **search, FILE **ret_file,
                         char **ret_path) {
    check(mode || !ret_file);
    if (!ret_file)
        return search_and_open(path, F_OK, root, search, nullptr, ret_path);

    OwnedFd fd;
    OwnedString found_path;
    TRY(search_and_open(path, TRY(fopen_mode_to_flags(mode)), root, search, Out(fd),
                        ret_path ? Out(found_path) : nullptr));
    // The outputs are set after the stream exists, so a failure here leaves both untouched.
    FILE *file = take_fdopen(InOut(fd), mode);
    if (!file)
        return -errno;
    *ret_file = file;
    if (ret_path)
        *ret_path = found_path.release();
    return 0;
}

int search_and_fopen(const char *path, const char *mode, const char *root, const char **search,
                     FILE **ret_file, char **ret_path) {
    // The temporary list lives until the call returns, and the results don't point into it.
    return search_stream(path, mode, root, TRY_NEW(strv_copy(search)).get(), ret_file, ret_path);
}

int search_and_fopen_nulstr(const char *path, const char *mode, const char *root, const char *search,
                            FILE **ret_file, char **ret_path) {
    return search_stream(path, mode, root, TRY_NEW(OwnedStrings(strv_split_nulstr(search))).get(), ret_file,
                         ret_path);
}

// The directory that an entry of a search list means; NULL when it is to be dropped.
static int resolve_entry(const char *entry, const char *root, OwnedString *ret) {
    if (!path_is_absolute(entry))
        return -EINVAL;
    const OwnedString path = TRY_NEW(root ? path_join(root, entry) : copy_text(entry));
    OwnedString resolved;
    const int r = chase(path.get(), root, ChaseFlags{}, Out(resolved), nullptr);
    // A missing directory keeps its entry as written; other errors make path_strv_resolve() drop
    // it.
    if (r == -ENOENT) {
        *ret = TRY_NEW(copy_text(entry));
        return 0;
    }
    TRY(r);
    if (!root) {
        *ret = static_cast<OwnedString &&>(resolved);
        return 0;
    }
    // If /r/etc/a resolves to /r/usr/a below the root /r, the entry becomes /usr/a, because
    // search_and_open() puts the root in front again. A result outside the root leaves the entry
    // as written.
    const char *inside = path_startswith(resolved.get(), root);
    *ret = TRY_NEW(inside ? path_join("/", inside) : copy_text(entry));
    return 0;
}

char **path_strv_resolve(char **list, const char *root) {
    bool short_of_memory = false;
    size_t kept = 0;
    for (size_t i = 0; list && list[i]; i++) {
        // Takes each string out of the list and puts the kept ones back at kept, which never
        // passes i, so no unread entry is overwritten. Even when NULL is returned, the list is
        // terminated and still belongs to the caller.
        OwnedString entry(list[i]), resolved;
        const int r = resolve_entry(entry.get(), null_if_empty(root), &resolved);
        if (r >= 0)
            list[kept++] = resolved.release();
        short_of_memory = short_of_memory || r == -ENOMEM;
    }
    if (list)
        list[kept] = nullptr;
    return short_of_memory ? nullptr : list;
}

char **path_strv_resolve_uniq(char **list, const char *root) {
    if (strv_is_empty(list))
        return list;
    // Duplicates are removed after resolving, so two links to the same directory count once.
    return path_strv_resolve(list, root) ? strv_uniq(list) : nullptr;
}

bool paths_check_timestamp(const char *const *paths, usec_t *timestamp, bool update) {
    check(timestamp);
    // With update, times 12, 11 and 15 raise a timestamp of 10 to 12 and then to 15. Without it,
    // the first newer path settles the answer. The old value is kept for the choice of message.
    const usec_t known = *timestamp;
    bool changed = false;
    for (const char *path : each_string(paths)) {
        struct stat status;
        // A path that can't be examined is passed over, so a deletion doesn't count as a change.
        if (stat(path, &status) < 0)
            continue;
        const usec_t modified = timespec_load(&status.st_mtim);
        if (modified <= *timestamp)
            continue;
        if (known == 0)
            log_debug("Loaded timestamp for '%s'.", path);
        else
            log_debug("Timestamp of '%s' changed.", path);
        if (!update)
            return true;
        changed = true;
        *timestamp = modified;
    }
    return changed;
}
