// How boot loaders enter the image: in 32-bit mode at its start, in 64-bit mode 0x200 bytes behind it.
// The image then moves to the top of the memory that the boot loader has reserved, since the kernel comes to lie where
// the image is at first.

#define ENTRY_64 0x200
#define PAYLOAD 0x2c4

// In the boot parameters.
#define SCRATCH 0x1e4
#define KERNEL_ALIGNMENT 0x230
#define INIT_SIZE 0x260

#define LOWEST_OUTPUT 0x1000000
#define TABLE_FLAGS 0x7 // present, writable, user
#define LEAF_FLAGS 0x183 // present, writable, large, global

#define CODE_32 0x08
#define CODE_64 0x10
#define DATA 0x18
#define TASK 0x20

#define CR4_PAE (1 << 5)
#define CR4_LA57 (1 << 12)
#define CR4_KEPT 0x1060 // the two above and the machine check
#define CR0_START 0x80050033
#define MSR_EFER 0xc0000080
#define EFER_LONG_MODE 8

.section .head, "ax"

.code32
.globl image_start
image_start:
.globl boot_entry_protected_mode
boot_entry_protected_mode: // esi: boot parameters
    cli
    cld
    lea SCRATCH + 4(%esi), %esp // one word of stack, to learn where this code is
    call 1f
1:  pop %ebp
    sub $(1b - image_start), %ebp

    lea (descriptors - image_start)(%ebp), %eax
    mov %eax, 2(%eax)
    lgdt (%eax)
    mov $DATA, %eax
    mov %eax, %ds
    mov %eax, %es
    mov %eax, %fs
    mov %eax, %gs
    mov %eax, %ss
    lea (stack_top - image_start)(%ebp), %esp
    push $CODE_32
    lea (1f - image_start)(%ebp), %eax
    push %eax
    lret

1:  call check_processor
    test %eax, %eax
    jnz halt

    mov KERNEL_ALIGNMENT(%esi), %eax
    dec %eax
    lea (%ebp, %eax), %ebx
    not %eax
    and %eax, %ebx
    cmp $LOWEST_OUTPUT, %ebx
    jae 1f
    mov $LOWEST_OUTPUT, %ebx
1:  add INIT_SIZE(%esi), %ebx
    lea (image_end - image_start)(%ebp), %eax
    sub %ebp, %eax
    sub %eax, %ebx // where the image will move

    // Some 32-bit firmware leaves its own paging on, which can't read the tables that come now.
    mov %cr0, %eax
    btr $31, %eax
    mov %eax, %cr0

    // Page tables at the new place that map the first 4 GiB to themselves, with four levels.
    mov %cr4, %eax
    or $CR4_PAE, %eax
    and $~CR4_LA57, %eax
    mov %eax, %cr4
    lea (page_tables - image_start)(%ebx), %edx
    mov %edx, %edi
    xor %eax, %eax
    mov $(6 * 4096 / 4), %ecx
    rep stosl

    lea 0x1000 + TABLE_FLAGS(%edx), %eax
    mov %eax, (%edx)
    lea 0x1000(%edx), %edi
    mov $4, %ecx
1:  add $0x1000, %eax
    mov %eax, (%edi)
    add $8, %edi
    loop 1b

    lea 0x2000(%edx), %edi
    mov $LEAF_FLAGS, %eax
    mov $(4 * 512), %ecx
1:  mov %eax, (%edi)
    add $0x200000, %eax
    add $8, %edi
    loop 1b
    mov %edx, %cr3

    mov $MSR_EFER, %ecx
    rdmsr
    bts $EFER_LONG_MODE, %eax
    wrmsr
    xor %eax, %eax
    lldt %ax
    mov $TASK, %eax
    ltr %ax

    push $CODE_64
    lea ENTRY_64(%ebp), %eax
    push %eax
    mov $CR0_START, %eax
    mov %eax, %cr0
    lret

halt:
    hlt
    jmp halt

.code64
    .org ENTRY_64
.globl boot_entry_long_mode
boot_entry_long_mode: // rsi: boot parameters
    cli
    cld
    xor %eax, %eax
    mov %eax, %ds
    mov %eax, %es
    mov %eax, %ss
    mov %eax, %fs
    mov %eax, %gs
    mov %rsi, %r15

    // r14: where the kernel goes, r13: where the image moves.
    lea image_start(%rip), %rbp
    mov KERNEL_ALIGNMENT(%rsi), %eax
    dec %rax
    lea (%rbp, %rax), %r14
    not %rax
    and %rax, %r14
    cmp $LOWEST_OUTPUT, %r14
    jae 1f
    mov $LOWEST_OUTPUT, %r14d
1:  mov INIT_SIZE(%rsi), %r13d
    add %r14, %r13
    lea image_end(%rip), %rax
    sub %rbp, %rax
    sub %rax, %r13
    lea (stack_top - image_start)(%r13), %rsp
    call prepare_machine

    // From the last word down, since the places may overlap. The copy may overwrite everything behind the first page
    // of the old place, so this loop stands in front of it.
    lea (data_end - 8)(%rip), %rsi
    lea (data_end - 8 - image_start)(%r13), %rdi
    mov %rsi, %rcx
    sub %rbp, %rcx
    shr $3, %rcx
    inc %rcx
    std
    rep movsq
    cld
    lea (run_moved - image_start)(%r13), %rax
    jmp *%rax

    .org PAYLOAD
.globl payload_start
payload_start:
    .incbin "kernel.zst"
.globl payload_end
payload_end:

.text
// Everything that has to happen before the move.
prepare_machine:
    sub $8, %rsp
    call image_apply_relocations
    lgdt descriptors_pointer(%rip)
    push $CODE_64
    lea 1f(%rip), %rax
    push %rax
    lretq
1:  call idt_install_early
    mov %cr4, %rax
    and $CR4_KEPT, %eax
    mov %rax, %cr4
    mov %r15, %rdi
    lea spare_top_table(%rip), %rsi
    sub %rbp, %rsi
    add %r13, %rsi
    call paging_prepare_levels
    add $8, %rsp
    push $0
    popfq
    ret

run_moved:
    lea bss_start(%rip), %rdi
    lea bss_end(%rip), %rcx
    sub %rdi, %rcx
    shr $3, %rcx
    xor %eax, %eax
    rep stosq
    call image_apply_relocations
    lgdt descriptors_pointer(%rip)
    call idt_install_final
    mov %r15, %rdi
    call identmap_prepare
    mov %r15, %rdi
    mov %r14, %rsi
    call unpack_and_prepare_kernel
    mov %r15, %rsi
    jmp *%rax

.code32
check_processor:
    .incbin "processor-check.bin"
.code64

.data
.balign 16
descriptors:
    .word descriptors_end - descriptors - 1 // the unused first entry is the 32-bit code's pointer to this table
    .long 0
    .word 0
    .quad 0x00cf9a000000ffff // 32-bit code
    .quad 0x00af9a000000ffff // 64-bit code
    .quad 0x00cf92000000ffff // data
.globl task_descriptor
task_descriptor:
    .quad 0x0080890000000000, 0 // fault-gates.cpp puts a real one here
descriptors_end:

.balign 16
    .skip 6
descriptors_pointer:
    .word descriptors_end - descriptors - 1
    .quad descriptors

.section .bss.stack, "aw", @nobits
.balign 16
    .skip 0x8000
stack_top:

.section .note.GNU-stack, "", @progbits
