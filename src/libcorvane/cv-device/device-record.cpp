/*
 * Creates device records, counts their references and fills their fields from text. The setters
 * check or copy the value first, put its text into the property map through
 * device_add_property_aux and only then change the field, so a refused value or a failed
 * allocation leaves the field alone. A change to the main property map also raises its generation
 * and marks the buffer built from it as outdated. Two helpers split a text into lines and bring
 * node names into one form below /dev.
 */
#include "libcorvane/cv-device/device-record.h"

#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <sys/sysmacros.h>

// Linux device numbers have 12 bits for the major and 20 for the minor, so 4095 and 1048575 are
// the last that fit.
constexpr unsigned MAJOR_MAX = 4095, MINOR_MAX = 0xfffff;
constexpr unsigned MODE_MAX = 07777;

int device_new_aux(cv_device **ret) {
    *ret = TRY_NEW(make_object(cv_device{}));
    return 0;
}

cv_device *cv_device_ref(cv_device *device) {
    if (device)
        device->n_ref++;
    return device;
}

// The count is a plain integer, so threads must not change it at the same time. NULL is accepted.
cv_device *cv_device_unref(cv_device *device) {
    return device && --device->n_ref == 0 ? destroy_object(device) : nullptr;
}

const char *device_log_name(cv_device *device) {
    const char *name;
    return device && device->devpath && cv_device_get_sysname(device, &name) >= 0 ? name : nullptr;
}

// Cuts the text in place: the line points into the caller's buffer. Empty lines are skipped, so
// "A=1", an empty line and "B=2" give two lines. On NULL the cursor stays where it was.
char *next_device_line(char **cursor) {
    char *line = *cursor + strspn(*cursor, NEWLINE);
    char *end = strpbrk(line, NEWLINE);
    if (!end)
        return nullptr;
    *end = 0;
    *cursor = end + 1;
    return line;
}

static void remove_property(OrderedHashmap *properties, const char *key) {
    void *old_key = nullptr;
    free(hashmap_remove2(properties, key, &old_key));
    free(old_key);
}

int device_add_property_aux(cv_device *device, const char *key, const char *value, bool db) {
    check(device && key);
    OwnedOrderedHashmap &properties = db ? device->properties_db : device->properties;
    if (value) {
        // Copied before the old value is freed, so value may point to the very text that it
        // replaces.
        OwnedString new_value = TRY_NEW(copy_text(value));
        if (char *old_value = hashmap_get<char>(properties.get(), key)) {
            // The map gets the new pointer before the old text is freed, and keeps its key.
            TRY(hashmap_update(properties.get(), key, new_value.release()));
            free(old_value);
        } else {
            OwnedString new_key = TRY_NEW(copy_text(key));
            // The map frees its keys and values, but owns these two only after a successful put;
            // until then a failure frees them here.
            TRY(hashmap_ensure_put(InOut(properties), &string_hash_ops_free_free, new_key.get(),
                                   new_value.get()));
            (void) new_key.release();
            (void) new_value.release();
        }
    } else {
        remove_property(properties.get(), key);
    }
    // Counter and flag follow the main map alone; changes to properties_db leave them as they are.
    if (!db) {
        device->properties_generation++;
        device->properties_buf_outdated = true;
    }
    return 0;
}

// A text that is a field and a property at once; NULL removes both.
static int set_text(cv_device *device, const char *key, OwnedString &field, const char *value) {
    // Made first, so that nothing can fail once the property is stored and the two always change
    // together.
    OwnedString copy;
    if (value)
        copy = TRY_NEW(copy_text(value));
    TRY(device_add_property_aux(device, key, value, false));
    field.reset(copy.release());
    return 0;
}

int device_set_devtype(cv_device *device, const char *devtype) {
    check(device && devtype);
    return set_text(device, "DEVTYPE", device->devtype, devtype);
}

int device_set_subsystem(cv_device *device, const char *subsystem) {
    check(device);
    TRY(set_text(device, "SUBSYSTEM", device->subsystem, subsystem));
    // Set for NULL as well: the device is then known to have no subsystem.
    device->subsystem_set = true;
    return 0;
}

int device_set_driver(cv_device *device, const char *driver) {
    check(device);
    TRY(set_text(device, "DRIVER", device->driver, driver));
    device->driver_set = true;
    return 0;
}

int device_set_ifindex(cv_device *device, const char *text) {
    check(device && text);
    const int ifindex = TRY(parse_ifindex(text));
    TRY(device_add_property_aux(device, "IFINDEX", text, false));
    device->ifindex = ifindex;
    return 0;
}

int mangle_devname(const char *name, char **ret) {
    if (!path_is_valid(name))
        return -EINVAL;
    // "sda" becomes "/dev/sda", while an absolute path must already lie below /dev: "/tmp/sda"
    // gives -EINVAL.
    OwnedString path = TRY_NEW(path_is_absolute(name) ? copy_text(name) : path_join("/dev", name));
    path_simplify(path.get());
    const char *rest = startswith(path.get(), "/dev/");
    if (is_empty(rest))
        return -EINVAL;
    *ret = path.release();
    return 0;
}

int device_set_devname(cv_device *device, const char *devname) {
    check(device && devname);
    OwnedString path;
    TRY(mangle_devname(devname, Out(path)));
    TRY(device_add_property_aux(device, "DEVNAME", path.get(), false));
    device->devname.reset(path.release());
    return 0;
}

int device_set_devmode(cv_device *device, const char *text) {
    check(device && text);
    unsigned mode;
    TRY(safe_atou(text, &mode));
    // At most the twelve permission bits, so a stored mode can't equal the initial -1.
    if (mode > MODE_MAX)
        return -EINVAL;
    TRY(device_add_property_aux(device, "DEVMODE", text, false));
    device->devmode = mode;
    return 0;
}

int device_set_devnum(cv_device *device, const char *major_text, const char *minor_text) {
    check(device && major_text);
    unsigned major_number, minor_number = 0;
    TRY(safe_atou(major_text, &major_number));
    // Major 0 counts as success, but stores neither a property nor a number.
    if (major_number == 0)
        return 0;
    if (minor_text)
        TRY(safe_atou(minor_text, &minor_number));
    // Both numbers are checked before either property is stored. A missing minor counts as 0.
    if (major_number > MAJOR_MAX || minor_number > MINOR_MAX)
        return -EINVAL;
    TRY(device_add_property_aux(device, "MAJOR", major_text, false));
    if (minor_text)
        TRY(device_add_property_aux(device, "MINOR", minor_text, false));
    device->devnum = makedev(major_number, minor_number);
    return 0;
}

int device_set_diskseq(cv_device *device, const char *text) {
    check(device && text);
    uint64_t diskseq;
    TRY(safe_atollu(text, &diskseq));
    // 0 is what the field holds before a number is known, so it can't be a value.
    if (diskseq == 0)
        return -EINVAL;
    TRY(device_add_property_aux(device, "DISKSEQ", text, false));
    device->diskseq = diskseq;
    return 0;
}

int device_set_usec_initialized(cv_device *device, usec_t when) {
    check(device);
    // Room for the 20 digits of the largest 64-bit number and the final null byte.
    char text[21];
    snprintf(text, sizeof text, "%lu", when);
    TRY(device_add_property_aux(device, "USEC_INITIALIZED", text, false));
    device->usec_initialized = when;
    return 0;
}
