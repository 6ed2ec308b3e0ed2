/*
 * Checks the SIGBUS handling that lets a program go on reading a mapped file after the file was
 * cut short. ShrunkFile provides such a mapping, each first read of a page causes one fault, and
 * sigbus_pop() then gives out the addresses. Installing and resetting are counted, and the handler
 * belongs to the whole process, so the tests run in children.
 */
#include "basic/process/mapped-faults.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

// A mapped file that has lost all of its pages.
struct ShrunkFile {
    static constexpr size_t page = 4096;
    // Volatile, because the faults are the point: the compiler may not drop, merge or reorder
    // these reads.
    volatile char *data;
    size_t pages;

    explicit ShrunkFile(size_t pages_) : pages(pages_) {
        const int fd = memfd_create("shrunk", MFD_CLOEXEC);
        EXPECT_EQ(ftruncate(fd, static_cast<off_t>(pages * page)), 0);
        data = static_cast<char *>(mmap(nullptr, pages * page, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
        // Thanks to this byte, a 0 read later shows that the page was replaced and its old content
        // is gone.
        data[0] = 'x';
        EXPECT_EQ(ftruncate(fd, 0), 0);
        close(fd);
    }
    ~ShrunkFile() { munmap(const_cast<char *>(data), pages * page); }
};

TEST(MappedFaults, MissingPagesReadAsZerosAndAreReported) {
    run_in_child([] {
        ShrunkFile file(3);
        void *address = nullptr;
        struct sigaction before, after;
        sigaction(SIGBUS, nullptr, &before);
        sigbus_install();
        sigbus_install();
        sigbus_reset(); // one user is left
        EXPECT_EQ(sigbus_pop(&address), 0);
        // The address is reported rounded down to its page: the fault at 4096 + 17 = 4113 comes
        // out as 4096. The two faults come out in the order in which they happened.
        EXPECT_EQ(file.data[ShrunkFile::page + 17], 0);
        EXPECT_EQ(file.data[0], 0);
        EXPECT_EQ(sigbus_pop(&address), 1);
        EXPECT_EQ(address, file.data + ShrunkFile::page);
        EXPECT_EQ(sigbus_pop(&address), 1);
        EXPECT_EQ(address, file.data);
        EXPECT_EQ(sigbus_pop(&address), 0);
        sigbus_reset();
        sigbus_reset(); // nobody is left: does nothing
        sigaction(SIGBUS, nullptr, &after);
        EXPECT_EQ(after.sa_sigaction, before.sa_sigaction);
    });
}

TEST(MappedFaults, LostAddressesAreReported) {
    run_in_child([] {
        ShrunkFile file(66);
        void *address = nullptr;
        sigbus_install();
        // There is room for 64 addresses. The fault at i = 63 takes the last place, and from then
        // on sigbus_pop() reports an overflow and takes nothing out, so 64 of the 66 are still
        // there for sigbus_pop_rest().
        for (size_t i = 0; i < 66; i++) {
            EXPECT_EQ(file.data[i * ShrunkFile::page], 0);
            if (i >= 63) {
                EXPECT_EQ(sigbus_pop(&address), -EOVERFLOW) << i;
            }
        }
        for (size_t i = 0; i < 64; i++)
            EXPECT_TRUE(sigbus_pop_rest(&address)) << i;
        EXPECT_FALSE(sigbus_pop_rest(&address));
        EXPECT_EQ(sigbus_pop(&address), 0);
    });
}

TEST(MappedFaults, OtherBusErrorsStayFatal) {
    // A raised signal has no missing page behind it, so the handler must not swallow it. The
    // default action is set first, so that no earlier handler can take the signal instead.
    EXPECT_EXIT(
        {
            signal(SIGBUS, SIG_DFL);
            sigbus_install();
            raise(SIGBUS);
        },
        testing::KilledBySignal(SIGBUS), "");
}

} // namespace
