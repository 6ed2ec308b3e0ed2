/*
 * Moves processes into a unit's control group, finds and watches those inside, and takes the group
 * down once it has run empty. A notice of emptiness queues the unit; a one-shot event source then
 * handles one unit per run and either prunes the group or tells the unit's type. Pruning saves the
 * counters, removes the directory, and gives up path and realized state only if the group is gone
 * or empty. If empty inner groups are in the way, a background helper deletes them while a timer
 * retries; a set u->cgroup_removal marks that wait.
 */
#include "core/control-groups/cgroup-processes.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/members.h"
#include "basic/files/directory-entries.h"
#include "basic/io/streams.h"
#include "basic/process/background-work.h"
#include "basic/text/paths.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-events.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/control-groups/socket-programs.h"
#include "core/jobs/job-life.h"
#include "core/manager/event-order.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/machine/control-group-making.h"

#include <limits.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Moving processes ----

// A user's manager may lack the right to move a process that another one may.
static int attach_via_bus(Unit *u, const char *path, pid_t pid) {
    Manager *m = u->manager;
    // Only a user's manager has somebody else to ask: the system manager would be calling itself.
    if (MANAGER_IS_SYSTEM(m))
        return -EINVAL;
    if (!m->system_bus)
        return -EIO;
    // The path is sent relative to the manager's own root, with the slash kept: root /a and path
    // /a/b/c give /b/c. A path outside the root has no such form and is refused.
    const char *below_root =
        path_startswith_full(path, m->cgroup_root, PATH_STARTSWITH_NO_DOTDOT | PATH_STARTSWITH_KEEP_SLASH);
    if (!below_root)
        return -EINVAL;
    BusError error;
    // No name means the unit of the caller.
    const int r = cv_bus_call_method(m->system_bus, "org.freedesktop.corvane1", "/org/freedesktop/corvane1",
                                     "org.freedesktop.corvane1.Manager", "AttachProcessesToUnit", &error,
                                     nullptr, "ssau", "", below_root, 1, static_cast<uint32_t>(pid));
    if (r < 0)
        return log_unit_debug_errno(u, r, "Failed to attach unit process %i via the bus: %s", pid,
                                    BusErrorText(&error, r).text);
    return 0;
}

// 1: it was moved, 0: it is gone.
static int attach_process(Unit *u, const char *target, const PidRef *pid) {
    // The number may belong to another process by now, so it is verified before anything is moved
    // by it. A vanished process yields 0 and not an error, so it doesn't spoil the result for the
    // others.
    int r = pidref_verify(pid);
    if (r < 0) {
        log_unit_info_errno(u, r,
                            "PID %i vanished before we could move it to target cgroup '%s', skipping: %m",
                            pid->pid, target);
        return 0;
    }
    r = cg_attach(MANAGER_HIERARCHY, target, pid->pid);
    if (r >= 0)
        return 1;
    // Only missing privilege in a user's manager is worth a second try over the bus. The first
    // failure is then logged for debugging only, since the move may still succeed.
    const bool again = MANAGER_IS_USER(u->manager) && ERRNO_IS_PRIVILEGE(r);
    log_unit_full_errno(u, again ? LOG_DEBUG : LOG_INFO, r,
                        "Couldn't move process %i to%s requested cgroup '%s': %m", pid->pid,
                        again ? " directly" : "", target);
    if (!again)
        return r;
    const int via_bus = attach_via_bus(u, target, pid->pid);
    if (via_bus >= 0)
        return 1;
    log_unit_info_errno(
        u, via_bus, "Couldn't move process %i to requested cgroup '%s' (directly or via the system bus): %m",
        pid->pid, target);
    // The caller gets the error of the direct attempt, not that of the bus call.
    return r;
}

// With controllers in hierarchies of their own, the process goes along in each of them.
static void attach_to_controllers(Unit *u, const char *target, const PidRef *pid, CGroupMask delegated) {
    for (int i = 0; i < _CGROUP_CONTROLLER_MAX; i++) {
        const CGroupController controller = static_cast<CGroupController>(i);
        const CGroupMask bit = controller_mask(controller);
        const char *name = cgroup_controller_to_string(controller);
        if (!(u->manager->cgroup_supported & bit))
            continue;
        // The exact target, suffix included, is tried only for controllers that are both delegated
        // and realized. Otherwise, or if that fails, the process goes to the group that is
        // realized for this controller, which can be one further up.
        if (delegated & u->cgroup_realized_mask & bit) {
            const int r = cg_attach(name, target, pid->pid);
            if (r >= 0)
                continue;
            log_unit_debug_errno(
                u, r,
                "Failed to attach PID %i to requested cgroup %s in controller %s, falling back to "
                "unit's cgroup: %m",
                pid->pid, target, name);
        }
        const char *realized = unit_get_realized_cgroup_path(u, bit);
        if (!realized)
            continue;
        const int r = cg_attach(name, realized, pid->pid);
        if (r < 0)
            log_unit_debug_errno(
                u, r, "Failed to attach PID %i to realized cgroup %s in controller %s, ignoring: %m",
                pid->pid, empty_to_root(realized), name);
    }
}

