#pragma once
// The interrupt table while the kernel is unpacked: page faults map what was touched, NMIs are counted.
#include <stdint.h>

extern "C" {
void idt_install_early(); // no gates at all
void idt_install_final();
void idt_clear(); // the kernel brings its own table
}

// The registers as the gates' entry code has saved them. What the processor saved follows.
struct SavedRegisters {
    uint64_t r15, r14, r13, r12, r11, r10, r9, r8, rbp, rdi, rsi, rdx, rcx, rbx, rax;
    uint64_t error_code;
    uint64_t rip, cs, rflags, rsp, ss;
};

extern "C" void identmap_page_fault(SavedRegisters *registers, uint64_t error_code);

extern uint32_t spurious_nmi_count;
