#pragma once
// Whether the processor can run the kernel at all. This runs in 32-bit mode, so it stands apart from
// everything else.
#include <stdint.h>

struct CpuidAnswer {
    uint32_t eax, ebx, ecx, edx;
};

constexpr uint32_t REQUIRED_BASIC_FEATURES = 0x07008161; // FPU, MSR, PAE, CX8, CMOV, FXSR, SSE, SSE2
constexpr uint32_t LONG_MODE_FEATURE = 1 << 29;

constexpr uint32_t MSR_MISC_ENABLE = 0x1a0;
constexpr uint64_t EXECUTE_DISABLE_OFF = 1ull << 34;

// This vendor's processors from family 6, model 0x0d on let the firmware hide that pages can be made
// non-executable.
inline bool can_hide_execute_disable(const CpuidAnswer &vendor, uint32_t signature) {
    constexpr uint32_t GENU = 0x756e6547, INEV = 0x56656e69, ORAK = 0x6b61726f;
    if (vendor.ebx != GENU || vendor.edx != INEV || vendor.ecx != ORAK)
        return false;
    const uint32_t family = (signature >> 8 & 0xf) + (signature >> 20 & 0xff);
    const uint32_t model = (signature >> 4 & 0xf) | (signature >> 12 & 0xf0);
    return family > 6 || (family == 6 && model >= 0x0d);
}

// 0 when it can. The processor has cpuid(leaf), read_msr(number) and write_msr(number, value).
template <typename Processor> int check_required_features(Processor &&processor) {
    const CpuidAnswer vendor = processor.cpuid(0);
    if (vendor.eax < 1)
        return 1;
    const CpuidAnswer basic = processor.cpuid(1);
    if (can_hide_execute_disable(vendor, basic.eax))
        if (const uint64_t value = processor.read_msr(MSR_MISC_ENABLE); value & EXECUTE_DISABLE_OFF)
            processor.write_msr(MSR_MISC_ENABLE, value & ~EXECUTE_DISABLE_OFF);

    if ((basic.edx & REQUIRED_BASIC_FEATURES) != REQUIRED_BASIC_FEATURES)
        return 1;
    if (processor.cpuid(0x80000000).eax < 0x80000001)
        return 1;
    return processor.cpuid(0x80000001).edx & LONG_MODE_FEATURE ? 0 : 1;
}
