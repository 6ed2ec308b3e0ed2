/*
 * Checks the mmap cache against real files in a scratch folder. MappedFile creates a file,
 * registers its descriptor with a cache and asks for ranges; since each MiB begins with its own
 * number, reading through the returned pointer shows whether the right part was mapped. The tests
 * cover range limits, windows that must outlive others, files truncated while mapped, and forks
 * from a process with busy threads. A cache is declared before its MappedFile, so that the file is
 * released first.
 */
#include "libcorvane/cv-journal/mapped-files.h"

#include "basic/io/descriptor.h"
#include "basic/process/mapped-faults.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr uint64_t MIB = 1 << 20, LARGE = 5000; // in MiB: not mapped as a whole

// A large file in which each MiB begins with its number.
class MappedFile {
public:
    MappedFile(MMapCache *cache, const std::string &path, uint64_t size)
        : fd(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
        EXPECT_EQ(ftruncate(fd.get(), static_cast<off_t>(size)), 0);
        // Only eight bytes per MiB are written and the rest stays a hole, so even the LARGE file
        // takes little disk space.
        for (uint64_t i = 0; i < size / MIB; i++)
            EXPECT_EQ(pwrite(fd.get(), &i, sizeof i, static_cast<off_t>(i * MIB)), ssize_t{sizeof i});
        // Taken once: after a test truncates the file, get() still passes the old size.
        EXPECT_EQ(fstat(fd.get(), &status), 0);
        EXPECT_EQ(mmap_cache_add_fd(cache, fd.get(), PROT_READ, &mapped), 1);
    }
    // Runs before fd closes, as members are destroyed after this body.
    ~MappedFile() { mmap_cache_fd_free(mapped); }

    int get(uint64_t offset, size_t size, int category = 0, bool keep = false) {
        void *p;
        const int r = mmap_cache_fd_get(mapped, static_cast<MMapCacheCategory>(category), keep, offset, size,
                                        &status, &p);
        // A failed get() leaves null here, not the pointer of an earlier call.
        found = r < 0 ? nullptr : static_cast<uint64_t *>(p);
        return r;
    }

    OwnedFd fd;
    struct stat status;
    MMapFileDescriptor *mapped = nullptr;
    uint64_t *found = nullptr;
};

} // namespace

TEST(MappedFiles, GivesWhatLiesInTheFile) {
    const ScratchFolder scratch;
    const OwnedMMapCache cache(mmap_cache_new());
    MappedFile f(cache.get(), scratch.path("a"), 100 * MIB + 100);
    // The fifth range ends exactly at the end of the file. In the last, with a 64-bit size_t,
    // offset plus size wraps around to 3, which would look like a valid end if the sum were not
    // checked.
    const struct {
        uint64_t offset;
        size_t size;
        int result;
    } cases[] = {
        {0, 8, 0},
        {50 * MIB, 8, 0},
        {50 * MIB, 20 * MIB, 0}, // larger than a window
        {99 * MIB, 8, 0},
        {100 * MIB, 100, 0},
        {100 * MIB, MIB, -EADDRNOTAVAIL},
        {200 * MIB, 8, -EADDRNOTAVAIL},
        {UINT64_MAX - 10, 8, -EADDRNOTAVAIL},
        {8, SIZE_MAX - 4, -EADDRNOTAVAIL},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(f.get(c.offset, c.size), c.result) << c.offset;
        // The 100 bytes after the last full MiB carry no number.
        if (c.result == 0 && c.offset < 100 * MIB) {
            EXPECT_EQ(*f.found, c.offset / MIB);
        }
    }

    MMapFileDescriptor *again = nullptr;
    EXPECT_EQ(mmap_cache_add_fd(cache.get(), f.fd.get(), PROT_READ, &again), 0);
    EXPECT_EQ(again, f.mapped);
    EXPECT_EQ(mmap_cache_add_fd(cache.get(), f.fd.get(), PROT_READ | PROT_WRITE, &again), -EEXIST);
}

// Many more windows than are kept: what somebody still holds stays.
TEST(MappedFiles, KeepsWhatIsInUse) {
    const ScratchFolder scratch;
    const OwnedMMapCache cache(mmap_cache_new());
    MappedFile f(cache.get(), scratch.path("a"), LARGE * MIB);
    ASSERT_EQ(f.get(1000 * MIB, 8, MMAP_CACHE_CATEGORY_HEADER, true), 0);
    const uint64_t *always = f.found;
    ASSERT_EQ(f.get(1100 * MIB, 8, 2), 0);
    const uint64_t *of_category = f.found;
    // The loop below uses this same category, so only the pin keeps this window in place.
    ASSERT_EQ(f.get(1200 * MIB, 8, 1), 0);
    uint64_t *pinned = f.found;
    EXPECT_EQ(mmap_cache_fd_pin(f.mapped, static_cast<MMapCacheCategory>(1), pinned, 8), 1);
    EXPECT_EQ(mmap_cache_fd_pin(f.mapped, MMAP_CACHE_CATEGORY_HEADER, const_cast<uint64_t *>(always), 8), 0);
    // The address of the local variable itself, which lies in no window of the file.
    EXPECT_EQ(mmap_cache_fd_pin(f.mapped, static_cast<MMapCacheCategory>(1), &pinned, 8), -EADDRNOTAVAIL);
    // Visits 556 places, the last at 9 * 555 = 4995.
    for (uint64_t i = 0; i < LARGE; i += 9) {
        ASSERT_EQ(f.get(i * MIB, 8, 1), 0);
        ASSERT_EQ(*f.found, i);
        ASSERT_EQ(*always, 1000u);
        ASSERT_EQ(*of_category, 1100u);
        ASSERT_EQ(*pinned, 1200u);
    }
}

