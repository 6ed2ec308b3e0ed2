// Who a device is: what its path, its "uevent" file and its links to subsystem and driver say.
#include "basic/files/file-reading.h"
#include "basic/files/link-targets.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-record.h"

#include <sys/sysmacros.h>

static int handle_uevent_pair(cv_device *device, const char *key, const char *value, const char **major_text,
                              const char **minor_text) {
    static constexpr struct {
        const char *key;
        int (*set)(cv_device *device, const char *value);
    } setters[] = {
        {"DEVTYPE", device_set_devtype}, {"IFINDEX", device_set_ifindex}, {"DEVNAME", device_set_devname},
        {"DEVMODE", device_set_devmode}, {"DISKSEQ", device_set_diskseq},
    };
    if (streq(key, "MAJOR")) {
        *major_text = value;
        return 0;
    }
    if (streq(key, "MINOR")) {
        *minor_text = value;
        return 0;
    }
    for (const auto &setter : setters)
        if (streq(key, setter.key))
            return setter.set(device, value);
    return device_add_property_aux(device, key, value, false);
}

int device_read_uevent_file(cv_device *device) {
    check(device);
    if (device->uevent_loaded || device->sealed)
        return 0;
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    const OwnedString path = TRY_NEW(path_join(syspath, "uevent"));
    device->uevent_loaded = true;

    OwnedString contents;
    int r = read_full_virtual_file(path.get(), Out(contents), nullptr);
    if (r == -EACCES || r == -ENODEV || r == -ENXIO || r == -ENOENT) // it may be gone, or have no such file
        return 0;
    if (r < 0)
        return log_device_debug_errno(device, r, "cv-device: Failed to read uevent file '%s': %m",
                                      path.get());

    const char *major_text = nullptr, *minor_text = nullptr;
    char *cursor = contents.get();
    while (char *line = next_device_line(&cursor)) {
        char *equals = strchr(line + 1, '=');
        if (!equals) {
            log_device_debug(device, "cv-device: Invalid uevent line '%s', ignoring", line);
            continue;
        }
        *equals = 0;
        r = handle_uevent_pair(device, line, equals + 1, &major_text, &minor_text);
        if (r < 0)
            log_device_debug_errno(device, r,
                                   "cv-device: Failed to handle uevent entry '%s=%s', ignoring: %m", line,
                                   equals + 1);
    }
    if (major_text) {
        r = device_set_devnum(device, major_text, minor_text);
        if (r < 0)
            log_device_debug_errno(
                device, r, "cv-device: Failed to set 'MAJOR=%s' or 'MINOR=%s' from '%s', ignoring: %m",
                major_text, or_none(minor_text), path.get());
    }
    return 0;
}

static int give(const char *text, const char **ret) {
    if (!text)
        return -ENOENT;
    if (ret)
        *ret = text;
    return 0;
}

int cv_device_get_syspath(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    return give(device->syspath.get(), ret);
}

int cv_device_get_devpath(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    return give(device->devpath, ret);
}

static int device_set_sysname_and_sysnum(cv_device *device) {
    const char *slash = device->devpath ? strrchr(device->devpath, '/') : nullptr;
    if (!slash || !slash[1])
        return -EINVAL;
    OwnedString sysname = TRY_NEW(copy_text(slash + 1));
    string_replace_char(sysname.get(), '!', '/'); // a slash can't be in a file's name
    const size_t length = strlen(sysname.get()), digits = strspn_from_end(sysname.get(), DIGITS);
    device->sysnum = digits > 0 && digits < length ? sysname.get() + length - digits : nullptr;
    device->sysname.reset(sysname.release());
    return 0;
}

int cv_device_get_sysname(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    if (!device->sysname)
        TRY(device_set_sysname_and_sysnum(device));
    return give(device->sysname.get(), ret);
}

int cv_device_get_sysnum(cv_device *device, const char **ret) {
    TRY(cv_device_get_sysname(device, nullptr));
    return give(device->sysnum, ret);
}

