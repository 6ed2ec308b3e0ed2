// Keeps the mount units in step with the kernel's table of mounts, which is the truth about them.
#include "core/unit-types/mount.h"

#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/jobs/job-life.h"
#include "core/manager/event-order.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/device.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "shared/mounts/api-filesystems.h"
#include "shared/mounts/mount-table.h"

#include <initializer_list>
#include <stdlib.h>
#include <sys/epoll.h>

// ---- One entry of the table ----

// 1: something is new.
static int set_kernel_parameters(Mount *m, const char *what, const char *options, const char *fstype) {
    MountParameters *p = &m->parameters_proc_self_mountinfo;
    // All three are copied before any answer is looked at. Joined in one condition, the first
    // change would keep the later texts from being updated.
    const int a = TRY(free_and_strdup(&p->what, what)), b = TRY(free_and_strdup(&p->options, options)),
              c = TRY(free_and_strdup(&p->fstype, fstype));
    return a > 0 || b > 0 || c > 0;
}

static int setup_existing_unit(Unit *u, const char *what, const char *where, const char *options,
                               const char *fstype, MountProcFlags *ret) {
    Mount *m = as<Mount>(u);
    // A unit may be known by name before anything has told its path.
    if (!m->where)
        m->where = TRY_NEW(strdup(where));
    // Mounts may be stacked: the entries of one mount point add up.
    MountProcFlags flags = m->proc_flags | MOUNT_PROC_IS_MOUNTED;
    if (TRY(set_kernel_parameters(m, what, options, fstype)) > 0)
        flags |= MOUNT_PROC_JUST_CHANGED;
    // This has to be asked before the next statement sets from_proc_self_mountinfo. A unit in
    // MOUNT_MOUNTING counts as newly mounted even if it was listed before, so that its own
    // command's success is noticed.
    if (!m->from_proc_self_mountinfo || m->state == MOUNT_MOUNTING)
        flags |= MOUNT_PROC_JUST_MOUNTED;
    m->from_proc_self_mountinfo = true;
    if (TRY(trust_kernel(u, &m->where, where)) > 0)
        flags |= MOUNT_PROC_JUST_CHANGED;
    // The flags include those from earlier entries of the same mount point. An unchanged mount
    // skips the work of building its dependencies anew.
    if (flags & MOUNT_PROC_JUST_CHANGED)
        TRY(mount_add_non_exec_dependencies(m));
    *ret = flags;
    return 0;
}

static int setup_new_unit(Manager *manager, const char *name, const char *what, const char *where,
                          const char *options, const char *fstype, Unit **ret, MountProcFlags *ret_flags) {
    // Owns the unit until it is complete, so each early return below discards the half-made one.
    OwnedUnit u;
    TRY(unit_new_for_name(manager, sizeof(Mount), name, Out(u)));
    Mount *m = as<Mount>(u.get());
    TRY(free_and_strdup(&u->source_path, "/proc/self/mountinfo"));
    m->where = TRY_NEW(strdup(where));
    TRY(set_kernel_parameters(m, what, options, fstype));
    m->from_proc_self_mountinfo = true;
    TRY(mount_add_non_exec_dependencies(m));
    // The mount may have a unit file too. It is read when the queue is dispatched, which
    // mount_process_proc_self_mountinfo does before it changes states.
    unit_add_to_load_queue(u.get());
    *ret_flags = MOUNT_PROC_IS_MOUNTED | MOUNT_PROC_JUST_MOUNTED | MOUNT_PROC_JUST_CHANGED;
    *ret = u.release();
    return 0;
}

static void setup_unit(Manager *manager, const char *what, const char *where, const char *options,
                       const char *fstype, bool set_flags) {
    // An autofs entry only marks where an automount waits, and a target without a slash is no
    // path.
    if (mount_point_is_api(where) || mount_point_ignore(where) || streq(fstype, "autofs") ||
        !strchr(where, '/'))
        return;
    OwnedString name;
    // For example, /mnt/data becomes mnt-data.mount. The name is the only link between an entry
    // and its unit.
    int r = unit_name_from_path(where, ".mount", Out(name));
    if (r < 0)
        return static_cast<void>(log_struct_errno(
            LOG_WARNING, r, "MESSAGE_ID=1b3bb94037f04bbf81028e135a12d293", "MOUNT_POINT=%s", where,
            LOG_MESSAGE(
                "Failed to generate valid unit name from mount point path '%s', ignoring mount point: %m",
                where)));
    Unit *u = manager_get_unit(manager, name.get());
    // Filled in only on success, so the error check must stay ahead of the first use.
    MountProcFlags flags;
    r = u ? setup_existing_unit(u, what, where, options, fstype, &flags)
          : setup_new_unit(manager, name.get(), what, where, options, fstype, &u, &flags);
    if (r < 0)
        return static_cast<void>(log_warning_errno(r, "Failed to set up mount unit for '%s': %m", where));
    // Without this condition each change to one mount would announce all the others as well.
    if (flags & (MOUNT_PROC_JUST_MOUNTED | MOUNT_PROC_JUST_CHANGED))
        unit_add_to_dbus_queue(u);
    // At the first enumeration the flags are not kept. States are still to be restored then, and
    // mount_catchup compares them with the table afterwards.
    if (set_flags)
        as<Mount>(u)->proc_flags = flags;
}

