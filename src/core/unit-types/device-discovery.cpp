// Makes units for what the device manager reports, and keeps them in step with it.
#include "core/unit-types/device.h"

#include "basic/io/descriptor.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/swap.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-enumerator.h"
#include "libcorvane/cv-device/device-event.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device-manager.h"
#include "libcorvane/cv-device/device-monitor.h"

#include <initializer_list>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

// Turns device manager events and a first scan into device units, one for each path of a device:
// its sysfs path, node, links and aliases. The scan and the event handler both pass a device to
// setup_units(), which makes or refreshes the units and sorts them into the two sets of a
// ReadyUnits. Only then does update_found() change their states, so that dependencies are in place
// before a unit becomes active. The monitor has to run before the scan starts, or devices that
// appear in between would be missed. device_found_node() is a second way in, for nodes that were
// seen elsewhere, and leaves the device manager's own found bit alone.
static int device_by_path(Manager *m, const char *path, Unit **ret) {
    OwnedString name;
    TRY(unit_name_from_path(path, ".device", Out(name)));
    Unit *u = manager_get_unit(m, name.get());
    if (!u)
        return -ENOENT;
    *ret = u;
    return 0;
}

// Names of units and links to devices keep their escapes. Rules may also double the backslash.
constexpr ExtractFlags NAMES = EXTRACT_UNQUOTE | EXTRACT_UNESCAPE_SEPARATORS | EXTRACT_UNESCAPE_RELAX;

// ---- What a device asks for ----

// A template gets the device as its instance.
static int wanted_name(const Device *d, const char *word, OwnedString &ret) {
    int r;
    // Without a sysfs path there is no instance to fill in, so a template then takes the way of
    // ordinary names below. Otherwise "foo@.service" becomes "foo@" plus the escaped sysfs path
    // plus ".service".
    if (d->sysfs && unit_name_is_valid(word, UNIT_NAME_TEMPLATE)) {
        OwnedString escaped;
        r = unit_name_path_escape(d->sysfs, Out(escaped));
        if (r < 0)
            return log_unit_error_errno(&d->meta, r, "Failed to escape %s: %m", d->sysfs);
        r = unit_name_replace_instance(word, escaped.get(), Out(ret));
        return r < 0 ? log_unit_error_errno(&d->meta, r, "Failed to build %s instance of template %s: %m",
                                            escaped.get(), word)
                     : 0;
    }
    r = unit_name_mangle_with_suffix(word, nullptr, UNIT_NAME_MANGLE_WARN, ".service", Out(ret));
    return r < 0 ? log_unit_error_errno(&d->meta, r, "Failed to mangle unit name \"%s\": %m", word) : 0;
}

// Adds a Wants= dependency for each word of the value and collects the finished names in ret. The
// first failure ends the walk: dependencies added so far stay, but update_wants() then neither
// starts anything nor replaces the stored list.
static int add_wants(Device *d, const char *property, const char *value, OwnedStrings &ret) {
    Unit *u = &d->meta;
    for (OwnedString word;;) {
        int r = extract_first_word(&value, Out(word), nullptr, NAMES);
        if (r == 0)
            return 0;
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return log_unit_error_errno(u, r, "Failed to parse property %s with value %s: %m", property,
                                        value);
        OwnedString name;
        TRY(wanted_name(d, word.get(), name));
        // The mark as a device manager's dependency lets setup_unit() drop it at the next event,
        // before the names that are valid then are added again.
        r = unit_add_dependency_by_name(u, UNIT_WANTS, name.get(), true, UNIT_DEPENDENCY_VORN);
        if (r < 0)
            return log_unit_error_errno(u, r, "Failed to add Wants= dependency: %m");
        if (strv_extend(InOut(ret), name.get()) < 0)
            return log_oom();
    }
}

