// A connection as a part of an event loop: before each turn the loop asks it what to wait for.
#include "libcorvane/cv-bus/bus-connection.h"

#include <poll.h>

constexpr usec_t REST = 100 * USEC_PER_MSEC;

static int arm_sources(cv_bus *bus) {
    const bool rests = bus->rests_until > now(CLOCK_MONOTONIC);
    const int events = rests ? 0 : TRY(cv_bus_get_events(bus));
    if (bus->output_io_event_source) {
        TRY(cv_event_source_set_io_events(bus->input_io_event_source,
                                          static_cast<uint32_t>(events & POLLIN)));
        TRY(cv_event_source_set_io_events(bus->output_io_event_source,
                                          static_cast<uint32_t>(events & POLLOUT)));
    } else
        TRY(cv_event_source_set_io_events(bus->input_io_event_source, static_cast<uint32_t>(events)));

    usec_t until = bus->rests_until;
    const bool timed = rests || TRY(cv_bus_get_timeout(bus, &until)) > 0;
    if (timed)
        TRY(cv_event_source_set_time(bus->time_event_source, until));
    return cv_event_source_set_enabled(bus->time_event_source, timed ? CV_EVENT_ONESHOT : CV_EVENT_OFF);
}

static int prepare_callback(cv_event_source *, void *userdata) {
    auto *bus = static_cast<cv_bus *>(userdata);
    const int r = arm_sources(bus);
    if (r < 0) {
        log_debug_errno(r, "Preparing of bus events failed, closing down: %m");
        bus_enter_closing(bus);
    }
    return 1;
}

static int process_step(cv_bus *bus) {
    const Owned<cv_bus, cv_bus_unref> keep(cv_bus_ref(bus)); // a handler may drop the last reference
    const int r = cv_bus_process(bus, nullptr);
    if (r == -ENOMEM) // others may free some until the next try
        bus->rests_until = now(CLOCK_MONOTONIC) + REST;
    else if (r < 0) {
        log_debug_errno(r, "Processing of bus failed, closing down: %m");
        bus_enter_closing(bus);
    }
    return 1;
}

static int io_callback(cv_event_source *, int, uint32_t, void *userdata) {
    return process_step(static_cast<cv_bus *>(userdata));
}
static int time_callback(cv_event_source *, uint64_t, void *userdata) {
    return process_step(static_cast<cv_bus *>(userdata));
}

static int quit_callback(cv_event_source *, void *userdata) {
    auto *bus = static_cast<cv_bus *>(userdata);
    const Owned<cv_bus, cv_bus_unref> keep(cv_bus_ref(bus));
    if (bus->close_on_exit) {
        (void) cv_bus_flush(bus);
        cv_bus_close(bus);
    }
    return 1;
}

// Makes the source, or points an existing one at the new descriptor.
static int attach_io(cv_bus *bus, cv_event_source **source, int fd, uint32_t events,
                     const char *description) {
    if (*source)
        return cv_event_source_set_io_fd(*source, fd);
    TRY(cv_event_add_io(bus->event, source, fd, events, io_callback, bus));
    TRY(cv_event_source_set_priority(*source, bus->event_priority));
    return cv_event_source_set_description(*source, description);
}

int bus_attach_io_events(cv_bus *bus) {
    if (bus->input_fd < 0 || !bus->event)
        return 0;
    TRY(attach_io(bus, &bus->input_io_event_source, bus->input_fd, 0, "bus-input"));
    TRY(cv_event_source_set_prepare(bus->input_io_event_source, prepare_callback));
    if (bus->output_fd != bus->input_fd)
        TRY(attach_io(bus, &bus->output_io_event_source, bus->output_fd, 0, "bus-output"));
    return 0;
}

int bus_attach_inotify_event(cv_bus *bus) {
    if (bus->inotify_fd < 0 || !bus->event)
        return 0;
    return attach_io(bus, &bus->inotify_event_source, bus->inotify_fd, POLLIN, "bus-inotify");
}

static int attach_sources(cv_bus *bus) {
    TRY(cv_event_add_time(bus->event, &bus->time_event_source, CLOCK_MONOTONIC, 0, 0, time_callback, bus));
    TRY(cv_event_source_set_priority(bus->time_event_source, bus->event_priority));
    TRY(cv_event_source_set_description(bus->time_event_source, "bus-time"));
    TRY(cv_event_add_exit(bus->event, &bus->quit_event_source, quit_callback, bus));
    TRY(cv_event_source_set_description(bus->quit_event_source, "bus-exit"));
    TRY(bus_attach_io_events(bus));
    return bus_attach_inotify_event(bus);
}

int cv_bus_attach_event(cv_bus *bus, cv_event *event, int64_t priority) {
    BUS_ARGUMENT(bus);
    check_return(!bus->event, -EBUSY);
    check(!bus->input_io_event_source && !bus->output_io_event_source && !bus->time_event_source &&
          !bus->quit_event_source && !bus->inotify_event_source);
    if (event)
        bus->event = cv_event_ref(event);
    else
        TRY(cv_event_default(&bus->event));
    bus->event_priority = priority;
    const int r = attach_sources(bus);
    if (r < 0) {
        cv_bus_detach_event(bus);
        return r;
    }
    return 0;
}

int cv_bus_detach_event(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    if (!bus->event)
        return 0;
    for (cv_event_source **source :
         {&bus->input_io_event_source, &bus->output_io_event_source, &bus->inotify_event_source,
          &bus->time_event_source, &bus->quit_event_source})
        *source = cv_event_source_disable_unref(*source);
    bus->event = cv_event_unref(bus->event);
    return 1;
}

cv_event *cv_bus_get_event(cv_bus *bus) {
    bus = bus_resolve(bus);
    return bus ? bus->event : nullptr;
}

int cv_bus_get_tid(cv_bus *bus, pid_t *ret) {
    check_return(bus, -EINVAL);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    if (bus->tid != 0) {
        *ret = bus->tid;
        return 0;
    }
    return bus->event ? cv_event_get_tid(bus->event, ret) : -ENXIO;
}
