#include "basic/users/system-ids.h"

#include "basic/files/line-reading.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <limits.h>

static constexpr UGIDAllocationRange defaults = {101, 999, 101, 999};

namespace {
struct Setting {
    const char *name;
    uint32_t UGIDAllocationRange::*field;
};
} // namespace

static constexpr Setting settings[] = {
    {"SYS_UID_MIN", &UGIDAllocationRange::system_alloc_uid_min},
    {"SYS_UID_MAX", &UGIDAllocationRange::system_uid_max},
    {"SYS_GID_MIN", &UGIDAllocationRange::system_alloc_gid_min},
    {"SYS_GID_MAX", &UGIDAllocationRange::system_gid_max},
};

static void read_setting(const char *line, const char *path, UGIDAllocationRange *ranges) {
    for (const Setting &setting : settings) {
        const char *value = first_word(line, setting.name);
        if (!value)
            continue;
        uint32_t id;
        const int r = parse_uid(value, &id);
        if (r < 0)
            log_debug_errno(r, "%s: failed to parse %s %s, ignoring: %m", path, setting.name, value);
        else
            ranges->*setting.field = id > 0 ? id : 1; // root's id is for nobody else
        return;
    }
}

static uint32_t usual_minimum(uint32_t max) { return max > 101 ? 101 : max > 1 ? max - 1 : 1; }

int read_login_defs(UGIDAllocationRange *ret, const char *path, const char *root) {
    check(ret);
    if (!path)
        path = "/etc/login.defs";
    OwnedStream file;
    int r = chase_and_fopen_unlocked(path, root, CHASE_PREFIX_ROOT, "re", nullptr, Out(file));
    if (r == -ENOENT) {
        *ret = defaults;
        return 0;
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to open %s: %m", path);

    UGIDAllocationRange ranges = defaults;
    for (;;) {
        OwnedString line;
        r = read_line(file.get(), LINE_MAX, Out(line));
        if (r < 0)
            return log_debug_errno(r, "Failed to read %s: %m", path);
        if (r == 0)
            break;
        read_setting(line.get(), path, &ranges);
    }
    if (ranges.system_alloc_uid_min > ranges.system_uid_max) {
        log_debug("%s: SYS_UID_MIN > SYS_UID_MAX, resetting.", path);
        ranges.system_alloc_uid_min = usual_minimum(ranges.system_uid_max);
    }
    if (ranges.system_alloc_gid_min > ranges.system_gid_max) {
        log_debug("%s: SYS_GID_MIN > SYS_GID_MAX, resetting.", path);
        ranges.system_alloc_gid_min = usual_minimum(ranges.system_gid_max);
    }
    *ret = ranges;
    return 1;
}

const UGIDAllocationRange *acquire_ugid_allocation_range(void) {
    static thread_local UGIDAllocationRange ranges = defaults;
    static thread_local bool asked = false;
    if (!asked) {
        asked = true;
        (void) read_login_defs(&ranges, nullptr, nullptr);
    }
    return &ranges;
}

bool uid_is_system(uid_t uid) { return uid <= acquire_ugid_allocation_range()->system_uid_max; }
bool gid_is_system(gid_t gid) { return gid <= acquire_ugid_allocation_range()->system_gid_max; }

bool uid_for_system_journal(uid_t uid) {
    return uid_is_system(uid) || uid_is_dynamic(uid) || uid == UID_NOBODY || uid_is_container(uid);
}
