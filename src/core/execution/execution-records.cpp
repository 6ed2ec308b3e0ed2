/*
 * Sets up, copies, resets and frees the records that describe how a unit runs its commands: its
 * settings, command lines, exit statuses, per-start parameters, runtime objects and directory
 * lists. A settings record goes through exec_context_init before use and exec_context_done at the
 * end, and the latter hands its directory lists to exec_directory_done. The records own their
 * strings and arrays as malloc'd memory, so new values are built in owning locals and released
 * into a record only once nothing more can fail. Runtime objects also own a socket pair and the
 * path of a temporary root copy on disk, which is deleted in the background when the object is
 * freed.
 */
#include "core/execution/execution-records.h"

#include "basic/files/directory-entries.h"
#include "basic/files/directory-making.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/process/background-work.h"
#include "basic/process/child-process.h"
#include "basic/process/io-priority.h"
#include "basic/text/paths.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/shared-runtime.h"
#include "core/execution/short-names.h"
#include "core/execution/system-call-actions.h"
#include "core/execution/unit-credentials.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/config/open-file-entries.h"
#include "shared/images/image-policy.h"
#include "shared/machine/login-records.h"
#include "shared/process/background-tasks.h"

#include <algorithm>
#include <limits.h>
#include <stdarg.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

// Shared by exec_context_init and exec_directory_done, so a cleared list has the same mode as a
// fresh one.
static constexpr mode_t DIRECTORY_MODE = 0755;

static constexpr NameTable<ExecInput, _EXEC_INPUT_MAX> inputs{{
    {EXEC_INPUT_NULL, "null"},
    {EXEC_INPUT_TTY, "tty"},
    {EXEC_INPUT_TTY_FORCE, "tty-force"},
    {EXEC_INPUT_TTY_FAIL, "tty-fail"},
    {EXEC_INPUT_SOCKET, "socket"},
    {EXEC_INPUT_NAMED_FD, "fd"},
    {EXEC_INPUT_DATA, "data"},
    {EXEC_INPUT_FILE, "file"},
}};
DEFINE_NAMES(exec_input, ExecInput, inputs);

static constexpr NameTable<ExecOutput, _EXEC_OUTPUT_MAX> outputs{{
    {EXEC_OUTPUT_INHERIT, "inherit"},
    {EXEC_OUTPUT_NULL, "null"},
    {EXEC_OUTPUT_TTY, "tty"},
    {EXEC_OUTPUT_KMSG, "kmsg"},
    {EXEC_OUTPUT_KMSG_AND_CONSOLE, "kmsg+console"},
    {EXEC_OUTPUT_JOURNAL, "journal"},
    {EXEC_OUTPUT_JOURNAL_AND_CONSOLE, "journal+console"},
    {EXEC_OUTPUT_SOCKET, "socket"},
    {EXEC_OUTPUT_NAMED_FD, "fd"},
    {EXEC_OUTPUT_FILE, "file"},
    {EXEC_OUTPUT_FILE_APPEND, "append"},
    {EXEC_OUTPUT_FILE_TRUNCATE, "truncate"},
}};
DEFINE_NAMES(exec_output, ExecOutput, outputs);

static constexpr NameTable<ExecUtmpMode, _EXEC_UTMP_MODE_MAX> utmp_modes{{
    {EXEC_UTMP_INIT, "init"},
    {EXEC_UTMP_LOGIN, "login"},
    {EXEC_UTMP_USER, "user"},
}};
DEFINE_NAMES(exec_utmp_mode, ExecUtmpMode, utmp_modes);

static constexpr NameTable<ExecPreserveMode, _EXEC_PRESERVE_MODE_MAX> preserve_modes{{
    {EXEC_PRESERVE_NO, "no"},
    {EXEC_PRESERVE_YES, "yes"},
    {EXEC_PRESERVE_RESTART, "restart"},
}};
DEFINE_NAMES_OR_BOOLEAN(exec_preserve_mode, ExecPreserveMode, preserve_modes, EXEC_PRESERVE_YES);

static constexpr NameTable<ExecKeyringMode, _EXEC_KEYRING_MODE_MAX> keyring_modes{{
    {EXEC_KEYRING_INHERIT, "inherit"},
    {EXEC_KEYRING_PRIVATE, "private"},
    {EXEC_KEYRING_SHARED, "shared"},
}};
DEFINE_NAMES(exec_keyring_mode, ExecKeyringMode, keyring_modes);

