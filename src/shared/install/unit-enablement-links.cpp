// Where paths lie in the unit hierarchy, and the making of links there.
#include "shared/install/unit-enablement-internal.h"

#include "basic/files/file-kinds.h"
#include "basic/files/link-targets.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

#include <fcntl.h>
#include <initializer_list>
#include <unistd.h>

namespace {

// The directory part of a path, without a copy.
class Parent {
public:
    // Measures up to the last component, so "/etc/systemd/system/a.service" gives 20, slash
    // included. The object keeps the caller's pointer, which must outlive it. Without a last
    // component the length is 0 and is() answers false.
    explicit Parent(const char *path) : path_(path) {
        const char *name = last_path_component(path);
        length_ = name ? static_cast<size_t>(name - path) : 0;
    }
    bool is(const char *directory) const {
        // The rest behind the directory has to begin exactly at the last component. For
        // "/etc/systemd/system/b.wants/a.service" and "/etc/systemd/system" it begins at
        // "b.wants", so deeper files don't count. A null directory matches nothing, so callers may
        // pass lookup paths that are unset.
        const char *rest = directory && length_ > 0 ? path_startswith(path_, directory) : nullptr;
        return rest && rest == path_ + length_;
    }
    template <typename... Directories> bool is_any(Directories... directories) const {
        return (is(directories) || ...);
    }

private:
    const char *path_;
    size_t length_;
};

} // namespace

const char *skip_root(const char *root_dir, const char *path) {
    // The result points into the path and keeps its leading slash: root "/mnt" turns "/mnt/etc/a"
    // into "/etc/a". It is null for a path outside the root directory, so callers test it first.
    return empty_or_root(root_dir) ? path : path_startswith_full(path, root_dir, PATH_STARTSWITH_KEEP_SLASH);
}

bool in_search_path(const LookupPaths *paths, const char *path) {
    const Parent parent(path);
    for (const char *directory : each_string(paths->search_path))
        if (parent.is(directory))
            return true;
    return false;
}

bool underneath_search_path(const LookupPaths *paths, const char *path) {
    return path_startswith_strv(path, paths->search_path);
}

bool path_is_config(const LookupPaths *paths, const char *path) {
    return Parent(path).is_any(paths->persistent_config, paths->runtime_config);
}

bool path_is_generator(const LookupPaths *paths, const char *path) {
    return Parent(path).is_any(paths->generator, paths->generator_early, paths->generator_late);
}

bool path_is_transient(const LookupPaths *paths, const char *path) {
    return Parent(path).is(paths->transient);
}

bool path_is_control(const LookupPaths *paths, const char *path) {
    return Parent(path).is_any(paths->persistent_control, paths->runtime_control);
}

bool path_is_runtime(const LookupPaths *paths, const char *path, bool check_parent) {
    const char *inside = skip_root(paths->root_dir, path);
    // Compared without the root directory, so that "/mnt/run/a" counts when the root is "/mnt".
    if (inside && path_startswith(inside, "/run"))
        return true;
    const Parent parent(path);
    // With check_parent the path is a file and its directory is compared; without it the path is
    // itself a directory, as in find_links_in_scope.
    for (const char *directory : {paths->runtime_config, paths->generator, paths->generator_early,
                                  paths->generator_late, paths->transient, paths->runtime_control})
        if (directory && (check_parent ? parent.is(directory) : path_equal(path, directory)))
            return true;
    return false;
}

int path_is_mask(const LookupPaths *paths, const char *path) {
    // A link to /dev/null counts by its text: there is none below most root directories.
    OwnedString target;
    TRY(chase(path, paths->root_dir, CHASE_NONEXISTENT, Out(target), nullptr));
    return null_or_empty_path_with_root(target.get(), paths->root_dir);
}

