/*
 * Checks the helpers that other tests lean on: recognising a CI system, finding test data, making
 * temporary files and probing what the machine allows. They depend on environment variables,
 * resource limits and the user id, which belong to the whole process. The cases therefore change
 * these in a child or an isolated run and not in the test program itself.
 */
#include "shared/tools/test-support.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

TEST(TestSupport, KnowsWhoRunsIt) {
    // A null name means that no CI is recognised. An empty CITYPE is passed over, and so is a
    // TRAVIS that says no, which leaves the third entry to SEMAPHORE. AUTOPKGTEST_TMP counts even
    // when empty and comes before CI. A CI that says false settles the matter, although the
    // variable after it says true. Both spellings of the last variable are understood.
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
    // The answer is kept for the life of a process, so every entry needs a child of its own.
    for (const auto &[variables, name] : cases)
        run_in_child([&] {
            clearenv();
            for (const auto &[variable, value] : variables)
                setenv(variable, value, true);
            EXPECT_STREQ(ci_environment(), name);
            clearenv();
            EXPECT_STREQ(ci_environment(), name) << "asked once";
        });
}

TEST(TestSupport, FindsItsData) {
    const ScratchFolder folder;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    // Settings are read from a file next to the running program, so that folder has to be writable
    // in the isolated run.
    const std::string beside = std::filesystem::path(program).parent_path() / "corvane-runtest.env";
    run_isolated(
        {.namespaces = CLONE_NEWNS, .writable = {std::filesystem::path(program).parent_path()}}, [&] {
            std::ofstream(beside) << "CORVANE_TEST_DATA=/elsewhere\nCORVANE_CATALOG_DIR='" << folder.path()
                                  << "'\n";
            // A variable that is already set wins over the file, so /elsewhere must not turn up
            // below. The unset one is taken from the file, without its quotes.
            setenv("CORVANE_TEST_DATA", folder.path().c_str(), true);
            unsetenv("CORVANE_CATALOG_DIR");
            OwnedString path;
            EXPECT_EQ(get_testdata_dir("units", Out(path)), 0);
            EXPECT_EQ(path.get(), folder.path("units"));
            EXPECT_EQ(get_catalog_dir(), folder.path());
            setenv("CORVANE_TEST_DATA", "/no/such", true);
            // errors_of() can only compare the message if the log goes to the console.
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
        // The X's are replaced within the string itself, so afterwards it names the new file.
        std::string pattern = std::string(runtime.get()) + "/test-XXXXXX";
        EXPECT_EQ(write_tmpfile(pattern.data(), "some text"), 0);
        EXPECT_EQ(text_of_file(pattern), "some text");
        // OwnedString frees the text of the path, not the folder.
        std::filesystem::remove_all(runtime.get());
        std::string nowhere = "/no/such/test-XXXXXX";
        EXPECT_EQ(write_tmpfile(nowhere.data(), ""), -ENOENT);
    });
}

TEST(TestSupport, ProbesTheMachine) {
    run_in_child([] {
        setenv("CORVANE_SLOW_TESTS", "yes", true);
        EXPECT_TRUE(slow_tests_enabled());
        // A value that is neither yes nor no counts as no.
        setenv("CORVANE_SLOW_TESTS", "often", true);
        EXPECT_FALSE(slow_tests_enabled());

        // Has to be asked before the user id is given up below.
        const bool allowed = have_namespaces();
        const rlimit none = {0, 0};
        // Root may lock memory in spite of a limit of zero. Giving up all three user ids also
        // drops the capabilities, and with them this exception.
        ASSERT_EQ(setrlimit(RLIMIT_MEMLOCK, &none), 0);
        if (geteuid() == 0) {
            EXPECT_TRUE(can_memlock());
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

} // namespace
