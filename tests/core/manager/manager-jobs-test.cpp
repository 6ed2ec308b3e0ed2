/*
 * Checks how units are found and loaded, and how jobs for them are made, refused and run. The
 * tests write unit files into a scratch folder, load them into a test manager, add jobs and let
 * turn() carry them out. Units and jobs are also looked up by their D-Bus object paths. Where a
 * request is refused, the tests compare the message and often the size of the manager's tables,
 * since a refusal must leave nothing behind.
 */
#include "core/manager/manager-jobs.h"

#include "core/unit-types/target.h"
#include "tests/core/support/test-manager.h"

struct ManagerJobs : TestManager {};

TEST_F(ManagerJobs, UnitsAreFoundByNameAndByFile) {
    const std::string path = folder.file("elsewhere/b.target", "[Unit]\nDescription=B\n");
    Unit *a = load("a.target", "[Unit]\nDescription=A\n");
    EXPECT_EQ(a->load_state, UNIT_LOADED);
    EXPECT_STREQ(unit_description(a), "A");
    // Loading a known name gives the same object back instead of a second one.
    EXPECT_EQ(load("a.target"), a);
    Unit *b = nullptr;
    // No name is given, so it comes from the last part of the path. The file lies outside the
    // units folder and would not be found by name.
    ASSERT_EQ(manager_load_unit(m, nullptr, path.c_str(), nullptr, &b), 0);
    EXPECT_EQ(manager_get_unit(m, "b.target"), b);
}

// The link makes b.target another name for a.target. %n gives the name of the file that was linked
// to, whichever name was asked for, so the settings don't depend on who loads the unit first.
TEST_F(ManagerJobs, SettingsAreTheSameUnderEveryName) {
    add_file("a.target", "[Unit]\nDescription=%n\n");
    ASSERT_EQ(symlink("a.target", folder.path("units/b.target").c_str()), 0);
    EXPECT_STREQ(unit_description(load("b.target")), "a.target");
}

TEST_F(ManagerJobs, BadNamesAreExplained) {
    // Name and path are checked separately: the third case has a good name and still fails for its
    // relative path. A trailing slash marks a directory, even after a valid unit name.
    struct {
        const char *name, *path, *message;
    } cases[] = {
        {"x@.service", nullptr, "Unit name x@.service is missing the instance name."},
        {"x", nullptr, "Unit name x is not valid."},
        {"a.target", "b/a.target", "Path b/a.target is not absolute."},
        {nullptr, "/b/a.target/", "Path '/b/a.target/' refers to directory, refusing."},
        {nullptr, "/", "Path '/' refers to directory, refusing."},
    };
    for (const auto &c : cases) {
        BusError error;
        // Left unset because a failed call promises nothing about it; just the error may be read.
        Unit *u;
        EXPECT_EQ(manager_load_unit(m, c.name, c.path, &error, &u), -EINVAL) << c.message;
        EXPECT_STREQ(error.message, c.message);
    }
    EXPECT_EQ(hashmap_size(m->units), 0u);
}

// A unit without a file stays in memory as not found, so pointers to it remain good. Once the file
// exists, loading again fills in the same object.
TEST_F(ManagerJobs, AMissingFileMayComeLater) {
    Unit *u = load("late.target");
    EXPECT_EQ(u->load_state, UNIT_NOT_FOUND);
    // Nothing has changed on disk yet, so looking again would be wasted work.
    EXPECT_FALSE(manager_unit_cache_should_retry_load(u));
    add_file("late.target", "[Unit]\nDescription=At last\n");
    EXPECT_EQ(load("late.target"), u);
    EXPECT_EQ(u->load_state, UNIT_LOADED);
}

TEST_F(ManagerJobs, ModesHaveRules) {
    Unit *u = load("a.target", "[Unit]\nDescription=A\n");
    // The first, third and fourth cases pair a mode with the wrong type of job. The second has the
    // right type, but the file of a.target doesn't allow isolating it.
    struct {
        JobType type;
        JobMode mode;
        const char *message;
    } cases[] = {
        {JOB_STOP, JOB_ISOLATE, "Isolate is only valid for start."},
        {JOB_START, JOB_ISOLATE, "Operation refused, unit may not be isolated."},
        {JOB_START, JOB_TRIGGERING, "--job-mode=triggering is only valid for stop."},
        {JOB_STOP, JOB_RESTART_DEPENDENCIES, "--job-mode=restart-dependencies is only valid for start."},
    };
    for (const auto &c : cases) {
        BusError error;
        EXPECT_LT(manager_add_job(m, c.type, u, c.mode, nullptr, &error, nullptr), 0);
        EXPECT_STREQ(error.message, c.message);
    }
    EXPECT_EQ(hashmap_size(m->jobs), 0u);
}

TEST_F(ManagerJobs, RunWithWhatTheyNeed) {
    // DefaultDependencies=no keeps other units out of the transaction, so the count below is
    // exactly two: the job asked for and the one that Requires= pulls in.
    load("b.target", "[Unit]\nDefaultDependencies=no\n");
    Unit *u = load("a.target", "[Unit]\nDefaultDependencies=no\nRequires=b.target\nAfter=b.target\n");
    Job *j;
    ASSERT_EQ(manager_add_job(m, JOB_START, u, JOB_REPLACE, nullptr, nullptr, &j), 0);
    EXPECT_EQ(manager_get_job(m, j->id), j);
    Job *found;
    EXPECT_EQ(manager_get_job_from_dbus_path(
                  m, ("/org/freedesktop/corvane1/job/" + std::to_string(j->id)).c_str(), &found),
              0);
    EXPECT_EQ(found, j);
    // The path is well formed but no job has this number, hence "not found" and not "invalid".
    EXPECT_EQ(manager_get_job_from_dbus_path(m, "/org/freedesktop/corvane1/job/77", &found), -ENOENT);
    EXPECT_EQ(hashmap_size(m->jobs), 2u);
    turn();
    // A finished job leaves the table, so zero means that both ran to their end.
    EXPECT_EQ(hashmap_size(m->jobs), 0u);
    for (const char *name : {"a.target", "b.target"})
        EXPECT_EQ(as<Target>(manager_get_unit(m, name))->state, TARGET_ACTIVE) << name;
}

TEST_F(ManagerJobs, UnitsHavePathsOnTheBus) {
    Unit *u = load("a.target", "[Unit]\nDescription=A\n"), *found = nullptr;
    // Bus paths can't hold a dot, so it is written as an underscore and its hex code: a_2etarget
    // stands for a.target.
    EXPECT_EQ(
        manager_load_unit_from_dbus_path(m, "/org/freedesktop/corvane1/unit/a_2etarget", nullptr, &found), 0);
    EXPECT_EQ(found, u);
    // _30 stands for the digit 0, which makes 32 hex digits with the 31 that follow, the form of
    // an invocation ID. _0a stands for a line break, which no unit name may contain; the message
    // shows it escaped so that it stays on one line.
    for (const auto &[label, message] : std::initializer_list<std::pair<const char *, const char *>>{
             {"_300123456789abcdef0123456789abcde",
              "No unit with the specified invocation ID 00123456789abcdef0123456789abcde known."},
             {"a_0ab", "Unit name a\\nb is neither a valid invocation ID nor unit name."}}) {
        BusError error;
        const std::string path = std::string("/org/freedesktop/corvane1/unit/") + label;
        EXPECT_LT(manager_load_unit_from_dbus_path(m, path.c_str(), &error, &found), 0);
        EXPECT_STREQ(error.message, message);
    }
}
