/*
 * Checks how members of control groups are listed, counted and killed. Most cases start children
 * in named groups inside run_in_own_groups, call one function, and learn from signal_that_ended
 * how each child ended. Plain files stand in for the kernel in two places: a text read as a member
 * list, and a tmpfs laid out like a legacy hierarchy. Sending a signal does not wait, so a child's
 * end has to be collected before a test relies on its group being empty.
 */
#include "basic/cgroup/members.h"

#include "basic/collections/hash-containers.h"
#include "basic/io/streams.h"
#include "basic/process/process-reference.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/own-groups.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <atomic>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr CGroupFlags NO_FLAGS{};

int count_call(const PidRef *, int, void *userdata) { return ++*static_cast<int *>(userdata); }

TEST(GroupMembers, Listed) {
    const ScratchFolder folder;
    // Seven lines, each a case of its own: 17 and 2147483647, the largest pid_t, are read; 0,
    // 2147483648, x and a number of 80 digits give -EIO; the last 5 is read although no newline
    // follows it.
    const std::string path =
        folder.file("procs", "17\n0\n2147483647\n2147483648\nx\n" + std::string(80, '1') + "\n5");
    const OwnedStream file(fopen(path.c_str(), "re"));
    for (const auto &[result, expected] : std::initializer_list<std::pair<int, pid_t>>{{1, 17},
                                                                                       {-EIO, 17},
                                                                                       {1, 2147483647},
                                                                                       {-EIO, 2147483647},
                                                                                       {-EIO, 2147483647},
                                                                                       {-EIO, 2147483647},
                                                                                       {1, 5},
                                                                                       {0, 0}}) {
        // Static, so that the value lasts from one round to the next. A failed read leaves it
        // alone (17 stays after the line with 0), while the end of the list sets it to 0.
        static pid_t pid;
        EXPECT_EQ(cg_read_pid(file.get(), &pid), result);
        EXPECT_EQ(pid, expected);
    }

    run_in_own_groups([] {
        make_group("/a/b");
        const pid_t child = start_in_group("/a");
        OwnedStream processes;
        ASSERT_EQ(cg_enumerate_processes("_corvane", "/a", Out(processes)), 0);
        OwnedPidRef process;
        EXPECT_EQ(cg_read_pidref(processes.get(), &process), 1);
        EXPECT_EQ(process.pid, child);

        OwnedDirectory groups;
        ASSERT_EQ(cg_enumerate_subgroups("_corvane", "/a", Out(groups)), 0);
        OwnedString name;
        EXPECT_EQ(cg_read_subgroup(groups.get(), Out(name)), 1);
        EXPECT_STREQ(name.get(), "b");
        EXPECT_EQ(cg_read_subgroup(groups.get(), Out(name)), 0);
        EXPECT_EQ(name.get(), nullptr);

        // A list that outlives its group.
        ASSERT_EQ(cg_enumerate_processes("_corvane", "/a/b", Out(processes)), 0);
        EXPECT_EQ(cg_rmdir("_corvane", "/a/b"), 0);
        pid_t pid;
        // Nothing can be read from the list of a removed group; that counts as its end, not as an
        // error.
        EXPECT_EQ(cg_read_pid(processes.get(), &pid), 0);
    });
}

