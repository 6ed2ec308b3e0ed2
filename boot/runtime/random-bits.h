#pragma once
#include <stdint.h>

// 64 random bits for the placement of the kernel, from the build, the boot parameters and the processor.
uint64_t kaslr_entropy_long();
