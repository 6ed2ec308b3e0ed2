/*
 * Checks what a manager tells about itself, and what it keeps over a reload. The first tests set
 * unit states, timestamps and counters directly, then compare the state's name, the start-up
 * report, the progress and the dump. The others feed saved lines to manager_deserialize through an
 * in-memory file, or run a whole manager_reload, which writes the state out, loads the unit files
 * again and reads the state back. Damaged lines, a failing allocation or a reload that can't begin
 * must cost as little as possible.
 */
#include "core/manager/manager-state.h"

#include "basic/system/virtualization.h"
#include "basic/text/environment-block.h"
#include "core/manager/manager-dump.h"
#include "core/manager/manager-state-lines.h"
#include "core/unit-types/target.h"
#include "core/units/unit-states.h"
#include "shared/collections/descriptor-set.h"
#include "shared/net/address-text.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

struct ManagerStateOf : TestManager {
    // Writes the state straight into the unit, without a job, so the tests decide exactly what the
    // manager sees.
    void set_active(const char *name, bool active = true) {
        as<Target>(load(name, "[Unit]\nDefaultDependencies=no\n"))->state =
            active ? TARGET_ACTIVE : TARGET_DEAD;
    }
    const char *state() { return manager_state_to_string(manager_state(m)); }
};

// Several conditions hold at once here, so the test fixes their order of precedence. A failed unit
// doesn't show while the system is starting; it turns into "degraded" once the finish time is set.
// rescue.target counts for the system but not for a user's manager, and shutdown.target wins
// although rescue.target is still active.
TEST_F(ManagerStateOf, TheWholeSystem) {
    EXPECT_STREQ(state(), "initializing");
    set_active("basic.target");
    Unit *failed = load("failed.target", "[Unit]\nDescription=F\n");
    EXPECT_EQ(manager_update_failed_units(m, failed, true), 0);
    EXPECT_STREQ(state(), "starting");
    m->timestamps[MANAGER_TIMESTAMP_FINISH] = {1, 1};
    EXPECT_STREQ(state(), "degraded");
    EXPECT_EQ(manager_update_failed_units(m, failed, false), 0);
    EXPECT_STREQ(state(), "running");
    set_active("rescue.target");
    EXPECT_STREQ(state(), "maintenance");
    m->runtime_scope = RUNTIME_SCOPE_USER;
    EXPECT_STREQ(state(), "running");
    m->runtime_scope = RUNTIME_SCOPE_SYSTEM;
    set_active("shutdown.target");
    EXPECT_STREQ(state(), "stopping");
}

TEST_F(ManagerStateOf, TheStartIsReportedOnce) {
    // A test run would keep the report back, so its flags are taken away for the call. They are
    // put back afterwards, before the fixture frees the manager.
    m->test_run_flags = {};
    m->first_boot = 0;
    m->taint_logged = true;
    // The start-up time is counted from here, so it has to be a recent reading of the same clock.
    m->timestamps[MANAGER_TIMESTAMP_USERSPACE] = {1, now(CLOCK_MONOTONIC)};
    log_set_max_level(LOG_INFO);
    EXPECT_THAT(errors_of([&] { manager_check_finished(m); }), HasSubstr("Startup finished in "));
    EXPECT_TRUE(m->ready_sent && m->status_ready);
    // The first call recorded that the start is finished, and the second must stay silent.
    EXPECT_EQ(errors_of([&] { manager_check_finished(m); }), "");
    m->test_run_flags = TEST_RUN_MINIMAL | TEST_RUN_NO_EXECUTOR;

    // Inside a container the times of firmware, boot loader and kernel are not the container's own
    // and are left out of the report.
    if (detect_container() <= 0) {
        m->timestamps[MANAGER_TIMESTAMP_KERNEL] = {1, 0};
        // These two count backwards from the start of the kernel. The firmware began 5 s before it
        // and the loader 2 s before it, so the firmware took 5 - 2 = 3 s and the loader 2 s.
        m->timestamps[MANAGER_TIMESTAMP_FIRMWARE].monotonic = 5 * USEC_PER_SEC;
        m->timestamps[MANAGER_TIMESTAMP_LOADER].monotonic = 2 * USEC_PER_SEC;
        m->test_run_flags = {};
        EXPECT_THAT(errors_of([&] { manager_notify_finished(m); }),
                    HasSubstr("3s (firmware) + 2s (loader) + "));
        m->test_run_flags = TEST_RUN_MINIMAL | TEST_RUN_NO_EXECUTOR;
    }
}

