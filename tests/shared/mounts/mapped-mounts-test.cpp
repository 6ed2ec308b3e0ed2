/*
 * Checks that mounts can show their files under shifted user ids, and that the user namespaces
 * behind this are refused for impossible ranges. The first test stacks one ext4 image on a
 * directory of another and maps both in one call, then reads the owners back with stat. The second
 * needs root but no images.
 */
#include "shared/mounts/mapped-mounts.h"

#include "basic/io/descriptor.h"
#include "basic/users/user-identity.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

std::string owner_of(const std::string &path) {
    struct stat status;
    return stat(path.c_str(), &status) < 0 ? "none" : std::to_string(status.st_uid);
}

} // namespace

TEST(MappedMounts, ShowFilesOfOtherUsers) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        const FileSystemImage outer("ext4", 16), inner("ext4", 16);
        if (!outer || !inner)
            GTEST_SKIP() << outer.problem() << inner.problem();
        const std::string top = outer.path(), below = top + "/below", root = top + "/root",
                          user = top + "/user";
        // Owners are set before the mapping; afterwards uid u should appear as 100000 + u, so 1000
        // becomes 101000.
        for (const auto &[path, uid] : {std::pair{below, 0u}, {root, 0u}, {user, 1000u}}) {
            ASSERT_EQ(mkdir(path.c_str(), 0755), 0);
            ASSERT_EQ(chown(path.c_str(), uid, uid), 0);
        }
        ASSERT_EQ(mount(inner.path().c_str(), below.c_str(), nullptr, MS_BIND, nullptr), 0);
        // The list ends with a null pointer and names the outer mount before the one that lies on
        // it.
        char *paths[] = {const_cast<char *>(top.c_str()), const_cast<char *>(below.c_str()), nullptr};
        ASSERT_EQ(remount_idmap(paths, 100'000, 65'536, UID_INVALID, REMOUNT_IDMAP_SHIFT), 0);
        EXPECT_EQ(owner_of(root), "100000");
        EXPECT_EQ(owner_of(user), "101000");
        EXPECT_EQ(owner_of(below), "100000");
        // The folder lost+found is made along with an ext4 filesystem, so finding it proves that
        // the inner image is still mounted there and not just the directory underneath.
        EXPECT_EQ(owner_of(below + "/lost+found"), "100000");
    });
}

TEST(MappedMounts, NeedUsersThatExist) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root may map other users";
    EXPECT_EQ(make_userns(0, 0, UID_INVALID, REMOUNT_IDMAP_SHIFT), -EINVAL);
    // The range would end at 4294967285 + 10, which is UINT32_MAX, the value that stands for no
    // user.
    EXPECT_EQ(make_userns(UINT32_MAX - 10, 11, UID_INVALID, REMOUNT_IDMAP_SHIFT), -EINVAL);
    if (make_userns(100'000, 10, 1000, REMOUNT_IDMAP_OWNER) == -EPERM)
        GTEST_SKIP() << "no right to make a user namespace";
    // The descriptor is owned right away, so it is closed after the check; a negative result would
    // convert to false.
    for (const auto kind : {REMOUNT_IDMAP_SHIFT_HOST_ROOT, REMOUNT_IDMAP_OWNER})
        EXPECT_TRUE(OwnedFd(make_userns(100'000, 10, 1000, kind))) << kind;
    // With no paths there is nothing to map, and that is a success.
    char *nothing[] = {nullptr};
    EXPECT_EQ(remount_idmap(nothing, 100'000, 10, 1000, REMOUNT_IDMAP_SHIFT), 0);
}
