#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-daemon/readiness-message.h"
#include "libcorvane/cv-daemon/socket-activation.h"
#include "libcorvane/cv-event/event-source.h"

#include <bit>
#include <limits.h>
#include <malloc.h>
#include <sys/epoll.h>
#include <sys/timerfd.h>
#include <unistd.h>

constexpr usec_t PROFILE_INTERVAL = 5 * USEC_PER_SEC;

int prepare_prioq_compare(const void *a, const void *b) {
    const auto *x = static_cast<const cv_event_source *>(a), *y = static_cast<const cv_event_source *>(b);
    if ((x->enabled == CV_EVENT_OFF) != (y->enabled == CV_EVENT_OFF))
        return x->enabled == CV_EVENT_OFF ? 1 : -1;
    if (x->ratelimited != y->ratelimited)
        return x->ratelimited ? 1 : -1;
    // Those that this turn hasn't prepared yet come first.
    if (const int order = compare_values(x->prepare_iteration, y->prepare_iteration))
        return order;
    return compare_values(x->priority, y->priority);
}

static void pending_changed(cv_event_source *s) {
    if (EVENT_SOURCE_IS_TIME(s->type))
        event_source_time_prioq_reshuffle(s);
    else if (s->type == SOURCE_SIGNAL && !s->pending)
        signal_source_not_pending(s);
    else if (s->type == SOURCE_INOTIFY)
        inotify_source_pending_changed(s);
}

void source_becomes_pending(cv_event_source *s) {
    check(s->type != SOURCE_EXIT);
    s->pending_iteration = s->event->iteration;
    if (event_source_is_online(s))
        s->event->pending.put(s, urgency_of(s));
    else
        s->event->pending.put_to_rest(s);
    s->pending = true;
    if (s->type != SOURCE_IO)
        pending_changed(s);
}

void source_is_not_pending(cv_event_source *s) {
    s->pending = false;
    s->event->pending.remove(s);
    if (s->type != SOURCE_IO)
        pending_changed(s);
}

static cv_event_source *event_next_pending(const cv_event *e) { return e->pending.first_item(); }

[[gnu::noinline]] static void callback_failed_or_freed(cv_event *e, cv_event_source *s, int r,
                                                       const char *format) {
    if (r < 0) {
        log_debug_errno(r, format, source_name(s), source_type_name(s->type),
                        s->exit_on_failure ? "exiting" : "disabling");
        if (s->exit_on_failure)
            (void) cv_event_exit(e, r);
    }
    if (s->n_ref == 0)
        source_free(s);
    else if (r < 0)
        check(cv_event_source_set_enabled(s, CV_EVENT_OFF) >= 0);
}

// What follows from the result of one of a source's callbacks. The source may be gone afterwards.
static void callback_returned(cv_event *e, cv_event_source *s, int r, const char *format) {
    if (r < 0 || s->n_ref == 0) [[unlikely]]
        callback_failed_or_freed(e, s, r, format);
}

static int event_source_enter_ratelimited(cv_event_source *s) {
    if (s->ratelimited)
        return 0;
    cv_event *e = s->event;
    TRY(setup_clock_data(e, &e->monotonic, CLOCK_MONOTONIC));

    // A timer leaves its own clock: the end of the rest is a moment of the monotonic one.
    ClockData *own_clock = event_get_clock_data(e, s->type);
    if (own_clock)
        event_source_time_prioq_remove(s, own_clock);
    const int r = event_source_time_prioq_put(s, &e->monotonic);
    if (r < 0) {
        if (own_clock)
            check(event_source_time_prioq_put(s, own_clock) >= 0);
        return r;
    }
    event_source_offline(s, s->enabled, true);
    event_source_pp_prioq_reshuffle(s);
    log_debug("Event source %p (%s) entered rate limit state.", static_cast<void *>(s), source_name(s));
    return 0;
}

