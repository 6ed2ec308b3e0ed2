#include "basic/files/executable-search.h"

#include "basic/files/file-kinds.h"
#include "basic/files/link-targets.h"
#include "basic/files/ownership.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <unistd.h>

static int check_executable(const char *name, const char *root, char **ret_filename, int *ret_fd) {
    OwnedString resolved;
    if (root) {
        TRY(chase(name, root, CHASE_PREFIX_ROOT, Out(resolved), nullptr));
        name = resolved.get();
    }
    OwnedFd fd(open(name, O_PATH | O_CLOEXEC));
    if (!fd)
        return -errno;
    TRY(fd_verify_regular(fd.get()));
    int r = access_fd(fd.get(), X_OK);
    if (r == -ENOSYS) // no /proc
        r = access(name, X_OK) < 0 ? -errno : 0;
    TRY(r);

    if (ret_filename)
        TRY(path_make_absolute_cwd(name, ret_filename));
    if (ret_fd)
        *ret_fd = fd.release();
    return 0;
}

int find_executable_full(const char *name, const char *root, char **exec_search_path, bool use_path,
                         char **ret_filename, int *ret_fd) {
    check(name);
    if (strchr(name, '/'))
        return check_executable(name, root, ret_filename, ret_fd);

    const char *list = use_path ? getenv("PATH") : nullptr;
    if (!list)
        list = DEFAULT_SEARCH_PATH;

    int result = -ENOENT;
    for (size_t i = 0;; i++) {
        OwnedString word;
        const char *directory;
        if (exec_search_path) {
            directory = exec_search_path[i];
            if (!directory)
                return result;
        } else {
            if (TRY(extract_first_word(&list, Out(word), ":",
                                       EXTRACT_RELAX | EXTRACT_DONT_COALESCE_SEPARATORS)) == 0)
                return result;
            directory = word.get();
        }
        if (!path_is_absolute(directory))
            continue;

        const int r = check_executable(TRY_NEW(path_join(directory, name)).get(), root, ret_filename, ret_fd);
        if (r >= 0)
            return 0;
        if (r != -EACCES) // a file that may not be run never hides another one
            result = r;
    }
}

static int checker_exists(const char *name) {
    OwnedString path, target;
    int r = find_executable(name, Out(path));
    if (r == -ENOENT)
        return 0;
    TRY(r);
    r = readlink_malloc(path.get(), Out(target));
    if (r == -EINVAL) // no link
        return 1;
    TRY(r);
    // An administrator's way to say that there is none.
    constexpr const char *nothing[] = {"/bin/true", "/usr/bin/true", "/dev/null", nullptr};
    return !path_strv_contains(nothing, target.get());
}

int fsck_exists(void) { return checker_exists("fsck"); }

int fsck_exists_for_fstype(const char *fstype) {
    check(fstype);
    if (streq(fstype, "auto"))
        return -EINVAL;
    const int r = fsck_exists();
    if (r <= 0)
        return r;
    if (!filename_is_valid(fstype)) // a name with a slash would be run as a path
        return 0;
    return checker_exists(TRY_NEW(strjoin("fsck.", fstype)).get());
}
