#include "core/jobs/job-life.h"
#include "core/jobs/job-state-lines.h"
#include "tests/core/jobs/jobs-by-hand.h"

TEST_F(JobsByHand, TypesMergeByTheirTable) {
    constexpr auto conflict = static_cast<JobType>(-1);
    for (const auto &[one, other, merged] : std::initializer_list<std::tuple<JobType, JobType, JobType>>{
             {JOB_START, JOB_VERIFY_ACTIVE, JOB_START},
             {JOB_START, JOB_STOP, conflict},
             {JOB_START, JOB_RELOAD, JOB_RELOAD_OR_START},
             {JOB_START, JOB_RESTART, JOB_RESTART},
             {JOB_VERIFY_ACTIVE, JOB_STOP, conflict},
             {JOB_VERIFY_ACTIVE, JOB_RELOAD, JOB_RELOAD},
             {JOB_VERIFY_ACTIVE, JOB_RESTART, JOB_RESTART},
             {JOB_STOP, JOB_RELOAD, conflict},
             {JOB_STOP, JOB_RESTART, conflict},
             {JOB_RELOAD, JOB_RESTART, JOB_RESTART},
             {JOB_STOP, JOB_STOP, JOB_STOP}}) {
        EXPECT_EQ(job_type_lookup_merge(one, other), merged) << one << " " << other;
        EXPECT_EQ(job_type_lookup_merge(other, one), merged) << one << " " << other;
    }
    JobType type = JOB_RELOAD;
    EXPECT_EQ(job_type_merge_and_collapse(&type, JOB_STOP, a), -EEXIST);
    EXPECT_EQ(type, JOB_RELOAD);
    EXPECT_EQ(job_type_merge_and_collapse(&type, JOB_START, a), 0);
    EXPECT_EQ(type, JOB_START); // nothing runs that could be reloaded
}

TEST_F(JobsByHand, StopsRunAgainstTheOrderAndBeforeStarts) {
    for (const auto &[first, second, a_goes_first] :
         std::initializer_list<std::tuple<JobType, JobType, bool>>{{JOB_START, JOB_START, true},
                                                                   {JOB_STOP, JOB_START, true},
                                                                   {JOB_START, JOB_STOP, false},
                                                                   {JOB_STOP, JOB_STOP, false},
                                                                   {JOB_START, JOB_RESTART, false}}) {
        Job one = {.unit = a, .type = first}, other = {.unit = b, .type = second};
        EXPECT_EQ(job_compare(&one, &other, UNIT_ATOM_BEFORE), a_goes_first ? -1 : 1) << first << second;
        EXPECT_EQ(job_compare(&other, &one, UNIT_ATOM_AFTER), a_goes_first ? 1 : -1) << first << second;
        other.ignore_order = true;
        EXPECT_EQ(job_compare(&one, &other, UNIT_ATOM_BEFORE), 0);
    }
}

TEST_F(JobsByHand, ListsWhoWaitsForWhom) {
    link(b, UNIT_AFTER, a);
    link(b, UNIT_AFTER, c);
    link(d, UNIT_AFTER, b);
    Job of_a = {.unit = a, .id = 9, .type = JOB_START}, of_b = {.unit = b, .id = 5, .type = JOB_START},
        of_c = {.unit = c, .id = 2, .type = JOB_STOP}, of_d = {.unit = d, .id = 7, .type = JOB_START};
    a->job = &of_a, b->job = &of_b, c->job = &of_c, d->job = &of_d;
    Job **list;
    ASSERT_EQ(job_get_before(&of_b, &list), 2);
    EXPECT_THAT(std::vector(list, list + 2), testing::ElementsAre(&of_c, &of_a));
    free(list);
    ASSERT_EQ(job_get_after(&of_b, &list), 1);
    EXPECT_EQ(list[0], &of_d);
    free(list);
    of_b.ignore_order = true;
    EXPECT_EQ(job_get_before(&of_b, &list), 0);
    free(list);
}

TEST_F(JobsByHand, ReadsBackWhatItCanOfABrokenBlock) {
    char text[] =
        "job-id=17\njob-type=restart\njob-type=try-restart\njob-state=running\njob-irreversible=maybe\n"
        "job-ignore-order=yes\njob-held-by-private-bus=yes\njob-begin=250\nwhatever\nsubscribed=:1."
        "5\nsubscribed=:1.7\n\njob-id=3\n";
    FILE *f = fmemopen(text, strlen(text), "r");
    Job *j = job_new_raw(a);
    EXPECT_EQ(job_deserialize(j, f), 0);
    EXPECT_EQ(j->id, 17u);
    EXPECT_EQ(j->type, JOB_RESTART);
    EXPECT_EQ(j->state, JOB_RUNNING);
    EXPECT_FALSE(j->irreversible);
    EXPECT_TRUE(j->ignore_order && j->held_by_private_bus);
    EXPECT_EQ(j->begin_usec, 250u);
    EXPECT_STREQ(j->subscribed_names[1], ":1.7");
    fclose(f);

    // It takes its place once: its id and its unit's slot are taken then.
    ASSERT_EQ(job_install_deserialized(j), 0);
    EXPECT_EQ(a->job, j);
    EXPECT_EQ(m->n_running_jobs, 1u);
    Job same_unit = {.manager = m, .unit = a, .type = JOB_START};
    EXPECT_EQ(job_install_deserialized(&same_unit), -EEXIST);
    Job same_id = {.manager = m, .unit = b, .id = 17, .type = JOB_START};
    EXPECT_EQ(job_install_deserialized(&same_id), -EEXIST);
    Job no_type = {.manager = m, .unit = b, .type = _JOB_TYPE_INVALID};
    EXPECT_EQ(job_install_deserialized(&no_type), -EINVAL);
    EXPECT_EQ(b->job, nullptr);
    j->installed = false;
    job_free(j);
}
