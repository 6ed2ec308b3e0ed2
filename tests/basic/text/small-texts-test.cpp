// File name patterns, the table of shared text ends, labels and references, and streams into memory.
#include "basic/log/log.h"
#include "basic/text/label-text.h"
#include "basic/text/path-patterns.h"
#include "basic/text/string-vector.h"
#include "basic/text/suffix-table.h"
#include "basic/text/text-stream.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>

using std::string;

namespace {

// Takes over an allocated text and copies it into a string before the owner releases it. Null
// becomes "(null)", so failed and successful calls can be compared in the same table.
string taken(char *text) {
    OwnedString owned(text);
    return owned ? owned.get() : "(null)";
}

TEST(PathPatterns, PrefixWithoutWildcards) {
    // The prefix ends at the last slash before the first wildcard, not at the wildcard: in
    // "/a/b[c]/d" the "b" belongs to a component that is a pattern, which leaves "/a/". With no
    // such slash there is no prefix, and the call gives -ENOENT.
    const std::pair<const char *, const char *> cases[] = {
        {"/etc/a*/b", "/etc/"}, {"/etc/foo", "/etc/foo"}, {"/a/b[c]/d", "/a/"}, {"/?", "/"}, {"a*", nullptr},
        {"", nullptr},          {"a/b?", "a/"},
    };
    for (const auto &[pattern, expected] : cases) {
        char *prefix = nullptr;
        EXPECT_EQ(glob_non_glob_prefix(pattern, &prefix), expected ? 0 : -ENOENT) << pattern;
        EXPECT_EQ(taken(prefix), expected ? expected : "(null)");
    }
}

TEST(PathPatterns, MatchesHideDotAndDotDot) {
    const ScratchFolder folder;
    const string &base = folder.path();
    for (const char *name : {"one", "two", ".hidden"})
        folder.file(name);

    glob_t matches = {};
    EXPECT_EQ(safe_glob((base + "/nothing*").c_str(), 0, &matches), -ENOENT);
    globfree(&matches);
    // The structure is cleared after it is freed, so the next call starts without old pointers.
    matches = {};
    EXPECT_EQ(safe_glob((base + "/.*").c_str(), 0, &matches), 0);
    // The pattern "/.*" would also fit "." and "..", but just the real hidden file may be
    // reported.
    EXPECT_EQ(matches.gl_pathc, 1u);
    EXPECT_EQ(matches.gl_pathv[0], base + "/.hidden");
    globfree(&matches);

    char *first = nullptr;
    // Braces are expanded into "none*" and "tw*". The first finds nothing, which must not hide the
    // match of the second.
    EXPECT_EQ(glob_first((base + "/{none,tw}*").c_str(), &first), 1);
    EXPECT_EQ(taken(first), base + "/two");
    // The pointer still holds the text that taken() has released, so the call must reset it to
    // null even without a match.
    EXPECT_EQ(glob_first((base + "/none*").c_str(), &first), 0);
    EXPECT_EQ(first, nullptr);

    OwnedStrings found = strv_new("kept");
    // Returns the number of paths added, 2, and not the new length of 3. The entry that was there
    // before stays.
    EXPECT_EQ(glob_extend(InOut(found), (base + "/{one,t*}").c_str(), 0), 2);
    EXPECT_EQ(strv_length(found.get()), 3u);
    EXPECT_TRUE(strv_contains(found.get(), "kept") && strv_contains(found.get(), (base + "/one").c_str()));
}

TEST(SuffixTable, SharesEnds) {
    OwnedStrbuf table(strbuf_new());
    // Offset 0 is kept for the empty text, so the first real one starts at 1. "bar" is the end of
    // "foobar" and needs no room of its own: 1 + 3 = 4.
    EXPECT_EQ(strbuf_add_string(table.get(), "foobar", 6), 1);
    EXPECT_EQ(strbuf_add_string(table.get(), "bar", 3), 4);
    EXPECT_EQ(strbuf_add_string(table.get(), "foobar", 6), 1);
    EXPECT_EQ(strbuf_add_string(table.get(), "", 0), 0);
    EXPECT_EQ(strbuf_add_string(table.get(), "a\0b", 3), -EINVAL);
    // The text with a zero byte is refused and not counted, which leaves four. Three of them were
    // already present: "bar", the second "foobar" and the empty one, saving 3 + 6 + 0 = 9 bytes.
    EXPECT_EQ(table->in_count, 4u);
    EXPECT_EQ(table->dedup_count, 3u);
    EXPECT_EQ(table->dedup_len, 9u);
    // Completing the table ends the adding of texts, even of those already stored, but the buffer
    // stays readable.
    strbuf_complete(table.get());
    EXPECT_EQ(strbuf_add_string(table.get(), "bar", 3), -EINVAL);
    EXPECT_STREQ(table->buf + 4, "bar");
}

TEST(SuffixTable, EveryTextStaysWhereItIs) {
    // The fixed seed makes each run use the same texts, so a failure can be repeated.
    std::minstd_rand random(7);
    OwnedStrbuf table(strbuf_new());
    std::map<string, ssize_t> offsets;
    for (int i = 0; i < 20000; i++) {
        // Lengths run from 0 to 6. Characters start at 1, because a zero byte would be refused.
        string text(random() % 7, 0);
        for (char &c : text) // few characters for many shared ends, sometimes all 255 for wide nodes
            c = static_cast<char>(1 + random() % (i % 3 ? 3 : 255));
        const size_t length_before = table->len;
        const ssize_t offset = strbuf_add_string(table.get(), text.data(), text.size());
        ASSERT_GE(offset, 0);
        // The text is reached through buf anew each time, since the buffer may move as it grows.
        // Offsets are what stays stable.
        ASSERT_STREQ(table->buf + offset, text.c_str());
        // A text grows the table only when no earlier one ends with it.
        if (table->len > length_before) {
            for (const auto &[stored, _] : offsets)
                ASSERT_FALSE(stored.ends_with(text));
        }
        offsets.emplace(text, offset);
    }
    // Looks at each text again after the last insertion, to show that later ones did not overwrite
    // it.
    for (const auto &[text, offset] : offsets)
        ASSERT_STREQ(table->buf + offset, text.c_str());
}

TEST(SuffixTable, SurvivesShortMemory) {
    for (FailingAllocation nth; nth.again();) {
        OwnedStrbuf table(strbuf_new());
        if (!table)
            continue;
        const ssize_t foobar = strbuf_add_string(table.get(), "foobar", 6),
                      bar = strbuf_add_string(table.get(), "bar", 3);
        // Each insertion either reports -ENOMEM or gives an offset where the full text stands. A
        // failed first one must not spoil the second.
        EXPECT_TRUE(foobar == -ENOMEM || string("foobar") == table->buf + foobar);
        EXPECT_TRUE(bar == -ENOMEM || string("bar") == table->buf + bar);
        // Exact offsets hold only if nothing failed: without "foobar", "bar" has no longer text to
        // share.
        EXPECT_TRUE(nth.failed() || (foobar == 1 && bar == 4));
    }
}

TEST(Markers, AreReplacedByWhatTheLookupGives) {
    // The lookup hands over an allocated text. Null means an unknown name and makes the whole
    // replacement fail, unlike an empty text, which just removes the marker.
    const auto lookup = [](const char *name, void *) -> char * {
        return streq(name, "FOO") ? strdup("bar") : streq(name, "A_B") ? strdup("") : nullptr;
    };
    // Anything that does not form a complete marker is copied as it stands: lower case names, "@@"
    // and an unclosed "@FOO". In "a@@FOO@" the first "@" is therefore plain text and the second
    // opens the marker.
    const std::pair<const char *, const char *> cases[] = {
        {"x@FOO@y", "xbary"},         {"@FOO@@FOO@", "barbar"},   {"@A_B@", ""},
        {"@foo@ @@ @", "@foo@ @@ @"}, {"a@@FOO@", "a@bar"},       {"@FOO", "@FOO"},
        {"x@OTHER@", "(null)"},       {"@FOO@@OTHER@", "(null)"}, {"", ""},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(taken(replace_var(text, lookup, nullptr)), expected) << text;
}

TEST(BusLabels, ComeBackAsTheyWere) {
    // Bytes other than letters and digits become "_" and two hex digits, the underscore included.
    // A digit is escaped just at the start, so "1a-b" gives "_31a_2db". The empty text becomes
    // "_", as a label may not be empty.
    const std::pair<const char *, const char *> cases[] = {
        {"", "_"}, {"1a-b", "_31a_2db"}, {"a1_é", "a1_5f_c3_a9"}, {"foo@bar.service", "foo_40bar_2eservice"}};
    for (const auto &[text, label] : cases) {
        EXPECT_EQ(taken(bus_label_escape(text)), label);
        EXPECT_EQ(taken(bus_label_unescape_n(label, strlen(label))), text);
    }
    // Labels that the escaping would not produce are still read: an underscore without two hex
    // digits stays literal. In "_3_31" the first one stays, "3" follows, and "_31" gives "1", so
    // the result is "_31".
    const std::pair<const char *, const char *> foreign[] = {{"_x", "_x"},   {"_2", "_2"},     {"_2Da", "-a"},
                                                             {"__31", "_1"}, {"_3_31", "_31"}, {"", ""}};
    for (const auto &[label, text] : foreign)
        EXPECT_EQ(taken(bus_label_unescape_n(label, strlen(label))), text) << label;
    EXPECT_EQ(taken(bus_label_unescape_n("a_2d", 3)), "a_2"); // the label ends within the digits
    EXPECT_EQ(bus_label_escape(nullptr), nullptr);
}

TEST(References, Validity) {
    // A known scheme with nothing after it is refused, and so are bytes outside ASCII. A file
    // reference needs a slash after the colon.
    const std::pair<const char *, bool> documentation[] = {
        {"man:ls(1)", true}, {"info:gpl", true}, {"https://a", true}, {"http://a/b", true},
        {"file:/a", true},   {"man:", false},    {"https://", false}, {"https://é", false},
        {"ftp://a", false},  {"file:a", false},  {"", false},
    };
    for (const auto &[text, valid] : documentation)
        EXPECT_EQ(documentation_url_is_valid(text), valid) << text;
    EXPECT_TRUE(http_url_is_valid("http://a") && file_url_is_valid("file:/a"));
    EXPECT_FALSE(http_url_is_valid("file:/a") || file_url_is_valid("http://a") || http_url_is_valid("man:a"));

    // An entity tag must be in double quotes on both sides, with an optional "W/" in front for a
    // weak one.
    EXPECT_TRUE(http_etag_is_valid("\"abc\"") && http_etag_is_valid("W/\"abc\""));
    EXPECT_FALSE(http_etag_is_valid("abc") || http_etag_is_valid("\"abc") || http_etag_is_valid(""));
}

TEST(MemStreams, HandOverTheirText) {
    for (const char *text : {"abc", ""}) {
        MemStream stream;
        FILE *f = memstream_init(&stream);
        ASSERT_TRUE(f);
        fputs(text, f);
        char *result = nullptr;
        // Starts at a value that neither text has as its length, so a size that is not written
        // shows up, even for the empty text.
        size_t size = 4711;
        ASSERT_EQ(memstream_finalize(&stream, &result, &size), 0);
        EXPECT_EQ(size, strlen(text));
        EXPECT_EQ(taken(result), text);
        EXPECT_TRUE(memstream_init(&stream)); // can be used again, and releases what nobody takes
    }
}

TEST(MemStreams, AreLoggedLineByLine) {
    // Sends the log to the console, because the output is captured from standard error below.
    ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
    MemStream stream;
    fputs("first\nsecond\n", memstream_init(&stream));
    testing::internal::CaptureStderr();
    memstream_dump(LOG_ERR, &stream);
    const string printed = testing::internal::GetCapturedStderr();
    // The text is logged in two messages, and the wildcards leave room for whatever the log puts
    // before each line.
    EXPECT_THAT(printed, testing::MatchesRegex(".*first\n.*second\n"));
}

} // namespace
