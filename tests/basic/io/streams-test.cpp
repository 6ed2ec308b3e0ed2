/*
 * Checks how streams are opened from a path, a descriptor or a listening socket, and how writing
 * reports errors and places separators. The opened objects sit in owning wrappers, and one test
 * compares the open descriptors before and after to find leaks. The socket test runs its server in
 * a second thread, because connecting, writing and reading have to go on side by side.
 */
#include "basic/io/streams.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace {

TEST(StreamModes, BecomeOpenFlags) {
    // The first letter chooses the access, and a "+" counts only directly after it: "r+me" is read
    // and write, but "re+" is refused. "m" is accepted and adds no flag.
    const struct {
        const char *mode;
        int flags;
    } cases[] = {
        {"r", O_RDONLY},
        {"re", O_RDONLY | O_CLOEXEC},
        {"rxe", O_RDONLY | O_EXCL | O_CLOEXEC},
        {"r+me", O_RDWR | O_CLOEXEC},
        {"w", O_WRONLY | O_CREAT | O_TRUNC},
        {"w+", O_RDWR | O_CREAT | O_TRUNC},
        {"a", O_WRONLY | O_CREAT | O_APPEND},
        {"a+", O_RDWR | O_CREAT | O_APPEND},
        {"rb", -EINVAL},
        {"re+", -EINVAL},
        {"e", -EINVAL},
        {"", -EINVAL},
    };
    for (const auto &[mode, flags] : cases)
        EXPECT_EQ(fopen_mode_to_flags(mode), flags) << mode;
}

std::string all_of(FILE *f) {
    char text[100];
    return std::string(text, fread(text, 1, sizeof(text), f));
}

TEST(OpeningStreams, ByPathBelowAFolderAndAnew) {
    const ScratchFolder folder;
    folder.file("file", "text");
    const auto before = open_descriptors();
    {
        const OwnedFd dir(open(folder.path().c_str(), O_PATH | O_CLOEXEC));
        OwnedStream f, other;
        ASSERT_EQ(xfopenat_full(dir.get(), "file", "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(f)), 0);
        EXPECT_EQ(all_of(f.get()), "text");
        // The second stream reads "text" from the start although the first one is at the end, so
        // the two don't share a file position.
        ASSERT_EQ(fdopen_independent(fileno(f.get()), "re", Out(other)), 0);
        EXPECT_EQ(all_of(other.get()), "text");
        EXPECT_EQ(xfopenat_full(dir.get(), "none", "re", 0, StreamOpenFlags{}, nullptr, Out(f)), -ENOENT);
        EXPECT_EQ(xfopenat_full(dir.get(), "file", "r?", 0, StreamOpenFlags{}, nullptr, Out(f)), -EINVAL);

        int fd = open("/dev/null", O_RDONLY);
        EXPECT_EQ(take_fdopen_unlocked(&fd, "w", Out(f)), -EINVAL); // a read-only descriptor can't be written
        // After a failure the descriptor still belongs to the caller. After success the stream
        // owns it, and the variable becomes -EBADF so that it isn't closed twice.
        EXPECT_GE(fd, 0);
        EXPECT_EQ(take_fdopen_unlocked(&fd, "r", Out(f)), 0);
        EXPECT_EQ(fd, -EBADF);

        OwnedDirectory entries(xopendirat(dir.get(), ".", 0));
        EXPECT_TRUE(entries);
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(OpeningStreams, AListeningSocketGivesWhatItsServerWrites) {
    const ScratchFolder folder;
    const std::string path = folder.path("socket");
    struct sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    strcpy(address.sun_path, path.c_str());
    const OwnedFd listening(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(bind(listening.get(), reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);

    OwnedStream f;
    // A socket can't be opened like a file, which gives -ENXIO. With the flag a connection is
    // tried, and it is refused until listen() is called.
    EXPECT_EQ(xfopenat_full(AT_FDCWD, path.c_str(), "re", 0, StreamOpenFlags{}, nullptr, Out(f)), -ENXIO);
    EXPECT_EQ(xfopenat_full(AT_FDCWD, path.c_str(), "re", 0, XFOPEN_CONNECT_UNIX, nullptr, Out(f)),
              -ECONNREFUSED);
    ASSERT_EQ(listen(listening.get(), 1), 0);
    std::thread server([&] {
        const OwnedFd connection(accept(listening.get(), nullptr, nullptr));
        char c;
        EXPECT_EQ(read(connection.get(), &c, 1), 0); // the client has nothing to say
        EXPECT_EQ(write(connection.get(), "secret", 6), 6);
    });
    ASSERT_EQ(xfopenat_full(AT_FDCWD, path.c_str(), "re", 0, XFOPEN_CONNECT_UNIX, nullptr, Out(f)), 0);
    EXPECT_EQ(all_of(f.get()), "secret");
    server.join();
}

TEST(WritingStreams, ErrorsShowInTheFlush) {
    OwnedStream f(fopen("/dev/full", "we"));
    EXPECT_EQ(fflush_and_check(f.get()), 0);
    // The text stays in the stream's buffer, so the full device is noticed only when the flush
    // writes it.
    fputs("text", f.get());
    EXPECT_EQ(fflush_and_check(f.get()), -ENOSPC);
}

TEST(WritingStreams, SeparatorsStandBetween) {
    OwnedString text;
    size_t size;
    {
        const OwnedStream f(open_memstream_unlocked(Out(text), &size));
        // No separator comes before "a", because the flag is still false; the call then sets it.
        // Without a flag, as for "e", none is written at all.
        bool space = false;
        for (const char *word : {"a", "b", "c"})
            EXPECT_GE(fputs_with_space(f.get(), word, nullptr, &space), 0);
        fputs_with_space(f.get(), "d", ", ", &space);
        fputs_with_space(f.get(), "e", nullptr, nullptr);
    }
    EXPECT_STREQ(text.get(), "a b c, de");
}

} // namespace
