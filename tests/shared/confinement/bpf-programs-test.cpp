/*
 * Checks the life of device programs for control groups, from loading and attaching through
 * handing on as text to pinning in a file system, and in one test how a map is named and filled. A
 * program that refuses every device is attached to a group, and a child started in that group
 * tries to open /dev/null to show whether the refusal is in force. Where the kernel lacks a
 * feature, the tests that need it skip instead of failing.
 */
#include "shared/confinement/bpf-programs.h"

#include "shared/collections/descriptor-set.h"
#include "shared/confinement/bpf-instructions.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// For a device program, the value left in r0 is the verdict: 0 refuses the access.
static const bpf_insn refuse_all[] = {bpf::set(bpf::r0, 0), bpf::leave()};

// Refuses every device to a group.
static OwnedBPFProgram refusing_program(const char *group) {
    OwnedBPFProgram p;
    EXPECT_EQ(bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, "refuse", Out(p)), 0);
    EXPECT_EQ(bpf_program_add_instructions(p.get(), refuse_all, 2), 0);
    // The program has not been loaded explicitly by now, so attaching has to do that as well.
    // BPF_F_ALLOW_MULTI lets it stand beside other programs on the same group.
    EXPECT_EQ(bpf_program_cgroup_attach(p.get(), BPF_CGROUP_DEVICE, group, BPF_F_ALLOW_MULTI), 0);
    return p;
}
static bool can_load_programs() {
    OwnedBPFProgram p;
    // Goes as far as loading but attaches nothing, so the probe leaves every group as it is.
    return bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, nullptr, Out(p)) == 0 &&
           bpf_program_add_instructions(p.get(), refuse_all, 2) == 0 &&
           bpf_program_load_kernel(p.get(), nullptr, 0) == 0;
}
static bool devices_open_in(const std::string &group) {
    // The open has to happen in a process inside the group, as the kernel picks the programs by
    // the group of the caller. The child tells a refusal through SIGUSR1; an ordinary end counts
    // as 0.
    const pid_t child = start_in_group(group, [] {
        if (open("/dev/null", O_RDONLY | O_CLOEXEC) < 0)
            raise(SIGUSR1);
    });
    return signal_that_ended(child) == 0;
}

// What the manager does when it replaces itself: the group is never without its program.
TEST(BpfProgram, StaysAttachedWhileItIsHandedOn) {
    run_in_own_groups([] {
        if (!can_load_programs())
            GTEST_SKIP() << "this kernel runs no programs for devices";
        // The space and the backslash are there on purpose: one also separates the fields of the
        // written line, the other is its escape character.
        const std::string group = make_group("/a b\\c");
        OwnedBPFProgram old = refusing_program(group.c_str());
        EXPECT_FALSE(devices_open_in("/a b\\c"));

        OwnedFDSet fds(fdset_new());
        char *text = nullptr;
        size_t size = 0;
        FILE *f = open_memstream(&text, &size);
        ASSERT_EQ(bpf_program_serialize_attachment(f, fds.get(), "program", old.get()), 0);
        EXPECT_EQ(bpf_program_serialize_attachment(f, fds.get(), "program", old.get()), 0)
            << "handed on already: nothing is written";
        // Closing the stream is what brings text and size up to date; the buffer then belongs to
        // the caller, hence the free() below.
        fclose(f);
        const std::string line = text;
        free(text);
        // The backslash of the path is doubled in the line, while the space stays as it is because
        // the path comes last.
        EXPECT_EQ(line, "program=" + std::to_string(*each_descriptor(fds.get()).begin()) +
                            " device /sys/fs/cgroup/a b\\\\c\n");
        // From here on only the descriptor in the set stands for the program, and the refusal has
        // to outlast the object that set it up.
        old.reset();
        EXPECT_FALSE(devices_open_in("/a b\\c"));

        Set *programs = nullptr;
        // The reader takes the value alone, so the key in front and the newline at the end (the 1
        // taken off) are cut away.
        const std::string value = line.substr(strlen("program="), line.size() - strlen("program=") - 1);
        ASSERT_GE(bpf_program_deserialize_attachment_set(value.c_str(), fds.get(), &programs), 0);
        // The descriptor has moved from the set to the program that was read, so it has one owner
        // again.
        EXPECT_TRUE(fdset_isempty(fds.get()));
        set_free(programs); // detaches it
        EXPECT_TRUE(devices_open_in("/a b\\c"));
    });
}

