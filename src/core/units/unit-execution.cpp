/*
 * Prepares what a unit's processes need and takes it down again: the identifier of the run, the
 * runtime that is shared or made for it, the parameters for execution, and references to its user
 * and group. unit_prepare_exec sets up the control group and the runtime, and unit_set_exec_params
 * copies the resulting state into the parameters, including the invocation identifier, which must
 * be set by then. Runtime state is written out and read back so that it survives a reload. The
 * rest forks helpers into the unit's group and checks places to mount on.
 */
#include "core/units/unit-execution.h"

#include "basic/files/directory-entries.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log-records.h"
#include "basic/process/child-process.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/users/user-identity.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/control-groups/socket-programs.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/execution-queries.h"
#include "core/execution/shared-runtime.h"
#include "core/execution/unit-credentials.h"
#include "core/manager/id-references.h"
#include "core/manager/run-time-settings.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-state-files.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/collections/descriptor-set.h"
#include "shared/machine/control-group-making.h"
#include "shared/packet-filter/firewall-context.h"
#include "shared/process/exit-codes.h"
#include "shared/state/state-lines.h"

#include <fcntl.h>
#include <span>
#include <string.h>
#include <unistd.h>

// ---- The identifier of one run ----

static void clear_invocation_id(Unit *u) {
    // The number and its text form are two copies of the same thing and change together.
    u->invocation_id = CV_ID128_NULL;
    u->invocation_id_string[0] = 0;
}

// Afterwards the unit has the new identifier or, after a failure, none: the old one is gone either
// way. A null identifier just takes the unit out of the table, and the one it already has changes
// nothing.
int unit_set_invocation_id(Unit *u, cv_id128_t id) {
    if (cv_id128_equal(u->invocation_id, id))
        return 0;
    // The table's key is the unit's field: it leaves the table before it changes.
    if (!cv_id128_is_null(u->invocation_id))
        hashmap_remove_value(u->manager->units_by_invocation_id, &u->invocation_id, u);
    clear_invocation_id(u);
    if (cv_id128_is_null(id))
        return 0;

    // The table compares through the address of this field, so it must be filled before the unit
    // is put in.
    u->invocation_id = id;
    cv_id128_to_string(id, u->invocation_id_string);
    const int r =
        hashmap_ensure_put(&u->manager->units_by_invocation_id, &id128_hash_ops, &u->invocation_id, u);
    // A unit that isn't in the table must not show an identifier, or the next change would try to
    // remove an entry that doesn't exist.
    if (r < 0)
        clear_invocation_id(u);
    return r < 0 ? r : 0;
}

int unit_acquire_invocation_id(Unit *u) {
    cv_id128_t id;
    int r = cv_id128_randomize(&id);
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to generate invocation ID for unit: %m");
    r = unit_set_invocation_id(u, id);
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to set invocation ID for unit: %m");
    unit_unlink_state_files(u); // a direct restart leaves those of the run before
    unit_add_to_dbus_queue(u);
    return 0;
}

// The system manager has a fixed directory, a user's manager one below that user's runtime
// directory. The caller frees the path.
int unit_get_invocation_path(Unit *u, char **ret) {
    if (MANAGER_IS_SYSTEM(u->manager)) {
        *ret = TRY_NEW(strjoin("/run/corvane/units/invocation:", u->id)).release();
        return 0;
    }
    const OwnedString suffix = TRY_NEW(strjoin("/corvane/units/invocation:", u->id));
    return xdg_user_runtime_dir(ret, suffix.get());
}

// ---- Before a command starts ----

