#pragma once
// Random bytes from the firmware, and the seed that the kernel finds among the configuration tables.
#include "boot/stub/firmware.h"

EfiStatus stub_rng_bytes(size_t size, uint8_t *buffer);
EfiStatus stub_random_seed_install();
