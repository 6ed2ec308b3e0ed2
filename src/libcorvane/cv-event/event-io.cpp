/*
 * Connects the loop to epoll and implements the sources for descriptors as well as the simple ones
 * that just call a handler: defer, post and exit. An I/O source is registered with its own address
 * as the record, io_source_wake_up stores what epoll reported, and the call hook passes that on to
 * the callback. The flag registered must match what epoll knows, as it chooses between adding and
 * modifying. The simple sources have no descriptor and differ in what makes them run: a pending
 * mark from the start, membership in a set, or a place in the exit queue.
 */
#include "basic/log/log.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-source.h"

#include <sys/epoll.h>

// EPOLLONESHOT is missing on purpose: it follows from the enabled state, in source_io_register.
constexpr uint32_t ACCEPTED_EVENTS =
    EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLPRI | EPOLLERR | EPOLLHUP | EPOLLET;

// The record comes back with each wake-up of this descriptor, so it must live as long as the
// registration.
int epoll_watch(cv_event *e, int fd, bool registered, uint32_t events, void *record) {
    struct epoll_event event = {};
    event.events = events;
    event.data.ptr = record;
    return epoll_ctl(e->epoll_fd, registered ? EPOLL_CTL_MOD : EPOLL_CTL_ADD, fd, &event) < 0 ? -errno : 0;
}

void epoll_forget(cv_event_source *s, int fd) {
    if (epoll_ctl(s->event->epoll_fd, EPOLL_CTL_DEL, fd, nullptr) < 0)
        log_debug_errno(errno, "Failed to remove source %s (type %s) from epoll, ignoring: %m",
                        source_name(s), source_type_name(s->type));
}

// Takes the descriptor over: it is closed on failure, and on success the caller must go on with
// the returned number, which may differ from the one passed in.
int epoll_adopt(cv_event *e, int fd, void *record) {
    fd = fd_move_above_stdio(fd);
    const int r = epoll_watch(e, fd, false, EPOLLIN, record);
    if (r < 0)
        safe_close(fd);
    return r < 0 ? r : fd;
}

// A forked child shares the epoll instance with its parent, so removing a descriptor there would
// take it from the parent as well.
void epoll_forget(cv_event *e, int fd) {
    if (fd >= 0 && !event_origin_changed(e) && epoll_ctl(e->epoll_fd, EPOLL_CTL_DEL, fd, nullptr) < 0)
        log_debug_errno(errno, "Failed to remove file descriptor %i from epoll, ignoring: %m", fd);
}

int epoll_close(cv_event *e, int fd) {
    // Closed only, it would still be reported as long as a forked child holds a copy.
    epoll_forget(e, fd);
    return safe_close(fd);
}

// The state comes as an argument because event_source_online stores it in the source only after
// this has succeeded. For the same reason registered is set last: after a failed first attempt,
// the next one must add again, not modify.
int source_io_register(cv_event_source *s, int enabled, uint32_t events) {
    auto *io = as<IoSource>(s);
    TRY(epoll_watch(s->event, io->fd, io->registered,
                    events | (enabled == CV_EVENT_ONESHOT ? uint32_t{EPOLLONESHOT} : 0), s));
    io->registered = true;
    return 0;
}

void source_io_unregister(cv_event_source *s) {
    auto *io = as<IoSource>(s);
    if (event_origin_changed(s->event) || !io->registered)
        return;
    epoll_forget(s, io->fd);
    io->registered = false;
}

// Must run before the source is marked pending, or old results would be mixed in. EPOLLIN (1)
// still pending and a new EPOLLOUT (4) give 5; without the pending mark, just 4 remains.
void io_source_wake_up(cv_event_source *s, uint32_t revents) {
    auto *io = as<IoSource>(s);
    // One-shot wake-ups can come one by one: keep what is known already.
    io->revents = s->pending ? io->revents | revents : revents;
}

