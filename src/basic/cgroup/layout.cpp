#include "basic/cgroup/layout.h"

#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <sys/vfs.h>

#include <linux/magic.h>

static thread_local int known_layout = _CGROUP_UNIFIED_INVALID;
static thread_local bool hybrid_is_old_variant = false;

// On a tmpfs lie the mounts of the single hierarchies. The manager's own tells the kind.
static int detect_below_tmpfs() {
    struct statfs status;
    hybrid_is_old_variant = false;
    if (statfs("/sys/fs/cgroup/unified/", &status) >= 0 && is_fs_type(&status, CGROUP2_SUPER_MAGIC)) {
        log_debug("Found cgroup2 on /sys/fs/cgroup/unified, unified hierarchy for corvane controller");
        return CGROUP_UNIFIED_HYBRID;
    }
    if (statfs("/sys/fs/cgroup/corvane/", &status) < 0) {
        if (errno != ENOENT)
            return log_debug_errno(errno, "statfs(\"/sys/fs/cgroup/corvane\" failed: %m");
        return log_debug_errno(synthetic_errno(ENOMEDIUM),
                               "Unsupported cgroupsv1 setup detected: name=corvane hierarchy not found.");
    }
    if (is_fs_type(&status, CGROUP2_SUPER_MAGIC)) {
        log_debug("Found cgroup2 on /sys/fs/cgroup/corvane, unified hierarchy for corvane controller (v232 "
                  "variant)");
        hybrid_is_old_variant = true;
        return CGROUP_UNIFIED_HYBRID;
    }
    if (is_fs_type(&status, CGROUP_SUPER_MAGIC))
        log_debug("Found cgroup on /sys/fs/cgroup/corvane, legacy hierarchy");
    else
        log_debug(
            "Unexpected filesystem type %llx mounted on /sys/fs/cgroup/corvane, assuming legacy hierarchy",
            static_cast<unsigned long long>(status.f_type));
    return CGROUP_UNIFIED_NONE;
}

static int detect_layout() {
    struct statfs status;
    if (statfs("/sys/fs/cgroup/", &status) < 0)
        return log_debug_errno(errno, "statfs(\"/sys/fs/cgroup/\") failed: %m");
    if (is_fs_type(&status, CGROUP2_SUPER_MAGIC)) {
        log_debug("Found cgroup2 on /sys/fs/cgroup/, full unified hierarchy");
        return CGROUP_UNIFIED_ALL;
    }
    if (is_fs_type(&status, TMPFS_MAGIC))
        return detect_below_tmpfs();
    if (is_fs_type(&status, SYSFS_MAGIC))
        return log_debug_errno(synthetic_errno(ENOMEDIUM),
                               "No filesystem is currently mounted on /sys/fs/cgroup.");
    return log_debug_errno(synthetic_errno(ENOMEDIUM),
                           "Unknown filesystem type %llx mounted on /sys/fs/cgroup.",
                           static_cast<unsigned long long>(status.f_type));
}

int cg_unified_cached(bool flush) {
    if (flush || known_layout < 0) {
        known_layout = _CGROUP_UNIFIED_INVALID;
        known_layout = TRY(detect_layout());
    }
    return known_layout;
}

int cg_all_unified(void) { return TRY(cg_unified_cached(false)) == CGROUP_UNIFIED_ALL; }

int cg_hybrid_unified(void) {
    return TRY(cg_unified_cached(false)) == CGROUP_UNIFIED_HYBRID && !hybrid_is_old_variant;
}

int cg_unified_controller(const char *controller) {
    const int layout = TRY(cg_unified_cached(false));
    return layout == CGROUP_UNIFIED_ALL || (layout == CGROUP_UNIFIED_HYBRID && streq(controller, "_corvane"));
}
