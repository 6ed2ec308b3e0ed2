// Functions of libraries that few commands need: a library is opened at the first call into it. Each function here
// stands in for the real one and goes on to it, whose address it keeps.
.macro late name, library
    .section .bss.late.\name, "aw", @nobits
    .balign 8
.Laddress_\name:
    .zero 8

    .section .text.late.\name, "ax" // what nobody calls the linker leaves out
.Llibrary_\name:
    .string "\library"
.Lname_\name:
    .string "\name"
    .balign 16
    .weak \name
    .hidden \name
    .type \name, @function
\name:
    endbr64
    mov .Laddress_\name(%rip), %r11
    test %r11, %r11
    jz 1f
    jmp *%r11
1:  lea .Laddress_\name(%rip), %r11
    push %r11
    lea .Lname_\name(%rip), %r11
    push %r11
    lea .Llibrary_\name(%rip), %r11
    push %r11
    jmp find_and_call
.endm

// On the stack lie the library, the name and the place for the address, and in the registers the arguments.
.text
find_and_call:
    .irp register, rdi, rsi, rdx, rcx, r8, r9, rax, r10
    push %\register
    .endr
    sub $128, %rsp
    .irp n, 0, 1, 2, 3, 4, 5, 6, 7
    movups %xmm\n, 16*\n(%rsp)
    .endr
    mov 192(%rsp), %rdi
    mov 200(%rsp), %rsi
    call find_late_function
    mov 208(%rsp), %r11
    mov %rax, (%r11)
    mov %rax, %r11
    .irp n, 0, 1, 2, 3, 4, 5, 6, 7
    movups 16*\n(%rsp), %xmm\n
    .endr
    add $128, %rsp
    .irp register, r10, rax, r9, r8, rcx, rdx, rsi, rdi
    pop %\register
    .endr
    add $24, %rsp
    jmp *%r11

#include "late-functions.inc"

.section .note.GNU-stack, "", @progbits
