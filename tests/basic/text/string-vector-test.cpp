/*
 * Checks the NULL-ended vectors of strings: building, iterating, searching, changing, joining and
 * packing them into one block of NUL-ended strings. Results are mostly turned into a std::vector
 * by strings_of, so that a mismatch prints readable words. The calls that change a vector are rows
 * of one table, run by a single parameterized test that also makes allocations fail. Calls that
 * return pointers into a vector are compared by address where the identity of the element matters.
 */
#include "basic/text/string-vector.h"

#include "tests/support/failing-allocations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using std::string;
using Strings = std::vector<string>;

// Copies the words, so the result stays good after the vector is freed. The overload below only
// borrows from the owner, which may be a temporary.
Strings strings_of(strv_view vector) {
    Strings strings;
    for (const char *text : each_string(vector))
        strings.push_back(text);
    return strings;
}
Strings strings_of(const OwnedStrings &vector) { return strings_of(vector.get()); }

TEST(StringVector, NewVectorsAndIteration) {
    const char *absent = nullptr;
    // A null argument is left out and doesn't end the vector, so "b" after it still arrives.
    EXPECT_EQ(strings_of(strv_new("a", absent, "b")), Strings({"a", "b"}));
    // The function beneath needs the closing nullptr; a left-out entry must be STRV_IGNORE,
    // because a null there would end the list before "b".
    OwnedStrings vector(strv_new_internal("a", STRV_IGNORE, "b", nullptr));
    EXPECT_EQ(strings_of(vector), Strings({"a", "b"}));
    EXPECT_EQ(strv_length(strv_new().get()), 0u);
    EXPECT_EQ(strings_of(OwnedStrings(strv_copy_n(vector.get(), 1))), Strings({"a"}));
    EXPECT_TRUE(strv_copy(nullptr)); // empty, but there
    EXPECT_EQ(strv_length(nullptr), 0u);
    EXPECT_EQ(strings_of(strv_skip(vector.get(), 1)), Strings({"b"}));
    // Skipping past the end stops at the end and gives an empty vector, while a null vector stays
    // null.
    EXPECT_EQ(strings_of(strv_skip(vector.get(), 5)), Strings());
    EXPECT_EQ(strv_skip(nullptr, 5), nullptr);

    string pairs;
    for (auto [name, value] : each_pair(vector))
        pairs += string(name) + "=" + value;
    EXPECT_EQ(pairs, "a=b");
}

TEST(StringVector, Searching) {
    const char *const words[] = {"foo", "Bar", "foobar", nullptr}, *const others[] = {"x", "Bar", nullptr};
    // EXPECT_EQ compares the addresses of two char pointers, so the element itself must come back
    // and not an equal text.
    EXPECT_EQ(strv_find(words, "Bar"), words[1]);
    EXPECT_EQ(strv_find(words, "bar"), nullptr);
    EXPECT_EQ(strv_find_case(words, "bar"), words[1]);
    EXPECT_EQ(strv_find_prefix(words, "foob"), words[2]);
    // Gives the rest behind the prefix, "foobar" without "foob", where strv_find_prefix gives the
    // whole element.
    EXPECT_STREQ(strv_find_startswith(words, "foob"), "ar");
    EXPECT_EQ(strv_find(nullptr, "a"), nullptr);
    EXPECT_TRUE(strv_overlap(words, others));
    EXPECT_FALSE(strv_overlap(words, nullptr));
    EXPECT_TRUE(strv_is_uniq(words));

    size_t index;
    const char *const patterns[] = {"a*", "f?o", nullptr};
    // "foo" fails "a*" and matches "f?o", so the index is that of the second pattern. Without a
    // match the index is set to SIZE_MAX, not left as it was.
    EXPECT_TRUE(strv_fnmatch_full(patterns, "foo", 0, &index));
    EXPECT_EQ(index, 1u);
    EXPECT_FALSE(strv_fnmatch_full(patterns, "bar", 0, &index));
    EXPECT_EQ(index, SIZE_MAX);

    const char *const a[] = {"a", nullptr}, *const ab[] = {"a", "b", nullptr}, *const empty[] = {nullptr};
    // When one vector is the beginning of the other, the shorter is the smaller. Null counts as
    // empty, and in the last check "x" against "a" decides before any length does.
    EXPECT_EQ(strv_compare(a, ab), -1);
    EXPECT_EQ(strv_compare(ab, a), 1);
    EXPECT_EQ(strv_compare(empty, nullptr), 0);
    EXPECT_GT(strv_compare(others, ab), 0);
}

