#include "libcorvane/cv-device/device-event.h"

#include "basic/numbers/number-parse.h"
#include "basic/text/name-table.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-database.h"
#include "libcorvane/cv-device/device-record.h"
#include "libcorvane/cv-id128/identifier.h"

#define VERSION_ENTRY "VORN_DATABASE_VERSION=1"

constexpr NameTable<cv_device_action, _CV_DEVICE_ACTION_MAX> device_actions{{
    {CV_DEVICE_ADD, "add"},
    {CV_DEVICE_REMOVE, "remove"},
    {CV_DEVICE_CHANGE, "change"},
    {CV_DEVICE_MOVE, "move"},
    {CV_DEVICE_ONLINE, "online"},
    {CV_DEVICE_OFFLINE, "offline"},
    {CV_DEVICE_BIND, "bind"},
    {CV_DEVICE_UNBIND, "unbind"},
}};
DEFINE_NAMES(device_action, cv_device_action, device_actions);

void dump_device_action_table(void) {
    flockfile(stdout);
    for (int action = 0; action < _CV_DEVICE_ACTION_MAX; action++)
        puts(device_action_to_string(static_cast<cv_device_action>(action)));
    funlockfile(stdout);
}

bool device_for_action(cv_device *device, cv_device_action action) {
    check(device);
    cv_device_action its_action;
    return action >= 0 && cv_device_get_action(device, &its_action) >= 0 && its_action == action;
}

void log_device_uevent(cv_device *device, const char *text) {
    check(device);
    if (log_max_level < LOG_DEBUG)
        return;
    uint64_t seqnum = 0;
    cv_device_action action = _CV_DEVICE_ACTION_INVALID;
    cv_id128_t id = CV_ID128_NULL;
    (void) cv_device_get_seqnum(device, &seqnum);
    (void) cv_device_get_action(device, &action);
    (void) cv_device_get_trigger_uuid(device, &id);
    const bool marked = !cv_id128_is_null(id);
    log_device_debug(device, "%s%s(SEQNUM=%lu, ACTION=%s%s%s)", or_empty(text), is_empty(text) ? "" : " ",
                     seqnum, or_none(device_action_to_string(action)), marked ? ", UUID=" : "",
                     marked ? id128_uuid_text(id).text : "");
}

void device_seal(cv_device *device) { device->sealed = true; }

static int set_action_and_property(cv_device *device, cv_device_action action) {
    TRY(device_add_property_aux(device, "ACTION", device_action_to_string(action), false));
    device->action = action;
    return 0;
}

void device_set_action(cv_device *device, cv_device_action action) {
    check(device && action >= 0 && action < _CV_DEVICE_ACTION_MAX);
    (void) set_action_and_property(device, action);
}

static int set_devpath(cv_device *device, const char *value) {
    if (value[0] != '/')
        return -EINVAL;
    const OwnedString syspath = TRY_NEW(strjoin("/sys", value));
    return device_set_syspath(device, syspath.get(), false);
}

static int set_action(cv_device *device, const char *value) {
    const cv_device_action action = device_action_from_string(value);
    return action < 0 ? static_cast<int>(action) : set_action_and_property(device, action);
}

static int set_seqnum(cv_device *device, const char *value) {
    uint64_t seqnum;
    TRY(safe_atollu(value, &seqnum));
    if (seqnum == 0)
        return -EINVAL;
    TRY(device_add_property_aux(device, "SEQNUM", value, false));
    device->seqnum = seqnum;
    return 0;
}

static int set_devuid(cv_device *device, const char *value) {
    uid_t uid;
    TRY(parse_uid(value, &uid));
    TRY(device_add_property_aux(device, "DEVUID", value, false));
    device->devuid = uid;
    return 0;
}

static int set_devgid(cv_device *device, const char *value) {
    gid_t gid;
    TRY(parse_uid(value, &gid));
    TRY(device_add_property_aux(device, "DEVGID", value, false));
    device->devgid = gid;
    return 0;
}

static int set_usec_initialized(cv_device *device, const char *value) {
    usec_t when;
    const int r = safe_atollu(value, &when);
    if (r < 0)
        return log_device_debug_errno(device, r, "cv-device: Failed to parse timestamp '%s': %m", value);
    return device_set_usec_initialized(device, when);
}

static int add_devlinks(cv_device *device, const char *value) {
    for (;;) {
        OwnedString link;
        if (TRY(extract_first_word(&value, Out(link), nullptr, EXTRACT_RETAIN_ESCAPE)) == 0)
            return 0;
        const int r = device_add_devlink(device, link.get());
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: Failed to add devlink '%s': %m", link.get());
    }
}

