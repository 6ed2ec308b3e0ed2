// The operations that tools and the service manager offer.
#include "shared/install/unit-enablement-internal.h"

#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/files/tree-removal.h"

#include <initializer_list>
#include <sys/stat.h>
#include <unistd.h>

// Makes and removes the symlinks that enable, disable, link, mask or revert units, and reads or
// sets the default target. An operation typically finds its search paths and directory through
// Place, checks its arguments, gathers units in an InstallContext or paths in a list, and then
// changes the disk. Removal has two steps: names are marked in a set, then remove_marked_symlinks
// drops the links that match it. What was done and what failed is noted in the ChangeList. Where
// links don't depend on each other, keep_first lets the work go on and retains the first error.
static constexpr SearchFlags SEARCH_ALL = SEARCH_LOAD | SEARCH_FOLLOW_CONFIG_SYMLINKS;

namespace {

// The search paths of one operation, and the directory in which it makes and removes links.
struct Place : OwnedLookupPaths {
    // Borrowed from the directories in the base class, so it must not outlive this object. It is
    // NULL until find() has run.
    const char *config = nullptr;

    // lookup_paths_init has to come first, as it fills in the four directories to choose from.
    // Both flags together give runtime_attached, neither gives persistent_config. When the chosen
    // directory is NULL the result is -ENXIO, so callers that got past find() can use config
    // without a test.
    int find(RuntimeScope scope, const char *root_dir, UnitFileFlags flags) {
        TRY(lookup_paths_init(this, scope, LookupPathsFlags{}, root_dir));
        const bool runtime = flags & UNIT_FILE_RUNTIME;
        config = flags & UNIT_FILE_PORTABLE ? (runtime ? runtime_attached : persistent_attached)
                                            : (runtime ? runtime_config : persistent_config);
        return config ? 0 : -ENXIO;
    }
};

} // namespace

// Takes r only when it is negative and no error is held yet: from 0, the results 1, -EEXIST, 0,
// -EACCES leave -EEXIST. Positive results don't change the variable.
static void keep_first(int *first_error, int r) {
    if (r < 0 && *first_error >= 0)
        *first_error = r;
}

// All names are looked up before install_context_apply is reached, so one bad name in the list
// returns before a link is made for the others.
static int enable(const Place *place, RuntimeScope scope, UnitFileFlags flags, strv names_or_paths,
                  ChangeList changes) {
    InstallContext context(scope);
    for (const char *name : each_string(names_or_paths))
        TRY(install_info_discover_and_check(&context, place, name, SEARCH_ALL, nullptr, changes));
    return install_context_apply(&context, place, flags, place->config, SEARCH_LOAD, changes);
}

int unit_file_enable(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names_or_paths,
                     InstallChange **changes, size_t *n_changes) {
    Place place;
    TRY(place.find(scope, root_dir, flags));
    return enable(&place, scope, flags, names_or_paths, {changes, n_changes});
}

// Reads through both pointers of the list, so it can't be used with a list whose caller wanted no
// changes. Entries of other types, such as INSTALL_CHANGE_MASKED, don't count.
static bool changed_links(ChangeList changes) {
    for (size_t i = 0; i < *changes.n_changes; i++)
        if (IN_SET((*changes.changes)[i].type, INSTALL_CHANGE_SYMLINK, INSTALL_CHANGE_UNLINK))
            return true;
    return false;
}

// Links outlive a unit file that was deleted.
static int has_links(const Place *place, const char *name) {
    // A trial run: the argument true asks remove_marked_symlinks for a dry run, and the private
    // list keeps what it finds out of the caller's changes. The number of entries in that list
    // then tells whether there are links.
    OwnedSet marked;
    InstallChanges links;
    TRY(mark_for_removal(InOut(marked), name));
    TRY(remove_marked_symlinks(InOut(marked), place->config, place, true, {&links.items, &links.n}));
    return links.n > 0;
}