static int join_shared_runtime(Unit *u, const ExecContext *c, ExecSharedRuntime **ret) {
    // The state of older managers doesn't say what a unit shares: it goes on with its own.
    if (MANAGER_IS_RELOADING(u->manager) &&
        TRY(exec_shared_runtime_acquire(u->manager, c, u->id, false, ret)) > 0)
        return 1;
    // Looks for a runtime that a partner already has, without making one. The set is transitive,
    // so a partner of a partner counts too. The first one found ends the search with 1; 0 tells
    // the caller to make its own.
    OwnedSet partners;
    TRY(unit_get_transitive_dependency_set(u, UNIT_ATOM_JOINS_NAMESPACE_OF, Out(partners)));
    for (const Unit *other : values<Unit>(partners.get())) {
        const ExecRuntime *known = unit_get_exec_runtime(other); // perhaps begun by one that is gone
        // The identifier needn't be the partner's name. If a.service began the runtime and
        // b.service joined it, a third unit that finds b.service must ask for "a.service".
        const char *id = known && known->shared ? known->shared->id : other->id;
        if (TRY(exec_shared_runtime_acquire(u->manager, c, id, false, ret)) > 0)
            return 1;
    }
    return 0;
}

// The table of the unit's type says how many bytes into the unit its runtime pointer lies. Zero
// means that the type has no such field.
static ExecRuntime **runtime_of(Unit *u) {
    const size_t offset = UNIT_VTABLE(u)->exec_runtime_offset;
    return offset > 0 ? reinterpret_cast<ExecRuntime **>(reinterpret_cast<char *>(u) + offset) : nullptr;
}

// Makes the runtime, or adds the part that is missing from one that came through a reload. Until
// the end, new parts belong to local owners, so that an early return gives them up and leaves the
// unit's pointer as it was.
int unit_setup_exec_runtime(Unit *u) {
    const ExecContext *c = unit_get_exec_context(u);
    ExecRuntime **runtime = runtime_of(u);
    check(runtime && c);
    ExecRuntime *const known = *runtime; // after a reload, with a part only
    if (known && known->shared)
        TRY(exec_shared_runtime_complete(known->shared, c)); // the settings may have changed
    // Nothing is left to do if there are dynamic credentials, or if there is a shared part and the
    // settings ask for no dynamic user.
    if (known && (known->dynamic_creds || (known->shared && !c->dynamic_user)))
        return 0;

    ExecSharedRuntime *shared = nullptr;
    // The guard refers to the variable and not to its value now, so it sees what is acquired
    // further down.
    OnExit drop_shared([&] { // with new directories; those of processes that outlived a reload stay
        (MANAGER_IS_RELOADING(u->manager) ? exec_shared_runtime_unref : exec_shared_runtime_destroy)(shared);
    });
    // The order of the tests matters: a known shared part is kept, then partners are asked, and
    // only when none has a runtime is one made under the unit's own name.
    if (!(known && known->shared) && TRY(join_shared_runtime(u, c, &shared)) == 0)
        TRY(exec_shared_runtime_acquire(u->manager, c, u->id, true, &shared));
    Owned<DynamicCreds, dynamic_creds_unref> credentials;
    if (c->dynamic_user)
        TRY(dynamic_creds_make(u->manager, c->user, c->group, Out(credentials)));
    if (known) {
        // If the shared part was known, the local one is still null, as the step above was
        // skipped. Otherwise the reference moves to the runtime, and the guard must be dismissed
        // or it would be given up as well.
        known->shared = known->shared ?: shared;
        drop_shared.dismiss();
        known->dynamic_creds = credentials.release();
        return 0;
    }
    // A failure returns from here with both owners still in charge. After success the runtime
    // holds what they held, so both let go.
    const int r = TRY(exec_runtime_make(u, c, shared, credentials.get(), runtime));
    drop_shared.dismiss();
    (void) credentials.release();
    return r;
}

void unit_serialize_runtime(const Unit *u, FILE *f, FDSet *fds) {
    const ExecRuntime *runtime = unit_get_exec_runtime(u);
    if (!runtime)
        return;
    // Names and partners may be others by then.
    if (runtime->shared)
        (void) serialize_item(f, "shared-runtime", runtime->shared->id);
    if (!runtime->ephemeral_copy)
        return;
    // The descriptors travel as duplicates in the set, and the line holds their numbers there, for
    // instance "5 6 /some/path". The path comes last because it may contain spaces. Unless both
    // duplicates were made the line is left out, as one end alone is of no use.
    const int *storage = runtime->ephemeral_storage_socket;
    const int copies[] = {fdset_put_dup(fds, storage[0]), fdset_put_dup(fds, storage[1])};
    if (copies[0] >= 0 && copies[1] >= 0)
        (void) serialize_item_format(f, "root-copy", "%i %i %s", copies[0], copies[1],
                                     runtime->ephemeral_copy);
}

