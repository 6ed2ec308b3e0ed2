#pragma once
// What only code with full rights over the processor can do. Tests put their own functions in its place.
#include <stdint.h>

constexpr uint64_t CR0_EMULATION = 1 << 2, CR0_TASK_SWITCHED = 1 << 3;
constexpr uint64_t CR4_LA57 = 1 << 12;

[[noreturn]] void machine_halt();

// Whether a floating-point unit answers. It is ready for use afterwards.
bool machine_start_fpu();

uint64_t machine_read_cr2();
uint64_t machine_read_cr3();
uint64_t machine_read_cr4();
void machine_write_cr3(uint64_t value);

// The first MiB, where the BIOS keeps its data.
uint8_t *machine_low_memory(uint32_t address);