// Dependencies work when the device appears. What is added while it is there has to be started by hand.
static void start_new_wants(Device *d, const char *property, strv_view wants) {
    Manager *m = d->meta.manager;
    if (d->state == DEVICE_DEAD)
        return;
    for (const char *name : each_string(wants)) {
        // A name that was wanted before is skipped only while its unit runs. If the old list was
        // "a.service", the new one is "a.service b.service" and a.service is active, only
        // b.service gets a job; had a.service stopped, it would be started again. A name that is
        // new gets a job in either case.
        if (strv_contains(d->wants_property, name)) {
            Unit *wanted = manager_get_unit(m, name);
            if (wanted && UNIT_IS_ACTIVE_OR_RELOADING(unit_active_state(wanted)))
                continue;
        }
        // Each name has its own error, and a job that can't be queued doesn't keep the next names
        // from being tried.
        BusError error;
        const int r = manager_add_job_by_name(m, JOB_START, name, JOB_FAIL, nullptr, &error, nullptr);
        if (r < 0)
            log_unit_full_errno(
                &d->meta,
                cv_bus_error_has_name(&error, "org.freedesktop.corvane1.NoSuchUnit") ? LOG_DEBUG
                                                                                     : LOG_WARNING,
                r, "Failed to enqueue %s job, ignoring: %s", property, BusErrorText(&error, r).text);
    }
}

// Reads the property that fits the kind of manager, adds the dependencies and starts what is new.
// A device without the property leaves the stored list untouched.
static void update_wants(Device *d, cv_device *device) {
    const char *property = MANAGER_IS_USER(d->meta.manager) ? "CORVANE_USER_WANTS" : "CORVANE_WANTS", *value;
    if (cv_device_get_property_value(device, property, &value) < 0)
        return;
    OwnedStrings wants;
    if (add_wants(d, property, value, wants) < 0)
        return;
    // The comparison needs the list of the previous event, so this comes before that list is freed
    // and replaced. The device then owns the new one.
    start_new_wants(d, property, wants.get());
    strv_free(d->wants_property);
    d->wants_property = wants.release();
}

// ---- One unit ----

static void update_description(Unit *u, cv_device *device, const char *path) {
    // The description is model and label, the model alone, or the path, whichever is the first
    // that can be had. Model "Disk" with label "data" gives "Disk data". A label without a model
    // isn't used.
    const char *model = nullptr, *label = nullptr;
    OwnedString joined;
    if (device && device_get_model_string(device, &model) >= 0) {
        // The order is the precedence: a file system label beats a partition's name, which beats
        // its number. A failed lookup resets the label, so the next property gets its turn.
        for (const char *property : {"ID_FS_LABEL", "ID_PART_ENTRY_NAME", "ID_PART_ENTRY_NUMBER"})
            if (!label && cv_device_get_property_value(device, property, &label) < 0)
                label = nullptr;
        if (label && !(joined = strjoin(model, " ", label)))
            return static_cast<void>(log_oom());
    }
    const int r = unit_set_description(u, joined ? joined.get() : model ? model : path);
    if (r < 0)
        log_unit_error_errno(u, r, "Failed to set device description: %m");
}

static void update_bind_mounts(Device *d, cv_device *device) {
    // Above 0 means yes and 0 means no. A negative result also counts as no, and is worth a
    // warning unless the property just isn't set.
    const int bound = device_get_property_bool(device, "CORVANE_MOUNT_DEVICE_BOUND");
    if (bound < 0 && bound != -ENOENT)
        log_device_warning_errno(device, bound,
                                 "Failed to parse CORVANE_MOUNT_DEVICE_BOUND= vorn property, ignoring: %m");
    d->bind_mounts = bound > 0;
    if (!d->bind_mounts)
        return;
    // Mounts that were loaded before the device was known.
    const auto *requiring = hashmap_get<Hashmap>(d->meta.dependencies, number_pointer(UNIT_REQUIRED_BY));
    for (const auto &[mount, info] : entries<Unit, void>(requiring)) {
        if (mount->type != UNIT_MOUNT)
            continue;
        const int r = unit_add_dependency(mount, UNIT_BINDS_TO, &d->meta, true, UNIT_DEPENDENCY_VORN);
        if (r < 0)
            log_unit_warning_errno(
                &d->meta, r, "Failed to add BindsTo= dependency between device and mount unit, ignoring: %m");
    }
}