static int get_or_make_runtime(Unit *u, ExecRuntime **ret) {
    ExecRuntime **runtime = runtime_of(u);
    if (!runtime)
        return -EINVAL;
    // The state may be read in any order, so whichever item comes first makes the runtime. The
    // descriptors start as -EBADF because zero would be a valid one.
    if (!*runtime) {
        *runtime = TRY_NEW(allocate_zeroed<ExecRuntime>());
        **runtime = {nullptr, nullptr, nullptr, {-EBADF, -EBADF}};
    }
    *ret = *runtime;
    return 0;
}

int unit_deserialize_shared_runtime(Unit *u, const char *id) {
    ExecRuntime *runtime;
    TRY(get_or_make_runtime(u, &runtime));
    // A second item for the same unit is refused, since it would overwrite a reference that is
    // still held.
    return runtime->shared ? -EINVAL
                           : exec_shared_runtime_acquire(u->manager, nullptr, id, false, &runtime->shared);
}

int unit_deserialize_root_copy(Unit *u, const char *value, FDSet *fds) {
    ExecRuntime *runtime;
    TRY(get_or_make_runtime(u, &runtime));
    if (runtime->ephemeral_copy)
        return -EINVAL;
    // Owns the descriptors until everything has been read, so that they are closed if a later step
    // fails.
    OwnedFdPair storage;
    for (int &fd : storage.fds) {
        OwnedString number;
        // Each call moves the text past the word it took. After two rounds "5 6 /some/path" has
        // become "/some/path", which is copied whole below.
        TRY(extract_first_word(&value, Out(number)));
        fd = TRY(deserialize_fd(fds, or_empty(number.get())));
    }
    (void) exec_runtime_begin_copies();
    runtime->ephemeral_copy = TRY_NEW(copy_text(or_empty(value))).release();
    // The runtime takes over the descriptors last, when nothing can fail any more.
    for (int end : {0, 1})
        runtime->ephemeral_storage_socket[end] = storage.release(end);
    return 0;
}

// The firewall programs and the runtime are required: without them the start fails. The control
// group is attempted but its result is dropped, so a unit can start where groups aren't available.
int unit_prepare_exec(Unit *u) {
    TRY(bpf_firewall_load_custom(u));
    (void) unit_realize_cgroup(u);
    // The request holds for one start. The counters are reset after the group has been realized,
    // so that there is something to reset.
    if (u->reset_accounting) {
        (void) unit_reset_accounting(u);
        u->reset_accounting = false;
    }
    unit_export_state_files(u);
    TRY(unit_setup_exec_runtime(u));
    return 0;
}

// Clears as well as sets: what the caller had in the flags doesn't survive if the condition is
// false.
static void set_flags(ExecFlags &flags, ExecFlags which, bool on) {
    flags = on ? flags | which : flags & ~which;
}

// Some containers have no groups. Where one can't be made for lack of room, whoever needs it fails.
static char *group_to_enter(const Unit *u) {
    return u->manager->pin_cgroupfs_fd >= 0 ? u->cgroup_path : nullptr;
}

