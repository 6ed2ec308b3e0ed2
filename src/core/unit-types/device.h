#pragma once
// A device that the device manager or the tables of mounts and swap areas tell of.
#include "core/units/unit.h"
#include "fundamental/flags.h"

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