TEST_F(ManagerStateOf, ProgressCountsJobs) {
    // No jobs means that everything is done, and there is no division by zero.
    EXPECT_EQ(manager_get_progress(m), 1.0);
    ASSERT_EQ(manager_add_job(m, JOB_START, load("a.target", "[Unit]\nDefaultDependencies=no\n"), JOB_REPLACE,
                              nullptr, nullptr, nullptr),
              0);
    // One job of four is still waiting, as turn() was not called: 1 - 1/4 = 0.75.
    m->n_installed_jobs = 4;
    EXPECT_EQ(manager_get_progress(m), 0.75);
}

TEST_F(ManagerStateOf, DumpsAreChosenByPatterns) {
    load("a.target", "[Unit]\nDescription=Of interest\n");
    load("b.slice", "[Unit]\nDescription=Of none\n");
    // Times are kept in microseconds, so 1500 is printed as 1.500ms.
    m->timestamps[MANAGER_TIMESTAMP_KERNEL].monotonic = 1500;
    // Takes the patterns by value, so the closing null pointer it adds stays local.
    const auto dump = [&](std::vector<const char *> patterns) {
        patterns.push_back(nullptr);
        OwnedString text;
        EXPECT_EQ(manager_get_dump_string(m, const_cast<char **>(patterns.data()), Out(text)), 0);
        return std::string(text.get());
    };
    EXPECT_THAT(dump({"*.target"}), AllOf(HasSubstr("Of interest"), Not(HasSubstr("Of none"))));
    // An empty list and a null pointer differ. The empty list shows the units without the part
    // about the manager; null, further down, shows that part too. Timestamps that were never set
    // get no line.
    EXPECT_THAT(dump({}), AllOf(HasSubstr("Of interest"), HasSubstr("Of none"), Not(HasSubstr("Features:"))));
    OwnedString all;
    ASSERT_EQ(manager_get_dump_string(m, nullptr, Out(all)), 0);
    EXPECT_THAT(all.get(), AllOf(HasSubstr("Manager: corvane 255"), HasSubstr("Timestamp kernel: 1.500ms\n"),
                                 Not(HasSubstr("Timestamp initrd:"))));
}

// ---- Over a reload ----

