// Where the processor goes for the gates of the interrupt table.

.macro call_with_registers function
    push %rax
    push %rbx
    push %rcx
    push %rdx
    push %rsi
    push %rdi
    push %rbp
    push %r8
    push %r9
    push %r10
    push %r11
    push %r12
    push %r13
    push %r14
    push %r15
    cld
    mov %rsp, %rdi
    mov 15 * 8(%rsp), %rsi // the error code
    mov %rsp, %rbx
    and $-16, %rsp
    call \function
    mov %rbx, %rsp
    pop %r15
    pop %r14
    pop %r13
    pop %r12
    pop %r11
    pop %r10
    pop %r9
    pop %r8
    pop %rbp
    pop %rdi
    pop %rsi
    pop %rdx
    pop %rcx
    pop %rbx
    pop %rax
    add $8, %rsp
    iretq
.endm

.text
.globl page_fault_entry
page_fault_entry:
    call_with_registers identmap_page_fault

.globl nmi_entry
nmi_entry:
    push $0 // in place of an error code
    call_with_registers count_nmi

.section .note.GNU-stack, "", @progbits
