/*
 * Reads and sets the hardware clock through /dev/rtc, gives the kernel a time zone, and moves a
 * system clock that is out of a believable range. The functions share no state but the kernel's
 * own, and report failures as negative errno values. Where the first zone must not move the clock,
 * clock_reset_timewarp has to run before clock_set_timezone.
 */
#include "shared/machine/system-clock.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <linux/rtc.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/time.h>

constexpr usec_t BUILT_IN_EPOCH = 1701894760 * USEC_PER_SEC; // 2023-12-06 20:32:40 UTC
constexpr usec_t BELIEVED_RANGE = 15 * USEC_PER_YEAR;

// The driver's record is the beginning of the C library's.
static_assert(offsetof(struct tm, tm_isdst) == offsetof(struct rtc_time, tm_isdst));
static_assert(sizeof(struct tm) >= sizeof(struct rtc_time));

int clock_get_hwclock(struct tm *tm) {
    check(tm);
    const OwnedFd fd(open("/dev/rtc", O_RDONLY | O_CLOEXEC));
    if (!fd || ioctl(fd.get(), RTC_RD_TIME, tm) < 0)
        return -errno;
    // A negative value lets mktime() work out daylight saving by itself.
    tm->tm_isdst = -1; // the driver doesn't know
    return 0;
}

int clock_set_hwclock(const struct tm *tm) {
    check(tm);
    const OwnedFd fd(open("/dev/rtc", O_RDONLY | O_CLOEXEC));
    return !fd || ioctl(fd.get(), RTC_SET_TIME, tm) < 0 ? -errno : 0;
}

int clock_is_localtime(const char *adjtime_path) {
    OwnedStream f; // a FIFO there holds nobody up
    const int r = xfopenat_full(AT_FDCWD, adjtime_path ? adjtime_path : "/etc/adjtime", "re",
                                O_NONBLOCK | O_NOCTTY, StreamOpenFlags{}, nullptr, Out(f));
    if (r < 0)
        return r == -ENOENT ? 0 : r;
    OwnedString line;
    // The third line holds the setting, so the first two are read over. A shorter file means UTC.
    for (int i = 0; i < 3; i++)
        if (TRY(read_line(f.get(), LONG_LINE_MAX, Out(line))) == 0)
            return 0;
    return streq(line.get(), "LOCAL");
}

static int set_kernel_timezone(int minutes_west) {
    const struct timezone zone = {.tz_minuteswest = minutes_west, .tz_dsttime = 0};
    return settimeofday(nullptr, &zone) < 0 ? -errno : 0;
}

int clock_set_timezone(int *ret_minutes) {
    const time_t seconds = time(nullptr);
    struct tm tm;
    if (!localtime_r(&seconds, &tm))
        return -errno;
    // tm_gmtoff counts seconds east, the kernel minutes west: at UTC+2, 7200 becomes 120 for the
    // caller and -120 for the kernel.
    const int minutes = static_cast<int>(tm.tm_gmtoff / 60);
    TRY(set_kernel_timezone(-minutes));
    if (ret_minutes)
        *ret_minutes = minutes;
    return 0;
}

int clock_reset_timewarp(void) { return set_kernel_timezone(0); }

int clock_apply_epoch(EpochAdjustment *ret_adjustment) {
    check(ret_adjustment);
    usec_t epoch = BUILT_IN_EPOCH;
    struct stat status;
    if (stat("/usr/lib/clock-epoch", &status) >= 0)
        epoch = timespec_load(&status.st_mtim);
    else if (errno != ENOENT)
        log_warning_errno(errno, "Cannot stat /usr/lib/clock-epoch: %m");

    // With the built-in epoch, a clock in 1970 goes forward and one in 2040 goes back, both to the
    // epoch itself. A time equal to either bound stays.
    const usec_t time = now(CLOCK_REALTIME);
    if (time < epoch)
        *ret_adjustment = EPOCH_MOVED_FORWARD;
    else if (time > usec_add(epoch, BELIEVED_RANGE))
        *ret_adjustment = EPOCH_MOVED_BACK;
    else {
        *ret_adjustment = EPOCH_UNCHANGED;
        return 0;
    }
    struct timespec start;
    return clock_settime(CLOCK_REALTIME, timespec_store(&start, epoch)) < 0 ? -errno : 1;
}
