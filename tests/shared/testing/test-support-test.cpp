/*
 * Exercises the helpers that other tests lean on: naming the CI system, finding test data, writing
 * temporary files, probing privileges and moving into a control group. Most of these answers
 * depend on process-wide state such as environment variables, user IDs and resource limits, so
 * each test alters that state inside a wrapper such as run_in_child() or run_isolated(). Within a
 * body the order counts, because limits are lowered and privileges dropped step by step. The last
 * test plays the service manager itself, through start_scope() on a private bus.
 */
#include "shared/testing/test-support.h"

#include "basic/log/log.h"
#include "basic/process/capabilities.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/bus/bus-locators.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"
#include "tests/support/private-bus.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

TEST(TestSupport, KnowsWhoRunsIt) {
    // A non-empty CITYPE is taken as the name itself and beats TRAVIS. In the third row CITYPE is
    // empty and TRAVIS is "no", so both are passed over and SEMAPHORE decides. AUTOPKGTEST_TMP
    // counts even when empty. CI=false settles the matter with no name, although a later variable
    // says true.
    const struct {
        std::vector<std::pair<const char *, const char *>> variables;
        const char *name;
    } cases[] = {
        {{}, nullptr},
        {{{"CITYPE", "ours"}, {"TRAVIS", "1"}}, "ours"},
        {{{"CITYPE", ""}, {"TRAVIS", "no"}, {"SEMAPHORE", "true"}}, "semaphore"},
        {{{"AUTOPKGTEST_TMP", ""}, {"CI", "1"}}, "autopkgtest"},
        {{{"SALSA_CI_IMAGES", "x"}}, "salsa-ci"},
        {{{"CI", "1"}}, "unknown"},
        {{{"CI", "false"}, {"CONTINOUS_INTEGRATION", "true"}}, nullptr},
        {{{"CONTINOUS_INTEGRATION", "true"}}, "unknown"},
        {{{"CONTINUOUS_INTEGRATION", "true"}}, "unknown"},
    };
    for (const auto &[variables, name] : cases)
        run_in_child([&] {
            // The machine that runs the tests may be a CI system too, and its own variables would
            // upset the rows.
            clearenv();
            for (const auto &[variable, value] : variables)
                setenv(variable, value, true);
            EXPECT_STREQ(ci_environment(), name);
            // The second answer must survive the loss of the variables, so it is remembered from
            // the first call, nullptr included. This is why each row needs a run_in_child() of its
            // own.
            clearenv();
            EXPECT_STREQ(ci_environment(), name) << "asked once";
        });
}

TEST(TestSupport, FindsItsData) {
    const ScratchFolder folder;
    // The settings file is looked up beside the running binary, so its real path is needed here.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string beside = std::filesystem::path(program).parent_path() / "corvane-runtest.env";
    run_isolated(
        {.namespaces = CLONE_NEWNS, .writable = {std::filesystem::path(program).parent_path()}}, [&] {
            // The file competes with the environment: CORVANE_TEST_DATA is set in both and the
            // environment wins, while CORVANE_CATALOG_DIR is unset and comes from the file,
            // without its quotes.
            std::ofstream(beside) << "CORVANE_TEST_DATA=/elsewhere\nCORVANE_CATALOG_DIR='" << folder.path()
                                  << "'\n";
            setenv("CORVANE_TEST_DATA", folder.path().c_str(), true);
            unsetenv("CORVANE_CATALOG_DIR");
            OwnedString path;
            EXPECT_EQ(get_testdata_dir("units", Out(path)), 0);
            EXPECT_EQ(path.get(), folder.path("units"));
            EXPECT_EQ(get_catalog_dir(), folder.path());
            // A changed variable takes effect after an earlier successful lookup, so the directory
            // is not remembered.
            setenv("CORVANE_TEST_DATA", "/no/such", true);
            ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
            EXPECT_EQ(
                errors_of([&] { EXPECT_EQ(get_testdata_dir(nullptr, Out(path)), -ENOENT); }),
                "ERROR: $CORVANE_TEST_DATA directory [/no/such] not accessible: No such file or directory\n");
        });
}

TEST(TestSupport, MakesFilesAndFolders) {
    run_in_child([] {
        const OwnedString runtime(setup_fake_runtime_dir());
        EXPECT_STREQ(getenv("XDG_RUNTIME_DIR"), runtime.get());
        // The name is completed in place, so the pattern has to be a writable string; afterwards
        // it holds the real path that is read back.
        std::string pattern = std::string(runtime.get()) + "/test-XXXXXX";
        EXPECT_EQ(write_tmpfile(pattern.data(), "some text"), 0);
        EXPECT_EQ(text_of_file(pattern), "some text");
        std::filesystem::remove_all(runtime.get());
        std::string nowhere = "/no/such/test-XXXXXX";
        EXPECT_EQ(write_tmpfile(nowhere.data(), ""), -ENOENT);
    });
}