// Returns how many processes were moved, or the first error in moving one, which doesn't keep the
// rest from being tried. Moved, gone, moved gives 2; moved, -EPERM, moved gives -EPERM although
// two are in the group now.
int unit_attach_pids_to_cgroup(Unit *u, Set *pids, const char *suffix_path) {
    check(u);
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return -EINVAL;
    if (set_isempty(pids))
        return 0;
    // A program that can't be loaded is reported to the caller here, whereas update_cgroup() takes
    // no result from cgroup_context_apply(). Realizing must come before cgroup_path is read below,
    // as it may be what picks the path and makes the directory.
    TRY(bpf_firewall_load_custom(u));
    TRY(unit_realize_cgroup(u));

    OwnedString joined;
    const char *target = empty_to_root(u->cgroup_path);
    if (!is_empty(suffix_path)) {
        // Suffixes start with a slash: /a.service and /control give /a.service/control.
        check(*suffix_path == '/');
        joined = TRY_NEW(path_join(target, suffix_path));
        target = joined.get();
    }
    const CGroupMask delegated = unit_get_delegate_mask(u);
    int result = 0;
    for (const PidRef *pid : values<PidRef>(pids)) {
        const int r = attach_process(u, target, pid);
        if (r < 0 && result >= 0)
            result = r;
        if (r <= 0)
            continue;
        if (result >= 0)
            result++;
        // In the unified hierarchy the one move above holds for all controllers.
        if (TRY(cg_all_unified()) == 0)
            attach_to_controllers(u, target, pid, delegated);
    }
    return result;
}

// ---- Finding and watching them ----

int unit_search_main_pid(Unit *u, PidRef *ret) {
    check(u);
    check(ret);
    if (!u->cgroup_path)
        return -ENXIO;
    FILE *f = nullptr;
    TRY(cg_enumerate_processes(MANAGER_HIERARCHY, u->cgroup_path, &f));
    OnExit close([&] { fclose(f); });
    PidRef main;
    OnExit done([&] { pidref_done(&main); });
    // The answer counts only if exactly one candidate is found: a child of this manager for which
    // closes_session() is false. None and several both end in -ENODATA.
    for (;;) {
        PidRef pid;
        OnExit next([&] { pidref_done(&pid); });
        if (TRY(cg_read_pidref(f, &pid)) == 0)
            break;
        // The kernel may list a PID twice, so a repeat of the candidate must not pass for a second
        // one.
        if (pid.pid == main.pid || pidref_is_my_child(&pid) <= 0 || closes_session(pid.pid))
            continue;
        if (pidref_is_set(&main)) // which of them is it?
            return -ENODATA;
        // What the reference holds moves to main. Emptying pid keeps its exit handler from
        // releasing it; main is emptied below for the same reason once the caller has it.
        main = pid;
        pid = {};
    }
    if (!pidref_is_set(&main))
        return -ENODATA;
    *ret = main;
    main = {};
    return 0;
}

// Goes on after a failure and returns the first one.
static int watch_pids_in_path(Unit *u, const char *path) {
    int result = 0;
    // Hands r through, so that a call can be noted and tested in one expression.
    const auto note = [&](int r) {
        if (r < 0 && result >= 0)
            result = r;
        return r;
    };
    FILE *f = nullptr;
    if (note(cg_enumerate_processes(MANAGER_HIERARCHY, path, &f)) >= 0) {
        OnExit close([&] { fclose(f); });
        for (;;) {
            PidRef pid;
            OnExit done([&] { pidref_done(&pid); });
            const int r = note(cg_read_pidref(f, &pid));
            // With -EIO the error is noted but reading goes on with the next entry; any other
            // error ends the list.
            if (r == 0 || (r < 0 && r != -EIO)) // -EIO: a process of another PID namespace
                break;
            if (r > 0)
                note(unit_watch_pidref(u, &pid, false));
        }
    }
    // Subgroups are visited even if the process list failed. That list is closed by now, so each
    // level of the recursion holds just one descriptor, that of its directory.
    DIR *d = nullptr;
    if (note(cg_enumerate_subgroups(MANAGER_HIERARCHY, path, &d)) >= 0) {
        OnExit close([&] { closedir(d); });
        for (OwnedString name; note(cg_read_subgroup(d, Out(name))) > 0;) {
            const OwnedString below = TRY_NEW(path_join(empty_to_root(path), name.get()));
            note(watch_pids_in_path(u, below.get()));
        }
    }
    return result;
}

