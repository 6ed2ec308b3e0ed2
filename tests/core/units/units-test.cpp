/*
 * Checks what a manager keeps about its units: their names, the edges between them, whether they
 * may be collected, and what goes when they are freed. Each test has a new manager from the base
 * fixture and looks up units by name in its table. Edges are read back as sorted names through
 * others, often from both ends, since each edge has an inverse that must come and go with it.
 */
#include "core/bus/unit-signals.h"
#include "core/manager/manager-state.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-queues.h"
#include "tests/core/units/units-by-name.h"

using testing::HasSubstr;

struct Units : UnitsByName {};

TEST_F(Units, TakeTheNamesThatFitThem) {
    Unit *u = make("a@x.service");
    make("taken@x.service");
    for (const auto &[name, result] :
         std::initializer_list<std::pair<const char *, int>>{{"a@x.service", 0},
                                                             {"a@.service", 0},
                                                             {"b@.service", 0}, // filled in
                                                             {"b@y.service", -EINVAL},
                                                             {"b.service", -EINVAL},
                                                             {"b@x.socket", -EINVAL},
                                                             {"b@x", -EINVAL},
                                                             {"taken@.service", -EEXIST}})
        EXPECT_EQ(unit_add_name(u, name), result) << name;
    EXPECT_EQ(set_size(u->aliases), 1u);
    EXPECT_EQ(named("b@x.service"), u);

    // Only a name that the unit already has can become its id. The old id stays one of its names.
    EXPECT_EQ(unit_choose_id(u, "c@x.service"), -ENOENT);
    EXPECT_EQ(unit_choose_id(u, "b@.service"), 0);
    EXPECT_STREQ(u->id, "b@x.service");
    EXPECT_TRUE(unit_has_name(u, "a@x.service"));
    EXPECT_EQ(unit_add_name(make("a.slice"), "b.slice"), -EEXIST); // its place follows from its name
}

TEST_F(Units, KeepAnEdgeWhileThereIsAReason) {
    Unit *a = make("a.service"), *b = make("b.service");
    EXPECT_EQ(unit_add_dependency(a, UNIT_REQUIRES, b, false, UNIT_DEPENDENCY_FILE), 1);
    // The edge exists, but a new reason for it counts as a change and gives 1. Giving the same
    // reason again changes nothing and gives 0.
    EXPECT_EQ(unit_add_dependency(a, UNIT_REQUIRES, b, false, UNIT_DEPENDENCY_DEFAULT), 1);
    EXPECT_EQ(unit_add_dependency(a, UNIT_REQUIRES, b, false, UNIT_DEPENDENCY_DEFAULT), 0);
    EXPECT_EQ(unit_has_dependency(a, UNIT_ATOM_PULL_IN_START, nullptr), b);
    EXPECT_EQ(unit_has_dependency(b, UNIT_ATOM_PULL_IN_START, nullptr), nullptr);

    unit_remove_dependencies(b, UNIT_DEPENDENCY_FILE); // it isn't the one that has the reason
    unit_remove_dependencies(a, UNIT_DEPENDENCY_FILE);
    EXPECT_EQ(others(a, UNIT_REQUIRES), "b.service");
    EXPECT_EQ(others(b, UNIT_REQUIRED_BY), "a.service");
    // This was the last reason, so now the edge goes together with its inverse on b.
    unit_remove_dependencies(a, UNIT_DEPENDENCY_DEFAULT);
    EXPECT_EQ(others(a, UNIT_REQUIRES), "");
    EXPECT_EQ(others(b, UNIT_REQUIRED_BY), "");
}

