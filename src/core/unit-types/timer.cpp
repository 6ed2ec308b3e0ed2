/*
 * Takes a timer through its states: a start leads to waiting, an elapsed time queues a start job
 * for the triggered unit and leads to running, and the end of that unit leads back to waiting,
 * where the next time is calculated. Each change of state passes through one setter, which lets
 * event sources live only while the timer waits. Over a reload the state, result and times are
 * kept as lines of text; coldplug then calculates the times afresh, and catchup makes up for an
 * end of the unit that went unnoticed. The last part passes the time of the trigger on to the
 * started unit.
 */
#include "core/unit-types/timer.h"

#include "basic/files/making-and-removing.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "core/bus/unit-settings.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-starting.h"
#include "fundamental/result.h"
#include "shared/state/state-lines.h"

#include <initializer_list>
#include <utility>

// The endings matter: timer_base_to_usec_string replaces "Sec", and takes a name without it as it
// is.
static constexpr NameTable<TimerBase, _TIMER_BASE_MAX> bases{{
    {TIMER_ACTIVE, "OnActiveSec"},
    {TIMER_BOOT, "OnBootSec"},
    {TIMER_STARTUP, "OnStartupSec"},
    {TIMER_UNIT_ACTIVE, "OnUnitActiveSec"},
    {TIMER_UNIT_INACTIVE, "OnUnitInactiveSec"},
    {TIMER_CALENDAR, "OnCalendar"},
}};
DEFINE_NAMES(timer_base, TimerBase, bases);

