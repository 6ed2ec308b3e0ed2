#pragma once
// Which control-group hierarchies the system has, and where they are mounted.
#include "fundamental/api.h"

#include <errno.h>

enum CGroupUnified : int {
    CGROUP_UNIFIED_NONE,   // a hierarchy for each controller, and a named one for the manager
    CGROUP_UNIFIED_HYBRID, // the same, but the manager's own is a unified one without controllers
    CGROUP_UNIFIED_ALL,    // one hierarchy for everything
    _CGROUP_UNIFIED_INVALID = -EINVAL,
};

// The hierarchy in which the service manager keeps its groups, whichever that is here.
constexpr char MANAGER_HIERARCHY[] = "_corvane";

CV_API_BEGIN
// What a thread found out first holds until it asks with flush.
int cg_unified_cached(bool flush);
int cg_all_unified(void);
int cg_hybrid_unified(void); // 1 unless the manager's own hierarchy lies where it did in old systems
int cg_unified_controller(const char *controller);

// Which layout this boot shall have; asked before anything is mounted. The first answer holds.
bool cg_is_legacy_wanted(void);
bool cg_is_hybrid_wanted(void);
bool cg_is_unified_wanted(void);

// The path of a group or of a file in it. Without a controller it is relative to the hierarchy.
int cg_get_path(const char *controller, const char *path, const char *suffix, char **ret);
// The same after a check that the controller's hierarchy is there.
int cg_get_path_and_check(const char *controller, const char *path, const char *suffix, char **ret);
CV_API_END

// For a controller with a hierarchy of its own: 0 when that is mounted and, where a group is given, the
// caller may move processes there.
int check_hierarchy(const char *controller, const char *group);

// Beside a hybrid layout's unified hierarchy the service manager keeps its groups in a legacy one, too, for
// programs that know only that.
constexpr const char *COMPATIBILITY_HIERARCHY = "name=corvane";
bool has_compatibility_group(const char *controller);
