// Finds the device behind a path, a number or a name.
#include "basic/files/device-paths.h"
#include "basic/files/file-kinds.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-record.h"
#include "libcorvane/cv-netlink/link-helpers.h"

#include <sys/sysmacros.h>
#include <unistd.h>

constexpr __fsword_t SYSFS_MAGIC = 0x62656572;
constexpr size_t SUBSYSTEM_MAX = 255;

static bool sysfs_is_verified() {
    const int r = getenv_bool_secure("CORVANE_DEVICE_VERIFY_SYSFS");
    if (r < 0 && r != -ENXIO)
        log_debug_errno(r, "Failed to parse $CORVANE_DEVICE_VERIFY_SYSFS value: %m");
    return r != 0;
}

// A folder that the kernel made for a device.
static int verify_device_folder(cv_device *device, int fd, const char *syspath) {
    if (path_startswith(syspath, "/sys/devices")) {
        if (faccessat(fd, "uevent", F_OK, 0) < 0) {
            if (errno == ENOENT) // quite common: a folder of attributes
                return -ENODEV;
            if (errno == ENOTDIR)
                return log_device_debug_errno(device, synthetic_errno(ENODEV),
                                              "cv-device: the syspath \"%s\" is not a directory.", syspath);
            return log_device_debug_errno(device, errno, "cv-device: cannot find uevent file for %s: %m",
                                          syspath);
        }
    } else {
        struct stat status;
        if (fstat(fd, &status) < 0)
            return log_device_debug_errno(
                device, errno, "cv-device: failed to check if syspath \"%s\" is a directory: %m", syspath);
        if (!S_ISDIR(status.st_mode))
            return log_device_debug_errno(device, synthetic_errno(ENODEV),
                                          "cv-device: the syspath \"%s\" is not a directory.", syspath);
    }
    if (!sysfs_is_verified())
        return 0;
    const int r = is_fs_type_at(fd, nullptr, SYSFS_MAGIC);
    if (r < 0)
        return log_device_debug_errno(
            device, r, "cv-device: failed to check if syspath \"%s\" is backed by sysfs.", syspath);
    if (r == 0)
        return log_device_debug_errno(device, synthetic_errno(ENODEV),
                                      "cv-device: the syspath \"%s\" is outside of sysfs, refusing.",
                                      syspath);
    return 0;
}

// Opens a path and tells where it leads. The kernel knows that at once; without /proc each component is
// looked at.
static int open_resolved(const char *given, char **ret_path, int *ret_fd) {
    OwnedFd fd(open(given, O_PATH | O_CLOEXEC));
    if (!fd)
        return -errno;
    OwnedString path;
    if (fd_get_path(fd.get(), Out(path)) < 0 || !path_is_absolute(path.get()))
        return chase(given, nullptr, ChaseFlags{}, ret_path, ret_fd);
    if (endswith(path.get(), " (deleted)")) // just now
        return -ENOENT;
    *ret_path = path.release();
    *ret_fd = fd.release();
    return 0;
}

// The device's own path, without links on the way.
static int resolve_syspath(cv_device *device, const char *given, char **ret) {
    OwnedString path;
    OwnedFd fd;
    int r = open_resolved(given, Out(path), Out(fd));
    if (r == -ENOENT)
        return log_device_debug_errno(device, synthetic_errno(ENODEV),
                                      "cv-device: Failed to chase symlinks in \"%s\".", given);
    if (r < 0)
        return log_device_debug_errno(device, r, "cv-device: Failed to get target of '%s': %m", given);

    if (!path_startswith(path.get(), "/sys")) { // /sys itself can be a link
        OwnedString real_sys;
        r = chase("/sys", nullptr, ChaseFlags{}, Out(real_sys), nullptr);
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: Failed to chase symlink /sys: %m");
        const char *rest = path_startswith(path.get(), real_sys.get());
        if (!rest)
            return log_device_debug_errno(
                device, synthetic_errno(ENODEV),
                "cv-device: Canonicalized path '%s' does not starts with sysfs mount point '%s'", path.get(),
                real_sys.get());
        OwnedString below_sys = path_join("/sys", rest);
        if (!below_sys)
            return log_oom_debug();
        path.reset(path_simplify(below_sys.release()));
    }
    TRY(verify_device_folder(device, fd.get(), path.get()));
    *ret = path.release();
    return 0;
}

