/*
 * Writes a unit's state, settings, edges and jobs as indented text. unit_dump makes the deeper
 * indentation and a DumpLines for it, then calls one helper for each group of lines; these read
 * the unit and write to the stream. Most values that aren't set are left out or shown as "n/a", so
 * a unit in any load state can be dumped, and the settings at the end depend on that state. The
 * printer for dependency reasons is also open to other code.
 */
#include "core/units/unit-dump.h"

#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/jobs/job-life.h"
#include "core/units/dump-lines.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/conditions/start-conditions.h"

#include <initializer_list>
#include <iterator>
#include <string.h>

// A name's place is the number of its bit in UnitDependencyMask, so a new reason must be added at
// the same position in both.
static constexpr const char *reasons[] = {"file",       "implicit",  "default",   "vorn",          "path",
                                          "mount-file", "mountinfo", "proc-swap", "slice-property"};
// Nine names give (1 << 9) - 1 = 511, the full mask. A reason without a name, or a name without a
// reason, stops the build; a wrong order does not.
static_assert((1u << std::size(reasons)) - 1 == _UNIT_DEPENDENCY_MASK_FULL);

// The caller owns the flag for the separator, so that several masks can be printed in a row with
// single spaces between them. With kind "origin", the mask 5 (bits 0 and 2) gives "origin-file
// origin-default" and leaves the flag true for the next call.
void print_unit_dependency_mask(FILE *f, const char *kind, UnitDependencyMask mask, bool *space) {
    check(!(mask & ~_UNIT_DEPENDENCY_MASK_FULL));
    for (size_t bit = 0; bit < std::size(reasons); bit++)
        if (mask & 1u << bit) {
            fprintf(f, "%s%s-%s", *space ? " " : "", kind, reasons[bit]);
            *space = true;
        }
}

// The map's value is no address but a packed UnitDependencyInfo, and must not be followed as a
// pointer. An edge with only an origin prints like "RequiresMountsFor: /var (origin-file)"; an
// empty mask adds nothing between the brackets.
static void dump_edge(const char *prefix, const char *kind, const char *to, void *value, FILE *f) {
    const UnitDependencyInfo info = UnitDependencyInfo::from(value);
    bool space = false;
    fprintf(f, "%s%s: %s (", prefix, kind, to);
    print_unit_dependency_mask(f, "origin", static_cast<UnitDependencyMask>(info.origin_mask), &space);
    print_unit_dependency_mask(f, "destination", static_cast<UnitDependencyMask>(info.destination_mask),
                               &space);
    fputs(")\n", f);
}

static void dump_state(Unit *u, const DumpLines &line) {
    // Only the wall-clock half of the pair is shown, since the monotonic one says little to a
    // reader.
    const auto moment = [&](const char *name, const dual_timestamp &ts) {
        line(name, "%s", timestamp_text(ts.realtime).text);
    };
    line("Description", "%s", unit_description(u));
    line("Instance", "%s", u->instance ? u->instance : "n/a");
    line("Unit Load State", "%s", unit_load_state_to_string(u->load_state));
    line("Unit Active State", "%s", unit_active_state_to_string(unit_active_state(u)));
    moment("State Change Timestamp", u->state_change_timestamp);
    moment("Inactive Exit Timestamp", u->inactive_exit_timestamp);
    moment("Active Enter Timestamp", u->active_enter_timestamp);
    moment("Active Exit Timestamp", u->active_exit_timestamp);
    moment("Inactive Enter Timestamp", u->inactive_enter_timestamp);
    line.flag("May GC", unit_may_gc(u));
    line.flag("Need Daemon Reload", unit_need_daemon_reload(u));
    line.flag("Transient", u->transient);
    line.flag("Perpetual", u->perpetual);
    line("Garbage Collection Mode", "%s", collect_mode_to_string(u->collect_mode));
}

