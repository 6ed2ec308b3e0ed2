#include "shared/machine/control-group-making.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/member-walk.h"
#include "basic/files/directory-making.h"
#include "basic/files/file-writing.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/tree-walk.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <unistd.h>

// Weights

static int parse_weight(const char *s, uint64_t min, uint64_t max, uint64_t *ret) {
    check(ret);
    uint64_t weight = UINT64_MAX;
    if (!is_empty(s)) {
        TRY(safe_atollu(s, &weight));
        if (weight < min || weight > max)
            return -ERANGE;
    }
    *ret = weight;
    return 0;
}

int cg_weight_parse(const char *s, uint64_t *ret) {
    return parse_weight(s, CGROUP_WEIGHT_MIN, CGROUP_WEIGHT_MAX, ret);
}

int cg_cpu_weight_parse(const char *s, uint64_t *ret) {
    if (!streq(s, "idle"))
        return cg_weight_parse(s, ret);
    *ret = CGROUP_WEIGHT_IDLE;
    return 0;
}

int cg_cpu_shares_parse(const char *s, uint64_t *ret) {
    return parse_weight(s, CGROUP_CPU_SHARES_MIN, CGROUP_CPU_SHARES_MAX, ret);
}

int cg_blkio_weight_parse(const char *s, uint64_t *ret) {
    return parse_weight(s, CGROUP_BLKIO_WEIGHT_MIN, CGROUP_BLKIO_WEIGHT_MAX, ret);
}

// Making groups and moving processes there

int cg_create(const char *controller, const char *path) {
    OwnedString directory;
    TRY(cg_get_path_and_check(controller, path, nullptr, Out(directory)));
    TRY(mkdirat_parents(AT_FDCWD, directory.get(), 0755));
    if (mkdir(directory.get(), 0755) < 0)
        return errno == EEXIST ? 0 : -errno;
    if (has_compatibility_group(controller)) {
        const int r = cg_create(COMPATIBILITY_HIERARCHY, path);
        if (r < 0)
            log_warning_errno(r, "Failed to create compat corvane cgroup %s: %m", path);
    }
    return 1;
}

int cg_attach(const char *controller, const char *path, pid_t pid) {
    check(path && pid >= 0);
    OwnedString processes;
    TRY(cg_get_path_and_check(controller, path, "cgroup.procs", Out(processes)));
    if (pid == 0)
        pid = getpid_cached();
    char text[sizeof("-2147483648")];
    (void) snprintf(text, sizeof(text), "%i", pid);
    int r = write_string_file(processes.get(), text, WRITE_STRING_FILE_UNBUFFERED);
    if (r == -EOPNOTSUPP && cg_is_threaded(path) > 0)
        return -EUCLEAN;
    TRY(r);
    if (has_compatibility_group(controller)) {
        r = cg_attach(COMPATIBILITY_HIERARCHY, path, pid);
        if (r < 0)
            log_warning_errno(r, "Failed to attach %i to compat corvane cgroup %s: %m", pid, path);
    }
    return 0;
}

int cg_create_and_attach(const char *controller, const char *path, pid_t pid) {
    const int created = TRY(cg_create(controller, path));
    TRY(cg_attach(controller, path, pid));
    return created;
}

// Tries a group and then, up to the root, those above it. When none will do, the first failure counts.
template <typename Attempt> static int try_with_parents(const char *path, Attempt attempt) {
    check(path);
    const int first = attempt(path);
    if (first >= 0)
        return first;
    const OwnedString parent = TRY_NEW(copy_text(path));
    path_simplify(parent.get());
    while (!empty_or_root(parent.get())) {
        char *slash = strrchr(parent.get(), '/');
        *(slash ? slash : parent.get()) = '\0';
        const int r = attempt(parent.get());
        if (r >= 0)
            return r;
    }
    return first;
}

int cg_attach_fallback(const char *controller, const char *path, pid_t pid) {
    return try_with_parents(path, [&](const char *group) { return cg_attach(controller, group, pid); });
}

// Handing groups over

namespace {
struct DelegatedFile {
    const char *name;
    bool required;
};
} // namespace
constexpr DelegatedFile legacy_files[] = {
    {"cgroup.procs", true}, {"tasks", false}, {"cgroup.clone_children", false}};
constexpr DelegatedFile unified_files[] = {
    {"cgroup.procs", true}, {"cgroup.subtree_control", true}, {"cgroup.threads", false}};

