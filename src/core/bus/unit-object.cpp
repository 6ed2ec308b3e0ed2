// What every unit shows on the bus.
#include "core/bus/unit-object.h"

#include "basic/collections/linked-list.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/property-helpers.h"
#include "core/bus/transient-units.h"
#include "core/bus/unit-jobs.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/jobs/job.h"
#include "core/manager/emergency-actions.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-file-facts.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/collections/bit-sets.h"
#include "shared/conditions/start-conditions.h"

// Describes units to bus clients through two tables: bus_unit_vtable for what units have in common
// and bus_unit_cgroup_vtable for those with a control group. An entry joins a name and a D-Bus
// type to a getter, a field or a method handler; getters write the present value straight from the
// Unit into the reply. Small templates turn plain functions, dependency names, metrics and job
// types into entries at compile time. The function here turns a load state into a bus error, or 0
// for a loaded unit, and append_load_error uses the same texts for the LoadError property.
int bus_unit_validate_load_state(Unit *u, cv_bus_error *error) {
    check(u);
    switch (u->load_state) {
    case UNIT_LOADED:
        return 0;
    case UNIT_NOT_FOUND:
        return cv_bus_error_setf(error, "org.freedesktop.corvane1.NoSuchUnit", "Unit %s not found.", u->id);
    case UNIT_BAD_SETTING:
        return cv_bus_error_setf(error, "org.freedesktop.corvane1.BadUnitSetting",
                                 "Unit %s has a bad unit file setting.", u->id);
    case UNIT_ERROR:
        // Here the unit has kept an error number from loading, and %m in the text stands for it.
        return cv_bus_error_set_errnof(
            error, u->load_error,
            "Unit %s failed to load properly, please adjust/correct and reload service manager: %m", u->id);
    case UNIT_MASKED:
        return cv_bus_error_setf(error, "org.freedesktop.corvane1.UnitMasked", "Unit %s is masked.", u->id);
    // Any other state is answered under the name NoSuchUnit as well, so a caller gets past this
    // function only with a loaded unit.
    default:
        return cv_bus_error_setf(error, "org.freedesktop.corvane1.NoSuchUnit",
                                 "Unexpected load state of unit %s", u->id);
    }
}

// ---- Names and relations ----

static int append_names(const Unit *u, cv_bus_message *reply) {
    // The unit's id comes first, so a client that wants just one name can take the first element.
    // The aliases follow.
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    TRY(cv_bus_message_append(reply, "s", u->id));
    for (const char *alias : values<char>(u->aliases))
        TRY(cv_bus_message_append(reply, "s", alias));
    return cv_bus_message_close_container(reply);
}

// The text is null when the unit follows no other.
static int append_following(Unit *u, cv_bus_message *reply) {
    const Unit *followed = unit_following(u);
    return cv_bus_message_append(reply, "s", followed ? followed->id : nullptr);
}

// The property has the name of the dependency.
static int get_dependencies(cv_bus *, const char *, const char *, const char *property, cv_bus_message *reply,
                            void *unit, cv_bus_error *) {
    // One getter serves all kinds of dependency, since the bus hands it the name of the property
    // that was asked for: "Wants" is looked up as the dependency "Wants". That is why it takes the
    // full list of arguments and doesn't go through bus_getter.
    const Hashmap *others = unit_get_dependency_hashmap_per_type(static_cast<Unit *>(unit),
                                                                 unit_dependency_from_string(property));
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    // The other units are the keys of the map; its values aren't sent.
    for (const Unit *other : keys<Unit>(others))
        TRY(cv_bus_message_append(reply, "s", other->id));
    return cv_bus_message_close_container(reply);
}
// The name given here is both what clients see and what get_dependencies looks up. It has to be
// spelled exactly as unit_dependency_from_string knows it.
static consteval cv_bus_vtable dependencies(const char *name) {
    return bus_property(name, "as", get_dependencies, 0, BUS_CONST);
}

static int append_required_mounts(const Unit *u, cv_bus_message *reply) {
    // The paths are the keys of the map, and only they are told.
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    for (const char *path : keys<char>(u->requires_mounts_for))
        TRY(cv_bus_message_append(reply, "s", path));
    return cv_bus_message_close_container(reply);
}

