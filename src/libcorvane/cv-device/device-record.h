#pragma once
// The record behind a device, what fills it, and what the device manager does with it.
#include "basic/collections/hash-containers.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-units.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device.h"

struct cv_device {
    uint32_t n_ref = 1;
    uint32_t database_version = 0; // 0: the entry doesn't tell current tags from old ones
    OwnedDevice parent;

    // Changes are counted, so that an iteration never goes on over a changed container.
    OwnedOrderedHashmap properties;
    Iterator properties_iterator = ITERATOR_START;
    uint64_t properties_generation = 0, properties_iterator_generation = 0;
    OwnedOrderedHashmap properties_db; // those that the database keeps

    OwnedHashmap sysattr_values; // NULL for an attribute that doesn't exist
    OwnedSet sysattrs;
    Iterator sysattrs_iterator = ITERATOR_START;

    OwnedSet all_tags, current_tags;
    Iterator all_tags_iterator = ITERATOR_START, current_tags_iterator = ITERATOR_START;
    uint64_t all_tags_iterator_generation = 0, current_tags_iterator_generation = 0, tags_generation = 0;

    OwnedSet devlinks;
    Iterator devlinks_iterator = ITERATOR_START;
    uint64_t devlinks_generation = 0, devlinks_iterator_generation = 0;
    int devlink_priority = 0;

    OwnedHashmap children; // by their paths below this device
    Iterator children_iterator = ITERATOR_START;
    bool children_enumerated = false;

    int ifindex = 0;
    OwnedString devtype, devname;
    dev_t devnum = 0;

    OwnedBlock<char *> properties_strv; // points into the next one
    OwnedString properties_nulstr;
    size_t properties_nulstr_len = 0;

    OwnedString syspath;
    const char *devpath = nullptr; // in syspath
    const char *sysnum = nullptr;  // in sysname
    OwnedString sysname, subsystem, driver_subsystem, driver, device_id;

    usec_t usec_initialized = 0;
    mode_t devmode = static_cast<mode_t>(-1);
    uid_t devuid = static_cast<uid_t>(-1);
    gid_t devgid = static_cast<gid_t>(-1);
    uint64_t diskseq = 0;
    cv_device_action action = _CV_DEVICE_ACTION_INVALID;
    uint64_t seqnum = 0;

    // What has been looked for already, also when nothing was found.
    bool parent_set : 1 = false;
    bool sysattrs_read : 1 = false;
    bool subsystem_set : 1 = false;
    bool driver_set : 1 = false;
    bool uevent_loaded : 1 = false;
    bool db_loaded : 1 = false;

    bool property_tags_outdated : 1 = false;
    bool property_devlinks_outdated : 1 = false;
    bool properties_buf_outdated : 1 = false;
    bool is_initialized : 1 = false;
    bool sealed : 1 = false; // complete: nothing more is read
    bool db_persist : 1 = false;
};

CV_API_BEGIN
int device_new_aux(cv_device **ret);
int device_new_from_syspath(cv_device **ret, const char *syspath, bool strict); // strict: only below "/sys/"
int device_new_from_main_ifname(cv_device **ret, const char *ifname);
int device_new_from_mode_and_devnum(cv_device **ret, mode_t mode, dev_t devnum);

// Store a checked value with its property. After a failure the record is as before.
int device_set_syspath(cv_device *device, const char *path, bool verify);
int device_set_devtype(cv_device *device, const char *devtype);
int device_set_subsystem(cv_device *device, const char *subsystem);
int device_set_drivers_subsystem(cv_device *device);
int device_set_driver(cv_device *device, const char *driver);
int device_set_ifindex(cv_device *device, const char *text);
int device_set_devname(cv_device *device, const char *devname);
int device_set_devmode(cv_device *device, const char *text);
int device_set_devnum(cv_device *device, const char *major_text, const char *minor_text);
int device_set_diskseq(cv_device *device, const char *text);
int device_set_usec_initialized(cv_device *device, usec_t when);
int device_add_property_aux(cv_device *device, const char *key, const char *value, bool db);

int device_read_uevent_file(cv_device *device);
int device_properties_prepare(cv_device *device); // reads everything that gives properties
// Whether it only tells what tags or links the device had last: it has none any more.
bool device_property_is_over(const cv_device *device, const char *key);
uint64_t device_get_properties_generation(cv_device *device);
uint64_t device_get_tags_generation(cv_device *device);
uint64_t device_get_devlinks_generation(cv_device *device);

int device_add_tag(cv_device *device, const char *tag, bool both); // both: it is a current one, too
void device_remove_tag(cv_device *device, const char *tag);        // from the current ones
void device_cleanup_tags(cv_device *device);

int device_add_devlink(cv_device *device, const char *devlink);    // 1: new
int device_remove_devlink(cv_device *device, const char *devlink); // 1: removed
bool device_has_devlink(cv_device *device, const char *devlink);
void device_cleanup_devlinks(cv_device *device);
int device_get_devlink_priority(cv_device *device, int *ret);
int device_set_devlink_priority(cv_device *device, int priority);

int device_cache_sysattr_value(cv_device *device, const char *name, char *value); // takes it over on success
// -ESTALE: not read yet.
int device_get_cached_sysattr_value(cv_device *device, const char *name, const char **ret);
void device_remove_cached_sysattr_value(cv_device *device, const char *name);
void device_clear_sysattr_cache(cv_device *device);

// "NAME=value" for the journal; NULL when there is none.
char **device_make_log_fields(cv_device *device);
CV_API_END

// The path of a name below /dev.
int mangle_devname(const char *name, char **ret);
// Ends the next line of a text and moves on behind it. What comes after the last line end doesn't count.
char *next_device_line(char **cursor);
