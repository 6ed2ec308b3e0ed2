#include "shared/machine/system-clock.h"

#include "basic/time/time-units.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

// Nobody sets the clock of the machine: these two take the place of the C library's.
static timespec set_to;
// An errno value for clock_settime to fail with, or 0 for success.
static int set_error;
// Starts with values that neither expected call leaves behind, so a call that never came would
// show.
static struct timezone kernel_zone = {12345, 1};

extern "C" int clock_settime(clockid_t clock, const timespec *time) noexcept {
    EXPECT_EQ(clock, CLOCK_REALTIME);
    // Stored even if the call is about to fail, so that the refused case can still check which
    // time was asked for.
    set_to = *time;
    errno = set_error;
    return set_error ? -1 : 0;
}

extern "C" int settimeofday(const timeval *time, const struct timezone *zone) noexcept {
    EXPECT_EQ(time, nullptr);
    kernel_zone = *zone;
    return 0;
}

namespace {

// The clock is left alone from the epoch up to 15 years after it. With the epoch at now - 15 years
// + 1 day the clock is still inside; two days further back it is outside and gets moved back to
// the epoch. An epoch that lies a day ahead moves it forward.
TEST(SystemClock, LeavesTheRangeThatIsBelieved) {
    const time_t now = time(nullptr), year = 31557600, day = 86400;
    const struct {
        const char *what;
        time_t epoch; // 0: no file, and the built-in one
        int error;
        EpochAdjustment adjustment;
        int result;
    } cases[] = {
        {"built in", 0, 0, EPOCH_UNCHANGED, 0},
        {"now", now - 1, 0, EPOCH_UNCHANGED, 0},
        {"nearly too late", now - 15 * year + day, 0, EPOCH_UNCHANGED, 0},
        {"too late", now - 15 * year - day, 0, EPOCH_MOVED_BACK, 1},
        {"too early", now + day, 0, EPOCH_MOVED_FORWARD, 1},
        {"not allowed", now + day, EPERM, EPOCH_MOVED_FORWARD, -EPERM},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/usr/lib"}}, [&] {
            // The machine may have such a file itself; the result is ignored because it may just
            // as well be missing.
            unlink("/usr/lib/clock-epoch");
            if (c.epoch) {
                ASSERT_EQ(mknod("/usr/lib/clock-epoch", S_IFREG | 0644, 0), 0);
                // The epoch is the file's modification time. The 7000 nanoseconds show that the
                // fraction is carried over too.
                const timespec times[2] = {{c.epoch, 7000}, {c.epoch, 7000}};
                ASSERT_EQ(utimensat(AT_FDCWD, "/usr/lib/clock-epoch", times, 0), 0);
            }
            set_error = c.error;
            // Left unset on purpose: the function has to fill it in for failures as well, as the
            // EPERM case checks.
            EpochAdjustment adjustment;
            EXPECT_EQ(clock_apply_epoch(&adjustment), c.result);
            EXPECT_EQ(adjustment, c.adjustment);
            // Zeros mean that clock_settime wasn't called.
            EXPECT_EQ(set_to.tv_sec, c.adjustment == EPOCH_UNCHANGED ? 0 : c.epoch);
            EXPECT_EQ(set_to.tv_nsec, c.adjustment == EPOCH_UNCHANGED ? 0 : 7000);
        });
    }
}

TEST(SystemClock, TellsTheKernelItsZone) {
    run_in_child([] {
        // POSIX counts zones westward, so -5:30 lies 5 * 60 + 30 = 330 minutes east; the kernel's
        // field counts west again and gets -330.
        setenv("TZ", "XYZ-5:30", true);
        tzset();
        int minutes = 0;
        EXPECT_EQ(clock_set_timezone(&minutes), 0);
        EXPECT_EQ(minutes, 330);
        EXPECT_EQ(kernel_zone.tz_minuteswest, -330);
        EXPECT_EQ(kernel_zone.tz_dsttime, 0);
        EXPECT_EQ(clock_reset_timewarp(), 0);
        EXPECT_EQ(kernel_zone.tz_minuteswest, 0);
    });
}

TEST(SystemClock, HardwareClockKeepsLocalTimeWhenItsFileSaysSo) {
    const ScratchFolder folder;
    // Just the third line decides, and it has to be LOCAL exactly: a leading space or the word on
    // the second line doesn't count, while a missing newline at the end does no harm.
    const struct {
        const char *text;
        int local;
    } cases[] = {{"0.0 0 0.0\n0\nLOCAL\n", 1},  {"0.0 0 0.0\n0\nLOCAL", 1}, {"0.0 0 0.0\n0\nUTC\n", 0},
                 {"0.0 0 0.0\n0\n LOCAL\n", 0}, {"0.0 0 0.0\nLOCAL\n", 0},  {"", 0}};
    for (const auto &[text, local] : cases)
        EXPECT_EQ(clock_is_localtime(folder.file("adjtime", text).c_str()), local) << text;
    // No file means UTC, but a path that can't be read as a file is an error.
    EXPECT_EQ(clock_is_localtime(folder.path("missing").c_str()), 0);
    EXPECT_EQ(clock_is_localtime(folder.path().c_str()), -EISDIR);
}

TEST(SystemClock, ReadsTheDevice) {
    // The 7 has to be replaced by -1, which leaves it to mktime to find out about summer time.
    struct tm tm = {.tm_isdst = 7};
    if (access("/dev/rtc", F_OK) < 0)
        EXPECT_EQ(clock_get_hwclock(&tm), -ENOENT);
    else if (const int r = clock_get_hwclock(&tm); r >= 0) {
        // Years count from 1900, so this asks for a date after 2000. A device that exists but
        // can't be read passes without a check.
        EXPECT_GT(tm.tm_year, 100);
        EXPECT_EQ(tm.tm_isdst, -1);
    }
}

} // namespace
