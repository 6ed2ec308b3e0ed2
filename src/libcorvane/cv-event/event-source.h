#pragma once
// The records behind the event loop and what its files call of each other.
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/collections/priority-queue.h"
#include "basic/io/descriptor.h"
#include "basic/process/process-identity.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-event/ranked-queue.h"

#include <sys/inotify.h>
#include <sys/signalfd.h>

enum EventSourceType : int {
    SOURCE_IO,
    SOURCE_REALTIME,
    SOURCE_BOOTTIME,
    SOURCE_MONOTONIC,
    SOURCE_REALTIME_ALARM,
    SOURCE_BOOTTIME_ALARM,
    SOURCE_SIGNAL,
    SOURCE_CHILD,
    SOURCE_DEFER,
    SOURCE_POST,
    SOURCE_EXIT,
    SOURCE_WATCHDOG, // no source: the mark of the loop's own watchdog timer
    SOURCE_INOTIFY,
    SOURCE_MEMORY_PRESSURE,
    _SOURCE_EVENT_SOURCE_TYPE_MAX,
};

constexpr bool EVENT_SOURCE_IS_TIME(EventSourceType type) {
    return type >= SOURCE_REALTIME && type <= SOURCE_BOOTTIME_ALARM;
}
constexpr bool EVENT_SOURCE_CAN_RATE_LIMIT(EventSourceType type) {
    return type <= SOURCE_SIGNAL || type == SOURCE_DEFER || type == SOURCE_INOTIFY ||
           type == SOURCE_MEMORY_PRESSURE;
}
constexpr bool EVENT_SOURCE_USES_TIME_PRIOQ(EventSourceType type) {
    return EVENT_SOURCE_CAN_RATE_LIMIT(type);
}

// What the kernel hands back from epoll points to one of several records; the first field tells which.
enum WakeupType : int {
    WAKEUP_NONE,
    WAKEUP_EVENT_SOURCE,
    WAKEUP_CLOCK_DATA,
    WAKEUP_SIGNAL_DATA,
    WAKEUP_INOTIFY_DATA,
};

// The signals of all sources of one priority share one descriptor.
struct SignalData {
    WakeupType wakeup;
    int fd;
    int64_t priority;
    uint64_t signals;         // a bit for each
    cv_event_source *current; // was read last and waits for its callback: until then no other signal is read
};

struct InotifyData;
struct InotifySource;

// A watched file; all its sources of one priority share the watch.
struct InodeData {
    int fd;    // open until the next turn, so that a new source can still change its priority
    int watch; // -1 once the kernel has dropped it with the file
    uint32_t combined_mask;
    InotifySource *sources;
    InotifyData *owner;
    ListLinks<InodeData> on_instance, to_close;
};

struct InotifyData {
    WakeupType wakeup;
    int fd;
    int64_t priority;
    InodeData *inodes;
    Hashmap *watches; // those of them that the kernel watches, by watch descriptor
    alignas(inotify_event) char buffer[sizeof(inotify_event) + 256];
    size_t filled;
    unsigned n_pending;     // sources that still have to see the first event
    unsigned n_held;        // those of them that rest because of their rate limit
    unsigned n_busy;        // callbacks that are running
    bool handed_out, muted; // some source has seen the first event; the kernel isn't asked for more
    ListLinks<InotifyData> buffered;
};

struct cv_event_source {
    WakeupType wakeup;
    unsigned prepare_index;
    uint64_t prepare_iteration;
    char *description;
    cv_destroy_handler destroy_callback;
    cv_event_handler ratelimit_expire_callback;
    ListLinks<cv_event_source> links;
    // What each turn needs stands together, with the callback or a timer's moments right behind.
    RateLimit rate_limit;
    cv_event_handler prepare;
    cv_event *event; // NULL once it has left its loop
    void *userdata;
    int64_t priority;
    uint64_t pending_iteration;
    uint32_t n_ref;
    unsigned pending_index;
    EventSourceType type;
    int8_t enabled;
    bool pending, dispatching;
    bool floating : 1;
    bool exit_on_failure : 1;
    bool ratelimited : 1;
    bool shares_time : 1; // its rate limit counts microseconds, not events
    unsigned earliest_index, latest_index;
};