// Makes or updates the unit of one path. A unit that is new is freed again when something fails.
static int setup_unit(Manager *m, cv_device *device, const char *path, bool main, Set **ready) {
    // The device may be null, when device_found_node() knows a node but no device for it. The unit
    // then gets just its path and a description, and sysfs isn't used.
    const char *sysfs = nullptr;
    int r = device ? cv_device_get_syspath(device, &sysfs) : 0;
    if (r < 0)
        return log_device_debug_errno(device, r, "Couldn't get syspath from device, ignoring: %m");
    OwnedString name;
    r = unit_name_from_path(path, ".device", Out(name));
    if (r < 0)
        return log_struct_errno(
            LOG_WARNING, r, "MESSAGE_ID=010190138f494e29a0ef6669749531aa", "DEVICE=%s", path,
            LOG_MESSAGE("Failed to generate valid unit name from device path '%s', ignoring device: %m",
                        path));

    // Holds only a unit that is made here, until the release at the end hands it to the manager. A
    // unit that existed before never gets in, so an early return leaves it alive.
    OwnedUnit created;
    Unit *u = manager_get_unit(m, name.get());
    // What earlier events asked for goes first. Otherwise a name that has vanished from the
    // device's properties would stay a dependency for good.
    if (u)
        unit_remove_dependencies(u, UNIT_DEPENDENCY_VORN);
    else {
        r = unit_new_for_name(m, sizeof(Device), name.get(), Out(created));
        if (r < 0)
            return log_device_full_errno(device, LOG_ERR, r, "Failed to allocate device unit %s: %m",
                                         name.get());
        u = created.get();
        unit_add_to_load_queue(u);
    }
    Device *d = as<Device>(u);
    if (!d->path && !(d->path = strdup(path)))
        return log_oom();
    if (device) {
        r = device_set_sysfs(d, sysfs);
        if (r < 0)
            return log_unit_error_errno(u, r, "Failed to set sysfs path %s: %m", sysfs);
        // Only the unit of the sysfs path carries the wants. A device has several units, and with
        // this on each of them the same jobs would be queued again and again.
        if (main)
            update_wants(d, device);
    }
    update_description(u, device, path);
    if (device)
        update_bind_mounts(d, device);
    // The caller gets the unit for update_found(), which sets its state later. device_found_node()
    // passes null, as it updates the unit by itself right afterwards.
    if (ready) {
        r = set_ensure_put(ready, &trivial_hash_ops, d);
        if (r < 0)
            return log_unit_error_errno(u, r, "Failed to store unit: %m");
    }
    (void) created.release();
    return 0;
}

// ---- All units of a device ----

struct ReadyUnits {
    // The units belong to the manager; the sets only point to them for the length of one event or
    // one scanned device. A unit can get into both, which setup_units() sorts out.
    Set *ready = nullptr, *not_ready = nullptr;
    ~ReadyUnits() {
        set_free(ready);
        set_free(not_ready);
    }
};

static void add_not_ready(Device *d, ReadyUnits &units) {
    const int r = set_ensure_put(&units.not_ready, &trivial_hash_ops, d);
    if (r < 0)
        log_unit_debug_errno(&d->meta, r, "Failed to store unit, ignoring: %m");
}
// A path without a unit needs nothing: no unit is made just to say that its device is gone.
static void add_not_ready(Manager *m, const char *path, ReadyUnits &units) {
    Unit *u;
    if (device_by_path(m, path, &u) >= 0)
        add_not_ready(as<Device>(u), units);
}

// Several devices may claim a link, so what it leads to now decides.
static void setup_link(Manager *m, const char *link, ReadyUnits &units) {
    OwnedDevice device;
    // The link is looked up afresh instead of taking the event's device. If two disks claim one
    // label link and the first is removed, the link may now lead to the second: its unit is then
    // set up for that disk and counts as ready, though the event was a removal.
    if (cv_device_new_from_devname(Out(device), link) >= 0 && device_is_ready(device.get()))
        (void) setup_unit(m, device.get(), link, false, &units.ready);
    else
        add_not_ready(m, link, units);
}

