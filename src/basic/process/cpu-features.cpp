/*
 * Asks the processor through the CPUID instruction what it supports, either with a raw query or by
 * a feature's name. A name is looked up in a fixed table that gives the leaf, the register and the
 * bit to test. No answer is kept, so each lookup that finds its name runs the instruction again.
 * Only the raw query writes to the log.
 */
#include "basic/process/cpu-features.h"

#include "basic/log/log.h"
#include "fundamental/text-basics.h"

#include <cpuid.h>

// The same variables carry the question in and the answer out, so whoever asks twice has to set
// eax and ecx again. Whether the processor knows the leaf at all is left to the caller.
void cpuid(uint32_t *eax, uint32_t *ebx, uint32_t *ecx, uint32_t *edx) {
    check(eax && ebx && ecx && edx);
    // Logged before the instruction runs, because the answer overwrites the leaf and the sub-leaf.
    log_debug("CPUID func %x %x", *eax, *ecx);
    __cpuid_count(*eax, *ecx, *eax, *ebx, *ecx, *edx);
    log_debug("CPUID result %x %x %x %x", *eax, *ebx, *ecx, *edx);
}

namespace {

// The values are indices into the array in has_cpu_with_flag(). They start at 1 because eax takes
// place 0, and no entry of the table tests that one.
enum Register { EBX = 1, ECX, EDX };

struct Flag {
    const char *name;
    uint32_t leaf;
    Register reg;
    uint8_t bit;
};

} // namespace

// The search stops at the first match, so a name may appear only once. An entry with leaf 7 means
// its sub-leaf 0, the only one that is asked for.
static constexpr Flag flags[] = {{"pni", 1, ECX, 0},
                                 {"pclmul", 1, ECX, 1},
                                 {"monitor", 1, ECX, 3},
                                 {"ssse3", 1, ECX, 9},
                                 {"fma3", 1, ECX, 12},
                                 {"cx16", 1, ECX, 13},
                                 {"sse4_1", 1, ECX, 19},
                                 {"sse4_2", 1, ECX, 20},
                                 {"movbe", 1, ECX, 22},
                                 {"popcnt", 1, ECX, 23},
                                 {"aes", 1, ECX, 25},
                                 {"xsave", 1, ECX, 26},
                                 {"osxsave", 1, ECX, 27},
                                 {"avx", 1, ECX, 28},
                                 {"f16c", 1, ECX, 29},
                                 {"rdrand", 1, ECX, 30},
                                 {"fpu", 1, EDX, 0},
                                 {"vme", 1, EDX, 1},
                                 {"de", 1, EDX, 2},
                                 {"pse", 1, EDX, 3},
                                 {"tsc", 1, EDX, 4},
                                 {"msr", 1, EDX, 5},
                                 {"pae", 1, EDX, 6},
                                 {"mce", 1, EDX, 7},
                                 {"cx8", 1, EDX, 8},
                                 {"apic", 1, EDX, 9},
                                 {"sep", 1, EDX, 11},
                                 {"mtrr", 1, EDX, 12},
                                 {"pge", 1, EDX, 13},
                                 {"mca", 1, EDX, 14},
                                 {"cmov", 1, EDX, 15},
                                 {"pat", 1, EDX, 16},
                                 {"pse36", 1, EDX, 17},
                                 {"clflush", 1, EDX, 19},
                                 {"mmx", 1, EDX, 23},
                                 {"fxsr", 1, EDX, 24},
                                 {"sse", 1, EDX, 25},
                                 {"sse2", 1, EDX, 26},
                                 {"ht", 1, EDX, 28},
                                 {"bmi1", 7, EBX, 3},
                                 {"avx2", 7, EBX, 5},
                                 {"bmi2", 7, EBX, 8},
                                 {"rdseed", 7, EBX, 18},
                                 {"adx", 7, EBX, 19},
                                 {"sha_ni", 7, EBX, 29},
                                 {"lahf_lm", 0x80000001, ECX, 0},
                                 {"abm", 0x80000001, ECX, 5},
                                 {"syscall", 0x80000001, EDX, 11},
                                 {"rdtscp", 0x80000001, EDX, 27},
                                 {"lm", 0x80000001, EDX, 29},
                                 {"constant_tsc", 0x80000007, EDX, 8}};

bool has_cpu_with_flag(const char *flag) {
    check(flag);
    for (const Flag &known : flags) {
        if (!streq(known.name, flag))
            continue;
        uint32_t registers[4];
        // Gives 0 for a leaf beyond the highest that the processor reports, and the registers,
        // which are then unset, are not read. For "avx2" this asks leaf 7 and tests registers[1]
        // against 1u << 5, which is 0x20.
        return __get_cpuid_count(known.leaf, 0, &registers[0], &registers[EBX], &registers[ECX],
                                 &registers[EDX]) &&
               (registers[known.reg] & 1u << known.bit);
    }
    // An unknown name looks just like a feature that the processor lacks.
    return false;
}
