/*
 * Starts pagers and man under chosen environments and checks which program ran, with what
 * arguments, and that the text still reached the terminal. Small shell scripts in a scratch
 * folder, which is the whole PATH, report how they were started. Each case runs in a child process
 * because it changes the environment and, for the pager, standard output. The order is open,
 * write, close, and only then is the terminal's output compared.
 */
#include "shared/tools/manual-pages.h"
#include "shared/tools/pager.h"

#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"

#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

void add_program(const ScratchFolder &folder, const std::string &name, const std::string &script) {
    ASSERT_EQ(chmod(folder.file(name, "#!/bin/sh\n" + script).c_str(), 0755), 0);
}

// Programs that say what they were started with, and pass on what they read.
constexpr char pager_script[] = "echo \"${0##*/} $* LESS=$LESS SECURE=$LESSSECURE\"; exec /bin/cat\n";

TEST(Pager, RunsWhereItIsWantedAndAllowed) {
    // begin is the first line the script prints, or empty where no pager may start. Without
    // arguments "$*" is empty, which leaves the two spaces in "mine  LESS=". The terminal turns
    // each newline into \r\n.
    const struct {
        const char *pager, *secure, *less;
        PagerFlags flags;
        const char *begin;
    } cases[] = {
        {"mine -x 'y", "0", nullptr, {}, "mine -x 'y LESS=FRSXMK SECURE=\r\n"},
        {"mine", "1", "-Z", PAGER_JUMP_TO_END, "mine  LESS=-Z +G SECURE=1\r\n"},
        {"mine", nullptr, nullptr, {}, "less  LESS=FRSXMK SECURE=1\r\n"}, // nobody's login: only what is safe
        {nullptr, "no", nullptr, {}, "pager  LESS=FRSXMK SECURE=\r\n"},
        {"missing", "yes", nullptr, {}, "less  LESS=FRSXMK SECURE=1\r\n"},
        {nullptr, "yes", "-Z", {}, "less  LESS=-Z SECURE=1\r\n"},
        {"cat", "0", nullptr, {}, ""},
        {"", "0", nullptr, {}, ""},
        {nullptr, "0", nullptr, PAGER_DISABLE, ""},
    };
    ScratchFolder programs;
    // Neither "missing" nor "cat" gets a script. The scripts themselves name /bin/cat in full, as
    // PATH has no cat.
    for (const char *name : {"mine", "pager", "less"})
        add_program(programs, name, pager_script);
    for (const auto &[pager, secure, less, flags, begin] : cases)
        run_in_child([&] {
            SCOPED_TRACE(pager ? pager : "(unset)");
            // A null value removes the variable, so unset and empty stay different cases.
            const auto set = [](const char *name, const char *value) {
                value ? setenv(name, value, true) : unsetenv(name);
            };
            set("CORVANE_PAGER", pager);
            set("CORVANE_PAGERSECURE", secure);
            set("CORVANE_LESS", less);
            set("PAGER", "wrong");
            set("PATH", programs.path().c_str());
            set("TERM", "xterm");
            PseudoTerminal terminal;
            ASSERT_GE(dup2(terminal.terminal(), STDOUT_FILENO), 0);
            const auto descriptors = open_descriptors();
            pager_open(flags);
            EXPECT_EQ(pager_have(), *begin != 0);
            // The second call must not start another pager, or the first line would come twice.
            pager_open(flags);
            // Only less has a use for the signal, and only for as long as it runs.
            const auto ignores_interrupt = [] {
                struct sigaction interrupt = {};
                return sigaction(SIGINT, nullptr, &interrupt) >= 0 && interrupt.sa_handler == SIG_IGN;
            };
            // Only the case with less and its own options "-Z" matches. The default options
            // contain K, with which less quits on an interrupt.
            EXPECT_EQ(ignores_interrupt(), std::string(begin).starts_with("less  LESS=-Z"));
            dprintf(STDOUT_FILENO, "text\n");
            pager_close();
            EXPECT_FALSE(ignores_interrupt());
            EXPECT_FALSE(pager_have());
            dprintf(STDOUT_FILENO, "after\n");
            // "after" has to follow the pager's text, so pager_close must wait for the pager and
            // give standard output back.
            EXPECT_EQ(terminal.output(), std::string(begin) + "text\r\nafter\r\n");
            EXPECT_EQ(open_descriptors(), descriptors);
        });
}

TEST(Pager, WithoutAnyProgramTheTextComesThrough) {
    run_in_child([] {
        setenv("PATH", "/nonexistent", true);
        setenv("TERM", "xterm", true);
        unsetenv("CORVANE_PAGER");
        PseudoTerminal terminal;
        ASSERT_GE(dup2(terminal.terminal(), STDOUT_FILENO), 0);
        pager_open(PagerFlags{});
        // With no program to be found there is still a pager, which hands the text on unchanged.
        EXPECT_TRUE(pager_have());
        dprintf(STDOUT_FILENO, "text\n");
        pager_close();
        EXPECT_EQ(terminal.output(), "text\r\n");
    });
}

TEST(ManualPages, AreNamedWithOrWithoutSection) {
    ScratchFolder programs;
    // The script notes its argument count and first two arguments, and its exit status 3 must come
    // back as the result.
    add_program(programs, "man", "echo \"$# $1 $2\" >" + programs.path("seen") + "; exit 3\n");
    const std::tuple<const char *, int, const char *> cases[] = {
        {"corvane.unit(5)", 3, "2 5 corvane.unit\n"},
        {"intro", 3, "1 intro \n"},
        {"--pager=reboot(5)", -EINVAL, ""},
        {"x(-Preboot)", -EINVAL, ""},
    };
    for (const auto &[page, result, seen] : cases)
        run_in_child([&] {
            setenv("PATH", programs.path().c_str(), true);
            // The folder is shared by all cases, so a note from the case before would hide that
            // man was not started.
            unlink(programs.path("seen").c_str());
            EXPECT_EQ(show_man_page(page, true), result) << page;
            EXPECT_EQ(programs.has("seen") ? text_of_file(programs.path("seen")) : "", seen) << page;
        });
}

} // namespace
