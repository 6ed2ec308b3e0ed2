/*
 * Runs a test body in a forked child and carries its result back as an exit code, which the parent
 * turns into a failure or a skip of its own test. The child enters the namespaces, forks once more
 * for a PID namespace, makes the mounts and then calls the body. ID maps come before the mounts,
 * and the mounts after the second fork, because a new proc shows the PID namespace of the process
 * that mounts it.
 */
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdio.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The values stay below 128, where wait_for() puts signals.
enum Outcome { PASSED, FAILED, SKIPPED = 77, NOT_ALLOWED = 78 }; // exit codes

// An error is only printed and the case goes on. A short write counts as one, since the kernel
// takes an ID map in a single write.
void write_file(const char *path, const std::string &text) {
    const int fd = open(path, O_WRONLY | O_CLOEXEC);
    if (fd < 0 || write(fd, text.data(), text.size()) != static_cast<ssize_t>(text.size()))
        perror(path);
    if (fd >= 0)
        close(fd);
}

bool mounted(const char *type, const std::string &target, const std::string &options = {}) {
    if (mount(type, target.c_str(), type, MS_NOSUID, options.empty() ? nullptr : options.c_str()) == 0)
        return true;
    fprintf(stderr, "mounting %s at %s: %s\n", type, target.c_str(), strerror(errno));
    return false;
}

bool make_folders(const Isolation &isolation, const std::string &scratch) {
    // In a shared mount tree, the mounts below would also appear outside this namespace.
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) < 0)
        return false;
    if (!isolation.writable.empty()) {
        // An overlay needs its upper and work folders on the same file system; this tmpfs holds
        // both.
        if (!mounted("tmpfs", scratch))
            return false;
        for (size_t i = 0; i < isolation.writable.size(); i++) {
            const std::string &folder = isolation.writable[i];
            const std::string upper = scratch + "/changes" + std::to_string(i),
                              work = scratch + "/work" + std::to_string(i);
            struct stat status = {};
            // The upper folder's mode and owner are what the merged folder shows, so they are
            // copied from the original. The mask drops the file type: 041777 becomes 01777, with
            // the sticky bit kept.
            if (stat(folder.c_str(), &status) < 0 || mkdir(upper.c_str(), 0755) < 0 ||
                mkdir(work.c_str(), 0755) < 0 || chmod(upper.c_str(), status.st_mode & 07777) < 0 ||
                chown(upper.c_str(), status.st_uid, status.st_gid) < 0 ||
                !mounted("overlay", folder, "lowerdir=" + folder + ",upperdir=" + upper + ",workdir=" + work))
                return false;
        }
        (void) umount2(scratch.c_str(), MNT_DETACH);
    }
    // These come after the overlays, so a folder inside a writable one lands on top of it, and
    // making a missing one changes only the overlay.
    for (const std::string &folder : isolation.empty) {
        (void) mkdir(folder.c_str(), 0755);
        if (!mounted("tmpfs", folder, "mode=0755"))
            return false;
    }
    return !(isolation.namespaces & CLONE_NEWPID) || mounted("proc", "/proc");
}

Outcome outcome_of(const std::function<void()> &body) {
    const testing::TestResult &results = *testing::UnitTest::GetInstance()->current_test_info()->result();
    const int before = results.total_part_count(); // what failed earlier isn't this body's doing
    body();
    // The child leaves through _exit(), which doesn't write out stdio buffers.
    fflush(nullptr);
    Outcome outcome = PASSED;
    // A failure ends the search and outranks a skip, while a success changes nothing: skip,
    // success, failure gives FAILED.
    for (int i = before; i < results.total_part_count() && outcome != FAILED; i++)
        outcome = results.GetTestPartResult(i).failed()    ? FAILED
                  : results.GetTestPartResult(i).skipped() ? SKIPPED
                                                           : outcome;
    return outcome;
}

// What a process ended with, as the shell puts it: signals lie above 128.
int wait_for(pid_t pid) {
    int status = 0;
    while (waitpid(pid, &status, 0) < 0 && errno == EINTR)
        ;
    // Signal 9 gives 137. With a second fork the process in between exits with that number, so it
    // reaches the parent unchanged.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

int enter_and_run(const Isolation &isolation, const std::string &scratch, const std::function<void()> &body) {
    const int namespaces = isolation.namespaces;
    if (namespaces && geteuid() != 0)
        return NOT_ALLOWED; // with a user namespace he would be root in name only
    if (namespaces && unshare(namespaces) < 0) // many containers forbid even the call that asks for nothing
        return errno == EPERM || errno == EINVAL || errno == ENOSPC ? NOT_ALLOWED : FAILED;
    if (namespaces & CLONE_NEWUSER) {
        // Having no rights in the parent user namespace any more, the process may write gid_map
        // only after giving up setgroups. Each map covers one ID: 0 inside is 0 outside.
        write_file("/proc/self/setgroups", "deny");
        write_file("/proc/self/uid_map", "0 0 1");
        write_file("/proc/self/gid_map", "0 0 1");
    }
    if (namespaces & CLONE_NEWPID) {
        // unshare() moves only later children into the new PID namespace, so the body needs
        // another fork.
        const pid_t first = fork();
        if (first != 0)
            return first < 0 ? static_cast<int>(FAILED) : wait_for(first);
        (void) prctl(PR_SET_PDEATHSIG, SIGKILL);
    }
    if ((namespaces & CLONE_NEWNS) && !make_folders(isolation, scratch))
        return NOT_ALLOWED;
    return outcome_of(body);
}

} // namespace

void run_isolated(const Isolation &isolation, const std::function<void()> &body) {
    char scratch[] = "/tmp/isolated-XXXXXX";
    // Made before the fork, so that the parent knows the name and can remove the folder
    // afterwards.
    if (!isolation.writable.empty()) {
        ASSERT_NE(mkdtemp(scratch), nullptr);
    }
    // Text still buffered would be copied by fork() and printed twice.
    fflush(nullptr);
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0)
        _exit(enter_and_run(isolation, scratch, body));
    const int outcome = wait_for(child);
    // The tmpfs was mounted only in the child's namespace; here the folder is still empty.
    if (!isolation.writable.empty())
        (void) rmdir(scratch);
    if (outcome == SKIPPED)
        GTEST_SKIP() << "see the reason above";
    if (outcome == NOT_ALLOWED)
        GTEST_SKIP() << "no right to make the namespaces or mounts of this case";
    EXPECT_EQ(outcome, PASSED)
        << "the isolated part failed; above 128: the number of the signal that ended it";
}
