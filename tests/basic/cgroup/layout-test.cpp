#include "basic/cgroup/layout.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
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
        std::string cpu{}, manager{}; // where their group "/x" lies
    } cases[] = {
        {"one for all", {{"", "cgroup2"}}, CGROUP_UNIFIED_ALL, 0, 1, "/x", "/x"},
        {"hybrid",
         {{"", "tmpfs"}, {"/unified", "cgroup2"}},
         CGROUP_UNIFIED_HYBRID,
         1,
         1,
         "/cpu/x",
         "/unified/x"},
        {"old hybrid",
         {{"", "tmpfs"}, {"/corvane", "cgroup2"}},
         CGROUP_UNIFIED_HYBRID,
         0,
         1,
         "/cpu/x",
         "/corvane/x"},
        {"legacy", {{"", "tmpfs"}, {"/corvane", "tmpfs"}}, CGROUP_UNIFIED_NONE, 0, 0, "/cpu/x", "/corvane/x"},
        {"not ours", {{"", "tmpfs"}}, -ENOMEDIUM, -ENOMEDIUM, -ENOMEDIUM},
        {"something else", {{"", "proc"}}, -ENOMEDIUM, -ENOMEDIUM, -ENOMEDIUM},
    };
    const auto path_of = [](const char *controller) {
        OwnedString path;
        return cg_get_path(controller, "/x", nullptr, Out(path)) < 0 ? std::string()
                                                                     : path.get() + strlen("/sys/fs/cgroup");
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
            EXPECT_EQ(cg_is_legacy_wanted(), c.layout != CGROUP_UNIFIED_ALL) << c.what;
            EXPECT_EQ(path_of("cpu"), c.cpu) << c.what;
            EXPECT_EQ(path_of("_corvane"), c.manager) << c.what;
            if (c.layout >= 0) {
                EXPECT_EQ(cg_unified_controller("memory"), c.layout == CGROUP_UNIFIED_ALL) << c.what;
                ASSERT_EQ(umount2(base.c_str(), MNT_DETACH), 0);
                EXPECT_EQ(cg_unified_cached(false), c.layout) << c.what; // remembered
                EXPECT_EQ(cg_unified_cached(true), -ENOMEDIUM) << c.what;
                EXPECT_EQ(cg_unified_cached(false), -ENOMEDIUM) << c.what;
            }
        });
}

TEST(GroupLayout, Paths) {
    OwnedString path;
    EXPECT_EQ(cg_get_path(nullptr, "/a/", "cgroup.procs", Out(path)), 0);
    EXPECT_STREQ(path.get(), "/a/cgroup.procs");
    EXPECT_EQ(cg_get_path(nullptr, "", nullptr, Out(path)), -EINVAL);
    EXPECT_EQ(cg_get_path("a/b", "/x", nullptr, Out(path)), -EINVAL);

    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [&] {
        std::filesystem::create_directories("/sys/fs/cgroup");
        ASSERT_EQ(mount("tmpfs", "/sys/fs/cgroup", "tmpfs", 0, nullptr), 0);
        std::filesystem::create_directories("/sys/fs/cgroup/corvane");
        std::filesystem::create_directories("/sys/fs/cgroup/box");
        EXPECT_EQ(cg_get_path_and_check("cpu", "/x", nullptr, Out(path)), -ENOENT);
        EXPECT_EQ(cg_get_path_and_check("name=box", "/x", "tasks", Out(path)), 0);
        EXPECT_STREQ(path.get(), "/sys/fs/cgroup/box/x/tasks");
    });
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWCGROUP, .empty = {"/sys"}}, [&] {
        std::filesystem::create_directories("/sys/fs/cgroup");
        if (mount("cgroup2", "/sys/fs/cgroup", "cgroup2", 0, nullptr) < 0)
            GTEST_SKIP() << "mounting control groups: " << strerror(errno);
        EXPECT_EQ(cg_get_path_and_check("name=box", "/x", nullptr, Out(path)), -EOPNOTSUPP);
        EXPECT_EQ(cg_get_path_and_check("cpu", "/x", nullptr, Out(path)), 0);
    });
}

// Before anything is mounted, the command line decides, and then what the kernel has handed out already.
TEST(GroupLayout, WantedAtBoot) {
    const char *busy =
        "#name hierarchy groups enabled\nodd\nmemory 0 1 1\nfreezer 3 1 1\nio 4 1 0\ncpu 2 1 1\n";
    const char *idle = "#name hierarchy groups enabled\ncpu 0 1 1\n";
    const struct {
        const char *arguments, *controllers;
        bool unified, hybrid;
    } cases[] = {
        {"quiet", idle, true, true},
        {"quiet", busy, false, true},
        {"quiet", nullptr, true, true},
        {"cgroup_no_v1=all", busy, true, true},
        {"cgroup_no_v1=cpu", busy, false, true},
        {"corvane.unified_cgroup_hierarchy", busy, true, true},
        {"corvane.unified_cgroup_hierarchy=no cgroup_no_v1=all", idle, false, true},
        {"corvane.legacy_corvane_cgroup_controller", busy, false, false},
        {"corvane.legacy_corvane_cgroup_controller=0", busy, false, true},
    };
    for (const auto &c : cases)
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys", "/proc"}}, [&] {
            setenv("CORVANE_PROC_CMDLINE", c.arguments, true);
            if (c.controllers)
                std::ofstream("/proc/cgroups") << c.controllers;
            EXPECT_EQ(cg_is_unified_wanted(), c.unified) << c.arguments;
            EXPECT_EQ(cg_is_hybrid_wanted(), c.hybrid) << c.arguments;
            EXPECT_TRUE(cg_is_legacy_wanted());
        });
}

} // namespace
