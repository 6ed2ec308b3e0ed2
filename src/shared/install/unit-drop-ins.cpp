/*
 * Finds the drop-in folders and files that apply to a unit, and writes new drop-ins. A search
 * turns the unit's name, then its aliases and finally its type into folder names, looks for them
 * in the lookup directories and collects the resolved paths without duplicates; the configuration
 * files are then listed from these. The order of the collected paths is their order of importance,
 * so the sequence of the add calls matters. Writing goes from a directory, unit, level and name to
 * one ".conf" file.
 */
#include "shared/install/unit-drop-ins.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/config-lists.h"
#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

// Shortens "foo-bar-waldo" and "foo-bar-" to "foo-bar-" and "foo-"; false when nothing is left before the
// last dash.
static bool shorten_prefix(char *prefix) {
    char *dash = strrchr(prefix, '-');
    // A trailing dash is cut first; otherwise "foo-bar-" would find the same dash again and never
    // get shorter. The text is changed in place, even when the result is false.
    if (dash && !dash[1]) {
        *dash = 0;
        dash = strrchr(prefix, '-');
    }
    if (!dash || dash == prefix)
        return false;
    dash[1] = 0;
    return unit_prefix_is_valid(prefix);
}

namespace {

// The directories of a unit, most important first.
class DropInSearch {
public:
    DropInSearch(const char *root, strv lookup_path, Set *path_cache, const Set *folder_names,
                 const char *suffix)
        : root_(root), lookup_path_(lookup_path), path_cache_(path_cache), folder_names_(folder_names),
          suffix_(suffix) {}

    // Of the name, then of the more and more general ones that stand for it as well.
    int add_with_related(const char *name) {
        OwnedStrings folders;
        // A name that leads no further is still searched for itself.
        if (collect_folders(name, &folders) == -ENOMEM)
            return log_oom();
        return add(folders.get());
    }

    int add_type(const char *type) {
        OwnedStrings folders;
        TRY(add_folder(&folders, type));
        return add(folders.get());
    }

    OwnedStrings directories;

private:
    // Most names have none anywhere: they aren't looked for in every directory.
    template <typename... Parts> int add_folder(OwnedStrings *folders, Parts... name) {
        OwnedString folder = TRY_NEW(strjoin(name..., suffix_));
        return !folder_names_ || set_contains(folder_names_, folder.get())
                   ? strv_take(InOut(*folders), static_cast<OwnedString &&>(folder))
                   : 0;
    }

    int collect_folders(const char *name, OwnedStrings *folders) {
        TRY(add_folder(folders, name));
        OwnedString prefix, shorter, instance;
        int r = unit_name_to_prefix(name, Out(prefix));
        if (r < 0)
            return log_error_errno(r, "Failed to derive unit name prefix from unit name: %m");
        const char *type = unit_type_to_string(unit_name_to_type(name));
        if (unit_name_is_valid(name, UNIT_NAME_INSTANCE)) {
            TRY(unit_name_to_instance(name, Out(instance)));
            TRY(add_folder(folders, prefix.get(), "@.", type));
        }
        // A copy, because shorten_prefix edits its argument and the loop for instances below
        // starts from the full prefix again.
        shorter = TRY_NEW(copy_text(prefix.get()));
        while (shorten_prefix(shorter.get()))
            TRY(add_folder(folders, shorter.get(), ".", type));
        while (instance && shorten_prefix(prefix.get())) {
            TRY(add_folder(folders, prefix.get(), "@", instance.get(), ".", type));
            TRY(add_folder(folders, prefix.get(), "@.", type));
        }
        return 0;
    }

    int add(strv_view folders) {
        // The lookup directories form the outer loop: within one call, a general folder under the
        // first parent comes before the exact one under the second.
        for (const char *parent : each_string(lookup_path_))
            for (const char *folder : each_string(folders)) {
                const int r = add_directory(parent, folder);
                if (r == -ENOMEM)
                    return r;
                // This leaves out only the remaining folders under the same parent; the next
                // parent is still searched.
                if (r < 0)
                    break; // a damaged directory keeps no unit from loading
            }
        return 0;
    }

    int add_directory(const char *parent, const char *folder) {
        const OwnedString path = TRY_NEW(strjoin(parent, "/", folder));
        // The cache is asked for the path as it is before links are resolved, which spares the
        // costlier chase for folders that it doesn't list.
        if (path_cache_ && !set_contains(path_cache_, path.get()))
            return 0;
        OwnedString resolved;
        const int r = chase(path.get(), root_, ChaseFlags{}, Out(resolved), nullptr);
        if (r == -ENOENT)
            return 0;
        if (r == -ENAMETOOLONG) {
            log_debug_errno(r, "Path '%s' too long, couldn't canonicalize, ignoring.", path.get());
            return 0;
        }
        if (r < 0)
            return log_warning_errno(r, "Failed to canonicalize path '%s': %m", path.get());
        // Two paths can resolve to one folder, which then keeps its earlier, more important place.
        if (strv_contains(directories.get(), resolved.get()))
            return 0;
        return strv_take(InOut(directories), static_cast<OwnedString &&>(resolved));
    }

