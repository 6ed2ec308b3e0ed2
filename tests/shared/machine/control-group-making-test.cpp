#include "shared/machine/control-group-making.h"

#include "basic/cgroup/layout.h"

#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <atomic>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr CGroupFlags NO_FLAGS{};
const std::string ROOT = "/sys/fs/cgroup";

TEST(GroupMaking, Weights) {
    const struct {
        int (*parse)(const char *, uint64_t *);
        const char *text;
        int result;
        uint64_t value;
    } cases[] = {
        {cg_weight_parse, "", 0, UINT64_MAX},
        {cg_weight_parse, nullptr, 0, UINT64_MAX},
        {cg_weight_parse, "1", 0, 1},
        {cg_weight_parse, "10000", 0, 10000},
        {cg_weight_parse, "0", -ERANGE, 7},
        {cg_weight_parse, "10001", -ERANGE, 7},
        {cg_weight_parse, "idle", -EINVAL, 7},
        {cg_cpu_weight_parse, "idle", 0, 0},
        {cg_cpu_weight_parse, "0", -ERANGE, 7},
        {cg_cpu_shares_parse, "2", 0, 2},
        {cg_cpu_shares_parse, "1", -ERANGE, 7},
        {cg_cpu_shares_parse, "262145", -ERANGE, 7},
        {cg_blkio_weight_parse, "9", -ERANGE, 7},
        {cg_blkio_weight_parse, "1000", 0, 1000},
    };
    for (const auto &c : cases) {
        uint64_t value = 7;
        EXPECT_EQ(c.parse(c.text, &value), c.result) << (c.text ? c.text : "(none)");
        EXPECT_EQ(value, c.value);
    }
}

TEST(GroupMaking, MadeFilledAndTrimmed) {
    run_in_own_groups([] {
        EXPECT_EQ(cg_create("_corvane", "/a/b/c"), 1);
        EXPECT_EQ(cg_create("_corvane", "/a/b/c"), 0);
        EXPECT_EQ(cg_create("name=box", "/a"), -EOPNOTSUPP);
        const pid_t child = start_in_group("/start");
        EXPECT_EQ(cg_attach("_corvane", "/none", child), -ENOENT);
        EXPECT_EQ(cg_attach_fallback("_corvane", "/a/none/deeper", child), 0);
        EXPECT_EQ(group_of(child), "/a");
        EXPECT_EQ(cg_create_and_attach("_corvane", "/a/d", child), 1);
        EXPECT_EQ(group_of(child), "/a/d");
        EXPECT_EQ(cg_attach_fallback("_corvane", "/none", 0x3fffff), -ENOENT);

        make_group("/threads/in");
        make_group("/threads/beside");
        std::ofstream(ROOT + "/threads/in/cgroup.type") << "threaded";
        EXPECT_EQ(cg_attach("_corvane", "/threads/beside", child), -EUCLEAN);

        EXPECT_EQ(cg_trim("_corvane", "/a", true), -EBUSY);
        EXPECT_FALSE(std::filesystem::exists(ROOT + "/a/b"));
        EXPECT_TRUE(std::filesystem::exists(ROOT + "/a/d"));
        kill(child, SIGKILL);
        signal_that_ended(child);
        EXPECT_EQ(cg_trim("_corvane", "/a", false), 0);
        EXPECT_TRUE(std::filesystem::exists(ROOT + "/a"));
        EXPECT_EQ(cg_trim("_corvane", "/a", true), 0);
        EXPECT_FALSE(std::filesystem::exists(ROOT + "/a"));
        EXPECT_EQ(cg_trim("_corvane", "/a", true), 0);
    });
}

