#include "core/sandbox/mount-pruning.h"

#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "core/sandbox/mount-access.h"
#include "fundamental/check.h"

#include <algorithm>
#include <span>

// Few and mostly in order. Those that compare equal keep the order of the settings.
static void sort(MountList *ml) {
    for (MountEntry *m = ml->begin(); m != ml->end(); m++) {
        MountEntry *const place =
            std::upper_bound(ml->begin(), m, *m, [](const MountEntry &a, const MountEntry &b) {
                return mount_path_compare(&a, &b) < 0;
            });
        std::rotate(place, m, m + 1);
    }
}

// The condition also sees the entries that were kept so far.
template <typename Condition> static void drop_if(MountList *ml, Condition is_unused) {
    size_t kept = 0;
    for (MountEntry &m : *ml)
        if (is_unused(m, std::span(ml->mounts, kept)))
            mount_entry_done(&m);
        else
            ml->mounts[kept++] = m;
    ml->n_mounts = kept;
}

static bool is_duplicate(const MountEntry &m, std::span<MountEntry> kept, const char *root) {
    if (kept.empty())
        return false;
    MountEntry &previous = kept.back();
    if (!path_equal(mount_entry_path(&m), mount_entry_path(&previous)) || m.state != MOUNT_PENDING ||
        previous.state != MOUNT_PENDING || (m.mode == MOUNT_OVERLAY) != (previous.mode == MOUNT_OVERLAY))
        return false;
    log_debug("%s (%s) is duplicate.", mount_entry_path(&m), mount_mode_to_string(m.mode));
    previous.read_only |= m.read_only;
    join_answers(&previous, &m, root);
    return true;
}

static bool is_outside(const MountEntry &m, const char *root) {
    if (m.mode == MOUNT_EXTENSION_IMAGE || m.mode == MOUNT_EXTENSION_DIRECTORY ||
        path_startswith(mount_entry_path(&m), root))
        return false;
    log_debug("%s is outside of root directory.", mount_entry_path(&m));
    return true;
}

static bool is_masked(const MountEntry &m, std::span<MountEntry> kept) {
    if (kept.empty() || kept.back().mode != MOUNT_INACCESSIBLE ||
        !path_startswith(mount_entry_path(&m), mount_entry_path(&kept.back())))
        return false;
    log_debug("%s is masked by %s.", mount_entry_path(&m), mount_entry_path(&kept.back()));
    return true;
}

static bool is_redundant(const MountEntry &m, std::span<MountEntry> kept) {
    if (mount_entry_mounts(&m))
        return false;
    const char *path = mount_entry_path(&m);
    const auto around = std::find_if(kept.rbegin(), kept.rend(), [&](const MountEntry &other) {
        return path_startswith(path, mount_entry_path(&other)) != nullptr;
    });
    if (around == kept.rend() || mount_entry_mounts(&*around) || around->write != m.write ||
        around->execute != m.execute)
        return false;
    log_debug("%s (%s) is made redundant by %s (%s)", path, mount_mode_to_string(m.mode),
              mount_entry_path(&*around), mount_mode_to_string(around->mode));
    return true;
}

void drop_unused_mounts(MountList *ml, const char *root) {
    check(ml && root);
    sort(ml);
    drop_if(ml,
            [root](const MountEntry &m, std::span<MountEntry> kept) { return is_duplicate(m, kept, root); });
    drop_if(ml, [root](const MountEntry &m, std::span<MountEntry>) { return is_outside(m, root); });
    drop_if(ml, is_masked);
    drop_if(ml, is_redundant);
}