TEST_F(ManagerStateOf, LinesThatAManagerKept) {
    OwnedFDSet fds(fdset_new());
    // The text is taken by value because fmemopen works on a buffer that has to last until fclose.
    const auto read = [&](std::string text) {
        FILE *f = fmemopen(text.data(), text.size(), "r");
        EXPECT_EQ(manager_deserialize(m, f, fds.get()), 0);
        fclose(f);
    };
    // Set beforehand to show how saved values are merged. The larger job number stays, so 9
    // against 5 gives 9 and no number is used twice. The installed jobs are added up: 2 + 5 = 7.
    m->current_job_id = 9;
    m->n_installed_jobs = 2;
    // The line break in the value of A is saved as backslash and n, because a real one would end
    // the line. A timestamp holds real time first, then monotonic time. Of the two users just 7 is
    // counted, as root's IPC objects are never destroyed. An empty line ends the manager's part.
    read("current-job-id=5\nn-installed-jobs=5\nenv=A=1\\n2\nuserspace-timestamp=3 4\n"
         "initrd-units-load-start-timestamp=5 6\ndestroy-ipc-uid=0\ndestroy-ipc-uid=7\n"
         "reboot-watchdog-overridden=8\n\n");
    EXPECT_EQ(m->current_job_id, 9u);
    EXPECT_EQ(m->n_installed_jobs, 7u);
    EXPECT_STREQ(strv_env_get(m->client_environment, "A"), "1\n2");
    EXPECT_EQ(m->timestamps[MANAGER_TIMESTAMP_USERSPACE].monotonic, 4u);
    EXPECT_EQ(m->timestamps[MANAGER_TIMESTAMP_INITRD_UNITS_LOAD_START].realtime, 5u);
    EXPECT_EQ(hashmap_size(m->uid_refs), 1u);
    EXPECT_EQ(m->watchdog_overridden[WATCHDOG_REBOOT], 8u);
    EXPECT_EQ(hashmap_size(m->units), 0u);

    log_set_max_level(LOG_NOTICE);
    // Lines that can't be understood cost a message each, while the call as a whole still
    // succeeds.
    EXPECT_THAT(errors_of([&] { read("user-lookup=1 1\nready-sent=perhaps\nwhat\n"); }),
                AllOf(HasSubstr("Failed to parse user lookup fd, ignoring: 1 1"),
                      HasSubstr("Failed to parse ready-sent flag 'perhaps'"),
                      HasSubstr("Unknown serialization item 'what'")));

    add_file("b.target", "[Unit]\nDescription=B\n");
    // The leading empty line is a manager's part with nothing in it. The lines of the unit that
    // can't be loaded are skipped up to the next empty line, so b.target after it is read
    // properly.
    EXPECT_THAT(errors_of([&] { read("\nnonsense\nstate=active\n\nb.target\nstate=active\n\n"); }),
                HasSubstr("Failed to load unit \"nonsense\""));
    // Deserializing just notes the state; taking it up is a later step.
    EXPECT_EQ(as<Target>(load("b.target"))->deserialized_state, TARGET_ACTIVE);
}

TEST_F(ManagerStateOf, AllOtherUnitsWhenMemoryRunsOutForOne) {
    std::string text = "current-job-id=5\nenv=A=1\nsubscribed=somebody\n\n";
    // Every unit has a long line and a job, so there are many places where memory can run out. The
    // job's number is the character code of the name, 97 for a. Two empty lines follow, one ending
    // the job and one the unit.
    for (const char *name : {"a", "b", "c"})
        text += name + std::string(".target\nstate=active\nref=") + std::string(300, 'r') +
                "\njob\njob-id=" + std::to_string(*name) + "\njob-type=start\nsubscribed=somebody\n\n\n";
    log_set_max_level(LOG_CRIT);
    // Each round lets a later allocation fail, until a round ends without any failure and all
    // places have been tried.
    for (FailingAllocation nth; nth.again();) {
        const OwnedFDSet fds(fdset_new());
        FILE *f = fmemopen(text.data(), text.size(), "r");
        // The failing allocation may be the one for the file or the set, and then there is nothing
        // to read.
        if (f && fds) {
            EXPECT_EQ(manager_deserialize(m, f, fds.get()), 0);
            long restored = 0;
            for (const char *name : {"a.target", "b.target", "c.target"})
                if (Unit *u = manager_get_unit(m, name))
                    restored += as<Target>(u)->deserialized_state == TARGET_ACTIVE;
            // One failure may cost the unit being read, but never the two others.
            EXPECT_GE(restored, 2);
        }
        if (f)
            fclose(f);
        if (!nth.failed())
            break;
        // Units left from this round would hide what the next one fails to restore.
        manager_clear_jobs_and_units(m);
    }
}

