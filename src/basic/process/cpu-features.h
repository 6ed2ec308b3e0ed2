#pragma once
// What the processor says about itself.
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
// Takes the leaf in eax and the sub-leaf in ecx.
void cpuid(uint32_t *eax, uint32_t *ebx, uint32_t *ecx, uint32_t *edx);
// By the kernel's names, such as "sse4_2".
bool has_cpu_with_flag(const char *flag);
CV_API_END