// Returns 1 when a unit has install rules or an Also= list, or when the changes contain a link
// that was made or removed. 0 thus tells the caller that there was nothing to disable. The first
// name that fails ends the call before any link is removed.
static int disable(const Place *place, RuntimeScope scope, UnitFileFlags flags, strv names,
                   ChangeList changes) {
    InstallContext context(scope);
    bool can_be_enabled = false;
    for (const char *name : each_string(names)) {
        if (!unit_name_is_valid(name, UNIT_NAME_ANY))
            return changes.add(-EUCLEAN, name);
        InstallInfo *info;
        TRY(install_info_add(&context, name, nullptr, place->root_dir, false, &info));
        const int r = install_info_traverse(&context, place, info, SEARCH_ALL, &info);
        // A unit whose file is gone can still be disabled as long as links to it remain. It stays
        // in the context, from which the names to remove are marked below. An error from has_links
        // counts as no links, and then the lookup's own error is reported.
        if (IN_SET(r, -ENOENT, -ENOLINK) && has_links(place, name) > 0)
            continue;
        if (r < 0)
            return changes.add(r, name);
        can_be_enabled |= install_info_has_rules(info) || install_info_has_also(info);
    }
    OwnedSet marked;
    TRY(install_context_mark_for_removal(&context, place, InOut(marked), changes));
    // With a dry run the changes are listed as usual, so the return value below is worked out in
    // the same way.
    TRY(remove_marked_symlinks(InOut(marked), place->config, place, flags & UNIT_FILE_DRY_RUN, changes));
    return can_be_enabled || changed_links(changes);
}

int unit_file_disable(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                      InstallChange **changes, size_t *n_changes) {
    // disable() ends in changed_links(), which reads the list, so here a caller can't pass NULL
    // for it. unit_file_reenable brings a list of its own instead.
    check(changes && n_changes);
    Place place;
    TRY(place.find(scope, root_dir, flags));
    return disable(&place, scope, flags, names, {changes, n_changes});
}

// Disabling takes a unit's aliases away, and the link to a unit file from elsewhere. So it is found out
// before what to enable afterwards: the unit itself, or the path of its file.
static int find_unit_or_file(const Place *place, RuntimeScope scope, const char *name, char **ret) {
    // Only running out of memory is an error here. After any other failed lookup the given name is
    // returned unchanged, and the later check in unit_file_reenable decides whether it can be
    // enabled.
    InstallContext context(scope);
    InstallInfo *info;
    const int r = install_info_discover(&context, place, name, SEARCH_ALL, &info, NO_CHANGES);
    if (r == -ENOMEM)
        return r;
    if (r < 0)
        (void) log_debug_errno(r, "Failed to discover unit \"%s\", operating on name: %m", name);
    else {
        // The file of a template doesn't say which instance is meant.
        const bool is_of_template = unit_name_is_valid(info->name, UNIT_NAME_INSTANCE) &&
                                    !streq(last_path_component(info->path), info->name);
        const char *inside = is_of_template || in_search_path(place, info->path)
                                 ? nullptr
                                 : skip_root(place->root_dir, info->path);
        name = inside ? inside : info->name;
    }
    *ret = TRY_NEW(strdup(name));
    return 0;
}

// On a full disk, removing links needn't give back what new ones take.
static int has_room_for_links(const Place *place, ChangeList changes) {
    // Makes a trial link in the directory where the real ones will go and removes it again. Only
    // -ENOSPC and -EDQUOT stop the operation; any other failure is left for the real links to run
    // into and report.
    const OwnedString link = TRY_NEW(path_join(place->config, ".#room"));
    const int r = create_symlink(place, "/dev/null", link.get(), true, NO_CHANGES);
    if (r >= 0)
        (void) chase_and_unlink(link.get(), place->root_dir, ChaseFlags{}, 0, nullptr);
    return IN_SET(r, -ENOSPC, -EDQUOT) ? changes.add(r, place->config) : 1;
}

