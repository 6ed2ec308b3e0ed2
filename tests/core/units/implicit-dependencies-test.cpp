/*
 * Checks what units get without asking: mounts for their paths, a slice, an order towards targets,
 * and the dependencies and further settings that follow from their execution settings. The tests
 * make units without files, change their fields, call one of the functions and read the result
 * back from the unit, mostly through its dependencies. All units of a test share one manager,
 * whose table of paths and defaults some of the tests look at or change.
 */
#include "core/units/implicit-dependencies.h"

#include "core/execution/unit-credentials.h"
#include "tests/core/units/units-by-name.h"

#include <linux/capability.h>

struct ImplicitDependencies : UnitsByName {};

TEST_F(ImplicitDependencies, UnitsAreFoundUnderEachFolderOfTheirPaths) {
    Unit *u = make("a.service");
    // Relative paths and paths with ".." are refused with different errors, before anything is
    // stored.
    EXPECT_EQ(unit_require_mounts_for(u, "a/b", UNIT_DEPENDENCY_FILE), -EINVAL);
    EXPECT_EQ(unit_require_mounts_for(u, "/a/../b", UNIT_DEPENDENCY_FILE), -EPERM);
    EXPECT_EQ(unit_require_mounts_for(u, "//a/./b/c/", UNIT_DEPENDENCY_FILE), 0);
    // The path was stored in its simplified form, so the same folder from another origin finds
    // that entry and adds no second one.
    EXPECT_EQ(unit_require_mounts_for(u, "/a/b/c", UNIT_DEPENDENCY_DEFAULT), 0);
    EXPECT_EQ(hashmap_size(u->requires_mounts_for), 1u);
    EXPECT_STREQ(*keys<char>(u->requires_mounts_for).begin(), "/a/b/c");
    for (const char *path : {"/a/b/c", "/a/b", "/a", "/"})
        EXPECT_TRUE(set_contains(manager_get_units_requiring_mounts_for(m, path), u)) << path;
    // The path /a/b/c gives one entry for itself and one for each folder above it, down to the
    // root: four in all.
    EXPECT_EQ(hashmap_size(m->units_requiring_mounts_for), 4u);
    // The root has its entry already, so the second unit joins it and the table doesn't grow.
    EXPECT_EQ(unit_require_mounts_for(make("b.service"), "/", UNIT_DEPENDENCY_FILE), 0);
    EXPECT_EQ(hashmap_size(m->units_requiring_mounts_for), 4u);
}

TEST_F(ImplicitDependencies, AUnitChangesItsSliceOnlyWhileItRests) {
    Unit *u = make("a.service"), *slice = make("a.slice"), *other = make("b.slice");
    EXPECT_EQ(unit_set_slice(make("a.target"), slice), -EOPNOTSUPP);
    // A slice can't be placed by hand, as its name already says which slice it belongs to.
    EXPECT_EQ(unit_set_slice(other, slice), -EINVAL);
    EXPECT_EQ(unit_set_slice(u, u), -EINVAL);
    EXPECT_EQ(unit_set_slice(make("init.scope"), slice), -EPERM);
    EXPECT_EQ(unit_set_slice(u, slice), 1);
    // A return of 1 means that the slice was changed and 0 that it was the same already.
    EXPECT_EQ(unit_set_slice(u, slice), 0);
    EXPECT_EQ(unit_set_slice(u, other), 1);
    EXPECT_STREQ(unit_slice_name(u), "b.slice");
    // Moving the unit also has to remove the opposite entry in the old slice.
    EXPECT_EQ(others(slice, UNIT_SLICE_OF), "");
    u->cgroup_realized = true;
    EXPECT_EQ(unit_set_slice(u, slice), -EBUSY);
    as<Service>(u)->state = SERVICE_RUNNING;
    // This is the slice it already has, but a running unit gets -EBUSY here where a resting one
    // got 0.
    EXPECT_EQ(unit_set_slice(u, other), -EBUSY);
    Unit *back = make("back.service"); // whose file was away when all units were read
    as<Service>(back)->state = SERVICE_RUNNING;
    // It has no slice yet, so giving it the first one moves nothing and is allowed even while it
    // runs.
    EXPECT_EQ(unit_set_slice(back, slice), 1);
}

TEST_F(ImplicitDependencies, EachUnitHasASliceToBeginWith) {
    make("perpetual.service")->perpetual = true;
    // Instances of a template share a slice named after the template. The dash in "a-b" is escaped
    // as \x2d, because a plain dash in a slice name stands for a level of nesting.
    for (const auto &[name, system, user] :
         std::initializer_list<std::tuple<const char *, const char *, const char *>>{
             {"a.service", "system.slice", "app.slice"},
             {"a-b@x.service", "system-a\\x2db.slice", "app-a\\x2db.slice"},
             {"perpetual.service", "-.slice", "-.slice"}})
        for (const RuntimeScope scope : {RUNTIME_SCOPE_SYSTEM, RUNTIME_SCOPE_USER}) {
            m->runtime_scope = scope;
            const char *wanted = scope == RUNTIME_SCOPE_SYSTEM ? system : user;
            if (!named(wanted))
                make(wanted);
            Unit *u = named(name) ? named(name) : make(name);
            // Both scopes use the same unit, so the slice from the first round must go before the
            // second can choose its own.
            unit_remove_dependencies(u, UNIT_DEPENDENCY_SLICE_PROPERTY);
            EXPECT_GE(unit_set_default_slice(u), 0);
            EXPECT_STREQ(unit_slice_name(u), wanted) << name;
        }
}

