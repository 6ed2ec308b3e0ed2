/*
 * Splits text into words under many combinations of separators and flags and compares what comes
 * out. The table test goes through all_words(), which moves one cursor along the text until the
 * words end or the syntax is bad. The other tests look at what a list of words can't show: where
 * the cursor stands after a call, that several outputs are filled together or left alone, and what
 * is printed for a bad configuration value. Words come back as heap memory that the tests have to
 * free.
 */
#include "basic/text/word-split.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"

#include <errno.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

using std::string;
using std::vector;

namespace {

// All words, then "!" for bad syntax, then what was left of the text behind a "|" where the end wasn't
// reached.
vector<string> all_words(const char *text, const char *separators, ExtractFlags flags) {
    vector<string> words;
    const char *rest = text;
    // The bound ends the loop even if the cursor stops moving. Nine words are more than any row
    // expects, so the comparison then fails instead of the test hanging.
    for (int i = 0; i < 9; i++) {
        char *word = nullptr;
        const int r = extract_first_word(&rest, &word, separators, flags);
        if (r <= 0) {
            // Without a word there must be nothing to free. A result of 0 also means that the
            // cursor has become null, while after an error it may still point into the text.
            EXPECT_EQ(word, nullptr) << text;
            EXPECT_TRUE(r < 0 || !rest) << text;
            if (r < 0)
                words.push_back("!");
            return words;
        }
        // The vector copies the characters before the temporary OwnedString frees the word at the
        // end of the statement.
        words.push_back(OwnedString(word).get());
        // The separators stay in front of the rest here, so one word is enough to show the effect:
        // "a:::b" gives "a" and "|:::b". In "::a" the leading ones are skipped and nothing is
        // left, so no "|" entry follows.
        if (flags & EXTRACT_RETAIN_SEPARATORS) {
            if (rest)
                words.push_back(string("|") + rest);
            return words;
        }
    }
    return words;
}

TEST(ExtractFirstWord, Flags) {
    const ExtractFlags none{}, each = EXTRACT_DONT_COALESCE_SEPARATORS, unquote = EXTRACT_UNQUOTE,
                               keep = EXTRACT_KEEP_QUOTE, relax = EXTRACT_RELAX, c = EXTRACT_CUNESCAPE,
                               lenient = EXTRACT_UNESCAPE_RELAX, protect = EXTRACT_UNESCAPE_SEPARATORS,
                               raw = EXTRACT_RETAIN_ESCAPE, stay = EXTRACT_RETAIN_SEPARATORS;
    // Null selects the default separators; the first row shows that space, tab and newline are
    // among them.
    const char *const blanks = nullptr;
    struct {
        const char *text, *separators;
        ExtractFlags flags;
        vector<string> words;
    } cases[] = {
        {" foo \t bar\n", blanks, none, {"foo", "bar"}},
        {"", blanks, none, {}},
        {"  ", blanks, none, {}},
        {"'a b' c", blanks, none, {"'a", "b'", "c"}},
        {"a,,b", ",", none, {"a", "b"}},

        {"a,,b", ",", each, {"a", "", "b"}},
        {",a,", ",", each, {"", "a", ""}},
        {"", ",", each, {""}},
        {"'a", "'", each | unquote, {"", "a"}},

        {"'a b' c\"d 'e\"f ''", blanks, unquote, {"a b", "cd 'ef", ""}},
        {"'a b' c\"d 'e\"f ''", blanks, keep, {"'a b'", "c\"d 'e\"f", "''"}},
        {"x 'abc", blanks, unquote, {"x", "!"}},
        {"'abc", blanks, unquote | relax, {"abc"}},
        {"'abc", blanks, keep | relax, {"'abc"}},
        {"'a\\'b'", blanks, unquote, {"a'b"}},

        {"a\\bc\\ d", blanks, none, {"abc d"}},
        {"abc\\", blanks, none, {"!"}},
        {"abc\\", blanks, lenient, {"abc\\"}},
        {"abc\\", blanks, relax, {"abc"}},
        {"'abc\\", blanks, unquote | lenient, {"!"}},
        {"'abc\\", blanks, unquote | lenient | relax, {"abc\\"}},
        {"\\", blanks, relax, {""}},
        {"a\\ b\\", blanks, raw, {"a\\", "b\\"}},
        {"'a\\' b", blanks, raw | unquote, {"a\\", "b"}},

        {"a\\n\\x41\\u00e9\\101",
         blanks,
         c,
         {"a\nA\xc3\xa9"
          "A"}},
        {"a\\x00", blanks, c, {"!"}},
        {"a\\x00 b", blanks, c | lenient, {"a\\x00", "b"}},
        {"a\\qb", blanks, c, {"!"}},
        {"a\\:b:c", ":", c, {"!"}},
        {"a\\:b:c\\\\", ":", c | protect, {"a:b", "c\\"}},
        {"a\\:b\\n", ":", protect, {"!"}},
        {"a\\:b\\n", ":", protect | lenient, {"a:b\\n"}},

        {"a:::b", ":", stay, {"a", "|:::b"}},
        {"::a", ":", stay, {"a"}},
        {":a", ":", stay | each, {"", "|:a"}},
    };
    for (const auto &test : cases)
        EXPECT_EQ(all_words(test.text, test.separators, test.flags), test.words)
            << test.text << " " << test.flags;
}

TEST(ExtractFirstWord, LeavesTheCursorBehindWhatItTook) {
    // The second word starts at offset 3, behind "a" and two blanks.
    const char *text = "a  b ", *rest = text;
    char *word;
    ASSERT_EQ(extract_first_word(&rest, &word), 1);
    free(word);
    EXPECT_EQ(rest, text + 3); // separators are taken along
    ASSERT_EQ(extract_first_word(&rest, &word), 1);
    free(word);
    EXPECT_EQ(rest, nullptr); // also the last ones
    // The variable still holds the freed address here, so the null check below proves that the
    // call sets it even when there is no word.
    EXPECT_EQ(extract_first_word(&rest, &word), 0);
    EXPECT_EQ(word, nullptr);

    // With ":" as separator the blank belongs to the word, so the scan reaches the unknown escape.
    // The cursor stops at offset 4, on the "q" behind the backslash.
    rest = text = "a b\\qc";
    EXPECT_EQ(extract_first_word(&rest, &word, ":", EXTRACT_CUNESCAPE), -EINVAL);
    EXPECT_EQ(rest, text + 4);
}

TEST(ExtractManyWords, FillsAllOrNothing) {
    for (FailingAllocation nth; nth.again();) {
        // No allocation can return the address of this local array, so a pointer that still equals
        // it was not written to.
        char unchanged[] = "", *a = unchanged, *b = unchanged, *c = unchanged;
        const char *rest = "one two";
        // The last null ends the variable argument list. There are three outputs for two words, so
        // the result is 2 and the third output becomes null.
        const int r = extract_many_words(&rest, nullptr, 0, &a, &b, &c, nullptr);
        if (nth.failed()) {
            EXPECT_EQ(r, -ENOMEM);
            EXPECT_TRUE(a == unchanged && b == unchanged && c == unchanged);
            continue;
        }
        EXPECT_EQ(r, 2);
        EXPECT_STREQ(OwnedString(a).get(), "one");
        EXPECT_STREQ(OwnedString(b).get(), "two");
        EXPECT_EQ(c, nullptr);
    }

    char unchanged[] = "", *a = unchanged, *b = unchanged;
    // "one" is complete before the open quote of "'two" is noticed, yet its output must stay
    // untouched as well.
    const char *rest = "one 'two";
    EXPECT_EQ(extract_many_words(&rest, nullptr, EXTRACT_UNQUOTE, &a, &b, nullptr), -EINVAL);
    EXPECT_TRUE(a == unchanged && b == unchanged);
}

TEST(ExtractFirstWord, WarnsWhereTheConfigurationIsWrong) {
    const struct {
        const char *text;
        int result;
        const char *word, *message;
    } cases[] = {
        {"a\\qb c", 1, "a\\qb", "x.conf:7: Ignoring unknown escape sequences: \"a\\qb\""},
        {"'a b", -EINVAL, nullptr, "x.conf:7: Unbalanced quoting, ignoring: \"whole value\""},
        {"a\\nb", 1, "a\nb", ""},
        {"", 0, nullptr, ""},
    };
    // The messages have to go to standard error, since that is what gets captured below.
    ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
    for (const auto &c : cases) {
        const char *rest = c.text;
        OwnedString word;
        testing::internal::CaptureStderr();
        const int r =
            extract_first_word_and_warn(&rest, Out(word), nullptr, EXTRACT_UNQUOTE | EXTRACT_CUNESCAPE,
                                        "x.service", "x.conf", 7, "whole value");
        const string printed = testing::internal::GetCapturedStderr();
        EXPECT_EQ(r, c.result) << c.text;
        EXPECT_STREQ(word.get(), c.word);
        EXPECT_THAT(printed, testing::HasSubstr(c.message));
        // An empty string is a substring of everything, so the check above can't tell whether a
        // good value stays silent. This one does.
        EXPECT_EQ(printed.empty(), !*c.message) << printed;
    }
}

} // namespace
