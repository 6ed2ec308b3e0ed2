/*
 * Checks that a library loaded at run time is taken whole or not at all, and that text patterns
 * match as their case setting asks. Messages are sent to the console, where errors_of() catches
 * them for comparison. Results come back through out parameters, which the tests also look at
 * after a failure.
 */
#include "basic/libraries/optional-library.h"
#include "basic/libraries/text-pattern.h"
#include "basic/log/log.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>

namespace {

TEST(OptionalLibrary, LoadedWhole) {
    log_set_target(LOG_TARGET_CONSOLE);
    void *library = nullptr;
    double (*cosine)(double) = nullptr;
    void (*nothing)() = nullptr;
    // A library that isn't installed is reported by the result alone; nothing is printed, although
    // the level is LOG_ERR.
    EXPECT_EQ(errors_of([&] {
                  EXPECT_EQ(dlopen_many_sym_or_warn_sentinel(&library, "libnone.so.7", LOG_ERR, &cosine,
                                                             "cos", nullptr),
                            -EOPNOTSUPP);
              }),
              "");
    EXPECT_NE(errors_of([&] {
                  EXPECT_EQ(dlopen_many_sym_or_warn_sentinel(&library, "libm.so.6", LOG_ERR, &cosine, "cos",
                                                             &nothing, "no_such_function", nullptr),
                            -ELIBBAD);
              }).find("Can't find symbol no_such_function: "),
              std::string::npos);
    // One missing symbol gives up the whole library, even though "cos" was there.
    EXPECT_EQ(library, nullptr);
    // The first call loads the library and returns 1; the second finds the handle set and returns
    // 0.
    for (const int result : {1, 0})
        EXPECT_EQ(dlopen_many_sym_or_warn_sentinel(&library, "libm.so.6", LOG_ERR, &cosine, "cos", nullptr),
                  result);
    EXPECT_EQ(cosine(0), 1);
}

TEST(TextPattern, Matches) {
    // The automatic setting ignores case unless the pattern has a capital: "foo.*bar" finds bytes
    // 2 to 9 of "a FOO BAR", but "Foo" doesn't find "foo". Without a match the offsets keep their
    // 7.
    const struct {
        const char *pattern;
        PatternCase pattern_case;
        const char *text;
        int result;
        size_t begin, end;
    } cases[] = {
        {"foo.*bar", PATTERN_CASE_AUTO, "a FOO BAR", 1, 2, 9},
        {"Foo", PATTERN_CASE_AUTO, "foo", 0, 7, 7},
        {"foo", PATTERN_CASE_SENSITIVE, "FOO", 0, 7, 7},
        {"Foo", PATTERN_CASE_INSENSITIVE, "xfoo", 1, 1, 4},
        {"(b)(c)", PATTERN_CASE_AUTO, "abcd", 1, 1, 3}, // groups don't matter
        {"", PATTERN_CASE_AUTO, "abcd", 1, 0, 0},
    };
    // The names go by position: text is the pattern here, and message is what is searched.
    for (const auto &[text, pattern_case, message, result, begin, end] : cases) {
        OwnedPattern pattern;
        ASSERT_EQ(pattern_compile_and_log(text, pattern_case, Out(pattern)), 0) << text;
        size_t offsets[2] = {7, 7};
        EXPECT_EQ(pattern_matches_and_log(pattern.get(), message, strlen(message), offsets), result) << text;
        EXPECT_EQ(offsets[0], begin) << text;
        EXPECT_EQ(offsets[1], end) << text;
    }
}

TEST(TextPattern, BadOnesAreNamed) {
    log_set_target(LOG_TARGET_CONSOLE);
    EXPECT_NE(errors_of([] {
                  EXPECT_EQ(pattern_compile_and_log("(", PATTERN_CASE_AUTO, nullptr), -EINVAL);
              }).find("Bad pattern \"(\": missing closing parenthesis"),
              std::string::npos);
    EXPECT_EQ(pattern_compile_and_log("good", PATTERN_CASE_AUTO, nullptr), 0);
}

} // namespace
