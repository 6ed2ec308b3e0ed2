/*
 * Adds the dependencies and settings that follow from a unit's other settings. Paths a unit needs
 * are first recorded by unit_require_mounts_for, in the unit's own map and, for each folder above
 * them, in a map of the manager. add_dependencies_of_loaded later turns the recorded paths into
 * dependencies on mount units, while a mount can find the units that wait for it through the
 * manager's map. Other functions choose the slice, tie units to targets and devices, and fill in
 * the execution and device settings. The two maps must change together, which unit_forget_mounts
 * does when it undoes the records.
 */
#include "core/units/implicit-dependencies.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/files/device-paths.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "basic/users/user-identity.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/unit-credentials.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/device.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <linux/capability.h>

static int after(Unit *u, const char *name) {
    return unit_add_dependency_by_name(u, UNIT_AFTER, name, true, UNIT_DEPENDENCY_FILE);
}
// After alone only orders the two units; the kind beside it, such as Wants or Requires, is what
// pulls the other one in.
static int after_and(Unit *u, UnitDependency kind, const char *name) {
    return unit_add_two_dependencies_by_name(u, UNIT_AFTER, kind, name, true, UNIT_DEPENDENCY_FILE);
}

// ---- Mounts ----

// Calls the function for the path, each folder above it and, as "", the root, until one fails. The path is
// cut meanwhile.
template <typename Visit> static int each_prefix(char *path, Visit visit) {
    // "/a/b" is visited as "/a/b", "/a" and "", while "/" becomes "" at once and is visited a
    // single time. The path must be absolute, or strrchr below finds no slash to cut at.
    if (path_equal(path, "/"))
        *path = 0;
    for (;;) {
        TRY(visit(path));
        if (!*path)
            return 0;
        *strrchr(path, '/') = 0;
    }
}

// Anybody may mount something below any number of long names, whose texts would take much memory.
static const void *key_of_prefix(const char *prefix) {
    static constexpr uint8_t key[16] = {0x1f, 0x83, 0x5a, 0xc6, 0x70, 0x2b, 0xe9, 0x44,
                                        0x9d, 0x0a, 0xb1, 0x67, 0xdc, 0x38, 0xf5, 0x12};
    // The maps hold this number in place of the text. Setting the lowest bit keeps it from being
    // 0, which would be a null key.
    return reinterpret_cast<const void *>(siphash24(prefix, strlen(prefix), key) | 1);
}

// Enters the unit in the manager's set for one prefix. A unit with the paths "/a/b" and "/a/c"
// meets "/a" twice but is in its set once.
static int note_mount_prefix(Unit *u, const char *prefix) {
    Hashmap **map = &u->manager->units_requiring_mounts_for;
    const void *key = key_of_prefix(prefix);
    if (auto *units = hashmap_get<Set>(*map, key)) {
        TRY(set_put(units, u));
        return 0;
    }
    // The new set is owned here until the map has taken it, so a failed put frees it.
    OwnedSet units;
    TRY(set_ensure_put(InOut(units), nullptr, u));
    TRY(hashmap_ensure_put(map, nullptr, key, units.get()));
    (void) units.release();
    return 0;
}

static void forget_mount_prefix(Unit *u, const char *prefix) {
    Hashmap *map = u->manager->units_requiring_mounts_for;
    const void *key = key_of_prefix(prefix);
    auto *units = hashmap_get<Set>(map, key);
    set_remove(units, u);
    // Two paths of a unit can share a prefix, so a second visit may find the set already gone. An
    // empty set is removed at once, so that the map keeps no entry for a prefix nobody needs.
    if (units && set_isempty(units)) {
        hashmap_remove(map, key);
        set_free(units);
    }
}

void unit_forget_mounts(Unit *u) {
    for (char *path : keys<char>(u->requires_mounts_for)) // which are cut: their map goes, too
        (void) each_prefix(path, [u](const char *at) { return forget_mount_prefix(u, at), 0; });
    u->requires_mounts_for = hashmap_free(u->requires_mounts_for);
}

