#include "shared/disks/disk-quota.h"

#include "tests/support/device-tree.h"

#include <errno.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <sys/quota.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

static std::string asked; // in place of the kernel, which needs a file system with quotas
extern "C" int quotactl(int command, const char *device, int id, caddr_t data) noexcept {
    asked = std::to_string(command) + " " + device + " " + std::to_string(id);
    *data = 'x';
    errno = ESRCH;
    return id == 7 ? 0 : -1;
}

namespace {

TEST(DiskQuota, OfTheDeviceBelowAPath) {
    char data = 0;
    EXPECT_EQ(quotactl_path(1, "/proc/self/status", 7, &data), -ENODEV);
    EXPECT_EQ(quotactl_path(1, "/no/such/file", 7, &data), -ENOENT);
    EXPECT_EQ(asked, "");

    struct stat root = {};
    ASSERT_EQ(stat("/", &root), 0);
    if (major(root.st_dev) == 0)
        GTEST_SKIP() << "the root file system has no device";
    run_with_devices([&] {
        const std::string disk =
            make_device("/devices/disk",
                        {.subsystem = "block",
                         .uevent = "MAJOR=" + std::to_string(major(root.st_dev)) +
                                   "\nMINOR=" + std::to_string(minor(root.st_dev)) + "\nDEVNAME=disk\n"});
        std::filesystem::create_directories("/sys/dev/block");
        std::filesystem::create_symlink(disk, "/sys/dev/block/" + std::to_string(major(root.st_dev)) + ":" +
                                                  std::to_string(minor(root.st_dev)));
        EXPECT_EQ(quotactl_path(1, "/", 7, &data), 0);
        EXPECT_EQ(asked, "1 /dev/disk 7");
        EXPECT_EQ(data, 'x');
        EXPECT_EQ(quotactl_devnum(2, root.st_dev, 8, &data), -ESRCH);
    });
}

} // namespace