// What a link's text means: absolute paths begin at the root directory, others where the link lies.
static OwnedString target_of_link(const LookupPaths *paths, const char *link, const char *text) {
    if (path_is_absolute(text))
        return path_join(paths->root_dir, text);
    OwnedString target;
    return file_in_same_dir(link, text, Out(target)) < 0 ? nullptr : static_cast<OwnedString &&>(target);
}

// Links that lead to the same file, or to unit files of the same name: one in /etc may stand for that in
// /usr.
static int links_are_equivalent(const LookupPaths *paths, const char *link, const char *a, const char *b) {
    const OwnedString target_a = TRY_NEW(target_of_link(paths, link, a)),
                      target_b = TRY_NEW(target_of_link(paths, link, b));
    // Equal texts settle it without a look at the disk. An error from the inode comparison, such
    // as for a missing file, isn't above 0 and falls through to the names.
    if (path_equal(target_a.get(), target_b.get()) ||
        inode_same_at(AT_FDCWD, target_a.get(), AT_FDCWD, target_b.get(), 0) > 0)
        return true;
    return path_compare_filename(target_a.get(), target_b.get()) == 0 &&
           underneath_search_path(paths, target_a.get()) && underneath_search_path(paths, target_b.get());
}

// The folder in which a link is to be made. Links on the way there don't lead out of the root directory.
static int open_folder_of_link(const LookupPaths *paths, const char *link, char **ret_name) {
    OwnedString place;
    TRY(chase(link, paths->root_dir, CHASE_NONEXISTENT | CHASE_NOFOLLOW_FINAL, Out(place), nullptr));
    // A failure here isn't final, as the folder may be there all the same. If opening it then
    // gives -ENOENT, the error from making it is returned, since it says more: -EROFS, for
    // example.
    const int made = mkdirat_parents_label(AT_FDCWD, place.get(), 0755);
    const int fd = chase_and_open_parent(place.get(), paths->root_dir, CHASE_NOFOLLOW_FINAL, ret_name);
    return fd == -ENOENT && made < 0 ? made : fd; // why there is none
}

int create_symlink(const LookupPaths *paths, const char *target, const char *link, bool force,
                   ChangeList changes) {
    // The link's text leaves out the root directory, so that it holds once that directory is the
    // real root. A target outside it is written as it is.
    const char *inside = skip_root(paths->root_dir, target);
    if (inside)
        target = inside;
    OwnedString name;
    const OwnedFd folder(open_folder_of_link(paths, link, Out(name)));
    if (!folder)
        return changes.add(folder.get(), link);
    // Creates first and looks at what is in the way afterwards, which leaves no gap between a
    // check and the creation.
    if (symlinkat(target, folder.get(), name.get()) >= 0) {
        TRY(changes.add(INSTALL_CHANGE_SYMLINK, link, target));
        return 1;
    }
    if (errno != EEXIST)
        return changes.add(-errno, link);

    OwnedString existing;
    int r = readlinkat_malloc(folder.get(), name.get(), Out(existing));
    // -EINVAL means that the name is taken by something other than a symlink. That ends here,
    // before force is looked at, so force replaces links but not files.
    if (r < 0)
        return changes.add(r == -EINVAL ? -EEXIST : r, link);
    // An equivalent link stays as it is. The result is 1 as for a new link, but no change is
    // noted.
    if (TRY(links_are_equivalent(paths, link, existing.get(), target)) > 0) {
        log_debug("Symlink %s %s %s already exists", link, special_glyph(GLYPH_RIGHT), existing.get());
        return 1;
    }
    if (!force)
        return changes.add(-EEXIST, link, existing.get());
    r = symlinkat_atomic_full(target, folder.get(), name.get(), false);
    if (r < 0)
        return changes.add(r, link);
    // A replacement is noted as two changes, and not before it has succeeded.
    TRY(changes.add(INSTALL_CHANGE_UNLINK, link));
    TRY(changes.add(INSTALL_CHANGE_SYMLINK, link, target));
    return 1;
}
