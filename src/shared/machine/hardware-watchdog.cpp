#include "shared/machine/hardware-watchdog.h"

#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <limits.h>
#include <linux/watchdog.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

static int watchdog_fd = -EBADF;
static char *watchdog_device;
static usec_t watchdog_timeout; // what was asked for, then what the driver made of it
static usec_t watchdog_pretimeout;
static char *watchdog_pretimeout_governor;
static bool watchdog_supports_pretimeout; // somebody would handle it
static usec_t watchdog_last_ping = USEC_INFINITY;

// The driver counts in whole seconds.
static int to_seconds(usec_t time) {
    constexpr usec_t most = INT_MAX / 500; // what drivers take without overflowing
    const usec_t seconds = time / USEC_PER_SEC + (time % USEC_PER_SEC != 0);
    return static_cast<int>(seconds < most ? seconds : most);
}

static bool time_is_set(usec_t time) { return time != 0 && time != USEC_INFINITY; }

static usec_t effective_timeout() {
    if (watchdog_supports_pretimeout && time_is_set(watchdog_pretimeout) &&
        watchdog_pretimeout <= watchdog_timeout)
        return watchdog_timeout - watchdog_pretimeout;
    return watchdog_timeout;
}

static int get_watchdog_sysfs_path(const char *filename, char **ret) {
    struct stat status;
    if (watchdog_fd < 0)
        return -EBADF;
    if (fstat(watchdog_fd, &status) < 0)
        return -errno;
    if (!S_ISCHR(status.st_mode))
        return -EBADF;
    *ret =
        TRY_NEW(format_text("/sys/dev/char/%u:%u/%s", major(status.st_rdev), minor(status.st_rdev), filename))
            .release();
    return 0;
}

static int get_pretimeout_governor(char **ret) {
    OwnedString path, governor;
    TRY(get_watchdog_sysfs_path("pretimeout_governor", Out(path)));
    log_info("Watchdog: reading from %s", path.get());
    TRY(read_virtual_file(path.get(), 19, Out(governor), nullptr));
    delete_trailing_chars(governor.get(), WHITESPACE);
    *ret = governor.release();
    return 0;
}

static int set_pretimeout_governor(const char *governor) {
    if (is_empty(governor))
        return 0;
    OwnedString path;
    TRY(get_watchdog_sysfs_path("pretimeout_governor", Out(path)));
    log_info("Watchdog: setting pretimeout_governor to '%s' via '%s'", governor, path.get());
    const int r = write_string_file(path.get(), governor,
                                    WRITE_STRING_FILE_UNBUFFERED | WRITE_STRING_FILE_VERIFY_ON_FAILURE |
                                        WRITE_STRING_FILE_VERIFY_ANY_NEWLINE);
    if (r < 0)
        return log_error_errno(r, "Failed to set pretimeout_governor to '%s': %m", governor);
    return 0;
}

static int watchdog_set_enable(bool enable) {
    int flags = enable ? WDIOS_ENABLECARD : WDIOS_DISABLECARD;
    if (ioctl(watchdog_fd, WDIOC_SETOPTIONS, &flags) >= 0)
        return 0;
    if (!enable)
        return log_warning_errno(-errno, "Failed to disable hardware watchdog, ignoring: %m");
    // Many drivers run from the moment that they are opened.
    if (ERRNO_IS_NOT_SUPPORTED(errno)) {
        log_debug_errno(errno, "Failed to enable hardware watchdog, ignoring: %m");
        return 0;
    }
    return log_warning_errno(-errno, "Failed to enable hardware watchdog, ignoring: %m");
}

static int watchdog_ping_now() {
    if (ioctl(watchdog_fd, WDIOC_KEEPALIVE, 0) < 0)
        return log_warning_errno(-errno, "Failed to ping hardware watchdog, ignoring: %m");
    watchdog_last_ping = now(CLOCK_BOOTTIME);
    return 0;
}

static void watchdog_read_pretimeout() {
    int seconds = 0;
    if (ioctl(watchdog_fd, WDIOC_GETPRETIMEOUT, &seconds) < 0) {
        watchdog_pretimeout = 0;
        log_full_errno(ERRNO_IS_NOT_SUPPORTED(errno) ? LOG_DEBUG : LOG_WARNING, errno,
                       "Failed to get pretimeout value, ignoring: %m");
        return;
    }
    watchdog_pretimeout = static_cast<usec_t>(seconds) * USEC_PER_SEC;
}