// Every call that changes a vector: what it makes of "a, b", and that a failure leaves "a, b" and nothing
// else behind.
struct Change {
    const char *name;
    int (*change)(strv *vector);
    // The words expected after success; after a failure the test expects the starting "a", "b"
    // instead.
    Strings result;
};
class ChangedVector : public testing::TestWithParam<Change> {};

// "b" is already in the vector under test and "c" comes twice, so filtering has to drop both kinds
// of duplicate: four words become a, b, c.
const char *const more[] = {"b", "c", "c", nullptr};

INSTANTIATE_TEST_SUITE_P(
    , ChangedVector,
    testing::Values(
        Change{"extend", [](strv *v) { return strv_extend(v, "c"); }, {"a", "b", "c"}},
        Change{"extend_nothing", [](strv *v) { return strv_extend(v, nullptr); }, {"a", "b"}},
        Change{"consume",
               [](strv *v) {
                   char *c = strdup("c");
                   // strv_consume takes over c whether it succeeds or fails, so c isn't freed
                   // here. strv_insert further down differs: after a failure x still belongs to
                   // the caller.
                   return c ? strv_consume(v, c) : -ENOMEM;
               },
               {"a", "b", "c"}},
        Change{"consume_pair",
               [](strv *v) {
                   char *c = strdup("c");
                   // The null half of the pair is skipped, so just one word is added.
                   return c ? strv_consume_pair(v, c, nullptr) : -ENOMEM;
               },
               {"a", "b", "c"}},
        Change{"assignment", [](strv *v) { return strv_extend_assignment(v, "N", "1"); }, {"a", "b", "N=1"}},
        Change{"extend_n", [](strv *v) { return strv_extend_n(v, "x", 3); }, {"a", "b", "x", "x", "x"}},
        Change{"extend_strv",
               [](strv *v) { return strv_extend_strv(v, more, false); },
               {"a", "b", "b", "c", "c"}},
        Change{"extend_filtered", [](strv *v) { return strv_extend_strv(v, more, true); }, {"a", "b", "c"}},
        Change{"extend_itself", [](strv *v) { return strv_extend_strv(v, *v, false); }, {"a", "b", "a", "b"}},
        Change{"prepend", [](strv *v) { return strv_prepend(v, "x"); }, {"x", "a", "b"}},
        Change{"extend_front", [](strv *v) { return strv_extend_front(v, "x"); }, {"x", "a", "b"}},
        Change{"insert",
               [](strv *v) {
                   char *x = strdup("x");
                   const int r = x ? strv_insert(v, 1, x) : -ENOMEM;
                   // Only a failed insert leaves x here; after success the vector owns it and
                   // freeing it would leave a dangling element.
                   if (r < 0)
                       free(x);
                   return r;
               },
               {"a", "x", "b"}}),
    [](const auto &info) { return info.param.name; });

TEST_P(ChangedVector, WholeOrNotAtAll) {
    for (FailingAllocation nth; nth.again();) {
        OwnedStrings vector = strv_new("a", "b");
        // The failing allocation may be one of strv_new itself. Then there is nothing to change,
        // and the next round goes on.
        if (!vector)
            continue;
        const int r = GetParam().change(InOut(vector));
        EXPECT_EQ(strings_of(vector), r < 0 ? Strings({"a", "b"}) : GetParam().result);
        EXPECT_TRUE(nth.failed() ? r == -ENOMEM : r >= 0) << r;
    }
}

TEST(StringVector, AppendingCounts) {
    OwnedStrings vector;
    size_t length = 0;
    // Each copy is handed over to the vector. The length is passed along and must be kept up to
    // date by the call, as the check against strv_length shows.
    for (int i = 0; i < 1000; i++)
        ASSERT_EQ(strv_push_with_size(InOut(vector), &length, strdup("x")), 0);
    EXPECT_EQ(length, 1000u);
    EXPECT_EQ(strv_length(vector.get()), 1000u);
    // SIZE_MAX says that the length isn't known: the call counts the 1000 words itself and stores
    // 1001 after adding one.
    length = SIZE_MAX;
    EXPECT_EQ(strv_extend_with_size(InOut(vector), &length, "y"), 0);
    EXPECT_EQ(length, 1001u);
    // The result counts the words really added: "b" and one "c", then none when both are there
    // already.
    EXPECT_EQ(strv_extend_strv(InOut(vector), more, true), 2);
    EXPECT_EQ(strv_extend_strv(InOut(vector), more, true), 0);
    EXPECT_EQ(strv_extendf(InOut(vector), "%i", 5), 0);
    // The x's take 0 to 999, "y" 1000, "b" 1001 and "c" 1002, so the formatted word is at 1003.
    EXPECT_STREQ(vector[1003], "5");
}

