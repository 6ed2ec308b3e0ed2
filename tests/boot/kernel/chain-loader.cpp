/*
 * Copies the protected-mode part of the image in the initial RAM disk to a fixed address, builds
 * boot parameters for it and jumps to one of its entries. The setup header comes from the image,
 * the screen and the memory map from the parameters of the running kernel. The parameters and the
 * command line are static objects, so physical() has to translate their addresses, which works
 * only once kernel_offset is set.
 */
#include "tests/boot/kernel/chain-loader.h"

#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "tests/boot/kernel/serial-output.h"

// In kernel-entry.S; physical addresses only.
extern "C" [[noreturn]] void enter_long_mode_image(uint64_t entry, uint64_t parameters,
                                                   uint64_t kernel_offset);
extern "C" [[noreturn]] void enter_protected_mode_image(uint64_t entry, uint64_t parameters,
                                                        uint64_t kernel_offset);
extern "C" uint64_t kernel_offset; // virtual minus physical address of this kernel

namespace {

constexpr uint64_t LOAD_ADDRESS = 0x4123000; // aligned to nothing that the image could wish for

alignas(4096) boot_params next_parameters;
char next_command_line[COMMAND_LINE_MAX + 1];

uint64_t physical(const void *object) { return address_of(object) - kernel_offset; }

} // namespace

void start_next_image(const boot_params &parameters) {
    // Room for two digits and the final zero.
    char entry[4];
    if (boot_cmdline_find_value("chain", entry, sizeof entry) < 0)
        return;
    boot_cmdline_find_value("next", next_command_line, sizeof next_command_line);
    // Spaces separate the options of this kernel's own command line, so a plus stands for each
    // space in the next one: "nokaslr+no5lvl" becomes "nokaslr no5lvl".
    for (char *plus = next_command_line; (plus = strchr(plus, '+'));)
        *plus = ' ';

    const auto *image = at_address<const uint8_t>(parameters.hdr.ramdisk_image);
    memcpy(&next_parameters.hdr, image + SETUP_HEADER_OFFSET, sizeof next_parameters.hdr);
    // Skips the boot sector and the setup sectors, since both entries lie in the part behind them:
    // 27 setup sectors give 14336.
    const uint32_t start = (next_parameters.hdr.setup_sects + 1) * 512;
    memcpy(at_address<uint8_t>(LOAD_ADDRESS), image + start, parameters.hdr.ramdisk_size - start);

    // A careless boot loader: what it doesn't know holds garbage, and the sentinel says so.
    next_parameters.sentinel = 0xff;
    next_parameters.acpi_rsdp_addr = 0x1234;
    next_parameters.ext_ramdisk_size = 0x1234;
    next_parameters.hdr.cmd_line_ptr = static_cast<uint32_t>(physical(next_command_line));
    next_parameters.hdr.type_of_loader = 0xff;
    // These have to be real: the next image is entered behind its setup code, which would
    // otherwise ask the BIOS for them.
    next_parameters.screen_info = parameters.screen_info;
    next_parameters.e820_entries = parameters.e820_entries;
    memcpy(next_parameters.e820_table, parameters.e820_table, sizeof parameters.e820_table);

    report("chain", entry);
    if (strcmp(entry, "32") == 0)
        enter_protected_mode_image(LOAD_ADDRESS, physical(&next_parameters), kernel_offset);
    // The 64-bit entry lies 0x200 behind the 32-bit one. Any value of "chain" other than "32" ends
    // up here.
    enter_long_mode_image(LOAD_ADDRESS + 0x200, physical(&next_parameters), kernel_offset);
}
