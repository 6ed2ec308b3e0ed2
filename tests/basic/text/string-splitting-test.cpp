/*
 * Checks how texts are split into string vectors: by words, by lines, by colon pairs and as path
 * lists, and how a word is looked up. The calls write into an OwnedStrings, which strings_of()
 * copies into standard strings for comparison. Most calls return the number of entries or a
 * negative error.
 */
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace {

using std::string;
using Strings = std::vector<string>;

Strings strings_of(const OwnedStrings &vector) {
    Strings strings;
    for (const char *text : each_string(vector))
        strings.push_back(text);
    return strings;
}

TEST(StringVector, Splitting) {
    struct {
        const char *text, *separators;
        ExtractFlags flags;
        Strings words;
    } cases[] = {
        {"a  b", nullptr, {}, {"a", "b"}},
        {"a  b", nullptr, EXTRACT_DONT_COALESCE_SEPARATORS, {"a", "", "b"}},
        {"", nullptr, {}, {}},
        {"'a b' c", nullptr, EXTRACT_UNQUOTE, {"a b", "c"}},
    };
    for (const auto &c : cases) {
        OwnedStrings words;
        EXPECT_EQ(strv_split(Out(words), c.text, c.separators, c.flags), int(c.words.size())) << c.text;
        // Splitting an empty text gives an empty vector, not a null one.
        EXPECT_TRUE(words);
        EXPECT_EQ(strings_of(words), c.words);
    }
    OwnedStrings words;
    // Without flags, quotes and backslashes are ordinary characters, even unclosed or at the end.
    // With EXTRACT_UNQUOTE an open quote is an error.
    EXPECT_EQ(strv_split(Out(words), "dev\\x2dsda 'b\\"), 2);
    EXPECT_EQ(strings_of(words), Strings({"dev\\x2dsda", "'b\\"}));
    EXPECT_EQ(strv_split(Out(words), "'a", nullptr, EXTRACT_UNQUOTE), -EINVAL);
    // The final newline ends the last line and does not begin an empty one.
    EXPECT_EQ(strv_split_newlines_full(Out(words), "a\nb\n", {}), 2);
    EXPECT_EQ(strings_of(words), Strings({"a", "b"}));
    EXPECT_EQ(strv_split_newlines_full(Out(words), "a\n\nb\n", EXTRACT_DONT_COALESCE_SEPARATORS), 3);
    EXPECT_EQ(strings_of(words), Strings({"a", "", "b"}));
    // With true, entries already present are skipped: "b" is there, so only "c" is added, and the
    // new length 4 is returned.
    EXPECT_EQ(strv_split_and_extend_full(InOut(words), "b:c", ":", true, {}), 4);
    EXPECT_EQ(strings_of(words), Strings({"a", "", "b", "c"}));
}

TEST(StringVector, ColonPairs) {
    OwnedStrings pairs;
    // Pairs lie flat, two entries each, so three words give 6. A missing second half is stored as
    // "" to keep the rhythm of two.
    EXPECT_EQ(strv_split_colon_pairs(Out(pairs), "a:b c 'd e:f'"), 6);
    EXPECT_EQ(strings_of(pairs), Strings({"a", "b", "c", "", "d e", "f"}));
    EXPECT_EQ(strv_split_colon_pairs(Out(pairs), "a:b:c"), -EINVAL);
    EXPECT_EQ(strv_split_colon_pairs(Out(pairs), ""), 0);
    EXPECT_TRUE(pairs);
}

TEST(StringVector, ContainsWord) {
    const char *const words[] = {"b", "c", nullptr};
    const char *found = nullptr;
    EXPECT_EQ(string_contains_word_strv("a,b", ",", words, &found), 1);
    // The result points at the vector's own entry, not at a copy.
    EXPECT_EQ(found, words[0]);
    // Null means whitespace separators, so "a,b" is a single word that matches nothing.
    EXPECT_EQ(string_contains_word_strv("a,b", nullptr, words, &found), 0);
}

TEST(StringVector, SplitPaths) {
    // Relative parts are completed from the working directory, so it must be known. With "/" the
    // final "." becomes "/", and the empty part between the colons is dropped.
    ASSERT_EQ(chdir("/"), 0);
    OwnedStrings list;
    EXPECT_EQ(path_split_and_make_absolute("a/./b::/c//:.", Out(list)), 0);
    EXPECT_STREQ(strv_join(list.get(), ":").get(), "/a/b:/c:/");
}

} // namespace
