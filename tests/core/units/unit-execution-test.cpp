/*
 * Checks what a unit takes, writes and gives back around a run: its invocation identifier, user
 * and group references, mount point checks, a helper that removes trees, state files, the account
 * of resources, and freezing and cleaning. The fixture puts a service built by hand beside the
 * units a and b, and each test sets its fields directly before calling the code. Cases that change
 * /run or need control groups run in surroundings of their own.
 */
#include "core/units/unit-execution.h"

#include "core/unit-types/scope.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-state-files.h"
#include "core/units/used-resources.h"
#include "libcorvane/cv-id128/identifier.h"
#include "tests/core/jobs/jobs-by-hand.h"
#include "tests/core/units/service-by-hand.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <filesystem>
#include <sys/wait.h>

struct UnitExecution : JobsByHand {
    ServiceByHand s{m, "s.service"};
    Unit *u = &s.meta;
    UnitExecution() {
        m->invocation_log_field = "INVOCATION_ID=";
        m->invocation_log_format_string = "INVOCATION_ID=%s";
    }
    ~UnitExecution() override {
        for (Hashmap *map : {m->units_by_invocation_id, m->uid_refs, m->gid_refs})
            hashmap_free(map);
    }
};

TEST_F(UnitExecution, EachRunHasAnIdentifierOfItsOwn) {
    constexpr cv_id128_t first = CV_ID128("b61fdac612e94b9182285b998843061f"),
                         second = CV_ID128("00000000000000000000000000000001");
    EXPECT_EQ(unit_set_invocation_id(a, first), 0);
    // The same identifier may be set again on its owner, but not on another unit: b gets -EEXIST
    // and its string stays empty.
    EXPECT_EQ(unit_set_invocation_id(a, first), 0);
    EXPECT_EQ(unit_set_invocation_id(b, first), -EEXIST);
    EXPECT_STREQ(b->invocation_id_string, "");
    EXPECT_EQ(unit_set_invocation_id(a, second), 0);
    // The old key has to leave the map with the change, or a lookup of the first run would still
    // lead to a.
    EXPECT_EQ(hashmap_get(m->units_by_invocation_id, &first), nullptr);
    EXPECT_EQ(hashmap_get<Unit>(m->units_by_invocation_id, &second), a);
    EXPECT_EQ(unit_acquire_invocation_id(a), 0);
    // Of the 32 hex digits, the one at index 12 is the UUID version, and 4 stands for a random
    // one.
    EXPECT_EQ(a->invocation_id_string[12], '4');
    // The null identifier only takes the unit out of the map; nothing is entered under it.
    EXPECT_EQ(unit_set_invocation_id(a, CV_ID128_NULL), 0);
    EXPECT_EQ(hashmap_size(m->units_by_invocation_id), 0u);
}

TEST_F(UnitExecution, OneUserAndOneGroupAreHeld) {
    constexpr uint32_t none = UINT32_MAX;
    m->runtime_scope = RUNTIME_SCOPE_USER;
    EXPECT_EQ(unit_ref_uid_gid(u, 1000, none), 1);
    // A result of 1 means that a reference was added, 0 that nothing changed. Here the user is
    // held already and only the group is new; the next call finds both in place.
    EXPECT_EQ(unit_ref_uid_gid(u, 1000, 1000), 1);
    EXPECT_EQ(unit_ref_uid_gid(u, 1000, 1000), 0);
    // A unit holds one user at a time, so 1001 is refused and 1000 stays.
    EXPECT_EQ(unit_ref_uid_gid(u, 1001, none), -EBUSY);
    EXPECT_EQ(s.meta.ref_uid, 1000u);
    unit_unref_uid_gid(u, false);
    EXPECT_EQ(hashmap_size(m->uid_refs) + hashmap_size(m->gid_refs), 0u);

    // Group 7 is on record already, so the call below can't have group 1000, whatever becomes of
    // the user.
    s.meta.ref_gid = 7; // a failure takes the user back, too
    EXPECT_EQ(unit_ref_uid_gid(u, 1000, 1000), -EBUSY);
    EXPECT_EQ(s.meta.ref_uid, none);
}

