/*
 * Brings control groups in line with what their units ask for. Changes are noted in
 * cgroup_invalidated_mask and the unit is queued; the dispatcher, or a direct call such as before
 * processes are moved in, compares wanted masks with realized ones. On a difference, controllers
 * are first withdrawn below the unit, then added above it from the top down, and last the unit
 * gets its exact masks. update_cgroup() does this for one group: it makes the directory, enables
 * controllers, applies settings and programs, and leaves marks as extended attributes.
 */
#include "core/control-groups/cgroup-realization.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/collections/hash-containers.h"
#include "basic/text/paths.h"
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/cgroup-attributes.h"
#include "core/control-groups/cgroup-events.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/execution/execution-records.h"
#include "core/manager/manager-state.h"
#include "core/manager/system-watches.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-states.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/packet-filter/firewall-context.h"

#include <initializer_list>

// ---- The queue ----

void unit_add_to_cgroup_realize_queue(Unit *u) {
    check(u);
    u->manager->cgroup_realize_queue.add(u);
}

void unit_remove_from_cgroup_realize_queue(Unit *u) {
    check(u);
    u->manager->cgroup_realize_queue.remove(u);
}

// What one unit needs changes what its siblings and everything above must have. They are looked at from the
// queue, once for all such changes.
void unit_add_family_to_cgroup_realize_queue(Unit *slice) {
    // A slice without the mark is passed over but doesn't end the climb. look_at_members() takes
    // the mark away when the slice's turn comes.
    for (check(slice && slice->type == UNIT_SLICE); slice; slice = UNIT_GET_SLICE(slice))
        if (slice->cgroup_members_changed)
            unit_add_to_cgroup_realize_queue(slice);
}

// Those that changed themselves wait in the queue already.
static void look_at_members(Unit *slice) {
    // Cleared before looking, so that a later change marks the slice anew.
    slice->cgroup_members_changed = false;
    const CGroupMask offered = unit_get_enable_mask(slice);
    // Members depend on the slice through what it offers them. If that is the same as last time,
    // none of them needs a look.
    if (offered == slice->cgroup_offered_mask)
        return;
    slice->cgroup_offered_mask = offered;
    // Members that don't run or have no group yet are left out; they are realized when they start.
    for (Unit *member : units_over(slice, UNIT_ATOM_SLICE_OF))
        if (!UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(member)) && member->cgroup_realized &&
            !unit_has_mask_realized(member, unit_get_target_mask(member), unit_get_enable_mask(member)))
            unit_add_to_cgroup_realize_queue(member);
}

void unit_invalidate_cgroup(Unit *u, CGroupMask mask) {
    check(u);
    if (!UNIT_HAS_CGROUP_CONTEXT(u) || !mask)
        return;
    // Comes before the early return below, since the cached masks can be stale even if the same
    // controllers are marked already.
    unit_invalidate_cgroup_members_masks(u);
    if (unit_has_startup_cgroup_constraints(u)) // perhaps only since now
        (void) set_ensure_put(&u->manager->startup_units, nullptr, u);
    // These are the newer and the older form of the same controller, so a change to one concerns
    // both.
    if (mask & (CGROUP_MASK_IO | CGROUP_MASK_BLKIO))
        mask |= CGROUP_MASK_IO | CGROUP_MASK_BLKIO;
    mask = extend_joined(mask);
    // Goes on only for a bit that is new: with memory marked, another request for memory ends
    // here, while one for memory and pids doesn't.
    if (!(mask & ~u->cgroup_invalidated_mask))
        return;
    u->cgroup_invalidated_mask |= mask;
    unit_add_to_cgroup_realize_queue(u);
}

void unit_invalidate_cgroup_bpf(Unit *u) {
    check(u);
    // A unit that is marked already ends the walk, for itself and for what lies below it.
    if (!UNIT_HAS_CGROUP_CONTEXT(u) || u->cgroup_invalidated_mask & CGROUP_MASK_BPF_FIREWALL)
        return;
    u->cgroup_invalidated_mask |= CGROUP_MASK_BPF_FIREWALL;
    unit_add_to_cgroup_realize_queue(u);
    // The address lists of a slice hold for everything below it.
    if (u->type == UNIT_SLICE)
        for (Unit *member : units_over(u, UNIT_ATOM_SLICE_OF))
            unit_invalidate_cgroup_bpf(member);
}

