/*
 * Translates between names and numbers: architectures both ways by a linear search of one table,
 * system calls by asking libseccomp.
 */
#include "shared/confinement/system-call-names.h"

#include "fundamental/check.h"
#include "fundamental/text-basics.h"

#include <errno.h>
#include <seccomp.h>

struct Architecture {
    const char *name;
    uint32_t id; // as the kernel's audit calls it
};
// The 0 of "native" is libseccomp's SCMP_ARCH_NATIVE and no audit number: it comes back as
// "native" and is not resolved to, say, "x86-64".
static constexpr Architecture architectures[] = {
    {"native", 0},           {"x86", 0x40000003},       {"x86-64", 0xc000003e},
    {"x32", 0x4000003e},     {"arm", 0x40000028},       {"arm64", 0xc00000b7},
    {"mips", 0x00000008},    {"mips64", 0x80000008},    {"mips64-n32", 0xa0000008},
    {"mips-le", 0x40000008}, {"mips64-le", 0xc0000008}, {"mips64-le-n32", 0xe0000008},
    {"parisc", 0x0000000f},  {"parisc64", 0x8000000f},  {"ppc", 0x00000014},
    {"ppc64", 0x80000015},   {"ppc64-le", 0xc0000015},  {"riscv64", 0xc00000f3},
    {"s390", 0x00000016},    {"s390x", 0x80000016},
};

const char *seccomp_arch_to_string(uint32_t id) {
    for (const Architecture &known : architectures)
        if (known.id == id)
            return known.name;
    return nullptr;
}

int seccomp_arch_from_string(const char *name, uint32_t *ret) {
    // A NULL name matches nothing and gives -EINVAL like an unknown one; *ret is written on a
    // match only.
    check(ret);
    for (const Architecture &known : architectures)
        if (name && streq(known.name, name)) {
            *ret = known.id;
            return 0;
        }
    return -EINVAL;
}

char *system_call_name(int number) { return seccomp_syscall_resolve_num_arch(SCMP_ARCH_NATIVE, number); }
