/*
 * Runs the processor check against a struct that answers in place of the hardware, so that
 * processors of many kinds can be tried on one machine. The check asks through cpuid(), read_msr()
 * and write_msr() and returns 0 if the kernel can run, otherwise 1. On some processors it also
 * clears a bit that hides non-executable pages, which the second test reads back from the struct.
 */
#include "boot/unpack/processor-check.h"

#include <gtest/gtest.h>

#include <map>

namespace {

constexpr uint32_t BASIC = REQUIRED_BASIC_FEATURES, LONG_MODE = LONG_MODE_FEATURE;

struct Processor {
    const char *vendor = "SomebodyElse";
    uint32_t signature = 0x600;
    uint32_t basic = BASIC, extended = LONG_MODE;
    uint32_t highest_leaf = 1, highest_extended = 0x80000001;
    // The extra bit 0 shows whether the check changes just the one bit it is after.
    uint64_t misc_enable = EXECUTE_DISABLE_OFF | 1;

    CpuidAnswer cpuid(uint32_t leaf) const {
        CpuidAnswer answer{};
        switch (leaf) {
        case 0:
            answer.eax = highest_leaf;
            // The 12 letters of the vendor come in the order EBX, EDX, ECX.
            __builtin_memcpy(&answer.ebx, vendor, 4);
            __builtin_memcpy(&answer.edx, vendor + 4, 4);
            __builtin_memcpy(&answer.ecx, vendor + 8, 4);
            break;
        case 1:
            answer.eax = signature;
            answer.edx = basic;
            break;
        case 0x80000000:
            answer.eax = highest_extended;
            break;
        case 0x80000001:
            answer.edx = extended;
            break;
        }
        return answer;
    }
    uint64_t read_msr(uint32_t number) const { return number == MSR_MISC_ENABLE ? misc_enable : 0; }
    void write_msr(uint32_t number, uint64_t value) {
        if (number == MSR_MISC_ENABLE)
            misc_enable = value;
    }
};

TEST(ProcessorCheck, RefusesWhatCannotRunTheKernel) {
    // The list's elements are const but the check may write a register, so each runs on a copy.
    // Where the highest leaf is too low, the features are there but may not be relied on.
    for (const auto &[name, processor, result] :
         std::initializer_list<std::tuple<const char *, Processor, int>>{
             {"suitable", {}, 0},
             {"no features to ask for", {.highest_leaf = 0}, 1},
             {"no SSE2", {.basic = BASIC & ~(1u << 26)}, 1},
             {"no extended features to ask for", {.highest_extended = 0x80000000}, 1},
             {"no long mode", {.extended = ~LONG_MODE}, 1},
         })
        EXPECT_EQ(check_required_features(Processor(processor)), result) << name;
}

TEST(ProcessorCheck, ShowsThatPagesCanBeMadeNonExecutable) {
    // Family 6 counts from model 0xd on, and higher families in any model: 0x6c0 is family 6,
    // model 0xc, and stays as it is, while 0xf00 is family 15 and is changed. Another vendor's
    // processor is left alone even with a matching signature.
    for (const auto &[vendor, signature, cleared] :
         std::initializer_list<std::tuple<const char *, uint32_t, bool>>{
             {"GenuineVorak", 0x6c0, false},
             {"GenuineVorak", 0x6d0, true},
             {"GenuineVorak", 0x10600, true}, // model 0x10
             {"GenuineVorak", 0x5f0, false},
             {"GenuineVorak", 0xf00, true},
             {"SomebodyElse", 0x6d0, false},
         }) {
        Processor processor{.vendor = vendor, .signature = signature};
        EXPECT_EQ(check_required_features(processor), 0);
        EXPECT_EQ(processor.misc_enable, cleared ? 1 : EXECUTE_DISABLE_OFF | 1)
            << vendor << " " << std::hex << signature;
    }
}

} // namespace
