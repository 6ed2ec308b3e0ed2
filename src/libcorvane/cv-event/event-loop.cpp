/*
 * Manages the lifetime of event loops and their sources and switches sources on and off. What
 * differs between the types lies in source_kinds, whose hooks the common code calls at fixed
 * points: go_online before the new state is stored, go_offline after it, disconnect while the
 * source still knows its loop, and release just before its memory goes. References run one way at
 * a time: an ordinary source keeps its loop alive, while a floating one is kept by the loop. An
 * origin computed from the process ID lets a forked child recognize an inherited loop and leave it
 * alone.
 */
#include "libcorvane/cv-event/event-loop.h"

#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "basic/random/random-source.h"
#include "basic/text/text-edit.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-source.h"

#include <sys/epoll.h>
#include <unistd.h>

static const SourceKind no_kind = {};

// Indexed by EventSourceType, so the order must be that of the enum; the assertion below notices a
// wrong length, but not two entries swapped.
const SourceKind *const source_kinds[] = {
    &io_kind,    &time_kind,  &time_kind, &time_kind, &time_kind, &time_kind,    &signal_kind,
    &child_kind, &defer_kind, &post_kind, &exit_kind, &no_kind,   &inotify_kind, &pressure_kind,
};
static_assert(sizeof(source_kinds) / sizeof(source_kinds[0]) == _SOURCE_EVENT_SOURCE_TYPE_MAX);

const char *source_type_name(EventSourceType type) {
    static constexpr const char *names[] = {
        "io",    "realtime", "boottime", "monotonic", "realtime-alarm", "boottime-alarm", "signal",
        "child", "defer",    "post",     "exit",      "watchdog",       "inotify",        "memory-pressure",
    };
    static_assert(sizeof(names) / sizeof(names[0]) == _SOURCE_EVENT_SOURCE_TYPE_MAX);
    return type >= 0 && type < _SOURCE_EVENT_SOURCE_TYPE_MAX ? names[type] : nullptr;
}

uint64_t event_origin_seed = 0;
constinit thread_local cv_event *default_event = nullptr;

static void draw_origin_seed() {
    if (__atomic_load_n(&event_origin_seed, __ATOMIC_ACQUIRE) != 0)
        return;
    uint64_t seed, unset = 0;
    random_bytes(&seed, sizeof(seed));
    // 0 stands for a seed not drawn yet, so the lowest bit is set: a drawn 6 becomes 7. If several
    // threads get here at once, the first one's seed stays and the others' are discarded.
    __atomic_compare_exchange_n(&event_origin_seed, &unset, seed | 1, false, __ATOMIC_ACQ_REL,
                                __ATOMIC_ACQUIRE);
}

static ClockData *clock_at(cv_event *e, int index) {
    ClockData *const clocks[] = {&e->realtime, &e->boottime, &e->monotonic, &e->realtime_alarm,
                                 &e->boottime_alarm};
    return clocks[index];
}

static cv_event *event_free(cv_event *e) {
    event_drop_signal_exit(e);
    // Disconnecting comes first, as somebody else may still hold a reference to the source: it
    // then lives on, but no longer points to the loop. A floating source holds no reference to the
    // loop, so this doesn't lead back here.
    while (cv_event_source *s = e->sources) {
        check(s->floating); // any other source would keep the loop alive
        source_disconnect(s);
        cv_event_source_unref(s);
    }
    if (e->default_slot)
        *e->default_slot = nullptr;

    safe_close(e->epoll_fd);
    safe_close(e->watchdog_fd);
    // Comes after the sources are gone, since freeing the last one of an inotify instance may put
    // its descriptor here.
    for (const int spare : e->spare_inotify_fds)
        safe_close(spare);
    for (int i = 0; i < 5; i++)
        free_clock_data(clock_at(e, i));
    free(e->pending.entries);
    prioq_free(e->prepare);
    prioq_free(e->exit);
    free(e->signal_sources);
    hashmap_free(e->signal_data);
    hashmap_free(e->inotify_data);
    hashmap_free(e->child_sources);
    set_free(e->post_sources);
    free(e->event_queue);
    free(e);
    return nullptr;
}

