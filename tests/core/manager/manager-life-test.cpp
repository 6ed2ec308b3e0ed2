/*
 * Follows a manager from its making through its main loop and a handover to its end. The first
 * tests create and free managers directly; the MainLoop tests set up units by hand and run
 * manager_loop until its queues are empty. The start-up tests pass one manager's state to the next
 * through a file and a descriptor set, or send real signals to a manager at work. The last test
 * destroys managers with different objectives, because the objective decides what is cleaned up.
 */
#include "core/manager/main-loop.h"
#include "core/manager/manager-startup.h"
#include "core/manager/manager-state-lines.h"

#include "core/bus/job-signals.h"
#include "core/unit-types/target.h"
#include "core/units/unit-queues.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/own-groups.h"

#include <gmock/gmock.h>
#include <sys/wait.h>

TEST(ManagerLife, NothingIsLeftBehind) {
    // Comparing the open descriptors before and after shows whether manager_free closes what
    // manager_new opened.
    const auto before = open_descriptors();
    Manager *m;
    ASSERT_EQ(manager_new(RUNTIME_SCOPE_SYSTEM, TEST_RUN_MINIMAL | TEST_RUN_NO_EXECUTOR, &m), 0);
    // A minimal test run takes over neither the signals nor the control groups of the process that
    // hosts it.
    EXPECT_LT(m->signal_fd, 0);
    EXPECT_STREQ(m->cgroup_root, "");
    EXPECT_EQ(manager_free(m), nullptr);
    // Freeing null is allowed and, like freeing a manager, gives null back for the caller to
    // assign.
    EXPECT_EQ(manager_free(nullptr), nullptr);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(ManagerLife, AUserNeedsARuntimeDirectory) {
    // The message is captured below, so the log level must let it through whatever an earlier test
    // has set.
    log_set_max_level(LOG_INFO);
    Manager *m = nullptr;
    // An unset-looking value and a relative one are refused alike: a runtime directory has to be
    // an absolute path.
    for (const char *directory : {"", "relative"}) {
        setenv("XDG_RUNTIME_DIR", directory, 1);
        EXPECT_THAT(
            errors_of([&] { EXPECT_EQ(manager_new(RUNTIME_SCOPE_USER, TEST_RUN_MINIMAL, &m), -ENXIO); }),
            testing::HasSubstr("Failed to lookup runtime path"));
    }
    setenv("XDG_RUNTIME_DIR", "/run/me", 1);
    setenv("XDG_STATE_HOME", "/state", 1);
    ASSERT_EQ(manager_new(RUNTIME_SCOPE_USER, TEST_RUN_MINIMAL | TEST_RUN_NO_EXECUTOR, &m), 0);
    EXPECT_STREQ(m->prefix[EXEC_DIRECTORY_RUNTIME], "/run/me");
    // A user's logs go below the state directory, so /state becomes /state/log.
    EXPECT_STREQ(m->prefix[EXEC_DIRECTORY_LOGS], "/state/log");
    manager_free(m);
}

// ---- The loop ----

struct MainLoop : TestManager {
    // Until nothing is left to do: only then events are heard, and the one for children comes first.
    void loop() {
        // The loop runs as long as the objective is MANAGER_OK, and the run before left it at
        // MANAGER_EXIT.
        m->objective = MANAGER_OK;
        const auto end = [](cv_event_source *source, void *manager) {
            static_cast<Manager *>(manager)->objective = MANAGER_EXIT;
            return cv_event_source_set_enabled(source, CV_EVENT_OFF); // the loop turns it on
        };
        // Made once for a manager and used again by later calls. It sits in the field for the
        // source that handles ended children, which is how the loop comes to enable it.
        if (!m->sigchld_event_source && cv_event_add_defer(m->event, &m->sigchld_event_source, end, m) < 0)
            abort();
        EXPECT_EQ(manager_loop(m), MANAGER_EXIT);
    }
};

// An active unit keeps what it wants, and far.target stays through its ordering with
// wanted.target. The units one and two want each other, but no active unit leads to them, so the
// pair goes. held.target has no dependency and stays just for the reference from an active unit.
TEST_F(MainLoop, UnitsStayAsLongAsSomebodyNeedsThem) {
    load("active.target", "[Unit]\nWants=wanted.target\n");
    load("wanted.target", "[Unit]\nAfter=far.target\n");
    load("far.target", "[Unit]\nAfter=wanted.target\n");
    load("one.target", "[Unit]\nWants=two.target\n");
    load("two.target", "[Unit]\nWants=one.target\n");
    load("lonely.target", "[Unit]\nDescription=Lonely\n");
    as<Target>(manager_get_unit(m, "active.target"))->state = TARGET_ACTIVE;
    Unit *holder = load("holder.target", "[Unit]\nDescription=Holds one by a reference\n"),
         *held = load("held.target", "[Unit]\nDescription=Held\n");
    as<Target>(holder)->state = TARGET_ACTIVE;
    UnitRef ref = {};
    unit_ref_set(&ref, holder, held);

    // The second value is 8 below the point where 32 bits wrap to zero. Marks left from an earlier
    // sweep must not be mistaken for new ones there. The check for less than 100 at the end proves
    // that the wrap took place.
    for (const uint32_t marker : {0u, 0xFFFFFFF8u}) { // also where the marks wrap
        m->gc_marker = marker;
        loop();
        for (const char *name : {"active.target", "wanted.target", "far.target", "held.target"})
            EXPECT_TRUE(manager_get_unit(m, name)) << name;
        for (const char *name : {"one.target", "two.target", "lonely.target"})
            EXPECT_FALSE(manager_get_unit(m, name)) << name;
        // Loading one.target brings back two.target as well, through Wants=.
        for (const char *name : {"one.target", "lonely.target"})
            load(name);
        // The collector looks at queued units, so the survivors have to be queued again for the
        // second round.
        for (Unit *u : values<Unit>(m->units))
            unit_add_to_gc_queue(u);
    }
    EXPECT_LT(m->gc_marker, 100u);
    // The reference lives on the stack, so the unit must let go of it before the test returns.
    unit_ref_unset(&ref);
}

TEST_F(MainLoop, AutomaticStopsHaveALimit) {
    Unit *u = load("a.target", "[Unit]\nStopWhenUnneeded=yes\n");
    // Sixteen calls in quick succession use up the allowance. The next ones return 0, and a timer
    // is left to try again later.
    for (int i = 0; i < 16; i++)
        EXPECT_EQ(manager_ratelimit_check_and_queue(u), 1);
    EXPECT_EQ(manager_ratelimit_check_and_queue(u), 0);
    EXPECT_EQ(manager_ratelimit_check_and_queue(u), 0);
    ASSERT_TRUE(u->auto_start_stop_event_source);
    as<Target>(u)->state = TARGET_ACTIVE;
    // Calls the timer's handler directly instead of waiting for it. It drops the timer and puts
    // the unit back into the queue, which takes it because the unit is active and has
    // StopWhenUnneeded=.
    EXPECT_EQ(manager_ratelimit_requeue(u->auto_start_stop_event_source, 0, u), 0);
    EXPECT_EQ(u->auto_start_stop_event_source, nullptr);
    EXPECT_EQ(m->stop_when_unneeded_queue.first, u);
}

TEST_F(MainLoop, UnitsFollowThoseThatUpholdOrBindThem) {
    Unit *upholds = load("upholds.target", "[Unit]\nUpholds=upheld.target\n");
    Unit *upheld = load("upheld.target", "[Unit]\nDescription=Upheld\n");
    Unit *bound = load("bound.target", "[Unit]\nBindsTo=gone.target\n");
    load("gone.target", "[Unit]\nDescription=Gone\n");
    // Setting the states by hand bypasses the code that would notice a change, so the two units
    // are put into their queues by hand as well. upheld.target is then started for its active
    // upholder, and bound.target is stopped because gone.target isn't active.
    as<Target>(upholds)->state = as<Target>(bound)->state = TARGET_ACTIVE;
    unit_submit_to_start_when_upheld_queue(upheld);
    unit_submit_to_stop_when_bound_queue(bound);
    loop();
    turn();
    EXPECT_EQ(as<Target>(upheld)->state, TARGET_ACTIVE);
    EXPECT_EQ(as<Target>(bound)->state, TARGET_DEAD);
}

// ---- Start-up ----

TEST(ManagerStartup, ANewManagerGoesOnWhereTheOldOneStopped) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        ManagerInFolder in;
        in.load("a.target", "[Unit]\nDefaultDependencies=no\n");
        ASSERT_EQ(
            manager_add_job_by_name(in.m, JOB_START, "a.target", JOB_REPLACE, nullptr, nullptr, nullptr), 0);
        in.turn();
        in.m->timestamps[MANAGER_TIMESTAMP_FINISH] = {1, 2};
        // Open descriptors can't be written as text; they travel in this set beside the file, and
        // both go to the new manager.
        const OwnedFDSet fds(fdset_new());
        FILE *f;
        ASSERT_EQ(manager_open_serialization(in.m, &f), 0);
        ASSERT_EQ(manager_serialize(in.m, f, fds.get(), false), 0);
        // Writing left the position at the end, and the new manager reads from where the file
        // stands.
        rewind(f);

        Manager *m;
        ASSERT_EQ(manager_new(RUNTIME_SCOPE_SYSTEM, TEST_RUN_MINIMAL | TEST_RUN_NO_EXECUTOR, &m), 0);
        // The objective is set by manager_startup, so a manager that was merely created isn't
        // ready for the loop.
        EXPECT_EQ(m->objective, _MANAGER_OBJECTIVE_INVALID);
        ASSERT_EQ(manager_startup(m, f, fds.get(), nullptr), 0);
        fclose(f);
        EXPECT_EQ(m->objective, MANAGER_OK);
        EXPECT_FALSE(MANAGER_IS_RELOADING(m));
        EXPECT_TRUE(m->send_reloading_done);
        EXPECT_EQ(m->timestamps[MANAGER_TIMESTAMP_FINISH].monotonic, 2u);
        // The new manager was given no job, so this state can come just from the file.
        EXPECT_EQ(as<Target>(manager_get_unit(m, "a.target"))->state, TARGET_ACTIVE);
        EXPECT_NE(access("/run/corvane/corvane-units-load", F_OK), 0); // a trial isn't worth telling
        manager_free(m);
    });
}

