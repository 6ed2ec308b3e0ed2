// What mounts, swap areas, timers, paths, automounts, devices, slices and targets show on the bus, and the
// settings that new ones take. Services, sockets and scopes have files of their own.
#include "basic/collections/linked-list.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/unit-types/automount.h"
#include "core/unit-types/device.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/path.h"
#include "core/unit-types/slice.h"
#include "core/unit-types/swap.h"
#include "core/unit-types/timer.h"

// Gate for settings that may only shape a unit while it is created: the unit has to be transient
// and still a stub. Once its load state has moved on, the setters below answer 0 for such
// settings, which means not taken.
static bool is_being_made(const Unit *u) { return u->transient && u->load_state == UNIT_STUB; }

// The result of realizing the cgroup is dropped on purpose, so a commit reports success even where
// the control group could not be set up. The settings themselves were stored before this runs.
static int realize_again(Unit *u) {
    (void) unit_realize_cgroup(u);
    return 0;
}

// ---- Mounts ----

static int append_mount_what(const Mount *m, cv_bus_message *reply) {
    // The escaped text is made anew for each read and belongs to this function, so it has to
    // outlive the append and is released on return. The type getter below passes its string
    // straight on, without taking ownership.
    const OwnedString what(TRY_NEW(mount_get_what_escaped(m)));
    return cv_bus_message_append(reply, "s", what.get());
}
static int append_mount_options(const Mount *m, cv_bus_message *reply) {
    const OwnedString options(TRY_NEW(mount_get_options_escaped(m)));
    return cv_bus_message_append(reply, "s", options.get());
}
static int append_mount_type(const Mount *m, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", mount_get_fstype(m));
}

// Describes one entry of a unit's command array as a property. The offset is worked out at compile
// time: the start of exec_command plus id times the size of one ExecCommand, so id 2 lands two
// whole commands past the start. Type therefore needs an array member of that name, indexed by the
// same enum that the caller passes.
template <typename Type, typename Command>
static consteval cv_bus_vtable command(const char *name, Command id) {
    return bus_property(name, "a(sasbttttuii)", bus_property_get_exec_command,
                        offsetof(Type, exec_command) + id * sizeof(ExecCommand), BUS_INVALIDATES);
}

// Entries with a getter carry offset 0 because the getter works from the whole Mount, while the
// field macros name a member to read directly. The flag has to fit how the value behaves: one that
// can change while the unit exists must not be marked constant, or clients may keep a stale copy.
constexpr cv_bus_vtable bus_mount_vtable[] = {
    bus_vtable_start(),
    BUS_FIELD(Mount, "Where", where, BUS_CONST),
    bus_property("What", "s", bus_getter<append_mount_what>, 0, BUS_CHANGES),
    bus_property("Options", "s", bus_getter<append_mount_options>, 0, BUS_CHANGES),
    bus_property("Type", "s", bus_getter<append_mount_type>, 0, BUS_CHANGES),
    BUS_FIELD(Mount, "TimeoutUSec", timeout_usec, BUS_CONST),
    BUS_PID(Mount, "ControlPID", control_pid),
    BUS_FIELD(Mount, "DirectoryMode", directory_mode, BUS_CONST),
    BUS_FIELD(Mount, "SloppyOptions", sloppy_options, BUS_CONST),
    BUS_FIELD(Mount, "LazyUnmount", lazy_unmount, BUS_CONST),
    BUS_FIELD(Mount, "ForceUnmount", force_unmount, BUS_CONST),
    BUS_FIELD(Mount, "ReadWriteOnly", read_write_only, BUS_CONST),
    BUS_NAME(Mount, "Result", result, mount_result_to_string, BUS_CHANGES),
    BUS_FIELD(Mount, "UID", meta.ref_uid, BUS_CHANGES),
    BUS_FIELD(Mount, "GID", meta.ref_gid, BUS_CHANGES),
    command<Mount>("ExecMount", MOUNT_EXEC_MOUNT),
    command<Mount>("ExecUnmount", MOUNT_EXEC_UNMOUNT),
    command<Mount>("ExecRemount", MOUNT_EXEC_REMOUNT),
    bus_vtable_end(),
};

int bus_mount_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                           cv_bus_error *error) {
    Mount *m = as<Mount>(u);
    // Resource control settings come before the test below, so they can be changed on a mount that
    // is already loaded. A nonzero result ends the call here, whether the setting was taken
    // (positive) or failed (negative).
    if (const int r = bus_cgroup_set_property(u, &m->cgroup_context, name, message, flags, error))
        return r;
    if (!is_being_made(u))
        return 0;
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    // Each step answers 0 for a name it doesn't know and so hands over to the next; the first
    // nonzero result, taken or failed, is final. A step must not read from the message before it
    // has recognized the name, or the next one would find its value gone. The general fallback
    // stays last.
    return bus_exec_context_set_transient_property(u, &m->exec_context, name, message, flags, error)
        ?: bus_kill_context_set_transient_property(u, &m->kill_context, name, message, flags, error)
        ?: set.take_as_read();
}

