/*
 * Checks the helpers that flush files and folders to disk, and those that add inotify watches and
 * walk through the events read back. The syncing cases name one file by descriptor, by path and by
 * folder plus name, and expect 0 or a negative errno. The watching case causes two events, reads
 * both at once and walks the same buffer again with smaller sizes.
 */
#include "basic/files/syncing.h"
#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

namespace {

TEST(Syncing, EveryWayToNameAFile) {
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    ASSERT_EQ(symlink("file", folder.path("link").c_str()), 0);
    // Taken before the inner scope opens anything. The owners in that scope close theirs at its
    // end, so a difference afterwards is a descriptor that a helper left open.
    const auto before = open_descriptors();
    {
        const OwnedFd file(open(path.c_str(), O_RDWR | O_CLOEXEC)),
            dir(open(folder.path().c_str(), O_RDONLY));
        const OwnedFd link(open(folder.path("link").c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        OwnedFdPair ends;
        ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
        EXPECT_EQ(fsync_full(file.get()), 0);
        EXPECT_EQ(fsync_full(dir.get()), 0);
        EXPECT_EQ(fsync_directory_of_file(link.get()), 0);
        EXPECT_EQ(fsync_directory_of_file(ends[0]), -ENOTTY);
        EXPECT_LT(fsync_full(ends[0]), 0); // pipes can't be synced themselves
        const OwnedFd device(open("/dev/null", O_WRONLY | O_CLOEXEC));
        EXPECT_EQ(fsync_directory_of_file(device.get()), -ENOTTY);

        using Sync = int (*)(int, const char *);
        for (const Sync sync : {fsync_path_at, fsync_parent_at, fsync_path_and_parent_at, syncfs_path}) {
            EXPECT_EQ(sync(dir.get(), "file"), 0);
            EXPECT_EQ(sync(AT_FDCWD, path.c_str()), 0);
            EXPECT_EQ(sync(dir.get(), nullptr), 0);
            EXPECT_EQ(sync(AT_FDCWD, ""), 0);
            EXPECT_EQ(sync(dir.get(), "none"), -ENOENT);
        }
        // A link as the last part of the path is not followed, so syncing it fails, while its
        // folder alone can still be synced.
        EXPECT_EQ(fsync_path_and_parent_at(dir.get(), "link"), -ELOOP);
        EXPECT_EQ(fsync_parent_at(dir.get(), "link"), 0);
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(Syncing, FailuresAreReported) {
    const ScratchFolder folder;
    run_in_child([path = folder.file("file")] {
        const OwnedFd file(open(path.c_str(), O_RDWR | O_CLOEXEC));
        // The file is opened first and only fsync is refused, so -EIO must come from the sync
        // itself.
        refuse_calls({{SYS_fsync, EIO}});
        EXPECT_EQ(fsync_full(file.get()), -EIO);
        EXPECT_EQ(fsync_parent_at(AT_FDCWD, path.c_str()), -EIO);
    });
}

TEST(Watching, ByPathAndByDescriptor) {
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    const OwnedFd inotify(inotify_init1(IN_CLOEXEC | IN_NONBLOCK)),
        file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    const int on_folder = inotify_add_watch_and_warn(inotify.get(), folder.path().c_str(), IN_CREATE);
    const int on_file = inotify_add_watch_fd(inotify.get(), file.get(), IN_ATTRIB);
    EXPECT_GE(on_folder, 0);
    EXPECT_GE(on_file, 0);
    EXPECT_EQ(inotify_add_watch_and_warn(inotify.get(), folder.path("none").c_str(), IN_CREATE), -ENOENT);
    EXPECT_EQ(inotify_add_watch_fd(inotify.get(), 9999, IN_ATTRIB), -EBADF);

    folder.file("new");
    chmod(path.c_str(), 0600);
    InotifyEventBuffer buffer;
    const ssize_t size = read(inotify.get(), &buffer, sizeof(buffer));
    ASSERT_GT(size, 0);
    const struct inotify_event *event = nullptr;
    // A null event asks for the first one. The pointer then marks the position from which the next
    // call goes on.
    ASSERT_EQ(inotify_event_next(&buffer, static_cast<size_t>(size), &event, LOG_DEBUG), 1);
    EXPECT_EQ(event->wd, on_folder);
    EXPECT_STREQ(event->name, "new");
    ASSERT_EQ(inotify_event_next(&buffer, static_cast<size_t>(size), &event, LOG_DEBUG), 1);
    EXPECT_EQ(event->wd, on_file);
    EXPECT_EQ(inotify_event_next(&buffer, static_cast<size_t>(size), &event, LOG_DEBUG), 0);

    // Cut anywhere within the second event, only the first one counts.
    for (ssize_t cut = 1; cut <= static_cast<ssize_t>(sizeof(*event)); cut++) {
        // The first event takes 32 bytes, a 16-byte header and the name padded to 16, and the
        // second is a bare header. Cuts of 1 to 16 thus leave 47 to 32 of the 48 bytes.
        event = nullptr;
        EXPECT_EQ(inotify_event_next(&buffer, static_cast<size_t>(size - cut), &event, LOG_DEBUG), 1);
        EXPECT_EQ(inotify_event_next(&buffer, static_cast<size_t>(size - cut), &event, LOG_DEBUG), 0) << cut;
    }
    event = nullptr;
    EXPECT_EQ(inotify_event_next(&buffer, 0, &event, LOG_DEBUG), 0);
}

} // namespace
