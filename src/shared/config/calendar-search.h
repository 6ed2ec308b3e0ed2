#pragma once
// The fields of calendar events, and the search for the next point in time on this process's own clock.
#include "shared/config/calendar-events.h"

#include <time.h>

struct CalendarField {
    CalendarComponent *CalendarSpec::*chain;
    int digits;
    int first, last;     // seconds are counted in microseconds
    int tm::*time_field; // holds the value less the given number
    int less;
};

// From the largest to the smallest.
constexpr CalendarField calendar_fields[] = {
    {&CalendarSpec::year, 4, 1970, 2199, &tm::tm_year, 1900},
    {&CalendarSpec::month, 2, 1, 12, &tm::tm_mon, 1},
    {&CalendarSpec::day, 2, 1, 31, &tm::tm_mday, 0},
    {&CalendarSpec::hour, 2, 0, 23, &tm::tm_hour, 0},
    {&CalendarSpec::minute, 2, 0, 59, &tm::tm_min, 0},
    {&CalendarSpec::microsecond, 2, 0, 59'999'999, &tm::tm_sec, 0},
};
enum CalendarFieldIndex { YEAR, MONTH, DAY, HOUR, MINUTE, SECOND, N_CALENDAR_FIELDS };

int calendar_search(const CalendarSpec *spec, usec_t after, usec_t *ret_next);
