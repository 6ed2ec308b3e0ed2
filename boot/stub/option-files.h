#pragma once
// Reads the files that the load options name, one behind the other, into one piece of memory.
#include "boot/stub/firmware-protocols.h"

// The option's name is given with its size in bytes. EFI_NOT_READY when the options name no file.
// Memory above the soft limit is taken only when there is none below.
EfiStatus stub_read_files_from_option(EfiLoadedImage *image, const char16_t *option, size_t option_size,
                                      uint64_t soft_limit, uint64_t hard_limit, uint64_t *ret_address,
                                      uint64_t *ret_size);
