/*
 * Defines the mount unit type: its states and names, its loading, its dependencies and its entry
 * points for the manager. A mount can be described twice, by the kernel's table and by its unit
 * file; mount_parameters picks the kernel's account while the mount is listed. Loading completes
 * the settings, adds dependencies and then verifies the unit. mount_add_non_exec_dependencies
 * builds anew what follows from the parameters, on loading and again when the table changes or the
 * mount ends. States change through mount_set_state, which also forgets a command that is over.
 */
#include "core/unit-types/mount.h"
#include "core/state/kept-lines.h"

#include "basic/files/device-paths.h"
#include "basic/files/mount-points.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/units/unit-names.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/execution/execution-dump.h"
#include "core/execution/execution-queries.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/control-processes.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-loading.h"
#include "fundamental/result.h"
#include "shared/mounts/api-filesystems.h"
#include "shared/mounts/fstab-options.h"

#include <initializer_list>

// These names are also written among the kept lines of a unit, so a renamed one isn't recognised
// in state written under the old name.
static constexpr NameTable<MountExecCommand, _MOUNT_EXEC_COMMAND_MAX> commands{{
    {MOUNT_EXEC_MOUNT, "ExecMount"},
    {MOUNT_EXEC_UNMOUNT, "ExecUnmount"},
    {MOUNT_EXEC_REMOUNT, "ExecRemount"},
}};
DEFINE_NAMES(mount_exec_command, MountExecCommand, commands);