TEST(GroupMembers, EmptyGroups) {
    run_in_own_groups([] {
        make_group("/a/b");
        const auto answers = [](const char *group) {
            return std::pair(cg_is_empty("_corvane", group), cg_is_empty_recursive("_corvane", group));
        };
        EXPECT_EQ(answers("/a"), std::pair(1, 1));
        EXPECT_EQ(answers("/none"), std::pair(1, 1));
        EXPECT_EQ(cg_is_empty_recursive("_corvane", "/"), 0);
        const pid_t child = start_in_group("/a/b");
        // The child sits in /a/b, so /a itself is empty while its subtree is not.
        EXPECT_EQ(answers("/a"), std::pair(1, 0));
        EXPECT_EQ(answers("/a/b"), std::pair(0, 0));
        EXPECT_EQ(cg_rmdir("_corvane", "/a/b"), -EBUSY);
        kill(child, SIGKILL);
        // kill only sends the signal. The wait makes sure that the child has left the group before
        // it is removed.
        signal_that_ended(child);
        EXPECT_EQ(cg_rmdir("_corvane", "/a/b"), 0);
        EXPECT_EQ(cg_rmdir("_corvane", "/a/b"), 0);
    });
    // Here the groups are plain folders on a tmpfs, so no kernel keeps count of the members. The
    // answer has to come from the cgroup.procs files below /a.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [] {
        std::filesystem::create_directories("/sys/fs/cgroup");
        ASSERT_EQ(mount("tmpfs", "/sys/fs/cgroup", "tmpfs", 0, nullptr), 0);
        for (const char *group : {"", "/a", "/a/b", "/a/c"}) {
            std::filesystem::create_directories(std::string("/sys/fs/cgroup/corvane") + group);
            std::ofstream(std::string("/sys/fs/cgroup/corvane") + group + "/cgroup.procs") << "";
        }
        EXPECT_EQ(cg_is_empty_recursive("_corvane", "/a"), 1);
        // The kernel lists a process that the reader's PID namespace cannot name as 0. cg_read_pid
        // answers -EIO to such a line, which must not be mistaken for an empty list.
        std::ofstream("/sys/fs/cgroup/corvane/a/c/cgroup.procs") << "0\n";
        EXPECT_EQ(cg_is_empty_recursive("_corvane", "/a"), 0) << "somebody of another PID namespace is there";
    });
}

TEST(GroupMembers, KilledOnceEach) {
    run_in_own_groups([] {
        const pid_t children[] = {start_in_group("/a"), start_in_group("/a"), start_in_group("/a/b/c")};
        const auto before = open_descriptors();
        int calls = 0;
        EXPECT_EQ(cg_kill("/none", SIGKILL, NO_FLAGS, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(cg_kill_recursive("/none", SIGKILL, CGROUP_REMOVE, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(cg_kill("/a/b", SIGKILL, NO_FLAGS, nullptr, count_call, &calls), 0);
        EXPECT_EQ(calls, 0);

        // One is spared by the set.
        OwnedSet signalled;
        ASSERT_GE(set_ensure_put(InOut(signalled), nullptr, number_pointer(children[1])), 0);
        // A stopped process does not act on SIGTERM until it is continued, so without
        // CGROUP_SIGCONT children[0] would not end.
        kill(children[0], SIGSTOP);
        EXPECT_GT(cg_kill_recursive("/a", SIGTERM, CGROUP_SIGCONT, signalled.get(), count_call, &calls), 0);
        EXPECT_EQ(calls, 2);
        // The spared child's number was in the set before, and the two that were signalled have
        // been added.
        EXPECT_EQ(set_size(signalled.get()), 3u);
        EXPECT_EQ(signal_that_ended(children[0]), SIGTERM);
        EXPECT_EQ(signal_that_ended(children[2]), SIGTERM);
        EXPECT_EQ(signal_that_ended(children[1], false), -1);
        // All three numbers are in the set now, so nobody is signalled. The spared child keeps /a
        // in use, and CGROUP_REMOVE does not turn that into an error.
        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, CGROUP_REMOVE, signalled.get(), nullptr, nullptr), 0);

        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, NO_FLAGS, nullptr, nullptr, nullptr), 1);
        EXPECT_EQ(signal_that_ended(children[1]), SIGKILL);
        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, CGROUP_REMOVE, nullptr, nullptr, nullptr), 0);
        EXPECT_FALSE(std::filesystem::exists("/sys/fs/cgroup/a"));
        EXPECT_EQ(open_descriptors(), before);
    });
}

