#include "basic/process/cpu-features.h"

#include "basic/log/log.h"
#include "fundamental/text-basics.h"

#include <cpuid.h>

void cpuid(uint32_t *eax, uint32_t *ebx, uint32_t *ecx, uint32_t *edx) {
    check(eax && ebx && ecx && edx);
    log_debug("CPUID func %x %x", *eax, *ecx);
    __cpuid_count(*eax, *ecx, *eax, *ebx, *ecx, *edx);
    log_debug("CPUID result %x %x %x %x", *eax, *ebx, *ecx, *edx);
}

namespace {

enum Register { EBX = 1, ECX, EDX };

struct Flag {
    const char *name;
    uint8_t bit;
};

struct FlagWord {
    uint32_t leaf;
    Register reg;
    Flag flags[24];
};

} // namespace

static constexpr FlagWord words[] = {
    {1, ECX, {{"pni", 0},     {"pclmul", 1},  {"monitor", 3}, {"ssse3", 9},  {"fma3", 12},    {"cx16", 13},
              {"sse4_1", 19}, {"sse4_2", 20}, {"movbe", 22},  {"popcnt", 23}, {"aes", 25},    {"xsave", 26},
              {"osxsave", 27}, {"avx", 28},   {"f16c", 29},   {"rdrand", 30}}},
    {1, EDX, {{"fpu", 0},  {"vme", 1},   {"de", 2},     {"pse", 3},      {"tsc", 4},  {"msr", 5},
              {"pae", 6},  {"mce", 7},   {"cx8", 8},    {"apic", 9},     {"sep", 11}, {"mtrr", 12},
              {"pge", 13}, {"mca", 14},  {"cmov", 15},  {"pat", 16},     {"pse36", 17}, {"clflush", 19},
              {"mmx", 23}, {"fxsr", 24}, {"sse", 25},   {"sse2", 26},    {"ht", 28}}},
    {7, EBX, {{"bmi1", 3}, {"avx2", 5}, {"bmi2", 8}, {"rdseed", 18}, {"adx", 19}, {"sha_ni", 29}}},
    {0x80000001, ECX, {{"lahf_lm", 0}, {"abm", 5}}},
    {0x80000001, EDX, {{"syscall", 11}, {"rdtscp", 27}, {"lm", 29}}},
    {0x80000007, EDX, {{"constant_tsc", 8}}},
};

bool has_cpu_with_flag(const char *flag) {
    check(flag);
    for (const FlagWord &word : words)
        for (const Flag &known : word.flags) {
            if (!known.name)
                break;
            if (!streq(known.name, flag))
                continue;
            uint32_t registers[4];
            return __get_cpuid_count(word.leaf, 0, &registers[0], &registers[EBX], &registers[ECX],
                                     &registers[EDX]) &&
                   (registers[word.reg] & 1u << known.bit);
        }
    return false;
}
