/* The first 32 sectors of the image. Real-mode addresses count from the file's start. */
SECTIONS
{
    . = 0x1f1;
    .header : { KEEP(*(.header)) }
    .text : { KEEP(*(.start)) *(.text .text.*) }
    .data : { *(.rodata .rodata.*) *(.data .data.*) . = ALIGN(4); KEEP(*(.signature)) }
    .bss : { bss_start = .; *(.bss .bss.*) *(.stack) . = ALIGN(4); bss_end = .; }

    ASSERT(bss_start <= 0x4000, "the real-mode part is too large")
    ASSERT(bss_end <= 0x8000, "the real-mode part needs too much memory")
    /DISCARD/ : { *(.comment) *(.note*) *(.eh_frame) }
}
