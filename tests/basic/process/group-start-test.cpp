/*
 * Starts shells directly in control groups and checks that the caller is not held up by a frozen
 * one. A first shell is started in the frozen group /cold, and while it hangs there, its arguments
 * are overwritten and a hundred others run in /warm. Only then is /cold thawed, and its shell must
 * still carry out the command it was given.
 */
#include "basic/process/group-start.h"

#include "tests/support/own-groups.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/kcmp.h>
#include <string.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

static int exit_status(pid_t pid) {
    int status = -1;
    EXPECT_EQ(waitpid(pid, &status, 0), pid);
    // A death by signal becomes a negative number, such as -9 for SIGKILL, and so can't be taken
    // for an exit status.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

// The caller goes on at once, and may do with its memory what it likes.
TEST(GroupStart, WaitsForNoFrozenGroup) {
    run_in_own_groups([] {
        const ScratchFolder folder;
        const std::string group = make_group("/cold"), seen = folder.path("seen");
        const int directory = open(group.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
        // Must be written before the start: the new process then can't run a step until the 0
        // below thaws the group.
        std::ofstream(group + "/cgroup.freeze") << 1 << std::flush;
        std::string command = "cat /proc/self/cgroup > $seen; exit 7", variable = "seen=" + seen;
        char *arguments[] = {const_cast<char *>("sh"), const_cast<char *>("-c"), command.data(), nullptr},
             *environment[] = {variable.data(), nullptr};
        pid_t cold, other;
        ASSERT_EQ(start_in_group(directory, "/bin/sh", arguments, environment, &cold), 0);
        // Whoever ends one of several processes for lack of memory ends all that share it.
        EXPECT_NE(syscall(SYS_kcmp, getpid(), cold, KCMP_VM, 0, 0), 0);
        // The frozen process has not run its shell yet. If it still read the caller's memory, it
        // would find only x's here and neither exit with 7 nor write the file.
        memset(command.data(), 'x', command.size());
        memset(variable.data(), 'x', variable.size());
        command = "exit 3";
        arguments[2] = command.data();
        const int root = open(make_group("/warm").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
        for (int i = 0; i < 100; i++) {
            ASSERT_EQ(start_in_group(root, "/bin/sh", arguments, environment, &other), 0);
            EXPECT_EQ(exit_status(other), 3);
        }
        ASSERT_EQ(start_in_group(root, "/nowhere", arguments, environment, &other), 0);
        // The start itself succeeded, since it doesn't wait for the program to be executed. The
        // failure shows only in the exit status.
        EXPECT_EQ(exit_status(other), 203);
        // 0 means that the child exists but has not ended.
        EXPECT_EQ(waitpid(cold, nullptr, WNOHANG), 0);
        std::ofstream(group + "/cgroup.freeze") << 0 << std::flush;
        EXPECT_EQ(exit_status(cold), 7);
        EXPECT_NE(text_of_file(seen).find("/cold\n"), std::string::npos) << text_of_file(seen);
        close(directory);
        close(root);
    });
}
