#include "shared/disks/file-system-making.h"

#include "basic/io/descriptor.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/images/image-probing.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

const cv_id128_t id = {.bytes = {0xa1, 0xb2, 0xc3, 0xd4, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}};
#define ID "a1b2c3d4-0102-0304-0506-0708090a0b0c"

// Formats an image of that many megabytes; the result is what a probe finds in it.
std::string made(const std::string &image, const char *type, unsigned megabytes, const char *root) {
    EXPECT_EQ(truncate(image.c_str(), off_t{megabytes} << 20), 0);
    const int r = make_filesystem(image.c_str(), type, "my disk:1", root, id, false, true, 0, nullptr);
    if (r < 0)
        return strerror(-r);
    const OwnedFd fd(open(image.c_str(), O_RDONLY | O_CLOEXEC));
    OwnedString found;
    EXPECT_EQ(probe_filesystem_full(fd.get(), nullptr, 0, UINT64_MAX, Out(found)), 1);
    return found ? found.get() : "nothing";
}

std::string output_of(const std::string &command) {
    std::string text;
    FILE *output = popen((command + " 2>&1").c_str(), "r");
    for (int c; (c = fgetc(output)) != EOF;)
        text += static_cast<char>(c);
    pclose(output);
    return text;
}

} // namespace

TEST(FileSystemMaking, PutsFilesIntoRealOnes) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        const ScratchFolder scratch;
        scratch.file("a tree/folder/file", "content");
        scratch.link("a tree/link", "folder/file");
        ASSERT_EQ(chdir(scratch.path().c_str()), 0);
        const std::string root = "a tree", place = scratch.folder("place");
        for (const auto &[type, megabytes] : {std::pair{"ext4", 16u},
                                              {"vfat", 64u},
                                              {"btrfs", 200u},
                                              {"squashfs", 0u},
                                              {"erofs", 0u},
                                              {"xfs", 300u}}) {
            const std::string image = scratch.file(type);
            const std::string found = made(image, type, megabytes, root.c_str());
            if (found == strerror(EPROTONOSUPPORT)) {
                fprintf(stderr, "no program makes %s here\n", type);
                continue;
            }
            EXPECT_EQ(found, type);
            if (std::string(type) == "vfat") { // many kernels can't mount it
                EXPECT_EQ(output_of("LC_ALL=C mtype -i " + image + " ::folder/file"), "content");
            } else if (output_of("mount -o loop,ro " + image + " " + place).empty()) {
                EXPECT_EQ(text_of_file(place + "/link"), "content") << type;
                EXPECT_EQ(umount2(place.c_str(), 0), 0);
            }
        }
    });
}

// The programs are replaced by one that writes down its arguments.
TEST(FileSystemMaking, TellsProgramsWhatToDo) {
    const ScratchFolder scratch;
    const std::string
        root = scratch.folder("tree"),
        said = scratch.path("said"),
        program = scratch.file(
            "bin/program",
            "#!/bin/sh\nprintf '%s' \"${0##*/}\" > " + said + "\nfor a; do printf ' <%s>' \"$a\" >> " + said +
                "; done\nprintf '%s' \"${MKE2FS_DEVICE_SECTSIZE:+ $MKE2FS_DEVICE_SECTSIZE}\" >> " + said);
    chmod(program.c_str(), 0755);
    for (const char *name :
         {"mkfs.ext4", "mkfs.btrfs", "mkfs.f2fs", "mkfs.xfs", "mkfs.vfat", "mkswap", "mkfs.minix"})
        scratch.link(std::string("bin/") + name, "program");
    const struct {
        const char *type, *label;
        bool with_root, discard, quiet;
        uint64_t sector_size;
        const char *command;
    } cases[] = {
        {"ext4", "fifteen bytes: \u00e9", true, true, true, 512,
         "mkfs.ext4 <-L> <fifteen bytes: > <-U> <" ID
         "> <-I> <256> <-m> <0> <-E> <discard,lazy_itable_init=1> <-b> <4096> "
         "<-T> <default> </dev/null> <-d> <ROOT> <-q> <--more> 512"},
        {"btrfs", "", true, false, true, 0,
         "mkfs.btrfs <-L> <> <-U> <" ID "> </dev/null> <--nodiscard> <-r> <ROOT> <-q> <--more>"},
        {"f2fs", "x", false, false, true, 4096,
         "mkfs.f2fs <-g> <-f> <-l> <x> <-U> <" ID "> <-t> <0> </dev/null> <-q> <-w> <4096> <--more>"},
        {"xfs", "more than twelve", false, false, true, 512,
         "mkfs.xfs <-L> <more than tw> <-m> <uuid=" ID
         "> <-m> <reflink=1> </dev/null> <-K> <-s> <size=512> <-q> <--more>"},
        {"vfat", "my disk:1 \u00fc", false, false, false, 512,
         "mkfs.vfat <-i> <a1b2c3d4> <-n> <MY DISK_1 _> <-F> <32> </dev/null> <-S> <512> <--more>"},
        {"swap", "a", false, false, false, 0, "mkswap <-L> <a> <-U> <" ID "> </dev/null> <--more>"},
        {"minix", "a", false, false, false, 0, "mkfs.minix </dev/null> <--more>"},
    };
    const char *const more[] = {"--more", nullptr};
    run_in_child([&] {
        setenv("PATH", (scratch.path("bin") + ":/usr/bin:/bin").c_str(), 1);
        for (const auto &c : cases) {
            std::string expected = c.command;
            if (const size_t at = expected.find("ROOT"); at != std::string::npos)
                expected.replace(at, 4, root);
            EXPECT_EQ(make_filesystem("/dev/null", c.type, c.label, c.with_root ? root.c_str() : nullptr, id,
                                      c.discard, c.quiet, c.sector_size, const_cast<char *const *>(more)),
                      0);
            EXPECT_EQ(text_of_file(said), expected);
        }
    });
}

