/*
 * Checks lookups between enum values or plain integers and their texts, made by functions that the
 * macros generate from two constexpr tables. The colours table serves a strict pair and a variant
 * whose reader also takes booleans, while the levels table serves functions that fall back to
 * decimal numbers. A failed read gives a negative value, and a failed write gives null or an error
 * code.
 */
#include "basic/text/name-table.h"

#include "fundamental/memory-blocks.h"

#include <gtest/gtest.h>

namespace {

// The invalid value is -EINVAL itself, so a failed read can be compared with one enumerator.
enum Colour { COLOUR_OFF, COLOUR_RED, COLOUR_BLUE, _COLOUR_MAX, _COLOUR_INVALID = -EINVAL };

// The rows stand out of enum order on purpose of no lookup: each text is found by the value
// written beside it.
constexpr NameTable<Colour, _COLOUR_MAX> colours{
    {{COLOUR_BLUE, "blue"}, {COLOUR_OFF, "no-colour"}, {COLOUR_RED, "red"}}};
// With size 5 and names for 1 and 4, the values 0, 2 and 3 are gaps that must be written as
// numbers.
constexpr NameTable<int, 5> levels{{{1, "low"}, {4, "high"}}};

DECLARE_NAMES(colour, Colour);
DEFINE_NAMES(colour, Colour, colours);
DECLARE_NAMES(colour_or_boolean, Colour);
DEFINE_NAMES_OR_BOOLEAN(colour_or_boolean, Colour, colours, COLOUR_RED);
DECLARE_NAMES_OR_NUMBERS(level, int);
DEFINE_NAMES_OR_NUMBERS(level, int, levels, 127);

TEST(NameTable, BothWays) {
    EXPECT_STREQ(colour_to_string(COLOUR_BLUE), "blue");
    EXPECT_EQ(colour_to_string(_COLOUR_INVALID), nullptr);
    EXPECT_EQ(colour_to_string(_COLOUR_MAX), nullptr);
    EXPECT_EQ(colour_from_string("red"), COLOUR_RED);
    EXPECT_EQ(colour_from_string("Red"), _COLOUR_INVALID);
    EXPECT_EQ(colour_from_string(nullptr), _COLOUR_INVALID);
}

TEST(NameTable, BooleansStandForValues) {
    EXPECT_EQ(colour_or_boolean_from_string("yes"), COLOUR_RED);
    EXPECT_EQ(colour_or_boolean_from_string("off"), COLOUR_OFF);
    EXPECT_EQ(colour_or_boolean_from_string("blue"), COLOUR_BLUE);
    // COLOUR_BLUE has the value 2, yet its number is refused: this variant adds booleans, not
    // numbers.
    EXPECT_EQ(colour_or_boolean_from_string("2"), _COLOUR_INVALID);
    EXPECT_STREQ(colour_or_boolean_to_string(COLOUR_RED), "red");
}

TEST(NameTable, NumbersFillTheGaps) {
    EXPECT_EQ(level_from_string("high"), 4);
    // 127 is the limit given to the macro, so 128 fails. A leading zero does not mean octal: "010"
    // is 10, not 8.
    for (const auto &[text, value] : std::initializer_list<std::pair<const char *, int>>{{"13", 13},
                                                                                         {"127", 127},
                                                                                         {"128", -EINVAL},
                                                                                         {"-1", -EINVAL},
                                                                                         {"medium", -EINVAL},
                                                                                         {"010", 10},
                                                                                         {nullptr, -EINVAL}})
        EXPECT_EQ(level_from_string(text), value) << text;
    for (const auto &[value, text] : std::initializer_list<std::pair<int, const char *>>{
             {1, "low"}, {2, "2"}, {127, "127"}, {128, nullptr}, {-1, nullptr}}) {
        // A fresh owner for each row keeps it null when the value is out of range.
        OwnedString name;
        EXPECT_EQ(level_to_string_alloc(value, Out(name)), text ? 0 : -ERANGE);
        EXPECT_STREQ(name.get(), text);
        EXPECT_EQ(level_is_valid(value), text != nullptr);
    }
}

} // namespace