TEST(StringVector, EditingInPlace) {
    // Every step works on what the one before left in the same block, so their order matters.
    // Removing duplicates keeps the first of each word: c, a, c, b, a becomes c, a, b.
    OwnedStrings vector = strv_new("c", "a", "c", "b", "a");
    EXPECT_EQ(strings_of(strv_uniq(vector.get())), Strings({"c", "a", "b"}));
    EXPECT_EQ(strings_of(strv_sort(vector.get())), Strings({"a", "b", "c"}));
    EXPECT_EQ(strings_of(strv_reverse(vector.get())), Strings({"c", "b", "a"}));
    EXPECT_EQ(strings_of(strv_remove(vector.get(), "b")), Strings({"c", "a"}));
    EXPECT_EQ(strv_uniq(nullptr), nullptr);
    EXPECT_EQ(strv_remove(nullptr, "a"), nullptr);
}

TEST(StringVector, Joining) {
    // The empty first word still counts: it gets its prefix and is followed by a separator, hence
    // the leading space in the first result.
    const char *const words[] = {"", "a:b", "c", nullptr};
    const auto joined = [&](const char *separator, const char *prefix, bool escape) {
        return string(OwnedString(strv_join_full(words, separator, prefix, escape)).get());
    };
    EXPECT_EQ(joined(nullptr, nullptr, false), " a:b c");
    EXPECT_EQ(joined(", ", "-", false), "-, -a:b, -c");
    // Escaping puts a backslash before a separator inside a word, so a reader can tell it from the
    // one between words.
    EXPECT_EQ(joined(":", nullptr, true), ":a\\:b:c");
    EXPECT_STREQ(strv_join(nullptr, ":").get(), "");
}

TEST(PackedList, BothWays) {
    const char *const words[] = {"a", "bc", nullptr};
    OwnedString list;
    size_t size;
    EXPECT_EQ(strv_make_nulstr(words, Out(list), &size), 0);
    // The size is 2 + 3 = 5 and leaves out the final NUL that ends the list; one byte more is read
    // to see it.
    EXPECT_EQ(string(list.get(), size + 1), string("a\0bc\0\0", 6));
    EXPECT_EQ(strings_of(OwnedStrings(strv_split_nulstr(list.get()))), Strings({"a", "bc"}));
    EXPECT_STREQ(nulstr_get(list.get(), "bc"), "bc");
    // A lookup matches whole words, so the beginning of "bc" isn't found.
    EXPECT_EQ(nulstr_get(list.get(), "b"), nullptr);
    EXPECT_EQ(nulstr_get(nullptr, "b"), nullptr);

    EXPECT_EQ(strv_make_nulstr(nullptr, Out(list), &size), 0);
    // An empty list still has two NULs, though its size is 0, so a reader that looks for the
    // ending finds it.
    EXPECT_EQ(string(list.get(), 2), string(2, '\0'));
    EXPECT_EQ(size, 0u);

    struct {
        string bytes;
        // Whether empty words at the end are dropped. "a\0\0\0" is a and two empty words, or just
        // a; in "a\0\0b" the empty word stays because b follows. A last word without its NUL
        // counts too.
        bool drop;
        Strings words;
    } cases[] = {
        {string("a\0\0\0", 4), false, {"a", "", ""}},
        {string("a\0\0\0", 4), true, {"a"}},
        {string("a\0\0b", 4), true, {"a", "", "b"}},
        {"", false, {}},
        {string("\0", 1), true, {}},
        {"a", false, {"a"}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(strings_of(OwnedStrings(strv_parse_nulstr_full(c.bytes.data(), c.bytes.size(), c.drop))),
                  c.words);
}

} // namespace