TEST(GroupMembers, TheCallerCanSpareItself) {
    run_in_own_groups([] {
        const pid_t killer = start_in_group("/a", [] {
            // With a second thread in the killer, sparing has to go by process and not merely by
            // the thread that calls.
            std::thread([] { sleep(60); }).detach(); // threads are listed, too
            const pid_t other = start_in_group("/a");
            const int r = cg_kill("/a", SIGKILL, CGROUP_IGNORE_SELF, nullptr, nullptr, nullptr);
            _exit(r == 1 && signal_that_ended(other) == SIGKILL ? 0 : 1);
        });
        int status;
        ASSERT_EQ(waitpid(killer, &status, 0), killer);
        // A raw status of 0 is a normal exit with code 0. Had the killer hit itself, SIGKILL would
        // show up here.
        EXPECT_EQ(status, 0);
    });
}

// The threads of a killed process stay listed for a while, and those of a spared one must not bring it down.
TEST(GroupMembers, ProcessesWithThreads) {
    run_in_own_groups([] {
        const auto run_threads = [] {
            for (int i = 0; i < 40; i++)
                std::thread([] { sleep(60); }).detach();
            sleep(60);
        };
        const auto wait_for_threads = [](pid_t pid) {
            const std::string folder = "/proc/" + std::to_string(pid) + "/task";
            // The 40 threads and the main one make 41 entries.
            wait_until([&] { return std::distance(std::filesystem::directory_iterator(folder), {}) == 41; });
        };
        const pid_t spared = start_in_group("/a", run_threads);
        wait_for_threads(spared);
        OwnedSet signalled;
        ASSERT_GE(set_ensure_put(InOut(signalled), nullptr, number_pointer(spared)), 0);
        for (int round = 0; round < 10; round++) {
            const pid_t child = start_in_group("/a", run_threads);
            wait_for_threads(child);
            EXPECT_EQ(cg_kill("/a", SIGKILL, NO_FLAGS, signalled.get(), nullptr, nullptr), 1);
            EXPECT_EQ(signal_that_ended(child), SIGKILL);
        }
        EXPECT_EQ(signal_that_ended(spared, false), -1);
    });
}

// A group of threads lists no processes, but those that the threads belong to are meant.
TEST(GroupMembers, GroupsOfThreads) {
    run_in_own_groups([] {
        const auto start_with_thread_below = [] {
            return start_in_group("/a", [] {
                std::thread([] {
                    // The group has to become threaded before one thread can move in apart from
                    // its process. Writing 0 then moves the thread that writes, while the main
                    // thread stays in /a.
                    std::ofstream(make_group("/a/threads") + "/cgroup.type") << "threaded" << std::flush;
                    std::ofstream("/sys/fs/cgroup/a/threads/cgroup.threads") << 0 << std::flush;
                    sleep(60);
                }).detach();
                sleep(60);
            });
        };
        const auto wait_for_thread = [] {
            wait_until([] { return text_of_file("/sys/fs/cgroup/a/threads/cgroup.threads") != ""; });
        };
        pid_t child = start_with_thread_below();
        wait_for_thread();
        EXPECT_EQ(cg_kill("/a/threads", SIGKILL, NO_FLAGS, nullptr, nullptr, nullptr), 1);
        EXPECT_EQ(signal_that_ended(child), SIGKILL);

        child = start_with_thread_below();
        wait_for_thread();
        int calls = 0;
        EXPECT_EQ(cg_kill_recursive("/a", SIGTERM, NO_FLAGS, nullptr, count_call, &calls), 1);
        // The process can be found through /a and through /a/threads, but is signalled once.
        EXPECT_EQ(calls, 1);
        EXPECT_EQ(signal_that_ended(child), SIGTERM);
    });
}