struct IoSource : cv_event_source {
    cv_event_io_handler callback;
    int fd;
    uint32_t events, revents;
    bool registered, owned;
};

struct TimeSource : cv_event_source {
    usec_t next, accuracy;
    cv_event_time_handler callback;
};

struct SignalSource : cv_event_source {
    cv_event_signal_handler callback;
    signalfd_siginfo siginfo;
    int signal;
    bool unblock; // the loop blocked the signal, and takes that back
};

struct ChildSource : cv_event_source {
    cv_event_child_handler callback;
    siginfo_t siginfo;
    pid_t pid;
    int options;
    int pidfd;
    bool registered, pidfd_owned, process_owned;
    bool exited; // its end was seen
    bool waited; // it was reaped
};

struct HandlerSource : cv_event_source { // defer and post
    cv_event_handler callback;
};

struct ExitSource : cv_event_source {
    cv_event_handler callback;
    unsigned exit_index;
};

struct InotifySource : cv_event_source {
    cv_event_inotify_handler callback;
    uint32_t mask;
    InodeData *inode;
    ListLinks<InotifySource> on_inode;
};

struct PressureSource : cv_event_source {
    int fd;
    cv_event_handler callback;
    char *write_buffer; // the trigger, as long as it isn't written
    size_t write_buffer_size;
    uint32_t events, revents;
    bool registered, locked, in_write_list;
    ListLinks<PressureSource> to_write;
};

// What runs first: the most urgent, and of equally urgent sources the one that became pending in the earliest
// turn.
struct Urgency {
    int64_t priority;
    uint64_t iteration;
    bool operator==(const Urgency &other) const = default;
    bool operator<(const Urgency &other) const {
        return priority != other.priority ? priority < other.priority : iteration < other.iteration;
    }
};

// All timers of one clock share one descriptor, armed for a moment that suits as many of them as possible.
struct ClockData {
    WakeupType wakeup;
    int fd;
    // By the first and by the last moment at which each source may fire.
    RankedQueue<cv_event_source, &cv_event_source::earliest_index, usec_t> earliest;
    RankedQueue<cv_event_source, &cv_event_source::latest_index, usec_t> latest;
    usec_t next; // what the descriptor is armed for
    bool needs_rearm;
};

struct cv_event {
    uint32_t n_ref;
    int epoll_fd, watchdog_fd;
    // Those that are offline rest.
    RankedQueue<cv_event_source, &cv_event_source::pending_index, Urgency> pending;
    Prioq *prepare;
    ClockData realtime, boottime, monotonic, realtime_alarm, boottime_alarm;
    usec_t perturbation;

    SignalSource **signal_sources; // by number
    Hashmap *signal_data;          // by priority
    Hashmap *child_sources;        // by PID
    unsigned n_online_child_sources;
    Set *post_sources;
    Prioq *exit;
    Hashmap *inotify_data; // by priority
    int spare_inotify_fds[2];
    InodeData *inodes_to_close;
    InotifyData *buffered_inotify;
    PressureSource *pressure_to_write;

    uint64_t origin_id, iteration;
    int64_t most_urgent;        // no source has a lower priority value
    int64_t latest;             // the priority of the source that ran last
    uint64_t tick_after_wait;   // when the loop first went on without asking the kernel again; 0 before
    triple_timestamp timestamp; // of the turn; 0 for clocks that nobody has asked for in it
    int state;
    bool waited;       // the kernel was asked at least once
    bool clocks_moved; // some clock needs to be armed anew
    bool exit_requested, need_process_child, watchdog, profile_delays;
    int exit_code;
    pid_t tid;
    cv_event **default_slot;
    usec_t watchdog_last, watchdog_period;

    unsigned n_sources;
    struct epoll_event *event_queue;
    size_t event_queue_room;
    cv_event_source *sources;
    cv_event_source *sigint_source, *sigterm_source;

    usec_t last_run, last_log;
    unsigned delays[64];
};

