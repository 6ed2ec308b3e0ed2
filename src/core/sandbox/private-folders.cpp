#include "core/sandbox/private-folders.h"

#include "basic/files/directory-making.h"
#include "basic/files/file-opening.h"
#include "basic/files/renaming.h"
#include "basic/files/temporary-files.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/execution/short-names.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/labels/labelled-files.h"

#include <limits.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {
struct Umask {
    mode_t before;
    explicit Umask(mode_t mask) : before(umask(mask)) {}
    Umask(const Umask &) = delete;
    ~Umask() { umask(before); }
};
} // namespace

// The folder gets its name when it is open to everybody, and not a moment earlier.
static int make_prefix(const char *prefix) {
    if (access(prefix, F_OK) >= 0)
        return 0;
    if (errno != ENOENT)
        return -errno;
    const Umask none(0);
    TRY(mkdirat_parents(AT_FDCWD, prefix, 0755));
    OwnedString fresh;
    TRY(tempfn_random(prefix, nullptr, Out(fresh)));
    const OwnedFd fd(TRY(open_mkdir_at(AT_FDCWD, fresh.get(), O_EXCL | O_CLOEXEC, 0777)));
    int r = fchmod(fd.get(), 01777) < 0 ? -errno : 0;
    if (r >= 0)
        r = rename_noreplace(AT_FDCWD, fresh.get(), AT_FDCWD, prefix);
    if (r < 0)
        (void) rmdir(fresh.get());
    return r == -EEXIST ? 0 : r; // somebody else was faster
}

static int make_folder_for_everybody(const char *path, const char *prefix) {
    const Umask none(0);
    if (mkdir(path, 01777) < 0)
        return -errno;
    return label_fix_full(AT_FDCWD, path, prefix, LabelFixFlags{});
}

static void remove_folders(const char *path, const char *inner) {
    if (inner)
        (void) rmdir(inner);
    if (!path_equal(path, EMPTY_TMP_DIR))
        (void) rmdir(path);
}

int setup_one_tmp_dir(const char *id, const char *prefix, char **path, char **tmp_path) {
    check(id && prefix && path);
    cv_id128_t boot;
    TRY(cv_id128_get_boot(&boot));
    const size_t longest = NAME_MAX - strlen("corvane-private-") - 32 - strlen("--XXXXXX");
    const OwnedString name = TRY_NEW(shorten_name(id, longest));
    const OwnedString pattern =
        TRY_NEW(strjoin(prefix, "/corvane-private-", id128_text(boot).text, "-", name.get(), "-XXXXXX"));
    TRY(make_prefix(prefix));

    OwnedString folder, inner;
    int r;
    {
        const Umask owner_only(0077);
        r = mkdtemp_malloc(pattern.get(), Out(folder));
    }
    if (r == -EROFS || r == -EFBIG || r == -ENOSPC || r == -EDQUOT) {
        const Umask none(0);
        folder = TRY_NEW(copy_text(EMPTY_TMP_DIR));
        TRY(mkdir_p(EMPTY_TMP_DIR, 0500));
    } else {
        TRY(r);
        inner = path_join(folder.get(), "tmp");
        r = inner ? make_folder_for_everybody(inner.get(), prefix) : -ENOMEM;
        if (r < 0) {
            remove_folders(folder.get(), inner.get());
            return r;
        }
    }
    *path = folder.release();
    if (tmp_path)
        *tmp_path = inner.release();
    return 0;
}

int setup_tmp_dirs(const char *id, char **tmp_dir, char **var_tmp_dir) {
    check(id && tmp_dir && var_tmp_dir);
    OwnedString folder, inner, var_folder;
    TRY(setup_one_tmp_dir(id, "/tmp", Out(folder), Out(inner)));
    const int r = setup_one_tmp_dir(id, "/var/tmp", Out(var_folder), nullptr);
    if (r < 0) {
        remove_folders(folder.get(), inner.get());
        return r;
    }
    *tmp_dir = folder.release();
    *var_tmp_dir = var_folder.release();
    return 0;
}
