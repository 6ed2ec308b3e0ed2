// Reports what the boot image has handed over and ends the emulated machine.
#include "boot/runtime/boot-parameters.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "tests/boot/kernel/chain-loader.h"
#include "tests/boot/kernel/firmware-tables.h"
#include "tests/boot/kernel/noise.h"
#include "tests/boot/kernel/serial-output.h"

extern "C" {
extern const uint8_t noise_start[], noise_end[], bss_end[];
// Has C linkage because other files use it too: chain-loader.cpp turns virtual addresses into
// physical ones with it.
uint64_t kernel_offset;
}

namespace {

constexpr uint64_t VIRTUAL_BASE = 0xffffffff80000000;

[[noreturn]] void end_machine() {
    constexpr uint8_t ALL_IS_WELL = 0x10; // the emulator's exit status is twice this, plus 1
    // Port 0xf4 is where arguments_for() places the emulator's exit device. The value 0x10 gives
    // an exit status of 33.
    asm volatile("outb %0, %1" ::"a"(ALL_IS_WELL), "Nd"(uint16_t{0xf4}));
    // Without that device the write does nothing, and the processor stays halted with interrupts
    // off.
    for (;;)
        asm volatile("cli; hlt");
}

// Initialised data in every form that has to be relocated or copied.
int one() { return 1; }
int two() { return 2; }
using Function = int (*)();
// Volatile, here and below, so that the compiler can't work out the results beforehand: the checks
// must read what is in memory after loading.
volatile Function functions[] = {one, two};
const char *volatile text = "three";
volatile uint64_t untouched[512]; // cleared by this kernel's own entry

const char *state_of_data() {
    if (functions[0]() != 1 || functions[1]() != 2 || strcmp(text, "three") != 0)
        return "broken pointers";
    for (const volatile uint64_t &word : untouched)
        if (word)
            return "not cleared";
    // Starts from the same fixed state as make-noise, so both yield the same words. The first word
    // that is lost, shifted or changed breaks the comparison.
    Noise noise;
    for (const uint8_t *next = noise_start; next < noise_end; next += sizeof(uint64_t)) {
        uint64_t word;
        __builtin_memcpy(&word, next, sizeof word);
        if (word != noise.next())
            return "broken noise";
    }
    return "whole";
}

void report_placement(uint64_t physical_entry) {
    uint64_t cr4;
    asm volatile("mov %%cr4, %0" : "=r"(cr4));
    // Bit 12 of CR4 is LA57, which is set while paging uses five levels.
    report("levels", cr4 >> 12 & 1 ? 5 : 4);
    report("physical", physical_entry, 16);
    // The sum is the virtual entry again. For 0xffffffff81000000 this reports 0x1000000.
    report("virtual", physical_entry + kernel_offset - VIRTUAL_BASE, 16);
    report("data", state_of_data());
}

const char *firmware_name(const boot_params &parameters) {
    switch (efi_kind(parameters)) {
    case EfiKind::Efi64:
        return "EFI";
    case EfiKind::Efi32:
        return "EFI with 32 bits";
    default:
        return "BIOS";
    }
}

void report_memory(const boot_params &parameters) {
    uint64_t size = 0;
    for (int i = 0; i < parameters.e820_entries; i++)
        if (parameters.e820_table[i].type == E820_RAM)
            size += parameters.e820_table[i].size;
    // Rounds up to whole MiB, as the map leaves small reserved holes in the RAM: 127.5 MiB are
    // reported as 128.
    report("memory", (size + (1 << 20) - 1) >> 20);
}

void report_screen(const screen_info &screen) {
    put("screen=");
    // Without a frame buffer the size is in characters, such as "80x25"; with one it is in pixels
    // and the depth follows, such as "1024x768x32".
    const bool graphics = screen.lfb_base;
    put_number(graphics ? screen.lfb_width : screen.orig_video_cols);
    put("x");
    put_number(graphics ? screen.lfb_height : screen.orig_video_lines);
    if (graphics) {
        put("x");
        put_number(screen.lfb_depth);
    }
    put("\n");
}

// Its size and its first line.
void report_initrd(const boot_params &parameters) {
    const uint64_t address = joined(parameters.hdr.ramdisk_image, parameters.ext_ramdisk_image);
    // The upper half shows whether the image clears what a careless loader leaves: the 0x1234 that
    // start_next_image() puts there would make the size at least 0x123400000000.
    const uint64_t size = joined(parameters.hdr.ramdisk_size, parameters.ext_ramdisk_size);
    char line[41]{};
    // Stops at the first control character, such as the line's end, and after 40 characters, which
    // keeps the final zero. The size is tested before the memory is read, so an empty disk's
    // address is never used.
    for (uint64_t i = 0; i < size && i < sizeof line - 1 && at_address<char>(address)[i] >= ' '; i++)
        line[i] = at_address<char>(address)[i];
    put("initrd=");
    put_number(size);
    put(" ");
    put(line);
    put("\n");
}

void report_setup_data(const boot_params &parameters) {
    put("setup data=");
    // The nodes form a list linked by address, and 0 ends it. The types are printed in the list's
    // order.
    for (uint64_t next = parameters.hdr.setup_data; next;) {
        const auto *node = at_address<const setup_data_node>(next);
        put_number(node->type);
        put(" ");
        next = node->next;
    }
    put("\n");
}

bool has_acpi(const boot_params &parameters) {
    // An address of 0 means that none was handed over, so it must not be read.
    return parameters.acpi_rsdp_addr &&
           memcmp(at_address<char>(parameters.acpi_rsdp_addr), "RSD PTR ", 8) == 0;
}

} // namespace

extern "C" [[noreturn]] void kernel_main(boot_params *parameters, uint64_t physical_entry,
                                         uint64_t virtual_entry) {
    // Has to come first: report_placement() and start_next_image() compute addresses with it.
    kernel_offset = virtual_entry - physical_entry;
    boot_parameters = parameters;

    report("kernel", "started");
    report("firmware", firmware_name(*parameters));
    report_placement(physical_entry);
    report("random", parameters->hdr.loadflags & LOADFLAG_KASLR ? "yes" : "no");
    report("encryption", parameters->hdr.xloadflags & XLOADFLAG_MEM_ENCRYPTION ? "yes" : "no");
    report("command line", at_address<const char>(command_line_address(*parameters)));
    report_memory(*parameters);
    report_screen(parameters->screen_info);
    report_initrd(*parameters);
    report_setup_data(*parameters);
    report("acpi", has_acpi(*parameters) ? "yes" : "no");
    if (efi_kind(*parameters) == EfiKind::Efi64)
        report_firmware_tables(*parameters);
    // Comes after all reports because it doesn't return when "chain" is given; the next kernel
    // then reports for itself.
    start_next_image(*parameters);
    end_machine();
}
