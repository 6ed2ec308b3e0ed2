/*
 * Answers questions about the fstab file by running a small function over its entries until one
 * gives a result. Each search first asks whether fstab is enabled at all, a setting that is read
 * from the kernel command line once and then remembered for the process.
 */
#include "shared/mounts/fstab-entries.h"

#include "basic/files/device-paths.h"
#include "basic/log/log.h"
#include "basic/system/kernel-arguments.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-names.h"
#include "shared/mounts/fstab-options.h"

#include <atomic>
#include <mntent.h>

static bool read_kernel_switch() {
    bool enabled = true;
    const int r = proc_cmdline_get_bool(
        "fstab", PROC_CMDLINE_STRIP_RD_PREFIX | PROC_CMDLINE_TRUE_WHEN_MISSING, &enabled);
    if (r < 0)
        log_debug_errno(r, "Failed to parse fstab= kernel command line option, ignoring: %m");
    // A missing or unreadable option leaves fstab enabled.
    return r < 0 || enabled;
}

// A negative argument only asks; 0 or more overrides the remembered answer from then on.
bool fstab_enabled_full(int enabled) {
    constinit static std::atomic<int> known = -1;
    if (enabled >= 0)
        known = enabled > 0;
    else if (known < 0)
        known = read_kernel_switch();
    return known > 0;
}

// The first result of the function that isn't 0.
static int search_fstab(auto function) {
    // A disabled fstab looks the same as an empty one.
    if (!fstab_enabled())
        return 0;
    const char *chosen = secure_getenv("CORVANE_FSTAB");
    const Owned<FILE, endmntent> file(setmntent(chosen ? chosen : "/etc/fstab", "re"));
    if (!file)
        return errno == ENOENT ? 0 : -errno;
    for (;;) {
        struct mntent entry;
        char line[4096];
        // getmntent_r() returns null at the end and on errors alike. Cleared beforehand, errno
        // tells them apart, and the end gives 0.
        errno = 0;
        if (!getmntent_r(file.get(), &entry, line, sizeof line))
            return -errno;
        const int r = function(entry);
        if (r != 0)
            return r;
    }
}

int fstab_has_fstype(const char *fstype) {
    check(fstype);
    return search_fstab([&](const struct mntent &entry) { return streq(entry.mnt_type, fstype); });
}

static int is_same_device(const char *source, const char *path) {
    const OwnedString node(TRY_NEW(OwnedString(fstab_node_to_vorn_node(source))));
    if (path_equal(node.get(), path))
        return 1;
    // Sources such as "tmpfs" are no devices and can only match as text.
    if (!is_device_path(node.get()) || !is_device_path(path))
        return 0;
    const int r = devnode_same(node.get(), path);
    // A device that isn't there can't be the same one, and an error would end the search before
    // later entries.
    return r == -ENOENT || r == -ENXIO || r == -ENODEV ? 0 : r;
}

// With both arguments given, one entry has to match both.
int fstab_is_mount_point_full(const char *where, const char *path) {
    check(where || path);
    return search_fstab([&](const struct mntent &entry) {
        if (where && !path_equal(where, entry.mnt_dir))
            return 0;
        return path ? is_same_device(entry.mnt_fsname, path) : 1;
    });
}