// Fills in what comes from the manager and the unit; the caller's other fields stay. After a
// failure some fields are set already, so the caller must still clean up the parameters.
int unit_set_exec_params(Unit *u, ExecParameters *p) {
    Manager *m = u->manager;
    TRY(manager_get_effective_environment(m, &p->environment));
    p->runtime_scope = m->runtime_scope;

    const char *console = manager_get_confirm_spawn(m);
    if (console)
        p->confirm_spawn = TRY_NEW(strdup(console));
    p->shall_confirm_spawn = m->confirm_spawn;

    p->cgroup_supported = m->cgroup_supported;
    p->prefix = m->prefix;
    set_flags(p->flags, EXEC_PASS_LOG_UNIT | EXEC_CHOWN_DIRECTORIES, MANAGER_IS_SYSTEM(m));
    set_flags(p->flags, EXEC_CGROUP_DELEGATE, unit_cgroup_delegate(u));
    // Null tells the execution that there is no group to enter. Otherwise it is the unit's own
    // string and not a copy made here, unlike the unit's name below.
    p->cgroup_path = group_to_enter(u);
    p->cgroup_id = u->cgroup_id;
    p->received_credentials_directory = m->received_credentials_directory;
    p->received_encrypted_credentials_directory = m->received_encrypted_credentials_directory;
    p->fallback_smack_process_label = m->defaults.smack_process_label;
    // A descriptor that the parameters already have is kept, so filling them in twice doesn't open
    // another.
    if (m->restrict_fs && p->bpf_outer_map_fd < 0)
        p->bpf_outer_map_fd = TRY(lsm_bpf_map_restrict_fs_fd(u));
    p->user_lookup_fd = m->user_lookup_fds[1];

    p->invocation_id = u->invocation_id;
    strscpy(p->invocation_id_string, u->invocation_id_string);
    p->unit_id = TRY_NEW(strdup(u->id));
    return 0;
}

// The runtime directory goes only if the settings don't preserve it; the other two are removed in
// any case. The result is that of the last step alone.
int unit_destroy_runtime_data(Unit *u, const ExecContext *context) {
    if (context->runtime_directory_preserve_mode == EXEC_PRESERVE_NO)
        (void) exec_context_destroy_runtime_directory(context, u->manager->prefix[EXEC_DIRECTORY_RUNTIME]);
    (void) exec_context_destroy_credentials(u);
    return exec_context_destroy_mount_ns_dir(u);
}

// ---- The user and group that the processes run as ----

static void unit_modify_user_nft_set(Unit *u, bool add, NFTSetSource source, uint32_t id) {
    Manager *m = u->manager;
    const CGroupContext *c = unit_get_cgroup_context(u);
    // The firewall context is made when a unit first needs it and stays with the manager for later
    // calls. The tests before it keep it from being made for user managers or units without
    // control group settings.
    if (!MANAGER_IS_SYSTEM(m) || !c || (!m->fw_ctx && fw_ctx_new_full(&m->fw_ctx, false) < 0))
        return;
    for (const NFTSet &set : std::span(c->nft_set_context.sets, c->nft_set_context.n_sets)) {
        // A set is meant for one kind of number: a user's number must not get into a set for
        // groups.
        if (set.source != source)
            continue;
        const char *family = nfproto_to_string(set.nfproto);
        const int r =
            nft_set_element_modify_any(m->fw_ctx, add, set.nfproto, set.table, set.set, &id, sizeof id);
        if (r < 0)
            (void) log_unit_warning_errno(
                u, r, "Failed to %s NFT set: family %s, table %s, set %s, ID %u, ignoring: %m",
                add ? "add" : "delete", family, set.table, set.set, id);
        else
            log_unit_debug(u, "%s NFT set: family %s, table %s, set %s, ID %u", add ? "Added" : "Deleted",
                           family, set.table, set.set, id);
    }
}

// A user and a group are both numbers with the same mark for none.
static_assert(UID_INVALID == GID_INVALID);

// Returns 1 if a reference was taken, 0 if the unit held this one already, and -EBUSY if it holds
// another. With 1000 in the field, 1000 gives 0 and 1001 gives -EBUSY. The same code serves users
// and groups, with the matching field and function from the caller.
static int unit_ref_uid_internal(Unit *u, uint32_t *field, uint32_t id, bool clean_ipc,
                                 int (*take)(Manager *m, uint32_t id, bool clean_ipc)) {
    check(uid_is_valid(id));
    if (*field == id)
        return 0;
    if (uid_is_valid(*field))
        return -EBUSY;
    // The field is set after this succeeds, so a valid number in it stands for a reference that
    // must be given back.
    TRY(take(u->manager, id, clean_ipc));
    *field = id;
    return 1;
}

