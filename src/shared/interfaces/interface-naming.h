#pragma once
// By which rules network interfaces get their names. The rules grew over time; a scheme keeps those of one
// version, so that an update doesn't rename the interfaces of a running system.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

struct NamingScheme {
    const char *name;
    unsigned flags; // for the program that makes the names
};

// Where a name may come from.
enum NamePolicy : int {
    NAMEPOLICY_KERNEL,
    NAMEPOLICY_KEEP,
    NAMEPOLICY_DATABASE,
    NAMEPOLICY_ONBOARD,
    NAMEPOLICY_SLOT,
    NAMEPOLICY_PATH,
    NAMEPOLICY_MAC,
    _NAMEPOLICY_MAX,
    _NAMEPOLICY_INVALID = -EINVAL,
};

CV_API_BEGIN
// The scheme of this process, as the administrator or the kernel command line wants it.
const NamingScheme *naming_scheme(void);
const NamingScheme *naming_scheme_from_name(const char *name); // NULL: unknown

DECLARE_NAMES(name_policy, NamePolicy);
DECLARE_NAMES(alternative_names_policy, NamePolicy); // only what gives names of its own
CV_API_END
