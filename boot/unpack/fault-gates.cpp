#include "boot/unpack/fault-gates.h"

#include "boot/runtime/boot-console.h"
#include "boot/runtime/image-bounds.h"
#include "boot/runtime/machine.h"
#include "boot/unpack/identity-map.h"

uint32_t spurious_nmi_count;

// The entries in fault-entries.S.
extern "C" void page_fault_entry();
extern "C" void nmi_entry();

// In the image's descriptor table.
extern "C" [[gnu::visibility("hidden")]] uint64_t task_descriptor[2];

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

// The processor reads from here which stack a gate wants to have.
struct [[gnu::packed]] TaskState {
    uint32_t reserved;
    uint64_t privilege_stacks[3];
    uint64_t reserved2;
    uint64_t gate_stacks[7];
    uint8_t reserved3[10];
    uint16_t port_map;
};
static_assert(sizeof(TaskState) == 104);

// The decompression library keeps data below its stack pointer. Page faults are avoided while it runs, but an
// NMI comes at any time, so its gate has a stack of its own.
constexpr uint8_t NMI_STACK = 1;
alignas(16) uint8_t nmi_stack[1024];
TaskState task_state;

struct [[gnu::packed]] TablePointer {
    uint16_t limit;
    uint64_t base;
};

void load(const TablePointer &pointer) { asm volatile("lidt %0" ::"m"(pointer)); }

void load_gates() { load({sizeof gates - 1, reinterpret_cast<uint64_t>(gates)}); }

void load_task_state() {
    constexpr uint16_t SELECTOR = 0x20;
    constexpr uint64_t AVAILABLE_TASK = 0x89ull << 40;
    task_state.gate_stacks[NMI_STACK - 1] = reinterpret_cast<uint64_t>(nmi_stack + sizeof nmi_stack);
    task_state.port_map = sizeof task_state;
    const auto base = reinterpret_cast<uint64_t>(&task_state);
    task_descriptor[0] =
        (sizeof task_state - 1) | (base & 0xffffff) << 16 | AVAILABLE_TASK | (base >> 24 & 0xff) << 56;
    task_descriptor[1] = base >> 32;
    asm volatile("ltr %0" ::"r"(SELECTOR) : "memory");
}

void set_gate(int number, void (*handler)(), uint8_t stack = 0) {
    constexpr uint16_t CODE_SEGMENT = 0x10;
    constexpr uint8_t TRAP_GATE = 0x8f;
    const auto address = reinterpret_cast<uint64_t>(handler);
    gates[number] = {
        .handler_low = static_cast<uint16_t>(address),
        .selector = CODE_SEGMENT,
        .stack = stack,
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
    set_gate(NMI, nmi_entry, NMI_STACK);
    load_task_state();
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