void manager_invalidate_startup_units(Manager *m) {
    check(m);
    for (Unit *u : values<Unit>(m->startup_units)) {
        // Controllers whose values may differ during startup, so they are written again when that
        // phase changes.
        unit_invalidate_cgroup(u, CGROUP_MASK_CPU | CGROUP_MASK_CPUSET | CGROUP_MASK_IO | CGROUP_MASK_BLKIO);
        // Used for its reach: it descends to the members and queues them, and update_cgroup() then
        // applies all their settings, not just the firewall.
        if (const CGroupContext *c = unit_get_cgroup_context(u); c && c->default_startup_memory_low_set)
            unit_invalidate_cgroup_bpf(u); // and all below it
    }
}

// ---- Marks that other programs read ----

namespace {

// A new group has none that could be removed.
struct Marks {
    Unit *unit;
    bool is_new;

    void set(const char *name, const char *value, size_t size) const {
        unit_set_xattr_graceful(unit, name, value, size);
    }
    void remove(const char *name) const {
        if (!is_new)
            unit_remove_xattr_graceful(unit, name);
    }
    // Removing counts as much as setting: a group that is kept would otherwise go on showing a
    // mark that no longer holds.
    void operator()(const char *name, bool is_set, const char *value = "1") const {
        is_set ? set(name, value, strlen(value)) : remove(name);
    }
};

} // namespace

// Adds texts with a NUL between two of them.
static int append_patterns(OwnedString &value, size_t *size, const Set *patterns) {
    // Starts anew with each call, so the second set doesn't begin with a NUL after the separator.
    bool first = true;
    for (const char *pattern : values<char>(patterns)) {
        const size_t length = strlen(pattern);
        // One byte more than the text, for the NUL that may go before it. The value isn't a C
        // string; *size alone says where it ends.
        TRY_NEW(greedy_realloc(value, *size + length + 1));
        if (!first)
            value[(*size)++] = 0;
        memcpy(value.get() + *size, pattern, length);
        *size += length;
        first = false;
    }
    return 0;
}

static void mark_log_filter_patterns(const Marks &mark) {
    static constexpr char name[] = "user.kestrind_log_filter_patterns", separator = '\xff';
    const ExecContext *c = unit_get_exec_context(mark.unit);
    if (!c)
        return;
    if (set_isempty(c->log_filter_allowed_patterns) && set_isempty(c->log_filter_denied_patterns))
        return mark.remove(name);

    // Allowed patterns come first, then the separator, then the denied ones. Allowed a and b with
    // denied c give the five bytes a, NUL, b, 0xff, c; with none allowed, the value starts with
    // 0xff. That byte can't occur in UTF-8 text.
    OwnedString value;
    size_t size = 0;
    if (append_patterns(value, &size, c->log_filter_allowed_patterns) < 0 || !greedy_realloc(value, size + 1))
        return static_cast<void>(log_oom_debug());
    value[size++] = separator;
    if (append_patterns(value, &size, c->log_filter_denied_patterns) < 0)
        return static_cast<void>(log_oom_debug());
    mark.set(name, value.get(), size);
}

static void mark_survival(const Marks &mark) {
    const Unit *u = mark.unit;
    static constexpr char user[] = "user.survive_final_kill_signal",
                          trusted[] = "trusted.survive_final_kill_signal";
    if (!u->survive_final_kill_signal) {
        // Either name may have been used before, so both are cleared.
        mark.remove(user);
        mark.remove(trusted);
        return;
    }
    // Not done through mark.set(), which returns nothing: the result decides whether the second
    // name is needed.
    int r = cg_set_xattr(u->cgroup_path, user, "1", 1, 0);
    if (ERRNO_IS_NOT_SUPPORTED(r)) // older kernels
        r = cg_set_xattr(u->cgroup_path, trusted, "1", 1, 0);
    if (r < 0)
        log_unit_debug_errno(
            u, r, "Failed to set 'survive_final_kill_signal' xattr on control group %s, ignoring: %m",
            empty_to_root(u->cgroup_path));
}

