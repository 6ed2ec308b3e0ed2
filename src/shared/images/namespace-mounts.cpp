#include "shared/images/namespace-mounts.h"

#include "basic/files/directory-making.h"
#include "basic/files/mount-points.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-identity.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/images/dissected-images.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/mounts/mount-descriptors.h"
#include "shared/mounts/mounting.h"

#include <sys/stat.h>
#include <unistd.h>

// The target may have file systems of its own on the way to the place, which needn't ever answer. The service
// manager waits meanwhile.
constexpr unsigned SECONDS_MAX = 10;

namespace {

struct Target {
    OwnedFd pid_namespace, mount_namespace, root;

    int open(const PidRef *process);
    // Runs the function in a child that sees the files of the target; its failure becomes the result.
    template <typename Action> int run(const Action &action) const;
};

struct Source {
    OwnedString path; // as this process sees it
    OwnedFd fd;
    struct stat status;
    bool is_image;
    const MountOptions *options; // of images
    const ImagePolicy *policy;

    int find(const char *given_path);
    bool needs_directory() const { return is_image || S_ISDIR(status.st_mode); }
    int dissect(const char *where, DissectedImage **ret) const;
};

struct Destination {
    const char *path; // as the target sees it
    bool read_only, make_inode;
};

} // namespace

// ---- Both sides ----

int Target::open(const PidRef *process) {
    if (!pidref_is_set(process))
        return -ESRCH;
    int r =
        namespace_open(process->pid, Out(pid_namespace), Out(mount_namespace), nullptr, nullptr, Out(root));
    if (r < 0)
        return log_debug_errno(r, "Failed to retrieve FDs of the target process' namespace: %m");
    r = in_same_namespace(process->pid, getpid_cached(), NAMESPACE_MOUNT);
    if (r < 0)
        return log_debug_errno(r, "Failed to determine if mount namespaces are equal: %m");
    if (r > 0)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Failed to activate bind mount in target, not running in a mount namespace");
    r = pidref_verify(process); // only now the namespaces are known to be its own
    return r < 0 ? log_debug_errno(r, "Failed to verify target process '%i': %m", process->pid) : 0;
}