// Records that the unit needs the path; it adds no dependency yet. The path has to be absolute,
// and one that isn't normalized even after simplification gives -EPERM.
int unit_require_mounts_for(Unit *u, const char *path, UnitDependencyMask mask) {
    if (!path_is_absolute(path))
        return -EINVAL;
    // A path that is there already keeps the origin it was first recorded with.
    if (hashmap_contains(u->requires_mounts_for, path))
        return 0;
    OwnedString key = TRY_NEW(copy_text(path));
    path_simplify(key.get());
    if (!path_is_normalized(key.get()))
        return -EPERM;
    // The walk cuts its text, and the key belongs to the map by then, so it gets a copy of its
    // own.
    const OwnedString prefix = TRY_NEW(copy_text(key.get()));

    const UnitDependencyInfo info = {
        .origin_mask = static_cast<uint16_t>(mask), .destination_mask = 0, .rest = 0};
    TRY(hashmap_ensure_put(&u->requires_mounts_for, &path_hash_ops_free, key.get(), info.value()));
    (void) key.release();
    return each_prefix(prefix.get(), [u](const char *at) { return note_mount_prefix(u, at); });
}

// Looks up this one path and not the folders above it, because each unit was entered under all its
// prefixes. The root is stored as "", so "/" has to be translated. The set still belongs to the
// manager.
Set *manager_get_units_requiring_mounts_for(Manager *m, const char *path) {
    return hashmap_get<Set>(m->units_requiring_mounts_for, key_of_prefix(path_equal(path, "/") ? "" : path));
}

// Handles one prefix of a needed path: "" stands for the root and becomes "/" before the name of
// the mount unit is built.
static int add_mount_dependency(Unit *u, const char *prefix, UnitDependencyMask mask) {
    OwnedString name;
    const int r = unit_name_from_path(empty_to_root(prefix), ".mount", Out(name));
    if (r == -EINVAL)
        return 0; // no mount unit can have such a name
    TRY(r);
    Unit *mount = manager_get_unit(u->manager, name.get());
    if (!mount) {
        // When it has been loaded it adds the dependency itself. Most folders have no such unit.
        const char *file;
        if (unit_ids_map_get(u->manager->unit_id_map, name.get(), &file) != -ENOENT)
            (void) manager_load_unit_prepare(u->manager, name.get(), nullptr, nullptr, &mount);
        return 0;
    }
    // A mount unit may itself need a path at or below its own mount point, and must not depend on
    // itself.
    if (mount == u || mount->load_state != UNIT_LOADED)
        return 0;
    TRY(unit_add_dependency(u, UNIT_AFTER, mount, true, mask));
    // A mount without a unit file is only ordered before the unit; one with a file is required as
    // well.
    if (mount->fragment_path)
        TRY(unit_add_dependency(u, UNIT_REQUIRES, mount, true, mask));
    return 0;
}

static int add_mount_dependencies(Unit *u) {
    for (const auto &[path, value] : entries<char, void>(u->requires_mounts_for)) {
        const auto mask = static_cast<UnitDependencyMask>(UnitDependencyInfo::from(value).origin_mask);
        // The key in the map must stay whole, so a copy is cut.
        const OwnedString prefix = TRY_NEW(copy_text(path));
        TRY(each_prefix(prefix.get(), [&](const char *at) { return add_mount_dependency(u, at, mask); }));
    }
    return 0;
}

// ---- Every loaded unit ----

static int add_slice_dependencies(Unit *u) {
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return 0;
    // The place of a slice follows from its name.
    const UnitDependencyMask mask = u->type == UNIT_SLICE ? UNIT_DEPENDENCY_IMPLICIT : UNIT_DEPENDENCY_FILE;
    // A unit in a slice depends on that slice. One without a slice falls back to the root slice,
    // except the root slice itself, which has nothing above it.
    if (Unit *slice = UNIT_GET_SLICE(u))
        return unit_add_two_dependencies(u, UNIT_AFTER, UNIT_REQUIRES, slice, true, mask);
    if (unit_has_name(u, SPECIAL_ROOT_SLICE))
        return 0;
    return unit_add_two_dependencies_by_name(u, UNIT_AFTER, UNIT_REQUIRES, SPECIAL_ROOT_SLICE, true, mask);
}

