/*
 * Decides where a unit's control group lies and which controllers it needs. A path is built from
 * the manager's root, the slice and the unit's id, and is registered in the manager's map so that
 * two units can't share it. The controller masks start from a unit's own settings and are joined
 * with the needs of its members and siblings, then cut down to what is supported and not disabled
 * further up. Members' masks are cached in the slices, so changes must go through
 * unit_invalidate_cgroup_members_masks to reach the slices above.
 */
#include "core/control-groups/cgroup-paths.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/text/paths.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/memory-settings.h"
#include "core/execution/execution-queries.h"
#include "core/manager/manager.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <algorithm>

// ---- Paths ----

int unit_default_cgroup_path(const Unit *u, char **ret) {
    check(u && u->id);
    check(ret);
    if (unit_has_name(u, SPECIAL_ROOT_SLICE)) {
        *ret = TRY_NEW(strdup(u->manager->cgroup_root));
        return 0;
    }
    OwnedString slice_path, name;
    // The root slice adds no component, because its own path is the manager's root itself. With
    // the root "/", web.service in app.slice gets /app.slice/web.service, and directly under the
    // root slice /web.service.
    if (const Unit *slice = UNIT_GET_SLICE(u); slice && !unit_has_name(slice, SPECIAL_ROOT_SLICE))
        TRY(cg_slice_to_path(slice->id, Out(slice_path)));
    // The id becomes a directory name next to the kernel's own files, such as cgroup.procs, so it
    // is escaped first.
    TRY(cg_escape(u->id, Out(name)));
    *ret = TRY_NEW(path_join(empty_to_root(u->manager->cgroup_root), slice_path.get(), name.get())).release();
    return 0;
}

// Returns 1 after a change and 0 if the path is the same already. A null path gives up the present
// group without taking another.
int unit_set_cgroup_path(Unit *u, const char *path) {
    check(u);
    if (streq(u->cgroup_path, path))
        return 0;
    OwnedString copy;
    if (path) {
        copy = OwnedString(TRY_NEW(strdup(path)));
        // The new path is registered before the old group is released. If another unit holds it,
        // the error returns here and this unit keeps the path it had.
        TRY(hashmap_ensure_put(&u->manager->cgroup_unit, &string_hash_ops, copy.get(), u));
    }
    // Has to run while cgroup_path still holds the old value; after the assignment it would act on
    // the new path.
    unit_release_cgroup(u);
    u->cgroup_path = copy.release();
    return 1;
}

// A path chosen earlier is kept, even if the default would be a different one by now.
int unit_pick_cgroup_path(Unit *u) {
    check(u);
    if (u->cgroup_path)
        return 0;
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return -EINVAL;
    OwnedString path;
    int r = unit_default_cgroup_path(u, Out(path));
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to generate default cgroup path: %m");
    r = unit_set_cgroup_path(u, path.get());
    // This message has no %m because it names the cause itself: the path belongs to another unit.
    if (r == -EEXIST)
        return log_unit_error_errno(u, r, "Control group %s exists already.", empty_to_root(path.get()));
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to set unit's control group path to %s: %m",
                                    empty_to_root(path.get()));
    return 0;
}

// ---- What the settings of a unit need ----

static CGroupMask when(bool condition, CGroupMask mask) { return condition ? mask : CGroupMask{}; }

// A controller is needed as soon as one of its settings differs from its "not set" value. Startup
// values count too, even outside startup, so the controller is there when they come into force.
static CGroupMask mask_of_settings(Unit *u, const CGroupContext *c) {
    const bool weight =
        c->cpu_weight != CGROUP_WEIGHT_INVALID || c->startup_cpu_weight != CGROUP_WEIGHT_INVALID ||
        c->cpu_shares != CGROUP_CPU_SHARES_INVALID || c->startup_cpu_shares != CGROUP_CPU_SHARES_INVALID;
    const bool cpuset = c->allowed_cpus.set || c->startup_allowed_cpus.set || c->allowed_memory_nodes.set ||
                        c->startup_allowed_memory_nodes.set;
    const bool io_weight = c->io_weight != CGROUP_WEIGHT_INVALID ||
                           c->startup_io_weight != CGROUP_WEIGHT_INVALID ||
                           c->blockio_weight != CGROUP_BLKIO_WEIGHT_INVALID ||
                           c->startup_blockio_weight != CGROUP_BLKIO_WEIGHT_INVALID;
    const bool io = c->io_accounting || c->blockio_accounting || io_weight || c->io_device_weights ||
                    c->io_device_limits || c->io_device_latencies || c->blockio_device_weights ||
                    c->blockio_device_bandwidths;
    const bool memory =
        c->memory_accounting || c->memory_limit != CGROUP_LIMIT_MAX || unit_has_unified_memory_config(u);
    // IO is asked for together with BLKIO, and DEVICES together with its BPF counterpart,
    // whichever of the two the system has. unit_get_target_mask later drops what is not supported.
    return extend_joined(
        (c->cpu_accounting ? get_cpu_accounting_mask() : CGroupMask{}) |
        when(weight || c->cpu_quota_per_sec_usec != USEC_INFINITY, CGROUP_MASK_CPU) |
        when(cpuset, CGROUP_MASK_CPUSET) | when(io, CGROUP_MASK_IO | CGROUP_MASK_BLKIO) |
        when(memory, CGROUP_MASK_MEMORY) |
        when(c->device_allow || c->device_policy != CGROUP_DEVICE_POLICY_AUTO,
             CGROUP_MASK_DEVICES | CGROUP_MASK_BPF_DEVICES) |
        when(c->tasks_accounting || cgroup_tasks_max_isset(&c->tasks_max), CGROUP_MASK_PIDS));
}

