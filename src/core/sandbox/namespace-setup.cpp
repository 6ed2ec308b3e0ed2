#include "core/sandbox/namespace-setup.h"

#include "basic/files/directory-making.h"
#include "basic/files/mount-ids.h"
#include "basic/files/safe-lookup.h"
#include "basic/text/paths.h"
#include "core/sandbox/mount-applying.h"
#include "core/sandbox/mount-collection.h"
#include "core/sandbox/mount-pruning.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/images/attached-image.h"
#include "shared/images/extension-release.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/base-filesystem.h"
#include "shared/mounts/mounting.h"
#include "shared/mounts/root-switching.h"

#include <algorithm>
#include <fcntl.h>
#include <sched.h>
#include <span>
#include <sys/stat.h>

static constexpr char NEW_ROOT[] = "/run/corvane/mount-rootfs";

// ---- Disk images as the root ----

static bool keeps_root_read_only(const NamespaceParameters *p) {
    return p->protect_system == PROTECT_SYSTEM_STRICT || prefixed_path_strv_contains(p->read_only_paths, "/");
}

static bool keeps_home_read_only(const NamespaceParameters *p) {
    const std::span temporary(p->temporary_filesystems, p->n_temporary_filesystems);
    const std::span binds(p->bind_mounts, p->n_bind_mounts);
    return p->protect_home != PROTECT_HOME_NO || prefixed_path_strv_contains(p->read_only_paths, "/home") ||
           prefixed_path_strv_contains(p->inaccessible_paths, "/home") ||
           prefixed_path_strv_contains(p->empty_directories, "/home") ||
           std::any_of(temporary.begin(), temporary.end(),
                       [](const TemporaryFileSystem &t) { return path_equal(t.path, "/home"); }) ||
           std::any_of(binds.begin(), binds.end(),
                       [](const BindMount &b) { return path_equal(b.destination, "/home"); });
}

static AttachedImage root_image(const NamespaceParameters *p) {
    const bool read_only =
        keeps_root_read_only(p) && keeps_home_read_only(p) && strv_is_empty(p->read_write_paths);
    const bool has_hashes_elsewhere = p->verity && p->verity->data_path;
    return {
        .path = p->root_image,
        .open_flags = read_only ? O_RDONLY : -1,
        .verity = p->verity,
        .options = p->root_image_options,
        .policy = p->root_image_policy,
        .flags = DISSECT_IMAGE_DISCARD_ON_LOOP | DISSECT_IMAGE_GENERIC_ROOT | DISSECT_IMAGE_RELAX_VAR_CHECK |
                 DISSECT_IMAGE_FSCK | DISSECT_IMAGE_USR_NO_ROOT | DISSECT_IMAGE_REQUIRE_ROOT |
                 DISSECT_IMAGE_GROWFS | (read_only ? DISSECT_IMAGE_READ_ONLY : DissectImageFlags{}) |
                 (has_hashes_elsewhere ? DISSECT_IMAGE_NO_PARTITION_TABLE : DissectImageFlags{}),
    };
}

// ---- The namespace ----

static int plan_mounts(const NamespaceParameters *p, const char *root, MountList *ml) {
    OwnedStrings hierarchies;
    if (p->n_extension_images > 0 || !strv_is_empty(p->extension_directories))
        TRY(parse_env_extension_hierarchies(Out(hierarchies), "CORVANE_SYSEXT_AND_CONFEXT_HIERARCHIES"));
    TRY(collect_mounts(p, root, !p->root_directory, hierarchies.get(), ml));
    drop_unused_mounts(ml, root);
    return 0;
}

static int leave_host_namespace(const NamespaceParameters *p) {
    if (unshare(CLONE_NEWNS) < 0) {
        const int r = log_debug_errno(errno, "Failed to unshare the mount namespace: %m");
        return ERRNO_IS_PRIVILEGE(r) || ERRNO_IS_NOT_SUPPORTED(r) ? -ENOANO : r;
    }
    if (can_propagate_mounts(p))
        (void) mkdir_p(p->propagate_dir, 0600);
    if (p->extension_dir && (p->n_extension_images > 0 || !strv_is_empty(p->extension_directories)))
        (void) mkdir_p(p->extension_dir, 0600);
    // What is mounted here must not show on the host.
    if (mount(nullptr, "/", nullptr, MS_SLAVE | MS_REC, nullptr) < 0)
        return log_debug_errno(errno, "Failed to remount '/' as SLAVE: %m");
    return 0;
}

static int bind_recursively(const char *what, const char *where) {
    return mount_nofollow_verbose(LOG_DEBUG, what, where, nullptr, MS_BIND | MS_REC, nullptr);
}

static int prepare_root(const NamespaceParameters *p, const char *root, AttachedImage *image) {
    if (p->root_image)
        TRY(attached_image_mount(image, root));
    else if (p->root_directory) {
        const int r = path_is_mount_point(root, nullptr, AT_SYMLINK_FOLLOW);
        if (r < 0)
            return log_debug_errno(r, "Failed to detect that %s is a mount point or not: %m", root);
        if (r == 0)
            TRY(bind_recursively(root, root));
    } else
        return bind_recursively("/", root);
    (void) base_filesystem_create(root, static_cast<uid_t>(-1), static_cast<gid_t>(-1));
    return 0;
}

static int enter_root(const NamespaceParameters *p, const char *root) {
    int r = mount_switch_root_full(root, 0, false);
    if (r == -EINVAL && p->root_directory) { // it was a mount point, but of a kind that can't be moved
        r = bind_recursively(root, root);
        if (r >= 0)
            r = mount_switch_root_full(root, 0, false);
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to mount root with MS_MOVE: %m");
    constexpr unsigned long shared = MS_SHARED;
    if (mount(nullptr, "/", nullptr, (p->mount_propagation_flag ?: shared) | MS_REC, nullptr) < 0)
        return log_debug_errno(errno, "Failed to remount '/' with desired mount flags: %m");
    if (can_propagate_mounts(p) && mount(nullptr, p->incoming_dir, nullptr, MS_SLAVE, nullptr) < 0 &&
        errno != ENOENT) // the unit may not see the place itself
        return log_debug_errno(errno, "Failed to remount %s with MS_SLAVE: %m", p->incoming_dir);
    return 0;
}

int setup_namespace(const NamespaceParameters *p, char **error_path) {
    check(p);
    const mode_t mask = umask(0);
    const OnExit restore_mask([&] { umask(mask); });

    AttachedImage image = root_image(p);
    if (p->root_image)
        TRY(attached_image_open(&image));
    OwnedString directory; // as the table of mounts names it, without links
    if (p->root_directory) {
        const int r = chase(p->root_directory, nullptr, CHASE_TO_READ, Out(directory), nullptr);
        if (r < 0)
            return log_debug_errno(r, "Failed to resolve root directory %s: %m", p->root_directory);
    }
    const char *root = directory.get();
    if (!root) {
        (void) mkdirat_label(AT_FDCWD, "/run/corvane", 0755);
        (void) mkdirat_label(AT_FDCWD, NEW_ROOT, 0555);
        root = NEW_ROOT;
    }

    MountList ml = {};
    const OnExit free_list([&] { mount_list_done(&ml); });
    TRY(plan_mounts(p, root, &ml));
    TRY(leave_host_namespace(p));
    TRY(prepare_root(p, root, &image));
    TRY(apply_mounts(&ml, root, p, error_path));
    return enter_root(p, root);
}