// Gives an empty list, whatever the unit, so that a client asking for one of the abandoned
// properties gets an answer and no error.
static int get_nothing(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply, void *,
                       cv_bus_error *) {
    return cv_bus_message_append_strv(reply, nullptr);
}
static consteval cv_bus_vtable abandoned(const char *name) { // some client may still ask for it
    return bus_property(name, "as", get_nothing, 0, CV_BUS_VTABLE_HIDDEN);
}

// A client appears as many times as it holds the unit: after two calls of Ref and none of Unref
// its name is listed twice. The place in the list is kept by the track itself, between first and
// next.
static int append_clients(const Unit *u, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    for (const char *name = cv_bus_track_first(u->bus_track); name; name = cv_bus_track_next(u->bus_track))
        for (int n = cv_bus_track_count_name(u->bus_track, name); n > 0; n--)
            TRY(cv_bus_message_append(reply, "s", name));
    return cv_bus_message_close_container(reply);
}

// ---- States ----

template <auto get> static int append_text(Unit *u, cv_bus_message *reply) {
    // Makes a property getter out of any function that gives a text for a unit, so that the table
    // can name that function directly.
    return cv_bus_message_append(reply, "s", get(u));
}
template <auto get> static int append_flag(Unit *u, cv_bus_message *reply) {
    // The bus reads a boolean as an int from the variable arguments, hence the cast.
    return cv_bus_message_append(reply, "b", static_cast<int>(get(u)));
}

// This and the next functions bring a state and its name together in the form that append_text
// takes.
static const char *active_state(Unit *u) { return unit_active_state_to_string(unit_active_state(u)); }
static const char *freezer_state(Unit *u) { return freezer_state_to_string(unit_freezer_state(u)); }
static const char *file_state(Unit *u) { return unit_file_state_to_string(unit_get_unit_file_state(u)); }
static const char *file_preset(Unit *u) {
    const int preset = unit_get_unit_file_preset(u);
    // A negative number is no preset but an error, and must not be cast to PresetAction. The
    // property then has no text.
    return preset < 0 ? nullptr : preset_action_past_tense_to_string(static_cast<PresetAction>(preset));
}
// What clients are told is narrower than what the unit can do: a unit that can start but refuses
// manual starts shows CanStart as false.
static bool may_start(Unit *u) { return unit_can_start(u) && !u->refuse_manual_start; }
static bool may_stop(Unit *u) { return unit_can_stop(u) && !u->refuse_manual_stop; }
// Isolating starts the unit, so it is the refusal of manual starts that counts here as well.
static bool may_isolate(Unit *u) { return unit_can_isolate(u) && !u->refuse_manual_start; }

static int append_cleanable(Unit *u, cv_bus_message *reply) {
    // Turns the mask of what can be cleaned back into words, the opposite of what the Clean method
    // does with its argument.
    ExecCleanMask mask;
    TRY(unit_can_clean(u, &mask));
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    // Bit n of the mask belongs to directory type n: a mask of binary 101 names types 0 and 2. The
    // shift binds more tightly than the &, so no brackets are needed.
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++)
        if (mask & 1u << type)
            TRY(cv_bus_message_append(reply, "s",
                                      exec_resource_type_to_string(static_cast<ExecDirectoryType>(type))));
    // The descriptor store is no directory type, so the loop doesn't reach it and its bit is
    // tested apart.
    if (mask & EXEC_CLEAN_FDSTORE)
        TRY(cv_bus_message_append(reply, "s", "fdstore"));
    return cv_bus_message_close_container(reply);
}

static int append_markers(const Unit *u, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    // Here too a bit's place is the number of the marker: a field of binary 10 gives the name of
    // marker 1 alone.
    for (int marker = 0; marker < _UNIT_MARKER_MAX; marker++)
        if (u->markers & 1u << marker)
            TRY(cv_bus_message_append(reply, "s", unit_marker_to_string(static_cast<UnitMarker>(marker))));
    return cv_bus_message_close_container(reply);
}

