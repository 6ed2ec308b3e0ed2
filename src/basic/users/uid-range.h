#pragma once
// Sets of user or group ids as intervals in order, none of which overlap or touch.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

struct UIDRangeEntry {
    uid_t start;
    uint32_t nr;
};

struct UIDRange {
    UIDRangeEntry *entries;
    size_t n_entries;
};

CV_API_BEGIN
UIDRange *uid_range_free(UIDRange *range);
// Make the range when there is none yet. Without coalesce the caller brings it in order with a later call.
int uid_range_add_internal(UIDRange **range, uid_t start, uint32_t nr, bool coalesce);
int uid_range_add_str(UIDRange **range, const char *text); // "7" or "1000-1999"
bool uid_range_covers(const UIDRange *range, uid_t start, uint32_t nr);
// The next lower member; -EBUSY when there is none.
int uid_range_next_lower(const UIDRange *range, uid_t *uid);
// The ids that a user namespace has, as its uid_map or gid_map says. NULL: those of this process.
int uid_range_load_userns(UIDRange **ret, const char *path);
CV_API_END

using OwnedUIDRange = Owned<UIDRange, uid_range_free>;

inline int uid_range_add(UIDRange **range, uid_t start, uint32_t nr) {
    return uid_range_add_internal(range, start, nr, true);
}