// The settings of each kind of directory, and its name as a resource that can be cleaned.
#define DIRECTORY_NAMES(suffix)                                                                              \
    {                                                                                                        \
        {                                                                                                    \
            {EXEC_DIRECTORY_RUNTIME, "RuntimeDirectory" suffix},                                             \
                {EXEC_DIRECTORY_STATE, "StateDirectory" suffix},                                             \
                {EXEC_DIRECTORY_CACHE, "CacheDirectory" suffix},                                             \
                {EXEC_DIRECTORY_LOGS, "LogsDirectory" suffix},                                               \
                {EXEC_DIRECTORY_CONFIGURATION, "ConfigurationDirectory" suffix},                             \
        }                                                                                                    \
    }
using DirectoryNames = NameTable<ExecDirectoryType, _EXEC_DIRECTORY_TYPE_MAX>;
// One enum gets four sets of names. EXEC_DIRECTORY_STATE, for instance, is "StateDirectory",
// "StateDirectorySymlink" and "StateDirectoryMode" as a setting, the suffix being joined on as an
// adjacent literal, and "state" as a resource to clean.
static constexpr DirectoryNames directory_settings DIRECTORY_NAMES("");
static constexpr DirectoryNames directory_links DIRECTORY_NAMES("Symlink");
static constexpr DirectoryNames directory_modes DIRECTORY_NAMES("Mode");
static constexpr DirectoryNames resources{{
    {EXEC_DIRECTORY_RUNTIME, "runtime"},
    {EXEC_DIRECTORY_STATE, "state"},
    {EXEC_DIRECTORY_CACHE, "cache"},
    {EXEC_DIRECTORY_LOGS, "logs"},
    {EXEC_DIRECTORY_CONFIGURATION, "configuration"},
}};
DEFINE_NAMES(exec_directory_type, ExecDirectoryType, directory_settings);
DEFINE_NAMES(exec_directory_type_symlink, ExecDirectoryType, directory_links);
DEFINE_NAMES(exec_directory_type_mode, ExecDirectoryType, directory_modes);
DEFINE_NAMES(exec_resource_type, ExecDirectoryType, resources);

// Turns one word into a mask. "all" and "fdstore" are no directory types, so they are matched
// before the table is asked. A directory type becomes the single bit at its enum position, so a
// type with value 1 gives 1u << 1 = 2. An unknown word has a negative type, which must be caught
// before the shift.
ExecCleanMask exec_clean_mask_from_string(const char *s) {
    check(s);
    if (streq(s, "all"))
        return EXEC_CLEAN_ALL;
    if (streq(s, "fdstore"))
        return EXEC_CLEAN_FDSTORE;
    const ExecDirectoryType type = exec_resource_type_from_string(s);
    return type < 0 ? _EXEC_CLEAN_MASK_INVALID : static_cast<ExecCleanMask>(1u << type);
}

// ---- Settings ----

void exec_context_init(ExecContext *c) {
    check(c);
    *c = {};
    // Masks out writing for group and others: a file asked for with 0666 comes out as 0644.
    c->umask = 0022;
    c->ioprio = io_priority(IO_CLASS_BEST_EFFORT, IO_LEVEL_NORMAL);
    c->timer_slack_nsec = NSEC_INFINITY;
    c->tty_rows = c->tty_cols = UINT_MAX;
    c->ignore_sigpipe = true;
    // Neither 0 nor 1, so "not configured" stays distinct from an explicit no or yes;
    // private_mounts and memory_ksm below do the same.
    c->set_login_environment = -1;
    c->capability_bounding_set = UINT64_MAX;
    // Facility and level share one number: LOG_DAEMON is 24 and LOG_INFO is 6, which gives 30.
    c->syslog_priority = LOG_DAEMON | LOG_INFO;
    c->syslog_level_prefix = true;
    // Zero would not do for "no limit set", because it is a real level, LOG_EMERG.
    c->log_level_max = -1;
    c->private_mounts = c->memory_ksm = -1;
    c->personality = 0xffffffffUL;
    c->restrict_namespaces = ULONG_MAX;
    c->syscall_errno = SECCOMP_ERRNO_KILL;
    c->timeout_clean_usec = USEC_INFINITY;
    for (ExecDirectory &d : c->directories)
        d.mode = DIRECTORY_MODE;
}