template <typename Action> int Target::run(const Action &action) const {
    OwnedFdPair errors;
    if (pipe2(errors.fds, O_CLOEXEC | O_NONBLOCK) < 0)
        return log_debug_errno(errno, "Failed to create pipe: %m");
    pid_t child;
    int r = namespace_fork("(cv-bindmnt)", "(cv-bindmnt-inner)", nullptr, 0,
                           FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM, pid_namespace.get(),
                           mount_namespace.get(), -EBADF, -EBADF, root.get(), &child);
    if (r < 0)
        return log_debug_errno(r, "Failed to fork off: %m");
    if (r == 0) {
        alarm(SECONDS_MAX);
        r = action();
        if (r < 0)
            (void) !write(errors[1], &r, sizeof r);
        _exit(r < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    }
    r = wait_for_terminate_and_check("(cv-bindmnt)", child, {});
    if (r < 0)
        return log_debug_errno(r, "Failed to wait for child: %m");
    if (r == EXIT_SUCCESS)
        return 0;
    if (read(errors[0], &r, sizeof r) != sizeof r)
        return log_debug_errno(synthetic_errno(EPROTO), "Child failed.");
    return log_debug_errno(r, "Failed to mount: %m");
}

int Source::find(const char *given_path) {
    const int r = chase(given_path, nullptr, {}, Out(path), Out(fd));
    if (r < 0)
        return log_debug_errno(r, "Failed to resolve source path of %s: %m", given_path);
    log_debug("Chased source path of %s to %s", given_path, path.get());
    if (fstat(fd.get(), &status) < 0)
        return log_debug_errno(errno, "Failed to stat() resolved source path %s: %m", path.get());
    return S_ISLNK(status.st_mode)
               ? log_debug_errno(synthetic_errno(EOPNOTSUPP), "Source directory %s can't be a symbolic link",
                                 path.get())
               : 0;
}

int Source::dissect(const char *where, DissectedImage **ret) const {
    const int r = verity_dissect_and_mount(fd.get(), path.get(), where, options, policy, nullptr, nullptr,
                                           nullptr, nullptr, nullptr, ret);
    return r < 0 ? log_debug_errno(r, "Failed to dissect and mount image %s: %m", path.get()) : 0;
}

// ---- Mounts that are only a descriptor until the target has them ----

static int clone_mount(const Source &source, bool read_only) {
    OwnedFd clone(open_tree(source.fd.get(), "",
                            OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH));
    if (!clone)
        return log_debug_errno(errno, "Failed to open mount point \"%s\": %m", source.path.get());
    // What the target mounts in it later must not appear in the source, too.
    mount_attr change = {.attr_set = read_only ? MOUNT_ATTR_RDONLY : 0U, .propagation = MS_SLAVE};
    return mount_setattr(clone.get(), "", AT_EMPTY_PATH, &change, sizeof change) < 0
               ? log_debug_errno(errno, "Failed to set mount flags for \"%s\": %m", source.path.get())
               : clone.release();
}

static int attach_image(DissectedImage *image, const Destination &to) {
    const DissectImageFlags none = {};
    return dissected_image_mount(image, to.path, UID_INVALID, UID_INVALID, -EBADF,
                                 DISSECT_IMAGE_TRY_ATOMIC_MOUNT_EXCHANGE |
                                     (to.make_inode ? DISSECT_IMAGE_MKDIR : none) |
                                     (to.read_only ? DISSECT_IMAGE_READ_ONLY : none));
}

static int mount_directly(const Target &target, const Source &source, const Destination &to) {
    OwnedFd clone;
    OwnedDissectedImage image;
    if (source.is_image)
        TRY(source.dissect(nullptr, Out(image)));
    else
        clone.reset(TRY(clone_mount(source, to.read_only)));
    return target.run([&] {
        if (to.make_inode)
            (void) mkdirat_parents(AT_FDCWD, to.path, 0755);
        if (source.is_image)
            return attach_image(image.get(), to);
        if (to.make_inode)
            (void) make_mount_point_inode_from_stat(&source.status, to.path, 0700);
        return mount_exchange_graceful(clone.get(), to.path, true);
    });
}

// ---- Mounts that spread through a directory which both sides share ----

static void remove_inode(const char *path, bool is_directory) {
    (void) (is_directory ? rmdir(path) : unlink(path));
}

// An empty directory or file with a new name in the shared directory.
static int make_shared_inode(const char *directory, bool is_directory, OwnedString &ret) {
    OwnedString path = path_join(directory, "XXXXXX");
    if (!path)
        return log_oom_debug();
    const OwnedFd file(is_directory ? -EBADF : mkostemp_safe(path.get()));
    if (is_directory ? !mkdtemp(path.get()) : !file)
        return log_debug_errno(is_directory ? -errno : file.get(),
                               "Cannot create propagation file or directory %s: %m", path.get());
    ret = static_cast<OwnedString &&>(path);
    return 0;
}

static int mount_at(const Source &source, const char *path, bool read_only) {
    TRY(source.is_image ? source.dissect(path, nullptr)
                        : mount_verbose_full(LOG_DEBUG, ProcFdPath(source.fd.get()), path, nullptr, MS_BIND,
                                             nullptr, true));
    return read_only ? bind_remount_recursive(path, MS_RDONLY, MS_RDONLY, nullptr) : 0;
}

// With the other partitions of an image.
static void unmount_tree(const char *path) {
    (void) umount_verbose(LOG_DEBUG, path, UMOUNT_NOFOLLOW | MNT_DETACH);
}

// The mount is finished in a place that nobody else sees, and only then moved to the shared directory.
static int share_mount(const Source &source, const char *directory, bool read_only, OwnedString &ret) {
    char playground[] = "/tmp/propagate.XXXXXX";
    if (!mkdtemp(playground))
        return log_debug_errno(errno, "Failed to create playground %s: %m", playground);
    const OnExit remove_playground([&] { (void) rmdir(playground); });
    TRY(mount_nofollow_verbose(LOG_DEBUG, playground, playground, nullptr, MS_BIND, nullptr));
    const OnExit unmount_playground([&] { (void) umount_verbose(LOG_DEBUG, playground, UMOUNT_NOFOLLOW); });
    TRY(mount_nofollow_verbose(LOG_DEBUG, nullptr, playground, nullptr, MS_SLAVE, nullptr));

    const bool is_directory = source.needs_directory();
    const OwnedString path = path_join(playground, "mount");
    if (!path)
        return log_oom_debug();
    const int r = source.is_image ? (mkdir(path.get(), 0700) < 0 ? -errno : 0)
                                  : make_mount_point_inode_from_stat(&source.status, path.get(), 0700);
    if (r < 0)
        return log_debug_errno(r, "Failed to create temporary mount point %s: %m", path.get());
    const OnExit remove_mount_point([&] { remove_inode(path.get(), is_directory); });
    OnExit unmount([&] { unmount_tree(path.get()); });
    TRY(mount_at(source, path.get(), read_only));

    OwnedString shared;
    TRY(make_shared_inode(directory, is_directory, shared));
    OnExit remove_shared([&] { remove_inode(shared.get(), is_directory); });
    TRY(mount_nofollow_verbose(LOG_DEBUG, path.get(), shared.get(), nullptr, MS_MOVE, nullptr));
    unmount.dismiss();
    remove_shared.dismiss();
    ret = static_cast<OwnedString &&>(shared);
    return 0;
}

static int take_shared_mount(const char *shared, const char *incoming_path, const Source &source,
                             const Destination &to) {
    if (to.make_inode && source.is_image) {
        (void) mkdir_p(to.path, 0755);
    } else if (to.make_inode) {
        (void) mkdirat_parents(AT_FDCWD, to.path, 0755);
        (void) make_mount_point_inode_from_stat(&source.status, to.path, 0700);
    }
    OwnedString name;
    const int r = path_extract_filename(shared, Out(name));
    if (r < 0)
        return log_debug_errno(r, "Failed to extract filename from propagation file or directory '%s': %m",
                               shared);
    const OwnedString incoming = path_join(incoming_path, name.get());
    return incoming ? mount_nofollow_verbose(LOG_DEBUG, incoming.get(), to.path, nullptr, MS_MOVE, nullptr)
                    : log_oom_debug();
}

static int mount_in_namespace_legacy(const Target &target, const char *propagate_path,
                                     const char *incoming_path, const Source &source, const Destination &to) {
    const OwnedString directory = strjoin(propagate_path, "/");
    if (!directory)
        return log_oom_debug();
    if (faccessat(AT_FDCWD, directory.get(), F_OK, AT_SYMLINK_NOFOLLOW) < 0)
        return log_debug_errno(errno, "Target does not allow propagation of mount points");
    OwnedString shared;
    TRY(share_mount(source, propagate_path, to.read_only, shared));
    const OnExit unshare([&] {
        unmount_tree(shared.get());
        remove_inode(shared.get(), source.needs_directory());
    });
    TRY(target.run([&] { return take_shared_mount(shared.get(), incoming_path, source, to); }));
    // What the target moved away stays, and also what is mounted below it.
    return mount_nofollow_verbose(LOG_DEBUG, nullptr, shared.get(), nullptr, MS_PRIVATE | MS_REC, nullptr);
}

// ---- All of it ----

static int mount_in_namespace(const PidRef *process, const char *propagate_path, const char *incoming_path,
                              const char *source_path, Source source, const Destination &to) {
    check(propagate_path && incoming_path && source_path && to.path);
    Target target;
    TRY(target.open(process));
    TRY(source.find(source_path));
    return mount_new_api_supported()
               ? mount_directly(target, source, to)
               : mount_in_namespace_legacy(target, propagate_path, incoming_path, source, to);
}

int bind_mount_in_namespace(const PidRef *target, const char *propagate_path, const char *incoming_path,
                            const char *source, const char *destination, bool read_only,
                            bool make_file_or_directory) {
    return mount_in_namespace(target, propagate_path, incoming_path, source, {},
                              {destination, read_only, make_file_or_directory});
}

int mount_image_in_namespace(const PidRef *target, const char *propagate_path, const char *incoming_path,
                             const char *source, const char *destination, bool read_only,
                             bool make_file_or_directory, const MountOptions *options,
                             const ImagePolicy *image_policy) {
    return mount_in_namespace(target, propagate_path, incoming_path, source,
                              {.is_image = true, .options = options, .policy = image_policy},
                              {destination, read_only, make_file_or_directory});
}
