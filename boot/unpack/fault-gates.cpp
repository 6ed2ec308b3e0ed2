#include "boot/unpack/fault-gates.h"

#include "boot/runtime/boot-console.h"
#include "boot/runtime/image-bounds.h"
#include "boot/runtime/machine.h"
#include "boot/unpack/identity-map.h"

uint32_t spurious_nmi_count;

// The entries in fault-entries.S.
extern "C" void page_fault_entry();
extern "C" void nmi_entry();

namespace {

enum { NMI = 2, PAGE_FAULT = 14 };

struct Gate {
    uint16_t handler_low;
    uint16_t selector;
    uint8_t stack;
    uint8_t attributes;
    uint16_t handler_middle;
    uint32_t handler_high;
    uint32_t reserved;
};
static_assert(sizeof(Gate) == 16);

Gate gates[32];

struct [[gnu::packed]] TablePointer {
    uint16_t limit;
    uint64_t base;
};

void load(const TablePointer &pointer) { asm volatile("lidt %0" ::"m"(pointer)); }

void load_gates() { load({sizeof gates - 1, reinterpret_cast<uint64_t>(gates)}); }

void set_gate(int number, void (*handler)()) {
    constexpr uint16_t CODE_SEGMENT = 0x10;
    constexpr uint8_t TRAP_GATE = 0x8f;
    const auto address = reinterpret_cast<uint64_t>(handler);
    gates[number] = {
        .handler_low = static_cast<uint16_t>(address),
        .selector = CODE_SEGMENT,
        .stack = 0,
        .attributes = TRAP_GATE,
        .handler_middle = static_cast<uint16_t>(address >> 16),
        .handler_high = static_cast<uint32_t>(address >> 32),
        .reserved = 0,
    };
}

} // namespace

void idt_install_early() {
    for (Gate &gate : gates)
        gate = {};
    load_gates();
}

void idt_install_final() {
    set_gate(PAGE_FAULT, page_fault_entry);
    set_gate(NMI, nmi_entry);
    load_gates();
}

void idt_clear() { load({0, 0}); }

extern "C" void count_nmi() { spurious_nmi_count++; }

void identmap_page_fault(SavedRegisters *registers, uint64_t error_code) {
    constexpr uint64_t PAGE_SIZE = 0x200000;
    constexpr uint64_t PROTECTION = 0x1, USER_MODE = 0x4, RESERVED_BIT = 0x8;
    const uint64_t address = machine_read_cr2() & ~(PAGE_SIZE - 1);
    if (error_code & (PROTECTION | USER_MODE | RESERVED_BIT)) {
        boot_console_puts("Unexpected page-fault:");
        boot_console_puts("\nError Code: ");
        boot_console_puthex(error_code);
        boot_console_puts("\nCR2: 0x");
        boot_console_puthex(address);
        boot_console_puts("\nRIP relative to _head: 0x");
        boot_console_puthex(registers->rip - reinterpret_cast<uint64_t>(image_start));
        boot_console_puts("\n");
        boot_die("Stopping.\n");
    }
    identmap_add(address, address + PAGE_SIZE);
}
