/*
 * Checks which earlier path a mount entry reports after its path is replaced, and that the debug
 * string drops a root only at a whole path component: "/roo" leaves "/root/usr/etc" as it is.
 */
#include "core/sandbox/mount-plan.h"

#include "fundamental/memory-blocks.h"

#include <gtest/gtest.h>

TEST(MountPlan, APathRemembersTheOneBefore) {
    MountEntry m = {};
    m.path_const = "/etc";
    EXPECT_STREQ(mount_entry_unprefixed_path(&m), "/etc");
    mount_entry_consume_prefix(&m, strdup("/root/etc"));
    EXPECT_STREQ(mount_entry_unprefixed_path(&m), "/etc");
    mount_entry_consume_prefix(&m, strdup("/root/usr/etc"));
    EXPECT_STREQ(mount_entry_unprefixed_path(&m), "/root/etc");
    OwnedString text;
    mount_entry_path_debug_string("/root", &m, Out(text));
    EXPECT_STREQ(text.get(), "/usr/etc");
    mount_entry_path_debug_string("/roo", &m, Out(text));
    EXPECT_STREQ(text.get(), "/root/usr/etc");
    mount_entry_done(&m);
}
