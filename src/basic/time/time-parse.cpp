/*
 * Reads spans such as "1h 30min" and timestamps such as "tomorrow" or "2024-05-01 12:00 UTC".
 * parse_span() adds up numbers with units and serves the span functions as well as relative
 * timestamps. parse_timestamp() works on a copy, cuts the zone off its end and notes it in a
 * ZoneHint; parse_timestamp_impl() then tries the relative forms before the calendar ones. Both
 * fill a Moment, whose parts are added up and checked for range at the very end.
 */
#include "basic/time/time-parse.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/time/time-values.h"
#include "basic/time/time-zones.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <stdlib.h>
#include <time.h>

// Lengths are in nanoseconds, so that one table serves both resolutions.
struct TimeUnit {
    const char *suffix;
    nsec_t length;
};
// The first that fits the beginning of a text counts: "months" stands before "m", and "msec" between them.
constexpr TimeUnit time_units[] = {
    {"seconds", NSEC_PER_SEC},
    {"second", NSEC_PER_SEC},
    {"sec", NSEC_PER_SEC},
    {"s", NSEC_PER_SEC},
    {"minutes", USEC_PER_MINUTE *NSEC_PER_USEC},
    {"minute", USEC_PER_MINUTE *NSEC_PER_USEC},
    {"min", USEC_PER_MINUTE *NSEC_PER_USEC},
    {"months", USEC_PER_MONTH *NSEC_PER_USEC},
    {"month", USEC_PER_MONTH *NSEC_PER_USEC},
    {"M", USEC_PER_MONTH *NSEC_PER_USEC},
    {"msec", NSEC_PER_MSEC},
    {"ms", NSEC_PER_MSEC},
    {"m", USEC_PER_MINUTE *NSEC_PER_USEC},
    {"hours", USEC_PER_HOUR *NSEC_PER_USEC},
    {"hour", USEC_PER_HOUR *NSEC_PER_USEC},
    {"hr", USEC_PER_HOUR *NSEC_PER_USEC},
    {"h", USEC_PER_HOUR *NSEC_PER_USEC},
    {"days", USEC_PER_DAY *NSEC_PER_USEC},
    {"day", USEC_PER_DAY *NSEC_PER_USEC},
    {"d", USEC_PER_DAY *NSEC_PER_USEC},
    {"weeks", USEC_PER_WEEK *NSEC_PER_USEC},
    {"week", USEC_PER_WEEK *NSEC_PER_USEC},
    {"w", USEC_PER_WEEK *NSEC_PER_USEC},
    {"years", USEC_PER_YEAR *NSEC_PER_USEC},
    {"year", USEC_PER_YEAR *NSEC_PER_USEC},
    {"y", USEC_PER_YEAR *NSEC_PER_USEC},
    {"usec", NSEC_PER_USEC},
    {"us", NSEC_PER_USEC},
    {"μs", NSEC_PER_USEC}, // the Greek letter
    {"µs", NSEC_PER_USEC}, // the micro sign
    {"nsec", 1},           // only where nanoseconds are read
    {"ns", 1},
};

// Takes a unit off the text; the default when there is none. Lengths are counts of the given resolution.
static uint64_t take_unit(const char **text, nsec_t resolution, uint64_t default_unit) {
    // Units shorter than the resolution are passed over, as the division would make them 0. In
    // microseconds "ms" gives 1000000 / 1000, that is 1000, and "ns" isn't recognised.
    for (const auto &[suffix, length] : time_units)
        if (length >= resolution)
            if (const char *rest = startswith(*text, suffix)) {
                *text = rest;
                return length / resolution;
            }
    return default_unit;
}