// The daemon is wanted only if the unit has default dependencies, lets it kill for swap or memory
// pressure, and the system has the unified hierarchy with the memory controller. If one of these
// is missing, nothing is added and the result is 0.
static int add_oom_daemon_dependencies(Unit *u) {
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!u->default_dependencies || !c ||
        (c->managed_oom_swap != MANAGED_OOM_KILL && c->managed_oom_memory_pressure != MANAGED_OOM_KILL))
        return 0;
    if (TRY(cg_all_unified()) == 0)
        return 0;
    CGroupMask supported;
    const int r = cg_mask_supported(&supported);
    if (r < 0)
        return log_debug_errno(r, "Failed to determine supported controllers: %m");
    return supported & CGROUP_MASK_MEMORY ? after_and(u, UNIT_WANTS, "corvane-zelmd.service") : 0;
}

// Paths must have been recorded before this runs, as the middle step reads them. The first error
// ends it, and what was added until then stays.
int add_dependencies_of_loaded(Unit *u) {
    TRY(add_slice_dependencies(u));
    TRY(add_mount_dependencies(u));
    TRY(add_oom_daemon_dependencies(u));
    return 0;
}

// ---- Units that run commands ----

static int require_directories(Unit *u, const ExecContext *c) {
    // With the base "/var/lib" and the item "foo" the unit needs the mounts for "/var/lib/foo". A
    // kind of directory for which the manager has no base is passed over.
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const char *base = u->manager->prefix[type];
        const ExecDirectory &directories = c->directories[type];
        for (size_t i = 0; base && i < directories.n_items; i++) {
            const OwnedString path = TRY_NEW(path_join(base, directories.items[i].path));
            TRY(unit_require_mounts_for(u, path.get(), UNIT_DEPENDENCY_FILE));
        }
    }
    return 0;
}

static bool uses_log_daemon(const ExecContext *c) {
    const auto goes_there = [](ExecOutput output) {
        return IN_SET(output, EXEC_OUTPUT_KMSG, EXEC_OUTPUT_KMSG_AND_CONSOLE, EXEC_OUTPUT_JOURNAL,
                      EXEC_OUTPUT_JOURNAL_AND_CONSOLE);
    };
    // A log namespace counts as use of the daemon even if both outputs go elsewhere.
    return goes_there(c->std_output) || goes_there(c->std_error) || c->log_namespace;
}

static int add_log_daemon_dependencies(Unit *u, const ExecContext *c) {
    // The common socket is only ordered before the unit. The two sockets of a namespace are also
    // required, so that starting the unit pulls them in.
    if (!c->log_namespace)
        return after(u, "corvane-kestrind.socket");
    for (const char *daemon : {"corvane-kestrind", "corvane-kestrind-varlink"}) {
        OwnedString socket;
        TRY(unit_name_build_from_type(daemon, c->log_namespace, UNIT_SOCKET, Out(socket)));
        TRY(after_and(u, UNIT_REQUIRES, socket.get()));
    }
    return 0;
}

int unit_add_exec_dependencies(Unit *u, ExecContext *c) {
    // A working directory that may be missing must not make the unit wait for a mount, so it is
    // left out.
    const char *working_directory = c->working_directory_missing_ok ? nullptr : c->working_directory;
    for (const char *path : {working_directory, static_cast<const char *>(c->root_directory),
                             static_cast<const char *>(c->root_image)})
        if (path)
            TRY(unit_require_mounts_for(u, path, UNIT_DEPENDENCY_FILE));
    TRY(require_directories(u, c));
    // The paths above matter to every manager; the units named from here on are added only by the
    // system's.
    if (!MANAGER_IS_SYSTEM(u->manager))
        return 0;

    // One dependency serves all three kinds, hence the break after the first that has items.
    for (const ExecDirectoryType type : {EXEC_DIRECTORY_STATE, EXEC_DIRECTORY_CACHE, EXEC_DIRECTORY_LOGS})
        if (c->directories[type].n_items > 0) {
            TRY(after(u, "corvane-remount-fs.service"));
            break;
        }
    if (c->private_tmp) {
        TRY(after_and(u, UNIT_WANTS, "tmp.mount"));
        TRY(unit_require_mounts_for(u, "/var/tmp", UNIT_DEPENDENCY_FILE));
        TRY(after(u, "corvane-tmpfiles-setup.service"));
    }
    if (c->root_image) // its partitions appear as devices
        TRY(after(u, "corvane-vornd.service"));
    if (!uses_log_daemon(c))
        return 0;
    TRY(add_log_daemon_dependencies(u, c));
    return unit_add_default_credential_dependencies(u, c);
}

