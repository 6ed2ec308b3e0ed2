#include "shared/interfaces/interface-naming.h"

#include "basic/log/log.h"
#include "basic/system/kernel-arguments.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"

#include <stdlib.h>

static constexpr NamingScheme schemes[] = {
    {"v238", 0x0},    {"v239", 0x3},     {"v240", 0x1f},    {"v241", 0x3f},    {"v243", 0xff},
    {"v245", 0x1ff},  {"v247", 0x3ff},   {"v249", 0x1fff},  {"v250", 0x3fff},  {"v251", 0x7fff},
    {"v252", 0xffff}, {"v253", 0x1ffff}, {"v254", 0x3ffff}, {"v255", 0x3bfff},
};

const NamingScheme *naming_scheme_from_name(const char *name) {
    check(name);
    if (streq(name, "latest"))
        return &schemes[ELEMENTSOF(schemes) - 1];
    for (const NamingScheme &scheme : schemes)
        if (streq(scheme.name, name))
            return &scheme;
    return nullptr;
}

static const NamingScheme *choose_scheme() {
    OwnedString argument;
    (void) proc_cmdline_get_key("net.naming-scheme", ProcCmdlineFlags{}, Out(argument));
    // A colon lets the kernel command line have the last word.
    const char *wanted = getenv("NET_NAMING_SCHEME");
    if (!wanted || (*wanted == ':' && argument))
        wanted = argument.get();
    else if (*wanted == ':')
        wanted++;

    if (wanted) {
        if (const NamingScheme *scheme = naming_scheme_from_name(wanted)) {
            log_info("Using interface naming scheme '%s'.", scheme->name);
            return scheme;
        }
        log_warning("Unknown interface naming scheme '%s' requested, ignoring.", wanted);
    }
    const NamingScheme *scheme = naming_scheme_from_name("latest");
    log_info("Using default interface naming scheme '%s'.", scheme->name);
    return scheme;
}

const NamingScheme *naming_scheme(void) {
    static const NamingScheme *chosen;
    if (!chosen)
        chosen = choose_scheme();
    return chosen;
}

static constexpr NameTable<NamePolicy, _NAMEPOLICY_MAX> policies{{{NAMEPOLICY_KERNEL, "kernel"},
                                                                  {NAMEPOLICY_KEEP, "keep"},
                                                                  {NAMEPOLICY_DATABASE, "database"},
                                                                  {NAMEPOLICY_ONBOARD, "onboard"},
                                                                  {NAMEPOLICY_SLOT, "slot"},
                                                                  {NAMEPOLICY_PATH, "path"},
                                                                  {NAMEPOLICY_MAC, "mac"}}};
DEFINE_NAMES(name_policy, NamePolicy, policies);

static constexpr NameTable<NamePolicy, _NAMEPOLICY_MAX> alternative_policies{
    {{NAMEPOLICY_DATABASE, "database"},
     {NAMEPOLICY_ONBOARD, "onboard"},
     {NAMEPOLICY_SLOT, "slot"},
     {NAMEPOLICY_PATH, "path"},
     {NAMEPOLICY_MAC, "mac"}}};
DEFINE_NAMES_WITH_GAPS(alternative_names_policy, NamePolicy, alternative_policies);