// Used in messages, in the dump and in the kept lines for result and reload-result.
static constexpr NameTable<MountResult, _MOUNT_RESULT_MAX> results{{
    {MOUNT_SUCCESS, "success"},
    {MOUNT_FAILURE_RESOURCES, "resources"},
    {MOUNT_FAILURE_TIMEOUT, "timeout"},
    {MOUNT_FAILURE_EXIT_CODE, "exit-code"},
    {MOUNT_FAILURE_SIGNAL, "signal"},
    {MOUNT_FAILURE_CORE_DUMP, "core-dump"},
    {MOUNT_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {MOUNT_FAILURE_PROTOCOL, "protocol"},
}};
DEFINE_NAMES(mount_result, MountResult, results);

// What each state means to the rest of the manager. MOUNT_MOUNTING_DONE is still activating,
// because the command is running although the mount is there. The remounting states stay reloading
// even while the process is being killed, as the mount itself remains.
static constexpr StateTable<MountState, _MOUNT_STATE_MAX> states{{
    {MOUNT_DEAD, UNIT_INACTIVE},
    {MOUNT_MOUNTING, UNIT_ACTIVATING},
    {MOUNT_MOUNTING_DONE, UNIT_ACTIVATING},
    {MOUNT_MOUNTED, UNIT_ACTIVE},
    {MOUNT_REMOUNTING, UNIT_RELOADING},
    {MOUNT_UNMOUNTING, UNIT_DEACTIVATING},
    {MOUNT_REMOUNTING_SIGTERM, UNIT_RELOADING},
    {MOUNT_REMOUNTING_SIGKILL, UNIT_RELOADING},
    {MOUNT_UNMOUNTING_SIGTERM, UNIT_DEACTIVATING},
    {MOUNT_UNMOUNTING_SIGKILL, UNIT_DEACTIVATING},
    {MOUNT_FAILED, UNIT_FAILED},
    {MOUNT_CLEANING, UNIT_MAINTENANCE},
}};

void mount_set_state(Mount *m, MountState state) {
    // Every path into a state without a command passes here, so callers needn't clean up after one
    // that ended, failed to start or was given up.
    if (!mount_has_command(state))
        forget_command(m, _MOUNT_EXEC_COMMAND_INVALID);
    change_state(m, state, states, mount_state_to_string, m->reload_result == MOUNT_SUCCESS);
}

static void mount_init(Unit *u) {
    Mount *m = as<Mount>(u);
    // The defaults below would overwrite settings from a file, so they may be set only before
    // loading.
    check(u->load_state == UNIT_STUB);
    m->timeout_usec = u->manager->defaults.timeout_start_usec;
    m->exec_context.std_output = u->manager->defaults.std_output;
    m->exec_context.std_error = u->manager->defaults.std_error;
    // The kernel's autofs knows its daemon by the process group. A mount command in another group
    // would trigger the automount it is meant to serve, and both would wait for each other.
    m->exec_context.same_pgrp = true;
    m->directory_mode = 0755;
    m->control_pid = PIDREF_NULL;
    m->control_command_id = _MOUNT_EXEC_COMMAND_INVALID;
    // Isolating a target would otherwise stop mounts that the target doesn't ask for.
    u->ignore_on_isolate = true;
}

// Leaves the texts null, so the parameters may be freed again or filled anew.
static void free_parameters(MountParameters *p) {
    free(p->what);
    free(p->options);
    free(p->fstype);
    *p = {};
}

static void mount_done(Unit *u) {
    Mount *m = as<Mount>(u);
    // The unit may be only half set up, as free accepts a path or parameters that were never
    // given.
    free(m->where);
    m->where = nullptr;
    free_parameters(&m->parameters_proc_self_mountinfo);
    free_parameters(&m->parameters_fragment);
    m->exec_runtime = exec_runtime_free(m->exec_runtime);
    exec_command_done_array(m->exec_command, _MOUNT_EXEC_COMMAND_MAX);
    forget_command(m, _MOUNT_EXEC_COMMAND_INVALID);
}

// ---- Parameters ----

const MountParameters *mount_parameters(const Mount *m) {
    // Chooses one account as a whole, without mixing the two. The answer is null if neither
    // exists, as for a root mount not yet read from the table, so callers have to check.
    return m->from_proc_self_mountinfo ? &m->parameters_proc_self_mountinfo
           : m->from_fragment          ? &m->parameters_fragment
                                       : nullptr;
}

// As the kernel tells, else as the file says.
static const char *known_parameter(const Mount *m, char *MountParameters::*parameter) {
    // Unlike mount_parameters this falls back for each single text: if the kernel gave no type,
    // the type from the file is shown.
    const char *text = m->from_proc_self_mountinfo ? m->parameters_proc_self_mountinfo.*parameter : nullptr;
    return text ? text : m->from_fragment ? m->parameters_fragment.*parameter : nullptr;
}
char *mount_get_what_escaped(const Mount *m) {
    // Paths may hold any bytes, so what isn't valid UTF-8 is escaped. The text is a new one, and
    // an unknown source gives an empty one.
    return utf8_escape_invalid(or_empty(known_parameter(m, &MountParameters::what)));
}
char *mount_get_options_escaped(const Mount *m) {
    return utf8_escape_invalid(or_empty(known_parameter(m, &MountParameters::options)));
}
const char *mount_get_fstype(const Mount *m) { return known_parameter(m, &MountParameters::fstype); }

bool mount_is_bind(const MountParameters *p) { return fstab_is_bind(p->options, p->fstype); }
static bool is_network(const MountParameters *p) {
    // The option helps where the type doesn't tell, as with ext4 on a disk reached over the
    // network. An unknown type alone doesn't make a network mount.
    return fstab_test_option(p->options, "_netdev\0") || (p->fstype && fstype_is_network(p->fstype));
}
static bool is_quota(const MountParameters *p) {
    // An unknown type is given the benefit of the doubt. A bind mount has no quota of its own;
    // that belongs to the file system it shows.
    return (!p->fstype || fstype_needs_quota(p->fstype)) && !mount_is_bind(p) &&
           fstab_test_option(p->options, "usrquota\0grpquota\0quota\0usrjquota\0grpjquota\0");
}
static bool is_nofail(const Mount *m) {
    // Set only when the filter finds one of the two names, so the comparison has to stay the last
    // condition.
    const char *name;
    return m->from_fragment &&
           fstab_filter_options(m->parameters_fragment.options, "nofail\0fail\0", &name, nullptr, nullptr,
                                nullptr) > 0 &&
           streq(name, "nofail");
}

static bool mount_is_extrinsic(Unit *u) {
    const Mount *m = as<Mount>(u);
    const MountParameters *p = mount_parameters(m);
    // For a user's manager all mounts are extrinsic, as it isn't the one that set them up.
    return MANAGER_IS_USER(u->manager) || (p && fstab_is_extrinsic(m->where, p->options));
}

static bool is_credentials(const Mount *m) {
    const char *runtime = m->meta.manager->prefix[EXEC_DIRECTORY_RUNTIME];
    // Under the runtime directory /run, the mount point /run/credentials/a.service leaves
    // "credentials/a.service" and then "a.service", so it counts. For /run/credentials itself the
    // rest is empty, and it doesn't.
    const char *below = runtime ? path_startswith(m->where, runtime) : nullptr;
    below = below ? path_startswith(below, "credentials") : nullptr;
    return !is_empty(below);
}

// 1: the mount ends with its device, 0: it doesn't, -EIDRM: nobody said.
static int is_bound_to_device(const Mount *m) {
    const MountParameters *p = mount_parameters(m);
    if (!p)
        return 0;
    OwnedString value;
    if (TRY(fstab_filter_options(p->options, "x-corvane.device-bound\0", nullptr, Out(value), nullptr,
                                 nullptr)) == 0)
        return -EIDRM;
    // The bare option means yes, and "x-corvane.device-bound=no" gives 0. A value that isn't a
    // boolean gives a negative error, which add_device_dependencies treats like no binding.
    return is_empty(value.get()) ? 1 : parse_boolean(value.get());
}

static bool propagates_stop(const Mount *m) {
    const int bound = is_bound_to_device(m);
    // Any clear answer ends it: 1 already binds the mount to its device, and 0 asks for the mount
    // to outlive it. Only where nobody said, or the value is unreadable, does a mount with a file
    // follow the stop of its device.
    if (bound >= 0)
        return false;
    if (bound != -EIDRM)
        log_unit_debug_errno(&m->meta, bound, "Failed to get x-corvane.device-bound= option, ignoring: %m");
    return m->from_fragment;
}

// ---- What follows from the parameters ----

static UnitDependencyMask parameter_origin(const Mount *m) {
    // Marks which account a dependency came from. mount_add_non_exec_dependencies removes by these
    // two marks, so a dependency under another one outlasts the rebuilding.
    return m->from_proc_self_mountinfo ? UNIT_DEPENDENCY_MOUNTINFO : UNIT_DEPENDENCY_MOUNT_FILE;
}

static int add_device_dependencies(Mount *m) {
    Unit *u = &m->meta;
    const MountParameters *p = mount_parameters(m);
    // /dev/root and /dev/nfs look like devices but are mere names for the root file system's
    // source; waiting for such a node would never end. The root itself is mounted before any
    // device unit could be.
    if (!p || !p->what || mount_is_bind(p) || !is_device_path(p->what) || path_equal(p->what, "/dev/root") ||
        path_equal(p->what, "/dev/nfs") || path_equal(m->where, "/"))
        return 0;
    const UnitDependencyMask mask = parameter_origin(m);
    // A binding ends the mount when the device vanishes; a requirement alone doesn't react to
    // that.
    TRY(unit_add_node_dependency(u, p->what, is_bound_to_device(m) > 0 ? UNIT_BINDS_TO : UNIT_REQUIRES,
                                 mask));
    if (propagates_stop(m))
        TRY(unit_add_node_dependency(u, p->what, UNIT_STOP_PROPAGATED_FROM, mask));
    (void) unit_add_blockdev_dependency(u, p->what, mask);
    return 0;
}

static int add_mount_dependencies(Mount *m) {
    Unit *u = &m->meta;
    // /a/b needs whatever is mounted at or above /a. The root has nothing above it.
    if (!path_equal(m->where, "/")) {
        OwnedString parent;
        TRY(path_extract_directory(m->where, Out(parent)));
        TRY(unit_require_mounts_for(u, parent.get(), UNIT_DEPENDENCY_IMPLICIT));
    }
    const MountParameters *p = &m->parameters_fragment;
    // The source has to be reachable when it is a path on this machine. A network mount's absolute
    // source may be a path elsewhere, unless it is a bind mount or a loop image, whose source is
    // local all the same.
    if (m->from_fragment && p->what && path_is_absolute(p->what) &&
        (mount_is_bind(p) || fstab_test_option(p->options, "loop\0") || !is_network(p)))
        TRY(unit_require_mounts_for(u, p->what, UNIT_DEPENDENCY_FILE));
    // Whoever was loaded before and needs this path.
    for (Unit *other : values<Unit>(manager_get_units_requiring_mounts_for(u->manager, m->where))) {
        if (other->load_state != UNIT_LOADED || other == u)
            continue;
        // The order holds for any mount on the path. The requirement is added only if this unit
        // has a file, since without one the manager has no parameters to mount it with.
        TRY(unit_add_dependency(other, UNIT_AFTER, u, true, UNIT_DEPENDENCY_PATH));
        if (u->fragment_path)
            TRY(unit_add_dependency(other, UNIT_REQUIRES, u, true, UNIT_DEPENDENCY_PATH));
    }
    return 0;
}

static int add_quota_dependencies(Mount *m) {
    Unit *u = &m->meta;
    // Only the file is asked, and only the system's manager runs the quota services. They are
    // wanted, not required, so a failed check doesn't fail the mount.
    if (!MANAGER_IS_SYSTEM(u->manager) || !m->from_fragment || !is_quota(&m->parameters_fragment))
        return 0;
    for (const char *service : {"corvane-quotacheck.service", "quotaon.service"})
        TRY(unit_add_two_dependencies_by_name(u, UNIT_BEFORE, UNIT_WANTS, service, true,
                                              UNIT_DEPENDENCY_FILE));
    return 0;
}

// The targets between which a mount comes; none for credentials, which are needed before any target.
struct TargetPair {
    // Seen from the mount: it starts after the first target and before the second.
    const char *after, *before;
};
static TargetPair targets_of(const Mount *m, const MountParameters *p) {
    if (in_initrd()) {
        // The rest of the path decides: for /sysroot it is empty and the target is
        // initrd-root-fs.target, for /sysroot/var it is "var" and the target is initrd-fs.target.
        // Other paths in the initrd are handled like those outside it.
        if (const char *below = path_startswith(m->where, "/sysroot"))
            return {"local-fs-pre.target", *below ? "initrd-fs.target" : "initrd-root-fs.target"};
        if (path_startswith(m->where, "/sysusr/usr"))
            return {"local-fs-pre.target", "initrd-usr-fs.target"};
    }
    if (is_credentials(m))
        return {};
    return is_network(p) ? TargetPair{"remote-fs-pre.target", "remote-fs.target"}
                         : TargetPair{"local-fs-pre.target", "local-fs.target"};
}

static int add_default_dependencies(Mount *m) {
    Unit *u = &m->meta;
    const MountParameters *p = mount_parameters(m);
    if (!u->default_dependencies || !p || mount_is_extrinsic(u))
        return 0;
    const UnitDependencyMask mask = parameter_origin(m);
    if (const TargetPair targets = targets_of(m, p); targets.after) {
        // With nofail the order before the target is left out, so a slow or failing mount doesn't
        // hold up local-fs.target. The mount still comes after the earlier target.
        if (!is_nofail(m))
            TRY(unit_add_dependency_by_name(u, UNIT_BEFORE, targets.before, true, mask));
        TRY(unit_add_dependency_by_name(u, UNIT_AFTER, targets.after, true, mask));
    }
    // Starting umount.target at shutdown stops the mount through the conflict, and the order makes
    // the target wait until it is unmounted.
    TRY(unit_add_two_dependencies_by_name(u, UNIT_BEFORE, UNIT_CONFLICTS, "umount.target", true, mask));
    // Stopping goes in reverse order, so the tmpfs is gone before swap is turned off and needn't
    // be pulled back into memory.
    if (streq(p->fstype, "tmpfs") && !is_credentials(m)) // what it holds may have to be swapped out
        TRY(unit_add_dependency_by_name(u, UNIT_AFTER, "swap.target", true, mask));
    if (is_network(p)) {
        // For the stop this order matters most: the file system is unmounted while the network is
        // still up. The next dependency is for the start, as the server must be reachable.
        TRY(unit_add_dependency_by_name(u, UNIT_AFTER, "network.target", true, mask));
        TRY(unit_add_two_dependencies_by_name(u, UNIT_WANTS, UNIT_AFTER, "network-online.target", true,
                                              mask));
    }
    return 0;
}

int mount_add_non_exec_dependencies(Mount *m) {
    check(m);
    // Otherwise a mount that moved from one device to another would go on requiring the old one.
    unit_remove_dependencies(&m->meta, UNIT_DEPENDENCY_MOUNTINFO | UNIT_DEPENDENCY_MOUNT_FILE);
    // A new unit may have no path yet; add_extras comes back here once it has.
    if (!m->where)
        return 0;
    TRY(add_device_dependencies(m));
    TRY(add_mount_dependencies(m));
    TRY(add_quota_dependencies(m));
    return add_default_dependencies(m);
}

// ---- Loading ----

static int load_root_mount(Unit *u) {
    if (!unit_has_name(u, "-.mount"))
        return 0;
    Mount *m = as<Mount>(u);
    u->perpetual = true;
    // The conflict with umount.target would otherwise have the root unmounted at shutdown.
    u->default_dependencies = false;
    m->exec_context.std_output = EXEC_OUTPUT_NULL;
    m->exec_context.std_input = EXEC_INPUT_NULL;
    return u->description ? 1 : unit_set_description(u, "Root Mount");
}

static int derive_where(Mount *m) {
    if (!m->where) {
        // mnt-data.mount gives /mnt/data. A hashed name can't be turned back into a path, so such
        // a unit has to state it.
        const int r = unit_name_to_path(m->meta.id, &m->where);
        if (r == -ENAMETOOLONG)
            return log_unit_error_errno(
                &m->meta, r,
                "Failed to derive mount point path from unit name, because unit name is hashed. "
                "Set \"Where=\" in the unit file explicitly.");
        TRY(r);
    }
    // Done in place: /mnt//data/ becomes /mnt/data, the form used for comparing and for the
    // description.
    path_simplify(m->where);
    return 0;
}

static int add_extras(Mount *m) {
    Unit *u = &m->meta;
    if (u->fragment_path)
        m->from_fragment = true;
    // The description and the dependencies below are made from the path, so it has to be known
    // first.
    TRY(derive_where(m));
    if (!u->description)
        TRY(unit_set_description(u, m->where));
    TRY(unit_patch_contexts(u));
    TRY(unit_add_exec_dependencies(u, &m->exec_context));
    TRY(unit_set_default_slice(u));
    return mount_add_non_exec_dependencies(m);
}

static int verify(Mount *m) {
    Unit *u = &m->meta;
    // Neither a file nor the kernel knows this mount, so there is nothing to load.
    if (!m->from_fragment && !m->from_proc_self_mountinfo && !u->perpetual)
        return -ENOENT;
    OwnedString name;
    const int r = unit_name_from_path(m->where, ".mount", Out(name));
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to generate unit name from mount path: %m");
    // Entries of the kernel's table are matched to units by name. If mnt.mount could mount at
    // /srv, the entry would go to srv.mount and this unit would never learn that it is mounted.
    if (!unit_has_name(u, name.get()))
        return log_unit_error_errno(u, ENOEXEC, "Where= setting doesn't match unit name. Refusing.");
    if (mount_point_is_api(m->where) || mount_point_ignore(m->where))
        return log_unit_error_errno(u, ENOEXEC, "Cannot create mount unit for API file system %s. Refusing.",
                                    m->where);
    if (m->from_fragment && !m->parameters_fragment.what && !u->perpetual)
        return log_unit_error_errno(u, ENOEXEC, "What= setting is missing. Refusing.");
    if (m->exec_context.pam_name && m->kill_context.kill_mode != KILL_CONTROL_GROUP)
        return log_unit_error_errno(
            u, ENOEXEC, "Unit has PAM enabled. Kill mode must be set to control-group'. Refusing.");
    return 0;
}

static int load_with_file(Unit *u) {
    Mount *m = as<Mount>(u);
    // What the kernel lists needs no file.
    const bool required = !m->from_proc_self_mountinfo && !u->perpetual;
    const int loaded = unit_load_fragment_and_dropin(u, required);
    // Without a loaded file there is nothing to build on here. A mount that the kernel lists goes
    // on, since the table describes it well enough.
    if (u->load_state != UNIT_LOADED && required)
        return loaded < 0 ? loaded : 0;
    // Its error is held back until that of the file has been returned, so the first cause is the
    // one reported.
    const int extras = add_extras(m); // also for a unit whose file is broken
    TRY(loaded);
    TRY(extras);
    return u->load_state == UNIT_LOADED ? verify(m) : 0;
}

static int mount_load(Unit *u) {
    Mount *m = as<Mount>(u);
    check(u->load_state == UNIT_STUB);
    TRY(load_root_mount(u));
    // Reading the file may overwrite m->where, so the kernel's path is copied before.
    OwnedString mounted;
    if (m->from_proc_self_mountinfo)
        mounted = TRY_NEW(copy_text(m->where));
    const int r = load_with_file(u);
    if (r < 0 && mounted) // or a file that names another path would have that one unmounted
        TRY(free_and_strdup(&m->where, mounted.get()));
    return r;
}

static void mount_dump(Unit *u, FILE *f, const char *prefix) {
    const Mount *m = as<Mount>(u);
    // A unit without parameters is printed from an empty set, so each line appears all the same
    // with the text for "none".
    const MountParameters none = {}, *p = mount_parameters(m) ?: &none;
    prefix = or_empty(prefix);
    const auto line = [&](const char *name, const char *value) {
        fprintf(f, "%s%s: %s\n", prefix, name, value);
    };
    line("Mount State", mount_state_to_string(m->state));
    line("Result", mount_result_to_string(m->result));
    line("Clean Result", mount_result_to_string(m->clean_result));
    line("Where", or_none(m->where));
    line("What", or_none(p->what));
    line("File System Type", or_none(p->fstype));
    line("Options", or_none(p->options));
    line("From /proc/self/mountinfo", yes_no(m->from_proc_self_mountinfo));
    line("From fragment", yes_no(m->from_fragment));
    line("Extrinsic", yes_no(mount_is_extrinsic(u)));
    fprintf(f, "%sDirectoryMode: %04o\n", prefix, m->directory_mode);
    line("SloppyOptions", yes_no(m->sloppy_options));
    line("LazyUnmount", yes_no(m->lazy_unmount));
    line("ForceUnmount", yes_no(m->force_unmount));
    line("ReadWriteOnly", yes_no(m->read_write_only));
    line("TimeoutSec", timespan_text(m->timeout_usec).text);
    // The number is shown only while a command is running.
    if (pidref_is_set(&m->control_pid))
        fprintf(f, "%sControl PID: %i\n", prefix, m->control_pid.pid);
    exec_context_dump(&m->exec_context, f, prefix);
    kill_context_dump(&m->kill_context, f, prefix);
    cgroup_context_dump(u, f, prefix);
}

using StreamRecord = Mount;
// Both write_kept and read_kept go by this table, so a field kept across a reload needs one line
// here and no code of its own. The restored state takes effect in mount_coldplug. The clean_result
// isn't kept.
static constexpr StreamLine<Mount> lines[] = {
    STATE(mount_state),
    RESULT("result", result, mount_result),
    RESULT("reload-result", reload_result, mount_result),
    NUMBER("n-retry-umount", n_retry_umount),
    PROCESS("control-pid", control_pid),
    CONTROL_COMMAND(mount_exec_command),
};

// The offsets let code for all unit types find the contexts inside a Mount without knowing it. A
// unit may not be collected while the kernel lists its mount, even if nothing refers to it,
// because the next reading would have to create it anew.
constinit const UnitVTable mount_vtable = {
    .object_size = sizeof(Mount),
    .exec_context_offset = offsetof(Mount, exec_context),
    .cgroup_context_offset = offsetof(Mount, cgroup_context),
    .kill_context_offset = offsetof(Mount, kill_context),
    .exec_runtime_offset = offsetof(Mount, exec_runtime),
    .private_section = "Mount",
    .sections = "Unit\0Mount\0Install\0",
    .init = mount_init,
    .done = mount_done,
    .load = mount_load,
    .coldplug = mount_coldplug,
    .catchup = mount_catchup,
    .dump = mount_dump,
    .start = mount_start,
    .stop = mount_stop,
    .reload = mount_reload,
    .clean = mount_clean,
    .can_clean = can_clean_directories<Mount>,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Mount>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return mount_state_to_string(as<Mount>(u)->state); },
    .will_restart = unit_will_restart_default,
    .may_gc = [](Unit *u) { return !as<Mount>(u)->from_proc_self_mountinfo; },
    .is_extrinsic = mount_is_extrinsic,
    .sigchld_event = mount_sigchld_event,
    .reset_failed = mount_reset_failed,
    .bus_set_property = bus_mount_set_property,
    .bus_commit_properties = bus_mount_commit_properties,
    .get_timeout = [](Unit *u, usec_t *ret) { return time_of_timer(as<Mount>(u), ret); },
    .control_pid = [](Unit *u) -> const PidRef * { return &as<Mount>(u)->control_pid; },
    .enumerate_perpetual = mount_enumerate_perpetual,
    .enumerate = mount_enumerate,
    .shutdown = mount_shutdown,
    .can_start = mount_can_start,
    .subsystem_ratelimited = mount_subsystem_ratelimited,
    .status_message_formats = {.starting_stopping = {"Mounting %s...", "Unmounting %s..."},
                               .finished_start_job = {"Mounted %s.", nullptr, "Timed out mounting %s.",
                                                      "Failed to mount %s."},
                               .finished_stop_job = {"Unmounted %s.", nullptr, "Timed out unmounting %s.",
                                                     "Failed unmounting %s."}},
    .can_transient = true,
    .can_fail = true,
    .exclude_from_switch_root_serialization = true,
    .notify_plymouth = true,
};
