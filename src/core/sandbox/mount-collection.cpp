/*
 * Fills the list of mounts from the settings of one unit, without looking at the file system or at
 * what other entries want for the same place. collect_mounts lets a Collection append entries
 * group by group, and at the end add_root puts the new root in front of the paths that aren't
 * final yet. Many texts are borrowed from the parameters, which must therefore outlive the list.
 * At the first error the rest is left out, and the list keeps what it has so far for its owner to
 * free.
 */
#include "core/sandbox/mount-collection.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/sandbox/private-folders.h"
#include "core/sandbox/protective-mounts.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/mounts/mounting.h"

#include <span>

static constexpr char CREDENTIALS[] = "/run/credentials", LOG_SOCKETS[] = "/run/corvane/journal";
static constexpr unsigned long NOTHING_SPECIAL = MS_NOSUID | MS_NODEV | MS_NOEXEC;

namespace {
class Collection {
public:
    Collection(const NamespaceParameters *p, const char *root, bool require_prefix, MountList *ml)
        : p(p), root_(root), require_prefix_(require_prefix), ml_(ml) {}

    int add_paths(strv_view paths, MountEntry entry);
    int add_empty_directories();
    int add_binds();
    int add_temporary_filesystems();
    int add_tmp(const char *where, const char *source);
    int add_images();
    int add_extensions(strv_view hierarchies);
    int add_kernel_protection();
    int add_home_and_system_protection();
    int add_private_filesystems();
    int add_credentials();
    int add_sockets_and_stages();

private:
    int add(const MountEntry &entry); // takes over what the entry owns
    int add_all(std::span<const ProtectiveMount> mounts, bool ignore);
    int add_temporary_filesystem(const TemporaryFileSystem &t);
    int add_extension(size_t index, MountEntry entry);
    int add_overlay(const char *hierarchy, size_t n_extensions);
    bool needs_apivfs() const;

    const NamespaceParameters *p;
    const char *root_;
    bool require_prefix_;
    MountList *ml_;
};
} // namespace

// The copy is shallow: from here on the list owns the texts of the entry. When the list can't grow
// they are freed here, so a caller must not free them after either result.
int Collection::add(const MountEntry &entry) {
    MountEntry *m = mount_list_extend(ml_);
    if (m) {
        *m = entry;
        return 0;
    }
    MountEntry unused = entry;
    mount_entry_done(&unused);
    return log_oom_debug();
}

int Collection::add_all(std::span<const ProtectiveMount> mounts, bool ignore) {
    // Whether a place may be written to is passed on as an answer, not as the read_only bit: an
    // entry with read_only gets Protected, a MOUNT_READ_WRITE_IMPLICIT hole LeftOpen, and the rest
    // NotAsked. The argument ignore can only add leniency, as an entry that has it in the table
    // keeps it.
    for (const ProtectiveMount &m : mounts)
        TRY(add({.path_const = m.path,
                 .mode = m.mode,
                 .ignore = m.ignore || ignore,
                 .write = m.read_only || m.mode == MOUNT_READ_ONLY ? Answer::Protected
                          : m.mode == MOUNT_READ_WRITE_IMPLICIT    ? Answer::LeftOpen
                                                                   : Answer::NotAsked,
                 .options_const = m.options,
                 .flags = m.flags}));
    return 0;
}

static int refuse_relative(const char *path) {
    return path_is_absolute(path)
               ? 0
               : log_debug_errno(synthetic_errno(EINVAL), "Path is not absolute: %s", path);
}

// ---- What the administrator asks for ----

int Collection::add_paths(strv_view paths, MountEntry entry) {
    for (const char *path : each_string(paths)) {
        // The marks are read in this order, each at most once: -+/srv means both ignore and
        // inside, while +-/srv leaves -/srv, which refuse_relative turns down.
        entry.ignore = *path == '-';
        path += entry.ignore;
        const bool inside = *path == '+';
        // Without require_prefix, /srv is final and +/srv gets the new root in front; with it,
        // both get the root.
        entry.has_prefix = !inside && !require_prefix_;
        entry.path_const = path + inside;
        TRY(refuse_relative(entry.path_const));
        TRY(add(entry));
    }
    return 0;
}

int Collection::add_empty_directories() {
    for (const char *path : each_string(const_cast<strv_view>(p->empty_directories)))
        TRY(add({.path_const = path,
                 .mode = MOUNT_EMPTY_DIR,
                 .read_only = true,
                 .options_const = SMALL_TMPFS,
                 .flags = NOTHING_SPECIAL | MS_STRICTATIME}));
    return 0;
}