int event_source_leave_ratelimit(cv_event_source *s, bool run_callback) {
    if (!s->ratelimited)
        return 0;
    cv_event *e = s->event;
    ClockData *own_clock = event_get_clock_data(e, s->type);
    event_source_time_prioq_remove(s, &e->monotonic);
    int r = own_clock ? event_source_time_prioq_put(s, own_clock) : 0;
    if (r >= 0) {
        r = event_source_online(s, s->enabled, false);
        if (r < 0 && own_clock)
            event_source_time_prioq_remove(s, own_clock);
    }
    if (r < 0) {
        // Back to rest until the next try.
        check(event_source_time_prioq_put(s, &e->monotonic) >= 0);
        return r;
    }
    event_source_pp_prioq_reshuffle(s);
    s->rate_limit.num = 0;
    s->rate_limit.begin = 0;
    log_debug("Event source %p (%s) left rate limit state.", static_cast<void *>(s), source_name(s));

    if (!run_callback || !s->ratelimit_expire_callback)
        return 0;
    s->dispatching = true;
    r = s->ratelimit_expire_callback(s, s->userdata);
    s->dispatching = false;
    callback_returned(e, s, r,
                      "Ratelimit expiry callback of event source %s (type %s) returned error, %s: %m");
    return 1;
}

static void event_prepare_sources(cv_event *e) {
    e->state = CV_EVENT_PREPARING;
    for (;;) {
        auto *s = prioq_peek<cv_event_source>(e->prepare);
        if (!s || s->prepare_iteration == e->iteration || !event_source_is_online(s))
            break;
        s->prepare_iteration = e->iteration;
        prioq_reshuffle(e->prepare, s, &s->prepare_index);
        s->dispatching = true;
        const int r = s->prepare(s, s->userdata);
        s->dispatching = false;
        callback_returned(e, s, r, "Prepare callback of event source %s (type %s) returned error, %s: %m");
    }
    e->state = CV_EVENT_INITIAL;
}

[[gnu::noinline]] static int arm_moved_clocks(cv_event *e) {
    ClockData *const clocks[] = {&e->realtime, &e->boottime, &e->monotonic, &e->realtime_alarm,
                                 &e->boottime_alarm};
    for (ClockData *d : clocks)
        TRY(event_arm_timer(e, d));
    e->clocks_moved = false;
    return 0;
}
static int arm_clocks(cv_event *e) { return e->clocks_moved ? arm_moved_clocks(e) : 0; }

// The kernel's coarse clock goes on with its ticks. Reading it takes a fraction of what the precise one does.
static uint64_t present_tick() {
    struct timespec tick;
    (void) clock_gettime(CLOCK_MONOTONIC_COARSE, &tick);
    return static_cast<uint64_t>(tick.tv_sec) * NSEC_PER_SEC + static_cast<uint64_t>(tick.tv_nsec);
}

static void begin_time(cv_event *e) { e->timestamp = {.monotonic = now(CLOCK_MONOTONIC)}; }

// Whether the kernel's clock went on since this was first asked after a wait.
static bool tick_has_passed(cv_event *e) {
    const uint64_t tick = present_tick();
    if (e->tick_after_wait == 0) {
        e->tick_after_wait = tick;
        begin_time(e);
    }
    return tick != e->tick_after_wait;
}

// Whether something is left to do that the kernel won't report again.
static bool has_work(const cv_event *e) {
    return event_next_pending(e) || e->need_process_child || event_has_buffered_inotify(e);
}

// What comes in now can't run before the next pending source when none is more urgent than that one, which
// found its place in an earlier turn. Then the kernel needn't be asked in every turn, only in each tick, so
// that the loop's time goes on.
[[gnu::always_inline]] static inline bool next_is_certain(cv_event *e) {
    const cv_event_source *next = event_next_pending(e);
    return next && next->priority <= e->most_urgent && next->pending_iteration < e->iteration && e->waited &&
           !e->need_process_child && !event_has_buffered_inotify(e) && !tick_has_passed(e);
}

static int epoll_wait_usec(int fd, struct epoll_event *events, int max, usec_t timeout) {
    static bool epoll_pwait2_missing = false; // each thread would find the same answer
    if (timeout != USEC_INFINITY && timeout != 0 &&
        !__atomic_load_n(&epoll_pwait2_missing, __ATOMIC_RELAXED)) {
        struct timespec ts;
        const int r = epoll_pwait2(fd, events, max, timespec_store(&ts, timeout), nullptr);
        if (r >= 0)
            return r;
        if (!ERRNO_IS_NOT_SUPPORTED(errno) && !ERRNO_IS_PRIVILEGE(errno))
            return -errno;
        __atomic_store_n(&epoll_pwait2_missing, true, __ATOMIC_RELAXED);
    }
    const usec_t milliseconds = usec_add(timeout, USEC_PER_MSEC - 1) / USEC_PER_MSEC;
    const int r = epoll_wait(fd, events, max,
                             timeout == USEC_INFINITY ? -1
                             : milliseconds > INT_MAX ? INT_MAX
                                                      : static_cast<int>(milliseconds));
    return r < 0 ? -errno : r;
}

