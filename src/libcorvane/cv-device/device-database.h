#pragma once
// What the device manager keeps about each device: a small file below /run/vorn/data, named by the device's
// id, and an index of tags below /run/vorn/tags. That a file exists means that the device is initialised.
#include "fundamental/api.h"
#include "libcorvane/cv-device/device.h"

CV_API_BEGIN
// "b8:0", "n2" or "+sound:card0"; cv_device_new_from_device_id() finds the device again.
int device_get_device_id(cv_device *device, const char **ret);

// Read the entry once; a missing one is no error. Complete records are read only with force.
int device_read_db_internal(cv_device *device, bool force);
int device_read_db_internal_filename(cv_device *device, const char *path);

// For the device manager.
int device_update_db(cv_device *device);
int device_delete_db(cv_device *device);
int device_tag(cv_device *device, const char *tag, bool add);
int device_tag_index(cv_device *device, cv_device *device_old, bool add); // all tags; removes those it lost
void device_set_is_initialized(cv_device *device);
void device_set_db_persist(cv_device *device);
int device_ensure_usec_initialized(cv_device *device, cv_device *device_old);
CV_API_END

inline int device_read_db(cv_device *device) { return device_read_db_internal(device, false); }
