#pragma once
// The event loop: waits for descriptors, timers, signals, child processes, files and memory pressure all at
// once, and runs one callback at a time, the most urgent first.
//
// A source that is asked for by its pointer belongs to the caller and keeps its loop alive; one without
// belongs to the loop. A callback that returns a negative value turns its source off.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <signal.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <time.h>

struct cv_event;
struct cv_event_source;
struct inotify_event;
struct signalfd_siginfo;

// The loop of the calling thread, wherever a loop is asked for.
#define CV_EVENT_DEFAULT (reinterpret_cast<cv_event *>(1))

enum { CV_EVENT_OFF = 0, CV_EVENT_ON = 1, CV_EVENT_ONESHOT = -1 };

enum {
    CV_EVENT_INITIAL,
    CV_EVENT_ARMED,
    CV_EVENT_PENDING,
    CV_EVENT_RUNNING,
    CV_EVENT_EXITING,
    CV_EVENT_FINISHED,
    CV_EVENT_PREPARING,
};

constexpr int64_t CV_EVENT_PRIORITY_IMPORTANT = -100; // lower values run first
constexpr int64_t CV_EVENT_PRIORITY_NORMAL = 0;
constexpr int64_t CV_EVENT_PRIORITY_IDLE = 100;

// With the signal's number: the loop blocks the signal itself.
constexpr int CV_EVENT_SIGNAL_BLOCK = 0x40000000;

typedef int (*cv_event_handler)(cv_event_source *s, void *userdata);
typedef int (*cv_event_io_handler)(cv_event_source *s, int fd, uint32_t revents, void *userdata);
typedef int (*cv_event_time_handler)(cv_event_source *s, uint64_t usec, void *userdata);
typedef int (*cv_event_signal_handler)(cv_event_source *s, const signalfd_siginfo *info, void *userdata);
typedef int (*cv_event_child_handler)(cv_event_source *s, const siginfo_t *info, void *userdata);
typedef int (*cv_event_inotify_handler)(cv_event_source *s, const inotify_event *event, void *userdata);
typedef void (*cv_destroy_handler)(void *userdata);

CV_API_BEGIN
int cv_event_new(cv_event **ret);
// 1: a new loop for this thread; without a place to store it, whether there is one.
int cv_event_default(cv_event **ret);
cv_event *cv_event_ref(cv_event *e);
cv_event *cv_event_unref(cv_event *e);
int cv_event_get_fd(cv_event *e);
int cv_event_get_state(cv_event *e);
int cv_event_get_tid(cv_event *e, pid_t *ret);
int cv_event_get_iteration(cv_event *e, uint64_t *ret);
int cv_event_get_exit_code(cv_event *e, int *ret);

// One turn of the loop in its three steps, one turn, and turns until somebody calls cv_event_exit().
int cv_event_prepare(cv_event *e);
int cv_event_wait(cv_event *e, uint64_t timeout_usec);
int cv_event_dispatch(cv_event *e);
int cv_event_run(cv_event *e, uint64_t timeout_usec);
int cv_event_loop(cv_event *e);
int cv_event_exit(cv_event *e, int code);
int64_t event_latest_priority(const cv_event *e); // of the source that ran last

// The time of this turn; 1 and the present time before the first one.
int cv_event_now(cv_event *e, clockid_t clock, uint64_t *ret);
int cv_event_set_watchdog(cv_event *e, int on);
int cv_event_get_watchdog(cv_event *e);
int cv_event_set_signal_exit(cv_event *e, int on); // SIGINT and SIGTERM end the loop

// New sources. Without a callback the loop ends, with the userdata as its exit code.
int cv_event_add_io(cv_event *e, cv_event_source **ret, int fd, uint32_t events, cv_event_io_handler callback,
                    void *userdata);
int cv_event_add_time(cv_event *e, cv_event_source **ret, clockid_t clock, uint64_t usec, uint64_t accuracy,
                      cv_event_time_handler callback, void *userdata);
int cv_event_add_time_relative(cv_event *e, cv_event_source **ret, clockid_t clock, uint64_t usec,
                               uint64_t accuracy, cv_event_time_handler callback, void *userdata);
int cv_event_add_signal(cv_event *e, cv_event_source **ret, int signal, cv_event_signal_handler callback,
                        void *userdata);
int cv_event_add_child(cv_event *e, cv_event_source **ret, pid_t pid, int options,
                       cv_event_child_handler callback, void *userdata);
int cv_event_add_child_pidfd(cv_event *e, cv_event_source **ret, int pidfd, int options,
                             cv_event_child_handler callback, void *userdata);
int cv_event_add_inotify(cv_event *e, cv_event_source **ret, const char *path, uint32_t mask,
                         cv_event_inotify_handler callback, void *userdata);
int cv_event_add_inotify_fd(cv_event *e, cv_event_source **ret, int fd, uint32_t mask,
                            cv_event_inotify_handler callback, void *userdata);
int cv_event_add_defer(cv_event *e, cv_event_source **ret, cv_event_handler callback, void *userdata);
int cv_event_add_post(cv_event *e, cv_event_source **ret, cv_event_handler callback, void *userdata);
int cv_event_add_exit(cv_event *e, cv_event_source **ret, cv_event_handler callback, void *userdata);
int cv_event_add_memory_pressure(cv_event *e, cv_event_source **ret, cv_event_handler callback,
                                 void *userdata);