TEST(FileSystemMaking, ListsFilesForXfs) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [] {
        const ScratchFolder scratch;
        const std::string list = scratch.path("list"),
                          program = scratch.file("bin/mkfs.xfs", "#!/bin/sh\necho \"${9%%=*}\" > " + list +
                                                                     "\ncat \"${9#*,}\" >> " + list + "\n");
        chmod(program.c_str(), 0755);
        scratch.file("tree/a b.txt", "text");
        scratch.file("tree/folder/file");
        scratch.link("tree/link", "folder/file");
        chmod((scratch.path("tree/folder")).c_str(), 02750);
        chmod((scratch.path("tree/a b.txt")).c_str(), 04644);
        setenv("PATH", (scratch.path("bin") + ":/usr/bin:/bin").c_str(), 1);
        setenv("TMPDIR", scratch.folder("temporary").c_str(), 1);
        const std::string root = scratch.path("tree");
        const auto make = [&] {
            return make_filesystem("/dev/null", "xfs", "", root.c_str(), id, true, true, 0, nullptr);
        };
        ASSERT_EQ(make(), 0);
        std::string text = text_of_file(list);
        const size_t link = text.find("/tmp/corvane-mkfs-");
        ASSERT_NE(link, std::string::npos) << text;
        text.replace(link, text.find('\n', link) - link, "LINK");
        EXPECT_EQ(text, "slashes_are_spaces\n/\n0 0\nd--755 0 0\na/b.txt -u-644 0 0 LINK\n"
                        "folder d-g750 0 0 \nfile ---644 0 0 " +
                            root +
                            "/folder/file\n$\n"
                            "link l--777 0 0 folder/file\n$\n");
        scratch.link("tree/wrong", "to a blank");
        EXPECT_LT(make(), 0);
        EXPECT_EQ(scratch.names("temporary"), "");
        for (const auto &left : std::filesystem::directory_iterator("/tmp"))
            EXPECT_NE(left.path().filename().string().rfind("corvane-mkfs-", 0), 0u);
    });
}

TEST(FileSystemMaking, RefusesWhatCantBe) {
    const struct {
        const char *type, *root;
        int result;
    } cases[] = {{"squashfs", nullptr, -EINVAL},
                 {"swap", "/etc", -EINVAL},
                 {"iso9660", "/etc", -EOPNOTSUPP},
                 {"minix", "/etc", -EOPNOTSUPP},
                 {"unheard-of", nullptr, -EPROTONOSUPPORT},
                 {"auto", nullptr, -EINVAL}};
    for (const auto &[type, root, result] : cases)
        EXPECT_EQ(make_filesystem("/dev/null", type, "", root, id, false, true, 0, nullptr), result) << type;
    EXPECT_EQ(mkfs_exists("unheard-of"), 0);
    EXPECT_EQ(mkfs_exists("a/b"), -EINVAL);

    OwnedStrings options;
    setenv("CORVANE_TOOL_MKFS_OPTIONS_EXT4", "-O 'a  b\\c'", 1);
    ASSERT_EQ(mkfs_options_from_env("tool", "ext4", Out(options)), 0);
    EXPECT_STREQ(strv_join(options.get(), "|").get(), "-O|'a|b\\c'");
    unsetenv("CORVANE_TOOL_MKFS_OPTIONS_EXT4");
    ASSERT_EQ(mkfs_options_from_env("tool", "ext4", Out(options)), 0);
    EXPECT_FALSE(options);
}
