#include "core/jobs/job-messages.h"
#include "shared/conditions/start-conditions.h"
#include "tests/core/jobs/jobs-by-hand.h"
#include "tests/support/isolated-case.h"
#include "tests/support/log-daemon.h"

// What the journal gets to read of jobs.
struct JobRecords : JobsByHand {
    void with_journal(const std::function<void(LogDaemon &)> &body) {
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
            LogDaemon journal("/run/corvane/journal/socket");
            m->invocation_log_format_string = "INVOCATION_ID=%s";
            log_set_target(LOG_TARGET_JOURNAL);
            log_set_max_level(LOG_INFO);
            ASSERT_GE(log_open(), 0);
            body(journal);
        });
    }
};

TEST_F(JobRecords, SayWhyAStartWasSkipped) {
    with_journal([&](LogDaemon &journal) {
        char path[] = "/etc/missing";
        Condition condition = {.type = CONDITION_PATH_EXISTS, .negate = true, .parameter = path};
        condition.result = CONDITION_FAILED;
        a->conditions = &condition;
        job_emit_done_message(a, 7, JOB_START, JOB_DONE);
        const JournalRecord record(journal.receive());
        EXPECT_EQ(record["MESSAGE"], "a.target was skipped because of an unmet condition check "
                                     "(ConditionPathExists=!/etc/missing).");
        EXPECT_EQ(record["MESSAGE_ID"], "39f53479d3a045ac8e11786248231fbf");
        EXPECT_EQ(record["JOB_ID"], "7");
        EXPECT_EQ(record["JOB_RESULT"], "done");
        EXPECT_EQ(record["UNIT"], "a.target");

        condition.trigger = true;
        job_emit_done_message(a, 7, JOB_START, JOB_DONE);
        EXPECT_EQ(JournalRecord(journal.receive())["MESSAGE"],
                  "a.target was skipped because no trigger condition checks were met.");
    });
}

TEST_F(JobRecords, TellOfReloadsAndKeepQuietAboutCanceledJobs) {
    with_journal([&](LogDaemon &journal) {
        job_emit_start_message(a, 7, JOB_RELOAD);
        EXPECT_EQ(JournalRecord(journal.receive())["MESSAGE"], "Reloading a.target...");
        job_emit_done_message(a, 7, JOB_STOP, JOB_CANCELED);
        job_emit_done_message(a, 7, JOB_RELOAD, JOB_FAILED);
        const JournalRecord record(journal.receive());
        EXPECT_EQ(record["MESSAGE"], "Reload failed for a.target.");
        EXPECT_EQ(record["PRIORITY"], "3");
    });
}

TEST_F(JobRecords, NameEveryUnitOfACycle) {
    with_journal([&](LogDaemon &journal) {
        link(a, UNIT_AFTER, b);
        link(b, UNIT_AFTER, a);
        job(b, JOB_START, job(a, JOB_START));
        EXPECT_EQ(transaction_activate(tr.get(), m, JOB_REPLACE, nullptr, &error), -EDEADLK);
        const JournalRecord first(journal.receive()), second(journal.receive()), end(journal.receive());
        EXPECT_THAT(first["MESSAGE"], testing::HasSubstr("Found ordering cycle on "));
        EXPECT_THAT(second["MESSAGE"], testing::HasSubstr("Found dependency on "));
        EXPECT_THAT(end["MESSAGE"], testing::HasSubstr("Unable to break cycle starting with "));
        EXPECT_EQ(end.count("UNIT"), 2u);
    });
}