const SourceKind io_kind = {
    .size = sizeof(IoSource),
    .go_online = [](cv_event_source *s,
                    int enabled) { return source_io_register(s, enabled, as<IoSource>(s)->events); },
    .go_offline = [](cv_event_source *s, bool) { source_io_unregister(s); },
    .disconnect =
        [](cv_event_source *s) {
            if (as<IoSource>(s)->fd >= 0)
                source_io_unregister(s);
        },
    .release =
        [](cv_event_source *s) {
            // Runs after disconnect, so an owned descriptor is out of epoll before it is closed.
            if (as<IoSource>(s)->owned)
                safe_close(as<IoSource>(s)->fd);
        },
    .call =
        [](cv_event_source *s) {
            const auto *io = as<IoSource>(s);
            return io->callback(s, io->fd, io->revents, s->userdata);
        },
};

static int io_exit_callback(cv_event_source *s, int, uint32_t, void *userdata) {
    return generic_exit_callback(s, userdata);
}

int cv_event_add_io(cv_event *e, cv_event_source **ret, int fd, uint32_t events, cv_event_io_handler callback,
                    void *userdata) {
    check_loop(e);
    check_return(fd >= 0, -EBADF);
    check_return(!(events & ~ACCEPTED_EVENTS), -EINVAL);
    check_not_finished(e);
    check_origin(e);

    NewSource s(source_new(e, !ret, SOURCE_IO));
    if (!s)
        return -ENOMEM;
    auto *io = as<IoSource>(s.get());
    s->wakeup = WAKEUP_EVENT_SOURCE;
    s->userdata = userdata;
    s->enabled = CV_EVENT_ON;
    io->fd = fd;
    io->events = events;
    io->callback = callback ? callback : io_exit_callback;
    TRY(source_io_register(s.get(), CV_EVENT_ON, events));
    return hand_over(s, ret);
}

int cv_event_source_get_io_fd(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_IO);
    check_origin(s->event);
    return as<IoSource>(s)->fd;
}

int cv_event_source_set_io_fd(cv_event_source *s, int fd) {
    check_return(s, -EINVAL);
    check_return(fd >= 0, -EBADF);
    check_kind(s, SOURCE_IO);
    check_origin(s->event);

    auto *io = as<IoSource>(s);
    if (io->fd == fd)
        return 0;
    const int old_fd = io->fd;
    io->fd = fd;
    // For a source that is offline it is enough to note the number; go_online registers it later.
    if (!s->event || !event_source_is_online(s)) {
        io->registered = false;
        return 0;
    }
    const bool was_registered = io->registered;
    // Epoll doesn't know the new descriptor yet, so it must be added, not modified. The old one is
    // removed after that has worked, so a failure leaves the source as it was.
    io->registered = false;
    const int r = source_io_register(s, s->enabled, io->events);
    if (r < 0) {
        io->fd = old_fd;
        io->registered = was_registered;
        return r;
    }
    (void) epoll_ctl(s->event->epoll_fd, EPOLL_CTL_DEL, old_fd, nullptr);
    return 0;
}

int cv_event_source_get_io_fd_own(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_IO);
    check_origin(s->event);
    return as<IoSource>(s)->owned;
}

int cv_event_source_set_io_fd_own(cv_event_source *s, int own) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_IO);
    check_origin(s->event);
    as<IoSource>(s)->owned = own;
    return 0;
}

int cv_event_source_get_io_events(cv_event_source *s, uint32_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_kind(s, SOURCE_IO);
    check_origin(s->event);
    *ret = as<IoSource>(s)->events;
    return 0;
}

int cv_event_source_set_io_events(cv_event_source *s, uint32_t events) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_IO);
    check_return(!(events & ~ACCEPTED_EVENTS), -EINVAL);
    check_not_finished(s->event);
    check_origin(s->event);

    auto *io = as<IoSource>(s);
    if (io->events == events && !(events & EPOLLET)) // an edge-triggered descriptor is armed anew this way
        return 0;
    // What was reported so far answered the old set of events.
    source_set_pending(s, false);
    if (event_source_is_online(s))
        TRY(source_io_register(s, s->enabled, events));
    io->events = events;
    return 0;
}