int device_set_syspath(cv_device *device, const char *given, bool verify) {
    check(device && given);
    OwnedString path;
    if (verify) {
        TRY(resolve_syspath(device, given, Out(path)));
    } else {
        if (!startswith(given, "/sys/"))
            return log_device_debug_errno(device, synthetic_errno(EINVAL),
                                          "cv-device: Syspath '%s' is not a subdirectory of /sys", given);
        path = TRY_NEW(copy_text(given));
        path_simplify(path.get());
    }
    const char *devpath = startswith(path.get(), "/sys");
    if (!devpath || devpath[0] != '/')
        return log_device_debug_errno(device, synthetic_errno(ENODEV),
                                      "cv-device: \"/sys\" alone is not a valid device path.");
    const int r = device_add_property_aux(device, "DEVPATH", devpath, false);
    if (r < 0)
        return log_device_debug_errno(
            device, r, "cv-device: Failed to add \"DEVPATH\" property for device \"%s\": %m", devpath);

    device->syspath.reset(path.release());
    device->devpath = devpath;
    device->sysnum = nullptr;
    device->sysname.reset();
    return 0;
}

int device_new_from_syspath(cv_device **ret, const char *syspath, bool strict) {
    check(ret && syspath);
    if (strict && !startswith(syspath, "/sys/"))
        return -EINVAL;
    OwnedDevice device;
    TRY(device_new_aux(Out(device)));
    TRY(device_set_syspath(device.get(), syspath, true));
    *ret = device.release();
    return 0;
}

int cv_device_new_from_syspath(cv_device **ret, const char *syspath) {
    check_return(ret, -EINVAL);
    check_return(syspath, -EINVAL);
    return device_new_from_syspath(ret, syspath, true);
}

int cv_device_new_from_path(cv_device **ret, const char *path) {
    check_return(ret, -EINVAL);
    check_return(path, -EINVAL);
    return path_startswith(path, "/dev") ? cv_device_new_from_devname(ret, path)
                                         : device_new_from_syspath(ret, path, false);
}

int device_new_from_mode_and_devnum(cv_device **ret, mode_t mode, dev_t devnum) {
    check(ret);
    const char *kind = S_ISCHR(mode) ? "char" : S_ISBLK(mode) ? "block" : nullptr;
    if (!kind)
        return -ENOTTY;
    if (major(devnum) == 0)
        return -ENODEV;
    char path[64];
    snprintf(path, sizeof path, "/sys/dev/%s/%u:%u", kind, major(devnum), minor(devnum));
    OwnedDevice device;
    TRY(device_new_from_syspath(Out(device), path, true));

    dev_t found;
    int r = cv_device_get_devnum(device.get(), &found);
    if (r == -ENOENT || (r >= 0 && found != devnum))
        return -ENXIO;
    TRY(r);
    const char *subsystem = nullptr;
    r = cv_device_get_subsystem(device.get(), &subsystem);
    if (r < 0 && r != -ENOENT)
        return r;
    if (streq(subsystem, "block") != S_ISBLK(mode))
        return -ENXIO;
    *ret = device.release();
    return 0;
}

int cv_device_new_from_devnum(cv_device **ret, char type, dev_t devnum) {
    check_return(ret, -EINVAL);
    check_return(type == 'b' || type == 'c', -EINVAL);
    return device_new_from_mode_and_devnum(ret, type == 'b' ? S_IFBLK : S_IFCHR, devnum);
}

int cv_device_new_from_stat_rdev(cv_device **ret, const struct stat *status) {
    check_return(ret, -EINVAL);
    check_return(status, -EINVAL);
    return device_new_from_mode_and_devnum(ret, status->st_mode, status->st_rdev);
}

int cv_device_new_from_devname(cv_device **ret, const char *devname) {
    check_return(ret, -EINVAL);
    check_return(devname, -EINVAL);
    if (is_empty(path_startswith(devname, "/dev")))
        return -EINVAL;
    mode_t mode;
    dev_t devnum;
    if (device_path_parse_major_minor(devname, &mode, &devnum) >= 0)
        return device_new_from_mode_and_devnum(ret, mode, devnum);

    struct stat status;
    if (stat(devname, &status) < 0)
        return errno == ENODEV || errno == ENXIO || errno == ENOENT ? -ENODEV : -errno;
    return device_new_from_mode_and_devnum(ret, status.st_mode, status.st_rdev);
}

// 0: nothing is there.
template <typename... Pieces> static int try_syspath(cv_device **ret, Pieces... pieces) {
    const OwnedString path = TRY_NEW(strjoin(pieces...));
    if (access(path.get(), F_OK) < 0)
        return errno == ENOENT || errno == ENAMETOOLONG ? 0 : -errno;
    TRY(cv_device_new_from_syspath(ret, path.get()));
    return 1;
}

// "pci:e1000e" is a driver, "pci:drivers" the folder of them all.
static int try_driver(cv_device **ret, const char *name) {
    const char *colon = strchr(name, ':');
    if (!colon || !colon[1])
        return 0;
    const OwnedString bus = TRY_NEW(OwnedString(strndup(name, static_cast<size_t>(colon - name))));
    return streq(colon + 1, "drivers") ? try_syspath(ret, "/sys/bus/", bus.get(), "/drivers")
                                       : try_syspath(ret, "/sys/bus/", bus.get(), "/drivers/", colon + 1);
}

