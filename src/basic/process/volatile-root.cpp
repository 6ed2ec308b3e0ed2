#include "basic/process/volatile-root.h"

#include "basic/system/kernel-arguments.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

static constexpr NameTable<VolatileMode, _VOLATILE_MODE_MAX> volatile_modes{{
    {VOLATILE_NO, "no"},
    {VOLATILE_YES, "yes"},
    {VOLATILE_STATE, "state"},
    {VOLATILE_OVERLAY, "overlay"},
}};
DEFINE_NAMES_OR_BOOLEAN(volatile_mode, VolatileMode, volatile_modes, VOLATILE_YES);

int query_volatile_mode(VolatileMode *ret) {
    check(ret);
    OwnedString value;
    if (TRY(proc_cmdline_get_key("corvane.volatile", PROC_CMDLINE_VALUE_OPTIONAL, Out(value))) == 0) {
        *ret = VOLATILE_NO;
        return 0;
    }
    if (!value) {
        *ret = VOLATILE_YES;
        return 1;
    }
    const VolatileMode mode = volatile_mode_from_string(value.get());
    if (mode < 0)
        return mode;
    *ret = mode;
    return 1;
}
