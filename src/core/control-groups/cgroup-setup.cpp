/*
 * Prepares the control group tree for the manager, gives it up at shutdown, and finds the unit
 * behind a group or a process. manager_setup_cgroup runs the steps in a fixed order: the root path
 * comes first because the mount path, the manager's own scope and the list of supported
 * controllers are all derived from it. The layout of the tree then decides how the manager learns
 * that a group has become empty. The lookups only read the maps in the Manager and change nothing.
 */
#include "core/control-groups/cgroup-setup.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/placement.h"
#include "basic/io/descriptor.h"
#include "basic/process/background-work.h"
#include "basic/text/paths.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/cgroup-events.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/device-program.h"
#include "core/control-groups/socket-programs.h"
#include "core/manager/event-order.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/machine/control-group-making.h"

#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/epoll.h>
#include <sys/inotify.h>

static constexpr char CGROUPS_AGENT[] = "/usr/lib/corvane/corvane-cgroups-agent";

// ---- Set-up ----

// The group above the one in which the manager itself runs.
static int find_root(Manager *m) {
    free(m->cgroup_root);
    m->cgroup_root = nullptr;
    OwnedString path;
    const int r = cg_pid_get_path(MANAGER_HIERARCHY, 0, Out(path));
    if (r < 0)
        return log_error_errno(r, "Cannot determine cgroup we are running in: %m");
    // For a manager in "/a/b/init.scope" the root becomes "/a/b", and for one in "/init.scope" it
    // becomes the empty string. Without a match the whole path is the root.
    char *end = endswith(path.get(), "/init.scope");
    for (const char *suffix : {"/system.slice", "/system"}) // where older managers ran
        if (!end && MANAGER_IS_SYSTEM(m))
            end = endswith(path.get(), suffix);
    if (end)
        *end = 0;
    // Turns "/" into the empty string too, so that a root path never ends in a slash.
    for (size_t length = strlen(path.get()); length > 0 && path[length - 1] == '/'; length--)
        path[length - 1] = 0;
    m->cgroup_root = path.release();
    return 0;
}

// The findings are only logged, but a failure to get them ends the set-up, since later steps
// branch on the same questions.
static int log_layout(const char *fs_path) {
    int r = cg_unified_cached(true);
    if (r < 0)
        return log_error_errno(r, "Couldn't determine if we are running in the unified hierarchy: %m");
    const int all_unified = cg_all_unified();
    if (all_unified < 0)
        return log_error_errno(all_unified, "Couldn't determine whether we are in all unified mode: %m");
    if (all_unified > 0) {
        log_debug("Unified cgroup hierarchy is located at %s.", fs_path);
        return 0;
    }
    r = cg_unified_controller(MANAGER_HIERARCHY);
    if (r < 0)
        return log_error_errno(r,
                               "Failed to determine whether corvane's own controller is in unified mode: %m");
    if (r > 0)
        log_debug("Unified cgroup hierarchy is located at %s. Controllers are on legacy hierarchies.",
                  fs_path);
    else
        log_debug("Using cgroup controller name=corvane. File system hierarchy is at %s.", fs_path);
    return 0;
}

static int make_empty_source(Manager *m) {
    // Drops the source of an earlier set-up, so that this can run again.
    m->cgroup_empty_event_source = cv_event_source_disable_unref(m->cgroup_empty_event_source);
    int r = add_event_source(EventOrder::EmptyGroups, "cgroup-empty", &m->cgroup_empty_event_source,
                             cv_event_add_defer, m->event, on_cgroup_empty_event, m);
    if (r < 0)
        return log_error_errno(r, "Failed to create cgroup empty event source: %m");
    // A deferred source runs as soon as the loop comes round. It stays off here because no group
    // has become empty yet.
    r = cv_event_source_set_enabled(m->cgroup_empty_event_source, CV_EVENT_OFF);
    return r < 0 ? log_error_errno(r, "Failed to disable cgroup empty event source: %m") : 0;
}

