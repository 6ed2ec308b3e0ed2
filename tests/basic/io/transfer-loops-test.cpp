/*
 * Checks the loops that read or write a whole buffer, the writing of files with holes, and the
 * waiting for and flushing of descriptors. The tests work on real pipes, sockets and files. Pipe
 * supplies a fresh pair, with end 0 for reading and end 1 for writing. The loop tests make it
 * non-blocking, so that an empty or full pipe gives EAGAIN instead of stopping the test. Where a
 * second thread plays the slow partner, it is joined before the pipe is closed.
 */
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/time/time-values.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

struct Pipe : OwnedFdPair {
    explicit Pipe(int flags = 0) { EXPECT_EQ(pipe2(fds, O_CLOEXEC | flags), 0); }
    // Works only on a non-blocking pipe, because on a blocking one the last write would wait for a
    // reader that doesn't come. On Linux a block of 4096 bytes goes into a pipe whole or not at
    // all.
    void fill() const {
        const std::string block(4096, 'x');
        while (write(fds[1], block.data(), block.size()) > 0)
            ;
        EXPECT_EQ(errno, EAGAIN);
    }
};

TEST(LoopRead, EndsWithTheFileOrTheFirstErrorWithoutData) {
    char buffer[10];
    Pipe ends(O_NONBLOCK);
    EXPECT_EQ(loop_read(ends[0], buffer, sizeof(buffer), false), -EAGAIN);
    ASSERT_EQ(write(ends[1], "abc", 3), 3);
    // The second read inside the loop finds nothing, but as 3 bytes are there already, their count
    // is returned and not -EAGAIN.
    EXPECT_EQ(loop_read(ends[0], buffer, sizeof(buffer), false), 3);
    ASSERT_EQ(write(ends[1], "abc", 3), 3);
    ends.close(1);
    // The pipe ends after 3 of the 10 bytes, which is an error when the exact number is asked for.
    EXPECT_EQ(loop_read_exact(ends[0], buffer, sizeof(buffer), true), -EIO);
    // Such a length wouldn't fit into the signed result. It has to be refused before anything is
    // read, since the buffer has only 10 bytes.
    EXPECT_EQ(loop_read(ends[0], buffer, size_t{SSIZE_MAX} + 1, false), -EINVAL);
}

TEST(LoopRead, WaitsForMore) {
    Pipe ends(O_NONBLOCK);
    std::thread writer([&] {
        for (int i = 0; i < 5; i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            EXPECT_EQ(write(ends[1], "ab", 2), 2);
        }
    });
    char buffer[10];
    EXPECT_EQ(loop_read_exact(ends[0], buffer, sizeof(buffer), true), 0);
    EXPECT_EQ(std::string(buffer, 10), "ababababab");
    writer.join();
}

TEST(LoopWrite, AFullPipeEndsItAfterTheTimeOut) {
    Pipe ends(O_NONBLOCK);
    // SIZE_MAX stands for the length of the string: 3 bytes arrive, without the terminator.
    EXPECT_EQ(loop_write(ends[1], "abc", SIZE_MAX), 0);
    char buffer[10];
    EXPECT_EQ(read(ends[0], buffer, sizeof(buffer)), 3);
    ends.fill();
    EXPECT_EQ(loop_write(ends[1], "abc", 3), -EAGAIN);
    EXPECT_EQ(loop_write_full(ends[1], "abc", 3, 10 * USEC_PER_MSEC), -ETIME);
}

TEST(LoopWrite, OneDeadlineCountsForAllShortWrites) {
    Pipe ends(O_NONBLOCK);
    ends.fill();
    bool stop = false;
    std::thread slow_reader([&] {
        char buffer[4096];
        while (!__atomic_load_n(&stop, __ATOMIC_SEQ_CST)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            (void) !read(ends[0], buffer, sizeof(buffer));
        }
    });
    // The reader frees at most 4096 bytes every 20 ms, so this 1 MiB needs 256 rounds or about 5
    // seconds. There is room again long before 100 ms are over, so a deadline that began anew with
    // each write would not end the call.
    const std::string much(1 << 20, 'y');
    const usec_t start = now(CLOCK_MONOTONIC);
    EXPECT_EQ(loop_write_full(ends[1], much.data(), much.size(), 100 * USEC_PER_MSEC), -ETIME);
    const usec_t taken = now(CLOCK_MONOTONIC) - start;
    EXPECT_GE(taken, 100 * USEC_PER_MSEC);
    EXPECT_LT(taken, 2 * USEC_PER_SEC); // with a deadline for each write it takes five seconds
    __atomic_store_n(&stop, true, __ATOMIC_SEQ_CST);
    slow_reader.join();
}

