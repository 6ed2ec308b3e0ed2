/*
 * Checks how execute_directories() runs the programs of two folders: which of two equal names
 * counts, what exit statuses and flags do to the rest, how a time limit ends a run and how printed
 * variables reach the next program. The fixture writes shell scripts into a scratch folder, and
 * the tests learn from their shared log what ran and in which order. The tests after the fixture's
 * own check helpers directly, without running programs.
 */
#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "shared/process/directory-runs.h"
#include "tests/support/captured-output.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using testing::HasSubstr;
using testing::Not;

// Two directories of programs that write down that they ran.
class DirectoryRuns : public testing::Test {
protected:
    // The name includes the folder, as in "etc/a". The script sets log to an absolute path first,
    // so the commands can write to $log from any working directory.
    void program(const std::string &name, const std::string &commands) {
        const std::string path =
            folder.file(name, "#!/bin/sh\nlog=" + folder.path("log") + "\n" + commands + "\n");
        ASSERT_EQ(chmod(path.c_str(), 0755), 0);
    }
    int run(ExecDirFlags flags = {}, usec_t timeout = 20 * USEC_PER_SEC, char **argv = nullptr,
            char **envp = nullptr) {
        return execute_directories(directories.get(), timeout, nullptr, nullptr, argv, envp, flags);
    }
    // A log that was never written reads as empty, so a test can compare it even if nothing ran.
    std::string log() { return folder.has("log") ? text_of_file(folder.path("log")) : ""; }

    // Has to stay above directories, which is built from it: members are initialized in the order
    // of their declaration.
    ScratchFolder folder;
    // The order gives the rank: a name in etc hides the same name in usr.
    OwnedStrings directories = strv_new(folder.folder("etc").c_str(), folder.folder("usr").c_str());
};

TEST_F(DirectoryRuns, EarlierNamesHideLaterOnes) {
    EXPECT_EQ(run(), 0);
    program("etc/a", "echo etc/a $# $1 $WORD >> $log");
    program("usr/a", "echo usr/a >> $log");
    program("usr/b", "echo usr/b >> $log");
    // A link to /dev/null runs nothing itself but still hides usr/c. The empty executable etc/e
    // does the same to usr/e.
    folder.link("etc/c", "/dev/null");
    program("usr/c", "echo usr/c >> $log");
    program("etc/d", "echo etc/d >> $log");
    folder.file("etc/e");
    ASSERT_EQ(chmod(folder.path("etc/e").c_str(), 0755), 0);
    program("usr/e", "echo usr/e >> $log");
    // It isn't made executable, so it must not show up in the log.
    folder.file("usr/plain", "echo plain >> $log");

    // The first word gives way to the program's own name, so the script counts one argument, and
    // its blank doesn't split it.
    OwnedStrings argv = strv_new("replaced", "one argument"), envp = strv_new("WORD=hello");
    EXPECT_EQ(run({}, USEC_INFINITY, argv.get(), envp.get()), 0);
    // Sorted by name across both folders, which puts usr/b between etc/a and etc/d.
    EXPECT_EQ(log(), "etc/a 1 one argument hello\nusr/b\netc/d\n");
    // The variables are meant for the programs and must not stay behind in the caller.
    EXPECT_EQ(getenv("WORD"), nullptr);
}

TEST_F(DirectoryRuns, ExitStatus) {
    program("usr/a", "echo a >> $log; exit $STATUS");
    program("usr/b", "echo b >> $log");
    const struct {
        const char *status;
        // Without flags the first failure ends the run and its status is the result. Status 77
        // ends it as well, but with EXEC_DIR_SKIP_REMAINING that counts as success.
        ExecDirFlags flags;
        int result;
        // Null for parallel runs, where the order of the lines isn't fixed.
        const char *log;
    } cases[] = {{"STATUS=0", {}, 0, "a\nb\n"},
                 {"STATUS=7", {}, 7, "a\n"},
                 {"STATUS=7", EXEC_DIR_IGNORE_ERRORS, 0, "a\nb\n"},
                 {"STATUS=77", {}, 77, "a\n"},
                 {"STATUS=77", EXEC_DIR_SKIP_REMAINING, 0, "a\n"},
                 {"STATUS=7", EXEC_DIR_PARALLEL, 7, nullptr},
                 {"STATUS=7", EXEC_DIR_PARALLEL | EXEC_DIR_IGNORE_ERRORS, 0, nullptr}};
    for (const auto &[status, flags, result, expected] : cases) {
        // The scripts append, so lines of the previous case would spoil the comparison.
        unlink(folder.path("log").c_str());
        OwnedStrings envp = strv_new(status);
        EXPECT_EQ(run(flags, USEC_INFINITY, nullptr, envp.get()), result) << status << " " << flags;
        if (expected) {
            EXPECT_EQ(log(), expected) << status << " " << flags;
        }
    }
}