static int watchdog_set_pretimeout() {
    int seconds = to_seconds(watchdog_pretimeout);
    if (ioctl(watchdog_fd, WDIOC_SETPRETIMEOUT, &seconds) < 0) {
        const int error = errno;
        const usec_t wanted = watchdog_pretimeout;
        watchdog_pretimeout = 0;
        if (ERRNO_IS_NOT_SUPPORTED(error)) {
            log_info("Watchdog does not support pretimeouts.");
            return 0;
        }
        return log_error_errno(error, "Failed to set pretimeout to %s: %m", timespan_text(wanted).text);
    }
    watchdog_read_pretimeout(); // the driver may have changed it
    return 0;
}

static int update_pretimeout() {
    static bool in_use = false;
    if (watchdog_fd < 0 || watchdog_timeout == USEC_INFINITY || watchdog_pretimeout == USEC_INFINITY ||
        (watchdog_pretimeout == 0 && !in_use))
        return 0;

    watchdog_supports_pretimeout = false;
    (void) set_pretimeout_governor(watchdog_pretimeout_governor);
    OwnedString governor;
    int r = get_pretimeout_governor(Out(governor));
    if (r < 0)
        return log_warning_errno(r, "Watchdog: failed to read pretimeout governor: %m");
    if (is_empty(governor.get()))
        return log_warning_errno(synthetic_errno(EINVAL),
                                 "Watchdog: no pretimeout governor detected - is the required "
                                 "kernel module loaded?");
    watchdog_supports_pretimeout = true;

    const int seconds = to_seconds(watchdog_pretimeout), limit = to_seconds(watchdog_timeout);
    if (seconds >= limit) {
        r = log_error_errno(synthetic_errno(EINVAL),
                            "Cannot set watchdog pretimeout to %is (%s watchdog timeout of %is)", seconds,
                            seconds == limit ? "same as" : "longer than", limit);
        watchdog_read_pretimeout();
    } else {
        r = watchdog_set_pretimeout();
    }
    in_use = watchdog_pretimeout > 0;
    if (in_use)
        log_info("Watchdog running with a pretimeout of %s with governor '%s'.",
                 timespan_text(watchdog_pretimeout).text, governor.get());
    else
        log_info("Watchdog pretimeout is disabled.");
    return r;
}

// Takes over what the driver answers; a time that it can't tell must not switch the watchdog off.
static int adopt_timeout(int seconds) {
    if (seconds > 0)
        watchdog_timeout = static_cast<usec_t>(seconds) * USEC_PER_SEC;
    return watchdog_timeout == USEC_INFINITY ? -EINVAL : 0;
}

static int watchdog_read_timeout() {
    int seconds = 0;
    if (ioctl(watchdog_fd, WDIOC_GETTIMEOUT, &seconds) < 0)
        return log_error_errno(-errno, "Failed to query watchdog HW timeout: %m");
    return adopt_timeout(seconds);
}

static int watchdog_set_timeout() {
    int seconds = to_seconds(watchdog_timeout);
    if (ioctl(watchdog_fd, WDIOC_SETTIMEOUT, &seconds) >= 0)
        return adopt_timeout(seconds);
    if (!ERRNO_IS_NOT_SUPPORTED(errno))
        return log_error_errno(-errno, "Failed to set timeout to %s: %m",
                               timespan_text(watchdog_timeout).text);
    log_info("Modifying watchdog timeout is not supported, reusing the programmed timeout.");
    watchdog_timeout = USEC_INFINITY;
    return watchdog_read_timeout();
}

static int update_timeout() {
    check(watchdog_timeout > 0);
    if (watchdog_fd < 0)
        return 0;
    TRY(watchdog_timeout == USEC_INFINITY ? watchdog_read_timeout() : watchdog_set_timeout());
    (void) update_pretimeout();
    TRY(watchdog_set_enable(true));
    log_info("Watchdog running with a timeout of %s.", timespan_text(watchdog_timeout).text);
    return watchdog_ping_now();
}