static void dump_markers(const Unit *u, FILE *f, const char *prefix) {
    // Without this the heading would stand alone on a line, as the loop below finds no bit to
    // name.
    if (!u->markers)
        return;
    fprintf(f, "%sMarkers:", prefix);
    // The enum counts bit positions, not masks: marker 2 is tested as 1 << 2 = 4.
    for (int marker = 0; marker < _UNIT_MARKER_MAX; marker++)
        if (u->markers & 1u << marker)
            fprintf(f, " %s", unit_marker_to_string(static_cast<UnitMarker>(marker)));
    fputc('\n', f);
}

static void dump_group(Unit *u, const DumpLines &line) {
    // Units of types without control group settings have none of these lines, not even empty ones.
    if (!UNIT_HAS_CGROUP_CONTEXT(u))
        return;
    const Unit *slice = UNIT_GET_SLICE(u);
    line("Slice", "%s", slice ? slice->id : "n/a");
    line("CGroup", "%s", u->cgroup_path ? u->cgroup_path : "n/a");
    line.flag("CGroup realized", u->cgroup_realized);

    // The first two masks are what the unit has recorded, the others are worked out at this
    // moment, so a difference between them can show that the group isn't up to date.
    const struct {
        const char *name;
        CGroupMask mask;
    } masks[] = {
        {"CGroup realized mask", u->cgroup_realized_mask},
        {"CGroup enabled mask", u->cgroup_enabled_mask},
        {"CGroup own mask", unit_get_own_mask(u)},
        {"CGroup members mask", unit_get_members_mask(u)},
        {"CGroup delegate mask", unit_get_delegate_mask(u)},
    };
    for (const auto &[name, mask] : masks) {
        OwnedString names;
        // An empty mask gets no line. So "(null)" stands for a mask that does have controllers but
        // couldn't be turned into text, for instance for lack of memory.
        if (mask) {
            (void) cg_mask_to_string(mask, Out(names));
            line(name, "%s", names ? names.get() : "(null)");
        }
    }
}

static void dump_origin(Unit *u, const DumpLines &line) {
    if (!cv_id128_is_null(u->invocation_id))
        line("Invocation ID", "%s", id128_text(u->invocation_id).text);
    for (const char *text : each_string(u->documentation))
        line.text("Documentation", text);
    line.text("Access SELinux Context", u->access_selinux_context);

    if (const Unit *following = unit_following(u))
        line.text("Following", following->id);
    OwnedSet members;
    // The set belongs to this function and is freed at its end, while the units in it are only
    // borrowed. A failure leaves out these lines and nothing else.
    if (unit_following_set(u, Out(members)) >= 0)
        for (const Unit *member : values<Unit>(members.get()))
            line.text("Following Set Member", member->id);

    line.text("Fragment Path", u->fragment_path);
    line.text("Source Path", u->source_path);
    for (const char *path : each_string(u->dropin_paths))
        line.text("DropIn Path", path);
}

static void dump_actions(const Unit *u, const DumpLines &line) {
    // An action of "none" is the normal case and gets no line.
    const auto action = [&](const char *name, EmergencyAction value) {
        if (value != EMERGENCY_ACTION_NONE)
            line(name, "%s", emergency_action_to_string(value));
    };
    action("Failure Action", u->failure_action);
    // A negative status means that none was set. Zero is a real exit status and is printed.
    if (u->failure_action_exit_status >= 0)
        line("Failure Action Exit Status", "%i", u->failure_action_exit_status);
    action("Success Action", u->success_action);
    if (u->success_action_exit_status >= 0)
        line("Success Action Exit Status", "%i", u->success_action_exit_status);

    if (u->job_timeout != USEC_INFINITY)
        line.span("Job Timeout", u->job_timeout);
    action("Job Timeout Action", u->job_timeout_action);
    line.text("Job Timeout Reboot Argument", u->job_timeout_reboot_arg);
}

static void dump_conditions(const Unit *u, FILE *f, const char *prefix, const DumpLines &line) {
    condition_dump_list(u->conditions, f, prefix, condition_type_to_string);
    condition_dump_list(u->asserts, f, prefix, assert_type_to_string);
    // The result means something only once the conditions have been checked. Without the timestamp
    // test, a unit that was never started would seem to have failed them.
    if (dual_timestamp_is_set(&u->condition_timestamp)) {
        line("Condition Timestamp", "%s", timestamp_text(u->condition_timestamp.realtime).text);
        line.flag("Condition Result", u->condition_result);
    }
    if (dual_timestamp_is_set(&u->assert_timestamp)) {
        line("Assert Timestamp", "%s", timestamp_text(u->assert_timestamp.realtime).text);
        line.flag("Assert Result", u->assert_result);
    }
}

