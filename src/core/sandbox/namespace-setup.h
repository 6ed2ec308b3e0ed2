#pragma once
// Gives a unit's process its own view of the file system.
#include "basic/system/system-facts.h"
#include "core/sandbox/mount-plan.h"
#include "core/sandbox/sandbox-records.h"
#include "fundamental/api.h"

#include <stddef.h>

struct ImagePolicy;
struct VeritySettings;

// Everything belongs to the caller. Paths in lists may begin with "-", for those that may be missing, and
// then with "+", for those inside the new root.
struct NamespaceParameters {
    RuntimeScope runtime_scope;

    const char *root_directory;
    const char *root_image;
    const MountOptions *root_image_options;
    const ImagePolicy *root_image_policy;

    char **read_write_paths;
    char **read_only_paths;
    char **inaccessible_paths;
    char **exec_paths;
    char **no_exec_paths;
    char **empty_directories;
    char **symlinks; // pairs of a target and a link

    const BindMount *bind_mounts;
    size_t n_bind_mounts;
    const TemporaryFileSystem *temporary_filesystems;
    size_t n_temporary_filesystems;
    const MountImage *mount_images;
    size_t n_mount_images;
    const ImagePolicy *mount_image_policy;

    const char *tmp_dir; // of the host, to be seen as /tmp
    const char *var_tmp_dir;
    const char *creds_path;
    const char *log_namespace;
    unsigned long mount_propagation_flag; // 0: shared
    VeritySettings *verity;

    const MountImage *extension_images;
    size_t n_extension_images;
    const ImagePolicy *extension_image_policy;
    char **extension_directories;

    const char *propagate_dir; // mounts made there later appear in incoming_dir
    const char *incoming_dir;
    const char *extension_dir; // where extensions are mounted before they are laid over the system
    const char *notify_socket;
    const char *host_os_release_stage; // the executor has none

    bool ignore_protect_paths;
    bool protect_control_groups;
    bool protect_kernel_tunables;
    bool protect_kernel_modules;
    bool protect_kernel_logs;
    bool protect_hostname;
    bool private_dev;
    bool private_network;
    bool private_ipc;
    bool mount_apivfs;
    bool mount_nosuid; // unset by the executor: a process without new privileges gains none by them anyway

    ProtectHome protect_home;
    ProtectSystem protect_system;
    ProtectProc protect_proc;
    ProcSubset proc_subset;
};

CV_API_BEGIN
// -ENOANO: there can't be a mount namespace here, and nothing has changed. Where a mount failed, *error_path
// is its place.
int setup_namespace(const NamespaceParameters *p, char **error_path);
CV_API_END