// Reads the whole table, sets up a unit for each suitable entry and collects the sources. An entry
// that can't become a unit is logged and passed over; running out of memory for the sources is an
// error.
static int load_table(Manager *manager, bool set_flags, OwnedSet &ret_sources) {
    return for_each_mount(nullptr, LOG_ERR, [&](libmnt_fs *fs) {
        const char *what = mnt_fs_get_source(fs), *where = mnt_fs_get_target(fs);
        if (!what || !where)
            return 0;
        const int is_new = _set_put_strndup_full(InOut(ret_sources), &path_hash_ops_free, what, SIZE_MAX);
        if (is_new < 0)
            return log_oom();
        if (is_new > 0) // a disk may be mounted a thousand times
            device_found_node(manager, what, DEVICE_FOUND_MOUNT, DEVICE_FOUND_MOUNT);
        setup_unit(manager, what, where, or_empty(mnt_fs_get_options(fs)), or_empty(mnt_fs_get_fstype(fs)),
                   set_flags);
        return 0;
    });
}

// ---- Changes ----

// 1: something relevant happened.
static int drain_monitor(Manager *manager) {
    // libmount answers 0 for a change and 1 when there are no more. Two waiting changes give 0, 0,
    // 1, so the third round returns true; with none the first round returns false. Everything has
    // to be taken out, or the descriptor stays readable.
    for (bool changed = false;; changed = true) {
        const int r = mnt_monitor_next_change(manager->mount_monitor, nullptr, nullptr);
        if (r < 0)
            return log_error_errno(r, "Failed to drain libmount events: %m");
        if (r > 0)
            return changed;
    }
}

static auto mounts_of(Manager *manager) {
    return each_in_list<&Unit::units_by_type>(manager->units_by_type[UNIT_MOUNT]);
}

// One device may be mounted at several places, some of them hidden below others.
static void keep_sources(Manager *manager, OwnedSet &sources) {
    // The old set is freed here, so it must have been compared with the new one before. The
    // caller's set is empty afterwards.
    set_free(manager->mount_sources);
    manager->mount_sources = sources.release();
}

// Called for each unit that the table doesn't list, also for those that were never mounted. With
// the kernel's parameters gone, mount_parameters falls back to those of the file.
static void is_unmounted(Mount *m) {
    MountParameters *p = &m->parameters_proc_self_mountinfo;
    m->from_proc_self_mountinfo = false;
    for (char **text : {&p->what, &p->options, &p->fstype}) {
        free(*text);
        *text = nullptr;
    }
    // The unmounting states are not touched: their command is still running, and its exit finds
    // the cleared flag and leads to mount_enter_dead.
    if (m->state == MOUNT_MOUNTED) // somebody else did it
        mount_enter_dead(m, MOUNT_SUCCESS);
    else if (m->state == MOUNT_MOUNTING_DONE) // on with waiting
        mount_set_state(m, MOUNT_MOUNTING);
}

static void enter_mounted_by_others(Mount *m) {
    (void) unit_acquire_invocation_id(&m->meta);
    // Has to come first, or a failure of the last run would cling to the new mount.
    mount_cycle_clear(m);
    mount_enter_mounted(m, MOUNT_SUCCESS);
}

static void is_new_or_changed(Mount *m) {
    // A dead unit becomes mounted without a command of its own. One in MOUNT_MOUNTING moves to
    // MOUNT_MOUNTING_DONE and becomes mounted when its command exits.
    if (IN_SET(m->state, MOUNT_DEAD, MOUNT_FAILED))
        enter_mounted_by_others(m);
    else // also where the state stays, so that waiting jobs hear of it
        mount_set_state(m, m->state == MOUNT_MOUNTING ? MOUNT_MOUNTING_DONE : m->state);
}

