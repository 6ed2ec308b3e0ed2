#include "core/unit-types/timer.h"

static constexpr NameTable<TimerBase, _TIMER_BASE_MAX> bases{{
    {TIMER_ACTIVE, "OnActiveSec"},
    {TIMER_BOOT, "OnBootSec"},
    {TIMER_STARTUP, "OnStartupSec"},
    {TIMER_UNIT_ACTIVE, "OnUnitActiveSec"},
    {TIMER_UNIT_INACTIVE, "OnUnitInactiveSec"},
    {TIMER_CALENDAR, "OnCalendar"},
}};
DEFINE_NAMES(timer_base, TimerBase, bases);

static constexpr NameTable<TimerResult, _TIMER_RESULT_MAX> results{{
    {TIMER_SUCCESS, "success"},
    {TIMER_FAILURE_RESOURCES, "resources"},
    {TIMER_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
}};
DEFINE_NAMES(timer_result, TimerResult, results);

void timer_free_values(Timer *t) {
    while (TimerValue *value = t->values) {
        list_remove<&TimerValue::value_links>(t->values, value);
        calendar_spec_free(value->calendar_spec);
        free(value);
    }
}
