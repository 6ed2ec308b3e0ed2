#include "shared/config/calendar-search.h"

#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <limits.h>

namespace {

constexpr int MAX_STEPS = 1000;
constexpr int SECOND_UNITS = static_cast<int>(USEC_PER_SEC);

int days_in_month(int year, int month) {
    static constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const bool is_leap_year = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
    return days[month - 1] + (month == 2 && is_leap_year);
}

// The first value from `now` on, INT_MAX when there is none. Without a stop a repetition goes on for ever.
int next_value(int start, int stop, int repeat, int now) {
    if (start >= now)
        return start;
    if (repeat == 0)
        return INT_MAX;
    const int64_t next = start + (int64_t{now} - start + repeat - 1) / repeat * repeat;
    return next > (stop < 0 ? INT_MAX : stop) ? INT_MAX : static_cast<int>(next);
}

// When the clocks changed, to the second: between a time before that and one behind it.
template <typename Test> time_t find_change(time_t before, time_t behind, Test is_behind) {
    while (behind - before > 1) {
        const time_t middle = before + (behind - before) / 2;
        (is_behind(middle) ? behind : before) = middle;
    }
    return behind;
}

// A candidate passes the fields from the year to the seconds. One that doesn't match jumps to its next value,
// or the next larger field moves on by one; everything below starts again from its lowest value.
class Search {
public:
    Search(const CalendarSpec &spec, usec_t after) : spec_(spec), after_(after) {}
    int run(usec_t *ret);

private:
    int step(usec_t *ret);
    bool match(int index);
    bool match_weekday();
    int convert(usec_t *ret);
    time_t shown_near(const struct tm &found, time_t seconds, time_t distance) const;
    int skip_gap(struct tm *shown, time_t near);
    int skip_to_season();
    int move_on(int index);
    void reset_below(int index);

