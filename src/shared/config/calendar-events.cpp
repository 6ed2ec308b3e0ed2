/*
 * Turns calendar expressions such as "Mon..Fri *-*-* 10:00 UTC" into a CalendarSpec and back, and
 * asks the search for the next time that matches. Parsing goes through fixed stages: the zone is
 * cut off the end, a keyword is replaced by its long form, Reader fills the spec from left to
 * right, then the spec is normalized and validated. Each date or time field is a linked chain of
 * values, ranges and repeats, where an empty chain means any value. Seconds are kept in
 * microseconds throughout, so they are scaled on reading and on printing. The spec owns its chains
 * and its zone name.
 */
#include "shared/config/calendar-events.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-stream.h"
#include "basic/time/time-values.h"
#include "basic/time/time-zones.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "shared/config/calendar-search.h"

#include <initializer_list>
#include <limits.h>
#include <stdlib.h>

namespace {

// The seven low bits, Monday being bit 0 and Sunday bit 6: 1 + 2 + 4 + 8 + 16 + 32 + 64.
constexpr int ALL_WEEKDAYS = 127;

CalendarComponent *free_chain(CalendarComponent *chain) {
    while (chain) {
        CalendarComponent *next = chain->next;
        free(chain);
        chain = next;
    }
    return nullptr;
}
using OwnedChain = Owned<CalendarComponent, free_chain>;

// What one unit of the field's numbers is.
int unit_of(int index) { return index == SECOND ? static_cast<int>(USEC_PER_SEC) : 1; }

struct Keyword {
    const char *word, *meaning;
};
// The meanings are read by the same Reader as typed text, so they have to be valid expressions.
// They bear no zone, as that was taken off before the lookup and still applies: "daily UTC" works.
constexpr Keyword keywords[] = {
    {"minutely", "*-*-* *:*:00"},
    {"hourly", "*-*-* *:00:00"},
    {"daily", "*-*-* 00:00:00"},
    {"weekly", "Mon *-*-* 00:00:00"},
    {"monthly", "*-*-01 00:00:00"},
    {"quarterly", "*-01,04,07,10-01 00:00:00"},
    {"biannually", "*-01,07-01 00:00:00"},
    {"bi-annually", "*-01,07-01 00:00:00"},
    {"semiannually", "*-01,07-01 00:00:00"},
    {"semi-annually", "*-01,07-01 00:00:00"},
    {"annually", "*-01-01 00:00:00"},
    {"yearly", "*-01-01 00:00:00"},
    {"anually", "*-01-01 00:00:00"}, // stored timers may have it
};

// Reads the text without its zone: weekdays, date and time, each of which may be left out.
class Reader {
public:
    Reader(const char *text, CalendarSpec &spec) : at_(text), spec_(spec) {}
    int read() {
        TRY(read_weekdays());
        if (*at_ == '@')
            return read_epoch_time();
        TRY(read_date());
        return read_time();
    }

private:
    int read_weekdays();
    // Monday is 0. Or -EINVAL.
    int read_weekday() { return (TRY(take_calendar_name(&at_, weekday_names)) + 6) % 7; }
    int read_date();
    int read_date_separator();
    int read_epoch_time();
    int read_time();
    int read_chain(int index, CalendarComponent **ret);
    int read_component(int index, CalendarComponent *ret);
    int read_number(int index, int *ret);

    // Moves on only if the whole expected text is there, so alternatives can be tried one after
    // another.
    bool take(const char *expected) {
        const char *rest = startswith(at_, expected);
        at_ = rest ? rest : at_;
        return rest;
    }
    // The end of the text counts as the end of a part, which lets the later parts be left out. A
    // run of blanks is skipped as one.
    bool take_end_of_part() {
        if (!IN_SET(*at_, '\0', ' '))
            return false;
        at_ += strspn(at_, " ");
        return true;
    }

