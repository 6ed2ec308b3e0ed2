#pragma once
// Units and jobs that stand alone, for rules that need no manager at work.
#include "core/jobs/transaction.h"
#include "core/manager/manager.h"
#include "core/unit-types/target.h"
#include "core/units/unit-dependencies.h"
#include "libcorvane/cv-bus/bus-error.h"

#include <gmock/gmock.h>

struct JobsByHand : testing::Test {
    Manager *m = allocate_zeroed<Manager>();
    Target units[5] = {};
    Unit *a = add(0, "a.target"), *b = add(1, "b.target"), *c = add(2, "c.target"), *d = add(3, "d.target");
    OwnedTransaction tr{transaction_new(false)};
    BusError error;

    JobsByHand() {
        m->unit_log_field = "UNIT=";
        m->unit_log_format_string = "UNIT=%s";
        m->current_job_id = 1;
        log_set_max_level(LOG_EMERG);
    }
    ~JobsByHand() override {
        tr.reset();
        for (Target &unit : units)
            forget_edges(unit);
        hashmap_free(m->jobs);
        hashmap_free(m->units);
        free(m);
    }

    static void forget_edges(Target &unit) {
        for (Hashmap *kind : values<Hashmap>(unit.meta.dependencies))
            hashmap_free(kind);
        hashmap_free(unit.meta.dependencies);
    }

    Unit *add(int index, const char *id) { return make(units[index], id); }
    Unit *make(Target &unit, const char *id) {
        Unit *u = &unit.meta;
        u->manager = m;
        u->type = UNIT_TARGET;
        u->load_state = UNIT_LOADED;
        u->id = const_cast<char *>(id);
        return u;
    }
    void set_active(Unit *u) { as<Target>(u)->state = TARGET_ACTIVE; }
    void link(Unit *from, UnitDependency kind, Unit *to) {
        ASSERT_GE(unit_add_dependency_impl(from, kind, to, UNIT_DEPENDENCY_FILE), 0);
    }

    // A job of the transaction, needed by another or, for the first one, by whoever asks.
    Job *job(Unit *u, JobType type, Job *by = nullptr, bool matters = true, bool conflicts = false) {
        Job *j = job_new(u, type);
        auto *head = hashmap_get<Job>(tr->jobs, u);
        EXPECT_GE(hashmap_replace(tr->jobs, u, j), 0);
        list_prepend<&Job::transaction>(head, j);
        if (by)
            job_dependency_new(by, j, matters, conflicts);
        else
            tr->anchor_job = j;
        return j;
    }
    // What is left for each unit: "a/start c/stop".
    std::string jobs() const {
        std::string all;
        for (const Target &unit : units)
            for (const Job *j : each_in_list<&Job::transaction>(hashmap_get<Job>(tr->jobs, &unit.meta)))
                all += (all.empty() ? "" : " ") + std::string(unit.meta.id, 1) + "/" +
                       job_type_to_string(j->type);
        return all;
    }
};
