#include "boot/runtime/processor-features.h"

#include "boot/runtime/machine.h"

CpuFacts cpu_facts;

CpuidResult cpuid(uint32_t leaf, uint32_t subleaf) {
    CpuidResult result;
    asm volatile("cpuid"
                 : "=a"(result.eax), "=b"(result.ebx), "=c"(result.ecx), "=d"(result.edx)
                 : "a"(leaf), "c"(subleaf));
    return result;
}

void cpu_collect_feature_flags() {
    cpu_facts = {.collected = true};
    if (machine_start_fpu())
        cpu_facts.flags[0] |= 1 << CPU_FPU;

    const CpuidResult first = cpuid(0);
    cpu_facts.vendor[0] = first.ebx;
    cpu_facts.vendor[1] = first.edx;
    cpu_facts.vendor[2] = first.ecx;
    if (first.eax >= 1 && first.eax <= 0xffff) {
        const CpuidResult basic = cpuid(1);
        cpu_facts.flags[0] |= basic.edx;
        cpu_facts.flags[4] = basic.ecx;
        cpu_facts.family = basic.eax >> 8 & 0xf;
        cpu_facts.model = basic.eax >> 4 & 0xf;
        if (cpu_facts.family >= 6)
            cpu_facts.model += (basic.eax >> 16 & 0xf) << 4;
    }
    if (first.eax >= 7)
        cpu_facts.flags[16] = cpuid(7).ecx;

    const uint32_t highest_extended = cpuid(0x80000000).eax;
    if (highest_extended >= 0x80000001 && highest_extended <= 0x8000ffff) {
        const CpuidResult extended = cpuid(0x80000001);
        cpu_facts.flags[1] = extended.edx;
        cpu_facts.flags[6] = extended.ecx;
    }
}

bool cpu_has_feature(unsigned number) {
    if (!cpu_facts.collected)
        cpu_collect_feature_flags();
    return cpu_facts.flags[number / 32] >> number % 32 & 1;
}

bool cpu_has_five_levels() {
    constexpr uint32_t LA57 = 1 << 16;
    return cpuid(0).eax > 6 && (cpuid(7).ecx & LA57);
}
