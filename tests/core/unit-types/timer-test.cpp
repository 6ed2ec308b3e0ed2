// Timers that were started before.
#include "core/unit-types/timer.h"
#include "tests/core/support/test-manager.h"

struct Timers : TestManager {
    const usec_t monotonic = now(CLOCK_MONOTONIC), realtime = now(CLOCK_REALTIME);

    // A timer that was started before, however short this machine runs.
    Timer *timer(const char *setting) {
        add_file("a.service", "[Service]\nExecStart=/bin/true\n");
        Timer *t = as<Timer>(load("a.timer", std::string("[Timer]\n") + setting));
        t->meta.inactive_exit_timestamp = {realtime - USEC_PER_HOUR / 2, monotonic / 2};
        return t;
    }
};

TEST_F(Timers, CountOnAfterReload) {
    Timer *t = timer("OnActiveSec=1h\n");
    t->deserialized_state = TIMER_WAITING;
    EXPECT_EQ(UNIT_VTABLE(&t->meta)->coldplug(&t->meta), 0);
    EXPECT_EQ(t->next_elapse_monotonic_or_boottime, monotonic / 2 + USEC_PER_HOUR);
}

TEST_F(Timers, StartAgainWithoutWhatPassedMeanwhile) {
    Timer *t = timer("OnCalendar=*:0/10\n");
    EXPECT_EQ(UNIT_VTABLE(&t->meta)->start(&t->meta), 1);
    EXPECT_GT(t->next_elapse_realtime, realtime);
}

// A clock that was far ahead may be set right by the very service.
TEST_F(Timers, FollowTheClockWhileTheirUnitRuns) {
    Timer *t = timer("OnCalendar=*:0/10\n");
    t->state = TIMER_RUNNING;
    t->last_trigger.realtime = realtime + 1000 * USEC_PER_HOUR;
    UNIT_VTABLE(&t->meta)->time_change(&t->meta);
    UNIT_VTABLE(&t->meta)->trigger_notify(&t->meta, load("a.service"));
    EXPECT_EQ(t->state, TIMER_WAITING);
    EXPECT_LT(t->next_elapse_realtime, realtime + USEC_PER_HOUR);
}

// A job of the night whose hour is changed in the afternoon waits for the night.
TEST_F(Timers, TakeNewSettingsForWhatIsToCome) {
    Timer *t = timer("OnCalendar=*:0/10\n");
    for (const bool was_due : {false, true}) {
        t->state = TIMER_DEAD;
        t->deserialized_state = TIMER_WAITING;
        t->last_trigger = {realtime - 2 * USEC_PER_HOUR, monotonic / 2};
        t->deserialized_next_elapse = was_due ? realtime - USEC_PER_HOUR : realtime + USEC_PER_HOUR;
        EXPECT_EQ(UNIT_VTABLE(&t->meta)->coldplug(&t->meta), 0);
        EXPECT_EQ(t->next_elapse_realtime < realtime, was_due);
    }
}