static void mark_group(const Marks &mark, const CGroupContext *c) {
    Unit *u = mark.unit;
    // At most one of these two holds, and the other is removed, so a changed preference doesn't
    // leave both.
    mark("user.zelmd_omit", c->managed_oom_preference == MANAGED_OOM_PREFERENCE_OMIT);
    mark("user.zelmd_avoid", c->managed_oom_preference == MANAGED_OOM_PREFERENCE_AVOID);
    mark_log_filter_patterns(mark);
    mark("user.coredump_receive", unit_cgroup_delegate(u) && c->coredump_receive);
    // What follows is for the system manager, as writing trusted attributes takes privileges that
    // a user's manager normally lacks.
    if (!MANAGER_IS_SYSTEM(u->manager))
        return;
    const bool has_id = !cv_id128_is_null(u->invocation_id);
    for (const char *name : {"trusted.invocation_id", "user.invocation_id"})
        mark(name, has_id, u->invocation_id_string);
    for (const char *name : {"trusted.delegate", "user.delegate"})
        mark(name, unit_cgroup_delegate(u));
    mark_survival(mark);
}

// ---- One group ----

static void read_group_id(Unit *u) {
    // 0 means unknown, and unit_modify_nft_set() then does nothing. Reset first, so that a failure
    // doesn't leave the ID of an earlier group.
    u->cgroup_id = 0;
    OwnedString path;
    int r = cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(path));
    if (r < 0)
        return static_cast<void>(
            log_unit_warning_errno(u, r, "Failed to get full cgroup path on cgroup %s, ignoring: %m",
                                   empty_to_root(u->cgroup_path)));
    r = cg_path_get_cgroupid(path.get(), &u->cgroup_id);
    if (r < 0)
        log_unit_full_errno(u, ERRNO_IS_NOT_SUPPORTED(r) ? LOG_DEBUG : LOG_WARNING, r,
                            "Failed to get cgroup ID of cgroup %s, ignoring: %m", path.get());
}

static const char *migrate_callback(CGroupMask mask, void *unit) {
    return or_empty(unit_get_realized_cgroup_path(static_cast<Unit *>(unit), mask));
}

// With controllers in hierarchies of their own, processes follow to the nearest group that still has each of
// them.
static void update_legacy_hierarchies(Unit *u, CGroupMask target_mask, CGroupMask migrate_mask) {
    const char *shown = empty_to_root(u->cgroup_path);
    const CGroupMask supported = u->manager->cgroup_supported;
    // Must come before the trimming, as a group with processes in it can't be removed.
    int r = cg_migrate_v1_controllers(supported, migrate_mask, u->cgroup_path, migrate_callback, u);
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to migrate controller cgroups from %s, ignoring: %m", shown);
    // The inverted mask names the controllers in which the group is no longer wanted. For the root
    // slice the group itself is kept.
    r = cg_trim_v1_controllers(supported, ~target_mask, u->cgroup_path,
                               !unit_has_name(u, SPECIAL_ROOT_SLICE));
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to delete controller cgroups %s, ignoring: %m", shown);
}

