/*
 * Holds the plain records that carry a command from the unit's settings to its processes. An
 * ExecContext keeps what the unit has set, an ExecCommand one command line with its status,
 * ExecParameters what a single start adds, and an ExecRuntime points to state that processes use
 * together. The records hold raw pointers but have no destructors, so the init, done, clear and
 * free functions have to be called by hand. Enumeration values index arrays, form masks and travel
 * to the executor as numbers, which makes their order matter.
 */
#pragma once
// How a unit runs commands: its settings, its command lines, what one start of a command adds to them, and
// what its processes share while they run.
#include "basic/cgroup/group-names.h"
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/identifier-type.h"
#include "basic/process/namespace-entry.h"
#include "basic/system/system-facts.h"
#include "basic/text/name-table.h"
#include "basic/time/time-values.h"
#include "core/sandbox/sandbox-records.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "shared/collections/bit-sets.h"
#include "shared/machine/numa-nodes.h"
#include "shared/process/directory-runs.h"

#include <stdint.h>
#include <sys/resource.h>

struct DynamicCreds;
struct ExecSharedRuntime;
struct ImagePolicy;
struct OpenFile;
struct Unit;

// _EXEC_INPUT_MAX counts the values, and _EXEC_INPUT_INVALID is a negative error code, so a failed
// name lookup can be returned as an error directly, as read_prefix() does with a directory type.
// The other enumerations with a _MAX follow the same pattern.
enum ExecInput : int {
    EXEC_INPUT_NULL,
    EXEC_INPUT_TTY,
    EXEC_INPUT_TTY_FORCE,
    EXEC_INPUT_TTY_FAIL,
    EXEC_INPUT_SOCKET,
    EXEC_INPUT_NAMED_FD,
    EXEC_INPUT_DATA,
    EXEC_INPUT_FILE,
    _EXEC_INPUT_MAX,
    _EXEC_INPUT_INVALID = -EINVAL,
};
// A zeroed context has EXEC_OUTPUT_INHERIT for output and error, but EXEC_INPUT_NULL for input, as
// these come first.
enum ExecOutput : int {
    EXEC_OUTPUT_INHERIT,
    EXEC_OUTPUT_NULL,
    EXEC_OUTPUT_TTY,
    EXEC_OUTPUT_KMSG,
    EXEC_OUTPUT_KMSG_AND_CONSOLE,
    EXEC_OUTPUT_JOURNAL,
    EXEC_OUTPUT_JOURNAL_AND_CONSOLE,
    EXEC_OUTPUT_SOCKET,
    EXEC_OUTPUT_NAMED_FD,
    EXEC_OUTPUT_FILE,
    EXEC_OUTPUT_FILE_APPEND,
    EXEC_OUTPUT_FILE_TRUNCATE,
    _EXEC_OUTPUT_MAX,
    _EXEC_OUTPUT_INVALID = -EINVAL,
};
enum ExecUtmpMode : int {
    EXEC_UTMP_INIT,
    EXEC_UTMP_LOGIN,
    EXEC_UTMP_USER,
    _EXEC_UTMP_MODE_MAX,
    _EXEC_UTMP_MODE_INVALID = -EINVAL,
};
enum ExecPreserveMode : int {
    EXEC_PRESERVE_NO,
    EXEC_PRESERVE_YES,
    EXEC_PRESERVE_RESTART,
    _EXEC_PRESERVE_MODE_MAX,
    _EXEC_PRESERVE_MODE_INVALID = -EINVAL,
};
enum ExecKeyringMode : int {
    EXEC_KEYRING_INHERIT,
    EXEC_KEYRING_PRIVATE,
    EXEC_KEYRING_SHARED,
    _EXEC_KEYRING_MODE_MAX,
    _EXEC_KEYRING_MODE_INVALID = -EINVAL,
};
// These values index ExecContext::directories and ExecParameters::prefix and give the bit
// positions in ExecCleanMask, so a new type changes the size of the arrays and moves the bit of
// EXEC_CLEAN_FDSTORE.
enum ExecDirectoryType : int {
    EXEC_DIRECTORY_RUNTIME,
    EXEC_DIRECTORY_STATE,
    EXEC_DIRECTORY_CACHE,
    EXEC_DIRECTORY_LOGS,
    EXEC_DIRECTORY_CONFIGURATION,
    _EXEC_DIRECTORY_TYPE_MAX,
    _EXEC_DIRECTORY_TYPE_INVALID = -EINVAL,
};

