/*
 * Checks how an argument for the next reboot is stored in a file, read back and used by
 * reboot_with_parameter(), and when shall_restore_state() says yes.
 * update_reboot_parameter_and_warn() writes or removes the file, so the tests store first and
 * reboot afterwards. The reboot tests run isolated with an empty /run, so a test that stores an
 * argument has to create /run/corvane itself.
 */
#include "shared/power/reboot-parameter.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr const char *file = "/run/corvane/reboot-param";

// With its own PID namespace a call that gets through ends the case and not the machine.
const Isolation harmless = {.namespaces = CLONE_NEWPID | CLONE_NEWNS, .empty = {"/run"}};

TEST(Rebooting, KeepsItsArgumentInAFile) {
    run_isolated(harmless, [] {
        std::filesystem::create_directory("/run/corvane");
        OwnedString parameter;
        // A missing file is no error: the result is 0 and the parameter stays null.
        EXPECT_EQ(read_reboot_parameter(Out(parameter)), 0);
        EXPECT_EQ(parameter.get(), nullptr);
        EXPECT_EQ(update_reboot_parameter_and_warn("bootloader", false), 0);
        // Null with true leaves the stored word alone, as the next read shows. Null with false,
        // used in the next test, drops it.
        EXPECT_EQ(update_reboot_parameter_and_warn(nullptr, true), 0);
        EXPECT_EQ(read_reboot_parameter(Out(parameter)), 0);
        EXPECT_STREQ(parameter.get(), "bootloader");
        // An empty argument removes the file instead of leaving an empty one, and doing so twice
        // is fine.
        EXPECT_EQ(update_reboot_parameter_and_warn("", false), 0);
        EXPECT_FALSE(std::filesystem::exists(file));
        EXPECT_EQ(update_reboot_parameter_and_warn("", false), 0);
        std::filesystem::remove("/run/corvane");
        // The folder isn't made on demand, so storing a word without it fails.
        EXPECT_EQ(update_reboot_parameter_and_warn("a", false), -ENOENT);
    });
}

TEST(Rebooting, GoesOnWithoutArgumentWhenTheKernelRefusesIt) {
    run_isolated(harmless, [] {
        setenv("container", "", true); // says that process 1, which this is, isn't in one
        // The messages are compared as text below, so they have to go where errors_of() can catch
        // them.
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
        std::filesystem::create_directory("/run/corvane");
        ASSERT_EQ(update_reboot_parameter_and_warn("bootloader", false), 0);
        // From here on the reboot call fails with EPERM, so the code gets as far as its fallbacks
        // and the process lives on to be checked.
        refuse_calls({{SYS_reboot, EPERM}});
        const struct {
            RebootOptions options;
            // A refused argument alone gives 0, which lets the caller go on by other means. With
            // REBOOT_PLAIN_FALLBACK a second try follows, and its error is the result. A simulated
            // run ends after the first message.
            int result;
            const char *said;
        } cases[] = {
            {REBOOT_LOUD | REBOOT_SIMULATE, 0, "Rebooting with argument 'bootloader'.\n"},
            {REBOOT_LOUD, 0,
             "Rebooting with argument 'bootloader'.\n"
             "Failed to reboot with parameter, retrying without: Operation not permitted\n"},
            {REBOOT_LOUD | REBOOT_PLAIN_FALLBACK, -EPERM,
             "Rebooting with argument 'bootloader'.\n"
             "Failed to reboot with parameter, retrying without: Operation not permitted\n"
             "Rebooting.\n"
             "Failed to reboot: Operation not permitted\n"},
            {REBOOT_PLAIN_FALLBACK, -EPERM, ""},
        };
        for (const auto &c : cases) {
            // No row expects 1, so a result that was never set can't pass.
            int result = 1;
            EXPECT_EQ(errors_of([&] { result = reboot_with_parameter(c.options); }), c.said);
            EXPECT_EQ(result, c.result);
        }
        EXPECT_EQ(update_reboot_parameter_and_warn(nullptr, false), 0);
        // Without an argument and without the plain fallback nothing is left to try, hence 0 and
        // silence even with REBOOT_LOUD.
        EXPECT_EQ(errors_of([] { EXPECT_EQ(reboot_with_parameter(REBOOT_LOUD), 0); }), "");
    });
}

TEST(Rebooting, TakesNoArgumentInContainers) {
    run_isolated(harmless, [] {
        // The argument is stored as before, but the message "Rebooting." without it shows that it
        // was passed over.
        setenv("container", "lxc", true);
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
        std::filesystem::create_directory("/run/corvane");
        ASSERT_EQ(update_reboot_parameter_and_warn("bootloader", false), 0);
        EXPECT_EQ(errors_of([] {
                      EXPECT_EQ(reboot_with_parameter(REBOOT_LOUD | REBOOT_SIMULATE | REBOOT_PLAIN_FALLBACK),
                                0);
                  }),
                  "Rebooting.\n");
    });
}

TEST(Rebooting, RestartsTheNamespace) {
    run_isolated(harmless, [] {
        // The caller stays in its old PID namespace; the next child it forks becomes process 1 of
        // the new one.
        ASSERT_EQ(unshare(CLONE_NEWPID), 0);
        const pid_t first = fork();
        ASSERT_GE(first, 0);
        if (first == 0) {
            // The check keeps the call inside the new namespace. There the kernel doesn't restart
            // the machine but ends process 1 as if by SIGHUP, which the parent sees in the wait
            // status.
            if (getpid() == 1)
                (void) reboot_with_parameter(REBOOT_PLAIN_FALLBACK);
            pause(); // the signal comes a moment later
        }
        int status = 0;
        ASSERT_EQ(waitpid(first, &status, 0), first);
        EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGHUP) << status;
    });
}

TEST(Rebooting, StateComesBackUnlessForbidden) {
    // "maybe" is no truth value and counts as if nothing had been said.
    for (const auto &[arguments, restored] : std::initializer_list<std::pair<const char *, bool>>{
             {"quiet", true}, {"corvane.restore_state=0", false}, {"corvane.restore_state=maybe", true}})
        run_in_child([&] {
            setenv("CORVANE_PROC_CMDLINE", arguments, true);
            EXPECT_EQ(shall_restore_state(), restored) << arguments;
            // The answer is kept after the first question, so this later ban changes nothing.
            // That's also why the cases can't share one process.
            setenv("CORVANE_PROC_CMDLINE", "corvane.restore_state=0", true);
            EXPECT_EQ(shall_restore_state(), restored) << "asked once";
        });
}

} // namespace