static bool filters_addresses(const CGroupContext *c) {
    return !set_isempty(c->ip_address_allow) || !set_isempty(c->ip_address_deny);
}

static bool needs_firewall(const Unit *u, const CGroupContext *c) {
    // For the unit itself accounting and filter programs count as well; from the slices above,
    // only the address lists do.
    if (c->ip_accounting || filters_addresses(c) || c->ip_ingress_filter_paths || c->ip_egress_filter_paths)
        return true;
    // The lists of a slice hold for everything below it.
    while ((u = UNIT_GET_SLICE(u)) && (c = unit_get_cgroup_context(u)))
        if (filters_addresses(c))
            return true;
    return false;
}

CGroupMask unit_get_own_mask(Unit *u) {
    check(u);
    // A unit that is not loaded gets an empty mask, since its settings can't be relied on.
    const CGroupContext *c = u->load_state == UNIT_LOADED ? unit_get_cgroup_context(u) : nullptr;
    if (!c)
        return {};
    return mask_of_settings(u, c) | when(needs_firewall(u, c), CGROUP_MASK_BPF_FIREWALL) |
           when(c->bpf_foreign_programs, CGROUP_MASK_BPF_FOREIGN) |
           when(c->socket_bind_allow || c->socket_bind_deny, CGROUP_MASK_BPF_SOCKET_BIND) |
           when(!set_isempty(c->restrict_network_interfaces), CGROUP_MASK_BPF_RESTRICT_NETWORK_INTERFACES) |
           unit_get_delegate_mask(u);
}

// If the layout is not fully unified or can't be determined, a unit whose commands give up
// privileges gets no delegated controllers. Units without an execution context are not held back
// by this.
CGroupMask unit_get_delegate_mask(Unit *u) {
    check(u);
    if (!unit_cgroup_delegate(u))
        return {};
    // Only the unified layout keeps the processes of a delegated group from harming the rest.
    if (cg_all_unified() <= 0)
        if (const ExecContext *e = unit_get_exec_context(u); e && !exec_context_maintains_privileges(e))
            return {};
    return extend_joined(unit_get_cgroup_context(u)->delegate_controllers);
}

// Goes down the tree by recursion and caches the result in each slice. Units that are not slices
// have no members, so their field is returned as it is.
CGroupMask unit_get_members_mask(Unit *u) {
    check(u);
    if (u->cgroup_members_mask_valid || u->type != UNIT_SLICE)
        return u->cgroup_members_mask;
    CGroupMask mask = {};
    for (Unit *member : units_over(u, UNIT_ATOM_SLICE_OF)) {
        mask |= unit_get_own_mask(member) | unit_get_members_mask(member);
        // The old mask is an upper bound, because invalidation only adds bits to it. Once the
        // union reaches it, further members can't add anything: if the bound is CPU and memory and
        // the first two members need these, the rest need not be visited.
        if (mask && mask == u->cgroup_members_mask) // most of thousands are alike
            break;
    }
    u->cgroup_members_mask_valid = true;
    return u->cgroup_members_mask = mask;
}

