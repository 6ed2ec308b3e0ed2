/*
 * Checks the sleep settings, the reasons for refusing a kind of sleep, the choice of a swap area
 * to hibernate to, and the reading of file extents. with_power() gives a test empty /sys/power and
 * /etc/corvane folders in a mount namespace of its own and fills the first with plain files in
 * place of the kernel's. set_swaps() covers /proc/swaps from a file in that folder, so it must be
 * called inside with_power(). The extents test needs none of this and works on a temporary file.
 */
#include "shared/power/sleep-settings.h"

#include "basic/io/descriptor.h"
#include "shared/disks/block-devices.h"
#include "shared/power/hibernation-device.h"
#include "tests/support/captured-output.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/fiemap.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The stream is a temporary that closes at the end of the statement, so the content is in the file
// before the next line reads it. Older content is cut off.
void put(const std::string &path, const std::string &content) { std::ofstream(path) << content; }
std::string content_of(const std::string &path) {
    std::ifstream f(path);
    return std::string(std::istreambuf_iterator<char>(f), {});
}

std::vector<std::string> words(strv list) {
    std::vector<std::string> all;
    for (const char *word : each_string(list))
        all.emplace_back(word);
    return all;
}

// Runs the test where /sys/power and sleep.conf are its own.
void with_power(const std::function<void()> &test) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys/power", "/etc/corvane"}}, [&] {
        put("/sys/power/state", "freeze mem disk\n");
        put("/sys/power/disk", "[platform] shutdown reboot suspend\n");
        // With device 0:0 and offset 0 the search is free to pick a swap area. Device 0:0 with
        // another offset is a contradiction, which a later test expects to be refused.
        put("/sys/power/resume", "0:0\n");
        put("/sys/power/resume_offset", "0\n");
        test();
    });
}

// The lines that follow take the place of the machine's swap areas.
void set_swaps(const std::string &lines) {
    put("/sys/power/swaps", "Filename Type Size Used Priority\n" + lines);
    // A bind mount puts the plain file over /proc/swaps, which can't be written itself. A failed
    // assertion leaves only this helper, and the calling test goes on.
    ASSERT_EQ(mount("/sys/power/swaps", "/proc/swaps", nullptr, MS_BIND, nullptr), 0);
}

} // namespace

TEST(SleepSettings, FollowTheFileAndItsDefaults) {
    with_power([] {
        // Forbidding suspend or hibernation also forbids the two kinds built on both, unless one
        // is allowed by name, as in the third row. An empty HibernateMode clears the list, while
        // one with an open quote is ignored and leaves the defaults. "disk" is dropped from
        // SuspendState, so "disk mem" gives just "mem".
        const struct {
            const char *file;
            std::vector<bool> allowed; // suspend, hibernate, hybrid, (none), then-hibernate
            std::vector<std::string> states, modes;
        } cases[] = {
            {"", {true, true, true, false, true}, {"mem", "standby", "freeze"}, {"platform", "shutdown"}},
            {"AllowHibernation=no\nHibernateMode=\n",
             {true, false, false, false, false},
             {"mem", "standby", "freeze"},
             {}},
            {"AllowHibernation=no\nAllowHybridSleep=yes\nSuspendState=disk mem\nHibernateMode=suspend\n",
             {true, false, true, false, false},
             {"mem"},
             {"suspend"}},
            {"HibernateMode=\"platform\nAllowSuspend=no\n",
             {false, true, false, false, false},
             {"mem", "standby", "freeze"},
             {"platform", "shutdown"}},
        };
        for (const auto &[file, allowed, states, modes] : cases) {
            put("/etc/corvane/sleep.conf", std::string("[Sleep]\n") + file);
            OwnedSleepConfig config;
            ASSERT_EQ(parse_sleep_config(Out(config)), 0);
            // Copies the whole array so that the fourth slot, which has to be false in each row,
            // is compared as well.
            EXPECT_EQ(std::vector<bool>(config->allow, config->allow + _SLEEP_OPERATION_MAX), allowed)
                << file;
            EXPECT_EQ(words(config->states[SLEEP_SUSPEND]), states) << file;
            EXPECT_EQ(words(config->modes[SLEEP_HIBERNATE]), modes) << file;
            // No row sets these two, so they show the defaults.
            EXPECT_EQ(config->suspend_estimation_usec, USEC_PER_HOUR);
            EXPECT_EQ(config->hibernate_delay_usec, USEC_INFINITY);
        }
    });
}

