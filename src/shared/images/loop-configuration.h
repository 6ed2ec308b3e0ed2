#pragma once
// One attempt to attach a file to one loop device, see loop-devices.h for the whole.
#include "shared/images/loop-devices.h"

#include <linux/loop.h>

// Others who are as quick, and what the kernel can't do, are tried again: with these pauses in microseconds.
constexpr uint64_t FIRST_STEP = 240'000, LAST_STEP = 64 * FIRST_STEP;

// -ENOANO: the file can't be used directly, but through the kernel's cache.
int loop_configure(int nr, int open_flags, int lock_op, const struct loop_config &config, LoopDevice **ret);
