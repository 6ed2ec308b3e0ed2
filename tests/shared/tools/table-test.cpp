/*
 * Checks the table through its plain calls. Cells are appended from left to right and row by row
 * behind the header, which is row 0, and are then changed through a TableCell pointer or read back
 * by row and column. The cases look at the sharing of equal data, at the refusal of places outside
 * a table, and at a build-up whose allocations are made to fail.
 */
#include "shared/tools/table.h"

#include "basic/net/ip-address.h"
#include "tests/support/failing-allocations.h"

#include <gtest/gtest.h>

namespace {

// A cell without a value becomes "(none)", since a std::string must not be built from null.
std::string text_at(const OwnedTable &t, size_t row, size_t column) {
    const void *value = table_get_at(t.get(), row, column);
    return value ? static_cast<const char *>(value) : "(none)";
}

TEST(Table, CellsBelowEachOtherAreOneUntilTheyDiffer) {
    const OwnedTable t = table_new("a", "b");
    ASSERT_EQ(table_add_many(t.get(), TABLE_STRING, "same", TABLE_INT, 7), 0);
    TableCell *lower;
    ASSERT_EQ(table_add_cell(t.get(), &lower, TABLE_STRING, "same"), 0);
    const void *upper = table_get_at(t.get(), 1, 0);
    // Equal pointers, not just equal texts: the new cell uses the data of the cell above it.
    EXPECT_EQ(table_get(t.get(), lower), upper);

    // A cell that gets an attribute of its own stops sharing, or the URL would show up in row 1 as
    // well. The text comes along.
    ASSERT_EQ(table_set_url(t.get(), lower, "http://x/"), 0);
    EXPECT_NE(table_get(t.get(), lower), upper);
    EXPECT_EQ(text_at(t, 2, 0), "same");
    ASSERT_EQ(table_update(t.get(), lower, TABLE_STRING, "other"), 0);
    EXPECT_EQ(text_at(t, 1, 0), "same");
    EXPECT_EQ(text_at(t, 2, 0), "other");

    // The copy takes the next free place, row 2 and column 1, and shares its data with the
    // original.
    ASSERT_EQ(table_dup_cell(t.get(), lower), 0);
    EXPECT_EQ(table_get_at(t.get(), 2, 1), table_get(t.get(), lower));
    // 0 says that nothing changed, 1 that something did.
    EXPECT_EQ(table_set_uppercase(t.get(), lower, false), 0);
    EXPECT_EQ(table_set_uppercase(t.get(), lower, true), 1);
}

TEST(Table, KnowsItsPlaces) {
    const OwnedTable t = table_new("a", "b", "c");
    EXPECT_EQ(table_get_rows(t.get()), 1u);
    ASSERT_EQ(table_add_cell(t.get(), nullptr, TABLE_STRING, nullptr), 0); // an empty cell
    EXPECT_EQ(table_get_current_column(t.get()), 1u);
    // The cells are now 3 + 1 + 3 = 7, which is two full rows of three and one cell. Only full
    // rows are counted.
    EXPECT_EQ(table_fill_empty(t.get(), 1), 0); // a whole row further
    EXPECT_EQ(table_get_rows(t.get()), 2u);
    EXPECT_EQ(table_get_current_column(t.get()), 1u);
    EXPECT_EQ(table_fill_empty(t.get(), 3), -EINVAL);

    EXPECT_EQ(table_get_cell(t.get(), 2, 1), nullptr);
    EXPECT_EQ(table_get_cell(t.get(), 0, 3), nullptr);
    // With such a row, row * columns + column wraps around in size_t.
    EXPECT_EQ(table_get_cell(t.get(), SIZE_MAX, 2), nullptr);
    const OwnedTable shorter = table_new("a");
    // Place 3 in the wide table, while the shorter one has only place 0.
    TableCell *beyond = table_get_cell(t.get(), 1, 0);
    EXPECT_EQ(table_set_weight(shorter.get(), beyond, 1), -ENXIO);
    EXPECT_EQ(table_update(shorter.get(), beyond, TABLE_STRING, "x"), -ENXIO);
    EXPECT_EQ(table_dup_cell(shorter.get(), beyond), -ENXIO);
    EXPECT_EQ(table_get_rows(nullptr) + table_get_columns(nullptr) + table_get_current_column(nullptr), 0u);
}

TEST(Table, LivesThroughShortMemory) {
    const char *const words[] = {"x", "y", nullptr};
    const in_addr_union address{.in = {htonl(0x7f000001)}};
    for (FailingAllocation nth; nth.again();) {
        OwnedTable t = table_new("a", "b");
        int r = t ? 0 : -ENOMEM;
        if (r >= 0)
            r = table_add_many(t.get(), TABLE_STRV, words, TABLE_SET_URL, "http://x/", TABLE_IN_ADDR,
                               &address, TABLE_STRV, words, TABLE_SET_WEIGHT, 5u, TABLE_IN_ADDR, &address,
                               TABLE_SET_ALIGN_PERCENT, 100u);
        if (r >= 0)
            r = table_hide_column_from_display(t.get(), 1);
        if (r >= 0)
            r = table_set_reverse(t.get(), 0, true);
        // Once a step fails the later ones are skipped, so r still holds the first error here.
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

} // namespace
