#pragma once
// The record of a monitor, and its messages.
#include "basic/collections/hash-containers.h"
#include "basic/io/descriptor.h"
#include "basic/net/socket-address.h"
#include "basic/users/uid-range.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device-monitor.h"
#include "libcorvane/cv-event/event-loop.h"

struct cv_device_monitor {
    uint32_t n_ref = 1;
    OwnedFd socket;
    sockaddr_nl address = {};
    uint32_t trusted_sender = 0; // the port whose messages to this monitor alone are taken; 0: none
    bool bound = false;
    OwnedUIDRange mapped_uids; // those of this user namespace

    // Subsystem to device type or NULL; a subsystem can be there more than once.
    OwnedHashmap subsystem_filter;
    OwnedSet tag_filter;
    OwnedHashmap match_sysattr, nomatch_sysattr;
    OwnedSet match_parent, nomatch_parent;
    bool filter_uptodate = false; // in the kernel

    OwnedEvent event;
    cv_event_source *event_source = nullptr;
    OwnedString description;
    cv_device_monitor_handler callback = nullptr;
    void *userdata = nullptr;
};

#define log_monitor(m, device, format, ...)                                                                  \
    log_device_debug(device, "cv-device-monitor(%s): " format,                                               \
                     or_none((m)->description.get()) __VA_OPT__(, ) __VA_ARGS__)
#define log_monitor_errno(m, device, error, format, ...)                                                     \
    log_device_debug_errno(device, error, "cv-device-monitor(%s): " format,                                  \
                           or_none((m)->description.get()) __VA_OPT__(, ) __VA_ARGS__)