// Takes the pointer by reference, so the caller's own field becomes null and a second call frees
// nothing.
template <typename T> static void free_and_clear(T *&block) {
    free(block);
    block = nullptr;
}
// For a char ** this overload wins over the template. The template would free just the array and
// leak the strings in it.
static void free_and_clear(char **&vector) { vector = strv_free(vector); }

// Each field owns the buffer behind iov_base, so those go before the array. The count drops to
// zero with it, which lets exec_context_done run this again without walking a null array.
void exec_context_free_log_extra_fields(ExecContext *c) {
    check(c);
    for (size_t i = 0; i < c->n_log_extra_fields; i++)
        free(c->log_extra_fields[i].iov_base);
    free_and_clear(c->log_extra_fields);
    c->n_log_extra_fields = 0;
}

// Frees what the record owns but not the record itself. Pointers and their counts are cleared
// together, so a repeated call finds nothing left. Plain values such as umask mostly keep their
// setting; exec_context_init has to run before the record is used as a new one.
void exec_context_done(ExecContext *c) {
    check(c);
    // The lists hold addresses of the fields, not their values, so that clearing reaches the
    // record. A new owning field must be added to the list of its kind or it leaks.
    for (char ***vector :
         {&c->environment, &c->environment_files, &c->pass_environment, &c->unset_environment,
          &c->supplementary_groups, &c->read_write_paths, &c->read_only_paths, &c->inaccessible_paths,
          &c->exec_paths, &c->no_exec_paths, &c->exec_search_path, &c->extension_directories})
        free_and_clear(*vector);
    for (char **text :
         {&c->working_directory, &c->root_directory, &c->root_image, &c->root_verity, &c->root_hash_path,
          &c->root_hash_sig_path, &c->tty_path, &c->syslog_identifier, &c->user, &c->group, &c->pam_name,
          &c->utmp_id, &c->selinux_context, &c->apparmor_profile, &c->smack_process_label, &c->log_namespace,
          &c->network_namespace_path, &c->ipc_namespace_path})
        free_and_clear(*text);
    for (rlimit *&limit : c->rlimit)
        free_and_clear(limit);
    for (char *&name : c->stdio_fdname)
        free_and_clear(name);
    for (char *&file : c->stdio_file)
        free_and_clear(file);

    free_and_clear(c->root_hash);
    free_and_clear(c->root_hash_sig);
    free_and_clear(c->stdin_data);
    c->root_hash_size = c->root_hash_sig_size = c->stdin_data_size = 0;

    c->root_image_options = mount_options_free_all(c->root_image_options);
    bind_mount_free_many(c->bind_mounts, c->n_bind_mounts);
    temporary_filesystem_free_many(c->temporary_filesystems, c->n_temporary_filesystems);
    c->bind_mounts = nullptr;
    c->temporary_filesystems = nullptr;
    // The two calls above get the counts by name next to the arrays, so pointers and counts are
    // reset here by hand, whereas mount_image_free_many is given the address of the count.
    c->n_bind_mounts = c->n_temporary_filesystems = 0;
    c->mount_images = mount_image_free_many(c->mount_images, &c->n_mount_images);
    c->extension_images = mount_image_free_many(c->extension_images, &c->n_extension_images);

    cpu_set_reset(&c->cpu_affinity);
    numa_policy_reset(&c->numa_policy);

    exec_context_free_log_extra_fields(c);
    c->log_ratelimit_interval_usec = 0;
    c->log_ratelimit_burst = 0;
    c->log_level_max = -1;

    for (Set **set :
         {&c->log_filter_allowed_patterns, &c->log_filter_denied_patterns, &c->restrict_filesystems,
          &c->syscall_archs, &c->address_families, &c->import_credentials})
        *set = set_free(*set);
    for (Hashmap **map : {&c->syscall_filter, &c->syscall_log, &c->set_credentials, &c->load_credentials})
        *map = hashmap_free(*map);

    for (ExecDirectory &d : c->directories)
        exec_directory_done(&d);
    for (ImagePolicy **policy : {&c->root_image_policy, &c->mount_image_policy, &c->extension_image_policy})
        free_and_clear(*policy);
}

// ---- Command lines ----

// The words of an argument list that NULL ends, behind those of the vector.
static int extend_with_arguments(OwnedStrings &argv, const char *first, va_list more) {
    for (const char *word = first; word; word = va_arg(more, const char *))
        TRY(strv_extend(InOut(argv), word));
    return 0;
}

