/*
 * Listens for device events on a netlink socket, which is either made here or handed over already
 * bound. Starting a monitor updates its filter, binds the socket and adds it to an event loop,
 * whose handler then reads one message at a time and passes the device to the callback. Stopping
 * removes the event source and closes the socket, and detaching from the loop or dropping the last
 * reference goes the same way. The bound flag decides whether binding is still to be done, and the
 * port is read back from the socket because the kernel may have chosen it.
 */
#include "libcorvane/cv-device/device-monitor.h"

#include "basic/files/file-identity.h"
#include "basic/files/mount-points.h"
#include "basic/log/log-context.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-match.h"
#include "libcorvane/cv-device/device-monitor-record.h"
#include "libcorvane/cv-device/device-record.h"

#include <linux/sockios.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <unistd.h>

constexpr size_t RECEIVE_BUFFER_SIZE = 128 * 1024 * 1024; // at boot thousands of events come at once

// Only the port is copied. Family and groups stay as device_monitor_new_full() set them. The port
// is known only once the socket is bound, as the kernel picks one when bind() is given 0.
static int monitor_set_nl_address(cv_device_monitor *m) {
    sockaddr_nl address;
    socklen_t length = sizeof address;
    if (getsockname(m->socket.get(), reinterpret_cast<sockaddr *>(&address), &length) < 0)
        return -errno;
    m->address.nl_pid = address.nl_pid;
    return 0;
}

// Only the host's own network namespace gets events: say so to who wonders why none come.
static int warn_about_network_namespace(cv_device_monitor *m) {
    // The namespace is asked of the socket, not of the process, because an adopted socket may come
    // from another one. The ioctl returns a new descriptor, which has to be closed again.
    const OwnedFd ns(ioctl(m->socket.get(), SIOCGSKNS));
    if (!ns) {
        log_monitor_errno(
            m, nullptr, errno,
            "Unable to get network namespace of vorn netlink socket, unable to determine if we are in "
            "host netns, ignoring: %m");
        return 0;
    }
    struct stat ours, host;
    // Unlike the other failures here, this one goes back to the caller and ends the creation of
    // the monitor.
    if (fstat(ns.get(), &ours) < 0)
        return log_monitor_errno(m, nullptr, errno, "Failed to stat netns of vorn netlink socket: %m");
    // Process 1 stands for the host. Two namespace files mean the same namespace when their inodes
    // are the same.
    if (stat("/proc/1/ns/net", &host) < 0) {
        if (errno == EACCES || errno == EPERM)
            log_monitor_errno(
                m, nullptr, errno,
                "No permission to stat PID1's netns, unable to determine if we are in host netns, "
                "ignoring: %m");
        else
            log_monitor_errno(m, nullptr, errno, "Failed to stat PID1's netns, ignoring: %m");
    } else if (!stat_inode_same(&ours, &host)) {
        log_monitor(m, nullptr,
                    "Netlink socket we listen on is not from host netns, we won't see device events.");
    }
    return 0;
}

