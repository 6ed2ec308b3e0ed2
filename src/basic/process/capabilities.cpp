#include "basic/process/capabilities.h"

#include "fundamental/ownership.h"

#include <errno.h>
#include <sys/capability.h>

using OwnedCapabilities = Owned<struct _cap_struct, cap_free>;

int have_effective_cap(int capability) {
    const OwnedCapabilities capabilities(cap_get_proc());
    if (!capabilities)
        return -errno;
    cap_flag_value_t value;
    if (cap_get_flag(capabilities.get(), capability, CAP_EFFECTIVE, &value) < 0)
        return -errno;
    return value == CAP_SET;
}