int cv_event_trim_memory(void);

cv_event_source *cv_event_source_ref(cv_event_source *s);
cv_event_source *cv_event_source_unref(cv_event_source *s);
cv_event_source *cv_event_source_disable_unref(cv_event_source *s);
cv_event *cv_event_source_get_event(cv_event_source *s);
void *cv_event_source_get_userdata(cv_event_source *s);
void *cv_event_source_set_userdata(cv_event_source *s, void *userdata);
int cv_event_source_set_description(cv_event_source *s, const char *description);
int cv_event_source_get_description(cv_event_source *s, const char **ret);
int cv_event_source_get_priority(cv_event_source *s, int64_t *ret);
int cv_event_source_set_priority(cv_event_source *s, int64_t priority);
int cv_event_source_get_enabled(cv_event_source *s, int *ret);
int cv_event_source_set_enabled(cv_event_source *s, int enabled);
int cv_event_source_get_pending(cv_event_source *s);
int cv_event_source_set_prepare(cv_event_source *s, cv_event_handler callback);
int cv_event_source_get_floating(cv_event_source *s);
int cv_event_source_set_floating(cv_event_source *s, int floating);
int cv_event_source_set_destroy_callback(cv_event_source *s, cv_destroy_handler callback);
int cv_event_source_get_destroy_callback(cv_event_source *s, cv_destroy_handler *ret);
int cv_event_source_get_exit_on_failure(cv_event_source *s);
int cv_event_source_set_exit_on_failure(cv_event_source *s, int on);

// At most burst callbacks in each interval; then the source rests until the interval is over.
int cv_event_source_set_ratelimit(cv_event_source *s, uint64_t interval_usec, unsigned burst);
// Like a rate limit, for a source that rests once its callbacks have taken so much of an interval.
int cv_event_source_set_time_share(cv_event_source *s, uint64_t interval_usec, unsigned busy_usec);
int cv_event_source_get_ratelimit(cv_event_source *s, uint64_t *ret_interval_usec, unsigned *ret_burst);
int cv_event_source_is_ratelimited(cv_event_source *s);
int cv_event_source_set_ratelimit_expire_callback(cv_event_source *s, cv_event_handler callback);
int cv_event_source_leave_ratelimit(cv_event_source *s);

int cv_event_source_get_io_fd(cv_event_source *s);
int cv_event_source_set_io_fd(cv_event_source *s, int fd);
int cv_event_source_get_io_fd_own(cv_event_source *s);
int cv_event_source_set_io_fd_own(cv_event_source *s, int own);
int cv_event_source_get_io_events(cv_event_source *s, uint32_t *ret);
int cv_event_source_set_io_events(cv_event_source *s, uint32_t events);
int cv_event_source_get_io_revents(cv_event_source *s, uint32_t *ret);

int cv_event_source_get_time(cv_event_source *s, uint64_t *ret);
int cv_event_source_set_time(cv_event_source *s, uint64_t usec);
int cv_event_source_set_time_relative(cv_event_source *s, uint64_t usec);
int cv_event_source_get_time_accuracy(cv_event_source *s, uint64_t *ret);
int cv_event_source_set_time_accuracy(cv_event_source *s, uint64_t usec);
int cv_event_source_get_time_clock(cv_event_source *s, clockid_t *ret);

int cv_event_source_get_signal(cv_event_source *s);
int cv_event_source_get_child_pid(cv_event_source *s, pid_t *ret);
int cv_event_source_get_child_pidfd(cv_event_source *s);
int cv_event_source_get_child_pidfd_own(cv_event_source *s);
int cv_event_source_set_child_pidfd_own(cv_event_source *s, int own);
int cv_event_source_get_child_process_own(cv_event_source *s);
int cv_event_source_set_child_process_own(cv_event_source *s, int own);
int cv_event_source_send_child_signal(cv_event_source *s, int signal, const siginfo_t *info, unsigned flags);

int cv_event_source_get_inotify_mask(cv_event_source *s, uint32_t *ret);

int cv_event_source_set_memory_pressure_type(cv_event_source *s, const char *type);
int cv_event_source_set_memory_pressure_period(cv_event_source *s, uint64_t threshold_usec,
                                               uint64_t window_usec);

// Arm a timer that the caller keeps, and make it first when there is none: 1 then, 0 for one that existed.
// One that is still running stays as it is unless force_reset is set.
int event_reset_time(cv_event *e, cv_event_source **s, clockid_t clock, uint64_t usec, uint64_t accuracy,
                     cv_event_time_handler callback, void *userdata, int64_t priority,
                     const char *description, bool force_reset);
int event_reset_time_relative(cv_event *e, cv_event_source **s, clockid_t clock, uint64_t usec,
                              uint64_t accuracy, cv_event_time_handler callback, void *userdata,
                              int64_t priority, const char *description, bool force_reset);
// Calls back whenever somebody sets the realtime clock.
int event_add_time_change(cv_event *e, cv_event_source **ret, cv_event_io_handler callback, void *userdata);
CV_API_END

using OwnedEvent = Owned<cv_event, cv_event_unref>;
using OwnedEventSource = Owned<cv_event_source, cv_event_source_unref>;