int Collection::add_binds() {
    for (const BindMount &b : std::span(p->bind_mounts, p->n_bind_mounts))
        TRY(add({.path_const = b.destination,
                 .mode = b.recursive ? MOUNT_BIND_RECURSIVE : MOUNT_BIND,
                 .ignore = b.ignore_enoent,
                 .read_only = b.read_only,
                 .nosuid = b.nosuid,
                 .source_const = b.source}));
    return 0;
}

// Splits the options into what mount takes as flags and what tmpfs reads itself. The defaults come
// first, and tmpfs lets the last of two equal options win: with size=1M from the unit, the text
// has size=10% and later size=1M, so 1M holds.
int Collection::add_temporary_filesystem(const TemporaryFileSystem &t) {
    TRY(refuse_relative(t.path));
    const OwnedString all = strjoin("mode=0755,size=10%,nr_inodes=400k,", t.options);
    if (!all)
        return log_oom_debug();
    unsigned long flags;
    OwnedString options;
    const int r = mount_option_mangle(all.get(), MS_NODEV | MS_STRICTATIME, &flags, Out(options));
    if (r < 0)
        return log_debug_errno(r, "Failed to parse mount option '%s': %m", all.get());
    // With ro among the options, MS_RDONLY moves from the flags to read_only. In a tmpfs that
    // starts out read-only nothing could be made, not even mount points for the entries below it.
    return add({.path_const = t.path,
                .mode = MOUNT_TMPFS,
                .read_only = (flags & MS_RDONLY) != 0,
                .options_malloc = options.release(),
                .flags = flags & ~static_cast<unsigned long>(MS_RDONLY)});
}

int Collection::add_temporary_filesystems() {
    for (const TemporaryFileSystem &t : std::span(p->temporary_filesystems, p->n_temporary_filesystems))
        TRY(add_temporary_filesystem(t));
    return 0;
}

int Collection::add_tmp(const char *where, const char *source) {
    if (!source)
        return 0;
    const bool is_stand_in = path_equal(source, EMPTY_TMP_DIR);
    return add({.path_const = where,
                .mode = is_stand_in ? MOUNT_PRIVATE_TMP_READ_ONLY : MOUNT_PRIVATE_TMP,
                .source_const = source});
}

int Collection::add_images() {
    for (const MountImage &image : std::span(p->mount_images, p->n_mount_images))
        TRY(add({.path_const = image.destination,
                 .mode = MOUNT_IMAGE,
                 .ignore = image.ignore_enoent,
                 .source_const = image.source,
                 .image_options = image.mount_options}));
    return 0;
}

// ---- Extensions ----

int Collection::add_extension(size_t index, MountEntry entry) {
    // The place lies in extension_dir and not in the new root, so add_root must pass it by. The
    // index is its name, as in extension_dir/0 for the first extension.
    entry.has_prefix = true;
    entry.path_malloc = format_text("%s/%zu", p->extension_dir, index).release();
    return entry.path_malloc ? add(entry) : log_oom_debug();
}

// The layers repeat the numbering of add_extension: for /usr and 2 extensions they are
// extension_dir/0/usr and extension_dir/1/usr, with the last on top. There is at least one layer,
// as add_extensions returns early when there are no extensions.
int Collection::add_overlay(const char *hierarchy, size_t n_extensions) {
    OwnedString path = path_join(root_, hierarchy);
    OwnedStrings layers;
    int r = path ? 0 : -ENOMEM;
    for (size_t i = 0; i < n_extensions && r >= 0; i++)
        r = strv_take(InOut(layers), format_text("%s/%zu%s", p->extension_dir, i, hierarchy));
    if (r < 0)
        return log_oom_debug();
    return add({.mode = MOUNT_OVERLAY,
                .ignore = true,
                .has_prefix = true,
                .path_malloc = path.release(),
                .overlay_layers = layers.release()});
}

