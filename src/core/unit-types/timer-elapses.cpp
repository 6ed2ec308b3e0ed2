// When a timer elapses next, and the file that remembers its last time over boots.
#include "core/unit-types/timer.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/making-and-removing.h"
#include "basic/log/log.h"
#include "basic/random/random-source.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "core/manager/manager.h"
#include "core/unit-types/common-steps.h"
#include "core/units/implicit-dependencies.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

#include <algorithm>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Random delays ----

// The same timer on the same machine always waits equally long.
static uint64_t fixed_delay_hash(const Timer *t) {
    // The key must stay as it is: another one would move every fixed delay to a different time.
    static constexpr uint8_t key[16] = {0xe8, 0xb4, 0xc6, 0x1d, 0x03, 0xf9, 0x7a, 0x25,
                                        0xd6, 0xe0, 0xb1, 0x4f, 0x8c, 0x27, 0xa9, 0x36};
    cv_id128_t machine = {};
    const int r = cv_id128_get_machine(&machine);
    if (r < 0)
        log_unit_debug_errno(
            &t->meta, r, "Failed to get machine ID for the fixed delay calculation, proceeding with 0: %m");
    // The system manager and root's own user manager both run with user ID 0, so only this byte
    // keeps their timers of the same name apart.
    const uint8_t is_system = MANAGER_IS_SYSTEM(t->meta.manager);
    const uid_t uid = getuid();
    SiphashState state;
    siphash24_init(&state, key);
    siphash24_compress(&machine, sizeof machine, &state);
    siphash24_compress(&is_system, sizeof is_system, &state);
    siphash24_compress(&uid, sizeof uid, &state);
    siphash24_compress(t->meta.id, strlen(or_empty(t->meta.id)), &state);
    return siphash24_finalize(&state);
}

static usec_t add_random(const Timer *t, usec_t time) {
    // Infinity means no time at all and must stay so; a delay added to it would make it look like
    // a real one.
    if (t->random_usec == 0 || time == USEC_INFINITY)
        return time;
    // The remainder lies from 0 up to just below random_usec: with a range of 10 and a hash of 25
    // the delay is 5. The fixed kind gives the same remainder at each call, while the other draws
    // anew whenever the times are recalculated.
    const usec_t delay = (t->fixed_random_delay ? fixed_delay_hash(t) : random_u64()) % t->random_usec;
    log_unit_debug(&t->meta, "Adding %s random time.", timespan_text(delay, 0).text);
    return std::min(usec_add(time, delay), USEC_INFINITY - 1); // never infinity: it would never elapse
}

// ---- The next time ----

// Also while a reload of the manager brings the timer back.
static bool is_active(const Timer *t) {
    // In timer_coldplug the state is still dead while timer_enter_waiting calculates. Without the
    // second test a restored timer would count its active time from now instead of from its real
    // activation.
    return IN_SET(t->state, TIMER_WAITING, TIMER_RUNNING, TIMER_ELAPSED) ||
           t->deserialized_state == TIMER_WAITING;
}

// What one run of timer_enter_waiting gathers: the earliest time for each kind of clock. The
// monotonic one is on the clock that timer_monotonic_clock names, which needn't be
// CLOCK_MONOTONIC.
struct Elapses {
    triple_timestamp now;
    usec_t userspace; // when this manager's user space started
    usec_t monotonic = USEC_INFINITY, realtime = USEC_INFINITY;
    bool found_monotonic = false, found_realtime = false;
    bool leave_around = false; // the triggered unit may set the timer going again
};

static void add_calendar_value(const Timer *t, TimerValue *v, Elapses &e) {
    const Unit *u = &t->meta;
    // With its former settings the timer had nothing to do yet: what new ones name for the time before isn't
    // due.
    const bool missed_nothing = t->deserialized_next_elapse > e.now.realtime;
    // The search starts at the last moment already dealt with. Say the timer last ran yesterday at
    // 09:30, was waiting for 12:00 today, and at 10:00 a reload brings the setting 09:00. Counted
    // from the last trigger, today's 09:00 would be due at once; counted from now, it is
    // tomorrow's.
    const usec_t after = missed_nothing                            ? e.now.realtime
                         : dual_timestamp_is_set(&t->last_trigger) ? t->last_trigger.realtime
                         : is_active(t) && dual_timestamp_is_set(&u->inactive_exit_timestamp)
                             ? u->inactive_exit_timestamp.realtime
                             : e.now.realtime; // an earlier activation missed nothing
    // With no further match the value adds nothing. If no other value does either,
    // timer_enter_waiting takes the timer as elapsed.
    if (calendar_spec_next_usec(v->calendar_spec, after, &v->next_elapse) < 0)
        return;
    // What was missed while the system was off is due now, after the random delay.
    v->next_elapse = std::max(v->next_elapse, map_clock_usec(e.userspace, CLOCK_MONOTONIC, CLOCK_REALTIME));
    // For a daily 06:00, last triggered on Monday, with the machine off on Tuesday until 09:00,
    // the next match is Tuesday 06:00. It was lifted to about 09:00, so a random delay counts from
    // there and not from a time long past.
    e.realtime = std::min(e.realtime, v->next_elapse);
    e.found_realtime = true;
}

