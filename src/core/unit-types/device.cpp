#include "core/unit-types/device.h"

#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/units/unit-names.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-event.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device-manager.h"
#include "shared/state/state-lines.h"

#include <iterator>

static constexpr StateTable<DeviceState, _DEVICE_STATE_MAX> states{{
    {DEVICE_DEAD, UNIT_INACTIVE},
    {DEVICE_TENTATIVE, UNIT_ACTIVATING},
    {DEVICE_PLUGGED, UNIT_ACTIVE},
}};

// ---- Who found it: "found-vorn,found-mount" ----

static constexpr const char *found_words[] = {"found-vorn", "found-mount", "found-swap"};

static OwnedString found_to_string(DeviceFound found) {
    OwnedString text;
    for (size_t i = 0; i < std::size(found_words); i++)
        if (found & (1u << i) &&
            !(text = text ? strjoin(text.get(), ",", found_words[i]) : strjoin(found_words[i])))
            return {};
    return text;
}

static int found_from_string(const char *text, DeviceFound *ret) {
    DeviceFound found = DEVICE_NOT_FOUND;
    OwnedString word;
    while (TRY(extract_first_word(&text, Out(word), ",")) > 0)
        found |= static_cast<DeviceFound>(1u << TRY(static_cast<int>(string_table_lookup(
                                              found_words, std::size(found_words), word.get()))));
    *ret = found;
    return 0;
}

// ---- All units of one device ----

static void unset_sysfs(Device *d) {
    if (!d->sysfs)
        return;
    // The map holds the first one, under that one's own copy of the path.
    Hashmap *map = d->meta.manager->devices_by_sysfs;
    Device *first = hashmap_get<Device>(map, d->sysfs), *next = d->same_sysfs.next;
    const bool was_first = first == d;
    list_remove<&Device::same_sysfs>(first, d);
    if (was_first && next)
        check(hashmap_replace(map, next->sysfs, next) >= 0); // the key is there, so this needs no memory
    else if (was_first)
        (void) hashmap_remove<Device>(map, d->sysfs);
    free(d->sysfs);
    d->sysfs = nullptr;
}

int device_set_sysfs(Device *d, const char *sysfs) {
    Hashmap *&map = d->meta.manager->devices_by_sysfs;
    if (streq(d->sysfs, sysfs))
        return 0;
    TRY(hashmap_ensure_allocated(&map, &path_hash_ops));
    OwnedString copy(TRY_NEW(strdup(sysfs)));
    unset_sysfs(d);
    Device *first = hashmap_get<Device>(map, sysfs);
    TRY(hashmap_replace(map, copy.get(), d));
    list_prepend<&Device::same_sysfs>(first, d);
    d->sysfs = copy.release();
    unit_add_to_dbus_queue(&d->meta);
    return 0;
}

static bool is_main(const Device *d) { return startswith(d->meta.id, "sys-"); }

// Everything follows the unit named after the path in /sys, or the first one.
static Unit *device_following(Unit *u) {
    Device *d = as<Device>(u), *first = nullptr;
    if (is_main(d))
        return nullptr;
    for (Device *other = d->same_sysfs.next; other; other = other->same_sysfs.next)
        if (is_main(other))
            return &other->meta;
    for (Device *other = d->same_sysfs.previous; other; other = other->same_sysfs.previous) {
        if (is_main(other))
            return &other->meta;
        first = other;
    }
    return first ? &first->meta : nullptr;
}

static int device_following_set(Unit *u, Set **ret) {
    Device *d = as<Device>(u), *first = d;
    if (!d->same_sysfs.next && !d->same_sysfs.previous) {
        *ret = nullptr;
        return 0;
    }
    while (first->same_sysfs.previous)
        first = first->same_sysfs.previous;
    Owned<Set, set_free<Set>> set(TRY_NEW(set_new(&trivial_hash_ops)));
    for (Device *other : each_in_list<&Device::same_sysfs>(first))
        if (other != d)
            TRY(set_put(set.get(), &other->meta));
    *ret = set.release();
    return 1;
}

// ---- States ----

static void set_state(Device *d, DeviceState state) {
    if (state == DEVICE_DEAD) {
        if (d->state != state)
            bus_unit_send_pending_change_signal(&d->meta, false); // while the path can still be told
        unset_sysfs(d);
    }
    change_state(d, state, states, device_state_to_string);
}

void device_update_found_one(Device *d, DeviceFound found, DeviceFound mask) {
    check(d);
    const auto merged = [&](DeviceFound old) { return (old & ~mask) | (found & mask); };
    if (d->meta.manager->objective != MANAGER_OK) { // remembered until the manager runs
        d->enumerated_found = merged(d->enumerated_found);
        return;
    }
    const DeviceFound before = d->found, after = merged(before);
    if (after == before)
        return;
    d->found = after;
    if (before == DEVICE_NOT_FOUND)
        (void) unit_acquire_invocation_id(&d->meta);
    // A device that was ready and no longer is counts as gone, whoever still refers to it.
    set_state(d, after & DEVICE_FOUND_VORN                                    ? DEVICE_PLUGGED
                 : after != DEVICE_NOT_FOUND && !(before & DEVICE_FOUND_VORN) ? DEVICE_TENTATIVE
                                                                              : DEVICE_DEAD);
}

void device_update_found_by_sysfs(Manager *m, const char *sysfs, DeviceFound found, DeviceFound mask) {
    check(m && sysfs);
    for (Device *d : each_in_list<&Device::same_sysfs>(hashmap_get<Device>(m->devices_by_sysfs, sysfs)))
        device_update_found_one(d, found, mask);
}

