#pragma once
// Acts as a boot loader: starts the image that was handed over as the initial RAM disk.
#include "boot/runtime/boot-parameters.h"

// "chain=32" and "chain=64" choose the entry, "next=nokaslr+no5lvl" is the next command line. Returns without
// "chain".
void start_next_image(const boot_params &parameters);
