/*
 * Follows units from a bare name to a loaded state: merging one into another, reading files,
 * drop-ins and dependency links, and noticing that what was read is out of date. Units are made by
 * hand in a given load state, files come from a scratch folder, and unit_load brings the two
 * together. The results are read from the edges, the load state and the captured messages.
 */
#include "core/units/unit-loading.h"

#include "core/bus/unit-signals.h"
#include "core/bus/varlink-services.h"
#include "core/manager/manager-state.h"
#include "core/units/unit-queues.h"
#include "tests/core/units/units-by-name.h"
#include "tests/support/failing-allocations.h"

#include <filesystem>

using testing::HasSubstr;

struct UnitLoading : UnitsByName {
    // Both sides' reasons for an edge.
    static std::pair<unsigned, unsigned> reasons(const Unit *u, UnitDependency kind, const Unit *other) {
        // The kind of dependency leads to a second map, and the entry of the other unit there
        // holds both masks. The first of the pair is what this unit gave as a reason, the second
        // what the other side gave.
        const auto info = UnitDependencyInfo::from(
            hashmap_get(hashmap_get<Hashmap>(u->dependencies, number_pointer(kind)), other));
        return {info.origin_mask, info.destination_mask};
    }
};

TEST_F(UnitLoading, OnlyUnitsWithoutALifeOfTheirOwnAreMerged) {
    Unit *u = make("a.service");
    Job job = {};
    EXPECT_EQ(unit_merge(u, u), 0);
    // -EINVAL says that the two can't be one unit, here for their types or because one is an
    // instance. -EEXIST says that the other unit already has a life: it is loaded, has a job or is
    // active.
    EXPECT_EQ(unit_merge(u, make("b.socket", UNIT_STUB)), -EINVAL);
    EXPECT_EQ(unit_merge(u, make("b@x.service", UNIT_STUB)), -EINVAL);
    EXPECT_EQ(unit_merge(u, make("loaded.service")), -EEXIST);
    // Not being loaded is no sufficient condition: a mere nop job or a running state forbids the
    // merge as well.
    Unit *busy = make("busy.service", UNIT_NOT_FOUND), *active = make("active.service", UNIT_STUB);
    busy->nop_job = &job;
    as<Service>(active)->state = SERVICE_RUNNING;
    EXPECT_EQ(unit_merge(u, busy), -EEXIST);
    EXPECT_EQ(unit_merge(u, active), -EEXIST);
    // An idle stub of a service can be merged, as the next test does, but an idle stub of a mount
    // can't.
    EXPECT_EQ(unit_merge(make("a.mount"), make("b.mount", UNIT_STUB)), -EEXIST);
}

