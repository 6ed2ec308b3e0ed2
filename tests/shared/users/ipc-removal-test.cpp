/*
 * Creates IPC objects as root, hands them to made-up users and checks what the cleaning calls
 * report and what is left afterwards. Cases of the fixture run in fresh IPC and mount namespaces
 * with an empty /dev/shm, so an object found there was put there by the case itself. The results
 * say whether something was found or removed and don't count objects, which is why a case also
 * probes the ids and paths one by one.
 */
#include "shared/users/ipc-removal.h"

#include "basic/users/user-identity.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <mqueue.h>
#include <sched.h>
#include <string.h>
#include <sys/ipc.h>
#include <sys/mount.h>
#include <sys/msg.h>
#include <sys/sem.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

// Objects of a user that exists nowhere else, one of each kind.
static constexpr uid_t user = 1234567, other_user = 1234568;

// Errors come back negative and so read as "not there"; a case that cares about them calls
// clean_ipc_internal() itself.
static bool is_there(uid_t uid) { return clean_ipc_internal(uid, GID_INVALID, false) > 0; }

// IPC_SET writes owner, group and mode together, so the current values are read first and only the
// uid is changed.
static void own_shm(int id, uid_t uid) {
    shmid_ds ds;
    ASSERT_EQ(shmctl(id, IPC_STAT, &ds), 0);
    ds.shm_perm.uid = uid;
    ASSERT_EQ(shmctl(id, IPC_SET, &ds), 0);
}

class IpcRemoval : public testing::Test {
protected:
    void SetUp() override {
        // A skip in SetUp() keeps the body of the case from running. The order matters: a new
        // mount namespace first, then private propagation, and only then the tmpfs, which could
        // otherwise show up over the host's /dev/shm.
        if (geteuid() != 0)
            GTEST_SKIP() << "needs root to give objects away";
        // Other cases look for the same users meanwhile.
        if (unshare(CLONE_NEWIPC | CLONE_NEWNS) < 0 ||
            mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) < 0 ||
            mount("tmpfs", "/dev/shm", "tmpfs", 0, "mode=1777") < 0)
            GTEST_SKIP() << "needs namespaces of its own: " << strerror(errno);
        (void) mount("mqueue", "/dev/mqueue", "mqueue", 0, nullptr);
    }
};

TEST_F(IpcRemoval, NumberedObjectsOfTheUserGo) {
    const int shm = shmget(IPC_PRIVATE, 4096, IPC_CREAT | 0600),
              foreign = shmget(IPC_PRIVATE, 4096, IPC_CREAT | 0600),
              queue = msgget(IPC_PRIVATE, IPC_CREAT | 0600),
              semaphore = semget(IPC_PRIVATE, 1, IPC_CREAT | 0600);
    ASSERT_GE(shm, 0);
    own_shm(shm, user);
    own_shm(foreign, other_user);
    msqid_ds q;
    ASSERT_EQ(msgctl(queue, IPC_STAT, &q), 0);
    q.msg_perm.uid = user;
    ASSERT_EQ(msgctl(queue, IPC_SET, &q), 0);
    semid_ds s;
    ASSERT_EQ(semctl(semaphore, 0, IPC_STAT, &s), 0);
    s.sem_perm.uid = user;
    ASSERT_EQ(semctl(semaphore, 0, IPC_SET, &s), 0);

    // IPC_SET changes the owner but not the creator, which is still root for all of these objects.
    // The query therefore says no, although the removal that follows finds them.
    EXPECT_FALSE(is_there(user)) << "whoever gives his objects away keeps the number from being used";
    // Three objects go, yet the result is 1; the second call has nothing left and gives 0.
    EXPECT_EQ(clean_ipc_by_uid(user), 1);
    EXPECT_EQ(clean_ipc_by_uid(user), 0);
    EXPECT_LT(msgctl(queue, IPC_STAT, &q), 0);
    EXPECT_LT(semctl(semaphore, 0, IPC_STAT, &s), 0);
    EXPECT_EQ(clean_ipc_by_uid(other_user), 1) << "somebody else's memory was taken";
    // With the effective uid switched, the new queue has the user as its creator as well as its
    // owner, so now the query sees it. The real uid stays 0, which allows the way back.
    ASSERT_EQ(seteuid(user), 0);
    EXPECT_GE(msgget(IPC_PRIVATE, IPC_CREAT | 0600), 0);
    ASSERT_EQ(seteuid(0), 0);
    EXPECT_TRUE(is_there(user));
}