int cv_event_new(cv_event **ret) {
    check_return(ret, -EINVAL);

    cv_event *e = allocate_zeroed<cv_event>();
    if (!e)
        return -ENOMEM;
    e->n_ref = 1;
    // Zeroed memory would mean descriptor 0, which event_free would close if a later step fails.
    e->epoll_fd = e->watchdog_fd = -EBADF;
    for (int &spare : e->spare_inotify_fds)
        spare = -EBADF;
    for (int i = 0; i < 5; i++) {
        ClockData *d = clock_at(e, i);
        d->wakeup = WAKEUP_CLOCK_DATA;
        d->fd = -EBADF;
        d->next = USEC_INFINITY;
    }
    e->perturbation = USEC_INFINITY;
    e->most_urgent = INT64_MAX;
    draw_origin_seed();
    // A forked child inherits the seed but has another process ID, so the same computation gives
    // it a different value.
    e->origin_id = event_origin_seed ^ static_cast<uint64_t>(getpid_cached());
    OwnedEvent owned(e);

    e->epoll_fd = epoll_create1(EPOLL_CLOEXEC);
    if (e->epoll_fd < 0)
        return -errno;
    e->epoll_fd = fd_move_above_stdio(e->epoll_fd);
    event_enable_profiling(e);
    *ret = owned.release();
    return 0;
}

int cv_event_default(cv_event **ret) {
    // A forked child needs one of its own.
    const bool there = default_event && !event_origin_changed(default_event);
    // Without ret this only tells whether the thread has a usable default loop, and makes none.
    if (!ret)
        return there;
    if (there) {
        *ret = cv_event_ref(default_event);
        return 0;
    }
    cv_event *e;
    TRY(cv_event_new(&e));
    // Lets event_free clear the thread's pointer, so that the next call makes a new loop. The
    // thread ID is set here alone; for other loops cv_event_get_tid gives -ENXIO.
    e->default_slot = &default_event;
    e->tid = gettid();
    *ret = default_event = e;
    return 1;
}

cv_event *cv_event_ref(cv_event *e) {
    if (!e || event_origin_changed(e))
        return nullptr;
    check(e->n_ref > 0 && e->n_ref < UINT32_MAX);
    e->n_ref++;
    return e;
}

// In a forked child this does nothing, so the inherited loop is neither counted down nor freed
// there. The result is null either way, for the caller to assign to its pointer.
cv_event *cv_event_unref(cv_event *e) {
    if (!e || event_origin_changed(e))
        return nullptr;
    check(e->n_ref > 0);
    return --e->n_ref > 0 ? nullptr : event_free(e);
}

int cv_event_get_fd(cv_event *e) {
    check_loop(e);
    check_origin(e);
    return e->epoll_fd;
}

int cv_event_get_state(cv_event *e) {
    check_loop(e);
    check_origin(e);
    return e->state;
}

int cv_event_get_tid(cv_event *e, pid_t *ret) {
    check_loop(e);
    check_return(ret, -EINVAL);
    check_origin(e);
    if (e->tid == 0)
        return -ENXIO;
    *ret = e->tid;
    return 0;
}

int cv_event_get_iteration(cv_event *e, uint64_t *ret) {
    check_loop(e);
    check_return(ret, -EINVAL);
    check_origin(e);
    *ret = e->iteration;
    return 0;
}

int cv_event_get_exit_code(cv_event *e, int *ret) {
    check_loop(e);
    check_return(ret, -EINVAL);
    check_origin(e);
    if (!e->exit_requested)
        return -ENODATA;
    *ret = e->exit_code;
    return 0;
}

// The pointer itself carries the exit code: a userdata of 3, cast to a pointer, makes the loop
// exit with 3.
int generic_exit_callback(cv_event_source *s, void *userdata) {
    return cv_event_exit(s->event, static_cast<int>(reinterpret_cast<intptr_t>(userdata)));
}

