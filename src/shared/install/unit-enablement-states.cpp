// Which state a unit file is in: what the file is, and which links of which directories lead to it.
#include "shared/install/unit-enablement-internal.h"

#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/install/search-path-contents.h"

#include <algorithm>
#include <fnmatch.h>

// unit_file_get_list compares these words with the states its caller wants, so a changed spelling
// changes what such a filter finds.
static constexpr NameTable<UnitFileState, _UNIT_FILE_STATE_MAX> states{{
    {UNIT_FILE_ENABLED, "enabled"},
    {UNIT_FILE_ENABLED_RUNTIME, "enabled-runtime"},
    {UNIT_FILE_LINKED, "linked"},
    {UNIT_FILE_LINKED_RUNTIME, "linked-runtime"},
    {UNIT_FILE_ALIAS, "alias"},
    {UNIT_FILE_MASKED, "masked"},
    {UNIT_FILE_MASKED_RUNTIME, "masked-runtime"},
    {UNIT_FILE_STATIC, "static"},
    {UNIT_FILE_DISABLED, "disabled"},
    {UNIT_FILE_INDIRECT, "indirect"},
    {UNIT_FILE_GENERATED, "generated"},
    {UNIT_FILE_TRANSIENT, "transient"},
    {UNIT_FILE_BAD, "bad"},
}};
DEFINE_NAMES(unit_file_state, UnitFileState, states);

// How a link leads to a unit: by a name that enabling the unit gives to its links, or by another one.
enum LinkMatch : int { NO_LINK, LINK_OF_OTHER_NAME, LINK_OF_OWN_NAME };

static int match_of_name(const InstallInfo *info, const char *name) {
    // The name itself and the aliases are compared first, as they need no allocation.
    if (streq(name, info->name) || strv_contains(info->aliases, name))
        return LINK_OF_OWN_NAME;
    OwnedString default_name;
    // -EINVAL is taken as having no default name, which leaves the link with another name. Other
    // errors end the search.
    const int r = install_info_default_name(info, Out(default_name));
    if (r < 0 && r != -EINVAL)
        return r;
    return r >= 0 && streq(name, default_name.get()) ? LINK_OF_OWN_NAME : LINK_OF_OTHER_NAME;
}

// Below the unit's own directory its namesakes mean nothing.
static int find_links_in_directory(const UnitDirectory *directory, const InstallInfo *info,
                                   bool ignore_same_name, bool *ret_same_name_link) {
    int best = NO_LINK;
    // Several links may be filed under one unit name, chained by next. A link of the unit's own
    // name outranks one of another name, which relies on the order of the LinkMatch values.
    for (const UnitLink *link = hashmap_get<UnitLink>(directory->links, info->name); link; link = link->next)
        if (link->reason == LINK_BY_BOTH && !ignore_same_name) // the unit file itself, linked from elsewhere
            *ret_same_name_link = true;
        else if (link->reason != LINK_BY_NAME || !ignore_same_name) {
            const int match = TRY(match_of_name(info, link->name));
            best = match > best ? match : best;
        }
    // A link that couldn't be read matters just when no other link matched; it might have been the
    // one.
    return best > NO_LINK ? best : directory->unreadable_link;
}