[[gnu::noinline]] static int grow_event_queue(cv_event *e, size_t room) {
    if (!greedy_realloc(e->event_queue, room))
        return -ENOMEM;
    e->event_queue_room = malloc_usable_size(e->event_queue) / sizeof(struct epoll_event);
    return 0;
}

static int handle_wake_up(cv_event *e, const struct epoll_event &event) {
    if (event.data.u64 == SOURCE_WATCHDOG)
        return flush_timer(e, e->watchdog_fd, event.events, nullptr);

    switch (*static_cast<const WakeupType *>(event.data.ptr)) {
    case WAKEUP_EVENT_SOURCE: {
        auto *s = static_cast<cv_event_source *>(event.data.ptr);
        if (s->type == SOURCE_CHILD)
            return look_at_child(as<ChildSource>(s));
        if (s->type == SOURCE_IO)
            io_source_wake_up(s, event.events);
        else
            pressure_source_wake_up(s, event.events);
        source_set_pending(s, true);
        return 0;
    }
    case WAKEUP_CLOCK_DATA: {
        auto *d = static_cast<ClockData *>(event.data.ptr);
        return flush_timer(e, d->fd, event.events, d);
    }
    case WAKEUP_SIGNAL_DATA:
        return process_signal(e, static_cast<SignalData *>(event.data.ptr), event.events);
    case WAKEUP_INOTIFY_DATA:
        return event_inotify_data_read(e, static_cast<InotifyData *>(event.data.ptr), event.events);
    default:
        check_not_reached();
    }
}

// Takes in all that the kernel reports, also after an error: some things it tells only once.
static int process_epoll(cv_event *e, usec_t timeout) {
    constexpr size_t own_descriptors = 6; // the clocks and the watchdog; all others belong to sources
    const size_t wanted = e->n_sources + own_descriptors;
    // When memory is short, the room that there is will do: what doesn't fit comes with the next wait.
    if (wanted > e->event_queue_room && grow_event_queue(e, wanted) < 0 && e->event_queue_room == 0)
        return -ENOMEM;
    const int n =
        TRY(epoll_wait_usec(e->epoll_fd, e->event_queue, static_cast<int>(e->event_queue_room), timeout));
    e->waited = true;
    e->tick_after_wait = 0;
    begin_time(e);

    int result = 0;
    for (int i = 0; i < n; i++) {
        const int r = handle_wake_up(e, e->event_queue[i]);
        if (result >= 0 && r < 0)
            result = r;
    }
    return result;
}

static int arm_watchdog(cv_event *e) {
    const usec_t half = usec_add(e->watchdog_last, e->watchdog_period / 2);
    const usec_t three_quarters = usec_add(e->watchdog_last, e->watchdog_period - e->watchdog_period / 4);
    return arm_timerfd(e->watchdog_fd, sleep_between(e, half, three_quarters));
}

static int process_watchdog(cv_event *e) {
    const usec_t time = time_of_turn(e, CLOCK_MONOTONIC);
    if (time < usec_add(e->watchdog_last, e->watchdog_period / 4))
        return 0;
    TRY(cv_notify(false, "WATCHDOG=1"));
    e->watchdog_last = time;
    return arm_watchdog(e);
}

// Asks the kernel, and again as long as that brings something more urgent: what is read after an answer may
// follow from things that the answer didn't hold yet, and that have to run first.
static int collect_events(cv_event *e, usec_t timeout) {
    for (;; timeout = 0) {
        const cv_event_source *known = event_next_pending(e);
        TRY(process_epoll(e, timeout));
        if (e->need_process_child)
            TRY(process_child(e));
        if (e->buffered_inotify)
            TRY(process_inotify(e));
        const cv_event_source *next = event_next_pending(e);
        if (next == known || next->priority <= e->most_urgent)
            return 0;
    }
}