TEST_F(DirectoryRuns, TimeLimitEndsEverything) {
    // exec keeps the PID, so the number that the shell writes is also that of the sleep which the
    // limit has to end.
    program("usr/a", "echo $CORVANE_EXEC_PID $$ >> $log; exec sleep 100");
    EXPECT_LT(run(EXEC_DIR_SET_EXEC_PID, USEC_PER_SEC / 2), 0);
    int own = 0, announced = 1;
    ASSERT_EQ(sscanf(log().c_str(), "%d %d", &announced, &own), 2);
    EXPECT_EQ(own, announced);
    // The program may outlive the call for a moment, so its end is waited for.
    EXPECT_TRUE(wait_until([&] {
        const std::string state = text_of_file("/proc/" + std::to_string(own) + "/stat");
        return state.empty() || state.find(") Z") != std::string::npos; // a zombie, whose reaper may be slow
    }));

    // A limit beyond what an alarm can hold is still a limit, not none and not zero.
    program("usr/a", "true");
    EXPECT_EQ(run({}, USEC_INFINITY - 1), 0);
}

TEST_F(DirectoryRuns, GathersVariables) {
    program("usr/a", "echo FOO=1; echo 'BAR=two  words '; echo 9X=1");
    program("usr/b", "echo \"$FOO $BAR\" >> $log; echo BAR=3");
    OwnedStrings environment = strv_new("OLD=value", "FOO=0");
    // Gathering may replace the array, so the owner lets go of it here and takes back whatever
    // block points to afterwards.
    char **block = environment.release();
    // The three gathering steps work on the same array through the same address.
    void *userdata[] = {&block, &block, &block};
    int r = -1;
    const std::string errors = errors_of([&] {
        r = execute_directories(directories.get(), 20 * USEC_PER_SEC, gather_environment, userdata, nullptr,
                                nullptr, {});
    });
    environment.reset(block);
    EXPECT_EQ(r, 0);
    // A name can't begin with a digit. The message leaves out the value.
    EXPECT_THAT(errors, HasSubstr("Invalid variable assignment \"9X=...\", ignoring."));
    // usr/b already sees what usr/a printed: the double blank inside is kept, the one at the end
    // is gone.
    EXPECT_EQ(log(), "1 two  words\n");
    // FOO=1 replaces the old FOO=0 and the later BAR=3 replaces usr/a's value. Both lists are
    // sorted because the order doesn't matter.
    const OwnedStrings expected = strv_new("OLD=value", "FOO=1", "BAR=3");
    strv_sort(environment.get());
    strv_sort(expected.get());
    EXPECT_TRUE(strv_equal(environment.get(), expected.get())) << strv_join(environment.get(), "|").get();
}

// What comes back from the child is judged line by line: good ones count, the first bad one is the result.
TEST(GatherEnvironment, ConsumesWhatItUnderstands) {
    ScratchFolder folder;
    const std::string path = folder.file("lines", "env=A=1\nbad\nenv=B=x\\n\n");
    char **block = nullptr;
    // "bad" lacks the env= prefix and makes the result -EINVAL, but the line after it still
    // counts, with its \n turned into a real line feed.
    EXPECT_EQ(gather_environment_consume(open(path.c_str(), O_RDONLY | O_CLOEXEC), &block), -EINVAL);
    const OwnedStrings environment(block), expected = strv_new("A=1", "B=x\n");
    EXPECT_TRUE(strv_equal(environment.get(), expected.get()));
    // An error passed in place of a descriptor comes back unchanged.
    EXPECT_EQ(gather_environment_consume(-EBADF, &block), -EBADF);
}

TEST(ExecCommandFlags, Names) {
    char **names = nullptr;
    // 0x9 is 0x8 | 0x1, two flags and so two names.
    ASSERT_EQ(exec_command_flags_to_strv(static_cast<ExecCommandFlags>(0x9), &names), 0);
    const OwnedStrings owned(names), expected = strv_new("ignore-failure", "ambient");
    EXPECT_TRUE(strv_equal(owned.get(), expected.get()));
    // Starts with another flag to show that the result replaces the old value and isn't added to
    // it.
    ExecCommandFlags flags = EXEC_COMMAND_NO_SETUID;
    EXPECT_EQ(exec_command_flags_from_strv(owned.get(), &flags), 0);
    EXPECT_EQ(flags, 0x9);
    const OwnedStrings unknown = strv_new("ambient", "other");
    // One unknown name spoils the list, and flags keeps its value although "ambient" came first.
    EXPECT_EQ(exec_command_flags_from_strv(unknown.get(), &flags), -EINVAL);
    EXPECT_EQ(flags, 0x9);
    // A single unknown bit is refused even beside a known one, as in 0x21, while a negative value
    // is handed back as the error it is.
    for (const int bad : {0x20, 0x21, -EPERM})
        EXPECT_EQ(exec_command_flags_to_strv(static_cast<ExecCommandFlags>(bad), &names),
                  bad < 0 ? bad : -EINVAL);
    EXPECT_EQ(exec_command_flags_to_strv({}, &names), 0);
    // No flags give a null list and no error.
    EXPECT_EQ(names, nullptr);
}

// A call that succeeded would replace the test program itself, so each line has something to
// refuse: the descriptor, the path, the empty argument list or the missing file.
TEST(FexecveOrExecve, RefusesWithoutRunning) {
    char name[] = "true", *argv[] = {name, nullptr}, *none[] = {nullptr};
    EXPECT_EQ(fexecve_or_execve(-1, "/bin/true", argv, none), -EBADF);
    EXPECT_EQ(fexecve_or_execve(0, "", argv, none), -EINVAL);
    EXPECT_EQ(fexecve_or_execve(0, "/bin/true", none, none), -EINVAL);
    EXPECT_EQ(fexecve_or_execve(0, "/nowhere", argv, none), -ENOENT);
}

} // namespace