// What the kinds of sources do differently. Absent functions mean: nothing to do.
struct SourceKind {
    size_t size;
    int (*go_online)(cv_event_source *s, int enabled); // before the source's own flags change
    void (*go_offline)(cv_event_source *s, bool was_online);
    void (*disconnect)(cv_event_source *s);
    void (*release)(cv_event_source *s);
    int (*call)(cv_event_source *s); // runs the callback
};
extern const SourceKind *const source_kinds[];
inline const SourceKind &source_kind(const cv_event_source *s) { return *source_kinds[s->type]; }
const char *source_type_name(EventSourceType type);
extern const SourceKind io_kind, time_kind, signal_kind, child_kind, defer_kind, post_kind, exit_kind,
    inotify_kind, pressure_kind;

template <typename Kind> Kind *as(cv_event_source *s) { return static_cast<Kind *>(s); }
template <typename Kind> const Kind *as(const cv_event_source *s) { return static_cast<const Kind *>(s); }

inline bool event_source_is_online(const cv_event_source *s) {
    return s->enabled != CV_EVENT_OFF && !s->ratelimited;
}
inline const char *source_name(const cv_event_source *s) { return s->description ? s->description : "n/a"; }

// The checks that public calls begin with.
extern uint64_t event_origin_seed; // random, set before there is a loop
extern constinit thread_local cv_event *default_event;

inline cv_event *event_resolve(cv_event *e) { return e == CV_EVENT_DEFAULT ? default_event : e; }
// A fork inherits the loop's memory but not the right to change what it watches, so every call compares where
// the loop was made. A source without a loop may be used everywhere.
inline bool event_origin_changed(const cv_event *e) {
    return e && e->origin_id != (event_origin_seed ^ static_cast<uint64_t>(getpid_inline()));
}
#define check_loop(e)                                                                                        \
    check_return(e, -EINVAL);                                                                                \
    check_return((e = event_resolve(e)), -ENOPKG)
#define check_origin(e) check_return(!event_origin_changed(e), -ECHILD)
#define check_not_finished(e) check_return((e) && (e)->state != CV_EVENT_FINISHED, -ESTALE)
#define check_kind(s, kind) check_return((s)->type == (kind), -EDOM)

// Keeps a loop in memory for as long as a call of its own lasts, and costs next to nothing.
class LoopInUse {
public:
    explicit LoopInUse(cv_event *e) : e_(e) { e->n_ref++; }
    LoopInUse(const LoopInUse &) = delete;
    ~LoopInUse() {
        if (e_->n_ref > 1)
            e_->n_ref--;
        else
            cv_event_unref(e_);
    }

private:
    cv_event *e_;
};

// event-loop
cv_event_source *source_new(cv_event *e, bool floating, EventSourceType type);
cv_event_source *source_free(cv_event_source *s);
void source_disconnect(cv_event_source *s);
int event_source_online(cv_event_source *s, int enabled, bool ratelimited);
void event_source_offline(cv_event_source *s, int enabled, bool ratelimited);
int switch_watched_source(cv_event_source *s, int enabled);
int generic_exit_callback(cv_event_source *s, void *userdata);

// A source under construction: freed again unless it is handed over.
using NewSource = Owned<cv_event_source, source_free>;
inline int hand_over(NewSource &source, cv_event_source **ret) {
    cv_event_source *s = source.release();
    if (ret)
        *ret = s;
    return 0;
}

inline Urgency urgency_of(const cv_event_source *s) { return {s->priority, s->pending_iteration}; }

[[gnu::always_inline]] inline void event_source_pp_prioq_reshuffle(cv_event_source *s) {
    if (s->pending && event_source_is_online(s))
        s->event->pending.sort(s, urgency_of(s));
    else if (s->pending)
        s->event->pending.rest(s);
    if (s->prepare)
        prioq_reshuffle(s->event->prepare, s, &s->prepare_index);
}
// For a source of a loop that isn't finished.
[[gnu::always_inline]] inline int source_switch(cv_event_source *s, int enabled) {
    if (s->enabled == enabled)
        return 0;
    if (s->type != SOURCE_DEFER)
        return switch_watched_source(s, enabled);
    // It stays pending, and neither the kernel nor a clock knows of it.
    s->enabled = static_cast<int8_t>(enabled);
    event_source_pp_prioq_reshuffle(s);
    return 0;
}