int unit_file_reenable(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names_or_paths,
                       InstallChange **changes, size_t *n_changes) {
    Place place;
    TRY(place.find(scope, root_dir, flags));
    // Two lists from the same arguments: names is what disable() takes, which accepts only unit
    // names, and files is what enable() takes. "/opt/a.service" goes into them as "a.service" and
    // "/opt/a.service".
    OwnedStrings names, files;
    for (const char *argument : each_string(names_or_paths)) {
        OwnedString name, file;
        // The result O_DIRECTORY means that the argument ends in a slash, so it can't be a unit
        // file.
        if (TRY(path_extract_filename(argument, Out(name))) == O_DIRECTORY)
            return log_debug_errno(synthetic_errno(EISDIR),
                                   "Unexpected path to a directory \"%s\", refusing.", argument);
        if (strchr(argument, '/'))
            file = TRY_NEW(copy_text(argument));
        else
            TRY(find_unit_or_file(&place, scope, argument, Out(file)));
        TRY(strv_take(InOut(names), static_cast<OwnedString &&>(name)));
        TRY(strv_take(InOut(files), static_cast<OwnedString &&>(file)));
    }

    // Disabling needs a list to look at, also when the caller wants none.
    InstallChange *own_changes = nullptr;
    size_t n_own_changes = 0;
    // Captures by reference, so it frees the array as it is at the end of the function, after the
    // calls below have let it grow. When the caller has given a list, both variables stay empty.
    const OnExit free_own([&] { install_changes_free(own_changes, n_own_changes); });
    const ChangeList list =
        changes ? ChangeList{changes, n_changes} : ChangeList{&own_changes, &n_own_changes};
    // Nothing is disabled that couldn't be enabled again.
    InstallContext context(scope);
    // This context serves only for the check. enable() builds a new one after the links have
    // changed.
    for (const char *file : each_string(files))
        TRY(install_info_discover_and_check(&context, &place, file, SEARCH_ALL, nullptr, list));
    TRY(has_room_for_links(&place, list));
    // The order matters: both checks have to pass before the first link is removed, since a
    // failure in enable() would leave the units disabled.
    TRY(disable(&place, scope, flags, names.get(), list));
    return enable(&place, scope, flags, files.get(), list);
}

// 1: the file has to be linked, 0: it is known already.
static int check_file_to_link(const Place *place, const char *path, ChangeList changes) {
    if (!path_is_absolute(path))
        return changes.add(-EINVAL, path);
    const char *name = last_path_component(path);
    if (!unit_name_is_valid(name, UNIT_NAME_ANY))
        return changes.add(-EUCLEAN, path);
    // The root is put in front for the look at the disk only. Errors and the later link use the
    // path as the caller gave it, which is how it reads inside the root.
    const OwnedString full = TRY_NEW(path_join(place->root_dir, path));
    struct stat status;
    // A symlink at the end of the path isn't followed, so stat_verify_regular sees the link itself
    // and refuses it, even if it leads to a regular file.
    int r = chase_and_stat(full.get(), place->root_dir, CHASE_NOFOLLOW_FINAL, nullptr, &status);
    if (r >= 0)
        r = stat_verify_regular(&status);
    if (r < 0)
        return changes.add(r, path);
    // A file that lies directly in a search directory needs no link. One deeper below such a
    // directory is refused with -ETXTBSY.
    if (in_search_path(place, full.get()))
        return 0;
    return underneath_search_path(place, full.get()) ? changes.add(-ETXTBSY, path) : 1;
}

int unit_file_link(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **paths,
                   InstallChange **changes, size_t *n_changes) {
    const ChangeList list = {changes, n_changes};
    Place place;
    // The portable flag is masked out here, as in the other callers that do so, so that the link
    // goes to a config directory and not to an attached one.
    TRY(place.find(scope, root_dir, flags & ~UNIT_FILE_PORTABLE));
    OwnedStrings files;
    // Every path is checked before the first link is made. One that is refused ends the call with
    // nothing linked, while a failure in the loop below only skips that one file.
    for (const char *path : each_string(paths))
        if (TRY(check_file_to_link(&place, path, list)) > 0)
            TRY(strv_extend(InOut(files), path));
    strv_uniq(files.get());

    int first_error = 0;
    for (const char *file : each_string(files)) {
        // The link has the file's own name: "/opt/a.service" becomes "a.service" in the config
        // directory.
        const OwnedString link = TRY_NEW(path_join(place.config, last_path_component(file)));
        keep_first(&first_error, create_symlink(&place, file, link.get(), flags & UNIT_FILE_FORCE, list));
    }
    return first_error;
}

