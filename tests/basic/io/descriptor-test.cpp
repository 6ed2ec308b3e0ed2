/*
 * Checks how descriptors are closed, moved, flagged, opened and named. Files are told apart by
 * inode number, so a test can see which file ended up under which number. Cases that replace
 * standard descriptors or lower limits run in a child process, which leaves those of the test
 * program alone. Comparing the open descriptors before and after shows what was leaked or wrongly
 * closed.
 */
#include "basic/io/descriptor.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

ino_t file_behind(int fd) {
    struct stat status = {};
    return fstat(fd, &status) < 0 ? 0 : status.st_ino;
}

// A new file under the given number.
ino_t place_file(int number) {
    const int fd = memfd_create("placed", MFD_CLOEXEC);
    // dup3 fails when both numbers are equal, so a file that already got the wanted number stays
    // as it is. Otherwise the copy replaces whatever was open there.
    if (fd != number) {
        EXPECT_EQ(dup3(fd, number, O_CLOEXEC), number);
        close(fd);
    }
    return file_behind(number);
}

// A closed descriptor also counts as having the flag, because fcntl then returns -1, which has all
// bits set. A false result therefore proves that the descriptor is open too.
bool has_cloexec(int fd) { return fcntl(fd, F_GETFD) & FD_CLOEXEC; }

TEST(ClosingDescriptors, KeepsErrnoAndClosesOnce) {
    const auto before = open_descriptors();
    errno = ELOOP;
    EXPECT_EQ(safe_close(-1), -EBADF);
    EXPECT_EQ(safe_close(open("/dev/null", O_RDONLY)), -EBADF);
    EXPECT_EQ(errno, ELOOP);

    const int fd = open("/dev/null", O_RDONLY);
    // Both ends are the same descriptor, which must be closed just once: closing it again ends the
    // program, as the last check shows.
    int pair[2] = {fd, fd};
    safe_close_pair(pair);
    EXPECT_EQ(pair[0], -EBADF);
    EXPECT_EQ(pair[1], -EBADF);
    EXPECT_EQ(open_descriptors(), before);
    EXPECT_DEATH(safe_close(fd), "close_nointr");
}

TEST(MovingDescriptors, AboveTheStandardOnes) {
    run_in_child([] {
        for (const bool cloexec : {false, true}) {
            ASSERT_EQ(fcntl(1, F_SETFD, cloexec ? FD_CLOEXEC : 0), 0);
            const ino_t file = file_behind(1);
            const int moved = fd_move_above_stdio(1);
            EXPECT_GT(moved, 2);
            EXPECT_EQ(file_behind(moved), file);
            EXPECT_EQ(has_cloexec(moved), cloexec);
            EXPECT_EQ(fcntl(1, F_GETFD), -1);
            EXPECT_EQ(fd_move_above_stdio(moved), moved);
            // A last argument of -1 keeps the close-on-exec flag as it was, while 0 clears it,
            // even if the number stays the same. Moving back to 1 also prepares the next round.
            EXPECT_EQ(move_fd(moved, 1, -1), 1);
            EXPECT_EQ(has_cloexec(1), cloexec);
        }
        EXPECT_EQ(move_fd(1, 1, 0), 1);
        EXPECT_FALSE(has_cloexec(1));
        EXPECT_EQ(move_fd(1, -1, 0), -EBADF);
    });
}

TEST(RearrangingStdio, NothingIsLostWhenNumbersOverlap) {
    constexpr int NONE = -EBADF;
    const struct {
        int input, output, error;
    } cases[] = {{0, 1, 2},  {1, 0, 2},  {1, 2, 0},     {2, 2, 2},     {10, 11, 12},       {10, 10, 10},
                 {11, 0, 0}, {0, 10, 1}, {NONE, 0, 10}, {10, NONE, 1}, {NONE, NONE, NONE}, {2, 1, NONE}};
    for (const auto &[input, output, error] : cases)
        run_in_child([&] {
            // Negative numbers stand for the null device, so its inode is filed under NONE. It is
            // opened before the snapshot and thus appears in both lists.
            std::map<int, ino_t> files{{NONE, file_behind(open("/dev/null", O_RDONLY | O_CLOEXEC))}};
            for (const int number : {0, 1, 2, 10, 11, 12})
                files[number] = place_file(number);
            const auto before = open_descriptors();

            const int r = rearrange_stdio(input, output, error);

            // Standard error carries the failures, so they wait until it is back.
            const ino_t got[] = {file_behind(0), file_behind(1), file_behind(2)};
            const bool kept_open = !has_cloexec(0) && !has_cloexec(1) && !has_cloexec(2);
            const bool right = r == 0 && kept_open && got[0] == files[input] && got[1] == files[output] &&
                               got[2] == files[error];
            auto expected = before, after = open_descriptors();
            // Numbers above 2 that were passed in must be gone afterwards, so they are taken out
            // of the expected list only. For 11, 0, 0 this means that 11 must be closed while 10
            // and 12 stay open.
            for (const int number : {0, 1, 2, input, output, error}) {
                expected.erase(number);
                after.erase(number > 2 ? NONE : number);
            }
            if (!right || after != expected)
                _exit(1);
        });
}