// One bit for each directory type: runtime is 1, state 2, cache 4, logs 8 and configuration 16.
enum ExecCleanMask : unsigned {
    EXEC_CLEAN_RUNTIME = 1u << EXEC_DIRECTORY_RUNTIME,
    EXEC_CLEAN_STATE = 1u << EXEC_DIRECTORY_STATE,
    EXEC_CLEAN_CACHE = 1u << EXEC_DIRECTORY_CACHE,
    EXEC_CLEAN_LOGS = 1u << EXEC_DIRECTORY_LOGS,
    EXEC_CLEAN_CONFIGURATION = 1u << EXEC_DIRECTORY_CONFIGURATION,
    // Stored descriptors aren't a directory type, so they take the first bit after them: 1 << 5 is
    // 32, and EXEC_CLEAN_ALL becomes (1 << 6) - 1, which is 63.
    EXEC_CLEAN_FDSTORE = 1u << _EXEC_DIRECTORY_TYPE_MAX,
    EXEC_CLEAN_NONE = 0,
    EXEC_CLEAN_ALL = (1u << (_EXEC_DIRECTORY_TYPE_MAX + 1)) - 1,
    // Has to be compared as a whole before single bits are tested: -22 as unsigned also contains
    // the bits for state, logs and stored descriptors.
    _EXEC_CLEAN_MASK_INVALID = static_cast<unsigned>(-EINVAL),
};
CV_FLAGS(ExecCleanMask);

// The executor program reads these numbers.
enum ExecFlags : unsigned {
    // The set goes to the executor as one decimal number, so both programs must agree on every
    // position. EXEC_IS_CONTROL with EXEC_PASS_FDS, for instance, is 128 + 1024 and is sent as
    // 1152.
    EXEC_APPLY_SANDBOXING = 1u << 0,
    EXEC_APPLY_CHROOT = 1u << 1,
    EXEC_APPLY_TTY_STDIN = 1u << 2,
    EXEC_PASS_LOG_UNIT = 1u << 3,
    EXEC_CHOWN_DIRECTORIES = 1u << 4,
    EXEC_NSS_DYNAMIC_BYPASS = 1u << 5,
    EXEC_CGROUP_DELEGATE = 1u << 6,
    EXEC_IS_CONTROL = 1u << 7,
    EXEC_CONTROL_CGROUP = 1u << 8,
    EXEC_WRITE_CREDENTIALS = 1u << 9,
    EXEC_PASS_FDS = 1u << 10,
    EXEC_SETENV_RESULT = 1u << 11,
    EXEC_SET_WATCHDOG = 1u << 12,
    EXEC_SETENV_MONITOR_RESULT = 1u << 13,
};
CV_FLAGS(ExecFlags);

struct ExecStatus {
    dual_timestamp start_timestamp, exit_timestamp;
    pid_t pid;
    // The status can't be read without the code: after CLD_EXITED it is the exit status, after
    // CLD_KILLED the number of the signal.
    int code, status; // as waitid() gives them
};

struct ExecCommand {
    char *path;
    char **argv;
    ExecStatus exec_status;
    ExecCommandFlags flags;
    // The links are part of the command itself, so it can be in only one list at a time.
    ListLinks<ExecCommand> command;
};

struct ExecDirectoryItem {
    char *path;
    char **symlinks;
    bool only_create; // lies below another item
};
// The items are counted by n_items, with no end marker in the array. With "a" and "a/b" in it, the
// second is one that lies below another.
struct ExecDirectory {
    mode_t mode;
    size_t n_items;
    ExecDirectoryItem *items;
};

struct ExecContext {
    char **environment, **environment_files, **pass_environment, **unset_environment;
    // Indexed by the RLIMIT_ numbers. A null entry can stand for no limit given, which a limit of
    // 0 couldn't.
    struct rlimit *rlimit[RLIM_NLIMITS];

    char *working_directory, *root_directory, *root_image, *root_verity, *root_hash_path, *root_hash_sig_path;
    void *root_hash, *root_hash_sig;
    size_t root_hash_size, root_hash_sig_size;
    MountOptions *root_image_options;
    bool root_ephemeral;
    bool working_directory_missing_ok : 1;
    bool working_directory_home : 1;
    // The _set bits tell a value that was given from one that wasn't, since 0 is a valid niceness
    // or score adjustment in its own right.
    bool oom_score_adjust_set : 1;
    bool coredump_filter_set : 1;
    bool nice_set : 1;
    bool ioprio_set : 1;
    bool cpu_sched_set : 1;
    bool mount_apivfs_set : 1;