TEST_F(UnitExecution, LinksOnTheWayToAMountAreRefused) {
    const ScratchFolder folder;
    folder.folder("real");
    folder.link("link", "real");
    EXPECT_EQ(unit_fail_if_noncanonical(u, folder.path("real").c_str()), 0);
    // A path that does not exist yet is no error; only a link on the way gives -ELOOP.
    EXPECT_EQ(unit_fail_if_noncanonical(u, folder.path("none/yet").c_str()), 0);
    EXPECT_EQ(unit_fail_if_noncanonical(u, folder.path("link").c_str()), -ELOOP);

    folder.file("real/x");
    folder.folder("empty");
    log_set_max_level(LOG_INFO);
    const auto warning = [&](const char *name) {
        return errors_of([&] { unit_warn_if_dir_nonempty(u, folder.path(name).c_str()); });
    };
    EXPECT_THAT(warning("real"), testing::HasSubstr("is not empty, mounting anyway."));
    // An empty folder, a missing one and a plain file are all passed over in silence, so the three
    // outputs joined are still empty.
    EXPECT_EQ(warning("empty") + warning("none") + warning("real/x"), "");
}

TEST_F(UnitExecution, AHelperRemovesWhatItCan) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run/busy"}}, [&] {
        const ScratchFolder folder;
        folder.file("tree/below/x");
        const std::string tree = folder.path("tree"), missing = folder.path("missing");
        char busy[] = "/run/busy"; // something is mounted there
        // The busy and the missing path stand before the tree, so the tree goes only if the helper
        // carries on after a failure.
        char *paths[] = {busy, const_cast<char *>(missing.c_str()), const_cast<char *>(tree.c_str()),
                         nullptr};
        PidRef helper;
        ASSERT_EQ(unit_fork_and_watch_rm_rf(a, paths, &helper), 0);
        int status;
        // The removal happens in another process, so the folder may be looked at only after that
        // has ended. Status 1 still reports the failure, though the rest was done.
        ASSERT_EQ(waitpid(helper.pid, &status, 0), helper.pid);
        EXPECT_EQ(WEXITSTATUS(status), 1);
        EXPECT_EQ(folder.names(), "");
    });
}

TEST_F(UnitExecution, FilesTellOfTheRun) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run/corvane/units"}}, [&] {
        const auto files = [] {
            std::string all;
            for (const auto &entry : std::filesystem::directory_iterator("/run/corvane/units"))
                all += entry.path().filename().string() + " ";
            return all;
        };
        // Single values are stored as the target of a symlink that need not lead anywhere: the
        // link invocation:s.service has the identifier itself as its target.
        const auto target = [](const std::string &name) {
            return std::filesystem::read_symlink("/run/corvane/units/" + name + ":s.service").string();
        };
        ExecContext &c = s.exec_context;
        ASSERT_EQ(unit_acquire_invocation_id(u), 0);
        c.log_level_max = LOG_WARNING;
        c.log_ratelimit_interval_usec = 5;
        for (const char *field : {"A=1", "BB=2"})
            ASSERT_TRUE(
                greedy_append(c.log_extra_fields, c.n_log_extra_fields, iovec{strdup(field), strlen(field)}));

        // A test run must leave nothing on disk; the flags are cleared again before the real
        // rounds.
        m->test_run_flags = TEST_RUN_MINIMAL;
        unit_export_state_files(u);
        EXPECT_EQ(files(), "");
        m->test_run_flags = {};
        // The second round fails if unlinking removes the files but leaves the unit believing that
        // they are still exported.
        for (int round = 0; round < 2; round++) {
            unit_export_state_files(u);
            EXPECT_EQ(target("invocation"), s.meta.invocation_id_string);
            EXPECT_EQ(target("log-level-max"), "4");
            EXPECT_EQ(target("log-rate-limit-interval"), "5");
            // Each field follows its length, a 64-bit number with the lowest byte first: 8 + 3
            // bytes for A=1 and 8 + 4 for BB=2 make 23. The size is passed along because the text
            // contains zero bytes, at which a plain C string would end.
            EXPECT_EQ(text_of_file("/run/corvane/units/log-extra-fields:s.service"),
                      std::string("\3\0\0\0\0\0\0\0A=1\4\0\0\0\0\0\0\0BB=2", 23));
            EXPECT_FALSE(s.meta.exported_log_ratelimit_burst);
            unit_unlink_state_files(u);
            EXPECT_EQ(files(), "");
        }

        m->runtime_scope = RUNTIME_SCOPE_USER;
        const ScratchFolder home;
        std::filesystem::create_directories(home.path("corvane/units"));
        setenv("XDG_RUNTIME_DIR", home.path().c_str(), 1);
        // A user manager writes below XDG_RUNTIME_DIR, and only the invocation, although the log
        // settings of the service are still in place. The system folder must stay empty.
        unit_export_state_files(u);
        EXPECT_EQ(home.names("corvane/units"), "invocation:s.service");
        EXPECT_EQ(files(), "");
    });
}