int unit_file_mask(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                   InstallChange **changes, size_t *n_changes) {
    Place place;
    TRY(place.find(scope, root_dir, flags & ~UNIT_FILE_PORTABLE));
    int first_error = 0;
    for (const char *name : each_string(names)) {
        // An invalid name doesn't stop the others from being masked. Unlike most errors here it is
        // not noted in the changes, only returned.
        if (!unit_name_is_valid(name, UNIT_NAME_ANY)) {
            keep_first(&first_error, -EINVAL);
            continue;
        }
        const OwnedString link = TRY_NEW(path_join(place.config, name));
        // Without UNIT_FILE_FORCE, create_symlink is told not to replace what has the name
        // already, such as the administrator's own unit file.
        keep_first(&first_error, create_symlink(&place, "/dev/null", link.get(), flags & UNIT_FILE_FORCE,
                                                {changes, n_changes}));
    }
    return first_error;
}

// Masks of generators come back at every boot, so the user hears that unmasking doesn't help there.
static int report_mask_of_generator(const Place *place, RuntimeScope scope, const char *name,
                                    ChangeList changes) {
    InstallContext context(scope);
    InstallInfo *info;
    TRY(install_info_add(&context, name, nullptr, nullptr, false, &info));
    const int r = unit_file_search(&context, info, place, SearchFlags{});
    if (r < 0 && r != -ENOENT)
        (void) log_debug_errno(r, "Failed to look up unit %s, ignoring: %m", name);
    // Three things must hold for a report: the unit was found, it is masked, and the mask lies in
    // a generator's directory. A failed lookup is no reason to stop unmasking, so it gives 0.
    if (r < 0 || info->install_mode != INSTALL_MODE_MASKED || !path_is_generator(place, info->path))
        return 0;
    return changes.add(INSTALL_CHANGE_MASKED_BY_GENERATOR, name, info->path);
}

int unit_file_unmask(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                     InstallChange **changes, size_t *n_changes) {
    const ChangeList list = {changes, n_changes};
    const bool dry_run = flags & UNIT_FILE_DRY_RUN;
    Place place;
    TRY(place.find(scope, root_dir, flags & ~UNIT_FILE_PORTABLE));
    OwnedStrings masks;
    for (const char *name : each_string(names)) {
        if (!unit_name_is_valid(name, UNIT_NAME_ANY))
            return -EINVAL;
        // Looked at only without another root, or with "/" as root.
        if (empty_or_root(root_dir))
            TRY(report_mask_of_generator(&place, scope, name, list));
        OwnedString path = TRY_NEW(path_join(place.config, name));
        // -ENOENT means that there is no file of this name in the config directory, so there is
        // nothing to unmask. A file that isn't a mask gives 0 and is left alone.
        const int r = path_is_mask(&place, path.get());
        if (r < 0 && r != -ENOENT)
            return r;
        if (r > 0)
            TRY(strv_take(InOut(masks), static_cast<OwnedString &&>(path)));
    }
    // A mask that is already gone counts as removed below, so a name given twice would otherwise
    // be reported twice.
    strv_uniq(masks.get());

    OwnedSet marked;
    int first_error = 0;
    for (const char *path : each_string(masks)) {
        // In a dry run r is 0, so the mask is listed and marked as if it had been removed. This
        // lets the last step also list the links that would go with it.
        const int r = dry_run ? 0 : chase_and_unlink(path, place.root_dir, ChaseFlags{}, 0, nullptr);
        if (r < 0 && r != -ENOENT) {
            keep_first(&first_error, list.add(r, path));
            continue;
        }
        TRY(list.add(INSTALL_CHANGE_UNLINK, path));
        TRY(mark_for_removal(InOut(marked), skip_root(place.root_dir, path)));
    }
    // Removes the links to the masks that are gone. Masks that couldn't be removed were not
    // marked, so links to them stay. An earlier error takes precedence over the result of this
    // step.
    const int r = remove_marked_symlinks(InOut(marked), place.config, &place, dry_run, list);
    return first_error < 0 ? first_error : r;
}

// 1 with the file's status, 0 when there is none.
static int look_at(const LookupPaths *paths, const char *path, struct stat *ret, ChangeList changes) {
    // The last component isn't followed, so the status can be that of a symlink, which
    // list_overrides tells apart from a regular file.
    const int r = chase_and_stat(path, paths->root_dir, CHASE_NOFOLLOW_FINAL, nullptr, ret);
    return r >= 0 ? 1 : r == -ENOENT ? 0 : changes.add(r, path);
}

