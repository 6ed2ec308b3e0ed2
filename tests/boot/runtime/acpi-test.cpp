/*
 * Checks how the boot code finds the ACPI root pointer and which memory it takes for immovable.
 * Each test fills a BareMachine with memory, boot parameters and hand-made tables, then calls the
 * boot code, which reads them as if it had just been started. The root pointer is looked for in
 * BIOS memory, in the UEFI tables, in a list passed on by a previous kernel and in the boot
 * parameters. The affinity tests set that last parameter, so they reach their table without a
 * search.
 */
#include "boot/runtime/acpi-tables.h"

#include <gtest/gtest.h>

#include "tests/boot/bare-machine/acpi-builder.h"
#include "tests/boot/bare-machine/bare-machine.h"

namespace {

// The address counts from the start of low_memory, and all the bytes must fit in behind it.
void place(BareMachine &machine, uint32_t address, const Bytes &bytes) {
    std::copy(bytes.begin(), bytes.end(), machine.low_memory.begin() + address);
}

TEST(RootPointer, IsFoundInTheBiosMemory) {
    // A root pointer of revision 0 has 20 bytes and one sum over them; later ones have 36 bytes
    // and a second sum over all. Byte 33 therefore spoils revision 2 but means nothing in revision
    // 0, while byte 9 spoils either. Of the three in "wrong sums" only the one at 0xe0200 is
    // valid.
    Bytes broken_extension = root_pointer(2);
    broken_extension[33]++;
    Bytes old_with_garbage = root_pointer(0);
    old_with_garbage[33]++;
    Bytes broken = root_pointer(0);
    broken[9]++;

    struct Case {
        const char *name;
        uint16_t extended_data; // segment
        std::map<uint32_t, Bytes> memory;
        uint64_t found;
    };
    // Root pointers lie on multiples of 16, so 0xffff0 is the last place and 0xe0008 is none.
    // Segment 0x9fc0 starts at 0x9fc00 and is searched before 0xe0000. Only its first KiB counts:
    // from 0x90000 that ends at 0x903ff, just before 0x90400.
    for (const auto &[name, extended_data, memory, found] : std::initializer_list<Case>{
             {"nothing", 0, {}, 0},
             {"last place", 0, {{0xffff0, root_pointer(0)}}, 0xffff0},
             {"between two places", 0, {{0xe0008, root_pointer(0)}}, 0},
             {"extended data first",
              0x9fc0,
              {{0x9fc10, root_pointer(2)}, {0xe0000, root_pointer(2)}},
              0x9fc10},
             {"behind the first KiB", 0x9000, {{0x90400, root_pointer(2)}}, 0},
             {"wrong sums",
              0,
              {{0xe0000, broken}, {0xe0100, broken_extension}, {0xe0200, old_with_garbage}},
              0xe0200},
         }) {
        BareMachine machine;
        // The BIOS keeps the segment of its extended data area in this word.
        machine.put(0x40e, extended_data);
        for (const auto &[address, bytes] : memory)
            place(machine, address, bytes);
        EXPECT_EQ(acpi_find_rsdp_address(), found) << name;
    }
}

TEST(RootPointer, IsFoundAmongTheTablesOfUefi) {
    constexpr uint64_t ACPI_2[] = {0x11d3e4f18868e871, 0x81883cc7800022bc},
                       ACPI_1[] = {0x11d32d88eb9d2d30, 0x4dc13f279000169a};
    BareMachine machine;
    // Three entries of three values each: two for the identifier, one for the address.
    const uint64_t tables[] = {1, 2, 3, ACPI_1[0], ACPI_1[1], 0x1000, ACPI_2[0], ACPI_2[1], 0x2000};
    uint64_t system_table[15]{};
    // In the 64-bit system table the list's address stands at 0x70 and the number of its entries
    // at 0x68.
    system_table[0x70 / 8] = address_of(tables);
    efi_info &info = machine.parameters.efi_info;
    memcpy(&info.efi_loader_signature, "EL64", 4);
    // The signature promises UEFI, but the system table's address is still zero.
    EXPECT_NE(machine.last_words([] { acpi_find_rsdp_address(); }).find("unable to locate system table."),
              std::string::npos);

    info.efi_systab = static_cast<uint32_t>(address_of(system_table));
    info.efi_systab_hi = static_cast<uint32_t>(address_of(system_table) >> 32);
    // One entry shows only the foreign table, two add ACPI 1, three add ACPI 2, which wins
    // although it comes last.
    for (const auto &[count, found] :
         std::initializer_list<std::pair<uint64_t, uint64_t>>{{1, 0}, {2, 0x1000}, {3, 0x2000}}) {
        system_table[0x68 / 8] = count;
        EXPECT_EQ(acpi_find_rsdp_address(), found);
    }

    // The previous kernel has moved the list.
    const uint64_t moved_tables[] = {ACPI_2[0], ACPI_2[1], 0x3000, 0, 0, 0, 0, 0, 0};
    // The third value is the address of the moved list. The count still comes from the system
    // table and is 3 by now, so the moved list has three entries too.
    struct {
        setup_data_node head;
        uint64_t values[3];
    } node{{0, SETUP_EFI, sizeof node.values}, {0, 0, address_of(moved_tables)}};
    machine.parameters.hdr.setup_data = address_of(&node);
    EXPECT_EQ(acpi_find_rsdp_address(), 0x3000u);

    // An address from the boot loader goes before every search.
    machine.parameters.acpi_rsdp_addr = 0x4000;
    EXPECT_EQ(acpi_find_rsdp_address(), 0x4000u);
}

// Returns the starts of the regions that srat_count_immovable() leaves in immovable_regions. The
// other table in front makes the code search for the right one. Machine and tables must exist
// during the call, because the boot code follows their addresses.
std::vector<uint64_t> immovable_starts(const Bytes &srat, const char *command_line) {
    BareMachine machine;
    machine.set_command_line(command_line);
    const TableList tables({table("APIC", {}), srat});
    machine.parameters.acpi_rsdp_addr = tables.root();

    std::vector<uint64_t> starts;
    for (size_t i = 0, count = srat_count_immovable(); i < count; i++)
        starts.push_back(immovable_regions[i].start);
    return starts;
}

TEST(ImmovableMemory, IsReadFromTheAffinityTable) {
    // Enabled and hot-pluggable, one bit each.
    constexpr uint32_t HOT_PLUGGABLE = 3;
    const Affinity first{.start = 1, .size = 10}, second{.start = 2, .size = 10};
    using Starts = std::vector<uint64_t>;
    struct Case {
        const char *name;
        Bytes srat;
        Starts starts;
        const char *command_line = "";
    };
    // A damaged entry at the end costs only itself, but one of length 0, from which no step leads
    // on, voids the whole table. So does an entry too many: 2047 regions fit, and 2048 give none
    // rather than a part.
    for (const auto &[name, srat, starts, command_line] : std::initializer_list<Case>{
             {"two", affinity_table({first, second}), {1, 2}},
             {"movable and empty ones",
              affinity_table(
                  {{.start = 3, .size = 1, .flags = HOT_PLUGGABLE}, {.start = 4, .size = 0}, second}),
              {2}},
             {"other types", affinity_table({{.type = 0, .length = 16, .start = 5, .size = 1}, second}), {2}},
             {"too short for its type", affinity_table({{.length = 16, .start = 5, .size = 1}, second}), {2}},
             {"cut off", affinity_table({first, second}, 8), {1}},
             {"without a length", affinity_table({first, {.length = 0, .start = 5, .size = 1}}), {}},
             {"as many as fit", affinity_table(std::vector<Affinity>(2047, first)), Starts(2047, 1)},
             {"too many", affinity_table(std::vector<Affinity>(2048, first)), {}},
             {"switched off", affinity_table({first}), {}, "acpi=off"},
             {"another setting", affinity_table({first}), {1}, "acpi=offline"},
             {"old list wanted, and there is none", affinity_table({first}), {}, "acpi=rsdt"},
         })
        EXPECT_EQ(immovable_starts(srat, command_line), starts) << name;
}

} // namespace