int device_set_drivers_subsystem(cv_device *device) {
    check(device);
    const char *devpath;
    TRY(cv_device_get_devpath(device, &devpath));
    const char *drivers = strstr(devpath, "/drivers/");
    if (!drivers)
        drivers = endswith(devpath, "/drivers");
    if (!drivers)
        return -EINVAL;
    const char *bus = drivers;
    while (bus > devpath && bus[-1] != '/')
        bus--;
    if (bus == drivers)
        return -EINVAL;
    OwnedString name = TRY_NEW(OwnedString(strndup(bus, static_cast<size_t>(drivers - bus))));
    TRY(device_set_subsystem(device, "drivers"));
    device->driver_subsystem.reset(name.release());
    return 0;
}

// Devices that have no link to a subsystem belong to one by their place.
static int set_subsystem_by_place(cv_device *device) {
    const auto below = [&](const char *folder) {
        return !is_empty(path_startswith(device->devpath, folder));
    };
    if (below("/module"))
        return device_set_subsystem(device, "module");
    if (strstr(device->syspath.get(), "/drivers/") || endswith(device->syspath.get(), "/drivers"))
        return device_set_drivers_subsystem(device);
    if (below("/bus") || below("/class"))
        return device_set_subsystem(device, "subsystem");
    device->subsystem_set = true;
    return 0;
}

// The name of what a link in the device's folder points to; 0 without such a link.
static int read_link_name(cv_device *device, const char *link, char **ret) {
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    const OwnedString path = TRY_NEW(path_join(syspath, link));
    const int r = readlink_value(path.get(), ret);
    return r == -ENOENT ? 0 : r < 0 ? r : 1;
}

int cv_device_get_subsystem(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    if (!device->subsystem_set) {
        const char *devpath;
        TRY(cv_device_get_devpath(device, &devpath));
        OwnedString subsystem;
        int r = read_link_name(device, "subsystem", Out(subsystem));
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: Failed to read subsystem for %s: %m",
                                          devpath);
        r = r > 0 ? device_set_subsystem(device, subsystem.get()) : set_subsystem_by_place(device);
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: Failed to set subsystem for %s: %m",
                                          devpath);
    }
    return give(device->subsystem.get(), ret);
}

int cv_device_get_driver(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    if (!device->driver_set) {
        OwnedString driver;
        int r = read_link_name(device, "driver", Out(driver));
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: readlink(\"%s/driver\") failed: %m",
                                          or_none(device->syspath.get()));
        r = device_set_driver(device, driver.get());
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: Failed to set driver \"%s\": %m",
                                          or_none(driver.get()));
    }
    return give(device->driver.get(), ret);
}

int cv_device_get_devtype(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    TRY(device_read_uevent_file(device));
    TRY(give(device->devtype.get(), ret));
    return 1;
}

int cv_device_get_devname(cv_device *device, const char **ret) {
    check_return(device, -EINVAL);
    TRY(device_read_uevent_file(device));
    return give(device->devname.get(), ret);
}

// A number that the record holds, or -ENOENT.
template <typename Number> static int give_number(Number value, bool there, Number *ret) {
    if (!there)
        return -ENOENT;
    if (ret)
        *ret = value;
    return 0;
}

int cv_device_get_devnum(cv_device *device, dev_t *ret) {
    check_return(device, -EINVAL);
    TRY(device_read_uevent_file(device));
    return give_number(device->devnum, major(device->devnum) > 0, ret);
}

int cv_device_get_ifindex(cv_device *device, int *ret) {
    check_return(device, -EINVAL);
    TRY(device_read_uevent_file(device));
    return give_number(device->ifindex, device->ifindex > 0, ret);
}

int cv_device_get_diskseq(cv_device *device, uint64_t *ret) {
    check_return(device, -EINVAL);
    TRY(device_read_uevent_file(device));
    return give_number(device->diskseq, device->diskseq > 0, ret);
}

int cv_device_get_action(cv_device *device, cv_device_action *ret) {
    check_return(device, -EINVAL);
    return give_number(device->action, device->action >= 0, ret);
}

int cv_device_get_seqnum(cv_device *device, uint64_t *ret) {
    check_return(device, -EINVAL);
    return give_number(device->seqnum, device->seqnum > 0, ret);
}
