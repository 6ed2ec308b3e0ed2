#include "programs/executor/command-namespaces.h"

#include "basic/files/file-locks.h"
#include "basic/files/file-writing.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/process/namespace-entry.h"
#include "basic/system/kernel-settings.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-queries.h"
#include "core/execution/unit-credentials.h"
#include "core/sandbox/namespace-setup.h"
#include "core/sandbox/private-folders.h"
#include "core/sandbox/shareable-namespaces.h"
#include "programs/executor/unit-directories.h"
#include "shared/files/copying.h"
#include "shared/images/image-policy.h"
#include "shared/images/partition-designators.h"
#include "shared/images/verity-settings.h"

#include <algorithm>
#include <linux/nsfs.h>
#include <sched.h>
#include <span>
#include <stdio.h>
#include <sys/ioctl.h>

// ---- Users ----

// Only root and the command's own user keep their numbers; all others look like nobody.
static OwnedString identity_map(unsigned manager, unsigned own) {
    char text[80];
    snprintf(text, sizeof text,
             own == manager || own == UID_INVALID ? "%1$u %1$u 1\n" : "%1$u %1$u 1\n%2$u %2$u 1\n", manager,
             own);
    return NEED_MEMORY(OwnedString(strdup(text)));
}

// Without privileges a process can only map itself, and has to give up changing its groups.
static int enter_as_user(const char *uid_map, const char *gid_map) {
    TRY(checked(unshare(CLONE_NEWUSER)));
    TRY(write_string_file("/proc/self/setgroups", "deny", WRITE_STRING_FILE_UNBUFFERED));
    TRY(write_string_file("/proc/self/uid_map", uid_map, WRITE_STRING_FILE_UNBUFFERED));
    return write_string_file("/proc/self/gid_map", gid_map, WRITE_STRING_FILE_UNBUFFERED);
}

