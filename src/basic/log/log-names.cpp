/*
 * Translates syslog levels and facilities between names and numbers, and checks the text of
 * priority prefixes, namespace names and field names. Two constant tables serve both directions:
 * text goes through named_or_number, which prefers the table to a number, and the to-string calls
 * hand on the same table with the largest number allowed. Facilities are unshifted in these
 * conversions: LOG_DAEMON, which is 3 << 3 = 24, counts as 3. Only syslog_parse_priority works
 * with level and facility combined.
 */
#include "basic/log/log-names.h"

#include "basic/numbers/number-parse.h"
#include "basic/text/name-table.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"

#include <syslog.h>

constexpr size_t NAMESPACE_NAME_MAX = 222, FIELD_NAME_MAX = 64;

constexpr NameTable<int, 8> levels{{
    {LOG_EMERG, "emerg"},
    {LOG_ALERT, "alert"},
    {LOG_CRIT, "crit"},
    {LOG_ERR, "err"},
    {LOG_WARNING, "warning"},
    {LOG_NOTICE, "notice"},
    {LOG_INFO, "info"},
    {LOG_DEBUG, "debug"},
}};

constexpr NameTable<int, LOG_NFACILITIES> facilities{{
    {LOG_FAC(LOG_KERN), "kern"},     {LOG_FAC(LOG_USER), "user"},         {LOG_FAC(LOG_MAIL), "mail"},
    {LOG_FAC(LOG_DAEMON), "daemon"}, {LOG_FAC(LOG_AUTH), "auth"},         {LOG_FAC(LOG_SYSLOG), "syslog"},
    {LOG_FAC(LOG_LPR), "lpr"},       {LOG_FAC(LOG_NEWS), "news"},         {LOG_FAC(LOG_UUCP), "uucp"},
    {LOG_FAC(LOG_CRON), "cron"},     {LOG_FAC(LOG_AUTHPRIV), "authpriv"}, {LOG_FAC(LOG_FTP), "ftp"},
    {LOG_FAC(LOG_LOCAL0), "local0"}, {LOG_FAC(LOG_LOCAL1), "local1"},     {LOG_FAC(LOG_LOCAL2), "local2"},
    {LOG_FAC(LOG_LOCAL3), "local3"}, {LOG_FAC(LOG_LOCAL4), "local4"},     {LOG_FAC(LOG_LOCAL5), "local5"},
    {LOG_FAC(LOG_LOCAL6), "local6"}, {LOG_FAC(LOG_LOCAL7), "local7"},
}};

// Numbers may have a base prefix here, unlike in most settings that take a name or a number.
static int named_or_number(int named, const char *text, unsigned max) {
    unsigned number;
    // A negative result from the table means that it has no such name, and then a number up to max
    // will do: "err" and "3" both give level 3, while "8" gives -EINVAL.
    if (named >= 0)
        return named;
    return text && safe_atou(text, &number) >= 0 && number <= max ? static_cast<int>(number) : -EINVAL;
}

int log_level_from_string(const char *name) { return named_or_number(levels.value(name), name, LOG_DEBUG); }

int log_facility_unshifted_from_string(const char *name) {
    // LOG_FACMASK is 0x3f8, so the limit is 127, and numbers without a name in the table, such as
    // 100, are accepted too.
    return named_or_number(facilities.value(name), name, LOG_FAC(LOG_FACMASK));
}

int log_level_to_string_alloc(int level, char **ret) {
    return name_or_number_to_string_alloc(levels.names(), levels.size, level, LOG_DEBUG, ret);
}

int log_facility_unshifted_to_string_alloc(int facility, char **ret) {
    return name_or_number_to_string_alloc(facilities.names(), facilities.size, facility, LOG_FAC(LOG_FACMASK),
                                          ret);
}

bool log_level_is_valid(int level) { return level >= 0 && level <= LOG_DEBUG; }
bool log_facility_unshifted_is_valid(int facility) {
    return facility >= 0 && facility <= LOG_FAC(LOG_FACMASK);
}

int syslog_parse_priority(const char **text, int *priority, bool with_facility) {
    check(text && *text);
    check(priority);
    const char *digit = *text;
    if (*digit++ != '<')
        return 0;
    int number = 0, count = 0;
    // Three digits at most, so number can't pass 999; "<1234>" stops at the 4, which is not '>',
    // and is refused.
    for (; is_digit(*digit) && count < 3; digit++, count++)
        number = number * 10 + (*digit - '0');
    if (count == 0 || *digit != '>')
        return 0;

    // Without with_facility only the level is exchanged: 30 in *priority and "<4>" give 24 | 4 =
    // 28. A number above 7, such as "<12>", is then refused before anything is stored.
    if (with_facility)
        *priority = number;
    else if (log_level_is_valid(number))
        *priority = (*priority & LOG_FACMASK) | number;
    else
        return 0;
    *text = digit + 1;
    return 1;
}

bool log_namespace_name_valid(const char *name) {
    return filename_is_valid(name) && strlen(name) <= NAMESPACE_NAME_MAX &&
           only_characters(name, LETTERS DIGITS "@:-_.");
}

bool journal_field_valid(const char *name, size_t length, bool allow_protected) {
    check(name);
    if (length == SIZE_MAX)
        length = strlen(name);
    // The length is tested first, so *name isn't read when there are no characters. With a length
    // given, the name needs no NUL.
    if (length == 0 || length > FIELD_NAME_MAX || is_digit(*name) || (*name == '_' && !allow_protected))
        return false;
    for (size_t i = 0; i < length; i++)
        if (!is_digit(name[i]) && !(name[i] >= 'A' && name[i] <= 'Z') && name[i] != '_')
            return false;
    return true;
}
