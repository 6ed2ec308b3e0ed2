// The steps from a BIOS boot loader to the 32-bit entry.
#include "boot/runtime/boot-parameters.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/ports.h"
#include "boot/runtime/serial-port.h"
#include "boot/setup/address-line-20.h"
#include "boot/setup/bios.h"
#include "boot/setup/memory-probe.h"
#include "boot/setup/setup-console.h"
#include "boot/setup/setup-processor-check.h"
#include "boot/setup/video-modes.h"

extern "C" [[noreturn]] void enter_protected_mode(uint32_t entry, uint32_t parameters);

namespace {

boot_params parameters;
char command_line[COMMAND_LINE_MAX + 1];

// Boot loaders of the first protocol leave the command line's place at the file's start instead of in the
// header.
void find_old_command_line() {
    struct {
        uint16_t magic, offset;
    } old;
    constexpr uint16_t MAGIC = 0xa33f;
    const uint32_t segment = data_segment() * 16u;
    copy_from_linear(&old, segment + 0x20, sizeof old);
    if (!parameters.hdr.cmd_line_ptr && old.magic == MAGIC)
        parameters.hdr.cmd_line_ptr = segment + old.offset;
}

void copy_command_line(uint32_t address) {
    for (char &character : command_line) {
        character = read_linear<char>(address++);
        if (!character)
            return;
    }
    command_line[COMMAND_LINE_MAX] = 0;
}

void tell_bios_the_target() {
    constexpr uint32_t LONG_MODE = 2;
    bios(BIOS_SYSTEM, {.eax = 0xec00, .ebx = LONG_MODE});
}

void stop_interrupts() {
    if (const uint32_t hook = parameters.hdr.realmode_swtch) {
        asm volatile("lcallw *%0" ::"m"(hook) : "eax", "ebx", "ecx", "edx", "memory", "cc");
    } else {
        constexpr uint16_t CLOCK_INDEX = 0x70;
        constexpr uint8_t NO_NMI = 0x80;
        asm volatile("cli");
        ports.out_byte(NO_NMI, CLOCK_INDEX);
    }
    // The floating-point unit's pending errors, then both interrupt controllers.
    ports.out_byte(0, 0xf0);
    ports.out_byte(0, 0xf1);
    ports.out_byte(0xff, 0xa1);
    ports.out_byte(0xfb, 0x21); // all but the second controller
}

} // namespace

extern "C" [[noreturn]] void setup_main() {
    copy_from_linear(&parameters.hdr, data_segment() * 16u + SETUP_HEADER_OFFSET, sizeof parameters.hdr);
    find_old_command_line();

    // While this program runs, the command line is read from a copy inside its segment.
    const uint32_t command_line_place = parameters.hdr.cmd_line_ptr;
    if (command_line_place) {
        copy_command_line(command_line_place);
        parameters.hdr.cmd_line_ptr = static_cast<uint32_t>(address_of(command_line));
    }
    boot_parameters = &parameters;
    early_uart_configure();
    if (serial_base)
        put_text("early console in setup code\n");
    if (!(parameters.hdr.loadflags & LOADFLAG_CAN_USE_HEAP))
        put_text("WARNING: Ancient bootloader, some functionality may be limited!\n");

    if (!processor_is_suitable()) {
        put_text("Unable to boot - please use a kernel appropriate for your CPU.\n");
        halt();
    }
    tell_bios_the_target();
    probe_memory(parameters);
    if (!memory_suffices(parameters)) {
        put_text("Unable to boot - this machine has too little memory for the kernel.\n");
        halt();
    }
    set_video_mode(parameters);
    parameters.kbd_status = bios(BIOS_KEYBOARD, {.eax = 0x0200}).al();

    parameters.hdr.cmd_line_ptr = command_line_place;
    if (!enable_address_line_20()) {
        put_text("A20 gate not responding, unable to boot...\n");
        halt();
    }
    stop_interrupts();
    enter_protected_mode(parameters.hdr.code32_start, linear_address(&parameters));
}