// These names are also written to the kept state, so a renamed one wouldn't be recognized when
// older state is read.
static constexpr NameTable<TimerResult, _TIMER_RESULT_MAX> results{{
    {TIMER_SUCCESS, "success"},
    {TIMER_FAILURE_RESOURCES, "resources"},
    {TIMER_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
}};
DEFINE_NAMES(timer_result, TimerResult, results);

void timer_free_values(Timer *t) {
    while (TimerValue *value = t->values) {
        // Taking the value off the list moves the head on, which ends the loop and leaves the list
        // empty for a second call.
        list_remove<&TimerValue::value_links>(t->values, value);
        calendar_spec_free(value->calendar_spec);
        free(value);
    }
}

// Running and elapsed count as active, so the timer as a unit stays up while its triggered unit
// works and after its last time has passed.
static constexpr StateTable<TimerState, _TIMER_STATE_MAX> states{{
    {TIMER_DEAD, UNIT_INACTIVE},
    {TIMER_WAITING, UNIT_ACTIVE},
    {TIMER_RUNNING, UNIT_ACTIVE},
    {TIMER_ELAPSED, UNIT_ACTIVE},
    {TIMER_FAILED, UNIT_FAILED},
}};

static auto values_of(const Timer *t) { return each_in_list<&TimerValue::value_links>(t->values); }

static void timer_init(Unit *u) {
    Timer *t = as<Timer>(u);
    check(u->load_state == UNIT_STUB);
    // Infinity stands for no time planned.
    t->next_elapse_monotonic_or_boottime = t->next_elapse_realtime = USEC_INFINITY;
    t->accuracy_usec = u->manager->defaults.timer_accuracy_usec;
    // Set before the unit's file is read, which may say otherwise.
    t->remain_after_elapse = true;
}

static void drop_sources(Timer *t) {
    // Disabled before the reference goes: the sources hold a plain pointer to the timer, and one
    // that lived on elsewhere could call back into freed memory.
    t->monotonic_event_source = cv_event_source_disable_unref(t->monotonic_event_source);
    t->realtime_event_source = cv_event_source_disable_unref(t->realtime_event_source);
}

static void timer_done(Unit *u) {
    Timer *t = as<Timer>(u);
    timer_free_values(t);
    drop_sources(t);
    // Just the path is freed; the stamp file stays for the next boot.
    free(t->stamp_path);
    t->stamp_path = nullptr;
}

// ---- Loading ----

static bool has_calendar_value(const Timer *t) {
    for (const TimerValue *v : values_of(t))
        if (v->base == TIMER_CALENDAR)
            return true;
    return false;
}

static int add_default_dependencies(Timer *t) {
    Unit *u = &t->meta;
    // Opting out drops all of what follows, the order against shutdown included.
    if (!u->default_dependencies)
        return 0;
    TRY(unit_add_dependency_by_name(u, UNIT_BEFORE, "timers.target", true, UNIT_DEPENDENCY_DEFAULT));
    // Only the system manager's timers wait for the system's early setup and for the clock.
    if (MANAGER_IS_SYSTEM(u->manager)) {
        TRY(unit_add_two_dependencies_by_name(u, UNIT_AFTER, UNIT_REQUIRES, "sysinit.target", true,
                                              UNIT_DEPENDENCY_DEFAULT));
        if (has_calendar_value(t)) // a clock that is still to be set would trigger too early
            for (const char *target : {"time-sync.target", "time-set.target"})
                TRY(unit_add_dependency_by_name(u, UNIT_AFTER, target, true, UNIT_DEPENDENCY_DEFAULT));
    }
    return add_shutdown_dependencies(u);
}

static int timer_load(Unit *u) {
    Timer *t = as<Timer>(u);
    // Loading adds to the list of values, so it has to start from a fresh unit.
    check(u->load_state == UNIT_STUB);
    TRY(unit_load_fragment_and_dropin(u, true));
    if (u->load_state != UNIT_LOADED)
        return 0;
    TRY(add_triggered_unit(u));
    TRY(timer_setup_persistent(t));
    // Comes after the file was read, because it depends on default_dependencies and on whether a
    // calendar value was given.
    TRY(add_default_dependencies(t));
    // Such a timer could never elapse. A reaction to changes of the clock or the time zone is
    // enough, though, without any value.
    if (!t->values && !t->on_clock_change && !t->on_timezone_change)
        return log_unit_error_errno(u, ENOEXEC, "Timer unit lacks value setting. Refusing.");
    return 0;
}

// ---- States ----

void timer_set_state(Timer *t, TimerState state) {
    // Sources that outlived the waiting state could elapse in a state that has no use for them.
    // The planned times go as well, so nobody is shown a time that won't come.
    if (state != TIMER_WAITING) {
        drop_sources(t);
        t->next_elapse_monotonic_or_boottime = t->next_elapse_realtime = USEC_INFINITY;
    }
    change_state(t, state, states, timer_state_to_string);
}

void timer_enter_dead(Timer *t, TimerResult result) {
    // The way out for failures too: timer_enter_waiting and timer_enter_running come here when
    // they can't go on, and finish_run decides between dead and failed by the result.
    timer_set_state(t, finish_run(t, result, timer_result_to_string) ? TIMER_DEAD : TIMER_FAILED);
}

void timer_enter_running(Timer *t) {
    Unit *u = &t->meta;
    // The state stays waiting, though the source that fired is off by now. If the stop is called
    // off, timer_job_ended switches it on again.
    if (unit_stop_pending(u))
        return;
    const OwnedActivationDetails details(activation_details_new(u));
    if (!details)
        log_oom();
    // Without details the unit couldn't learn what started it, so this ends the timer just as a
    // job that can't be queued does.
    if (!details || queue_triggered_job(u, JOB_START, "unit startup", details.get()) < 0)
        return timer_enter_dead(t, TIMER_FAILURE_RESOURCES);
    // Noted only once the job is queued: a failed attempt isn't a trigger, and neither the next
    // calculation nor the stamp may count it as one.
    dual_timestamp_now(&t->last_trigger);
    reinterpret_cast<ActivationDetailsTimer *>(details.get())->last_trigger = t->last_trigger;
    // The file gets the same wall clock time as last_trigger, so timer_read_stamp restores exactly
    // this moment after a boot. A failure costs only the memory over boots, not this run.
    if (t->stamp_path)
        (void) touch_file(t->stamp_path, true, t->last_trigger.realtime, UID_INVALID, GID_INVALID, 0);
    timer_set_state(t, TIMER_RUNNING);
}

// A time that came while the timer was about to stop is due when it goes on after all.
static void timer_job_ended(Unit *u) {
    const Timer *t = as<Timer>(u);
    if (t->state == TIMER_WAITING && !u->job) {
        // A source may exist although nothing is planned for it, since it is kept for reuse with
        // its old time. The planned time of 0 tells this apart; without the test the old time
        // would elapse again.
        if (t->monotonic_event_source && t->next_elapse_monotonic_or_boottime > 0)
            (void) cv_event_source_set_enabled(t->monotonic_event_source, CV_EVENT_ONESHOT);
        if (t->realtime_event_source && t->next_elapse_realtime > 0)
            (void) cv_event_source_set_enabled(t->realtime_event_source, CV_EVENT_ONESHOT);
    }
}

// Lifts the mark that add_monotonic_value puts on a value whose one time has passed.
static void enable_values(Timer *t, std::initializer_list<TimerBase> bases) {
    for (TimerValue *v : values_of(t))
        for (const TimerBase base : bases)
            if (v->base == base)
                v->disabled = false;
}

static int timer_start(Unit *u) {
    Timer *t = as<Timer>(u);
    check(IN_SET(t->state, TIMER_DEAD, TIMER_FAILED));
    // What can fail comes first, so a refused start leaves the former result and times untouched.
    TRY(unit_test_trigger_loaded(u));
    TRY(unit_acquire_invocation_id(u));
    // Forgotten before the stamp is read, never after. Without a stamp the timer then counts from
    // this activation, and a trigger of an earlier run doesn't disable its values.
    t->last_trigger = {};
    // Time since activation begins anew with each start, while the boot and the start of user
    // space happened just once and their used values stay disabled.
    enable_values(t, {TIMER_ACTIVE});
    if (t->stamp_path)
        timer_read_stamp(t);
    t->result = TIMER_SUCCESS;
    timer_enter_waiting(t, false);
    return 1;
}

static int timer_stop(Unit *u) {
    Timer *t = as<Timer>(u);
    check(IN_SET(t->state, TIMER_WAITING, TIMER_RUNNING, TIMER_ELAPSED));
    // Ends the timer alone: a unit it has triggered goes on running.
    timer_enter_dead(t, TIMER_SUCCESS);
    return 1;
}

static int timer_can_start(Unit *u) {
    return can_start(as<Timer>(u), timer_enter_dead, TIMER_FAILURE_START_LIMIT_HIT);
}

static void timer_reset_failed(Unit *u) {
    Timer *t = as<Timer>(u);
    if (t->state == TIMER_FAILED)
        timer_set_state(t, TIMER_DEAD);
    // Cleared in the other states as well, where it may still hold the outcome of an earlier run.
    t->result = TIMER_SUCCESS;
}

static void timer_trigger_notify(Unit *u, Unit *other) {
    Timer *t = as<Timer>(u);
    check(other && !IN_SET(other->load_state, UNIT_STUB, UNIT_MERGED));
    enable_values(t, {TIMER_UNIT_ACTIVE, TIMER_UNIT_INACTIVE});
    // The triggered unit reports each change on its way. While it is starting or active the timer
    // keeps still, and only its end, good or bad, starts the next calculation.
    if (t->state == TIMER_RUNNING) {
        if (!UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(other)))
            return;
        log_unit_debug(u, "Got notified about unit deactivation.");
    }
    // A waiting timer is calculated anew too, because the unit can be started by others. With 10
    // minutes after activation and a start by hand at minute 4, the time moves from 10 to 14. A
    // dead or failed timer stays as it is.
    if (IN_SET(t->state, TIMER_WAITING, TIMER_ELAPSED, TIMER_RUNNING))
        timer_enter_waiting(t, false);
}

