/*
 * Derives image names from URLs and file names, and readies the directory that holds machine
 * images. The URL functions share helpers that move pointers within the given text: one leaves out
 * query, fragment and last slashes, the other finds where the last component begins, and a copy is
 * made just for the result. The file name functions cut endings from fixed tables or from the
 * caller. Setting up the pool fails only when its file system can't be determined; trouble with
 * subvolume or quota after that is logged or ignored.
 */
#include "shared/images/import-names.h"

#include "basic/files/file-kinds.h"
#include "basic/files/inode-flags.h"
#include "basic/files/release-files.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/labels/labelled-files.h"

#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/vfs.h>

// A macro, so that it can be pasted into the messages below as part of their literals.
#define MACHINES "/var/lib/machines"

static constexpr NameTable<ImportVerify, _IMPORT_VERIFY_MAX> verify_modes{{
    {IMPORT_VERIFY_NO, "no"},
    {IMPORT_VERIFY_CHECKSUM, "checksum"},
    {IMPORT_VERIFY_SIGNATURE, "signature"},
}};
DEFINE_NAMES(import_verify, ImportVerify, verify_modes);

// ---- URLs ----

const char *skip_protocol_and_hostname(const char *url) {
    // There must be a scheme before the colon and a host after it. A URL that ends with its host
    // yields a pointer to the empty rest, not null, so callers have to expect an empty path.
    const char *colon = strchr(url, ':');
    if (!colon || colon == url)
        return nullptr;
    const char *host = colon + 1 + strspn(colon + 1, "/"), *path = host + strcspn(host, "/?#");
    return path == host ? nullptr : path;
}

// The end of the path, without its last slashes.
static const char *path_end(const char *path) {
    // Query and fragment go first, then the slashes: "/a/b/?x" ends after "/a/b".
    const char *end = path + strcspn(path, "?#");
    while (end > path && end[-1] == '/')
        end--;
    return end;
}

static const char *last_component(const char *path, const char *end) {
    while (end > path && end[-1] != '/')
        end--;
    return end;
}

int import_url_last_component(const char *url, char **ret) {
    const char *path = skip_protocol_and_hostname(url);
    if (!path)
        return -EINVAL;
    const char *end = path_end(path), *begin = last_component(path, end);
    if (begin == end)
        return -EADDRNOTAVAIL;
    // Without ret the call just checks that the URL has a last component.
    if (ret)
        *ret = TRY_NEW(strndup(begin, static_cast<size_t>(end - begin)));
    return 0;
}

int import_url_change_suffix(const char *url, size_t n_drop_components, const char *suffix, char **ret) {
    check(ret);
    const char *path = skip_protocol_and_hostname(url);
    if (!path)
        return -EINVAL;
    const char *end = path_end(path);
    // Each turn cuts one component and the slashes before it: "/a/b/c" becomes "/a/b". Dropping
    // more than there are stops at the start of the path, so the host stays.
    for (; n_drop_components > 0; n_drop_components--) {
        end = last_component(path, end);
        while (end > path && end[-1] == '/')
            end--;
    }
    *ret = TRY_NEW(format_text("%.*s/%s", static_cast<int>(end - url), url, suffix ? suffix : "")).release();
    return 0;
}

// ---- Files ----

static constexpr const char *tar_suffixes[] = {".tar", ".tar.xz", ".tar.gz", ".tar.bz2", ".tgz"},
                            *raw_suffixes[] = {".xz",  ".gz",    ".bz2", ".sysext.raw", ".confext.raw",
                                               ".raw", ".qcow2", ".img", ".bin"};

// Where the first of the suffixes begins that the text ends with.
template <size_t n> static const char *find_suffix(const char *text, const char *const (&suffixes)[n]) {
    for (const char *suffix : suffixes)
        if (const char *at = endswith(text, suffix))
            return at;
    return nullptr;
}