TEST_F(UnitLoading, AMergedUnitLeavesItsNamesAndEdgesToTheOther) {
    Unit *a = make("a.service"), *b = make("b.service", UNIT_STUB), *third = make("third.service");
    unit_add_name(b, "alias.service");
    // The edges between a and b would lead from a to itself after the merge, so they must vanish.
    // The two Wants from third have to become one that keeps both reasons, and After must move
    // over to a.
    unit_add_dependency(a, UNIT_BEFORE, b, false, UNIT_DEPENDENCY_FILE);
    unit_add_dependency(b, UNIT_WANTS, a, false, UNIT_DEPENDENCY_FILE);
    unit_add_dependency(third, UNIT_WANTS, a, false, UNIT_DEPENDENCY_DEFAULT);
    unit_add_dependency(third, UNIT_WANTS, b, false, UNIT_DEPENDENCY_FILE);
    unit_add_dependency(b, UNIT_AFTER, third, false, UNIT_DEPENDENCY_PATH);
    UnitRef ref = {};
    // A reference from outside has to move along, or it would keep pointing to the unit that is
    // given up.
    unit_ref_set(&ref, third, b);

    // Each round makes another allocation fail, until a merge gets through. A failed merge must
    // leave names and edges untouched, as the next round starts from them.
    for (FailingAllocation nth; nth.again();) {
        const int r = unit_merge(a, b);
        ASSERT_TRUE(r == 0 || (r == -ENOMEM && nth.failed())) << r;
        if (r < 0) { // and nothing has changed
            EXPECT_EQ(others(third, UNIT_WANTS), "a.service b.service");
            EXPECT_EQ(named("alias.service"), b);
        }
    }
    EXPECT_EQ(unit_follow_merge(b), a);
    // Only the After edge that b had is left, now at a; the Before and Wants strings are empty, as
    // those edges would have led from a to itself.
    EXPECT_EQ(others(a, UNIT_BEFORE) + others(a, UNIT_WANTS) + others(a, UNIT_AFTER), "third.service");
    EXPECT_EQ(others(third, UNIT_WANTS) + " " + others(third, UNIT_BEFORE), "a.service a.service");
    const unsigned both = UNIT_DEPENDENCY_DEFAULT | UNIT_DEPENDENCY_FILE;
    // DEFAULT came with the edge to a and FILE with the one to b. The joined edge has both on its
    // origin side, and its counterpart WantedBy has them on the destination side.
    EXPECT_EQ(reasons(third, UNIT_WANTS, a), std::pair(both, 0u));
    EXPECT_EQ(reasons(a, UNIT_WANTED_BY, third), std::pair(0u, both));
    EXPECT_EQ(named("b.service"), a);
    EXPECT_EQ(named("alias.service"), a);
    EXPECT_TRUE(unit_has_name(a, "alias.service"));
    EXPECT_EQ(ref.target, a);
    // The merge doesn't free b but queues it for that; meanwhile unit_follow_merge leads from it
    // to a.
    EXPECT_TRUE(b->cleanup_queue.waits());

    Unit *c = make("c.service", UNIT_STUB);
    unit_add_dependency(a, UNIT_BEFORE, c, true, UNIT_DEPENDENCY_FILE);
    EXPECT_THAT(
        errors_of([&] { EXPECT_EQ(unit_merge(a, c), 0); }),
        HasSubstr("Dependency Before=c.service is dropped, as c.service is merged into a.service.\n"));

    // Freeing b must not take along the names and edges that belong to a by now.
    unit_free(b); // the rest goes later
    EXPECT_EQ(others(third, UNIT_WANTS), "a.service");
    EXPECT_EQ(named("alias.service"), a);
}

TEST_F(UnitLoading, EndsInTheStateThatTellsWhy) {
    const std::string service = "\n[Service]\nType=oneshot\nExecStart=/bin/true\n";
    // With the job mode isolate there may be only one OnFailure= unit. Naming x.target twice still
    // makes one, while x.target and y.target below are two and spoil the unit.
    folder.file("good.service", "[Unit]\nOnFailure=x.target x.target\nOnFailureJobMode=isolate" + service);
    folder.file("torn.service", "[Unit]\nOnFailure=x.target y.target\nOnFailureJobMode=isolate" + service);
    folder.file("fatal.service", "[Service]\nDynamicUser=maybe\n");
    folder.link("masked.service", "/dev/null");
    // A masked unit is a result and not an error, and a slice loads without a file where a service
    // is not found.
    for (const auto &[name, result, state] :
         std::initializer_list<std::tuple<const char *, int, UnitLoadState>>{
             {"good.service", 0, UNIT_LOADED},
             {"torn.service", -ENOEXEC, UNIT_BAD_SETTING},
             {"fatal.service", -ENOEXEC, UNIT_BAD_SETTING},
             {"masked.service", 0, UNIT_MASKED},
             {"missing.service", -ENOENT, UNIT_NOT_FOUND},
             {"a.slice", 0, UNIT_LOADED}}) {
        Unit *u = make(name, UNIT_STUB);
        EXPECT_EQ(unit_load(u), result) << name;
        EXPECT_EQ(u->load_state, state) << name;
        EXPECT_EQ(u->load_error, result) << name;
        // A second call does nothing, even after a failure, because the unit is no stub any more;
        // the first result stays in load_error.
        EXPECT_EQ(unit_load(u), 0) << name;
    }
    Unit *found = nullptr;
    // The unit of that name and suffix is good.service itself, which can't be its own relative.
    EXPECT_EQ(unit_load_related_unit(named("good.service"), ".service", &found), -EINVAL);
    EXPECT_EQ(unit_load_related_unit(named("good.service"), ".target", &found), 0);
    EXPECT_STREQ(found->id, "good.target");
}

