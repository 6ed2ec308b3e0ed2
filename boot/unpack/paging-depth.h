#pragma once
// Switches between page tables of four and five levels.
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"

extern uint32_t paging_l5_active; // 0 or 1

// Code that can be copied anywhere below 4 GiB. It is called in 64-bit mode as a function of one argument,
// the new top-level table, which also lies below 4 GiB, and changes the depth to the other one. The caller's
// descriptor table must hold a 32-bit code segment at 0x08 and a 64-bit one at 0x10.
struct PagingTrampoline {
    uint8_t code[102];
    uint16_t patch_offset; // of a 32-bit address in the code, to which the code's own address has to be added
    uint8_t unused[56];
};
static_assert(sizeof(PagingTrampoline) == 160);
extern "C" const PagingTrampoline paging_trampoline;
using PagingSwitch = void (*)(uint64_t new_top_table);

// Chooses the depth and switches to it. The spare page becomes the top-level table after a switch.
extern "C" void paging_prepare_levels(boot_params *parameters, void *spare_page);

// Where in low memory the switch may borrow two pages, given where the BIOS's own data start.
uint64_t paging_trampoline_place(const boot_params &parameters, uint64_t low_memory_end);
