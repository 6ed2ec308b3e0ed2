#include "basic/cgroup/layout.h"

#include "basic/cgroup/group-names.h"
#include "basic/files/file-kinds.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/kernel-arguments.h"
#include "basic/text/paths.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <sys/vfs.h>
#include <unistd.h>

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
        log_debug("Unsupported cgroupsv1 setup detected: name=corvane hierarchy not found.");
        // In containers it stays like this. Processes have a place in the unified hierarchy all the same.
        return access("/sys/fs/cgroup/", W_OK) < 0 && errno == EROFS ? CGROUP_UNIFIED_HYBRID : -ENOMEDIUM;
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

bool has_compatibility_group(const char *controller) {
    return streq(controller, "_corvane") && cg_hybrid_unified() > 0;
}

// The boot-time decision

bool cg_is_legacy_wanted(void) {
    static thread_local int wanted = -1;
    if (wanted < 0)
        wanted = cg_unified_cached(true) != CGROUP_UNIFIED_ALL;
    return wanted;
}

bool cg_is_hybrid_wanted(void) {
    static thread_local int wanted = -1;
    if (wanted < 0) {
        bool legacy;
        wanted =
            cg_unified_cached(true) != CGROUP_UNIFIED_ALL &&
            (proc_cmdline_get_bool("corvane.legacy_corvane_cgroup_controller", {}, &legacy) <= 0 || !legacy);
    }
    return wanted;
}

// Whether a line of /proc/cgroups shows a controller that the unified hierarchy can't have any more.
static int is_taken_by_legacy_hierarchy(const char *line) {
    OwnedString name, hierarchy, n_groups, enabled;
    if (TRY(extract_many_words(&line, nullptr, 0, Out(name), Out(hierarchy), Out(n_groups), Out(enabled),
                               nullptr)) < 4) {
        log_debug("Invalid /proc/cgroups line, ignoring.");
        return false;
    }
    if (streq(enabled.get(), "0") || cgroup_controller_from_string(name.get()) < 0 ||
        streq(hierarchy.get(), "0"))
        return false;
    log_debug("Cgroup controller %s in use by legacy v1 hierarchy.", name.get());
    return true;
}

static bool is_any_controller_taken() {
    OwnedStream file;
    int r = xfopenat_full(AT_FDCWD, "/proc/cgroups", "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(file));
    while (r >= 0) {
        OwnedString line;
        r = read_line(file.get(), LONG_LINE_MAX, Out(line));
        if (r == 0)
            return false;
        if (r < 0 || *line.get() == '#')
            continue;
        const int taken = is_taken_by_legacy_hierarchy(line.get());
        if (taken < 0)
            log_debug_errno(taken, "Error parsing /proc/cgroups line, ignoring: %m");
        if (taken != 0)
            return taken > 0;
    }
    log_debug_errno(r, "Could not read /proc/cgroups, ignoring: %m");
    return false;
}

static bool decide_for_unified() {
    const int layout = cg_unified_cached(true);
    if (layout >= 0)
        return layout == CGROUP_UNIFIED_ALL;
    bool unified;
    if (proc_cmdline_get_bool("corvane.unified_cgroup_hierarchy", {}, &unified) > 0)
        return unified;
    OwnedString without;
    if (proc_cmdline_get_key("cgroup_no_v1", {}, Out(without)) > 0 && streq(without.get(), "all"))
        return true;
    return !is_any_controller_taken();
}

bool cg_is_unified_wanted(void) {
    static thread_local int wanted = -1;
    if (wanted < 0)
        wanted = decide_for_unified();
    return wanted;
}

// Paths

static const char *directory_of(const char *controller) {
    if (streq(controller, "_corvane"))
        return cg_hybrid_unified() > 0 ? "unified" : "corvane";
    const char *name = startswith(controller, "name=");
    return name ? name : controller;
}

static int finish_path(OwnedString path, char **ret) {
    *ret = path_simplify(TRY_NEW(path.release()));
    return 0;
}

int cg_get_path(const char *controller, const char *path, const char *suffix, char **ret) {
    check(ret);
    if (!controller)
        return is_empty(path) && is_empty(suffix) ? -EINVAL : finish_path(path_join(path, suffix), ret);
    if (!cg_controller_is_valid(controller))
        return -EINVAL;
    const char *directory = TRY(cg_all_unified()) ? "" : directory_of(controller);
    return finish_path(path_join("/sys/fs/cgroup", directory, path, suffix), ret);
}

int check_hierarchy(const char *controller, const char *group) {
    const OwnedString path = TRY_NEW(
        path_join("/sys/fs/cgroup", directory_of(controller), group, group ? "cgroup.procs" : nullptr));
    return faccessat(AT_FDCWD, path.get(), group ? W_OK : F_OK, AT_SYMLINK_NOFOLLOW) < 0 ? -errno : 0;
}

int cg_get_path_and_check(const char *controller, const char *path, const char *suffix, char **ret) {
    if (!cg_controller_is_valid(controller))
        return -EINVAL;
    if (!TRY(cg_all_unified()))
        TRY(check_hierarchy(controller, nullptr));
    else if (startswith(controller, "name="))
        return -EOPNOTSUPP;
    return cg_get_path(controller, path, suffix, ret);
}
