/*
 * Follows what the kernel reports about units' control groups and passes it on to the units.
 * Watches on cgroup.events and memory.events are kept in two maps of the manager, from watch
 * number to unit, and on_cgroup_inotify_event uses these to find the unit. Changes in population
 * or freezing are handled at once, while possible memory kills go into a queue that a deferred
 * event source works off one unit at a time. Kills are recognised by counters: each unit remembers
 * the last count seen, and a higher one leads to a log entry and a notification.
 */
#include "core/control-groups/cgroup-events.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/log/log-records.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/manager/event-order.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <sys/inotify.h>

// ---- Watches ----

struct WatchTexts {
    // The file name is relative to the unit's group. Both messages are format strings that take
    // the group's path for %s and errno for %m.
    const char *file, *add_failed, *put_failed;
};

// Opens the inotify descriptor on first need. While that fails the answer is false, add_watch
// returns 0 without a watch, and a later call tries again.
static bool can_watch(Manager *m) {
    if (m->cgroup_inotify_fd >= 0)
        return true;
    if (manager_watch_groups(m) < 0)
        return false;
    // The calls in this loop come back to can_watch, which now returns at its first test because
    // the descriptor is open. The unit that led here may be among these units; inotify then
    // returns the same number for the same file, so its own add_watch can simply go on.
    for (Unit *u : values<Unit>(m->cgroup_unit)) { // those that had to go without
        (void) unit_watch_cgroup(u);
        (void) unit_watch_cgroup_memory(u);
        // Changes made before the watch existed cause no event, so the present state is read once.
        unit_cgroup_catchup(u);
    }
    return true;
}

// A return of 0 does not promise a watch: the descriptor may be unavailable or the group gone. In
// those cases *watch stays negative, which is how the two callers see that they may try again.
static int add_watch(Unit *u, Hashmap **units_by_watch, int *watch, const WatchTexts &texts) {
    OwnedString path;
    if (hashmap_ensure_allocated(units_by_watch, &trivial_hash_ops) < 0 ||
        cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, texts.file, Out(path)) < 0)
        return log_oom();
    if (!can_watch(u->manager))
        return 0;
    const int added = inotify_add_watch(u->manager->cgroup_inotify_fd, path.get(), IN_MODIFY);
    if (added < 0) {
        if (errno == ENOENT) // removed meanwhile
            return 0;
        return log_unit_error_errno(u, errno, texts.add_failed, empty_to_root(u->cgroup_path));
    }
    // The number is stored in the unit only after the map has it. A watch missing from the map
    // would deliver events that lead to no unit, so it is removed again on failure.
    const int r = hashmap_put(*units_by_watch, number_pointer(added), u);
    if (r < 0) {
        (void) inotify_rm_watch(u->manager->cgroup_inotify_fd, added); // the next realization tries again
        return log_unit_error_errno(u, r, texts.put_failed, empty_to_root(u->cgroup_path));
    }
    *watch = added;
    return 0;
}

// May be called repeatedly: a unit without a path or with a watch already in place is left alone.
int unit_watch_cgroup(Unit *u) {
    check(u);
    if (!u->cgroup_path || u->cgroup_control_inotify_wd >= 0)
        return 0;
    const int unified = cg_unified_controller(MANAGER_HIERARCHY);
    if (unified < 0)
        return log_error_errno(unified,
                               "Failed to determine whether the name=corvane hierarchy is unified: %m");
    // The kernel offers cgroup.events only on the unified hierarchy, and not in its root group.
    if (unified == 0 || unit_has_name(u, SPECIAL_ROOT_SLICE))
        return 0;
    return add_watch(u, &u->manager->cgroup_control_inotify_wd_unit, &u->cgroup_control_inotify_wd,
                     {"cgroup.events",
                      "Failed to add control inotify watch descriptor for control group %s: %m",
                      "Failed to add control inotify watch descriptor for control group %s to hash map: %m"});
}

int unit_watch_cgroup_memory(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    // Slices are left out, and without memory accounting there is no reason to expect a
    // memory.events file. A watch that is already there is kept.
    if (!u->cgroup_path || !c || !c->memory_accounting || u->type == UNIT_SLICE ||
        u->cgroup_memory_inotify_wd >= 0)
        return 0;
    const int unified = cg_all_unified();
    if (unified < 0)
        return log_error_errno(unified, "Failed to determine whether the memory controller is unified: %m");
    if (unified == 0)
        return 0;
    return add_watch(u, &u->manager->cgroup_memory_inotify_wd_unit, &u->cgroup_memory_inotify_wd,
                     {"memory.events",
                      "Failed to add memory inotify watch descriptor for control group %s: %m",
                      "Failed to add memory inotify watch descriptor for control group %s to hash map: %m"});
}

