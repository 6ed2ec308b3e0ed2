/* Two segments of 2 MiB pages, linked at a virtual address and loaded at 16 MiB. */
ENTRY(physical_entry)
virtual_base = 0xffffffff80000000;
physical_entry = kernel_entry - virtual_base;

PHDRS
{
    code PT_LOAD FLAGS(5);
    data PT_LOAD FLAGS(6);
}

SECTIONS
{
    . = virtual_base + 0x1000000;
    .text : AT(ADDR(.text) - virtual_base) { *(.head) *(.text .text.*) } :code
    .rodata : AT(ADDR(.rodata) - virtual_base) { *(.rodata .rodata.*) } :code

    . = ALIGN(0x200000);
    .data : AT(ADDR(.data) - virtual_base) { *(.data .data.*) noise_start = .; KEEP(*(.noise)) noise_end = .; } :data
    .bss : AT(ADDR(.bss) - virtual_base) { bss_start = .; *(.bss .bss.* COMMON) . = ALIGN(8); bss_end = .; } :data
    kernel_end = .;

    /DISCARD/ : { *(.comment) *(.note*) *(.eh_frame) }
}
