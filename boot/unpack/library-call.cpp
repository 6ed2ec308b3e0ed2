/*
 * Saves the flags, CR4 and the FS base, sets values under which ordinary vector code can run, and
 * puts the saved ones back in reverse order.
 */
#include "boot/unpack/library-call.h"

#include <stdint.h>

#include "boot/runtime/machine.h"

namespace {

constexpr uint32_t MSR_FS_BASE = 0xc0000100;
constexpr unsigned long FXSAVE = 1 << 9, SIMD_EXCEPTIONS = 1 << 10;

// Compilers for x86-64 Linux read the stack protector's value at offset 0x28 from FS, which these
// 64 bytes cover.
uint8_t thread_block[64];

unsigned long read_fs_base() {
    uint32_t low, high;
    asm volatile("rdmsr" : "=a"(low), "=d"(high) : "c"(MSR_FS_BASE));
    return low | uint64_t{high} << 32;
}

void write_fs_base(unsigned long value) {
    asm volatile("wrmsr" ::"a"(static_cast<uint32_t>(value)), "d"(static_cast<uint32_t>(value >> 32)),
                 "c"(MSR_FS_BASE));
}

void write_cr4(unsigned long value) { asm volatile("mov %0, %%cr4" ::"r"(value) : "memory"); }

} // namespace

LibraryCall::LibraryCall() {
    asm volatile("pushfq; popq %0; cli" : "=r"(flags_)::"memory");
    machine_start_fpu();
    cr4_ = machine_read_cr4();
    write_cr4(cr4_ | FXSAVE | SIMD_EXCEPTIONS);
    thread_block_ = read_fs_base();
    write_fs_base(reinterpret_cast<unsigned long>(thread_block));
}

LibraryCall::~LibraryCall() {
    // The flags come back last, so interrupts stay off until the rest is restored.
    write_fs_base(thread_block_);
    write_cr4(cr4_);
    asm volatile("pushq %0; popfq" ::"r"(flags_) : "memory", "cc");
}