// From where a value counts, on the monotonic clock; infinity: it doesn't count yet.
static usec_t base_time(const Timer *t, const Unit *triggered, TimerBase base, Elapses &e) {
    const Unit *u = &t->meta;
    usec_t since = 0;
    switch (base) {
    case TIMER_ACTIVE:
        // A timer that is just starting has no timestamp for this activation yet, as its state
        // changes only at the end of timer_enter_waiting. It therefore counts from now.
        return is_active(t) ? u->inactive_exit_timestamp.monotonic : e.now.monotonic;
    case TIMER_BOOT:
        return detect_container() > 0 ? e.userspace : 0; // a container's host booted at another time
    case TIMER_STARTUP:
        return e.userspace;
    case TIMER_UNIT_ACTIVE:
        since = triggered->inactive_exit_timestamp.monotonic;
        break;
    case TIMER_UNIT_INACTIVE:
        since = triggered->inactive_enter_timestamp.monotonic;
        break;
    default:
        // Calendar values don't come here: timer_enter_waiting sends them to add_calendar_value.
        check(!"a monotonic value");
    }
    // Set even if the value turns out not to count yet. The timer then rests as elapsed instead of
    // dead, and timer_trigger_notify can set it going when the unit changes.
    e.leave_around = true;
    // The unit may have been active already when the timer triggered it, leaving its timestamp
    // old. Active since second 100 and triggered at 110, a value of 10 seconds gives 120; from the
    // timestamp alone it would give 110 again, which is past, and trigger over and over.
    since = std::max(since, t->last_trigger.monotonic);
    // Zero on both sides means that the unit never got there and the timer never triggered it.
    return since > 0 ? since : USEC_INFINITY;
}

static void add_monotonic_value(const Timer *t, const Unit *triggered, TimerValue *v, bool clock_set,
                                Elapses &e) {
    const usec_t base = base_time(t, triggered, v->base, e);
    if (base == USEC_INFINITY)
        return;
    const clockid_t clock = timer_monotonic_clock(t);
    // The base is moved to the clock the timer sleeps on before the value is added, so the result
    // can be compared with that clock's now and given to its event source.
    v->next_elapse = usec_add(usec_shift_clock(base, CLOCK_MONOTONIC, clock), v->value);
    // A value of 5 minutes after boot that triggered at minute 5 is calculated again when the unit
    // ends at minute 7. Still being 5, it would trigger at once, and again after each run. Before
    // the first trigger a past time is kept and so is due immediately. After a change of the
    // clock, past values are kept as well.
    if (dual_timestamp_is_set(&t->last_trigger) && !clock_set &&
        v->next_elapse < triple_timestamp_by_clock(&e.now, clock) &&
        IN_SET(v->base, TIMER_ACTIVE, TIMER_BOOT, TIMER_STARTUP)) {
        v->disabled = true; // it was for one time
        return;
    }
    e.monotonic = std::min(e.monotonic, v->next_elapse);
    e.found_monotonic = true;
}

static int dispatch(cv_event_source *, usec_t, void *timer) {
    Timer *t = static_cast<Timer *>(timer);
    // Both sources may come due together. Once the first has moved the timer on, a late event must
    // not start the unit a second time.
    if (t->state != TIMER_WAITING)
        return 0;
    log_unit_debug(&t->meta, "Timer elapsed.");
    timer_enter_running(t);
    return 0;
}