// The sum of numbers with units, counted in steps of the resolution.
static int parse_span(const char *text, nsec_t resolution, uint64_t default_unit, uint64_t *ret) {
    constexpr uint64_t infinity = UINT64_MAX;
    check(text);
    check(default_unit > 0);
    uint64_t total = 0;
    // UINT64_MAX is reserved for "infinity", so a sum that happens to reach it is refused like an
    // overflow.
    const auto add = [&](uint64_t count, uint64_t unit) {
        uint64_t amount;
        return multiply_fits(count, unit, &amount) && add_fits(total, amount, &total) && total != infinity;
    };

    text = skip_whitespace(text);
    if (const char *rest = startswith(text, "infinity")) {
        if (*skip_whitespace(rest))
            return -EINVAL;
        total = infinity;
    } else if (!*text)
        return -EINVAL;
    else
        for (; *text; text = skip_whitespace(text)) {
            // Looks at the sign itself because strtoll() would read "-0" as a plain 0.
            if (*text == '-')
                return -ERANGE;
            char *end;
            // strtoll() reports an overflow through errno and doesn't clear it on success, so an
            // older error would be mistaken for one.
            errno = 0;
            const long long whole = strtoll(text, &end, 10);
            if (errno > 0)
                return -errno;
            if (whole < 0)
                return -ERANGE;

            // A number may begin with the point: ".5s" has no whole part, and strtoll() leaves end
            // at text with 0 as its value.
            const char *fraction = *end == '.' ? end + 1 : nullptr;
            if (!fraction && end == text)
                return -EINVAL;
            // Skips the digits of the fraction for now: what they are worth depends on the unit
            // behind them.
            text = fraction ? fraction + strspn(fraction, DIGITS) : end;

            const char *after = skip_whitespace(text), *unit_end = after;
            uint64_t unit = take_unit(&unit_end, resolution, default_unit);
            // A number without a unit must be followed by a blank or the end. "5 6" is two numbers
            // in the default unit, while "5x" is an error.
            if (unit_end == after && after == text && *text)
                return -EINVAL;
            text = unit_end;

            if (!add(whole, unit))
                return -ERANGE;
            // A point needs a digit behind it, so "5." and "." are refused.
            if (fraction && !is_digit(*fraction))
                return -EINVAL;
            // Each digit is worth a tenth of the one before. "1.5s" in microseconds adds 1000000
            // and then 5 times 100000. Digits finer than the resolution add nothing, since the
            // unit has become 0 by then.
            for (; fraction && is_digit(*fraction); fraction++)
                if (!add(*fraction - '0', unit /= 10))
                    return -ERANGE;
        }
    if (ret)
        *ret = total;
    return 0;
}

int parse_time(const char *text, usec_t *ret, usec_t default_unit) {
    return parse_span(text, NSEC_PER_USEC, default_unit, ret);
}

int parse_nsec(const char *text, nsec_t *ret) { return parse_span(text, 1, 1, ret); }

int parse_sec(const char *text, usec_t *ret) { return parse_time(text, ret, USEC_PER_SEC); }

int parse_sec_fix_0(const char *text, usec_t *ret) {
    check(ret);
    // A local variable keeps *ret unchanged when the text is bad.
    usec_t time;
    TRY(parse_sec(text, &time));
    *ret = time == 0 ? USEC_INFINITY : time;
    return 0;
}

int parse_sec_def_infinity(const char *text, usec_t *ret) {
    check(text);
    check(ret);
    // Blank text has to be caught here, because parse_sec() refuses it.
    if (*skip_whitespace(text))
        return parse_sec(text, ret);
    *ret = USEC_INFINITY;
    return 0;
}

// What is known about the zone of a text once the zone's name has been taken off.
struct ZoneHint {
    // Set once a zone has been taken off the text. It rules out the relative forms and "@", which
    // don't depend on a zone.
    bool named = false;
    // Calendar fields are then converted as UTC and the offset is applied afterwards; otherwise
    // the process's own zone counts.
    bool utc = false;
    int daylight_saving = -1; // -1: the library finds out
    long offset = 0;          // seconds east of UTC
};

// Reads a date, a time or both into *tm, which holds the present time for the parts that aren't written.
static int parse_calendar_time(const char *text, struct tm *tm, unsigned *ret_microseconds) {
    // The order matters: the comparisons with >= below let each value include those before it.
    enum Missing { FRACTION, SECONDS, TIME };
    constexpr struct {
        const char *format;
        Missing missing; // the parts from here on are 0, or follow in another form
        // Marks a format for the text behind a month's name, where the number, the time and the
        // blank in front remain.
        bool after_month = false;
    } formats[] = {
        {"%y-%m-%d %H:%M:%S", FRACTION},
        {"%Y-%m-%d %H:%M:%S", FRACTION},
        {"%Y-%m-%dT%H:%M:%S", FRACTION},
        {" %d %H:%M:%S", FRACTION, true},
        {"%y-%m-%d %H:%M", SECONDS},
        {"%Y-%m-%d %H:%M", SECONDS},
        {"%Y-%m-%dT%H:%M", SECONDS},
        {"%y-%m-%d", TIME},
        {"%Y-%m-%d", TIME},
        {"%H:%M:%S", FRACTION},
        {"%H:%M", SECONDS},
    };
    // A format that fails may have written some fields already, so each attempt starts from this
    // copy.
    struct tm present = *tm;
    const int month = take_calendar_name(&text, month_names); // strptime() would ask the locale for names
    if (month >= 0)
        present.tm_mon = month;
    // Years of two digits are tried first. "%Y" would accept "24" as the year 24, whereas "%y"
    // takes "20" from "2024" and then fails for want of a hyphen.
    for (const auto &[format, missing, after_month] : formats) {
        if (after_month != (month >= 0))
            continue;
        *tm = present;
        const char *end = strptime(text, format, tm);
        // The format must use up the text. A point may follow, but just where seconds were read.
        if (!end || (*end && !(missing == FRACTION && *end == '.')))
            continue;
        // A date alone means midnight. A time alone keeps the present day, since the date fields
        // still come from the copy.
        if (missing >= SECONDS)
            tm->tm_sec = 0;
        if (missing >= TIME)
            tm->tm_hour = tm->tm_min = 0;
        *ret_microseconds = 0;
        // Steps over the point, if there is one, and reads up to six places as microseconds.
        // Anything left behind them is an error.
        if (*end++ == '.')
            return parse_fractional_part_u(&end, 6, ret_microseconds) < 0 || *end ? -EINVAL : 0;
        return 0;
    }
    return -EINVAL;
}

