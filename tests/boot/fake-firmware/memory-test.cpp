/*
 * Tests how the stub picks, unprotects and describes memory on its way out of the firmware. A test
 * sets up a FakeFirmware, often with a memory map and planned failures, calls the stub and
 * compares the status with traces left in the fake: call counts, console text and blocks still in
 * use. Protection, MapWatcher and PciDevice stand in for interfaces and a callback that the stub
 * calls; they note what arrives and answer as the test has chosen. The last tests run the stub's
 * reserve, read, record and fill steps in that order and read the finished boot_params.
 */
#include <gtest/gtest.h>

#include "boot/stub/leave-firmware.h"
#include "boot/stub/memory-table.h"
#include "boot/stub/stub-options.h"
#include "tests/boot/fake-firmware/fake-firmware.h"

namespace {

constexpr uint64_t MIB = 1 << 20;
constexpr uint64_t SLOT = 16 * MIB;

// Takes the size in bytes and stores whole pages; a remainder would be dropped, so callers pass
// multiples of FIRMWARE_PAGE.
EfiMemoryDescriptor memory(EfiMemoryType type, uint64_t start, uint64_t size, uint64_t attributes = 0) {
    return {type, start, 0, size / FIRMWARE_PAGE, attributes};
}

TEST(RandomPlace, EveryAlignedPlaceCanBeChosen) {
    // 32 MiB at a multiple of 16 MiB fits at four places: 16, 32, 272 and 288 MiB. The last one
    // ends at 320 MiB, exactly where its range does. The other ranges must not count: 640 KiB and
    // 31 MiB are too small, one holds loader data and one is hot-pluggable.
    const std::vector<EfiMemoryDescriptor> plain = {
        memory(EFI_CONVENTIONAL_MEMORY, 0x1000, 640 * 1024),
        memory(EFI_CONVENTIONAL_MEMORY, MIB, 63 * MIB), // 16 and 32 MiB
        memory(EFI_LOADER_DATA, 64 * MIB, 64 * MIB),
        memory(EFI_CONVENTIONAL_MEMORY, 128 * MIB, 100 * MIB, EFI_MEMORY_HOT_PLUGGABLE),
        memory(EFI_CONVENTIONAL_MEMORY, 257 * MIB, 63 * MIB), // 272 and 288 MiB
        memory(EFI_CONVENTIONAL_MEMORY, 320 * MIB, 31 * MIB),
    };
    std::vector<EfiMemoryDescriptor> mirrored = plain;
    // Once the map has memory marked as more reliable, only that may be chosen. These 48 MiB offer
    // two places, 1024 and 1040 MiB, as 1040 + 32 is their end.
    mirrored.push_back(memory(EFI_CONVENTIONAL_MEMORY, 1024 * MIB, 48 * MIB, EFI_MEMORY_MORE_RELIABLE));
    const struct {
        const char *name;
        const std::vector<EfiMemoryDescriptor> &memory;
        // Scaled to the number of places: of four, 0x40000000 * 4 >> 32 gives index 1, the second,
        // and 0xffffffff gives index 3, the last.
        uint32_t random;
        // The highest address is inclusive. A block at 32 MiB ends with byte 64 MiB - 1, so a
        // limit one lower leaves only the place at 16 MiB.
        uint64_t lowest, highest, expected; // 0: none
    } cases[] = {
        {"first", plain, 0, SLOT, NO_MEMORY_LIMIT, 16 * MIB},
        {"second", plain, 0x40000000, SLOT, NO_MEMORY_LIMIT, 32 * MIB},
        {"third", plain, 0x80000000, SLOT, NO_MEMORY_LIMIT, 272 * MIB},
        {"last", plain, 0xffffffff, SLOT, NO_MEMORY_LIMIT, 288 * MIB},
        {"above a limit", plain, 0, 20 * MIB, NO_MEMORY_LIMIT, 32 * MIB},
        {"below a limit", plain, 0xffffffff, 0, 64 * MIB - 1, 32 * MIB},
        {"below a lower one", plain, 0xffffffff, 0, 64 * MIB - 2, 16 * MIB},
        {"nowhere", plain, 0, 0, SLOT, 0},
        {"mirrored memory only", mirrored, 0, SLOT, NO_MEMORY_LIMIT, 1024 * MIB},
        {"last of mirrored memory", mirrored, 0xffffffff, SLOT, NO_MEMORY_LIMIT, 1040 * MIB},
    };
    for (const auto &[name, map, random, lowest, highest, expected] : cases) {
        FakeFirmware firmware;
        firmware.memory = map;
        uint64_t address = 0;
        // The size is 100 bytes short of 32 MiB but has to count as whole pages. Unrounded, a
        // block at 32 MiB would end at 64 MiB - 101 and pass the limit of 64 MiB - 2, where 16 MiB
        // is expected.
        const EfiStatus status = stub_pages_alloc_random(
            {32 * MIB - 100, SLOT, random, EFI_LOADER_CODE, lowest, highest}, &address);
        EXPECT_EQ(status, expected ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES) << name;
        EXPECT_EQ(address, expected) << name;
        // Nothing is freed here, so a success leaves one block behind, and a failure must leave
        // none.
        EXPECT_EQ(firmware.blocks_in_use(), expected ? 1u : 0u) << name;
    }
}

TEST(PagesBelow, KeepTheLimit) {
    FakeFirmware firmware;
    uint64_t address;
    // An assertion, because address has no value after a failure and is used below.
    ASSERT_EQ(stub_pages_alloc_below(5000, &address, 0xffffffff), EFI_SUCCESS);
    // 5000 bytes take two pages. Their end may be 4 GiB itself, since the limit names the last
    // byte that may be used.
    EXPECT_LE(address + 2 * FIRMWARE_PAGE, 1ull << 32);
    stub_pages_free(5000, address);
    // Freeing zero bytes must not reach the firmware: the count below stays at one.
    stub_pages_free(0, address);
    EXPECT_EQ(firmware.count("FreePages"), 1);

    // With a limit of 0x2ffe the page at 0x2000 lacks its last byte, 0x2fff, so the allocation has
    // to fail instead of handing out a page that crosses the limit.
    firmware.no_memory_below = 0x2fff;
    EXPECT_EQ(stub_pages_alloc_below(1, &address, 0x2ffe), EFI_OUT_OF_RESOURCES)
        << "the last page isn't whole";
    EXPECT_EQ(stub_pages_alloc_below(1, &address, NO_MEMORY_LIMIT), EFI_SUCCESS);
}

// Doubles for the two ways to change memory protection: the attribute protocol and the DXE
// services. Each setter appends its arguments to calls and returns the status chosen by the test;
// describe() answers from spaces. A test has to put the addresses of attributes and dxe into
// protection_services before the stub can find them.
struct Protection {
    EfiMemoryAttributes attributes{nullptr, set_attributes, clear_attributes};
    EfiDxeServices dxe{};
    std::vector<GcdMemorySpace> spaces;
    std::string calls;
    EfiStatus set_status = EFI_SUCCESS, clear_status = EFI_SUCCESS;