// The caller always gets a list. It is empty when the property isn't set, which is normal and not
// logged, or can't be read, which is.
static OwnedStrings read_aliases(cv_device *device) {
    OwnedStrings aliases;
    const char *value;
    int r = cv_device_get_property_value(device, "CORVANE_ALIAS", &value);
    if (r < 0) {
        if (r != -ENOENT)
            log_device_warning_errno(device, r, "Failed to get CORVANE_ALIAS property, ignoring: %m");
        return {};
    }
    r = strv_split(Out(aliases), value, nullptr, NAMES);
    if (r < 0)
        log_device_warning_errno(device, r, "Failed to parse CORVANE_ALIAS property, ignoring: %m");
    return aliases;
}

// Aliases are mere names, with nothing on disk to look up, so unlike links they go straight to the
// event's device. A bad one is skipped and the others still count.
static void setup_aliases(Manager *m, cv_device *device, strv_view aliases, ReadyUnits &units) {
    for (const char *alias : each_string(aliases))
        if (!path_is_absolute(alias))
            log_device_full(device, LOG_WARNING,
                            "The alias \"%s\" specified in CORVANE_ALIAS is not an absolute path, ignoring.",
                            alias);
        else if (!path_is_safe(alias))
            log_device_full(device, LOG_WARNING,
                            "The alias \"%s\" specified in CORVANE_ALIAS is not safe, ignoring.", alias);
        else
            (void) setup_unit(m, device, alias, false, &units.ready);
}

// Links and aliases, and the units of those that the device no longer has.
static void setup_extra_units(Manager *m, cv_device *device, const char *sysfs, ReadyUnits &units) {
    const char *node = nullptr;
    (void) cv_device_get_devname(device, &node);
    // Collects the names that the device has now. The last loop compares the known units with them
    // to find those that are out of date.
    OwnedStrings links, aliases;
    for (const char *link = cv_device_get_devlink_first(device); link;
         link = cv_device_get_devlink_next(device)) {
        if (path_startswith(link, "/dev/block/") || path_startswith(link, "/dev/char/"))
            continue; // other names of the node
        setup_link(m, link, units);
        (void) strv_extend(InOut(links), link);
    }
    // For a device that isn't ready the list of aliases stays empty, so units of its former
    // aliases count as out of date below.
    if (device_is_ready(device)) {
        aliases = read_aliases(device);
        setup_aliases(m, device, aliases.get(), units);
    }
    // Goes through the units already known for this sysfs path and passes over those whose path is
    // still a name of the device. If it had links A and B and now reports only A, the unit of B
    // gets past this check.
    for (Device *d : each_in_list<&Device::same_sysfs>(hashmap_get<Device>(m->devices_by_sysfs, sysfs))) {
        if (!d->path || path_equal(d->path, sysfs) || (node && path_equal(d->path, node)) ||
            strv_contains(links.get(), d->path) || strv_contains(aliases.get(), d->path))
            continue;
        // A link under /dev/ may have passed to another device, so setup_link() decides. Other
        // paths can only be former aliases, which have no one else to go to.
        if (path_startswith(d->path, "/dev/")) {
            const OwnedString path(strdup(d->path)); // the unit may go
            if (path)
                setup_link(m, path.get(), units);
        } else
            add_not_ready(d, units);
    }
}