TEST(TestSupport, ProbesTheMachine) {
    run_in_child([] {
        setenv("CORVANE_SLOW_TESTS", "yes", true);
        EXPECT_TRUE(slow_tests_enabled());
        // A value that is not a boolean counts as no.
        setenv("CORVANE_SLOW_TESTS", "often", true);
        EXPECT_FALSE(slow_tests_enabled());

        // Asked before any privilege is dropped. As root the answer depends on the surroundings,
        // so just the unprivileged branch checks it.
        const bool allowed = have_namespaces();
        // With a limit of zero, locking memory takes CAP_IPC_LOCK, which makes can_memlock() a
        // test of that capability.
        const rlimit none = {0, 0};
        ASSERT_EQ(setrlimit(RLIMIT_MEMLOCK, &none), 0);
        if (geteuid() == 0) {
            EXPECT_EQ(can_memlock(), have_effective_cap(CAP_IPC_LOCK) > 0);
            // Giving up all three user IDs clears the effective capabilities as well, so the
            // checks below hold for both branches.
            ASSERT_EQ(setresuid(65534, 65534, 65534), 0);
        } else {
            EXPECT_FALSE(allowed);
        }
#ifndef __SANITIZE_ADDRESS__ // which takes mlock() over and always agrees
        EXPECT_FALSE(can_memlock());
#endif
        EXPECT_FALSE(have_namespaces());
    });
}

// The manager starts a scope and says so before it answers.
int start_scope(cv_bus_message *m, std::string *unit, uint32_t *pid) {
    // Other messages are left unhandled, and unit and pid stay as they were.
    if (!cv_bus_message_is_method_call(m, bus_corvane_mgr->interface, "StartTransientUnit"))
        return 0;
    const char *name, *mode, *property;
    TRY(cv_bus_message_read(m, "ss", &name, &mode));
    TRY(cv_bus_message_enter_container(m, 'a', "(sv)"));
    // Just the first property is read, and it must be an array holding one process ID.
    TRY(cv_bus_message_read(m, "(sv)", &property, "au", 1u, pid));
    *unit = name;
    // The job path equals the one in the reply below. A caller that began to listen for JobRemoved
    // after the reply would miss the signal and wait in vain.
    TRY(cv_bus_emit_signal(cv_bus_message_get_bus(m), bus_corvane_mgr->path, bus_corvane_mgr->interface,
                           "JobRemoved", "uoss", 5u, "/job/5", name, "done"));
    return cv_bus_reply_method_return(m, "o", "/job/5");
}

TEST(TestSupport, EntersAGroupOfItsOwn) {
    run_in_own_groups([] {
        const PrivateBus broker;
        if (!broker.runs())
            GTEST_SKIP() << "no message broker is installed";
        setenv("DBUS_SYSTEM_BUS_ADDRESS", broker.address().c_str(), true);
        std::string unit;
        uint32_t pid = 0;
        OwnedString group;
        {
            // The manager exists for this block alone; unit and pid are declared outside it so
            // that its callback can fill them.
            const BusPeer manager(broker.address(), {bus_corvane_mgr->destination},
                                  [&](cv_bus_message *m) { return start_scope(m, &unit, &pid); });
            EXPECT_EQ(allocate_scope(), 0);
            EXPECT_EQ(pid, static_cast<uint32_t>(getpid()));
            EXPECT_TRUE(unit.starts_with(program_invocation_short_name) && unit.ends_with(".scope")) << unit;
        }
        // With the manager gone no scope can be had, yet the call succeeds after logging that, and
        // goes on from the current group.
        const std::string told = errors_of([&] { EXPECT_EQ(enter_cgroup_subroot(Out(group)), 0); });
        EXPECT_NE(told.find("Couldn't allocate a scope unit"), told.npos) << told;
        const std::string below = group_of(getpid());
        EXPECT_EQ(group.get(), below);
        // The search starts behind the leading slash, so "/3f9a" passes while "/a/b" fails at its
        // second slash: the new group lies one level down.
        EXPECT_EQ(below.find_first_not_of("0123456789abcdef", 1), below.npos) << below;
        // This adds no further level; it reports the group the process already sits in.
        errors_of([&] { EXPECT_EQ(enter_cgroup_root(Out(group)), 0); });
        EXPECT_EQ(group.get(), below);
    });
}

} // namespace
