/*
 * Reads host name, machine identifier and release data from a small system, once as a plain tree
 * and once packed into a disk image, and expects the same from both. put_system writes the tree,
 * image_at wraps a path in an Image, and expect_system checks what image_read_metadata stored
 * there. The tests run with /run and /tmp of their own. Further cases cover reading again after a
 * change, extensions, and files that would block a reader.
 */
#include "shared/images/image-metadata.h"

#include "basic/text/string-vector.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/disks/file-system-making.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

OwnedImage image_at(const std::string &path) {
    OwnedImage image;
    EXPECT_EQ(image_from_path(path.c_str(), Out(image)), 0);
    return image;
}

// Names and values alternate in the list, so "ID=small" and "VERSION_ID=7" become "ID small
// VERSION_ID 7". The joined string lives until the return value has been built from it.
std::string text_of(char **pairs) { return pairs ? strv_join(pairs, " ").get() : ""; }

void put_system(const ScratchFolder &scratch) {
    scratch.file("system/etc/hostname", "# a comment\nbox\n");
    scratch.file("system/etc/machine-id", "0123456789abcdef0123456789abcdef"); // no end of the line
    scratch.file("system/etc/machine-info", "PRETTY_HOSTNAME=\"The Box\"\n");
    scratch.file("system/usr/lib/os-release", "ID=small\nVERSION_ID=7\n");
    scratch.link("system/etc/os-release", "/usr/lib/os-release"); // below the image, not on the host
    for (const char *folder : {"sbin", "proc", "sys", "dev", "run", "tmp"})
        scratch.folder(std::string("system/") + folder);
}

// The comment line in the hostname file and the quotes around the pretty name have to be gone.
void expect_system(const Image *image) {
    EXPECT_TRUE(image->metadata_valid);
    EXPECT_STREQ(image->hostname, "box");
    EXPECT_STREQ(id128_text(image->machine_id).text, "0123456789abcdef0123456789abcdef");
    EXPECT_EQ(text_of(image->machine_info), "PRETTY_HOSTNAME The Box");
    EXPECT_EQ(text_of(image->os_release), "ID small VERSION_ID 7");
}

} // namespace

TEST(ImageMetadata, ComesFromTheFilesOfATree) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        put_system(scratch);
        const OwnedImage image = image_at(scratch.path("system"));
        ASSERT_EQ(image_read_metadata(image.get(), nullptr), 0);
        expect_system(image.get());

        // Reading again has to replace what was known: a file that has vanished leaves null, not
        // the old name.
        unlink(scratch.path("system/etc/hostname").c_str());
        ASSERT_EQ(image_read_metadata(image.get(), nullptr), 0);
        EXPECT_EQ(image->hostname, nullptr);

        image->image_class = IMAGE_SYSEXT; // which must not bring another system
        EXPECT_EQ(image_read_metadata(image.get(), nullptr), -ENOMEDIUM);
        // The failed reading left the earlier metadata as it was.
        EXPECT_STREQ(id128_text(image->machine_id).text, "0123456789abcdef0123456789abcdef");
        // The file's suffix is the name of the image, "more", which comes from the folder.
        scratch.file("more/usr/lib/extension-release.d/extension-release.more", "ID=small\n");
        const OwnedImage extension = image_at(scratch.path("more"));
        ASSERT_EQ(image_read_metadata(extension.get(), nullptr), 0);
        EXPECT_EQ(text_of(extension->sysext_release), "ID small");
    });
}

TEST(ImageMetadata, ComesFromDiskImages) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        put_system(scratch);
        const std::string path = scratch.file("disk.raw");
        // The file needs its size before a file system can be made in it. It is sparse and takes
        // up little space.
        ASSERT_EQ(truncate(path.c_str(), 16 << 20), 0);
        if (make_filesystem(path.c_str(), "ext4", "", scratch.path("system").c_str(), {}, false, true, 0,
                            nullptr) < 0)
            GTEST_SKIP() << "mkfs.ext4 is missing";
        const OwnedImage image = image_at(path);
        ASSERT_EQ(image_read_metadata(image.get(), nullptr), 0);
        expect_system(image.get());
    });
}

// Whoever made the image could hold the reader for ever.
TEST(ImageMetadata, DoesntWaitForFifos) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        put_system(scratch);
        for (const char *name : {"hostname", "machine-id", "machine-info", "os-release"}) {
            const std::string path = scratch.path(std::string("system/etc/") + name);
            // os-release is a link here. Unlinking removes just the link, and the file in /usr/lib
            // stays.
            unlink(path.c_str());
            // Opening a FIFO for reading normally waits until somebody writes, and nobody does
            // here.
            ASSERT_EQ(mkfifo(path.c_str(), 0644), 0);
        }
        const std::string disk = scratch.file("disk.raw");
        ASSERT_EQ(truncate(disk.c_str(), 16 << 20), 0);
        if (make_filesystem(disk.c_str(), "ext4", "", scratch.path("system").c_str(), {}, false, true, 0,
                            nullptr) < 0)
            GTEST_SKIP() << "mkfs.ext4 is missing";
        // The disk was made after the FIFOs, so both forms contain them. Reading has to succeed
        // without the values: a FIFO counts as a file that says nothing, not as an error.
        for (const std::string &path : {scratch.path("system"), disk}) {
            const OwnedImage image = image_at(path);
            ASSERT_EQ(image_read_metadata(image.get(), nullptr), 0) << path;
            EXPECT_FALSE(image->hostname || image->machine_info) << path;
        }
    });
}
