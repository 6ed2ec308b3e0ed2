/*
 * Checks which environment the manager hands to processes, and how it runs the programs that
 * generate variables and units. Defaults and generated variables live in transient_environment,
 * those set by clients in client_environment, and the effective environment merges the two. The
 * second test runs real shell scripts: variables printed by an environment generator reach the
 * unit generators, so the environment generators have to run first.
 */
#include "core/manager/generators.h"

#include "basic/text/environment-block.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <sys/stat.h>

// A bare zeroed Manager that never went through manager_new, so a test has to fill in whatever the
// called code reads. The destructor frees the two environment blocks alone; the folder names in
// lookup_paths belong to the test.
struct Generators : testing::Test {
    Manager *m = allocate_zeroed<Manager>();
    // Zero would already be an answer to whether this is a first boot. With -1 the generators get
    // no value for CORVANE_FIRST_BOOT, as the script below shows.
    Generators() { m->first_boot = -1; }
    ~Generators() override {
        strv_free(m->transient_environment);
        strv_free(m->client_environment);
        free(m);
    }
    static std::string text(strv_view block) { return strv_join(block, " ").get(); }
};

TEST_F(Generators, ClientsChangeWhatProcessesGet) {
    ASSERT_EQ(manager_default_environment(m), 0);
    EXPECT_STREQ(strv_env_get(m->transient_environment, "PATH"),
                 "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin");

    // Returns the client environment after the change, joined by spaces. The changes add up from
    // one call to the next, so the order of the expectations matters.
    const auto modify = [&](std::initializer_list<const char *> remove,
                            std::initializer_list<const char *> add) {
        std::vector<char *> names, assignments;
        for (const char *name : remove)
            names.push_back(const_cast<char *>(name));
        for (const char *assignment : add)
            assignments.push_back(const_cast<char *>(assignment));
        // Both lists must end in a null pointer, even when they are otherwise empty.
        names.push_back(nullptr);
        assignments.push_back(nullptr);
        EXPECT_EQ(manager_client_environment_modify(m, names.data(), assignments.data()), 0);
        return text(m->client_environment);
    };
    // Variables that the manager sets for its services itself, such as MAINPID, are dropped
    // without an error, and the rest comes out sorted.
    EXPECT_EQ(modify({}, {"PATH=/mine", "B=2", "A=1", "NOTIFY_SOCKET=/x", "MAINPID=1"}),
              "A=1 B=2 PATH=/mine");
    // A bare name removes any value, while an assignment removes just that exact one. Removal
    // comes before adding, or "A" would take the new A=3 away as well.
    EXPECT_EQ(modify({"A", "B=2"}, {"A=3"}), "A=3 PATH=/mine");
    EXPECT_EQ(modify({"B=3", "A=1"}, {}), "A=3 PATH=/mine");

    OwnedStrings all;
    // Both blocks have a PATH here, and the client's wins over the default.
    ASSERT_EQ(manager_get_effective_environment(m, Out(all)), 0);
    EXPECT_STREQ(strv_env_get(all.get(), "PATH"), "/mine");
}

TEST_F(Generators, RunWithTheirFoldersAndVariables) {
    // /etc is made writable on purpose: when the script's touch fails there, the cause is the
    // sandbox around generators and not the test's own namespace.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}, .writable = {"/etc"}}, [&] {
        const std::string normal = "/run/out/n", early = "/run/out/e", late = "/run/out/l";
        m->lookup_paths.generator = const_cast<char *>(normal.c_str());
        m->lookup_paths.generator_early = const_cast<char *>(early.c_str());
        m->lookup_paths.generator_late = const_cast<char *>(late.c_str());
        m->test_run_flags = TEST_RUN_GENERATORS;
        // The file is closed before it runs, since Linux refuses to execute a file that is open
        // for writing. chmod sets the mode exactly, whatever the umask is.
        const auto program = [](const std::string &path, const std::string &body) {
            std::filesystem::create_directories(std::filesystem::path(path).parent_path());
            FILE *f = fopen(path.c_str(), "w");
            fprintf(f, "#!/bin/sh\n%s\n", body.c_str());
            fclose(f);
            chmod(path.c_str(), 0755);
        };

        program("/run/corvane/system-environment-generators/10-a", "echo FOO=bar; echo MAINPID=7");
        // Without TEST_RUN_ENV_GENERATORS a test run skips these programs and still reports
        // success. With it, FOO arrives and MAINPID is filtered out.
        EXPECT_EQ(manager_run_environment_generators(m), 0);
        EXPECT_EQ(m->transient_environment, nullptr);
        m->test_run_flags = TEST_RUN_GENERATORS | TEST_RUN_ENV_GENERATORS;
        EXPECT_EQ(manager_run_environment_generators(m), 0);
        EXPECT_EQ(text(m->transient_environment), "FOO=bar");

        // The three arguments are the normal, early and late folders, which have to exist before a
        // generator starts.
        program("/run/corvane/system-generators/x",
                "umask > $1/seen\n"
                "echo $FOO $CORVANE_SCOPE $CORVANE_FIRST_BOOT. >> $1/seen\n"
                "touch /etc/x 2> /dev/null || echo sandbox >> $1/seen\n"
                "test -d $2 && test -d $3 || echo folders are missing >> $1/seen");
        program("/run/corvane/system-generators/broken", "exit 1");
        // The script still reports 0022, so generators don't inherit the manager's umask. The
        // failing program beside it must not spoil the result either.
        umask(077);
        EXPECT_GE(manager_run_generators(m), 0);
        EXPECT_EQ(text_of_file(normal + "/seen"), "0022\nbar system .\nsandbox\n");
        EXPECT_FALSE(std::filesystem::exists(early)); // it stayed empty
        lookup_paths_flush_generator(&m->lookup_paths);
        EXPECT_TRUE(std::filesystem::is_empty("/run/out"));
        // All three folders are needed; with one unset the call refuses.
        m->lookup_paths.generator_late = nullptr;
        EXPECT_EQ(lookup_paths_mkdir_generator(&m->lookup_paths), -EINVAL);
    });
}