TEST(MappedFiles, FilesThatShrinkFailAlone) {
    run_in_child([] {
        sigbus_install();
        const ScratchFolder scratch;
        const OwnedMMapCache cache(mmap_cache_new());
        MappedFile cut(cache.get(), scratch.path("a"), 16 * MIB),
            good(cache.get(), scratch.path("b"), LARGE * MIB);
        ASSERT_EQ(cut.get(10 * MIB, 8), 0);
        ASSERT_EQ(*cut.found, 10u);
        ASSERT_EQ(ftruncate(cut.fd.get(), MIB), 0);
        // Volatile forces a real read; otherwise the compiler could reuse the 10 it has just seen.
        // The page now lies past the end of the file, so the read raises SIGBUS and must yield
        // zero.
        EXPECT_EQ(*const_cast<volatile uint64_t *>(cut.found), 0u);
        // Its window goes before anybody asks whose fault that was.
        for (uint64_t i = 0; i < LARGE; i += 9)
            ASSERT_EQ(good.get(i * MIB, 8), 0);
        EXPECT_EQ(*good.found, 4995u);
        EXPECT_TRUE(mmap_cache_fd_got_sigbus(cut.mapped));
        EXPECT_FALSE(mmap_cache_fd_got_sigbus(good.mapped));
        // Offset 0 is still inside the remaining MiB, yet the file as a whole stays failed.
        EXPECT_EQ(cut.get(0, 8), -EIO);
    });
}

// The faults of one file, however many, end neither the process nor the files of other caches.
TEST(MappedFiles, FaultsFindTheirFileInAnyCache) {
    run_in_child([] {
        sigbus_install();
        const ScratchFolder scratch;
        const OwnedMMapCache one(mmap_cache_new()), other(mmap_cache_new());
        MappedFile good(other.get(), scratch.path("good"), MIB);
        ASSERT_EQ(good.get(0, 8), 0);
        for (const size_t faults : {1, 64, 200}) {
            MappedFile cut(one.get(), scratch.path("cut"), MIB);
            ASSERT_EQ(cut.get(0, MIB), 0);
            ASSERT_EQ(ftruncate(cut.fd.get(), 0), 0);
            // 512 numbers of 8 bytes are 4096 bytes, so with pages of that size each read faults
            // on a new one; 200 of them fit in the MiB.
            for (size_t i = 0; i < faults; i++)
                EXPECT_EQ(const_cast<volatile uint64_t *>(cut.found)[i * 512], 0u);
            // Asking about the other cache's file first must not lose the faults that belong to
            // cut.
            EXPECT_FALSE(mmap_cache_fd_got_sigbus(good.mapped)) << faults;
            EXPECT_EQ(cut.get(0, 8), -EIO) << faults;
        }
        EXPECT_EQ(good.get(0, 8), 0);
    });
}

// A child has only the thread that forked it, whatever the others were doing.
TEST(MappedFiles, WorkInChildrenOfBusyProcesses) {
    run_in_child([] {
        const ScratchFolder scratch;
        std::atomic<bool> stop = false;
        std::vector<std::thread> threads;
        for (const char *name : {"a", "b"})
            threads.emplace_back([&, path = scratch.path(name)] {
                const OwnedMMapCache cache(mmap_cache_new());
                while (!stop)
                    (void) MappedFile(cache.get(), path, MIB).get(0, 8);
            });
        for (int i = 0; i < 150 && !testing::Test::HasFailure(); i++) {
            const pid_t child = fork();
            if (child == 0) {
                // A child stuck on a lock that a vanished thread held is killed by SIGALRM, so
                // waitpid reports a failure instead of hanging.
                alarm(60);
                const OwnedMMapCache cache(mmap_cache_new());
                // Skips the destructors of the enclosing scopes, so the child does not touch the
                // parent's scratch folder or threads. A negative error becomes a nonzero exit
                // status.
                _exit(MappedFile(cache.get(), scratch.path("c"), MIB).get(0, 8));
            }
            int status;
            // EXPECT rather than ASSERT: returning early would destroy threads not yet joined,
            // which terminates the process.
            EXPECT_EQ(waitpid(child, &status, 0), child);
            EXPECT_EQ(status, 0) << i;
        }
        stop = true;
        for (std::thread &thread : threads)
            thread.join();
    });
}