// The outer map leads from the number of a kind to an inner map, which leads from the other unit
// to the packed reasons. Counting through the kinds keeps edges of one kind together, in the order
// of the enum; within a kind the order is that of the hash map.
static void dump_edges(Unit *u, FILE *f, const char *prefix) {
    for (int kind = 0; kind < _UNIT_DEPENDENCY_MAX; kind++) {
        const auto *units = hashmap_get<Hashmap>(u->dependencies, number_pointer(kind));
        for (const auto &[other, info] : entries<const Unit, void>(units))
            dump_edge(prefix, unit_dependency_to_string(static_cast<UnitDependency>(kind)), other->id, info,
                      f);
    }
    // Here the keys are paths and not units, but the values are packed in the same way, so
    // dump_edge serves both.
    for (const auto &[path, info] : entries<const char, void>(u->requires_mounts_for))
        dump_edge(prefix, "RequiresMountsFor", path, info, f);
}

// The load state decides what is worth showing: a merged unit names the one that took its place, a
// failed one its error, and a loaded one its settings. In other states nothing is written.
static void dump_loaded(Unit *u, FILE *f, const char *deeper, const DumpLines &line) {
    if (u->load_state == UNIT_MERGED)
        return line.text("Merged into", u->merged_into->id);
    if (u->load_state == UNIT_ERROR) {
        char buffer[128];
        // This strerror_r returns the text, which needn't be in the buffer, so the result is what
        // counts. abs lets the error be stored with either sign.
        return line("Load Error Code", "%s", strerror_r(abs(u->load_error), buffer, sizeof buffer));
    }
    if (u->load_state != UNIT_LOADED)
        return;
    line.flag("StopWhenUnneeded", u->stop_when_unneeded);
    line.flag("RefuseManualStart", u->refuse_manual_start);
    line.flag("RefuseManualStop", u->refuse_manual_stop);
    line.flag("DefaultDependencies", u->default_dependencies);
    line.flag("SurviveFinalKillSignal", u->survive_final_kill_signal);
    line("OnSuccessJobMode", "%s", job_mode_to_string(u->on_success_job_mode));
    line("OnFailureJobMode", "%s", job_mode_to_string(u->on_failure_job_mode));
    line.flag("IgnoreOnIsolate", u->ignore_on_isolate);
    // Types of units may leave this function out of their table.
    if (UNIT_VTABLE(u)->dump)
        UNIT_VTABLE(u)->dump(u, f, deeper);
}

void unit_dump(Unit *u, FILE *f, const char *prefix) {
    check(u->type >= 0);
    prefix = or_empty(prefix);
    const OwnedString owned_deeper = strjoin(prefix, "\t");
    // Without memory for the deeper prefix the dump goes on with the outer one: less readable, but
    // complete. The owner lives to the end of the function, as the text is used until then.
    const char *deeper = owned_deeper ? owned_deeper.get() : prefix;
    const DumpLines line(f, deeper);

    fprintf(f, "%s-> Unit %s:\n", prefix, u->id);
    for (const char *alias : values<const char>(u->aliases))
        line.text("Alias", alias);
    dump_state(u, line);
    dump_markers(u, f, deeper);
    dump_group(u, line);
    dump_origin(u, line);
    dump_actions(u, line);
    dump_conditions(u, f, prefix, line);
    dump_edges(u, f, deeper);
    dump_loaded(u, f, deeper, line);
    for (const char *client = cv_bus_track_first(u->bus_track); client;
         client = cv_bus_track_next(u->bus_track))
        line.text("Bus Ref", client);
    // Both kinds of job can be there at once, and either may be missing.
    for (Job *job : {u->job, u->nop_job})
        if (job)
            job_dump(job, f, deeper);
}