    const char *at_;
    CalendarSpec &spec_;
};

// A text that doesn't begin with a weekday isn't an error here, it just leaves the bits at 0.
// "Mon..Wed,Fri" sets bits 0 to 2 and then bit 4, which is 23.
int Reader::read_weekdays() {
    int range_start = read_weekday();
    if (range_start < 0)
        return 0;
    bool in_range = false;
    for (int day = range_start;;) {
        // Ranges don't wrap around the week: "Sat..Mon" is 5 to 0 and is refused.
        if (range_start > day)
            return -EINVAL;
        for (int i = range_start; i <= day; i++)
            spec_.weekdays_bits |= 1 << i;

        if (take_end_of_part())
            return 0;
        if (take(",")) {
            // A comma may end the list, as in "Mon, 10:00".
            if (take_end_of_part())
                return 0;
            range_start = day = TRY(read_weekday());
            // A range can't be continued by another one, so "Mon..Wed..Fri" fails, while a comma
            // starts afresh.
            in_range = false;
        } else if (!in_range && (take("..") || take("-"))) {
            day = TRY(read_weekday());
            in_range = true;
        } else
            return -EINVAL;
    }
}

// The chains stay in local owners until it is clear which fields they are. That works because
// read_chain treats all fields but the second alike.
int Reader::read_date() {
    const char *const start = at_;
    if (!*start)
        return 0;
    OwnedChain first, second, third;
    TRY(read_chain(YEAR, Out(first)));
    // "12:30" looks like a year up to the colon. Going back to the start lets read_time see it
    // whole.
    if (IN_SET(*at_, '\0', ':')) { // it was a time
        at_ = start;
        return 0;
    }
    TRY(read_date_separator());
    TRY(read_chain(MONTH, Out(second)));
    // Two parts are month and day: "10-15" leaves the year empty, so any year matches.
    if (take_end_of_part()) {
        spec_.month = first.release();
        spec_.day = second.release();
        return 0;
    }
    TRY(read_date_separator());
    TRY(read_chain(DAY, Out(third)));
    spec_.year = first.release();
    spec_.month = second.release();
    spec_.day = third.release();
    return take_end_of_part() ? 0 : -EINVAL;
}

// "~" stands before the day only.
int Reader::read_date_separator() {
    // Reached with the flag set only if the first separator was "~" and a third part follows, as
    // in "2024~02-03".
    if (spec_.end_of_month)
        return -EINVAL;
    spec_.end_of_month = take("~");
    return spec_.end_of_month || take("-") ? 0 : -EINVAL;
}

// A stop of -1 means no range and a repeat of 0 no repetition, so this is a single value.
int set_value(CalendarComponent **chain, int value) {
    *chain = TRY_NEW(make_object(CalendarComponent{value, -1, 0, nullptr}));
    return 0;
}

int Reader::read_epoch_time() {
    uint64_t seconds;
    TRY(safe_atollu_full(at_ + 1, 10 | SAFE_ATO_NO_SIGN | SAFE_ATO_NO_LEADING_SPACE, &seconds));
    const time_t time = static_cast<time_t>(seconds);
    struct tm tm;
    // A number too large for time_t can turn negative in the cast. The last test keeps the
    // addition of 1900 to the year below within int.
    if (time < 0 || !gmtime_r(&time, &tm) || tm.tm_year > INT_MAX - 1900)
        return -ERANGE;
    // struct tm counts years from 1900 and months from 0, so less is added to get calendar
    // numbers. The second is then scaled to microseconds.
    for (int i = YEAR; i < N_CALENDAR_FIELDS; i++)
        TRY(set_value(&(spec_.*calendar_fields[i].chain),
                      (tm.*calendar_fields[i].time_field + calendar_fields[i].less) * unit_of(i)));
    spec_.utc = true;
    return 0;
}

int Reader::read_time() {
    // A date or weekday alone means midnight. The zeros have to be stored, since empty chains
    // would match at any time.
    if (!*at_) {
        for (int i = HOUR; i <= SECOND; i++)
            TRY(set_value(&(spec_.*calendar_fields[i].chain), 0));
        return 0;
    }
    TRY(read_chain(HOUR, &spec_.hour));
    if (!take(":"))
        return -EINVAL;
    TRY(read_chain(MINUTE, &spec_.minute));
    // Seconds left out are 0, so "12:30" matches once in that minute.
    if (!*at_)
        return set_value(&spec_.microsecond, 0);
    if (!take(":"))
        return -EINVAL;
    TRY(read_chain(SECOND, &spec_.microsecond));
    return *at_ ? -EINVAL : 0;
}

// Hands over a chain only when all of it was read; on an error the owner frees the components read
// so far. They keep the order of the text until normalize sorts them.
int Reader::read_chain(int index, CalendarComponent **ret) {
    constexpr int max_components = 241;
    OwnedChain chain;
    if (take("*")) { // any value, but a second is as short as it gets
        // Stored as 0 with a repeat of 1000000, that is every whole second. print_chain knows this
        // form and writes "*" again.
        if (index == SECOND) {
            TRY(set_value(InOut(chain), 0));
            chain->repeat = unit_of(SECOND);
        }
        *ret = chain.release();
        return 0;
    }
    // Points at the link to fill next, so each component is appended without walking the chain.
    CalendarComponent **end = InOut(chain);
    int n_components = 0;
    do {
        if (n_components++ == max_components)
            return -ENOBUFS;
        CalendarComponent component = {0, -1, 0, nullptr};
        TRY(read_component(index, &component));
        *end = TRY_NEW(make_object(static_cast<CalendarComponent &&>(component)));
        end = &(*end)->next;
    } while (take(","));
    *ret = chain.release();
    return 0;
}

// Reads "start", "start..stop", "start/repeat" or "start..stop/repeat". What isn't given keeps the
// caller's -1 or 0.
int Reader::read_component(int index, CalendarComponent *ret) {
    TRY(read_number(index, &ret->start));
    if (take(".."))
        TRY(read_number(index, &ret->stop));
    if (take("/")) {
        TRY(read_number(index, &ret->repeat));
        if (ret->repeat == 0)
            return -ERANGE;
    } else if (ret->stop >= 0) {
        // A range without a step goes by one unit, which is 1000000 for seconds. The check that
        // follows keeps start plus repeat within int.
        ret->repeat = unit_of(index);
        if (ret->start > INT_MAX - ret->repeat)
            return -ERANGE;
        // "5..5.5" has no room for a second step, as 6000000 lies past 5500000. In other fields
        // "5..5" passes here and normalize_chain makes it a single value.
        if (index == SECOND && ret->start + ret->repeat > ret->stop)
            return -EINVAL;
    }
    return IN_SET(*at_, '\0', ' ', ',', '-', ':', '~') ? 0 : -EINVAL;
}

int Reader::read_number(int index, int *ret) {
    if (!is_digit(*at_))
        return -EINVAL;
    int64_t value = 0;
    for (; is_digit(*at_); at_++) {
        // The value was at most INT_MAX before this step, so the product fits 64 bits and the test
        // below catches it in time.
        value = value * 10 + (*at_ - '0');
        if (value > INT_MAX)
            return -ERANGE;
    }
    value *= unit_of(index);
    // A second dot means a range, so "10..20" isn't read as 10 with a fraction. "1.5" becomes
    // 1500000.
    if (index == SECOND && *at_ == '.' && at_[1] != '.') {
        unsigned fraction;
        at_++;
        TRY(parse_fractional_part_u(&at_, 6, &fraction));
        value += fraction;
    }
    // Needed again after scaling: 2147 seconds fit in int as microseconds, 2148 don't.
    if (value > INT_MAX)
        return -ERANGE;
    *ret = static_cast<int>(value);
    return 0;
}

// A total order over all three numbers, so two components of which neither goes before the other
// are equal.
bool goes_before(const CalendarComponent *a, const CalendarComponent *b) {
    return a->start != b->start ? a->start < b->start
           : a->stop != b->stop ? a->stop < b->stop
                                : a->repeat < b->repeat;
}

// Shortens ranges to their last value, and sorts a chain without duplicates.
void normalize_chain(CalendarComponent **chain) {
    CalendarComponent *sorted = nullptr;
    for (CalendarComponent *c = *chain, *next; c; c = next) {
        next = c->next;
        // "10..20/3" runs 10, 13, 16, 19, so the stop becomes 19. Ranges that mean the same then
        // compare as equal.
        if (c->stop > c->start && c->repeat > 0)
            c->stop -= (c->stop - c->start) % c->repeat;
        // Also catches ranges shortened to their start: "10..12/5" has only 10 in it.
        if (c->stop == c->start) {
            c->stop = -1;
            c->repeat = 0;
        }
        // Insertion sort by relinking. The next link was saved above because c is either freed as
        // a duplicate or linked elsewhere.
        CalendarComponent **place = &sorted;
        while (*place && goes_before(*place, c))
            place = &(*place)->next;
        if (*place && !goes_before(c, *place)) {
            free(c);
            continue;
        }
        c->next = *place;
        *place = c;
    }
    *chain = sorted;
}

void normalize(CalendarSpec *spec) {
    if (streq(spec->timezone, "UTC")) {
        spec->utc = true;
        free(spec->timezone);
        spec->timezone = nullptr;
    }
    // No weekdays and all weekdays both mean no restriction, and -1 stands for either.
    if (spec->weekdays_bits <= 0 || spec->weekdays_bits >= ALL_WEEKDAYS)
        spec->weekdays_bits = -1;
    // Without a day there is nothing to count from the end of the month.
    if (!spec->day)
        spec->end_of_month = false;
    // 69 becomes 2069 and 70 becomes 1970. Negative numbers pass unchanged, which keeps a stop of
    // -1 meaning "no range".
    const auto full_year = [](int year) {
        return year < 0 || year > 99 ? year : year < 70 ? year + 2000 : year + 1900;
    };
    for (CalendarComponent *c = spec->year; c; c = c->next) {
        c->start = full_year(c->start);
        c->stop = full_year(c->stop);
    }
    // Comes after the years are expanded, or 69 and 70 would be sorted the wrong way round.
    for (const CalendarField &field : calendar_fields)
        normalize_chain(&(spec->*field.chain));
}

// Expects normalized chains: a range has to reach at least one value beyond its start, so one that
// was not yet reduced to a single value would be refused.
bool chain_is_valid(const CalendarComponent *c, int first, int last, bool from_end) {
    for (; c; c = c->next) {
        // In 64 bits, since a start and a repeat that each fit in int may not fit when added.
        const int64_t after_start = int64_t{c->start} + c->repeat,
                      before_start = int64_t{c->start} - c->repeat;
        if (c->start < first || c->start > last || c->repeat > last - first)
            return false;
        // A range must hold its first repeat before the stop, and a range written backwards fails
        // by the same test. An open repeat must stay within the field once: with a last value of
        // 23, "20/5" fails at 25. Days counted from the end of the month run downwards, so there
        // the repeat is subtracted and compared with the first value.
        if (c->stop >= 0 ? c->stop < first || c->stop > last || after_start > c->stop
            : from_end   ? before_start < first
                         : after_start > last)
            return false;
    }
    return true;
}

// Takes the zone off the end of the text.
int take_zone(char *text, CalendarSpec *spec) {
    if (char *suffix = const_cast<char *>(endswith_no_case(text, " UTC"))) {
        *suffix = '\0';
        spec->utc = true;
        return 0;
    }
    // Fills tzname with the local zone's two names, for standard and for summer time, which the
    // loop then looks for.
    tzset();
    for (const int dst : {0, 1}) {
        const char *suffix = is_empty(tzname[dst]) ? nullptr : endswith_no_case(text, tzname[dst]);
        // The name has to be a word of its own, so a blank must stand before it. That blank is
        // where the text is cut.
        if (suffix && suffix > text && suffix[-1] == ' ') {
            text[suffix - text - 1] = '\0';
            spec->dst = dst;
            return 0;
        }
    }
    // A last word that isn't a zone is no error: in "Mon 10:00" it is the time and stays for
    // Reader. Only a lack of memory is passed on.
    char *const last_blank = strrchr(text, ' ');
    const int r = last_blank ? verify_timezone(last_blank + 1, LOG_DEBUG) : -EINVAL;
    if (r == -ENOMEM)
        return r;
    if (r >= 0) {
        spec->timezone = TRY_NEW(strdup(last_blank + 1));
        *last_blank = '\0';
    }
    return 0;
}

// Joins neighbouring days: 23 gives "Mon..Wed,Fri ", while just two in a row are written
// "Mon,Tue". Callers keep bits within 127, which ends the inner loop after Sunday.
void print_weekdays(FILE *f, int bits) {
    const char *separator = "";
    for (int first = 0; first < 7; first++) {
        if (!(bits & 1 << first))
            continue;
        int last = first;
        while (bits & 1 << (last + 1))
            last++;
        fprintf(f, "%s%.3s", separator, weekday_names[(first + 1) % 7]);
        if (last > first)
            fprintf(f, "%s%.3s", last > first + 1 ? ".." : ",", weekday_names[(last + 1) % 7]);
        separator = ",";
        first = last;
    }
    fputc(' ', f);
}

// For seconds 1500000 is split into 1 and 500000 and printed as "01.500000" with two digits. Other
// fields have a unit of 1 and never a remainder.
void print_number(FILE *f, int index, int digits, int value) {
    const int unit = unit_of(index);
    fprintf(f, "%0*i", digits, value / unit);
    if (value % unit > 0)
        fprintf(f, ".%06i", value % unit);
}

void print_chain(FILE *f, int index, const CalendarSpec *spec) {
    const int digits = calendar_fields[index].digits, unit = unit_of(index);
    const CalendarComponent *const chain = spec->*calendar_fields[index].chain;
    bool any = !chain;
    // One component that covers every whole second is enough to write the field as "*".
    for (const CalendarComponent *c = chain; c && index == SECOND; c = c->next)
        any |= c->start == 0 && c->stop < 0 && c->repeat == unit;
    if (any) {
        fputc('*', f);
        return;
    }
    for (const CalendarComponent *c = chain; c; c = c->next) {
        print_number(f, index, digits, c->start);
        if (c->stop > 0) {
            fputs("..", f);
            print_number(f, index, digits, c->stop);
        }
        // The step of a range is left out when it is one unit, as read_component puts it back.
        if (c->repeat > 0 && !(c->stop > 0 && c->repeat == unit)) {
            fputc('/', f);
            print_number(f, index, 1, c->repeat);
        }
        if (c->next)
            fputc(',', f);
    }
}

} // namespace