int bus_mount_commit_properties(Unit *u) { return realize_again(u); }

// ---- Swap areas ----

static int append_swap_priority(const Swap *s, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "i", swap_get_priority(s));
}
static int append_swap_options(const Swap *s, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", swap_get_options(s));
}

constexpr cv_bus_vtable bus_swap_vtable[] = {
    bus_vtable_start(),
    BUS_FIELD(Swap, "What", what, BUS_CHANGES),
    bus_property("Priority", "i", bus_getter<append_swap_priority>, 0, BUS_CHANGES),
    bus_property("Options", "s", bus_getter<append_swap_options>, 0, BUS_CHANGES),
    BUS_FIELD(Swap, "TimeoutUSec", timeout_usec, BUS_CONST),
    BUS_PID(Swap, "ControlPID", control_pid),
    BUS_NAME(Swap, "Result", result, swap_result_to_string, BUS_CHANGES),
    BUS_FIELD(Swap, "UID", meta.ref_uid, BUS_CHANGES),
    BUS_FIELD(Swap, "GID", meta.ref_gid, BUS_CHANGES),
    command<Swap>("ExecActivate", SWAP_EXEC_ACTIVATE),
    command<Swap>("ExecDeactivate", SWAP_EXEC_DEACTIVATE),
    bus_vtable_end(),
};

// Resource control is all that can be set here, and there is no test for a unit in the making, so
// the same names work for new and for loaded swap units. Any other name yields whatever the cgroup
// setter answers for it.
int bus_swap_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                          cv_bus_error *error) {
    return bus_cgroup_set_property(u, &as<Swap>(u)->cgroup_context, name, message, flags, error);
}
int bus_swap_commit_properties(Unit *u) { return realize_again(u); }

// ---- Timers ----

static int append_monotonic_timers(const Timer *t, cv_bus_message *reply) {
    // The array is opened before the first value is looked at, so a timer without monotonic values
    // still answers with a valid, empty array.
    TRY(cv_bus_message_open_container(reply, 'a', "(stt)"));
    for (const TimerValue *v : each_in_list<&TimerValue::value_links>(t->values)) {
        // One list holds both kinds of values, and each of the two getters skips what belongs to
        // the other. With two monotonic values and one calendar event, this one sends two entries
        // and the calendar getter sends one.
        if (v->base == TIMER_CALENDAR)
            continue;
        const OwnedString base(TRY_NEW(timer_base_to_usec_string(v->base)));
        TRY(cv_bus_message_append(reply, "(stt)", base.get(), v->value, v->next_elapse));
    }
    return cv_bus_message_close_container(reply);
}

static int append_calendar_timers(const Timer *t, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sst)"));
    for (const TimerValue *v : each_in_list<&TimerValue::value_links>(t->values)) {
        if (v->base != TIMER_CALENDAR)
            continue;
        // Declared inside the loop so that each event's text is released before the next one is
        // formatted.
        OwnedString event;
        TRY(calendar_spec_to_string(v->calendar_spec, Out(event)));
        TRY(cv_bus_message_append(reply, "(sst)", timer_base_to_string(v->base), event.get(),
                                  v->next_elapse));
    }
    return cv_bus_message_close_container(reply);
}

// This time is computed when asked for, not stored in a field that the table could point to, hence
// a getter.
static int append_next_monotonic_elapse(const Timer *t, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "t", timer_next_elapse_monotonic(t));
}

// The two timer lists are marked as invalidated rather than changed: under the D-Bus property
// rules, a change signal then only names them, and a client has to read them again to get the new
// entries.
constexpr cv_bus_vtable bus_timer_vtable[] = {
    bus_vtable_start(),
    bus_property("Unit", "s", bus_property_get_triggered_unit, 0, BUS_CONST),
    bus_property("TimersMonotonic", "a(stt)", bus_getter<append_monotonic_timers>, 0, BUS_INVALIDATES),
    bus_property("TimersCalendar", "a(sst)", bus_getter<append_calendar_timers>, 0, BUS_INVALIDATES),
    BUS_FIELD(Timer, "OnClockChange", on_clock_change, BUS_CONST),
    BUS_FIELD(Timer, "OnTimezoneChange", on_timezone_change, BUS_CONST),
    BUS_FIELD(Timer, "NextElapseUSecRealtime", next_elapse_realtime, BUS_CHANGES),
    bus_property("NextElapseUSecMonotonic", "t", bus_getter<append_next_monotonic_elapse>, 0, BUS_CHANGES),
    BUS_FIELD(Timer, "LastTriggerUSec", last_trigger.realtime, BUS_CHANGES),
    BUS_FIELD(Timer, "LastTriggerUSecMonotonic", last_trigger.monotonic, BUS_CHANGES),
    BUS_NAME(Timer, "Result", result, timer_result_to_string, BUS_CHANGES),
    BUS_FIELD(Timer, "AccuracyUSec", accuracy_usec, BUS_CONST),
    BUS_FIELD(Timer, "RandomizedDelayUSec", random_usec, BUS_CONST),
    BUS_FIELD(Timer, "FixedRandomDelay", fixed_random_delay, BUS_CONST),
    BUS_FIELD(Timer, "Persistent", persistent, BUS_CONST),
    BUS_FIELD(Timer, "WakeSystem", wake_system, BUS_CONST),
    BUS_FIELD(Timer, "RemainAfterElapse", remain_after_elapse, BUS_CONST),
    bus_vtable_end(),
};