TEST(ManagerStartup, SignalsReachAManagerAtWork) {
    // Without TEST_RUN_MINIMAL the manager really takes over signals and control groups, so it
    // gets groups of its own to work in.
    run_in_own_groups([] {
        ScratchFolder units;
        // An empty folder for units keeps those installed on the machine out of the test.
        setenv("CORVANE_UNIT_PATH", units.path().c_str(), 1);
        log_set_max_level(LOG_WARNING);
        Manager *m;
        ASSERT_EQ(manager_new(RUNTIME_SCOPE_SYSTEM, TEST_RUN_NO_EXECUTOR, &m), 0);
        ASSERT_EQ(manager_startup(m, nullptr, nullptr, nullptr), 0);
        EXPECT_TRUE(manager_get_unit(m, "-.slice"));
        if (fork() == 0)
            _exit(0);
        siginfo_t end;
        // Waits until the child has ended, but WNOWAIT leaves it unreaped, so the manager still
        // has it to collect.
        ASSERT_EQ(waitid(P_ALL, 0, &end, WEXITED | WNOWAIT), 0);
        // The signal arrives before the loop runs and has to stay pending until then; its default
        // action would end the process. The manager takes it as the request to halt, which is the
        // objective that the loop returns.
        ASSERT_EQ(kill(getpid(), SIGRTMIN + 13), 0);
        EXPECT_EQ(manager_loop(m), MANAGER_HALT);
        // The ended child was dealt with as well, before the request to halt ended the loop.
        EXPECT_GT(m->sigchld_generation, 0u);
        m->objective = MANAGER_REEXECUTE; // the groups stay
        manager_free(m);
    });
}