static int update_cgroup(Unit *u, CGroupMask target_mask, CGroupMask enable_mask, ManagerState state) {
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!c)
        return 0;
    // Everything below works on this path, so it is settled first.
    TRY(unit_pick_cgroup_path(u));

    const CGroupMask supported = u->manager->cgroup_supported;
    // Above 0 if the group is new, 0 if it was there.
    const int created = cg_create_everywhere(supported, target_mask, u->cgroup_path);
    if (created < 0) { // containers may be given none, as the manager has said
        const int level = created == -EROFS || ERRNO_IS_PRIVILEGE(created) ? LOG_DEBUG : LOG_ERR;
        return log_unit_full_errno(u, level, created, "Failed to create cgroup %s: %m",
                                   empty_to_root(u->cgroup_path));
    }
    if (created > 0) { // nothing is attached to it, and it counts from 0
        unit_remove_bpf(u, CGROUP_MASK_BPF);
        u->oom_kill_last = u->managed_oom_kill_last = 0;
    }
    if (cg_unified_controller(MANAGER_HIERARCHY) > 0)
        read_group_id(u);
    (void) unit_watch_cgroup(u);
    (void) unit_watch_cgroup_memory(u);

    // What a delegated group gives to those below it is the business of whoever it belongs to.
    CGroupMask migrate_mask = {};
    if (created > 0 || !u->cgroup_realized || !unit_cgroup_delegate(u)) {
        CGroupMask enabled = {};
        const int r = cg_enable_everywhere(supported, enable_mask, u->cgroup_path, &enabled);
        if (r < 0)
            log_unit_warning_errno(u, r, "Failed to enable/disable controllers on cgroup %s, ignoring: %m",
                                   empty_to_root(u->cgroup_path));
        // Records what was really enabled and not what was asked for, so a controller that is
        // missing still shows as a difference in the next comparison.
        u->cgroup_enabled_mask = enabled;
        // Controllers that were gained or lost, whose processes now belong in another group:
        // realized cpu and memory with target memory and pids give cpu and pids. Has to be worked
        // out before the old mask is overwritten below.
        migrate_mask = u->cgroup_realized_mask ^ target_mask;
    }
    u->cgroup_realized = true;
    u->cgroup_realized_mask = target_mask;
    if (cg_all_unified() == 0)
        update_legacy_hierarchies(u, target_mask, migrate_mask);

    // All kinds of programs, as those that nobody asks for any more must go.
    const CGroupMask programs = supported & CGROUP_MASK_BPF & ~unit_get_ancestor_disable_mask(u);
    // Kinds that a slice above has disabled are detached here, since the call below isn't told of
    // them.
    unit_remove_bpf(u, CGROUP_MASK_BPF & ~programs);
    cgroup_context_apply(u, target_mask | programs, state);
    mark_group({u, created > 0}, c);
    // The manager itself runs in this unit, so its pressure source is set up once the group is
    // there.
    if (unit_has_name(u, SPECIAL_INIT_SCOPE))
        (void) manager_setup_memory_pressure_event_source(u->manager);
    return 0;
}

// ---- The tree ----

// Those above only gain controllers before the unit gets its own.
static int enable_above(Unit *u, ManagerState state) {
    // The slice above goes first, as the kernel lets a group pass on only those controllers that
    // it was given by its parent.
    if (Unit *slice = UNIT_GET_SLICE(u))
        TRY(enable_above(slice, state));
    const CGroupMask target = unit_get_target_mask(u), enable = unit_get_enable_mask(u);
    // Older controllers are judged by where the group exists, newer ones by what it passes on,
    // hence the two different masks.
    if (u->cgroup_realized && !(target & ~u->cgroup_realized_mask & CGROUP_MASK_V1) &&
        !(enable & ~u->cgroup_enabled_mask & CGROUP_MASK_V2))
        return 0;
    // Joined with what is there, so nothing is taken away yet: enabled cpu and wanted memory give
    // both. The cpu controller goes when the slice itself is realized.
    return update_cgroup(u, u->cgroup_realized_mask | target, u->cgroup_enabled_mask | enable, state);
}

// Those below only lose controllers before the unit stops offering them.
static int disable_below(Unit *u, ManagerState state) {
    if (u->type != UNIT_SLICE)
        return 0;
    for (Unit *member : units_over(u, UNIT_ATOM_SLICE_OF)) {
        if (!member->cgroup_realized)
            continue;
        (void) disable_below(member, state);
        // Those further down have been dealt with by now. The order matters, as the kernel won't
        // let a group stop passing on a controller that a child still passes on.
        const CGroupMask target = unit_get_target_mask(member), enable = unit_get_enable_mask(member);
        if (!(member->cgroup_realized_mask & ~target & CGROUP_MASK_V1) &&
            !(member->cgroup_enabled_mask & ~enable & CGROUP_MASK_V2))
            continue;
        // The intersection can only take away: realized cpu and memory with target memory and pids
        // leave memory. The pids controller comes when the member itself is realized.
        TRY(update_cgroup(member, target & member->cgroup_realized_mask, enable & member->cgroup_enabled_mask,
                          state));
    }
    return 0;
}

static int realize_now(Unit *u, ManagerState state) {
    // Done first, even if there turns out to be nothing to do or a step fails. The dispatcher
    // takes the head of the queue each time and would otherwise meet this unit forever.
    unit_remove_from_cgroup_realize_queue(u);
    const CGroupMask target = unit_get_target_mask(u), enable = unit_get_enable_mask(u);
    if (unit_has_mask_realized(u, target, enable))
        return 0;
    TRY(disable_below(u, state));
    if (Unit *slice = UNIT_GET_SLICE(u))
        TRY(enable_above(slice, state));
    TRY(update_cgroup(u, target, enable, state));
    // Reached only if all went well; after a failure the changes stay marked.
    u->cgroup_invalidated_mask = {};
    return 0;
}