// Fails only if the sysfs path can't be had or its unit can't be set up. Trouble with the node,
// links or aliases is logged on the way and doesn't stop the rest.
static int setup_units(Manager *m, cv_device *device, ReadyUnits &units) {
    const char *sysfs, *node;
    const int r = cv_device_get_syspath(device, &sysfs);
    if (r < 0)
        return log_device_debug_errno(device, r, "Couldn't get syspath from device, ignoring: %m");
    const bool has_node = cv_device_get_devname(device, &node) >= 0;
    // On removal the units of the sysfs path and the node are left out here, as dispatch_io()
    // marks them by sysfs path. Links still have to be looked at, since another device may take
    // them over.
    if (!device_for_action(device, CV_DEVICE_REMOVE)) {
        if (device_is_ready(device)) {
            TRY(setup_unit(m, device, sysfs, true, &units.ready));
            if (has_node)
                (void) setup_unit(m, device, node, false, &units.ready);
        } else {
            add_not_ready(m, sysfs, units);
            if (has_node)
                add_not_ready(m, node, units);
        }
    }
    // Runs for removals and unready devices too. Afterwards a unit that ended up in both sets is
    // taken out of the ready one, or update_found() would activate it and deactivate it at once.
    setup_extra_units(m, device, sysfs, units);
    for (Device *d : values<Device>(units.not_ready))
        if (set_remove<Device>(units.ready, d))
            log_unit_error(&d->meta, "Cannot activate and deactivate the unit simultaneously. Deactivating.");
    return 0;
}

// Changes only the device manager's bit, by way of the mask. A unit that was also found by other
// means keeps those bits.
static void update_found(const ReadyUnits &units) {
    for (Device *d : values<Device>(units.ready))
        device_update_found_one(d, DEVICE_FOUND_VORN, DEVICE_FOUND_VORN);
    for (Device *d : values<Device>(units.not_ready))
        device_update_found_one(d, DEVICE_NOT_FOUND, DEVICE_FOUND_VORN);
}

// ---- Events ----

static void retire_old_path(Manager *m, cv_device *device) {
    // The event carries the new path, and the old one stands in a property without its mount
    // point: "/devices/a" means "/sys/devices/a". The full mask clears all ways of being found, as
    // nothing is left at the old path.
    const char *old;
    const int r = cv_device_get_property_value(device, "DEVPATH_OLD", &old);
    if (r < 0)
        return static_cast<void>(log_device_debug_errno(
            device, r, "Failed to get DEVPATH_OLD= property on 'move' uevent, ignoring: %m"));
    if (const OwnedString sysfs = path_join("/sys", old))
        device_update_found_by_sysfs(m, sysfs.get(), DEVICE_NOT_FOUND, DEVICE_FOUND_MASK);
    else
        log_oom();
}

// The device manager may say that it couldn't deal with the device.
static bool has_failed(cv_device *device) {
    const char *value, *signal_name = nullptr;
    int number;
    // This property alone decides the answer. The others only tell the log why, and the first of
    // error number, exit status and signal that is present is the one reported.
    if (cv_device_get_property_value(device, "VORN_WORKER_FAILED", &value) < 0)
        return false;
    if (device_get_property_int(device, "VORN_WORKER_ERRNO", &number) >= 0)
        log_device_warning_errno(device, number, "corvane-vornd failed to process the device, ignoring: %m");
    else if (device_get_property_int(device, "VORN_WORKER_EXIT_STATUS", &number) >= 0)
        log_device_full(device, LOG_WARNING,
                        "corvane-vornd failed to process the device with exit status %i, ignoring.", number);
    else if (device_get_property_int(device, "VORN_WORKER_SIGNAL", &number) >= 0) {
        (void) cv_device_get_property_value(device, "VORN_WORKER_SIGNAL_NAME", &signal_name);
        log_device_full(device, LOG_WARNING,
                        "corvane-vornd failed to process the device with signal %i(%s), ignoring.", number,
                        or_none(signal_name));
    } else
        log_device_full(device, LOG_WARNING,
                        "corvane-vornd failed to process the device with unknown result, ignoring.");
    return true;
}

// A removal is passed on whether or not the device is ready. Any other action counts only for a
// ready device, and failures don't hold up the units.
static void update_swap_areas(Manager *m, cv_device *device, cv_device_action action, bool ready) {
    int r = 0;
    if (action == CV_DEVICE_REMOVE) {
        r = swap_process_device_remove(m, device);
        if (r < 0)
            log_device_warning_errno(device, r, "Failed to process swap device remove event, ignoring: %m");
    } else if (ready) {
        r = swap_process_device_new(m, device);
        if (r < 0)
            log_device_warning_errno(device, r, "Failed to process swap device new event, ignoring: %m");
    }
}