// Events got lost: any group may have changed.
static void check_all_groups(Manager *m) {
    for (Unit *u : values<Unit>(m->cgroup_control_inotify_wd_unit))
        unit_check_cgroup_events(u);
    for (Unit *u : values<Unit>(m->cgroup_memory_inotify_wd_unit))
        unit_add_to_cgroup_oom_queue(u);
}

// Reads until the descriptor has nothing more, so it must be non-blocking: EAGAIN is the normal
// way out of the loop. One read can return several events, which the inner loop walks through.
int on_cgroup_inotify_event(cv_event_source *, int fd, uint32_t, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    check(m);
    for (;;) {
        InotifyEventBuffer buffer;
        const ssize_t n = read(fd, &buffer, sizeof buffer);
        if (n < 0)
            return IN_SET(errno, EAGAIN, EINTR)
                       ? 0
                       : log_error_errno(errno, "Failed to read control group inotify events: %m");
        for (const inotify_event *event = nullptr;
             inotify_event_next(&buffer, static_cast<size_t>(n), &event, LOG_WARNING) > 0;) {
            // An overflow event carries the watch number -1. After all watched groups have been
            // checked, the next test therefore skips it.
            if (event->mask & IN_Q_OVERFLOW)
                check_all_groups(m);
            if (event->wd < 0 || event->mask & IN_IGNORED) // a watch that was just removed
                continue;
            // The event does not say which of the two files changed, so its number is looked up in
            // both maps.
            if (Unit *u = hashmap_get<Unit>(m->cgroup_control_inotify_wd_unit, number_pointer(event->wd)))
                unit_check_cgroup_events(u);
            if (Unit *u = hashmap_get<Unit>(m->cgroup_memory_inotify_wd_unit, number_pointer(event->wd)))
                unit_add_to_cgroup_oom_queue(u);
        }
    }
}

void unit_check_cgroup_events(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return;
    // The results come back in the order of the keys. In graceful mode a missing key leaves its
    // entry null, for example "frozen" on a kernel without the freezer, and that part is then
    // skipped.
    char *keys[] = {const_cast<char *>("populated"), const_cast<char *>("frozen"), nullptr}, *found[2] = {};
    if (cg_get_keyed_attribute_full(MANAGER_HIERARCHY, u->cgroup_path, "cgroup.events", keys, found,
                                    CG_KEY_MODE_GRACEFUL) < 0)
        return;
    const OwnedString populated(found[0]), frozen(found[1]);
    // A group can fill again before the queue of empty units is worked off. Reading "1" takes the
    // unit out of it, so that it is not treated as empty.
    if (populated) {
        if (streq(populated.get(), "1"))
            unit_remove_from_cgroup_empty_queue(u);
        else
            unit_add_to_cgroup_empty_queue(u);
    }
    // Until the kernel is done it reports the state from before.
    const bool is_frozen = frozen && !streq(frozen.get(), "0");
    // A transition is completed only if the unit was waiting for exactly this state, so repeated
    // events with the same content do nothing more.
    if (frozen && is_frozen && u->freezer_state == FREEZER_FREEZING)
        unit_frozen(u);
    if (frozen && !is_frozen && u->freezer_state == FREEZER_THAWING)
        unit_thawed(u);
}

void unit_cgroup_catchup(Unit *u) {
    check(u);
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return;
    unit_check_cgroup_events(u);
    unit_add_to_cgroup_oom_queue(u);
}

// ---- Out of memory ----

static int make_oom_source(Manager *m) {
    const int r = add_event_source(EventOrder::OutOfMemory, "cgroup-oom", &m->cgroup_oom_event_source,
                                   cv_event_add_defer, m->event, on_cgroup_oom_event, m);
    return r < 0 ? log_error_errno(r, "Failed to create cgroup oom event source: %m") : 0;
}

void unit_add_to_cgroup_oom_queue(Unit *u) {
    check(u);
    Manager *m = u->manager;
    // A unit that already waits is not added twice; several events before its turn lead to one
    // check, which reads the latest count anyway.
    if (u->cgroup_oom_queue.waits() || !u->cgroup_path)
        return;
    m->cgroup_oom_queue.add(u);
    if (!m->cgroup_oom_event_source && make_oom_source(m) < 0)
        return;
    // A one-shot source switches itself off after it has run, so it has to be armed again for each
    // new unit.
    const int r = cv_event_source_set_enabled(m->cgroup_oom_event_source, CV_EVENT_ONESHOT);
    if (r < 0)
        log_error_errno(r, "Failed to enable cgroup oom event source: %m");
}

