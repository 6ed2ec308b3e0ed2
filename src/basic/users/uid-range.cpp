#include "basic/users/uid-range.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <stdlib.h>

UIDRange *uid_range_free(UIDRange *range) {
    if (range) {
        free(range->entries);
        free(range);
    }
    return nullptr;
}

static uint32_t end_of(const UIDRangeEntry &entry) { return entry.start + entry.nr; }

static int compare_entries(const void *a, const void *b) {
    const UIDRangeEntry *x = static_cast<const UIDRangeEntry *>(a),
                        *y = static_cast<const UIDRangeEntry *>(b);
    if (x->start != y->start)
        return x->start < y->start ? -1 : 1;
    return x->nr < y->nr ? -1 : x->nr > y->nr;
}

static void coalesce(UIDRange *range) {
    if (range->n_entries == 0)
        return;
    qsort(range->entries, range->n_entries, sizeof(UIDRangeEntry), compare_entries);
    UIDRangeEntry *last = range->entries;
    for (size_t i = 1; i < range->n_entries; i++) {
        const UIDRangeEntry &next = range->entries[i];
        if (next.start > end_of(*last))
            *++last = next;
        else if (end_of(next) > end_of(*last))
            last->nr = end_of(next) - last->start;
    }
    range->n_entries = static_cast<size_t>(last - range->entries) + 1;
}

int uid_range_add_internal(UIDRange **range, uid_t start, uint32_t nr, bool coalesce_now) {
    check(range);
    if (nr == 0)
        return 0;
    uint32_t end;
    if (!add_fits(start, nr, &end))
        return -ERANGE;
    OwnedUIDRange fresh(*range ? nullptr : TRY_NEW(allocate_zeroed<UIDRange>()));
    UIDRange *target = *range ? *range : fresh.get();
    if (!greedy_append(target->entries, target->n_entries, UIDRangeEntry{start, nr}))
        return -ENOMEM;
    if (fresh)
        *range = fresh.release();
    if (coalesce_now)
        coalesce(target);
    return 0;
}

int uid_range_add_str(UIDRange **range, const char *text) {
    uid_t lower, upper;
    TRY(parse_uid_range(text, &lower, &upper));
    return uid_range_add(range, lower, upper - lower + 1);
}

bool uid_range_covers(const UIDRange *range, uid_t start, uint32_t nr) {
    uint32_t end;
    if (nr == 0)
        return true;
    if (!range || !add_fits(start, nr, &end))
        return false;
    for (size_t i = 0; i < range->n_entries; i++)
        if (range->entries[i].start <= start && end_of(range->entries[i]) >= end)
            return true;
    return false;
}

int uid_range_next_lower(const UIDRange *range, uid_t *uid) {
    check(range);
    check(uid);
    if (*uid == 0)
        return -EBUSY;
    const uid_t candidate = *uid - 1;
    const UIDRangeEntry *below = nullptr;
    for (size_t i = 0; i < range->n_entries; i++) {
        const UIDRangeEntry &entry = range->entries[i];
        if (candidate >= entry.start && candidate < end_of(entry)) {
            *uid = candidate;
            return 1;
        }
        if (end_of(entry) <= candidate)
            below = &entry;
    }
    if (!below)
        return -EBUSY;
    *uid = end_of(*below) - 1;
    return 1;
}

int uid_range_load_userns(UIDRange **ret, const char *path) {
    check(ret);
    if (!path)
        path = "/proc/self/uid_map";
    const OwnedStream map(fopen(path, "re"));
    if (!map) {
        if (errno == ENOENT && path_startswith(path, "/proc/"))
            return proc_mounted() == 0 ? -ENOSYS : -EOPNOTSUPP; // this kernel has no user namespaces
        return -errno;
    }

    OwnedUIDRange range(TRY_NEW(allocate_zeroed<UIDRange>()));
    for (;;) {
        uid_t inside, outside;
        uint32_t nr;
        errno = 0;
        const int n = fscanf(map.get(), "%u %u %u\n", &inside, &outside, &nr);
        if (n == EOF) {
            if (ferror(map.get()))
                return errno > 0 ? -errno : -EIO;
            break;
        }
        if (n != 3)
            return -EBADMSG;
        TRY(uid_range_add_internal(InOut(range), inside, nr, false));
    }
    coalesce(range.get());
    *ret = range.release();
    return 0;
}
