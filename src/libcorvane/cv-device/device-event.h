#pragma once
// Devices as lists of KEY=value, the way events carry them; and what the device manager does with such
// records.
#include "fundamental/api.h"
#include "libcorvane/cv-device/device.h"

#include <stddef.h>

CV_API_BEGIN
const char *device_action_to_string(cv_device_action action);
cv_device_action device_action_from_string(const char *name);
void dump_device_action_table(void);
bool device_for_action(cv_device *device, cv_device_action action);
void log_device_uevent(cv_device *device, const char *text); // a line for debugging

// Complete records. The vector's entries are changed.
int device_new_from_nulstr(cv_device **ret, const char *list, size_t length);
int device_new_from_strv(cv_device **ret, char **entries);

// Apply one entry, and complete the record after the last one. Device numbers come in two entries.
int device_append(cv_device *device, char *entry, const char **major_text, const char **minor_text);
int device_amend(cv_device *device, const char *key, const char *value);
int device_verify(cv_device *device);

// All properties, kept in the record until they change. The length leaves out the NUL that ends the list.
int device_get_properties_nulstr(cv_device *device, const char **ret_list, size_t *ret_length);
int device_get_properties_strv(cv_device *device, char ***ret);

// Without a value the property is removed. Keys that begin with a dot never reach the database.
int device_add_property(cv_device *device, const char *key, const char *value);
int device_add_propertyf(cv_device *device, const char *key, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
void device_set_action(cv_device *device, cv_device_action action);
void device_seal(cv_device *device);
int device_clone_with_db(cv_device *device, cv_device **ret);

int device_get_devnode_mode(cv_device *device, mode_t *ret);
int device_get_devnode_uid(cv_device *device, uid_t *ret);
int device_get_devnode_gid(cv_device *device, gid_t *ret);
CV_API_END