// Reads the table and brings each mount unit into the state that follows from it. It runs on
// kernel events, at a command's exit, before some stops and when the rate limit ends. It returns 0
// even when reading fails: the units then stay as they were.
int mount_process_proc_self_mountinfo(Manager *manager) {
    check(manager);
    // Without a monitor, or when it fails, there may always be news.
    if (manager->mount_monitor && drain_monitor(manager) == 0)
        return 0;
    OwnedSet sources;
    if (load_table(manager, true, sources) < 0) {
        // The flags may be half filled. Acting on them would declare every mount not reached yet
        // unmounted, and keeping them would falsify the next reading.
        for (Unit *u : mounts_of(manager))
            as<Mount>(u)->proc_flags = {};
        return 0;
    }
    (void) manager_dispatch_load_queue(manager);

    for (Unit *u : mounts_of(manager)) {
        Mount *m = as<Mount>(u);
        m->invalidated_state = false;
        // The root mount counts as mounted even if the table doesn't show it.
        const bool mounted = u->perpetual || m->proc_flags & MOUNT_PROC_IS_MOUNTED;
        if (!mounted)
            is_unmounted(m);
        else if (m->proc_flags & (MOUNT_PROC_JUST_MOUNTED | MOUNT_PROC_JUST_CHANGED))
            is_new_or_changed(m);
        // Flags add up within one reading, so each reading must begin with none.
        m->proc_flags = {};
    }
    // Sources in the old set but not in the new one are no longer mounted anywhere. If /dev/sda1
    // and /dev/sdb1 were known and just /dev/sda1 is left, /dev/sdb1 loses its mark as found by a
    // mount. The names belong to the old set, which is freed only after the loop.
    for (const char *what : values<char>(manager->mount_sources))
        if (!set_contains(sources.get(), what))
            device_found_node(manager, what, DEVICE_NOT_FOUND, DEVICE_FOUND_MOUNT);
    keep_sources(manager, sources);
    return 0;
}

int mount_invalidate_state_by_path(Manager *manager, const char *path) {
    check(manager && path);
    OwnedString name;
    const int r = unit_name_from_path(path, ".mount", Out(name));
    if (r < 0)
        return log_debug_errno(r, "Failed to generate unit name from path \"%s\", ignoring: %m", path);
    Unit *u = manager_get_unit(manager, name.get());
    if (!u)
        return -ENOENT;
    // Nothing is read here. The mark makes the next mount_stop read the table first, and any
    // reading clears it.
    as<Mount>(u)->invalidated_state = true;
    return 0;
}

// What changed while the manager was reloading.
void mount_catchup(Unit *u) {
    Mount *m = as<Mount>(u);
    // Runs on the states that mount_coldplug restored. The enumeration recorded what is mounted
    // but changed no state, so mounts that came or went in between are dealt with here. A unit
    // that is being unmounted is left to its command's exit.
    if (m->from_proc_self_mountinfo) {
        if (IN_SET(m->state, MOUNT_DEAD, MOUNT_FAILED))
            enter_mounted_by_others(m);
        else if (m->state == MOUNT_MOUNTING)
            mount_set_state(m, MOUNT_MOUNTING_DONE);
    } else if (m->state == MOUNT_MOUNTING_DONE)
        mount_set_state(m, MOUNT_MOUNTING);
    else if (m->state == MOUNT_MOUNTED && u->manager->mount_sources) // or nobody could read the table
        mount_enter_dead(m, MOUNT_SUCCESS);
}

// ---- The monitor ----

static int dispatch_io(cv_event_source *, int, uint32_t revents, void *manager) {
    check(revents & EPOLLIN);
    return mount_process_proc_self_mountinfo(static_cast<Manager *>(manager));
}

bool mount_subsystem_ratelimited(Manager *manager) {
    // Without an event source there is no limit, and an error from the query counts as none too.
    return manager->mount_event_source && cv_event_source_is_ratelimited(manager->mount_event_source) > 0;
}

// Jobs of mounts waited until the table could be trusted again. They run at once: where reading it takes all
// of the share, the next change would let them wait anew, and so for ever.
static int on_ratelimit_expire(cv_event_source *, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    (void) mount_process_proc_self_mountinfo(m);
    // Only now is the table up to date, so the waiting jobs judge by true states. They are all
    // queued before the queue is run.
    for (Job *j : values<Job>(m->jobs))
        if (j->unit->type == UNIT_MOUNT)
            job_add_to_run_queue(j);
    return manager_dispatch_run_queue(nullptr, m);
}