static int timer_can_clean(Unit *u, unsigned *ret_mask) {
    *ret_mask = as<Timer>(u)->persistent ? EXEC_CLEAN_STATE : EXEC_CLEAN_NONE;
    return 0;
}

// ---- Telling and restoring ----

static int timer_coldplug(Unit *u) {
    Timer *t = as<Timer>(u);
    check(t->state == TIMER_DEAD);
    // Event sources don't survive a reload, so waiting can't simply be set: the times are
    // calculated again and the sources made anew. This skips timer_start, which would forget the
    // last trigger.
    if (t->deserialized_state == TIMER_WAITING)
        timer_enter_waiting(t, false);
    else if (t->deserialized_state != t->state)
        timer_set_state(t, t->deserialized_state);
    t->deserialized_state = TIMER_DEAD; // from now on the state itself counts
    // Has served its turn in add_calendar_value. Left in place, it could make later calculations
    // believe that nothing was missed.
    t->deserialized_next_elapse = 0;
    return 0;
}

// After a reload the timer may trigger another unit, whose end would never be told.
static void timer_catchup(Unit *u) {
    const Timer *t = as<Timer>(u);
    Unit *triggered = t->state == TIMER_RUNNING ? triggered_unit(u) : nullptr;
    // With a job still queued the unit has a change ahead, and its own report will arrive. If the
    // unit is still running, the notification changes nothing.
    if (triggered && !triggered->job)
        timer_trigger_notify(u, triggered);
}

