# The 64-bit EFI handover entry: a boot loader calls it with the image handle, the system table and the boot
# parameters in %rdi, %rsi and %rdx. It may have loaded only what the file holds, so the rest is cleared here.
    .section .text
    .globl stub_handover_entry
    .hidden stub_handover_entry
stub_handover_entry:
    cld
    andq $-16, %rsp
    movq %rdi, %r8
    leaq bss_start(%rip), %rdi
    leaq bss_end(%rip), %rcx
    subq %rdi, %rcx
    xorl %eax, %eax
    rep stosb
    movq %r8, %rdi
    call stub_handover_start
    .section .note.GNU-stack, "", @progbits
