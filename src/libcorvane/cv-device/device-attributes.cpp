// Attributes of a device: the files in its folder of /sys, read once and then remembered.
#include "basic/files/directory-entries.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/link-targets.h"
#include "basic/io/streams.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-record.h"

#include <unistd.h>

constexpr size_t VALUE_MAX = 4096;

int device_cache_sysattr_value(cv_device *device, const char *name, char *value) {
    check(device && name);
    // Gone first: after a failure the old value must not be taken for the new one.
    device_remove_cached_sysattr_value(device, name);
    OwnedString key = TRY_NEW(copy_text(name));
    TRY(hashmap_ensure_put(InOut(device->sysattr_values), &path_hash_ops_free_free, key.get(), value));
    (void) key.release();
    return 0;
}

int device_get_cached_sysattr_value(cv_device *device, const char *name, const char **ret) {
    check(device && name);
    void *key = nullptr;
    const void *value = hashmap_get2(device->sysattr_values.get(), name, &key);
    if (!key)
        return -ESTALE;
    if (!value)
        return -ENOENT;
    if (ret)
        *ret = static_cast<const char *>(value);
    return 0;
}

void device_remove_cached_sysattr_value(cv_device *device, const char *name) {
    check(device && name);
    void *key = nullptr;
    free(hashmap_remove2(device->sysattr_values.get(), name, &key));
    free(key);
}

void device_clear_sysattr_cache(cv_device *device) {
    check(device);
    device->sysattr_values.reset();
}

static int read_attribute(const char *path, const char *name, const struct stat &status, char **ret) {
    if (S_ISLNK(status.st_mode))
        return streq_any(name, "driver", "subsystem", "module") ? readlink_value(path, ret) : -EINVAL;
    if (S_ISDIR(status.st_mode))
        return -EISDIR;
    if (!(status.st_mode & S_IRUSR))
        return -EPERM;
    TRY(read_full_virtual_file(path, ret, nullptr));
    delete_trailing_chars(*ret, NEWLINE);
    return 0;
}

int cv_device_get_sysattr_value(cv_device *device, const char *name, const char **ret) {
    check_return(device, -EINVAL);
    check_return(name, -EINVAL);
    int r = device_get_cached_sysattr_value(device, name, ret);
    if (r != -ESTALE)
        return r;

    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    const OwnedString path = TRY_NEW(path_join(syspath, name));
    struct stat status;
    if (lstat(path.get(), &status) < 0) {
        const int error = -errno;
        if (error != -ENOENT) // others may pass
            return error;
        r = device_cache_sysattr_value(device, name, nullptr);
        if (r < 0)
            log_device_debug_errno(device, r,
                                   "cv-device: failed to cache attribute '%s' with NULL, ignoring: %m", name);
        return error;
    }
    OwnedString value;
    TRY(read_attribute(path.get(), name, status, Out(value)));
    r = device_cache_sysattr_value(device, name, value.get());
    if (r < 0) {
        log_device_debug_errno(device, r, "cv-device: failed to cache attribute '%s' with '%s'%s: %m", name,
                               value.get(), ret ? "" : ", ignoring");
        return ret ? r : 0;
    }
    const char *cached = value.release();
    if (ret)
        *ret = cached;
    return 0;
}

// Reads an attribute as a number: 1 when it is above 0.
template <typename Number>
static int read_number(cv_device *device, const char *name, int (*parse)(const char *text, Number *ret),
                       Number *ret) {
    const char *text;
    TRY(cv_device_get_sysattr_value(device, name, &text));
    Number value;
    const int r = parse(text, &value);
    if (r < 0)
        return log_device_debug_errno(device, r, "Failed to parse '%s' attribute: %m", name);
    if (ret)
        *ret = value;
    return value > 0;
}

int device_get_sysattr_int(cv_device *device, const char *name, int *ret) {
    return read_number(device, name, safe_atoi, ret);
}

int device_get_sysattr_unsigned(cv_device *device, const char *name, unsigned *ret) {
    return read_number(device, name, safe_atou, ret);
}

int device_get_sysattr_bool(cv_device *device, const char *name) {
    const char *value;
    TRY(cv_device_get_sysattr_value(device, name, &value));
    return parse_boolean(value);
}

