/*
 * Checks the conversions between numbers and names for log levels, facilities and errno values,
 * the parsing of a priority in angle brackets, and the rules for namespace names. The tests are
 * mostly tables of input and expected result, with the limits of each range among them. Numbers
 * are written out as Linux defines them.
 */
#include "basic/log/error-names.h"
#include "basic/log/log-names.h"

#include <gtest/gtest.h>
#include <limits.h>
#include <stdlib.h>
#include <string>
#include <vector>

namespace {

TEST(LogNames, Levels) {
    // Names have to match in case, while numbers may be decimal or hexadecimal as long as they lie
    // between 0 and 7.
    const std::pair<const char *, int> cases[] = {{"warning", 4}, {"4", 4},          {"0x7", 7},
                                                  {"emerg", 0},   {"8", -EINVAL},    {"WARNING", -EINVAL},
                                                  {"", -EINVAL},  {nullptr, -EINVAL}};
    for (const auto &[text, level] : cases)
        EXPECT_EQ(log_level_from_string(text), level) << (text ? text : "NULL");
    char *text = nullptr;
    ASSERT_EQ(log_level_to_string_alloc(3, &text), 0);
    EXPECT_STREQ(text, "err");
    free(text);
    EXPECT_EQ(log_level_to_string_alloc(8, &text), -ERANGE);
}

TEST(LogNames, Facilities) {
    const std::pair<const char *, int> cases[] = {{"local7", 23}, {"kern", 0},      {"13", 13},
                                                  {"127", 127},   {"128", -EINVAL}, {"local8", -EINVAL}};
    for (const auto &[text, facility] : cases)
        EXPECT_EQ(log_facility_unshifted_from_string(text), facility) << text;
    char *text = nullptr;
    ASSERT_EQ(log_facility_unshifted_to_string_alloc(13, &text), 0);
    // 13 is a valid facility without a name, so the number itself is printed.
    EXPECT_STREQ(text, "13");
    free(text);
    EXPECT_EQ(log_facility_unshifted_to_string_alloc(128, &text), -ERANGE);
}

TEST(LogNames, PriorityInAngleBrackets) {
    // The priority starts as 24, which is facility 3 times 8. Without a facility only levels are
    // accepted and the old facility stays: "<3>" gives 24 + 3 = 27, and "<30>" is refused. With
    // one, up to three digits replace the whole value. A refused line leaves both cursor and
    // priority alone.
    constexpr struct {
        const char *line;
        bool with_facility;
        int result, priority;
        const char *rest;
    } cases[] = {
        {"<30>hello", true, 1, 30, "hello"}, {"<30>hello", false, 0, 24, "<30>hello"},
        {"<3>x", false, 1, 27, "x"},         {"<06>x", false, 1, 30, "x"},
        {"<999>", true, 1, 999, ""},         {"<1000>x", true, 0, 24, "<1000>x"},
        {"<>x", true, 0, 24, "<>x"},         {"<-1>x", true, 0, 24, "<-1>x"},
        {"<3", true, 0, 24, "<3"},           {"3>", true, 0, 24, "3>"},
    };
    for (const auto &[line, with_facility, result, expected, rest] : cases) {
        const char *cursor = line;
        int priority = 24;
        EXPECT_EQ(syslog_parse_priority(&cursor, &priority, with_facility), result) << line;
        EXPECT_EQ(priority, expected) << line;
        EXPECT_STREQ(cursor, rest) << line;
    }
}

TEST(LogNames, Namespaces) {
    EXPECT_TRUE(log_namespace_name_valid("web-1.a:b_c@x"));
    EXPECT_TRUE(log_namespace_name_valid(std::string(222, 'a').c_str()));
    for (const std::string &bad :
         std::vector<std::string>{"", ".", "a/b", "a*", "a b", "ä", std::string(223, 'a')})
        EXPECT_FALSE(log_namespace_name_valid(bad.c_str())) << bad;
}

TEST(ErrorNames, EveryNumberHasItsOwn) {
    int named = 0;
    for (int error = 1; error <= 133; error++)
        if (const char *name = errno_to_name(error)) {
            named++;
            EXPECT_EQ(errno_from_name(name), error) << name;
        }
    // Of the 133 numbers, 41 and 58 have no name.
    EXPECT_EQ(named, 131);

    // The sign doesn't matter. INT_MIN has no positive counterpart and must give null like other
    // unknown numbers.
    const std::pair<int, const char *> cases[] = {
        {-2, "ENOENT"}, {11, "EAGAIN"}, {35, "EDEADLK"},    {95, "EOPNOTSUPP"}, {0, nullptr},
        {41, nullptr},  {58, nullptr},  {133, "EHWPOISON"}, {134, nullptr},     {INT_MIN, nullptr}};
    for (const auto &[error, name] : cases)
        EXPECT_STREQ(errno_to_name(error), name) << error;
    // Several names can share a number. Each of them is understood, in small letters too, but 11
    // is turned back into "EAGAIN" only.
    EXPECT_EQ(errno_from_name("ewouldblock"), 11);
    EXPECT_EQ(errno_from_name("EDEADLOCK"), 35);
    EXPECT_EQ(errno_from_name("ENOTSUP"), 95);
    EXPECT_EQ(errno_from_name("ENOSUCH"), -EINVAL);
}

TEST(ErrorNames, NegativeErrnoIsNeverSuccess) {
    errno = EPERM;
    EXPECT_EQ(negative_errno(), -EPERM);
    // Without this rule, a caller that returns negative_errno() after a failure which left errno
    // at 0 would report success.
    errno = 0;
    EXPECT_EQ(negative_errno(), -EINVAL);
}

} // namespace
