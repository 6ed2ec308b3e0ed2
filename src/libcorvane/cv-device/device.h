#pragma once
// Devices as the kernel and the device manager know them: names and numbers, place in the tree, properties,
// tags, links below /dev, and attributes. Nearly everything is read when it is first asked for and kept in
// the record.
//
// Texts and records that a call gives out belong to the device, unless it is one of the constructors.
// -ENOENT: the device has no such thing. Iterations end with NULL, also when the device has changed
// meanwhile.
#include "basic/identifier-type.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <dirent.h>
#include <errno.h>
#include <stdint.h>
#include <sys/stat.h>
#include <sys/types.h>

struct Hashmap;
struct cv_device;

enum cv_device_action : int {
    CV_DEVICE_ADD,
    CV_DEVICE_REMOVE,
    CV_DEVICE_CHANGE,
    CV_DEVICE_MOVE,
    CV_DEVICE_ONLINE,
    CV_DEVICE_OFFLINE,
    CV_DEVICE_BIND,
    CV_DEVICE_UNBIND,
    _CV_DEVICE_ACTION_MAX,
    _CV_DEVICE_ACTION_INVALID = -EINVAL,
};

CV_API_BEGIN
cv_device *cv_device_ref(cv_device *device);
cv_device *cv_device_unref(cv_device *device);

// New records. -ENODEV: there is no such device, -ENXIO: another one has taken its place.
int cv_device_new_from_syspath(cv_device **ret, const char *syspath);
int cv_device_new_from_path(cv_device **ret, const char *path);          // below /dev, or a way into /sys
int cv_device_new_from_devnum(cv_device **ret, char type, dev_t devnum); // type: 'b' or 'c'
int cv_device_new_from_stat_rdev(cv_device **ret, const struct stat *status);
int cv_device_new_from_devname(cv_device **ret, const char *devname);
int cv_device_new_from_subsystem_sysname(cv_device **ret, const char *subsystem, const char *sysname);
int cv_device_new_from_device_id(cv_device **ret, const char *id);
int cv_device_new_from_ifname(cv_device **ret, const char *ifname);
int cv_device_new_from_ifindex(cv_device **ret, int ifindex);
int cv_device_new_child(cv_device **ret, cv_device *parent, const char *suffix);

int cv_device_get_syspath(cv_device *device, const char **ret);
int cv_device_get_devpath(cv_device *device, const char **ret); // the same without "/sys"
int cv_device_get_sysname(cv_device *device, const char **ret);
int cv_device_get_sysnum(cv_device *device, const char **ret); // the digits at the end of the name
int cv_device_get_subsystem(cv_device *device, const char **ret);
int cv_device_get_driver(cv_device *device, const char **ret);
int cv_device_get_devtype(cv_device *device, const char **ret); // 1 when there is one
int cv_device_get_devname(cv_device *device, const char **ret); // the path of its node
int cv_device_get_devnum(cv_device *device, dev_t *ret);
int cv_device_get_ifindex(cv_device *device, int *ret);
int cv_device_get_diskseq(cv_device *device, uint64_t *ret);
// Of the event that the record comes from.
int cv_device_get_action(cv_device *device, cv_device_action *ret);
int cv_device_get_seqnum(cv_device *device, uint64_t *ret);
int cv_device_get_trigger_uuid(cv_device *device, cv_id128_t *ret); // -ENODATA: nobody asked for the event

int cv_device_get_parent(cv_device *child, cv_device **ret);
int cv_device_get_parent_with_subsystem_devtype(cv_device *child, const char *subsystem, const char *devtype,
                                                cv_device **ret);
cv_device *cv_device_get_child_first(cv_device *device, const char **ret_suffix);
cv_device *cv_device_get_child_next(cv_device *device, const char **ret_suffix);
int device_opendir(cv_device *device, const char *subdir, DIR **ret);

// What the device manager found out about the device.
int cv_device_get_is_initialized(cv_device *device);                  // 1 or 0
int cv_device_get_usec_initialized(cv_device *device, uint64_t *ret); // -EBUSY: not initialised yet
int cv_device_get_usec_since_initialized(cv_device *device, uint64_t *ret);

const char *cv_device_get_property_first(cv_device *device, const char **ret_value);
const char *cv_device_get_property_next(cv_device *device, const char **ret_value);
int cv_device_get_property_value(cv_device *device, const char *key, const char **ret);
int device_get_property_int(cv_device *device, const char *key, int *ret);
int device_get_property_bool(cv_device *device, const char *key); // 1 or 0
// 1 when it is found; a map of texts speaks for the device where that lacks the property.
int device_get_property_value_with_fallback(cv_device *device, const char *key, Hashmap *extra,
                                            const char **ret);
int device_is_renaming(cv_device *device); // 1: its name is about to change
int device_get_vendor_string(cv_device *device, const char **ret);
int device_get_model_string(cv_device *device, const char **ret);

const char *cv_device_get_tag_first(cv_device *device);
const char *cv_device_get_tag_next(cv_device *device);
int cv_device_has_tag(cv_device *device, const char *tag);
// Only the tags that the device still had when it was last processed.
const char *cv_device_get_current_tag_first(cv_device *device);
const char *cv_device_get_current_tag_next(cv_device *device);
int cv_device_has_current_tag(cv_device *device, const char *tag);

const char *cv_device_get_devlink_first(cv_device *device);
const char *cv_device_get_devlink_next(cv_device *device);

// Attributes are files below the device's folder. The first call of the iteration tells errors in errno.
const char *cv_device_get_sysattr_first(cv_device *device);
const char *cv_device_get_sysattr_next(cv_device *device);
int cv_device_get_sysattr_value(cv_device *device, const char *name, const char **ret);
int device_get_sysattr_int(cv_device *device, const char *name, int *ret); // 1 for a positive number
int device_get_sysattr_unsigned(cv_device *device, const char *name, unsigned *ret); // 1 for any but 0
int device_get_sysattr_bool(cv_device *device, const char *name);                    // 1 or 0
// Without a value only what was read before is forgotten.
int cv_device_set_sysattr_value(cv_device *device, const char *name, const char *value);
int cv_device_set_sysattr_valuef(cv_device *device, const char *name, const char *format, ...)
    __attribute__((format(printf, 3, 4)));

// Ask the kernel to send an event; the second one marks it.
int cv_device_trigger(cv_device *device, cv_device_action action);
int cv_device_trigger_with_uuid(cv_device *device, cv_device_action action, cv_id128_t *ret);
// A descriptor of the node, which is certain to be this very device. -ENOEXEC: the device has no node.
int cv_device_open(cv_device *device, int flags);
CV_API_END

using OwnedDevice = Owned<cv_device, cv_device_unref>;