int on_cgroup_oom_event(cv_event_source *s, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    check(m);
    // Takes one unit per run and arms the source again while others wait, which lets other events
    // of the loop run in between.
    Unit *u = m->cgroup_oom_queue.take();
    if (!u)
        return 0;
    if (m->cgroup_oom_queue) {
        const int r = cv_event_source_set_enabled(s, CV_EVENT_ONESHOT);
        if (r < 0)
            log_debug_errno(r, "Failed to reenable cgroup oom event source, ignoring: %m");
    }
    (void) unit_check_oom(u);
    unit_add_to_gc_queue(u);
    return 0;
}

int unit_check_oom(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return 0;
    char *keys[] = {const_cast<char *>("oom_kill"), nullptr}, *found = nullptr;
    int r = cg_get_keyed_attribute_full("memory", u->cgroup_path, "memory.events", keys, &found, 0);
    // Takes ownership before any of the returns below, so the text is freed on each path.
    const OwnedString text(found);
    uint64_t count = 0;
    // A missing file or field counts as 0 kills rather than as an error.
    if (r < 0 && !IN_SET(r, -ENOENT, -ENXIO))
        return log_unit_debug_errno(u, r,
                                    "Failed to read oom_kill field of memory.events cgroup attribute: %m");
    if (r >= 0 && (r = safe_atollu(text.get(), &count)) < 0)
        return log_unit_debug_errno(u, r, "Failed to parse oom_kill field: %m");

    // The new count is stored even when it is lower. Going from 3 to 5 notifies once; if the group
    // is made anew and reads 0, the memory drops to 0, so that a following 1 counts as new.
    const bool more = count > u->oom_kill_last;
    u->oom_kill_last = count;
    if (!more)
        return 0;
    log_struct(LOG_NOTICE, "MESSAGE_ID=fe6faa94e7774663a0da52717891d8ef", LOG_UNIT_FIELDS(u),
               LOG_MESSAGE("%s: A process of this unit has been killed by the OOM killer.", u->id));
    unit_notify_cgroup_oom(u, false);
    return 1;
}

// A count that the memory daemon leaves on the group; 0 without one.
static int read_daemon_count(const Unit *u, const char *name, uint64_t *ret) {
    OwnedString text;
    const int r = cg_get_xattr_malloc(u->cgroup_path, name, Out(text));
    *ret = 0;
    // An absent attribute and an empty one both give 0 with success. For other errors *ret is 0 as
    // well, but the error is returned.
    if (r < 0 && !ERRNO_IS_XATTR_ABSENT(r))
        return r;
    return r < 0 || is_empty(text.get()) ? 0 : safe_atollu(text.get(), ret);
}

int unit_check_zelmd_kill(Unit *u) {
    check(u);
    if (!u->cgroup_path)
        return 0;
    const int unified = cg_all_unified();
    if (unified < 0)
        return log_unit_debug_errno(u, unified, "Couldn't determine whether we are in all unified mode: %m");
    if (unified == 0)
        return 0;

    uint64_t count, killed;
    // Works like the comparison in unit_check_oom, with a separate memory for the daemon's count.
    // A read error leaves the remembered count untouched.
    TRY(read_daemon_count(u, "user.zelmd_ooms", &count));
    const bool more = count > u->managed_oom_kill_last;
    u->managed_oom_kill_last = count;
    if (!more)
        return 0;
    // The number of processes only shapes the message. If it can't be read or is 0, the log says
    // "some", and the unit is notified all the same.
    if (read_daemon_count(u, "user.zelmd_kill", &killed) >= 0 && killed > 0)
        log_struct(LOG_NOTICE, "MESSAGE_ID=d989611b15e44c9dbf31e3c81256e4ed", LOG_UNIT_FIELDS(u),
                   LOG_MESSAGE("%s: corvane-zelmd killed %lu process(es) in this unit.", u->id, killed),
                   "N_PROCESSES=%lu", killed);
    else
        log_struct(LOG_NOTICE, "MESSAGE_ID=d989611b15e44c9dbf31e3c81256e4ed", LOG_UNIT_FIELDS(u),
                   LOG_MESSAGE("%s: corvane-zelmd killed some process(es) in this unit.", u->id));
    unit_notify_cgroup_oom(u, true);
    return 1;
}
