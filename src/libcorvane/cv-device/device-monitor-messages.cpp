// Reads events off a monitor's socket, from trusted senders only, and sends them.
#include "basic/io/io-vectors.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-database.h"
#include "libcorvane/cv-device/device-event.h"
#include "libcorvane/cv-device/device-match.h"
#include "libcorvane/cv-device/device-message.h"
#include "libcorvane/cv-device/device-monitor-record.h"

#include <unistd.h>

constexpr size_t MESSAGE_MIN = 32;

// Whoever may speak for the device manager.
static bool uid_is_trusted(cv_device_monitor *m, uid_t uid) {
    if (uid == 0 || uid == getuid() || uid == geteuid())
        return true;
    if (!m->mapped_uids) {
        const int r = uid_range_load_userns(Out(m->mapped_uids), nullptr);
        if (r < 0) {
            log_monitor_errno(m, nullptr, r,
                              "Failed to load UID ranges mapped to the current user namespace, ignoring: %m");
            return false;
        }
    }
    return !uid_range_covers(m->mapped_uids.get(), uid,
                             1); // the host's device manager, seen from a container
}

#define ignore_message(m, ...) log_monitor_errno(m, nullptr, synthetic_errno(EAGAIN), __VA_ARGS__)

static int check_sender(cv_device_monitor *m, msghdr *message, const sockaddr_nl &sender) {
    if (sender.nl_groups == MONITOR_GROUP_NONE) {
        if (m->trusted_sender == 0 || sender.nl_pid != m->trusted_sender)
            return ignore_message(m, "Unicast netlink message ignored.");
    } else if (sender.nl_groups == MONITOR_GROUP_KERNEL && sender.nl_pid > 0) {
        return ignore_message(m, "Multicast kernel netlink message from PID %u ignored.", sender.nl_pid);
    }
    ucred credentials;
    if (!cmsg_find_and_copy_data(message, SOL_SOCKET, SCM_CREDENTIALS, &credentials, sizeof credentials))
        return ignore_message(m, "No sender credentials received, ignoring message.");
    if (!uid_is_trusted(m, credentials.uid))
        return ignore_message(m, "Sender uid=%u, message ignored.", credentials.uid);
    return 0;
}

// Where the properties begin. Those of the device manager come from a device that is initialised.
static int find_properties(cv_device_monitor *m, const char *message, size_t length, size_t *ret,
                           bool *ret_initialized) {
    const char *end = static_cast<const char *>(memchr(message, 0, length));
    if (!end)
        return ignore_message(m, "Received message without NUL, ignoring message.");
    if (streq(message, DEVICE_MESSAGE_PREFIX)) {
        DeviceMessageHead head;
        memcpy(&head, message, MESSAGE_MIN);
        if (head.magic != htobe32(DEVICE_MESSAGE_MAGIC))
            return ignore_message(m, "Invalid message signature (%x != %x).", head.magic,
                                  htobe32(DEVICE_MESSAGE_MAGIC));
        if (head.properties_offset + MESSAGE_MIN > length)
            return ignore_message(m, "Invalid offset for properties (%u > %zi).",
                                  head.properties_offset + static_cast<uint32_t>(MESSAGE_MIN),
                                  static_cast<ssize_t>(length));
        *ret = head.properties_offset;
        *ret_initialized = true;
        return 0;
    }
    if (!strstr(message, "@/"))
        return ignore_message(m, "Invalid message header.");
    *ret = static_cast<size_t>(end - message) + 1;
    *ret_initialized = false;
    return *ret < length ? 0 : ignore_message(m, "Invalid message length.");
}

static int check_subsystem_filter(cv_device_monitor *m, cv_device *device) {
    if (hashmap_isempty(m->subsystem_filter.get()))
        return 1;
    const char *subsystem, *devtype = nullptr;
    TRY(cv_device_get_subsystem(device, &subsystem));
    const int r = cv_device_get_devtype(device, &devtype);
    if (r < 0 && r != -ENOENT)
        return r;
    for (const auto &[wanted, wanted_type] : entries<const char, const char>(m->subsystem_filter))
        if (streq(subsystem, wanted) && (!wanted_type || streq(devtype, wanted_type)))
            return 1;
    return 0;
}

static bool check_tag_filter(cv_device_monitor *m, cv_device *device) {
    for (const char *tag : values<const char>(m->tag_filter))
        if (cv_device_has_tag(device, tag) > 0)
            return true;
    return set_isempty(m->tag_filter.get());
}

static int passes_filter(cv_device_monitor *m, cv_device *device) {
    return TRY(check_subsystem_filter(m, device)) > 0 && check_tag_filter(m, device) &&
           device_match_sysattr(device, m->match_sysattr.get(), m->nomatch_sysattr.get()) &&
           device_match_parent(device, m->match_parent.get(), m->nomatch_parent.get());
}