// Users mount as much as they like, and each change means to read all of it. The administrator may count the
// readings of a second instead.
static int limit_readings(cv_event_source *source) {
    const char *text = secure_getenv("CORVANE_DEFAULT_MOUNT_RATE_LIMIT_BURST");
    unsigned burst;
    // With a value of 20, up to 20 changes are handled in a second and the rest wait for the next
    // one.
    if (text && safe_atou(text, &burst) >= 0)
        return cv_event_source_set_ratelimit(source, USEC_PER_SEC, burst);
    if (text)
        log_debug("Invalid value in $CORVANE_DEFAULT_MOUNT_RATE_LIMIT_BURST, ignoring: %s", text);
    // At most 50 ms of each second, or 5 %, go into reading. A table that takes 10 ms can thus be
    // read about five times a second, a large one less often.
    return cv_event_source_set_time_share(source, USEC_PER_SEC, 50 * USEC_PER_MSEC);
}

static int start_monitor(Manager *m) {
    // Kept in the manager from the start, so that mount_shutdown can clear up whichever step below
    // fails.
    m->mount_monitor = mnt_new_monitor();
    if (!m->mount_monitor)
        return log_oom();
    int r = mnt_monitor_enable_kernel(m->mount_monitor, 1);
    if (r < 0)
        return log_error_errno(r, "Failed to enable watching of kernel mount events: %m");
    // Userspace events tell of options that libmount stores by itself and the kernel doesn't know.
    r = mnt_monitor_enable_userspace(m->mount_monitor, 1, nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to enable watching of userspace mount events: %m");
    int fd = mnt_monitor_get_fd(m->mount_monitor); // the monitor's own
    // Others may have used up what the second kind takes.
    if (fd < 0 && mnt_monitor_enable_userspace(m->mount_monitor, 0, nullptr) >= 0)
        fd = mnt_monitor_get_fd(m->mount_monitor);
    if (fd < 0)
        return log_error_errno(fd, "Failed to acquire watch file descriptor: %m");
    r = add_event_source(EventOrder::MountsAndSwaps, "mount-monitor-dispatch", &m->mount_event_source,
                         cv_event_add_io, m->event, fd, EPOLLIN, dispatch_io, m);
    if (r < 0)
        return log_error_errno(r, "Failed to watch mount file descriptor: %m");
    r = limit_readings(m->mount_event_source);
    // Without this callback nothing would wake the jobs that waited while the limit held.
    if (r >= 0)
        r = cv_event_source_set_ratelimit_expire_callback(m->mount_event_source, on_ratelimit_expire);
    if (r < 0)
        return log_error_errno(r, "Failed to enable rate limit for mount events: %m");
    return 0;
}

void mount_enumerate(Manager *manager) {
    check(manager);
    mnt_init_debug(0);
    // Without a monitor no event arrives, but each call to mount_process_proc_self_mountinfo then
    // reads the table without asking for changes.
    if (!manager->mount_monitor && start_monitor(manager) < 0)
        mount_shutdown(manager); // the table is there all the same
    OwnedSet sources;
    // After a failed reading the set is dropped, which mount_catchup takes as a sign not to
    // declare mounts gone.
    if (load_table(manager, false, sources) < 0)
        sources.reset();
    keep_sources(manager, sources);
}

void mount_shutdown(Manager *manager) {
    check(manager);
    // The source watches a descriptor that belongs to the monitor, so it has to go first. The
    // pointers are cleared because mount_enumerate may start a monitor again.
    manager->mount_event_source = cv_event_source_disable_unref(manager->mount_event_source);
    mnt_unref_monitor(manager->mount_monitor);
    manager->mount_monitor = nullptr;
    manager->mount_sources = set_free(manager->mount_sources);
}

void mount_enumerate_perpetual(Manager *manager) {
    check(manager);
    Unit *u = manager_get_unit(manager, "-.mount");
    if (!u) {
        const int r = unit_new_for_name(manager, sizeof(Mount), "-.mount", &u);
        if (r < 0)
            return static_cast<void>(log_error_errno(r, "Failed to allocate the special -.mount unit: %m"));
    }
    u->perpetual = true;
    // mount_coldplug turns this into the real state, so the root is mounted without a command
    // having run.
    as<Mount>(u)->deserialized_state = MOUNT_MOUNTED;
    unit_add_to_load_queue(u);
    unit_add_to_dbus_queue(u);
}