// Replaces path and arguments, with path also becoming argv[0]. Both copies are finished before
// the old values are freed, so a failure leaves the command as it was, and path may even point
// into the command's present strings.
int exec_command_set(ExecCommand *c, const char *path, ...) {
    check(c);
    check(path);
    OwnedStrings argv;
    va_list more;
    va_start(more, path);
    // Kept in a variable rather than tested at once, because TRY would return before va_end has
    // run.
    const int result = extend_with_arguments(argv, path, more);
    va_end(more);
    TRY(result);
    OwnedString path_copy(TRY_NEW(strdup(path)));
    free(c->path);
    strv_free(c->argv);
    c->path = path_copy.release();
    c->argv = argv.release();
    return 0;
}

// Adds words behind the present arguments and leaves c->path alone. They are gathered in a list of
// their own first, so running out of memory while collecting them does not change the command.
int exec_command_append(ExecCommand *c, const char *argument, ...) {
    check(c);
    check(argument);
    OwnedStrings added;
    va_list more;
    va_start(more, argument);
    const int result = extend_with_arguments(added, argument, more);
    va_end(more);
    TRY(result);
    TRY(strv_extend_strv(&c->argv, added.get(), false));
    return 0;
}

// The list head may change when the list is empty, hence the double pointer. A list that goes to
// exec_command_free_list must hold malloc'd commands, as that calls free() on each.
void exec_command_append_list(ExecCommand **list, ExecCommand *e) {
    check(list);
    check(e);
    list_append<&ExecCommand::command>(*list, e);
}

// Leaves the command itself, its list links and its exit status in place, so it also suits
// commands embedded in an array.
void exec_command_done(ExecCommand *c) {
    check(c);
    free_and_clear(c->path);
    free_and_clear(c->argv);
}

void exec_command_done_array(ExecCommand *c, size_t n) {
    for (size_t i = 0; i < n; i++)
        exec_command_done(c + i);
}

// Returns null so that callers can clear their head pointer in the same statement, as
// exec_command_free_array does.
ExecCommand *exec_command_free_list(ExecCommand *c) {
    // The body frees the item it stands on, so the iteration has to fetch the successor
    // beforehand.
    for (ExecCommand *item : each_in_list<&ExecCommand::command>(c)) {
        exec_command_done(item);
        free(item);
    }
    return nullptr;
}

// Frees the n lists and nulls their heads; the array of heads remains the caller's.
void exec_command_free_array(ExecCommand **lists, size_t n) {
    for (size_t i = 0; i < n; i++)
        lists[i] = exec_command_free_list(lists[i]);
}

// ---- How commands ended ----

void exec_command_reset_status_array(ExecCommand *c, size_t n) {
    for (size_t i = 0; i < n; i++)
        exec_status_reset(&c[i].exec_status);
}

void exec_command_reset_status_list_array(ExecCommand **lists, size_t n) {
    for (size_t i = 0; i < n; i++)
        for (ExecCommand *c : each_in_list<&ExecCommand::command>(lists[i]))
            exec_status_reset(&c->exec_status);
}

// Replaces the whole record, so the exit time, code and status of an earlier run can't be taken
// for this one's.
void exec_status_start(ExecStatus *s, pid_t pid) {
    check(s);
    *s = {.pid = pid};
    dual_timestamp_now(&s->start_timestamp);
}

// Whoever may read the records of logins can lock them, and the manager can't wait for that.
static void record_end_of_login(const char *id, pid_t pid, int code, int status) {
    // Zero means this is the child. The parent returns here, and so does a failed fork, in which
    // case the login record is simply not updated.
    if (safe_fork("(cv-utmp)", FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_DETACH, nullptr) != 0)
        return;
    (void) utmp_put_dead_process(id, pid, code, status);
    // The child must end here, since returning would let a second copy of the manager run on.
    // _exit also skips the exit handlers and buffered output inherited from the parent.
    _exit(EXIT_SUCCESS);
}

// For the pid given to exec_status_start the start time is kept. For a different pid the record is
// wiped first, so that the end of one process is never paired with the start of another.
void exec_status_exit(ExecStatus *s, const ExecContext *context, pid_t pid, int code, int status) {
    check(s);
    if (s->pid != pid)
        *s = {.pid = pid};
    dual_timestamp_now(&s->exit_timestamp);
    s->code = code;
    s->status = status;
    if (context && context->utmp_id)
        record_end_of_login(context->utmp_id, pid, code, status);
}

