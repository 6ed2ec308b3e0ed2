#include "boot/unpack/processor-check.h"

namespace {

struct ThisProcessor {
    CpuidAnswer cpuid(uint32_t leaf) const {
        CpuidAnswer answer;
        asm volatile("cpuid"
                     : "=a"(answer.eax), "=b"(answer.ebx), "=c"(answer.ecx), "=d"(answer.edx)
                     : "a"(leaf), "c"(0));
        return answer;
    }
    uint64_t read_msr(uint32_t number) const {
        uint64_t value;
        asm volatile("rdmsr" : "=A"(value) : "c"(number));
        return value;
    }
    void write_msr(uint32_t number, uint64_t value) const { asm volatile("wrmsr" ::"c"(number), "A"(value)); }
};

} // namespace

extern "C" int cpu_check_required_features() {
    uint32_t flags;
    asm volatile("pushf; pop %0; cli" : "=r"(flags)::"memory");
    const int result = check_required_features(ThisProcessor{});
    asm volatile("push %0; popf" ::"r"(flags) : "memory", "cc");
    return result;
}
