// With the kernel's real loop driver.
#include "shared/images/loop-devices.h"

#include "basic/io/descriptor.h"
#include "shared/images/image-probing.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <atomic>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/loop.h>
#include <set>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// Gives each test an image of 2 MiB, the first half all 'a' and the second all 'b', so that one
// byte read from a device tells at which offset it begins.
class LoopDevices : public testing::Test {
protected:
    char folder[32] = "/var/tmp/loop-XXXXXX"; // on a disk, where direct access works
    std::string image;

    void SetUp() override {
        if (access("/dev/loop-control", R_OK | W_OK) < 0)
            GTEST_SKIP() << "no right to loop devices";
        ASSERT_TRUE(mkdtemp(folder));
        image = folder + std::string("/image");
        std::ofstream(image) << std::string(1 << 20, 'a') << std::string(1 << 20, 'b');
    }
    // This also runs after a skip. The folder then still has its template name, which does not
    // exist, and nothing is removed.
    void TearDown() override { std::filesystem::remove_all(folder); }

    // UINT32_MAX asks for no particular sector size; for this image, which has no partition table,
    // that ends in 512. The lock is exclusive unless a test says otherwise.
    int make(OwnedLoopDevice &loop, int open_flags = -1, int lock_op = LOCK_EX) {
        return loop_device_make_by_path_at(AT_FDCWD, image.c_str(), open_flags, UINT32_MAX, 0, lock_op,
                                           Out(loop));
    }
};

char first_byte(const LoopDevice *loop) {
    char byte = 0;
    EXPECT_EQ(pread(loop->fd, &byte, 1, 0), 1);
    return byte;
}

struct loop_info64 status_of(const LoopDevice *loop) {
    struct loop_info64 info = {};
    EXPECT_EQ(ioctl(loop->fd, LOOP_GET_STATUS64, &info), 0);
    return info;
}

} // namespace

