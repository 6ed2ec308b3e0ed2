/*
 * Checks how a process renames itself and how it judges the way it was called. A new name appears
 * in the kernel's task name, in the command line and in the old argument memory, so each renaming
 * is looked up in all three. The invocation tests feed made-up environment values and argument
 * lists to the functions that read them.
 */
#include "basic/process/capabilities.h"
#include "basic/process/invocation.h"
#include "basic/process/title.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

#include <linux/capability.h>

namespace {

// What other processes see.
std::string command_line() {
    // The arguments are separated by null bytes; what precedes the first one is the program name.
    std::string text = text_of_file("/proc/self/cmdline");
    return text.substr(0, text.find('\0'));
}
std::string task_name() {
    const std::string text = text_of_file("/proc/self/comm");
    return text.substr(0, text.find('\n'));
}

TEST(ProcessTitle, ShownEverywhere) {
    run_in_child([] {
        char program[] = "/usr/bin/program-of-some-length", option[] = "--secret", value[] = "word";
        char *arguments[] = {program, option, value, nullptr};
        // Renaming overwrites the saved arguments, so they point to writable local arrays here.
        saved_argc = 3;
        saved_argv = arguments;
        // Moving the command line to larger memory needs this capability. Without it the full name
        // cannot be expected there, and that check is left out.
        const bool moves = have_effective_cap(CAP_SYS_RESOURCE) > 0;
        const std::string very_long(10000, 'x');
        const struct {
            std::string name;
            // 1 if the name fits the 15 characters of a task name, 0 if it was cut somewhere. The
            // steps go from 10000 characters to 7 and then to 10001, so the space must serve
            // shorter and longer names in turn.
            int result;
        } steps[] = {{"(exactly-15-ch)", 1},
                     {"(exactly-16-chr)", 0},
                     {very_long, 0},
                     {"(short)", 1},
                     {very_long + "y", 0}};
        for (const auto &[name, result] : steps) {
            EXPECT_EQ(rename_process(name.c_str()), result) << name.substr(0, 20);
            EXPECT_EQ(task_name(), name.substr(0, 15));
            if (moves) {
                EXPECT_TRUE(command_line() == name) << name.size();
            }
            // The old memory does not grow: of the 10000 characters only those that fit into the
            // program's own array are kept.
            EXPECT_EQ(std::string(program), name.substr(0, strlen(program)));
            // The other arguments are wiped, so a password given there does not stay visible.
            EXPECT_STREQ(option, "");
            EXPECT_STREQ(value, "");
        }
    });
}

TEST(ProcessTitle, Refused) {
    EXPECT_EQ(rename_process(""), -EINVAL);
    EXPECT_EQ(rename_process(nullptr), -EINVAL);
    // Only the main thread may rename the process.
    std::thread([] { EXPECT_EQ(rename_process("(thread)"), -EPERM); }).join();
}

TEST(Invocation, ByTheManager) {
    const std::string own = std::to_string(getpid());
    for (const auto &[value, expected] : std::initializer_list<std::pair<const char *, bool>>{
             {"*", true}, {own.c_str(), true}, {"1", false}, {"nonsense", false}, {"", false}}) {
        setenv("CORVANE_EXEC_PID", value, 1);
        EXPECT_EQ(invoked_by_corvane(), expected) << value;
    }
    unsetenv("CORVANE_EXEC_PID");
    EXPECT_FALSE(invoked_by_corvane());
}

TEST(Invocation, ArgumentsAndName) {
    const auto looks_like_help = [](std::vector<const char *> arguments) {
        arguments.push_back(nullptr);
        // The closing null pointer is not part of the argument count.
        return argv_looks_like_help(static_cast<int>(arguments.size()) - 1,
                                    const_cast<char **>(arguments.data()));
    };
    EXPECT_TRUE(looks_like_help({"tool"}));
    EXPECT_TRUE(looks_like_help({"tool", "help"}));
    EXPECT_TRUE(looks_like_help({"tool", "start", "-h"}));
    // A bare "help" counts only directly after the program name, unlike "-h".
    EXPECT_FALSE(looks_like_help({"tool", "start", "help"}));

    const auto named = [](const char *name, const char *token) {
        char *arguments[] = {const_cast<char *>(name), nullptr};
        return invoked_as(arguments, token);
    };
    EXPECT_TRUE(named("/sbin/reboot", "reboot"));
    // Only the last part of the path is compared, not a folder that happens to bear the name.
    EXPECT_FALSE(named("/reboot/halt", "reboot"));
    EXPECT_FALSE(named("", "reboot"));
    EXPECT_FALSE(named("/sbin/reboot", ""));
}

} // namespace
