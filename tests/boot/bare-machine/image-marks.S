// The marks that the linker script sets in the image, around memory of the same form.
.bss
.balign 0x200000
.globl image_start, page_tables, spare_top_table, image_end
image_start:
    .skip 0x10000
page_tables:
    .skip 32 * 4096
spare_top_table:
    .skip 4096
image_end:

.section .note.GNU-stack, "", @progbits