// A moment as a base with something added and something taken off.
struct Moment {
    // The amounts are unsigned. Keeping them apart leaves the checks for overflow and for a result
    // below 0 to one place, parse_timestamp_impl().
    usec_t base, plus = 0, minus = 0;
};

// Forms that count from the present. 1: it was one of them.
static int parse_relative(char *text, Moment *moment) {
    // Suffixes are cut off in place, which is why the text must be writable: "5min ago" becomes
    // "5min" and sets minus to 300 seconds.
    char *suffix;
    if (streq(text, "now"))
        return 1;
    if (*text == '+')
        TRY(parse_sec(text + 1, &moment->plus));
    else if (*text == '-')
        TRY(parse_sec(text + 1, &moment->minus));
    else if ((suffix = endswith(text, " ago"))) {
        *suffix = 0;
        TRY(parse_sec(text, &moment->minus));
    } else if ((suffix = endswith(text, " left"))) {
        *suffix = 0;
        TRY(parse_sec(text, &moment->plus));
    } else
        return 0;
    return 1;
}

static int parse_absolute(const char *text, const ZoneHint &zone, Moment *moment) {
    // The present time, seen in the chosen zone, supplies the fields that the text leaves out.
    const time_t present = moment->base / USEC_PER_SEC;
    struct tm tm;
    if (!localtime_or_gmtime_r(&present, &tm, zone.utc))
        return -EINVAL;
    // Replaces the present setting, which may not hold for the date that is read.
    tm.tm_isdst = zone.daylight_saving;

    unsigned microseconds = 0;
    if (streq_any(text, "today", "yesterday", "tomorrow")) {
        // The third letter is an "m" in "tomorrow" but not in "today", so this adds -1, 0 or 1. A
        // day of 0 or 32 is fine: the conversion below carries it into the next or previous month.
        tm.tm_mday += *text == 'y' ? -1 : text[2] == 'm';
        tm.tm_hour = tm.tm_min = tm.tm_sec = 0;
    } else {
        const int weekday = take_calendar_name(&text, weekday_names);
        if (weekday >= 0 && *text++ != ' ')
            return -EINVAL;
        TRY(parse_calendar_time(text, &tm, &microseconds));
        // A weekday doesn't select a date; it has to agree with the one that was read or, for a
        // time alone, with the present day.
        if (weekday >= 0 && tm.tm_wday != weekday)
            return -EINVAL;
    }

    // The fields are read as if they were UTC, so an offset to the west is added and one to the
    // east taken off: 12:00 at -05:00 is 17:00 UTC.
    if (zone.offset < 0) {
        moment->plus = -zone.offset * USEC_PER_SEC;
        // The last hours of 1969 may lie in 1970 by UTC: the day is put off until the offset has been added.
        if (tm.tm_year == 69 && tm.tm_mon == 11 && tm.tm_mday == 31) {
            // For 1969-12-31 20:00 at -0500 the fields become 1970-01-01 20:00, or 72000 seconds.
            // Adding 18000 and taking off 86400 leaves 3600, one hour into 1970, without a
            // negative value on the way.
            tm.tm_year = 70, tm.tm_mon = 0, tm.tm_mday = 1;
            tm.tm_wday = 4, tm.tm_yday = 0;
            moment->minus = USEC_PER_DAY;
        }
    } else
        moment->minus = zone.offset * USEC_PER_SEC;

    const time_t seconds = mktime_or_timegm(&tm, zone.utc);
    // Refuses times before 1970 as well as fields that can't be converted, which give -1.
    if (seconds < 0)
        return -EINVAL;
    moment->base = seconds * USEC_PER_SEC + microseconds;
    return 0;
}

