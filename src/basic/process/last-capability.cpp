/*
 * Finds the highest capability from the kernel's file or, failing that, by asking for one number
 * after another, and remembers it per thread.
 */
#include "basic/process/last-capability.h"

#include "basic/files/line-reading.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/memory-blocks.h"

#include <sys/prctl.h>

constexpr unsigned limit = 62; // capability sets are 64 bits wide, and one of them marks unset sets

static unsigned probe() {
    const auto known = [](unsigned capability) { return prctl(PR_CAPBSET_READ, capability) >= 0; };
    // The search begins in the middle and goes either way: where 40 is known and 41 isn't, two
    // calls settle it.
    unsigned last = 40;
    if (known(last))
        while (last < limit && known(last + 1))
            last++;
    else
        while (last > 0 && !known(last))
            last--;
    return last;
}

unsigned cap_last_cap() {
    static thread_local int cached = -1;
    if (cached < 0) {
        OwnedString line;
        unsigned last;
        if (read_one_line_file("/proc/sys/kernel/cap_last_cap", Out(line)) < 0 ||
            safe_atou(line.get(), &last) < 0)
            last = probe();
        cached = static_cast<int>(last < limit ? last : limit);
    }
    return static_cast<unsigned>(cached);
}