void exec_status_reset(ExecStatus *s) {
    check(s);
    *s = {};
}

// ---- What one start adds ----

void exec_params_shallow_clear(ExecParameters *p) {
    if (!p)
        return;
    free_and_clear(p->environment);
    free_and_clear(p->fd_names);
    free_and_clear(p->files_env);
    free_and_clear(p->fds);
    free_and_clear(p->unit_id);
    free_and_clear(p->confirm_spawn);
    p->exec_fd = safe_close(p->exec_fd);
    p->user_lookup_fd = p->bpf_outer_map_fd = -EBADF;
    p->invocation_id = {};
    p->invocation_id_string[0] = 0;
}

// Also closes the passed descriptors and frees the strings that the shallow variant leaves alone,
// then finishes with that variant. The descriptors must be closed first, because the shallow step
// frees the array that lists them.
void exec_params_deep_clear(ExecParameters *p) {
    if (!p)
        return;
    // The counts are not reset by either clearing function, so it is the null array that tells a
    // repeated call to skip this.
    if (p->fds)
        close_many_unset(p->fds, p->n_socket_fds + p->n_storage_fds);
    if (p->prefix)
        for (size_t type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++)
            free(p->prefix[type]);
    // The cast selects the template, which frees just the array. The overload for string lists
    // would walk the entries again, and they have been freed above; the array is sized by
    // directory type, so it is looped over by count.
    free_and_clear(reinterpret_cast<void *&>(p->prefix));
    for (char **text :
         {&p->cgroup_path, &p->received_credentials_directory, &p->received_encrypted_credentials_directory,
          &p->notify_socket, &p->fallback_smack_process_label})
        free_and_clear(*text);
    if (p->idle_pipe)
        close_many_and_free(p->idle_pipe, 4);
    p->idle_pipe = nullptr;
    for (int *fd : {&p->stdin_fd, &p->stdout_fd, &p->stderr_fd})
        *fd = safe_close(*fd);
    open_file_free_many(&p->open_files);
    exec_params_shallow_clear(p);
}

// ---- What the processes of a unit share ----

// The placeholder for directories that can't be made always stays. What waits in the background gets lost
// when the machine goes off, so that is only for want of processes.
void remove_tree_later(char *path) {
    constexpr RemoveFlags flags = REMOVE_TOP | REMOVE_ON_DISK | REMOVE_SUBVOLUMES;
    if (path && !path_equal(path, "/run/corvane/empty")) {
        log_debug("Spawning process to nuke '%s'", path);
        if (asynchronous_rm_rf(path, flags) < 0)
            run_in_background(
                [](const void *tree) { (void) rm_rf_at(AT_FDCWD, static_cast<const char *>(tree), flags); },
                path, strlen(path) + 1);
    }
    free(path);
}

// Uses mkdir as an atomic once-per-boot marker: /run starts empty at boot, so the first call
// succeeds and later ones fail with EEXIST. Any other error also yields false, and the cleaning is
// then skipped.
bool exec_runtime_begin_copies(void) { return mkdir("/run/corvane/ephemeral-trees", 0700) >= 0; }

// A power cut leaves those of the last boot behind.
static void remove_old_copies(const char *trees) {
    if (!exec_runtime_begin_copies())
        return;
    const OwnedDirectory directory(opendir(trees));
    // A directory that can't be opened just ends the loop. A failed path_join passes null on,
    // which remove_tree_later ignores.
    while (const dirent *entry = directory ? readdir_no_dot(directory.get()) : nullptr)
        remove_tree_later(path_join(trees, entry->d_name).release());
}