TEST(GroupMembers, ForkingProcessesDieOut) {
    run_in_own_groups([] {
        // Orphaned descendants are handed to this process, so the waitpid loop below can collect
        // them after their parents have ended.
        prctl(PR_SET_CHILD_SUBREAPER, 1);
        // Each process starts another and ends, or waits, up to a number that no healthy test reaches.
        auto *left = static_cast<std::atomic<int> *>(mmap(
            nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        *left = 2000;
        // The counter lies in shared memory, as after a fork an ordinary variable would be a
        // separate copy in each process.
        for (int i = 0; i < 4; i++)
            (void) start_in_group("/a", [left, i] {
                while (left->fetch_sub(1) > 0) {
                    // The parent drops out here, while the child sleeps for a millisecond and
                    // takes the next turn. With i of 1 or 3 the parent ends; with 0 or 2 it stays
                    // as one more process to kill.
                    if (fork() != 0) {
                        if (i % 2)
                            _exit(0);
                        pause();
                    }
                    usleep(1000);
                }
            });
        usleep(2000);
        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, CGROUP_IGNORE_SELF, nullptr, nullptr, nullptr), 1);
        // waitpid fails once no child is left, which ends the loop.
        while (waitpid(-1, nullptr, 0) > 0)
            ;
        EXPECT_GT(*left, 0) << "the processes ended by themselves";
        EXPECT_EQ(cg_is_empty("_corvane", "/a"), 1);
    });
}

TEST(GroupMembers, NobodyHidesInDeepGroups) {
    run_in_own_groups([] {
        make_group("/init.scope");
        std::string deep = "/a";
        for (int i = 0; i < 110; i++)
            deep += "/b";
        make_group(deep);
        for (const int signal : {SIGTERM, SIGKILL}) // there is nobody to wait for
            EXPECT_EQ(cg_kill_recursive("/a", signal, CGROUP_IGNORE_SELF, nullptr, nullptr, nullptr), 0);
        const pid_t child = start_in_group(deep);
        // The answer 1 says that somebody is there, not that the signal ended him: such a child
        // dies of SIGTERM in KilledOnceEach, but this one lives on until SIGKILL.
        EXPECT_EQ(cg_kill_recursive("/a", SIGTERM, CGROUP_IGNORE_SELF, nullptr, nullptr, nullptr), 1);
        EXPECT_EQ(kill(child, 0), 0);
        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, CGROUP_IGNORE_SELF, nullptr, nullptr, nullptr), 1);
        EXPECT_EQ(signal_that_ended(child), SIGKILL);
    });
}

TEST(GroupMembers, NobodyHidesBehindLongNames) {
    run_in_own_groups([] {
        make_group("/init.scope");
        const std::string place = make_group("/a"), name(200, 'b');
        const pid_t child = start_in_group("/a/c");
        ASSERT_EQ(chdir(place.c_str()), 0);
        // 30 names of 200 characters with their slashes make 6030, more than the 4096 that a path
        // in one system call may have. So the test walks down with relative names, and moves the
        // child the same way.
        for (int i = 0; i < 30; i++)
            ASSERT_TRUE(mkdir(name.c_str(), 0755) == 0 && chdir(name.c_str()) == 0) << i;
        std::ofstream("cgroup.procs") << child << std::flush;
        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, CGROUP_IGNORE_SELF, nullptr, nullptr, nullptr), 1);
        EXPECT_EQ(signal_that_ended(child), SIGKILL);
        // Climbs a level and removes the group just left, until the root has none of that name.
        // The child must have ended first, or its group could not be removed.
        while (chdir("..") == 0 && rmdir(name.c_str()) == 0)
            ;
    });
}

TEST(GroupMembers, KilledByTheKernel) {
    run_in_own_groups([] { EXPECT_EQ(cg_kill_kernel_sigkill("/a"), -EOPNOTSUPP); });
    run_in_own_groups([] {
        // The case above lacks this group and gets -EOPNOTSUPP. With it, cg_kill_recursive answers
        // 0 after killing the child, not 1 as for the deep group, and a missing group gives
        // -ENOENT instead of 0.
        make_group("/init.scope");
        const pid_t child = start_in_group("/a/b");
        EXPECT_EQ(cg_kill_recursive("/a", SIGKILL, CGROUP_REMOVE, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(signal_that_ended(child), SIGKILL);
        EXPECT_EQ(cg_kill_recursive("/none", SIGKILL, NO_FLAGS, nullptr, nullptr, nullptr), -ENOENT);
    });
}

} // namespace