    // The DXE functions get no pointer to their object, so all doubles go through this one. It
    // names the Protection built last, which means that only one can be in use at a time.
    static inline Protection *current;
    Protection() {
        current = this;
        dxe.GetMemorySpaceDescriptor = describe;
        dxe.SetMemorySpaceAttributes = set_space;
    }
    static EfiStatus note(const char *what, uint64_t start, uint64_t size, uint64_t bits, EfiStatus status) {
        // Large enough for the longest note: a word of five letters, three numbers of 16 hex
        // digits and four separators make 57 characters.
        char text[100];
        snprintf(text, sizeof text, "%s %lx+%lx=%lx ", what, start, size, bits);
        current->calls += text;
        return status;
    }
    static FIRMWARE_CALL EfiStatus set_attributes(EfiMemoryAttributes *, uint64_t start, uint64_t size,
                                                  uint64_t bits) {
        return note("set", start, size, bits, current->set_status);
    }
    static FIRMWARE_CALL EfiStatus clear_attributes(EfiMemoryAttributes *, uint64_t start, uint64_t size,
                                                    uint64_t bits) {
        return note("clear", start, size, bits, current->clear_status);
    }
    static FIRMWARE_CALL EfiStatus set_space(uint64_t start, uint64_t size, uint64_t bits) {
        return note("space", start, size, bits, current->set_status);
    }
    static FIRMWARE_CALL EfiStatus describe(uint64_t address, GcdMemorySpace *ret) {
        // Ranges are half open, and the first match wins. An address outside all of them gives
        // EFI_NOT_FOUND.
        for (const GcdMemorySpace &space : current->spaces)
            if (address >= space.BaseAddress && address < space.BaseAddress + space.Length) {
                *ret = space;
                return EFI_SUCCESS;
            }
        return EFI_NOT_FOUND;
    }
};

TEST(Protection, UsesWhatTheFirmwareOffers) {
    FakeFirmware firmware;
    Protection protection;
    // With neither interface registered there is nothing to adjust, and that counts as success.
    EXPECT_EQ(stub_adjust_memory_attributes(0x10800, 0x1000), EFI_SUCCESS) << "neither way";

    // The request 0x10800+0x3000 is widened to the pages from 0x10000 to 0x14000. The first and
    // the last space restrict access and are clipped to that range, one page each. The second has
    // neither XP nor RO, and the third is of a type that must be left alone, so both are skipped.
    protection.spaces = {
        {0, 0x11000, 0, EFI_MEMORY_XP, GCD_SYSTEM_MEMORY, nullptr, nullptr},
        {0x11000, 0x1000, 0, EFI_MEMORY_WB, GCD_SYSTEM_MEMORY, nullptr, nullptr},
        {0x12000, 0x1000, 0, EFI_MEMORY_XP, 3, nullptr, nullptr},
        {0x13000, 0x9000, 0, EFI_MEMORY_RO, GCD_MORE_RELIABLE_MEMORY, nullptr, nullptr},
    };
    protection_services.dxe = &protection.dxe;
    // A refusal on this path only leads to a warning: the walk goes on to the next space and the
    // result is still success.
    protection.set_status = EFI_DEVICE_ERROR;
    EXPECT_EQ(stub_adjust_memory_attributes(0x10800, 0x3000), EFI_SUCCESS);
    EXPECT_EQ(protection.calls, "space 10000+1000=8 space 13000+1000=8 ");
    EXPECT_EQ(
        firmware.console,
        "EFI stub: WARNING: Unable to unprotect memory range [00010000,00011000]: 8000000000000007\r\n"
        "EFI stub: WARNING: Unable to unprotect memory range [00013000,00014000]: 8000000000000007\r\n");

    // From here on both ways are on offer, and the protocol has to win: no "space" note may
    // appear. 0x10800+0x1000 touches two pages, hence 10000+2000. Read-only is set first; if that
    // fails, no-execute isn't cleared at all, and either failure becomes the result.
    protection_services.attributes = &protection.attributes;
    const struct {
        EfiStatus set, clear, result;
        const char *calls, *complaint;
    } cases[] = {
        {EFI_SUCCESS, EFI_SUCCESS, EFI_SUCCESS, "set 10000+2000=20000 clear 10000+2000=4000 ", ""},
        {EFI_DEVICE_ERROR, EFI_SUCCESS, EFI_DEVICE_ERROR, "set 10000+2000=20000 ",
         "EFI stub: WARNING: Failed to set EFI_MEMORY_RO attribute\r\n"},
        {EFI_SUCCESS, EFI_UNSUPPORTED, EFI_UNSUPPORTED, "set 10000+2000=20000 clear 10000+2000=4000 ",
         "EFI stub: WARNING: Failed to clear EFI_MEMORY_XP attribute\r\n"},
    };
    for (const auto &[set, clear, result, calls, complaint] : cases) {
        protection.set_status = set, protection.clear_status = clear;
        // Both texts only grow, so they are emptied before each call.
        protection.calls.clear(), firmware.console.clear();
        EXPECT_EQ(stub_adjust_memory_attributes(0x10800, 0x1000), result);
        EXPECT_EQ(protection.calls, calls);
        EXPECT_EQ(firmware.console, complaint);
    }
}

// Callback for exit_boot() that counts its calls and checks that it gets the one descriptor of 100
// pages which the tests put into the firmware. Its answer decides whether the exit goes on.
struct MapWatcher {
    int calls = 0;
    EfiStatus answer = EFI_SUCCESS;
    static EfiStatus look(StubMemoryMap &map, void *data) {
        auto *watcher = static_cast<MapWatcher *>(data);
        watcher->calls++;
        EXPECT_EQ(map.count(), 1u);
        EXPECT_EQ(map[0].NumberOfPages, 100u);
        return watcher->answer;
    }
};

constexpr Guid MEMORY_MAP_TABLE{0x800f683f, 0xd08b, 0x423a, {0xa2, 0x93, 0x96, 0x5c, 0x3c, 0x6f, 0xe2, 0xb4}};

TEST(ExitBoot, TriesAgainOnceWhenTheMapChanged) {
    const struct {
        const char *name;
        // How many attempts to exit are turned down for an outdated map key. One leads to a new
        // map, a second callback and a second attempt; after two the stub gives up with
        // EFI_INVALID_PARAMETER.
        int stale_keys;
        EfiStatus callback;
        const char *failing;
        // Which call of the failing service fails. For GetMemoryMap the first asks for the size,
        // the second fetches the map and the third fetches it again after a refused exit.
        int nth;
        EfiStatus expected;
        int looks, exits;
        // True in exactly those rows that reach ExitBootServices. If the stub stops earlier, it
        // has to withdraw the table and free the map; afterwards both stay.
        bool published;
    } cases[] = {
        {"at once", 0, EFI_SUCCESS, "", 1, EFI_SUCCESS, 1, 1, true},
        {"one change", 1, EFI_SUCCESS, "", 1, EFI_SUCCESS, 2, 2, true},
        {"two changes", 2, EFI_SUCCESS, "", 1, EFI_INVALID_PARAMETER, 2, 2, true},
        {"refused", 0, EFI_SUCCESS, "ExitBootServices", 1, EFI_DEVICE_ERROR, 1, 1, true},
        {"callback fails", 0, EFI_LOAD_ERROR, "", 1, EFI_LOAD_ERROR, 1, 0, false},
        {"no map at all", 0, EFI_SUCCESS, "GetMemoryMap", 1, EFI_LOAD_ERROR, 0, 0, false},
        {"no map", 0, EFI_SUCCESS, "GetMemoryMap", 2, EFI_DEVICE_ERROR, 0, 0, false},
        {"no second map", 1, EFI_SUCCESS, "GetMemoryMap", 3, EFI_DEVICE_ERROR, 1, 1, true},
        {"map can't be published", 0, EFI_SUCCESS, "InstallConfigurationTable", 1, EFI_DEVICE_ERROR, 0, 0,
         false},
    };
    for (const auto &[name, stale_keys, callback, failing, nth, expected, looks, exits, published] : cases) {
        FakeFirmware firmware;
        firmware.memory = {memory(EFI_CONVENTIONAL_MEMORY, 0, 100 * FIRMWARE_PAGE)};
        firmware.stale_map_keys = stale_keys;
        firmware.fail(failing, EFI_DEVICE_ERROR, nth);
        MapWatcher watcher{.answer = callback};
        EXPECT_EQ(exit_boot(nullptr, &watcher, MapWatcher::look), expected) << name;
        EXPECT_EQ(watcher.calls, looks) << name;
        EXPECT_EQ(firmware.count("ExitBootServices"), exits) << name;
        EXPECT_EQ(firmware.left, expected == EFI_SUCCESS) << name;
        EXPECT_EQ(firmware.find_table(MEMORY_MAP_TABLE) != nullptr, published) << name;
        EXPECT_EQ(firmware.blocks_in_use(), published ? 1u : 0u) << name;
    }
}

struct PciDevice {
    // Has to stay the first member: of() casts the protocol's address to that of the whole device.
    EfiPciIo protocol{};
    uint64_t bus;
    // The command starts with I/O, memory and bus mastering enabled, the lowest three bits.
    uint16_t device_class, command = 0x7;
    EfiStatus write_status = EFI_SUCCESS;

