#include "basic/cgroup/attributes.h"

#include "basic/cgroup/group-names.h"
#include "basic/collections/hash-containers.h"
#include "basic/text/string-vector.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

// A legacy hierarchy of plain files: what a test writes stands for the kernel's answers.
void run_with_plain_files(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [&] {
        for (const char *folder : {"/sys/fs/cgroup", "/sys/fs/cgroup/corvane"}) {
            std::filesystem::create_directories(folder);
            ASSERT_EQ(mount("tmpfs", folder, "tmpfs", 0, nullptr), 0);
        }
        std::filesystem::create_directories("/sys/fs/cgroup/corvane/g");
        body();
    });
}

void write(const std::string &attribute, const std::string &text) {
    std::ofstream("/sys/fs/cgroup/corvane/" + attribute) << text;
}

TEST(GroupAttributes, SingleValues) {
    run_with_plain_files([] {
        for (const auto &[text, result, value] :
             std::initializer_list<std::tuple<const char *, int, uint64_t>>{
                 {"max\n", 0, UINT64_MAX}, {"1024\n", 0, 1024}, {"many\n", -EINVAL, 7}}) {
            write("g/memory.max", text);
            uint64_t number = 7;
            EXPECT_EQ(cg_get_attribute_as_uint64("_corvane", "/g", "memory.max", &number), result) << text;
            EXPECT_EQ(number, value) << text;
        }
        uint64_t number;
        EXPECT_EQ(cg_get_attribute_as_uint64("_corvane", "/g", "memory.high", &number), -ENODATA);
        bool flag = true;
        EXPECT_EQ(cg_get_attribute_as_bool("_corvane", "/g", "memory.oom.group", &flag), -ENODATA);
        write("g/memory.oom.group", "0\n");
        EXPECT_EQ(cg_get_attribute_as_bool("_corvane", "/g", "memory.oom.group", &flag), 0);
        EXPECT_FALSE(flag);
        EXPECT_EQ(cg_set_attribute("_corvane", "/g", "memory.oom.group", "1"), 0);
        EXPECT_EQ(text_of_file("/sys/fs/cgroup/corvane/g/memory.oom.group"), "1\n");
        EXPECT_EQ(cg_set_attribute("_corvane", "/g", "pids.max", "1"), -ENOENT);
    });
}

TEST(GroupAttributes, KeysAndValues) {
    run_with_plain_files([] {
        write("g/stat", "populated 1\nb 2\nnothing\nbeta 3\na  1 x\na 9\n");
        const struct {
            std::vector<const char *> keys;
            int strict, graceful;
            std::vector<std::string> values; // "-": missing
        } cases[] = {
            {{"a", "b"}, 0, 2, {"1 x", "2"}},
            {{"pop", "b"}, -ENXIO, 1, {"-", "2"}},
            {{"nothing"}, 0, 1, {""}},
            {{"a", "a"}, 0, 2, {"1 x", "9"}},
            {{}, 0, 0, {}},
        };
        for (const auto &c : cases) {
            std::vector<const char *> keys = c.keys;
            keys.push_back(nullptr);
            for (const int mode : {0, CG_KEY_MODE_GRACEFUL})
                for (FailingAllocation nth; nth.again();) {
                    char unset[] = "unset", *values[2] = {unset, unset};
                    const int r = cg_get_keyed_attribute_full("_corvane", "/g", "stat",
                                                              const_cast<char **>(keys.data()), values, mode);
                    if (nth.failed())
                        EXPECT_EQ(r, -ENOMEM);
                    else
                        EXPECT_EQ(r, mode ? c.graceful : c.strict) << keys[0];
                    for (size_t i = 0; i < c.keys.size(); i++) {
                        if (r < 0) {
                            EXPECT_EQ(values[i], unset);
                            continue;
                        }
                        EXPECT_EQ(values[i] ? values[i] : "-", c.values[i]);
                        free(values[i]);
                    }
                }
        }

        write("g/cgroup.events", "populated 0\nfrozen 1\n");
        OwnedString value;
        EXPECT_EQ(cg_read_event("_corvane", "/g", "frozen", Out(value)), 0);
        EXPECT_STREQ(value.get(), "1");
        EXPECT_EQ(cg_read_event("_corvane", "/g", "pop", Out(value)), -ENOENT);
        write("g/cgroup.events", "\npopulated 0\n");
        EXPECT_EQ(cg_read_event("_corvane", "/g", "populated", Out(value)), -EINVAL);
    });
}

TEST(GroupAttributes, ReleaseAgent) {
    run_with_plain_files([] {
        const auto install = [](const char *agent) { return cg_install_release_agent("_corvane", agent); };
        write("release_agent", "\n");
        write("notify_on_release", "0\n");
        EXPECT_EQ(install("/bin/agent"), 1);
        EXPECT_EQ(text_of_file("/sys/fs/cgroup/corvane/release_agent"), "/bin/agent\n");
        EXPECT_EQ(text_of_file("/sys/fs/cgroup/corvane/notify_on_release"), "1\n");
        EXPECT_EQ(install("/bin//agent"), 0);
        EXPECT_EQ(install("/bin/other"), -EEXIST);
        write("notify_on_release", "2\n");
        EXPECT_EQ(install("/bin/agent"), -EIO);
        EXPECT_EQ(cg_uninstall_release_agent("_corvane"), 0);
        EXPECT_EQ(text_of_file("/sys/fs/cgroup/corvane/notify_on_release"), "0\n");
    });
    run_in_own_groups([] {
        EXPECT_EQ(cg_install_release_agent("_corvane", "/bin/agent"), -EOPNOTSUPP);
        EXPECT_EQ(cg_uninstall_release_agent("memory"), -EOPNOTSUPP);
    });
}