cv_event_source *source_new(cv_event *e, bool floating, EventSourceType type) {
    // What comes in for a source is told only once: there must be room to keep it.
    if (e->pending.reserve(e->n_sources + 1) < 0)
        return nullptr;
    auto *s = static_cast<cv_event_source *>(calloc(1, source_kinds[type]->size));
    if (!s)
        return nullptr;
    s->n_ref = 1;
    s->event = e;
    s->type = type;
    s->floating = floating;
    // 0 would be a valid place in these queues, so zeroed memory won't do.
    s->pending_index = s->prepare_index = s->earliest_index = s->latest_index = PRIOQ_IDX_NULL;
    if (!floating)
        e->n_ref++;
    list_prepend<&cv_event_source::links>(e->sources, s);
    e->n_sources++;
    // The new source has priority 0 from the zeroed memory: a most_urgent of 5 falls to 0, one of
    // -10 stays.
    if (e->most_urgent > 0)
        e->most_urgent = 0;
    return s;
}

// May run twice, first from an unref during the source's own callback and later from source_free;
// the cleared event pointer makes the second run do nothing. The hook comes first because it needs
// both the loop and the pending state.
void source_disconnect(cv_event_source *s) {
    cv_event *e = s->event;
    if (!e)
        return;
    if (source_kind(s).disconnect)
        source_kind(s).disconnect(s);
    if (s->pending)
        e->pending.remove(s);
    if (s->prepare)
        prioq_remove(e->prepare, s, &s->prepare_index);
    if (s->ratelimited)
        event_source_time_prioq_remove(s, &e->monotonic);
    list_remove<&cv_event_source::links>(e->sources, s);
    e->n_sources--;
    s->event = nullptr;
    // This may free the loop, so it comes last and e isn't used afterwards.
    if (!s->floating)
        cv_event_unref(e);
}

cv_event_source *source_free(cv_event_source *s) {
    if (!s)
        return nullptr;
    source_disconnect(s);
    if (source_kind(s).release)
        source_kind(s).release(s);
    if (s->destroy_callback)
        s->destroy_callback(s->userdata);
    free(s->description);
    free(s);
    return nullptr;
}

// These types are pending by nature, not because something came in. If the mark were cleared on
// switching, no event would set it again.
static bool stays_pending(const cv_event_source *s) {
    return s->type == SOURCE_DEFER || s->type == SOURCE_EXIT;
}

static void resort_after_change(cv_event_source *s) {
    if (s->type == SOURCE_EXIT)
        prioq_reshuffle(s->event->exit, s, &as<ExitSource>(s)->exit_index);
    event_source_time_prioq_reshuffle(s);
}

// Gives 1 when the source is online afterwards, and 0 when it is off or resting and only its state
// was noted.
int event_source_online(cv_event_source *s, int enabled, bool ratelimited) {
    check(enabled != CV_EVENT_OFF || !ratelimited);
    // What came in while the source was off doesn't count.
    if (s->enabled == CV_EVENT_OFF && enabled != CV_EVENT_OFF && !stays_pending(s))
        source_set_pending(s, false);
    if (enabled == CV_EVENT_OFF || ratelimited) {
        s->enabled = static_cast<int8_t>(enabled);
        s->ratelimited = ratelimited;
        event_source_time_prioq_reshuffle(s);
        return 0;
    }
    // The hook runs before the new state is stored, so a failure leaves enabled and ratelimited as
    // they were.
    if (source_kind(s).go_online)
        TRY(source_kind(s).go_online(s, enabled));
    s->enabled = static_cast<int8_t>(enabled);
    s->ratelimited = ratelimited;
    resort_after_change(s);
    return 1;
}

void event_source_offline(cv_event_source *s, int enabled, bool ratelimited) {
    check(enabled == CV_EVENT_OFF || ratelimited);
    // Both answers depend on the old state and must be taken before it is overwritten. A source
    // that merely begins its rest doesn't forget: it stays pending and is served later.
    const bool was_online = event_source_is_online(s);
    const bool forgets = s->enabled != CV_EVENT_OFF && enabled == CV_EVENT_OFF && !stays_pending(s);
    // It takes its place among the timers at once, not first that of one that waits.
    if (EVENT_SOURCE_IS_TIME(s->type))
        s->enabled = static_cast<int8_t>(enabled);
    if (forgets)
        source_set_pending(s, false);
    s->enabled = static_cast<int8_t>(enabled);
    s->ratelimited = ratelimited;
    if (source_kind(s).go_offline)
        source_kind(s).go_offline(s, was_online);
    resort_after_change(s);
}

