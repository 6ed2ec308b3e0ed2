#include "basic/system/build-identity.h"

#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/name-table.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"

#include <stdio.h>
#include <sys/utsname.h>

const char *const corvane_features =
    "+PAM +AUDIT +SELINUX -APPARMOR +IMA +SMACK +SECCOMP -GCRYPT -GNUTLS +OPENSSL +ACL +BLKID +CURL "
    "+ELFUTILS -FIDO2 +IDN2 -IDN -IPTC +KMOD +LIBCRYPTSETUP +LIBFDISK +PCRE2 +PWQUALITY +P11KIT -QRENCODE "
    "+TPM2 +BZIP2 +LZ4 +XZ +ZLIB +ZSTD +BPF_FRAMEWORK +XKBCOMMON +UTMP +SYSVINIT default-hierarchy=unified";

constexpr NameTable<Architecture, _ARCHITECTURE_MAX> architectures{{
    {ARCHITECTURE_ALPHA, "alpha"},
    {ARCHITECTURE_ARC, "arc"},
    {ARCHITECTURE_ARC_BE, "arc-be"},
    {ARCHITECTURE_ARM, "arm"},
    {ARCHITECTURE_ARM64, "arm64"},
    {ARCHITECTURE_ARM64_BE, "arm64-be"},
    {ARCHITECTURE_ARM_BE, "arm-be"},
    {ARCHITECTURE_CRIS, "cris"},
    {ARCHITECTURE_IA64, "ia64"},
    {ARCHITECTURE_LOONGARCH64, "loongarch64"},
    {ARCHITECTURE_M68K, "m68k"},
    {ARCHITECTURE_MIPS, "mips"},
    {ARCHITECTURE_MIPS64, "mips64"},
    {ARCHITECTURE_MIPS64_LE, "mips64-le"},
    {ARCHITECTURE_MIPS_LE, "mips-le"},
    {ARCHITECTURE_NIOS2, "nios2"},
    {ARCHITECTURE_PARISC, "parisc"},
    {ARCHITECTURE_PARISC64, "parisc64"},
    {ARCHITECTURE_PPC, "ppc"},
    {ARCHITECTURE_PPC64, "ppc64"},
    {ARCHITECTURE_PPC64_LE, "ppc64-le"},
    {ARCHITECTURE_PPC_LE, "ppc-le"},
    {ARCHITECTURE_RISCV32, "riscv32"},
    {ARCHITECTURE_RISCV64, "riscv64"},
    {ARCHITECTURE_S390, "s390"},
    {ARCHITECTURE_S390X, "s390x"},
    {ARCHITECTURE_SH, "sh"},
    {ARCHITECTURE_SH64, "sh64"},
    {ARCHITECTURE_SPARC, "sparc"},
    {ARCHITECTURE_SPARC64, "sparc64"},
    {ARCHITECTURE_TILEGX, "tilegx"},
    {ARCHITECTURE_X86, "x86"},
    {ARCHITECTURE_X86_64, "x86-64"},
}};
DEFINE_NAMES(architecture, Architecture, architectures);

Architecture uname_architecture() {
    constexpr struct {
        const char *machine;
        Architecture architecture;
    } machines[] = {
        {"x86_64", ARCHITECTURE_X86_64}, {"i686", ARCHITECTURE_X86}, {"i586", ARCHITECTURE_X86},
        {"i486", ARCHITECTURE_X86},      {"i386", ARCHITECTURE_X86},
    };
    static Architecture cached = _ARCHITECTURE_INVALID;
    if (cached != _ARCHITECTURE_INVALID)
        return cached;
    utsname names;
    check(uname(&names) >= 0);
    for (const auto &known : machines)
        if (streq(names.machine, known.machine))
            return cached = known.architecture;
    check_not_reached();
}

// Features that are in stand out in green, those left out in red. NULL when that fails, which is logged.
static OwnedString corvane_features_with_color() {
    OwnedStrings words;
    const int r = strv_split(Out(words), corvane_features, " ");
    if (r == -ENOMEM) {
        (void) log_oom_full(LOG_WARNING);
        return {};
    }
    if (r < 0) {
        (void) log_warning_errno(r, "Cannot split features string, ignoring: %m");
        return {};
    }
    OwnedString text;
    for (const char *word : each_string(words)) {
        const char *strong = *word == '+'   ? "\033[0;1;32m+\033[0;32m"
                             : *word == '-' ? "\033[0;1;31m-\033[0;31m"
                                            : "";
        if (!strextend(InOut(text), text ? " " : "", strong, *strong ? word + 1 : word,
                       *strong ? ANSI_NORMAL : "")) {
            (void) log_oom_full(LOG_WARNING);
            return {};
        }
    }
    return text;
}

int version() {
    const bool color = colors_enabled();
    const OwnedString features = color ? corvane_features_with_color() : OwnedString();
    (void) printf("%scorvane 255%s (" BUILD_VERSION ")\n%s\n", color ? ANSI_HIGHLIGHT : "",
                  color ? ANSI_NORMAL : "", features ? features.get() : corvane_features);
    return 0;
}
