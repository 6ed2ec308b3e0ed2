#include "tests/core/jobs/jobs-by-hand.h"

#include <vector>

// A job that nobody may replace: the request is refused at the end, and shows what it had become by then.
struct RefusedRequest : JobsByHand {
    Job there = {.manager = m, .unit = d, .type = JOB_STOP, .irreversible = true};

    std::string activate(JobMode mode = JOB_REPLACE) {
        d->job = &there;
        job(d, JOB_START, tr->anchor_job);
        EXPECT_EQ(transaction_activate(tr.get(), m, mode, nullptr, &error), -EDEADLK);
        EXPECT_STREQ(error.name, "org.freedesktop.corvane1.TransactionIsDestructive");
        EXPECT_TRUE(hashmap_isempty(m->jobs));
        return jobs();
    }
};

TEST_F(RefusedRequest, EveryUnitKeepsOneJob) {
    set_active(b);
    Job *anchor = job(a, JOB_START);
    job(a, JOB_VERIFY_ACTIVE, anchor);
    job(a, JOB_RESTART, anchor);
    job(b, JOB_RELOAD, anchor);
    job(b, JOB_START, anchor);
    EXPECT_EQ(activate(), "a/restart b/reload d/start");
    EXPECT_EQ(tr->anchor_job, anchor);
    EXPECT_EQ(hashmap_get<Job>(tr->jobs, a), anchor);
}

TEST_F(RefusedRequest, WhatChangesNothingGoesExceptTheAnchor) {
    set_active(a);
    set_active(b);
    Job *anchor = job(a, JOB_START);
    job(b, JOB_START, anchor);
    job(c, JOB_STOP, anchor);
    EXPECT_EQ(activate(), "a/start d/start");
}

TEST_F(RefusedRequest, TheModeFailSparesUnitsThatRun) {
    set_active(b);
    set_active(c);
    Job *anchor = job(a, JOB_START);
    job(b, JOB_STOP, anchor, false);
    job(c, JOB_STOP, anchor, true);
    EXPECT_EQ(activate(JOB_FAIL), "a/start c/stop d/start");
}

TEST_F(RefusedRequest, AStartWinsOverAStopButNotOverAConflict) {
    set_active(b);
    Job *anchor = job(a, JOB_START);
    job(b, JOB_STOP, anchor, false);
    job(b, JOB_RESTART, anchor, false);
    set_active(c);
    job(c, JOB_STOP, anchor, false, true);
    job(c, JOB_RESTART, anchor, false);
    EXPECT_EQ(activate(), "a/start b/restart c/stop d/start");
}

// Each waits for the other once the stop has gone, before which both could run.
TEST_F(RefusedRequest, ACycleMayAppearWhenAJobGoes) {
    link(a, UNIT_AFTER, b);
    link(b, UNIT_AFTER, a);
    Job *anchor = job(c, JOB_START);
    job(a, JOB_START, anchor, false);
    job(b, JOB_START, anchor, false);
    job(b, JOB_STOP, anchor, false);
    EXPECT_THAT(activate(), testing::AnyOf("a/start c/start d/start", "b/start c/start d/start"));
}

// A unit that has just reloaded, and hands that on to one that hands it back.
TEST_F(RefusedRequest, ANopKeepsItsUnitFromTheReloadThatComesBack) {
    set_active(a);
    Job *anchor = job(a, JOB_NOP);
    job(a, JOB_RELOAD, anchor, false);
    EXPECT_EQ(activate(), "a/nop d/start");
}

TEST_F(RefusedRequest, ChainsOfUnitsMayBeLong) {
    std::vector<Target> chain(30000);
    for (Target &unit : chain)
        make(unit, "x.target");
    for (size_t i = 1; i < chain.size(); i++) {
        link(&chain[i - 1].meta, UNIT_REQUIRES, &chain[i].meta);
        link(&chain[i - 1].meta, UNIT_AFTER, &chain[i].meta);
    }
    ASSERT_EQ(transaction_add_job_and_dependencies(tr.get(), JOB_START, &chain[0].meta, nullptr,
                                                   TRANSACTION_MATTERS, &error),
              0);
    EXPECT_EQ(hashmap_size(tr->jobs), chain.size());
    EXPECT_EQ(activate(), "d/start");
    transaction_delete_job(tr.get(), hashmap_get<Job>(tr->jobs, &chain.back().meta), true);
    EXPECT_EQ(hashmap_size(tr->jobs), 1u);
    tr.reset();
    for (Target &unit : chain)
        forget_edges(unit);
}

