#include "shared/process/exit-codes.h"

#include "basic/numbers/number-parse.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <signal.h>

namespace {

struct NamedCode {
    uint8_t code;
    ExitStatusClass status_class;
    const char *name;
};

} // namespace

// By class, as their owners list them.
static constexpr NamedCode named_codes[] = {
    {0, EXIT_CLASS_LIBC, "SUCCESS"},
    {1, EXIT_CLASS_LIBC, "FAILURE"},
    {2, EXIT_CLASS_LSB, "INVALIDARGUMENT"},
    {3, EXIT_CLASS_LSB, "NOTIMPLEMENTED"},
    {4, EXIT_CLASS_LSB, "NOPERMISSION"},
    {5, EXIT_CLASS_LSB, "NOTINSTALLED"},
    {6, EXIT_CLASS_LSB, "NOTCONFIGURED"},
    {7, EXIT_CLASS_LSB, "NOTRUNNING"},
    {64, EXIT_CLASS_BSD, "USAGE"},
    {65, EXIT_CLASS_BSD, "DATAERR"},
    {66, EXIT_CLASS_BSD, "NOINPUT"},
    {67, EXIT_CLASS_BSD, "NOUSER"},
    {68, EXIT_CLASS_BSD, "NOHOST"},
    {69, EXIT_CLASS_BSD, "UNAVAILABLE"},
    {70, EXIT_CLASS_BSD, "SOFTWARE"},
    {71, EXIT_CLASS_BSD, "OSERR"},
    {72, EXIT_CLASS_BSD, "OSFILE"},
    {73, EXIT_CLASS_BSD, "CANTCREAT"},
    {74, EXIT_CLASS_BSD, "IOERR"},
    {75, EXIT_CLASS_BSD, "TEMPFAIL"},
    {76, EXIT_CLASS_BSD, "PROTOCOL"},
    {77, EXIT_CLASS_BSD, "NOPERM"},
    {78, EXIT_CLASS_BSD, "CONFIG"},
    {200, EXIT_CLASS_MANAGER, "CHDIR"},
    {201, EXIT_CLASS_MANAGER, "NICE"},
    {202, EXIT_CLASS_MANAGER, "FDS"},
    {203, EXIT_CLASS_MANAGER, "EXEC"},
    {204, EXIT_CLASS_MANAGER, "MEMORY"},
    {205, EXIT_CLASS_MANAGER, "LIMITS"},
    {206, EXIT_CLASS_MANAGER, "OOM_ADJUST"},
    {207, EXIT_CLASS_MANAGER, "SIGNAL_MASK"},
    {208, EXIT_CLASS_MANAGER, "STDIN"},
    {209, EXIT_CLASS_MANAGER, "STDOUT"},
    {210, EXIT_CLASS_MANAGER, "CHROOT"},
    {211, EXIT_CLASS_MANAGER, "IOPRIO"},
    {212, EXIT_CLASS_MANAGER, "TIMERSLACK"},
    {213, EXIT_CLASS_MANAGER, "SECUREBITS"},
    {214, EXIT_CLASS_MANAGER, "SETSCHEDULER"},
    {215, EXIT_CLASS_MANAGER, "CPUAFFINITY"},
    {216, EXIT_CLASS_MANAGER, "GROUP"},
    {217, EXIT_CLASS_MANAGER, "USER"},
    {218, EXIT_CLASS_MANAGER, "CAPABILITIES"},
    {219, EXIT_CLASS_MANAGER, "CGROUP"},
    {220, EXIT_CLASS_MANAGER, "SETSID"},
    {221, EXIT_CLASS_MANAGER, "CONFIRM"},
    {222, EXIT_CLASS_MANAGER, "STDERR"},
    {224, EXIT_CLASS_MANAGER, "PAM"},
    {225, EXIT_CLASS_MANAGER, "NETWORK"},
    {226, EXIT_CLASS_MANAGER, "NAMESPACE"},
    {227, EXIT_CLASS_MANAGER, "NO_NEW_PRIVILEGES"},
    {228, EXIT_CLASS_MANAGER, "SECCOMP"},
    {229, EXIT_CLASS_MANAGER, "SELINUX_CONTEXT"},
    {230, EXIT_CLASS_MANAGER, "PERSONALITY"},
    {231, EXIT_CLASS_MANAGER, "APPARMOR"},
    {232, EXIT_CLASS_MANAGER, "ADDRESS_FAMILIES"},
    {233, EXIT_CLASS_MANAGER, "RUNTIME_DIRECTORY"},
    {235, EXIT_CLASS_MANAGER, "CHOWN"},
    {236, EXIT_CLASS_MANAGER, "SMACK_PROCESS_LABEL"},
    {237, EXIT_CLASS_MANAGER, "KEYRING"},
    {238, EXIT_CLASS_MANAGER, "STATE_DIRECTORY"},
    {239, EXIT_CLASS_MANAGER, "CACHE_DIRECTORY"},
    {240, EXIT_CLASS_MANAGER, "LOGS_DIRECTORY"},
    {241, EXIT_CLASS_MANAGER, "CONFIGURATION_DIRECTORY"},
    {242, EXIT_CLASS_MANAGER, "NUMA_POLICY"},
    {243, EXIT_CLASS_MANAGER, "CREDENTIALS"},
    {244, EXIT_CLASS_MANAGER, "BPF"},
    {245, EXIT_CLASS_MANAGER, "KSM"},
    {255, EXIT_CLASS_MANAGER, "EXCEPTION"},
};