int unit_watch_all_pids(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return -ENOENT;
    if (TRY(cg_unified_controller(MANAGER_HIERARCHY)) > 0) // the kernel tells when the group is empty
        return 0;
    return watch_pids_in_path(u, u->cgroup_path);
}

// ---- Groups that ran empty ----

int unit_synthesize_cgroup_empty_event(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return -ENOENT;
    // Without the kernel's notice, an empty set of watched PIDs is the hint that the group may be
    // empty. The queueing function still looks into the group itself.
    if (TRY(cg_unified_controller(MANAGER_HIERARCHY)) == 0 && set_isempty(u->pids))
        unit_add_to_cgroup_empty_queue(u);
    return 0;
}

void unit_add_to_cgroup_empty_queue(Unit *u) {
    check(u);
    Manager *m = u->manager;
    if (u->cgroup_empty_queue.waits() || !u->cgroup_path)
        return;
    int r = cg_is_empty_recursive(MANAGER_HIERARCHY, u->cgroup_path);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to determine whether cgroup %s is empty: %m",
                             empty_to_root(u->cgroup_path));
    // Only a definite yes queues the unit: 0 means that processes are left, and below 0 it is
    // unknown.
    if (r <= 0)
        return;
    m->cgroup_empty_queue.add(u);
    // A one-shot source turns itself off when it fires, so it is armed again with each addition.
    r = cv_event_source_set_enabled(m->cgroup_empty_event_source, CV_EVENT_ONESHOT);
    if (r < 0)
        log_debug_errno(r, "Failed to enable cgroup empty event source: %m");
}

void unit_remove_from_cgroup_empty_queue(Unit *u) {
    check(u);
    u->manager->cgroup_empty_queue.remove(u);
}

// One unit each time, so that what it sets off can run before the next one.
int on_cgroup_empty_event(cv_event_source *s, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    check(m);
    Unit *u = m->cgroup_empty_queue.take();
    if (!u)
        return 0;
    // Armed again before the work below, whose early return would otherwise leave the other units
    // waiting.
    if (m->cgroup_empty_queue) {
        const int r = cv_event_source_set_enabled(s, CV_EVENT_ONESHOT);
        if (r < 0)
            log_debug_errno(r, "Failed to reenable cgroup empty event source, ignoring: %m");
    }
    (void) unit_check_oom(u);
    (void) unit_check_zelmd_kill(u);
    // The two checks above come before the notice below, so that a kill is known when the unit's
    // type reacts to the empty group.
    unit_add_to_gc_queue(u);
    // Unlike when queueing, an error doesn't stop anything here; only a definite 0 does.
    if (u->cgroup_path && cg_is_empty_recursive(MANAGER_HIERARCHY, u->cgroup_path) == 0)
        return 0; // others came meanwhile
    // A unit that is no longer active has nothing to decide, so its group goes at once. An active
    // one is told and may change its state.
    if (UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)))
        unit_prune_cgroup(u);
    else if (UNIT_VTABLE(u)->notify_cgroup_empty)
        UNIT_VTABLE(u)->notify_cgroup_empty(u);
    return 0;
}

// Returns 1 if the path belongs to a unit, even if that unit wasn't queued, and 0 if it belongs to
// none.
int manager_notify_cgroup_empty(Manager *m, const char *path) {
    check(m);
    check(path);
    log_debug("Got cgroup empty notification for: %s", path);
    Unit *u = manager_get_unit_by_cgroup(m, path);
    if (!u)
        return 0;
    unit_add_to_cgroup_empty_queue(u);
    return 1;
}

// ---- The end of a group ----

