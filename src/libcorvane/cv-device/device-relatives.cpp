// Parents and children of a device: the folders above and below its own that are devices, too.
#include "basic/files/directory-entries.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-record.h"

// The map of children owns both sides: it frees the suffix and drops its reference to the child.
// Keys are compared as paths.
static constexpr hash_ops child_hash_ops =
    typed_hash_ops<path_hash_func, path_compare, free, cv_device_unref>;

// Cuts off one path component at a time until a folder turns out to be a device. From
// /sys/devices/a/b it tries /sys/devices/a, then /sys/devices, and stops at /sys. In that case it
// returns 0 without setting ret, which the caller takes as "no parent".
static int find_parent(cv_device *child, cv_device **ret) {
    const char *syspath;
    TRY(cv_device_get_syspath(child, &syspath));
    OwnedString path = TRY_NEW(copy_text(syspath));
    for (;;) {
        OwnedString above;
        TRY(path_extract_directory(path.get(), Out(above)));
        if (path_equal(above.get(), "/sys"))
            return 0;
        const int r = cv_device_new_from_syspath(ret, above.get());
        // Only -ENODEV leads further up; success and other errors end the search.
        if (r != -ENODEV)
            return r;
        path.reset(above.release());
    }
}

int cv_device_get_parent(cv_device *child, cv_device **ret) {
    check_return(child, -EINVAL);
    if (!child->parent_set) {
        TRY(find_parent(child, Out(child->parent)));
        // Also set when there is no parent, so the walk isn't repeated. After an error it stays
        // unset and the next call tries again.
        child->parent_set = true;
    }
    if (!child->parent)
        return -ENOENT;
    // The reference stays with the child, so the parent is valid only as long as the child keeps
    // it.
    if (ret)
        *ret = child->parent.get();
    return 0;
}

int cv_device_get_parent_with_subsystem_devtype(cv_device *child, const char *subsystem, const char *devtype,
                                                cv_device **ret) {
    check_return(child, -EINVAL);
    check_return(subsystem, -EINVAL);
    // Starts above the child, which is never matched itself. The loop ends at the top through the
    // -ENOENT of cv_device_get_parent. With "usb" and "usb_device", a parent of type
    // "usb_interface" is passed over; without a devtype the subsystem alone decides.
    for (cv_device *parent = child;;) {
        TRY(cv_device_get_parent(parent, &parent));
        // Reset in each round, so that the texts of one parent can't count for the next.
        const char *its_subsystem = nullptr, *its_devtype = nullptr;
        (void) cv_device_get_subsystem(parent, &its_subsystem);
        if (!streq(its_subsystem, subsystem))
            continue;
        if (devtype) {
            (void) cv_device_get_devtype(parent, &its_devtype);
            if (!streq(its_devtype, devtype))
                continue;
        }
        if (ret)
            *ret = parent;
        return 0;
    }
}

// Without subdir it opens the device's own folder. The caller has to close the directory.
int device_opendir(cv_device *device, const char *subdir, DIR **ret) {
    check(device && ret);
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    if (subdir && !path_is_safe(subdir))
        return -EINVAL;
    const OwnedString path = TRY_NEW(path_join(syspath, subdir));
    DIR *directory = opendir(path.get());
    if (!directory)
        return -errno;
    *ret = directory;
    return 0;
}

// Devices in one folder become children; other folders wait for a visit of their own.
static int device_enumerate_children_internal(cv_device *device, const char *subdir, Hashmap **children,
                                              Set **pending) {
    OwnedDirectory directory;
    TRY(device_opendir(device, subdir, Out(directory)));
    // readdir returns NULL both at the end and on an error, and only errno tells them apart. It is
    // cleared before each read because the calls in the loop may set it; at the end the result is
    // then 0.
    for (errno = 0;; errno = 0) {
        const dirent *entry = readdir_ensure_type(directory.get());
        if (!entry)
            return -errno;
        if (dot_or_dot_dot(entry->d_name) || (entry->d_type != DT_DIR && entry->d_type != DT_LNK))
            continue;
        // Relative to the device where the search began, not to the folder being read. For a
        // network card "net" is no device and waits; its visit then finds the child "net/eth0".
        OwnedString suffix = TRY_NEW(path_join(subdir, entry->d_name));
        OwnedDevice child;
        const int r = cv_device_new_child(Out(child), device, suffix.get());
        if (r >= 0) {
            // Only a new entry takes over the suffix and the reference; otherwise both are
            // released here. Folders below a child aren't visited.
            if (TRY(hashmap_ensure_put(children, &child_hash_ops, suffix.get(), child.get())) > 0) {
                (void) suffix.release();
                (void) child.release();
            }
        } else if (r != -ENODEV) {
            return r;
        } else if (entry->d_type == DT_DIR) {
            // Links that are no devices are dropped, since following them could lead out of the
            // folder or round in circles.
            TRY(set_ensure_consume(pending, &path_hash_ops_free, suffix.release()));
        }
    }
}

static int device_enumerate_children(cv_device *device) {
    if (device->children_enumerated)
        return 0;
    // Collected apart from the record, so a failure halfway leaves no partial list and the next
    // attempt starts afresh.
    OwnedHashmap children;
    OwnedSet pending;
    TRY(device_enumerate_children_internal(device, nullptr, InOut(children), InOut(pending)));
    // A visit may add deeper folders to the set, so this goes on until it is empty.
    while (const OwnedString subdir{set_steal_first<char>(pending.get())})
        TRY(device_enumerate_children_internal(device, subdir.get(), InOut(children), InOut(pending)));
    device->children.reset(children.release());
    device->children_enumerated = true;
    return 0;
}

cv_device *cv_device_get_child_next(cv_device *device, const char **ret_suffix) {
    check_return(device, nullptr);
    void *child = nullptr;
    const void *suffix = nullptr;
    // Goes on from the iterator in the record, so two loops over the same device's children
    // disturb each other. At the end both child and suffix are NULL.
    if (device->children_enumerated)
        (void) _hashmap_iterate(device->children.get(), &device->children_iterator, &child, &suffix);
    if (ret_suffix)
        *ret_suffix = static_cast<const char *>(suffix);
    return static_cast<cv_device *>(child);
}

cv_device *cv_device_get_child_first(cv_device *device, const char **ret_suffix) {
    check_return(device, nullptr);
    const int r = device_enumerate_children(device);
    // The error is only logged: children_enumerated stays false, so the caller gets NULL as if
    // there were no children.
    if (r < 0)
        log_device_debug_errno(device, r, "cv-device: failed to enumerate child devices: %m");
    device->children_iterator = ITERATOR_START;
    return cv_device_get_child_next(device, ret_suffix);
}
