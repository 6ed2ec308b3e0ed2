#pragma once
// The image's load options: UTF-16 text that becomes the kernel's command line.
#include "boot/stub/firmware-memory.h"

// The command line in newly allocated memory, or none when there isn't enough.
char *stub_cmdline_from_load_options(EfiLoadedImage *image);

// Some firmware passes its whole boot entry instead of the options in it. Points at those options then,
// and leaves anything else alone.
void stub_load_option_unwrap(const void **options, uint32_t *size);
