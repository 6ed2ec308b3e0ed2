// Makes the links that the [Install] sections of a set of units ask for.
#include "shared/install/unit-enablement-internal.h"

#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"

namespace {

// Where links are made, and for whom.
struct Place {
    RuntimeScope scope;
    UnitFileFlags flags;
    const LookupPaths *paths;
    const char *config;
    ChangeList changes;

    int link(const InstallInfo *info, const char *name, bool force) const {
        // name may contain one directory, as in "boot.target.wants/a.service". The link leads to
        // info->path, whatever its own name is.
        const OwnedString path = TRY_NEW(path_join(config, name));
        return create_symlink(paths, info->path, path.get(), force, changes);
    }
};

} // namespace

// An alias such as "boot.target.wants/a.service": a dependency, written the old way.
static int verify_dependency_alias(const InstallInfo *info, const char *alias, ChangeList changes) {
    OwnedString directory;
    TRY(path_extract_directory(alias, Out(directory)));
    // Only ".wants" and ".requires" are accepted here. Cutting the suffix off leaves the name of
    // the unit that has the dependency: "boot.target.wants" becomes "boot.target".
    char *suffix = endswith(directory.get(), ".wants");
    if (!suffix)
        suffix = endswith(directory.get(), ".requires");
    if (!suffix) {
        log_debug("Invalid path \"%s\" in alias.", directory.get());
        return changes.add(-EXDEV, alias);
    }
    *suffix = 0;
    if (!unit_name_is_valid(directory.get(), UNIT_NAME_ANY)) {
        log_debug("Invalid unit name component \"%s\" in alias.", directory.get());
        return changes.add(-EXDEV, alias);
    }
    const bool propagate_instance = unit_name_is_valid(directory.get(), UNIT_NAME_TEMPLATE);
    // The name after the slash has to fit the unit. When the directory belongs to a template, the
    // comparison is told that the instance is passed on. 0 means that the names don't match, a
    // negative value that the check itself failed.
    const int r = unit_symlink_name_compatible(last_path_component(alias), info->name, propagate_instance);
    if (r < 0)
        return log_error_errno(r, "Failed to verify alias validity: %m");
    if (r == 0) {
        log_debug("Invalid unit \"%s\" symlink \"%s\".", info->name, alias);
        return changes.add(-EXDEV, alias, info->name);
    }
    return 0;
}

// Succeeds with a new name in *ret when the alias had to be completed with an instance, and with
// NULL when it is to be used as it stands. -ELOOP is returned without a change being noted:
// link_alias takes it to mean that the alias is the unit itself.
int unit_file_verify_alias(const InstallInfo *info, const char *alias, char **ret, InstallChange **changes,
                           size_t *n_changes) {
    check(info && alias && ret);
    const ChangeList list = {changes, n_changes};
    if (strchr(alias, '/')) {
        TRY(verify_dependency_alias(info, alias, list));
        *ret = nullptr;
        return 0;
    }

    OwnedString instance, updated;
    if (unit_name_is_valid(alias, UNIT_NAME_TEMPLATE)) {
        int r = unit_name_to_instance(info->name, Out(instance));
        if (r < 0) {
            (void) log_debug_errno(r, "Failed to extract instance name from \"%s\": %m", info->name);
            TRY(list.add(-EUCLEAN, info->name) == -ENOMEM ? -ENOMEM : 0);
            return r;
        }
        if (r == UNIT_NAME_INSTANCE) {
            r = unit_name_replace_instance(alias, instance.get(), Out(updated));
            if (r < 0)
                return log_error_errno(r, "Failed to build unit name from %s+%s: %m", alias, instance.get());
            // alias now points into updated, which therefore must keep its string until the check
            // and the report below are done.
            alias = updated.get();
        }
    }
    const int r = unit_validate_alias_symlink_or_warn(LOG_DEBUG, alias, info->name);
    if (r < 0)
        return r == -ELOOP ? r : list.add(r == -EINVAL ? -EXDEV : r, alias, info->name);
    *ret = updated.release();
    return 0;
}

static int link_alias(const Place *place, const InstallInfo *info, const char *text) {
    OwnedString alias, updated;
    int r = install_name_printf(place->scope, info, text, Out(alias));
    if (r < 0)
        return place->changes.add(r, text);
    // The specifiers have to be expanded first, as only the resulting name can be checked.
    // Failures are noted in the changes by the call itself, so they aren't added again here.
    r = unit_file_verify_alias(info, alias.get(), Out(updated), place->changes.changes,
                               place->changes.n_changes);
    if (r < 0)
        return r == -ELOOP ? 0 : r; // the unit itself
    if (updated)
        alias = static_cast<OwnedString &&>(updated);

    // A link to nothing gives way without force.
    const OwnedString path = TRY_NEW(path_join(place->config, alias.get()));
    // A positive result means that the alias already leads to something, and then the caller's
    // force flag decides. 0 and -ENOENT both mean that nothing is there.
    r = chase(path.get(), place->paths->root_dir, CHASE_NONEXISTENT, nullptr, nullptr);
    if (r < 0 && r != -ENOENT)
        return r;
    return place->link(info, alias.get(), place->flags & UNIT_FILE_FORCE || r <= 0);
}

// One bad alias doesn't keep the others from being linked. The results 1, 0, -EXDEV, 1 give
// -EXDEV: an error replaces a positive result, and nothing replaces an error.
static int link_aliases(const Place *place, const InstallInfo *info) {
    int result = 0;
    for (const char *alias : each_string(info->aliases)) {
        const int r = link_alias(place, info, alias);
        if (result >= 0 && r != 0)
            result = r;
    }
    return result;
}

