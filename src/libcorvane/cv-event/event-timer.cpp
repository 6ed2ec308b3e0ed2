/*
 * Lets many timers share one timerfd per clock. A source stands in two queues of its clock, ranked
 * by the earliest and by the latest moment it may fire, and event_arm_timer picks one wake-up
 * between the two fronts. When epoll reports the descriptor, flush_timer empties it and
 * process_due_timers marks what is due as pending for dispatch. Sources of other types use the
 * monotonic queues as well while a rate limit keeps them at rest. A changed time or accuracy
 * reaches the queues only through a reshuffle, and the kernel only when the clock is armed next.
 */
#include "basic/log/log.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-source.h"
#include "libcorvane/cv-id128/identifier.h"

#include <sys/epoll.h>
#include <sys/timerfd.h>
#include <unistd.h>

// Stands in for an accuracy of 0, so a caller who wants no slack passes 1: sleep_between returns
// the earliest moment for a window that narrow.
constexpr usec_t DEFAULT_ACCURACY = 250 * USEC_PER_MSEC;

// One place for what tells the clocks apart.
static constexpr struct {
    // Rows must keep the order of the enumerators from SOURCE_REALTIME on, since the lookups by
    // type use type - SOURCE_REALTIME as the index.
    EventSourceType type;
    clockid_t clock;
    ClockData cv_event::*data;
} clocks[] = {
    {SOURCE_REALTIME, CLOCK_REALTIME, &cv_event::realtime},
    {SOURCE_BOOTTIME, CLOCK_BOOTTIME, &cv_event::boottime},
    {SOURCE_MONOTONIC, CLOCK_MONOTONIC, &cv_event::monotonic},
    {SOURCE_REALTIME_ALARM, CLOCK_REALTIME_ALARM, &cv_event::realtime_alarm},
    {SOURCE_BOOTTIME_ALARM, CLOCK_BOOTTIME_ALARM, &cv_event::boottime_alarm},
};

[[gnu::always_inline]] static inline EventSourceType type_of_clock(clockid_t clock) {
    if (clock == CLOCK_MONOTONIC) // nearly always
        return SOURCE_MONOTONIC;
    for (const auto &known : clocks)
        if (known.clock == clock)
            return known.type;
    return _SOURCE_EVENT_SOURCE_TYPE_MAX;
}

static clockid_t clock_of_type(EventSourceType type) {
    check(EVENT_SOURCE_IS_TIME(type));
    return clocks[type - SOURCE_REALTIME].clock;
}

// Null tells callers that the type has no clock of its own; the rate limit code and the reshuffle
// rely on that for other sources.
ClockData *event_get_clock_data(cv_event *e, EventSourceType type) {
    return EVENT_SOURCE_IS_TIME(type) ? &(e->*clocks[type - SOURCE_REALTIME].data) : nullptr;
}

void free_clock_data(ClockData *d) {
    safe_close(d->fd);
    free(d->earliest.entries);
    free(d->latest.entries);
}

// When a source may fire at first, and at last; never while it waits for nothing. One that rests comes back
// at the end of its interval even while it is switched off, since it may be switched on again meanwhile.
struct Window {
    usec_t earliest, latest;
};
[[gnu::always_inline]] static inline Window window_of(const cv_event_source *s) {
    if (s->ratelimited) {
        // A rest that began at 10 s with an interval of 5 s gives {15 s, 15 s}: it has no slack.
        const usec_t end = usec_add(s->rate_limit.begin, s->rate_limit.interval);
        return {end, end};
    }
    // A pending timer has no window. That takes it from the front of the queue once it is found
    // due, so process_due_timers gets on to the next one.
    if (!EVENT_SOURCE_IS_TIME(s->type) || s->enabled == CV_EVENT_OFF || s->pending)
        return {USEC_INFINITY, USEC_INFINITY};
    const auto *timer = as<TimeSource>(s);
    return {timer->next, usec_add(timer->next, timer->accuracy)};
}

int open_clock(cv_event *e, ClockData *d, clockid_t clock) {
    const int fd = timerfd_create(clock, TFD_NONBLOCK | TFD_CLOEXEC);
    if (fd < 0)
        return -errno;
    // The address of d becomes the epoll data, from which handle_wake_up finds the clock again, so
    // d must not move while the descriptor is registered.
    d->fd = TRY(epoll_adopt(e, fd, d));
    return 0;
}

