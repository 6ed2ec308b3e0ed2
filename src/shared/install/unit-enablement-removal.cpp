// Removes all links that lead to a set of units, and then those that led to the removed links.
#include "shared/install/unit-enablement-internal.h"

#include "basic/files/directory-entries.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"

#include <unistd.h>

// 1: new in the set.
int mark_for_removal(Set **marked, const char *name_or_path) {
    // The set takes over the copy, also when an equal entry is there already. Simplifying makes
    // "/etc//a" and "/etc/a" one entry. It holds bare unit names as well as paths of removed
    // links, and leads_to_marked looks for both.
    return set_ensure_consume(marked, &path_hash_ops_free, path_simplify(TRY_NEW(strdup(name_or_path))));
}

// Whether links to the unit shall go. What can't be found is no reason to keep them.
static int judge_unit(const InstallInfo *info, int found, ChangeList changes) {
    const char *what = info->path ? info->path : info->name;
    if (found == -ENOLINK) {
        log_debug("Name %s leads to a dangling symlink, removing name.", what);
        TRY(changes.add(INSTALL_CHANGE_DANGLING, what));
    } else if (found == -ENOENT)
        log_debug("%s %s not found, removing name.", info->auxiliary ? "Auxiliary unit of" : "Unit", what);
    else if (found < 0) {
        (void) log_debug_errno(found, "Failed to find unit %s, removing name: %m", what);
        // add() hands back the error it has noted, so TRY would end the whole operation for one
        // unit that can't be found. Just a lack of memory may do that.
        if (changes.add(found, what) == -ENOMEM)
            return -ENOMEM;
    } else if (info->install_mode == INSTALL_MODE_MASKED) {
        log_debug("Unit file %s is masked, ignoring.", what);
        TRY(changes.add(INSTALL_CHANGE_MASKED, what));
        return false;
    } else if (info->install_mode != INSTALL_MODE_REGULAR) {
        log_debug("Unit %s has install mode %s, ignoring.", what, install_mode_to_string(info->install_mode));
        return false;
    }
    return true;
}

int install_context_mark_for_removal(InstallContext *context, const LookupPaths *paths, Set **marked,
                                     ChangeList changes) {
    InstallInfo *info;
    while (TRY(install_context_next(context, &info)) > 0) {
        // The result is kept rather than passed to TRY, because judge_unit turns most failures
        // into a reason to remove the name.
        const int found =
            install_info_traverse(context, paths, info, SEARCH_LOAD | SEARCH_FOLLOW_CONFIG_SYMLINKS, nullptr);
        if (found == -ENOMEM)
            return found;
        if (TRY(judge_unit(info, found, changes)) > 0)
            TRY(mark_for_removal(marked, info->name));
    }
    return 0;
}

namespace {

// Walks the configuration directory and removes links that lead to marked units. The set of marks
// grows while it works, since the path of a removed link is marked too; callers repeat clean()
// until found_more() is false.
class LinkRemoval {
public:
    LinkRemoval(Set **marked, const LookupPaths *paths, const char *config, bool dry_run, ChangeList changes)
        : marked_(marked), paths_(paths), config_(config), dry_run_(dry_run), changes_(changes) {}

    // One pass over the directory. The first error is the result.
    int clean() { return clean_directory(config_); }
    // Whether a removed link may have left others without a target.
    bool found_more() {
        // Asking resets the answer, so each pass reports for itself.
        const bool found = found_more_;
        found_more_ = false;
        return found;
    }

private:
    int clean_directory(const char *path);
    int clean_entries(OwnedFd fd, const char *path);
    int clean_subdirectory(int fd, const char *name, const char *path);
    int leads_to_marked(const char *name, const char *path);
    int remove(int fd, const char *name, const char *path);