// Until somebody asks, the slices' masks hold whatever any member may need.
void unit_invalidate_cgroup_members_masks(Unit *u) {
    check(u);
    if (u->type == UNIT_SLICE) // its lists of addresses hold for all of them
        u->cgroup_members_mask |= unit_get_own_mask(u) & CGROUP_MASK_BPF_FIREWALL;
    // Each slice receives the needs of the unit below it, including what that one has just
    // received, so the bits travel up to the top. Bits that are no longer needed stay until
    // unit_get_members_mask computes the mask again.
    for (Unit *slice; u; u = slice) {
        u->cgroup_members_mask_valid = false;
        u->cgroup_members_changed = true;
        slice = UNIT_GET_SLICE(u);
        if (slice)
            slice->cgroup_members_mask |= unit_get_own_mask(u) | u->cgroup_members_mask;
    }
}

// The slice's members include the unit itself. A unit without a slice has no siblings, so its own
// needs and those of its members stand in.
CGroupMask unit_get_siblings_mask(Unit *u) {
    check(u);
    Unit *slice = UNIT_GET_SLICE(u);
    return slice ? unit_get_members_mask(slice) : unit_get_own_mask(u) | unit_get_members_mask(u);
}

// Starts with the unit itself, so its own disabled controllers count along with those of every
// slice above.
CGroupMask unit_get_ancestor_disable_mask(Unit *u) {
    check(u);
    CGroupMask mask = {};
    for (; u; u = UNIT_GET_SLICE(u))
        if (const CGroupContext *c = unit_get_cgroup_context(u))
            mask |= c->disable_controllers;
    return mask;
}

// These are the controllers to turn on for the groups below. If the members need CPU and memory
// and a slice above disables memory, CPU remains.
CGroupMask unit_get_enable_mask(Unit *u) {
    check(u);
    return unit_get_members_mask(u) & u->manager->cgroup_supported & ~unit_get_ancestor_disable_mask(u);
}

CGroupMask unit_get_target_mask(Unit *u) {
    check(u);
    const CGroupMask own = unit_get_own_mask(u), supported = u->manager->cgroup_supported;
    if (own & ~supported & CGROUP_MASK_BPF_FIREWALL)
        emit_bpf_firewall_warning(u);
    // Siblings count because the unified layout enables a controller for all children of a group
    // at once: if one service needs memory, its neighbours get the controller too.
    return (own | unit_get_members_mask(u) | unit_get_siblings_mask(u)) & supported &
           ~unit_get_ancestor_disable_mask(u);
}

// The exclusive or leaves the bits that differ. For v1 controllers the group's own mask matters,
// for v2 controllers the one enabled for its children. An invalidated bit means that values must
// be written again, even if both masks agree.
bool unit_has_mask_realized(Unit *u, CGroupMask target_mask, CGroupMask enable_mask) {
    check(u);
    return u->cgroup_realized && !((u->cgroup_realized_mask ^ target_mask) & CGROUP_MASK_V1) &&
           !((u->cgroup_enabled_mask ^ enable_mask) & CGROUP_MASK_V2) && !u->cgroup_invalidated_mask;
}

// Finds the nearest group, starting with the unit's own, that has every controller in the mask. An
// empty mask is met by the first realized group; null means that none fits.
const char *unit_get_realized_cgroup_path(Unit *u, CGroupMask mask) {
    for (check(u); u; u = UNIT_GET_SLICE(u))
        if (u->cgroup_path && u->cgroup_realized && !(mask & ~u->cgroup_realized_mask))
            return u->cgroup_path;
    return nullptr;
}

// ---- Questions ----

bool unit_has_host_root_cgroup(const Unit *u) {
    check(u);
    return manager_owns_host_root_cgroup(u->manager) && unit_has_name(u, SPECIAL_ROOT_SLICE);
}

bool unit_cgroup_delegate(const Unit *u) {
    check(u);
    // The unit type decides first; the setting has no effect on types that can't delegate.
    if (!UNIT_VTABLE(u)->can_delegate)
        return false;
    const CGroupContext *c = unit_get_cgroup_context(u);
    return c && c->delegate;
}

bool unit_has_startup_cgroup_constraints(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    return c && (c->startup_cpu_weight != CGROUP_WEIGHT_INVALID ||
                 c->startup_cpu_shares != CGROUP_CPU_SHARES_INVALID ||
                 c->startup_io_weight != CGROUP_WEIGHT_INVALID ||
                 c->startup_blockio_weight != CGROUP_BLKIO_WEIGHT_INVALID || c->startup_allowed_cpus.set ||
                 c->startup_allowed_memory_nodes.set ||
                 std::ranges::any_of(memory_settings, [&](const MemorySetting &memory) {
                     // Memory settings are found through the table, so a new startup entry there
                     // is covered without a change here. The other startup settings are listed by
                     // hand above.
                     return memory.at_startup && memory.is_set(c);
                 }));
}