static void sort_by_window(cv_event_source *s, ClockData *d) {
    const Window window = window_of(s);
    if (window.earliest == USEC_INFINITY) {
        // The other queue drops it if it ever comes first there, and most are set anew before.
        d->earliest.rest(s);
    } else {
        // Both ranks change together, which also replaces an outdated one that the other queue may
        // have kept since the source last rested.
        d->earliest.sort(s, window.earliest);
        d->latest.sort(s, window.latest);
    }
    clock_moved(s->event, d);
}

int event_source_time_prioq_put(cv_event_source *s, ClockData *d) {
    check(EVENT_SOURCE_USES_TIME_PRIOQ(s->type));
    // Room is made in both queues before either is touched, so a failure leaves the source in
    // neither. Callers that put a source back after taking it out check that this succeeds.
    TRY(d->earliest.reserve(d->earliest.count + 1));
    TRY(d->latest.reserve(d->latest.count + 1));
    // The ranks are taken from the source as it is now. Time, accuracy and the enabled state must
    // be set before, or a reshuffle has to follow.
    const Window window = window_of(s);
    if (window.earliest == USEC_INFINITY) {
        d->earliest.put_to_rest(s);
        d->latest.put_to_rest(s);
    } else {
        d->earliest.put(s, window.earliest);
        d->latest.put(s, window.latest);
    }
    clock_moved(s->event, d);
    return 0;
}

void event_source_time_prioq_remove(cv_event_source *s, ClockData *d) {
    d->earliest.remove(s);
    d->latest.remove(s);
    clock_moved(s->event, d);
}

void event_source_time_prioq_reshuffle(cv_event_source *s) {
    // A source at rest waits for the monotonic clock, whatever its type or own clock.
    ClockData *d = s->ratelimited ? &s->event->monotonic : event_get_clock_data(s->event, s->type);
    if (d)
        sort_by_window(s, d);
}

// An offset within the minute that differs between machines and is the same for all loops of one.
static void initialize_perturbation(cv_event *e) {
    // USEC_INFINITY means not worked out yet. The result stays below one minute, so it can't be
    // mistaken for that.
    if (e->perturbation != USEC_INFINITY)
        return;
    cv_id128_t id;
    if (cv_id128_get_boot(&id) < 0 && cv_id128_get_machine(&id) < 0)
        id = {};
    e->perturbation = (id.qwords[0] ^ id.qwords[1]) % USEC_PER_MINUTE;
}

// Wake-ups of this and other processes fall together when each is put on the coarsest grid that its window
// has.
usec_t sleep_between(cv_event *e, usec_t earliest, usec_t latest) {
    check(earliest <= latest);
    // Zero stays zero, for at once, and a window of at most one microsecond leaves nothing to
    // choose.
    if (earliest == 0 || earliest == USEC_INFINITY || latest == USEC_INFINITY || latest <= earliest + 1)
        return earliest;

    initialize_perturbation(e);
    constexpr usec_t steps[] = {USEC_PER_MINUTE, 10 * USEC_PER_SEC, USEC_PER_SEC, 250 * USEC_PER_MSEC};
    for (const usec_t step : steps) {
        // With an offset of 7.3 s, the window 100 s to 130 s gets 120 + 7.3 = 127.3 s from the
        // minute grid. The window 125 s to 125.25 s fails on the three coarser grids; on that of
        // 250 ms the offset is 0.05 s, and 125.3 s is too late, so one step back gives 125.05 s.
        usec_t candidate = latest / step * step + e->perturbation % step;
        if (candidate >= latest) {
            // The values are unsigned, so a step back from here would wrap around. With a latest
            // moment of 5 s and an offset of 7.3 s, no mark of the minute grid comes before it,
            // and 5 s itself is taken.
            if (candidate < step)
                return latest;
            candidate -= step;
        }
        if (candidate >= earliest)
            return candidate;
    }
    // A candidate lies less than or exactly one step before the latest moment, so only windows
    // shorter than 250 ms get here.
    return latest;
}

int arm_timerfd(int fd, usec_t time) {
    // All zero disarms the timer, which is what USEC_INFINITY asks for. The interval stays zero
    // too, so the timer expires once for each arming.
    struct itimerspec when = {};
    if (time == 0)
        when.it_value.tv_nsec = 1; // zero would disarm it
    else if (time != USEC_INFINITY)
        timespec_store(&when.it_value, time);
    // The time is absolute: one that has passed by now expires at once and isn't lost.
    return timerfd_settime(fd, TFD_TIMER_ABSTIME, &when, nullptr) < 0 ? -errno : 0;
}

