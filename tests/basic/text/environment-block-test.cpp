/*
 * Checks blocks of environment variables, which are null-terminated arrays of strings: their
 * validity, lookup, changes, merging and cleaning, then the expansion of references in text and in
 * command lines, and last the environment of the process itself. block_of() and entries_of()
 * convert between blocks and vectors, so that cases can be written and compared as lists. Where a
 * function allocates, several tests repeat it with failing allocations and expect an error and,
 * for changes, an unchanged block. The process tests modify the real environment.
 */
#include "basic/text/environment-block.h"

#include "basic/time/time-values.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>
#include <vector>

using std::string;
using std::vector;
using Entries = vector<string>;

namespace {

// Allocates one zeroed slot more than there are entries, so the block is terminated at each
// moment, even when a copy fails and it stays shorter. The result is null if the array itself
// can't be allocated.
OwnedStrings block_of(const Entries &entries) {
    OwnedStrings block(allocate_zeroed<char *>(entries.size() + 1));
    size_t i = 0;
    while (block && i < entries.size() && (block[i] = strdup(entries[i].c_str())))
        i++;
    return block;
}

// A null block gives an empty list, which the merge test relies on after a failure.
Entries entries_of(strv_view block) {
    Entries entries;
    for (const char *entry : each_string(block))
        entries.push_back(entry);
    return entries;
}
Entries entries_of(const OwnedStrings &block) { return entries_of(block.get()); }

TEST(Environment, NamesAndAssignments) {
    for (const char *name : {"_", "A1", "abc_"})
        EXPECT_TRUE(env_name_is_valid(name)) << name;
    // The cast gives all elements one type, without which the list's type couldn't be deduced.
    for (const char *name : {"1A", "", "A-B", "A=B", "é", static_cast<const char *>(nullptr)})
        EXPECT_FALSE(env_name_is_valid(name)) << or_none(name);
    // Only the first character is looked at, so the "=" behind it doesn't matter.
    EXPECT_TRUE(env_name_is_valid_n("A=B", 1));
    // A value may hold control characters, but it has to be valid UTF-8.
    for (const char *assignment : {"A=", "A==", "A=\n\x01é"})
        EXPECT_TRUE(env_assignment_is_valid(assignment)) << assignment;
    for (const char *assignment : {"=x", "A", "1=2", "A=\xff"})
        EXPECT_FALSE(env_assignment_is_valid(assignment)) << assignment;

    // The longest name, value and assignment that a program could be given.
    const size_t limit = sc_arg_max();
    // A name needs room for "=" and the terminator, hence limit - 2. An assignment just needs the
    // terminator: "A=" with limit - 3 characters makes limit - 1, and one more is too long.
    EXPECT_TRUE(env_name_is_valid(string(limit - 2, 'a').c_str()));
    EXPECT_FALSE(env_name_is_valid(string(limit - 1, 'a').c_str()));
    EXPECT_TRUE(env_assignment_is_valid(("A=" + string(limit - 3, 'a')).c_str()));
    EXPECT_FALSE(env_assignment_is_valid(("A=" + string(limit - 2, 'a')).c_str()));
    EXPECT_FALSE(env_assignment_is_valid(("AB=" + string(limit - 3, 'a')).c_str()));

    EXPECT_TRUE(strv_env_is_valid(nullptr));
    EXPECT_TRUE(strv_env_is_valid(block_of({"A=1", "AB=1"}).get()));
    // A name may be assigned only once in a valid block, even with different values.
    EXPECT_FALSE(strv_env_is_valid(block_of({"A=1", "B=1", "A=2"}).get()));
    EXPECT_FALSE(strv_env_is_valid(block_of({"A"}).get()));
    EXPECT_TRUE(strv_env_name_is_valid(block_of({"A", "B"}).get()));
    EXPECT_FALSE(strv_env_name_is_valid(block_of({"A", "A"}).get()));
    // In a mixed list a name may come back with other values; only an identical entry is refused.
    EXPECT_TRUE(strv_env_name_or_assignment_is_valid(block_of({"A", "A=1", "A=2"}).get()));
    EXPECT_FALSE(strv_env_name_or_assignment_is_valid(block_of({"A=1", "A=1"}).get()));
}

// Process 1 checks blocks before it knows whether their sender may change anything.
TEST(Environment, IsCheckedInTimeWhateverItsSize) {
    const OwnedStrings twice = block_of({"A=1", "B=2", "A=3"});
    // Running out of memory must not let the duplicate pass as valid.
    for (FailingAllocation nth; nth.again();)
        EXPECT_FALSE(strv_env_is_valid(twice.get()));

    // One more than the number of entries, for the terminator.
    OwnedStrings many(allocate_zeroed<char *>(200'001));
    for (int i = 0; i < 200'000; i++)
        ASSERT_GT(asprintf(&many[i], "A%i=", i), 0);
    // All names differ, so no early duplicate ends the search. Comparing each pair would take
    // about 20 billion comparisons, far more than the time limit allows.
    const usec_t start = now(CLOCK_MONOTONIC);
    EXPECT_TRUE(strv_env_is_valid(many.get()));
    EXPECT_TRUE(strv_env_name_or_assignment_is_valid(many.get()));
    EXPECT_LT(now(CLOCK_MONOTONIC) - start, 5 * USEC_PER_SEC);
}

TEST(Environment, LooksUpTheLastAssignment) {
    const OwnedStrings block = block_of({"A=1", "AB=3", "A=2", "E="});
    EXPECT_STREQ(strv_env_get(block.get(), "A"), "2");
    EXPECT_STREQ(strv_env_get(block.get(), "E"), "");
    // The length cuts the name to "AB".
    EXPECT_STREQ(strv_env_get_n(block.get(), "ABC", 2, {}), "3");
    EXPECT_EQ(strv_env_get(block.get(), "HOME_OF_NOBODY"), nullptr);
    EXPECT_EQ(strv_env_get(block.get(), ""), nullptr);

    ASSERT_EQ(setenv("HOME_OF_NOBODY", "/x", 1), 0);
    // The variable exists in the process by now, but without the fallback flag only the block is
    // searched.
    EXPECT_EQ(strv_env_get(block.get(), "HOME_OF_NOBODY"), nullptr);
    EXPECT_STREQ(strv_env_get_n(block.get(), "HOME_OF_NOBODY/", 14, REPLACE_ENV_PROCESS_FALLBACK), "/x");

    // The last "B" has no value and is ignored, so the earlier pair counts. Values aren't taken
    // for names: looking up "1" finds nothing.
    const char *pairs[] = {"A", "1", "B", "2", "A", "3", "B", nullptr};
    EXPECT_STREQ(strv_env_pairs_get(pairs, "A"), "3");
    EXPECT_STREQ(strv_env_pairs_get(pairs, "B"), "2");
    EXPECT_EQ(strv_env_pairs_get(pairs, "1"), nullptr);
}

TEST(Environment, SetsOneVariable) {
    const struct {
        const char *assignment;
        // 0 when an existing variable was replaced, 1 when the entry was added at the end.
        int result;
        Entries after;
    } cases[] = {
        {"A=9", 0, {"A=9", "B=2"}}, // the last one counts, so none may be left behind
        {"C=1", 1, {"A=1", "B=2", "A=5", "C=1"}},
        {"C", -EINVAL, {"A=1", "B=2", "A=5"}},
    };
    for (const auto &c : cases)
        for (FailingAllocation nth; nth.again();) {
            OwnedStrings block = block_of({"A=1", "B=2", "A=5"});
            // The failure hit the preparation and not the function under test, so this round tells
            // nothing.
            if (nth.failed())
                continue;
            const int r = strv_env_replace_strdup(InOut(block), c.assignment);
            EXPECT_EQ(r, nth.failed() ? -ENOMEM : c.result) << c.assignment;
            EXPECT_EQ(entries_of(block), r < 0 ? Entries({"A=1", "B=2", "A=5"}) : c.after);
        }

    // Null is a valid empty block, and the first assignment creates the array.
    OwnedStrings block;
    EXPECT_EQ(strv_env_assign(InOut(block), "A", "1"), 1);
    EXPECT_EQ(strv_env_assign(InOut(block), "A=", "1"), -EINVAL);
    // A null value removes the variable, here the "A" assigned above.
    EXPECT_EQ(strv_env_assign_many(InOut(block), "B", "2", "A", nullptr, "C", "3"), 0);
    EXPECT_EQ(entries_of(block), Entries({"B=2", "C=3"}));
    // Pairs are applied one after another: "D" was already set when the invalid "-" ended the
    // call, and it stays, while "E" is never reached.
    EXPECT_EQ(strv_env_assign_many(InOut(block), "D", "4", "-", "5", "E", "6"), -EINVAL);
    EXPECT_EQ(entries_of(block), Entries({"B=2", "C=3", "D=4"}));

    ASSERT_EQ(setenv("PASSED_ON", "x y", 1), 0);
    EXPECT_EQ(strv_env_replace_strdup_passthrough(InOut(block), "PASSED_ON"), 1);
    // A bare name takes its value from the process; if the process has none, the entry gets an
    // empty value instead of being left out.
    EXPECT_EQ(strv_env_replace_strdup_passthrough(InOut(block), "NOT_SET"), 1);
    EXPECT_EQ(strv_env_replace_strdup_passthrough(InOut(block), "D=5"), 0);
    EXPECT_EQ(strv_env_replace_strdup_passthrough(InOut(block), "1=5"), -EINVAL);
    EXPECT_EQ(strv_env_replace_strdup_passthrough(InOut(block), "a-b"), -EINVAL);
    EXPECT_EQ(entries_of(block), Entries({"B=2", "C=3", "D=5", "PASSED_ON=x y", "NOT_SET="}));
}

TEST(Environment, RemovesAndMerges) {
    // A pattern without "=" matches by name, whatever the value, while one with "=" has to equal
    // the whole entry.
    EXPECT_TRUE(env_match("A=1", "A") && env_match("A=1", "A=1") && env_match("A", "A"));
    EXPECT_FALSE(env_match("A=1", "A=") || env_match("AB=1", "A") || env_match("A", "A=1"));

    OwnedStrings block = block_of({"A=1", "B=2", "C=3", "A=4", "D"});
    strv_env_unset(block.get(), "A");
    EXPECT_EQ(entries_of(block), Entries({"B=2", "C=3", "D"}));
    // "B=3" isn't equal to "B=2", so that entry stays. The terminating null ends the argument
    // list.
    strv_env_unset_many(block.get(), "B=3", "C", "D", nullptr);
    EXPECT_EQ(entries_of(block), Entries({"B=2"}));
    EXPECT_EQ(strv_env_unset(nullptr, "A"), nullptr);

    const OwnedStrings all = block_of({"A=1", "B=2", "C=3"}), some = block_of({"A", "B=9"}),
                       more = block_of({"C=3"});
    // The 2 is the number of lists that follow. "A" removes by name, "B=9" matches nothing and
    // "C=3" is an exact match.
    OwnedStrings left(strv_env_delete(all.get(), 2, some.get(), more.get()));
    EXPECT_EQ(entries_of(left), Entries({"B=2"}));

    const OwnedStrings later = block_of({"A=3", "D", "AB"});
    for (FailingAllocation nth; nth.again();) {
        // A null list is skipped. Later lists win, but a replaced variable keeps its first
        // position, so "A=3" comes first. Entries without "=" are carried along.
        OwnedStrings merged = strv_env_merge(all.get(), static_cast<strv>(nullptr), later.get());
        EXPECT_EQ(!merged, nth.failed());
        EXPECT_EQ(entries_of(merged), nth.failed() ? Entries() : Entries({"A=3", "B=2", "C=3", "D", "AB"}));
    }
}

TEST(Environment, CleansAway) {
    Entries invalid;
    OwnedStrings block = block_of({"A=1", "bad", "B=2", "A=3", "B=\xff", "1=2"});
    // The callback gets the invalid entries in their order. "A=1" is dropped without a call,
    // because it is valid and merely replaced by a later one.
    strv_env_clean_with_callback(
        block.get(), [](const char *entry, void *list) { static_cast<Entries *>(list)->push_back(entry); },
        &invalid);
    EXPECT_EQ(entries_of(block),
              Entries({"B=2", "A=3"})); // an invalid value doesn't take the valid one along
    EXPECT_EQ(invalid, Entries({"bad", "B=\xff", "1=2"}));
}

TEST(References, Expansion) {
    // Without flags only the form with braces is expanded. The second adds "$FOO", and the third
    // adds ":-" for a default and ":+" for an alternative.
    const ReplaceEnvFlags plain{}, bare = REPLACE_ENV_ALLOW_BRACELESS, extended = REPLACE_ENV_ALLOW_EXTENDED;
    const struct {
        string text;
        ReplaceEnvFlags flags;
        string expected;
        // Names that are valid but have no value go to unset, malformed ones to bad. Both expand
        // to nothing, and a name used twice is listed once.
        Entries unset, bad;
    } cases[] = {
        {"${FOO}", plain, "bar", {}, {}},
        {"<${FOO}${FOO}>", plain, "<barbar>", {}, {}},
        {"$FOO", plain, "$FOO", {}, {}},
        {"$FOO", bare, "bar", {}, {}},
        {"$FOO/x$FOO$FOO", bare, "bar/xbarbar", {}, {}},
        {"$FOO${FOO}", bare, "barbar", {}, {}},
        {"$$FOO", bare, "$FOO", {}, {}},
        {"$$${FOO}$$", plain, "$bar$", {}, {}},
        {"$", bare, "$", {}, {}},
        {"a$-b$", bare, "a$-b$", {}, {}},
        {"${FOO", plain, "${FOO", {}, {}},
        {"x${FOO $FOO", bare, "x${FOO $FOO", {}, {}},
        {"${FOO:-x}", plain, "${FOO:-x}", {}, {}},
        {"${FOO:${FOO}}", plain, "${FOO:bar}", {}, {}},
        {"${1X}", plain, "", {}, {"1X"}},
        {"${}$1", bare, "", {}, {"", "1"}},
        {"${BAR}", plain, "", {"BAR"}, {}},

        {"${BAR:-a${FOO}b}", extended, "abarb", {"BAR"}, {}},
        {"${FOO:-x}", extended, "bar", {}, {}},
        {"${FOO:+yes}", extended, "yes", {}, {}},
        {"${BAR:+yes}", extended, "", {"BAR"}, {}},
        {"${EMPTY:-x}", extended, "", {}, {}},
        {"${FOO:x}", extended, "${FOO:x}", {}, {}},
        {"${FOO:-x", extended, "${FOO:-x", {}, {}},
        {"${FOO:", extended, "${FOO:", {}, {}},
        {"${BAR:-{a}${NOPE}${BAR}${-}}.", extended, "{a}.", {"BAR", "NOPE"}, {"-"}},
    };
    const OwnedStrings block = block_of({"FOO=bar", "EMPTY="});
    for (const auto &c : cases) {
        OwnedString text;
        OwnedStrings unset, bad;
        EXPECT_EQ(
            replace_env_full(c.text.c_str(), SIZE_MAX, block.get(), c.flags, Out(text), Out(unset), Out(bad)),
            0);
        EXPECT_EQ(text.get(), c.expected) << c.text;
        EXPECT_EQ(entries_of(unset), c.unset) << c.text;
        EXPECT_EQ(entries_of(bad), c.bad) << c.text;
    }

    OwnedString text;
    // Eight characters cover the first reference, which has six, and the opening of the second,
    // which is copied unchanged.
    EXPECT_EQ(replace_env_full("${FOO}${FOO}", 8, block.get(), plain, Out(text), nullptr, nullptr), 0);
    EXPECT_STREQ(text.get(), "bar${");
    for (FailingAllocation nth; nth.again();) {
        OwnedStrings unset;
        const int r = replace_env_full("${FOO}${BAR:-${NOPE}}", SIZE_MAX, block.get(), extended, Out(text),
                                       Out(unset), nullptr);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

TEST(References, DefaultsWithinDefaultsEnd) {
    // A depth of 2 gives "${A:-${A:-x}}". With no block A is never set, so each level goes on into
    // its default.
    const auto nested = [](int depth) {
        string text;
        for (int i = 0; i < depth; i++)
            text += "${A:-";
        return text + "x" + string(depth, '}');
    };
    OwnedString text;
    ASSERT_EQ(replace_env(nested(100).c_str(), nullptr, REPLACE_ENV_ALLOW_EXTENDED, Out(text)), 0);
    EXPECT_STREQ(text.get(), "x");
    // Recursion this deep could exhaust the stack, so the depth has to be limited, and reaching
    // the limit isn't an error.
    ASSERT_EQ(replace_env(nested(300000).c_str(), nullptr, REPLACE_ENV_ALLOW_EXTENDED, Out(text)), 0);
    EXPECT_TRUE(startswith(text.get(), "${A:-${A:-")); // what lies too deep stays as it is written
}

TEST(References, InCommandLines) {
    const OwnedStrings block = block_of({"FOO=a  'b c' d", "EMPTY="});
    const struct {
        Entries arguments, expected, unset, bad;
    } cases[] = {
        {{"echo", "$FOO", "${FOO}x", "$NOPE"}, {"echo", "a", "b c", "d", "a  'b c' dx"}, {"NOPE"}, {}},
        {{"$EMPTY", "${EMPTY}", "$$FOO", "a$FOO"}, {"", "$FOO", "a$FOO"}, {}, {}},
        {{"$"}, {}, {}, {""}},
        {{"$Z", "${A}${Z}", "$A", "$a-b", "${1}"}, {"", ""}, {"A", "Z"}, {"1", "a-b"}},
    };
    for (const auto &c : cases) {
        const OwnedStrings arguments = block_of(c.arguments);
        OwnedStrings result, unset, bad;
        ASSERT_EQ(replace_env_argv(arguments.get(), block.get(), Out(result), Out(unset), Out(bad)), 0);
        // An empty command line is still an array, not null; the lone "$" leads to this.
        EXPECT_TRUE(result);
        EXPECT_EQ(entries_of(result), c.expected);
        EXPECT_EQ(entries_of(unset), c.unset);
        EXPECT_EQ(entries_of(bad), c.bad);
        // The lists are optional, and leaving them out doesn't change the words.
        EXPECT_EQ(replace_env_argv(arguments.get(), block.get(), Out(result), nullptr, nullptr), 0);
        EXPECT_EQ(entries_of(result), c.expected);
    }
}

TEST(ProcessEnvironment, Values) {
    // Replaces everything, so PATH is gone as well.
    ASSERT_EQ(set_full_environment(block_of({"YES=on", "ODD=maybe", "BIG=18446744073709551615"}).get()), 0);
    EXPECT_EQ(getenv("PATH"), nullptr);
    EXPECT_EQ(getenv_bool("YES"), 1);
    // A value that can't be parsed gives -EINVAL, a missing variable -ENXIO.
    EXPECT_EQ(getenv_bool_secure("ODD"), -EINVAL);
    EXPECT_EQ(getenv_bool("NO"), -ENXIO);
    uint64_t big = 0;
    EXPECT_EQ(getenv_uint64_secure("BIG", &big), 0);
    EXPECT_EQ(big, UINT64_MAX);
    EXPECT_EQ(getenv_uint64_secure("NO", &big), -ENXIO);

    // Split at the first "=", so the value is "1=2". Without overwriting, the next call succeeds
    // and changes nothing.
    EXPECT_EQ(putenv_dup("A=1=2", true), 0);
    EXPECT_EQ(putenv_dup("A=3", false), 0);
    EXPECT_STREQ(getenv("A"), "1=2");
    EXPECT_EQ(putenv_dup("A", true), -EINVAL);
    EXPECT_EQ(set_unset_env("A", nullptr, false), 0);
    EXPECT_EQ(getenv("A"), nullptr);
    EXPECT_EQ(set_unset_env("A=", "1", true), -EINVAL);

    // With true an absent variable isn't created; with false it is set to the own process ID. A
    // "*" found there is left alone.
    EXPECT_EQ(setenv_corvane_exec_pid(true), 0);
    EXPECT_EQ(getenv("CORVANE_EXEC_PID"), nullptr);
    EXPECT_EQ(setenv_corvane_exec_pid(false), 1);
    EXPECT_EQ(getenv("CORVANE_EXEC_PID"), std::to_string(getpid()));
    ASSERT_EQ(setenv("CORVANE_EXEC_PID", "*", 1), 0);
    EXPECT_EQ(setenv_corvane_exec_pid(false), 0);
    EXPECT_STREQ(getenv("CORVANE_EXEC_PID"), "*");
}

TEST(ProcessEnvironment, PathLists) {
    const struct {
        const char *value;
        int result;
    } cases[] = {{"/a:/b\\x20", 1}, {"/a", 1},           {"/a:b", -EINVAL}, {"/a/../b", -EINVAL},
                 {"/", -EINVAL},    {"/a::/b", -EINVAL}, {"", -EINVAL},     {nullptr, -ENXIO}};
    for (const auto &c : cases) {
        ASSERT_EQ(set_unset_env("SOME_PATHS", c.value, true), 0);
        OwnedStrings paths;
        EXPECT_EQ(getenv_path_list("SOME_PATHS", Out(paths)), c.result) << or_none(c.value);
        EXPECT_EQ(strv_join(paths.get(), ":").get(), string(c.result > 0 ? c.value : ""));
    }
}

TEST(ProcessEnvironment, GivesASecretOnlyOnce) {
    ASSERT_EQ(setenv("SECRET", "open sesame", 1), 0);
    // Points into the environment's own storage, which makes it possible to see below that the 11
    // characters were overwritten and not just unlinked.
    const char *old = getenv("SECRET");
    char *secret = nullptr;
    EXPECT_EQ(getenv_steal_erase("SECRET", &secret), 1);
    EXPECT_STREQ(OwnedSecret(secret).get(), "open sesame");
    EXPECT_EQ(getenv("SECRET"), nullptr);
    EXPECT_EQ(memcmp(old, "\0\0\0\0\0\0\0\0\0\0\0", 11), 0);
    // The second call finds nothing and sets the output to null, so the pointer freed above
    // doesn't linger.
    EXPECT_EQ(getenv_steal_erase("SECRET", &secret), 0);
    EXPECT_EQ(secret, nullptr);
}

} // namespace