// Without the random delay, in which a reload may fall.
static usec_t next_by_calendar(const Timer &t) {
    // Infinity remains if the timer isn't waiting or has no enabled calendar time. Suppose 12:00
    // is due, the delay makes it 12:20, and a reload comes at 12:10: the kept 12:00 is past, so
    // add_calendar_value finds it still due. A kept 12:20 would look as if nothing had been
    // missed, and the run would be dropped.
    usec_t next = USEC_INFINITY;
    for (const TimerValue *v : each_in_list<&TimerValue::value_links>(t.values))
        if (v->base == TIMER_CALENDAR && t.state == TIMER_WAITING && v->next_elapse < next)
            next = v->next_elapse;
    return next;
}

using StreamRecord = Timer;
// A last trigger that isn't set writes no line, and reading then leaves the field at zero, which
// again means never. The monotonic time is of use because a reload stays within the same boot.
static constexpr StreamLine<Timer> lines[] = {
    STATE(timer_state),
    RESULT("result", result, timer_result),
    LINE("last-trigger-realtime",
         dual_timestamp_is_set(&r.last_trigger) ? serialize_usec(f, key, r.last_trigger.realtime) : 0,
         deserialize_usec(value, &r.last_trigger.realtime)),
    LINE("next-elapse-realtime", serialize_usec(f, key, next_by_calendar(r)),
         deserialize_usec(value, &r.deserialized_next_elapse)),
    LINE("last-trigger-monotonic",
         r.last_trigger.monotonic > 0 ? serialize_usec(f, key, r.last_trigger.monotonic) : 0,
         deserialize_usec(value, &r.last_trigger.monotonic)),
};

static void timer_dump(Unit *u, FILE *f, const char *prefix) {
    const Timer *t = as<Timer>(u);
    const Unit *triggered = triggered_unit(u);
    // Held in a variable because the list below keeps only a pointer into its text, which has to
    // last through the loop.
    const auto accuracy = timespan_text(t->accuracy_usec, 1);
    prefix = or_empty(prefix);
    for (const auto &[name, value] : std::initializer_list<std::pair<const char *, const char *>>{
             {"Timer State", timer_state_to_string(t->state)},
             {"Result", timer_result_to_string(t->result)},
             {"Unit", triggered ? triggered->id : "n/a"},
             {"Persistent", yes_no(t->persistent)},
             {"WakeSystem", yes_no(t->wake_system)},
             {"Accuracy", accuracy.text},
             {"RemainAfterElapse", yes_no(t->remain_after_elapse)},
             {"FixedRandomDelay", yes_no(t->fixed_random_delay)},
             {"OnClockChange", yes_no(t->on_clock_change)},
             {"OnTimeZoneChange", yes_no(t->on_timezone_change)}})
        fprintf(f, "%s%s: %s\n", prefix, name, value);
    for (const TimerValue *v : values_of(t)) {
        OwnedString event;
        // On failure the string stays null and is printed as none, so the dump goes on.
        if (v->base == TIMER_CALENDAR)
            (void) calendar_spec_to_string(v->calendar_spec, Out(event));
        fprintf(f, "%s%s: %s\n", prefix, timer_base_to_string(v->base),
                v->base == TIMER_CALENDAR ? or_none(event.get()) : timespan_text(v->value, 1).text);
    }
}

usec_t timer_next_elapse_monotonic(const Timer *t) {
    check(t);
    // Kept on the clock the timer sleeps on, which differs when it may wake the system, and so
    // converted for callers that expect CLOCK_MONOTONIC.
    return usec_shift_clock(t->next_elapse_monotonic_or_boottime, timer_monotonic_clock(t), CLOCK_MONOTONIC);
}