TEST(BpfProgram, IsNotReadFromDamagedLines) {
    OwnedFDSet fds(fdset_new());
    const int fd = fdset_put_dup(fds.get(), STDERR_FILENO);
    ASSERT_GE(fd, 0);
    const std::string number = std::to_string(fd);
    for (const auto &[value, error] :
         std::initializer_list<std::pair<std::string, int>>{{number, -EINVAL},
                                                            {number + " device", -EINVAL},
                                                            {number + " gadget /a", -EINVAL},
                                                            {number + " device /a\\", -EINVAL},
                                                            {"-1 device /a", -EBADF},
                                                            {"1000 device /a", -ENOENT}}) {
        BPFProgram *p = nullptr;
        EXPECT_EQ(bpf_program_deserialize_attachment(value.c_str(), fds.get(), &p), error) << value;
        EXPECT_EQ(p, nullptr);
        // A failed read takes nothing out of the set, so the descriptor still has its owner.
        EXPECT_TRUE(fdset_contains(fds.get(), fd)) << value;
    }
}

TEST(BpfProgram, IsFoundWhereItWasPinned) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        if (!can_load_programs() || mount("bpf", "/run", "bpf", 0, nullptr) < 0)
            GTEST_SKIP() << "this kernel pins no programs";
        OwnedBPFProgram p, found;
        ASSERT_EQ(bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, nullptr, Out(p)), 0);
        ASSERT_EQ(bpf_program_add_instructions(p.get(), refuse_all, 2), 0);
        ASSERT_EQ(bpf_program_load_kernel(p.get(), nullptr, 0), 0);
        ASSERT_EQ(bpf_program_pin(p->kernel_fd, "/run/p"), 0);
        ASSERT_EQ(bpf_program_new_from_bpffs_path("/run/p", Out(found)), 0);
        EXPECT_EQ(found->prog_type, uint32_t{BPF_PROG_TYPE_CGROUP_DEVICE});
        uint32_t id, found_id;
        ASSERT_EQ(bpf_program_get_id_by_fd(p->kernel_fd, &id), 0);
        ASSERT_EQ(bpf_program_get_id_by_fd(found->kernel_fd, &found_id), 0);
        // Two descriptors of one program have different numbers; only the kernel's id shows that
        // they mean the same program.
        EXPECT_EQ(id, found_id);
        // An object that already holds a loaded program takes no second one.
        EXPECT_EQ(bpf_program_load_from_bpf_fs(found.get(), "/run/p"), -EBUSY);
        EXPECT_EQ(bpf_program_new_from_bpffs_path("/run/q", Out(found)), -ENOENT);
    });
}

TEST(BpfMap, TakesTheStartOfItsNameAsFarAsTheKernelAllowsIt) {
    const int fd = bpf_map_new("a-map.with_long_name", BPF_MAP_TYPE_HASH, 4, 4, 1, 0);
    if (fd == -EPERM || fd == -ENOSYS)
        GTEST_SKIP() << "no maps here";
    ASSERT_GE(fd, 0);
    bpf_map_info info = {};
    bpf_attr attributes = {};
    attributes.info.bpf_fd = static_cast<uint32_t>(fd);
    attributes.info.info_len = sizeof info;
    attributes.info.info = reinterpret_cast<uintptr_t>(&info);
    ASSERT_EQ(syscall(SYS_bpf, BPF_OBJ_GET_INFO_BY_FD, &attributes, sizeof attributes), 0);
    // The kernel's field has 16 bytes with the final zero, so 15 characters are left, and the
    // hyphen, which it doesn't accept in names, has become an underscore.
    EXPECT_STREQ(info.name, "a_map.with_long");

    uint32_t key = 7, value = 1, found = 0;
    EXPECT_EQ(bpf_map_lookup_element(fd, &key, &found), -ENOENT);
    EXPECT_EQ(bpf_map_update_element(fd, &key, &value), 0);
    // The map has room for one entry, so this update can succeed only by replacing the value under
    // key 7.
    value = 2;
    EXPECT_EQ(bpf_map_update_element(fd, &key, &value), 0);
    EXPECT_EQ(bpf_map_lookup_element(fd, &key, &found), 0);
    EXPECT_EQ(found, 2u);
    close(fd);
}