int event_arm_timer(cv_event *e, ClockData *d) {
    if (!d->needs_rearm)
        return 0;
    d->needs_rearm = false;

    usec_t next = USEC_INFINITY;
    if (const auto *earliest = d->earliest.first()) {
        // sort_by_window leaves sources without a window in this queue, and their old ranks would
        // wake the loop too early. The loop ends because the source at the front of the other
        // queue has a window and stands here too.
        while (window_of(d->latest.first()->item).earliest == USEC_INFINITY)
            d->latest.rest(d->latest.first()->item);
        // The two ranks may belong to different sources. With windows of 10 s to 10.25 s and 10.1
        // s to 10.12 s, the wake-up falls between 10 s and 10.12 s, which is in time for both.
        next = sleep_between(e, earliest->rank, d->latest.first()->rank);
    }
    // d->next is what the kernel was last told, so an unchanged wake-up costs no system call.
    if (next == d->next || d->fd < 0)
        return 0;
    TRY(arm_timerfd(d->fd, next));
    // Noted only after success, or a failed arming would pass for done.
    d->next = next;
    return 0;
}

int flush_timer(cv_event *e, int fd, uint32_t events, ClockData *d) {
    check_return(events == EPOLLIN, -EIO);
    uint64_t expirations;
    const ssize_t length = read(fd, &expirations, sizeof(expirations));
    // Nothing to read, or an interrupted read, is no failure of the loop.
    if (length < 0)
        return errno == EAGAIN || errno == EINTR ? 0 : -errno;
    if (length != sizeof(expirations))
        return -EIO;
    // The timer that it stood for may not be due by the time of this turn: it must be armed again.
    if (d) {
        // An expired timer is disarmed, and USEC_INFINITY says so. If no timer is left,
        // event_arm_timer arrives at the same value and needs no call; otherwise even the same
        // time as before is set again.
        d->next = USEC_INFINITY;
        clock_moved(e, d);
    }
    return 0;
}

int process_due_timers(cv_event *e, ClockData *d, clockid_t clock) {
    bool callback_ran = false;
    while (const auto *first = d->earliest.first()) {
        // The rank is the earliest moment, not the latest, so one wake-up takes along all timers
        // whose time has come, even those with much slack left.
        if (first->rank > time_of_turn(e, clock))
            break;
        cv_event_source *s = first->item;
        // Here the end of a rest is due, not the source's own event. Leaving it takes the source
        // out of this queue or ranks it by its own time; a failure ends the loop, since the source
        // then goes back to rest at the same place.
        if (s->ratelimited)
            callback_ran = TRY(event_source_leave_ratelimit(s, true)) > 0 || callback_ran;
        else
            source_set_pending(s, true);
    }
    return callback_ran;
}

const SourceKind time_kind = {
    .size = sizeof(TimeSource),
    .disconnect =
        [](cv_event_source *s) {
            // A timer at rest was taken from its own clock when the rest began, so there is no
            // place of its own to give up.
            if (!s->ratelimited)
                event_source_time_prioq_remove(s, event_get_clock_data(s->event, s->type));
        },
    .call =
        [](cv_event_source *s) {
            const auto *timer = as<TimeSource>(s);
            // The callback gets the time that was asked for, not the moment at which it runs.
            return timer->callback(s, timer->next, s->userdata);
        },
};

// Used when no callback is given; it only drops the time, which the generic handler doesn't take.
static int time_exit_callback(cv_event_source *s, uint64_t, void *userdata) {
    return generic_exit_callback(s, userdata);
}

int cv_event_add_time(cv_event *e, cv_event_source **ret, clockid_t clock, uint64_t usec, uint64_t accuracy,
                      cv_event_time_handler callback, void *userdata) {
    check_loop(e);
    check_return(accuracy != UINT64_MAX, -EINVAL);
    check_not_finished(e);
    check_origin(e);
    const EventSourceType type = type_of_clock(clock);
    if (type == _SOURCE_EVENT_SOURCE_TYPE_MAX || !clock_supported(clock))
        return -EOPNOTSUPP;

    ClockData *d = event_get_clock_data(e, type);
    TRY(setup_clock_data(e, d, clock));
    NewSource s(source_new(e, !ret, type));
    if (!s)
        return -ENOMEM;
    auto *timer = as<TimeSource>(s.get());
    timer->next = usec;
    timer->accuracy = accuracy ? accuracy : DEFAULT_ACCURACY;
    timer->callback = callback ? callback : time_exit_callback;
    s->userdata = userdata;
    // This has to come before the source is put in the queues: window_of gives no window to one
    // that is switched off.
    s->enabled = CV_EVENT_ONESHOT;
    TRY(event_source_time_prioq_put(s.get(), d));
    return hand_over(s, ret);
}