// Whoever made a user namespace can't leave it, also where it can't be set up: another process finds that
// out.
static int try_as_user(const char *uid_map, const char *gid_map) {
    const int r = safe_fork("(cv-userns)", FORK_DEATHSIG_SIGKILL | FORK_WAIT, nullptr);
    if (r == 0)
        _exit(enter_as_user(uid_map, gid_map) < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    return r == -EPROTO ? -EPERM : r;
}

// Hardened machines allow none at all: there is no room to wait for.
static int acquire_users(const char *uid_map, const char *gid_map) {
    OwnedString limit;
    const int r = userns_acquire(uid_map, gid_map);
    const bool are_forbidden =
        r == -ENOSPC && sysctl_read("user/max_user_namespaces", Out(limit)) >= 0 && streq(limit.get(), "0");
    return are_forbidden ? -EPERM : r;
}

// What units share belongs to the user namespace of the process that made it, and only there an ordinary user
// may enter it. If it isn't made yet the others wait until it is: setup_shareable_ns() unlocks the storage.
static bool enter_owner_of(const int storage[2]) {
    (void) posix_lock(storage[0], LOCK_EX);
    const OwnedFd shared(receive_one_fd(storage[0], MSG_PEEK | MSG_DONTWAIT));
    const OwnedFd users(shared ? ioctl(shared.get(), NS_GET_USERNS) : -EBADF);
    return users && setns(users.get(), CLONE_NEWUSER) >= 0;
}

static bool enter_owner_of_shared_namespaces(const StartedCommand &c) {
    const bool of_network =
        exec_needs_network_namespace(&c.context) && enter_owner_of(c.shared.netns_storage_socket);
    const bool of_ipc = exec_needs_ipc_namespace(&c.context) && enter_owner_of(c.shared.ipcns_storage_socket);
    return of_network || of_ipc;
}

static bool needs_mount_namespace(const StartedCommand &c) {
    return exec_needs_mount_namespace(&c.context, &c.params, &c.runtime);
}

void make_user_namespace(StartedCommand &c) {
    const bool is_asked_for = c.context.private_users, is_root = geteuid() == 0;
    const bool allows_others =
        !is_root &&
        (needs_mount_namespace(c) || exec_needs_network_namespace(&c.context) || c.context.protect_hostname);
    if (!is_asked_for && !allows_others)
        return;
    if (enter_owner_of_shared_namespaces(c))
        return;
    constexpr char name[] = "user namespace";
    const OwnedString uid_map = identity_map(getuid(), c.uid), gid_map = identity_map(getgid(), c.gid);
    if (is_root)
        (void) WISH(LOG_WARNING, "USER", c.user_namespace = acquire_users(uid_map.get(), gid_map.get()),
                    name);
    else if (is_asked_for || WISH(LOG_DEBUG, "USER", try_as_user(uid_map.get(), gid_map.get()), name))
        NEED("USER", enter_as_user(uid_map.get(), gid_map.get()), "Failed to set up user namespacing: %m");
}

void enter_user_namespace(const StartedCommand &c) {
    if (c.user_namespace >= 0)
        (void) WISH(LOG_WARNING, "USER", checked(setns(c.user_namespace, CLONE_NEWUSER)), "user namespace");
}

// ---- Namespaces that units share ----

namespace {

struct SharedNamespace {
    const char *status;
    unsigned long kind;
    const int *storage;
    const char *path;
    const char *name; // of one that is private
};

} // namespace

// Without a path it only keeps the command from others.
static void enter(const SharedNamespace &space) {
    if (!space.path)
        return (void) WISH(LOG_WARNING, space.status, setup_shareable_ns(space.storage, space.kind),
                           space.name);
    NEED(space.status, open_shareable_ns_path(space.storage, space.path, space.kind),
         "Failed to open the namespace %s: %m", space.path);
    NEED(space.status, setup_shareable_ns(space.storage, space.kind), "Failed to enter the namespace %s: %m",
         space.path);
}

void enter_shared_namespaces(const StartedCommand &c) {
    const ExecContext &x = c.context;
    if (exec_needs_network_namespace(&x))
        enter({"NETWORK", CLONE_NEWNET, c.shared.netns_storage_socket, x.network_namespace_path,
               "network of its own"});
    if (exec_needs_ipc_namespace(&x))
        enter({"NAMESPACE", CLONE_NEWIPC, c.shared.ipcns_storage_socket, x.ipc_namespace_path,
               "IPC of its own"});
    if (x.protect_hostname)
        (void) WISH(LOG_WARNING, "NAMESPACE", checked(unshare(CLONE_NEWUTS)), "protection of the hostname");
}

// ---- The file system ----

static int copy_directory(const char *from, const char *to, CopyFlags how) {
    const OwnedFd source(open(from, O_RDONLY | O_DIRECTORY | O_CLOEXEC)); // perhaps through a link
    return source
               ? copy_directory_at_full(source.get(), nullptr, AT_FDCWD, to, how, nullptr, nullptr, nullptr)
               : -errno;
}

// All processes of a unit work on the same copy, which the first one makes: it leaves a word in the socket.
static int copy_root(const char *root, const StartedCommand &c) {
    const int *const storage = c.runtime.ephemeral_storage_socket;
    TRY(posix_lock(storage[0], LOCK_EX));
    const OnExit unlock([&] { (void) posix_lock(storage[0], LOCK_UN); });
    char word;
    if (recv(storage[0], &word, 1, MSG_PEEK | MSG_DONTWAIT) > 0)
        return 0;
    const CopyFlags how = COPY_REFLINK | COPY_HOLES | COPY_HARDLINKS | COPY_ALL_XATTRS;
    TRY(c.context.root_image ? copy_file_at_full(AT_FDCWD, root, AT_FDCWD, c.runtime.ephemeral_copy, O_EXCL,
                                                 0600, 0, 0, how, nullptr, nullptr)
                             : copy_directory(root, c.runtime.ephemeral_copy, how));
    return checked(send(storage[1], "", 1, MSG_DONTWAIT | MSG_NOSIGNAL));
}

static const char *root_of(const StartedCommand &c, const char *root) {
    if (!c.has_own_root() || !root)
        return nullptr;
    if (!c.runtime.ephemeral_copy)
        return root;
    NEED("CHROOT", copy_root(root, c), "Failed to make a copy of %s for the unit: %m", root);
    return c.runtime.ephemeral_copy;
}

namespace {

// The lists that the unit's own directories add to.
struct FileSystemLists {
    BindMount *bind_mounts = nullptr;
    size_t n_bind_mounts = 0;
    OwnedStrings writable, empty, links;
};

} // namespace

// What proves that a disk image is unchanged: given with the unit, or found next to the image or in it.
static int find_root_proof(const ExecContext &x, VeritySettings *ret) {
    const auto take = [](const void *bytes, size_t size, uint8_t *&copy, size_t &copy_size) {
        if (!bytes)
            return 0;
        copy = static_cast<uint8_t *>(TRY_NEW(memdup(bytes, size)));
        copy_size = size;
        return 0;
    };
    TRY(take(x.root_hash, x.root_hash_size, ret->root_hash, ret->root_hash_size));
    TRY(take(x.root_hash_sig, x.root_hash_sig_size, ret->root_hash_sig, ret->root_hash_sig_size));
    if (x.root_verity)
        ret->data_path = TRY_NEW(strdup(x.root_verity));
    return x.root_image ? verity_settings_load(ret, x.root_image, x.root_hash_path, x.root_hash_sig_path) : 0;
}

// The unit sees nothing of the host there but what is bound to it.
static bool is_below_empty_tree(const ExecContext &x, const char *path) {
    const auto covers = [path](const char *tree) { return path_startswith(path, tree) != nullptr; };
    const std::span trees(x.temporary_filesystems, x.n_temporary_filesystems);
    return std::any_of(trees.begin(), trees.end(), [&](const auto &tree) { return covers(tree.path); }) ||
           (x.protect_home == PROTECT_HOME_TMPFS &&
            (covers("/home") || covers("/root") || covers("/run/user")));
}

static int add_directory(const StartedCommand &c, int type, const ExecDirectoryItem &item,
                         FileSystemLists &lists) {
    const OwnedString source = directory_on_host(c, type, item.path),
                      place = directory_for_unit(c, type, item.path);
    const bool is_private = exec_directory_is_private(&c.context, static_cast<ExecDirectoryType>(type)),
               is_hidden = !c.has_own_root() && is_below_empty_tree(c.context, place.get());
    if (!is_private && !is_hidden && !c.has_own_root())
        return type == EXEC_DIRECTORY_CONFIGURATION ? 0 : strv_extend(InOut(lists.writable), place.get());
    const BindMount mount = {
        .source = source.get(), .destination = place.get(), .nosuid = is_private, .recursive = true};
    TRY(bind_mount_add(&lists.bind_mounts, &lists.n_bind_mounts, &mount));
    if (!is_hidden && !c.has_own_root())
        return 0;

    const auto link = [&](const char *name) -> int {
        return strv_consume_pair(InOut(lists.links), TRY_NEW(strdup(place.get())),
                                 TRY_NEW(path_join(c.params.prefix[type], name)).release());
    };
    for (const char *name : each_string(item.symlinks))
        TRY(link(name));
    return is_private && is_hidden ? link(item.path) : 0;
}

// The command was told to watch the file, which takes writing to it.
static int add_memory_pressure(const StartedCommand &c, FileSystemLists &lists) {
    char *const watched = const_cast<char *>(strv_env_get(c.environment, "MEMORY_PRESSURE_WATCH"));
    const bool may_be_closed =
        c.context.protect_control_groups || (c.context.read_only_paths && !c.has_own_root());
    if (!watched || !may_be_closed || !path_startswith(watched, "/sys/fs/cgroup"))
        return 0;
    const BindMount itself = {.source = watched, .destination = watched, .ignore_enoent = true};
    return bind_mount_add(&lists.bind_mounts, &lists.n_bind_mounts, &itself);
}

static int collect_lists(const StartedCommand &c, FileSystemLists &lists) {
    const ExecContext &x = c.context;
    lists.writable = strv_copy(x.read_write_paths);
    for (size_t i = 0; i < x.n_bind_mounts; i++)
        TRY(bind_mount_add(&lists.bind_mounts, &lists.n_bind_mounts, &x.bind_mounts[i]));
    TRY(add_memory_pressure(c, lists));
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const ExecDirectory &directory = x.directories[type];
        if (directory.n_items == 0 || !c.params.prefix || !c.params.prefix[type])
            continue;
        // The unit's user may not enter the folder, and sees one with nothing but its own in place of it.
        if (!c.has_own_root() && exec_directory_is_private(&x, static_cast<ExecDirectoryType>(type)))
            TRY(strv_consume(InOut(lists.empty),
                             TRY_NEW(path_join(c.params.prefix[type], "private")).release()));
        for (size_t i = 0; i < directory.n_items; i++)
            if (!directory.items[i].only_create)
                TRY(add_directory(c, type, directory.items[i], lists));
    }
    return 0;
}