int cv_event_source_get_io_revents(cv_event_source *s, uint32_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_kind(s, SOURCE_IO);
    // The stored events have a meaning only until the source is dispatched or reset.
    check_return(s->pending, -ENODATA);
    check_origin(s->event);
    *ret = as<IoSource>(s)->revents;
    return 0;
}

static int call_handler(cv_event_source *s) { return as<HandlerSource>(s)->callback(s, s->userdata); }

const SourceKind defer_kind = {.size = sizeof(HandlerSource), .call = call_handler};

const SourceKind post_kind = {
    .size = sizeof(HandlerSource),
    .disconnect = [](cv_event_source *s) { set_remove(s->event->post_sources, s); },
    .call = call_handler,
};

const SourceKind exit_kind = {
    .size = sizeof(ExitSource),
    .disconnect = [](cv_event_source *s) { prioq_remove(s->event->exit, s, &as<ExitSource>(s)->exit_index); },
    .call = [](cv_event_source *s) { return as<ExitSource>(s)->callback(s, s->userdata); },
};

// Sources that are off come after the enabled ones, whatever their priority: one that is off with
// -10 sorts behind an enabled one with 5. Among equals the lower number goes first.
int exit_prioq_compare(const void *a, const void *b) {
    const auto *x = static_cast<const cv_event_source *>(a), *y = static_cast<const cv_event_source *>(b);
    if ((x->enabled == CV_EVENT_OFF) != (y->enabled == CV_EVENT_OFF))
        return x->enabled == CV_EVENT_OFF ? 1 : -1;
    return compare_values(x->priority, y->priority);
}

int cv_event_add_defer(cv_event *e, cv_event_source **ret, cv_event_handler callback, void *userdata) {
    check_loop(e);
    check_not_finished(e);
    check_origin(e);
    NewSource s(source_new(e, !ret, SOURCE_DEFER));
    if (!s)
        return -ENOMEM;
    as<HandlerSource>(s.get())->callback = callback ? callback : generic_exit_callback;
    s->userdata = userdata;
    s->enabled = CV_EVENT_ONESHOT;
    // No outside event will wake this source, so it is pending from the start.
    source_set_pending(s.get(), true);
    return hand_over(s, ret);
}

int cv_event_add_post(cv_event *e, cv_event_source **ret, cv_event_handler callback, void *userdata) {
    check_loop(e);
    check_not_finished(e);
    check_origin(e);
    NewSource s(source_new(e, !ret, SOURCE_POST));
    if (!s)
        return -ENOMEM;
    as<HandlerSource>(s.get())->callback = callback ? callback : generic_exit_callback;
    s->userdata = userdata;
    s->enabled = CV_EVENT_ON;
    // A post source isn't pending yet; the set is how the loop finds it. The disconnect hook takes
    // it out again.
    TRY(set_ensure_put(&e->post_sources, nullptr, s.get()));
    return hand_over(s, ret);
}

int cv_event_add_exit(cv_event *e, cv_event_source **ret, cv_event_handler callback, void *userdata) {
    check_loop(e);
    check_return(callback, -EINVAL);
    check_not_finished(e);
    check_origin(e);
    TRY(prioq_ensure_allocated(&e->exit, exit_prioq_compare));
    NewSource s(source_new(e, !ret, SOURCE_EXIT));
    if (!s)
        return -ENOMEM;
    auto *exit = as<ExitSource>(s.get());
    exit->callback = callback;
    // 0 would be a valid place in the queue. If prioq_put fails, the disconnect hook must see that
    // the source isn't in there.
    exit->exit_index = PRIOQ_IDX_NULL;
    s->userdata = userdata;
    s->enabled = CV_EVENT_ONESHOT;
    TRY(prioq_put(e->exit, s.get(), &exit->exit_index));
    return hand_over(s, ret);
}