int cg_set_access(const char *controller, const char *path, uid_t uid, gid_t gid) {
    if (uid == UID_INVALID && gid == GID_INVALID)
        return 0;
    const bool unified = TRY(cg_unified_controller(controller));
    OwnedString file;
    TRY(cg_get_path(controller, path, nullptr, Out(file)));
    TRY(chmod_and_chown(file.get(), 0755, uid, gid));
    for (const DelegatedFile &delegated : unified ? unified_files : legacy_files) {
        TRY(cg_get_path(controller, path, delegated.name, Out(file)));
        const int r = chmod_and_chown(file.get(), 0644, uid, gid);
        if (r < 0 && delegated.required)
            return r;
        if (r < 0)
            log_debug_errno(r, "Failed to set access on cgroup %s, ignoring: %m", file.get());
    }
    if (has_compatibility_group(controller)) {
        const int r = cg_set_access(COMPATIBILITY_HIERARCHY, path, uid, gid);
        if (r < 0)
            log_debug_errno(r, "Failed to set access on compatibility corvane cgroup %s, ignoring: %m", path);
    }
    return 0;
}

namespace {
struct NewOwner {
    uid_t uid;
    gid_t gid;
    int error; // the first one
};
} // namespace

static int change_owner(RecurseDirEvent event, const char *path, int, int inode_fd, const struct dirent64 *,
                        const struct statx *, void *userdata) {
    auto *owner = static_cast<NewOwner *>(userdata);
    if ((event == RECURSE_DIR_ENTER || event == RECURSE_DIR_ENTRY) &&
        chown(ProcFdPath(inode_fd), owner->uid, owner->gid) < 0) {
        const int r = log_debug_errno(errno, "Failed to change ownership of '%s', ignoring: %m", path);
        if (owner->error == 0)
            owner->error = r;
    }
    return RECURSE_DIR_CONTINUE;
}

int cg_set_access_recursive(const char *controller, const char *path, uid_t uid, gid_t gid) {
    if (uid == UID_INVALID && gid == GID_INVALID)
        return 0;
    OwnedString directory;
    TRY(cg_get_path(controller, path, nullptr, Out(directory)));
    NewOwner owner = {uid, gid, 0};
    TRY(recurse_dir_at(AT_FDCWD, directory.get(), 0, RECURSE_DIR_DEFAULT_DEPTH,
                       RECURSE_DIR_SAME_MOUNT | RECURSE_DIR_INODE_FD | RECURSE_DIR_TOPLEVEL, change_owner,
                       &owner));
    return owner.error;
}

// Removing groups

static int remove_subgroup(RecurseDirEvent event, const char *path, int dir_fd, int,
                           const struct dirent64 *entry, const struct statx *, void *) {
    if (event == RECURSE_DIR_LEAVE && unlinkat(dir_fd, entry->d_name, AT_REMOVEDIR) < 0 &&
        !IN_SET(errno, ENOENT, EBUSY, ENOTEMPTY))
        log_debug_errno(errno, "Failed to trim inner cgroup %s, ignoring: %m", path);
    return RECURSE_DIR_CONTINUE;
}

int cg_trim(const char *controller, const char *path, bool delete_root) {
    OwnedString directory;
    TRY(cg_get_path(controller, path, nullptr, Out(directory)));
    int r = recurse_dir_at(AT_FDCWD, directory.get(), 0, RECURSE_DIR_DEFAULT_DEPTH, RECURSE_DIR_ENSURE_TYPE,
                           remove_subgroup, nullptr);
    if (r == -ENOENT)
        r = 0;
    if (r < 0)
        log_debug_errno(r, "Failed to iterate through cgroup %s: %m", path);

    if (delete_root && !empty_or_root(path) && rmdir(directory.get()) < 0 && errno != ENOENT) {
        const int error = -errno;
        if (error != -EBUSY && error != -ENOTEMPTY)
            log_debug_errno(error, "Failed to trim cgroup %s: %m", path);
        if (r == 0)
            r = error;
    }
    if (has_compatibility_group(controller))
        (void) cg_trim(COMPATIBILITY_HIERARCHY, path, delete_root);
    return r;
}

// Moving all processes

int cg_migrate(const char *cfrom, const char *pfrom, const char *cto, const char *pto, CGroupFlags flags) {
    const OwnedSet met = TRY_NEW(OwnedSet(set_new(nullptr)));
    const bool from_root = empty_or_root(pfrom);
    int moved = 0;
    TRY(meet_members(cfrom, pfrom, MemberList::Processes, flags, met.get(), [&](pid_t pid) {
        // The kernel's own threads live in the root group and may be bound to a processor.
        if (from_root && pid_is_kernel_thread(pid) > 0)
            return 0;
        TRY(cg_attach(cto, pto, pid));
        moved = 1;
        return 0;
    }));
    return moved;
}

int cg_migrate_recursive(const char *cfrom, const char *pfrom, const char *cto, const char *pto,
                         CGroupFlags flags) {
    const int r = cg_migrate(cfrom, pfrom, cto, pto, flags);
    return meet_subgroups(cfrom, pfrom, flags, r, [&](const char *subgroup) {
        return cg_migrate_recursive(cfrom, subgroup, cto, pto, flags);
    });
}