TEST(ManagerReload, KeepsWhatRuns) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        ManagerInFolder in;
        Manager *m = in.m;
        const auto start = [&](const char *name) {
            in.load(name, "[Unit]\nDescription=Old\nDefaultDependencies=no\n");
            ASSERT_EQ(manager_add_job_by_name(m, JOB_START, name, JOB_REPLACE, nullptr, nullptr, nullptr), 0);
        };
        start("a.target");
        in.turn();
        // a.target has finished starting, while the job for b.target is still queued when the
        // reload comes. Both situations have to survive.
        start("b.target");
        ASSERT_GE(strv_extend(&m->client_environment, "A=1"), 0);
        // Changes the file alone; the unit in memory keeps its old description until the reload.
        in.add_file("a.target", "[Unit]\nDescription=New\nDefaultDependencies=no\n");

        m->objective = MANAGER_RELOAD;
        ASSERT_EQ(manager_reload(m), 0);
        EXPECT_EQ(m->objective, MANAGER_OK);
        EXPECT_FALSE(MANAGER_IS_RELOADING(m));
        EXPECT_TRUE(m->send_reloading_done);
        // Looked up again after the reload. The description comes from the changed file and the
        // active state from the saved lines.
        Unit *a = manager_get_unit(m, "a.target");
        EXPECT_STREQ(unit_description(a), "New");
        EXPECT_EQ(unit_active_state(a), UNIT_ACTIVE);
        EXPECT_STREQ(strv_env_get(m->client_environment, "A"), "1");
        EXPECT_EQ(hashmap_size(m->jobs), 1u); // the one of b
        // The job has to be more than an entry in a table: it still runs and starts b.target.
        in.turn();
        EXPECT_EQ(unit_active_state(manager_get_unit(m, "b.target")), UNIT_ACTIVE);
    });
}

TEST(ManagerReload, EveryTypeGoesOn) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        ManagerInFolder in;
        const std::string none = "[Unit]\nDefaultDependencies=no\n", socket = in.folder.path("socket");
        const std::pair<const char *, std::string> units[] = {
            {"a.timer", none + "[Timer]\nOnActiveSec=1h\n"},
            {"a.path", none + "[Path]\nPathExists=/nowhere\n"},
            {"a.socket", none + "[Socket]\nListenStream=" + socket + "\n"},
            {"a.target", none},
        };
        // The timer, the path and the socket each need a service of their own name to activate. It
        // is just a file here and is not started by the test.
        in.add_file("a.service", none + "[Service]\nExecStart=/bin/true\n");
        for (const auto &[name, text] : units) {
            BusError error;
            ASSERT_EQ(
                manager_add_job(in.m, JOB_START, in.load(name, text), JOB_REPLACE, nullptr, &error, nullptr),
                0)
                << name << ": " << error.message;
            in.turn();
        }
        // The first round checks the states before any reload, the second those that came through
        // one. The last reload must also succeed on a manager that was itself restored.
        for (int round = 0; round < 2; round++) {
            for (const auto &[name, text] : units)
                EXPECT_EQ(unit_active_state(manager_get_unit(in.m, name)), UNIT_ACTIVE) << name << round;
            ASSERT_EQ(manager_reload(in.m), 0);
        }
    });
}

TEST_F(ManagerStateOf, AReloadThatCantBeginChangesNothing) {
    // The lowered limit would hinder whatever runs later in the process, so it is confined to a
    // child.
    run_in_child([&] {
        Unit *a = load("a.target", "[Unit]\nDescription=A\n");
        const rlimit none = {0, 0};
        // No new descriptor can be opened from here on, so the reload fails before it has a file
        // for the state. Descriptors already open keep working.
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
        m->objective = MANAGER_RELOAD;
        EXPECT_LT(manager_reload(m), 0);
        EXPECT_EQ(m->objective, MANAGER_OK); // the loop can go on
        EXPECT_FALSE(MANAGER_IS_RELOADING(m));
        // The same pointer shows that the old units were not cleared before the state was saved.
        EXPECT_EQ(manager_get_unit(m, "a.target"), a);
    });
}