static int process_timers(cv_event *e) {
    TRY(process_timer(e, &e->realtime, CLOCK_REALTIME));
    TRY(process_timer(e, &e->boottime, CLOCK_BOOTTIME));
    TRY(process_timer(e, &e->realtime_alarm, CLOCK_REALTIME));
    TRY(process_timer(e, &e->boottime_alarm, CLOCK_BOOTTIME));
    return process_timer(e, &e->monotonic, CLOCK_MONOTONIC);
}

static int wait_for_events(cv_event *e, usec_t timeout) {
    // Since the loop was prepared, a source may have become ready or a clock may have lost its alarm. Clocks
    // needn't wake a loop that doesn't sleep.
    if (has_work(e))
        timeout = 0;
    if (timeout > 0)
        TRY(arm_clocks(e));
    const int r = collect_events(e, timeout);
    if (r == -EINTR)
        return 1;
    TRY(r);
    if (e->watchdog)
        TRY(process_watchdog(e));
    // After callbacks at the end of a rest, the next turn looks at what they changed.
    if (TRY(process_timers(e)) > 0)
        return 0;
    return event_next_pending(e) != nullptr;
}

static int wait_turn(cv_event *e, usec_t timeout) {
    e->state = CV_EVENT_ARMED;
    const int r = e->exit_requested ? 1 : wait_for_events(e, timeout);
    e->state = r > 0 ? CV_EVENT_PENDING : CV_EVENT_INITIAL;
    return r;
}

int cv_event_wait(cv_event *e, uint64_t timeout_usec) {
    check_loop(e);
    check_origin(e);
    check_not_finished(e);
    check_return(e->state == CV_EVENT_ARMED, -EBUSY);
    const LoopInUse keep(e);
    return wait_turn(e, timeout_usec);
}

// Finding a thread's variable takes a call. In line, the compiler would make it for loops that are nobody's
// default too.
[[gnu::noinline]] static bool is_slot_of_this_thread(cv_event **slot) { return slot == &default_event; }

static int get_ready_to_sleep(cv_event *e) {
    TRY(arm_clocks(e));
    e->state = CV_EVENT_ARMED;
    return 0;
}

// A turn of deferred work takes so little that calls between its steps would show: they are made in line, and
// what few turns need has functions of its own.
[[gnu::always_inline]] static inline int prepare_turn(cv_event *e) {
    // One question for each turn is enough.
    check_return(!e->default_slot || is_slot_of_this_thread(e->default_slot), -EREMOTEIO);
    if (!e->exit_requested) {
        e->iteration++;
        if (e->prepare)
            event_prepare_sources(e);
        if (e->pressure_to_write)
            TRY(process_memory_pressure_writes(e));
        if (e->inodes_to_close)
            event_close_inode_data_fds(e);
        if (next_is_certain(e)) {
            e->state = CV_EVENT_PENDING;
            return 1;
        }
        if (!has_work(e))
            return get_ready_to_sleep(e);
    }

    // Something waits already: see without delay what else has come in, which may be more urgent. Callbacks
    // at the end of a rest can bring new work.
    int r;
    do
        r = wait_turn(e, 0);
    while (r == 0 && (has_work(e) || e->exit_requested));
    return r == 0 ? get_ready_to_sleep(e) : r;
}

int cv_event_prepare(cv_event *e) {
    check_loop(e);
    check_origin(e);
    check_not_finished(e);
    check_return(e->state == CV_EVENT_INITIAL, -EBUSY);
    const LoopInUse keep(e);
    return prepare_turn(e);
}

static void wake_post_sources(cv_event *e) {
    for (auto *post : values<cv_event_source>(e->post_sources))
        if (event_source_is_online(post))
            source_set_pending(post, true);
}

// What came in is handed over now. Deferred work and that of the exit needn't come in, and stay as they are.
static int stop_pending(cv_event_source *s) {
    if (EVENT_SOURCE_IS_TIME(s->type) && s->enabled == CV_EVENT_ONESHOT)
        return switch_watched_source(s, CV_EVENT_OFF); // one move among the timers instead of two
    source_set_pending(s, false);
    return 0;
}

// Deferred work without end is due again in the next turn, behind all that waits already.
static void take_turns(cv_event *e, cv_event_source *s) {
    if (s->enabled != CV_EVENT_ON)
        return;
    s->pending_iteration = e->iteration + 1;
    e->pending.sort(s, urgency_of(s));
}