    PciDevice(uint64_t on_bus, uint16_t of_class) : bus(on_bus), device_class(of_class) {
        protocol.PciRead = read;
        protocol.PciWrite = write;
        protocol.GetLocation = locate;
    }
    static PciDevice &of(EfiPciIo *protocol) { return *reinterpret_cast<PciDevice *>(protocol); }
    static FIRMWARE_CALL EfiStatus read(EfiPciIo *device, EfiPciWidth, uint32_t offset, size_t, void *value) {
        // Offset 0x0a gives the class, and every other offset the command register; two bytes are
        // copied whatever width was asked for.
        memcpy(value, offset == 0x0a ? &of(device).device_class : &of(device).command, 2);
        return EFI_SUCCESS;
    }
    static FIRMWARE_CALL EfiStatus write(EfiPciIo *device, EfiPciWidth, uint32_t offset, size_t,
                                         void *value) {
        EXPECT_EQ(offset, 4u);
        // A refused write leaves the command as it was.
        if (of(device).write_status == EFI_SUCCESS)
            memcpy(&of(device).command, value, 2);
        return of(device).write_status;
    }
    static FIRMWARE_CALL EfiStatus locate(EfiPciIo *device, uint64_t *, uint64_t *bus, uint64_t *,
                                          uint64_t *) {
        *bus = of(device).bus;
        return EFI_SUCCESS;
    }
};

TEST(ExitBoot, ClosesPciBridgesWhenAsked) {
    FakeFirmware firmware;
    firmware.memory = {memory(EFI_CONVENTIONAL_MEMORY, 0, 100 * FIRMWARE_PAGE)};
    // The bridges sit on bus 0 and must not be disconnected; of the two devices behind them the
    // display is spared as well.
    PciDevice bridge(0, 0x0604), stuck_bridge(0, 0x0604), disk(1, 0x0106), display(1, 0x0300);
    stuck_bridge.write_status = EFI_DEVICE_ERROR;
    for (PciDevice *device : {&bridge, &stuck_bridge, &disk, &display})
        firmware.devices.push_back({{offer(device->protocol)}, ""});
    // A handle whose interface is null has to be passed over without changing the results below.
    firmware.devices.push_back({{{EfiPciIo::GUID, nullptr}}, ""});

    stub_options.disable_early_pci_dma = true;
    MapWatcher watcher;
    EXPECT_EQ(exit_boot(nullptr, &watcher, MapWatcher::look), EFI_SUCCESS);
    EXPECT_EQ(firmware.count("DisconnectController"), 1) << "the disk alone";
    // 0x7 without the bus master bit 0x4. The other bridge refuses the write, which costs one
    // error message but doesn't stop the exit.
    EXPECT_EQ(bridge.command, 0x3);
    EXPECT_EQ(disk.command, 0x7);
    EXPECT_EQ(firmware.console, "EFI stub: ERROR: Failed to disable PCI busmastering\r\n");
}

std::string describe(const e820_entry &entry) {
    char text[60];
    snprintf(text, sizeof text, "%lx+%lx=%u ", entry.addr, entry.size, entry.type);
    return text;
}

// Converts the firmware's map in the way that the boot does.
EfiStatus convert(FakeFirmware &firmware, boot_params &parameters,
                  const std::vector<EfiMemoryDescriptor> &reserved,
                  const std::vector<EfiMemoryDescriptor> &final) {
    MemoryTableExtension extension;
    // The space is reserved from one map and filled from another, as the firmware's map may grow
    // in between. Tests pass two different maps to check how much growth is tolerated.
    firmware.memory = reserved;
    EXPECT_EQ(stub_memory_table_reserve(extension), EFI_SUCCESS);
    EXPECT_EQ(firmware.blocks_in_use(), extension.node ? 1u : 0u);
    firmware.memory = final;
    OwnedPool<StubMemoryMap> map;
    EXPECT_EQ(stub_memory_map_get(map, PublishMap::No), EFI_SUCCESS);
    EXPECT_EQ(stub_record_efi_info(*map, &parameters), EFI_SUCCESS);
    return stub_memory_table_fill(parameters, extension);
}

TEST(MemoryTable, ConvertsAndJoinsDescriptors) {
    FakeFirmware firmware;
    std::vector<EfiMemoryDescriptor> map;
    // One page for each type, end to end. Types 1 to 4 all become RAM and join into 1000+4000;
    // type 7 is RAM too, but 5 and 6 lie between. Types 15 and 16 yield no entry.
    for (uint32_t type = 0; type <= 16; type++)
        map.push_back(memory(static_cast<EfiMemoryType>(type), 0x1000 * type, 0x1000));
    // Two RAM pages with a hole at 0x101000, which must keep them apart.
    map.push_back(memory(EFI_CONVENTIONAL_MEMORY, 0x100000, 0x1000));
    map.push_back(memory(EFI_LOADER_CODE, 0x102000, 0x1000));
    boot_params parameters{};
    EXPECT_EQ(convert(firmware, parameters, map, map), EFI_SUCCESS);
    std::string entries;
    for (int i = 0; i < parameters.e820_entries; i++)
        entries += describe(parameters.e820_table[i]);
    EXPECT_EQ(entries,
              "0+1000=2 1000+4000=1 5000+2000=2 7000+1000=1 8000+1000=5 9000+1000=3 a000+1000=4 b000+3000=2 "
              "e000+1000=7 100000+1000=1 102000+1000=1 ");
    EXPECT_EQ(parameters.alt_mem_k, 0x8000u);
    EXPECT_EQ(memcmp(&parameters.efi_info, "EL64", 4), 0);
    EXPECT_EQ(joined(parameters.efi_info.efi_systab, parameters.efi_info.efi_systab_hi),
              address_of(&firmware.table));
}

TEST(MemoryTable, SpillsIntoAnExtension) {
    const auto scattered = [](size_t count) {
        std::vector<EfiMemoryDescriptor> map;
        // Every page is followed by a hole of one page, so nothing is joined and each descriptor
        // needs an entry of its own.
        for (size_t i = 0; i < count; i++)
            map.push_back(memory(EFI_CONVENTIONAL_MEMORY, i * 0x2000, 0x1000));
        return map;
    };
    const struct {
        // Room is made for 32 entries more than the first map has. 96 + 32 is 128, which the table
        // in boot_params holds by itself, so a 129th fails; 97 + 32 needs an extension with one
        // entry.
        size_t reserved, final;
        EfiStatus expected;
    } cases[] = {
        {96, 128, EFI_SUCCESS},          {96, 129, EFI_BUFFER_TOO_SMALL}, {97, 129, EFI_SUCCESS},
        {97, 130, EFI_BUFFER_TOO_SMALL}, {200, 232, EFI_SUCCESS},
    };
    for (const auto &[reserved, final, expected] : cases) {
        FakeFirmware firmware;
        // A node that is already in the list: the extension has to be linked behind it, not
        // replace it.
        setup_data_node other{0, SETUP_PCI, 0};
        boot_params parameters{};
        parameters.hdr.setup_data = address_of(&other);
        EXPECT_EQ(convert(firmware, parameters, scattered(reserved), scattered(final)), expected)
            << reserved << ' ' << final;
        if (expected != EFI_SUCCESS)
            continue;
        EXPECT_EQ(parameters.e820_entries, 128);
        EXPECT_EQ(other.next != 0, final > 128);
        if (!other.next)
            continue;
        const auto *extension = at_address<setup_data_node>(other.next);
        EXPECT_EQ(extension->type, SETUP_E820_EXT);
        EXPECT_EQ(extension->next, 0u);
        ASSERT_EQ(extension->len, (final - 128) * sizeof(e820_entry));
        const auto *entries = reinterpret_cast<const e820_entry *>(extension + 1);
        // The last entry of the map has index final - 1, and the first 128 are in boot_params. For
        // 232 this reads entries[103], which describes 231 * 0x2000 = 0x1ce000.
        EXPECT_EQ(describe(entries[final - 129]), describe({(final - 1) * 0x2000, 0x1000, E820_RAM}));
    }
}

} // namespace
