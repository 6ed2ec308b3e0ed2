#pragma once
// What the processor can do, as CPUID tells it.
#include <stdint.h>

struct CpuidResult {
    uint32_t eax, ebx, ecx, edx;
};
CpuidResult cpuid(uint32_t leaf, uint32_t subleaf = 0);

// Word of the bitmap x 32 + bit.
enum CpuFeature : unsigned { CPU_FPU = 0, CPU_TSC = 4, CPU_RDRAND = 4 * 32 + 30 };

struct CpuFacts {
    bool collected;
    uint32_t vendor[3];
    uint32_t family, model;
    uint32_t flags[17];
};
extern CpuFacts cpu_facts;

void cpu_collect_feature_flags();
bool cpu_has_feature(unsigned number); // collects them on the first call
bool cpu_has_five_levels();            // of page tables