static int add_tags(cv_device *device, const char *value, bool current) {
    for (;;) {
        OwnedString tag;
        if (TRY(extract_first_word(&value, Out(tag), ":", EXTRACT_RETAIN_ESCAPE)) == 0)
            return 0;
        const int r = device_add_tag(device, tag.get(), current);
        if (r < 0)
            return log_device_debug_errno(device, r, "cv-device: Failed to add tag '%s': %m", tag.get());
    }
}

int device_amend(cv_device *device, const char *key, const char *value) {
    check(device && key && value);
    static constexpr struct {
        const char *key, *what;
        int (*set)(cv_device *device, const char *value);
    } setters[] = {
        {"DEVPATH", "syspath", set_devpath},
        {"SUBSYSTEM", "subsystem", device_set_subsystem},
        {"DEVTYPE", "devtype", device_set_devtype},
        {"DEVNAME", "devname", device_set_devname},
        {"USEC_INITIALIZED", "usec-initialized", set_usec_initialized},
        {"DRIVER", "driver", device_set_driver},
        {"IFINDEX", "ifindex", device_set_ifindex},
        {"DEVMODE", "devmode", device_set_devmode},
        {"DEVUID", "devuid", set_devuid},
        {"DEVGID", "devgid", set_devgid},
        {"ACTION", "action", set_action},
        {"SEQNUM", "SEQNUM", set_seqnum},
        {"DISKSEQ", "DISKSEQ", device_set_diskseq},
    };
    for (const auto &setter : setters)
        if (streq(key, setter.key)) {
            const int r = setter.set(device, value);
            return r < 0 ? log_device_debug_errno(device, r, "cv-device: Failed to set %s to '%s': %m",
                                                  setter.what, value)
                         : 0;
        }

    // These properties are made from the record again when they are needed.
    if (streq(key, "DEVLINKS"))
        return add_devlinks(device, value);
    if (streq_any(key, "TAGS", "CURRENT_TAGS"))
        return add_tags(device, value, streq(key, "CURRENT_TAGS"));
    if (streq(key, "VORN_DATABASE_VERSION")) {
        const int r = safe_atou(value, &device->database_version);
        return r < 0 ? log_device_debug_errno(
                           device, r, "cv-device: Failed to parse vorn database version '%s': %m", value)
                     : 0;
    }
    const int r = device_add_property_aux(device, key, value, false);
    return r < 0 ? log_device_debug_errno(device, r, "cv-device: Failed to add property '%s=%s': %m", key,
                                          value)
                 : 0;
}

int device_append(cv_device *device, char *entry, const char **major_text, const char **minor_text) {
    check(device && entry && major_text && minor_text);
    char *equals = strchr(entry, '=');
    if (!equals)
        return log_device_debug_errno(device, synthetic_errno(EINVAL),
                                      "cv-device: Not a key-value pair: '%s'", entry);
    *equals = 0;
    if (streq(entry, "MAJOR"))
        *major_text = equals + 1;
    else if (streq(entry, "MINOR"))
        *minor_text = equals + 1;
    else
        return device_amend(device, entry, equals + 1);
    return 0;
}

int device_verify(cv_device *device) {
    check(device);
    if (!device->devpath || !device->subsystem || device->action < 0 || device->seqnum == 0)
        return log_device_debug_errno(
            device, synthetic_errno(EINVAL),
            "cv-device: Device created from strv or nulstr lacks devpath, subsystem, action or seqnum.");
    if (streq(device->subsystem.get(), "drivers"))
        TRY(device_set_drivers_subsystem(device));
    device->sealed = true;
    return 0;
}

static int set_both_numbers(cv_device *device, const char *major_text, const char *minor_text) {
    if (!major_text)
        return 0;
    const int r = device_set_devnum(device, major_text, minor_text);
    return r < 0 ? log_device_debug_errno(device, r, "cv-device: Failed to set devnum %s:%s: %m", major_text,
                                          or_empty(minor_text))
                 : 0;
}

int device_new_from_strv(cv_device **ret, char **entries) {
    check(ret);
    OwnedDevice device;
    TRY(device_new_aux(Out(device)));
    const char *major_text = nullptr, *minor_text = nullptr;
    for (char *entry : each_string(entries))
        TRY(device_append(device.get(), entry, &major_text, &minor_text));
    TRY(set_both_numbers(device.get(), major_text, minor_text));
    TRY(device_verify(device.get()));
    *ret = device.release();
    return 0;
}