// A negative fd asks for a new socket. An adopted one belongs to the monitor only on success:
// after an error the caller still has to close it, and ret is left alone.
int device_monitor_new_full(cv_device_monitor **ret, MonitorNetlinkGroup group, int fd) {
    check(group >= 0 && group < _MONITOR_NETLINK_GROUP_MAX);
    check_return(ret, -EINVAL);
    OwnedDeviceMonitor m = TRY_NEW(OwnedDeviceMonitor(make_object(cv_device_monitor{})));
    // An error from dev_is_devtmpfs() counts like "no". Group NONE still gives a working socket
    // that just joins no multicast group.
    if (group == MONITOR_GROUP_VORN && access("/run/vorn/control", F_OK) < 0 && dev_is_devtmpfs() <= 0) {
        // Typically a container: whatever is sent there is about other devices.
        log_monitor(m, nullptr, "The vorn service seems not to be active, disabling the monitor.");
        group = MONITOR_GROUP_NONE;
    }
    m->address.nl_family = AF_NETLINK;
    // The field is a bit mask, and the enum values fit it only because they are 0, 1 and 2: KERNEL
    // sets bit 0, VORN bit 1. A further value of 3 would join both groups.
    m->address.nl_groups = group;

    const bool adopted = fd >= 0;
    m->socket.reset(
        adopted ? fd : socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_KOBJECT_UEVENT));
    if (!m->socket)
        return log_monitor_errno(m, nullptr, errno, "Failed to create socket: %m");
    int r = 0;
    if (adopted) {
        // This makes device_monitor_enable_receiving() skip its bind(), so the port has to be
        // fetched here instead.
        m->bound = true;
        r = monitor_set_nl_address(m.get());
        if (r < 0)
            log_monitor_errno(m, nullptr, r, "Failed to set netlink address: %m");
    }
    // Without debug logging the check would have nothing to print, so its system calls are saved.
    if (r >= 0 && log_max_level >= LOG_DEBUG)
        r = warn_about_network_namespace(m.get());
    if (r < 0) {
        if (adopted)
            (void) m->socket.release(); // still the caller's
        return r;
    }
    // An adopted socket keeps the buffer it came with. If a new one can't be enlarged, the monitor
    // works with less room.
    if (!adopted) {
        r = cv_device_monitor_set_receive_buffer_size(m.get(), RECEIVE_BUFFER_SIZE);
        if (r < 0)
            log_monitor_errno(m, nullptr, r, "Failed to increase receive buffer size, ignoring: %m");
    }
    *ret = m.release();
    return 0;
}

int cv_device_monitor_new(cv_device_monitor **ret) {
    return device_monitor_new_full(ret, MONITOR_GROUP_VORN, -EBADF);
}

cv_device_monitor *cv_device_monitor_ref(cv_device_monitor *m) {
    if (m)
        m->n_ref++;
    return m;
}

// With the last reference the monitor is detached before it is destroyed, because the event source
// holds it as a bare pointer. Always returns null, so that callers can clear their variable in one
// go.
cv_device_monitor *cv_device_monitor_unref(cv_device_monitor *m) {
    if (!m || --m->n_ref > 0)
        return nullptr;
    (void) cv_device_monitor_detach_event(m);
    return destroy_object(m);
}

int cv_device_monitor_set_receive_buffer_size(cv_device_monitor *m, size_t size) {
    check_return(m, -EINVAL);
    return fd_set_rcvbuf(m->socket.get(), size, false);
}

int cv_device_monitor_set_description(cv_device_monitor *m, const char *description) {
    check_return(m, -EINVAL);
    const int r = free_and_strdup(InOut(m->description), description);
    // A positive result means that the text has changed. Before the start there is no source yet,
    // and cv_device_monitor_start() hands the description on.
    if (r > 0 && m->event_source)
        (void) cv_event_source_set_description(m->event_source, description);
    return r;
}

int cv_device_monitor_get_description(cv_device_monitor *m, const char **ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    *ret = m->description.get();
    return 0;
}

int cv_device_monitor_attach_event(cv_device_monitor *m, cv_event *event) {
    check_return(m, -EINVAL);
    check_return(!m->event, -EBUSY);
    if (event)
        m->event.reset(cv_event_ref(event));
    else
        TRY(cv_event_default(Out(m->event)));
    return 0;
}

// This closes the socket too, since it goes through cv_device_monitor_stop().
int cv_device_monitor_detach_event(cv_device_monitor *m) {
    check_return(m, -EINVAL);
    (void) cv_device_monitor_stop(m);
    m->event.reset();
    return 0;
}

cv_event *cv_device_monitor_get_event(cv_device_monitor *m) {
    check_return(m, nullptr);
    return m->event.get();
}

