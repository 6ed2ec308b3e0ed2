/*
 * Checks that regular files can be read while everything else is refused at once, without waiting.
 * Paths are tried below a root and on the host, because one link can lead to different objects
 * there. The same refusal is then checked one level up, for release files in an image.
 */
#include "basic/files/regular-files.h"

#include "basic/files/release-files.h"
#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

namespace {

// None of these may wait; a FIFO without a writer and a file under lease would for ever, or nearly so.
TEST(RegularFiles, RefusesWhatWouldWait) {
    const ScratchFolder folder;
    folder.file("r/plain", "text");
    folder.folder("r/folder");
    folder.link("r/link", "/plain");
    folder.link("r/device", "/dev/null");
    ASSERT_EQ(mkfifo(folder.path("r/fifo").c_str(), 0600), 0);
    // Compared again further down, so a refused object whose descriptor stays open fails the test.
    const auto descriptors = open_descriptors();
    // Below the root "/link" means r/plain. "/device" would mean r/dev/null, which doesn't exist,
    // so it gives -ENOENT; on the host the same link reaches the device and gives -EBADFD.
    for (const auto &[path, result] : std::initializer_list<std::pair<const char *, int>>{
             {"/plain", 0}, {"/link", 0}, {"/fifo", -EBADFD}, {"/folder", -EISDIR}, {"/device", -ENOENT}}) {
        OwnedString text;
        EXPECT_EQ(read_regular(path, folder.path("r").c_str(), CHASE_PREFIX_ROOT, 4, Out(text), nullptr),
                  result)
            << path;
        EXPECT_STREQ(text.get(), result == 0 ? "text" : nullptr) << path;
    }
    EXPECT_EQ(open_regular(folder.path("r/device").c_str(), nullptr, {}, nullptr), -EBADFD);

    OwnedString text;
    EXPECT_EQ(read_regular(folder.path("r/plain").c_str(), nullptr, {}, 3, Out(text), nullptr), -E2BIG);
    EXPECT_EQ(open_descriptors(), descriptors);

    signal(SIGIO, SIG_IGN); // tells the holder that somebody wants the file
    // A write lease is granted only while nobody else has the file open, so the earlier reads must
    // have closed it.
    const OwnedFd leased(open(folder.path("r/plain").c_str(), O_WRONLY | O_CLOEXEC));
    if (fcntl(leased.get(), F_SETLEASE, F_WRLCK) < 0)
        GTEST_SKIP() << "this file system has no leases";
    EXPECT_EQ(open_regular(folder.path("r/plain").c_str(), nullptr, {}, nullptr), -EAGAIN);
}

// An image may hold anything.
TEST(ReleaseFiles, AreRegularFiles) {
    const ScratchFolder image;
    image.folder("etc");
    ASSERT_EQ(mkfifo(image.path("etc/os-release").c_str(), 0600), 0);
    OwnedString id;
    EXPECT_EQ(parse_os_release(image.path().c_str(), "ID", InOut(id)), -EBADFD);
    OwnedStrings pairs;
    EXPECT_EQ(load_os_release_pairs_with_prefix(image.path().c_str(), "", Out(pairs)), -EBADFD);
}

} // namespace