TEST(GroupMaking, HandedOver) {
    run_in_own_groups([] {
        make_group("/a/b");
        const auto owner_of = [](const std::string &file) {
            struct stat status = {};
            EXPECT_EQ(stat((ROOT + file).c_str(), &status), 0) << file;
            return std::pair(status.st_uid, status.st_gid);
        };
        EXPECT_EQ(cg_set_access("_corvane", "/a", 77, static_cast<gid_t>(-1)), 0);
        for (const char *file : {"/a", "/a/cgroup.procs", "/a/cgroup.subtree_control", "/a/cgroup.threads"})
            EXPECT_EQ(owner_of(file), std::pair(77u, 0u)) << file;
        EXPECT_EQ(owner_of("/a/cgroup.freeze"), std::pair(0u, 0u)) << "limits stay with the manager";
        EXPECT_EQ(owner_of("/a/b"), std::pair(0u, 0u));
        EXPECT_EQ(cg_set_access("_corvane", "/none", 77, 77), -ENOENT);
        EXPECT_EQ(cg_set_access("_corvane", "/none", static_cast<uid_t>(-1), static_cast<gid_t>(-1)), 0);

        EXPECT_EQ(cg_set_access_recursive("_corvane", "/a", 78, 79), 0);
        for (const char *file : {"/a", "/a/b", "/a/b/cgroup.procs", "/a/cgroup.freeze"})
            EXPECT_EQ(owner_of(file), std::pair(78u, 79u)) << file;
    });
}

