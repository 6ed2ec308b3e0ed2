// Changes between four and five levels of page tables. The processor allows it only with paging off, so the code
// leaves 64-bit mode in between. See PagingTrampoline in paging-depth.h for its form and its caller's duties.

#define SIZE_OF_CODE 102
#define SIZE_OF_BLOCK 160
#define FAR_JUMP 0x5f

.section .rodata
.balign 16
.globl paging_trampoline
paging_trampoline:
.code64
    push %r15
    push %r14
    push %r13
    push %r12
    push %rbp
    push %rbx
    mov %rsp, %rbx
    shr $32, %rbx // in 32-bit mode only lower halves survive
    push $0x08
    lea without_paging(%rip), %rax
    push %rax
    lretq

back_in_64_bit_mode:
    shl $32, %rbx
    mov %esp, %esp
    or %rbx, %rsp
    pop %rbx
    pop %rbp
    pop %r12
    pop %r13
    pop %r14
    pop %r15
    ret

.code32
without_paging: // nothing may use the stack: it may lie above 4 GiB
    mov %cr0, %esi
    btr $31, %esi
    mov %esi, %cr0

    mov %edi, %cr3
    mov $0xc0000080, %ecx
    rdmsr
    bts $8, %eax // long mode, as soon as paging is on again
    jc 1f
    wrmsr
1:  mov %cr4, %eax
    btc $12, %eax
    mov %eax, %cr4

    bts $31, %esi
    mov %esi, %cr0
    .org paging_trampoline + FAR_JUMP, 0x90
    .byte 0xea // jump to another segment
    .long back_in_64_bit_mode - paging_trampoline // the caller adds the copy's address
    .word 0x10

    .org paging_trampoline + SIZE_OF_CODE
    .word FAR_JUMP + 1
    .org paging_trampoline + SIZE_OF_BLOCK, 0

.section .note.GNU-stack, "", @progbits