TEST_F(UnitExecution, TheAccountIsAsLoudAsTheUse) {
    const auto account = [&](int max_level) {
        log_set_max_level(max_level);
        return errors_of([&] { EXPECT_EQ(unit_log_resources(u), 0); });
    };
    s.meta.memory_accounting_last[CGROUP_MEMORY_PEAK] = 2048;
    // UINT64_MAX marks a value that is not known, which is why no swap peak appears in the account
    // below.
    s.meta.memory_accounting_last[CGROUP_MEMORY_SWAP_PEAK] = UINT64_MAX;
    s.meta.cpu_usage_last = 2 * NSEC_PER_SEC;
    // Recorded numbers alone are not enough: with accounting off, nothing is said even at debug
    // level.
    EXPECT_EQ(account(LOG_DEBUG), "");
    s.cgroup_context.cpu_accounting = true;
    EXPECT_THAT(account(LOG_INFO), testing::HasSubstr("s.service: Consumed 2s CPU time."));
    s.cgroup_context.memory_accounting = true;
    s.cgroup_context.io_accounting = true;
    // With 11 MiB read, the account gets through even where info messages are held back. No
    // written bytes were recorded, which reads as 0B.
    s.meta.io_accounting_last[CGROUP_IO_READ_BYTES] = 11 * 1024 * 1024;
    EXPECT_THAT(account(LOG_NOTICE),
                testing::HasSubstr(
                    "Consumed 2s CPU time, 2.0K memory peak, read 11.0M from disk, written 0B to disk."));
    // The limit of the service itself applies to its account, too, however much the manager lets
    // through.
    s.exec_context.log_level_max = LOG_WARNING;
    EXPECT_EQ(account(LOG_DEBUG), "");
}

TEST_F(UnitExecution, FreezingAndCleaningHaveTheirTime) {
    Job job = {.unit = u, .type = JOB_STOP};
    // Preset to everything, so that the EXEC_CLEAN_NONE expected below must have been written by
    // the call. Asking what can be cleaned succeeds even for a unit that supports no cleaning.
    ExecCleanMask mask = EXEC_CLEAN_ALL;
    EXPECT_EQ(unit_freeze(a), -EOPNOTSUPP);
    EXPECT_EQ(unit_clean(a, EXEC_CLEAN_ALL), -EOPNOTSUPP);
    EXPECT_EQ(unit_can_clean(a, &mask), 0);
    EXPECT_EQ(mask, EXEC_CLEAN_NONE);
    EXPECT_EQ(unit_clean(u, EXEC_CLEAN_NONE), -EUNATCH);
    // A failed service has ended, but that is not enough: cleaning is still refused as busy.
    s.state = SERVICE_FAILED;
    EXPECT_EQ(unit_clean(u, EXEC_CLEAN_ALL), -EBUSY);

    run_in_own_groups([&] {
        make_group("/init.scope"); // tells what the kernel can do
        EXPECT_EQ(unit_freeze(u), -EHOSTDOWN);
        // The service is still in its failed state, which gave -EHOSTDOWN above. That -EBUSY comes
        // now shows that a pending job is looked at first.
        s.meta.job = &job;
        EXPECT_EQ(unit_freeze(u), -EBUSY);
        s.meta.job = nullptr;

        make_group("/s");
        const pid_t child = start_in_group("/s");
        s.state = SERVICE_RUNNING;
        s.meta.cgroup_path = const_cast<char *>("/s");
        s.meta.cgroup_realized = true;
        // The kernel takes its time to freeze a group, so its state is polled. An error while
        // reading ends the wait early and leaves the verdict to the comparison.
        const auto wait_for = [&](FreezerState wanted) {
            FreezerState state = _FREEZER_STATE_INVALID;
            wait_until([&] { return unit_freezer_state_kernel(u, &state) < 0 || state == wanted; });
            EXPECT_EQ(state, wanted);
        };
        ASSERT_EQ(unit_freeze(u), 1);
        EXPECT_EQ(unit_freeze(u), -EALREADY);
        wait_for(FREEZER_FROZEN);
        ASSERT_EQ(unit_thaw(u), 1); // before anybody heard that it is frozen
        EXPECT_EQ(unit_thaw(u), -EALREADY);
        wait_for(FREEZER_RUNNING);
        kill(child, SIGKILL);
        // An end by SIGKILL, and by nothing earlier, shows that the child lived through being
        // frozen and thawed.
        EXPECT_EQ(signal_that_ended(child), SIGKILL);
    });
}