int cv_device_new_from_subsystem_sysname(cv_device **ret, const char *subsystem, const char *sysname) {
    check_return(ret, -EINVAL);
    check_return(subsystem, -EINVAL);
    check_return(sysname, -EINVAL);
    if (!path_is_normalized(subsystem) || !path_is_normalized(sysname))
        return -EINVAL;
    const OwnedString owned_name = TRY_NEW(copy_text(sysname));
    const char *name = string_replace_char(owned_name.get(), '/', '!');

    int r = 0;
    if (streq(subsystem, "subsystem")) {
        r = try_syspath(ret, "/sys/bus/", name);
        if (r == 0)
            r = try_syspath(ret, "/sys/class/", name);
    } else if (streq(subsystem, "module")) {
        r = try_syspath(ret, "/sys/module/", name);
    } else if (streq(subsystem, "drivers")) {
        r = try_driver(ret, name);
    }
    if (r == 0)
        r = try_syspath(ret, "/sys/bus/", subsystem, "/devices/", name);
    if (r == 0)
        r = try_syspath(ret, "/sys/class/", subsystem, "/", name);
    if (r == 0)
        r = try_syspath(ret, "/sys/firmware/", subsystem, "/", name);
    return r == 0 ? -ENODEV : r < 0 ? r : 0;
}

int cv_device_new_from_device_id(cv_device **ret, const char *id) {
    check_return(ret, -EINVAL);
    check_return(id, -EINVAL);
    switch (id[0]) {
    case 'b':
    case 'c': {
        dev_t devnum;
        TRY(parse_devnum(id + 1, &devnum));
        return cv_device_new_from_devnum(ret, id[0], devnum);
    }
    case 'n':
        return cv_device_new_from_ifindex(ret, TRY(parse_ifindex(id + 1)));
    case '+': {
        const char *colon = strchr(id, ':');
        if (!colon || static_cast<size_t>(colon - id) - 1 > SUBSYSTEM_MAX)
            return -EINVAL;
        const OwnedString subsystem =
            TRY_NEW(OwnedString(strndup(id + 1, static_cast<size_t>(colon - id) - 1)));
        return cv_device_new_from_subsystem_sysname(ret, subsystem.get(), colon + 1);
    }
    default:
        return -EINVAL;
    }
}

int device_new_from_main_ifname(cv_device **ret, const char *ifname) {
    const OwnedString path = TRY_NEW(strjoin("/sys/class/net/", ifname));
    return cv_device_new_from_syspath(ret, path.get());
}

int cv_device_new_from_ifindex(cv_device **ret, int ifindex) {
    check_return(ret, -EINVAL);
    check_return(ifindex > 0, -EINVAL);
    char ifname[IF_NAMESIZE];
    if (format_ifname_full(ifindex, FormatIfnameFlags{}, ifname) < 0)
        return -ENODEV;
    OwnedDevice device;
    TRY(device_new_from_main_ifname(Out(device), ifname));
    int found; // another interface may have got the name meanwhile
    const int r = cv_device_get_ifindex(device.get(), &found);
    if (r == -ENOENT || (r >= 0 && found != ifindex))
        return -ENXIO;
    TRY(r);
    *ret = device.release();
    return 0;
}

int cv_device_new_from_ifname(cv_device **ret, const char *ifname) {
    check_return(ret, -EINVAL);
    check_return(ifname, -EINVAL);
    const int ifindex = parse_ifindex(ifname);
    if (ifindex > 0)
        return cv_device_new_from_ifindex(ret, ifindex);
    if (ifname_valid(ifname) && device_new_from_main_ifname(ret, ifname) >= 0)
        return 0;
    OwnedString main_name;
    TRY(rtnl_resolve_link_alternative_name(nullptr, ifname, Out(main_name)));
    return device_new_from_main_ifname(ret, main_name.get());
}

int cv_device_new_child(cv_device **ret, cv_device *parent, const char *suffix) {
    check_return(ret, -EINVAL);
    check_return(parent, -EINVAL);
    check_return(suffix, -EINVAL);
    if (!path_is_safe(suffix))
        return -EINVAL;
    if (cv_device *child = hashmap_get<cv_device>(parent->children.get(), suffix)) {
        *ret = cv_device_ref(child);
        return 0;
    }
    const char *syspath;
    TRY(cv_device_get_syspath(parent, &syspath));
    const OwnedString path = TRY_NEW(path_join(syspath, suffix));
    return cv_device_new_from_syspath(ret, path.get());
}