// Lists what hides or changes the vendor's unit file. What has no vendor's file is all there is of the unit
// and stays.
static int list_overrides(const LookupPaths *paths, const char *name, strv *overrides, ChangeList changes) {
    // The vendor's file may come later in the search path than the files that hide it. So the
    // candidates are collected in own_files and the decision is made after the loop.
    bool has_vendor_file = false;
    OwnedStrings own_files;
    for (const char *directory : each_string(paths->search_path)) {
        struct stat status;
        OwnedString path = TRY_NEW(path_join(directory, name));
        if (TRY(look_at(paths, path.get(), &status, changes)) > 0 &&
            (S_ISREG(status.st_mode) || S_ISLNK(status.st_mode))) {
            const char *inside = skip_root(paths->root_dir, path.get());
            // Only a regular file counts as the vendor's, not a symlink. The root is cut off
            // first: with root "/mnt", "/mnt/usr/lib/a.service" is compared as
            // "/usr/lib/a.service".
            if (S_ISREG(status.st_mode) &&
                ((inside && path_startswith(inside, "/usr")) || path_is_generator(paths, path.get())))
                has_vendor_file = true;
            if (path_is_config(paths, path.get()))
                TRY(strv_extend(InOut(own_files), path.get()));
        }
        // Turns "a.service" into "a.service.d" in the same string. Drop-in directories are listed
        // whether or not there is a vendor's file, but only those in config, control and transient
        // directories.
        if (!strextend(InOut(path), ".d"))
            return -ENOMEM;
        if (TRY(look_at(paths, path.get(), &status, changes)) > 0 && S_ISDIR(status.st_mode) &&
            (path_is_config(paths, path.get()) || path_is_control(paths, path.get()) ||
             path_is_transient(paths, path.get())))
            TRY(strv_take(overrides, static_cast<OwnedString &&>(path)));
    }
    if (has_vendor_file)
        TRY(strv_extend_strv(overrides, own_files.get(), false));
    return 0;
}

static int names_in_directory(int dir_fd, const char *path, strv *ret) {
    // An override that is a file or a symlink has no entries, and one that has vanished has none
    // either. Both leave the list empty without an error.
    const OwnedDirectory directory(xopendirat(dir_fd, path, O_NOFOLLOW));
    if (!directory)
        return errno == ENOTDIR || errno == ENOENT ? 0 : -errno;
    for (;;) {
        // readdir returns NULL at the end as well as on an error and sets errno only for the
        // latter. With errno cleared before each call, -errno is 0 at the end.
        errno = 0;
        const struct dirent *entry = readdir_no_dot(directory.get());
        if (!entry)
            return -errno;
        TRY(strv_extend(ret, entry->d_name));
    }
}

static int remove_override(const LookupPaths *paths, const char *path, ChangeList changes) {
    OwnedString own_name;
    OwnedStrings names;
    // The names are read and the override is deleted relative to the same open parent directory,
    // so both steps work in one place even if the path changes meanwhile.
    const OwnedFd folder(
        TRY(chase_and_open_parent(path, paths->root_dir, CHASE_NOFOLLOW_FINAL, Out(own_name))));
    // Has to come before the deletion, as the names of the drop-ins are needed for the changes
    // afterwards.
    TRY(names_in_directory(folder.get(), own_name.get(), InOut(names)));
    const int r = rm_rf_at(folder.get(), own_name.get(), REMOVE_TOP | REMOVE_ON_DISK);
    if (r < 0 && r != -ENOENT)
        return r;
    for (const char *name : each_string(names)) {
        const OwnedString entry = TRY_NEW(path_join(path, name));
        TRY(changes.add(INSTALL_CHANGE_UNLINK, entry.get()));
    }
    return changes.add(INSTALL_CHANGE_UNLINK, path);
}