// The unit that dependencies of a template lead to. It must not be masked.
static int find_default_instance(const Place *place, const InstallInfo *info, char **ret) {
    InstallInfo instance = {};
    const OnExit clear([&] { install_info_clear(&instance); });
    instance.install_mode = _INSTALL_MODE_INVALID;
    TRY(install_info_default_name(info, &instance.name));
    TRY(unit_file_search(nullptr, &instance, place->paths, SEARCH_FOLLOW_CONFIG_SYMLINKS));
    if (instance.install_mode == INSTALL_MODE_MASKED)
        return place->changes.add(-ERFKILL, instance.path);
    *ret = instance.name;
    // The name now belongs to the caller. Without this the cleanup would free it as well.
    instance.name = nullptr;
    return 0;
}

// Links the unit into a directory such as "boot.target.wants" for each of the units in the list.
static int link_dependency(const Place *place, const InstallInfo *info, const char *name,
                           UnitNameFlags accepted, const char *text, const char *suffix) {
    OwnedString target;
    int r = install_name_printf(place->scope, info, text, Out(target));
    if (r < 0)
        return place->changes.add(r, text);
    // The name may be valid in itself but of the wrong kind, which gives -EIDRM; a name that is no
    // unit name at all gives -EUCLEAN. With UNIT_FILE_IGNORE_AUXILIARY_FAILURE both are passed
    // over silently.
    if (!unit_name_is_valid(target.get(), accepted)) {
        if (place->flags & UNIT_FILE_IGNORE_AUXILIARY_FAILURE)
            return 0;
        return unit_name_is_valid(target.get(), UNIT_NAME_ANY)
                   ? place->changes.add(-EIDRM, target.get(), name)
                   : place->changes.add(-EUCLEAN, target.get());
    }
    // suffix brings the slash with it: "boot.target", ".wants/" and "a.service" make
    // "boot.target.wants/a.service". An existing link gives way without the caller's force flag,
    // unlike for an alias.
    const OwnedString link = TRY_NEW(strjoin(target.get(), suffix, name));
    r = place->link(info, link.get(), true);
    // A target that doesn't exist is only reported. The link has been made already and r is still
    // its result.
    if (unit_file_exists(place->scope, place->paths, target.get()) == 0)
        TRY(place->changes.add(INSTALL_CHANGE_DESTINATION_NOT_PRESENT, target.get(), info->path));
    return r;
}

static int link_dependencies(const Place *place, const InstallInfo *info, strv targets, const char *suffix) {
    if (strv_is_empty(targets))
        return 0;
    OwnedString instance;
    UnitNameFlags accepted = UNIT_NAME_ANY;
    if (unit_name_is_valid(info->name, UNIT_NAME_TEMPLATE)) {
        if (info->default_instance)
            TRY(find_default_instance(place, info, Out(instance)));
        else
            accepted = UNIT_NAME_INSTANCE | UNIT_NAME_TEMPLATE; // only these can say which instance is meant
    }
    // For a template the link has the name of the default instance, but still leads to the
    // template's own file, since link_dependency passes info on unchanged.
    const char *name = instance ? instance.get() : info->name;
    int result = 0;
    for (const char *target : each_string(targets)) {
        const int r = link_dependency(place, info, name, accepted, target, suffix);
        if (result >= 0 && r != 0)
            result = r;
    }
    return result;
}

// Positive when the unit has any links now.
static int apply_info(const Place *place, const InstallInfo *info) {
    // A unit file outside the search path has to be linked under its own name first. If that
    // fails, no aliases or dependencies are linked.
    if (!in_search_path(place->paths, info->path))
        TRY(place->link(info, info->name, place->flags & UNIT_FILE_FORCE));
    int result = link_aliases(place, info);
    const struct {
        strv targets;
        const char *suffix;
    } dependencies[] = {
        {info->wanted_by, ".wants/"}, {info->required_by, ".requires/"}, {info->upheld_by, ".upholds/"}};
    // All three lists are worked through whatever the aliases gave. The first result other than 0
    // is the one returned.
    for (const auto &[targets, suffix] : dependencies) {
        const int r = link_dependencies(place, info, targets, suffix);
        if (result == 0)
            result = r;
    }
    return result;
}

// Takes units from the context until none is left and adds up the positive results: 1, 0 and 1
// give 2. An error from linking one unit is kept as the result, but the remaining units still get
// their links.
int install_context_apply(InstallContext *context, const LookupPaths *paths, UnitFileFlags flags,
                          const char *config, SearchFlags search_flags, ChangeList changes) {
    const Place place = {context->scope, flags, paths, config, changes};
    int result = 0;
    InstallInfo *info;
    while (TRY(install_context_next(context, &info)) > 0) {
        int r = install_info_traverse(context, paths, info, search_flags, nullptr);
        if (r < 0) {
            // For an auxiliary unit a failure is noted and the loop goes on. For the others it
            // ends the call, unless the flags say to ignore it, and running out of memory ends it
            // even then.
            if (info->auxiliary)
                TRY(changes.add(INSTALL_CHANGE_AUXILIARY_UNIT_FAILED, info->name));
            else if (r == -ENOMEM || !(flags & UNIT_FILE_IGNORE_AUXILIARY_FAILURE))
                return changes.add(r, info->name);
            continue; // presets have noted it before, and go on with the other units
        }
        // Nothing is linked for a masked unit. It is noted in the changes, and the 1 makes it
        // count as if it had links.
        if (info->install_mode == INSTALL_MODE_MASKED) {
            TRY(changes.add(INSTALL_CHANGE_MASKED, info->path));
            r = 1;
        } else if (info->install_mode == INSTALL_MODE_REGULAR)
            r = apply_info(&place, info);
        else
            continue; // the unit behind the alias has its own turn
        if (result >= 0)
            result = r < 0 ? r : result + r;
    }
    return result;
}