// Accepts null and also a spec that was only partly filled, so a failed parse can be cleaned up at
// any stage.
CalendarSpec *calendar_spec_free(CalendarSpec *spec) {
    if (spec) {
        for (const CalendarField &field : calendar_fields)
            free_chain(spec->*field.chain);
        free(spec->timezone);
        free(spec);
    }
    return nullptr;
}

// With ret null the text is only checked and the spec is freed on return. A lone zone leaves no
// text and gives -EINVAL.
int calendar_spec_from_string(const char *text, CalendarSpec **ret) {
    check(text);
    const OwnedString copy = TRY_NEW(copy_text(text));
    OwnedCalendarSpec spec(TRY_NEW(allocate_zeroed<CalendarSpec>()));
    // Zeroed memory would mean 0, which is a real index into tzname; -1 says that no local zone
    // name was given.
    spec->dst = -1;
    TRY(take_zone(copy.get(), spec.get()));
    const char *plain = copy.get();
    if (!*plain)
        return -EINVAL;
    // The keyword must be the whole remaining text, in any case of letters.
    for (const auto &[word, meaning] : keywords)
        if (strcaseeq(copy.get(), word))
            plain = meaning;
    TRY(Reader(plain, *spec).read());

    normalize(spec.get());
    if (!calendar_spec_valid(spec.get()))
        return -EINVAL;
    if (ret)
        *ret = spec.release();
    return 0;
}