// 1 with a state when any link leads to the unit, 0 otherwise.
static int find_links_in_scope(const InstallContext *context, const LookupPaths *paths,
                               const InstallInfo *info, UnitFileState *ret) {
    const bool is_instance = unit_name_is_valid(info->name, UNIT_NAME_INSTANCE);
    // Findings are gathered over all directories and ranked at the end, because a later directory
    // may hold a link that outranks an earlier one.
    bool enabled_in_runtime = false, enabled_elsewhere = false, linked = false, linked_in_runtime = false,
         other_names = false, ignore_same_name = false;
    for (const UnitDirectory &unit_directory : *context->contents) {
        const char *directory = unit_directory.path;
        bool same_name_link = false;
        const int match =
            TRY(find_links_in_directory(&unit_directory, info, ignore_same_name, &same_name_link));
        // The directory itself is compared here, not its parent, hence the false. For the user
        // scope, further configuration directories count as lasting too.
        const bool is_config = paths->persistent_config && path_equal(directory, paths->persistent_config),
                   is_runtime = path_is_runtime(paths, directory, false),
                   is_lasting = is_config ||
                                (context->scope == RUNTIME_SCOPE_USER && path_is_user_config_dir(directory));
        if (match == LINK_OF_OWN_NAME) {
            if (is_lasting) {
                *ret = UNIT_FILE_ENABLED;
                // Nothing outranks a lasting link of the unit's own name, so the remaining
                // directories needn't be looked at.
                return 1;
            }
            (is_runtime ? enabled_in_runtime : enabled_elsewhere) = true;
        } else {
            // Links of other names in the remaining directories count for instances alone.
            if (match == LINK_OF_OTHER_NAME)
                other_names |= is_lasting || is_runtime || is_instance;
            if (same_name_link) {
                linked |= is_config;
                linked_in_runtime |= !is_config && is_runtime;
            }
        }
        // Set after the directory has been searched, so namesakes in the unit's own directory
        // still count and those in the directories after it don't.
        ignore_same_name |= path_startswith(info->path, directory) != nullptr;
    }
    // The order is the ranking: a unit linked in the persistent configuration and enabled in the
    // runtime one is "enabled-runtime". A link elsewhere decides for instances only; other units
    // go on to the weaker findings.
    if (enabled_in_runtime)
        *ret = UNIT_FILE_ENABLED_RUNTIME;
    else if (enabled_elsewhere && is_instance)
        *ret = UNIT_FILE_STATIC; // the vendor enabled it, and nobody can disable it
    else if (linked)
        *ret = UNIT_FILE_LINKED;
    else if (linked_in_runtime)
        *ret = UNIT_FILE_LINKED_RUNTIME;
    else if (other_names)
        *ret = UNIT_FILE_INDIRECT;
    else
        return 0;
    return 1;
}

static int state_of(const InstallContext *context, const LookupPaths *paths, const InstallInfo *info,
                    const char *name, UnitFileState *ret) {
    // The mask comes first, since it overrides whatever links or rules the unit has. Here the path
    // is a file, so its parent directory is compared.
    if (info->install_mode == INSTALL_MODE_MASKED) {
        *ret = path_is_runtime(paths, info->path, true) ? UNIT_FILE_MASKED_RUNTIME : UNIT_FILE_MASKED;
        return 0;
    }
    if (!streq(name, last_path_component(info->path)) &&
        !unit_name_is_valid(info->name, UNIT_NAME_INSTANCE)) {
        *ret = UNIT_FILE_ALIAS;
        return 0;
    }
    if (path_is_generator(paths, info->path)) {
        *ret = UNIT_FILE_GENERATED;
        return 0;
    }
    if (path_is_transient(paths, info->path)) {
        *ret = UNIT_FILE_TRANSIENT;
        return 0;
    }
    // Without links the [Install] section decides: rules of its own make the unit disabled, a mere
    // mention of other units indirect, and neither static.
    if (TRY(find_links_in_scope(context, paths, info, ret)) == 0)
        *ret = install_info_has_rules(info)  ? UNIT_FILE_DISABLED
               : install_info_has_also(info) ? UNIT_FILE_INDIRECT
                                             : UNIT_FILE_STATIC;
    return 0;
}