// Returns 1 with a new object, 0 with *ret null when there is nothing to hold, or a negative
// error. The object takes over shared and creds only on success; after an error they still belong
// to the caller and *ret is untouched.
int exec_runtime_make(const Unit *unit, const ExecContext *context, ExecSharedRuntime *shared,
                      DynamicCreds *creds, ExecRuntime **ret) {
    check(unit && unit->id);
    check(context);
    check(ret);
    // A temporary copy needs something to copy from, so the flag has no effect without a root
    // image or directory.
    const bool ephemeral = context->root_ephemeral && (context->root_image || context->root_directory);
    if (!shared && !creds && !ephemeral) {
        *ret = nullptr;
        return 0;
    }

    OwnedString copy;
    OwnedFdPair sockets;
    if (ephemeral) {
        static constexpr char trees[] = "/var/lib/corvane/ephemeral-trees";
        TRY(mkdir_p(trees, 0755));
        // Has to come before the new name is chosen, as it removes everything found in the
        // directory.
        remove_old_copies(trees);
        // Leaves room for the 18 characters of the temporary name's decoration: with NAME_MAX at
        // 255, the unit's name may take 237.
        const OwnedString name = TRY_NEW(shorten_name(unit->id, NAME_MAX - strlen(".#0123456789abcdef")));
        TRY(tempfn_random_child(trees, name.get(), Out(copy)));
        if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, sockets.fds) < 0)
            return -errno;
    }
    ExecRuntime *rt = TRY_NEW(allocate_zeroed<ExecRuntime>());
    *rt = {shared, creds, copy.release(), {sockets.fds[0], sockets.fds[1]}};
    // The object owns the descriptors now; without this the local pair would close them on return.
    sockets.fds[0] = sockets.fds[1] = -EBADF;
    *ret = rt;
    return 1;
}

// Gives up one reference each to the shared parts and deletes the root copy from disk. The path
// needs no free here because remove_tree_later takes it.
ExecRuntime *exec_runtime_free(ExecRuntime *rt) {
    if (!rt)
        return nullptr;
    exec_shared_runtime_unref(rt->shared);
    dynamic_creds_unref(rt->dynamic_creds);
    remove_tree_later(rt->ephemeral_copy);
    safe_close_pair(rt->ephemeral_storage_socket);
    free(rt);
    return nullptr;
}

// Differs from exec_runtime_free in destroying the shared parts instead of just dropping a
// reference. The results are stored back so that the final free doesn't work with pointers already
// given up.
ExecRuntime *exec_runtime_destroy(ExecRuntime *rt) {
    if (!rt)
        return nullptr;
    rt->shared = exec_shared_runtime_destroy(rt->shared);
    rt->dynamic_creds = dynamic_creds_destroy(rt->dynamic_creds);
    return exec_runtime_free(rt);
}

// Closes the sockets and forgets the copy's path without deleting the tree. The object, its shared
// runtime and its credentials stay.
void exec_runtime_clear(ExecRuntime *rt) {
    if (!rt)
        return;
    safe_close_pair(rt->ephemeral_storage_socket);
    free_and_clear(rt->ephemeral_copy);
}

// ---- Directories ----

int exec_directory_add(ExecDirectory *d, const char *path, const char *symlink) {
    check(d);
    check(path);
    for (size_t i = 0; i < d->n_items; i++)
        if (path_equal(d->items[i].path, path))
            return symlink ? strv_extend(&d->items[i].symlinks, symlink) : 0;

    OwnedString path_copy(TRY_NEW(strdup(path)));
    OwnedStrings links;
    if (symlink)
        TRY(strv_extend(InOut(links), symlink));
    // The item only borrows the two pointers until the append has succeeded. If it fails, the
    // locals still own and free them; releasing earlier would leak.
    TRY_NEW(greedy_append(d->items, d->n_items, ExecDirectoryItem{path_copy.get(), links.get(), false}));
    (void) path_copy.release();
    (void) links.release();
    return 1;
}

// Orders the items so that parents precede their children, then marks those lying below another
// item. For "a", "a/b" and "c", just "a/b" gets only_create. Run it after the last
// exec_directory_add, which appends unsorted and unmarked items.
void exec_directory_sort(ExecDirectory *d) {
    check(d);
    std::sort(d->items, d->items + d->n_items, [](const ExecDirectoryItem &a, const ExecDirectoryItem &b) {
        return path_compare(a.path, b.path) < 0;
    });
    for (size_t i = 1; i < d->n_items; i++)
        for (size_t j = 0; j < i && !d->items[i].only_create; j++)
            d->items[i].only_create = path_startswith(d->items[i].path, d->items[j].path);
}

// Empties the list but not the struct around it, and puts the default mode back, so the list can
// be filled again.
void exec_directory_done(ExecDirectory *d) {
    check(d);
    for (size_t i = 0; i < d->n_items; i++) {
        free(d->items[i].path);
        strv_free(d->items[i].symlinks);
    }
    free_and_clear(d->items);
    d->n_items = 0;
    d->mode = DIRECTORY_MODE;
}
