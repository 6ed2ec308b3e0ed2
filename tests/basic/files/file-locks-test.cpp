/*
 * Checks that locks and lock files keep others out, that waits for them end in time, and that
 * sealed memory files stay as they were. The lock cases open one scratch file several times, since
 * who conflicts with whom depends on the open file description or, for POSIX locks, on the
 * process. What would change the whole process, such as a signal setting or its name, happens in a
 * child.
 */
#include "basic/files/file-locks.h"

#include "basic/files/lock-files.h"
#include "basic/files/memory-files.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/process/timed-lock.h"
#include "basic/time/time-units.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr int TRY_EXCLUSIVE = LOCK_EX | LOCK_NB, TRY_SHARED = LOCK_SH | LOCK_NB;

// Each call makes a new open file description, the owner of BSD and OFD locks, so two results can
// conflict inside one process; a dup() could not.
OwnedFd open_anew(const std::string &path) { return OwnedFd(open(path.c_str(), O_RDWR | O_CLOEXEC)); }

TEST(Locks, OfEveryKindKeepOthersOut) {
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    for (const LockType type : {LOCK_TYPE_BSD, LOCK_TYPE_POSIX, LOCK_TYPE_OFD}) {
        const OwnedFd holder = open_anew(path);
        ASSERT_EQ(lock_generic(holder.get(), type, TRY_EXCLUSIVE), 0) << type;
        // A POSIX lock belongs to the process: here a second descriptor would get it too, and
        // closing that one would drop the holder's lock.
        run_in_child([&] {
            const OwnedFd other = open_anew(path);
            EXPECT_EQ(lock_generic(other.get(), type, TRY_SHARED), -EAGAIN) << type;
            EXPECT_EQ(lock_generic(other.get(), LOCK_TYPE_NONE, LOCK_EX), 0);
        });
    }
}

TEST(Locks, AreWaitedForSoLong) {
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    const OwnedFd holder = open_anew(path), other = open_anew(path), third = open_anew(path);
    const auto before = open_descriptors();
    // POSIX is left out because these three descriptors share a process and would not conflict;
    // the call after the loop expects it to be refused.
    for (const LockType type : {LOCK_TYPE_BSD, LOCK_TYPE_OFD}) {
        const auto take = [&](int operation, usec_t timeout) {
            return lock_generic_with_timeout(other.get(), type, operation, timeout);
        };
        ASSERT_EQ(lock_generic(holder.get(), type, LOCK_EX), 0);
        // Zero means one try and LOCK_NB beats the minute, so both give -EAGAIN; only a wait that
        // ran out gives -ETIMEDOUT.
        EXPECT_EQ(take(LOCK_EX, 0), -EAGAIN);
        EXPECT_EQ(take(TRY_EXCLUSIVE, USEC_PER_MINUTE), -EAGAIN);
        EXPECT_EQ(take(LOCK_EX, 50 * USEC_PER_MSEC), -ETIMEDOUT);
        std::thread release([&] {
            usleep(50000);
            EXPECT_EQ(lock_generic(holder.get(), type, LOCK_UN), 0);
        });
        // The minute is far beyond the 50 ms of the other thread, so 0 means that the wait noticed
        // the release.
        EXPECT_EQ(take(LOCK_EX, USEC_PER_MINUTE), 0);
        release.join();
        EXPECT_EQ(lock_generic(third.get(), type, TRY_EXCLUSIVE), -EAGAIN) << "the caller holds it now";
        EXPECT_EQ(lock_generic(other.get(), type, LOCK_UN), 0);
    }
    EXPECT_EQ(lock_generic_with_timeout(other.get(), LOCK_TYPE_POSIX, LOCK_EX, 1), -EOPNOTSUPP);
    EXPECT_EQ(open_descriptors(), before);
}

// The kernel then tells nobody how a child ended.
TEST(Locks, AreWaitedForInProgramsThatIgnoreTheirChildren) {
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    const OwnedFd holder = open_anew(path), other = open_anew(path);
    run_in_child([&] {
        signal(SIGCHLD, SIG_IGN);
        ASSERT_EQ(lock_generic(holder.get(), LOCK_TYPE_BSD, LOCK_EX), 0);
        EXPECT_EQ(lock_generic_with_timeout(other.get(), LOCK_TYPE_BSD, LOCK_EX, 50 * USEC_PER_MSEC),
                  -ETIMEDOUT);
        std::thread release([&] {
            usleep(50000);
            EXPECT_EQ(lock_generic(holder.get(), LOCK_TYPE_BSD, LOCK_UN), 0);
        });
        EXPECT_EQ(lock_generic_with_timeout(other.get(), LOCK_TYPE_BSD, LOCK_EX, USEC_PER_MINUTE), 0);
        release.join();
    });
}

TEST(LockFiles, AreRemovedByTheLastHolder) {
    const ScratchFolder folder;
    const std::string path = folder.path("bar");
    const auto take = [&](int operation, LockFile *ret) {
        return make_lock_file_for(path.c_str(), operation, ret);
    };
    LockFile first, second, waiting, refused;
    ASSERT_EQ(take(TRY_SHARED, &first), 0);
    ASSERT_EQ(take(TRY_SHARED, &second), 0);
    EXPECT_EQ(take(TRY_EXCLUSIVE, &refused), -EBUSY);
    release_lock_file(&first);
    EXPECT_TRUE(folder.has(".#bar.lck"));

    // Who waits while the file is removed gets a lock that the next one finds.
    std::thread waiter([&] { EXPECT_EQ(take(LOCK_EX, &waiting), 0); });
    // Gives the waiter time to block on the old file; if it comes later it makes a new one, and
    // the checks below hold too.
    usleep(20000);
    release_lock_file(&second);
    waiter.join();
    EXPECT_TRUE(folder.has(".#bar.lck"));
    EXPECT_EQ(take(TRY_SHARED, &refused), -EBUSY);
    release_lock_file(&waiting);
    // A second release of the same lock has to do nothing.
    release_lock_file(&waiting);
    EXPECT_FALSE(folder.has(".#bar.lck"));
}

TEST(MemoryFiles, CannotChangeWhenSealed) {
    run_in_child([] {
        // Without a name of its own the memory file takes the thread's, which gives cv-worker
        // below.
        prctl(PR_SET_NAME, "worker");
        const OwnedFd fd(memfd_new_and_seal(nullptr, "text", 4));
        ASSERT_TRUE(fd);
        OwnedString name;
        ASSERT_EQ(fd_get_path(fd.get(), Out(name)), 0);
        EXPECT_STREQ(name.get(), "/memfd:cv-worker (deleted)");
        EXPECT_EQ(memfd_get_sealed(fd.get()), 1);
        EXPECT_EQ(write(fd.get(), "x", 1), -1);
        EXPECT_EQ(memfd_set_size(fd.get(), 0), -EPERM);
        void *memory;
        ASSERT_EQ(memfd_map(fd.get(), 0, 4, &memory), 0);
        EXPECT_EQ(memcmp(memory, "text", 4), 0);
        // The descriptor closes with this statement, yet the mapping lives on and can be written
        // up to its last byte.
        EXPECT_EQ(memfd_get_sealed(OwnedFd(memfd_new_and_map("open", 4, &memory)).get()), 0);
        static_cast<char *>(memory)[3] = 1;
    });
}

} // namespace
