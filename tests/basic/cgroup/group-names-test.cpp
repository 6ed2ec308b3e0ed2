#include "basic/cgroup/group-names.h"

#include "fundamental/memory-blocks.h"

#include <gtest/gtest.h>

namespace {

TEST(GroupNames, Controllers) {
    EXPECT_EQ(CGROUP_MASK_V1, 0xf3);
    EXPECT_EQ(CGROUP_MASK_V2, 0xad);
    EXPECT_EQ(CGROUP_MASK_BPF, 0x1f00);
    EXPECT_EQ(extend_joined(CGROUP_MASK_CPU | CGROUP_MASK_IO), CGROUP_MASK_JOINED | CGROUP_MASK_IO);
    EXPECT_EQ(extend_joined(CGROUP_MASK_IO), CGROUP_MASK_IO);

    for (const auto &[name, valid] :
         std::initializer_list<std::pair<std::string, bool>>{{"cpu", true},
                                                             {"_corvane", true},
                                                             {"name=corvane", true},
                                                             {"name=", false},
                                                             {"", false},
                                                             {"_cpu", false},
                                                             {"name=_x", false},
                                                             {"cpu/..", false},
                                                             {std::string(255, 'a'), true},
                                                             {std::string(256, 'a'), false}})
        EXPECT_EQ(cg_controller_is_valid(name.c_str()), valid) << name;
    EXPECT_FALSE(cg_controller_is_valid(nullptr));
}

TEST(GroupNames, Masks) {
    for (const auto &[mask, text] : std::initializer_list<std::pair<unsigned, const char *>>{
             {0, nullptr}, {0x3, "cpu cpuacct"}, {0x1020, "memory bpf-restrict-network-interfaces"}}) {
        OwnedString written;
        EXPECT_EQ(cg_mask_to_string(static_cast<CGroupMask>(mask), Out(written)), 0);
        EXPECT_STREQ(written.get(), text);
        CGroupMask read;
        EXPECT_EQ(cg_mask_from_string(text ? text : "", &read), 0);
        EXPECT_EQ(read, mask);
    }
    CGroupMask read;
    EXPECT_EQ(cg_mask_from_string(" pids  hugetlb\tio ", &read), 0);
    EXPECT_EQ(read, CGROUP_MASK_PIDS | CGROUP_MASK_IO);
}

TEST(GroupNames, Escaped) {
    for (const auto &[name, escaped] : std::initializer_list<std::pair<const char *, const char *>>{
             {"foo.service", "foo.service"},
             {"tasks", "_tasks"},
             {"_tasks", "__tasks"},
             {".x", "_.x"},
             {"cgroup.procs", "_cgroup.procs"},
             {"cpu.foo", "_cpu.foo"},
             {"cpus.foo", "cpus.foo"},
             {"cpu", "cpu"},
             {"bpf-firewall.slice", "_bpf-firewall.slice"},
             {"notify_on_release", "_notify_on_release"}}) {
        OwnedString made;
        EXPECT_EQ(cg_escape(name, Out(made)), 0) << name;
        EXPECT_STREQ(made.get(), escaped);
        EXPECT_EQ(cg_needs_escape(name), strcmp(name, escaped) != 0) << name;
        EXPECT_STREQ(cg_unescape(made.get()), name);
    }
    OwnedString made;
    EXPECT_EQ(cg_escape(("cpu." + std::string(251, 'x')).c_str(), Out(made)), -EINVAL)
        << "no room for the escape";
}

TEST(GroupNames, SlicesToPaths) {
    for (const auto &[slice, path] : std::initializer_list<std::pair<const char *, const char *>>{
             {"-.slice", ""},
             {"foo.slice", "foo.slice"},
             {"a-b-c.slice", "a.slice/a-b.slice/a-b-c.slice"},
             {"cpu-x.slice", "_cpu.slice/cpu-x.slice"},
             {"a--b.slice", nullptr},
             {"-a.slice", nullptr},
             {"a-.slice", nullptr},
             {"a@b.slice", nullptr},
             {"a.service", nullptr},
             {".slice", nullptr},
             {"", nullptr}}) {
        OwnedString made;
        EXPECT_EQ(cg_slice_to_path(slice, Out(made)), path ? 0 : -EINVAL) << slice;
        EXPECT_STREQ(made.get(), path) << slice;
    }
}

} // namespace
