/*
 * Checks the questions asked of a unit before something is done with it: whether it can start,
 * stop or reload, which jobs fit it, which condition failed, and who needs or holds it. The units
 * a to d come from the fixture for jobs, and the tests set their states, edges and fields
 * directly. Within a test the edges add up, so later checks depend on the links made before them.
 */
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "shared/conditions/start-conditions.h"
#include "tests/core/jobs/jobs-by-hand.h"

struct UnitsByHand : JobsByHand {};

TEST_F(UnitsByHand, RefuseWhatMakesNoSense) {
    set_active(a);
    EXPECT_EQ(unit_start(a, nullptr), -EALREADY);
    EXPECT_EQ(unit_stop(b), -EALREADY);
    EXPECT_EQ(unit_reload(a), -EBADR); // targets can only pass reloads on
    // Having somewhere to pass a reload gets b beyond -EBADR, but it is not active, hence
    // -ENOEXEC.
    link(b, UNIT_PROPAGATES_RELOAD_TO, a);
    EXPECT_EQ(unit_reload(b), -ENOEXEC);
    b->load_state = UNIT_NOT_FOUND;
    EXPECT_EQ(unit_start(b, nullptr), -EINVAL);
    EXPECT_EQ(unit_reload(b), -EINVAL);
    EXPECT_FALSE(unit_can_start(b));
}

TEST_F(UnitsByHand, AcceptTheJobsThatFitThem) {
    // Of the three, a alone has somewhere to pass a reload, so the reload types fit only a. The
    // perpetual c also refuses to be stopped, which rules out both kinds of restart.
    link(a, UNIT_PROPAGATES_RELOAD_TO, b);
    c->perpetual = true;
    for (const auto &[type, for_a, for_b, for_c] :
         std::initializer_list<std::tuple<JobType, bool, bool, bool>>{
             {JOB_START, true, true, true},
             {JOB_STOP, true, true, false},
             {JOB_RELOAD, true, false, false},
             {JOB_RESTART, true, true, false},
             {JOB_TRY_RESTART, true, true, false},
             {JOB_RELOAD_OR_START, true, false, false},
             {JOB_NOP, true, true, true}}) {
        EXPECT_EQ(unit_job_is_applicable(a, type), for_a) << job_type_to_string(type);
        EXPECT_EQ(unit_job_is_applicable(b, type), for_b) << job_type_to_string(type);
        EXPECT_EQ(unit_job_is_applicable(c, type), for_c) << job_type_to_string(type);
    }
}

TEST_F(UnitsByHand, BlameTheConditionThatFailed) {
    Condition plain = {.trigger = false, .result = CONDITION_SUCCEEDED},
              one = {.trigger = true, .result = CONDITION_FAILED},
              other = {.trigger = true, .result = CONDITION_FAILED};
    // Prepending reverses the order, so the list runs one, other, plain. With both triggers
    // failed, the first of them in the list is blamed.
    for (Condition *condition : {&plain, &other, &one})
        list_prepend<&Condition::links>(a->conditions, condition);
    EXPECT_EQ(unit_find_failed_condition(a), &one);
    other.result = CONDITION_SUCCEEDED; // one trigger is enough
    EXPECT_EQ(unit_find_failed_condition(a), nullptr);
    // A condition that is no trigger must hold by itself, so the success of other doesn't make up
    // for it.
    plain.result = CONDITION_FAILED;
    EXPECT_EQ(unit_find_failed_condition(a), &plain);
    // Once the result as a whole is good, no condition is blamed, though plain still says it
    // failed.
    a->condition_result = true;
    EXPECT_EQ(unit_find_failed_condition(a), nullptr);
}

TEST_F(UnitsByHand, IsolateForOneHandlerOnly) {
    const auto validate = [&](JobMode mode) {
        return unit_validate_on_failure_job_mode(a, "OnFailureJobMode=", mode,
                                                 "OnFailure=", UNIT_ATOM_ON_FAILURE);
    };
    link(a, UNIT_ON_FAILURE, b);
    EXPECT_EQ(validate(JOB_ISOLATE), 0);
    link(a, UNIT_ON_FAILURE, c);
    // Isolating a unit stops what it doesn't pull in, so two handlers would be at odds. Replacing
    // has no such conflict and is accepted with both.
    EXPECT_EQ(validate(JOB_ISOLATE), -ENOEXEC);
    EXPECT_EQ(validate(JOB_REPLACE), 0);
}

TEST_F(UnitsByHand, KnowWhoKeepsThemAndWhoHoldsThemBack) {
    set_active(a);
    a->stop_when_unneeded = true;
    EXPECT_TRUE(unit_is_unneeded(a));
    link(b, UNIT_REQUIRES, a);
    // A unit that requires a but isn't active itself doesn't keep it.
    EXPECT_TRUE(unit_is_unneeded(a));
    set_active(b);
    EXPECT_FALSE(unit_is_unneeded(a));

    // Starting from d shows that a negative answer also overwrites the pointer, with null.
    Unit *culprit = d;
    link(a, UNIT_BINDS_TO, b);
    EXPECT_FALSE(unit_is_bound_by_inactive(a, &culprit));
    EXPECT_EQ(culprit, nullptr);
    link(a, UNIT_BINDS_TO, c);
    EXPECT_TRUE(unit_is_bound_by_inactive(a, &culprit));
    EXPECT_EQ(culprit, c);

    link(b, UNIT_UPHOLDS, c);
    EXPECT_TRUE(unit_is_upheld_by_active(c, &culprit));
    EXPECT_EQ(culprit, b);
    // b is still active, but with a stop job waiting it no longer counts as upholding c.
    Job busy = {.unit = b, .type = JOB_STOP};
    b->job = &busy;
    EXPECT_FALSE(unit_is_upheld_by_active(c, nullptr));
}

TEST_F(UnitsByHand, AreLabelledAsTheSettingSays) {
    const auto label = [&](StatusUnitFormat format, const char *description) {
        m->status_unit_format = format;
        a->description = const_cast<char *>(description);
        char *buffer = nullptr;
        // The text is copied before the buffer is freed, because the pointer returned may lead
        // into it.
        const std::string text = unit_status_string(a, &buffer);
        free(buffer);
        return text;
    };
    EXPECT_EQ(label(STATUS_UNIT_FORMAT_NAME, "Alpha"), "a.target");
    EXPECT_EQ(label(STATUS_UNIT_FORMAT_DESCRIPTION, "Alpha"), "Alpha");
    EXPECT_EQ(label(STATUS_UNIT_FORMAT_COMBINED, "Alpha"), "a.target - Alpha");
    EXPECT_EQ(label(STATUS_UNIT_FORMAT_COMBINED, "a.target"), "a.target");
    EXPECT_EQ(label(STATUS_UNIT_FORMAT_DESCRIPTION, nullptr), "a.target");
    // The last call left the format at description with none set, so the name is the answer and no
    // buffer is needed.
    EXPECT_STREQ(unit_status_string(a, nullptr), "a.target");
}