static void drop_watch(Unit *u, int *watch, Hashmap *units_by_watch, const char *kind) {
    // -1 means no watch, so a second call does nothing. The map entry goes even if inotify
    // refuses, as the kernel drops a watch by itself when its file is deleted.
    if (*watch < 0)
        return;
    if (inotify_rm_watch(u->manager->cgroup_inotify_fd, *watch) < 0)
        log_unit_debug_errno(u, errno, "Failed to remove cgroup %s inotify watch %i for %s, ignoring: %m",
                             kind, *watch, u->id);
    (void) hashmap_remove<Unit>(units_by_watch, number_pointer(*watch));
    *watch = -1;
}

// Forgets the group but leaves the directory alone; removing that is up to remove_group().
void unit_release_cgroup(Unit *u) {
    check(u);
    if (u->cgroup_path) {
        (void) hashmap_remove<Unit>(u->manager->cgroup_unit, u->cgroup_path);
        // Freed only after the map was searched with it.
        free(u->cgroup_path);
        u->cgroup_path = nullptr;
    }
    drop_watch(u, &u->cgroup_control_inotify_wd, u->manager->cgroup_control_inotify_wd_unit, "control");
    drop_watch(u, &u->cgroup_memory_inotify_wd, u->manager->cgroup_memory_inotify_wd_unit, "memory");
}

// Tells whether the unit is without a path afterwards. An error counts as not empty, so that a
// group which may hold processes isn't forgotten.
bool unit_maybe_release_cgroup(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return true;
    const int r = cg_is_empty_recursive(MANAGER_HIERARCHY, u->cgroup_path);
    if (r < 0)
        log_unit_debug_errno(u, r, "Error checking if the cgroup is recursively empty, ignoring: %m");
    if (r <= 0)
        return false;
    unit_release_cgroup(u);
    return true;
}

// Also where no descriptor is left to look into it: the next start would count on a group that isn't there.
static bool group_is_gone(const Unit *u) {
    // Only ENOENT proves absence; a path that can't be built or any other error gives false.
    OwnedString directory;
    return cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(directory)) >= 0 &&
           access(directory.get(), F_OK) < 0 && errno == ENOENT;
}

// Who owns a group may make any number below it, and nest them without end. So a helper does it. Also one
// that comes late does no harm: it stays in the group that was meant, and the unit's next run has a new one.
namespace {
// The path lies inside the struct, as the helper is given it by address and size. The inode number
// tells whether the path still leads to the same group.
struct GroupToClear {
    ino_t number;
    // Takes 4087 characters and the final NUL; clear_group() does nothing for a longer path.
    char path[4088];
};
} // namespace

// Removes those without others, as far as the first that has some: whether there is one.
static bool remove_leaves(char (&ret_next)[NAME_MAX + 1], bool &removed_any) {
    // Works on the current directory. rmdir() fails for a group with processes or subgroups, and
    // its name is handed back to be entered; strcpy() returns its non-null target, which makes
    // that result true. ENOENT counts as removed, since somebody else did it.
    const OwnedDirectory here(opendir("."));
    for (const dirent *entry; here && (entry = readdir_no_dot(here.get()));)
        if (entry->d_type != DT_DIR)
            continue;
        else if (rmdir(entry->d_name) >= 0 || errno == ENOENT)
            removed_any = true;
        else
            return strcpy(ret_next, entry->d_name);
    return false;
}

// Goes depth first without recursion: the current directory is the position, so deep nesting costs
// neither stack nor longer paths. With a/b below the group, a is busy, so it is entered, b is
// removed, and after climbing back a can go too. The group itself stays for remove_group().
static void remove_inner_groups(const void *data) {
    const auto *group = static_cast<const GroupToClear *>(data);
    struct stat here;
    // A new group may have the same path by now. Entering first and then checking "." makes sure
    // that the directory checked is the one worked in.
    if (chdir(group->path) < 0 || stat(".", &here) < 0 || here.st_ino != group->number)
        return;
    char next[NAME_MAX + 1];
    bool removed_any = false;
    for (int depth = 0; depth >= 0;)
        if (remove_leaves(next, removed_any)) {
            // Starts afresh for the group about to be entered. If nothing can be removed in there,
            // processes keep it busy, and climbing back would meet the same obstacle again without
            // end.
            removed_any = false;
            depth++;
            if (chdir(next) < 0)
                return;
        } else if (--depth >= 0 && (!removed_any || chdir("..") < 0)) // somebody is in there again
            return;
}

static void clear_group(const Unit *u) {
    GroupToClear group;
    OwnedString directory;
    struct stat status;
    if (cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(directory)) < 0 ||
        strlen(directory.get()) >= sizeof group.path || stat(directory.get(), &status) < 0)
        return;
    // Taken now, so that the helper can recognize a later group in the same place.
    group.number = status.st_ino;
    strcpy(group.path, directory.get());
    run_in_background(remove_inner_groups, &group, sizeof group);
}