cv_event_source *cv_event_source_ref(cv_event_source *s) {
    if (!s)
        return nullptr;
    check(s->n_ref > 0 && s->n_ref < UINT32_MAX);
    s->n_ref++;
    return s;
}

cv_event_source *cv_event_source_unref(cv_event_source *s) {
    if (!s)
        return nullptr;
    check(s->n_ref > 0);
    if (--s->n_ref > 0)
        return nullptr;
    // While a callback of its own runs, the source stays in memory, but the caller may close its descriptor.
    if (s->dispatching)
        source_disconnect(s);
    else
        source_free(s);
    return nullptr;
}

// Dropping a reference alone doesn't silence a source that somebody else still holds, so it is
// switched off first.
cv_event_source *cv_event_source_disable_unref(cv_event_source *s) {
    if (s)
        (void) cv_event_source_set_enabled(s, CV_EVENT_OFF);
    return cv_event_source_unref(s);
}

cv_event *cv_event_source_get_event(cv_event_source *s) {
    check_return(s, nullptr);
    check_return(!event_origin_changed(s->event), nullptr);
    return s->event;
}

void *cv_event_source_get_userdata(cv_event_source *s) {
    check_return(s, nullptr);
    check_return(!event_origin_changed(s->event), nullptr);
    return s->userdata;
}

// Gives back the former pointer, so that the caller can release what it refers to.
void *cv_event_source_set_userdata(cv_event_source *s, void *userdata) {
    check_return(s, nullptr);
    check_return(!event_origin_changed(s->event), nullptr);
    void *old = s->userdata;
    s->userdata = userdata;
    return old;
}

int cv_event_source_set_description(cv_event_source *s, const char *description) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    return free_and_strdup(&s->description, description);
}

int cv_event_source_get_description(cv_event_source *s, const char **ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    if (!s->description)
        return -ENXIO;
    *ret = s->description;
    return 0;
}

int cv_event_source_get_priority(cv_event_source *s, int64_t *ret) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    if (ret)
        *ret = s->priority;
    return 0;
}

int cv_event_source_set_priority(cv_event_source *s, int64_t priority) {
    check_return(s, -EINVAL);
    check_not_finished(s->event);
    check_origin(s->event);
    if (s->priority == priority)
        return 0;

    // Inotify and online signal sources share a descriptor with others of their priority, so they
    // have to move to another one. This can fail, and then the queues below are left untouched.
    if (s->type == SOURCE_INOTIFY)
        TRY(inotify_source_set_priority(s, priority));
    else if (s->type == SOURCE_SIGNAL && event_source_is_online(s))
        TRY(signal_source_set_priority(s, priority));
    else
        s->priority = priority;

    // Follows a source that becomes more urgent, but isn't raised here when one becomes less so:
    // after -10 and then 5 it is still -10.
    if (priority < s->event->most_urgent)
        s->event->most_urgent = priority;
    event_source_pp_prioq_reshuffle(s);
    if (s->type == SOURCE_EXIT)
        prioq_reshuffle(s->event->exit, s, &as<ExitSource>(s)->exit_index);
    return 0;
}

// Gives 1 for a source that is on as well as for a one-shot one; ret tells the two apart.
int cv_event_source_get_enabled(cv_event_source *s, int *ret) {
    if (!s && !ret)
        return 0;
    check_return(s, -EINVAL);
    check_origin(s->event);
    if (ret)
        *ret = s->enabled;
    return s->enabled != CV_EVENT_OFF;
}