// Resetting the field makes a second call do nothing, so the reference isn't dropped twice.
static void unit_unref_uid_internal(Unit *u, uint32_t *field, bool destroy_now,
                                    void (*drop)(Manager *m, uint32_t id, bool destroy_now)) {
    if (uid_is_valid(*field))
        drop(u->manager, *field, destroy_now);
    *field = UID_INVALID;
}

static int take_references(Unit *u, uid_t uid, gid_t gid) {
    const ExecContext *c = unit_get_exec_context(u);
    const bool clean_ipc = c && c->remove_ipc;
    // Zero also stands for "not asked for", so a caller may pass a user, a group or both.
    int user = 0, group = 0;
    if (uid_is_valid(uid))
        user = TRY(unit_ref_uid_internal(u, &u->ref_uid, uid, clean_ipc, manager_ref_uid));
    if (gid_is_valid(gid))
        group = unit_ref_uid_internal(u, &u->ref_gid, gid, clean_ipc, manager_ref_gid);
    // Both or neither: without the group, the user's reference is given back, but only if this
    // call took it. One from before (user is 0) stays.
    if (group < 0 && user > 0)
        unit_unref_uid_internal(u, &u->ref_uid, false, manager_unref_uid);
    // Gives 1 if at least one reference is new, else 0.
    return group < 0 ? group : user || group;
}

int unit_ref_uid_gid(Unit *u, uid_t uid, gid_t gid) {
    const int r = take_references(u, uid, gid);
    if (r < 0)
        return log_unit_warning_errno(u, r, "Couldn't add UID/GID reference to unit, proceeding without: %m");
    if (uid_is_valid(uid))
        unit_modify_user_nft_set(u, true, NFT_SET_SOURCE_USER, uid);
    if (gid_is_valid(gid))
        unit_modify_user_nft_set(u, true, NFT_SET_SOURCE_GROUP, gid);
    return r;
}

// The packet filter's sets are changed first, as the number is read from the field that the next
// step resets.
void unit_unref_uid_gid(Unit *u, bool destroy_now) {
    if (uid_is_valid(u->ref_uid))
        unit_modify_user_nft_set(u, false, NFT_SET_SOURCE_USER, u->ref_uid);
    unit_unref_uid_internal(u, &u->ref_uid, destroy_now, manager_unref_uid);
    if (gid_is_valid(u->ref_gid))
        unit_modify_user_nft_set(u, false, NFT_SET_SOURCE_GROUP, u->ref_gid);
    unit_unref_uid_internal(u, &u->ref_gid, destroy_now, manager_unref_gid);
}

void unit_notify_user_lookup(Unit *u, uid_t uid, gid_t gid) {
    // Zero means that the unit held these references before, and then there is no change to
    // announce.
    if (unit_ref_uid_gid(u, uid, gid) > 0)
        unit_add_to_dbus_queue(u);
}

// ---- Processes that work for the unit without being a command of it ----

int unit_fork_helper_process(Unit *u, const char *name, PidRef *ret) {
    (void) unit_realize_cgroup(u);
    pid_t pid;
    // Returns twice, as fork does: 1 in the parent, with the child in ret, and 0 in the child,
    // which goes on below with its signals reset.
    if (TRY(safe_fork(name, FORK_REOPEN_LOG | FORK_DEATHSIG_SIGTERM, &pid)) > 0) {
        OwnedPidRef child;
        TRY(pidref_set_pid(&child, pid));
        *ret = child.release();
        return 1;
    }

    (void) default_signals(SIGSEGV, SIGILL, SIGFPE, SIGBUS, SIGQUIT, SIGABRT);
    (void) ignore_signals(SIGPIPE);
    if (const char *group = group_to_enter(u)) {
        // Process 0 is the caller, so the child moves itself before it does any work, and what it
        // uses is counted for the unit.
        const int r = cg_attach_everywhere(u->manager->cgroup_supported, group, 0, nullptr, nullptr);
        if (r < 0) {
            (void) log_unit_error_errno(u, r, "Failed to join unit cgroup %s: %m", *group ? group : "/");
            // Leaves without running the exit handlers and flushing the buffers that it inherited
            // from the manager.
            _exit(EXIT_CGROUP);
        }
    }
    return 0;
}