// The folder that everybody may use lies in one that only root may enter.
static OwnedString shared_folder(const char *folder) {
    return !folder ? OwnedString()
                   : NEED_MEMORY(path_join(folder, path_equal(folder, EMPTY_TMP_DIR) ? nullptr : "tmp"));
}

// What the unit's tree consists of, without what keeps processes from a part of it.
static ExecContext without_protection(ExecContext x) {
    x.read_write_paths = x.read_only_paths = x.inaccessible_paths = x.exec_paths = x.no_exec_paths = nullptr;
    x.network_namespace_path = x.ipc_namespace_path = nullptr;
    x.private_tmp = x.private_devices = x.private_network = x.private_ipc = x.protect_hostname = false;
    x.protect_control_groups = x.protect_kernel_tunables = x.protect_kernel_modules = x.protect_kernel_logs =
        false;
    x.protect_home = PROTECT_HOME_NO;
    x.protect_system = PROTECT_SYSTEM_NO;
    x.protect_proc = PROTECT_PROC_DEFAULT;
    x.proc_subset = PROC_SUBSET_ALL;
    return x;
}

// Without a namespace the command would find other files than its own.
static bool has_own_files(const StartedCommand &c) {
    const ExecContext &x = c.context;
    return c.has_own_root() || x.dynamic_user || x.n_bind_mounts > 0 || x.n_temporary_filesystems > 0 ||
           x.n_mount_images > 0 || x.n_extension_images > 0 || x.extension_directories;
}

