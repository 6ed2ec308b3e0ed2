// Keeps the swap units in step with the kernel's table of swap areas. One area has a unit for each name of
// its device.
#include "core/manager/event-order.h"
#include "core/unit-types/swap.h"

#include "basic/collections/linked-list.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/device.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device.h"

#include <stdlib.h>
#include <sys/epoll.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- One area ----

static int new_unit(Manager *m, const char *name, const char *what, OwnedUnit &ret) {
    const int r = unit_new_for_name(m, sizeof(Swap), name, Out(ret));
    if (r < 0)
        return log_warning_errno(r, "Failed to load swap unit: %m");
    return (as<Swap>(ret.get())->what = strdup(what)) ? 0 : log_oom();
}

static int setup_unit(Manager *m, const char *what, const char *what_proc_swaps, int priority,
                      bool set_flags) {
    OwnedString name;
    const int r = unit_name_from_path(what, ".swap", Out(name));
    if (r < 0)
        return log_error_errno(r, "Failed to generate unit name from path: %m");
    Unit *u = manager_get_unit(m, name.get());
    // Owns a new unit until it goes to the load queue, so that an early return in between frees
    // it.
    OwnedUnit created;
    if (!u) {
        TRY(new_unit(m, name.get(), what, created));
        u = created.get();
    }
    Swap *s = as<Swap>(u);
    SwapParameters *p = &s->parameters_proc_swaps;
    // Two areas can't share a unit. The further names of one area pass this test, as setup_area
    // gives the same path of the table with each.
    if (s->from_proc_swaps && !path_equal(p->what, what_proc_swaps))
        return log_error_errno(EEXIST, "Swap %s appeared twice with different device paths %s and %s", u->id,
                               p->what, what_proc_swaps);
    if (!p->what && !(p->what = strdup(what_proc_swaps)))
        return log_oom();
    if (created)
        unit_add_to_load_queue(created.release());
    if (TRY(trust_kernel(u, &s->what, what)) > 0)
        TRY(swap_find_devnode(s));
    // is_active says that this pass saw the area, just_activated that the table didn't have it
    // before. The latter is worked out from from_proc_swaps, so it has to come before that is set
    // below.
    if (set_flags) {
        s->is_active = true;
        s->just_activated = !s->from_proc_swaps;
    }
    s->from_proc_swaps = true;
    p->priority = priority;
    p->priority_set = true;
    unit_add_to_dbus_queue(u);
    return 0;
}

// Names below /dev/block are made of the device number and never used by people.
static bool is_other_name(const char *link, const char *device, dev_t number) {
    // The table's own path is left out because setup_area has dealt with it: a second call for the
    // same unit in one pass would find from_proc_swaps set and turn just_activated off again. A
    // link that now leads to another device number is no name of this area, but one that can't be
    // looked up counts.
    struct stat status;
    return !streq(link, device) && !path_startswith(link, "/dev/block/") &&
           (stat(link, &status) < 0 || (S_ISBLK(status.st_mode) && status.st_rdev == number));
}

static void setup_area(Manager *m, const char *path, int priority, bool set_flags) {
    struct stat status;
    // A swap file ends here with its one unit. A block device goes on to get units for its node
    // and its links.
    if (setup_unit(m, path, path, priority, set_flags) < 0 || stat(path, &status) < 0 ||
        !S_ISBLK(status.st_mode))
        return;
    OwnedDevice device;
    const int r = cv_device_new_from_stat_rdev(Out(device), &status);
    if (r < 0)
        return static_cast<void>(log_full_errno(r == -ENOENT ? LOG_DEBUG : LOG_WARNING, r,
                                                "Failed to allocate device for swap %s: %m", path));
    const char *node;
    // Failures are dropped from here on, so that one bad name doesn't cost the area its others.
    if (cv_device_get_devname(device.get(), &node) >= 0 && !streq(node, path))
        (void) setup_unit(m, node, path, priority, set_flags);
    for (const char *link = cv_device_get_devlink_first(device.get()); link;
         link = cv_device_get_devlink_next(device.get()))
        if (is_other_name(link, path, status.st_rdev))
            (void) setup_unit(m, link, path, priority, set_flags);
}