    const char *root_;
    strv lookup_path_;
    Set *path_cache_;
    const Set *folder_names_;
    const char *suffix_;
};

} // namespace

static int find(DropInSearch search, const char *file_suffix, const char *name, const Set *names,
                char ***ret) {
    // In a fixed order, so that the same file wins every time.
    OwnedBlock<char *> aliases;
    if (!set_isempty(names)) {
        aliases.reset(TRY_NEW(_hashmap_get_strv(names)));
        strv_sort(aliases.get());
    }

    if (name)
        TRY(search.add_with_related(name));
    for (const char *alias : each_string(aliases.get()))
        if (!streq(alias, name))
            TRY(search.add_with_related(alias));

    // Without a name, the first alias in sorted order supplies the type. Type folders such as
    // "service.d" are added last and so rank lowest.
    if (const char *any_name = name ? name : aliases ? aliases[0] : nullptr) {
        const char *type = unit_type_to_string(unit_name_to_type(any_name));
        if (!type)
            return log_error_errno(synthetic_errno(EINVAL), "Failed to derive unit type from unit name: %s",
                                   any_name);
        TRY(search.add_type(type));
    }

    // 0 means that no folder was found; 1 means that some were, even if the list of files turns
    // out empty.
    if (!search.directories) {
        *ret = nullptr;
        return 0;
    }
    // The directories carry the root already.
    const int r = conf_files_list_strv(ret, file_suffix, nullptr, ConfFilesFlags{}, search.directories.get());
    return r < 0 ? log_warning_errno(r, "Failed to create the list of configuration files: %m") : 1;
}

int unit_file_find_dropin_paths(const char *root, char **lookup_path, Set *unit_path_cache,
                                const char *dir_suffix, const char *file_suffix, const char *name,
                                const Set *names, char ***ret) {
    check(dir_suffix && ret);
    return find({root, lookup_path, unit_path_cache, nullptr, dir_suffix}, file_suffix, name, names, ret);
}

int unit_file_find_known_dropin_paths(char **lookup_path, Set *unit_path_cache, Set **folder_names,
                                      const char *dir_suffix, const char *file_suffix, const char *name,
                                      const Set *names, char ***ret) {
    check(folder_names && dir_suffix && ret);
    if (unit_path_cache && !*folder_names) {
        // Built on the first call and then kept by the caller: "/run/u/a.service.d" contributes
        // "a.service.d". It is reused as long as it is set, so the caller must drop it when the
        // path cache changes.
        OwnedSet known(TRY_NEW(set_new(&string_hash_ops)));
        for (const char *path : values<const char>(unit_path_cache))
            TRY(set_put(known.get(), last_path_component(path)));
        *folder_names = known.release();
    }
    return find({nullptr, lookup_path, unit_path_cache, *folder_names, dir_suffix}, file_suffix, name, names,
                ret);
}

int drop_in_file(const char *dir, const char *unit, unsigned level, const char *name, char **ret_dir,
                 char **ret_file) {
    check(dir && unit && name && ret_dir && ret_file);
    // Escaping slashes and dots keeps the name a single path component. With "/run/u",
    // "a.service", 50 and "limit", the file is "/run/u/a.service.d/50-limit.conf".
    const OwnedString escaped = TRY_NEW(OwnedString(xescape(name, "/.")));
    if (!filename_is_valid(escaped.get()))
        return -EINVAL;
    // Both results are set only after the last allocation, so on failure the caller has nothing to
    // free.
    OwnedString directory = TRY_NEW(strjoin(dir, "/", unit, ".d"));
    *ret_file = TRY_NEW(format_text("%s/%u-%s.conf", directory.get(), level, escaped.get())).release();
    *ret_dir = directory.release();
    return 0;
}

int write_drop_in(const char *dir, const char *unit, unsigned level, const char *name, const char *data) {
    check(data);
    OwnedString directory, file;
    TRY(drop_in_file(dir, unit, level, name, Out(directory), Out(file)));
    (void) mkdir_p_label(directory.get(), 0755); // writing the file tells what is wrong
    return write_string_file_atomic_label_ts(file.get(), data, nullptr);
}

int write_drop_in_format(const char *dir, const char *unit, unsigned level, const char *name,
                         const char *format, ...) {
    // The text is complete before anything on disk is touched, and write_drop_in takes it as data,
    // so a percent sign in it isn't interpreted again.
    const OwnedString data = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return write_drop_in(dir, unit, level, name, data.get());
}
