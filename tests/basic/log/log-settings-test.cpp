/*
 * Checks what the log settings become after the environment is read, and after the whole setup of
 * an ordinary tool. Each case runs in a child process, so that its variables and settings don't
 * reach the next one. Result gathers the settings and the printed complaints, which lets one
 * comparison cover them together.
 */
#include "basic/log/log-settings.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <vector>

namespace {

// What the settings say after the given environment.
struct Result {
    int level;
    LogTarget target;
    bool color, tid;
    std::string complaints;

    bool operator==(const Result &) const = default;
    // GoogleTest finds this function by the argument's type and uses it to print both sides of a
    // failed comparison.
    friend void PrintTo(const Result &result, std::ostream *out) {
        *out << "level " << result.level << ", target " << log_target_to_string(result.target) << ", color "
             << result.color << ", tid " << result.tid << ", complaints " << result.complaints;
    }
};

TEST(LogSettings, Environment) {
    const struct {
        std::vector<std::pair<const char *, const char *>> environment;
        Result expected;
    } cases[] = {
        {{}, {6, LOG_TARGET_CONSOLE, false, false, ""}},
        {{{"CORVANE_LOG_TARGET", "null"}, {"CORVANE_LOG_LEVEL", "notice"}, {"CORVANE_LOG_TID", "1"}},
         {5, LOG_TARGET_NULL, false, true, ""}},
        {{{"CORVANE_LOG_TARGET", "x"},
          {"CORVANE_LOG_LEVEL", "8"},
          {"CORVANE_LOG_TID", "?"},
          {"CORVANE_LOG_COLOR", "yes"}},
         {6, LOG_TARGET_CONSOLE, true, false,
          "Failed to parse log target 'x'. Ignoring.\nFailed to parse log level '8'. Ignoring.\n"
          "Failed to parse log tid '?'. Ignoring.\n"}},
    };
    for (const auto &[environment, expected] : cases)
        run_in_child([&] {
            // These are the values that remain when a variable is missing or bad. In the last case
            // three bad values leave level 6, the console and no thread ids, and the good colour
            // setting still takes effect.
            log_set_target(LOG_TARGET_CONSOLE);
            log_set_max_level(LOG_INFO);
            log_show_tid(false);
            unsetenv("CORVANE_EXEC_PID");
            for (const auto &[name, value] : environment)
                setenv(name, value, true);
            // Reads the environment, so it has to come before the settings are asked for.
            const std::string complaints = errors_of(log_parse_environment);
            EXPECT_EQ((Result{log_get_max_level(), log_get_target(), log_get_show_color(), log_get_show_tid(),
                              complaints}),
                      expected);
        });
}

TEST(LogSettings, SetupOfAnOrdinaryTool) {
    // An empty string means that the variable stays unset, and then colours are expected to be on.
    for (const char *color : {"", "no"})
        run_in_child([&] {
            unsetenv("CORVANE_EXEC_PID");
            unsetenv("JOURNAL_STREAM");
            setenv("CORVANE_PROC_CMDLINE", "corvane.log_target=null", true); // not meant for a tool
            if (*color)
                setenv("CORVANE_LOG_COLOR", color, true);
            log_setup();
            // The command line asks for the null target; staying on the console shows that it was
            // ignored.
            EXPECT_TRUE(log_on_console());
            EXPECT_EQ(log_get_show_color(), !*color);
        });
}

} // namespace
