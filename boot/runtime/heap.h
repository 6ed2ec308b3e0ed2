#pragma once
// A heap that only grows and is empty again once every block was given back.
#include <stddef.h>
#include <stdint.h>

// The image's own area. Calling it again forgets all blocks.
void boot_heap_use_own_area();
bool boot_heap_is_set();
uint64_t boot_heap_start();

void *boot_heap_alloc(long size); // null when it doesn't fit
void boot_heap_release(void *block);