static int parse_timestamp_impl(char *text, const ZoneHint &zone, usec_t *ret) {
    constexpr long day = USEC_PER_DAY / USEC_PER_SEC;
    if (!*text || zone.offset > day || zone.offset < -day)
        return -EINVAL;
    // A count of seconds since the start of 1970.
    if (!zone.named && *text == '@')
        return parse_sec(text + 1, ret);

    Moment moment = {.base = now(CLOCK_REALTIME)};
    const int relative = zone.named ? 0 : TRY(parse_relative(text, &moment));
    if (relative == 0)
        TRY(parse_absolute(text, zone, &moment));

    usec_t time;
    // The subtraction has to be tested before it is done, as an unsigned result below 0 would wrap
    // to a huge time.
    if (!add_fits(moment.base, moment.plus, &time) || time < moment.minus ||
        time - moment.minus > USEC_TIMESTAMP_FORMATTABLE_MAX)
        return -EINVAL;
    *ret = time - moment.minus;
    return 0;
}

// Parses by the process's own zone. The word behind the blank may be what that calls its standard or its
// summer time; a word that names the zone itself says no more than that.
static int parse_timestamp_maybe_with_tz(char *text, char *blank, bool is_zone, usec_t *ret) {
    // tzname is read directly below, and tzset() brings it in line with the current TZ.
    tzset();
    ZoneHint zone;
    // The index doubles as the value for tm_isdst: tzname[0] is the name of standard time,
    // tzname[1] that of summer time.
    for (int summer = 0; summer < 2 && !zone.named; summer++)
        if (!is_empty(tzname[summer]) && streq(blank + 1, tzname[summer]))
            zone = {.named = true, .daylight_saving = summer};
    if (is_zone)
        zone.named = true;
    // If the word wasn't a zone, the blank stays and the word is read as part of the time, as in
    // "2024-05-01 12:00".
    if (zone.named)
        *blank = 0;
    return parse_timestamp_impl(text, zone, ret);
}

// An offset from UTC such as "+0100" or "-05:00", as the whole of the text.
static bool parse_offset(const char *text, long *ret) {
    struct tm tm = {};
    const char *end = strptime(text, "%z", &tm);
    // Insisting on the whole text keeps parse_timestamp() from taking the "-05-01" at the end of a
    // date for an offset.
    if (!end || *end)
        return false;
    *ret = tm.tm_gmtoff;
    return true;
}

// Looks for a zone from the most specific form to the least: an attached "Z", an attached offset
// such as "+01:00", then the last word as UTC, an offset, the name of a zone or a short name of
// the process's own zone. With ret NULL the text is merely checked.
int parse_timestamp(const char *text, usec_t *ret) {
    check(text);
    usec_t unused;
    ret = ret ? ret : &unused;
    const OwnedString copy = TRY_NEW(OwnedString(strdup(text)));
    char *begin = copy.get(), *end = begin + strlen(begin);
    ZoneHint utc = {.named = true, .utc = true};

    if (end - begin > 2 && end[-1] == 'Z' && end[-2] != ' ') {
        end[-1] = 0;
        return parse_timestamp_impl(begin, utc, ret);
    }
    if (end - begin > 7 && (end[-6] == '+' || end[-6] == '-') && end[-7] != ' ' &&
        parse_offset(end - 6, &utc.offset)) {
        end[-6] = 0;
        return parse_timestamp_impl(begin, utc, ret);
    }
    char *blank = strrchr(begin, ' ');
    // A single word can't carry a separate zone, so it is read in the process's own one.
    if (!blank)
        return parse_timestamp_impl(begin, {}, ret);
    const char *word = blank + 1;
    if (streq(word, "UTC") || parse_offset(word, &utc.offset)) {
        *blank = 0;
        return parse_timestamp_impl(begin, utc, ret);
    }

    // Not the name of a zone, but it may still be a short name known to the process's own zone, or
    // simply the time.
    if (!timezone_is_valid(word, LOG_DEBUG))
        return parse_timestamp_maybe_with_tz(begin, blank, false, ret);
    // If TZ already selects this very zone, the text can be parsed directly, without
    // time_in_zone().
    const char *own_zone = getenv("TZ");
    if (own_zone && *own_zone == ':' && streq(own_zone + 1, word))
        return parse_timestamp_maybe_with_tz(begin, blank, true, ret);
    struct Text {
        char *begin, *blank;
    } zoned = {begin, blank};
    // The lambda captures nothing; both pointers into the copy reach it through the argument.
    const auto parse = [](void *argument, usec_t *ret_time) {
        const Text *text = static_cast<Text *>(argument);
        return parse_timestamp_maybe_with_tz(text->begin, text->blank, true, ret_time);
    };
    return time_in_zone("(cv-timestamp)", word, parse, &zoned, ret);
}
