/*
 * Runs the built cilparse and cilexport through the shell and checks exit status, standard output
 * and standard error of each command line. A fixture writes small policies into a folder of its
 * own, puts the tools first in PATH and removes the folder afterwards. One table holds the cases,
 * and they run in order in the same folder, so files left by one case are there for the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include <sys/wait.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Text = testing::Matcher<std::string>;

// The write permission hangs on a tunable, so the phases can be told apart: the tree shows a
// tunableif with its branches after build, without them after resolve, and a booleanif when
// tunables are preserved. The sensitivity statements give the mls cases something to find or to
// miss.
constexpr char POLICY[] = R"((class file (read write))
(classorder (file))
(sid kernel)
(sidorder (kernel))
(user system_u)
(role object_r)
(type kernel_t)
(userrole system_u object_r)
(roletype object_r kernel_t)
(sensitivity s0)
(sensitivityorder (s0))
(userlevel system_u (s0))
(userrange system_u ((s0) (s0)))
(sidcontext kernel (system_u object_r kernel_t ((s0) (s0))))
(allow kernel_t self (file (read)))
(tunable writable true)
(tunableif writable (true (allow kernel_t self (file (write)))))
)";

// A file that can't be opened gives an empty text, not an error.
std::string content(const std::string &path) {
    std::ifstream stream(path);
    return {std::istreambuf_iterator(stream), {}};
}

class PolicyTools : public testing::Test {
protected:
    void SetUp() override {
        // The process id keeps test processes that run at the same time out of each other's
        // folders.
        folder_ = std::filesystem::path(testing::TempDir()) / ("policy-tools-" + std::to_string(getpid()));
        std::filesystem::create_directories(folder_ / "folder");
        std::ofstream(folder_ / "a.cil") << POLICY;
        std::ofstream(folder_ / "dots.cil") << "(type a.b)\n";
        std::ofstream(folder_ / "empty.cil");
        // Parses well but names a type that is declared nowhere, so the failure comes only from
        // compiling.
        std::ofstream(folder_ / "broken.cil") << "(allow nobody self (file (read)))\n";
        // TOOLS is a string literal supplied by the build and is joined to the rest of the path.
        setenv("PATH", TOOLS ":/usr/bin:/bin", 1);
        setenv("ASAN_OPTIONS", "verify_asan_link_order=0", 1); // a preloaded library comes first
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    // The parentheses make the redirections cover the whole command, also when it joins several
    // with && or a semicolon. WEXITSTATUS yields only the low eight bits, so a tool that returns
    // -1 is seen as 255 and one that returns -2 as 254.
    int run(const std::string &command) {
        const int status = system(("cd " + folder_.string() + " && (" + command + ") >out 2>err").c_str());
        output_ = content(folder_ / "out");
        errors_ = content(folder_ / "err");
        return WEXITSTATUS(status);
    }

    std::filesystem::path folder_;
    // Replaced by each run, so they must be checked before the next one.
    std::string output_, errors_;
};

// Several rows pin down an order of steps: new.conf must not exist after a failed compile, and of
// two -o options the last one wins. The 5G file is sparse and takes hardly any disk space; its
// 5368709120 bytes are above the limit of 4294967293 and it is refused before it is read.
TEST_F(PolicyTools, CommandLines) {
    // A plain string in the last two columns becomes a matcher for exactly that text, so ""
    // demands that nothing was printed.
    const struct {
        const char *command;
        int status;
        Text output, errors;
    } cases[]{
        {"cilparse -A PARSE a.cil", 0, HasSubstr("tunableif\n        writable\n        ("), ""},
        {"cilparse -A build a.cil", 0, HasSubstr("(tunableif (writable)\n    (true\n"), ""},
        {"cilparse a.cil", 0, HasSubstr("(tunableif (writable))\n"), ""},
        {"cilparse -P a.cil", 0, HasSubstr("(booleanif (writable)\n    (true\n"), ""},
        {"cilparse -A parse -o x -o y a.cil && test ! -e x && cat y", 0, HasSubstr("tunableif"), ""},
        {"ln -s '" POST_PHASE "' post.so && LD_PRELOAD=./post.so cilparse --ast-phase=post a.cil", 0,
         "tree after post-processing of a policy\n", ""},
        {"cilparse -A late a.cil", 1, StartsWith("Usage: cilparse [OPTION]... FILE...\n\nOptions:\n  -o, "),
         "Invalid AST phase: late\n"},
        {"cilparse", 1, HasSubstr("Phase must be parse, \n"), "No cil files specified\n"},
        {"cilparse a.cil missing.cil", 255, "", "Could not open file: missing.cil\n"},
        {"cilparse empty.cil", 255, "", "Failure reading file: empty.cil\n"},
        {"truncate -s 5G huge.cil && cilparse huge.cil", 255, "", "File is too large: huge.cil\n"},
        {"cilparse folder", 255, "", "Failure reading file: folder\n"},
        {"cilparse -o folder a.cil", 255, "", "Failure opening file folder for writing\n"},
        {"cilparse -A parse a.cil >/dev/full", 255, "", "Failed to write AST\n"},
        {"cilparse -A build dots.cil", 255, "", HasSubstr("Failed to write AST\n")},
        {"cilparse -QA build dots.cil", 0, HasSubstr("(type a.b)"), ""},
        {"cilparse -A parse --nonsense a.cil", 0, HasSubstr("tunableif"), HasSubstr("nonsense")},

        {"cilexport a.cil && cat policy.conf", 0,
         AllOf(HasSubstr("allow kernel_t self : file { write };"), Not(HasSubstr("sensitivity"))), ""},
        {"cilexport -M TRUE -o out.conf a.cil && cat out.conf", 0, HasSubstr("sensitivity s0;"), ""},
        {"cilexport --mls=true --mls 0 -o out.conf a.cil && cat out.conf", 0, Not(HasSubstr("sensitivity")),
         ""},
        {"cilexport -Po /dev/stdout a.cil", 0, HasSubstr("bool writable true;"), ""},
        {"cilexport -M yes a.cil", 1, StartsWith("Usage: cilexport [OPTION]... FILE...\n"), ""},
        {"cilexport -h", 1, HasSubstr("This will override the (mls boolean) statement\n"), ""},
        {"cilexport -o new.conf a.cil broken.cil; r=$?; test -e new.conf && echo made; exit $r", 254, "",
         HasSubstr("Failed to compile cildb: -2\n")},
        {"cilexport -o folder a.cil", 255, "", "Failure opening policy.conf file for writing\n"},
        {"cilexport -o /dev/full a.cil", 255, "", "Failure writing policy.conf file\n"},
    };
    for (const auto &[command, status, output, errors] : cases) {
        // Names the command in a failure, since all rows share the same three checks.
        SCOPED_TRACE(command);
        EXPECT_EQ(run(command), status);
        EXPECT_THAT(output_, output);
        EXPECT_THAT(errors_, errors);
    }
}

} // namespace
