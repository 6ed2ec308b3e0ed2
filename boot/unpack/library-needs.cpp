// What the decompression library expects from its surroundings.
#include <stddef.h>

#include "boot/runtime/boot-console.h"

extern "C" {

// Stands for all readers of past formats. Their functions answer with a negative value on an error.
size_t legacy_frame_refused() { return -size_t{1}; }

// It gets a workspace of its own, so these are linked but never called.
void *malloc(size_t) { return nullptr; }
void *calloc(size_t, size_t) { return nullptr; }
void free(void *) {}

[[noreturn]] void __stack_chk_fail() { boot_die("Stack overflow in the decompressor"); }

} // extern "C"