cv_event_source *cv_device_monitor_get_event_source(cv_device_monitor *m) {
    check_return(m, nullptr);
    return m->event_source;
}

// The extra reference keeps the monitor alive while the callback runs, even if the callback drops
// the last one held elsewhere. Failed reads and filtered events return 0, so only the callback's
// own result can end the reception.
static int device_monitor_event_handler(cv_event_source *, int, uint32_t, void *userdata) {
    const OwnedDeviceMonitor m(cv_device_monitor_ref(static_cast<cv_device_monitor *>(userdata)));
    OwnedDevice device;
    // A single bad message is no reason to stop listening.
    if (device_monitor_receive_device(m.get(), Out(device)) <= 0 || !m->callback)
        return 0;
    // Declared before the call so that the fields of this device last until the callback has
    // returned.
    const LogFields fields(
        log_context_enabled() ? log_context_new_strv_consume(device_make_log_fields(device.get())) : nullptr);
    return m->callback(m.get(), device.get(), m->userdata);
}

int cv_device_monitor_start(cv_device_monitor *m, cv_device_monitor_handler callback, void *userdata) {
    check_return(m, -EINVAL);
    if (!m->event)
        TRY(cv_device_monitor_attach_event(m, nullptr));
    TRY(device_monitor_enable_receiving(m));
    m->callback = callback;
    m->userdata = userdata;
    OwnedEventSource source;
    // The new source is made before the old one is dropped, so that a failure here leaves an
    // earlier source in place.
    TRY(cv_event_add_io(m->event.get(), Out(source), m->socket.get(), EPOLLIN, device_monitor_event_handler,
                        m));
    (void) cv_event_source_set_description(source.get(),
                                           m->description ? m->description.get() : "cv-device-monitor");
    cv_event_source_disable_unref(m->event_source);
    m->event_source = source.release();
    return 0;
}

int cv_device_monitor_stop(cv_device_monitor *m) {
    check_return(m, -EINVAL);
    // The source goes first, while its descriptor is still open: closing the socket before would
    // leave the loop with a number that may soon belong to another file.
    m->event_source = cv_event_source_disable_unref(m->event_source);
    return device_monitor_disconnect(m);
}

int device_monitor_disconnect(cv_device_monitor *m) {
    check(m);
    m->socket.reset();
    return 0;
}

int device_monitor_get_fd(cv_device_monitor *m) {
    check(m);
    return m->socket.get();
}

int device_monitor_allow_unicast_sender(cv_device_monitor *m, cv_device_monitor *sender) {
    check_return(m, -EINVAL);
    check_return(sender, -EINVAL);
    // The sender has to be bound already. Before that its port is 0, which here means that nobody
    // is trusted.
    m->trusted_sender = sender->address.nl_pid;
    return 0;
}

int device_monitor_enable_receiving(cv_device_monitor *m) {
    check_return(m, -EINVAL);
    // The filter is set before the socket is bound, so that no unfiltered message can queue up in
    // between. Later calls on a bound socket only refresh the filter.
    int r = cv_device_monitor_filter_update(m);
    if (r < 0)
        return log_monitor_errno(m, nullptr, r, "Failed to update filter: %m");
    if (m->bound)
        return 0;
    // First, so that no message comes without its sender.
    const int on = 1;
    if (setsockopt(m->socket.get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on) < 0)
        return log_monitor_errno(m, nullptr, errno, "Failed to set socket option SO_PASSCRED: %m");
    if (bind(m->socket.get(), reinterpret_cast<const sockaddr *>(&m->address), sizeof m->address) < 0)
        return log_monitor_errno(m, nullptr, errno, "Failed to bind monitoring socket: %m");
    m->bound = true;
    // From here on the port can be given to device_monitor_allow_unicast_sender().
    r = monitor_set_nl_address(m);
    return r < 0 ? log_monitor_errno(m, nullptr, r, "Failed to set address: %m") : 0;
}