static int set_obsolete_accuracy(const TransientSetting &setting) {
    if (!setting.is("AccuracySec"))
        return 0;
    log_notice("Client is using obsolete AccuracySec= transient property, please use AccuracyUSec= instead.");
    // The value has not been read yet, so a second setting over the same message can read it under
    // the current name. Its result goes back through the chain in bus_timer_set_property like that
    // of any other setter.
    return TransientSetting(setting.unit, "AccuracyUSec", setting.message, setting.flags, setting.error)
        .time("AccuracyUSec");
}

// The name of the base doubles as the name of the written line. The temporary made by
// exact_timespan lives until the end of the full expression, so its text is still valid inside
// take_line; don't keep that pointer in a variable.
static int take_span(const TransientSetting &setting, TimerBase base, usec_t span) {
    return setting.take_line(timer_base_to_string(base), exact_timespan(span).text);
}

// Parsing serves only as a check: the parsed form is thrown away, and the client's own text is
// written. A text that doesn't parse becomes an explained refusal, while other failures, such as
// lack of memory, keep their own code.
static int take_event(const TransientSetting &setting, const char *event) {
    OwnedCalendarSpec parsed;
    const int r = calendar_spec_from_string(event, Out(parsed));
    return r == -EINVAL ? setting.refuse("Invalid calendar spec")
           : r < 0      ? r
                        : setting.take_line("OnCalendar", event, UNIT_ESCAPE_SPECIFIERS);
}