// Going off or coming from off runs the hooks and sorts the source anew. Between on and one-shot
// it stays online, so at most its epoll registration is renewed. A resting source goes on resting,
// as ratelimited is passed through.
int switch_watched_source(cv_event_source *s, int enabled) {
    if (enabled == CV_EVENT_OFF) {
        event_source_offline(s, enabled, s->ratelimited);
    } else if (s->enabled != CV_EVENT_OFF) {
        // The kernel tells of a one-shot descriptor only once, until it is asked again.
        if (enabled == CV_EVENT_ON && event_source_is_online(s) && s->wakeup == WAKEUP_EVENT_SOURCE)
            TRY(source_kind(s).go_online(s, enabled));
        s->enabled = static_cast<int8_t>(enabled);
        return 0;
    } else {
        TRY(event_source_online(s, enabled, s->ratelimited));
    }
    event_source_pp_prioq_reshuffle(s);
    return 0;
}

int cv_event_source_set_enabled(cv_event_source *s, int enabled) {
    check_return(enabled == CV_EVENT_OFF || enabled == CV_EVENT_ON || enabled == CV_EVENT_ONESHOT, -EINVAL);
    if (!s && enabled == CV_EVENT_OFF)
        return 0;
    check_return(s, -EINVAL);
    check_origin(s->event);

    // A source without a loop, or whose loop has finished, counts as off already: switching it off
    // succeeds, anything else comes too late.
    if (!s->event || s->event->state == CV_EVENT_FINISHED)
        return enabled == CV_EVENT_OFF ? 0 : -ESTALE;
    return source_switch(s, enabled);
}

int cv_event_source_get_pending(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_return(s->type != SOURCE_EXIT, -EDOM);
    check_not_finished(s->event);
    check_origin(s->event);
    return s->pending;
}

int cv_event_source_set_prepare(cv_event_source *s, cv_event_handler callback) {
    check_return(s, -EINVAL);
    check_return(s->type != SOURCE_EXIT, -EDOM);
    check_not_finished(s->event);
    check_origin(s->event);
    if (s->prepare == callback)
        return 0;
    // The source is in the queue already, so only the callback is exchanged.
    if (callback && s->prepare) {
        s->prepare = callback;
        return 0;
    }
    TRY(prioq_ensure_allocated(&s->event->prepare, prepare_prioq_compare));
    if (callback) {
        s->prepare = callback;
        const int r = prioq_put(s->event->prepare, s, &s->prepare_index);
        // source_disconnect takes a set prepare as a sign that the source is in the queue, so it
        // must be cleared again.
        if (r < 0)
            s->prepare = nullptr;
        return r < 0 ? r : 0;
    }
    prioq_remove(s->event->prepare, s, &s->prepare_index);
    s->prepare = nullptr;
    return 0;
}

int cv_event_source_get_floating(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    return s->floating;
}

int cv_event_source_set_floating(cv_event_source *s, int floating) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    if (s->floating == !!floating)
        return 0;
    if (!s->event)
        return -ESTALE;

    // The flag comes first: dropping a reference may free the loop, which looks at it.
    s->floating = floating;
    // The direction of ownership turns round: the loop gets a reference to the source and the
    // source gives up its own to the loop, or the reverse. The new reference is taken before the
    // old one is dropped, so that neither object goes in between.
    if (floating) {
        cv_event_source_ref(s);
        cv_event_unref(s->event);
    } else {
        cv_event_ref(s->event);
        cv_event_source_unref(s);
    }
    return 1;
}

int cv_event_source_set_destroy_callback(cv_event_source *s, cv_destroy_handler callback) {
    check_return(s, -EINVAL);
    check_return(s->event, -EINVAL);
    check_origin(s->event);
    s->destroy_callback = callback;
    return 0;
}

int cv_event_source_get_destroy_callback(cv_event_source *s, cv_destroy_handler *ret) {
    check_return(s, -EINVAL);
    check_origin(s->event);
    if (ret)
        *ret = s->destroy_callback;
    return s->destroy_callback != nullptr;
}

int cv_event_source_get_exit_on_failure(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_return(s->type != SOURCE_EXIT, -EDOM);
    check_origin(s->event);
    return s->exit_on_failure;
}

int cv_event_source_set_exit_on_failure(cv_event_source *s, int on) {
    check_return(s, -EINVAL);
    check_return(s->type != SOURCE_EXIT, -EDOM);
    check_origin(s->event);
    if (s->exit_on_failure == !!on)
        return 0;
    s->exit_on_failure = on;
    return 1;
}