// event-turn
void source_becomes_pending(cv_event_source *s);
void source_is_not_pending(cv_event_source *s);
inline void source_set_pending(cv_event_source *s, bool pending) {
    if (s->pending != pending)
        pending ? source_becomes_pending(s) : source_is_not_pending(s);
}
int event_source_leave_ratelimit(cv_event_source *s, bool run_callback);
int prepare_prioq_compare(const void *a, const void *b);
void event_enable_profiling(cv_event *e);

// event-io
int source_io_register(cv_event_source *s, int enabled, uint32_t events);
void source_io_unregister(cv_event_source *s);
void io_source_wake_up(cv_event_source *s, uint32_t revents);
int exit_prioq_compare(const void *a, const void *b);

// Puts a descriptor into the loop's epoll set, or changes what it is watched for.
int epoll_watch(cv_event *e, int fd, bool registered, uint32_t events, void *record);
// Takes it out again; a failure is only logged.
void epoll_forget(cv_event_source *s, int fd);
// For descriptors of the loop's own. The first takes one over and returns its final number, the second what
// means none.
int epoll_adopt(cv_event *e, int fd, void *record);
void epoll_forget(cv_event *e, int fd);
int epoll_close(cv_event *e, int fd);

// event-timer
ClockData *event_get_clock_data(cv_event *e, EventSourceType type);
void free_clock_data(ClockData *d);
int open_clock(cv_event *e, ClockData *d, clockid_t clock);
inline int setup_clock_data(cv_event *e, ClockData *d, clockid_t clock) {
    return d->fd < 0 ? open_clock(e, d, clock) : 0;
}
int event_source_time_prioq_put(cv_event_source *s, ClockData *d);
void event_source_time_prioq_remove(cv_event_source *s, ClockData *d);
void event_source_time_prioq_reshuffle(cv_event_source *s);
inline void clock_moved(cv_event *e, ClockData *d) { d->needs_rearm = e->clocks_moved = true; }
int event_arm_timer(cv_event *e, ClockData *d);
int process_due_timers(cv_event *e, ClockData *d, clockid_t clock);
// 1 when a source came back from its rest.
inline int process_timer(cv_event *e, ClockData *d, clockid_t clock) {
    return d->earliest.first() ? process_due_timers(e, d, clock) : 0;
}
int flush_timer(cv_event *e, int fd, uint32_t events, ClockData *d); // the watchdog's timer has no clock data
usec_t sleep_between(cv_event *e, usec_t earliest, usec_t latest);
int arm_timerfd(int fd, usec_t time);
usec_t time_of_turn(cv_event *e, clockid_t clock);

// event-signal-child
int event_make_signal_data(cv_event *e, int signal, SignalData **ret);
void event_unmask_signal_data(cv_event *e, SignalData *d, int signal);
void event_gc_signal_data(cv_event *e, int signal);
int signal_source_set_priority(cv_event_source *s, int64_t priority);
void signal_source_not_pending(cv_event_source *s);
int process_signal(cv_event *e, SignalData *d, uint32_t events);
int process_child(cv_event *e);
int look_at_child(ChildSource *child);
void event_drop_signal_exit(cv_event *e);

// event-inotify
int inotify_source_set_priority(cv_event_source *s, int64_t priority);
void inotify_source_pending_changed(cv_event_source *s);
int event_inotify_data_read(cv_event *e, InotifyData *d, uint32_t events);
int process_inotify(cv_event *e);
void event_close_inode_data_fds(cv_event *e);
inline bool event_has_buffered_inotify(const cv_event *e) {
    for (const InotifyData *d : each_in_list<&InotifyData::buffered>(e->buffered_inotify))
        if (!d->muted)
            return true;
    return false;
}

// event-pressure
int process_memory_pressure_writes(cv_event *e);
void pressure_source_wake_up(cv_event_source *s, uint32_t revents);
int source_memory_pressure_initiate_dispatch(cv_event_source *s);