static int open_device() {
    const bool automatic = !watchdog_device || path_equal(watchdog_device, "/dev/watchdog0") ||
                           path_equal(watchdog_device, "/dev/watchdog");
    const char *const candidates[] = {automatic ? "/dev/watchdog0" : watchdog_device,
                                      automatic ? "/dev/watchdog" : nullptr};
    for (const char *path : candidates) {
        if (!path)
            break;
        watchdog_fd = open(path, O_WRONLY | O_CLOEXEC);
        if (watchdog_fd >= 0) {
            const int r = free_and_strdup(&watchdog_device, path);
            if (r < 0) {
                log_oom_debug();
                watchdog_close(true);
                return r;
            }
            return 0;
        }
        if (errno != ENOENT)
            return log_debug_errno(-errno, "Failed to open watchdog device %s: %m", path);
    }
    return log_debug_errno(-ENOENT, "Failed to open watchdog device %s: %m",
                           watchdog_device ? watchdog_device : "auto");
}

static int open_watchdog() {
    if (watchdog_fd >= 0)
        return 0;
    TRY(open_device());
    struct watchdog_info info;
    if (ioctl(watchdog_fd, WDIOC_GETSUPPORT, &info) < 0)
        log_debug_errno(errno, "Hardware watchdog %s does not support WDIOC_GETSUPPORT ioctl, ignoring: %m",
                        watchdog_device);
    else
        log_info("Using hardware watchdog '%s', version %x, device %s",
                 reinterpret_cast<const char *>(info.identity), info.firmware_version, watchdog_device);
    const int r = update_timeout();
    if (r < 0)
        watchdog_close(true);
    return r;
}

const char *watchdog_get_device(void) { return watchdog_device; }

int watchdog_set_device(const char *path) {
    const int r = free_and_strdup(&watchdog_device, path);
    if (r > 0) // a different one
        watchdog_close(true);
    return r;
}

int watchdog_setup(usec_t timeout) {
    if (timeout == 0) {
        watchdog_close(true);
        return 0;
    }
    if (watchdog_fd < 0) {
        watchdog_timeout = timeout;
        return open_watchdog();
    }
    if (timeout == watchdog_timeout || timeout == USEC_INFINITY)
        return 0;
    const usec_t previous = watchdog_timeout;
    watchdog_timeout = timeout;
    const int r = update_timeout();
    if (r < 0)
        watchdog_timeout = previous;
    return r;
}

int watchdog_setup_pretimeout(usec_t timeout) {
    if (timeout == USEC_INFINITY || (watchdog_fd >= 0 && timeout == watchdog_pretimeout))
        return 0;
    watchdog_pretimeout = timeout;
    return update_pretimeout();
}

int watchdog_setup_pretimeout_governor(const char *governor) {
    TRY(free_and_strdup(&watchdog_pretimeout_governor, governor));
    return set_pretimeout_governor(watchdog_pretimeout_governor);
}

// The time since the last ping; infinity before the first.
static usec_t since_last_ping() {
    if (!time_is_set(watchdog_last_ping))
        return USEC_INFINITY;
    const usec_t present = now(CLOCK_BOOTTIME);
    check(present >= watchdog_last_ping);
    return present - watchdog_last_ping;
}

usec_t watchdog_runtime_wait(void) {
    const usec_t timeout = effective_timeout();
    if (!time_is_set(timeout))
        return USEC_INFINITY;
    const usec_t elapsed = since_last_ping();
    return elapsed == USEC_INFINITY ? timeout / 2 : usec_sub(timeout / 2, elapsed);
}

int watchdog_ping(void) {
    if (watchdog_timeout == 0)
        return 0;
    if (watchdog_fd < 0)
        return open_watchdog(); // pings already
    return since_last_ping() < effective_timeout() / 4 ? 0 : watchdog_ping_now();
}

usec_t watchdog_get_last_ping(clockid_t clock) {
    return map_clock_usec(watchdog_last_ping, CLOCK_BOOTTIME, clock);
}

void watchdog_close(bool disarm) {
    watchdog_timeout = 0;
    if (watchdog_fd < 0)
        return;
    if (disarm) {
        (void) watchdog_set_enable(false);
        // Drivers keep counting after a plain close.
        while (write(watchdog_fd, "V", 1) < 0) {
            if (errno == EINTR)
                continue;
            log_warning_errno(errno, "Failed to disarm watchdog timer, ignoring: %m");
            break;
        }
    }
    watchdog_fd = safe_close(watchdog_fd);
}