static int look_up_state(RuntimeScope scope, const LookupPaths *paths, const SearchPathContents *contents,
                         const char *name, UnitFileState *ret) {
    // The contents have to be given here, as find_links_in_scope walks them through the context.
    InstallContext context(scope, contents);
    InstallInfo *info;
    int r = install_info_discover(&context, paths, name, SEARCH_LOAD | SEARCH_FOLLOW_CONFIG_SYMLINKS, &info,
                                  NO_CHANGES);
    if (r < 0)
        return log_debug_errno(r, "Failed to discover unit %s: %m", name);
    // With links followed, the search has to end at a regular file or a mask; state_of takes
    // whatever isn't masked for regular.
    check(IN_SET(info->install_mode, INSTALL_MODE_REGULAR, INSTALL_MODE_MASKED));
    log_debug("Found unit %s at %s (%s)", name, or_none(info->path),
              info->install_mode == INSTALL_MODE_REGULAR ? "regular file" : "mask");
    return state_of(&context, paths, info, name, ret);
}

int unit_file_lookup_state(RuntimeScope scope, const LookupPaths *paths, const char *name,
                           UnitFileState *ret) {
    check(paths && name);
    if (!unit_name_is_valid(name, UNIT_NAME_ANY))
        return -EINVAL;
    // Each call reads all directories anew. For many units, a snapshot or unit_file_get_list
    // shares one reading.
    SearchPathContents contents;
    TRY(contents.read(paths));
    // A variable of its own allows ret to be null and leaves it untouched on failure.
    UnitFileState state;
    TRY(look_up_state(scope, paths, &contents, name, &state));
    if (ret)
        *ret = state;
    return 0;
}

int unit_file_get_state(RuntimeScope scope, const char *root_dir, const char *name, UnitFileState *ret) {
    OwnedLookupPaths paths;
    TRY(lookup_paths_init(&paths, scope, LookupPathsFlags{}, root_dir));
    return unit_file_lookup_state(scope, &paths, name, ret);
}

// Keeps the lookup paths together with the contents read from them, since look_up_state needs both
// to match.
struct UnitFileSnapshot {
    RuntimeScope scope;
    // Monotonic time from which on a refresh reads the directories again.
    usec_t outdated = 0;
    OwnedLookupPaths paths = {};
    SearchPathContents contents = {};
};

int unit_file_snapshot_refresh(RuntimeScope scope, UnitFileSnapshot **files) {
    constexpr usec_t AGE_MIN = 20 * USEC_PER_MSEC; // who lists all units asks for one right after the other
    const usec_t begin = now(CLOCK_MONOTONIC);
    if (*files && begin < (*files)->outdated)
        return 0;
    void *block = TRY_NEW(malloc(sizeof(UnitFileSnapshot)));
    // From here on the new snapshot is freed on each early return, and *files keeps the old one
    // until the new one is complete.
    Owned<UnitFileSnapshot, unit_file_snapshot_free> present(new (block) UnitFileSnapshot{scope});
    TRY(lookup_paths_init(&present->paths, scope, LookupPathsFlags{}, nullptr));
    TRY(present->contents.read(&present->paths));
    const usec_t end = now(CLOCK_MONOTONIC);
    // Counted from the end of the look: one of 5 ms serves for 20 ms, one of 300 ms for another
    // 300 ms.
    present->outdated = end + std::max(AGE_MIN, end - begin); // or a slow look would serve one unit only
    // Pointers to the previous snapshot are invalid from here on. At first use this passes null.
    unit_file_snapshot_free(*files);
    *files = present.release();
    return 0;
}

UnitFileSnapshot *unit_file_snapshot_free(UnitFileSnapshot *files) { return destroy_object(files); }

int unit_file_snapshot_get_state(const UnitFileSnapshot *files, const char *name, UnitFileState *ret) {
    // Unlike in unit_file_lookup_state, ret is required. The snapshot isn't refreshed here, so the
    // directory contents are as old as the caller lets them get.
    check(files && name && ret);
    return unit_name_is_valid(name, UNIT_NAME_ANY)
               ? look_up_state(files->scope, &files->paths, &files->contents, name, ret)
               : -EINVAL;
}

