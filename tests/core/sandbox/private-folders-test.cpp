/*
 * Checks the private temporary folders of a unit and the namespaces that several processes share.
 * The first case walks setup_tmp_dirs() and setup_one_tmp_dir() through success, a failure halfway
 * and a read-only /tmp, and each step clears away what the next one must not find. The second lets
 * two children compete for one namespace kept in a socket pair, then checks what later callers get
 * from the filled storage.
 */
#include "core/sandbox/private-folders.h"

#include "core/sandbox/shareable-namespaces.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static mode_t mode_of(const std::string &path) {
    struct stat status = {};
    return stat(path.c_str(), &status) < 0 ? 0 : status.st_mode;
}

TEST(PrivateFolders, AreForOneUnitAndGoTogether) {
    run_isolated({CLONE_NEWNS, {"/tmp", "/var", "/run"}}, [] {
        // This mask would strip bits from 01777, so the exact modes below show that it doesn't
        // count, and the later umask() call shows that it was restored.
        umask(022);
        OwnedString tmp, var_tmp;
        ASSERT_EQ(setup_tmp_dirs("a.service", Out(tmp), Out(var_tmp)), 0);
        EXPECT_TRUE(std::string(tmp.get()).starts_with("/tmp/corvane-private-")) << tmp.get();
        EXPECT_NE(std::string(var_tmp.get()).find("-a.service-"), std::string::npos) << var_tmp.get();
        EXPECT_EQ(mode_of("/var/tmp"), S_IFDIR | 01777u); // it was missing
        for (const char *folder : {tmp.get(), var_tmp.get()}) {
            // The outer folder shuts other users out. The inner one has the mode of a usual /tmp.
            EXPECT_EQ(mode_of(folder), S_IFDIR | 0700u);
            EXPECT_EQ(mode_of(std::string(folder) + "/tmp"), S_IFDIR | 01777u);
        }
        EXPECT_EQ(umask(022), 022u);

        // A name that leaves no room for the rest.
        OwnedString long_tmp, long_inner;
        // 255 characters are already the longest file name Linux allows, so the name has to be
        // shortened before a prefix and a random part are added.
        ASSERT_EQ(setup_one_tmp_dir(std::string(255, 'a').c_str(), "/tmp", Out(long_tmp), Out(long_inner)),
                  0);
        // rmdir() needs an empty folder, so the inner one goes first. /tmp has to be empty for the
        // check further down.
        ASSERT_EQ(rmdir(long_inner.get()) + rmdir(long_tmp.get()), 0);

        // Nothing is left when the second one fails.
        ASSERT_EQ(rmdir((std::string(tmp.get()) + "/tmp").c_str()) + rmdir(tmp.get()), 0);
        // A fresh tmpfs hides the earlier /var/tmp, so a link to itself can take its place and
        // make the second folder fail.
        ASSERT_EQ(mount("tmpfs", "/var", "tmpfs", 0, nullptr), 0);
        ASSERT_EQ(symlink("tmp", "/var/tmp"), 0);
        EXPECT_EQ(setup_tmp_dirs("a.service", Out(tmp), Out(var_tmp)), -ELOOP);
        EXPECT_EQ(tmp.get(), nullptr);
        // The folder in /tmp had been made before /var/tmp failed and must have been removed
        // again.
        EXPECT_TRUE(std::filesystem::is_empty("/tmp"));
        EXPECT_EQ(mount(nullptr, "/tmp", nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);

        OwnedString inner;
        ASSERT_EQ(setup_one_tmp_dir("a.service", "/tmp", Out(tmp), Out(inner)), 0);
        // With /tmp read-only, the unit gets a common empty folder instead of an error. It has no
        // inner folder, and 0500 keeps it unwritable.
        EXPECT_STREQ(tmp.get(), "/run/corvane/empty");
        EXPECT_EQ(inner.get(), nullptr);
        EXPECT_EQ(mode_of(tmp.get()), S_IFDIR | 0500u);
    });
}

TEST(ShareableNamespaces, TheFirstMakesItAndTheOthersJoin) {
    int storage[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, storage), 0);
    int results[2];
    ASSERT_EQ(pipe(results), 0);
    const ScratchFolder folder;
    const std::string fifo = folder.path("fifo"); // without a writer
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    run_isolated({CLONE_NEWUTS}, [&] { // in a user namespace where that is needed
        EXPECT_EQ(open_shareable_ns_path(storage, "/etc/passwd", CLONE_NEWNET), -EINVAL);
        // A plain open for reading would wait for a writer, so returning at all is part of the
        // check.
        EXPECT_EQ(open_shareable_ns_path(storage, fifo.c_str(), CLONE_NEWNET), -EINVAL);
        // This is a namespace, but not of the type that was asked for.
        EXPECT_EQ(open_shareable_ns_path(storage, "/proc/self/ns/ipc", CLONE_NEWNET), -EINVAL);
        struct Report {
            int result;
            ino_t where;
        } reports[2];
        for (int i = 0; i < 2; i++)
            if (fork() == 0) {
                const int r = setup_shareable_ns(storage, CLONE_NEWNET);
                struct stat status = {};
                (void) stat("/proc/self/ns/net", &status);
                const Report report{r, status.st_ino};
                // _exit() keeps the child from running the parent's exit handlers and the rest of
                // the test.
                _exit(write(results[1], &report, sizeof report) != sizeof report);
            }
        for (Report &report : reports) {
            // The children finish in either order, so reports[0] isn't tied to the first fork and
            // the checks below treat both alike.
            EXPECT_GT(wait(nullptr), 0);
            ASSERT_EQ(read(results[0], &report, sizeof report), ssize_t(sizeof report));
        }
        if (reports[0].result == -EPERM)
            GTEST_SKIP() << "no right to make network namespaces";
        // The one that makes the namespace returns 1 and the one that joins returns 0. Equal inode
        // numbers show that both ended up in the same one.
        EXPECT_EQ(reports[0].result + reports[1].result, 1);
        EXPECT_EQ(reports[0].where, reports[1].where);
        // The storage is filled by now, so the path isn't looked at and even a missing one gives
        // 0.
        EXPECT_EQ(open_shareable_ns_path(storage, "/not/even/opened", CLONE_NEWNET), 0);
        EXPECT_EQ(errors_of([&] {
                      EXPECT_EQ(open_shareable_ns_path(storage, "/proc/self/ns/net", CLONE_NEWNET), 0);
                  }),
                  "The namespace /proc/self/ns/net isn't used: another one is shared already.\n");
    });
    for (int fd : {storage[0], storage[1], results[0], results[1]})
        close(fd);
    EXPECT_TRUE(ns_type_supported(NAMESPACE_NET));
    EXPECT_FALSE(ns_type_supported(_NAMESPACE_TYPE_INVALID));
    EXPECT_EQ(namespace_type_from_string("mnt"), NAMESPACE_MOUNT);
    EXPECT_EQ(namespace_type_from_string("disk"), _NAMESPACE_TYPE_INVALID);
}