// ---- The table ----

static int load_table(Manager *m, bool set_flags) {
    // The stream stays open between passes because its descriptor is watched, so each pass starts
    // again from the top.
    rewind(m->proc_swaps);
    for (unsigned line = 0;; line++) {
        OwnedString text;
        const int r = read_line(m->proc_swaps, LONG_LINE_MAX, Out(text));
        if (r < 0)
            return log_error_errno(r, "Failed to read /proc/swaps: %m");
        if (r == 0)
            return 0;
        if (line == 0) // the heads of the columns
            continue;
        char *name = nullptr;
        int priority;
        // The line "/dev/sda2 partition 8388604 0 -2" gives the name "/dev/sda2", the priority -2
        // and a count of 2, as the skipped columns aren't counted.
        const int count = sscanf(text.get(), "%ms %*s %*s %*s %i", &name, &priority);
        const OwnedString escaped(name);
        if (count != 2) {
            log_warning("Failed to parse /proc/swaps:%u, skipping.", line);
            continue;
        }
        OwnedString path;
        // The table writes a space in a path as \040, so "/swap\040file" becomes "/swap file". A
        // line that can't be parsed is skipped, but a path that can't be unescaped ends the pass
        // with an error.
        const ssize_t length = cunescape(escaped.get(), UNESCAPE_RELAX, Out(path));
        if (length < 0)
            return log_error_errno(static_cast<int>(length), "Failed to unescape device path: %m");
        device_found_node(m, path.get(), DEVICE_FOUND_SWAP, DEVICE_FOUND_SWAP);
        setup_area(m, path.get(), priority, set_flags);
    }
}

static auto swaps_of(Manager *m) { return each_in_list<&Unit::units_by_type>(m->units_by_type[UNIT_SWAP]); }

// Runs for each unit that a complete pass didn't see, so also for those that were off all along. A
// unit in SWAP_DEACTIVATING keeps its state, since the exit of swapoff ends it.
static void is_off(Swap *s) {
    if (s->from_proc_swaps) {
        free(s->parameters_proc_swaps.what);
        s->parameters_proc_swaps.what = nullptr;
        s->from_proc_swaps = false;
    }
    if (s->state == SWAP_ACTIVE) // somebody else did it
        swap_enter_dead(s, SWAP_SUCCESS);
    else // so that waiting jobs hear of it
        swap_set_state(s, s->state);
    if (s->what)
        device_found_node(s->meta.manager, s->what, DEVICE_NOT_FOUND, DEVICE_FOUND_SWAP);
}

static void is_newly_on(Swap *s) {
    // No swap_start led here, so its steps for beginning a run are made up for. If swapon is still
    // running, the unit goes to SWAP_ACTIVATING_DONE instead and waits for the exit.
    if (IN_SET(s->state, SWAP_DEAD, SWAP_FAILED)) { // somebody else did it
        (void) unit_acquire_invocation_id(&s->meta);
        swap_cycle_clear(s);
        swap_set_state(s, SWAP_ACTIVE);
    } else
        swap_set_state(s, s->state == SWAP_ACTIVATING ? SWAP_ACTIVATING_DONE : s->state);
}

int swap_process_proc_swaps(Manager *m) {
    check(m);
    if (!m->proc_swaps)
        return 0;
    // If the reading broke off, areas further down would look switched off, so no state changes
    // then and only the flags are cleared.
    const bool read = load_table(m, true) >= 0;
    // New units have to be loaded before the loop gives them a state.
    if (read)
        (void) manager_dispatch_load_queue(m);
    for (Unit *u : swaps_of(m)) {
        Swap *s = as<Swap>(u);
        if (read && !s->is_active)
            is_off(s);
        else if (read && s->just_activated)
            is_newly_on(s);
        s->is_active = s->just_activated = false;
    }
    return read;
}