TEST_F(UnitLoading, SaysWhereADropInEnds) {
    folder.file("a.service", "[Service]\nType=oneshot\nExecStart=/bin/true\n");
    // The bad User= ends the reading of this file, so UMask= is lost, but neither the unit nor
    // 2.conf suffers: Nice is 3 in the end.
    folder.file("a.service.d/1.conf", "[Service]\nUser=no:such\nUMask=0077\n");
    folder.file("a.service.d/2.conf", "[Service]\nNice=3\n");
    // Opening a FIFO for reading normally waits for a writer, so unit_load must get past this one
    // without hanging.
    ASSERT_EQ(mkfifo(folder.path("a.service.d/3.conf").c_str(), 0600), 0);
    Unit *u = make("a.service", UNIT_STUB);
    const std::string said = errors_of([&] { EXPECT_EQ(unit_load(u), 0); });
    EXPECT_THAT(said, HasSubstr("1.conf can't be read beyond User=: the settings after it are not applied"));
    EXPECT_EQ(as<Service>(u)->exec_context.nice, 3);
}

TEST_F(UnitLoading, ReadsLinksAndSettingsBesideTheFile) {
    // Without this, default dependencies could mix with the edges that the files ask for.
    folder.file("a.target", "[Unit]\nDefaultDependencies=no\n");
    folder.link("alias.target", "a.target");
    // The drop-in lies beside the alias, yet it must be applied to a.target, to which the alias
    // leads.
    const std::string settings =
        folder.file("alias.target.d/1.conf", "[Unit]\nDescription=From a drop-in\nAfter=late.target\n");
    // The name of the link decides which unit is wanted. An instance may point to its template, a
    // masked unit is left out in silence, and c.target is added under its own name although its
    // link leads to d.target.
    folder.link("a.target.wants/b.target", "../b.target");
    folder.link("a.target.wants/t@x.service", "../t@.service");
    folder.link("a.target.wants/masked.target", "/dev/null");
    folder.file("a.target.wants/file.target", "[Unit]\n");
    folder.link("a.target.wants/odd", "../b.target");
    folder.link("a.target.requires/c.target", "../d.target");

    Unit *u = make("a.target", UNIT_STUB);
    const std::string said = errors_of([&] { EXPECT_EQ(unit_load(u), 0); });
    EXPECT_EQ(others(u, UNIT_WANTS), "b.target t@x.service");
    EXPECT_EQ(others(u, UNIT_REQUIRES), "c.target");
    EXPECT_EQ(others(u, UNIT_AFTER), "late.target");
    EXPECT_STREQ(unit_description(u), "From a drop-in");
    EXPECT_THAT(said, HasSubstr("file.target is not a symlink, ignoring."));
    EXPECT_THAT(said, HasSubstr("odd is not a valid unit name, ignoring."));
    EXPECT_THAT(said, HasSubstr("c.target target ../d.target has different name"));
    // One line each for the plain file, the invalid name and the differing target; nothing for the
    // template or the mask.
    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 3);

    EXPECT_FALSE(unit_need_daemon_reload(u));
    // 0.conf goes behind 1.conf in the list although it sorts before it. A different order alone
    // must not count as a change.
    strv_extend(&u->dropin_paths, folder.file("alias.target.d/0.conf", "[Unit]\n").c_str());
    u->dropin_mtime = now(CLOCK_REALTIME); // as when it was written at run time
    EXPECT_FALSE(unit_need_daemon_reload(u));
    // An hour ahead is later than the time just recorded, so the change can't be missed.
    std::filesystem::last_write_time(settings,
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_TRUE(unit_need_daemon_reload(u));
    std::filesystem::remove(settings);
    EXPECT_TRUE(unit_need_daemon_reload(u));

    folder.link("masked.target", "/dev/null");
    folder.file("masked.target.d/1.conf", "[Unit]\n");
    u = make("masked.target", UNIT_STUB);
    EXPECT_EQ(unit_load(u), 0);
    // A drop-in beside a mask must not call for a reload, as the unit has just been loaded.
    EXPECT_FALSE(unit_need_daemon_reload(u));

    folder.file("plain.target", "[Unit]\n");
    u = make("plain.target", UNIT_STUB);
    EXPECT_EQ(unit_load(u), 0);
    EXPECT_FALSE(unit_need_daemon_reload(u));
    // No drop-in was on record when plain.target was loaded, so only a new search of the folders
    // can find this first one.
    folder.file("plain.target.d/first.conf", "[Unit]\n");
    EXPECT_TRUE(unit_need_daemon_reload(u));
}