int device_new_from_nulstr(cv_device **ret, const char *list, size_t length) {
    check(ret && list && length > 0);
    if (list[length - 1] != 0)
        return log_debug_errno(synthetic_errno(EINVAL), "cv-device: Failed to parse nulstr");
    const OwnedString copy = TRY_NEW(OwnedString(static_cast<char *>(memdup(list, length))));
    OwnedDevice device;
    TRY(device_new_aux(Out(device)));
    const char *major_text = nullptr, *minor_text = nullptr;
    for (char *entry = copy.get(), *const end = entry + length; entry < end;) {
        char *next = entry + strlen(entry) + 1;
        truncate_nl(entry);
        TRY(device_append(device.get(), entry, &major_text, &minor_text));
        entry = next;
    }
    TRY(set_both_numbers(device.get(), major_text, minor_text));
    TRY(device_verify(device.get()));
    *ret = device.release();
    return 0;
}

static int device_update_properties_bufs(cv_device *device) {
    TRY(device_properties_prepare(device)); // may change them
    if (device->properties_nulstr && !device->properties_buf_outdated)
        return 0;
    TextBuilder builder;
    TRY(builder.add(VERSION_ENTRY, sizeof VERSION_ENTRY));
    size_t count = 1;
    for (const auto &[key, value] : entries<const char, const char>(device->properties)) {
        if (device_property_is_over(device, key))
            continue;
        count++;
        TRY(builder.add(key));
        TRY(builder.add("=", 1));
        TRY(builder.add(value, strlen(value) + 1));
    }
    const size_t length = builder.length();
    OwnedString list = TRY_NEW(OwnedString(builder.release()));
    OwnedBlock<char *> vector = TRY_NEW(OwnedBlock<char *>(allocate_zeroed<char *>(count + 1)));
    char *entry = list.get();
    for (size_t i = 0; i < count; i++, entry += strlen(entry) + 1)
        vector[i] = entry;
    check(entry == list.get() + length);

    device->properties_nulstr.reset(list.release());
    device->properties_nulstr_len = length;
    device->properties_strv.reset(vector.release());
    device->properties_buf_outdated = false;
    return 0;
}

int device_get_properties_nulstr(cv_device *device, const char **ret_list, size_t *ret_length) {
    check(device);
    TRY(device_update_properties_bufs(device));
    if (ret_list)
        *ret_list = device->properties_nulstr.get();
    if (ret_length)
        *ret_length = device->properties_nulstr_len;
    return 0;
}

int device_get_properties_strv(cv_device *device, char ***ret) {
    check(device);
    TRY(device_update_properties_bufs(device));
    if (ret)
        *ret = device->properties_strv.get();
    return 0;
}

int device_add_property(cv_device *device, const char *key, const char *value) {
    check(device && key);
    TRY(device_add_property_aux(device, key, value, false));
    return key[0] == '.' ? 0 : device_add_property_aux(device, key, value, true);
}

int device_add_propertyf(cv_device *device, const char *key, const char *format, ...) {
    check(device && key);
    if (!format)
        return device_add_property(device, key, nullptr);
    const OwnedString value = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return device_add_property(device, key, value.get());
}

int device_clone_with_db(cv_device *device, cv_device **ret) {
    check(device && ret);
    OwnedDevice clone;
    TRY(device_new_aux(Out(clone)));
    clone->sealed = true; // all that /sys says now may be newer than the event
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    TRY(device_set_syspath(clone.get(), syspath, false));
    TRY(device_properties_prepare(device));
    for (const auto &[key, value] : entries<const char, const char>(device->properties)) {
        if (streq(key, "MINOR") || device_property_is_over(device, key))
            continue;
        if (streq(key, "MAJOR")) {
            TRY(device_set_devnum(clone.get(), value,
                                  hashmap_get<const char>(device->properties.get(), "MINOR")));
            continue;
        }
        TRY(device_amend(clone.get(), key, value));
        if (streq(key, "SUBSYSTEM") && streq(value, "drivers") && device->driver_subsystem)
            clone->driver_subsystem = TRY_NEW(copy_text(device->driver_subsystem.get()));
    }
    TRY(device_read_db_internal(clone.get(), true));
    *ret = clone.release();
    return 0;
}

// What the event or the database said about the node.
template <typename Value> static int get_of_node(cv_device *device, Value cv_device::*field, Value *ret) {
    check(device);
    TRY(device_read_db(device));
    if (device->*field == static_cast<Value>(-1))
        return -ENOENT;
    if (ret)
        *ret = device->*field;
    return 0;
}

int device_get_devnode_mode(cv_device *device, mode_t *ret) {
    return get_of_node(device, &cv_device::devmode, ret);
}
int device_get_devnode_uid(cv_device *device, uid_t *ret) {
    return get_of_node(device, &cv_device::devuid, ret);
}
int device_get_devnode_gid(cv_device *device, gid_t *ret) {
    return get_of_node(device, &cv_device::devgid, ret);
}