int unit_realize_cgroup(Unit *u) {
    check(u);
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return 0;
    // The slices are merely queued here. What this unit needs from them at once is added by
    // enable_above().
    if (Unit *slice = UNIT_GET_SLICE(u))
        unit_add_family_to_cgroup_realize_queue(slice);
    return realize_now(u, manager_state(u->manager));
}

int unit_take_over_processes(Unit *u, const char *group) {
    TRY(unit_realize_cgroup(u));
    // Without a group there is nowhere to move to, and with the same group nothing to move.
    if (!u->cgroup_path || streq(u->cgroup_path, group))
        return 0;
    const int moved =
        TRY(cg_migrate_recursive(MANAGER_HIERARCHY, group, MANAGER_HIERARCHY, u->cgroup_path, CGroupFlags{}));
    // So far the processes moved only in the manager's own hierarchy. The full mask makes them
    // follow in those of all controllers, though no mask of the unit has changed.
    if (moved > 0 && cg_all_unified() == 0)
        update_legacy_hierarchies(u, u->cgroup_realized_mask, CGROUP_MASK_ALL);
    (void) cg_trim_everywhere(u->manager->cgroup_supported, group, true);
    return moved;
}

unsigned manager_dispatch_cgroup_realize_queue(Manager *m) {
    check(m);
    // Asked once, so that all units of this run get values for the same phase.
    const ManagerState state = manager_state(m);
    unsigned n = 0;
    // The head is read anew each time, because handling one unit can queue others and take them
    // off.
    while (Unit *u = m->cgroup_realize_queue.first) {
        // Dropped without being counted; starting the unit realizes its group.
        if (UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u))) {
            unit_remove_from_cgroup_realize_queue(u);
            continue;
        }
        // Has to come before realize_now(), which may return early if the slice's own masks fit,
        // while its members still need a look.
        if (u->cgroup_members_changed)
            look_at_members(u);
        const int r = realize_now(u, state);
        if (r < 0)
            log_full_errno(r == -EROFS || ERRNO_IS_PRIVILEGE(r) ? LOG_DEBUG : LOG_WARNING, r,
                           "Failed to realize cgroups for queued unit %s, ignoring: %m", u->id);
        // Counts failures too: the result says how many units were handled, not how many
        // succeeded.
        n++;
    }
    return n;
}

// ---- Sets of the packet filter ----

void unit_modify_nft_set(Unit *u, bool add) {
    check(u);
    Manager *m = u->manager;
    const CGroupContext *c = unit_get_cgroup_context(u);
    // Without an ID there is no element to add or delete.
    if (!MANAGER_IS_SYSTEM(m) || !c || c->nft_set_context.n_sets == 0 || cg_all_unified() <= 0 ||
        u->cgroup_id == 0)
        return;
    // Opened at the first need and then kept in the manager for all units.
    if (!m->fw_ctx && fw_ctx_new_full(&m->fw_ctx, false) < 0)
        return;
    for (size_t i = 0; i < c->nft_set_context.n_sets; i++) {
        const NFTSet &set = c->nft_set_context.sets[i];
        // Only sets of this source hold group IDs.
        if (set.source != NFT_SET_SOURCE_CGROUP)
            continue;
        // The element is the ID itself. A failure is logged and the remaining sets are still
        // tried.
        const int r = nft_set_element_modify_any(m->fw_ctx, add, set.nfproto, set.table, set.set,
                                                 &u->cgroup_id, sizeof u->cgroup_id);
        if (r < 0)
            log_warning_errno(
                r, "Failed to %s NFT set: family %s, table %s, set %s, cgroup %lu, ignoring: %m",
                add ? "add" : "delete", nfproto_to_string(set.nfproto), set.table, set.set, u->cgroup_id);
        else
            log_debug("%s NFT set: family %s, table %s, set %s, cgroup %lu", add ? "Added" : "Deleted",
                      nfproto_to_string(set.nfproto), set.table, set.set, u->cgroup_id);
    }
}