// Units that are still dead are left out: update_found() runs later and may activate them, and a
// fresh start needs no reload.
static void propagate_reload(const ReadyUnits &units) {
    for (Device *d : values<Device>(units.ready)) {
        if (d->state == DEVICE_DEAD)
            continue;
        const int r = manager_propagate_reload(d->meta.manager, &d->meta, JOB_REPLACE, nullptr);
        if (r < 0)
            log_unit_warning_errno(&d->meta, r, "Failed to propagate reload, ignoring: %m");
    }
}

// Handles one event from start to end. It returns 0 even when the event can't be used, so that
// trouble with one device isn't reported as a failure of the handler.
static int dispatch_io(cv_device_monitor *, cv_device *device, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    check(m);
    log_device_uevent(device, "Processing vorn action");
    const char *sysfs;
    int r = cv_device_get_syspath(device, &sysfs);
    if (r < 0)
        return log_device_warning_errno(device, r, "Failed to get device syspath, ignoring: %m"), 0;
    cv_device_action action;
    r = cv_device_get_action(device, &action);
    if (r < 0)
        return log_device_warning_errno(device, r, "Failed to get vorn action, ignoring: %m"), 0;
    log_device_debug(device, "Got '%s' action on syspath '%s'.", device_action_to_string(action), sysfs);

    // Comes before the check for failure, so the old path is retired even if the device manager
    // couldn't deal with the device at its new one.
    if (action == CV_DEVICE_MOVE)
        retire_old_path(m, device);
    // Nothing else is done with such an event, so the units keep the state they had.
    if (has_failed(device))
        return 0;
    const bool ready = device_is_ready(device);
    ReadyUnits units;
    (void) setup_units(m, device, units);
    update_swap_areas(m, device, action, ready);
    // Adding, removing and moving change whether a device is there. Other actions, such as a
    // change, concern one that stays, so the units that depend on it are told to reload.
    if (!IN_SET(action, CV_DEVICE_ADD, CV_DEVICE_REMOVE, CV_DEVICE_MOVE))
        propagate_reload(units);
    if (!set_isempty(units.ready)) // their settings count when they become active
        (void) manager_dispatch_load_queue(m);
    // Comes after setup_units(), which has by then looked at links that may lead to another device
    // now. What is still listed under this sysfs path loses all its found bits.
    if (action == CV_DEVICE_REMOVE)
        device_update_found_by_sysfs(m, sysfs, DEVICE_NOT_FOUND, DEVICE_FOUND_MASK);
    update_found(units);
    return 0;
}

// ---- Start ----

static int start_monitor(Manager *m) {
    // Owned here until everything has worked. After a failure the manager's pointer is still null,
    // and the next enumeration tries again.
    OwnedDeviceMonitor monitor;
    int r = cv_device_monitor_new(Out(monitor));
    if (r < 0)
        return log_error_errno(r, "Failed to allocate device monitor: %m");
    // The scan in enumerate() matches the same tag, so events and scan cover the same devices. The
    // filter has to be set before the monitor starts.
    r = cv_device_monitor_filter_add_match_tag(monitor.get(), "corvane");
    if (r < 0)
        return log_error_errno(r, "Failed to add vorn tag match: %m");
    r = cv_device_monitor_attach_event(monitor.get(), m->event);
    if (r < 0)
        return log_error_errno(r, "Failed to attach event to device monitor: %m");
    r = cv_device_monitor_start(monitor.get(), dispatch_io, m);
    if (r < 0)
        return log_error_errno(r, "Failed to start device monitor: %m");
    m->device_monitor = monitor.release();
    return 0;
}