TEST(GroupAttributes, MarksAndFacts) {
    run_in_own_groups([] {
        const std::string folder = make_group("/g");
        const auto delegated = [&] {
            const int fd = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
            const int r = cg_is_delegated("/g");
            EXPECT_EQ(cg_is_delegated_fd(fd), r);
            close(fd);
            return r;
        };
        EXPECT_EQ(delegated(), 0);
        EXPECT_EQ(cg_set_xattr("/g", "user.delegate", "yes", 3, 0), 0);
        EXPECT_EQ(delegated(), 1);
        EXPECT_EQ(cg_set_xattr("/g", "trusted.delegate", "0", 1, 0), 0);
        EXPECT_EQ(delegated(), 0);
        EXPECT_EQ(cg_set_xattr("/g", "trusted.delegate", "?", 1, XATTR_REPLACE), 0);
        EXPECT_EQ(delegated(), -EINVAL);
        EXPECT_EQ(cg_set_xattr("/g", "trusted.delegate", "1", 1, XATTR_CREATE), -EEXIST);
        EXPECT_EQ(cg_remove_xattr("/g", "trusted.delegate"), 0);
        EXPECT_EQ(cg_remove_xattr("/g", "trusted.delegate"), -ENODATA);

        char value[8];
        EXPECT_EQ(cg_get_xattr("/g", "user.delegate", value, sizeof value), 3);
        EXPECT_EQ(cg_get_xattr("/g", "user.delegate", value, 2), -ERANGE);
        OwnedString whole;
        EXPECT_EQ(cg_get_xattr_malloc("/g", "user.delegate", Out(whole)), 3);
        EXPECT_STREQ(whole.get(), "yes");
        EXPECT_EQ(cg_has_coredump_receive("/g"), 0);
        EXPECT_EQ(cg_has_coredump_receive("/none"), -ENOENT);

        uid_t owner;
        EXPECT_EQ(chown(folder.c_str(), 1234, 0), 0);
        EXPECT_EQ(cg_get_owner("/g", &owner), 0);
        EXPECT_EQ(owner, 1234u);
        EXPECT_EQ(cg_get_owner("/g/cgroup.procs", &owner), -ENOTDIR);

        uint64_t id = 0;
        struct stat status = {};
        EXPECT_EQ(cg_path_get_cgroupid(folder.c_str(), &id), 0);
        EXPECT_EQ(stat(folder.c_str(), &status), 0);
        EXPECT_EQ(id, status.st_ino);

        EXPECT_EQ(cg_is_threaded("/none"), 0);
        EXPECT_EQ(cg_is_threaded("/g"), 0);
        EXPECT_EQ(cg_set_attribute("_corvane", "/g", "cgroup.type", "threaded"), 0);
        EXPECT_EQ(cg_is_threaded("/g"), 1);
    });
}

TEST(GroupAttributes, WhatTheKernelOffers) {
    for (const bool has_scope : {false, true})
        run_in_own_groups([&] {
            if (has_scope)
                make_group("/init.scope");
            EXPECT_EQ(cg_freezer_supported(), has_scope);
            EXPECT_EQ(cg_kill_supported(), has_scope);
            EXPECT_TRUE(cg_ns_supported());
            CGroupMask mask;
            EXPECT_EQ(cg_mask_supported(&mask), 0);
            EXPECT_EQ(mask & ~CGROUP_MASK_V2, 0u);
            EXPECT_EQ(cg_mask_supported_subtree("/none", &mask), -ENOENT);
        });
    run_with_plain_files([] {
        for (const char *controller : {"memory", "pids", "freezer"})
            std::filesystem::create_directories(std::string("/sys/fs/cgroup/") + controller + "/g");
        std::ofstream("/sys/fs/cgroup/memory/g/cgroup.procs") << "";
        std::ofstream("/sys/fs/cgroup/freezer/g/cgroup.procs") << "";
        CGroupMask mask;
        EXPECT_EQ(cg_mask_supported_subtree("/g", &mask), 0);
        EXPECT_EQ(mask, CGROUP_MASK_MEMORY);
        EXPECT_FALSE(cg_kill_supported());
    });

    const struct {
        const char *table;
        int result;
        std::vector<const char *> names;
    } cases[] = {
        {"#subsys_name hierarchy num_cgroups enabled\ncpu 1 2 1\nmemory 0 2 0\npids 0 1 1\n",
         0,
         {"cpu", "pids"}},
        {"#header\ncpu 1 2\n", -EBADMSG, {}},
        {"#header\na-b 1 2 1\n", -EBADMSG, {}},
        {nullptr, 0, {}},
    };
    for (const auto &c : cases)
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [&] {
            if (c.table)
                std::ofstream("/proc/cgroups") << c.table;
            OwnedSet names;
            EXPECT_EQ(cg_kernel_controllers(Out(names)), c.result);
            EXPECT_EQ(set_size(names.get()), c.names.size());
            for (const char *name : c.names)
                EXPECT_TRUE(set_contains(names.get(), name)) << name;
        });
}

} // namespace