char *timer_base_to_usec_string(TimerBase base) {
    // For "OnBootSec" the end points behind "OnBoot", and the result is "OnBootUSec". "OnCalendar"
    // has no such ending and is copied whole. The caller frees the text; null means an unknown
    // base or a lack of memory.
    const char *name = timer_base_to_string(base), *end = name ? endswith(name, "Sec") : nullptr;
    if (!end)
        return name ? strdup(name) : nullptr;
    char *text = nullptr;
    return asprintf(&text, "%.*sUSec", static_cast<int>(end - name), name) < 0 ? nullptr : text;
}

// ---- What the started unit learns ----

static const ActivationDetailsTimer *of_timer(const ActivationDetails *details) {
    // The cast below is valid only for details made for a timer, so the type is tested first.
    check(details && details->trigger_unit_type == UNIT_TIMER);
    return reinterpret_cast<const ActivationDetailsTimer *>(details);
}

static int deserialize_details(const char *key, const char *value, ActivationDetails **details) {
    // The details must exist already and be of a timer; this only fills in the time. A foreign key
    // is refused rather than skipped.
    if (!details || !*details || (*details)->trigger_unit_type != UNIT_TIMER ||
        !streq(key, "activation-details-timer-last-trigger"))
        return -EINVAL;
    TRY(deserialize_dual_timestamp(value,
                                   &reinterpret_cast<ActivationDetailsTimer *>(*details)->last_trigger));
    return 0;
}

static int append_env(const ActivationDetails *details, char ***strv) {
    const dual_timestamp &last = of_timer(details)->last_trigger;
    // With no trigger recorded the unit gets no variables at all, rather than ones saying 0.
    if (!dual_timestamp_is_set(&last))
        return 0;
    TRY(strv_extendf(strv, "TRIGGER_TIMER_REALTIME_USEC=%lu", last.realtime));
    TRY(strv_extendf(strv, "TRIGGER_TIMER_MONOTONIC_USEC=%lu", last.monotonic));
    // The number of variables added.
    return 2;
}

static int append_pair(const ActivationDetails *details, char ***strv) {
    const dual_timestamp &last = of_timer(details)->last_trigger;
    if (!dual_timestamp_is_set(&last))
        return 0;
    // Names and values alternate as separate strings, so four are added and the result counts two
    // pairs.
    TRY(strv_extend(strv, "trigger_timer_realtime_usec"));
    TRY(strv_extendf(strv, "%lu", last.realtime));
    TRY(strv_extend(strv, "trigger_timer_monotonic_usec"));
    TRY(strv_extendf(strv, "%lu", last.monotonic));
    return 2;
}

// The time is a plain value inside the details, so nothing has to be set up or freed. Writing and
// reading must use the same key.
constinit const ActivationDetailsVTable activation_details_timer_vtable = {
    .object_size = sizeof(ActivationDetailsTimer),
    .init = nullptr,
    .done = nullptr,
    .serialize =
        [](const ActivationDetails *details, FILE *f) {
            (void) serialize_dual_timestamp(f, "activation-details-timer-last-trigger",
                                            &of_timer(details)->last_trigger);
        },
    .deserialize = deserialize_details,
    .append_env = append_env,
    .append_pair = append_pair,
};

// Writing and reading both go through the one table of lines, so a new entry there is enough for a
// field to be kept over a reload.
constinit const UnitVTable timer_vtable = {
    .object_size = sizeof(Timer),
    .private_section = "Timer",
    .sections = "Unit\0Timer\0Install\0",
    .init = timer_init,
    .done = timer_done,
    .load = timer_load,
    .coldplug = timer_coldplug,
    .catchup = timer_catchup,
    .dump = timer_dump,
    .start = timer_start,
    .stop = timer_stop,
    .clean = timer_clean,
    .can_clean = timer_can_clean,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Timer>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return timer_state_to_string(as<Timer>(u)->state); },
    .reset_failed = timer_reset_failed,
    .bus_set_property = bus_timer_set_property,
    .trigger_notify = timer_trigger_notify,
    .job_ended = timer_job_ended,
    .time_change = timer_time_change,
    .timezone_change = timer_timezone_change,
    .can_start = timer_can_start,
    .can_transient = true,
    .can_trigger = true,
    .can_fail = true,
};