TEST_F(ImplicitDependencies, CommandsNeedWhatTheirSettingsName) {
    for (const char *name :
         {"corvane-remount-fs.service", "tmp.mount", "corvane-tmpfiles-setup.service",
          "corvane-kestrind.socket", "corvane-kestrind@n.socket", "corvane-kestrind-varlink@n.socket"})
        make(name);
    Unit *u = make("a.service");
    ExecContext *c = unit_get_exec_context(u);
    // Output to files needs no logging socket, so none may appear in the lists below although the
    // units exist.
    c->std_output = c->std_error = EXEC_OUTPUT_FILE;
    c->private_tmp = true;
    ASSERT_GE(exec_directory_add(&c->directories[EXEC_DIRECTORY_STATE], "a", nullptr), 0);
    ASSERT_EQ(unit_add_exec_dependencies(u, c), 0);
    EXPECT_EQ(others(u, UNIT_AFTER), "corvane-remount-fs.service corvane-tmpfiles-setup.service tmp.mount");
    // Only the mount is pulled in. The two services merely come first if they are started at all.
    EXPECT_EQ(others(u, UNIT_WANTS), "tmp.mount");
    EXPECT_TRUE(hashmap_contains(u->requires_mounts_for, "/var/lib/a"));
    EXPECT_TRUE(hashmap_contains(u->requires_mounts_for, "/var/tmp"));

    Unit *logs = make("b.service");
    c = unit_get_exec_context(logs);
    c->std_output = EXEC_OUTPUT_JOURNAL;
    ASSERT_EQ(unit_add_exec_dependencies(logs, c), 0);
    EXPECT_THAT(others(logs, UNIT_AFTER), testing::HasSubstr("corvane-kestrind.socket"));
    c->log_namespace = strdup("n");
    ASSERT_EQ(unit_add_exec_dependencies(logs, c), 0);
    // The instance name after the @ is the log namespace. Only these two are required, unlike the
    // common socket above.
    EXPECT_EQ(others(logs, UNIT_REQUIRES), "corvane-kestrind-varlink@n.socket corvane-kestrind@n.socket");
}

TEST_F(ImplicitDependencies, TargetsWaitForWhatTheyBring) {
    Unit *u = make("a.service"), *target = make("a.target"), *early = make("early.target");
    // The target already comes before the unit, so the default order the other way round would
    // close a circle and is left out.
    unit_add_dependency(early, UNIT_BEFORE, u, false, UNIT_DEPENDENCY_FILE);
    EXPECT_EQ(unit_add_default_target_dependency(u, early), 0);
    EXPECT_EQ(unit_add_default_target_dependency(u, target), 1);
    EXPECT_EQ(others(u, UNIT_BEFORE), "a.target");
    u->default_dependencies = false;
    EXPECT_EQ(unit_add_default_target_dependency(u, make("b.target")), 0);
    EXPECT_EQ(others(u, UNIT_BEFORE), "a.target");
}

TEST_F(ImplicitDependencies, SettingsBringOthersWithThem) {
    struct rlimit limit = {5, 6};
    m->defaults.rlimit[RLIMIT_NOFILE] = &limit;
    // The first name gives "web", the part before the @, as the user. The second begins with a
    // digit and contains a dot, so it needs a made-up user name instead.
    Unit *u = make("web@1.service"), *odd = make("0.odd.service");
    for (Unit *unit : {u, odd})
        unit_get_exec_context(unit)->dynamic_user = true;
    ExecContext *c = unit_get_exec_context(u);
    c->protect_clock = true;
    ASSERT_EQ(unit_patch_contexts(u), 0);
    EXPECT_STREQ(c->user, "web");
    EXPECT_STREQ(c->group, "web");
    EXPECT_TRUE(c->private_tmp && c->remove_ipc && c->no_new_privileges && c->restrict_suid_sgid);
    EXPECT_EQ(c->protect_home, PROTECT_HOME_READ_ONLY);
    // Inverting the set leaves the capabilities that were taken away. CAP_WAKE_ALARM lies above
    // bit 31, so the shifts need 64 bits.
    EXPECT_EQ(~c->capability_bounding_set, 1ULL << CAP_SYS_TIME | 1ULL << CAP_WAKE_ALARM);
    // The unit set no limit itself, so it gets the one from the manager's defaults.
    EXPECT_EQ(c->rlimit[RLIMIT_NOFILE]->rlim_max, 6u);
    ASSERT_EQ(unit_patch_contexts(odd), 0);
    EXPECT_THAT(unit_get_exec_context(odd)->user, testing::MatchesRegex("_du[0-9a-f]{16}"));

    Unit *closed = make("closed.service");
    unit_get_exec_context(closed)->private_devices = unit_get_exec_context(closed)->protect_clock = true;
    ASSERT_EQ(unit_patch_contexts(closed), 0);
    const CGroupContext *group = unit_get_cgroup_context(closed);
    EXPECT_EQ(group->device_policy, CGROUP_DEVICE_POLICY_CLOSED);
    EXPECT_STREQ(group->device_allow->path, "char-rtc");
    // Protecting the clock still leaves reading it, so the otherwise closed device list gets an
    // entry without write access.
    EXPECT_EQ(group->device_allow->permissions, CGROUP_DEVICE_READ);
}