// A path that can't be removed doesn't spare the others; the exit status tells the parent that at
// least one is left.
[[noreturn]] static void remove_and_exit(strv_view paths) {
    int status = EXIT_SUCCESS;
    for (const char *path : each_string(paths)) {
        const int r = remove_unit_directory(path, REMOVE_TOP | REMOVE_ON_DISK | REMOVE_IGNORE_MISSING);
        if (r < 0) {
            (void) log_error_errno(r, "Failed to remove '%s': %m", path);
            status = EXIT_FAILURE;
        }
    }
    _exit(status);
}

int unit_fork_and_watch_rm_rf(Unit *u, char **paths, PidRef *ret) {
    OwnedPidRef helper;
    // The child never comes back from this call, so what follows runs in the parent alone.
    if (TRY(unit_fork_helper_process(u, "(cv-rmrf)", &helper)) == 0)
        remove_and_exit(const_cast<strv_view>(paths));
    // The caller gets the helper only if it is being watched, since nobody would notice its end
    // otherwise.
    TRY(unit_watch_pidref(u, &helper, true));
    *ret = helper.release();
    return 0;
}

// ---- Places to mount on ----

static constexpr const char mount_place_message[] = "MESSAGE_ID=1dee0369c7fc4736b7099b38ecb46ee7";

void unit_warn_if_dir_nonempty(Unit *u, const char *where) {
    // The check serves only a message, so the look at the disk is saved where a notice wouldn't be
    // logged.
    if (!unit_log_level_test(u, LOG_NOTICE))
        return;
    OwnedFd place;
    int empty = chase(where, nullptr, CHASE_TO_LOOK, nullptr, Out(place));
    if (empty >= 0)
        empty = dir_is_empty_at(place.get(), nullptr, false);
    // A missing place or one that isn't a directory has no entries that the mount could hide.
    if (empty > 0 || empty == -ENOTDIR || empty == -ENOENT)
        return;
    if (empty < 0)
        (void) log_unit_warning_errno(u, empty, "Failed to check directory %s: %m", where);
    else
        log_struct(LOG_NOTICE, mount_place_message, LOG_UNIT_FIELDS(u),
                   LOG_MESSAGE("%s: Directory %s to mount over is not empty, mounting anyway.", u->id, where),
                   "WHERE=%s", where);
}

// If /var/run is a link to /run, then /var/run/data leads to /run/data, which differs, and the
// result is -ELOOP. A place that doesn't exist yet is allowed. Errors on the way count as no
// objection, except for a file system that doesn't answer.
int unit_fail_if_noncanonical(Unit *u, const char *where) {
    OwnedString canonical;
    const int r = chase(where, nullptr, CHASE_NONEXISTENT | CHASE_TO_LOOK, Out(canonical), nullptr);
    if (r == -EHOSTDOWN)
        return log_unit_error_errno(u, r, "The file system on the way to %s doesn't answer.", where);
    if (r < 0) {
        (void) log_unit_debug_errno(u, r, "Failed to check %s for symlinks, ignoring: %m", where);
        return 0;
    }
    if (path_equal(where, canonical.get()))
        return 0;
    log_struct(LOG_ERR, mount_place_message, LOG_UNIT_FIELDS(u),
               LOG_MESSAGE("%s: Mount path %s is not canonical (contains a symlink).", u->id, where),
               "WHERE=%s", where);
    return -ELOOP;
}