// One event may take longer than the whole interval: the others get their time after it all the same.
static void count_time(RateLimit &share, usec_t begin) {
    const usec_t end = now(CLOCK_MONOTONIC);
    share.num += static_cast<unsigned>(end - begin);
    if (share.num > share.burst && end - share.begin > share.interval)
        share.begin = end - share.burst;
}

[[gnu::always_inline]] static inline int source_dispatch(cv_event *e, cv_event_source *s) {
    if (s->rate_limit.interval > 0 && !ratelimit_below(&s->rate_limit)) {
        TRY(event_source_enter_ratelimited(s));
        return 1;
    }
    e->latest = s->priority;
    if (s->type == SOURCE_DEFER)
        take_turns(e, s);
    else if (s->type != SOURCE_EXIT)
        TRY(stop_pending(s));
    if (e->post_sources && s->type != SOURCE_POST)
        wake_post_sources(e);

    int r = 0;
    if (s->type == SOURCE_MEMORY_PRESSURE) {
        r = source_memory_pressure_initiate_dispatch(s);
        if (r > 0)
            return 1;
        if (r < 0 && r != -EIO)
            return r;
    }
    if (r >= 0) {
        if (s->enabled == CV_EVENT_ONESHOT)
            TRY(source_switch(s, CV_EVENT_OFF));
        const usec_t begin = s->shares_time ? now(CLOCK_MONOTONIC) : 0;
        s->dispatching = true;
        r = source_kind(s).call(s);
        s->dispatching = false;
        if (s->shares_time)
            count_time(s->rate_limit, begin);
    }
    callback_returned(e, s, r, "Event source %s (type %s) returned error, %s: %m");
    return 1;
}

static int dispatch_exit(cv_event *e) {
    auto *s = prioq_peek<cv_event_source>(e->exit);
    if (!s || !event_source_is_online(s)) {
        e->state = CV_EVENT_FINISHED;
        return 0;
    }
    e->iteration++;
    e->state = CV_EVENT_EXITING;
    const int r = source_dispatch(e, s);
    e->state = CV_EVENT_INITIAL;
    return r;
}

[[gnu::always_inline]] static inline int dispatch_turn(cv_event *e) {
    if (e->exit_requested)
        return dispatch_exit(e);
    int r = 1;
    if (cv_event_source *s = event_next_pending(e)) {
        e->state = CV_EVENT_RUNNING;
        r = source_dispatch(e, s);
    }
    e->state = CV_EVENT_INITIAL;
    return r;
}

int cv_event_dispatch(cv_event *e) {
    check_loop(e);
    check_origin(e);
    check_not_finished(e);
    check_return(e->state == CV_EVENT_PENDING, -EBUSY);
    const LoopInUse keep(e);
    return dispatch_turn(e);
}

void event_enable_profiling(cv_event *e) {
    if (!secure_getenv("CV_EVENT_PROFILE_DELAYS"))
        return;
    log_debug("Event loop profiling enabled. Logarithmic histogram of event loop iterations in the range "
              "2^0 %s 2^63 us will be logged every 5s.",
              special_glyph(GLYPH_ELLIPSIS));
    e->profile_delays = true;
}

static void log_delays(cv_event *e) {
    char text[sizeof(e->delays) / sizeof(e->delays[0]) * 11 + 1], *at = text;
    size_t left = sizeof(text);
    for (unsigned &delay : e->delays) {
        left = strpcpyf_full(&at, left, nullptr, "%u ", delay);
        delay = 0;
    }
    log_debug("Event loop iterations: %s", text);
}

// The time between two waits: callbacks, and whatever the caller does in between.
static void measure_delay(cv_event *e) {
    if (!e->profile_delays || e->last_run == 0)
        return;
    const usec_t present = now(CLOCK_MONOTONIC), delay = present - e->last_run;
    e->delays[delay > 1 ? std::bit_width(delay) - 1 : 0]++;
    if (present - e->last_log >= PROFILE_INTERVAL) {
        log_delays(e);
        e->last_log = present;
    }
}

int64_t event_latest_priority(const cv_event *e) { return e->latest; }

