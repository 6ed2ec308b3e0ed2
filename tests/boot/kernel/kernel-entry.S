// Entered in 64-bit mode at a physical address, with every address mapped to itself. It builds page tables of its own,
// which map the kernel to the virtual address that its relocated constants name, and goes on there.

#define FLAGS 0x63
#define LEAF_FLAGS 0xe3
#define IDENTITY_GIB 16

.section .head, "ax"
.globl kernel_entry
kernel_entry: // rsi: boot parameters
    mov %rsi, %r15
    lea kernel_entry(%rip), %rbp

    // Every address to itself, as far as these tables reach.
    lea identity_leaves(%rip), %rdi
    mov $LEAF_FLAGS, %eax
    mov $(IDENTITY_GIB * 512), %ecx
1:  mov %rax, (%rdi)
    add $0x200000, %rax
    add $8, %rdi
    loop 1b
    lea identity_leaves + FLAGS(%rip), %rax
    lea identity_table(%rip), %rdi
    mov $IDENTITY_GIB, %ecx
1:  mov %rax, (%rdi)
    add $0x1000, %rax
    add $8, %rdi
    loop 1b

    // The last 2 GiB: the kernel's pages, from its own virtual address on.
    movabs $kernel_entry, %rax
    shr $21, %rax
    and $1023, %eax
    lea kernel_leaves(%rip), %rdi
    lea (%rdi, %rax, 8), %rdi
    lea LEAF_FLAGS(%rbp), %rax
    mov $16, %ecx
1:  mov %rax, (%rdi)
    add $0x200000, %rax
    add $8, %rdi
    loop 1b
    lea kernel_leaves + FLAGS(%rip), %rax
    mov %rax, kernel_table + 510 * 8(%rip)
    add $0x1000, %rax
    mov %rax, kernel_table + 511 * 8(%rip)

    lea identity_table + FLAGS(%rip), %rax
    mov %rax, fourth_level(%rip)
    lea kernel_table + FLAGS(%rip), %rax
    mov %rax, fourth_level + 511 * 8(%rip)
    lea fourth_level(%rip), %rdx
    mov %cr4, %rax
    bt $12, %eax
    jnc 1f
    lea FLAGS(%rdx), %rax
    lea fifth_level(%rip), %rdx
    mov %rax, (%rdx)
    mov %rax, 511 * 8(%rdx)
1:  mov %rdx, %cr3
    movabs $2f, %rax
    jmp *%rax

2:  mov $bss_start, %rdi
    mov $bss_end, %rcx
    sub %rdi, %rcx
    xor %eax, %eax
    rep stosb
    mov $stack_end, %rsp
    mov %r15, %rdi
    mov %rbp, %rsi
    mov $kernel_entry, %rdx
    call kernel_main

// Both boot loader functions get the entry, the boot parameters and the distance between this kernel's virtual and
// physical addresses. They go on at the physical address of their own code, where the next image's tables can't cut
// them off.
.text
.globl enter_long_mode_image
enter_long_mode_image:
    mov $1f, %rax
    sub %rdx, %rax
    jmp *%rax
1:  jmp *%rdi

.globl enter_protected_mode_image
enter_protected_mode_image:
    mov $1f, %rax
    sub %rdx, %rax
    jmp *%rax
1:  lea descriptors(%rip), %rax
    mov %rax, descriptors_pointer + 2(%rip)
    lgdt descriptors_pointer(%rip)
    lea boot_stack(%rip), %rsp
    push $0x10
    lea 1f(%rip), %rax
    push %rax
    lretq

.code32
1:  mov $0x18, %eax
    mov %eax, %ds
    mov %eax, %es
    mov %eax, %ss
    mov %cr0, %eax
    btr $31, %eax
    mov %eax, %cr0
    mov $0xc0000080, %ecx
    rdmsr
    btr $8, %eax
    wrmsr
    jmp *%edi
.code64

.data
.balign 8
descriptors:
    .quad 0, 0
    .quad 0x00cf9a000000ffff // code
    .quad 0x00cf92000000ffff // data
descriptors_pointer:
    .word descriptors_pointer - descriptors - 1
    .quad 0
    .skip 64
boot_stack:

.balign 4096
identity_leaves: .skip IDENTITY_GIB * 4096
identity_table: .skip 4096
kernel_leaves: .skip 2 * 4096
kernel_table: .skip 4096
fourth_level: .skip 4096
fifth_level: .skip 4096

.bss
.balign 16
    .skip 0x4000
stack_end:

.section .note.GNU-stack, "", @progbits
