#include "shared/core-dumps/core-dumps.h"
#include "shared/machine/binary-formats.h"

#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <elf.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <syslog.h>

namespace {

TEST(CoreDumps, FiltersByName) {
    const struct {
        const char *text;
        int result;
        uint64_t mask;
    } cases[] = {
        {"default elf-headers 200", 0, 0x233},
        {"shared-dax", 0, 0x100},
        {"1 all private-huge", 0, 0xffffffff},
        {"all 100000000", 0, 0x1ffffffff},
        {"", 0, 0},
        {"default 1g", -EINVAL, 7},
    };
    for (const auto &[text, result, mask] : cases) {
        uint64_t parsed = 7;
        EXPECT_EQ(coredump_filter_mask_from_string(text, &parsed), result) << text;
        EXPECT_EQ(parsed, mask) << text;
    }
    run_in_child([] {
        EXPECT_EQ(set_coredump_filter(0x15), 0);
        EXPECT_EQ(text_of_file("/proc/self/coredump_filter"), "00000015\n");
    });
}

template <typename Word> std::string vector_of(std::initializer_list<Word> words) {
    return std::string(reinterpret_cast<const char *>(words.begin()), words.size() * sizeof(Word));
}

TEST(CoreDumps, TellWhoseTheyAre) {
    const struct {
        const char *what;
        uint8_t elf_class;
        std::string vector;
        int result;
    } cases[] = {
        {"64 bits", ELFCLASS64, vector_of<uint64_t>({99, 5, 11, 1, 12, 2, 13, 3, 14, 4, 23, 9, 0, 0, 11, 8}),
         0},
        {"32 bits", ELFCLASS32, vector_of<uint32_t>({11, 1, 12, 2, 13, 3, 14, 4, 23, 1, 0, 0}), 0},
        {"cut", ELFCLASS64, vector_of<uint64_t>({11, 1, 12, 2, 0}), -EIO},
        {"no end", ELFCLASS64, vector_of<uint64_t>({11, 1, 12, 2}), -ENODATA},
        {"no real end", ELFCLASS32, vector_of<uint32_t>({11, 1, 0, 1, 0, 0}), -ENODATA},
        {"empty", ELFCLASS64, "", -ENODATA},
        {"other class", 3, vector_of<uint32_t>({0, 0}), -EPROTONOSUPPORT},
    };
    for (const auto &c : cases) {
        int secure = -1;
        uid_t uid = 0, euid = 0;
        gid_t gid = 0, egid = 0;
        const std::string elsewhere = "x" + c.vector; // at an odd address
        EXPECT_EQ(parse_auxv(LOG_DEBUG, c.elf_class, elsewhere.data() + 1, c.vector.size(), &secure, &uid,
                             &euid, &gid, &egid),
                  c.result)
            << c.what;
        if (c.result == 0) {
            EXPECT_EQ((std::array{uid, euid, gid, egid, static_cast<unsigned>(secure)}),
                      (std::array{1u, 2u, 3u, 4u, 1u}))
                << c.what;
        }
    }
}

TEST(CoreDumps, AreTurnedOffForTheMachine) {
    for (const char *container : {"", "lxc"}) // what process 1 is told
        run_isolated({.namespaces = CLONE_NEWPID | CLONE_NEWNS, .empty = {"/mnt"}}, [&] {
            setenv("container", container, true);
            std::ofstream("/mnt/pattern") << "";
            ASSERT_EQ(mount("/mnt/pattern", "/proc/sys/kernel/core_pattern", nullptr, MS_BIND, nullptr), 0);
            EXPECT_EQ(disable_coredumps(), *container ? 1 : 0);
            EXPECT_EQ(text_of_file("/mnt/pattern"), *container ? "" : "|/bin/false\n");
        });
}

TEST(BinaryFormats, AreForgotten) {
    // The formats of a user namespace are its own.
    run_isolated({.namespaces = CLONE_NEWUSER | CLONE_NEWNS, .empty = {}}, [] {
        const std::string folder = "/proc/sys/fs/binfmt_misc";
        if (mount("none", folder.c_str(), "binfmt_misc", 0, nullptr) < 0)
            GTEST_SKIP() << "this kernel has no formats of a namespace's own: " << strerror(errno);
        std::ofstream(folder + "/register") << ":made-up:M::abcdefgh::/bin/true:" << std::flush;
        ASSERT_TRUE(std::filesystem::exists(folder + "/made-up"));
        EXPECT_EQ(binfmt_mounted(), 1);
        EXPECT_EQ(disable_binfmt(), 0);
        EXPECT_FALSE(std::filesystem::exists(folder + "/made-up"));
        ASSERT_EQ(mount(nullptr, folder.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
        EXPECT_EQ(binfmt_mounted(), 0);
        ASSERT_EQ(mount("tmpfs", folder.c_str(), "tmpfs", 0, nullptr), 0);
        EXPECT_EQ(binfmt_mounted(), 0);
        EXPECT_EQ(disable_binfmt(), 0);
    });
}

} // namespace