static int dispatch_io(cv_event_source *, int, uint32_t revents, void *manager) {
    // The kernel reports a change of the table as EPOLLPRI.
    check(revents & EPOLLPRI);
    return swap_process_proc_swaps(static_cast<Manager *>(manager));
}

static int open_table(Manager *m) {
    m->proc_swaps = fopen("/proc/swaps", "re");
    if (!m->proc_swaps) {
        if (errno == ENOENT)
            log_debug("Not swap enabled, skipping enumeration.");
        else
            log_warning_errno(errno, "Failed to open /proc/swaps, ignoring: %m");
        // Having no table is no error: proc_swaps stays null, which swap_enumerate and
        // swap_process_proc_swaps test for.
        return 0;
    }
    const int r =
        add_event_source(EventOrder::MountsAndSwaps, "swap-proc", &m->swap_event_source, cv_event_add_io,
                         m->event, fileno(m->proc_swaps), EPOLLPRI, dispatch_io, m);
    return r < 0 ? log_error_errno(r, "Failed to watch /proc/swaps: %m") : 0;
}

void swap_enumerate(Manager *m) {
    check(m);
    int r = m->proc_swaps ? 0 : open_table(m);
    // No flags are set, because no unit may change its state yet: swap_coldplug does that later
    // from from_proc_swaps.
    if (r >= 0 && m->proc_swaps)
        r = load_table(m, false);
    if (r < 0)
        swap_shutdown(m);
}

void swap_shutdown(Manager *m) {
    check(m);
    // The event source watches the stream's descriptor, so it has to go before the stream is
    // closed.
    m->swap_event_source = cv_event_source_disable_unref(m->swap_event_source);
    m->proc_swaps = safe_fclose(m->proc_swaps);
    m->swaps_by_devnode = hashmap_free(m->swaps_by_devnode);
}

bool swap_supported() {
    static int supported = -1;
    if (supported < 0)
        supported = access("/proc/swaps", F_OK) >= 0 && detect_container() <= 0;
    return supported;
}

// ---- Devices ----

static int attach(Manager *m, const char *path, const char *node) {
    // Units are only looked up here: a new device creates none.
    OwnedString name;
    TRY(unit_name_from_path(path, ".swap", Out(name)));
    Unit *u = manager_get_unit(m, name.get());
    return u ? swap_set_devnode(as<Swap>(u), node) : 0;
}

int swap_process_device_new(Manager *m, cv_device *device) {
    check(m && device);
    const char *node;
    if (cv_device_get_devname(device, &node) < 0)
        return 0;
    OwnedString name;
    // Tests the node's name up front: if no unit can be named after it, the device is passed over
    // without an error.
    int r = unit_name_from_path(node, ".swap", Out(name));
    if (r < 0) {
        log_debug_errno(r, "Cannot convert device name '%s' to unit name, ignoring: %m", node);
        return 0;
    }
    r = attach(m, node, node);
    for (const char *link = cv_device_get_devlink_first(device); link;
         link = cv_device_get_devlink_next(device)) {
        // A failure doesn't keep the other links from being attached; the last one is returned.
        const int k = attach(m, link, node);
        if (k < 0 && k != -EINVAL) // a path that can't be the name of a unit has none
            r = k;
    }
    return r;
}

int swap_process_device_remove(Manager *m, cv_device *device) {
    check(m && device);
    const char *node;
    if (cv_device_get_devname(device, &node) < 0)
        return 0;
    int r = 0;
    // swap_set_devnode puts the next unit of the chain into the map, so each turn takes one off
    // until the chain is empty. The key is the device's string, as the unit's own is freed on the
    // way.
    while (Swap *s = static_cast<Swap *>(hashmap_get(m->swaps_by_devnode, node))) {
        const int k = swap_set_devnode(s, nullptr);
        if (k < 0)
            r = k;
    }
    return r;
}
