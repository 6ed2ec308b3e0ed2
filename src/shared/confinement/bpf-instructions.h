/*
 * Builds single instructions as constant expressions, so that a program can be written as an array
 * of calls. Each builder picks the operation code and passes its operands to instruction(), which
 * packs them into the kernel's structure; load_map_end() alone returns an empty one. Operands
 * within range are up to the caller.
 */
#pragma once
// The instructions of the kernel's small programs, by name.
#include <linux/bpf.h>

namespace bpf {

enum Register : unsigned char { r0, r1, r2, r3, r4, r5, r6, r7, r8, r9, r10 };

// The structure has 4 bits for a register and 16 for an offset, so offsets and distances must lie
// within -32768 to 32767.
constexpr bpf_insn instruction(int code, int to, int from, int offset, int value) {
    return {static_cast<__u8>(code), static_cast<__u8>(to & 15), static_cast<__u8>(from & 15),
            static_cast<__s16>(offset), value};
}

// 64 bits; those with "32" clear the upper half.
constexpr bpf_insn move(Register to, Register from) {
    return instruction(BPF_ALU64 | BPF_MOV | BPF_X, to, from, 0, 0);
}
constexpr bpf_insn move32(Register to, Register from) {
    return instruction(BPF_ALU | BPF_MOV | BPF_X, to, from, 0, 0);
}
// The sign of the value is extended: set(r0, -1) fills all 64 bits, set32(r0, -1) only the lower
// 32.
constexpr bpf_insn set(Register to, int value) {
    return instruction(BPF_ALU64 | BPF_MOV | BPF_K, to, 0, 0, value);
}
constexpr bpf_insn set32(Register to, int value) {
    return instruction(BPF_ALU | BPF_MOV | BPF_K, to, 0, 0, value);
}
constexpr bpf_insn add(Register to, int value) {
    return instruction(BPF_ALU64 | BPF_ADD | BPF_K, to, 0, 0, value);
}
constexpr bpf_insn and32(Register to, int value) {
    return instruction(BPF_ALU | BPF_AND | BPF_K, to, 0, 0, value);
}
constexpr bpf_insn or32(Register to, int value) {
    return instruction(BPF_ALU | BPF_OR | BPF_K, to, 0, 0, value);
}
constexpr bpf_insn shift_right32(Register to, int bits) {
    return instruction(BPF_ALU | BPF_RSH | BPF_K, to, 0, 0, bits);
}

// Memory behind a register, 4 bytes at a time.
constexpr bpf_insn load32(Register to, Register from, int offset) {
    return instruction(BPF_LDX | BPF_W | BPF_MEM, to, from, offset, 0);
}
constexpr bpf_insn store32(Register to, int offset, Register from) {
    return instruction(BPF_STX | BPF_W | BPF_MEM, to, from, offset, 0);
}
constexpr bpf_insn store32_value(Register to, int offset, int value) {
    return instruction(BPF_ST | BPF_W | BPF_MEM, to, 0, offset, value);
}
// Unlike the loads and stores above, this works on 8 bytes, and the address has to be aligned to
// them.
constexpr bpf_insn atomic_add(Register to, int offset, Register from) {
    return instruction(BPF_STX | BPF_DW | BPF_XADD, to, from, offset, 0);
}
// Two places: load_map(r1, fd), load_map_end().
constexpr bpf_insn load_map(Register to, int fd) {
    // The source field marks the value as a file descriptor, which the kernel replaces with the
    // map when it loads the program.
    return instruction(BPF_LD | BPF_DW | BPF_IMM, to, BPF_PSEUDO_MAP_FD, 0, fd);
}
// The upper half of the 64-bit value. A jump over the pair has to count 2.
constexpr bpf_insn load_map_end() { return {}; }

// Distances count from the next instruction.
constexpr bpf_insn jump(int distance) { return instruction(BPF_JMP | BPF_JA, 0, 0, distance, 0); }
// Compares all 64 bits. A distance of 0 goes on with the next instruction, 2 skips two.
constexpr bpf_insn jump_if(Register a, int value, int distance) {
    return instruction(BPF_JMP | BPF_JEQ | BPF_K, a, 0, distance, value);
}
constexpr bpf_insn jump_unless(Register a, int value, int distance) {
    return instruction(BPF_JMP | BPF_JNE | BPF_K, a, 0, distance, value);
}
// Chosen when the second argument is a Register; a plain number picks the overload above.
constexpr bpf_insn jump_unless(Register a, Register b, int distance) {
    return instruction(BPF_JMP | BPF_JNE | BPF_X, a, b, distance, 0);
}
// Arguments are passed in r1 to r5, which don't survive the call; the result is in r0.
constexpr bpf_insn call(bpf_func_id function) { return instruction(BPF_JMP | BPF_CALL, 0, 0, 0, function); }
// The program's result is what r0 holds, so it has to be set before.
constexpr bpf_insn leave() { return instruction(BPF_JMP | BPF_EXIT, 0, 0, 0, 0); }

} // namespace bpf