TEST(RearrangingStdio, WhatTheProgramHasClosedIsNothing) {
    run_in_child([] {
        // Opened while 0 to 2 are still in use, since open takes the lowest free number and would
        // otherwise fill one of the gaps made below.
        const ino_t nothing = file_behind(open("/dev/null", O_RDONLY | O_CLOEXEC));
        close(0);
        close(2);
        if (rearrange_stdio(0, 2, 2) < 0 || file_behind(0) != nothing || file_behind(1) != nothing ||
            file_behind(2) != nothing)
            _exit(1);
    });
}

TEST(RearrangingStdio, TakesTheDescriptorsAlsoWhenItFails) {
    run_in_child([] {
        place_file(10);
        // Descriptor 10 stays open under the lower limit, but no new one can get a number above 2.
        // Swapping 0 and 1 needs such a spare number, so the call fails and must still close 10.
        const struct rlimit none_above_stdio = {3, 1024};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none_above_stdio), 0);
        EXPECT_LT(rearrange_stdio(1, 0, 10), 0);
        EXPECT_EQ(fcntl(10, F_GETFD), -1);
    });
}

TEST(DescriptorFlags, SetAndCleared) {
    OwnedFdPair ends;
    ASSERT_EQ(pipe2(ends.fds, 0), 0);
    for (const bool on : {true, true, false}) {
        EXPECT_EQ(fd_nonblock(ends[0], on), 0);
        EXPECT_EQ((fcntl(ends[0], F_GETFL) & O_NONBLOCK) != 0, on);
        EXPECT_EQ(fd_cloexec(ends[0], on), 0);
        EXPECT_EQ(has_cloexec(ends[0]), on);
    }
    // Negative entries are skipped, and 0 means that none was left to handle. A result of 1
    // doesn't mean that a flag changed, as both ends had it cleared already. A bad number gives an
    // error, but the entries after it are still handled.
    const int none[] = {-1, -EBADF}, one_closed[] = {-1, 9999, ends[1]};
    EXPECT_EQ(fd_cloexec_many(none, 2, true), 0);
    EXPECT_EQ(fd_cloexec_many(ends.fds, 2, false), 1);
    EXPECT_EQ(fd_cloexec_many(one_closed, 3, true), -EBADF);
    EXPECT_TRUE(has_cloexec(ends[1]));
    EXPECT_EQ(fd_is_opath(ends[0]), 0);
    EXPECT_EQ(fd_is_opath(OwnedFd(open("/", O_PATH | O_CLOEXEC)).get()), 1);
    EXPECT_EQ(fd_is_opath(9999), -EBADF);
}

TEST(OpeningFiles, SaysWhetherTheFileIsNew) {
    const ScratchFolder folder;
    const std::string path = folder.path("file");
    const auto opened = [&](int flags, int wanted_error, bool wanted_new) {
        // Starts as the opposite of what is wanted, so a call that succeeds without setting it is
        // noticed.
        bool is_new = !wanted_new;
        const OwnedFd fd(
            openat_report_new(AT_FDCWD, path.c_str(), O_RDWR | O_CLOEXEC | flags, 0600, &is_new));
        // On failure the owner holds the negative errno itself, which get returns.
        EXPECT_EQ(fd ? 0 : fd.get(), wanted_error);
        if (fd) {
            EXPECT_EQ(is_new, wanted_new);
        }
    };
    opened(0, -ENOENT, false);
    opened(O_CREAT, 0, true);
    opened(O_CREAT, 0, false);
    opened(O_CREAT | O_EXCL, -EEXIST, false);
    opened(0, 0, false);
    // A link to nowhere is neither there nor can it be made exclusively.
    ASSERT_EQ(symlink("nowhere", folder.path("link").c_str()), 0);
    bool is_new;
    EXPECT_EQ(openat_report_new(AT_FDCWD, folder.path("link").c_str(), O_RDWR | O_CREAT, 0600, &is_new),
              -EEXIST);
}

TEST(DescriptorNames, ForPassingOn) {
    // An empty name is valid but a null one is not. The longest has 255 characters, and colons,
    // control characters and anything beyond ASCII are refused.
    EXPECT_TRUE(fdname_is_valid(""));
    EXPECT_TRUE(fdname_is_valid(std::string(255, 'a').c_str()));
    for (const std::string &name :
         {std::string(256, 'a'), std::string("a:b"), std::string("\t"), std::string("ä")})
        EXPECT_FALSE(fdname_is_valid(name.c_str())) << name;
    EXPECT_FALSE(fdname_is_valid(nullptr));
}

} // namespace
