#include "libcorvane/cv-device/device-database.h"

#include "basic/files/directory-making.h"
#include "basic/files/file-reading.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/streams.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-record.h"

#include <sys/sysmacros.h>
#include <unistd.h>

#define DATABASE "/run/vorn/data"
#define TAG_INDEX "/run/vorn/tags"

constexpr mode_t ENTRY_MODE = 0644, PERSISTENT_ENTRY_MODE = 01644, TAG_MODE = 0444;

int device_get_device_id(cv_device *device, const char **ret) {
    check(device);
    if (!device->device_id) {
        const char *subsystem;
        TRY(cv_device_get_subsystem(device, &subsystem));
        dev_t devnum;
        int ifindex;
        OwnedString id;
        if (cv_device_get_devnum(device, &devnum) >= 0) {
            id = format_text("%c%u:%u", streq(subsystem, "block") ? 'b' : 'c', major(devnum), minor(devnum));
        } else if (cv_device_get_ifindex(device, &ifindex) >= 0) {
            id = format_text("n%i", ifindex);
        } else {
            const char *devpath;
            TRY(cv_device_get_devpath(device, &devpath));
            const char *name = strrchr(devpath, '/') + 1; // as the kernel writes it, with "!" for slashes
            id = streq(subsystem, "drivers") ? strjoin("+drivers:", device->driver_subsystem.get(), ":", name)
                                             : strjoin("+", subsystem, ":", name);
        }
        if (!id)
            return -ENOMEM;
        if (!filename_is_valid(id.get()))
            return -EINVAL;
        device->device_id.reset(id.release());
    }
    if (ret)
        *ret = device->device_id.get();
    return 0;
}

// One of the properties that the device manager added.
static int handle_property(cv_device *device, char *pair) {
    char *equals = strchr(pair, '=');
    if (!equals)
        return -EINVAL;
    *equals = 0;
    const char *value = null_if_empty(equals + 1);
    TRY(device_add_property_aux(device, pair, value, false));
    return device_add_property_aux(device, pair, value, true);
}

static int handle_db_line(cv_device *device, char key, char *value) {
    switch (key) {
    case 'G':
    case 'Q':
        return device_add_tag(device, value, key == 'Q');
    case 'S': {
        const OwnedString path = TRY_NEW(strjoin("/dev/", value));
        return device_add_devlink(device, path.get());
    }
    case 'E':
        return handle_property(device, value);
    case 'I': {
        usec_t when;
        TRY(safe_atollu(value, &when));
        return device_set_usec_initialized(device, when);
    }
    case 'L':
        return safe_atoi(value, &device->devlink_priority);
    case 'V':
        return safe_atou(value, &device->database_version);
    case 'W': // a watch of older versions
        return 0;
    default:
        log_device_debug(device, "cv-device: Unknown key '%c' in device db, ignoring", key);
        return 0;
    }
}

int device_read_db_internal_filename(cv_device *device, const char *path) {
    check(device && path);
    OwnedString contents;
    int r = read_full_file(path, Out(contents), nullptr);
    if (r == -ENOENT)
        return 0;
    if (r < 0)
        return log_device_debug_errno(device, r, "cv-device: Failed to read db '%s': %m", path);

    device->is_initialized = true;
    device->db_loaded = true;
    char *cursor = contents.get();
    while (char *line = next_device_line(&cursor)) {
        if (line[1] != ':') {
            log_device_debug(device, "cv-device: Invalid db entry with key '%c', ignoring", line[0]);
            continue;
        }
        r = handle_db_line(device, line[0], line + 2);
        if (r < 0)
            log_device_debug_errno(device, r, "cv-device: Failed to handle db entry '%c:%s', ignoring: %m",
                                   line[0], line + 2);
    }
    return 0;
}

// The path of the device's entry.
static int entry_path(cv_device *device, char **ret) {
    const char *id;
    TRY(device_get_device_id(device, &id));
    *ret = TRY_NEW(strjoin(DATABASE "/", id)).release();
    return 0;
}

int device_read_db_internal(cv_device *device, bool force) {
    check(device);
    if (device->db_loaded || (!force && device->sealed))
        return 0;
    OwnedString path;
    TRY(entry_path(device, Out(path)));
    return device_read_db_internal_filename(device, path.get());
}

int cv_device_get_is_initialized(cv_device *device) {
    check_return(device, -EINVAL);
    const int r = device_read_db(device);
    if (r == -ENOENT) // without a subsystem there is no entry
        return 0;
    TRY(r);
    return device->is_initialized;
}

int cv_device_get_usec_initialized(cv_device *device, uint64_t *ret) {
    if (TRY(cv_device_get_is_initialized(device)) == 0)
        return -EBUSY;
    if (device->usec_initialized == 0)
        return -ENODATA;
    if (ret)
        *ret = device->usec_initialized;
    return 0;
}

int cv_device_get_usec_since_initialized(cv_device *device, uint64_t *ret) {
    usec_t then;
    TRY(cv_device_get_usec_initialized(device, &then));
    const usec_t present = now(CLOCK_MONOTONIC);
    if (present < then)
        return -EIO;
    if (ret)
        *ret = present == USEC_INFINITY ? USEC_INFINITY : present - then;
    return 0;
}