TEST_F(LoopDevices, AreAttachedAndVanish) {
    OwnedLoopDevice loop, same;
    ASSERT_EQ(make(loop), 0);
    const std::string node = loop->node;
    EXPECT_EQ(first_byte(loop.get()), 'a');
    EXPECT_EQ(loop->backing_file, image);
    EXPECT_EQ(loop->sector_size, 512u);
    // With this flag the kernel detaches the device itself once the last descriptor is closed.
    EXPECT_TRUE(status_of(loop.get()).lo_flags & LO_FLAGS_AUTOCLEAR);

    // The lock is held until it is given back.
    OwnedFd other(open(node.c_str(), O_RDONLY | O_CLOEXEC));
    // A flock belongs to the open file and not to the process, so a second open of the node
    // conflicts even here. LOCK_NB makes that an error instead of an endless wait.
    EXPECT_EQ(::flock(other.get(), LOCK_SH | LOCK_NB), -1);
    EXPECT_EQ(loop_device_flock(loop.get(), LOCK_SH), 0);
    EXPECT_EQ(::flock(other.get(), LOCK_SH | LOCK_NB), 0);
    EXPECT_EQ(loop_device_flock(loop.get(), LOCK_UN), 0);
    EXPECT_EQ(::flock(other.get(), LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(::flock(other.get(), LOCK_UN), 0);

    // One that exists is opened, and stays when that ends.
    ASSERT_EQ(loop_device_open_from_path(node.c_str(), O_RDONLY, LOCK_UN, Out(same)), 0);
    EXPECT_EQ(same->nr, loop->nr);
    EXPECT_EQ(same->backing_inode, loop->backing_inode);
    same.reset();
    // The descriptor given is itself a loop device and the whole of it is wanted, so no second one
    // is stacked on top. It counts as relinquished, and the reset below leaves it attached.
    ASSERT_EQ(loop_device_make(other.get(), O_RDONLY, 0, 0, 0, 0, LOCK_UN, Out(same)), 0);
    EXPECT_TRUE(same->relinquished);
    same.reset();
    EXPECT_EQ(first_byte(loop.get()), 'a');

    // 1 means that the name changed and 0 that it was set already. The kernel's field has 64 bytes
    // with the terminator, so 64 letters are one too many.
    EXPECT_EQ(loop_device_set_filename(loop.get(), "name"), 1);
    EXPECT_EQ(loop_device_set_filename(loop.get(), "name"), 0);
    EXPECT_EQ(loop_device_set_filename(loop.get(), std::string(64, 'x').c_str()), -ENOBUFS);
    EXPECT_EQ(loop_device_set_autoclear(loop.get(), true), 0);
    // Moves the start to 1 MiB on the live device, which is why the next read finds 'b'.
    EXPECT_EQ(loop_device_refresh_size(loop.get(), 1 << 20, UINT64_MAX), 0);
    EXPECT_EQ(first_byte(loop.get()), 'b');
    other.reset(); // others keep it alive
    loop.reset();
    // Cutting five characters takes "/dev/" off the node. The kernel shows backing_file only while
    // something is attached.
    EXPECT_FALSE(std::filesystem::exists("/sys/block/" + node.substr(5) + "/loop/backing_file"));
}

TEST_F(LoopDevices, ShowAPartOrACopy) {
    OwnedLoopDevice loop;
    const OwnedFd file(open(image.c_str(), O_RDWR | O_CLOEXEC));
    // Offset 1 MiB, 4096 bytes long, sectors of 4096: a device of a single sector in the second
    // half. With LOCK_UN no descriptor for a lock is kept.
    ASSERT_EQ(loop_device_make(file.get(), O_RDWR, 1 << 20, 4096, 4096, 0, LOCK_UN, Out(loop)), 0);
    EXPECT_EQ(first_byte(loop.get()), 'b');
    EXPECT_EQ(loop->sector_size, 4096u);
    EXPECT_EQ(loop->lock_fd, -EBADF);

    ASSERT_EQ(loop_device_make_by_path_memory(image.c_str(), O_RDWR, 0, 0, LOCK_SH, Out(loop)), 0);
    EXPECT_EQ(pwrite(loop->fd, std::string(512, 'x').data(), 512, 0), 512);
    // Without this the write might still sit in the cache of the device, and an unchanged file
    // below would prove nothing.
    EXPECT_EQ(loop_device_sync(loop.get()), 0);
    loop.reset();
    char byte;
    EXPECT_EQ(pread(file.get(), &byte, 1, 0), 1);
    EXPECT_EQ(byte, 'a');

    ASSERT_EQ(make(loop, O_RDONLY, LOCK_UN), 0);
    EXPECT_TRUE(status_of(loop.get()).lo_flags & LO_FLAGS_READ_ONLY);
    // Only regular files and block devices can be used: a folder and a character device each have
    // their own error.
    EXPECT_EQ(loop_device_make_by_path_at(AT_FDCWD, folder, O_RDONLY, 0, 0, LOCK_UN, Out(loop)), -EISDIR);
    EXPECT_EQ(loop_device_make_by_path_at(AT_FDCWD, "/dev/null", O_RDONLY, 0, 0, LOCK_UN, Out(loop)),
              -EBADFD);
}

TEST_F(LoopDevices, AreSharedByThoseWhoWrite) {
    OwnedLoopDevice first, second, reader;
    ASSERT_EQ(make(first, O_RDWR, LOCK_EX), 0);
    const std::string node = first->node;
    // Whoever holds the lock is about to mount it.
    EXPECT_EQ(make(second, O_RDWR, LOCK_EX | LOCK_NB), -EWOULDBLOCK);
    EXPECT_EQ(loop_device_flock(first.get(), LOCK_UN), 0);
    // The same whole file is opened for writing again, so the existing device is handed out and
    // now has two owners.
    ASSERT_EQ(make(second, O_RDWR, LOCK_EX), 0);
    EXPECT_EQ(second->node, node);
    EXPECT_EQ(second->backing_file, image);
    ASSERT_EQ(make(reader, O_RDONLY, LOCK_UN), 0);
    EXPECT_NE(reader->node, node); // or the file would stay in use after those who write
    const OwnedFd file(open(image.c_str(), O_RDWR | O_CLOEXEC));
    ASSERT_EQ(loop_device_make(file.get(), O_RDWR, 1 << 20, 4096, 0, 0, LOCK_UN, Out(reader)), 0);
    EXPECT_NE(reader->node, node); // another part of the file

    // It goes with the last of them, and nobody waits for that.
    const time_t begin = time(nullptr);
    first.reset();
    // The time counts whole seconds, so the bound is a loose one; it only has to tell a prompt end
    // from a long wait.
    EXPECT_LT(time(nullptr) - begin, 4);
    EXPECT_EQ(first_byte(second.get()), 'a');
    second.reset();
    EXPECT_FALSE(std::filesystem::exists("/sys/block/" + node.substr(5) + "/loop/backing_file"));
}

// Two devices would write to the same blocks. It is waited for, as for other devices in use.
TEST_F(LoopDevices, ComeAfterThoseWhoWriteToAPart) {
    const OwnedFd file(open(image.c_str(), O_RDWR | O_CLOEXEC));
    OwnedLoopDevice part, whole;
    ASSERT_EQ(loop_device_make(file.get(), O_RDWR, 1 << 20, 0, 0, 0, LOCK_UN, Out(part)), 0);
    // A reader does not write to those blocks and gets its device at once.
    ASSERT_EQ(make(whole, O_RDONLY, LOCK_UN), 0);
    std::atomic<bool> is_over = false;
    std::thread user([&] {
        usleep(300'000);
        // Set before the device is released. In the other order make() could return before the
        // flag is set, and the check would fail now and then.
        is_over = true;
        part.reset();
    });
    // The default flags ask for writing, so this call must hold on until the thread has given up
    // the part.
    EXPECT_EQ(make(whole), 0);
    EXPECT_TRUE(is_over);
    // The thread uses locals by reference, so it must end before they do.
    user.join();
}

TEST_F(LoopDevices, AreMadeManyAtATime) {
    std::vector<std::string> nodes;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // All six attach the same file at about the same time, each in its own process, and compete
    // for free devices. Each sends one number back through the pipe.
    constexpr int PROCESSES = 6;
    for (int i = 0; i < PROCESSES; i++)
        if (fork() == 0) {
            OwnedLoopDevice loop;
            const int r = make(loop, O_RDONLY, LOCK_UN);
            // An error travels in place of the number, and as it is negative the parent notices
            // it.
            const int nr = r < 0 ? r : loop->nr;
            (void) !write(ends[1], &nr, sizeof nr);
            sleep(1); // all exist at once
            loop.reset();
            // The child must not return into the test runner. No destructors run here, hence the
            // reset just before.
            _exit(0);
        }
    std::set<int> numbers;
    for (int i = 0; i < PROCESSES; i++) {
        int nr;
        ASSERT_EQ(read(ends[0], &nr, sizeof nr), static_cast<ssize_t>(sizeof nr));
        EXPECT_GE(nr, 0);
        numbers.insert(nr);
    }
    // As all devices exist together, a number seen twice would mean that two processes got the
    // same one.
    EXPECT_EQ(numbers.size(), size_t{PROCESSES});
    while (wait(nullptr) > 0)
        ;
}

TEST_F(LoopDevices, TellTheSectorSizeOfTheirTable) {
    uint32_t size;
    // A GPT header lies in the second sector, so its byte offset equals the sector size. The
    // second round adds a header at 4096 while the one at 512 is still there.
    for (const long place : {512L, 4096L}) {
        const GptHeader header = {{'E', 'F', 'I', ' ', 'P', 'A', 'R', 'T'}, 0x10000, 92, 0, 0, 1, 0};
        const OwnedFd file(open(image.c_str(), O_RDWR | O_CLOEXEC));
        ASSERT_EQ(pwrite(file.get(), &header, sizeof header, place), static_cast<ssize_t>(sizeof header));
        EXPECT_EQ(probe_sector_size(file.get(), &size),
                  place == 512 ? 1 : -ENOTUNIQ); // both are there by then
        EXPECT_EQ(size, 512u);
    }
    // A file of 100 bytes is too short for any header; that is 0, nothing found, and not an error.
    EXPECT_EQ(truncate(image.c_str(), 100), 0);
    const OwnedFd file(open(image.c_str(), O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(probe_sector_size(file.get(), &size), 0);
}