int unit_file_exists(RuntimeScope scope, const LookupPaths *paths, const char *name) {
    check(paths && name);
    if (!unit_name_is_valid(name, UNIT_NAME_ANY))
        return -EINVAL;
    InstallContext context(scope);
    // No state is asked for, so the context does without contents, and no flags are set to load
    // the file or follow links.
    const int r = install_info_discover(&context, paths, name, SearchFlags{}, nullptr, NO_CHANGES);
    return r == -ENOENT ? 0 : r < 0 ? r : 1;
}

static UnitFileList *unit_file_list_free(UnitFileList *file) {
    // The record owns its path, and the map's key lies within it, so both go together.
    if (file)
        free(file->path);
    return destroy_object(file);
}

// The keys are the last components of the paths.
const hash_ops unit_file_list_hash_ops_free =
    typed_hash_ops<string_hash_func, strcmp, nullptr, unit_file_list_free>;

static int add_file_to_list(RuntimeScope scope, const LookupPaths *paths, const SearchPathContents *contents,
                            const char *directory, const char *name, Hashmap *map, char **wanted_states) {
    UnitFileState state;
    // A unit whose state can't be found out is listed as bad instead of ending the list, and a
    // caller can filter for that state.
    if (look_up_state(scope, paths, contents, name, &state) < 0)
        state = UNIT_FILE_BAD;
    if (!strv_is_empty(wanted_states) && !strv_contains(wanted_states, unit_file_state_to_string(state)))
        return 0;
    OwnedString path = TRY_NEW(path_join(directory, name));
    // The string keeps its owner until the record exists, so a failed allocation doesn't leak it.
    Owned<UnitFileList, unit_file_list_free> file(make_object(UnitFileList{path.get(), state}));
    if (!file)
        return -ENOMEM;
    (void) path.release();
    // The key points into the record's own path and lives as long as the record. Ownership passes
    // to the map only once the entry is in; until then a failure frees the record here.
    TRY(hashmap_put(map, last_path_component(file->path), file.get()));
    (void) file.release();
    return 0;
}

int unit_file_get_list(RuntimeScope scope, const char *root_dir, Hashmap *map, char **wanted_states,
                       char **patterns) {
    check(map);
    OwnedLookupPaths paths;
    TRY(lookup_paths_init(&paths, scope, LookupPathsFlags{}, root_dir));
    SearchPathContents contents;
    TRY(contents.read(&paths));
    // Goes in search order, and names already in the map are skipped, so the file in the earlier
    // directory is the one listed. That also holds for entries the caller put there before.
    for (const char *path : each_string(paths.search_path)) {
        OwnedDirectory directory;
        const int r = chase_and_opendir(path, paths.root_dir, ChaseFlags{}, nullptr, Out(directory));
        if (r < 0) {
            // A directory that is missing, isn't one or may not be read costs only its own files.
            // Other errors end the listing, with the entries so far left in the map.
            if (!IN_SET(r, -ENOENT, -ENOTDIR, -EACCES))
                return r;
            if (r != -ENOENT)
                (void) log_debug_errno(r, "Failed to open \"%s\": %m", path);
            continue;
        }
        const struct dirent *entry;
        // The state is looked up last, as it is the costly part. FNM_NOESCAPE makes a backslash in
        // a pattern an ordinary character, which matters because unit names contain escapes such
        // as "\x2d".
        while (TRY(next_visible_entry(directory.get(), &entry)) > 0)
            if (unit_name_is_valid(entry->d_name, UNIT_NAME_ANY) && IN_SET(entry->d_type, DT_REG, DT_LNK) &&
                (strv_is_empty(patterns) ||
                 strv_fnmatch_full(patterns, entry->d_name, FNM_NOESCAPE, nullptr)) &&
                !hashmap_contains(map, entry->d_name))
                TRY(add_file_to_list(scope, &paths, &contents, path, entry->d_name, map, wanted_states));
    }
    return 0;
}
