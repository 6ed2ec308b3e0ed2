/*
 * Repeats the mounts found below one directory at the same relative places below another.
 * bind_mount_submounts() has Submounts read the mount table, open each visible mount below the
 * source and sort them by path, and only then starts to bind. Binding is recursive, so only the
 * topmost mounts are bound by themselves and the rest come with them.
 */
#include "shared/mounts/submounts.h"

#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/mounts/mount-table.h"
#include "shared/mounts/mounting.h"

#include <algorithm>

namespace {
// Frees nothing itself; path and descriptor belong to the Submounts that holds it.
struct Submount {
    char *path;
    int fd; // the path may lead somewhere else as soon as the first one is bound
};

// Can't be copied, as two destructors would then free the same paths and close the same
// descriptors.
struct Submounts {
    Submount *items = nullptr;
    size_t n = 0;

    Submounts() = default;
    Submounts(const Submounts &) = delete;
    ~Submounts() {
        for (size_t i = 0; i < n; i++) {
            free(items[i].path);
            safe_close(items[i].fd);
        }
        free(items);
    }
    int collect(const char *source);
    int add(const char *path);
};
} // namespace

// The table also lists mounts that another one covers. If mounts 40 and 57 are both at /a/b and
// the path leads to 57, then 40 is left out, as opening the path would give the wrong one.
static bool is_visible(libmnt_fs *fs, const char *path) {
    int id;
    const int r = path_get_mnt_id_at(AT_FDCWD, path, &id);
    if (r < 0)
        log_debug_errno(r, "Failed to get mount ID of '%s', ignoring: %m", path);
    else if (id != mnt_fs_get_id(fs))
        log_debug(
            "The mount IDs of '%s' obtained by libmount and path_get_mnt_id() are different (%i vs %i), "
            "ignoring.",
            path, mnt_fs_get_id(fs), id);
    return r >= 0 && id == mnt_fs_get_id(fs);
}

int Submounts::add(const char *path) {
    // A mount may vanish after the table was read; ENOENT is therefore no error and the walk goes
    // on.
    OwnedFd fd(open(path, O_PATH | O_CLOEXEC));
    if (!fd)
        return errno == ENOENT
                   ? 0
                   : log_debug_errno(errno, "Failed to open subtree of mounted filesystem '%s': %m", path);
    // Both owners let go only after the append has worked, so a failure in between leaks neither
    // the path nor the descriptor.
    OwnedString copy(strdup(path));
    if (!copy || !greedy_append(items, n, Submount{copy.get(), fd.get()}))
        return log_oom_debug();
    (void) copy.release();
    (void) fd.release();
    return 0;
}

int Submounts::collect(const char *source) {
    // For the source /srv, "/srv/a" leaves "a" and is added, "/srv" leaves an empty rest and
    // "/srvx" none at all. The mount at the source itself is thus left out.
    TRY(for_each_mount(nullptr, LOG_DEBUG, [&](libmnt_fs *fs) {
        const char *path = mnt_fs_get_target(fs);
        return path && !is_empty(path_startswith(path, source)) && is_visible(fs, path) ? add(path) : 0;
    }));
    // Parents have to come before what is mounted below them, as the loop in
    // bind_mount_submounts() only remembers the last path it took.
    std::sort(items, items + n,
              [](const Submount &a, const Submount &b) { return path_compare(a.path, b.path) < 0; });
    return 0;
}

static int bind_one(const Submount &mount, const char *inside, const char *source, const char *target) {
    const OwnedString where = path_join(target, inside);
    if (!where)
        return log_oom_debug();
    // Failing to look at the place, for instance because the target lacks that folder, counts as
    // nothing to do and not as an error.
    const int r = path_is_mount_point(where.get(), nullptr, 0);
    if (r < 0) {
        log_debug_errno(r, "Failed to detect if '%s' already is a mount point, ignoring: %m", where.get());
        return 0;
    }
    if (r > 0) {
        log_debug("Not bind mounting '%s' from '%s' to '%s', since there's already a mountpoint.", inside,
                  source, target);
        return 0;
    }
    // The source is named by its descriptor, so it is the mount opened earlier, whatever its path
    // leads to by now.
    return mount_verbose_full(LOG_DEBUG, ProcFdPath(mount.fd), where.get(), nullptr, MS_BIND | MS_REC,
                              nullptr, true);
}

int bind_mount_submounts(const char *source, const char *target) {
    check(source && target);
    Submounts mounts;
    TRY(mounts.collect(source));
    int result = 0;
    // With /s/a, /s/a/b and /s/c, the first and the last are bound and /s/a/b is skipped. It is
    // skipped as well when the target keeps its own mount at a or the bind of a fails, since this
    // is set before bind_one() runs.
    const char *carried = nullptr; // what lies below it comes along
    for (size_t i = 0; i < mounts.n; i++) {
        const Submount &mount = mounts.items[i];
        if (carried && path_startswith(mount.path, carried))
            continue;
        carried = mount.path;
        const int r = bind_one(mount, path_startswith(mount.path, source), source, target);
        if (r < 0 && result >= 0)
            result = r;
    }
    return result;
}