    bool same_pgrp, cpu_sched_reset_on_fork, non_blocking;
    mode_t umask;
    int oom_score_adjust, nice, ioprio, cpu_sched_policy, cpu_sched_priority;
    uint64_t coredump_filter;
    CPUSet cpu_affinity;
    NumaPolicy numa_policy;
    bool cpu_affinity_from_numa;

    ExecInput std_input;
    ExecOutput std_output, std_error;
    bool stdio_as_fds;
    // Indexed by standard descriptor: 0 is input, 1 output, 2 error.
    char *stdio_fdname[3], *stdio_file[3];
    void *stdin_data;
    size_t stdin_data_size;

    nsec_t timer_slack_nsec;
    char *tty_path;
    bool tty_reset, tty_vhangup, tty_vt_disallocate;
    unsigned tty_rows, tty_cols; // UINT_MAX: unset
    bool ignore_sigpipe;

    ExecKeyringMode keyring_mode;
    char *user, *group;
    char **supplementary_groups;
    int set_login_environment; // -1: unset
    char *pam_name, *utmp_id;
    ExecUtmpMode utmp_mode;
    bool no_new_privileges;
    bool selinux_context_ignore, apparmor_profile_ignore, smack_process_label_ignore;
    char *selinux_context, *apparmor_profile, *smack_process_label;

    char **read_write_paths, **read_only_paths, **inaccessible_paths, **exec_paths, **no_exec_paths;
    char **exec_search_path;
    unsigned long mount_propagation_flag;
    BindMount *bind_mounts;
    size_t n_bind_mounts;
    TemporaryFileSystem *temporary_filesystems;
    size_t n_temporary_filesystems;
    MountImage *mount_images;
    size_t n_mount_images;
    MountImage *extension_images;
    size_t n_extension_images;
    char **extension_directories;

    // One bit for each capability number: CAP_NET_BIND_SERVICE is 10, so its bit is 1 << 10, or
    // 1024.
    uint64_t capability_bounding_set, capability_ambient_set;
    int secure_bits;
    int syslog_priority;
    bool syslog_level_prefix;
    char *syslog_identifier;
    struct iovec *log_extra_fields;
    size_t n_log_extra_fields;
    Set *log_filter_allowed_patterns, *log_filter_denied_patterns;
    usec_t log_ratelimit_interval_usec;
    unsigned log_ratelimit_burst;
    int log_level_max; // -1: unset
    char *log_namespace;

    ProtectProc protect_proc;
    ProcSubset proc_subset;
    int private_mounts, memory_ksm; // -1: unset
    bool private_tmp, private_network, private_devices, private_users, private_ipc;
    bool protect_kernel_tunables, protect_kernel_modules, protect_kernel_logs, protect_clock,
        protect_control_groups;
    ProtectSystem protect_system;
    ProtectHome protect_home;
    bool protect_hostname, mount_apivfs, dynamic_user, remove_ipc;
    bool memory_deny_write_execute, restrict_realtime, restrict_suid_sgid, lock_personality;
    unsigned long personality;
    unsigned long restrict_namespaces; // those that may still be made; all bits: no restriction

    // The bit below turns the meaning of the set round. An empty allow list still counts as a
    // restriction for parameters::write(), while an empty deny list doesn't.
    Set *restrict_filesystems;
    bool restrict_filesystems_allow_list : 1;
    // The 1 is added because system call 0 exists (read() on x86-64) and would otherwise make a
    // null key.
    Hashmap *syscall_filter; // number + 1 → what happens
    Set *syscall_archs;
    int syscall_errno;
    bool syscall_allow_list : 1;
    Hashmap *syscall_log;
    bool syscall_log_allow_list : 1;
    Set *address_families;
    bool address_families_allow_list : 1;

    char *network_namespace_path, *ipc_namespace_path;

    ExecDirectory directories[_EXEC_DIRECTORY_TYPE_MAX];
    ExecPreserveMode runtime_directory_preserve_mode;
    usec_t timeout_clean_usec;

    Hashmap *set_credentials, *load_credentials; // by name
    Set *import_credentials;
    ImagePolicy *root_image_policy, *mount_image_policy, *extension_image_policy;
};

