#pragma once
// What the operations on unit files share: records of the units at hand, the search for their files along the
// search path and through links, and the one way in which links are made.
#include "basic/collections/hash-containers.h"
#include "basic/units/unit-search-paths.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"
#include "shared/install/unit-enablement.h"

#include <dirent.h>

class SearchPathContents;

enum InstallMode : int {
    INSTALL_MODE_REGULAR,
    INSTALL_MODE_LINKED, // a link to a file outside of the search path
    INSTALL_MODE_ALIAS,  // a link to another unit
    INSTALL_MODE_MASKED,
    _INSTALL_MODE_MAX,
    _INSTALL_MODE_INVALID = -EINVAL, // not searched yet
};

enum SearchFlags : unsigned {
    SEARCH_LOAD = 1u << 0, // read the [Install] section
    SEARCH_FOLLOW_CONFIG_SYMLINKS = 1u << 1,
    SEARCH_DROPIN = 1u << 2, // the file is a drop-in
};
CV_FLAGS(SearchFlags);

// One unit file. The record owns everything in it.
struct InstallInfo {
    char *name;
    char *path; // with the root directory
    char *root;

    strv aliases, wanted_by, required_by, upheld_by; // as written
    strv also;                                       // unit names
    char *default_instance;

    char *symlink_target;
    InstallMode install_mode;
    bool auxiliary; // only here because another unit's Also= names it
};

// The units of one operation, by name. Working on one can add others, which then have their turn in the same
// loop.
struct InstallContext {
    RuntimeScope scope;
    const SearchPathContents *contents; // NULL: the file system is asked for each unit
    OrderedHashmap *will_process = nullptr;
    OrderedHashmap *have_processed = nullptr;

    explicit InstallContext(RuntimeScope runtime_scope, const SearchPathContents *known = nullptr)
        : scope(runtime_scope), contents(known) {}
    InstallContext(const InstallContext &) = delete;
    ~InstallContext();
};

// The caller's list of changes.
struct ChangeList {
    InstallChange **changes;
    size_t *n_changes;

    int add(int type, const char *path, const char *source = nullptr) const {
        return install_changes_add(changes, n_changes, type, path, source);
    }
};
constexpr ChangeList NO_CHANGES = {nullptr, nullptr};

const char *install_mode_to_string(InstallMode mode);

void install_context_done(InstallContext *context);
bool install_context_knows(const InstallContext *context, const char *name);
// 1 with the next unit to work on, 0 when all are done.
int install_context_next(InstallContext *context, InstallInfo **ret);

void install_info_clear(InstallInfo *info);
bool install_info_has_rules(const InstallInfo *info);
inline bool install_info_has_also(const InstallInfo *info) { return !strv_is_empty(info->also); }
// The name, with the default instance if it is a template that has one.
int install_info_default_name(const InstallInfo *info, char **ret);

// 1: added, 0: the context knows the unit already. The record belongs to the context.
int install_info_add(InstallContext *context, const char *name, const char *path, const char *root,
                     bool auxiliary, InstallInfo **ret);

// Finds the unit's file and what kind it is. -ENOENT: there is none.
int unit_file_search(InstallContext *context, InstallInfo *info, const LookupPaths *paths, SearchFlags flags);
// Goes on through links to the unit that is meant. -ENOLINK: an alias of nothing.
int install_info_traverse(InstallContext *context, const LookupPaths *paths, InstallInfo *start,
                          SearchFlags flags, InstallInfo **ret);
// Both for a name or a path that a user gave. The second refuses files that can't be enabled or disabled.
int install_info_discover(InstallContext *context, const LookupPaths *paths, const char *name_or_path,
                          SearchFlags flags, InstallInfo **ret, ChangeList changes);
int install_info_discover_and_check(InstallContext *context, const LookupPaths *paths,
                                    const char *name_or_path, SearchFlags flags, InstallInfo **ret,
                                    ChangeList changes);

// 1: the link is there. The target is written without the root directory.
int create_symlink(const LookupPaths *paths, const char *target, const char *link, bool force,
                   ChangeList changes);

// The path inside of the root directory; NULL when it lies elsewhere.
const char *skip_root(const char *root_dir, const char *path);
// Whether the path's directory is one of the kind. The last one can also ask about the path itself.
bool in_search_path(const LookupPaths *paths, const char *path);
bool path_is_config(const LookupPaths *paths, const char *path);
bool path_is_generator(const LookupPaths *paths, const char *path);
bool path_is_transient(const LookupPaths *paths, const char *path);
bool path_is_control(const LookupPaths *paths, const char *path);
bool path_is_runtime(const LookupPaths *paths, const char *path, bool check_parent);
bool underneath_search_path(const LookupPaths *paths, const char *path);
// 1 or 0; -ENOENT: there is nothing, or a link to nothing.
int path_is_mask(const LookupPaths *paths, const char *path);

// 1 with the next entry that is neither hidden nor a backup, 0 at the end.
int next_visible_entry(DIR *directory, const struct dirent **ret);
// Whether an entry is a folder such as "boot.target.wants", or a link that may lead to one.
bool holds_dependencies(const struct dirent *entry);

// What enabling, disabling and presets are made of.
int install_context_apply(InstallContext *context, const LookupPaths *paths, UnitFileFlags flags,
                          const char *config, SearchFlags search_flags, ChangeList changes);
int install_context_mark_for_removal(InstallContext *context, const LookupPaths *paths, Set **marked,
                                     ChangeList changes);
// Marks are unit names, and paths without the root directory. 1: it is new.
int mark_for_removal(Set **marked, const char *name_or_path);
int remove_marked_symlinks(Set **marked, const char *config, const LookupPaths *paths, bool dry_run,
                           ChangeList changes);
