/*
 * Builds page tables in ordinary memory and walks them in software, the way a processor would, to
 * see which addresses are mapped and where they lead. The parameterised tests run once with four
 * levels and once with five, chosen through the global paging_l5_active that both the code under
 * test and translate() go by. The later tests set cr3 of a BareMachine and let the image's own
 * tables take over from it. The last one is about where the trampoline goes in low memory.
 */
#include "boot/unpack/identity-map.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "boot/runtime/image-bounds.h"
#include "boot/unpack/paging-depth.h"
#include "tests/boot/bare-machine/bare-machine.h"

namespace {

constexpr uint64_t MIB = 1 << 20, GIB = 1 << 30;
constexpr uint64_t NOT_MAPPED = ~0ull;

// What the processor would find for an address.
uint64_t translate(const uint64_t *top, uint64_t address) {
    const uint64_t *table = top;
    // Five levels begin at address bit 48 and four at bit 39. Each step takes 9 bits, enough to
    // pick one of 512 entries, until bit 12 is reached, where a page has 4 KiB.
    for (int level = paging_l5_active ? 48 : 39;; level -= 9) {
        const uint64_t entry = table[address >> level & 511];
        if (!(entry & 1))
            return NOT_MAPPED;
        if ((entry & 0x80) || level == 12) {
            // For an entry found at level 21 the mask is 0x1fffff: the entry supplies what lies
            // above it, the address itself the low 21 bits, which makes a page of 2 MiB.
            const uint64_t page = (1ull << level) - 1;
            return (entry & 0x000ffffffffff000 & ~page) | (address & page);
        }
        table = at_address<const uint64_t>(entry & 0x000ffffffffff000);
    }
}

// The first of the 16 pages becomes the top table, which leaves 15 for the code under test. The
// members have to stay in this order, since top is taken from pool and pool points at memory.
struct Tables {
    alignas(4096) uint8_t memory[16 * 4096]{};
    IdentMapPool pool{memory, sizeof memory, 0};
    uint64_t *top = pool.take();
};

class IdentityMap : public testing::TestWithParam<bool> {
protected:
    void SetUp() override { paging_l5_active = GetParam(); }
    BareMachine machine_;
};
INSTANTIATE_TEST_SUITE_P(Levels, IdentityMap, testing::Bool(),
                         [](const auto &info) { return info.param ? "Five" : "Four"; });

TEST_P(IdentityMap, CoversWhatItWasAskedFor) {
    Tables tables;
    // The flags hold both bits that translate() looks at: 1 for an entry that is present and 0x80
    // for one that ends the walk early.
    const IdentMapInfo info{.pool = &tables.pool, .leaf_flags = 0x1e3};
    ASSERT_EQ(kernel_ident_mapping_init(info, tables.top, 511 * GIB, 513 * GIB),
              0); // across two of the upper tables
    for (const uint64_t inside : {511 * GIB, 512 * GIB - 1, 512 * GIB + 5 * MIB, 513 * GIB - 1})
        EXPECT_EQ(translate(tables.top, inside), inside);
    // The end of a range is exclusive, so 513 GiB itself must not be mapped.
    for (const uint64_t outside : {uint64_t{0}, 511 * GIB - 1, 513 * GIB})
        EXPECT_EQ(translate(tables.top, outside), NOT_MAPPED);

    const uint64_t used = tables.pool.used;
    // This piece is mapped already, so it may not cost another table.
    ASSERT_EQ(kernel_ident_mapping_init(info, tables.top, 511 * GIB, 511 * GIB + 2 * MIB), 0);
    EXPECT_EQ(tables.pool.used, used);
}

TEST_P(IdentityMap, KeepsWhatIsThere) {
    Tables tables;
    IdentMapInfo info{.pool = &tables.pool, .leaf_flags = 0x1e3, .offset = GIB};
    ASSERT_EQ(kernel_ident_mapping_init(info, tables.top, 0, 2 * MIB), 0);
    EXPECT_EQ(translate(tables.top, GIB), 0u);
    // The first call mapped the physical range from 0 to 2 MiB at 1 GiB. Asking for 1 GiB again
    // without the offset must leave that entry as it is and fill in just the 2 MiB behind it.
    info.offset = 0;
    ASSERT_EQ(kernel_ident_mapping_init(info, tables.top, GIB, GIB + 4 * MIB), 0);
    EXPECT_EQ(translate(tables.top, GIB), 0u);
    EXPECT_EQ(translate(tables.top, GIB + 2 * MIB), GIB + 2 * MIB);
}

TEST_P(IdentityMap, TakesLargePagesWhereTheyFit) {
    Tables tables;
    const IdentMapInfo info{.pool = &tables.pool, .leaf_flags = 0x1e3, .large_leaves = true};
    const uint64_t before = tables.pool.used;
    ASSERT_EQ(kernel_ident_mapping_init(info, tables.top, GIB, 3 * GIB + 2 * MIB), 0);
    EXPECT_EQ(translate(tables.top, 3 * GIB - 1), 3 * GIB - 1);
    EXPECT_EQ(translate(tables.top, 3 * GIB + 2 * MIB), NOT_MAPPED);
    // The two full GiB fit into entries of 1 GiB and need no table below. Only the last 2 MiB do,
    // so four levels take 1 + 1 pages and five take 2 + 1.
    const uint64_t upper_tables = GetParam() ? 2 : 1;
    EXPECT_EQ(tables.pool.used - before, (upper_tables + 1) * 4096);
    ASSERT_EQ(kernel_ident_mapping_init(info, tables.top, GIB, GIB + 2 * MIB), 0); // a piece of a large one
    EXPECT_EQ(translate(tables.top, 2 * GIB - 1), 2 * GIB - 1);
}

TEST_P(IdentityMap, FailsWhenThePoolIsUsedUp) {
    Tables tables;
    const IdentMapInfo info{.pool = &tables.pool, .leaf_flags = 0x1e3};
    // A table of 2 MiB entries covers 1 GiB, so 15 GiB need 15 of them and at least one table
    // above: 16 pages, where the pool has 15 left.
    EXPECT_EQ(kernel_ident_mapping_init(info, tables.top, 0, 15 * GIB), -ENOMEM);
}

// The tables of the image itself, with what the boot loader had in use before.
TEST_P(IdentityMap, TakesOverFromTheTablesInUse) {
    alignas(4096) static uint64_t loaders_table[512];
    for (const bool own_tables : {false, true}) {
        machine_.set_command_line("x");
        auto *in_use = own_tables ? reinterpret_cast<uint64_t *>(page_tables) : loaders_table;
        auto *top = in_use;
        // With five levels cr3 holds the same address in both rounds. What tells them apart is the
        // table that the first entry of the top one leads to.
        if (GetParam()) {
            top = reinterpret_cast<uint64_t *>(spare_top_table);
            top[0] = address_of(in_use) | 0x67;
        }
        machine_.cr3 = address_of(top);
        identmap_prepare(&machine_.parameters);
        EXPECT_EQ(machine_.cr3 == address_of(top), own_tables);

        const auto *new_top = at_address<const uint64_t>(machine_.cr3);
        // The code goes on running after the switch, so the image from its first to its last byte,
        // the parameters and the command line must all be found where they were.
        for (const uint64_t address :
             {address_of(image_start), address_of(image_end) - 1, address_of(&machine_.parameters),
              command_line_address(machine_.parameters)})
            EXPECT_EQ(translate(new_top, address), address);
    }
}

TEST_P(IdentityMap, StopsTheMachineWhenItsPoolIsUsedUp) {
    machine_.cr3 = 0x1000;
    paging_l5_active = 0;
    identmap_prepare(&machine_.parameters);
    EXPECT_NE(
        machine_.last_words([] { identmap_add(0, 64 * GIB); }).find("kernel_ident_mapping_init() failed"),
        std::string::npos);
}

TEST(PagingTrampoline, BorrowsMemoryThatTheTableCallsFree) {
    struct Case {
        const char *name;
        std::vector<e820_entry> table;
        uint64_t low_memory_end, place;
    };
    // The place is the end of low memory, or of the last usable piece below it, rounded down to a
    // page, less two pages: 0x8f800 becomes 0x8f000 and then 0x8d000. A piece of 0x1000 can't hold
    // two pages, and type 2 isn't usable, so both of those cases fall back to 0x50000 - 0x2000 =
    // 0x4e000.
    for (const auto &[name, table, end, place] : std::initializer_list<Case>{
             {"no table", {}, 0x9f123, 0x9d000},
             {"all free", {{0, 0x9fc00, 1}, {0x100000, 0x1000000, 1}}, 0x9f000, 0x9d000},
             {"ends earlier", {{0, 0x8f800, 1}}, 0x9f000, 0x8d000},
             {"the last piece is too small", {{0, 0x50000, 1}, {0x90000, 0x1000, 1}}, 0x9f000, 0x4e000},
             {"other kinds", {{0, 0x50000, 1}, {0x50000, 0x40000, 2}}, 0x9f000, 0x4e000},
         }) {
        boot_params parameters{};
        for (const e820_entry &entry : table)
            parameters.e820_table[parameters.e820_entries++] = entry;
        EXPECT_EQ(paging_trampoline_place(parameters, end), place) << name;
    }
}

} // namespace