int tar_strip_suffixes(const char *name, char **ret) {
    check(ret);
    // One cut is enough, as the table has the compressed forms as a whole. A name such as ".tar"
    // would leave nothing and is refused.
    const char *suffix = find_suffix(name, tar_suffixes);
    const size_t length = suffix ? static_cast<size_t>(suffix - name) : strlen(name);
    if (length == 0)
        return -EINVAL;
    *ret = TRY_NEW(strndup(name, length));
    return 0;
}

int raw_strip_suffixes(const char *name, char **ret) {
    check(ret);
    OwnedString stripped(TRY_NEW(strdup(name)));
    // Cuts until no ending is left: "disk.raw.xz" becomes "disk.raw", then "disk". In the table
    // ".sysext.raw" must stand before ".raw", or ".sysext" would remain.
    while (const char *suffix = find_suffix(stripped.get(), raw_suffixes))
        stripped[suffix - stripped.get()] = 0;
    *ret = stripped.release();
    return 0;
}

static bool cut_suffix(char *name, const char *suffix) {
    const char *at = endswith(name, suffix);
    if (at)
        name[at - name] = 0;
    return at;
}

int extract_pretty(const char *path, const char *class_suffix, const char *format_suffix, char **ret) {
    check(ret);
    OwnedString name;
    TRY(path_extract_filename(path, Out(name)));
    // The format is the outermost ending and must be there, while the class may be missing: with
    // ".sysext" and ".raw", both "a.sysext.raw" and "a.raw" give "a".
    if (format_suffix && !cut_suffix(name.get(), format_suffix))
        return -EINVAL;
    if (class_suffix)
        (void) cut_suffix(name.get(), class_suffix);
    if (!image_name_is_valid(name.get()))
        return -EINVAL;
    *ret = name.release();
    return 0;
}

// ---- The pool ----

int import_assign_pool_quota_and_warn(const char *path) {
    const int r = btrfs_subvol_auto_qgroup(path, 0, true);
    if (r == -ENOTTY) {
        log_debug("Failed to set up quota hierarchy for %s, as directory is not on btrfs or not a subvolume. "
                  "Ignoring.",
                  path);
        return 0;
    }
    if (r < 0)
        return log_error_errno(r, "Failed to set up default quota hierarchy for %s: %m", path);
    if (r > 0)
        log_debug("Set up default quota hierarchy for %s.", path);
    return 0;
}

int import_set_nocow_and_log(int fd, const char *path) {
    // A failure is returned in either case. The level just keeps it quiet where the file system
    // has no such attribute.
    const int r = chattr_full(fd, nullptr, FS_NOCOW_FL, FS_NOCOW_FL, nullptr, nullptr, {});
    return r < 0 ? log_full_errno(ERRNO_IS_NOT_SUPPORTED(r) ? LOG_DEBUG : LOG_WARNING, r,
                                  "Failed to set file attributes on %s: %m", path)
                 : 0;
}

static int pool_is_on_btrfs() {
    struct statfs status;
    // Before the pool exists, its parent directory tells which file system it will be on.
    if (statfs(MACHINES, &status) < 0 && (errno != ENOENT || statfs("/var/lib", &status) < 0))
        return -errno;
    return is_fs_type(&status, BTRFS_SUPER_MAGIC);
}

int setup_machine_directory(cv_bus_error *error, bool use_btrfs_subvol, bool use_btrfs_quota) {
    const int on_btrfs = pool_is_on_btrfs();
    if (on_btrfs < 0)
        return cv_bus_error_set_errnof(error, on_btrfs,
                                       "Failed to determine whether " MACHINES " is located on btrfs: %m");
    // Nothing is created in this case, so 0 doesn't mean that the directory exists.
    if (!use_btrfs_subvol || on_btrfs == 0)
        return 0;
    (void) btrfs_subvol_make_label(MACHINES);
    if (!use_btrfs_quota)
        return 0;
    int r = btrfs_quota_enable(MACHINES, true);
    if (r < 0)
        log_warning_errno(r, "Failed to enable quota for " MACHINES ", ignoring: %m");
    r = btrfs_subvol_auto_qgroup(MACHINES, 0, true);
    if (r < 0)
        log_warning_errno(r, "Failed to set up default quota hierarchy for " MACHINES ", ignoring: %m");
    return 0;
}