// What one start of a command adds. In the manager most fields are borrowed; the executor owns them all.
struct ExecParameters {
    RuntimeScope runtime_scope;
    char **environment;
    // Holds n_socket_fds + n_storage_fds entries. With 2 sockets and 1 stored descriptor, fds[0]
    // and fds[1] are the sockets and fds[2] is the stored one.
    int *fds; // sockets first, then stored descriptors
    char **fd_names;
    size_t n_socket_fds, n_storage_fds;
    ExecFlags flags;
    bool selinux_context_net;
    CGroupMask cgroup_supported;
    char *cgroup_path;
    uint64_t cgroup_id;
    // An entry may be null where a type has no prefix; the stream writes it as empty text.
    char **prefix; // by ExecDirectoryType
    char *received_credentials_directory, *received_encrypted_credentials_directory;
    char *confirm_spawn;
    bool shall_confirm_spawn;
    usec_t watchdog_usec;
    // Points to four descriptors. The stream carries them only when all four are open.
    int *idle_pipe;
    // 0 is a valid descriptor, so an unset field must be negative. These defaults apply only where
    // the record is initialized in C++, and not to memory that is merely zeroed.
    int stdin_fd = -EBADF, stdout_fd = -EBADF, stderr_fd = -EBADF;
    int exec_fd = -EBADF; // closed when the command has been executed
    char *notify_socket;
    OpenFile *open_files;
    char *fallback_smack_process_label;
    char **files_env;
    int user_lookup_fd = -EBADF, bpf_outer_map_fd = -EBADF;
    char *unit_id;
    cv_id128_t invocation_id;
    // 32 hexadecimal digits and the terminating zero. The reader of the stream fills it from
    // invocation_id, so that the two agree.
    char invocation_id_string[33];
};

struct ExecRuntime {
    ExecSharedRuntime *shared;
    DynamicCreds *dynamic_creds;
    char *ephemeral_copy;
    // Has no default, so whoever makes a runtime must set both ends to a negative value; zeroed
    // memory would name descriptor 0 twice.
    int ephemeral_storage_socket[2];
};

CV_API_BEGIN
void exec_context_init(ExecContext *c);
void exec_context_done(ExecContext *c);
void exec_context_free_log_extra_fields(ExecContext *c);

// The arguments must end with a null pointer. A plain 0 won't do, as it is passed as an int where
// a pointer is read.
int exec_command_set(ExecCommand *c, const char *path, ...) __attribute__((sentinel));
int exec_command_append(ExecCommand *c, const char *argument, ...) __attribute__((sentinel));
void exec_command_append_list(ExecCommand **list, ExecCommand *e);
void exec_command_done(ExecCommand *c);
// Takes n commands that lie side by side, whereas the functions with ExecCommand ** and a count
// take n heads of lists.
void exec_command_done_array(ExecCommand *c, size_t n);
ExecCommand *exec_command_free_list(ExecCommand *c);
void exec_command_free_array(ExecCommand **lists, size_t n);
void exec_command_reset_status_array(ExecCommand *c, size_t n);
void exec_command_reset_status_list_array(ExecCommand **lists, size_t n);

void exec_status_start(ExecStatus *s, pid_t pid);
void exec_status_exit(ExecStatus *s, const ExecContext *context, pid_t pid, int code, int status);
void exec_status_reset(ExecStatus *s);

void exec_params_shallow_clear(ExecParameters *p);
void exec_params_deep_clear(ExecParameters *p);

int exec_runtime_make(const Unit *unit, const ExecContext *context, ExecSharedRuntime *shared,
                      DynamicCreds *creds, ExecRuntime **ret);
ExecRuntime *exec_runtime_free(ExecRuntime *rt);
ExecRuntime *exec_runtime_destroy(ExecRuntime *rt);
void exec_runtime_clear(ExecRuntime *rt);

int exec_directory_add(ExecDirectory *d, const char *path, const char *symlink);
void exec_directory_sort(ExecDirectory *d);
void exec_directory_done(ExecDirectory *d);

DECLARE_NAMES(exec_input, ExecInput);
DECLARE_NAMES(exec_output, ExecOutput);
DECLARE_NAMES(exec_utmp_mode, ExecUtmpMode);
DECLARE_NAMES(exec_preserve_mode, ExecPreserveMode);
DECLARE_NAMES(exec_keyring_mode, ExecKeyringMode);
DECLARE_NAMES(exec_directory_type, ExecDirectoryType);
DECLARE_NAMES(exec_directory_type_symlink, ExecDirectoryType);
DECLARE_NAMES(exec_directory_type_mode, ExecDirectoryType);
// These names are part of the stream: write_prefixes() puts them into its keys and read_prefix()
// looks them up, so manager and executor must share them.
DECLARE_NAMES(exec_resource_type, ExecDirectoryType);
ExecCleanMask exec_clean_mask_from_string(const char *s);
CV_API_END

bool exec_runtime_begin_copies(void); // of roots; false: some of this boot may be in use
void remove_tree_later(char *path);   // takes the text; the tree disappears in the background