// ---- Slices ----

int unit_set_slice(Unit *u, Unit *slice) {
    // Returns 1 if the slice was set, 0 if the unit was in it already, and a negative error
    // otherwise. A slice can't be given another place, since its name decides that.
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return -EOPNOTSUPP;
    if (u->type == UNIT_SLICE)
        return -EINVAL;
    const Unit *before = UNIT_GET_SLICE(u);
    if (before && unit_active_state(u) != UNIT_INACTIVE) // without one its file was missing until now
        return -EBUSY;
    if (slice->type != UNIT_SLICE)
        return -EINVAL;
    // The init scope may be in the root slice and nowhere else.
    if (unit_has_name(u, SPECIAL_INIT_SCOPE) && !unit_has_name(slice, SPECIAL_ROOT_SLICE))
        return -EPERM;
    if (before == slice)
        return 0;
    // The group already exists below the old slice and isn't moved, so the change is refused.
    if (before && u->cgroup_realized)
        return -EBUSY;
    // The old link goes first, as a unit is to be in one slice at most. It is found by the same
    // mask with which the line below adds the new one.
    if (before)
        unit_remove_dependencies(u, UNIT_DEPENDENCY_SLICE_PROPERTY);
    TRY(unit_add_dependency(u, UNIT_IN_SLICE, slice, true, UNIT_DEPENDENCY_SLICE_PROPERTY));
    return 1;
}

static int default_slice_name(Unit *u, OwnedString *ret) {
    const bool is_system = MANAGER_IS_SYSTEM(u->manager);
    if (u->instance) {
        OwnedString prefix;
        TRY(unit_name_to_prefix(u->id, Out(prefix)));
        // Each "-" would mean one more slice around it.
        const OwnedString escaped(TRY_NEW(unit_name_escape(prefix.get())));
        *ret = TRY_NEW(strjoin(is_system ? "system-" : "app-", escaped.get(), ".slice"));
        return 0;
    }
    const auto is_extrinsic = UNIT_VTABLE(u)->is_extrinsic;
    // Perpetual and extrinsic units go directly into the root slice, outside the one for ordinary
    // units.
    const bool stands_apart = u->perpetual || (is_extrinsic && is_extrinsic(u));
    *ret = TRY_NEW(copy_text(stands_apart ? SPECIAL_ROOT_SLICE : is_system ? "system.slice" : "app.slice"));
    return 0;
}

int unit_set_default_slice(Unit *u) {
    // A slice chosen earlier is kept, so settings that name one must have been applied before this
    // call.
    if ((u->manager->test_run_flags & TEST_RUN_IGNORE_DEPENDENCIES) || UNIT_GET_SLICE(u))
        return 0;
    OwnedString name;
    TRY(default_slice_name(u, &name));
    Unit *slice = nullptr;
    TRY(manager_load_unit(u->manager, name.get(), nullptr, nullptr, &slice));
    return unit_set_slice(u, slice);
}

const char *unit_slice_name(Unit *u) {
    const Unit *slice = UNIT_GET_SLICE(u);
    return slice ? slice->id : nullptr;
}

// ---- Targets and devices ----

