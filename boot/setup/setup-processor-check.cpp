#include "boot/setup/setup-processor-check.h"

#include "boot/runtime/command-line.h"
#include "boot/setup/setup-console.h"
#include "boot/unpack/processor-check.h"

namespace {

constexpr int LEVEL_64_BIT = 64;
constexpr uint32_t PAE = 1 << 6;

// Old processors can't change these bits of the flags.
constexpr uint32_t ALIGNMENT_CHECK = 1 << 18, IDENTIFICATION = 1 << 21;

bool flag_can_change(uint32_t flag) {
    uint32_t before, after;
    asm volatile("pushfl\n\t"
                 "popl %0\n\t"
                 "movl %0, %1\n\t"
                 "xorl %2, %1\n\t"
                 "andl $~0x200, %1\n\t" // an interrupt in between would clear the one for alignment
                 "pushl %1\n\t"
                 "popfl\n\t"
                 "pushfl\n\t"
                 "popl %1\n\t"
                 "pushl %0\n\t"
                 "popfl"
                 : "=&r"(before), "=&r"(after)
                 : "ri"(flag)
                 : "cc");
    return (before ^ after) & flag;
}

CpuidAnswer cpuid(uint32_t leaf) {
    CpuidAnswer answer;
    asm volatile("cpuid"
                 : "=a"(answer.eax), "=b"(answer.ebx), "=c"(answer.ecx), "=d"(answer.edx)
                 : "a"(leaf), "c"(0));
    return answer;
}

struct Processor {
    int level = 3;
    uint32_t features[2] = {}; // basic and extended ones
};

Processor examine() {
    Processor processor;
    if (!flag_can_change(ALIGNMENT_CHECK))
        return processor;
    processor.level = 4;
    if (!flag_can_change(IDENTIFICATION))
        return processor;
    if (cpuid(0).eax >= 1) {
        const CpuidAnswer basic = cpuid(1);
        const int family = basic.eax >> 8 & 0xf;
        processor.level = family < 6 ? family : 6;
        processor.features[0] = basic.edx;
    }
    if (const uint32_t highest = cpuid(0x80000000).eax; highest >= 0x80000001 && highest <= 0x8000ffff)
        processor.features[1] = cpuid(0x80000001).edx;
    if (processor.features[1] & LONG_MODE_FEATURE)
        processor.level = LEVEL_64_BIT;
    return processor;
}

// Some processors have the feature and don't tell.
void allow_hidden_pae(Processor &processor) {
    if (processor.features[0] & PAE)
        return;
    if (boot_cmdline_find_word("forcepae") > 0) {
        put_text("WARNING: Forcing PAE in CPU flags\n");
        processor.features[0] |= PAE;
    } else {
        put_text("WARNING: PAE disabled. Use parameter 'forcepae' to enable at your own risk!\n");
    }
}

} // namespace

bool processor_is_suitable() {
    Processor processor = examine();
    allow_hidden_pae(processor);
    if (processor.level < LEVEL_64_BIT) {
        print("This kernel requires an x86-64 CPU, but only detected an i%d86 CPU.\n", processor.level);
        return false;
    }

    const uint32_t missing[] = {REQUIRED_BASIC_FEATURES & ~processor.features[0],
                                LONG_MODE_FEATURE & ~processor.features[1]};
    if (!missing[0] && !missing[1])
        return true;
    put_text("This kernel requires the following features not present on the CPU:\n");
    for (int word = 0; word < 2; word++)
        for (int bit = 0; bit < 32; bit++)
            if (missing[word] >> bit & 1)
                print("%d:%d ", word, bit);
    put_text("\n");
    return false;
}