TEST_F(Units, RefuseEdgesThatMeanNothing) {
    for (const char *name : {"a.service", "b.service", "dev-a.device", "a.slice", "a.target"})
        make(name);
    // A result of 0 means that the edge was dropped without an error, with or without a message,
    // and a negative one that it was refused. A unit requiring itself is dropped silently, while
    // one ordered before itself is told of.
    for (const auto &[from, kind, to, result, message] :
         std::initializer_list<std::tuple<const char *, UnitDependency, const char *, int, const char *>>{
             {"a.service", UNIT_AFTER, "dev-a.device", 1, ""},
             {"a.service", UNIT_BEFORE, "dev-a.device", 0, "cannot be delayed"},
             {"a.slice", UNIT_ON_FAILURE, "a.service", 0, "slice units cannot fail"},
             {"a.service", UNIT_IN_SLICE, "b.service", -EINVAL, "b.service is not a slice unit"},
             {"a.target", UNIT_IN_SLICE, "a.slice", -EINVAL, "a.target is not a cgroup unit"},
             {"a.service", UNIT_TRIGGERS, "b.service", -EINVAL, "cannot trigger"},
             {"a.service", UNIT_REQUIRES, "a.service", 0, ""},
             {"a.service", UNIT_BEFORE, "a.service", 0, "Dependency Before=a.service is dropped."}}) {
        SCOPED_TRACE(std::string(from) + " " + unit_dependency_to_string(kind) + " " + to);
        const std::string said = errors_of([&] {
            EXPECT_EQ(unit_add_dependency(named(from), kind, named(to), false, UNIT_DEPENDENCY_FILE), result);
        });
        // Every text contains the empty one, so a row without a message needs IsEmpty to demand
        // silence. The explicit matcher type lets both branches convert to one type.
        EXPECT_THAT(said, *message ? testing::Matcher<std::string>(HasSubstr(message)) : testing::IsEmpty());
        EXPECT_EQ(others(named(from), kind), result > 0 ? to : "");
    }
}

TEST_F(Units, StayForAsLongAsSomebodyNeedsThem) {
    Unit *u = make("a.service"), *handler = make("b.service");
    Job job = {};
    EXPECT_TRUE(unit_may_gc(u));
    // Even a job that does nothing holds its unit.
    u->nop_job = &job;
    EXPECT_FALSE(unit_may_gc(u));
    u->nop_job = nullptr;
    unit_add_dependency(u, UNIT_ON_FAILURE, handler, false, UNIT_DEPENDENCY_FILE);
    handler->job = &job; // it may want to know what failed
    EXPECT_FALSE(unit_may_gc(u));
    handler->job = nullptr;
    // make allocates a unit at the full size of its type, so the service's own state can be
    // reached. A failed unit is kept until its collect mode, changed below, allows it to go in
    // that state too.
    as<Service>(u)->state = SERVICE_FAILED;
    EXPECT_FALSE(unit_may_gc(u));
    u->collect_mode = COLLECT_INACTIVE_OR_FAILED;
    EXPECT_TRUE(unit_may_gc(u));

    UnitRef ref = {};
    unit_ref_set(&ref, handler, u);
    // Setting a reference that is in use moves it: u loses it and handler gains it. As u may have
    // lost its last holder, it is queued to be checked for collection.
    EXPECT_EQ(unit_ref_set(&ref, handler, handler), handler);
    EXPECT_EQ(u->refs_by_target, nullptr);
    EXPECT_EQ(handler->refs_by_target, &ref);
    EXPECT_TRUE(u->gc_queue.waits());
}

TEST_F(Units, LeaveNothingBehind) {
    m->lookup_paths.transient = strdup(folder.path().c_str());
    // The round with reloading keeps the files and the one without deletes them. The other unit is
    // not freed between the rounds, so it needs a new name in the second, while a.service can be
    // made again.
    for (const bool reloading : {true, false}) {
        m->n_reloading = reloading;
        Unit *u = make("a.service"), *other = make(reloading ? "b.service" : "c.service");
        u->transient = true;
        u->fragment_path = strdup(folder.file("a.service").c_str());
        // The first drop-in lies in a.service.d directly under the transient folder, the second in
        // one under own. Only the first may go with the unit.
        u->dropin_paths = strv_new(folder.file("a.service.d/50-X.conf").c_str(),
                                   folder.file("own/a.service.d/50-X.conf").c_str())
                              .release();
        // The true adds a reference beside the wish, so the other unit must lose edges of two
        // kinds below.
        unit_add_dependency(other, UNIT_WANTS, u, true, UNIT_DEPENDENCY_FILE);
        unit_require_mounts_for(u, "/a/b", UNIT_DEPENDENCY_FILE);
        unit_add_name(u, "alias.service");
        unit_free(u);
        EXPECT_EQ(named("a.service"), nullptr);
        EXPECT_EQ(named("alias.service"), nullptr);
        EXPECT_EQ(others(other, UNIT_WANTS) + others(other, UNIT_REFERENCES), "");
        // The path put the unit into a table of the manager, which must not keep a pointer to it
        // once it is freed.
        EXPECT_TRUE(hashmap_isempty(m->units_requiring_mounts_for));
        EXPECT_EQ(folder.has("a.service"), reloading); // the next manager reads it again
        EXPECT_EQ(folder.has("a.service.d"), reloading);
        EXPECT_TRUE(folder.has("own/a.service.d/50-X.conf"));
    }
}