TEST(GroupMaking, ProcessesMigrate) {
    run_in_own_groups([] {
        EXPECT_EQ(cg_migrate("_corvane", "/none", "_corvane", "/", NO_FLAGS), 0);
        make_group("/to");
        // Processes that go on forking while they are moved, up to a number that no healthy test reaches.
        auto *left = static_cast<std::atomic<int> *>(mmap(
            nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        *left = 20000;
        for (const char *group : {"/from", "/from/a", "/from/a/b"})
            (void) start_in_group(group, [left] {
                while (left->fetch_sub(1) > 0) {
                    if (fork() != 0)
                        _exit(0);
                    usleep(100);
                }
            });
        const pid_t idle = start_in_group("/from/a");
        EXPECT_EQ(cg_migrate_recursive("_corvane", "/from", "_corvane", "/to", CGROUP_REMOVE), 1);
        // Those that are just ending can't be moved any more, but whoever was missed would go on forking.
        wait_until([] { return cg_is_empty_recursive("_corvane", "/from") != 0; });
        EXPECT_EQ(group_of(idle), "/to");
        EXPECT_GT(*left, 0) << "the processes ended by themselves";
        *left = 0;

        const pid_t mover = start_in_group("/own", [] {
            const pid_t other = start_in_group("/own");
            const int r =
                cg_migrate_recursive_fallback("_corvane", "/own", "_corvane", "/to/none", CGROUP_IGNORE_SELF);
            EXPECT_EQ(r, 1);
            EXPECT_EQ(group_of(other), "/to");
            EXPECT_EQ(group_of(getpid()), "/own");
            _exit(testing::Test::HasFailure());
        });
        int status;
        ASSERT_EQ(waitpid(mover, &status, 0), mover);
        EXPECT_EQ(status, 0);
    });
}

// The unified hierarchy is real; folders and files stand for the others and show what is done there.
TEST(GroupMaking, EverywhereInHybridLayouts) {
    run_in_own_groups([] {
        ASSERT_EQ(mount("tmpfs", ROOT.c_str(), "tmpfs", 0, nullptr), 0);
        for (const char *folder : {"unified", "corvane", "cpu", "cpuacct", "memory", "pids"}) {
            std::filesystem::create_directories(ROOT + "/" + folder);
            std::ofstream(ROOT + "/" + folder + "/cgroup.procs") << "";
        }
        ASSERT_EQ(mount("cgroup2", (ROOT + "/unified").c_str(), "cgroup2", 0, nullptr), 0);
        ASSERT_EQ(cg_unified_cached(true), CGROUP_UNIFIED_HYBRID);
        const auto has = [](const std::string &group) { return std::filesystem::exists(ROOT + group); };
        const CGroupMask supported =
            CGROUP_MASK_JOINED | CGROUP_MASK_MEMORY | CGROUP_MASK_PIDS | CGROUP_MASK_IO;

        EXPECT_EQ(cg_create_everywhere(supported, CGROUP_MASK_CPUACCT | CGROUP_MASK_PIDS, "/a/b"), 1);
        EXPECT_EQ(cg_create_everywhere(supported, CGROUP_MASK_CPUACCT, "/a/b"), 0);
        for (const auto &[hierarchy, there] :
             std::initializer_list<std::pair<std::string, bool>>{{"unified", true},
                                                                 {"corvane", true},
                                                                 {"cpu", true},
                                                                 {"cpuacct", false},
                                                                 {"memory", false},
                                                                 {"pids", true}})
            EXPECT_EQ(has("/" + hierarchy + "/a/b"), there) << hierarchy;

        std::ofstream(ROOT + "/pids/a/cgroup.procs") << "";
        std::ofstream(ROOT + "/corvane/a/b/cgroup.procs") << "";
        const pid_t child = fork();
        if (child == 0)
            for (;;)
                pause();
        const auto elsewhere = [](CGroupMask controller, void *) -> const char * {
            return controller == CGROUP_MASK_MEMORY ? "/" : nullptr;
        };
        EXPECT_EQ(cg_attach_everywhere(supported, "/a/b", child, elsewhere, nullptr), 0);
        EXPECT_EQ(group_of(child), "/a/b");
        const std::string pid = std::to_string(child) + "\n";
        for (const char *file : {"/corvane/a/b", "/cpu", "/memory", "/pids/a"})
            EXPECT_EQ(text_of_file(ROOT + file + "/cgroup.procs"), pid) << file;
        EXPECT_EQ(text_of_file(ROOT + "/cpuacct/cgroup.procs"), "");

        EXPECT_EQ(cg_migrate_v1_controllers(supported, CGROUP_MASK_CPU, "/a/b", nullptr, nullptr), 0);
        CGroupMask enabled;
        EXPECT_EQ(cg_enable_everywhere(supported, CGROUP_MASK_IO | CGROUP_MASK_CPUACCT, "/a", &enabled), 0);
        EXPECT_EQ(enabled, CGROUP_MASK_IO);

        kill(child, SIGKILL);
        signal_that_ended(child);
        for (const char *file : {"/corvane/a/b", "/pids/a"})
            std::filesystem::remove(ROOT + file + "/cgroup.procs");
        EXPECT_EQ(cg_trim_everywhere(supported, "/a", true), 0);
        for (const char *hierarchy : {"/unified", "/corvane", "/cpu", "/pids"})
            EXPECT_FALSE(has(std::string(hierarchy) + "/a")) << hierarchy;
    });
}

TEST(GroupMaking, ControllersForTheGroupsBelow) {
    run_in_own_groups([] {
        make_group("/a");
        CGroupMask enabled = CGROUP_MASK_ALL;
        EXPECT_EQ(cg_enable_everywhere({}, CGROUP_MASK_ALL, "/a", &enabled), 0);
        EXPECT_EQ(enabled, 0u);
        EXPECT_EQ(cg_enable_everywhere(CGROUP_MASK_V2, CGROUP_MASK_ALL, "/none", &enabled), -ENOENT);

        // A plain file takes what would go to the kernel.
        const ScratchFolder folder;
        const std::string file = folder.file("control");
        ASSERT_EQ(
            mount(file.c_str(), (ROOT + "/a/cgroup.subtree_control").c_str(), nullptr, MS_BIND, nullptr), 0);
        EXPECT_EQ(cg_enable_everywhere(CGROUP_MASK_CPU | CGROUP_MASK_MEMORY | CGROUP_MASK_DEVICES |
                                           CGROUP_MASK_PIDS,
                                       CGROUP_MASK_MEMORY | CGROUP_MASK_IO, "/a", &enabled),
                  0);
        EXPECT_EQ(text_of_file(file), "-cpu\n+memory\n-pids\n");
        EXPECT_EQ(enabled, CGROUP_MASK_MEMORY);

        ASSERT_EQ(mount("/dev/full", (ROOT + "/a/cgroup.subtree_control").c_str(), nullptr, MS_BIND, nullptr),
                  0);
        EXPECT_EQ(cg_enable_everywhere(CGROUP_MASK_V2, CGROUP_MASK_IO, "/a", &enabled), 0);
        EXPECT_EQ(enabled, 0u) << "the kernel refused it";
    });
}

} // namespace
