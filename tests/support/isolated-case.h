#pragma once
// Runs part of a test in a child process, in namespaces and folders of its own.
// Whatever fails there fails the test, and a skip there skips it.
#include <functional>
#include <sched.h>
#include <string>
#include <vector>

struct Isolation {
    int namespaces = 0; // CLONE_NEWNS | CLONE_NEWPID | …; the body is process 1 of a new PID namespace
    std::vector<std::string>
        empty{}; // folders that start as an empty tmpfs; one that is missing is made there
    std::vector<std::string>
        writable{}; // folders that may be changed freely: the changes vanish with the case
};

void run_isolated(const Isolation &isolation, const std::function<void()> &body);

// Only a process of its own: for settings and limits that can't be taken back.
inline void run_in_child(const std::function<void()> &body) { run_isolated({}, body); }