int cv_event_add_time_relative(cv_event *e, cv_event_source **ret, clockid_t clock, uint64_t usec,
                               uint64_t accuracy, cv_event_time_handler callback, void *userdata) {
    usec_t present;
    TRY(cv_event_now(e, clock, &present));
    // The sum must stay below USEC_INFINITY, which would mean never. Asking for USEC_INFINITY
    // itself is thus an overflow here, unlike in cv_event_source_set_time_relative.
    if (usec >= USEC_INFINITY - present)
        return -EOVERFLOW;
    return cv_event_add_time(e, ret, clock, present + usec, accuracy, callback, userdata);
}

#define check_timer(s) check_return(EVENT_SOURCE_IS_TIME((s)->type), -EDOM)

int cv_event_source_get_time(cv_event_source *s, uint64_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_timer(s);
    check_origin(s->event);
    *ret = as<TimeSource>(s)->next;
    return 0;
}

int cv_event_source_set_time(cv_event_source *s, uint64_t usec) {
    check_return(s, -EINVAL);
    check_timer(s);
    check_not_finished(s->event);
    check_origin(s->event);
    // Connections set theirs before every turn: one that is due must keep its place, or it would be last for
    // ever.
    if (s->pending && as<TimeSource>(s)->next == usec)
        return 0;
    // An expiry that was found but not dispatched is withdrawn, as it belonged to the old time.
    // The source also needs its window back before the reshuffle below can rank it.
    source_set_pending(s, false);
    // The enabled state stays as it is: a one-shot timer that has fired must be switched on again
    // as well.
    as<TimeSource>(s)->next = usec;
    event_source_time_prioq_reshuffle(s);
    return 0;
}

int cv_event_source_set_time_relative(cv_event_source *s, uint64_t usec) {
    check_return(s, -EINVAL);
    check_timer(s);
    check_origin(s->event);
    // Never is the same relative or absolute, and adding the present to it would fail as an
    // overflow.
    if (usec == USEC_INFINITY)
        return cv_event_source_set_time(s, usec);
    usec_t present;
    TRY(cv_event_now(s->event, clock_of_type(s->type), &present));
    if (usec >= USEC_INFINITY - present)
        return -EOVERFLOW;
    return cv_event_source_set_time(s, present + usec);
}

int cv_event_source_get_time_accuracy(cv_event_source *s, uint64_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_timer(s);
    check_origin(s->event);
    *ret = as<TimeSource>(s)->accuracy;
    return 0;
}

int cv_event_source_set_time_accuracy(cv_event_source *s, uint64_t usec) {
    check_return(s, -EINVAL);
    check_return(usec != UINT64_MAX, -EINVAL);
    check_timer(s);
    check_not_finished(s->event);
    check_origin(s->event);
    // If the time has already come, the timer is found due again when the clocks are next looked
    // at.
    source_set_pending(s, false);
    as<TimeSource>(s)->accuracy = usec ? usec : DEFAULT_ACCURACY;
    event_source_time_prioq_reshuffle(s);
    return 0;
}

int cv_event_source_get_time_clock(cv_event_source *s, clockid_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_timer(s);
    check_origin(s->event);
    *ret = clock_of_type(s->type);
    return 0;
}

// Callbacks may have worked since the turn began.
[[gnu::noinline]] static usec_t time_when_it_began(const triple_timestamp &turn, clockid_t clock) {
    // If the turn began at 100 s monotonic and it is 100.2 s now, 0.2 s are taken off the other
    // clock's present reading too.
    const usec_t passed = now(CLOCK_MONOTONIC) - turn.monotonic;
    return now(clock) - passed;
}

usec_t time_of_turn(cv_event *e, clockid_t clock) {
    triple_timestamp &turn = e->timestamp;
    // Alarm clocks show the same time as their plain ones and share their fields.
    usec_t &time = clock == CLOCK_MONOTONIC                                   ? turn.monotonic
                   : clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_ALARM ? turn.realtime
                                                                              : turn.boottime;
    // Zero means not asked in this turn. begin_time fills in only the monotonic time, so the
    // others are read when first needed and then stay fixed.
    if (time == 0)
        time = time_when_it_began(turn, clock);
    return time;
}

