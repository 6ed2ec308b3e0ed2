#pragma once
// Page tables that map every address to itself, built as far as needed.
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"

// Hands out zeroed pages for tables, one after the other.
struct IdentMapPool {
    uint8_t *base;
    uint64_t size;
    uint64_t used;

    uint64_t *take(); // null when none is left
};

struct IdentMapInfo {
    IdentMapPool *pool;
    uint64_t leaf_flags;  // of pages of 2 MiB and 1 GiB
    uint64_t offset;      // virtual minus physical address
    bool large_leaves;    // pages of 1 GiB may be used
    uint64_t table_flags; // 0: the usual ones
};

// 0, or -ENOMEM when the pool is used up. Entries that are there already stay as they are.
int kernel_ident_mapping_init(const IdentMapInfo &info, uint64_t *top, uint64_t start, uint64_t end);

// Stops the machine when the pool is used up.
void identmap_add(uint64_t start, uint64_t end);

// Takes over from the page tables in use, with the image and what the boot loader handed over mapped.
extern "C" void identmap_prepare(boot_params *parameters);