TEST(SleepSupport, SaysWhyNot) {
    with_power([] {
        // Just the heading and no swap area, so hibernation has no place to write to.
        set_swaps("");
        setenv("CORVANE_BYPASS_HIBERNATION_MEMORY_CHECK", "0", 1);
        // Folds both outcomes into one number: a negative error, or else the state. The state is
        // read only on success, as it may be unset otherwise.
        const auto support = [](SleepOperation operation) {
            SleepSupportState state;
            const int r = sleep_supported_full(operation, &state);
            return r < 0 ? r : static_cast<int>(state);
        };
        EXPECT_EQ(support(SLEEP_SUSPEND), SLEEP_SUPPORTED);
        EXPECT_EQ(support(SLEEP_HIBERNATE), SLEEP_SWAP_TOO_SMALL);
        // With the check bypassed the missing swap no longer matters, so the refusals below must
        // have other causes.
        setenv("CORVANE_BYPASS_HIBERNATION_MEMORY_CHECK", "1", 1);
        EXPECT_EQ(support(SLEEP_HIBERNATE), SLEEP_SUPPORTED);
        // "reboot" isn't among the default modes platform and shutdown, so no usable mode is left.
        put("/sys/power/disk", "[reboot]\n");
        EXPECT_EQ(support(SLEEP_HIBERNATE), SLEEP_UNSUPPORTED_BY_KERNEL);
        put("/sys/power/state", "disk\n");
        EXPECT_EQ(support(SLEEP_SUSPEND), SLEEP_UNSUPPORTED_BY_KERNEL);
        // The kernel still offers no suspend state here, yet the answer names the configuration,
        // which therefore comes first.
        put("/etc/corvane/sleep.conf", "[Sleep]\nAllowSuspend=no\n");
        EXPECT_EQ(support(SLEEP_SUSPEND), SLEEP_OFF_BY_CONFIG);
        // An unreadable list of states is reported as an error and not as a lack of support.
        std::filesystem::remove("/sys/power/state");
        EXPECT_EQ(support(SLEEP_HIBERNATE), -ENOENT);
    });
    EXPECT_EQ(sleep_operation_from_string("suspend-then-hibernate"), SLEEP_SUSPEND_THEN_HIBERNATE);
    EXPECT_EQ(sleep_operation_to_string(_SLEEP_OPERATION_CONFIG_MAX), nullptr);
}