TEST(LoopWrite, NothingIsWrittenOnce) {
    OwnedFdPair ends;
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, ends.fds), 0);
    EXPECT_EQ(loop_write(ends[0], nullptr, 0), 0);
    char c;
    // On a datagram socket an empty write is a message of its own. The first call receives it with
    // length 0, and the second finds nothing more, so it was written exactly once.
    EXPECT_EQ(recv(ends[1], &c, 1, 0), 0);
    EXPECT_EQ(recv(ends[1], &c, 1, 0), -1);
    // The kernel is asked even when there is nothing to write, so a descriptor that can't be
    // written is still noticed.
    EXPECT_EQ(loop_write(OwnedFd(open("/dev/null", O_RDONLY)).get(), "", 0), -EBADF);
}

// The numbers are lengths of data and of zeros, in turns.
std::string pattern(std::initializer_list<size_t> lengths) {
    std::string bytes;
    bool data = true;
    for (const size_t length : lengths) {
        bytes.append(length, data ? 'x' : '\0');
        data = !data;
    }
    return bytes;
}

TEST(SparseWrite, LongZerosBecomeHoles) {
    constexpr size_t block = 4096;
    // Zeros at the beginning and the end become holes whatever the run length, as the case with
    // SIZE_MAX shows. In the middle a run must be longer than run_length: four blocks of zeros
    // with a limit of four blocks are written out, which makes 6 blocks of data.
    const struct {
        std::string bytes;
        size_t run_length;
        blkcnt_t blocks; // that hold data
    } cases[] = {
        {pattern({1, 2, 1}), 4, 1},
        {pattern({0, 1, 1}), 4, 1},
        {pattern({0, block}), 4, 0},
        {pattern({block, 4 * block, block}), 64, 2},
        {pattern({block, 4 * block, block}), 4 * block, 6},
        {pattern({0, block, block, block}), SIZE_MAX, 1},
        {pattern({block, 8, block, 9 * block, 1}), 8, 4},
        {"", 0, 0},
    };
    const ScratchFolder folder;
    for (const auto &[bytes, run_length, blocks] : cases) {
        const OwnedFd fd(open(folder.path("file").c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        EXPECT_EQ(sparse_write(fd.get(), bytes.data(), bytes.size(), run_length),
                  static_cast<ssize_t>(bytes.size()));
        EXPECT_EQ(lseek(fd.get(), 0, SEEK_CUR), static_cast<off_t>(bytes.size()));
        // Seeking past the end doesn't lengthen a file, so when the bytes end in a hole the length
        // has to be set here.
        ASSERT_EQ(ftruncate(fd.get(), static_cast<off_t>(bytes.size())), 0);
        EXPECT_EQ(text_of_file(folder.path("file")), bytes);

        blkcnt_t found = 0;
        // Goes from one stretch of data to the next. After the last one lseek() fails with -1,
        // which ends the loop.
        for (off_t at = lseek(fd.get(), 0, SEEK_DATA); at >= 0; at = lseek(fd.get(), at, SEEK_DATA)) {
            const off_t hole = lseek(fd.get(), at, SEEK_HOLE);
            // Rounds up to whole blocks, so a last stretch of a single byte counts as one.
            found += (hole - at + static_cast<off_t>(block) - 1) / static_cast<off_t>(block);
            at = hole;
        }
        EXPECT_EQ(found, blocks) << bytes.size() << " bytes, runs of " << run_length;
    }
    EXPECT_EQ(sparse_write(OwnedFd(open("/dev/full", O_WRONLY)).get(), "x", 1, 1), -ENOSPC);
}

TEST(Waiting, ForOneDescriptorOrSeveral) {
    Pipe ends;
    EXPECT_EQ(fd_wait_for_event(ends[0], POLLIN, 0), 0);
    EXPECT_EQ(fd_wait_for_event(ends[1], POLLOUT, USEC_INFINITY), POLLOUT);
    EXPECT_EQ(pipe_eof(ends[0]), 0);
    struct pollfd entries[] = {{ends[0], POLLIN, 0}, {ends[1], POLLOUT, 0}, {9999, POLLIN, 0}};
    EXPECT_EQ(ppoll_usec(entries, 2, 0), 1);
    // Number 9999 isn't open. The poll itself would succeed and mark the entry, but the wrapper
    // turns that into an error.
    EXPECT_EQ(ppoll_usec(entries, 3, 0), -EBADF);
    // With nothing to wait for it returns at once, even with an infinite time-out.
    EXPECT_EQ(ppoll_usec(nullptr, 0, USEC_INFINITY), 0);
    ends.close(1);
    EXPECT_EQ(pipe_eof(ends[0]), 1);
}

TEST(Flushing, EverythingThatIsThereNow) {
    Pipe ends;
    const std::string text(5000, 'x');
    ASSERT_EQ(write(ends[1], text.data(), text.size()), 5000);
    EXPECT_EQ(flush_fd(ends[0]), 5000);
    // This pipe is blocking, so a flush that read without first asking whether data is there would
    // hang here.
    EXPECT_EQ(flush_fd(ends[0]), 0);
    ends.close(1);
    EXPECT_EQ(flush_fd(ends[0]), 0);
}

} // namespace