int Collection::add_extensions(strv_view hierarchies) {
    if (strv_is_empty(hierarchies) || (p->n_extension_images == 0 && strv_is_empty(p->extension_directories)))
        return 0;
    check(p->extension_dir);
    // Images and directories share one count: 2 images take 0 and 1, and the first directory takes
    // 2. Directories therefore lie above images in an overlay, and another order here would change
    // which of two files the unit sees.
    size_t n = 0;
    for (const MountImage &image : std::span(p->extension_images, p->n_extension_images))
        TRY(add_extension(n++, {.mode = MOUNT_EXTENSION_IMAGE,
                                .ignore = image.ignore_enoent,
                                .source_const = image.source,
                                .image_options = image.mount_options}));
    for (const char *directory : each_string(const_cast<strv_view>(p->extension_directories))) {
        const bool ignore = *directory == '-';
        directory += ignore;
        // The source is a path of the host in any case, so a + is dropped without effect.
        directory += *directory == '+';
        TRY(add_extension(n++, {.mode = MOUNT_EXTENSION_DIRECTORY,
                                .ignore = ignore,
                                .read_only = true,
                                .source_const = directory}));
    }
    for (const char *hierarchy : each_string(hierarchies))
        TRY(add_overlay(hierarchy, n));
    return 0;
}

// ---- Protection ----

bool Collection::needs_apivfs() const {
    // protect_proc and proc_subset are options of a procfs mount, so they take effect only when
    // the unit gets one of its own.
    return p->mount_apivfs || p->protect_control_groups || p->protect_kernel_tunables ||
           p->protect_proc != PROTECT_PROC_DEFAULT || p->proc_subset != PROC_SUBSET_ALL;
}

int Collection::add_kernel_protection() {
    const bool ignore = p->ignore_protect_paths;
    const bool ignore_proc =
        ignore || p->proc_subset == PROC_SUBSET_PID; // which holds processes and nothing else
    if (p->protect_kernel_tunables) {
        TRY(add_all(protect_kernel_tunables_proc_mounts, ignore_proc));
        TRY(add_all(protect_kernel_tunables_sys_mounts, ignore));
    }
    if (p->protect_kernel_modules)
        TRY(add_all(protect_kernel_modules_mounts, ignore));
    if (p->protect_kernel_logs) {
        TRY(add_all(protect_kernel_logs_proc_mounts, ignore_proc));
        TRY(add_all(protect_kernel_logs_dev_mounts, ignore));
    }
    if (p->protect_hostname)
        TRY(add_all(protect_hostname_mounts, ignore_proc));
    // Not lenient even with ignore_protect_paths: a path may be missing only where the table
    // itself says so. The same holds for the system tables in add_home_and_system_protection.
    return p->protect_control_groups ? add_all(protect_control_groups_mounts, false) : 0;
}

// The tables are indexed by the value of the setting, and the first value adds nothing. Their
// order has to match the enums. A value added there without a span here gets an empty one, and so
// no mounts.
int Collection::add_home_and_system_protection() {
    static constexpr std::span<const ProtectiveMount> homes[_PROTECT_HOME_MAX] = {
        {}, protect_home_yes_mounts, protect_home_read_only_mounts, protect_home_tmpfs_mounts};
    static constexpr std::span<const ProtectiveMount> systems[_PROTECT_SYSTEM_MAX] = {
        {}, protect_system_yes_mounts, protect_system_full_mounts, protect_system_strict_mounts};
    check(p->protect_home >= 0 && p->protect_home < _PROTECT_HOME_MAX);
    check(p->protect_system >= 0 && p->protect_system < _PROTECT_SYSTEM_MAX);
    TRY(add_all(homes[p->protect_home], p->ignore_protect_paths));
    return add_all(systems[p->protect_system], false);
}

int Collection::add_private_filesystems() {
    if (p->private_dev)
        TRY(add({.path_const = "/dev",
                 .mode = MOUNT_PRIVATE_DEV,
                 .flags = MS_NOSUID | MS_NOEXEC | MS_STRICTATIME}));
    if (needs_apivfs())
        TRY(add_all(apivfs_mounts, p->ignore_protect_paths));
    // A sysfs shows the network devices of the network namespace it was mounted in, so the host's
    // would show the wrong ones.
    if (p->private_network)
        TRY(add({.path_const = "/sys", .mode = MOUNT_PRIVATE_SYSFS}));
    // Message queues belong to an IPC namespace, and this file system shows those of the namespace
    // it was mounted in.
    if (p->private_ipc)
        TRY(add(
            {.path_const = "/dev/mqueue", .mode = MOUNT_MQUEUEFS, .flags = NOTHING_SPECIAL | MS_RELATIME}));
    return 0;
}

// ---- What the manager passes in ----