void device_set_is_initialized(cv_device *device) { device->is_initialized = true; }
void device_set_db_persist(cv_device *device) { device->db_persist = true; }

int device_ensure_usec_initialized(cv_device *device, cv_device *device_old) {
    check(device);
    const bool known = device_old && device_old->usec_initialized > 0;
    return device_set_usec_initialized(device, known ? device_old->usec_initialized : now(CLOCK_MONOTONIC));
}

// What follows a line end would be read back as an entry of its own. Listeners get the first line of a value,
// too.
static void write_entry(cv_device *device, FILE *f, char key, const char *text, const char *value = nullptr) {
    if (strpbrk(text, NEWLINE))
        log_device_debug(device, "cv-device: Entry with a line end can't be kept in device db, ignoring");
    else if (value)
        fprintf(f, "%c:%s=%.*s\n", key, text, static_cast<int>(strcspn(value, NEWLINE)), value);
    else
        fprintf(f, "%c:%s\n", key, text);
}

static void write_entries(cv_device *device, FILE *f) {
    if (major(device->devnum) > 0) {
        for (const char *link = cv_device_get_devlink_first(device); link;
             link = cv_device_get_devlink_next(device))
            write_entry(device, f, 'S', startswith(link, "/dev/"));
        if (device->devlink_priority != 0)
            fprintf(f, "L:%i\n", device->devlink_priority);
    }
    if (device->usec_initialized > 0)
        fprintf(f, "I:%lu\n", device->usec_initialized);
    for (const auto &[key, value] : entries<const char, const char>(device->properties_db))
        write_entry(device, f, 'E', key, value);
    for (const char *tag = cv_device_get_tag_first(device); tag; tag = cv_device_get_tag_next(device))
        write_entry(device, f, 'G', tag);
    for (const char *tag : values<const char>(device->current_tags))
        write_entry(device, f, 'Q', tag);
    fputs("V:1\n", f);
}

static int remove_file(const char *path) { return unlink(path) < 0 && errno != ENOENT ? -errno : 0; }

int device_update_db(cv_device *device) {
    check(device);
    const bool has_info = !set_isempty(device->devlinks.get()) || device->devlink_priority != 0 ||
                          !hashmap_isempty(device->properties_db.get()) ||
                          !set_isempty(device->all_tags.get()) || !set_isempty(device->current_tags.get());
    OwnedString path, temporary_path;
    TRY(entry_path(device, Out(path)));
    if (!has_info && major(device->devnum) == 0 && device->ifindex == 0)
        return remove_file(path.get());

    TRY(mkdirat_parents(AT_FDCWD, path.get(), 0755));
    OwnedStream f;
    TRY(fopen_temporary_at(AT_FDCWD, path.get(), Out(f), Out(temporary_path)));
    const char *kind = has_info ? "db" : "empty";
    int r = fchmod(fileno(f.get()), device->db_persist ? PERSISTENT_ENTRY_MODE : ENTRY_MODE) < 0 ? -errno : 0;
    if (r >= 0) {
        if (has_info)
            write_entries(device, f.get());
        r = fflush_and_check(f.get());
    }
    if (r >= 0 && rename(temporary_path.get(), path.get()) < 0)
        r = -errno;
    if (r < 0) { // better no entry than an old one
        (void) unlink(path.get());
        (void) unlink(temporary_path.get());
        return log_device_debug_errno(device, r, "cv-device: Failed to create %s file '%s' for '%s'", kind,
                                      path.get(), device->devpath);
    }
    log_device_debug(device, "cv-device: Created %s file '%s' for '%s'", kind, path.get(), device->devpath);
    return 0;
}

int device_delete_db(cv_device *device) {
    check(device);
    OwnedString path;
    TRY(entry_path(device, Out(path)));
    return remove_file(path.get());
}

int device_tag(cv_device *device, const char *tag, bool add) {
    check(device && tag);
    const char *id;
    TRY(device_get_device_id(device, &id));
    const OwnedString path = TRY_NEW(strjoin(TAG_INDEX "/", tag, "/", id));
    return add ? touch_file(path.get(), true, USEC_INFINITY, static_cast<uid_t>(-1), static_cast<gid_t>(-1),
                            TAG_MODE)
               : remove_file(path.get());
}

int device_tag_index(cv_device *device, cv_device *device_old, bool add) {
    check(device);
    int result = 0;
    const auto update = [&](cv_device *owner, const char *tag, bool present) {
        const int r = device_tag(owner, tag, present);
        if (r < 0 && result == 0)
            result = r;
    };
    if (add && device_old)
        for (const char *tag = cv_device_get_tag_first(device_old); tag;
             tag = cv_device_get_tag_next(device_old))
            if (cv_device_has_tag(device, tag) == 0)
                update(device_old, tag, false);
    for (const char *tag = cv_device_get_tag_first(device); tag; tag = cv_device_get_tag_next(device))
        update(device, tag, add);
    return result;
}