static int append_job(const Unit *u, cv_bus_message *reply) {
    // The type of the property asks for a number and an object path even when there is no job. An
    // object path can't be empty, so 0 and "/" stand for none.
    if (!u->job)
        return cv_bus_message_append(reply, "(uo)", 0u, "/");
    // The path is made anew for this reply and freed on return.
    const OwnedString path(TRY_NEW(job_dbus_path(u->job)));
    return cv_bus_message_append(reply, "(uo)", u->job->id, path.get());
}

static int append_load_error(Unit *u, cv_bus_message *reply) {
    // The failure of the check is the value of the property here and not a failure to read it, so
    // the getter itself succeeds. A loaded unit gives two null texts.
    BusError error;
    if (bus_unit_validate_load_state(u, &error) < 0)
        return cv_bus_message_append(reply, "(ss)", error.name, error.message);
    return cv_bus_message_append(reply, "(ss)", nullptr, nullptr);
}

static int append_invocation(const Unit *u, cv_bus_message *reply) {
    // An unset id is sent as an array of no bytes, not as sixteen zeros, so clients can tell by
    // the length whether the unit has one.
    const bool is_set = !cv_id128_is_null(u->invocation_id);
    return cv_bus_message_append_array(reply, 'y', u->invocation_id.bytes,
                                       is_set ? sizeof u->invocation_id.bytes : 0);
}

template <ConditionTypeName name>
static int append_conditions(Condition *const *list, cv_bus_message *reply) {
    // Conditions and asserts are lists of the same type and differ only in how their types are
    // named, hence the function as a template argument. The list comes as a pointer to its head,
    // which the table reaches with offsetof.
    TRY(cv_bus_message_open_container(reply, 'a', "(sbbsi)"));
    for (const Condition *c : each_in_list<&Condition::links>(*list)) {
        // Clients get 0 for a condition that hasn't been tested, 1 for one that succeeded and -1
        // for any other result. A condition whose test ended in an error thus looks the same as
        // one that failed.
        const int state = c->result == CONDITION_UNTESTED ? 0 : c->result == CONDITION_SUCCEEDED ? 1 : -1;
        TRY(cv_bus_message_append(reply, "(sbbsi)", name(c->type), static_cast<int>(c->trigger),
                                  static_cast<int>(c->negate), c->parameter, state));
    }
    return cv_bus_message_close_container(reply);
}

// ---- The table ----

#define TIMESTAMP(name, field)                                                                               \
    BUS_FIELD(Unit, name, field.realtime, BUS_CHANGES),                                                      \
        BUS_FIELD(Unit, name "Monotonic", field.monotonic, BUS_CHANGES)
// The text at the end names the arguments, input before output, with a null character after each:
// "mode" belongs to the "s", "job" to the "o".
#define JOB_METHOD(name, type, reload_if_possible)                                                           \
    bus_method(name, "s", "o", bus_unit_method_for_job<type, reload_if_possible>,                            \
               CV_BUS_VTABLE_UNPRIVILEGED, 0, "mode\0job\0")

template <JobType type, bool reload_if_possible>
static int bus_unit_method_for_job(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // A handler in the table gets no arguments beyond the message, unit and error, so the job type
    // is built in as a template argument. ReloadOrRestart, for one, is JOB_RESTART with
    // reload_if_possible set.
    return bus_unit_method_start_generic(message, static_cast<Unit *>(unit), type, reload_if_possible, error);
}