// Some errors have a meaning of their own there.
static const char *reason_of(int error) {
    return error == -ERFKILL  ? "its policy forbids this image"
           : error == -ESTALE ? "the extension is for another system"
           : error == -ENOANO ? "this machine allows no mount namespace"
                              : strerrordesc_np(-error);
}

static void make_mount_namespace(const StartedCommand &c) {
    const ExecContext x = c.is_sandboxed() ? c.context : without_protection(c.context);
    FileSystemLists lists;
    NEED("NAMESPACE", collect_lists(c, lists), "Failed to list the unit's directories: %m");
    OwnedVeritySettings proof;
    NEED("NAMESPACE", find_root_proof(x, &proof),
         "Failed to read the hash of the root image or its signature: %m");

    const bool is_system = c.params.runtime_scope == RUNTIME_SCOPE_SYSTEM;
    const char *const runtime = is_system ? "/run" : c.params.prefix[EXEC_DIRECTORY_RUNTIME];
    const OwnedString tmp = shared_folder(c.shared.tmp_dir), var_tmp = shared_folder(c.shared.var_tmp_dir),
                      propagate = NEED_MEMORY(path_join(runtime, "corvane/propagate", c.params.unit_id)),
                      incoming = NEED_MEMORY(path_join(runtime, "corvane/incoming")),
                      extensions = NEED_MEMORY(path_join(runtime, "corvane/unit-extensions"));
    OwnedString credentials;
    NEED("CREDENTIALS",
         exec_context_get_credential_directory(&x, &c.params, c.params.unit_id, Out(credentials)),
         "Failed to find the unit's credentials: %m");

    const bool needs_notify_socket =
        c.params.notify_socket && (c.has_own_root() || is_below_empty_tree(x, c.params.notify_socket));

    const auto policy = [](const ImagePolicy *own) { return own ? own : &image_policy_service; };
    const NamespaceParameters parameters = {
        .runtime_scope = c.params.runtime_scope,
        .root_directory = x.root_image ? nullptr : root_of(c, x.root_directory),
        .root_image = root_of(c, x.root_image),
        .root_image_options = x.root_image_options,
        .root_image_policy = policy(x.root_image_policy),
        .read_write_paths = lists.writable.get(),
        .read_only_paths = x.read_only_paths,
        .inaccessible_paths = x.inaccessible_paths,
        .exec_paths = x.exec_paths,
        .no_exec_paths = x.no_exec_paths,
        .empty_directories = lists.empty.get(),
        .symlinks = lists.links.get(),
        .bind_mounts = lists.bind_mounts,
        .n_bind_mounts = lists.n_bind_mounts,
        .temporary_filesystems = x.temporary_filesystems,
        .n_temporary_filesystems = x.n_temporary_filesystems,
        .mount_images = x.mount_images,
        .n_mount_images = x.n_mount_images,
        .mount_image_policy = policy(x.mount_image_policy),
        .tmp_dir = x.private_tmp ? tmp.get() : nullptr,
        .var_tmp_dir = x.private_tmp ? var_tmp.get() : nullptr,
        .creds_path = credentials.get(),
        .log_namespace = x.log_namespace,
        .mount_propagation_flag = x.mount_propagation_flag,
        .verity = &proof,
        .extension_images = x.extension_images,
        .n_extension_images = x.n_extension_images,
        .extension_image_policy = policy(x.extension_image_policy),
        .extension_directories = x.extension_directories,
        .propagate_dir = is_system ? propagate.get() : nullptr,
        .incoming_dir = is_system ? incoming.get() : nullptr,
        .extension_dir = extensions.get(),
        .notify_socket = needs_notify_socket ? c.params.notify_socket : nullptr,
        // A tree that somebody put together needn't have everything that is protected.
        .ignore_protect_paths = c.has_own_root(),
        .protect_control_groups = x.protect_control_groups,
        .protect_kernel_tunables = x.protect_kernel_tunables,
        .protect_kernel_modules = x.protect_kernel_modules,
        .protect_kernel_logs = x.protect_kernel_logs,
        .protect_hostname = x.protect_hostname,
        .private_dev = x.private_devices,
        .private_network = exec_needs_network_namespace(&x),
        .private_ipc = exec_needs_ipc_namespace(&x),
        .mount_apivfs = exec_context_get_effective_mount_apivfs(&x),
        .protect_home = x.protect_home,
        .protect_system = x.protect_system,
        .protect_proc = x.protect_proc,
        .proc_subset = x.proc_subset,
    };
    OwnedString place;
    const int r = setup_namespace(&parameters, Out(place));
    if (r == -ENOANO && !has_own_files(c))
        (void) WISH(LOG_WARNING, "NAMESPACE", -EPERM, "protection by mounts");
    else
        NEED("NAMESPACE", r, "Failed to set up mount namespacing%s%s: %s", place ? ": " : "",
             or_empty(place.get()), reason_of(r));
}

void set_up_file_system(const StartedCommand &c) {
    if ((c.is_sandboxed() || c.has_own_root()) && needs_mount_namespace(c))
        make_mount_namespace(c);
    else if (const char *root = root_of(c, c.context.root_directory))
        NEED("CHROOT", checked(chroot(root)), "Failed to change the root directory to %s: %m", root);
}

void enter_working_directory(const StartedCommand &c) {
    const ExecContext &x = c.context;
    const char *const directory = x.working_directory_home ? c.home : empty_to_root(x.working_directory);
    const int r = directory ? checked(chdir(directory)) : -ENXIO;
    if (r >= 0)
        return;
    if (!x.working_directory_missing_ok)
        give_up("CHDIR", r, "Changing to the requested working directory %s failed: %m", directory ?: "~");
    if (r != -ENOENT) // its disk or server is missing
        log_warning_errno(r, "Starting in the root directory, as %s can't be entered: %m", directory ?: "~");
    NEED("CHDIR", checked(chdir("/")), "Changing to the root directory failed: %m");
}