// Needed ahead, as this function and the timer's callback refer to each other.
static void look_again(Unit *u);

static int on_removal_time(cv_event_source *, usec_t, void *unit) {
    Unit *u = static_cast<Unit *>(unit);
    // This is the retry. If the group went, or processes are in it again, remove_group() has
    // dropped cgroup_removal and the timer isn't set again.
    unit_prune_cgroup(u);
    if (!u->cgroup_removal)
        return 0;
    // The waits are 2, 4, 8, 16, 32, 64 and 128 ms and go on doubling. From 128 ms on, each round
    // also starts another helper.
    u->cgroup_removal_delay *= 2;
    if (u->cgroup_removal_delay > 100 * USEC_PER_MSEC) // somebody may have killed the helper
        clear_group(u);
    look_again(u);
    return 0;
}

static void look_again(Unit *u) {
    (void) event_reset_time_relative(u->manager->event, &u->cgroup_removal, CLOCK_MONOTONIC,
                                     u->cgroup_removal_delay, 0, on_removal_time, u,
                                     static_cast<int64_t>(EventOrder::EmptyGroups), "cgroup-removal", true);
}

static int remove_group(Unit *u) {
    // Trimming takes the inner groups along, so this way needs neither helper nor timer.
    if (cg_all_unified() <= 0)
        return cg_trim_everywhere(u->manager->cgroup_supported, u->cgroup_path, true);
    const int r = cg_rmdir(MANAGER_HIERARCHY, u->cgroup_path);
    // -EBUSY can come from processes or from inner groups. Only if the whole tree has no process
    // are inner groups the cause, and only then does it help to clear them and wait.
    const bool has_inner = r == -EBUSY && cg_is_empty_recursive(MANAGER_HIERARCHY, u->cgroup_path) > 0;
    if (has_inner && !u->cgroup_removal) {
        u->cgroup_removal_delay = 2 * USEC_PER_MSEC;
        look_again(u);
        if (u->cgroup_removal) // else the next run uses this group
            clear_group(u);
    } else if (!has_inner && u->cgroup_removal) {
        // The wait is over, whether the group went or processes came. The unit's collection and
        // its job are looked at again now that no removal is pending.
        u->cgroup_removal = cv_event_source_disable_unref(u->cgroup_removal);
        unit_add_to_gc_queue(u);
        if (u->job)
            job_add_to_run_queue(u->job);
    }
    return r;
}

// Can run several times for one group, as the timer comes back here. The counters are read first
// because they vanish with the directory.
void unit_prune_cgroup(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return;
    // The last values are remembered.
    (void) unit_get_cpu_usage(u, nullptr);
    (void) unit_get_memory_accounting(u, CGROUP_MEMORY_PEAK, nullptr);
    (void) unit_get_memory_accounting(u, CGROUP_MEMORY_SWAP_PEAK, nullptr);
    (void) unit_get_io_accounting(u, CGROUP_IO_READ_BYTES, false, nullptr);

    // All other groups lie below this one, so it stays.
    if (unit_has_name(u, SPECIAL_ROOT_SLICE))
        return;
    const int r = remove_group(u);
    // Nothing may be reset while the timer runs, as the next try needs the path.
    if (u->cgroup_removal)
        return;
    if (r < 0) // often another process is still in there, or nothing may be made or removed
        log_unit_full_errno(u, IN_SET(r, -EBUSY, -EROFS) ? LOG_DEBUG : LOG_WARNING, r,
                            "Failed to destroy cgroup %s, ignoring: %m", empty_to_root(u->cgroup_path));
    // After a failure the state is dropped only if the directory is gone or the group is known to
    // be empty. Otherwise the unit keeps its path, and with it the hold on what still runs there.
    if (r < 0 && !group_is_gone(u) && !unit_maybe_release_cgroup(u))
        return;
    unit_release_cgroup(u);
    unit_forget_freezer(u);
    // If these stayed, enable_above() could take the removed group of a slice for realized and not
    // create it again.
    u->cgroup_realized = false;
    u->cgroup_realized_mask = u->cgroup_enabled_mask = {};
    // Processes that are left over keep what protects from them until here.
    unit_remove_bpf(u, CGROUP_MASK_BPF);
    (void) lsm_bpf_cleanup(u);
    // Works after the release, as it needs cgroup_id and not the path.
    unit_modify_nft_set(u, false);
}