// An offset of 0 hands a getter the Unit itself, while Conditions, Asserts and ActivationDetails
// get the address of their field. The flags tell clients how far they may keep a value: for good,
// until a signal brings a new one, or until a signal calls it outdated; entries without a flag
// promise nothing. Hidden entries still answer but don't show up in introspection. A type text
// must match what its getter appends, or reading that property fails.
constexpr cv_bus_vtable bus_unit_vtable[] = {
    bus_vtable_start(),
    BUS_FIELD(Unit, "Id", id, BUS_CONST),
    bus_property("Names", "as", bus_getter<append_names>, 0, BUS_CONST),
    bus_property("Following", "s", bus_getter<append_following>),
    dependencies("Requires"),
    dependencies("Requisite"),
    dependencies("Wants"),
    dependencies("BindsTo"),
    dependencies("PartOf"),
    dependencies("Upholds"),
    dependencies("RequiredBy"),
    dependencies("RequisiteOf"),
    dependencies("WantedBy"),
    dependencies("BoundBy"),
    dependencies("UpheldBy"),
    dependencies("ConsistsOf"),
    dependencies("Conflicts"),
    dependencies("ConflictedBy"),
    dependencies("Before"),
    dependencies("After"),
    dependencies("OnSuccess"),
    dependencies("OnSuccessOf"),
    dependencies("OnFailure"),
    dependencies("OnFailureOf"),
    dependencies("Triggers"),
    dependencies("TriggeredBy"),
    dependencies("PropagatesReloadTo"),
    dependencies("ReloadPropagatedFrom"),
    dependencies("PropagatesStopTo"),
    dependencies("StopPropagatedFrom"),
    dependencies("JoinsNamespaceOf"),
    dependencies("SliceOf"),
    bus_property("RequiresMountsFor", "as", bus_getter<append_required_mounts>, 0, BUS_CONST),
    BUS_FIELD(Unit, "Documentation", documentation, BUS_CONST),
    bus_property("Description", "s", bus_getter<append_text<unit_description>>, 0, BUS_CONST),
    BUS_FIELD(Unit, "AccessSELinuxContext", access_selinux_context, BUS_CONST),
    BUS_NAME(Unit, "LoadState", load_state, unit_load_state_to_string, BUS_CONST),
    bus_property("ActiveState", "s", bus_getter<append_text<active_state>>, 0, BUS_CHANGES),
    bus_property("FreezerState", "s", bus_getter<append_text<freezer_state>>, 0, BUS_CHANGES),
    bus_property("SubState", "s", bus_getter<append_text<unit_sub_state_to_string>>, 0, BUS_CHANGES),
    BUS_FIELD(Unit, "FragmentPath", fragment_path, BUS_CONST),
    BUS_FIELD(Unit, "SourcePath", source_path, BUS_CONST),
    BUS_FIELD(Unit, "DropInPaths", dropin_paths, BUS_CONST),
    bus_property("UnitFileState", "s", bus_getter<append_text<file_state>>),
    bus_property("UnitFilePreset", "s", bus_getter<append_text<file_preset>>),
    TIMESTAMP("StateChangeTimestamp", state_change_timestamp),
    TIMESTAMP("InactiveExitTimestamp", inactive_exit_timestamp),
    TIMESTAMP("ActiveEnterTimestamp", active_enter_timestamp),
    TIMESTAMP("ActiveExitTimestamp", active_exit_timestamp),
    TIMESTAMP("InactiveEnterTimestamp", inactive_enter_timestamp),
    bus_property("CanStart", "b", bus_getter<append_flag<may_start>>, 0, BUS_CONST),
    bus_property("CanStop", "b", bus_getter<append_flag<may_stop>>, 0, BUS_CONST),
    bus_property("CanReload", "b", bus_getter<append_flag<unit_can_reload>>, 0, BUS_CONST),
    bus_property("CanIsolate", "b", bus_getter<append_flag<may_isolate>>, 0, BUS_CONST),
    bus_property("CanClean", "as", bus_getter<append_cleanable>, 0, BUS_CONST),
    bus_property("CanFreeze", "b", bus_getter<append_flag<unit_can_freeze>>, 0, BUS_CONST),
    bus_property("Job", "(uo)", bus_getter<append_job>, 0, BUS_CHANGES),
    BUS_FIELD(Unit, "StopWhenUnneeded", stop_when_unneeded, BUS_CONST),
    BUS_FIELD(Unit, "RefuseManualStart", refuse_manual_start, BUS_CONST),
    BUS_FIELD(Unit, "RefuseManualStop", refuse_manual_stop, BUS_CONST),
    BUS_FIELD(Unit, "AllowIsolate", allow_isolate, BUS_CONST),
    BUS_FIELD(Unit, "DefaultDependencies", default_dependencies, BUS_CONST),
    BUS_FIELD(Unit, "SurviveFinalKillSignal", survive_final_kill_signal, BUS_CONST),
    BUS_NAME(Unit, "OnSuccesJobMode", on_success_job_mode, job_mode_to_string,
             BUS_CONST | CV_BUS_VTABLE_HIDDEN),
    BUS_NAME(Unit, "OnSuccessJobMode", on_success_job_mode, job_mode_to_string, BUS_CONST),
    BUS_NAME(Unit, "OnFailureJobMode", on_failure_job_mode, job_mode_to_string, BUS_CONST),
    BUS_FIELD(Unit, "IgnoreOnIsolate", ignore_on_isolate, BUS_CONST),
    bus_property("NeedDaemonReload", "b", bus_getter<append_flag<unit_need_daemon_reload>>),
    bus_property("Markers", "as", bus_getter<append_markers>),
    BUS_FIELD(Unit, "JobTimeoutUSec", job_timeout, BUS_CONST),
    BUS_FIELD(Unit, "JobRunningTimeoutUSec", job_running_timeout, BUS_CONST),
    BUS_NAME(Unit, "JobTimeoutAction", job_timeout_action, emergency_action_to_string, BUS_CONST),
    BUS_FIELD(Unit, "JobTimeoutRebootArgument", job_timeout_reboot_arg, BUS_CONST),
    BUS_FIELD(Unit, "ConditionResult", condition_result, BUS_CHANGES),
    BUS_FIELD(Unit, "AssertResult", assert_result, BUS_CHANGES),
    TIMESTAMP("ConditionTimestamp", condition_timestamp),
    TIMESTAMP("AssertTimestamp", assert_timestamp),
    bus_property("Conditions", "a(sbbsi)", bus_getter<append_conditions<condition_type_to_string>>,
                 offsetof(Unit, conditions), BUS_INVALIDATES),
    bus_property("Asserts", "a(sbbsi)", bus_getter<append_conditions<assert_type_to_string>>,
                 offsetof(Unit, asserts), BUS_INVALIDATES),
    bus_property("LoadError", "(ss)", bus_getter<append_load_error>, 0, BUS_CONST),
    BUS_FIELD(Unit, "Transient", transient, BUS_CONST),
    BUS_FIELD(Unit, "Perpetual", perpetual, BUS_CONST),
    BUS_FIELD(Unit, "StartLimitIntervalUSec", start_ratelimit.interval, BUS_CONST),
    BUS_FIELD(Unit, "StartLimitBurst", start_ratelimit.burst, BUS_CONST),
    BUS_NAME(Unit, "StartLimitAction", start_limit_action, emergency_action_to_string, BUS_CONST),
    BUS_NAME(Unit, "FailureAction", failure_action, emergency_action_to_string, BUS_CONST),
    BUS_NAME(Unit, "SuccessAction", success_action, emergency_action_to_string, BUS_CONST),
    BUS_FIELD(Unit, "FailureActionExitStatus", failure_action_exit_status, BUS_CONST),
    BUS_FIELD(Unit, "SuccessActionExitStatus", success_action_exit_status, BUS_CONST),
    BUS_FIELD(Unit, "RebootArgument", reboot_arg, BUS_CONST),
    bus_property("InvocationID", "ay", bus_getter<append_invocation>, 0, BUS_CHANGES),
    BUS_NAME(Unit, "CollectMode", collect_mode, collect_mode_to_string, BUS_CONST),
    bus_property("Refs", "as", bus_getter<append_clients>),
    bus_property("ActivationDetails", "a(ss)", bus_property_get_activation_details,
                 offsetof(Unit, activation_details), BUS_CHANGES),

    JOB_METHOD("Start", JOB_START, false),
    JOB_METHOD("Stop", JOB_STOP, false),
    JOB_METHOD("Reload", JOB_RELOAD, false),
    JOB_METHOD("Restart", JOB_RESTART, false),
    JOB_METHOD("TryRestart", JOB_TRY_RESTART, false),
    JOB_METHOD("ReloadOrRestart", JOB_RESTART, true),
    JOB_METHOD("ReloadOrTryRestart", JOB_TRY_RESTART, true),
    bus_method("EnqueueJob", "ss", "uososa(uosos)", bus_unit_method_enqueue_job, CV_BUS_VTABLE_UNPRIVILEGED,
               0, "job_type\0job_mode\0job_id\0job_path\0unit_id\0unit_path\0job_type\0affected_jobs\0"),
    bus_method("Kill", "si", nullptr, bus_unit_method_kill, CV_BUS_VTABLE_UNPRIVILEGED, 0, "whom\0signal\0"),
    bus_method("QueueSignal", "sii", nullptr, bus_unit_method_kill, CV_BUS_VTABLE_UNPRIVILEGED, 0,
               "whom\0signal\0value\0"),
    bus_method("ResetFailed", nullptr, nullptr, bus_unit_method_reset_failed, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("SetProperties", "ba(sv)", nullptr, bus_unit_method_set_properties, CV_BUS_VTABLE_UNPRIVILEGED,
               0, "runtime\0properties\0"),
    bus_method("Ref", nullptr, nullptr, bus_unit_method_ref, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("Unref", nullptr, nullptr, bus_unit_method_unref, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("Clean", "as", nullptr, bus_unit_method_clean, CV_BUS_VTABLE_UNPRIVILEGED, 0, "mask\0"),
    bus_method("Freeze", nullptr, nullptr, bus_unit_method_freeze, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("Thaw", nullptr, nullptr, bus_unit_method_thaw, CV_BUS_VTABLE_UNPRIVILEGED),

    abandoned("RequiresOverridable"),
    abandoned("RequisiteOverridable"),
    abandoned("RequiredByOverridable"),
    abandoned("RequisiteOfOverridable"),
    BUS_FIELD(Unit, "StartLimitInterval", start_ratelimit.interval, BUS_CONST | CV_BUS_VTABLE_HIDDEN),
    BUS_FIELD(Unit, "StartLimitIntervalSec", start_ratelimit.interval, BUS_CONST | CV_BUS_VTABLE_HIDDEN),
    bus_vtable_end(),
};

// ---- Units with a control group ----

static const char *group_path(Unit *u) { return u->cgroup_path ? empty_to_root(u->cgroup_path) : nullptr; }

// What can't be known is the largest number.
template <int (*get)(Unit *, uint64_t *), typename Message>
static int append_amount(Unit *u, cv_bus_message *reply, Message log_failure) {
    // A failure doesn't fail the property, since one amount that can't be read would otherwise
    // spoil a request for all of them. Clients see 18446744073709551615 and have to take it as
    // unknown.
    uint64_t amount = UINT64_MAX;
    // -ENODATA is an ordinary answer, as for a unit without such a number, and stays out of the
    // log. Other errors are logged.
    const int r = get(u, &amount);
    if (r < 0 && r != -ENODATA)
        log_failure(r);
    // The result is looked at again, so that whatever a failed get may have left in amount isn't
    // sent.
    return cv_bus_message_append(reply, "t", r < 0 ? UINT64_MAX : amount);
}
// Makes a getter with its own log message. The lambda holds the unit and the message, so
// append_amount needs to know neither; the message has to be a literal with %m for the error.
#define AMOUNT(function, get, message)                                                                       \
    static int function(Unit *u, cv_bus_message *reply) {                                                    \
        return append_amount<get>(u, reply, [u](int error) { log_unit_warning_errno(u, error, message); });  \
    }
AMOUNT(append_memory, unit_get_memory_current, "Failed to get current memory usage from cgroup: %m")
AMOUNT(append_available_memory, unit_get_memory_available,
       "Failed to get total available memory from cgroup: %m")
AMOUNT(append_tasks, unit_get_tasks_current, "Failed to get pids.current attribute: %m")
AMOUNT(append_cpu_usage, unit_get_cpu_usage, "Failed to get cpuacct.usage attribute: %m")
#undef AMOUNT

template <auto metric> static int append_metric(Unit *u, cv_bus_message *reply) {
    // Errors are ignored without a log entry here, unlike in append_amount. The value begins as
    // the largest number, so it is what clients see if the accounting function writes nothing.
    uint64_t value = UINT64_MAX;
    using Metric = decltype(metric);
    // The type of the metric picks the function at compile time, so the table names just the
    // metric. Whatever is neither a memory nor an IP metric goes to the I/O function; a new kind
    // needs a branch of its own.
    if constexpr (std::is_same_v<Metric, CGroupMemoryAccountingMetric>)
        (void) unit_get_memory_accounting(u, metric, &value);
    else if constexpr (std::is_same_v<Metric, CGroupIPAccountingMetric>)
        (void) unit_get_ip_accounting(u, metric, &value);
    else
        (void) unit_get_io_accounting(u, metric, false, &value);
    return cv_bus_message_append(reply, "t", value);
}
// These properties carry no flag: the counters move all the time, and clients have to ask when
// they want a fresh value.
template <auto metric> static consteval cv_bus_vtable metric_property(const char *name) {
    return bus_property(name, "t", bus_getter<append_metric<metric>>);
}

template <const auto &attribute> static int append_effective_set(Unit *u, cv_bus_message *reply) {
    // The set begins empty and the size at 0, and errors from both calls are ignored. A unit whose
    // set can't be read therefore still gets an answer.
    CPUSet set = {};
    (void) unit_get_cpuset(u, &set, attribute);
    // Stands after the set has been read but before it is converted, so its memory is released on
    // each way out.
    OnExit reset([&] { cpu_set_reset(&set); });
    OwnedBlock<uint8_t> bytes;
    size_t size = 0;
    (void) cpu_set_to_dbus(&set, Out(bytes), &size);
    return cv_bus_message_append_array(reply, 'y', bytes.get(), size);
}
// Named arrays, since a string literal can't be a template argument. Being static, they can be
// taken by reference in append_effective_set.
static constexpr char effective_cpus[] = "cpuset.cpus.effective", effective_nodes[] = "cpuset.mems.effective";

// Amounts are read from the control group when a client asks, and no entry here announces changes.
// ControlGroup tells two cases apart: a unit without a group has no text, while an empty path, the
// root group, is shown as "/". GetProcesses answers with group, number and command for each
// process; AttachProcesses takes a subgroup, which may be empty, and the numbers to move.
constexpr cv_bus_vtable bus_unit_cgroup_vtable[] = {
    bus_vtable_start(),
    bus_property("Slice", "s", bus_getter<append_text<unit_slice_name>>),
    bus_property("ControlGroup", "s", bus_getter<append_text<group_path>>),
    BUS_FIELD(Unit, "ControlGroupId", cgroup_id, 0),
    bus_property("MemoryCurrent", "t", bus_getter<append_memory>),
    metric_property<CGROUP_MEMORY_PEAK>("MemoryPeak"),
    metric_property<CGROUP_MEMORY_SWAP_CURRENT>("MemorySwapCurrent"),
    metric_property<CGROUP_MEMORY_SWAP_PEAK>("MemorySwapPeak"),
    metric_property<CGROUP_MEMORY_ZSWAP_CURRENT>("MemoryZSwapCurrent"),
    bus_property("MemoryAvailable", "t", bus_getter<append_available_memory>),
    bus_property("CPUUsageNSec", "t", bus_getter<append_cpu_usage>),
    bus_property("EffectiveCPUs", "ay", bus_getter<append_effective_set<effective_cpus>>),
    bus_property("EffectiveMemoryNodes", "ay", bus_getter<append_effective_set<effective_nodes>>),
    bus_property("TasksCurrent", "t", bus_getter<append_tasks>),
    metric_property<CGROUP_IP_INGRESS_BYTES>("IPIngressBytes"),
    metric_property<CGROUP_IP_INGRESS_PACKETS>("IPIngressPackets"),
    metric_property<CGROUP_IP_EGRESS_BYTES>("IPEgressBytes"),
    metric_property<CGROUP_IP_EGRESS_PACKETS>("IPEgressPackets"),
    metric_property<CGROUP_IO_READ_BYTES>("IOReadBytes"),
    metric_property<CGROUP_IO_READ_OPERATIONS>("IOReadOperations"),
    metric_property<CGROUP_IO_WRITE_BYTES>("IOWriteBytes"),
    metric_property<CGROUP_IO_WRITE_OPERATIONS>("IOWriteOperations"),
    bus_method("GetProcesses", nullptr, "a(sus)", bus_unit_method_get_processes, CV_BUS_VTABLE_UNPRIVILEGED,
               0, "processes\0"),
    bus_method("AttachProcesses", "sau", nullptr, bus_unit_method_attach_processes,
               CV_BUS_VTABLE_UNPRIVILEGED, 0, "subcgroup\0pids\0"),
    bus_vtable_end(),
};
