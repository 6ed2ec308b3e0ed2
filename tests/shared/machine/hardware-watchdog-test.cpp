#include "shared/machine/hardware-watchdog.h"

#include "basic/time/time-values.h"
#include "tests/support/isolated-case.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <linux/watchdog.h>
#include <stdarg.h>
#include <string.h>
#include <sys/eventfd.h>
#include <unistd.h>

// A device that isn't there: the calls for "/dev/watchdog0" end here, all others in the C library.
namespace {

struct Device {
    bool there = true;
    int fd = -1;
    int timeout = 60; // seconds; what the driver makes of a wish
    int rounds_to = 1;
    bool can_set = true;
    std::string log;
} device;

} // namespace

extern "C" int open(const char *path, int flags, ...) {
    static const auto real = reinterpret_cast<int (*)(const char *, int, ...)>(dlsym(RTLD_NEXT, "open"));
    if (strcmp(path, "/dev/watchdog0") == 0 || strcmp(path, "/dev/watchdog") == 0) {
        if (!device.there || strcmp(path, "/dev/watchdog") == 0) {
            errno = ENOENT;
            return -1;
        }
        return device.fd = eventfd(0, EFD_CLOEXEC);
    }
    va_list arguments;
    va_start(arguments, flags);
    const unsigned mode = va_arg(arguments, unsigned);
    va_end(arguments);
    return real(path, flags, mode);
}

extern "C" int ioctl(int fd, unsigned long request, ...) {
    static const auto real = reinterpret_cast<int (*)(int, unsigned long, ...)>(dlsym(RTLD_NEXT, "ioctl"));
    va_list arguments;
    va_start(arguments, request);
    void *argument = va_arg(arguments, void *);
    va_end(arguments);
    if (fd != device.fd || fd < 0)
        return real(fd, request, argument);
    int *value = static_cast<int *>(argument);
    switch (request) {
    case WDIOC_GETSUPPORT:
        *static_cast<watchdog_info *>(argument) = {};
        return 0;
    case WDIOC_KEEPALIVE:
        device.log += "ping ";
        return 0;
    case WDIOC_SETOPTIONS:
        device.log += *value == WDIOS_ENABLECARD ? "on " : "off ";
        return 0;
    case WDIOC_SETTIMEOUT:
        if (!device.can_set)
            break;
        device.log += "set" + std::to_string(*value) + " ";
        device.timeout = *value = (*value + device.rounds_to - 1) / device.rounds_to * device.rounds_to;
        return 0;
    case WDIOC_GETTIMEOUT:
        *value = device.timeout;
        return 0;
    }
    errno = EOPNOTSUPP;
    return -1;
}

extern "C" ssize_t write(int fd, const void *data, size_t size) {
    static const auto real =
        reinterpret_cast<ssize_t (*)(int, const void *, size_t)>(dlsym(RTLD_NEXT, "write"));
    if (fd != device.fd || fd < 0)
        return real(fd, data, size);
    device.log += std::string(static_cast<const char *>(data), size) + " ";
    return static_cast<ssize_t>(size);
}

namespace {

TEST(HardwareWatchdog, RunsAsTheDriverAllows) {
    EXPECT_EQ(watchdog_ping(), 0); // off
    EXPECT_EQ(watchdog_get_last_ping(CLOCK_MONOTONIC), USEC_INFINITY);
    device.rounds_to = 15;
    EXPECT_EQ(watchdog_setup(10 * USEC_PER_SEC + 1), 0);
    EXPECT_EQ(device.log, "set11 on ping ");
    EXPECT_STREQ(watchdog_get_device(), "/dev/watchdog0");
    const usec_t wait = watchdog_runtime_wait();
    EXPECT_LE(wait, 7500 * USEC_PER_MSEC);
    EXPECT_GT(wait, 7 * USEC_PER_SEC);
    device.log.clear();
    EXPECT_EQ(watchdog_ping(), 0); // too early to bother the device
    EXPECT_EQ(device.log, "");
    EXPECT_EQ(watchdog_setup(USEC_INFINITY), 0);
    watchdog_close(true);
    EXPECT_EQ(device.log, "off V ");
    EXPECT_EQ(watchdog_runtime_wait(), USEC_INFINITY);
}

TEST(HardwareWatchdog, KeepsWhatCannotBeSet) {
    device.can_set = false;
    device.timeout = 40;
    EXPECT_EQ(watchdog_setup(5 * USEC_PER_SEC), 0);
    EXPECT_EQ(device.log, "on ping ");
    EXPECT_GT(watchdog_runtime_wait(), 19 * USEC_PER_SEC);
    watchdog_close(false);
    EXPECT_EQ(device.log, "on ping ");
    // A driver that tells no time can't have its own time kept.
    device.timeout = 0;
    EXPECT_EQ(watchdog_setup(USEC_INFINITY), -EINVAL);
    device.there = false;
    EXPECT_EQ(watchdog_setup(USEC_PER_SEC), -ENOENT);
    EXPECT_EQ(watchdog_ping(), -ENOENT);
}

} // namespace