TEST_F(IpcRemoval, AttachedMemoryStays) {
    const int shm = shmget(IPC_PRIVATE, 4096, IPC_CREAT | 0600);
    own_shm(shm, user);
    void *memory = shmat(shm, nullptr, 0);
    ASSERT_NE(memory, reinterpret_cast<void *>(-1));
    // The segment has one attachment here, and only after shmdt() does the same call remove it.
    EXPECT_EQ(clean_ipc_by_uid(user), 0);
    shmdt(memory);
    EXPECT_EQ(clean_ipc_by_uid(user), 1);
}

TEST_F(IpcRemoval, FilesOfTheUserGoWhereverTheyAre) {
    ASSERT_EQ(mkdir("/dev/shm/ipc-test", 0700), 0);
    for (const char *path : {"/dev/shm/ipc-test/memory", "/dev/shm/ipc-test-other"}) {
        const int fd = open(path, O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
        ASSERT_GE(fd, 0);
        close(fd);
    }
    ASSERT_EQ(chown("/dev/shm/ipc-test/memory", user, 0), 0);
    ASSERT_EQ(chown("/dev/shm/ipc-test-other", other_user, 0), 0);
    EXPECT_EQ(clean_ipc_by_uid(user), 0)
        << "the folder itself is root's, and what goes below it doesn't count";
    EXPECT_LT(access("/dev/shm/ipc-test/memory", F_OK), 0);
    EXPECT_EQ(access("/dev/shm/ipc-test-other", F_OK), 0);
    // Now the folder belongs to the user as well and is empty, so it goes and does count.
    ASSERT_EQ(chown("/dev/shm/ipc-test", user, 0), 0);
    EXPECT_EQ(clean_ipc_by_uid(user), 1);
    EXPECT_LT(access("/dev/shm/ipc-test", F_OK), 0);
    EXPECT_EQ(clean_ipc_by_uid(other_user), 1);
}

TEST_F(IpcRemoval, DeepFoldersHideNothingElse) {
    std::string deepest = "/dev/shm/ipc-test-deep";
    ASSERT_EQ(mkdir(deepest.c_str(), 0700), 0);
    // 300 levels of two characters each add 600 to the 22 of the start, so the path stays well
    // below PATH_MAX and only the depth is unusual.
    for (int i = 0; i < 300; i++)
        ASSERT_EQ(mkdir((deepest += "/d").c_str(), 0700), 0);
    ASSERT_EQ(chown(deepest.c_str(), user, 0), 0);
    // Giving up has to be told apart from finding nothing, hence the exact error instead of
    // is_there().
    EXPECT_EQ(clean_ipc_internal(user, GID_INVALID, false), -ELOOP);
    const int shm = open("/dev/shm/ipc-test-flat", O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    ASSERT_EQ(fchown(shm, user, 0), 0);
    close(shm);
    // A match elsewhere outweighs the folder that was too deep: the answer is positive, not
    // -ELOOP.
    EXPECT_TRUE(is_there(user));
    unlink("/dev/shm/ipc-test-flat");
    std::filesystem::remove_all("/dev/shm/ipc-test-deep");
}

TEST(IpcRemovalOfRoot, NeverHappens) {
    // Without the fixture there is no need for root or for objects made beforehand: removal for
    // uid 0 and gid 0 does nothing, and the query for uid 0 says yes by itself.
    EXPECT_EQ(clean_ipc_internal(0, 0, true), 0);
    EXPECT_EQ(clean_ipc_internal(0, GID_INVALID, false), 1);
}