int cv_device_set_sysattr_value(cv_device *device, const char *name, const char *value) {
    check_return(device, -EINVAL);
    check_return(name, -EINVAL);
    if (!value) {
        device_remove_cached_sysattr_value(device, name);
        return 0;
    }
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    const OwnedString path = TRY_NEW(path_join(syspath, name));
    OwnedString text = TRY_NEW(copy_text(value));
    delete_trailing_chars(text.get(), NEWLINE);
    if (strlen(text.get()) > VALUE_MAX)
        return -EINVAL;

    int r = write_string_file(path.get(), text.get(),
                              WRITE_STRING_FILE_UNBUFFERED | WRITE_STRING_FILE_NO_SYMLINK);
    if (r < 0) {
        device_remove_cached_sysattr_value(device, name);
        return r;
    }
    if (streq(name, "uevent")) // what is written there is a request, no value
        return 0;
    r = device_cache_sysattr_value(device, name, text.get());
    if (r < 0)
        log_device_debug_errno(device, r, "cv-device: failed to cache attribute '%s' with '%s', ignoring: %m",
                               name, text.get());
    else
        (void) text.release();
    return 0;
}

int cv_device_set_sysattr_valuef(cv_device *device, const char *name, const char *format, ...) {
    check_return(device, -EINVAL);
    check_return(name, -EINVAL);
    if (!format)
        return cv_device_set_sysattr_value(device, name, nullptr);
    const OwnedString value = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return cv_device_set_sysattr_value(device, name, value.get());
}

// A folder that is a device of its own, or has gone, doesn't belong to the attributes.
static bool is_attribute_folder(cv_device *device, int fd, const char *subdir) {
    if (faccessat(fd, "uevent", F_OK, 0) >= 0)
        return false;
    if (errno != ENOENT) {
        log_device_debug_errno(device, errno,
                               "cv-device: Failed to access %s/uevent, ignoring sub-directory %s: %m", subdir,
                               subdir);
        return false;
    }
    return true;
}

static int device_sysattrs_read_all_internal(cv_device *device, const char *subdir, Set **sysattrs,
                                             Set **pending) {
    OwnedDirectory directory;
    const int r = device_opendir(device, subdir, Out(directory));
    if (r == -ENOENT && subdir)
        return 0;
    TRY(r);
    const int fd = dirfd(directory.get());
    if (subdir && !is_attribute_folder(device, fd, subdir))
        return 0;
    for (errno = 0;; errno = 0) {
        const dirent *entry = readdir_ensure_type(directory.get());
        if (!entry)
            return -errno;
        if (dot_or_dot_dot(entry->d_name))
            continue;
        if (entry->d_type == DT_REG) {
            struct stat status;
            if (fstatat(fd, entry->d_name, &status, AT_SYMLINK_NOFOLLOW) < 0 ||
                !(status.st_mode & (S_IRUSR | S_IWUSR)))
                continue;
        } else if (entry->d_type != DT_DIR && entry->d_type != DT_LNK) {
            continue;
        }
        OwnedString name = TRY_NEW(path_join(subdir, entry->d_name));
        TRY(set_ensure_consume(entry->d_type == DT_DIR ? pending : sysattrs, &path_hash_ops_free,
                               name.release()));
    }
}

static int device_sysattrs_read_all(cv_device *device) {
    if (device->sysattrs_read)
        return 0;
    OwnedSet sysattrs, pending;
    TRY(device_sysattrs_read_all_internal(device, nullptr, InOut(sysattrs), InOut(pending)));
    while (const OwnedString subdir{set_steal_first<char>(pending.get())})
        TRY(device_sysattrs_read_all_internal(device, subdir.get(), InOut(sysattrs), InOut(pending)));
    device->sysattrs.reset(sysattrs.release());
    device->sysattrs_read = true;
    return 0;
}

const char *cv_device_get_sysattr_first(cv_device *device) {
    check_return(device, nullptr);
    const int r = device_sysattrs_read_all(device);
    if (r < 0) {
        errno = -r;
        return nullptr;
    }
    device->sysattrs_iterator = ITERATOR_START;
    return cv_device_get_sysattr_next(device);
}

const char *cv_device_get_sysattr_next(cv_device *device) {
    check_return(device, nullptr);
    void *name = nullptr;
    if (device->sysattrs_read)
        (void) _hashmap_iterate(device->sysattrs.get(), &device->sysattrs_iterator, &name, nullptr);
    return static_cast<const char *>(name);
}
