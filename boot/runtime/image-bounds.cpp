#include "boot/runtime/image-bounds.h"

#include <elf.h>

extern "C" {

[[gnu::visibility("hidden")]] extern const Elf64_Rela relocations_start[], relocations_end[];

void image_apply_relocations() {
    const auto file_start = reinterpret_cast<uint64_t>(image_start) - IMAGE_FILE_OFFSET;
    for (const Elf64_Rela *entry = relocations_start; entry < relocations_end; entry++)
        *reinterpret_cast<uint64_t *>(file_start + entry->r_offset) = file_start + entry->r_addend;
}

} // extern "C"