int cv_event_run(cv_event *e, uint64_t timeout_usec) {
    check_loop(e);
    check_origin(e);
    check_not_finished(e);
    check_return(e->state == CV_EVENT_INITIAL, -EBUSY);
    measure_delay(e);
    const LoopInUse keep(e);

    int r = prepare_turn(e);
    if (r == 0)
        r = wait_turn(e, timeout_usec);
    if (e->profile_delays)
        e->last_run = now(CLOCK_MONOTONIC);
    if (r <= 0)
        return r;
    TRY(dispatch_turn(e));
    return 1;
}

int cv_event_loop(cv_event *e) {
    check_loop(e);
    check_origin(e);
    check_return(e->state == CV_EVENT_INITIAL, -EBUSY);
    const LoopInUse keep(e);
    while (e->state != CV_EVENT_FINISHED)
        TRY(cv_event_run(e, UINT64_MAX));
    return e->exit_code;
}

int cv_event_exit(cv_event *e, int code) {
    check_loop(e);
    check_not_finished(e);
    check_origin(e);
    e->exit_requested = true;
    e->exit_code = code;
    return 0;
}

static int start_watchdog(cv_event *e) {
    const int r = cv_watchdog_enabled(false, &e->watchdog_period);
    if (r <= 0)
        return r;
    (void) cv_notify(false, "WATCHDOG=1"); // the next one may get through
    e->watchdog_last = now(CLOCK_MONOTONIC);
    const int fd = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
    if (fd < 0)
        return -errno;
    e->watchdog_fd = TRY(epoll_adopt(e, fd, reinterpret_cast<void *>(uintptr_t{SOURCE_WATCHDOG})));
    const int armed = arm_watchdog(e);
    if (armed < 0)
        e->watchdog_fd = epoll_close(e, e->watchdog_fd);
    return armed < 0 ? armed : 1;
}

int cv_event_set_watchdog(cv_event *e, int on) {
    check_loop(e);
    check_origin(e);
    if (e->watchdog == !!on)
        return e->watchdog;
    if (on) {
        const int r = start_watchdog(e);
        if (r <= 0)
            return r;
    } else {
        e->watchdog_fd = epoll_close(e, e->watchdog_fd);
    }
    e->watchdog = on;
    return e->watchdog;
}

int cv_event_get_watchdog(cv_event *e) {
    check_loop(e);
    check_origin(e);
    return e->watchdog;
}

int cv_event_source_set_ratelimit(cv_event_source *s, uint64_t interval_usec, unsigned burst) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    check_return(EVENT_SOURCE_CAN_RATE_LIMIT(s->type), -EDOM);
    TRY(event_source_leave_ratelimit(s, false));
    s->rate_limit = {.interval = interval_usec, .burst = burst, .num = 0, .begin = 0};
    s->shares_time = false;
    return 0;
}

int cv_event_source_set_time_share(cv_event_source *s, uint64_t interval_usec, unsigned busy_usec) {
    TRY(cv_event_source_set_ratelimit(s, interval_usec, busy_usec));
    s->shares_time = true;
    return 0;
}

static bool has_ratelimit(const cv_event_source *s) {
    return EVENT_SOURCE_CAN_RATE_LIMIT(s->type) && s->rate_limit.interval > 0 && s->rate_limit.burst > 0;
}

int cv_event_source_get_ratelimit(cv_event_source *s, uint64_t *ret_interval_usec, unsigned *ret_burst) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    if (!EVENT_SOURCE_CAN_RATE_LIMIT(s->type))
        return -EDOM;
    if (!has_ratelimit(s))
        return -ENOEXEC;
    if (ret_interval_usec)
        *ret_interval_usec = s->rate_limit.interval;
    if (ret_burst)
        *ret_burst = s->rate_limit.burst;
    return 0;
}

int cv_event_source_is_ratelimited(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    return has_ratelimit(s) && s->ratelimited;
}

int cv_event_source_set_ratelimit_expire_callback(cv_event_source *s, cv_event_handler callback) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    s->ratelimit_expire_callback = callback;
    return 0;
}

int cv_event_source_leave_ratelimit(cv_event_source *s) {
    check_return(s, -EINVAL);
    if (!has_ratelimit(s) || !s->ratelimited)
        return 0;
    TRY(event_source_leave_ratelimit(s, false));
    return 1;
}
