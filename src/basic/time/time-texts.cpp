#include "basic/time/time-values.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"

#include <stdio.h>
#include <string.h>

constexpr NameTable<TimestampStyle, _TIMESTAMP_STYLE_MAX> timestamp_styles{{{TIMESTAMP_PRETTY, "pretty"},
                                                                            {TIMESTAMP_US, "us"},
                                                                            {TIMESTAMP_UTC, "utc"},
                                                                            {TIMESTAMP_US_UTC, "us+utc"},
                                                                            {TIMESTAMP_UNIX, "unix"}}};

const char *timestamp_style_to_string(TimestampStyle style) { return timestamp_styles.name(style); }

TimestampStyle timestamp_style_from_string(const char *name) {
    if (streq_any(name, "μs", "µs")) // the Greek letter and the micro sign
        return TIMESTAMP_US;
    if (streq_any(name, "μs+utc", "µs+utc"))
        return TIMESTAMP_US_UTC;
    return timestamp_styles.value(name);
}

int take_calendar_name(const char **text, std::span<const char *const> names) {
    constexpr size_t SHORT_NAME = 3;
    for (size_t i = 0; i < names.size(); i++) {
        const char *const name = names[i];
        size_t alike = 0;
        while (name[alike] && ascii_tolower((*text)[alike]) == ascii_tolower(name[alike]))
            alike++;
        if (alike < SHORT_NAME)
            continue;
        *text += name[alike] ? SHORT_NAME : alike;
        return static_cast<int>(i);
    }
    return -EINVAL;
}

// What the styles with a date print, and what stands for times beyond the year 9999.
struct DateStyle {
    bool date, microseconds, utc;
    const char *beyond;

    // The shortest text, with a zone of one character and the NUL.
    constexpr size_t min_size() const {
        const size_t with_date = sizeof("Thu 1970-01-01");
        const size_t time = sizeof(" 00:00:00") - 1 + (microseconds ? sizeof(".000000") - 1 : 0);
        return date ? with_date : with_date + time + (utc ? sizeof(" UTC") - 1 : 2);
    }
};
constexpr DateStyle date_styles[_TIMESTAMP_STYLE_MAX] = {
    {false, false, false, "--- XXXX-XX-XX XX:XX:XX"},
    {false, true, false, "--- XXXX-XX-XX XX:XX:XX.XXXXXX"},
    {false, false, true, "--- XXXX-XX-XX XX:XX:XX UTC"},
    {false, true, true, "--- XXXX-XX-XX XX:XX:XX.XXXXXX UTC"},
    {},
    {true, false, true, "--- XXXX-XX-XX"},
};

char *format_timestamp_style(char *buffer, size_t size, usec_t time, TimestampStyle style) {
    check(buffer);
    check(style >= 0 && style < _TIMESTAMP_STYLE_MAX);
    if (!timestamp_is_set(time))
        return nullptr;
    if (style == TIMESTAMP_UNIX)
        return snprintf_ok(buffer, size, "@%lu", time / USEC_PER_SEC);

    const DateStyle &parts = date_styles[style];
    if (size < parts.min_size())
        return nullptr;
    if (time > USEC_TIMESTAMP_FORMATTABLE_MAX)
        return strcpy(buffer, parts.beyond);

    const time_t seconds = time / USEC_PER_SEC;
    struct tm tm;
    if (!localtime_or_gmtime_r(&seconds, &tm, parts.utc))
        return nullptr;
    char *end = stpncpy(buffer, weekday_names[tm.tm_wday], 3);
    const auto left = [&] { return size - (end - buffer); };

    const size_t written = strftime(end, left(), parts.date ? " %Y-%m-%d" : " %Y-%m-%d %H:%M:%S", &tm);
    if (written == 0)
        return nullptr;
    end += written;
    if (parts.microseconds)
        end += snprintf(end, left(), ".%06lu", time % USEC_PER_SEC);
    if (parts.date)
        return buffer;

    const char *zone = parts.utc ? "UTC" : or_empty(tm.tm_zone);
    if (is_empty(zone))
        return buffer;
    if (strlen(zone) + 2 <= left())
        snprintf(end, left(), " %s", zone);
    else if (left() < strlen(" ABCDEF") + 1) // an unusually long name is left out, a short buffer is refused
        return nullptr;
    return buffer;
}

