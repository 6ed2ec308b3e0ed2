#pragma once
// Unit files and the links that enable them: which state a unit file is in, and the operations of tools that
// enable, disable, link, mask and revert units. A unit's [Install] section says which links enabling makes.
//
// An operation notes what it did in a list of changes, failures included. It may be left out: both arguments
// are NULL.
#include "basic/system/system-facts.h"
#include "basic/text/name-table.h"
#include "basic/text/string-vector.h"
#include "basic/units/unit-kinds.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <errno.h>
#include <stddef.h>

struct Hashmap;
struct LookupPaths;
struct hash_ops;
struct InstallInfo;

enum UnitFileFlags : unsigned {
    UNIT_FILE_RUNTIME = 1u << 0, // only until the next boot
    UNIT_FILE_FORCE = 1u << 1,   // replace links that are in the way
    UNIT_FILE_PORTABLE = 1u << 2,
    UNIT_FILE_DRY_RUN = 1u << 3,
    UNIT_FILE_IGNORE_AUXILIARY_FAILURE = 1u << 4,
};
CV_FLAGS(UnitFileFlags);

enum UnitFileState : int {
    UNIT_FILE_ENABLED,
    UNIT_FILE_ENABLED_RUNTIME,
    UNIT_FILE_LINKED,
    UNIT_FILE_LINKED_RUNTIME,
    UNIT_FILE_ALIAS,
    UNIT_FILE_MASKED,
    UNIT_FILE_MASKED_RUNTIME,
    UNIT_FILE_STATIC, // nothing to enable
    UNIT_FILE_DISABLED,
    UNIT_FILE_INDIRECT, // enabled under another name, or with other units
    UNIT_FILE_GENERATED,
    UNIT_FILE_TRANSIENT,
    UNIT_FILE_BAD, // for callers that can't find out the state
    _UNIT_FILE_STATE_MAX,
    _UNIT_FILE_STATE_INVALID = -EINVAL,
};

enum InstallChangeType : int {
    INSTALL_CHANGE_SYMLINK,
    INSTALL_CHANGE_UNLINK,
    INSTALL_CHANGE_MASKED,
    INSTALL_CHANGE_MASKED_BY_GENERATOR,
    INSTALL_CHANGE_DANGLING,
    INSTALL_CHANGE_DESTINATION_NOT_PRESENT,
    INSTALL_CHANGE_AUXILIARY_UNIT_FAILED,
    _INSTALL_CHANGE_TYPE_MAX,
    _INSTALL_CHANGE_TYPE_INVALID = -EINVAL,
};
constexpr bool INSTALL_CHANGE_TYPE_VALID(int type) {
    return type >= -4095 && type < _INSTALL_CHANGE_TYPE_MAX;
}

struct InstallChange {
    int type;     // an InstallChangeType, or a negative errno value
    char *path;   // what was changed
    char *source; // what a link points to, or what led to the change; may be absent
};

struct UnitFileList {
    char *path;
    UnitFileState state;
};

struct UnitFileSnapshot;

CV_API_BEGIN
// Returns the type, so that an error is noted and returned in one step.
int install_changes_add(InstallChange **changes, size_t *n_changes, int type, const char *path,
                        const char *source);
void install_changes_free(InstallChange *changes, size_t n_changes);
// Tells the user; the verb is what was tried, r its result.
void install_changes_dump(int r, const char *verb, const InstallChange *changes, size_t n_changes,
                          bool quiet);

int unit_file_get_state(RuntimeScope scope, const char *root_dir, const char *name, UnitFileState *ret);
// The states of many units from one look at all directories. A new look replaces one that may be outdated.
int unit_file_snapshot_refresh(RuntimeScope scope, UnitFileSnapshot **files);
UnitFileSnapshot *unit_file_snapshot_free(UnitFileSnapshot *files);
int unit_file_snapshot_get_state(const UnitFileSnapshot *files, const char *name, UnitFileState *ret);
int unit_file_lookup_state(RuntimeScope scope, const LookupPaths *paths, const char *name,
                           UnitFileState *ret);
int unit_file_exists(RuntimeScope scope, const LookupPaths *paths, const char *name); // 1 or 0
// Adds the unit files whose state and name are wanted to a map from names to UnitFileList records, which the
// caller made with unit_file_list_hash_ops_free. An empty list of states or patterns wants all.
int unit_file_get_list(RuntimeScope scope, const char *root_dir, Hashmap *map, char **states,
                       char **patterns);
extern const hash_ops unit_file_list_hash_ops_free;

// These three return the number of units that have links afterwards.
int unit_file_enable(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names_or_paths,
                     InstallChange **changes, size_t *n_changes);
int unit_file_reenable(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names_or_paths,
                       InstallChange **changes, size_t *n_changes);
int unit_file_add_dependency(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                             const char *target, UnitDependency dependency, InstallChange **changes,
                             size_t *n_changes);
// 0 when there was nothing to do and never will be. It needs the list of changes.
int unit_file_disable(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                      InstallChange **changes, size_t *n_changes);
// Makes unit files from elsewhere known.
int unit_file_link(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **paths,
                   InstallChange **changes, size_t *n_changes);
int unit_file_mask(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                   InstallChange **changes, size_t *n_changes);
int unit_file_unmask(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                     InstallChange **changes, size_t *n_changes);
// Back to what the vendor shipped: the administrator's files and drop-ins go.
int unit_file_revert(RuntimeScope scope, const char *root_dir, char **names, InstallChange **changes,
                     size_t *n_changes);
int unit_file_set_default(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, const char *target,
                          InstallChange **changes, size_t *n_changes);
int unit_file_get_default(RuntimeScope scope, const char *root_dir, char **ret); // -ERFKILL: it is masked

// Whether a unit may have the alias. Where the instance has to be filled in, *ret is the alias to use.
int unit_file_verify_alias(const InstallInfo *info, const char *alias, char **ret, InstallChange **changes,
                           size_t *n_changes);
// Expands the specifiers of the [Install] section.
int install_name_printf(RuntimeScope scope, const InstallInfo *info, const char *format, char **ret);

DECLARE_NAMES(unit_file_state, UnitFileState);
DECLARE_NAMES(install_change_type, InstallChangeType);
CV_API_END

// The changes of an operation: unit_file_mask(…, &changes.items, &changes.n)
struct InstallChanges {
    InstallChange *items = nullptr;
    size_t n = 0;

    InstallChanges() = default;
    InstallChanges(const InstallChanges &) = delete;
    ~InstallChanges() { install_changes_free(items, n); }
    const InstallChange *begin() const { return items; }
    const InstallChange *end() const { return items + n; }
};
