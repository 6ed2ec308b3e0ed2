#pragma once
// Calendar events: the points in time that a text like "Mon..Fri *-*-* 08:00:00" or "quarterly" stands for.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

// One value, a range, or a repetition: START[..STOP][/REPEAT].
struct CalendarComponent {
    int start;
    int stop;   // -1: none
    int repeat; // 0: none
    CalendarComponent *next;
};

struct CalendarSpec {
    int weekdays_bits;     // Monday is bit 0; -1: all
    bool end_of_month : 1; // days count back from the end of the month
    bool utc : 1;
    signed int dst : 2; // 1: only while daylight saving time is in force, 0: only while it isn't, -1: always
    char *timezone;

    // No component: any value.
    CalendarComponent *year, *month, *day;
    CalendarComponent *hour, *minute, *microsecond;
};

CV_API_BEGIN
CalendarSpec *calendar_spec_free(CalendarSpec *spec);
int calendar_spec_from_string(const char *text, CalendarSpec **ret); // NULL: only checks the text
int calendar_spec_to_string(const CalendarSpec *spec, char **ret);
bool calendar_spec_valid(const CalendarSpec *spec);
// The first point after the given one; -ENOENT when there is none.
int calendar_spec_next_usec(const CalendarSpec *spec, usec_t after, usec_t *ret_next);
CV_API_END

using OwnedCalendarSpec = Owned<CalendarSpec, calendar_spec_free>;
