/*
 * Checks the helpers that build, append to, replace, edit, compare and cut C strings. Functions
 * that return a new text go through text_of, which frees it; those that change a variable get an
 * owned one through InOut or Out. Appends are tried on a null, an empty and a filled text, and
 * again with failing allocations, where the old text must survive. Tables hold the cases of
 * functions with many edges, and the case-blind comparisons run under a Turkish locale.
 */
#include "basic/text/text-edit.h"

#include "tests/support/failing-allocations.h"
#include "tests/support/language.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>

namespace {

using std::string;

// The owned result as a value that prints itself.
string text_of(char *owned) {
    // Takes over the block, which is freed on return after its bytes were copied. Null gets a name
    // of its own because it must not pass for an empty text.
    OwnedString text(owned);
    return text ? text.get() : "(null)";
}

TEST(TextEdit, NewTexts) {
    EXPECT_EQ(text_of(strnappend(nullptr, nullptr, 3)), "");
    EXPECT_EQ(text_of(strnappend(nullptr, "abc", 2)), "ab");
    // The number limits the second text alone, so the first stays whole even when it is longer.
    EXPECT_EQ(text_of(strnappend("abc", nullptr, 2)), "abc");
    EXPECT_EQ(text_of(strnappend("abc", "def", 2)), "abcde");
    // The null in the middle is left out and doesn't end the list.
    EXPECT_STREQ(strjoin("a", nullptr, "b").get(), "ab");
    EXPECT_EQ(text_of(strjoin_real(nullptr, nullptr)), "");
    EXPECT_EQ(text_of(strrep("ab", 3)), "ababab");
    EXPECT_EQ(text_of(strrep("ab", 0)), "");
    EXPECT_EQ(text_of(strdupspn("aabc", "ab")), "aab");
    // A null set of characters is an empty one: nothing is accepted here, while strdupcspn below
    // finds nothing to stop at and copies the whole text.
    EXPECT_EQ(text_of(strdupspn("aabc", nullptr)), "");
    EXPECT_EQ(text_of(strdupcspn("aabc", "c")), "aab");
    EXPECT_EQ(text_of(strdupcspn("aabc", nullptr)), "aabc");
    EXPECT_EQ(text_of(strdupcspn(nullptr, "a")), "");
    EXPECT_STREQ(format_text("%s-%03i", "a", 7).get(), "a-007");
}

TEST(TextEdit, Replacing) {
    // The search goes from left to right and continues behind each match, so "aaa" has one "aa"
    // and becomes "ba". An empty old text matches nowhere, and a null text stays null.
    for (const auto &[text, old_text, new_text, result] : std::initializer_list<const char *[4]> {
             {"aXbXc", "X", "--", "a--b--c"}, {"XX", "X", "", ""}, {"aaa", "aa", "b", "ba"},
                 {"abc", "", "x", "abc"}, {"abc", "abcd", "x", "abc"}, {
                 nullptr, "a", "b", "(null)"
             }
         })
        EXPECT_EQ(text_of(strreplace(text, old_text, new_text)), result) << result;
}

TEST(TextEdit, SplitPair) {
    OwnedString left, right;
    // The first separator splits; a later one stays in the right half. No separator in the text,
    // or an empty one, is an error.
    EXPECT_EQ(split_pair("a==b==c", "==", Out(left), Out(right)), 0);
    EXPECT_STREQ(left.get(), "a");
    EXPECT_STREQ(right.get(), "b==c");
    EXPECT_EQ(split_pair("ab", "=", Out(left), Out(right)), -EINVAL);
    EXPECT_EQ(split_pair("ab", "", Out(left), Out(right)), -EINVAL);
}

TEST(TextEdit, BytesToText) {
    struct {
        const char *bytes;
        // Counts a closing NUL if there is one, so "ab\0" has 3. Only a NUL at the very end can be
        // accepted: "a\0b" and "\0\0" fail in every mode.
        size_t length;
        // Indexed by the mode. Null means -EINVAL with the output left null.
        const char *results[3]; // refuse, allow, require
    } cases[] = {
        {"ab\0", 3, {nullptr, "ab", "ab"}},
        {"ab", 2, {"ab", "ab", nullptr}},
        {"a\0b", 3, {nullptr, nullptr, nullptr}},
        {"", 0, {"", "", nullptr}},
        {"\0", 1, {nullptr, "", ""}},
        {"\0\0", 2, {nullptr, nullptr, nullptr}},
    };
    for (const auto &c : cases)
        for (int mode = 0; mode < 3; mode++) {
            // New for each mode, so that a text from the mode before can't hide a missing result.
            OwnedString text;
            EXPECT_EQ(make_cstring(c.bytes, c.length, MakeCstringMode(mode), Out(text)),
                      c.results[mode] ? 0 : -EINVAL);
            EXPECT_STREQ(text.get(), c.results[mode]) << mode;
        }
    // A mode out of range ends the process instead of returning an error.
    EXPECT_DEATH(make_cstring("", 0, _MAKE_CSTRING_MODE_MAX, nullptr), "");
}

TEST(TextEdit, AppendingInPlace) {
    for (const char *start : {static_cast<const char *>(nullptr), "", "x"}) {
        // No separator goes before the first word if there is no text yet; null and "" behave
        // alike in this.
        const string before = or_empty(start), separator = before.empty() ? "" : ", ";
        OwnedString text(start ? strdup(start) : nullptr);
        // An empty word still gets its separator, which gives the two commas in a row. The
        // returned pointer is the new end, where a caller could go on writing.
        char *end = strextend_with_separator(InOut(text), ", ", "a", "", "b");
        EXPECT_EQ(text.get(), before + separator + "a, , b");
        EXPECT_EQ(end, text.get() + strlen(text.get()));

        text.reset(start ? strdup(start) : nullptr);
        // The width of 100 makes 99 zeros and a 1.
        EXPECT_EQ(strextendf_with_separator(InOut(text), ", ", "%0100i", 1), 0);
        EXPECT_EQ(text.get(), before + separator + string(99, '0') + "1");
        const string once = text.get();
        // The text is an argument of its own append, so it has to be read before its block is
        // moved or overwritten. The copy in once keeps what it was.
        EXPECT_EQ(strextendf(InOut(text), "%s", text.get()), 0);
        EXPECT_EQ(text.get(), once + once);

        text.reset(start ? strdup(start) : nullptr);
        // Appending nothing still turns a null variable into an empty text, so a caller can use
        // the result as a string.
        EXPECT_TRUE(strextendn(InOut(text), nullptr, 0));
        EXPECT_EQ(text.get(), before);
        EXPECT_TRUE(strextendn(InOut(text), "abc", 2));
        // SIZE_MAX takes the text up to its NUL.
        EXPECT_TRUE(strextendn(InOut(text), "cd", SIZE_MAX));
        EXPECT_EQ(text.get(), before + "abcd");
    }
}

TEST(TextEdit, AFailedAppendChangesNothing) {
    // Runs one append with allocations failing in turn. The lambdas that return a pointer or 1 map
    // it to 0 or -ENOMEM first, so that one check fits them all.
    const auto unchanged_unless = [](int (*append)(char **text), const char *done) {
        for (FailingAllocation nth; nth.again();) {
            OwnedString text(strdup("old"));
            // The starting copy can be what failed; such a round says nothing about the append.
            if (!text)
                continue;
            const int r = append(InOut(text));
            EXPECT_TRUE(r == 0 || (r == -ENOMEM && nth.failed())) << done;
            EXPECT_STREQ(text.get(), r < 0 ? "old" : done);
        }
    };
    unchanged_unless([](char **text) { return strextend_with_separator(text, " ", "a", "b") ? 0 : -ENOMEM; },
                     "old a b");
    unchanged_unless([](char **text) { return strextendn(text, "0123456789", 10) ? 0 : -ENOMEM; },
                     "old0123456789");
    unchanged_unless([](char **text) { return strextendf_with_separator(text, "+", "%i", 5); }, "old+5");
    // Growing changes the size of the block and not the text, so success also reads "old".
    unchanged_unless([](char **text) { return strgrowpad0(text, 100); }, "old");
    unchanged_unless([](char **text) { return free_and_strdup(text, "new") == 1 ? 0 : -ENOMEM; }, "new");
}

TEST(TextEdit, ReplacingAVariable) {
    OwnedString text;
    // The result is 1 if the variable changed and 0 if it already held the same, null to null
    // included.
    EXPECT_EQ(free_and_strdup(InOut(text), nullptr), 0);
    EXPECT_EQ(free_and_strdup(InOut(text), "abc"), 1);
    const char *before = text.get();
    EXPECT_EQ(free_and_strdup(InOut(text), "abc"), 0);
    // The first three bytes of "abcdef" equal the current "abc", so the block stays where it is
    // and pointers into it stay good.
    EXPECT_EQ(free_and_strndup(InOut(text), "abcdef", 3), 0);
    EXPECT_EQ(text.get(), before);
    EXPECT_EQ(free_and_strndup(InOut(text), "abcdef", 2), 1);
    EXPECT_STREQ(text.get(), "ab");
    // The current "ab" is only the beginning of the new "abc"; comparing just its length would
    // wrongly find them equal.
    EXPECT_EQ(free_and_strndup(InOut(text), "abcdef", 3), 1);
    EXPECT_STREQ(text.get(), "abc");
    EXPECT_EQ(free_and_strdup(InOut(text), nullptr), 1);
    EXPECT_EQ(text.get(), nullptr);

    EXPECT_EQ(strgrowpad0(InOut(text), 4), 0);
    strcpy(text.get(), "ab");
    EXPECT_EQ(strgrowpad0(InOut(text), 8), 0);
    // Growing keeps the old bytes and fills the new ones with zeros, which is why all eight can be
    // compared.
    EXPECT_EQ(memcmp(text.get(), "ab\0\0\0\0\0\0", 8), 0);
}

TEST(TextEdit, EditingInPlace) {
    // The edits write into the text, so a literal has to be copied first. The string is built from
    // the pointer that the edit returns, before the copy is freed.
    const auto edited = [](const char *text, auto edit) {
        OwnedString copy(strdup(text));
        return string(edit(copy.get()));
    };
    // A null set stands for white space, here and in delete_trailing_chars.
    EXPECT_EQ(edited(" a b\t", [](char *t) { return delete_chars(t, nullptr); }), "ab");
    EXPECT_EQ(edited("abcabc", [](char *t) { return delete_chars(t, "ac"); }), "bb");
    EXPECT_EQ(edited("abcc", [](char *t) { return delete_trailing_chars(t, "bc"); }), "a");
    EXPECT_EQ(edited(" \n ", [](char *t) { return delete_trailing_chars(t, nullptr); }), "");
    EXPECT_EQ(edited(" a b \r\n", strstrip), "a b");
    // Cuts at the first line break of either kind, not just at the end: what follows the "\r" is
    // lost as well.
    EXPECT_EQ(edited("ab\rc\n", truncate_nl), "ab");
    EXPECT_EQ(edited("abc", [](char *t) { return strshorten(t, 2); }), "ab");
    EXPECT_EQ(edited("abc", [](char *t) { return strshorten(t, SIZE_MAX); }), "abc");
    // The bytes of "Ä" are outside ASCII and stay as they are, in both directions.
    EXPECT_EQ(edited("AbÄ", ascii_strlower), "abÄ");
    EXPECT_EQ(edited("abä", ascii_strupper), "ABä");
    EXPECT_EQ(edited("ABC", [](char *t) { return ascii_strlower_n(t, 2); }), "abC");
    EXPECT_EQ(edited("a/b/", [](char *t) { return string_replace_char(t, '/', '-'); }), "a-b-");
    EXPECT_EQ(edited("secret", string_erase), "");
    EXPECT_EQ(delete_chars(nullptr, nullptr), nullptr);
    EXPECT_EQ(strstrip(nullptr), nullptr);
}

// In Turkish "I" and "i" are two letters.
TEST(TextEdit, CaseIsThatOfAsciiInAnyLanguage) {
    const Language turkish("tr_TR");
    if (!turkish)
        GTEST_SKIP() << "this machine can't make locales";
    EXPECT_TRUE(strcaseeq("EINVAL", "einval"));
    // One text being the beginning of the other isn't enough, whichever comes first.
    EXPECT_FALSE(strcaseeq("EINVAL", "einva") || strcaseeq("einva", "EINVAL") || strcaseeq("a", nullptr));
    EXPECT_STREQ(startswith_no_case("Info: i", "INFO"), ": i");
    EXPECT_EQ(startswith_no_case("Inf", "info"), nullptr);
    // Returns the place in the searched text, so the ending keeps its own capitals.
    EXPECT_STREQ(endswith_no_case("A.INI", ".ini"), ".INI");
    EXPECT_EQ(fnmatch_no_case("[I-J]N*", "intranet"), 1);
    // A pattern has to cover the whole text; without a star "IN" matches no longer word.
    EXPECT_EQ(fnmatch_no_case("IN", "intranet"), 0);
}

TEST(TextEdit, Comparing) {
    EXPECT_EQ(ascii_strcasecmp_n("aBc", "AbD", 2), 0);
    EXPECT_LT(ascii_strcasecmp_n("aBc", "AbD", 3), 0);
    // Bytes compare as unsigned: 0xff comes after "a" even where char is signed.
    EXPECT_GT(ascii_strcasecmp_n("\xff", "a", 1), 0);
    // With equal beginnings the shorter text is the smaller.
    EXPECT_EQ(ascii_strcasecmp_nn("AB", 2, "abc", 3), -1);
    EXPECT_EQ(ascii_strcasecmp_nn("AB", 2, "ab", 2), 0);
    EXPECT_TRUE(chars_intersect("abc", "xc"));
    EXPECT_FALSE(chars_intersect("abc", ""));
    EXPECT_TRUE(streq_skip_trailing_chars("ab  ", "ab\n", nullptr));
    // Only trailing characters are skipped, so the space before "c" still counts.
    EXPECT_FALSE(streq_skip_trailing_chars("ab ", "ab c", nullptr));
    EXPECT_TRUE(streq_skip_trailing_chars("ab//", "ab", "/"));
    EXPECT_TRUE(streq_skip_trailing_chars(nullptr, nullptr, nullptr));
    EXPECT_FALSE(streq_skip_trailing_chars(nullptr, "", nullptr));
    EXPECT_EQ(strspn_from_end("abcc", "c"), 2u);
    EXPECT_EQ(strspn_from_end("cc", "c"), 2u);
    EXPECT_EQ(strspn_from_end(nullptr, "c"), 0u);

    EXPECT_STREQ(first_word("foo\t\tbar", "foo"), "bar");
    EXPECT_STREQ(first_word("foo", "foo"), "");
    // The word must end at white space or at the end of the text; in "foo" an "o" follows "fo".
    EXPECT_EQ(first_word("foo\t\tbar", "fo"), nullptr);
    // An empty word matches without skipping any white space.
    EXPECT_STREQ(first_word(" foo", ""), " foo");
    // "b=" also occurs inside "ab=1", but only the beginning of a line counts. The result runs to
    // the end of the text, not of the line.
    EXPECT_STREQ(find_line_startswith("ab=1\nb=2\n", "b="), "2\n");
    EXPECT_EQ(find_line_startswith("ab=1\n", "b="), nullptr);
    // The first prefix that fits wins: "ab" leaves "c", where "a" would have left "bc".
    const char *const prefixes[] = {"x", "ab", "a", nullptr};
    EXPECT_STREQ(startswith_strv("abc", prefixes), "c");
    EXPECT_EQ(startswith_strv("abc", nullptr), nullptr);
}

TEST(TextEdit, EditDistance) {
    // Swapping two neighbours costs 1, like adding, dropping or changing a character. A swapped
    // pair isn't edited again, so "ca" to "abc" costs 3 and not the 2 of a swap with an insertion
    // between. Null counts as empty.
    for (const auto &[a, b, distance] :
         std::initializer_list<std::tuple<const char *, const char *, ssize_t>>{{"ab", "ba", 1},
                                                                                {"flaw", "lawn", 2},
                                                                                {nullptr, "abc", 3},
                                                                                {"", nullptr, 0},
                                                                                {"kitten", "sitting", 3},
                                                                                {"ca", "abc", 3},
                                                                                {"restart", "restrat", 1},
                                                                                {"a", "b", 1}}) {
        // Asked both ways round, since the distance must not depend on the order.
        EXPECT_EQ(strlevenshtein(a, b), distance) << or_empty(a) << " " << or_empty(b);
        EXPECT_EQ(strlevenshtein(b, a), distance) << or_empty(b) << " " << or_empty(a);
    }
}

TEST(TextEdit, SafetyOfEveryByte) {
    // Starts at 1 because a zero byte would end the text.
    for (int byte = 1; byte < 256; byte++) {
        const char text[] = {'a', static_cast<char>(byte), 0};
        const bool control = byte < 32 || byte == 127;
        EXPECT_EQ(string_has_cc(text, nullptr), control) << byte;
        EXPECT_EQ(string_has_cc(text, "\t\n"), control && byte != '\t' && byte != '\n') << byte;
        // Quotes and the backslash are unsafe besides control characters. Bytes from 128 up pass,
        // even alone.
        EXPECT_EQ(string_is_safe(text), !control && !strchr("\"'\\", byte)) << byte;
    }
    EXPECT_TRUE(string_is_safe(""));
    EXPECT_FALSE(string_is_safe(nullptr));
}

TEST(TextEdit, Versions) {
    EXPECT_TRUE(version_is_valid("1.2-3_a,+"));
    EXPECT_FALSE(version_is_valid(""));
    EXPECT_FALSE(version_is_valid("1~2"));
    EXPECT_FALSE(version_is_valid("1/2"));
    EXPECT_TRUE(version_is_valid_versionspec("1.2-3~rc^a"));
    // The two rules differ both ways: this one takes "~" and "^" but refuses the "_" that
    // version_is_valid accepts.
    EXPECT_FALSE(version_is_valid_versionspec("1_2"));
    EXPECT_FALSE(version_is_valid_versionspec(nullptr));
}

TEST(TextEdit, Lines) {
    // The result is 1 if another line follows; a final newline starts none, so "a\n" gives 0. An
    // index past the last line gives an empty text. A lone line without a newline gives null at
    // index 0 instead of a copy.
    for (const auto &[text, index, line, more] :
         std::initializer_list<std::tuple<const char *, size_t, const char *, int>>{{"a\nb", 0, "a", 1},
                                                                                    {"a\nb", 1, "b", 0},
                                                                                    {"a\nb", 2, "", 0},
                                                                                    {"a\nb", 3, "", 0},
                                                                                    {"a\n", 0, "a", 0},
                                                                                    {"a\n", 1, "", 0},
                                                                                    {"a", 0, nullptr, 0},
                                                                                    {"a", 1, "", 0},
                                                                                    {"\n\nc\n", 1, "", 1},
                                                                                    {"\n\nc\n", 2, "c", 0}}) {
        OwnedString found;
        EXPECT_EQ(string_extract_line(text, index, Out(found)), more) << text << index;
        EXPECT_STREQ(found.get(), line) << text << index;
    }
    // The result is 1 only if more than newlines was cut: "\n\n" cut to one line gives 0. Newlines
    // at the end of what is kept go too, so two lines of "a\n\nb" leave "a".
    for (const auto &[text, max, kept, cut] :
         std::initializer_list<std::tuple<const char *, size_t, const char *, int>>{
             {"a\n\nb", 2, "a", 1},
             {"a\n", 5, "a", 0},
             {"a\nb", 2, "a\nb", 0},
             {"a\nb", 1, "a", 1},
             {"a", 0, "", 1},
             {"\n\n", 1, "", 0},
             {"a\n\nb\n", 3, "a\n\nb", 0}}) {
        OwnedString shorter;
        EXPECT_EQ(string_truncate_lines(text, max, Out(shorter)), cut) << text << max;
        EXPECT_STREQ(shorter.get(), kept) << text << max;
    }
}

} // namespace