// The manager takes the descriptor only once the event source exists. If adding the source fails,
// the owned descriptor closes itself and the manager's field is left as it was.
int manager_watch_groups(Manager *m) {
    OwnedFd fd(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    if (!fd)
        return -errno;
    TRY(add_event_source(EventOrder::ControlGroups, "cgroup-inotify", &m->cgroup_inotify_event_source,
                         cv_event_add_io, m->event, fd.get(), EPOLLIN, on_cgroup_inotify_event, m));
    m->cgroup_inotify_fd = fd.release();
    return 0;
}

// In the older layout the kernel starts this program when a group becomes empty. The setting holds
// for the whole hierarchy, so only a system manager that owns the host's root may change it, and a
// test run leaves it alone. A failure is logged and the set-up goes on.
static void install_release_agent(Manager *m) {
    if (!MANAGER_IS_SYSTEM(m) || !manager_owns_host_root_cgroup(m) || MANAGER_IS_TEST_RUN(m))
        return;
    const int r = cg_install_release_agent(MANAGER_HIERARCHY, CGROUPS_AGENT);
    if (r < 0)
        log_warning_errno(r, "Failed to install release agent, ignoring: %m");
    else if (r > 0)
        log_debug("Installed release agent.");
    else
        log_debug("Release agent already installed.");
}

// Groups with processes in them can't have controllers, so everything leaves the root.
static int enter_scope(Manager *m, const char *fs_path) {
    const OwnedString scope(path_join(empty_to_root(m->cgroup_root), SPECIAL_INIT_SCOPE));
    if (!scope)
        return log_oom();
    // The manager itself moves first, which also creates the group that the other processes are
    // moved into below.
    int r = cg_create_and_attach(MANAGER_HIERARCHY, scope.get(), 0);
    if (r < 0) {
        // A test run goes on without a scope, and so without moving processes or pinning the file
        // system.
        if (MANAGER_IS_TEST_RUN(m))
            return 0;
        // As in many containers.
        if (IN_SET(r, -EROFS, -ENOENT) || (MANAGER_IS_SYSTEM(m) && ERRNO_IS_PRIVILEGE(r))) {
            // Returning 0 lets the set-up continue. Missing privileges are accepted only for a
            // system manager; a user manager gets the error below.
            log_warning("The control groups are read-only: units are known by their main processes alone.");
            return 0;
        }
        return log_error_errno(r, "Failed to create %s control group: %m", scope.get());
    }
    // Moves what is still in the root group itself. Processes that can't be moved cause a warning
    // and don't stop the manager.
    r = cg_migrate(MANAGER_HIERARCHY, m->cgroup_root, MANAGER_HIERARCHY, scope.get(), CGroupFlags{});
    if (r < 0)
        log_warning_errno(r, "Couldn't move remaining userspace processes, ignoring: %m");

    // As long as it is open nobody can unmount the file system.
    safe_close(m->pin_cgroupfs_fd);
    m->pin_cgroupfs_fd = open(fs_path, O_RDONLY | O_CLOEXEC | O_DIRECTORY | O_NOCTTY | O_NONBLOCK);
    if (m->pin_cgroupfs_fd < 0)
        return log_error_errno(errno, "Failed to open pin file: %m");
    return 0;
}

// A probe answers with a negative error, 0 for no, or a positive number for yes. The first error
// ends the set-up, while a plain no just leaves its bit out. Foreign programs have no probe of
// their own: they count as supported when the whole tree is unified.
static int probe_programs(CGroupMask *mask) {
    struct {
        CGroupMask bit;
        int (*supported)();
    } static constexpr probes[] = {
        {CGROUP_MASK_BPF_FIREWALL, bpf_firewall_supported},
        {CGROUP_MASK_BPF_DEVICES, bpf_devices_supported},
        {CGROUP_MASK_BPF_FOREIGN, cg_all_unified},
        {CGROUP_MASK_BPF_SOCKET_BIND, bpf_socket_bind_supported},
        {CGROUP_MASK_BPF_RESTRICT_NETWORK_INTERFACES, restrict_network_interfaces_supported},
    };
    for (const auto &probe : probes)
        if (TRY(probe.supported()) > 0)
            *mask |= probe.bit;
    return 0;
}

int manager_setup_cgroup(Manager *m) {
    check(m);
    TRY(find_root(m));
    OwnedString fs_path;
    int r = cg_get_path(MANAGER_HIERARCHY, m->cgroup_root, nullptr, Out(fs_path));
    if (r < 0)
        return log_error_errno(r, "Cannot find cgroup mount point: %m");
    TRY(log_layout(fs_path.get()));
    TRY(make_empty_source(m));
    // An unknown layout is treated like the older one here. A failed inotify set-up isn't fatal,
    // unlike the other steps around it.
    if (cg_unified_controller(MANAGER_HIERARCHY) <= 0)
        install_release_agent(m);
    else if ((r = manager_watch_groups(m)) < 0) // others may have used up what root can have
        log_error_errno(r, "Failed to create control group inotify object, trying again with each group: %m");
    TRY(enter_scope(m, fs_path.get()));

    // In the older layout this makes a group's memory count include the groups below it. The
    // result is ignored, since the manager can work without it.
    if (cg_all_unified() <= 0 && !MANAGER_IS_TEST_RUN(m))
        (void) cg_set_attribute("memory", "/", "memory.use_hierarchy", "1");
    // The real controllers come first, because the probes after this only add bits to the mask
    // that this call fills.
    r = cg_mask_supported_subtree(m->cgroup_root, &m->cgroup_supported);
    if (r < 0)
        return log_error_errno(r, "Failed to determine supported controllers: %m");
    r = probe_programs(&m->cgroup_supported);
    if (r < 0)
        return log_error_errno(r, "Failed to determine supported bpf-based pseudo-controllers: %m");
    for (int i = 0; i < _CGROUP_CONTROLLER_MAX; i++) {
        const CGroupController controller = static_cast<CGroupController>(i);
        log_debug("Controller '%s' supported: %s", cgroup_controller_to_string(controller),
                  yes_no(m->cgroup_supported & controller_mask(controller)));
    }
    return 0;
}

// The background job needs the root path, so it is started before the path is freed at the end. A
// minimal test run deletes no groups.
void manager_shutdown_cgroup(Manager *m, bool delete_subtree) {
    check(m);
    // Users may have left any number of groups, and nobody waits long for them when the machine goes off.
    if (delete_subtree && m->cgroup_root && !(m->test_run_flags & TEST_RUN_MINIMAL))
        run_in_background(
            [](const void *root) {
                (void) cg_trim(MANAGER_HIERARCHY, static_cast<const char *>(root), false);
            },
            m->cgroup_root, strlen(m->cgroup_root) + 1);
    m->cgroup_empty_event_source = cv_event_source_disable_unref(m->cgroup_empty_event_source);
    m->cgroup_control_inotify_wd_unit = hashmap_free(m->cgroup_control_inotify_wd_unit);
    m->cgroup_memory_inotify_wd_unit = hashmap_free(m->cgroup_memory_inotify_wd_unit);
    // The source goes before the descriptor that it watches is closed.
    m->cgroup_inotify_event_source = cv_event_source_disable_unref(m->cgroup_inotify_event_source);
    m->cgroup_inotify_fd = safe_close(m->cgroup_inotify_fd);
    m->pin_cgroupfs_fd = safe_close(m->pin_cgroupfs_fd);
    free(m->cgroup_root);
    m->cgroup_root = nullptr;
}

// ---- Whose group or process it is ----

Unit *manager_get_unit_by_cgroup(Manager *m, const char *cgroup) {
    check(m);
    check(cgroup);
    // An exact match is the common case and needs no copy of the path.
    if (Unit *u = hashmap_get<Unit>(m->cgroup_unit, cgroup))
        return u;
    // Units make groups of their own below theirs.
    const OwnedString path(strdup(cgroup));
    // Cuts off one part at a time, so the nearest unit wins: from "/a.slice/b.service/x/y" it
    // tries "/a.slice/b.service/x" and then "/a.slice/b.service". It stops at the leading slash
    // without trying the root. If the copy failed, the loop doesn't run and the answer is null, as
    // for an unknown group.
    while (char *slash = path ? strrchr(path.get(), '/') : nullptr) {
        if (slash == path.get())
            break;
        *slash = 0;
        if (Unit *u = hashmap_get<Unit>(m->cgroup_unit, path.get()))
            return u;
    }
    return nullptr;
}

// A process whose group can't be read, for example because it has ended, looks the same as one
// without a unit.
Unit *manager_get_unit_by_pidref_cgroup(Manager *m, const PidRef *pid) {
    check(m);
    OwnedString cgroup;
    return cg_pidref_get_path(MANAGER_HIERARCHY, pid, Out(cgroup)) < 0
               ? nullptr
               : manager_get_unit_by_cgroup(m, cgroup.get());
}

// A process may be watched by several units. The single entry is asked first, then the first unit
// of the longer list, so the caller learns of one unit at most.
Unit *manager_get_unit_by_pidref_watching(Manager *m, const PidRef *pid) {
    check(m);
    if (!pidref_is_set(pid))
        return nullptr;
    if (Unit *u = hashmap_get<Unit>(m->watch_pids, pid))
        return u;
    Unit **more = hashmap_get<Unit *>(m->watch_pids_more, pid);
    return more ? more[0] : nullptr;
}

Unit *manager_get_unit_by_pidref(Manager *m, const PidRef *pid) {
    check(m);
    if (!pidref_is_set(pid))
        return nullptr;
    // The manager's own process is answered without reading its group.
    if (pidref_is_self(pid))
        return hashmap_get<Unit>(m->units, SPECIAL_INIT_SCOPE);
    // The manager's own process was dealt with above, so PID 1 here is some other process and
    // belongs to none of its units.
    if (pid->pid == 1)
        return nullptr;
    Unit *u = manager_get_unit_by_pidref_cgroup(m, pid);
    // Finding init.scope isn't final: a child that was just started is still in the manager's own
    // group, so the units that watch it are asked as well. If none does, init.scope remains the
    // answer.
    if (u && !unit_has_name(u, SPECIAL_INIT_SCOPE))
        return u;
    Unit *starting = manager_get_unit_by_pidref_watching(m, pid); // it hasn't entered its group yet
    return starting ? starting : u;
}

// Zero and negative numbers give null. The reference holds nothing but the number, so it can't
// tell a process from a later one with the same PID.
Unit *manager_get_unit_by_pid(Manager *m, pid_t pid) {
    const PidRef ref = {.pid = pid};
    return pid > 0 ? manager_get_unit_by_pidref(m, &ref) : nullptr;
}
