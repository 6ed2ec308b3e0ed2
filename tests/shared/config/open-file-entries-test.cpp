/*
 * Checks the text form of open-file entries, a path with an optional name and flags separated by
 * colons, by parsing it and writing it back. Other tests cover refused texts, lists that own their
 * entries, and allocations that fail at some point along the way.
 */
#include "shared/config/open-file-entries.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"

#include <gtest/gtest.h>

namespace {

// A missing name is taken from the last part of the path, so "/run/x" is named x. Writing back
// normalizes: a name equal to that default is left out, an empty flags field disappears, and
// "graceful,append" comes out as "append,graceful".
TEST(OpenFileEntries, RoundTrip) {
    const struct {
        const char *text, *path, *name;
        int flags;
        const char *written = nullptr; // when it differs
    } cases[] = {
        {"/run/x", "/run/x", "x", 0},
        {"/run/x::read-only", "/run/x", "x", OPENFILE_READ_ONLY},
        {"/run/x:data:", "/run/x", "data", 0, "/run/x:data"},
        {"/run/x:x:truncate", "/run/x", "x", OPENFILE_TRUNCATE, "/run/x::truncate"},
        {"/run/x:data:graceful,append", "/run/x", "data", OPENFILE_APPEND | OPENFILE_GRACEFUL,
         "/run/x:data:append,graceful"},
        {"/run/a\\:b:data", "/run/a:b", "data", 0},
        {"/run/a\\\\b:c\\\\d", "/run/a\\b", "c\\d", 0},
        {"/run/a\\nb:c", "/run/a\nb", "c", 0},
    };
    for (const auto &[text, path, name, flags, written] : cases) {
        OwnedOpenFile of;
        ASSERT_EQ(open_file_parse(text, Out(of)), 0) << text;
        EXPECT_STREQ(of->path, path);
        EXPECT_STREQ(of->fdname, name);
        EXPECT_EQ(of->flags, flags);
        OwnedString result;
        ASSERT_EQ(open_file_to_string(of.get(), Out(result)), 0);
        EXPECT_STREQ(result.get(), written ? written : text);
    }
}

TEST(OpenFileEntries, Refused) {
    for (const char *text :
         {"", "run/x", ":x", "/run/x:a:b", "/run/x::read-only,read-only", "/run/x::read-only,append",
          "/run/x:a::b", "/run/x:a\\:b", "/run/x\\y", "/run/x:a\\n"}) {
        OwnedOpenFile of;
        EXPECT_EQ(open_file_parse(text, Out(of)), -EINVAL) << text;
    }
    OwnedOpenFile of;
    // The root path is absolute but has no last part to serve as a name, and it fails with its own
    // error.
    EXPECT_EQ(open_file_parse("/", Out(of)), -EADDRNOTAVAIL);
}

TEST(OpenFileEntries, Lists) {
    OpenFile *list = nullptr;
    for (const char *text : {"/a", "/b"}) {
        OwnedOpenFile of;
        ASSERT_EQ(open_file_parse(text, Out(of)), 0);
        // release() hands the entry to the list, which open_file_free_many() then frees and resets
        // to null.
        list_append<&OpenFile::links>(list, of.release());
    }
    open_file_free_many(&list);
    EXPECT_EQ(list, nullptr);
    EXPECT_EQ(open_file_flags_to_string(static_cast<OpenFileFlag>(3)), nullptr);
    EXPECT_EQ(open_file_flags_from_string("Append"), -EINVAL);
}

TEST(OpenFileEntries, ShortMemory) {
    for (FailingAllocation nth; nth.again();) {
        OwnedOpenFile of;
        OwnedString text;
        int r = open_file_parse("/run/x:data:append,graceful", Out(of));
        // Writing needs a parsed entry, so it is skipped after a failed parse.
        if (r >= 0)
            r = open_file_to_string(of.get(), Out(text));
        EXPECT_TRUE(r == 0 || (r == -ENOMEM && nth.failed())) << r; // trimming a block may fail
    }
}

} // namespace