char *format_timestamp_relative_full(char *buffer, size_t size, usec_t time, clockid_t clock,
                                     bool implicit_left) {
    check(buffer);
    if (!timestamp_is_set(time))
        return nullptr;
    const usec_t present = now(clock);
    const usec_t distance = time > present ? time - present : present - time;
    const char *suffix = time < present ? " ago" : implicit_left ? "" : " left";

    const auto two_units = [&](usec_t unit, const char *name, const char *names, usec_t rest_unit,
                               const char *rest_name, const char *rest_names) {
        const usec_t n = distance / unit, rest = distance % unit / rest_unit;
        snprintf(buffer, size, "%lu %s %lu %s%s", n, n == 1 ? name : names, rest,
                 rest == 1 ? rest_name : rest_names, suffix);
    };
    const auto one_unit = [&](usec_t unit, const char *name) {
        snprintf(buffer, size, "%lu%s%s", distance / unit, name, suffix);
    };

    if (distance >= USEC_PER_YEAR)
        two_units(USEC_PER_YEAR, "year", "years", USEC_PER_MONTH, "month", "months");
    else if (distance >= USEC_PER_MONTH)
        two_units(USEC_PER_MONTH, "month", "months", USEC_PER_DAY, "day", "days");
    else if (distance >= USEC_PER_WEEK)
        two_units(USEC_PER_WEEK, "week", "weeks", USEC_PER_DAY, "day", "days");
    else if (distance >= 2 * USEC_PER_DAY)
        one_unit(USEC_PER_DAY, " days");
    else if (distance >= 25 * USEC_PER_HOUR)
        snprintf(buffer, size, "1 day %luh%s", (distance - USEC_PER_DAY) / USEC_PER_HOUR, suffix);
    else if (distance >= 6 * USEC_PER_HOUR)
        one_unit(USEC_PER_HOUR, "h");
    else if (distance >= USEC_PER_HOUR)
        snprintf(buffer, size, "%luh %lumin%s", distance / USEC_PER_HOUR,
                 distance % USEC_PER_HOUR / USEC_PER_MINUTE, suffix);
    else if (distance >= 5 * USEC_PER_MINUTE)
        one_unit(USEC_PER_MINUTE, "min");
    else if (distance >= USEC_PER_MINUTE)
        snprintf(buffer, size, "%lumin %lus%s", distance / USEC_PER_MINUTE,
                 distance % USEC_PER_MINUTE / USEC_PER_SEC, suffix);
    else if (distance >= USEC_PER_SEC)
        one_unit(USEC_PER_SEC, "s");
    else if (distance >= USEC_PER_MSEC)
        one_unit(USEC_PER_MSEC, "ms");
    else if (distance > 0)
        one_unit(1, "us");
    else
        snprintf(buffer, size, "now");
    return buffer;
}

// How many decimal places a unit of this length has: 6 for a second in microseconds.
static int decimal_places(usec_t length) {
    int places = 0;
    for (; length > 1; length /= 10)
        places++;
    return places;
}

char *format_timespan(char *buffer, size_t size, usec_t span, usec_t accuracy) {
    constexpr struct {
        const char *suffix;
        usec_t length;
    } units[] = {
        {"y", USEC_PER_YEAR}, {"month", USEC_PER_MONTH}, {"w", USEC_PER_WEEK},
        {"d", USEC_PER_DAY},  {"h", USEC_PER_HOUR},      {"min", USEC_PER_MINUTE},
        {"s", USEC_PER_SEC},  {"ms", USEC_PER_MSEC},     {"us", 1},
    };
    check(buffer);
    check(size > 0);
    if (span == USEC_INFINITY || span == 0) {
        strscpy(buffer, size, span == 0 ? "0" : "infinity");
        return buffer;
    }

    *buffer = 0;
    char *end = buffer;
    const auto append = [&](int length) {
        const size_t left = size - (end - buffer);
        end += static_cast<size_t>(length) < left ? length : left - 1;
    };
    for (const auto &[suffix, length] : units) {
        const size_t left = size - (end - buffer);
        if (span == 0 || (span < accuracy && end != buffer) || left <= 1)
            break;
        if (span < length)
            continue;

        const char *separator = end != buffer ? " " : "";
        const usec_t whole = span / length;
        usec_t rest = span % length;
        const int places = decimal_places(length) - decimal_places(accuracy); // at most 6 below a minute
        if (span < USEC_PER_MINUTE && rest > 0 && places > 0) {
            for (int i = decimal_places(accuracy); i > 0; i--)
                rest /= 10;
            append(snprintf(end, left, "%s%lu.%0*lu%s", separator, whole, static_cast<uint8_t>(places), rest,
                            suffix));
            break;
        }
        append(snprintf(end, left, "%s%lu%s", separator, whole, suffix));
        span = rest;
    }
    return buffer;
}