int device_monitor_receive_device(cv_device_monitor *m, cv_device **ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    const ssize_t size = next_datagram_size_fd(m->socket.get());
    if (size == -EAGAIN || size == -EINTR)
        return static_cast<int>(size);
    if (size < 0)
        return log_monitor_errno(m, nullptr, static_cast<int>(size),
                                 "Failed to get the received message size: %m");

    const OwnedString buffer = TRY_NEW(OwnedString(allocate<char>(static_cast<size_t>(size))));
    iovec data = {buffer.get(), static_cast<size_t>(size)};
    sockaddr_nl sender = {};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
    msghdr message = {.msg_name = &sender,
                      .msg_namelen = sizeof sender,
                      .msg_iov = &data,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof control,
                      .msg_flags = 0};
    const ssize_t received = recvmsg(m->socket.get(), &message, 0);
    if (received < 0)
        return errno == EAGAIN || errno == EINTR
                   ? -errno
                   : log_monitor_errno(m, nullptr, errno, "Failed to receive message: %m");
    if (message.msg_flags & MSG_TRUNC)
        return log_monitor_errno(m, nullptr, synthetic_errno(EINVAL),
                                 "Received truncated message, ignoring message.");
    const size_t length = static_cast<size_t>(received);
    if (length < MESSAGE_MIN)
        return log_monitor_errno(m, nullptr, synthetic_errno(EINVAL),
                                 "Invalid message length (%zi), ignoring message.", received);

    size_t offset;
    bool initialized;
    TRY(check_sender(m, &message, sender));
    TRY(find_properties(m, buffer.get(), length, &offset, &initialized));
    OwnedDevice device;
    int r = device_new_from_nulstr(Out(device), buffer.get() + offset, length - offset);
    if (r < 0)
        return log_monitor_errno(m, nullptr, r, "Failed to create device from received message: %m");
    if (initialized)
        device_set_is_initialized(device.get());

    r = passes_filter(m, device.get());
    if (r < 0)
        return log_monitor_errno(m, device.get(), r, "Failed to check received device passing filter: %m");
    if (r == 0)
        log_monitor(m, device.get(), "Received device does not pass filter, ignoring.");
    else
        *ret = device.release();
    return r;
}

int device_monitor_send_device(cv_device_monitor *m, cv_device_monitor *destination, cv_device *device) {
    check(m && device);
    const char *properties, *subsystem, *devtype;
    size_t length;
    int r = device_get_properties_nulstr(device, &properties, &length);
    if (r < 0)
        return log_monitor_errno(m, device, r, "Failed to get device properties: %m");
    if (length < MESSAGE_MIN)
        return log_monitor_errno(
            m, device, synthetic_errno(EINVAL),
            "Length of device property nulstr is too small to contain valid device information.");
    r = cv_device_get_subsystem(device, &subsystem);
    if (r < 0)
        return log_monitor_errno(m, device, r, "Failed to get device subsystem: %m");

    DeviceMessageHead head = {};
    memcpy(head.prefix, DEVICE_MESSAGE_PREFIX, sizeof head.prefix);
    head.magic = htobe32(DEVICE_MESSAGE_MAGIC);
    head.header_size = head.properties_offset = sizeof head;
    head.properties_length = static_cast<uint32_t>(length);
    head.subsystem_hash = htobe32(string_hash32(subsystem));
    if (cv_device_get_devtype(device, &devtype) >= 0)
        head.devtype_hash = htobe32(string_hash32(devtype));
    uint64_t bloom = 0;
    for (const char *tag = cv_device_get_tag_first(device); tag; tag = cv_device_get_tag_next(device))
        bloom |= string_bloom64(tag);
    head.tag_bloom_high = htobe32(static_cast<uint32_t>(bloom >> 32));
    head.tag_bloom_low = htobe32(static_cast<uint32_t>(bloom));

    iovec parts[] = {iovec_of(&head, sizeof head), iovec_of(properties, length)};
    sockaddr_nl address = {};
    address.nl_family = AF_NETLINK;
    address.nl_groups = MONITOR_GROUP_VORN;
    if (destination)
        address = destination->address;
    msghdr message = {};
    message.msg_name = &address;
    message.msg_namelen = sizeof address;
    message.msg_iov = parts;
    message.msg_iovlen = 2;
    const ssize_t sent = sendmsg(m->socket.get(), &message, 0);
    if (sent < 0) {
        if (!destination && errno == ECONNREFUSED) { // nobody listens
            log_monitor(m, device, "Passed to netlink monitor.");
            return 0;
        }
        return log_monitor_errno(m, device, errno, "Failed to send device to netlink monitor: %m");
    }
    log_monitor(m, device, "Passed %zi byte to netlink monitor.", sent);
    return static_cast<int>(sent);
}
