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

CV_API_BEGIN
// What a thread found out first holds until it asks with flush.
int cg_unified_cached(bool flush);
int cg_all_unified(void);
int cg_hybrid_unified(void); // 1 unless the manager's own hierarchy lies where it did in old systems
int cg_unified_controller(const char *controller);
CV_API_END
