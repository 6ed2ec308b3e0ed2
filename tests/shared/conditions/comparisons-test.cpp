/*
 * Checks the reading of comparison operators from the front of a text, and the comparison of
 * versions and patterns with each of them. The parser takes a pointer to the text and moves it
 * past the operator, so the tests look at both the operator and what is left. The flags decide
 * which spellings are allowed and whether a sign compares versions or plain strings.
 */
#include "shared/conditions/comparisons.h"

#include <gtest/gtest.h>

namespace {

TEST(Comparisons, Operators) {
    constexpr CompareOperatorParseFlags none = {};
    const struct {
        const char *text;
        CompareOperatorParseFlags flags;
        CompareOperator op;
        // Where the cursor stands afterwards. Without a valid operator it must not move, and
        // blanks behind an operator are left for the caller.
        const char *rest;
    } cases[] = {
        {"!$=5.*", COMPARE_ALLOW_FNMATCH, COMPARE_FNMATCH_UNEQUAL, "5.*"},
        {"$= 5", COMPARE_ALLOW_FNMATCH, COMPARE_FNMATCH_EQUAL, " 5"},
        {"!$=5.*", none, _COMPARE_OPERATOR_INVALID, "!$=5.*"},
        {">=4.0", none, COMPARE_GREATER_OR_EQUAL, "4.0"},
        {"<=4", none, COMPARE_LOWER_OR_EQUAL, "4"},
        {"<>4", none, COMPARE_UNEQUAL, "4"},
        {"<4", none, COMPARE_LOWER, "4"},
        {">4", none, COMPARE_GREATER, "4"},
        {"=x", COMPARE_ALLOW_FNMATCH | COMPARE_EQUAL_AS_STRING, COMPARE_STRING_EQUAL, "x"},
        {"=x", none, COMPARE_EQUAL, "x"},
        {"==x", COMPARE_EQUAL_AS_STRING, COMPARE_EQUAL, "x"},
        {"!=x", COMPARE_EQUAL_AS_STRING, COMPARE_STRING_UNEQUAL, "x"},
        {"!=x", none, COMPARE_UNEQUAL, "x"},
        {"ge5", none, _COMPARE_OPERATOR_INVALID, "ge5"},
        {"ge5", COMPARE_ALLOW_KEYWORDS, COMPARE_GREATER_OR_EQUAL, "5"},
        {"lt", COMPARE_ALLOW_KEYWORDS, COMPARE_LOWER, ""},
        {"le", COMPARE_ALLOW_KEYWORDS, COMPARE_LOWER_OR_EQUAL, ""},
        {"eq", COMPARE_ALLOW_KEYWORDS, COMPARE_EQUAL, ""},
        {"ne", COMPARE_ALLOW_KEYWORDS, COMPARE_UNEQUAL, ""},
        {"gt", COMPARE_ALLOW_KEYWORDS, COMPARE_GREATER, ""},
        {"4.1", COMPARE_ALLOW_KEYWORDS, _COMPARE_OPERATOR_INVALID, "4.1"},
        {nullptr, none, _COMPARE_OPERATOR_INVALID, nullptr},
    };
    for (const auto &[text, flags, op, rest] : cases) {
        // A copy, as the parser moves it; null stays null.
        const char *cursor = text;
        EXPECT_EQ(parse_compare_operator(&cursor, flags), op) << text;
        EXPECT_STREQ(cursor, rest);
    }
}

TEST(Comparisons, Results) {
    // One column for each operator, in the order of their numbers.
    const struct {
        // Digit i is the answer of operator number i. In the second row 18 is above 9 as a number,
        // though a comparison of characters would put "6.18.33" below "6.9". A null sorts below
        // "x" and matches the pattern "*".
        const char *a, *b, *results;
    } cases[] = {
        {"1", "1", "1010110010"},         {"6.18.33", "6.9", "0101010101"}, {"5.4", "5.*", "0110010101"},
        {nullptr, nullptr, "1010110010"}, {nullptr, "x", "0101101001"},     {nullptr, "*", "0110110010"},
        {"x", nullptr, "0101010101"},
    };
    for (const auto &[a, b, results] : cases) {
        std::string found;
        for (int op = 0; op < _COMPARE_OPERATOR_MAX; op++)
            found += std::to_string(version_or_fnmatch_compare(static_cast<CompareOperator>(op), a, b));
        EXPECT_EQ(found, results) << (a ? a : "NULL") << " and " << (b ? b : "NULL");
    }
    // A mere order can't tell whether a pattern matches, so pattern operators are refused here.
    EXPECT_EQ(test_order(0, COMPARE_FNMATCH_EQUAL), -EINVAL);
    EXPECT_EQ(version_or_fnmatch_compare(_COMPARE_OPERATOR_MAX, "1", "1"), -EINVAL);
}

} // namespace