int unit_add_default_target_dependency(Unit *u, Unit *target) {
    // Both units must be loaded and have default dependencies. The new dependency is put on the
    // target, which then counts as reached only after the unit. If the target is already ordered
    // before the unit, that order wins.
    if (target->type != UNIT_TARGET || u->load_state != UNIT_LOADED || target->load_state != UNIT_LOADED ||
        !u->default_dependencies || !target->default_dependencies ||
        unit_has_dependency(target, UNIT_ATOM_BEFORE, u)) // that would be a loop
        return 0;
    return unit_add_dependency(target, UNIT_AFTER, u, true, UNIT_DEPENDENCY_DEFAULT);
}

int unit_add_node_dependency(Unit *u, const char *what, UnitDependency dependency, UnitDependencyMask mask) {
    // A source that isn't a device path is no error: there is just no device to wait for.
    if (is_empty(what) || !is_device_path(what) || !unit_type_supported(UNIT_DEVICE))
        return 0;
    OwnedString name;
    TRY(unit_name_from_path(what, ".device", Out(name)));
    Unit *device = nullptr;
    TRY(manager_load_unit(u->manager, name.get(), nullptr, nullptr, &device));
    // BindsTo is stronger than Requires: the unit also stops when the device goes away. The device
    // decides whether that is wanted, so it has to be loaded first.
    if (dependency == UNIT_REQUIRES && device_shall_be_bound_by(device, u))
        dependency = UNIT_BINDS_TO;
    // A user's manager gets Wants whatever was asked for, even after the change to BindsTo above.
    return unit_add_two_dependencies(u, UNIT_AFTER, MANAGER_IS_SYSTEM(u->manager) ? dependency : UNIT_WANTS,
                                     device, true, mask);
}

// For "/dev/sda1" the unit is ordered after "blockdev@dev-sda1.target". After alone doesn't pull
// the target in.
int unit_add_blockdev_dependency(Unit *u, const char *what, UnitDependencyMask mask) {
    if (is_empty(what) || !path_startswith(what, "/dev/") || !unit_type_supported(UNIT_DEVICE))
        return 0;
    OwnedString escaped;
    TRY(unit_name_path_escape(what, Out(escaped)));
    const OwnedString name = TRY_NEW(strjoin("blockdev@", escaped.get(), ".target"));
    return unit_add_dependency_by_name(u, UNIT_AFTER, name.get(), true, mask);
}

// ---- Settings that follow from others ----

static int take_default_limits(const Unit *u, ExecContext *c) {
    for (int i = 0; i < RLIM_NLIMITS; i++) {
        const struct rlimit *limit = u->manager->defaults.rlimit[i];
        // A limit set by the unit wins. Defaults are copied, so that the context has memory of its
        // own and doesn't point into the manager's.
        if (!c->rlimit[i] && limit)
            c->rlimit[i] = static_cast<struct rlimit *>(TRY_NEW(memdup(limit, sizeof *limit)));
    }
    return 0;
}

static void restrict_capabilities(ExecContext *c) {
    const struct {
        bool restricted;
        uint64_t lost;
    } rules[] = {
        {c->private_devices, 1ULL << CAP_MKNOD | 1ULL << CAP_SYS_RAWIO},
        {c->protect_kernel_modules, 1ULL << CAP_SYS_MODULE},
        {c->protect_kernel_logs, 1ULL << CAP_SYSLOG},
        {c->protect_clock, 1ULL << CAP_SYS_TIME | 1ULL << CAP_WAKE_ALARM},
    };
    // Rules only take capabilities away, so their order doesn't matter and a set that was already
    // smaller stays so.
    for (const auto &[restricted, lost] : rules)
        if (restricted)
            c->capability_bounding_set &= ~lost;
}

