#include "tests/support/own-groups.h"

#include "basic/cgroup/layout.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const std::string ROOT = "/sys/fs/cgroup";

bool mount_groups() {
    std::filesystem::create_directories(ROOT);
    return mount("cgroup2", ROOT.c_str(), "cgroup2", 0, nullptr) == 0;
}

bool move_here(const std::string &folder) {
    return bool(std::ofstream(folder + "/cgroup.procs") << 0 << std::flush);
}

void remove_groups(const std::string &folder) {
    for (const auto &entry : std::filesystem::directory_iterator(folder))
        if (entry.is_directory())
            remove_groups(entry.path());
    // Processes that were killed leave their group a moment later.
    for (int attempt = 0; rmdir(folder.c_str()) < 0 && errno == EBUSY && attempt < 200; attempt++)
        usleep(10000);
}

} // namespace

void run_in_own_groups(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [&] {
        if (!mount_groups())
            GTEST_SKIP() << "mounting control groups: " << strerror(errno);
        const std::string own = ROOT + "/corvane-test-" + std::to_string(getpid());
        if (mkdir(own.c_str(), 0755) < 0 || !move_here(own))
            GTEST_SKIP() << "making a control group: " << strerror(errno);
        run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWCGROUP | CLONE_NEWPID, .empty = {"/sys"}}, [&] {
            ASSERT_TRUE(mount_groups()) << strerror(errno);
            (void) cg_unified_cached(true); // an earlier case may have seen another layout
            body();
        });
        EXPECT_TRUE(move_here(ROOT));
        remove_groups(own);
    });
}

std::string make_group(const std::string &group) {
    std::filesystem::create_directories(ROOT + group);
    return ROOT + group;
}

pid_t start_in_group(const std::string &group, const std::function<void()> &run) {
    const std::string folder = make_group(group);
    int ready[2];
    if (pipe(ready) < 0)
        return -1;
    const pid_t child = fork();
    if (child == 0) {
        if (!move_here(folder) || write(ready[1], "", 1) != 1)
            _exit(EXIT_FAILURE);
        close(ready[0]);
        close(ready[1]);
        if (run)
            run();
        else
            for (;;)
                pause();
        _exit(EXIT_SUCCESS);
    }
    close(ready[1]);
    char byte;
    EXPECT_EQ(read(ready[0], &byte, 1), 1) << "no process in " << group;
    close(ready[0]);
    return child;
}

std::string group_of(pid_t pid) {
    std::ifstream file("/proc/" + std::to_string(pid) + "/cgroup");
    for (std::string line; std::getline(file, line);)
        if (line.starts_with("0::"))
            return line.substr(3);
    return "none";
}

int signal_that_ended(pid_t child, bool wait) {
    int status;
    if (waitpid(child, &status, wait ? 0 : WNOHANG) != child)
        return -1;
    return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}