static int set_monotonic_timers(const TransientSetting &setting) {
    if (!setting.is("TimersMonotonic"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(st)"));
    bool any = false;
    const char *name;
    usec_t span;
    // A result of 0 marks the end of the array and ends the loop; a negative one leaves the
    // function through TRY.
    while (TRY(cv_bus_message_read(setting.message, "(st)", &name, &span)) > 0) {
        any = true;
        const TimerBase base = timer_base_from_string(name);
        // An unknown name gives a negative base. The calendar base is a known one but takes an
        // event text instead of a span, so it's refused here too.
        if (base < 0 || base == TIMER_CALENDAR)
            return setting.refuse("Invalid timer base: %s", name);
        TRY(take_span(setting, base, span));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    // An empty array still writes one line, with an empty value, so the request leaves a trace in
    // the unit's settings. With entries, the lines are already written and 1 reports the setting
    // as taken; 0 would send the chain on to setters that find the message used up.
    return any ? 1 : setting.take_line("OnActiveSec", "");
}

static int set_calendar_timers(const TransientSetting &setting) {
    if (!setting.is("TimersCalendar"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *name, *event;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &name, &event)) > 0) {
        any = true;
        // One comparison turns away both unknown names, which are negative, and the monotonic
        // bases, whose values are spans and not events.
        if (timer_base_from_string(name) != TIMER_CALENDAR)
            return setting.refuse("Invalid timer base: %s", name);
        TRY(take_event(setting, event));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take_line("OnCalendar", "");
}

// One timer a setting, as clients once wrote it.
static int set_obsolete_timer(const TransientSetting &setting) {
    // Here the setting's own name is the timer base, so any name that isn't a base is left to the
    // next step.
    const TimerBase base = timer_base_from_string(setting.name);
    if (base < 0)
        return 0;
    log_notice("Client is using obsolete %s= transient property, please use %s= instead.", setting.name,
               base == TIMER_CALENDAR ? "TimersCalendar" : "TimersMonotonic");
    // The base decides what type the message holds: a string for calendar events, a 64-bit number
    // of microseconds for the rest. OnActiveSec with 90000000, for example, goes to take_span as
    // 90 seconds.
    if (base == TIMER_CALENDAR) {
        const char *event;
        TRY(cv_bus_message_read(setting.message, "s", &event));
        return take_event(setting, event);
    }
    usec_t span;
    TRY(cv_bus_message_read(setting.message, "t", &span));
    return take_span(setting, base, span);
}

int bus_timer_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                           cv_bus_error *error) {
    // Nothing about a timer can be set once it is loaded, not even resource control, so the test
    // comes first.
    if (!is_being_made(u))
        return 0;
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    return set_obsolete_accuracy(set) ?: set_monotonic_timers(set) ?: set_calendar_timers(set)
        ?: set_obsolete_timer(set) ?: set.take_as_read();
}

// ---- Paths ----

static int append_paths(const Path *p, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const PathSpec *s : each_in_list<&PathSpec::spec>(p->specs))
        TRY(cv_bus_message_append(reply, "(ss)", path_type_to_string(s->type), s->path));
    return cv_bus_message_close_container(reply);
}

constexpr cv_bus_vtable bus_path_vtable[] = {
    bus_vtable_start(),
    bus_property("Unit", "s", bus_property_get_triggered_unit, 0, BUS_CONST),
    bus_property("Paths", "a(ss)", bus_getter<append_paths>, 0, BUS_CONST),
    BUS_FIELD(Path, "MakeDirectory", make_directory, BUS_CONST),
    BUS_FIELD(Path, "DirectoryMode", directory_mode, BUS_CONST),
    BUS_NAME(Path, "Result", result, path_result_to_string, BUS_CHANGES),
    BUS_FIELD(Path, "TriggerLimitIntervalUSec", trigger_limit.interval, BUS_CONST),
    BUS_FIELD(Path, "TriggerLimitBurst", trigger_limit.burst, BUS_CONST),
    bus_vtable_end(),
};

static int set_paths(const TransientSetting &setting) {
    if (!setting.is("Paths"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *name, *path;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &name, &path)) > 0) {
        any = true;
        // Only the validity of the type matters at this point; the name itself is used further
        // down as the name of the written line.
        if (path_type_from_string(name) < 0)
            return setting.refuse("Unknown path type: %s", name);
        // Tested before the check for an absolute path, which an empty string would fail as well,
        // so that the client gets the fitting message.
        if (is_empty(path))
            return setting.refuse("Path in %s is empty", name);
        if (!path_is_absolute(path))
            return setting.refuse("Path in %s is not absolute: %s", name, path);
        // An absolute path can still hold something that can't stand in a setting, so its form and
        // its text are both tested before it is written.
        if (!is_setting_path(path) || !is_setting_text(path))
            return setting.refuse_value(path);
        TRY(setting.take_line(name, path, UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    // PathExists stands in for all path types when the array is empty, since there is no entry to
    // take a name from.
    return any ? 1 : setting.take_line("PathExists", "");
}

int bus_path_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                          cv_bus_error *error) {
    if (!is_being_made(u))
        return 0;
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    return set_paths(set) ?: set.take_as_read();
}

// ---- Automounts ----

constexpr cv_bus_vtable bus_automount_vtable[] = {
    bus_vtable_start(),
    BUS_FIELD(Automount, "Where", where, BUS_CONST),
    BUS_FIELD(Automount, "ExtraOptions", extra_options, BUS_CONST),
    BUS_FIELD(Automount, "DirectoryMode", directory_mode, BUS_CONST),
    BUS_NAME(Automount, "Result", result, automount_result_to_string, BUS_CHANGES),
    BUS_FIELD(Automount, "TimeoutIdleUSec", timeout_idle_usec, BUS_CONST),
    bus_vtable_end(),
};

int bus_automount_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                               cv_bus_error *error) {
    // No automount setting needs handling of its own, so everything goes to the general fallback
    // while the unit is being made.
    return is_being_made(u) ? TransientSetting(u, name, message, flags, error, UNIT_PRIVATE).take_as_read()
                            : 0;
}

// ---- Devices, slices and targets ----

constexpr cv_bus_vtable bus_device_vtable[] = {
    bus_vtable_start(),
    BUS_FIELD(Device, "SysFSPath", sysfs, BUS_CHANGES),
    bus_vtable_end(),
};
// Slices and targets add no properties of their own, yet the table still needs its start and end
// markers for a reader to know where it stops.
constexpr cv_bus_vtable bus_slice_vtable[] = {bus_vtable_start(), bus_vtable_end()};
constexpr cv_bus_vtable bus_target_vtable[] = {bus_vtable_start(), bus_vtable_end()};

int bus_slice_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                           cv_bus_error *error) {
    // As with swap areas, only resource control is taken, at any time in the unit's life. The
    // commit below then applies it to the control group.
    return bus_cgroup_set_property(u, &as<Slice>(u)->cgroup_context, name, message, flags, error);
}
int bus_slice_commit_properties(Unit *u) { return realize_again(u); }