// Works on specs that normalize has been through, and changes nothing.
bool calendar_spec_valid(const CalendarSpec *spec) {
    check(spec);
    for (const CalendarField &field : calendar_fields) {
        // Every month has a 28th day from its end.
        const bool from_end = &field == &calendar_fields[DAY] && spec->end_of_month;
        if (!chain_is_valid(spec->*field.chain, field.first, from_end ? 28 : field.last, from_end))
            return false;
    }
    return spec->weekdays_bits <= ALL_WEEKDAYS;
}

int calendar_spec_to_string(const CalendarSpec *spec, char **ret) {
    check(spec && ret);
    MemStream text;
    FILE *const f = memstream_init(&text);
    if (!f)
        return -ENOMEM;
    if (spec->weekdays_bits > 0 && spec->weekdays_bits <= ALL_WEEKDAYS)
        print_weekdays(f, spec->weekdays_bits);
    // The last field has no separator behind it. The tilde comes back between month and day only.
    const char separators[] = {'-', spec->end_of_month ? '~' : '-', ' ', ':', ':', '\0'};
    for (int i = YEAR; i < N_CALENDAR_FIELDS; i++) {
        print_chain(f, i, spec);
        if (separators[i])
            fputc(separators[i], f);
    }
    // tzname is read just below in this case alone, and has to be up to date by then.
    if (!spec->utc && !spec->timezone && spec->dst >= 0)
        tzset();
    const char *const zone = spec->utc        ? "UTC"
                             : spec->timezone ? spec->timezone
                             : spec->dst >= 0 ? tzname[spec->dst]
                                              : nullptr;
    if (!is_empty(zone))
        fprintf(f, " %s", zone);
    return memstream_finalize(&text, ret, nullptr);
}

// The search's arguments travel in a struct behind a void pointer, because time_in_zone takes a
// plain function and a lambda with captures wouldn't convert to one. A spec without a zone name is
// searched directly. With ret_next null the caller learns only whether the search succeeded.
int calendar_spec_next_usec(const CalendarSpec *spec, usec_t after, usec_t *ret_next) {
    check(spec);
    struct Search {
        const CalendarSpec *spec;
        usec_t after;
    } search = {spec, after};
    const auto run = [](void *argument, usec_t *ret) {
        const Search *s = static_cast<Search *>(argument);
        return calendar_search(s->spec, s->after, ret);
    };
    usec_t next;
    TRY(is_empty(spec->timezone) ? run(&search, &next)
                                 : time_in_zone("(cv-calendar)", spec->timezone, run, &search, &next));
    if (ret_next)
        *ret_next = next;
    return 0;
}