    const CalendarSpec &spec_;
    const usec_t after_;
    struct tm at_ = {};
    int usec_ = 0; // in addition
};

int Search::run(usec_t *ret) {
    if (after_ > USEC_TIMESTAMP_FORMATTABLE_MAX)
        return -EINVAL;
    const time_t seconds = static_cast<time_t>((after_ + 1) / USEC_PER_SEC);
    usec_ = static_cast<int>((after_ + 1) % USEC_PER_SEC);
    if (!localtime_or_gmtime_r(&seconds, &at_, spec_.utc))
        return -errno;
    for (int i = 0; i < MAX_STEPS; i++)
        if (TRY(step(ret)) > 0)
            return 0;

    OwnedString text;
    (void) calendar_spec_to_string(&spec_, Out(text));
    log_warning("Infinite loop in calendar calculation: %s", or_none(text.get()));
    return -EDEADLK;
}

// 1: found, 0: the candidate has moved on.
int Search::step(usec_t *ret) {
    (void) timegm(&at_); // carries what went beyond the end of its field
    for (int i = YEAR; i < N_CALENDAR_FIELDS; i++) {
        if (!match(i))
            return i == YEAR ? -ENOENT : move_on(i - 1);
        if (i == DAY && !match_weekday())
            return move_on(DAY);
    }
    return convert(ret);
}

void Search::reset_below(int index) {
    for (int i = index + 1; i < N_CALENDAR_FIELDS; i++)
        at_.*calendar_fields[i].time_field = calendar_fields[i].first - calendar_fields[i].less;
    usec_ = 0;
}

int Search::move_on(int index) {
    at_.*calendar_fields[index].time_field += 1;
    reset_below(index);
    return 0;
}

bool Search::match(int index) {
    const CalendarField &field = calendar_fields[index];
    int &stored = at_.*field.time_field;
    const int now = index == SECOND ? stored * SECOND_UNITS + usec_ : stored + field.less;
    const int last = index == DAY ? days_in_month(at_.tm_year + 1900, at_.tm_mon + 1) : field.last;
    const bool from_end = index == DAY && spec_.end_of_month;

    const CalendarComponent *const chain = spec_.*field.chain;
    int next = chain ? INT_MAX : now;
    for (const CalendarComponent *c = chain; c; c = c->next) {
        int start = c->start, stop = c->stop;
        if (from_end) { // counted from the end, the stop comes first
            start = last + 1 - (stop < 0 ? c->start : c->stop);
            stop = stop < 0 ? stop : last + 1 - c->start;
        }
        const int value = next_value(start, stop, c->repeat, now);
        next = value < next ? value : next;
    }
    if (next > last)
        return false;
    if (next != now) {
        reset_below(index);
        stored = index == SECOND ? next / SECOND_UNITS : next - field.less;
        usec_ = index == SECOND ? next % SECOND_UNITS : 0;
    }
    return true;
}

bool Search::match_weekday() {
    if (spec_.weekdays_bits < 0)
        return true;
    (void) timegm(&at_);
    return spec_.weekdays_bits & 1 << (at_.tm_wday + 6) % 7;
}

// All fields match; but clocks skip some times, show others twice, and may rule out this half of the year.
int Search::convert(usec_t *ret) {
    struct tm real = at_;
    real.tm_isdst = spec_.dst;
    const time_t seconds = mktime_or_timegm(&real, spec_.utc);
    for (const CalendarField &field : calendar_fields)
        if (real.*field.time_field != at_.*field.time_field)
            return spec_.dst < 0 ? skip_gap(&real, seconds) : skip_to_season();

    // Clocks that go back show a time twice, and the C library may have picked either; the first that isn't
    // over counts.
    constexpr time_t day = 24 * 60 * 60;
    for (const time_t distance : {-day, time_t{0}, day}) {
        const usec_t time = static_cast<usec_t>(shown_near(real, seconds, distance)) * USEC_PER_SEC +
                            static_cast<usec_t>(usec_);
        if (time > after_) {
            *ret = time;
            return 1;
        }
    }
    return spec_.dst < 0 ? move_on(MINUTE) : skip_to_season();
}

// When clocks show what they show at that second, going by the offset that holds some time before or after
// it.
time_t Search::shown_near(const struct tm &found, time_t seconds, time_t distance) const {
    const time_t elsewhen = seconds + distance;
    struct tm tm;
    if (distance == 0 || spec_.utc || spec_.dst >= 0 || !localtime_r(&elsewhen, &tm))
        return seconds;
    const long offset = tm.tm_gmtoff;
    const time_t other = seconds + found.tm_gmtoff - offset;
    return localtime_r(&other, &tm) && tm.tm_gmtoff == offset ? other : seconds;
}

// The clock never shows the candidate. Goes on with the first time behind the gap, which the C library has
// left to either side.
int Search::skip_gap(struct tm *shown, time_t near) {
    const time_t wanted = timegm(&at_), distance = timegm(shown) - wanted,
                 length = distance < 0 ? -distance : distance;
    const time_t end = find_change(near - length, near + length, [&](time_t time) {
        return localtime_r(&time, &at_) && timegm(&at_) > wanted;
    });
    (void) localtime_r(&end, &at_);
    usec_ = 0;
    return 0;
}

// Goes on where the wanted half of the year begins.
int Search::skip_to_season() {
    constexpr time_t day = 24 * 60 * 60;
    const auto is_wanted = [&](time_t time) { return localtime_r(&time, &at_) && at_.tm_isdst == spec_.dst; };
    at_.tm_isdst = -1;
    time_t time = mktime(&at_);
    const time_t limit = time + 366 * day;
    do {
        time += day;
        if (time > limit)
            return -ENOENT;
    } while (!is_wanted(time));
    (void) is_wanted(find_change(time - day, time, is_wanted));
    usec_ = 0;
    return 0;
}

} // namespace

int calendar_search(const CalendarSpec *spec, usec_t after, usec_t *ret_next) {
    check(spec && ret_next);
    return Search(*spec, after).run(ret_next);
}