static void device_catchup(Unit *u) {
    Device *d = as<Device>(u);
    // Where not all devices can be listed, the old manager's knowledge of the others is the best there is.
    const DeviceFound unknown =
        u->manager->devices_listed ? DEVICE_NOT_FOUND : DEVICE_FOUND_VORN & ~d->enumerated_found;
    device_update_found_one(d, d->enumerated_found, DEVICE_FOUND_MASK & ~unknown);
}

static bool exists(const char *sysfs) {
    OwnedDevice device;
    return cv_device_new_from_syspath(Out(device), sysfs) >= 0;
}

static int device_coldplug(Unit *u) {
    Device *d = as<Device>(u);
    check(d->state == DEVICE_DEAD);
    if (d->deserialized_state < 0)
        return 0;
    DeviceFound found = d->deserialized_found;
    DeviceState state = d->deserialized_state;
    // What the device manager of the old root knew is no longer true until the new one says it again.
    if (u->manager->switching_root && u->manager->devices_listed &&
        !(d->enumerated_found & DEVICE_FOUND_VORN)) {
        found &= ~DEVICE_FOUND_VORN;
        if (state == DEVICE_PLUGGED)
            state = DEVICE_TENTATIVE;
        if (d->deserialized_sysfs && !exists(d->deserialized_sysfs))
            state = DEVICE_DEAD;
    }
    if (found == d->found && state == d->state)
        return 0;
    d->found = found;
    set_state(d, state);
    return 0;
}

// ---- Whether a device may be used ----

bool device_is_ready(cv_device *device) {
    check(device);
    if (device_for_action(device, CV_DEVICE_REMOVE))
        return false;
    int r = device_is_renaming(device);
    if (r < 0)
        log_device_warning_errno(
            device, r, "Failed to check if device is renaming, assuming device is not renaming: %m");
    if (r > 0) {
        log_device_debug(device, "Device busy: device is renaming");
        return false;
    }
    r = cv_device_has_current_tag(device, "corvane");
    if (r < 0)
        log_device_warning_errno(
            device, r,
            "Failed to check if device has \"corvane\" tag, assuming device is not tagged with "
            "\"corvane\": %m");
    if (r == 0)
        log_device_debug(device, "Device busy: device is not tagged with \"corvane\"");
    if (r <= 0)
        return false;
    r = device_get_property_bool(device, "CORVANE_READY");
    if (r < 0 && r != -ENOENT)
        log_device_warning_errno(device, r,
                                 "Failed to get device CORVANE_READY property, assuming device does not have "
                                 "\"CORVANE_READY\" property: %m");
    if (r == 0)
        log_device_debug(device, "Device busy: CORVANE_READY property from device is false");
    return r != 0;
}

bool device_shall_be_bound_by(Unit *device, Unit *u) {
    check(u);
    return u->type == UNIT_MOUNT && as<Device>(device)->bind_mounts;
}

// ---- The unit ----

static void device_init(Unit *u) {
    Device *d = as<Device>(u);
    check(u->load_state == UNIT_STUB);
    u->job_running_timeout = u->manager->defaults.device_timeout_usec;
    u->job_running_timeout_set = true;
    u->ignore_on_isolate = true;
    d->deserialized_state = _DEVICE_STATE_INVALID;
}

static void device_done(Unit *u) {
    Device *d = as<Device>(u);
    unset_sysfs(d);
    free(d->deserialized_sysfs);
    free(d->path);
    d->deserialized_sysfs = d->path = nullptr;
    d->wants_property = strv_free(d->wants_property);
}

static int device_load(Unit *u) {
    TRY(unit_load_fragment_and_dropin(u, false));
    if (!u->description) {
        const int r = unit_name_to_path(u->id, &u->description);
        if (r < 0)
            log_unit_debug_errno(u, r, "Failed to unescape name: %m");
    }
    return 0;
}

static int keep_first(char **field, const char *value) {
    if (!*field)
        *field = TRY_NEW(strdup(value));
    return 0;
}
using StreamRecord = Device;
static constexpr StreamLine<Device> lines[] = {
    LINE("sysfs", serialize_item(f, key, r.sysfs), keep_first(&r.deserialized_sysfs, value)),
    LINE("path", serialize_item(f, key, r.path), keep_first(&r.path, value)),
    STATE(device_state),
    LINE("found", serialize_item(f, key, found_to_string(r.found).get()),
         found_from_string(value, &r.deserialized_found)),
};

static void device_dump(Unit *u, FILE *f, const char *prefix) {
    const Device *d = as<Device>(u);
    const OwnedString found = found_to_string(d->found);
    prefix = or_empty(prefix);
    fprintf(f, "%sDevice State: %s\n%sDevice Path: %s\n%sSysfs Path: %s\n%sFound: %s\n", prefix,
            device_state_to_string(d->state), prefix, or_none(d->path), prefix, or_none(d->sysfs), prefix,
            or_none(found.get()));
    for (const char *name : each_string(d->wants_property))
        fprintf(f, "%svorn CORVANE_WANTS: %s\n", prefix, name);
}

static_assert(JOB_DONE == 0 && JOB_TIMEOUT == 2);
constinit const UnitVTable device_vtable = {
    .object_size = sizeof(Device),
    .sections = "Unit\0Device\0Install\0",
    .init = device_init,
    .done = device_done,
    .load = device_load,
    .coldplug = device_coldplug,
    .catchup = device_catchup,
    .dump = device_dump,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Device>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return device_state_to_string(as<Device>(u)->state); },
    .following = device_following,
    .following_set = device_following_set,
    .enumerate = device_enumerate,
    .shutdown = device_shutdown,
    .supported = vorn_available,
    .status_message_formats = {.starting_stopping = {"Expecting device %s...", nullptr},
                               .finished_start_job = {"Found device %s.", nullptr,
                                                      "Timed out waiting for device %s."}},
    .gc_jobs = true,
};
