/*
 * Converts lists of namespace names to flags and back. A table drives both directions: each text
 * is parsed, and if that works, the flags are written out again and compared. The names come back
 * in alphabetical order with single spaces, whatever the input looked like, and no flags at all
 * give no string.
 */
#include "basic/process/namespace-names.h"

#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sched.h>

namespace {

TEST(NamespaceNames, ListsOfThem) {
    const struct {
        const char *text;
        int result;
        unsigned long flags;
        const char *again;
    } cases[] = {
        {"user  net", 0, CLONE_NEWUSER | CLONE_NEWNET, "net user"},
        {"cgroup ipc net mnt pid user uts time", 0, 0x7e020080, "cgroup ipc net mnt pid user uts time"},
        {" ", 0, 0, nullptr},
        {"net Net", -EINVAL, 7, nullptr},
    };
    for (const auto &[text, result, flags, again] : cases) {
        // A value that no case expects from parsing: after the failure at \"Net\" it must still be
        // there, though \"net\" was understood before.
        unsigned long parsed = 7;
        EXPECT_EQ(namespace_flags_from_string(text, &parsed), result) << text;
        EXPECT_EQ(parsed, flags) << text;
        if (result == 0) {
            OwnedString names;
            EXPECT_EQ(namespace_flags_to_string(parsed, Out(names)), 0);
            EXPECT_STREQ(names.get(), again);
        }
    }
    EXPECT_STREQ(namespace_single_flag_to_string(CLONE_NEWNET), "net");
    // Neither no flag nor two flags at once have a single name.
    for (unsigned long flags : {0ul, static_cast<unsigned long>(CLONE_NEWNET | CLONE_NEWNS)})
        EXPECT_EQ(namespace_single_flag_to_string(flags), nullptr) << flags;
}

} // namespace
