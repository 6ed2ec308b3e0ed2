#pragma once
// Runs part of a test as process 1 of a system whose control groups form one hierarchy, mounted at
// /sys/fs/cgroup. Its root is a group of the test's own and vanishes with all that the test makes in it. It
// also has such a group in each of the further hierarchies, which are named by their mount options.
#include <functional>
#include <string>
#include <sys/types.h>
#include <vector>

void run_in_own_groups(const std::function<void()> &body, const std::vector<std::string> &hierarchies = {});

// The folder of a group, which is made where it is missing.
std::string make_group(const std::string &group);
// A process in a group. It runs the function, or waits until it is killed.
pid_t start_in_group(const std::string &group, const std::function<void()> &run = {});
// Where a process is, as the kernel tells: "/a/b".
std::string group_of(pid_t pid);
// The signal that ended a child; 0 when it ended by itself, -1 while it runs.
int signal_that_ended(pid_t child, bool wait = true);
