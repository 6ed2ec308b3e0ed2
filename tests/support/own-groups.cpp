/*
 * Runs a test body inside two nested isolated cases. The outer one mounts the hierarchies and
 * moves itself into fresh groups; the inner one gets a new cgroup namespace, whose roots are
 * therefore the groups joined before. The other functions make groups, start processes in them and
 * tell where a process is or how it ended. The groups are left and removed in the outer case, by
 * the destructors of OwnGroup.
 */
#include "tests/support/own-groups.h"

#include "basic/cgroup/layout.h"
#include "tests/support/isolated-case.h"
#include "tests/support/waiting.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <list>
#include <signal.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const std::string ROOT = "/sys/fs/cgroup";

bool mount_groups() {
    std::filesystem::create_directories(ROOT);
    return mount("cgroup2", ROOT.c_str(), "cgroup2", 0, nullptr) == 0;
}

bool move_here(const std::string &folder) {
    // A 0 stands for the writing process itself. The flush sends it at once, so that a refusal by
    // the kernel shows in the result.
    return bool(std::ofstream(folder + "/cgroup.procs") << 0 << std::flush);
}

void remove_groups(const std::string &folder) {
    // Groups inside go first, as rmdir refuses a group that has others below it. The files in a
    // group vanish with its folder.
    for (const auto &entry : std::filesystem::directory_iterator(folder))
        if (entry.is_directory())
            remove_groups(entry.path());
    // Processes that were killed leave their group a moment later.
    wait_until([&] { return rmdir(folder.c_str()) == 0 || errno != EBUSY; });
}

// Where this process is in one hierarchy, as long as this object lives.
class OwnGroup {
public:
    // mkdtemp makes the folder with mode 0700, so chmod opens it to other users.
    explicit OwnGroup(const std::string &root)
        : root_(root), folder_(root + "/corvane-test-XXXXXX"), made_(mkdtemp(folder_.data())),
          joined_(made_ && chmod(folder_.c_str(), 0755) == 0 && move_here(folder_)) {}
    ~OwnGroup() {
        // The process has to leave first: a group with a process in it can't be removed.
        EXPECT_TRUE(!joined_ || move_here(root_));
        if (made_)
            remove_groups(folder_);
    }
    OwnGroup(const OwnGroup &) = delete;

    explicit operator bool() const { return joined_; }

private:
    // The order of these fields counts: mkdtemp fills in the name within folder_, and only then
    // may joined_ use it.
    const std::string root_;
    std::string folder_;
    const bool made_, joined_;
};

} // namespace

void run_in_own_groups(const std::function<void()> &body, const std::vector<std::string> &hierarchies) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [&] {
        if (!mount_groups())
            GTEST_SKIP() << "mounting control groups: " << strerror(errno);
        std::list<OwnGroup> groups;
        if (!groups.emplace_back(ROOT))
            GTEST_SKIP() << "making a control group: " << strerror(errno);
        for (const std::string &options : hierarchies) {
            const std::string place = "/sys/" + options;
            std::filesystem::create_directories(place);
            if (mount("cgroup", place.c_str(), "cgroup", 0, options.c_str()) < 0)
                GTEST_SKIP() << "no hierarchy of its own for " << options << ": " << strerror(errno);
            if (!groups.emplace_back(place))
                GTEST_SKIP() << "making a control group for " << options << ": " << strerror(errno);
        }
        // This has to come after the joins, because a new cgroup namespace takes the groups of
        // that moment as its roots.
        run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWCGROUP | CLONE_NEWPID, .empty = {"/sys"}}, [&] {
            ASSERT_TRUE(mount_groups()) << strerror(errno);
            (void) cg_unified_cached(true); // an earlier case may have seen another layout
            body();
        });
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
        // The byte goes out only after the move, so the parent returns when the child is already
        // in its group.
        if (!move_here(folder) || write(ready[1], "", 1) != 1)
            _exit(EXIT_FAILURE);
        close(ready[0]);
        close(ready[1]);
        if (run)
            run();
        else
            for (;;)
                pause();
        // Leaves without the exit handlers that the child has copied from the test program.
        _exit(EXIT_SUCCESS);
    }
    // If the parent kept its writing end, the read below would wait for ever for a child that
    // failed before it wrote.
    close(ready[1]);
    char byte;
    EXPECT_EQ(read(ready[0], &byte, 1), 1) << "no process in " << group;
    close(ready[0]);
    return child;
}

std::string group_of(pid_t pid) {
    std::ifstream file("/proc/" + std::to_string(pid) + "/cgroup");
    // From "0::/a/b" the cut after three characters leaves "/a/b".
    for (std::string line; std::getline(file, line);)
        if (line.starts_with("0::"))
            return line.substr(3);
    return "none";
}

int signal_that_ended(pid_t child, bool wait) {
    int status;
    // With WNOHANG waitpid gives 0 for a child that still runs, hence -1. The call that finds the
    // child ended also reaps it, so a second one gives -1 again.
    if (waitpid(child, &status, wait ? 0 : WNOHANG) != child)
        return -1;
    return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}