// The same on every run, so that the user finds its files again.
static int user_name_for(const Unit *u, char **ret) {
    // Changing a byte of this key would give users with derived names new names, and with them the
    // loss of their files.
    static constexpr uint8_t key[16] = {0x5b, 0x1e, 0xc4, 0x90, 0x3a, 0x77, 0x42, 0xd8,
                                        0x86, 0xf3, 0x0d, 0x6a, 0xb9, 0x21, 0xee, 0x54};
    OwnedString prefix;
    TRY(unit_name_to_prefix(u->id, Out(prefix)));
    if (!valid_user_group_name(prefix.get(), ValidUserFlags()))
        prefix = TRY_NEW(format_text("_du%016lx", siphash24(prefix.get(), strlen(prefix.get()), key)));
    *ret = prefix.release();
    return 0;
}

static int complete_dynamic_user(const Unit *u, ExecContext *c) {
    if (!c->user)
        TRY(user_name_for(u, &c->user));
    // The user has to be settled first, because its name is the default for the group.
    if (!c->group)
        c->group = TRY_NEW(strdup(c->user));
    // Another user may get the same number later, and must find nothing of this one.
    c->private_tmp = c->remove_ipc = true;
    // These are forced on even if the unit's settings say otherwise.
    c->no_new_privileges = c->restrict_suid_sgid = true;
    c->protect_system = PROTECT_SYSTEM_STRICT;
    // Only the open setting is raised; a stricter choice of the unit stays as it is.
    if (c->protect_home == PROTECT_HOME_NO)
        c->protect_home = PROTECT_HOME_READ_ONLY;
    return 0;
}

// Devices that the settings of commands need although the policy closes them.
static int allow_devices(Unit *u, const ExecContext *c, CGroupContext *group) {
    // This must come before the next test: private devices turn the automatic policy into the
    // closed one, so such a unit goes on to get its exceptions below.
    if (c->private_devices && group->device_policy == CGROUP_DEVICE_POLICY_AUTO)
        group->device_policy = CGROUP_DEVICE_POLICY_CLOSED;
    if (group->device_policy == CGROUP_DEVICE_POLICY_AUTO && !group->device_allow)
        return 0;
    // Leaves out the right to create nodes, which the block devices of images below do get.
    constexpr auto read_write =
        static_cast<CGroupDevicePermissions>(CGROUP_DEVICE_READ | CGROUP_DEVICE_WRITE);
    if (c->root_image || c->n_mount_images > 0 || c->n_extension_images > 0) {
        for (const char *node : {"/dev/loop-control", "/dev/mapper/control"})
            TRY(cgroup_context_add_device_allow(group, node, read_write));
        for (const char *kind : {"block-loop", "block-blkext", "block-device-mapper"})
            TRY(cgroup_context_add_device_allow(group, kind, _CGROUP_DEVICE_PERMISSIONS_ALL));
        // Without these the nodes above don't exist.
        for (const char *module :
             {"modprobe@loop.service", "modprobe@dm_mod.service", "modprobe@dm_verity.service"})
            TRY(after_and(u, UNIT_WANTS, module));
    }
    // The clock is protected against changes, so reading is all that is granted.
    if (c->protect_clock)
        TRY(cgroup_context_add_device_allow(group, "char-rtc", CGROUP_DEVICE_READ));
    if (exec_context_has_encrypted_credentials(c))
        TRY(cgroup_context_add_device_allow(group, "char-tpm", read_write));
    return 0;
}

// Completes the settings of a unit that runs commands, before they are used. A unit without an
// execution context is left alone, its device settings included.
int unit_patch_contexts(Unit *u) {
    ExecContext *c = unit_get_exec_context(u);
    if (!c)
        return 0;
    TRY(take_default_limits(u, c));
    // A user's commands start in the home directory by default. As it may be missing,
    // unit_add_exec_dependencies asks for no mount for it.
    if (MANAGER_IS_USER(u->manager) && !c->working_directory) {
        TRY(get_home_dir(&c->working_directory));
        c->working_directory_missing_ok = true;
    }
    restrict_capabilities(c);
    if (c->dynamic_user)
        TRY(complete_dynamic_user(u, c));
    for (ExecDirectory &directories : c->directories)
        exec_directory_sort(&directories);
    CGroupContext *group = unit_get_cgroup_context(u);
    // Device rules live in the control group's settings, so a unit without these is done here.
    return group ? allow_devices(u, c, group) : 0;
}
