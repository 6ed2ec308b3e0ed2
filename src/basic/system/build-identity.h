#pragma once
// The version banner with the features of this build, and the names of CPU architectures.
#include "fundamental/api.h"

#include <errno.h>

#define BUILD_VERSION "255-34.hfx26"

enum Architecture : int {
    ARCHITECTURE_ALPHA,
    ARCHITECTURE_ARC,
    ARCHITECTURE_ARC_BE,
    ARCHITECTURE_ARM,
    ARCHITECTURE_ARM64,
    ARCHITECTURE_ARM64_BE,
    ARCHITECTURE_ARM_BE,
    ARCHITECTURE_CRIS,
    ARCHITECTURE_IA64,
    ARCHITECTURE_LOONGARCH64,
    ARCHITECTURE_M68K,
    ARCHITECTURE_MIPS,
    ARCHITECTURE_MIPS64,
    ARCHITECTURE_MIPS64_LE,
    ARCHITECTURE_MIPS_LE,
    ARCHITECTURE_NIOS2,
    ARCHITECTURE_PARISC,
    ARCHITECTURE_PARISC64,
    ARCHITECTURE_PPC,
    ARCHITECTURE_PPC64,
    ARCHITECTURE_PPC64_LE,
    ARCHITECTURE_PPC_LE,
    ARCHITECTURE_RISCV32,
    ARCHITECTURE_RISCV64,
    ARCHITECTURE_S390,
    ARCHITECTURE_S390X,
    ARCHITECTURE_SH,
    ARCHITECTURE_SH64,
    ARCHITECTURE_SPARC,
    ARCHITECTURE_SPARC64,
    ARCHITECTURE_TILEGX,
    ARCHITECTURE_X86,
    ARCHITECTURE_X86_64,
    _ARCHITECTURE_MAX,
    _ARCHITECTURE_INVALID = -EINVAL,
};

CV_API_BEGIN
extern const char *const corvane_features; // "+PAM +AUDIT …"
int version(void);                         // prints the banner; 0

const char *architecture_to_string(Architecture architecture);
Architecture architecture_from_string(const char *name);
Architecture uname_architecture(void); // of the running kernel
CV_API_END