int cg_migrate_recursive_fallback(const char *cfrom, const char *pfrom, const char *cto, const char *pto,
                                  CGroupFlags flags) {
    return try_with_parents(
        pto, [&](const char *group) { return cg_migrate_recursive(cfrom, pfrom, cto, group, flags); });
}

// In the hierarchies of the controllers

// Of two controllers that share a hierarchy, the first stands for both.
static ControllerRange v1_hierarchies(CGroupMask supported, CGroupMask mask) {
    const CGroupMask wanted = supported & extend_joined(mask) & CGROUP_MASK_V1;
    return each_controller(FLAGS_SET(wanted, CGROUP_MASK_JOINED) ? wanted & ~CGROUP_MASK_CPUACCT : wanted);
}

static const char *path_for(CGroupController controller, const char *path, cg_path_callback to,
                            void *userdata) {
    const char *own = to ? to(controller_mask(controller), userdata) : nullptr;
    return own ? own : path;
}

int cg_migrate_v1_controllers(CGroupMask supported, CGroupMask mask, const char *from, cg_path_callback to,
                              void *userdata) {
    int result = 0;
    for (const CGroupController controller : v1_hierarchies(supported, mask)) {
        const int r = cg_migrate_recursive_fallback("_corvane", from, cgroup_controller_to_string(controller),
                                                    path_for(controller, from, to, userdata), {});
        if (r < 0 && result == 0)
            result = r;
    }
    return result;
}

int cg_trim_v1_controllers(CGroupMask supported, CGroupMask mask, const char *path, bool delete_root) {
    int result = 0;
    for (const CGroupController controller : v1_hierarchies(supported, mask)) {
        const int r = cg_trim(cgroup_controller_to_string(controller), path, delete_root);
        if (r < 0 && result == 0)
            result = r;
    }
    return result;
}

int cg_create_everywhere(CGroupMask supported, CGroupMask mask, const char *path) {
    const int created = TRY(cg_create("_corvane", path));
    if (!TRY(cg_all_unified()))
        for (const CGroupController controller : v1_hierarchies(supported, mask))
            (void) cg_create(cgroup_controller_to_string(controller), path);
    return created;
}

int cg_attach_everywhere(CGroupMask supported, const char *path, pid_t pid, cg_path_callback to,
                         void *userdata) {
    TRY(cg_attach("_corvane", path, pid));
    if (!TRY(cg_all_unified()))
        for (const CGroupController controller : v1_hierarchies(supported, CGROUP_MASK_ALL))
            (void) cg_attach_fallback(cgroup_controller_to_string(controller),
                                      path_for(controller, path, to, userdata), pid);
    return 0;
}

int cg_trim_everywhere(CGroupMask supported, const char *path, bool delete_root) {
    TRY(cg_trim("_corvane", path, delete_root));
    return TRY(cg_all_unified()) ? 0 : cg_trim_v1_controllers(supported, CGROUP_MASK_ALL, path, delete_root);
}

static int write_subtree_control(CGroupMask supported, CGroupMask mask, const char *path, CGroupMask *ret) {
    OwnedString file;
    TRY(cg_get_path("_corvane", path, "cgroup.subtree_control", Out(file)));
    const OwnedFd control(open(file.get(), O_WRONLY | O_CLOEXEC));
    if (!control)
        return log_debug_errno(errno, "Failed to open cgroup.subtree_control file of %s: %m", path);
    CGroupMask enabled{};
    for (const CGroupController controller : each_controller(supported)) {
        const char *name = cgroup_controller_to_string(controller);
        const bool enable = mask & controller_mask(controller);
        char text[64];
        const int length = snprintf(text, sizeof(text), "%c%s\n", enable ? '+' : '-', name);
        // Each in a write of its own, because one that the kernel refuses would take the others with it.
        const int r = write(control.get(), text, static_cast<size_t>(length)) < 0 ? -errno : 0;
        if (r < 0)
            log_debug_errno(r, "Failed to %s controller %s for %s (%s): %m", enable ? "enable" : "disable",
                            name, path, file.get());
        // A controller that is in use further down stays.
        if (enable ? r >= 0 : r == -EBUSY)
            enabled |= controller_mask(controller);
    }
    *ret = enabled;
    return 0;
}

int cg_enable_everywhere(CGroupMask supported, CGroupMask mask, const char *path,
                         CGroupMask *ret_result_mask) {
    check(path);
    supported = supported & CGROUP_MASK_V2;
    CGroupMask enabled = supported & mask; // in a hierarchy of its own a controller is there for every group
    if (supported != 0 && TRY(cg_all_unified()))
        TRY(write_subtree_control(supported, mask, path, &enabled));
    if (ret_result_mask)
        *ret_result_mask = enabled;
    return 0;
}
