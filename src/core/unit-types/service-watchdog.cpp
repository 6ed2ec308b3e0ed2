// Watching a running service from outside: its signs of life, and the pipe that tells when its program was
// executed.
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "core/manager/event-order.h"
#include "core/unit-types/service-steps.h"
#include "fundamental/result.h"

#include <unistd.h>

// ---- Signs of life ----

usec_t service_get_watchdog_usec(const Service *s) {
    // An enabled override wins whatever its value. With an original limit of 30 s and an override
    // of 0, the result is 0, which service_start_watchdog takes as no watchdog at all.
    return s->watchdog_override_enable ? s->watchdog_override_usec : s->watchdog_original_usec;
}

// The timestamp goes with the timer, so a later start has to come through service_reset_watchdog.
// Calling service_start_watchdog alone would count the limit from zero on the monotonic clock.
void service_stop_watchdog(Service *s) {
    s->watchdog_event_source = cv_event_source_disable_unref(s->watchdog_event_source);
    s->watchdog_timestamp = {};
}

static int on_missing_sign(cv_event_source *source, usec_t, void *service) {
    Service *s = static_cast<Service *>(service);
    check(source == s->watchdog_event_source);
    // A frozen service gets a full new limit from now instead of a failure, and is looked at again
    // when that has passed.
    if (s->meta.freezer_state != FREEZER_RUNNING) { // it can't give any
        service_reset_watchdog(s);
        return 0;
    }
    const TimeText limit = timespan_text(service_get_watchdog_usec(s), 1);
    // With watchdogs switched off in the manager, the missed deadline is only logged. Nothing here
    // sets the timer again; that takes another call of service_reset_watchdog or
    // service_start_watchdog.
    if (s->meta.manager->service_watchdogs) {
        log_unit_error(&s->meta, "Watchdog timeout (limit %s)!", limit.text);
        service_enter_signal(s, SERVICE_STOP_WATCHDOG, SERVICE_FAILURE_WATCHDOG);
    } else
        log_unit_warning(&s->meta, "Watchdog disabled! Ignoring watchdog timeout (limit %s)!", limit.text);
    return 0;
}

void service_start_watchdog(Service *s) {
    Unit *u = &s->meta;
    const usec_t timeout = service_get_watchdog_usec(s);
    if (timeout == 0 || timeout == USEC_INFINITY)
        return service_stop_watchdog(s);
    // The limit runs from the last sign of life, not from this call. With a sign at 100 s and a
    // limit of 30 s the deadline is 130 s, even if the limit is applied at 120 s.
    const usec_t deadline = usec_add(s->watchdog_timestamp.monotonic, timeout);
    int r;
    if (s->watchdog_event_source) {
        r = cv_event_source_set_time(s->watchdog_event_source, deadline);
        if (r < 0) {
            log_unit_warning_errno(u, r, "Failed to reset watchdog timer: %m");
            return;
        }
        // A one-shot source is off once it has fired, so moving its time alone wouldn't make it
        // fire again.
        r = cv_event_source_set_enabled(s->watchdog_event_source, CV_EVENT_ONESHOT);
    } else {
        r = add_event_source(EventOrder::MissingSigns, "service-watchdog", &s->watchdog_event_source,
                             cv_event_add_time, u->manager->event, CLOCK_MONOTONIC, deadline, 0,
                             on_missing_sign, s);
    }
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to install watchdog timer: %m");
}

void service_reset_watchdog(Service *s) {
    // The time must be taken first, because service_start_watchdog computes the deadline from it.
    dual_timestamp_now(&s->watchdog_timestamp);
    service_start_watchdog(s);
}

// ---- The program's execution ----

// Each byte says whether the end of the pipe, from now on, means success.
static int on_exec_pipe(cv_event_source *, int fd, uint32_t, void *service) {
    Service *s = static_cast<Service *>(service);
    Unit *u = &s->meta;
    log_unit_debug(u, "got exec-fd event");
    for (;;) {
        uint8_t hot;
        const ssize_t n = read(fd, &hot, 1);
        // The descriptor must not block, or this read would hold up the manager. What was read so
        // far stays in exec_fd_hot for the next event.
        if (n < 0 && errno == EAGAIN)
            return 0;
        if (n < 0 && errno == EINTR)
            continue;
        if (n < 0)
            return log_unit_error_errno(u, errno, "Failed to read from exec_fd: %m");
        if (n == 0)
            break;
        // Only the last byte before the end counts: 1, then 0, then the end is ignored, while a
        // lone 1 before the end is a success. Any byte other than 0 counts as true.
        s->exec_fd_hot = hot;
    }
    // A pipe at its end stays readable, so a source left enabled would fire again and again.
    s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    if (!s->exec_fd_hot) {
        log_unit_debug(u, "Got EOF on exec-fd while it was disabled, ignoring.");
        return 0;
    }
    log_unit_debug(u, "Got EOF on exec-fd");
    s->exec_fd_hot = false;
    if (s->type == SERVICE_EXEC && s->state == SERVICE_START)
        service_enter_start_post(s);
    return 0;
}

// On success the event source owns fd and closes it when it is freed. On failure fd still belongs
// to the caller, and *ret is left untouched.
int service_allocate_exec_fd_event_source(Service *s, int fd, cv_event_source **ret) {
    Unit *u = &s->meta;
    OwnedEventSource source;
    int r = add_event_source(EventOrder::ExecutedCommands, "service exec_fd", Out(source), cv_event_add_io,
                             u->manager->event, fd, 0, on_exec_pipe, s);
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to allocate exec_fd event source: %m");
    r = cv_event_source_set_io_fd_own(source.get(), true);
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to pass ownership of fd to event source: %m");
    *ret = source.release();
    return 0;
}
