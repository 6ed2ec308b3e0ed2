#include "boot/runtime/image-bounds.h"

#include <elf.h>

extern "C" {

extern const Elf64_Rela relocations_start[], relocations_end[];

// This runs before any pointer in a table is right, so it uses none: the marks' addresses follow from where the code is.
void image_apply_relocations() {
    const auto file_start = reinterpret_cast<uint64_t>(image_start) - IMAGE_FILE_OFFSET;
    for (const Elf64_Rela *entry = relocations_start; entry < relocations_end; entry++)
        *reinterpret_cast<uint64_t *>(file_start + entry->r_offset) = file_start + entry->r_addend;
}

} // extern "C"