int cv_event_now(cv_event *e, clockid_t clock, uint64_t *ret) {
    check_loop(e);
    check_return(ret, -EINVAL);
    check_origin(e);
    if (type_of_clock(clock) == _SOURCE_EVENT_SOURCE_TYPE_MAX)
        return -EOPNOTSUPP;
    *ret = e->waited ? time_of_turn(e, clock) : now(clock);
    // Returns 1 while the loop hasn't waited yet and the clock was read directly, and 0 for the
    // time of the turn. Callers must test for negative values only.
    return !e->waited;
}

int event_reset_time(cv_event *e, cv_event_source **s, clockid_t clock, uint64_t usec, uint64_t accuracy,
                     cv_event_time_handler callback, void *userdata, int64_t priority,
                     const char *description, bool force_reset) {
    check(e);
    check(s);
    // Must be noted now, since cv_event_add_time fills in *s.
    const bool created = !*s;
    const char *name = *s && (*s)->description ? (*s)->description : or_none(description);
    int r;
    if (*s) {
        if (!force_reset) {
            r = cv_event_source_get_enabled(*s, nullptr);
            if (r < 0)
                return log_debug_errno(
                    r, "cv-event: Failed to query whether event source \"%s\" is enabled or not: %m", name);
            // A timer that is still running is left wholly alone, including its priority and
            // description.
            if (r > 0)
                return 0;
        }
        clockid_t present;
        r = cv_event_source_get_time_clock(*s, &present);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to get clock id of event source \"%s\": %m", name);
        // A source can't change its clock, because its type and its queues depend on it.
        if (present != clock)
            return log_debug_errno(
                synthetic_errno(EINVAL),
                "cv-event: Current clock id %i of event source \"%s\" is different from specified "
                "one %i.",
                static_cast<int>(present), name, static_cast<int>(clock));
        r = cv_event_source_set_time(*s, usec);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to set time for event source \"%s\": %m", name);
        r = cv_event_source_set_time_accuracy(*s, accuracy);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to set accuracy for event source \"%s\": %m", name);
        (void) cv_event_source_set_userdata(*s, userdata);
        // Comes after the new time and accuracy, so a source that was off gets its place by them.
        // It keeps the callback it was created with; only the userdata is replaced.
        r = cv_event_source_set_enabled(*s, CV_EVENT_ONESHOT);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to enable event source \"%s\": %m", name);
    } else {
        r = cv_event_add_time(e, s, clock, usec, accuracy, callback, userdata);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to create timer event \"%s\": %m", name);
    }

    r = cv_event_source_set_priority(*s, priority);
    if (r < 0)
        return log_debug_errno(r, "cv-event: Failed to set priority for event source \"%s\": %m", name);
    if (description) {
        r = cv_event_source_set_description(*s, description);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to set description for event source \"%s\": %m",
                                   description);
    }
    return created;
}

int event_reset_time_relative(cv_event *e, cv_event_source **s, clockid_t clock, uint64_t usec,
                              uint64_t accuracy, cv_event_time_handler callback, void *userdata,
                              int64_t priority, const char *description, bool force_reset) {
    check(e);
    // Zero isn't made relative: as an absolute time it has long passed, so the timer is due at
    // once.
    if (usec > 0) {
        usec_t present;
        const int r = cv_event_now(e, clock, &present);
        if (r < 0)
            return log_debug_errno(r, "cv-event: Failed to get the current time: %m");
        usec = usec_add(usec, present);
    }
    return event_reset_time(e, s, clock, usec, accuracy, callback, userdata, priority, description,
                            force_reset);
}

int event_add_time_change(cv_event *e, cv_event_source **ret, cv_event_io_handler callback, void *userdata) {
    check(e);
    OwnedFd fd(TRY(time_change_fd()));
    // Declared after fd and so destroyed before it: on an early return the source goes first, then
    // its descriptor.
    OwnedEventSource s;
    TRY(cv_event_add_io(e, Out(s), fd.get(), EPOLLIN, callback, userdata));
    // From here on the source closes the descriptor, so fd gives it up only once this has
    // succeeded.
    TRY(cv_event_source_set_io_fd_own(s.get(), true));
    (void) fd.release();
    TRY(cv_event_source_set_description(s.get(), "time-change"));
    // Without a caller to hold the reference, the source is made floating so that it outlives s.
    if (ret)
        *ret = s.release();
    else
        TRY(cv_event_source_set_floating(s.get(), true));
    return 0;
}
