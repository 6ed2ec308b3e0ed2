#pragma once
// The real service manager as process 1 of namespaces of its own, with unit files of the test's own:
//     in_small_machine([](SmallMachine &machine) {
//         machine.unit("a.service", "[Service]\nExecStart=/bin/sh -c 'echo hello > /srv/a'\n");
//         machine.boot("a.service");
//         EXPECT_TRUE(machine.writes("a", "hello"));
// Services find the machine's folder at /srv.
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <functional>
#include <string>
#include <sys/types.h>
#include <vector>

constexpr char MACHINE_ID[] = "0123456789abcdef0123456789abcdef"; // when it has none in /etc

class SmallMachine {
public:
    // The controllers whose hierarchies the machine has beside the manager's own, by their mount options.
    explicit SmallMachine(const std::vector<std::string> &hierarchies);
    ~SmallMachine(); // pulls the plug

    void unit(const std::string &name, const std::string &text);
    // Starts the manager, whose default target pulls in these units.
    void boot(const std::string &units);

    std::string log_target = "console"; // logs() needs that
    // Takes from the manager what a container does, before it starts.
    std::function<void()> confine = [] {};

    // Whether a file holds the text at last.
    bool writes(const std::string &file, const std::string &text);
    std::string text(const std::string &file) const { return text_of_file(folder.path(file)); }
    bool logs(const std::string &text) { return writes("log", text); }
    // Whether a file goes away: messages come before what they tell of.
    bool loses(const std::string &path);
    void send(int signal);
    // As a program of the machine, which sees its files and processes.
    void inside(const std::function<void()> &body);
    // How process 1 ended: the signal, or the exit status below 0. "Power off" is SIGINT, "reboot" SIGHUP.
    int end();

    const ScratchFolder folder;

private:
    const std::vector<std::string> &hierarchies_;
    pid_t manager_ = 0;
};

void in_small_machine(const std::function<void(SmallMachine &)> &body,
                      const std::vector<std::string> &hierarchies = {});
