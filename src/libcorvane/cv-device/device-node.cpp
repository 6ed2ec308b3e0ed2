// Asking the kernel for events, opening a device's node, and naming a device in log records.
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-event.h"
#include "libcorvane/cv-device/device-record.h"
#include "libcorvane/cv-id128/identifier.h"

#include <sys/sysmacros.h>

int cv_device_trigger(cv_device *device, cv_device_action action) {
    return cv_device_trigger_with_uuid(device, action, nullptr);
}

// With ret, a random identifier is written after the action, as in "change" followed by a space
// and the UUID. The kernel puts it into the event as SYNTH_UUID, where
// cv_device_get_trigger_uuid() finds it, so that a caller can tell its own event from others. It
// is returned only once the write has succeeded.
int cv_device_trigger_with_uuid(cv_device *device, cv_device_action action, cv_id128_t *ret) {
    check_return(device, -EINVAL);
    const char *name = device_action_to_string(action);
    check_return(name, -EINVAL);
    if (!ret)
        return cv_device_set_sysattr_value(device, "uevent", name);
    cv_id128_t id;
    TRY(cv_id128_randomize(&id));
    TRY(cv_device_set_sysattr_valuef(device, "uevent", "%s %s", name, id128_uuid_text(id).text));
    *ret = id;
    return 0;
}

// Gives -ENOENT when the event has no such property at all, and -ENODATA when it was triggered
// without an identifier. A null ret just checks that there is a valid one.
int cv_device_get_trigger_uuid(cv_device *device, cv_id128_t *ret) {
    check_return(device, -EINVAL);
    const char *text;
    TRY(cv_device_get_property_value(device, "SYNTH_UUID", &text));
    if (streq(text, "0")) // asked for without an identifier
        return -ENODATA;
    cv_id128_t id;
    TRY(cv_id128_from_string(text, &id));
    if (ret)
        *ret = id;
    return 0;
}

// The disk sequence number that the node must have; 0 when that isn't known or not wanted.
static int expected_diskseq(cv_device *device, uint64_t *ret) {
    // Before the device is initialized, a missing ID_IGNORE_DISKSEQ wouldn't tell anything, so no
    // number is demanded. The early returns leave ret untouched: the caller has to start with 0.
    if (TRY(cv_device_get_is_initialized(device)) == 0)
        return 0;
    int r = device_get_property_bool(device, "ID_IGNORE_DISKSEQ");
    // Only a true value switches the comparison off. False and absent go on to the number, and an
    // unreadable value is an error.
    if (r > 0 || (r < 0 && r != -ENOENT))
        return r < 0 ? r : 0;
    r = cv_device_get_diskseq(device, ret);
    return r == -ENOENT ? 0 : r;
}

// Opens in two steps. The first, with O_PATH, gets hold of the node without calling its driver, so
// that number and type can be checked before the real open has side effects. The second reopens
// that same node, so a path that is replaced in between does no harm.
int cv_device_open(cv_device *device, int flags) {
    check_return(device, -EINVAL);
    // The reopening has to follow a link below /proc, which O_NOFOLLOW would forbid.
    check_return((flags & O_PATH) || !(flags & O_NOFOLLOW), -EINVAL);
    const char *devname, *subsystem = nullptr;
    dev_t devnum;
    int r = cv_device_get_devname(device, &devname);
    if (r >= 0)
        r = cv_device_get_devnum(device, &devnum);
    // A device that has no node gets an error of its own, to be told apart from the -ENOENT of a
    // node that is missing below /dev.
    if (r < 0)
        return r == -ENOENT ? -ENOEXEC : r;
    r = cv_device_get_subsystem(device, &subsystem);
    if (r < 0 && r != -ENOENT)
        return r;

    OwnedFd node(open(devname, (flags & O_PATH) ? flags : O_PATH | O_CLOEXEC | O_NOFOLLOW));
    struct stat status;
    if (!node || fstat(node.get(), &status) < 0)
        return -errno;
    // A device without a subsystem is expected to be a character device, like those of all
    // subsystems but "block".
    const mode_t type = streq(subsystem, "block") ? S_IFBLK : S_IFCHR;
    if (status.st_rdev != devnum || (status.st_mode & S_IFMT) != type)
        return -ENXIO;
    if (flags & O_PATH)
        return node.release();

    // Numbers are given out again when a disk has gone, sequence numbers never.
    uint64_t diskseq = 0, found;
    // Asked for before the reopening, while an O_PATH caller has left already: such a descriptor
    // can't take the ioctl that reads the number.
    TRY(expected_diskseq(device, &diskseq));
    OwnedFd fd(TRY(fd_reopen(node.get(), flags)));
    if (diskseq != 0) {
        TRY(fd_get_diskseq(fd.get(), &found));
        if (found != diskseq)
            return -ENXIO;
    }
    return fd.release();
}

// Whether a getter gave something; errors other than absence are worth a message.
static bool has_log_field(cv_device *device, const char *field, int result) {
    if (result < 0 && result != -ENOENT)
        log_device_debug_errno(device, result, "Failed to get device \"%s\" property, ignoring: %m", field);
    return result >= 0;
}

// The caller owns the list, which device_monitor_event_handler() passes on to the log context. It
// is made as far as possible: a field that is absent, fails or finds no memory is left out, and no
// error is returned.
char **device_make_log_fields(cv_device *device) {
    check(device);
    static constexpr struct {
        const char *field;
        int (*get)(cv_device *device, const char **ret);
    } texts[] = {
        {"SYSPATH", cv_device_get_syspath}, {"SUBSYSTEM", cv_device_get_subsystem},
        {"DEVTYPE", cv_device_get_devtype}, {"DRIVER", cv_device_get_driver},
        {"DEVPATH", cv_device_get_devpath}, {"DEVNAME", cv_device_get_devname},
        {"SYSNAME", cv_device_get_sysname}, {"SYSNUM", cv_device_get_sysnum},
    };
    OwnedStrings fields;
    for (const auto &[field, get] : texts) {
        const char *value;
        if (has_log_field(device, field, get(device, &value)))
            (void) strv_extend_assignment(InOut(fields), field, value);
    }
    dev_t devnum;
    // For example "DEVNUM=8:1" for major 8 and minor 1.
    if (has_log_field(device, "DEVNUM", cv_device_get_devnum(device, &devnum)))
        (void) strv_extendf(InOut(fields), "DEVNUM=%u:%u", major(devnum), minor(devnum));
    int ifindex;
    if (has_log_field(device, "IFINDEX", cv_device_get_ifindex(device, &ifindex)))
        (void) strv_extendf(InOut(fields), "IFINDEX=%i", ifindex);
    cv_device_action action;
    if (has_log_field(device, "ACTION", cv_device_get_action(device, &action)))
        (void) strv_extendf(InOut(fields), "ACTION=%s", device_action_to_string(action));
    // Shared by the two fields below, and read only after the getter in question has succeeded.
    uint64_t number;
    if (has_log_field(device, "SEQNUM", cv_device_get_seqnum(device, &number)))
        (void) strv_extendf(InOut(fields), "SEQNUM=%lu", number);
    if (has_log_field(device, "DISKSEQ", cv_device_get_diskseq(device, &number)))
        (void) strv_extendf(InOut(fields), "DISKSEQ=%lu", number);
    return fields.release();
}
