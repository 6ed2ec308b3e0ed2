// The whole way from the stub's entry to the kernel.
#include <gtest/gtest.h>

#include "boot/stub/secure-boot-state.h"
#include "boot/stub/stub-main.h"
#include "tests/boot/fake-firmware/fake-firmware.h"
#include "tests/boot/fake-firmware/fake-machine.h"

using End = FakeFirmware::End;

namespace {

constexpr uint64_t MIB = 1 << 20;

// A machine ready to boot: one device that offers both the loaded image and the volume with the
// RAM disk, and 1 GiB of memory. The firmware keeps pointers to the members, so an object must not
// be copied or moved once it is built.
struct Start {
    FakeFirmware firmware;
    FakeVolume volume;
    EfiLoadedImage image{};
    // Owns the text that image.LoadOptions points to, so it has to live as long as the image and
    // must not change.
    std::u16string options;

    explicit Start(const std::u16string &text = u"") : options(text) {
        // The machine is a global shared by all tests. Resetting it here means that a test may
        // change it only after building its Start; earlier settings would be lost.
        machine = {};
        volume.files = {{u"initrd.img", "ramdisk"}};
        image.LoadOptions = options.data();
        image.LoadOptionsSize = static_cast<uint32_t>(options.size() * sizeof(char16_t));
        image.DeviceHandle = FakeFirmware::handle(0);
        firmware.devices = {{{offer(image), offer(volume.protocol)}, ""}};
        // Three separate ranges: low memory, 1 MiB up to 1 GiB and a reserved one. They don't
        // join, so the kernel should get three table entries.
        firmware.memory = {
            {EFI_CONVENTIONAL_MEMORY, 0, 0, 0x9f, 0},
            {EFI_CONVENTIONAL_MEMORY, MIB, 0, 1023 * MIB / 4096, 0},
            {EFI_RESERVED_MEMORY, 1024 * MIB, 0, 16, 0},
        };
    }
    // Without parameters the stub starts as if called by the firmware and makes its own; with
    // them, as if called by a boot loader. The result tells how the run ended: in the kernel, with
    // a status or by dying.
    End run(boot_params *parameters = nullptr) {
        return firmware.run([&] { efi_stub_entry(FakeFirmware::handle(0), &firmware.table, parameters); });
    }
};

TEST(Start, TheKernelGetsWhatItNeeds) {
    Start start(u"nokaslr root=/dev/vda initrd=initrd.img");
    const End end = start.run();
    // An assertion, because end.parameters is followed below.
    ASSERT_EQ(end.how, End::Kernel) << start.firmware.console;
    EXPECT_EQ(end.value, 16 * MIB + FAKE_ENTRY_OFFSET);
    EXPECT_EQ(machine.kernel_address, 16 * MIB);
    EXPECT_EQ(machine.kernel_virtual_address, 16 * MIB);
    EXPECT_TRUE(start.firmware.left);

    const boot_params &parameters = *end.parameters;
    EXPECT_EQ(boot_parameters, &parameters);
    EXPECT_STREQ(at_address<char>(command_line_address(parameters)),
                 "nokaslr root=/dev/vda initrd=initrd.img");
    EXPECT_EQ(parameters.hdr.type_of_loader, 0x21);
    EXPECT_EQ(parameters.hdr.root_flags, 1);
    EXPECT_EQ(parameters.hdr.vid_mode, 0xffff);
    EXPECT_EQ(parameters.hdr.loadflags, 0);
    EXPECT_EQ(parameters.secure_boot, SECURE_BOOT_DISABLED);
    EXPECT_EQ(parameters.e820_entries, 3);
    // The length of "ramdisk", put together from the low and high halves of the size.
    EXPECT_EQ(joined(parameters.hdr.ramdisk_size, parameters.ext_ramdisk_size), 7u);
    EXPECT_EQ(memcmp(at_address<char>(joined(parameters.hdr.ramdisk_image, parameters.ext_ramdisk_image)),
                     "ramdisk", 7),
              0);
    EXPECT_EQ(start.firmware.console, "");
}

TEST(Start, ABootLoadersParametersAreKept) {
    // These load options must be ignored, since a boot loader brings its own command line: the
    // KASLR flag is expected below in spite of nokaslr.
    Start start(u"nokaslr");
    // Of these words mem_encrypt=on must show in xloadflags, while initrd= must have no effect, as
    // a RAM disk of 5 bytes is already set.
    const char command_line[] = "mem_encrypt=on quiet initrd=initrd.img";
    boot_params parameters{};
    // Differs from the disabled state that the stub finds by itself in the previous test, so a
    // value that was overwritten would show.
    parameters.secure_boot = SECURE_BOOT_ENABLED;
    parameters.hdr.type_of_loader = 0x72;
    parameters.hdr.ramdisk_size = 5;
    // The address is split into two 32-bit halves, as the header's field holds only the lower one.
    parameters.hdr.cmd_line_ptr = static_cast<uint32_t>(address_of(command_line));
    parameters.ext_cmd_line_ptr = static_cast<uint32_t>(address_of(command_line) >> 32);
    // Filled with ones so that the check of orig_x shows whether the stub clears the screen data.
    memset(&parameters.screen_info, 0xff, sizeof parameters.screen_info);

    const End end = start.run(&parameters);
    ASSERT_EQ(end.how, End::Kernel) << start.firmware.console;
    EXPECT_EQ(end.parameters, &parameters);
    EXPECT_EQ(parameters.secure_boot, SECURE_BOOT_ENABLED);
    EXPECT_EQ(parameters.hdr.type_of_loader, 0x72);
    EXPECT_EQ(parameters.hdr.ramdisk_size, 5u);
    EXPECT_EQ(parameters.hdr.loadflags, LOADFLAG_KASLR);
    EXPECT_EQ(parameters.hdr.xloadflags, XLOADFLAG_MEM_ENCRYPTION);
    EXPECT_EQ(parameters.screen_info.orig_x, 0);
}

TEST(Start, Randomisation) {
    // 1 GiB holds the kernel at 60 places; the virtual range has 60 too.
    const struct {
        const char *name;
        std::u16string options;
        // Compared as a whole: "American Megatrends Inc." doesn't count as the firmware that needs
        // special care.
        const char16_t *vendor;
        // Up to 0x20000 that vendor's firmware gets no random physical address; from 0x20001 on it
        // does.
        uint32_t revision;
        // Entropy 0 selects the first place and all ones the last. Places are 16 MiB apart from 16
        // MiB on, so the 60th is at 960 MiB. A memory option or old firmware fixes only the
        // physical address at 16 MiB; the virtual one stays random. nokaslr fixes both.
        uint64_t entropy, physical, virtual_address;
    } cases[] = {
        {"none", u"nokaslr", u"House", 0x20046, ~0ull, 16 * MIB, 16 * MIB},
        {"lowest", u"", u"House", 0x20046, 0, 16 * MIB, 16 * MIB},
        {"highest", u"", u"House", 0x20046, ~0ull, 960 * MIB, 960 * MIB},
        {"memory option", u"quiet memmap=1G", u"House", 0x20046, ~0ull, 16 * MIB, 960 * MIB},
        {"memory option first", u"hugepages=4", u"House", 0x20046, ~0ull, 16 * MIB, 960 * MIB},
        {"only a part of a word", u"xmem=1G mem=1G", u"House", 0x20046, ~0ull, 960 * MIB, 960 * MIB},
        {"old firmware", u"", u"American Megatrends", 0x20000, ~0ull, 16 * MIB, 960 * MIB},
        {"newer firmware", u"", u"American Megatrends", 0x20001, ~0ull, 960 * MIB, 960 * MIB},
        {"similar firmware", u"", u"American Megatrends Inc.", 0x20000, ~0ull, 960 * MIB, 960 * MIB},
    };
    for (const auto &[name, options, vendor, revision, entropy, physical, virtual_address] : cases) {
        Start start(options);
        start.firmware.table.FirmwareVendor = vendor;
        start.firmware.table.Hdr.Revision = revision;
        // Has to follow the construction of start, which resets the machine.
        machine.entropy = entropy;
        EXPECT_EQ(start.run().how, End::Kernel) << name;
        EXPECT_EQ(machine.kernel_address, physical) << name;
        EXPECT_EQ(machine.kernel_virtual_address, virtual_address) << name;
    }
}

TEST(Start, FailuresEndTheImage) {
    // Printed last by most failures. The first four rows stop too early for it and don't expect
    // it.
    const std::string common = "EFI stub: ERROR: efi_stub_entry() failed!\r\n";
    const struct {
        const char *name;
        // Breaks one thing in a finished Start just before it runs. A plain function pointer
        // suffices because the lambdas capture nothing.
        void (*prepare)(Start &start);
        EfiStatus status;
        std::string console;
    } cases[] = {
        {"no system table", [](Start &start) { start.firmware.table.Hdr.Signature++; }, EFI_INVALID_PARAMETER,
         ""},
        {"no image", [](Start &start) { start.firmware.devices.clear(); }, EFI_UNSUPPORTED,
         "EFI stub: ERROR: Failed to get handle for LOADED_IMAGE_PROTOCOL\r\n"},
        {"no page", [](Start &start) { start.firmware.fail("AllocatePages", EFI_NOT_READY); }, EFI_NOT_READY,
         ""},
        {"no command line", [](Start &start) { start.firmware.fail("AllocatePool", EFI_NOT_READY); },
         EFI_OUT_OF_RESOURCES, ""},
        {"no pages for the paging switch",
         [](Start &start) {
             // Makes the stub allocate pages for the switch to five-level paging. That is the
             // second AllocatePages call, so the first one still succeeds.
             machine.offers_five_levels = true;
             start.firmware.fail("AllocatePages", EFI_NOT_READY, 2);
         },
         EFI_NOT_READY, "EFI stub: ERROR: efi_setup_5level_paging() failed!\r\n" + common},
        {"no copy of the options",
         [](Start &start) { start.firmware.fail("AllocatePool", EFI_NOT_READY, 2); }, EFI_NOT_READY,
         "EFI stub: ERROR: Failed to parse options\r\n" + common},
        {"no room for the kernel", [](Start &start) { start.firmware.memory.resize(1); },
         EFI_OUT_OF_RESOURCES, "EFI stub: ERROR: Failed to decompress kernel\r\n" + common},
        {"damaged kernel", [](Start &) { machine.payload_is_damaged = true; }, EFI_LOAD_ERROR,
         "EFI stub: WARNING: Decompression failed: ZSTD-compressed data is corrupt\r\n"
         "EFI stub: ERROR: Failed to decompress kernel\r\n" +
             common},
        {"no initial RAM disk", [](Start &start) { start.volume.files.clear(); }, EFI_NOT_FOUND,
         "EFI stub: ERROR: Failed to open file: initrd.img\r\n"
         "EFI stub: ERROR: Failed to load initrd: 0x800000000000000e\r\n" +
             common},
        {"no exit", [](Start &start) { start.firmware.stale_map_keys = 2; }, EFI_INVALID_PARAMETER,
         "EFI stub: ERROR: exit_boot() failed!\r\n" + common},
    };
    for (const auto &[name, prepare, status, console] : cases) {
        // All rows ask for a RAM disk, so that deleting the file is enough to make loading fail.
        Start start(u"initrd=initrd.img");
        prepare(start);
        const End end = start.run();
        EXPECT_EQ(end.how, End::Exit) << name;
        // Mostly the injected status itself. The command line is an exception: its failed
        // allocation gives EFI_OUT_OF_RESOURCES, although EFI_NOT_READY was injected.
        EXPECT_EQ(end.value, status) << name;
        EXPECT_EQ(start.firmware.console, console) << name;
        // The firmware frees nothing of an ended image. One that was half left holds on to the RAM disk.
        EXPECT_EQ(start.firmware.blocks_in_use(), start.firmware.count("ExitBootServices") ? 3u : 0u) << name;
    }
}

TEST(Start, AMapThatOutgrowsItsTableStopsTheMachine) {
    Start start;
    // Adds 200 single pages that lie 8 KiB apart and so can't be joined. The table's size was
    // settled when the map had three ranges, and 203 entries are more than the 128 in boot_params.
    start.firmware.on_call = [&](const std::string &service) {
        // Read for the kernel's place and for the table's size, twice each; then to leave.
        if (service == "GetMemoryMap" && start.firmware.count(service) == 5)
            for (uint64_t i = 0; i < 200; i++)
                start.firmware.memory.push_back({EFI_CONVENTIONAL_MEMORY, 4096 * MIB + i * 8192, 0, 1, 0});
    };
    const End end = start.run();
    // Not End::Exit: at this point the firmware has been left and can't take a status back.
    EXPECT_EQ(end.how, End::Died);
    EXPECT_STREQ(end.text, "The firmware's memory map grew too large");
}

// Whatever allocation fails, the boot either ends with a status or starts the kernel without what was
// optional.
TEST(Start, SurvivesEveryFailedAllocation) {
    // Each service fails at its first call, then in a new run at its second, and so on, until a
    // run makes fewer calls than the number chosen.
    for (const char *service : {"AllocatePool", "AllocatePages", "InstallConfigurationTable", "GetMemoryMap"})
        for (int nth = 1;; nth++) {
            Start start(u"initrd=initrd.img");
            // Includes the allocations for five-level paging in the search.
            machine.offers_five_levels = true;
            start.firmware.fail(service, EFI_OUT_OF_RESOURCES, nth);
            const End end = start.run();
            // The planned failure was never reached, so all calls of this service have been tried.
            // Without this exit the inner loop would not end.
            if (start.firmware.count(service) < nth)
                break;
            EXPECT_NE(end.how, End::Died) << service << ' ' << nth;
            // An ended image has to report an error: returning success without having started the
            // kernel would hide the failure.
            EXPECT_TRUE(end.how == End::Kernel || end.value != EFI_SUCCESS) << service << ' ' << nth;
        }
}

} // namespace
