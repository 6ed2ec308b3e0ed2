#pragma once
// Loads the initial RAM disk: from the boot loader when it offers one, else from the files named in the load
// options.
#include "boot/stub/firmware-protocols.h"

// Tells the kernel where the data are.
struct InitrdTable {
    uint64_t base;
    uint64_t size;
};

// Success without a table when there is no initial RAM disk. Without an image there are no load options to
// look at.
EfiStatus stub_initrd_load(EfiLoadedImage *image, uint64_t soft_limit, uint64_t hard_limit,
                           InitrdTable **ret);