static int enumerate(Manager *m) {
    // The monitor goes first: a device that appears during the scan then comes as an event, and
    // one that is seen twice only updates the same units. A later enumeration keeps the monitor
    // that is there.
    if (!m->device_monitor)
        TRY(start_monitor(m));
    OwnedDeviceEnumerator enumerator;
    int r = cv_device_enumerator_new(Out(enumerator));
    if (r < 0)
        return log_error_errno(r, "Failed to allocate device enumerator: %m");
    r = cv_device_enumerator_add_match_tag(enumerator.get(), "corvane");
    if (r < 0)
        return log_error_errno(r, "Failed to set tag for device enumeration: %m");
    // A failed scan is logged but doesn't end the function: whatever it did list is still set up
    // below, and the error is returned at the end.
    r = device_enumerator_scan_devices(enumerator.get());
    if (r < 0)
        log_error_errno(r, "Failed to list all devices: %m");
    for (cv_device *device = device_enumerator_get_first(enumerator.get()); device;
         device = device_enumerator_get_next(enumerator.get())) {
        ReadyUnits units;
        // A device that can't be set up is skipped and doesn't change the result, which remains
        // that of the scan.
        if (setup_units(m, device, units) >= 0)
            update_found(units);
    }
    return r;
}

void device_enumerate(Manager *m) {
    check(m);
    m->devices_listed = enumerate(m) >= 0; // else, events still come
}

// The monitor goes first, so that no event can ask for the map after it is freed.
void device_shutdown(Manager *m) {
    check(m);
    m->device_monitor = cv_device_monitor_unref(m->device_monitor);
    m->devices_by_sysfs = hashmap_free(m->devices_by_sysfs);
}

// ---- Nodes that tables name ----

// Everybody may give a mount any text as its source, so it mustn't lead out of the devices' own file system.
static bool leads_out_of_dev(const char *node) {
    // The rest is relative, "/dev/sda" giving "sda", as the lookup below must start from the
    // folder: RESOLVE_BENEATH refuses absolute paths. A node outside /dev isn't judged here.
    const char *name = path_startswith(node, "/dev");
    if (!name)
        return false;
    // O_PATH, here and below, only resolves the name. The device itself isn't opened, so its
    // driver notices nothing.
    const OwnedFd folder(open("/dev", O_PATH | O_DIRECTORY | O_CLOEXEC));
    // Must start out as zeros: openat2() refuses a mode other than 0 when no file is to be
    // created.
    open_how how = {};
    how.flags = O_PATH | O_CLOEXEC;
    // Refuses ways up and absolute links, other mounts, and the magic links of /proc. If /dev/x is
    // a link to /etc/y, the call fails with EXDEV.
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_XDEV | RESOLVE_NO_MAGICLINKS;
    const OwnedFd fd(static_cast<int>(syscall(SYS_openat2, folder.get(), name, &how, sizeof how)));
    // Only these two errors say that the path leads out. Others, such as ENOENT for a node that is
    // gone, answer no and leave the matter to the caller.
    return !fd && IN_SET(errno, EXDEV, ELOOP);
}

// The mask names the bits to change and found gives their new values. If a bit within the mask is
// set, the node has appeared and its unit is made if need be. If none is, only a unit that exists
// already is updated.
void device_found_node(Manager *m, const char *node, DeviceFound found, DeviceFound mask) {
    check(m && node);
    // That bit is set and cleared only from the device manager's own reports, so callers with
    // other knowledge mustn't touch it.
    check(!(mask & DEVICE_FOUND_VORN));
    if (!vorn_available() || !mask)
        return;
    if (found & mask) {
        OwnedDevice device;
        if (leads_out_of_dev(node))
            return;
        const int r = cv_device_new_from_devname(Out(device), node);
        if (r == -EINVAL) // no device node
            return;
        // The device stays null here, and setup_unit() makes a unit without a sysfs path,
        // described by the node's name.
        if (r == -ENODEV)
            log_debug("Could not find device for %s, continuing without device node", node);
        else if (r < 0)
            return static_cast<void>(log_error_errno(r, "Failed to open %s device, ignoring: %m", node));
        (void) setup_unit(m, device.get(), node, false, nullptr);
    }
    // Looked up by name in both cases: a node that has gone skips the setup above, and a setup
    // that failed may have left no unit.
    Unit *u;
    if (device_by_path(m, node, &u) >= 0)
        device_update_found_one(as<Device>(u), found, mask);
}
