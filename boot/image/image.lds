/* An address in the image is its offset in the file. What real mode needs comes first, in a program of its own. */
SECTIONS
{
    . = 0x4000;
    .head : { KEEP(*(.head)) }
    .text : { *(.text .text.*) }
    .rodata : { *(.rodata .rodata.*) *(.eh_frame) }
    .kernel_info : { kernel_info = .; KEEP(*(.kernel_info)) }
    .rela.dyn : ALIGN(8) { relocations_start = .; *(.rela .rela.*) relocations_end = .; }
    .dynamic : { *(.dynamic) }
    .dynsym : { *(.dynsym) }
    .dynstr : { *(.dynstr) }
    .hash : { *(.hash) }
    .gnu.hash : { *(.gnu.hash) }

    . = ALIGN(0x1000);
    data_start = .;
    .data : {
        *(.data.rel.ro .data.rel.ro.* .got .got.plt .data .data.*)
        . = ALIGN(0x200);
        data_end = .;
    }
    .bss : {
        bss_start = .;
        *(.bss .bss.* COMMON)
        . = ALIGN(8);
        bss_end = .;
        . = ALIGN(0x1000);
        page_tables = .;
        . += 32 * 0x1000;
        spare_top_table = .;
        . += 0x1000;
        image_end = .;
    }

    /DISCARD/ : { *(.comment) *(.note*) *(.interp) }
}