// A unit sees its own credentials and nobody else's.
int Collection::add_credentials() {
    // Without credentials the unit finds the whole directory closed. ignore lets that pass where
    // the directory doesn't exist.
    if (!p->creds_path)
        return add({.path_const = CREDENTIALS, .mode = MOUNT_INACCESSIBLE, .ignore = true});
    // The empty tmpfs hides what the directory holds, and the bind after it brings back the unit's
    // own part. The order in which they are mounted matters, and a mount point missing in the
    // tmpfs is made by bind.
    TRY(add({.path_const = CREDENTIALS,
             .mode = MOUNT_TMPFS,
             .read_only = true,
             .options_const = SMALL_TMPFS,
             .flags = NOTHING_SPECIAL | MS_STRICTATIME}));
    return add({.path_const = p->creds_path,
                .mode = MOUNT_BIND,
                .ignore = true,
                .read_only = true,
                .source_const = p->creds_path});
}

int Collection::add_sockets_and_stages() {
    // For the log namespace a, /run/corvane/journal.a is mounted at /run/corvane/journal, so
    // programs in the unit go on using the usual path.
    if (p->log_namespace) {
        OwnedString source = strjoin(LOG_SOCKETS, ".", p->log_namespace);
        if (!source)
            return log_oom_debug();
        TRY(add({.path_const = LOG_SOCKETS,
                 .mode = MOUNT_BIND_RECURSIVE,
                 .read_only = true,
                 .source_malloc = source.release()}));
    }
    if (can_propagate_mounts(p))
        TRY(add({.path_const = p->incoming_dir,
                 .mode = MOUNT_BIND,
                 .read_only = true,
                 .source_const = p->propagate_dir}));
    if (p->notify_socket)
        TRY(add({.path_const = p->notify_socket,
                 .mode = MOUNT_BIND,
                 .read_only = true,
                 .source_const = p->notify_socket}));
    if (p->host_os_release_stage)
        TRY(add({.path_const = "/run/host/.os-release-stage/",
                 .mode = MOUNT_BIND,
                 .ignore = true,
                 .read_only = true,
                 .source_const = p->host_os_release_stage}));
    return 0;
}

bool can_propagate_mounts(const NamespaceParameters *p) {
    return !is_empty(p->propagate_dir) && !is_empty(p->incoming_dir);
}

// For the root /r, /srv becomes /r/srv. mount_entry_consume_prefix sets has_prefix, so no path
// gets the root twice. After an error only some of the paths have it, and the list is then fit for
// nothing but mount_list_done.
static int add_root(const char *root, MountList *ml) {
    for (MountEntry &m : *ml)
        if (!m.has_prefix) {
            OwnedString path = path_join(root, mount_entry_path(&m));
            if (!path)
                return log_oom_debug();
            path_simplify(path.get());
            mount_entry_consume_prefix(&m, path.release());
        }
    return 0;
}

int collect_mounts(const NamespaceParameters *p, const char *root, bool require_prefix, char **hierarchies,
                   MountList *ml) {
    check(p && root && ml);
    Collection c(p, root, require_prefix, ml);
    TRY(c.add_paths(p->read_write_paths, {.mode = MOUNT_READ_WRITE, .write = Answer::Yes}));
    TRY(c.add_paths(p->read_only_paths, {.mode = MOUNT_READ_ONLY, .write = Answer::No}));
    TRY(c.add_paths(p->inaccessible_paths, {.mode = MOUNT_INACCESSIBLE}));
    TRY(c.add_paths(p->exec_paths, {.mode = MOUNT_EXEC, .execute = Answer::Yes}));
    TRY(c.add_paths(p->no_exec_paths, {.mode = MOUNT_NOEXEC, .execute = Answer::No}));
    TRY(c.add_empty_directories());
    TRY(c.add_binds());
    TRY(c.add_temporary_filesystems());
    TRY(c.add_tmp("/tmp", p->tmp_dir));
    TRY(c.add_tmp("/var/tmp", p->var_tmp_dir));
    TRY(c.add_images());
    TRY(c.add_extensions(hierarchies));
    TRY(c.add_kernel_protection());
    TRY(c.add_home_and_system_protection());
    TRY(c.add_private_filesystems());
    TRY(c.add_credentials());
    TRY(c.add_sockets_and_stages());
    // Has to come last: a path added after it without has_prefix would still name a place of the
    // host.
    return add_root(root, ml);
}
