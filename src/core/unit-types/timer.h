#pragma once
// A timer starts another unit at given times or after given spans.
#include "core/units/activation-details.h"
#include "core/units/unit.h"
#include "shared/config/calendar-events.h"

enum TimerBase : int {
    TIMER_ACTIVE,
    TIMER_BOOT,
    TIMER_STARTUP,
    TIMER_UNIT_ACTIVE,
    TIMER_UNIT_INACTIVE,
    TIMER_CALENDAR, // the others are monotonic
    _TIMER_BASE_MAX,
    _TIMER_BASE_INVALID = -EINVAL,
};
enum TimerResult : int {
    TIMER_SUCCESS,
    TIMER_FAILURE_RESOURCES,
    TIMER_FAILURE_START_LIMIT_HIT,
    _TIMER_RESULT_MAX,
    _TIMER_RESULT_INVALID = -EINVAL,
};

struct TimerValue {
    TimerBase base;
    bool disabled; // it was for one time, which has passed
    usec_t value;
    CalendarSpec *calendar_spec;
    usec_t next_elapse;
    ListLinks<TimerValue> value_links;
};

struct Timer {
    static constexpr UnitType unit_type = UNIT_TIMER;
    Unit meta;

    usec_t accuracy_usec, random_usec;
    TimerValue *values; // the newest first
    usec_t next_elapse_realtime, next_elapse_monotonic_or_boottime;
    dual_timestamp last_trigger;

    TimerState state, deserialized_state;
    usec_t deserialized_next_elapse; // by the calendar, as the former settings had it
    cv_event_source *monotonic_event_source, *realtime_event_source;
    TimerResult result;

    bool persistent, wake_system, remain_after_elapse, on_clock_change, on_timezone_change,
        fixed_random_delay;
    char *stamp_path; // remembers the last time over boots
};

// What the started unit learns.
struct ActivationDetailsTimer {
    ActivationDetails meta;
    dual_timestamp last_trigger;
};

CV_API_BEGIN
void timer_free_values(Timer *t);
char *timer_base_to_usec_string(TimerBase base); // the name of the property: "OnBootUSec"
usec_t timer_next_elapse_monotonic(const Timer *t);

DECLARE_NAMES(timer_base, TimerBase);
DECLARE_NAMES(timer_result, TimerResult);
CV_API_END

// Between the timer's states and its times.
void timer_enter_waiting(Timer *t, bool clock_set);
void timer_enter_running(Timer *t);
void timer_enter_dead(Timer *t, TimerResult result);
void timer_set_state(Timer *t, TimerState state);
int timer_setup_persistent(Timer *t);
void timer_read_stamp(Timer *t);
int timer_clean(Unit *u, unsigned mask);
void timer_time_change(Unit *u);
void timer_timezone_change(Unit *u);

inline clockid_t timer_monotonic_clock(const Timer *t) {
    return t->wake_system ? CLOCK_BOOTTIME_ALARM : CLOCK_MONOTONIC;
}
