/* A small program for UEFI firmware: its headers, and everything else in one section that is loaded as the file stands. */
SECTIONS {
    . = 0;
    .head : {
        SHORT(0x5a4d) /* "MZ" */
        . = 0x3c;
        LONG(0x40) /* where the next header lies */
        LONG(0x4550) /* "PE" */
        SHORT(0x8664) /* x86-64 */
        SHORT(1) /* section */
        LONG(0) LONG(0) LONG(0)
        SHORT(0x70) /* size of the optional header */
        SHORT(0x0206) /* executable, without line numbers and debug information */

        SHORT(0x020b) SHORT(0)
        LONG(file_end - text_start) LONG(0) LONG(0)
        LONG(loader_start)
        LONG(text_start)
        QUAD(0) /* image base */
        LONG(0x1000) LONG(0x200) /* alignment in memory and in the file */
        LONG(0) LONG(0) LONG(0) LONG(0)
        LONG(program_end)
        LONG(text_start) /* size of the headers */
        LONG(0)
        SHORT(10) SHORT(0) /* an EFI application */
        QUAD(0) QUAD(0) QUAD(0) QUAD(0)
        LONG(0) LONG(0) /* no data directories */

        QUAD(0x747865742e) /* ".text" */
        LONG(program_end - text_start) LONG(text_start)
        LONG(file_end - text_start) LONG(text_start)
        LONG(0) LONG(0) LONG(0)
        LONG(0xe0000020) /* code that may be written */
        . = 0x1000;
    }
    .text : { text_start = .; *(.text .text.*) *(.rodata .rodata.*) *(.data .data.* .got .got.*) . = ALIGN(0x200); file_end = .; }
    .bss : { *(.bss .bss.* COMMON) . = ALIGN(0x1000); program_end = .; }

    .rela.dyn : { *(.rela .rela.*) }
    ASSERT(SIZEOF(.rela.dyn) == 0, "nothing applies relocations to this program")
    /DISCARD/ : { *(.comment) *(.note*) *(.interp) *(.eh_frame) *(.dynamic) *(.dynsym) *(.dynstr) *(.hash) *(.gnu.hash) }
}
