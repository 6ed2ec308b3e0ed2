/* Plain code that is called at its first byte, wherever it lies. */
OUTPUT_FORMAT(binary)
SECTIONS
{
    .text 0 : { *(.text.cpu_check_required_features) }
    .rest : { *(.text .text.* .rodata .rodata.* .data .data.* .bss .bss.* .got .got.* .rel.*) }
    ASSERT(SIZEOF(.rest) == 0, "the processor check may consist of one function only")
    /DISCARD/ : { *(*) }
}
