#include "basic/cgroup/layout.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/mount.h>

namespace {

TEST(GroupLayout, Detected) {
    struct Mount {
        std::string path;
        const char *type;
    };
    const struct {
        const char *what;
        std::vector<Mount> mounts; // below /sys/fs/cgroup
        int layout, hybrid, of_manager;
    } cases[] = {
        {"one for all", {{"", "cgroup2"}}, CGROUP_UNIFIED_ALL, 0, 1},
        {"hybrid", {{"", "tmpfs"}, {"/unified", "cgroup2"}}, CGROUP_UNIFIED_HYBRID, 1, 1},
        {"old hybrid", {{"", "tmpfs"}, {"/corvane", "cgroup2"}}, CGROUP_UNIFIED_HYBRID, 0, 1},
        {"legacy", {{"", "tmpfs"}, {"/corvane", "tmpfs"}}, CGROUP_UNIFIED_NONE, 0, 0},
        {"not ours", {{"", "tmpfs"}}, -ENOMEDIUM, -ENOMEDIUM, -ENOMEDIUM},
        {"something else", {{"", "proc"}}, -ENOMEDIUM, -ENOMEDIUM, -ENOMEDIUM},
    };
    for (const auto &c : cases)
        run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWCGROUP, .empty = {"/sys"}}, [&] {
            const std::string base = "/sys/fs/cgroup";
            std::filesystem::create_directories(base);
            for (const auto &[path, type] : c.mounts) {
                std::filesystem::create_directories(base + path);
                if (mount(type, (base + path).c_str(), type, 0, nullptr) < 0)
                    GTEST_SKIP() << "mounting " << type << ": " << strerror(errno);
            }
            EXPECT_EQ(cg_unified_cached(false), c.layout) << c.what;
            EXPECT_EQ(cg_all_unified(), c.layout < 0 ? c.layout : c.layout == CGROUP_UNIFIED_ALL) << c.what;
            EXPECT_EQ(cg_hybrid_unified(), c.hybrid) << c.what;
            EXPECT_EQ(cg_unified_controller("_corvane"), c.of_manager) << c.what;
            if (c.layout >= 0) {
                EXPECT_EQ(cg_unified_controller("memory"), c.layout == CGROUP_UNIFIED_ALL) << c.what;
                ASSERT_EQ(umount2(base.c_str(), MNT_DETACH), 0);
                EXPECT_EQ(cg_unified_cached(false), c.layout) << c.what; // remembered
                EXPECT_EQ(cg_unified_cached(true), -ENOMEDIUM) << c.what;
                EXPECT_EQ(cg_unified_cached(false), -ENOMEDIUM) << c.what;
            }
        });
}

} // namespace
