/*
 * Feeds a made-up table of active swap areas to the enumeration and checks that a malformed line
 * or a refused unit file keeps no area from being found.
 */
#include "core/unit-types/swap.h"

#include "tests/core/support/test-manager.h"

struct SwapTable : TestManager {};

TEST_F(SwapTable, BadLinesAndFilesHideNoArea) {
    Swap *refused = as<Swap>(load("dev-a.swap", "[Swap]\nWhat=/dev/b\n"));
    EXPECT_EQ(refused->meta.load_state, UNIT_BAD_SETTING);
    char table[] = "Filename Type Size Used Priority\n"
                   "/short file 1\n"
                   "/dev/a file 1 0 -2\n"
                   "/good\\040one file 1 0 7\n";
    m->proc_swaps = fmemopen(table, strlen(table), "r");
    swap_vtable.enumerate(m);
    EXPECT_EQ(refused->meta.load_state, UNIT_LOADED);
    EXPECT_STREQ(refused->what, "/dev/a"); // or another area would be switched off
    // The table writes the space as octal \040, the unit name as \x20.
    Unit *good = manager_get_unit(m, "good\\x20one.swap");
    ASSERT_NE(good, nullptr);
    EXPECT_EQ(swap_get_priority(as<Swap>(good)), 7);
}