static consteval ExitStatusMapping mapping_of(int code) {
    for (const NamedCode &named : named_codes)
        if (named.code == code)
            return {named.name, named.status_class};
    return {};
}

#define FOUR(code) mapping_of(code), mapping_of(code + 1), mapping_of(code + 2), mapping_of(code + 3)
#define SIXTEEN(code) FOUR(code), FOUR(code + 4), FOUR(code + 8), FOUR(code + 12)
#define SIXTY_FOUR(code) SIXTEEN(code), SIXTEEN(code + 16), SIXTEEN(code + 32), SIXTEEN(code + 48)
const ExitStatusMapping exit_status_mappings[256] = {SIXTY_FOUR(0), SIXTY_FOUR(64), SIXTY_FOUR(128),
                                                     SIXTY_FOUR(192)};

const char *exit_status_to_string(int code, ExitStatusClass classes) {
    if (code < 0 || code > 255)
        return nullptr;
    const ExitStatusMapping &mapping = exit_status_mappings[code];
    return mapping.status_class & classes ? mapping.name : nullptr;
}

const char *exit_status_class(int code) {
    if (code < 0 || code > 255)
        return nullptr;
    switch (exit_status_mappings[code].status_class) {
    case EXIT_CLASS_LIBC:
        return "libc";
    case EXIT_CLASS_MANAGER:
        return "corvane";
    case EXIT_CLASS_LSB:
        return "LSB";
    case EXIT_CLASS_BSD:
        return "BSD";
    default:
        return nullptr;
    }
}

int exit_status_from_string(const char *text) {
    for (const NamedCode &named : named_codes)
        if (streq(named.name, text))
            return named.code;
    uint8_t code;
    TRY(safe_atou8(text, &code));
    return code;
}

bool is_clean_exit(int code, int status, ExitCleanMode mode, const ExitStatusSet *success_status) {
    if (code == CLD_EXITED)
        return status == 0 || (success_status && exit_status_set_test(success_status, code, status));
    if (code != CLD_KILLED)
        return false;
    return (mode == EXIT_CLEAN_AS_DAEMON && IN_SET(status, SIGHUP, SIGINT, SIGTERM, SIGPIPE)) ||
           (success_status && exit_status_set_test(success_status, code, status));
}

bool exit_status_set_test(const ExitStatusSet *set, int code, int status) {
    check(set);
    const unsigned bit = static_cast<unsigned>(status);
    return code == CLD_EXITED ? bitmap_isset(&set->status, bit)
                              : IN_SET(code, CLD_KILLED, CLD_DUMPED) && bitmap_isset(&set->signal, bit);
}

bool exit_status_set_is_empty(const ExitStatusSet *set) {
    return !set || (bitmap_isclear(&set->status) && bitmap_isclear(&set->signal));
}

void exit_status_set_free(ExitStatusSet *set) {
    check(set);
    bitmap_clear(&set->status);
    bitmap_clear(&set->signal);
}