TEST_F(JobsByHand, JobsThatAllMatterCantConflict) {
    set_active(b);
    Job *anchor = job(a, JOB_START);
    job(b, JOB_STOP, anchor);
    job(b, JOB_RESTART, anchor);
    EXPECT_EQ(transaction_activate(tr.get(), m, JOB_REPLACE, nullptr, &error), -EDEADLK);
    EXPECT_STREQ(error.name, "org.freedesktop.corvane1.TransactionJobsConflicting");
}

TEST_F(JobsByHand, ACycleOfNeededJobsIsRefused) {
    link(a, UNIT_AFTER, b);
    link(b, UNIT_AFTER, c);
    link(c, UNIT_AFTER, a);
    for (const JobType type : {JOB_START, JOB_RESTART}) { // which ends with a start
        tr.reset(transaction_new(false));
        Job *anchor = job(a, type);
        job(b, JOB_START, anchor);
        job(c, JOB_START, anchor);
        cv_bus_error_free(&error);
        EXPECT_EQ(transaction_activate(tr.get(), m, JOB_REPLACE, nullptr, &error), -EDEADLK);
        EXPECT_STREQ(error.name, "org.freedesktop.corvane1.TransactionOrderIsCyclic");
    }
}

// Each would wait for the other's job until somebody cancels one.
TEST_F(RefusedRequest, MayNotMakeACycleWithTheJobOfAnother) {
    link(a, UNIT_AFTER, b);
    link(b, UNIT_AFTER, a);
    Job of_b = {.manager = m, .unit = b, .installed = true};
    b->job = &of_b;
    d->job = &there;
    ASSERT_EQ(hashmap_ensure_put(&m->jobs, nullptr, &of_b, &of_b), 1);
    struct Case {
        JobType installed;
        JobState state;
        JobType requested;
        const char *refusal;
    };
    for (const Case &t : {Case{JOB_START, JOB_WAITING, JOB_RESTART, "OrderIsCyclic"},
                          Case{JOB_RESTART, JOB_RUNNING, JOB_START, "OrderIsCyclic"},
                          Case{JOB_START, JOB_RUNNING, JOB_RESTART, "IsDestructive"}}) { // that one ends
        of_b.type = t.installed;
        of_b.state = t.state;
        tr.reset(transaction_new(false));
        job(d, JOB_START, job(a, t.requested));
        cv_bus_error_free(&error);
        EXPECT_EQ(transaction_activate(tr.get(), m, JOB_REPLACE, nullptr, &error), -EDEADLK);
        EXPECT_STREQ(error.name, (std::string("org.freedesktop.corvane1.Transaction") + t.refusal).c_str());
    }
}

TEST_F(JobsByHand, AStopSpreadsOverItsDependencies) {
    for (Unit *u : {a, b, c})
        set_active(u);
    link(b, UNIT_REQUIRES, a);
    link(c, UNIT_REQUIRES, b);
    ASSERT_EQ(
        transaction_add_job_and_dependencies(tr.get(), JOB_STOP, a, nullptr, TRANSACTION_MATTERS, &error), 0);
    EXPECT_EQ(jobs(), "a/stop b/stop c/stop");
    EXPECT_EQ(tr->anchor_job->unit, a);

    // Whoever needs a job goes with it.
    transaction_delete_job(tr.get(), hashmap_get<Job>(tr->jobs, c), true);
    EXPECT_EQ(jobs(), "");

    tr.reset(transaction_new(false));
    c->perpetual = true; // can't be stopped, which is no reason to refuse
    EXPECT_EQ(
        transaction_add_job_and_dependencies(tr.get(), JOB_STOP, a, nullptr, TRANSACTION_MATTERS, &error), 0);
    EXPECT_EQ(jobs(), "a/stop b/stop");
    EXPECT_FALSE(cv_bus_error_is_set(&error));
}

TEST_F(JobsByHand, IsolationStopsWhatTriggersLeaveBehind) {
    ASSERT_EQ(hashmap_ensure_allocated(&m->units, &string_hash_ops), 1);
    for (Unit *u : {a, b, c, d}) {
        set_active(u);
        ASSERT_EQ(hashmap_put(m->units, u->id, u), 1);
    }
    link(a, UNIT_TRIGGERS, b);
    link(c, UNIT_TRIGGERS, d);
    Job *anchor = job(a, JOB_START);
    job(c, JOB_STOP, anchor);
    EXPECT_EQ(transaction_add_isolate_jobs(tr.get(), m), 0);
    EXPECT_EQ(jobs(), "a/start c/stop d/stop");
}
