#pragma once
// Where the parts of this image lie in memory. The linker script sets the marks.
#include <stdint.h>

constexpr uint64_t IMAGE_FILE_OFFSET = 0x4000; // the sectors for real mode come first

// Hidden, so that their addresses follow from where the code is, and no table has to be right.
#pragma GCC visibility push(hidden)
extern "C" {
extern uint8_t image_start[]; // the entry in 32-bit mode
extern uint8_t data_end[];    // all that the file holds ends here
extern uint8_t bss_start[], bss_end[];
extern uint8_t page_tables[];     // 32 pages for the identity map
extern uint8_t spare_top_table[]; // one page
extern uint8_t image_end[];

// Makes pointers in tables right for the place at which the image lies. Every entry calls it before anything
// else that may read such a table. It may run again after a move.
void image_apply_relocations();
}
#pragma GCC visibility pop
