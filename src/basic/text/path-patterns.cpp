/*
 * Expands file name patterns with glob(), but lets the chase functions do its file access.
 * safe_glob() puts its own callbacks into the glob_t and turns glob()'s results into negative
 * errno values. glob_first() and glob_extend() run it on a glob_t of their own, which a guard
 * frees on every way out.
 */
#include "basic/text/path-patterns.h"

#include "basic/files/directory-entries.h"
#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <dirent.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>

// The cut goes back to the last slash before the wildcard: "/etc/ab*" stops at 7 and shrinks to
// the 5 characters of "/etc/". A pattern without a wildcard is returned whole.
int glob_non_glob_prefix(const char *pattern, char **ret) {
    check(pattern && ret);
    size_t length = strcspn(pattern, "*?[");
    if (pattern[length])
        while (length > 0 && pattern[length - 1] != '/')
            length--;
    if (length == 0)
        return -ENOENT;
    *ret = TRY_NEW(strndup(pattern, length));
    return 0;
}

// glob() expects its callbacks to behave like stat(), so a negative result becomes -1 with errno
// set.
static int look_at(const char *path, ChaseFlags flags, struct stat *ret) {
    const int r = chase_and_statat(AT_FDCWD, path, flags | CHASE_TO_LOOK, nullptr, ret);
    errno = -r;
    return r < 0 ? -1 : 0;
}

int safe_glob(const char *pattern, int flags, glob_t *result) {
    check(pattern && result);
    check(!(flags & GLOB_ALTDIRFUNC));

    // Callbacks that the caller has set are kept, so the glob_t must be zeroed or filled in
    // beforehand.
    if (!result->gl_closedir)
        result->gl_closedir = [](void *directory) { closedir(static_cast<DIR *>(directory)); };
    if (!result->gl_readdir)
        result->gl_readdir = [](void *directory) { return readdir_no_dot(static_cast<DIR *>(directory)); };
    if (!result->gl_opendir)
        result->gl_opendir = [](const char *path) -> void * {
            DIR *directory;
            const int r = chase_and_opendirat(AT_FDCWD, path, CHASE_TO_LOOK, nullptr, &directory);
            errno = -r;
            return r < 0 ? nullptr : directory;
        };
    if (!result->gl_lstat)
        result->gl_lstat = [](const char *path, struct stat *ret) {
            return look_at(path, CHASE_NOFOLLOW_FINAL, ret);
        };
    if (!result->gl_stat)
        result->gl_stat = [](const char *path, struct stat *ret) { return look_at(path, {}, ret); };

    // glob() needn't set errno when it fails. Without this reset, the default branch could report
    // an old error instead of -EIO.
    errno = 0;
    switch (glob(pattern, flags | GLOB_ALTDIRFUNC, nullptr, result)) {
    case 0:
        return strv_is_empty(result->gl_pathv) ? -ENOENT : 0;
    case GLOB_NOMATCH:
        return -ENOENT;
    case GLOB_NOSPACE:
        return -ENOMEM;
    default:
        return errno > 0 ? -errno : -EIO;
    }
}

int glob_first(const char *pattern, char **ret) {
    check(pattern);
    glob_t matches = {};
    const OnExit guard([&] { globfree(&matches); });
    // Without sorting, the first match is whichever the folder lists first. When ret is NULL, this
    // only tests whether there is a match.
    const int r = safe_glob(pattern, GLOB_NOSORT | GLOB_BRACE, &matches);
    if (r < 0 && r != -ENOENT)
        return r;
    if (ret) {
        char *first = nullptr;
        if (r == 0 && !(first = strdup(matches.gl_pathv[0])))
            return log_oom_debug();
        *ret = first;
    }
    return r == 0;
}

int glob_extend(char ***vector, const char *pattern, int flags) {
    check(vector && pattern);
    glob_t matches = {};
    const OnExit guard([&] { globfree(&matches); });
    // No match is an error here, unlike in glob_first(): -ENOENT goes to the caller and the vector
    // stays as it is.
    TRY(safe_glob(pattern, flags | GLOB_NOSORT | GLOB_BRACE, &matches));
    return strv_extend_strv(vector, matches.gl_pathv, false);
}