TEST(ManagerLife, TransientUnitsStayForTheNextManager) {
    struct Case {
        ManagerObjective objective;
        bool is_ours, stays;
    };
    // A transient unit's file is removed if the manager ends for good and the file lies in its own
    // transient folder. Re-executing keeps the file for the successor, and a file from another
    // folder is never deleted.
    for (const auto &[objective, is_ours, stays] :
         {Case{MANAGER_EXIT, true, false}, Case{MANAGER_REEXECUTE, true, true},
          Case{MANAGER_EXIT, false, true}}) { // an administrator's file took its place
        ScratchFolder files;
        const std::string path = files.file("a.target", "[Unit]\nDescription=A\n");
        {
            // The inner scope destroys the manager before the file is looked for; the clean-up
            // happens at that moment and goes by the objective set last.
            ManagerInFolder in;
            Unit *u;
            ASSERT_EQ(manager_load_unit(in.m, nullptr, path.c_str(), nullptr, &u), 0);
            u->transient = true;
            if (is_ours) {
                // The manager frees this string at its end, so the old one is released and the new
                // one must come from the heap.
                free(in.m->lookup_paths.transient);
                in.m->lookup_paths.transient = strdup(files.path().c_str());
            }
            in.m->objective = objective;
        }
        EXPECT_EQ(files.has("a.target"), stays);
    }
}
