#include "shared/machine/device-folder.h"

#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

TEST(DeviceFolder, LinksAndInaccessibleNodes) {
    const ScratchFolder scratch;
    (void) scratch.folder("dev");
    const mode_t mask = umask(077);
    EXPECT_EQ(dev_setup(scratch.path().c_str(), 7, 8), 0);
    EXPECT_EQ(make_inaccessible_nodes(scratch.path().c_str(), 7, 8), 0);
    EXPECT_EQ(umask(mask), 077u);
    EXPECT_EQ(scratch.names("dev"),
              access("/proc/kcore", F_OK) == 0 ? "core fd stderr stdin stdout" : "fd stderr stdin stdout");
    const std::pair<const char *, mode_t> nodes[] = {
        {"dev/fd", S_IFLNK | 0777},    {"inaccessible", S_IFDIR | 0755}, {"inaccessible/reg", S_IFREG},
        {"inaccessible/dir", S_IFDIR}, {"inaccessible/fifo", S_IFIFO},   {"inaccessible/sock", S_IFSOCK},
        {"inaccessible/chr", S_IFCHR}, {"inaccessible/blk", S_IFBLK},
    };
    for (const auto &[name, mode] : nodes) {
        // Containers may lack the right, and layered file systems keep the character device 0 for themselves.
        if ((S_ISBLK(mode) || S_ISCHR(mode)) && mknod((scratch.path(name) + "-too").c_str(), mode, 0) < 0)
            continue;
        struct stat status = {};
        ASSERT_EQ(lstat(scratch.path(name).c_str(), &status), 0) << name;
        EXPECT_EQ(status.st_mode, mode) << name;
        EXPECT_EQ(status.st_uid, geteuid() == 0 ? 7 : geteuid()) << name;
    }
}

} // namespace
