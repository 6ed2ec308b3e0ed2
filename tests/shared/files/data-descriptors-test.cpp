/*
 * Checks functions that put data behind a readable descriptor: from a buffer, from another
 * descriptor, or as a file in memory. The carrier may be a null device, a memory file, a pipe or a
 * file without a name, so the cases refuse one kind after the other and look at what comes
 * instead. Whatever it is, reading must give exactly the data.
 */
#include "shared/files/data-descriptors.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

TEST(DataDescriptors, AreCarriedByWhatIsAllowed) {
    // Each constant refuses one carrier more than the one before, which forces the choice down to
    // the next kind.
    constexpr auto no_memory = ACQUIRE_NO_MEMFD, no_pipe = no_memory | ACQUIRE_NO_PIPE,
                   no_unnamed = no_pipe | ACQUIRE_NO_TMPFILE;
    // Empty data needs only the null device, unless that is refused. 100'000 bytes exceed the
    // 65536 that a pipe holds by default, and still have to fit, as nobody reads before the call
    // returns.
    const struct {
        AcquireDataFdFlags flags;
        size_t size;
        mode_t kind;
    } cases[] = {{{}, 0, S_IFCHR},          {ACQUIRE_NO_DEV_NULL, 0, S_IFREG}, {{}, 100, S_IFREG},
                 {no_memory, 100, S_IFIFO}, {no_memory, 100'000, S_IFIFO},     {no_pipe, 100, S_IFREG},
                 {no_unnamed, 100, S_IFREG}};
    for (const auto &[flags, size, kind] : cases) {
        const std::string data(size, 'x');
        const OwnedFd fd(acquire_data_fd(data.data(), size, flags));
        struct stat status;
        ASSERT_EQ(fstat(fd.get(), &status), 0) << flags;
        EXPECT_EQ(status.st_mode & S_IFMT, kind) << flags << " " << size;
        // The spare byte lets a carrier that gives more than it was fed show up as a difference.
        std::string content(size + 1, 0);
        size_t n = 0;
        for (ssize_t r; (r = read(fd.get(), &content[n], content.size() - n)) > 0;)
            n += static_cast<size_t>(r);
        EXPECT_TRUE(content.substr(0, n) == data) << flags << " " << size;
        EXPECT_LT(write(fd.get(), "y", 1), kind == S_IFCHR ? 0 : 1);
        if (kind == S_IFREG) {
            // No name leads to the file, so it vanishes with its last descriptor.
            EXPECT_EQ(status.st_nlink, 0u);
        }
    }
    EXPECT_EQ(acquire_data_fd("x", 1, no_unnamed | ACQUIRE_NO_REGULAR), -EOPNOTSUPP);

    // They all stay open so that the numbers climb. Descriptor 11, for example, mustn't be taken
    // for EAGAIN.
    OwnedFd many[100]; // whatever number it gets, though some are those of errors
    for (OwnedFd &fd : many) {
        fd.reset(acquire_data_fd("x", 1, {}));
        EXPECT_EQ(lseek(fd.get(), 0, SEEK_END), 1) << fd.get();
    }
}

namespace {

std::string rest_of(int fd) {
    std::string text;
    char piece[4096];
    for (ssize_t n; (n = read(fd, piece, sizeof piece)) > 0;)
        text.append(piece, static_cast<size_t>(n));
    return text;
}

} // namespace

TEST(DataDescriptors, HoldAllThatAnotherGives) {
    // The values rise by one about every eight bytes, so pieces that are shifted or swapped are
    // likely to show, which equal bytes would hide.
    std::string data(2 << 20, 0);
    for (size_t i = 0; i < data.size(); i++)
        data[i] = static_cast<char>(i * 31 >> 8);
    for (const bool memory_files : {true, false})
        for (const size_t size : {size_t{0}, size_t{10}, size_t{70'000}, data.size()}) {
            run_in_child([&] {
                if (!memory_files)
                    refuse_calls({{SYS_memfd_create, ENOSYS}});
                const std::string expected = data.substr(0, size);
                FILE *file = tmpfile();
                fwrite(expected.data(), 1, size, file);
                // This also writes out what stdio still buffers. Without it the descriptor would
                // give too little, and from the wrong position.
                rewind(file);
                const OwnedFd copy(copy_data_fd(fileno(file)));
                EXPECT_TRUE(copy) << copy.get();
                EXPECT_TRUE(rest_of(copy.get()) == expected) << size;
                EXPECT_EQ(write(copy.get(), "x", 1), -1);

                OwnedFdPair ends;
                ASSERT_EQ(pipe(ends.fds), 0);
                // The larger sizes don't fit into the pipe, so somebody has to write while the
                // copy reads. Closing the end afterwards is what tells the reader that the data is
                // complete.
                std::thread writer([&] {
                    EXPECT_EQ(loop_write(ends[1], expected.data(), size), 0);
                    ends.close(1);
                });
                const OwnedFd streamed(copy_data_fd(ends[0]));
                writer.join();
                EXPECT_TRUE(rest_of(streamed.get()) == expected) << size;
                fclose(file);
            });
        }
    const OwnedFd folder(open("/", O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(copy_data_fd(folder.get()), -EISDIR);
}

TEST(DataDescriptors, CloneFilesIntoMemory) {
    FILE *file = tmpfile();
    fputs("text", file);
    rewind(file);
    const OwnedFd sealed(memfd_clone_fd(fileno(file), "copy", O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(rest_of(sealed.get()), "text");
    rewind(file);
    const OwnedFd changeable(memfd_clone_fd(fileno(file), "copy", O_RDWR));
    // pwrite() doesn't move the position, so the whole word is read afterwards, with "text" turned
    // into "next".
    EXPECT_EQ(pwrite(changeable.get(), "n", 1, 0), 1);
    EXPECT_EQ(rest_of(changeable.get()), "next");
    fclose(file);
}
