/*
 * Serves a FUSE file system from a thread within the test program: a root folder and three nodes
 * whose contents are in texts_. serve() takes one request at a time from the device, answer()
 * fills in the body, and serve() writes it back behind a header. The thread starts in the
 * constructor, but requests come only after mount() has tied the device to a place. Once it runs,
 * only that thread touches texts_; ends_ and delay are atomic because other threads set them.
 */
#include "tests/support/served-disk.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fuse.h>
#include <poll.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// Their numbers follow that of the folder.
static constexpr struct {
    const char *name;
    unsigned mode;
} files[] = {{"key", S_IFREG | 0600}, {"pid", S_IFREG | 0644}, {"link", S_IFLNK | 0777}};
// The root is node 1, so "key" is node 2, "pid" 3 and "link" 4. A node less FIRST is its index in
// files and texts_.
static constexpr uint64_t FIRST = FUSE_ROOT_ID + 1;

ServedDisk::ServedDisk(uid_t owner, const std::string &target)
    : device_(open("/dev/fuse", O_RDWR | O_CLOEXEC | O_NONBLOCK)),
      owner_(owner), texts_{"KEY=open\n", "", target} {
    // Started here and not among the initializers, when all the fields that serve() uses are
    // ready.
    if (device_)
        server_ = std::thread([this] { serve(); });
}

ServedDisk::~ServedDisk() {
    // An idle server looks at this about every 10 milliseconds, so the join is short. The device
    // is closed only after it.
    ends_ = true;
    if (server_.joinable())
        server_.join();
}

void ServedDisk::mount(const std::string &place, uid_t user) const {
    // The mode is octal: 40000 marks a folder. With allow_other, users besides the one named by
    // user_id get in as well.
    const std::string options = "fd=" + std::to_string(device_.get()) +
                                ",rootmode=40000,group_id=0,allow_other,user_id=" + std::to_string(user);
    ASSERT_EQ(::mount("served", place.c_str(), "fuse", 0, options.c_str()), 0) << strerror(errno);
}

void ServedDisk::serve() {
    // Aligned for the structures that are read from it in place. The longest body is 4096 bytes of
    // text, so 8192 bytes hold it with its header.
    alignas(8) static thread_local char question[1 << 17], whole[1 << 13];
    while (!ends_) {
        pollfd device = {device_.get(), POLLIN, 0};
        // Until the mount, poll returns at once with an error, and the loop would spin without
        // this nap.
        if (poll(&device, 1, 10) > 0 && !(device.revents & POLLIN))
            usleep(1000); // it isn't mounted yet
        // The device doesn't block, so with no request waiting this fails and the loop looks at
        // ends_ again.
        if (read(device_.get(), question, sizeof question) <= 0)
            continue;
        // Waits in steps of a millisecond, so that the destructor needn't sit out a long delay.
        for (int waited = 0; waited < delay && !ends_; waited++)
            usleep(1000);
        const auto *const asked = reinterpret_cast<const fuse_in_header *>(question);
        // The kernel expects no answer to these.
        if (asked->opcode == FUSE_FORGET || asked->opcode == FUSE_BATCH_FORGET ||
            asked->opcode == FUSE_INTERRUPT)
            continue;
        const ssize_t size = answer(question, whole + sizeof(fuse_out_header));
        // One number carries both outcomes: a body of 16 bytes gives length 32 and error 0, while
        // -ENOENT gives length 16 and that error.
        const fuse_out_header header = {
            static_cast<uint32_t>(sizeof header + static_cast<size_t>(std::max<ssize_t>(size, 0))),
            static_cast<int>(std::min<ssize_t>(size, 0)), asked->unique};
        memcpy(whole, &header, sizeof header);
        (void) !write(device_.get(), whole, header.len);
    }
}

// The size of the answer, or an error.
ssize_t ServedDisk::answer(const void *question, char *answer) {
    const auto *const asked = static_cast<const fuse_in_header *>(question);
    const char *const details = static_cast<const char *>(question) + sizeof *asked;
    const uint64_t node = asked->nodeid;
    const auto put = [&](const auto &body) {
        memcpy(answer, &body, sizeof body);
        return static_cast<ssize_t>(sizeof body);
    };
    const auto attributes = [&](uint64_t of) {
        // The size is taken from the text as it is now, so a file that was written shows its new
        // length.
        return of < FIRST ? fuse_attr{.ino = of, .mode = S_IFDIR | 0755, .nlink = 2, .uid = owner_}
                          : fuse_attr{.ino = of,
                                      .size = texts_[of - FIRST].size(),
                                      .mode = files[of - FIRST].mode,
                                      .nlink = 1,
                                      .uid = owner_};
    };
    switch (asked->opcode) {
    case FUSE_INIT:
        return put(fuse_init_out{
            .major = FUSE_KERNEL_VERSION, .minor = FUSE_KERNEL_MINOR_VERSION, .max_write = 4096});
    case FUSE_LOOKUP:
        for (uint64_t i = 0; i < std::size(files); i++)
            if (strcmp(files[i].name, details) == 0)
                return put(fuse_entry_out{.nodeid = FIRST + i, .attr = attributes(FIRST + i)});
        return -ENOENT;
    case FUSE_SETATTR: // a file is about to be written anew
        texts_[node - FIRST].clear();
        [[fallthrough]];
    case FUSE_GETATTR:
        return put(fuse_attr_out{.attr = attributes(node)});
    case FUSE_OPEN:
    case FUSE_OPENDIR:
        return put(fuse_open_out{});
    case FUSE_READ:
        // The first read brings the text from its start, so one at a later offset is told that the
        // file ends.
        if (reinterpret_cast<const fuse_read_in *>(details)->offset > 0)
            return 0;
        [[fallthrough]];
    case FUSE_READLINK:
        // No null byte is needed at the end, as the header tells the length. For the link this
        // text is its target.
        return static_cast<ssize_t>(texts_[node - FIRST].copy(answer, 4096));
    case FUSE_WRITE: {
        const auto *const written = reinterpret_cast<const fuse_write_in *>(details);
        texts_[node - FIRST].assign(details + sizeof *written, written->size);
        return put(fuse_write_out{.size = written->size});
    }
    case FUSE_READDIR:
        if (reinterpret_cast<const fuse_read_in *>(details)->offset > 0)
            return 0;
        // put() returns the size of the entry, so the name lands right behind it. The kernel sends
        // the entry's offset 1 with its next request, which ends the listing above.
        memcpy(answer + put(fuse_dirent{.ino = FIRST, .off = 1, .namelen = 3, .type = S_IFREG >> 12}), "key",
               3);
        // Entries are padded to 8 bytes: 24 + 3 becomes 32.
        return FUSE_DIRENT_ALIGN(sizeof(fuse_dirent) + 3);
    case FUSE_STATFS:
        return put(fuse_statfs_out{.st = {.blocks = 1, .bsize = 4096, .namelen = 255, .frsize = 4096}});
    case FUSE_FLUSH:
    case FUSE_RELEASE:
    case FUSE_RELEASEDIR:
        return 0;
    default:
        return -ENOSYS;
    }
}
