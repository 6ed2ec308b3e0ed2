/*
 * Draws random places for the kernel again and again and compares the set of places met with the
 * exact set that should be possible. Each case describes a machine through its command line, its
 * amount of memory and a function that changes the boot parameters, and may name a message that
 * has to show up on the serial port. A place counts as free if 32 MiB from there on lie in usable
 * memory and touch nothing reserved. Because the sets must be equal, a place too many fails a case
 * just as one too few does.
 */
#include "boot/unpack/kernel-placement.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/boot/bare-machine/acpi-builder.h"
#include "tests/boot/bare-machine/bare-machine.h"

namespace {

constexpr uint64_t MIB = 1 << 20, GIB = 1 << 30;
constexpr uint64_t NEEDED = 32 * MIB;
constexpr uint64_t START = 16 * MIB; // where the kernel goes without randomisation

// In MiB.
using Places = std::set<uint64_t>;
// Both ends are included: steps(992, 2048) holds 67 places.
Places steps(uint64_t first, uint64_t last) {
    Places places;
    for (uint64_t place = first; place <= last; place += 16)
        places.insert(place);
    return places;
}
Places operator+(Places a, const Places &b) {
    a.insert(b.begin(), b.end());
    return a;
}

struct Case {
    const char *name;
    const char *command_line;
    Places places;
    const char *says = "";
    uint64_t memory = 160 * MIB;
    // Runs after the usual memory map has been filled in, so it can add entries to it.
    void (*change)(boot_params &parameters) = [](boot_params &) {};
};

// One byte is enough to lose two places: a kernel at 80 would reach up to 112 MiB and cover it,
// and one at 96 would begin on it.
void reserve_initrd(boot_params &parameters) {
    parameters.hdr.ramdisk_image = 96 * MIB;
    parameters.hdr.ramdisk_size = 1;
}

void reserve_setup_data(boot_params &parameters) {
    // The parameters hold just the address, so the node has to outlive this function. Its length
    // of 24 counts what follows the head: 4 + 4 + 8 + 8 bytes, which in turn point to 16 MiB of
    // data at 80 MiB.
    static struct {
        setup_data_node head;
        uint32_t type, reserved;
        uint64_t length, address;
    } node{{0, SETUP_INDIRECT, 24}, SETUP_PCI, 0, 16 * MIB, 80 * MIB};
    parameters.hdr.setup_data = address_of(&node);
}

void reserve_usable_memory(boot_params &parameters) {
    // The entry for usable memory still covers this MiB. Where the two disagree, the reserved one
    // has to win.
    parameters.e820_table[parameters.e820_entries++] = {96 * MIB, MIB, 2};
}

void make_most_memory_movable(boot_params &parameters) {
    // The kernel must fit into one of the two ranges listed here. 96 to 128 MiB lies within 90 to
    // 140, while 112 to 144 runs over its end and 16 to 48 over the 20 MiB of the other.
    static const TableList tables(
        {affinity_table({{.start = 90 * MIB, .size = 50 * MIB}, {.start = 0, .size = 20 * MIB}})});
    parameters.acpi_rsdp_addr = tables.root();
}

struct EfiDescriptor {
    uint32_t type;
    uint64_t start, virtual_start, pages, attributes;
};
constexpr uint32_t LOADER_DATA = 2, CONVENTIONAL = 7;
constexpr uint64_t MORE_RELIABLE = 0x10000;

template <size_t count> void use_efi_map(boot_params &parameters, const EfiDescriptor (&map)[count]) {
    efi_info &info = parameters.efi_info;
    memcpy(&info.efi_loader_signature, "EL64", 4);
    // The address is split into two halves of 32 bits. As with the other data, the parameters
    // don't hold the map itself, which is why the callers make theirs static.
    info.efi_memmap = static_cast<uint32_t>(address_of(map));
    info.efi_memmap_hi = static_cast<uint32_t>(address_of(map) >> 32);
    info.efi_memmap_size = sizeof map;
    info.efi_memdesc_size = sizeof *map;
    static const TableList no_tables({});
    parameters.acpi_rsdp_addr = no_tables.root();
}

void use_firmware_map(boot_params &parameters) {
    // The kernel may go into conventional memory but not into what the loader uses: 96 + 32 = 128
    // just fits, and 112 would run into the second entry. 16 and 32 are usable by the other map
    // but no longer count.
    static const EfiDescriptor map[]{{CONVENTIONAL, 80 * MIB, 0, 48 * MIB / 4096, 0},
                                     {LOADER_DATA, 128 * MIB, 0, 64 * MIB / 4096, 0}};
    use_efi_map(parameters, map);
}

void use_reliable_memory(boot_params &parameters) {
    // Once some memory is marked as more reliable, the rest is passed over, and 32 MiB from 128 on
    // leave room for one place.
    static const EfiDescriptor map[]{{CONVENTIONAL, 80 * MIB, 0, 48 * MIB / 4096, 0},
                                     {CONVENTIONAL, 128 * MIB, 0, 32 * MIB / 4096, MORE_RELIABLE}};
    use_efi_map(parameters, map);
}

// The unpacked kernel grows from 16 MiB on, and the payload that it comes from lies at 70 to 80 MiB.
const Places ALL{16, 32, 80, 96, 112, 128}, NONE{16};
constexpr char NO_REGION[] = "Physical KASLR disabled: no suitable memory region!";

// With 160 MiB the last place is 128, as 128 + 32 = 160, while 48 and 64 would run into the
// payload. In the cases with huge pages, 900 MiB from 80 on are taken, so free memory goes on at
// 980 and the first multiple of 16 is 992. A page of 1 GiB then keeps 1024 to 2048 for itself,
// which leaves 992, ending at 1024, and 2048, ending at 2080. A size that follows its count
// doesn't apply to it, so there nothing is kept back.
const Case cases[] = {
    {"around the payload", "", ALL},
    {"too little memory", "", NONE, NO_REGION, 40 * MIB},
    {"not wanted", "nokaslr", NONE, "KASLR disabled: 'nokaslr' on cmdline."},

    {"less memory wanted", "mem=120M", {16, 32, 80}},
    {"less memory by its map", "memmap=120M", {16, 32, 80}},
    {"no memory at all ends the list", "mem=0 mem=120M", ALL},
    {"for another program", "-- mem=120M", ALL},
    {"memory added", "memmap=64M@1G", ALL},
    {"memory taken", "memmap=16M$96M", {16, 32, 112, 128}},
    {"memory taken without an end", "memmap=0xffffffffffffffff$96M", {16, 32}},
    {"a map that is exact", "memmap=exactmap,16M$96M", ALL},
    {"four regions", "memmap=1M#81M,1M!82M memmap=1M$83M memmap=1M$84M", {16, 32, 96, 112, 128}},
    {"more behind the fourth region", "memmap=1M$81M,1M$82M,1M$83M,1M$84M,2G", NONE, NO_REGION},
    {"a fifth region", "memmap=1M$81M memmap=1M$82M memmap=1M$83M memmap=1M$84M memmap=1M$100M", NONE,
     NO_REGION},

    {"a huge page", "hugepagesz=1G hugepages=1 memmap=900M$80M", {16, 32, 992, 2048}, "", 2080 * MIB},
    {"more huge pages than there are",
     "hugepagesz=1G hugepages=9 memmap=900M$80M",
     {16, 32, 992, 2048},
     "",
     2080 * MIB},
    {"huge pages of another size", "hugepages=1 hugepagesz=1G memmap=900M$80M",
     Places{16, 32} + steps(992, 2048), "", 2080 * MIB},
    {"the size twice", "hugepagesz=1G hugepagesz=1G", ALL, "Repeatedly set hugeTLB page size of 1G!"},

    {"an initial RAM disk", "", {16, 32, 112, 128}, "", 160 * MIB, reserve_initrd},
    {"data for the kernel elsewhere", "", {16, 32, 96, 112, 128}, "", 160 * MIB, reserve_setup_data},
    {"memory both usable and reserved", "", {16, 32, 112, 128}, "", 160 * MIB, reserve_usable_memory},
    {"movable memory", "", {96}, "", 160 * MIB, make_most_memory_movable},
    {"the firmware's own map", "", {80, 96}, "", 160 * MIB, use_firmware_map},
    {"memory that is more reliable", "", {128}, "", 160 * MIB, use_reliable_memory},
};

TEST(KernelPlacement, FindsEveryFreePlaceAndNoOther) {
    for (const Case &example : cases) {
        BareMachine machine;
        // Messages are read back from this port below, so it has to be in use before a place is
        // chosen.
        machine.use_serial_console();
        machine.set_command_line(example.command_line);
        boot_params &parameters = machine.parameters;
        parameters.hdr.init_size = 64 * MIB;
        parameters.e820_entries = 2;
        parameters.e820_table[0] = {0, 640 << 10, E820_RAM};
        parameters.e820_table[1] = {MIB, example.memory - MIB, E820_RAM};
        example.change(parameters);

        Places places;
        // If the n places are equally likely, one of them is missed by all 50n draws with a chance
        // of about e to the power of -50.
        const size_t draws = 50 * example.places.size(); // enough to meet each of them
        for (size_t i = 0; i < draws; i++) {
            // Both go in with the default, which is what the cases with NONE expect to get back.
            uint64_t place = START, virtual_address = START;
            kaslr_select_placement(70 * MIB, 5 * MIB, &place, NEEDED, &virtual_address);
            places.insert(place / MIB);
            EXPECT_EQ(virtual_address % (16 * MIB), 0u);
            EXPECT_LE(START, virtual_address);
            EXPECT_LE(virtual_address + NEEDED, GIB);
        }
        EXPECT_EQ(places, example.places) << example.name;
        const std::string &output = machine.serial_ports[0x3f8].text;
        // A case without a message demands silence. The search below finds an empty text in any
        // output, so this line is what checks those cases.
        EXPECT_EQ(output.empty(), !*example.says) << example.name << ": " << output.substr(0, 100);
        EXPECT_NE(output.find(example.says), std::string::npos)
            << example.name << ": " << output.substr(0, 100);
    }
}

} // namespace