// Sets one of the two event sources to its time, or off.
static int arm(Timer *t, cv_event_source **source, const char *kind, clockid_t clock, bool found,
               usec_t time) {
    Unit *u = &t->meta;
    int r;
    // An unneeded source is only switched off and keeps its old time, so that it can be reused.
    // With none there, nothing needs doing.
    if (!found) {
        r = *source ? cv_event_source_set_enabled(*source, CV_EVENT_OFF) : 0;
        return r < 0 ? log_unit_warning_errno(u, r, "Failed to disable %s event source: %m", kind) : 0;
    }
    if (*source) {
        // The time is set before the source is enabled; the other way round, it would be live with
        // its former time.
        r = cv_event_source_set_time(*source, time);
        if (r < 0)
            return log_unit_warning_errno(u, r, "Failed to reschedule %s event source: %m", kind);
        r = cv_event_source_set_enabled(*source, CV_EVENT_ONESHOT);
        return r < 0 ? log_unit_warning_errno(u, r, "Failed to enable %s event source: %m", kind) : 0;
    }
    r = cv_event_add_time(u->manager->event, source, clock, time, t->accuracy_usec, dispatch, t);
    // Waking needs a privilege and support from the system. Each alarm clock shows the same time
    // as its plain counterpart, so the calculated time holds for the second attempt without
    // conversion; the timer then elapses once the system is awake.
    if (t->wake_system && (r == -EOPNOTSUPP || ERRNO_IS_PRIVILEGE(r))) {
        log_unit_notice_errno(u, r, "This timer can't wake the system, going on without: %m");
        r = cv_event_add_time(u->manager->event, source,
                              clock == CLOCK_REALTIME_ALARM ? CLOCK_REALTIME : CLOCK_BOOTTIME, time,
                              t->accuracy_usec, dispatch, t);
    }
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to add %s event source: %m", kind);
    (void) cv_event_source_set_description(*source, strjoin("timer-", kind).get());
    return 0;
}

void timer_enter_waiting(Timer *t, bool clock_set) {
    Unit *u = &t->meta;
    const Unit *triggered = triggered_unit_or_warn(u);
    // The unit's timestamps are the base of some values, and without the unit there is nothing to
    // start.
    if (!triggered)
        return timer_enter_dead(t, TIMER_FAILURE_RESOURCES);
    Elapses e = {.now = {}, .userspace = u->manager->timestamps[MANAGER_TIMESTAMP_USERSPACE].monotonic};
    // Read once, so that all values are measured against the same moment.
    triple_timestamp_now(&e.now);
    for (TimerValue *v : each_in_list<&TimerValue::value_links>(t->values))
        if (v->disabled)
            continue;
        else if (v->base == TIMER_CALENDAR)
            add_calendar_value(t, v, e);
        else
            add_monotonic_value(t, triggered, v, clock_set, e);

    // A timer that reacts to changes of the clock or the time zone goes on waiting even without a
    // time, with no event source running.
    if (!e.found_monotonic && !e.found_realtime && !t->on_timezone_change && !t->on_clock_change) {
        log_unit_debug(u, "Timer is elapsed.");
        // Elapsed still counts as active, so the timer stays loaded with its state and may be set
        // going again; dead ends the run.
        return t->remain_after_elapse || e.leave_around ? timer_set_state(t, TIMER_ELAPSED)
                                                        : timer_enter_dead(t, TIMER_SUCCESS);
    }
    const clockid_t clock = timer_monotonic_clock(t);
    // While waiting, 0 marks a clock with nothing planned, which timer_job_ended relies on. In the
    // other states timer_set_state puts infinity here.
    t->next_elapse_monotonic_or_boottime = t->next_elapse_realtime = 0;
    if (e.found_monotonic) {
        // The delay goes on the earliest time only, not on the single values: next_by_calendar
        // needs those exact.
        t->next_elapse_monotonic_or_boottime = add_random(t, e.monotonic);
        const usec_t left =
            usec_sub(t->next_elapse_monotonic_or_boottime, triple_timestamp_by_clock(&e.now, clock));
        log_unit_debug(u, "Monotonic timer elapses in %s.", timespan_text(left, 0).text);
    }
    if (e.found_realtime) {
        t->next_elapse_realtime = add_random(t, e.realtime);
        log_unit_debug(u, "Realtime timer elapses at %s.", timestamp_text(t->next_elapse_realtime).text);
    }
    // If the second source fails, the first may already be running. Going dead drops both.
    if (arm(t, &t->monotonic_event_source, "monotonic", clock, e.found_monotonic,
            t->next_elapse_monotonic_or_boottime) < 0 ||
        arm(t, &t->realtime_event_source, "realtime", t->wake_system ? CLOCK_REALTIME_ALARM : CLOCK_REALTIME,
            e.found_realtime, t->next_elapse_realtime) < 0)
        return timer_enter_dead(t, TIMER_FAILURE_RESOURCES);
    // The state comes last, because is_active has to see the former one during the calculation.
    timer_set_state(t, TIMER_WAITING);
}

