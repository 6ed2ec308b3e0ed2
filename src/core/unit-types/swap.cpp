/*
 * Loads swap units, links those of one device and joins them to the manager through swap_vtable.
 * Their settings come from a unit file or from the kernel's table, which wins in swap_parameters.
 * Loading settles the path first, because the description, the mount dependencies and the device
 * node are worked out from it. Units with the same node form a chain whose first member is in the
 * manager's map; swap_following picks a leader from it. Changes of state go through
 * swap_set_state, which also wakes waiting jobs along the chain.
 */
#include "core/unit-types/swap.h"
#include "core/state/kept-lines.h"

#include "basic/files/device-paths.h"
#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/execution/execution-dump.h"
#include "core/jobs/job-life.h"
#include "core/unit-types/control-processes.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-loading.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-names.h"

#include <initializer_list>
#include <sys/stat.h>

static constexpr NameTable<SwapExecCommand, _SWAP_EXEC_COMMAND_MAX> commands{{
    {SWAP_EXEC_ACTIVATE, "ExecActivate"},
    {SWAP_EXEC_DEACTIVATE, "ExecDeactivate"},
}};
DEFINE_NAMES(swap_exec_command, SwapExecCommand, commands);

static constexpr NameTable<SwapResult, _SWAP_RESULT_MAX> results{{
    {SWAP_SUCCESS, "success"},
    {SWAP_FAILURE_RESOURCES, "resources"},
    {SWAP_FAILURE_TIMEOUT, "timeout"},
    {SWAP_FAILURE_EXIT_CODE, "exit-code"},
    {SWAP_FAILURE_SIGNAL, "signal"},
    {SWAP_FAILURE_CORE_DUMP, "core-dump"},
    {SWAP_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
}};
DEFINE_NAMES(swap_result, SwapResult, results);

// SWAP_ACTIVATING_DONE counts as active already: the table lists the area, though swapon hasn't
// exited. The step to SWAP_ACTIVE is then no change to the rest of the manager.
static constexpr StateTable<SwapState, _SWAP_STATE_MAX> states{{
    {SWAP_DEAD, UNIT_INACTIVE},
    {SWAP_ACTIVATING, UNIT_ACTIVATING},
    {SWAP_ACTIVATING_DONE, UNIT_ACTIVE},
    {SWAP_ACTIVE, UNIT_ACTIVE},
    {SWAP_DEACTIVATING, UNIT_DEACTIVATING},
    {SWAP_DEACTIVATING_SIGTERM, UNIT_DEACTIVATING},
    {SWAP_DEACTIVATING_SIGKILL, UNIT_DEACTIVATING},
    {SWAP_FAILED, UNIT_FAILED},
    {SWAP_CLEANING, UNIT_MAINTENANCE},
}};

// ---- Units of one device ----

Swap *swap_chain(const Swap *s) {
    // The map holds only the first unit of a node; the others hang on it through same_devnode. A
    // unit without a node has no chain.
    return s->devnode ? static_cast<Swap *>(hashmap_get(s->meta.manager->swaps_by_devnode, s->devnode))
                      : nullptr;
}

// Moves the unit from its chain to that of devnode, or just out of it for null. The map borrows
// its key from the first unit's devnode, so when another unit becomes the first, key and value
// have to be replaced together.
int swap_set_devnode(Swap *s, const char *devnode) {
    Manager *m = s->meta.manager;
    OwnedString node;
    if (devnode) {
        TRY(hashmap_ensure_allocated(&m->swaps_by_devnode, &path_hash_ops));
        // Copied before anything is taken apart, so that a failed allocation leaves the old chain
        // whole.
        node = TRY_NEW(copy_text(devnode));
    }
    if (s->devnode) {
        // The node's name in the map belongs to the first unit: the next one's takes its place.
        Swap *first = swap_chain(s);
        list_remove<&Swap::same_devnode>(first, s);
        // Has to come before the string is freed, or the map would be left with a key that is
        // gone.
        if (first && m->swaps_by_devnode)
            (void) hashmap_replace(m->swaps_by_devnode, first->devnode, first);
        else
            (void) hashmap_remove(m->swaps_by_devnode, s->devnode);
        free(s->devnode);
        s->devnode = nullptr;
    }
    if (!node)
        return 0;
    Swap *first = static_cast<Swap *>(hashmap_get(m->swaps_by_devnode, node.get()));
    // The unit becomes the first of the chain, so its string takes over as the key. If A was alone
    // and B is added, the map leads from B's string to B, and the list is B, A. If this step
    // fails, the unit is in no chain.
    const int r = TRY(hashmap_replace(m->swaps_by_devnode, node.get(), s));
    s->devnode = node.release();
    list_prepend<&Swap::same_devnode>(first, s);
    return r;
}

static bool has_name_of_node(const Swap *s) { return streq(s->what, s->devnode); }

// The unit whose jobs and states stand for this one's: the one with a file, else the one named after the
// node.
static Unit *swap_following(Unit *u) {
    // Say a device has the units X, Y and Z in this order, none with a file, and Y is named after
    // the node: X finds Y through next, Z finds it through previous, and Y follows nobody. If Z
    // had a file, X and Y would both follow Z.
    Swap *s = as<Swap>(u), *first = swap_chain(s);
    if (s->from_fragment)
        return nullptr;
    for (Swap *other : each_in_list<&Swap::same_devnode>(first))
        if (other->from_fragment)
            return &other->meta;
    if (has_name_of_node(s))
        return nullptr;
    for (Swap *other = s->same_devnode.next; other; other = other->same_devnode.next)
        if (has_name_of_node(other))
            return &other->meta;
    for (Swap *other = s->same_devnode.previous; other; other = other->same_devnode.previous)
        if (has_name_of_node(other))
            return &other->meta;
    // With no better leader the first of the chain stands for the others and follows nobody
    // itself.
    return first && first != s ? &first->meta : nullptr;
}

static int swap_following_set(Unit *u, Set **ret) {
    const Swap *s = as<Swap>(u);
    *ret = nullptr;
    if (!s->same_devnode.next && !s->same_devnode.previous)
        return 0;
    // Frees a half-filled set if an insertion fails; the caller gets only a complete one.
    OwnedSet others;
    for (Swap *other : each_in_list<&Swap::same_devnode>(swap_chain(s)))
        if (other != s)
            TRY(set_ensure_put(InOut(others), nullptr, &other->meta));
    *ret = others.release();
    return 1;
}

// ---- Life of the record ----

static void swap_init(Unit *u) {
    Swap *s = as<Swap>(u);
    check(u->load_state == UNIT_STUB);
    s->timeout_usec = u->manager->defaults.timeout_start_usec;
    s->exec_context.std_output = u->manager->defaults.std_output;
    s->exec_context.std_error = u->manager->defaults.std_error;
    s->control_pid = PIDREF_NULL;
    s->control_command_id = _SWAP_EXEC_COMMAND_INVALID;
    u->ignore_on_isolate = true;
}

static void swap_done(Unit *u) {
    Swap *s = as<Swap>(u);
    (void) swap_set_devnode(s, nullptr);
    // Cleared before the table's strings are freed, so that swap_parameters no longer leads to
    // them.
    s->from_proc_swaps = false;
    for (char **text : {&s->parameters_proc_swaps.what, &s->parameters_fragment.what,
                        &s->parameters_fragment.options, &s->what}) {
        free(*text);
        *text = nullptr;
    }
    s->exec_runtime = exec_runtime_free(s->exec_runtime);
    exec_command_done_array(s->exec_command, _SWAP_EXEC_COMMAND_MAX);
    forget_command(s, _SWAP_EXEC_COMMAND_INVALID);
}

// A state without a command first drops what is left of the last one. Setting the present state
// again has a use too: is_off and is_newly_on do it to wake the jobs of the other units.
void swap_set_state(Swap *s, SwapState state) {
    if (!swap_has_command(state))
        forget_command(s, _SWAP_EXEC_COMMAND_INVALID);
    change_state(s, state, states, swap_state_to_string);
    // A start of another unit may have waited for this one's job.
    for (Swap *other : each_in_list<&Swap::same_devnode>(swap_chain(s)))
        if (other != s && other->meta.job)
            job_add_to_run_queue(other->meta.job);
}

// ---- Parameters ----

const SwapParameters *swap_parameters(const Swap *s) {
    // The table tells what the kernel has in use, so it beats the file. A unit known from neither
    // gets null, which callers have to expect.
    return s->from_proc_swaps ? &s->parameters_proc_swaps
           : s->from_fragment ? &s->parameters_fragment
                              : nullptr;
}

int swap_get_priority(const Swap *s) {
    check(s);
    // A priority of -2 in the table beats 10 in the file. Unlike swap_parameters, this goes on to
    // the file if the table's values hold no priority.
    return s->from_proc_swaps && s->parameters_proc_swaps.priority_set ? s->parameters_proc_swaps.priority
           : s->from_fragment && s->parameters_fragment.priority_set   ? s->parameters_fragment.priority
                                                                       : -1;
}

const char *swap_get_options(const Swap *s) {
    check(s);
    return s->from_fragment ? s->parameters_fragment.options : nullptr;
}

// ---- Loading ----

static int derive_what(Swap *s) {
    // A path set before stays. Otherwise the file's comes before the table's, and with neither the
    // unit's name is turned back into a path: dev-sda2.swap gives /dev/sda2.
    const char *what = s->parameters_fragment.what ?: s->parameters_proc_swaps.what;
    if (!s->what && what)
        s->what = TRY_NEW(strdup(what));
    else if (!s->what)
        TRY(unit_name_to_path(s->meta.id, &s->what));
    path_simplify(s->what);
    return 0;
}

static int add_device_dependencies(Swap *s) {
    Unit *u = &s->meta;
    const SwapParameters *p = swap_parameters(s);
    if (!p || !p->what)
        return 0;
    const UnitDependencyMask mask = s->from_proc_swaps ? UNIT_DEPENDENCY_PROC_SWAP : UNIT_DEPENDENCY_FILE;
    if (!is_device_path(p->what)) // a file, on a file system that has to be writable
        return unit_add_dependency_by_name(u, UNIT_AFTER, "corvane-remount-fs.service", true, mask);
    TRY(unit_add_node_dependency(u, p->what, UNIT_REQUIRES, mask));
    return unit_add_blockdev_dependency(u, p->what, mask);
}

int swap_find_devnode(Swap *s) {
    struct stat status;
    // A swap file has no device node, and a missing path has none for now, so both leave the
    // chain. swap_process_device_new links the unit again when its device turns up.
    if (stat(s->what, &status) < 0 || !S_ISBLK(status.st_mode))
        return swap_set_devnode(s, nullptr);
    OwnedString node;
    const int r = devname_from_devnum(S_IFBLK, status.st_rdev, Out(node));
    // Not fatal: the unit stays in the chain it had, and loading goes on.
    if (r < 0) {
        log_unit_full_errno(&s->meta, r == -ENOENT ? LOG_DEBUG : LOG_WARNING, r,
                            "Failed to get device node for swap %s: %m", s->what);
        return 0;
    }
    return swap_set_devnode(s, node.get());
}

static int add_default_dependencies(Unit *u) {
    if (!u->default_dependencies || !MANAGER_IS_SYSTEM(u->manager) || detect_container() > 0)
        return 0;
    TRY(unit_add_dependency_by_name(u, UNIT_BEFORE, "swap.target", true, UNIT_DEPENDENCY_DEFAULT));
    // The conflict has the area switched off when umount.target is started at shutdown, and the
    // order has that done before the target is reached.
    return unit_add_two_dependencies_by_name(u, UNIT_BEFORE, UNIT_CONFLICTS, "umount.target", true,
                                             UNIT_DEPENDENCY_DEFAULT);
}

static int add_extras(Swap *s) {
    Unit *u = &s->meta;
    // Has to be set before add_device_dependencies, since swap_parameters gives the file's values
    // only with this flag.
    if (u->fragment_path)
        s->from_fragment = true;
    TRY(derive_what(s));
    if (!u->description)
        TRY(unit_set_description(u, s->what));
    TRY(unit_require_mounts_for(u, s->what, UNIT_DEPENDENCY_IMPLICIT));
    TRY(add_device_dependencies(s));
    TRY(swap_find_devnode(s));
    TRY(unit_patch_contexts(u));
    TRY(unit_add_exec_dependencies(u, &s->exec_context));
    TRY(unit_set_default_slice(u));
    return add_default_dependencies(u);
}

static int verify(Swap *s) {
    Unit *u = &s->meta;
    OwnedString name;
    const int r = unit_name_from_path(s->what, ".swap", Out(name));
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to generate unit name from path: %m");
    // A path of /dev/sda2 needs dev-sda2.swap among the unit's names. setup_unit finds units by
    // the name made from the path, so under another name it would miss this one and create a
    // second.
    if (!unit_has_name(u, name.get()))
        return log_unit_error_errno(u, ENOEXEC, "Value of What= and unit name do not match, not loading.");
    if (s->exec_context.pam_name && s->kill_context.kill_mode != KILL_CONTROL_GROUP)
        return log_unit_error_errno(
            u, ENOEXEC, "Unit has PAM enabled. Kill mode must be set to 'control-group'. Refusing to load.");
    return 0;
}

static int swap_load(Unit *u) {
    Swap *s = as<Swap>(u);
    check(u->load_state == UNIT_STUB);
    // The kernel's table can know an area that has no unit file, so a file is asked for only if
    // the unit isn't from there.
    const int loaded = unit_load_fragment_and_dropin(u, !s->from_proc_swaps);
    if (u->load_state != UNIT_LOADED && !s->from_proc_swaps)
        return loaded < 0 ? loaded : 0;
    const int extras = add_extras(s); // also for a unit that only the kernel's table knows
    // Both errors are held back until the extras have been tried, and that of the file is reported
    // first.
    TRY(loaded);
    TRY(extras);
    return u->load_state == UNIT_LOADED ? verify(s) : 0;
}

static bool swap_is_extrinsic(Unit *u) { return MANAGER_IS_USER(u->manager); }

static void swap_dump(Unit *u, FILE *f, const char *prefix) {
    const Swap *s = as<Swap>(u);
    prefix = or_empty(prefix);
    const auto line = [&](const char *name, const char *value) {
        fprintf(f, "%s%s: %s\n", prefix, name, value);
    };
    line("Swap State", swap_state_to_string(s->state));
    line("Result", swap_result_to_string(s->result));
    line("Clean Result", swap_result_to_string(s->clean_result));
    line("What", or_none(s->what));
    line("From /proc/swaps", yes_no(s->from_proc_swaps));
    line("From fragment", yes_no(s->from_fragment));
    line("Extrinsic", yes_no(swap_is_extrinsic(u)));
    if (s->devnode)
        line("Device Node", s->devnode);
    // Shows the source in use: for a listed area that is the table's priority, even if the file
    // sets another.
    if (const SwapParameters *p = swap_parameters(s)) {
        fprintf(f, "%sPriority: %i\n", prefix, p->priority);
        line("Options", or_empty(p->options));
    }
    line("TimeoutSec", timespan_text(s->timeout_usec).text);
    if (pidref_is_set(&s->control_pid))
        fprintf(f, "%sControl PID: %i\n", prefix, s->control_pid.pid);
    exec_context_dump(&s->exec_context, f, prefix);
    kill_context_dump(&s->kill_context, f, prefix);
    cgroup_context_dump(u, f, prefix);
}

using StreamRecord = Swap;
// These lines carry a running command over a reload. The state read back waits in
// deserialized_state for swap_coldplug; what the table says isn't among them, as swap_enumerate
// reads it anew.
static constexpr StreamLine<Swap> lines[] = {
    STATE(swap_state),
    RESULT("result", result, swap_result),
    PROCESS("control-pid", control_pid),
    CONTROL_COMMAND(swap_exec_command),
};

// The offsets let code for all unit types find these members inside a Swap. may_gc keeps a unit
// for as long as its area is listed. The names in sections are parted by zero bytes, and the
// literal's own final zero makes the empty string that ends the list.
constinit const UnitVTable swap_vtable = {
    .object_size = sizeof(Swap),
    .exec_context_offset = offsetof(Swap, exec_context),
    .cgroup_context_offset = offsetof(Swap, cgroup_context),
    .kill_context_offset = offsetof(Swap, kill_context),
    .exec_runtime_offset = offsetof(Swap, exec_runtime),
    .private_section = "Swap",
    .sections = "Unit\0Swap\0Install\0",
    .init = swap_init,
    .done = swap_done,
    .load = swap_load,
    .coldplug = swap_coldplug,
    .dump = swap_dump,
    .start = swap_start,
    .stop = swap_stop,
    .clean = swap_clean,
    .can_clean = can_clean_directories<Swap>,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Swap>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return swap_state_to_string(as<Swap>(u)->state); },
    .will_restart = unit_will_restart_default,
    .may_gc = [](Unit *u) { return !as<Swap>(u)->from_proc_swaps; },
    .is_extrinsic = swap_is_extrinsic,
    .sigchld_event = swap_sigchld_event,
    .reset_failed = swap_reset_failed,
    .bus_set_property = bus_swap_set_property,
    .bus_commit_properties = bus_swap_commit_properties,
    .following = swap_following,
    .following_set = swap_following_set,
    .get_timeout = [](Unit *u, usec_t *ret) { return time_of_timer(as<Swap>(u), ret); },
    .control_pid = [](Unit *u) -> const PidRef * { return &as<Swap>(u)->control_pid; },
    .enumerate = swap_enumerate,
    .shutdown = swap_shutdown,
    .supported = swap_supported,
    .can_start = swap_can_start,
    .status_message_formats = {.starting_stopping = {"Activating swap %s...", "Deactivating swap %s..."},
                               .finished_start_job = {"Activated swap %s.", nullptr,
                                                      "Timed out activating swap %s.",
                                                      "Failed to activate swap %s."},
                               .finished_stop_job = {"Deactivated swap %s.", nullptr,
                                                     "Timed out deactivating swap %s.",
                                                     "Failed deactivating swap %s."}},
    .can_fail = true,
    .notify_plymouth = true,
};
