#pragma once
// Events of devices as they happen: from the kernel, or from the device manager once it has dealt with them.
// The device manager also sends its events through a monitor.
//
// A monitor that was stopped isn't started again. Filters return 1 when they added something; those on
// subsystems and tags reach the kernel with the next cv_device_monitor_filter_update(), which starting
// implies.
#include "fundamental/api.h"
#include "libcorvane/cv-device/device.h"

#include <stddef.h>

struct cv_device_monitor;
struct cv_event;
struct cv_event_source;

enum MonitorNetlinkGroup : int {
    MONITOR_GROUP_NONE,
    MONITOR_GROUP_KERNEL,
    MONITOR_GROUP_VORN,
    _MONITOR_NETLINK_GROUP_MAX,
};

// The device is there for the time of the call only. A negative result ends the reception.
typedef int (*cv_device_monitor_handler)(cv_device_monitor *monitor, cv_device *device, void *userdata);

CV_API_BEGIN
int cv_device_monitor_new(cv_device_monitor **ret);
// Takes a bound socket over.
int device_monitor_new_full(cv_device_monitor **ret, MonitorNetlinkGroup group, int fd);
cv_device_monitor *cv_device_monitor_ref(cv_device_monitor *monitor);
cv_device_monitor *cv_device_monitor_unref(cv_device_monitor *monitor);
int cv_device_monitor_set_receive_buffer_size(cv_device_monitor *monitor, size_t size);
int cv_device_monitor_set_description(cv_device_monitor *monitor, const char *description);
int cv_device_monitor_get_description(cv_device_monitor *monitor, const char **ret);

// Without a loop the thread's own one is taken.
int cv_device_monitor_attach_event(cv_device_monitor *monitor, cv_event *event);
int cv_device_monitor_detach_event(cv_device_monitor *monitor);
cv_event *cv_device_monitor_get_event(cv_device_monitor *monitor);
cv_event_source *cv_device_monitor_get_event_source(cv_device_monitor *monitor);
// Events that come while the receive buffer is full are lost, and nobody is told. Who may be busy for a
// second makes room with cv_device_monitor_set_receive_buffer_size().
int cv_device_monitor_start(cv_device_monitor *monitor, cv_device_monitor_handler callback, void *userdata);
int cv_device_monitor_stop(cv_device_monitor *monitor);

int cv_device_monitor_filter_add_match_subsystem_devtype(cv_device_monitor *monitor, const char *subsystem,
                                                         const char *devtype);
int cv_device_monitor_filter_add_match_tag(cv_device_monitor *monitor, const char *tag);
int cv_device_monitor_filter_add_match_sysattr(cv_device_monitor *monitor, const char *sysattr,
                                               const char *value, int match);
int cv_device_monitor_filter_add_match_parent(cv_device_monitor *monitor, cv_device *device, int match);
int cv_device_monitor_filter_update(cv_device_monitor *monitor);
int cv_device_monitor_filter_remove(cv_device_monitor *monitor);

// Without a loop: listen, then read one event at a time. 1: a device, 0: one that doesn't pass the filters.
int device_monitor_enable_receiving(cv_device_monitor *monitor);
int device_monitor_receive_device(cv_device_monitor *monitor, cv_device **ret);
int device_monitor_get_fd(cv_device_monitor *monitor);
int device_monitor_disconnect(cv_device_monitor *monitor);
int device_monitor_allow_unicast_sender(cv_device_monitor *monitor, cv_device_monitor *sender);
// To one monitor, or to all. The number of bytes, 0 when nobody listens.
int device_monitor_send_device(cv_device_monitor *monitor, cv_device_monitor *destination, cv_device *device);
CV_API_END

using OwnedDeviceMonitor = Owned<cv_device_monitor, cv_device_monitor_unref>;