    Set **marked_;
    const LookupPaths *paths_;
    const char *config_;
    const bool dry_run_;
    const ChangeList changes_;
    // Counts over all passes and folders; clean_subdirectory compares it before and after its own
    // work.
    size_t n_removed_ = 0;
    bool found_more_ = false;
};

int LinkRemoval::clean_directory(const char *path) {
    OwnedFd fd(chase_and_open(path, paths_->root_dir, ChaseFlags{},
                              O_RDONLY | O_NONBLOCK | O_DIRECTORY | O_CLOEXEC, nullptr));
    // A failed open leaves the negative errno in the descriptor. A directory that doesn't exist
    // has nothing to clean.
    if (!fd)
        return IN_SET(fd.get(), -ENOENT, -ENOTDIR) ? 0 : fd.get();
    return clean_entries(static_cast<OwnedFd &&>(fd), path);
}

int LinkRemoval::clean_subdirectory(int fd, const char *name, const char *path) {
    // O_NOFOLLOW keeps the walk out of other places should the entry have become a symlink since
    // it was read.
    OwnedFd subdirectory(openat(fd, name, O_RDONLY | O_NONBLOCK | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
    if (!subdirectory)
        return errno == ENOENT ? 0 : -errno;
    const size_t n_before = n_removed_;
    const int r = clean_entries(static_cast<OwnedFd &&>(subdirectory), path);
    // Tried just where a link below has gone, so folders that were empty before stay. A dry run
    // doesn't raise the count and thus removes no folder.
    if (n_removed_ > n_before)
        (void) unlinkat(fd, name, AT_REMOVEDIR); // unless something is left in it
    return r;
}

int LinkRemoval::leads_to_marked(const char *name, const char *path) {
    if (set_contains(*marked_, name))
        return true;
    OwnedString template_name, target;
    // -EINVAL stands for a name without a template, and the link is then judged by its target.
    int r = unit_name_template(name, Out(template_name));
    if (r < 0 && r != -EINVAL)
        return r;
    if (r >= 0 && set_contains(*marked_, template_name.get())) {
        r = path_is_mask(paths_, path);
        return r == -ENOMEM ? r : r <= 0; // an instance stays masked
    }

    // A target that is gone still yields its path, which is how links to links removed earlier are
    // recognized.
    r = chase(path, paths_->root_dir, CHASE_NONEXISTENT, Out(target), nullptr);
    if (IN_SET(r, -ENOENT, -ELOOP)) // it leads to no unit at all
        return false;
    if (r < 0) {
        (void) log_debug_errno(r, "Failed to resolve symlink \"%s\": %m", path);
        return changes_.add(r, path);
    }
    // Marked paths are without the root directory.
    const char *inside = skip_root(paths_->root_dir, target.get());
    // The last component catches links under another name: "a.service" leading to
    // "/usr/lib/systemd/system/b.service" goes when "b.service" is marked.
    return (inside && set_contains(*marked_, inside)) ||
           set_contains(*marked_, last_path_component(target.get()));
}

int LinkRemoval::remove(int fd, const char *name, const char *path) {
    if (!dry_run_) {
        // A link that somebody else removed in the meantime counts as removed.
        if (unlinkat(fd, name, 0) < 0 && errno != ENOENT)
            return changes_.add(-errno, path);
        n_removed_++;
    }
    TRY(changes_.add(INSTALL_CHANGE_UNLINK, path));
    const char *inside = skip_root(paths_->root_dir, path);
    // Another pass is wanted only for a path that is new in the set, so the passes come to an end.
    // In a dry run the links are still there, and a second pass would note them again.
    if (inside && TRY(mark_for_removal(marked_, inside)) > 0 && !dry_run_)
        found_more_ = true;
    return 0;
}

int LinkRemoval::clean_entries(OwnedFd fd, const char *path) {
    const OwnedDirectory directory(take_fdopendir(InOut(fd)));
    if (!directory)
        return -errno;
    int first_error = 0;
    for (;;) {
        // readdir returns null both at the end and on failure; errno tells them apart only if it
        // is cleared before each call.
        errno = 0;
        const struct dirent *entry = readdir_ensure_type(directory.get());
        if (!entry)
            return errno > 0 ? -errno : first_error;
        if (hidden_or_backup_file(entry->d_name))
            continue;
        const OwnedString entry_path = TRY_NEW(path_join(path, entry->d_name));
        int r = 0;
        if (entry->d_type == DT_DIR)
            r = clean_subdirectory(dirfd(directory.get()), entry->d_name, entry_path.get());
        else if (path == config_ && holds_dependencies(entry)) // followed only here, so never in circles
            r = clean_directory(entry_path.get());
        else if (entry->d_type == DT_LNK && unit_name_is_valid(entry->d_name, UNIT_NAME_ANY)) {
            r = leads_to_marked(entry->d_name, entry_path.get());
            if (r > 0)
                r = remove(dirfd(directory.get()), entry->d_name, entry_path.get());
        }
        if (r == -ENOMEM)
            return r;
        // One bad entry doesn't keep the others from being cleaned; its error is returned at the
        // end.
        if (r < 0 && first_error == 0)
            first_error = r;
    }
}

} // namespace

int remove_marked_symlinks(Set **marked, const char *config, const LookupPaths *paths, bool dry_run,
                           ChangeList changes) {
    if (set_isempty(*marked))
        return 0;
    LinkRemoval removal(marked, paths, config, dry_run, changes);
    int result = 0;
    // Say "b.service" is marked and links to "c.service", and "a.service" links to "b.service". If
    // "a.service" is read first, it resolves to "c.service" and stays. Once "b.service" is gone,
    // it resolves to that missing path, and the next pass removes it.
    do {
        const int r = removal.clean();
        if (result == 0)
            result = r;
    } while (removal.found_more());
    return result;
}
