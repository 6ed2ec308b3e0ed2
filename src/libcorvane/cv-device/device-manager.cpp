#include "libcorvane/cv-device/device-manager.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/environment-files.h"
#include "basic/files/file-kinds.h"
#include "basic/log/log-records.h"
#include "basic/log/log-settings.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-monitor.h"
#include "libcorvane/cv-event/event-loop.h"

#include <unistd.h>

#define CONFIGURATION "/etc/vorn/vorn.conf"

bool vorn_available(void) {
    static int cached = -1; // 0 or 1 once it is known; threads find out the same
    int available = __atomic_load_n(&cached, __ATOMIC_RELAXED);
    if (available < 0) {
        available = path_is_read_only_fs("/sys/") <= 0;
        __atomic_store_n(&cached, available, __ATOMIC_RELAXED);
    }
    return available;
}

int vorn_queue_is_empty(void) {
    return access("/run/vorn/queue", F_OK) >= 0 ? 0 : errno == ENOENT ? 1 : -errno;
}

int vorn_set_max_log_level(char *text) {
    if (is_empty(text))
        return 0;
    const size_t length = strlen(text);
    if (length >= 2 && (text[0] == '"' || text[0] == '\'') && text[length - 1] == text[0]) {
        text[length - 1] = 0;
        text++;
    }
    return log_set_max_level_from_string(text);
}

int vorn_parse_config(void) {
    OwnedString level;
    int r = parse_env_file(nullptr, CONFIGURATION, "vorn_log", InOut(level));
    if (r < 0)
        return r == -ENOENT ? 0 : r;
    r = vorn_set_max_log_level(level.get());
    if (r < 0)
        log_syntax_internal(nullptr, LOG_WARNING, CONFIGURATION, 0, r, __FILE__, __LINE__, __func__,
                            "Failed to set vorn log level '%s', ignoring: %m", level.get());
    return 0;
}

namespace {

struct Wait {
    const char *sysname = nullptr, *path = nullptr;
    OwnedDevice device;
};

} // namespace

static bool has_node_or_link(cv_device *device, const char *path) {
    for (const char *link = cv_device_get_devlink_first(device); link;
         link = cv_device_get_devlink_next(device))
        if (path_equal(link, path))
            return true;
    const char *devname;
    return cv_device_get_devname(device, &devname) >= 0 && path_equal(devname, path);
}

static int device_monitor_handler(cv_device_monitor *monitor, cv_device *device, void *userdata) {
    Wait *wait = static_cast<Wait *>(userdata);
    cv_device_action action;
    const char *sysname;
    if (cv_device_get_action(device, &action) >= 0 && action == CV_DEVICE_REMOVE)
        return 0;
    const bool same_name =
        wait->sysname && cv_device_get_sysname(device, &sysname) >= 0 && streq(sysname, wait->sysname);
    if (!same_name && !(wait->path && has_node_or_link(device, wait->path)))
        return 0;
    wait->device.reset(cv_device_ref(device));
    return cv_event_exit(cv_device_monitor_get_event(monitor), 0);
}

// 1: the device is there and initialised. One that isn't there yet may still come.
static int look_for_device(const char *path, OwnedDevice &device) {
    if (!device) {
        const int r = cv_device_new_from_devname(Out(device), path);
        if (r == -ENODEV || r == -ENXIO || r == -ENOENT)
            return 0;
        if (r < 0)
            return log_error_errno(r, "Failed to create cv-device object from %s: %m", path);
    }
    return cv_device_get_is_initialized(device.get());
}

static int hand_over_device(OwnedDevice &device, cv_device **ret) {
    if (ret)
        *ret = device.release();
    return 0;
}

static int device_wait_for_initialization_internal(cv_device *given, const char *path, const char *subsystem,
                                                   usec_t timeout, cv_device **ret) {
    check(given || (path && subsystem));
    OwnedDevice device(cv_device_ref(given));
    if (TRY(look_for_device(path, device)) > 0)
        return hand_over_device(device, ret);

    OwnedEvent event; // of its own: the caller's one goes on with other things
    OwnedDeviceMonitor monitor;
    OwnedEventSource timer;
    int r = cv_event_new(Out(event));
    if (r < 0)
        return log_error_errno(r, "Failed to get default event: %m");
    r = cv_device_monitor_new(Out(monitor));
    if (r < 0)
        return log_error_errno(r, "Failed to acquire monitor: %m");
    if (device && !subsystem) {
        r = cv_device_get_subsystem(device.get(), &subsystem);
        if (r < 0 && r != -ENOENT)
            return log_error_errno(r, "Failed to get subsystem: %m");
    }
    if (subsystem) {
        r = cv_device_monitor_filter_add_match_subsystem_devtype(monitor.get(), subsystem, nullptr);
        if (r < 0)
            return log_error_errno(r, "Failed to add %s subsystem match to monitor: %m", subsystem);
    }

    Wait wait = {.path = path};
    if (device)
        (void) cv_device_get_sysname(device.get(), &wait.sysname);
    const OwnedString description =
        strjoin(wait.sysname ? wait.sysname : subsystem, ":", path ? path : "initialization");
    if (description)
        (void) cv_device_monitor_set_description(monitor.get(), description.get());
    r = cv_device_monitor_attach_event(monitor.get(), event.get());
    if (r < 0)
        return log_error_errno(r, "Failed to attach event to device monitor: %m");
    r = cv_device_monitor_start(monitor.get(), device_monitor_handler, &wait);
    if (r < 0)
        return log_error_errno(r, "Failed to start device monitor: %m");
    if (timeout != USEC_INFINITY) {
        r = cv_event_add_time_relative(event.get(), Out(timer), CLOCK_MONOTONIC, timeout, 0, nullptr,
                                       number_pointer(-ETIMEDOUT));
        if (r < 0)
            return log_error_errno(r, "Failed to add timeout event source: %m");
    }

    // It may have come before anybody listened.
    if (TRY(look_for_device(path, device)) > 0)
        return hand_over_device(device, ret);
    r = cv_event_loop(event.get());
    if (r < 0)
        return log_error_errno(r, "Failed to wait for device to be initialized: %m");
    return hand_over_device(wait.device, ret);
}

int device_wait_for_initialization(cv_device *device, const char *subsystem, usec_t timeout,
                                   cv_device **ret) {
    check(device);
    return device_wait_for_initialization_internal(device, nullptr, subsystem, timeout, ret);
}

int device_wait_for_devlink(const char *path, const char *subsystem, usec_t timeout, cv_device **ret) {
    check(path && subsystem);
    return device_wait_for_initialization_internal(nullptr, path, subsystem, timeout, ret);
}
