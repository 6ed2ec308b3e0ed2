#include "basic/users/user-identity.h"

#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <grp.h>
#include <unistd.h>

// Both ways in which "no change" is written, for ids of 32 and of 16 bits.
static bool id_is_valid(unsigned id) { return !IN_SET(id, UINT32_MAX, uint32_t{UINT16_MAX}); }

bool uid_is_valid(uid_t uid) { return id_is_valid(uid); }
bool gid_is_valid(gid_t gid) { return id_is_valid(gid); }

int maybe_setgroups(size_t n, const gid_t groups[]) {
    if (n == 0) {
        OwnedString allowed;
        const int r = read_one_line_file("/proc/self/setgroups", Out(allowed));
        if (r < 0 && r != -ENOENT)
            return r;
        if (r >= 0 && !streq(allowed.get(), "allow")) {
            log_debug("Skipping setgroups(), /proc/self/setgroups is set to 'deny'");
            return 0;
        }
    }
    return setgroups(n, groups) < 0 ? -errno : 0;
}

int reset_uid_gid(void) {
    TRY(maybe_setgroups(0, nullptr));
    return setresgid(0, 0, 0) < 0 || setresuid(0, 0, 0) < 0 ? -errno : 0;
}
