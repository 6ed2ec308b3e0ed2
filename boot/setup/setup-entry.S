// Where BIOS boot loaders enter the image: in real mode, behind the setup header. One segment holds everything.
#include "build-identity.h"

#define SETUP_HEADER 0x1f1
#define LOADFLAGS 0x211
#define CAN_USE_HEAP 0x80
#define HEAP_END_PTR 0x224
#define SECOND_SECTOR 0x200 // where some of the header's addresses count from

#define SIGNATURE 0x5a5aaa55

.code16

// The build writes the header's other fields.
.section .header, "a"
    .org 0x20e - SETUP_HEADER
    .word version_text - SECOND_SECTOR
    .org HEAP_END_PTR - SETUP_HEADER
    .word stack_end - SECOND_SECTOR
    .org 0x26c - SETUP_HEADER

.section .start, "ax"
    mov %ds, %ax
    mov %ax, %es
    cld
    mov $stack_end, %dx
    testb $CAN_USE_HEAP, LOADFLAGS
    jz 1f
    mov HEAP_END_PTR, %dx
    add $SECOND_SECTOR, %dx
    jnc 1f
    xor %dx, %dx // the whole segment
1:  and $~3, %dx
    jnz 1f
    mov $0xfffc, %dx
1:  mov %ax, %ss
    movzwl %dx, %esp
    sti

    push %ds
    push $1f
    lretw
1:  cmpl $SIGNATURE, signature
    jne incomplete

    mov $bss_start, %di
    mov $bss_end, %cx
    xor %eax, %eax
    sub %di, %cx
    shr $2, %cx
    rep stosl
    calll setup_main

incomplete:
    mov $no_signature, %eax
    calll put_text
1:  hlt
    jmp 1b

.text
// Calls the BIOS with the registers in bios_registers and puts back what it answers.
.globl bios_interrupt
bios_interrupt: // al: the interrupt's number
    pushal
    push %es
    push %ds
    mov %al, interrupt_number
    mov bios_registers + 4, %ebx
    mov bios_registers + 8, %ecx
    mov bios_registers + 12, %edx
    mov bios_registers + 16, %esi
    mov bios_registers + 20, %edi
    mov bios_registers + 24, %es
    mov bios_registers, %eax
    jmp 1f // the processor may have fetched the instruction before it was changed
1:  .byte 0xcd
interrupt_number:
    .byte 0
    pushf
    push %es
    mov %eax, %cs:bios_registers
    mov %ebx, %cs:bios_registers + 4
    mov %ecx, %cs:bios_registers + 8
    mov %edx, %cs:bios_registers + 12
    mov %esi, %cs:bios_registers + 16
    mov %edi, %cs:bios_registers + 20
    popw %cs:bios_registers + 24
    popw %cs:bios_registers + 26
    pop %ds
    pop %es
    popal
    cld
    retl

// Leaves real mode for good.
.globl enter_protected_mode
enter_protected_mode: // eax: entry, edx: physical address of the boot parameters
    mov %edx, %esi
    xor %ebx, %ebx
    mov %ds, %bx
    shl $4, %ebx
    add %ebx, descriptors_pointer + 2
    add %ebx, protected_mode_jump
    lgdtl descriptors_pointer
    lidtl no_interrupts

    mov $0x18, %cx
    mov %cr0, %edx
    or $1, %dl
    mov %edx, %cr0
    .byte 0x66, 0xea // far jump with a 32-bit offset
protected_mode_jump:
    .long 1f
    .word 0x10

.code32
1:  mov %ecx, %ds
    mov %ecx, %es
    mov %ecx, %fs
    mov %ecx, %gs
    mov %ecx, %ss
    xor %ecx, %ecx
    xor %edx, %edx
    xor %ebx, %ebx
    xor %ebp, %ebp
    xor %edi, %edi
    jmp *%eax
.code16

.data
.balign 8
descriptors:
    .quad 0, 0
    .quad 0x00cf9b000000ffff // code
    .quad 0x00cf93000000ffff // data
descriptors_end:
    .word 0
descriptors_pointer:
    .word descriptors_end - descriptors - 1
    .long descriptors
no_interrupts:
    .word 0
    .long 0

version_text: .asciz BUILD_VERSION
no_signature: .asciz "No setup signature found...\n"

// A boot loader that loaded too few sectors has none of it.
.section .signature, "a"
signature: .long SIGNATURE

.section .stack, "aw", @nobits
.balign 16
    .skip 0x800
.globl stack_end
stack_end:

.section .note.GNU-stack, "", @progbits