void timer_time_change(Unit *u) {
    Timer *t = as<Timer>(u);
    // Set back behind the last time, the clock passes the events in between once more: also when the
    // triggered unit still runs.
    t->last_trigger.realtime = std::min(t->last_trigger.realtime, now(CLOCK_REALTIME));
    if (t->state != TIMER_WAITING)
        return;
    // The recalculation isn't lost: it follows when the triggered unit has ended and
    // timer_trigger_notify puts the timer back to waiting.
    if (t->on_clock_change) {
        log_unit_debug(u, "Time change, triggering activation.");
        timer_enter_running(t);
    } else {
        log_unit_debug(u, "Time change, recalculating next elapse.");
        timer_enter_waiting(t, true);
    }
}

void timer_timezone_change(Unit *u) {
    Timer *t = as<Timer>(u);
    if (t->state != TIMER_WAITING)
        return;
    if (t->on_timezone_change) {
        log_unit_debug(u, "Timezone change, triggering activation.");
        timer_enter_running(t);
    } else {
        // Calendar values may name local time, so the same setting can now mean another moment.
        log_unit_debug(u, "Timezone change, recalculating next elapse.");
        timer_enter_waiting(t, false);
    }
}

// ---- The stamp file: its time of change is that of the last trigger ----

static int stamp_folder(Timer *t, OwnedString &ret) {
    static constexpr char system_folder[] = "/var/lib/corvane/timers";
    if (MANAGER_IS_SYSTEM(t->meta.manager)) {
        // The folder may lie on a file system of its own, which has to be mounted before
        // timer_start reads the stamp.
        TRY(unit_require_mounts_for(&t->meta, system_folder, UNIT_DEPENDENCY_FILE));
        // A failed copy leaves null and still returns 0; timer_setup_persistent reports the lack
        // of memory.
        ret = OwnedString(strdup(system_folder));
        return 0;
    }
    // A relative path would depend on the working directory, so it is passed over for the folder
    // below the home directory.
    if (const char *data = getenv("XDG_DATA_HOME"); data && path_is_absolute(data)) {
        ret = strjoin(data, "/corvane/timers");
        return 0;
    }
    OwnedString home;
    const int r = get_home_dir(Out(home));
    if (r < 0)
        return log_unit_error_errno(&t->meta, r, "Failed to determine home directory: %m");
    ret = strjoin(home.get(), "/.local/share/corvane/timers");
    return 0;
}

int timer_setup_persistent(Timer *t) {
    if (!t->persistent)
        return 0;
    OwnedString folder;
    TRY(stamp_folder(t, folder));
    OwnedString path = folder ? strjoin(folder.get(), "/stamp-", t->meta.id) : OwnedString();
    if (!path)
        return log_oom();
    // This runs at loading and again from timer_clean, so a path may be there already.
    free(t->stamp_path);
    t->stamp_path = path.release();
    return 0;
}

void timer_read_stamp(Timer *t) {
    struct stat st;
    if (stat(t->stamp_path, &st) < 0) {
        // The new file's time stands for this first start. If a weekly timer starts on Wednesday
        // and the machine is off on Monday, the next start finds Wednesday here and sees that
        // Monday was missed.
        if (errno == ENOENT) // the timer starts for the first time
            (void) touch_file(t->stamp_path, true, USEC_INFINITY, UID_INVALID, GID_INVALID, 0);
        return;
    }
    const usec_t last = timespec_load(&st.st_mtim);
    // A time from a clock that ran a year ahead would otherwise silence the calendar values for
    // that year. Only the wall clock time is restored, as monotonic times don't outlast a boot.
    if (last < now(CLOCK_REALTIME))
        t->last_trigger.realtime = last;
    else
        log_unit_warning(&t->meta, "Not using persistent file timestamp %s as it is in the future.",
                         timestamp_text(last).text);
}

int timer_clean(Unit *u, unsigned mask) {
    Timer *t = as<Timer>(u);
    check(mask != 0);
    // A failed timer is refused too, until it is reset.
    if (t->state != TIMER_DEAD)
        return -EBUSY;
    // The stamp is all a timer keeps, so a mask that asks for anything more is refused as a whole.
    if (mask != EXEC_CLEAN_STATE)
        return -EUNATCH;
    TRY(timer_setup_persistent(t));
    // Without persistence no path was made and there is nothing to remove.
    if (!t->stamp_path)
        return -EUNATCH;
    // A file that is already gone counts as success.
    if (unlink(t->stamp_path) < 0 && errno != ENOENT)
        return log_unit_error_errno(u, errno, "Failed to clean stamp file of timer: %m");
    return 0;
}
