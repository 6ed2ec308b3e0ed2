#pragma once
// Chooses the display and its mode, and describes the framebuffer to the kernel.
#include "boot/runtime/boot-parameters.h"
#include "boot/stub/firmware.h"

// Reads what follows "video=efifb:" into the stub's options.
void stub_parse_efifb_options(const char *text);

EfiStatus stub_graphics_init(screen_info &screen);

// EFI_TIMEOUT when nobody pressed a key in time.
EfiStatus stub_wait_for_key(uint64_t microseconds, EfiInputKey *ret);