int unit_file_revert(RuntimeScope scope, const char *root_dir, char **names, InstallChange **changes,
                     size_t *n_changes) {
    const ChangeList list = {changes, n_changes};
    OwnedLookupPaths paths;
    TRY(lookup_paths_init(&paths, scope, LookupPathsFlags{}, root_dir));
    OwnedStrings overrides;
    for (const char *name : each_string(names)) {
        if (!unit_name_is_valid(name, UNIT_NAME_ANY))
            return -EINVAL;
        TRY(list_overrides(&paths, name, InOut(overrides), list));
    }
    // A missing override still counts as removed, so one that is listed twice would also be
    // reported twice.
    strv_uniq(overrides.get());

    OwnedSet marked;
    int first_error = 0;
    for (const char *path : each_string(overrides)) {
        const int r = remove_override(&paths, path, list);
        keep_first(&first_error, r);
        // Only what is really gone is marked, so links to an override that couldn't be removed
        // stay in place.
        if (r >= 0)
            TRY(mark_for_removal(InOut(marked), skip_root(paths.root_dir, path)));
    }
    // There are no flags to choose a directory by, so links are cleaned up in both config
    // directories. One that is NULL is skipped.
    for (const char *config : {paths.runtime_config, paths.persistent_config})
        if (config)
            keep_first(&first_error, remove_marked_symlinks(InOut(marked), config, &paths, false, list));
    return first_error;
}

int unit_file_set_default(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, const char *target,
                          InstallChange **changes, size_t *n_changes) {
    // A plain name can't be an alias of a template or its instance: nothing would start at the next boot.
    if (unit_name_to_type(target) != UNIT_TARGET || !unit_name_is_valid(target, UNIT_NAME_PLAIN) ||
        streq(target, "default.target"))
        return -EINVAL;
    Place place;
    // Passes no flags, so the link goes to the persistent config directory even if the caller sets
    // UNIT_FILE_RUNTIME. Of the caller's flags only UNIT_FILE_FORCE has an effect.
    TRY(place.find(scope, root_dir, UnitFileFlags{}));
    InstallContext context(scope);
    InstallInfo *info;
    TRY(install_info_discover_and_check(&context, &place, target, SearchFlags{}, &info,
                                        {changes, n_changes}));
    const OwnedString link = TRY_NEW(path_join(place.config, "default.target"));
    return create_symlink(&place, info->path, link.get(), flags & UNIT_FILE_FORCE, {changes, n_changes});
}

int unit_file_get_default(RuntimeScope scope, const char *root_dir, char **ret) {
    check(ret);
    OwnedLookupPaths paths;
    TRY(lookup_paths_init(&paths, scope, LookupPathsFlags{}, root_dir));
    InstallContext context(scope);
    InstallInfo *info;
    // The link default.target is followed, so info->name is the unit behind it, such as
    // "graphical.target". The name is copied because info belongs to the context, which ends with
    // this function.
    TRY(install_info_discover(&context, &paths, "default.target", SEARCH_FOLLOW_CONFIG_SYMLINKS, &info,
                              NO_CHANGES));
    if (info->install_mode == INSTALL_MODE_MASKED)
        return -ERFKILL;
    *ret = TRY_NEW(strdup(info->name));
    return 0;
}

int unit_file_add_dependency(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                             const char *target, UnitDependency dependency, InstallChange **changes,
                             size_t *n_changes) {
    check(IN_SET(dependency, UNIT_WANTS, UNIT_REQUIRES));
    const ChangeList list = {changes, n_changes};
    if (!unit_name_is_valid(target, UNIT_NAME_ANY))
        return list.add(-EUCLEAN, target);
    Place place;
    TRY(place.find(scope, root_dir, flags & ~UNIT_FILE_PORTABLE));
    InstallContext context(scope);
    InstallInfo *target_info, *info;
    TRY(install_info_discover_and_check(&context, &place, target, SEARCH_FOLLOW_CONFIG_SYMLINKS, &target_info,
                                        list));
    for (const char *name : each_string(names)) {
        TRY(install_info_discover_and_check(&context, &place, name, SEARCH_FOLLOW_CONFIG_SYMLINKS, &info,
                                            list));
        // Replaces the list in the unit's info with the single target, and install_context_apply
        // then makes the link as if the unit's own [Install] section had asked for it. For
        // "a.service" and "boot.target" with UNIT_WANTS that is "boot.target.wants/a.service".
        strv *rule = dependency == UNIT_WANTS ? &info->wanted_by : &info->required_by;
        strv_free(*rule);
        *rule = TRY_NEW(strv_new(target_info->name)).release();
    }
    return install_context_apply(&context, &place, flags, place.config, SEARCH_FOLLOW_CONFIG_SYMLINKS, list);
}
