#pragma once
// A device that the device manager or the tables of mounts and swap areas tell of.
#include "core/manager/manager.h"
#include "core/units/unit.h"
#include "fundamental/flags.h"
#include "libcorvane/cv-device/device.h"

// Who reports a device at the moment.
enum DeviceFound : unsigned {
    DEVICE_NOT_FOUND = 0,
    DEVICE_FOUND_VORN = 1u << 0, // the device manager, and the device is ready
    DEVICE_FOUND_MOUNT = 1u << 1,
    DEVICE_FOUND_SWAP = 1u << 2,
    DEVICE_FOUND_MASK = DEVICE_FOUND_VORN | DEVICE_FOUND_MOUNT | DEVICE_FOUND_SWAP,
};
CV_FLAGS(DeviceFound);

struct Device {
    static constexpr UnitType unit_type = UNIT_DEVICE;
    Unit meta;

    char *sysfs, *deserialized_sysfs;
    char *path; // what the unit was made for
    ListLinks<Device> same_sysfs;

    DeviceState state, deserialized_state;
    DeviceFound found, deserialized_found;
    DeviceFound enumerated_found; // reported before the manager ran
    bool bind_mounts;
    char **wants_property; // the units that the device asked for last
};

CV_API_BEGIN
// The table of mounts or swap areas names a device node, or does so no longer.
void device_found_node(Manager *m, const char *node, DeviceFound found, DeviceFound mask);
bool device_shall_be_bound_by(Unit *device, Unit *u); // whether a mount ends with the device
CV_API_END

// Between the units and what the device manager reports.
void device_update_found_one(Device *d, DeviceFound found, DeviceFound mask);
void device_update_found_by_sysfs(Manager *m, const char *sysfs, DeviceFound found, DeviceFound mask);
int device_set_sysfs(Device *d, const char *sysfs);
bool device_is_ready(cv_device *device);
void device_enumerate(Manager *m);
void device_shutdown(Manager *m);