TEST(HibernationDevice, IsTheOneThatTheKernelResumesFromOrTheBest) {
    with_power([] {
        const FileSystemImage image("ext4", 16);
        if (!image)
            GTEST_SKIP() << image.problem();
        const std::string small = image.path() + "/with blank", large = image.path() + "/large";
        for (const std::string &path : {small, large})
            put(path, std::string(1 << 20, 'x'));
        // Gets the files' blocks allocated and written, as their place on the device is looked up
        // and read directly below.
        sync();
        dev_t disk;
        ASSERT_EQ(get_block_device(image.path().c_str(), &disk), 1);
        const std::string number = std::to_string(major(disk)) + ":" + std::to_string(minor(disk));
        // The large file wins with 1000 units, none used, over 100 with 10 used, although its
        // priority of -2 is below 5. The deleted file and the zram device are passed over in spite
        // of their 9999. A blank is written as \040 in this list.
        set_swaps(image.path() + "/with\\040blank file 100 10 5\n" + large + " file 1000 0 -2\n" +
                  "/gone\\040(deleted) file 9999 0 9\n/dev/zram0 partition 9999 0 9\n");

        HibernationDevice device;
        uint64_t size, used, offset;
        ASSERT_EQ(find_suitable_hibernation_device_full(&device, &size, &used), 0);
        EXPECT_EQ(device.path, large);
        EXPECT_EQ(device.devno, disk);
        EXPECT_EQ(size, 1000u);
        // Gives back what the search filled in before the same variable is filled again.
        hibernation_device_done(&device);

        // The offset tells the files on the device apart.
        put("/sys/power/resume", number + "\n");
        // The kernel now names this disk, but neither file begins at offset 0. That is an error,
        // and the search doesn't fall back to the best area.
        EXPECT_EQ(find_suitable_hibernation_device_full(nullptr, nullptr, nullptr), -ENOSPC);
        std::filesystem::remove("/sys/power/resume_offset");
        // Without the offset file the device number alone has to match, and the result is 1
        // instead of 0. The path keeps its \040 as listed.
        ASSERT_EQ(find_suitable_hibernation_device_full(&device, nullptr, nullptr), 1);
        EXPECT_EQ(device.path, image.path() + "/with\\040blank");
        offset = device.offset;
        hibernation_device_done(&device);
        const OwnedFd fd(open(("/dev/loop" + std::to_string(minor(disk))).c_str(), O_RDONLY | O_CLOEXEC));
        std::string page(page_size(), 0); // small file systems have smaller blocks
        // The offset counts pages from the start of the device, so 3 with pages of 4096 bytes
        // would mean byte 12288. Finding the file's own letters there proves the offset right.
        EXPECT_EQ(pread(fd.get(), page.data(), page.size(), static_cast<off_t>(offset * page.size())),
                  static_cast<ssize_t>(page.size()));
        EXPECT_THAT(page, HasSubstr("xxx"));

        // An offset of 7 can't be passed on without the file for it, while 0 needs no such file.
        // Once the file exists, both values are written.
        EXPECT_EQ(write_resume_config(disk, 7, "mine"), -EOPNOTSUPP);
        EXPECT_EQ(write_resume_config(disk, 0, "mine"), 0);
        put("/sys/power/resume_offset", "");
        EXPECT_EQ(write_resume_config(disk, 7, "mine"), 0);
        EXPECT_EQ(content_of("/sys/power/resume_offset"), "7\n");
        EXPECT_EQ(content_of("/sys/power/resume"), number + "\n");
        put("/sys/power/resume", "0:0\n");
        EXPECT_EQ(find_suitable_hibernation_device_full(nullptr, nullptr, nullptr), -EINVAL);
    });
}

TEST(FileExtents, AreReadWhole) {
    char path[] = "/var/tmp/extents-XXXXXX";
    const OwnedFd fd(mkstemp(path));
    // The open descriptor keeps the file alive, and it vanishes by itself however the test ends.
    unlink(path);
    constexpr int PIECES = 200; // with holes between, each is an extent of its own
    // Writes one byte at 0, 65536, 131072 and so on, leaving the space between unwritten.
    for (int i = 0; i < PIECES; i++)
        ASSERT_EQ(pwrite(fd.get(), "x", 1, off_t{i} * 65536), 1);
    fiemap *map = nullptr;
    const int r = read_fiemap(fd.get(), &map);
    if (r == -EOPNOTSUPP)
        GTEST_SKIP() << "this file system shows no extents";
    ASSERT_EQ(r, 0);
    ASSERT_EQ(map->fm_mapped_extents, unsigned{PIECES});
    for (int i = 0; i < PIECES; i++)
        EXPECT_EQ(map->fm_extents[i].fe_logical, uint64_t(i) * 65536);
    // The map was allocated for the caller, who has to free it.
    free(map);
    EXPECT_EQ(read_fiemap(STDIN_FILENO, &map), -ENOTTY);
}
