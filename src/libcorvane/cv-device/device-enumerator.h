#pragma once
// Lists devices by filters, in a fixed order. The first call of an iteration looks them up; changed filters
// make it look again. What it gives out belongs to the enumerator.
//
// Filters return 1 when they changed something. Patterns are those of a shell.
#include "fundamental/api.h"
#include "libcorvane/cv-device/device.h"

#include <stddef.h>

struct cv_device_enumerator;

enum MatchInitializedType : int {
    MATCH_INITIALIZED_NO,
    MATCH_INITIALIZED_YES,
    MATCH_INITIALIZED_ALL,
    MATCH_INITIALIZED_COMPAT, // initialised ones, and those that the device manager has nothing to do for
    _MATCH_INITIALIZED_MAX,
};

CV_API_BEGIN
int cv_device_enumerator_new(cv_device_enumerator **ret);
cv_device_enumerator *cv_device_enumerator_ref(cv_device_enumerator *enumerator);
cv_device_enumerator *cv_device_enumerator_unref(cv_device_enumerator *enumerator);

int cv_device_enumerator_add_match_subsystem(cv_device_enumerator *enumerator, const char *subsystem,
                                             int match);
int cv_device_enumerator_add_match_sysattr(cv_device_enumerator *enumerator, const char *sysattr,
                                           const char *value, int match);
// One of these properties must match, and all of the required ones.
int cv_device_enumerator_add_match_property(cv_device_enumerator *enumerator, const char *property,
                                            const char *value);
int cv_device_enumerator_add_match_property_required(cv_device_enumerator *enumerator, const char *property,
                                                     const char *value);
int cv_device_enumerator_add_match_sysname(cv_device_enumerator *enumerator, const char *sysname);
int cv_device_enumerator_add_nomatch_sysname(cv_device_enumerator *enumerator, const char *sysname);
int cv_device_enumerator_add_match_tag(cv_device_enumerator *enumerator, const char *tag);
// The device and all below it. The second one keeps the parents that were added before.
int cv_device_enumerator_add_match_parent(cv_device_enumerator *enumerator, cv_device *parent);
int device_enumerator_add_match_parent_incremental(cv_device_enumerator *enumerator, cv_device *parent);
int cv_device_enumerator_allow_uninitialized(cv_device_enumerator *enumerator);
int device_enumerator_add_match_is_initialized(cv_device_enumerator *enumerator, MatchInitializedType type);
// Devices of these subsystems come first, with the devices they hang on.
int device_enumerator_add_prioritized_subsystem(cv_device_enumerator *enumerator, const char *subsystem);

// NULL: there is none, or the look-up failed. The functions that only look up tell which.
cv_device *cv_device_enumerator_get_device_first(cv_device_enumerator *enumerator);
cv_device *cv_device_enumerator_get_device_next(cv_device_enumerator *enumerator);
// Modules, buses and drivers.
cv_device *cv_device_enumerator_get_subsystem_first(cv_device_enumerator *enumerator);
cv_device *cv_device_enumerator_get_subsystem_next(cv_device_enumerator *enumerator);

// In steps: look up, add devices of one's own, and go through whatever there is.
int device_enumerator_scan_devices(cv_device_enumerator *enumerator);
int device_enumerator_scan_subsystems(cv_device_enumerator *enumerator);
int device_enumerator_scan_devices_and_subsystems(cv_device_enumerator *enumerator);
int device_enumerator_add_device(cv_device_enumerator *enumerator, cv_device *device); // 1: added
int device_enumerator_add_parent_devices(cv_device_enumerator *enumerator, cv_device *device);
cv_device *device_enumerator_get_first(cv_device_enumerator *enumerator);
cv_device *device_enumerator_get_next(cv_device_enumerator *enumerator);
cv_device **device_enumerator_get_devices(cv_device_enumerator *enumerator, size_t *ret_count);
void device_enumerator_unref_devices(cv_device_enumerator *enumerator);
CV_API_END

using OwnedDeviceEnumerator = Owned<cv_device_enumerator, cv_device_enumerator_unref>;
