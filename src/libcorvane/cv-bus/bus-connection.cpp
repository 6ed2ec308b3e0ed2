/*
 * Creates, configures, starts, closes and frees a bus connection and moves it through its states.
 * Settings such as the address are accepted only before cv_bus_start(), which uses given
 * descriptors or tries addresses one after another and then issues the Hello call of a bus client.
 * When authentication is done, bus_start_running() leads to RUNNING directly, or by way of HELLO,
 * where hello_callback() finishes the job. A lost connection goes to CLOSING first, while
 * cv_bus_close() releases queues and descriptors and ends in CLOSED. The object is counted by
 * references, and an id tied to the process keeps forked children from using it.
 */
#include "libcorvane/cv-bus/bus-connection.h"

#include "basic/files/proc-descriptor.h"
#include "basic/log/error-names.h"
#include "basic/process/background-work.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/random/random-source.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-slot.h"

#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Life ----

static uint64_t origin_random;
static void origin_id_initialize() { origin_random = random_u64(); }

// The same for every connection of one process, another one in its forked children.
static uint64_t origin_id_query() {
    // A fork copies both the random number and the fact that it was drawn, so parent and child
    // differ in the process id alone. That is enough for the XOR to give another value.
    static pthread_once_t once = PTHREAD_ONCE_INIT;
    pthread_once(&once, origin_id_initialize);
    return static_cast<uint64_t>(getpid_cached()) ^ origin_random;
}

// True in a forked child, which shares the sockets with its parent and would disturb the parent's
// stream by using them.
bool bus_origin_changed(cv_bus *bus) { return bus->origin_id != origin_id_query(); }

int cv_bus_new(cv_bus **ret) {
    check_return(ret, -EINVAL);
    auto *bus = allocate_zeroed<cv_bus>();
    if (!bus)
        return -ENOMEM;
    bus->n_ref = 1;
    // Zero would be a valid descriptor, so the zeroed memory is not enough here.
    bus->input_fd = bus->output_fd = bus->inotify_fd = -EBADF;
    bus->message_version = 1;
    bus->creds_mask = CV_BUS_CREDS_WELL_KNOWN_NAMES | CV_BUS_CREDS_UNIQUE_NAME;
    bus->accept_fd = true;
    bus->close_on_exit = true;
    bus->origin_id = origin_id_query();
    // Stands for an unknown group list, as opposed to 0 for an empty one.
    bus->n_groups = SIZE_MAX;
    bus->runtime_scope = _RUNTIME_SCOPE_INVALID;
    bus->ucred = {0, UID_INVALID, GID_INVALID};
    bus->with_descriptors = {.interval = USEC_PER_SEC, .burst = 500, .num = 0, .begin = 0};
    // A message that is written in part can then always be queued.
    if (bus->wqueue.make_room() < 0) {
        // Nothing else has been allocated yet, so the plain block is all there is to release.
        free(bus);
        return -ENOMEM;
    }
    *ret = bus;
    return 0;
}

static void stop_transport_process(cv_bus *bus) {
    if (bus->busexec_pid > 0) {
        const pid_t pid = bus->busexec_pid;
        // Cleared before the wait, so that a second call, as in cv_bus_flush_close_unref()
        // followed by cv_bus_close(), can't signal a process id that may have been given to
        // another process.
        bus->busexec_pid = 0;
        (void) sigterm_wait(pid);
    }
}

static void drop_messages(cv_bus *bus, BusQueue *queue) {
    while (queue->size > 0)
        bus_message_unref_queued(queue->take(0), bus);
}

void bus_close_io_fds(cv_bus *bus) {
    // The event sources go before the descriptors they watch.
    cv_event_source_disable_unref(bus->input_io_event_source);
    cv_event_source_disable_unref(bus->output_io_event_source);
    bus->input_io_event_source = bus->output_io_event_source = nullptr;
    // A socket usually serves both directions. Closing its number twice could hit a descriptor
    // opened elsewhere in between.
    if (bus->output_fd != bus->input_fd)
        safe_close(bus->output_fd);
    safe_close(bus->input_fd);
    bus->input_fd = bus->output_fd = -EBADF;
}

void bus_close_inotify_fd(cv_bus *bus) {
    cv_event_source_disable_unref(bus->inotify_event_source);
    bus->inotify_event_source = nullptr;
    bus->inotify_fd = safe_close(bus->inotify_fd);
    // The kernel drops the watches together with the inotify descriptor, so the record of them is
    // of no use any more.
    free(bus->inotify_watches);
    bus->inotify_watches = nullptr;
    bus->n_inotify_watches = 0;
}

// Brings back the values of cv_bus_new(). Runs before every connection attempt too, so that
// nothing learnt from one peer is attributed to the next.
void bus_reset_peer(cv_bus *bus) {
    free(bus->label);
    free(bus->groups);
    bus->label = nullptr;
    bus->groups = nullptr;
    bus->n_groups = SIZE_MAX;
    bus->ucred_valid = false;
    bus->ucred = {0, UID_INVALID, GID_INVALID};
}

// Reached from cv_bus_unref() when the last reference is gone. The order matters: slots are
// disconnected while the tables they are registered in still exist, and messages are dropped
// before the arrays that hold them.
void bus_free(cv_bus *bus) {
    check(!bus->tracks && !bus->track_queue);
    bus->state = BUS_CLOSED;
    cv_bus_detach_event(bus);
    cv_event_unref(bus->exit_event);
    bus_forget_members(bus);
    // The head is read anew each time, since disconnecting takes the slot out of the list. Only
    // floating slots may be left by now.
    while (cv_bus_slot *slot = bus->slots) {
        check(slot->floating);
        bus_slot_disconnect(slot, true);
    }
    // Whoever keeps this connection as a default must not find a dangling pointer there.
    if (bus->default_bus_ptr)
        *bus->default_bus_ptr = nullptr;
    bus_close_io_fds(bus);
    bus_close_inotify_fd(bus);
    bus_reset_parsed_address(bus);
    bus_reset_peer(bus);
    close_received(bus->fds, bus->n_fds);
    bus_forget_senders(bus);
    drop_messages(bus, &bus->rqueue);
    drop_messages(bus, &bus->wqueue);
    for (void *block : {static_cast<void *>(bus->rqueue.messages), static_cast<void *>(bus->wqueue.messages),
                        static_cast<void *>(bus->description), static_cast<void *>(bus->address),
                        static_cast<void *>(bus->unique_name), static_cast<void *>(bus->patch_sender),
                        static_cast<void *>(bus->auth_buffer), static_cast<void *>(bus->fds), bus->rbuffer,
                        static_cast<void *>(bus->ahead_buffer)})
        free(block);
    // With the slots gone, no reply callback, match or object node may remain. An entry left here
    // would mean a slot that was not undone.
    check(hashmap_isempty(bus->reply_callbacks) && prioq_isempty(bus->reply_callbacks_prioq));
    hashmap_free(bus->reply_callbacks);
    prioq_free(bus->reply_callbacks_prioq);
    check(!bus->match_callbacks.child);
    bus_match_free(&bus->match_callbacks);
    check(hashmap_isempty(bus->nodes));
    hashmap_free(bus->nodes);
    hashmap_free(bus->watched_names);
    free(bus);
}

cv_bus *cv_bus_ref(cv_bus *bus) {
    // In a forked child the count stays untouched and the caller gets NULL, so the result has to
    // be checked.
    if (!bus || bus_origin_changed(bus))
        return nullptr;
    check(bus->n_ref > 0);
    ++bus->n_ref;
    return bus;
}

cv_bus *cv_bus_unref(cv_bus *bus) {
    // A forked child frees nothing and closes nothing here. NULL is returned in every case, which
    // lets callers clear their variable in the same statement.
    if (!bus || bus_origin_changed(bus))
        return nullptr;
    check(bus->n_ref > 0);
    if (--bus->n_ref == 0) {
        // What is taken apart now may take and drop references of its own.
        bus->n_ref = UINT32_MAX / 2;
        bus_free(bus);
    }
    return nullptr;
}

// May be called repeatedly. The object itself stays until its references are gone, but it can't be
// started again, as starting requires BUS_UNSET.
void cv_bus_close(cv_bus *bus) {
    if (!bus || bus->state == BUS_CLOSED || bus_origin_changed(bus))
        return;
    stop_transport_process(bus);
    // Set before the teardown, so that a nested call to this function returns at once.
    bus_set_state(bus, BUS_CLOSED);
    cv_bus_detach_event(bus);
    // The queues' messages may hold the last references of others' connections, never of this one.
    bus_drop_turns(bus);
    drop_messages(bus, &bus->rqueue);
    drop_messages(bus, &bus->wqueue);
    bus_close_io_fds(bus);
    bus_close_inotify_fd(bus);
}

cv_bus *cv_bus_close_unref(cv_bus *bus) {
    cv_bus_close(bus);
    return cv_bus_unref(bus);
}

cv_bus *cv_bus_flush_close_unref(cv_bus *bus) {
    if (!bus || bus_origin_changed(bus))
        return nullptr;
    // cv_bus_close() calls this again further down, where it finds no process any more.
    stop_transport_process(bus);
    (void) cv_bus_flush(bus);
    return cv_bus_close_unref(bus);
}

// Not supported: even a valid call gets -EOPNOTSUPP and the connection stays as it is.
int cv_bus_try_close(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    return -EOPNOTSUPP;
}

void close_and_munmap(int fd, void *address, size_t size) {
    // Mappings consist of whole pages: with pages of 4096 bytes a size of 5000 unmaps 8192. A size
    // of 0 means that nothing is mapped, and only the descriptor is closed.
    if (size > 0)
        check(munmap(address, ALIGN_TO(size, page_size())) == 0);
    safe_close(fd);
}

// ---- States ----

void bus_set_state(cv_bus *bus, BusState state) {
    // Indexed by BusState, so the order must follow the enumeration. The assertion notices a wrong
    // count but not a wrong order.
    static constexpr const char *names[] = {"UNSET", "WATCH_BIND", "OPENING", "AUTHENTICATING",
                                            "HELLO", "RUNNING",    "CLOSING", "CLOSED"};
    static_assert(ELEMENTSOF(names) == _BUS_STATE_MAX);
    check(state < _BUS_STATE_MAX);
    if (state == bus->state)
        return;
    log_debug("Bus %s: changing state %s %s %s", or_none(bus->description), names[bus->state],
              special_glyph(GLYPH_RIGHT), names[state]);
    bus->state = state;
}

// Only marks the connection. Queues and descriptors stay until cv_bus_close(), and a connection
// that is no longer open is left alone.
void bus_enter_closing(cv_bus *bus) {
    if (!BUS_IS_OPEN(bus->state))
        return;
    bus_set_state(bus, BUS_CLOSING);
    // The source of the input arms the others. Without it each turn of the loop does a step until all is
    // said.
    if (bus->time_event_source && !bus->input_io_event_source) {
        (void) cv_event_source_set_time(bus->time_event_source, 0);
        (void) cv_event_source_set_enabled(bus->time_event_source, CV_EVENT_ON);
    }
}

// Gives the various errors of a lost connection one shape, -ECONNRESET, and begins the closing.
// Results such as -ENOMEM pass unchanged and leave the state alone.
int bus_note_lost(cv_bus *bus, int r) {
    if (r >= 0 || !ERRNO_IS_DISCONNECT(r))
        return r;
    bus_enter_closing(bus);
    return -ECONNRESET;
}

int bus_seal_synthetic_message(cv_bus *bus, cv_bus_message *m) {
    if (bus->attach_timestamp) {
        // A time that is already set is kept; only missing ones are filled in.
        if (m->realtime == 0)
            m->realtime = now(CLOCK_REALTIME);
        if (m->monotonic == 0)
            m->monotonic = now(CLOCK_MONOTONIC);
    }
    return cv_bus_message_seal(m, BUS_SYNTHETIC_COOKIE, 0);
}

static int synthesize_connected_signal(cv_bus *bus) {
    if (!bus->connected_signal)
        return 0;
    OwnedMessage m;
    TRY(cv_bus_message_new_signal(bus, Out(m), BUS_LOCAL_PATH, BUS_LOCAL_NAME, "Connected"));
    bus_message_set_sender_local(bus, m.get());
    // The signal takes a number from the same counter as received messages, although it never came
    // over the socket.
    m->read_counter = ++bus->read_counter;
    TRY(bus_seal_synthetic_message(bus, m.get()));
    if (bus->rqueue.size >= BUS_QUEUE_MAX)
        return -ENOBUFS;
    // Before whatever waits there already.
    TRY(bus->rqueue.prepend(m.get()));
    // The queue needs a reference of its own, because the one held by m ends with this function.
    // It is taken only after prepend() has succeeded, so a failure leaves nothing to undo.
    bus_message_ref_queued(m.get(), bus);
    return 0;
}

static int hello_callback(cv_bus_message *reply, void *userdata, cv_bus_error *) {
    auto *bus = static_cast<cv_bus *>(userdata);
    // The reply can still arrive after closing has begun.
    check(IN_SET(bus->state, BUS_HELLO, BUS_CLOSING));
    // The lambda gathers every early return of TRY in one place, so that each failure, even one to
    // queue the signal, leads to closing.
    const int r = [&] {
        if (const int error = cv_bus_message_get_errno(reply))
            return -error;
        const char *name;
        TRY(cv_bus_message_read(reply, "s", &name));
        // A bus assigns unique names, which begin with a colon. A well-known name is no acceptable
        // answer to Hello.
        if (!service_name_is_valid(name) || *name != ':')
            return -EBADMSG;
        TRY(free_and_strdup(&bus->unique_name, name));
        // While closing, the name is still stored, but the connection must not return to RUNNING.
        if (bus->state == BUS_HELLO) {
            bus_set_state(bus, BUS_RUNNING);
            TRY(synthesize_connected_signal(bus));
        }
        return 1;
    }();
    if (r < 0)
        bus_enter_closing(bus);
    return r;
}

static int send_hello(cv_bus *bus) {
    // Without a bus at the other end there is nobody to greet, and bus_start_running() goes to
    // RUNNING without waiting.
    if (!bus->bus_client)
        return 0;
    OwnedMessage m;
    TRY(cv_bus_message_new_method_call(bus, Out(m), BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                       "Hello"));
    // No slot is kept by the caller; the connection itself is the userdata through which
    // hello_callback() finds its way back.
    return cv_bus_call_async(bus, nullptr, m.get(), hello_callback, bus, 0);
}

// Where the authentication of both roles ends. The result 1 tells the caller that a step was made.
int bus_start_running(cv_bus *bus) {
    check(bus_is_connecting(bus->state));
    bus_start_call_timeouts(bus);
    if (bus->bus_client) {
        bus_set_state(bus, BUS_HELLO);
        return 1;
    }
    bus_set_state(bus, BUS_RUNNING);
    TRY(synthesize_connected_signal(bus));
    return 1;
}

// ---- Start ----

static int start_fd(cv_bus *bus) {
    if (log_max_level >= LOG_DEBUG) {
        OwnedString input, output;
        (void) fd_get_path(bus->input_fd, Out(input));
        (void) fd_get_path(bus->output_fd, Out(output));
        log_debug("cv-bus: starting bus%s%s on fds %d/%d (%s, %s)...", bus->description ? " " : "",
                  or_empty(bus->description), bus->input_fd, bus->output_fd, input ? input.get() : "???",
                  output ? output.get() : "???");
    }
    // The descriptors come from the caller in whatever mode. Reads and writes must not block the
    // loop, and programs started later must not inherit them. If both are the same, the second
    // round changes nothing.
    for (const int fd : {bus->input_fd, bus->output_fd}) {
        TRY(fd_nonblock(fd, true));
        TRY(fd_cloexec(fd, true));
    }
    struct stat st;
    if (fstat(bus->input_fd, &st) < 0)
        return -errno;
    return bus_socket_take_fd(bus);
}

static int start_address(cv_bus *bus) {
    // Each round first removes what the previous attempt left, then tries the current address and
    // moves on to the next one if that fails. When only the address string is set, the first round
    // has nothing to try and goes straight to parsing.
    for (;;) {
        bus_close_io_fds(bus);
        bus_close_inotify_fd(bus);
        stop_transport_process(bus);
        bus_reset_peer(bus);
        const bool has_address = bus->sockaddr.sa.sa_family != AF_UNSPEC;
        if (bus->exec_path || has_address) {
            // A program to run comes before everything else, then a container, then a plain
            // socket.
            const int r = bus->exec_path                   ? bus_socket_exec(bus)
                          : bus->nspid > 0 || bus->machine ? bus_container_connect_socket(bus)
                                                           : bus_socket_connect(bus);
            if (r >= 0) {
                TRY(bus_attach_io_events(bus));
                TRY(bus_attach_inotify_event(bus));
                return r;
            }
            // Kept as a positive number and overwritten by later failures. If the first address
            // fails with ENOENT and the last with EACCES, the caller gets -EACCES. -ECONNREFUSED
            // is for a list that gave no error at all.
            bus->last_connect_error = -r;
        }
        if (TRY(bus_parse_next_address(bus)) == 0)
            return bus->last_connect_error > 0 ? -bus->last_connect_error : -ECONNREFUSED;
    }
}

int bus_next_address(cv_bus *bus) {
    // Without this, start_address() would try the current address once more instead of parsing the
    // next.
    bus_reset_parsed_address(bus);
    return start_address(bus);
}

int cv_bus_start(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    check_return(bus->state == BUS_UNSET, -EPERM);
    BUS_ORIGIN(bus);
    bus_set_state(bus, BUS_OPENING);
    // A server answers Hello calls and can't be a client of a bus at the same time.
    if (bus->is_server && bus->bus_client)
        return -EINVAL;
    int r;
    // Descriptors set by the caller win over an address or a program.
    if (bus->input_fd >= 0)
        r = start_fd(bus);
    else if (bus->address || bus->sockaddr.sa.sa_family != AF_UNSPEC || bus->exec_path || bus->machine)
        r = start_address(bus);
    else
        return -EINVAL;
    if (r >= 0)
        r = send_hello(bus);
    // A failed start is final: the connection is closed and another attempt needs a new object.
    if (r < 0)
        cv_bus_close(bus);
    return r;
}

// ---- Settings and what they are ----

#define BUS_SETTING(bus)                                                                                     \
    BUS_ARGUMENT(bus);                                                                                       \
    check_return(bus->state == BUS_UNSET, -EPERM);                                                           \
    BUS_ORIGIN(bus)

int cv_bus_set_address(cv_bus *bus, const char *address) {
    BUS_ARGUMENT(bus);
    check_return(bus->state == BUS_UNSET, -EPERM);
    check_return(address, -EINVAL);
    BUS_ORIGIN(bus);
    TRY(free_and_strdup(&bus->address, address));
    return 0;
}

// On success the descriptors belong to the connection, which closes them in bus_close_io_fds().
// The same number may be given for both directions.
int cv_bus_set_fd(cv_bus *bus, int input_fd, int output_fd) {
    BUS_ARGUMENT(bus);
    check_return(bus->state == BUS_UNSET, -EPERM);
    check_return(input_fd >= 0, -EBADF);
    check_return(output_fd >= 0, -EBADF);
    BUS_ORIGIN(bus);
    bus->input_fd = input_fd;
    bus->output_fd = output_fd;
    return 0;
}

int cv_bus_set_exec(cv_bus *bus, const char *path, char *const *argv) {
    BUS_ARGUMENT(bus);
    check_return(bus->state == BUS_UNSET, -EPERM);
    check_return(path, -EINVAL);
    check_return(!strv_is_empty(argv), -EINVAL);
    BUS_ORIGIN(bus);
    // Copied first, so that running out of memory leaves the earlier program and arguments in
    // place.
    OwnedStrings arguments = TRY_NEW(strv_copy(argv));
    TRY(free_and_strdup(&bus->exec_path, path));
    strv_free(bus->exec_argv);
    bus->exec_argv = arguments.release();
    return 0;
}

int cv_bus_set_bus_client(cv_bus *bus, int on) {
    BUS_ARGUMENT(bus);
    check_return(bus->state == BUS_UNSET, -EPERM);
    // On a bus the sender is filled in by the bus, so a sender of one's own excludes this setting.
    // cv_bus_set_sender() has the opposite check.
    check_return(!bus->patch_sender, -EPERM);
    BUS_ORIGIN(bus);
    bus->bus_client = on;
    return 0;
}

int cv_bus_set_server(cv_bus *bus, int on, cv_id128_t server_id) {
    BUS_ARGUMENT(bus);
    // An id may only be given when the server role is switched on; switching it off therefore also
    // clears the id. A client uses the same field for the id it expects.
    check_return(on || !(server_id.qwords[0] | server_id.qwords[1]), -EINVAL);
    check_return(bus->state == BUS_UNSET, -EPERM);
    BUS_ORIGIN(bus);
    bus->is_server = on;
    bus->server_id = server_id;
    return 0;
}

int cv_bus_set_description(cv_bus *bus, const char *description) {
    BUS_SETTING(bus);
    TRY(free_and_strdup(&bus->description, description));
    return 0;
}

// NULL removes the sender again. The state isn't checked, so the name can also change while the
// connection runs.
int cv_bus_set_sender(cv_bus *bus, const char *name) {
    BUS_ARGUMENT(bus);
    check_return(!bus->bus_client, -EPERM);
    check_return(!name || service_name_is_valid(name), -EINVAL);
    TRY(free_and_strdup(&bus->patch_sender, name));
    return 0;
}

int cv_bus_set_exit_on_disconnect(cv_bus *bus, int on) {
    BUS_ARGUMENT(bus);
    bus->exit_on_disconnect = on;
    return bus_exit_now(bus);
}

int cv_bus_negotiate_creds(cv_bus *bus, int on, uint64_t mask) {
    BUS_ARGUMENT(bus);
    check_return(mask <= _CV_BUS_CREDS_ALL, -EINVAL);
    check_return(!IN_SET(bus->state, BUS_CLOSING, BUS_CLOSED), -EPERM);
    BUS_ORIGIN(bus);
    // The two name bits are added back after each change. Switching them off is accepted but has
    // no effect.
    bus->creds_mask = (on ? bus->creds_mask | mask : bus->creds_mask & ~mask) |
                      CV_BUS_CREDS_WELL_KNOWN_NAMES | CV_BUS_CREDS_UNIQUE_NAME;
    return 0;
}

int cv_bus_negotiate_timestamp(cv_bus *bus, int on) {
    BUS_ARGUMENT(bus);
    check_return(!IN_SET(bus->state, BUS_CLOSING, BUS_CLOSED), -EPERM);
    BUS_ORIGIN(bus);
    // Can change while running, and then applies to synthetic messages sealed from now on.
    bus->attach_timestamp = on;
    return 0;
}

int cv_bus_set_allow_interactive_authorization(cv_bus *bus, int on) {
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    bus->allow_interactive_authorization = on;
    return 0;
}

int cv_bus_set_close_on_exit(cv_bus *bus, int on) {
    BUS_ARGUMENT(bus);
    bus->close_on_exit = on;
    return 0;
}

// Settings that are one bit each and can only be changed before the start.
#define SETTER(function, field)                                                                              \
    int function(cv_bus *bus, int on) {                                                                      \
        BUS_SETTING(bus);                                                                                    \
        bus->field = on;                                                                                     \
        return 0;                                                                                            \
    }
// For accept_fd this is only a wish: bus_socket_start_auth() clears it when one of the descriptors
// is no AF_UNIX socket.
SETTER(cv_bus_set_monitor, is_monitor)
SETTER(cv_bus_negotiate_fds, accept_fd)
SETTER(cv_bus_set_anonymous, anonymous_auth)
SETTER(cv_bus_set_trusted, trusted)
SETTER(cv_bus_set_watch_bind, watch_bind)
SETTER(cv_bus_set_connected_signal, connected_signal)
#undef SETTER

#define GETTER(function, field)                                                                              \
    int function(cv_bus *bus) {                                                                              \
        BUS_ARGUMENT(bus);                                                                                   \
        BUS_ORIGIN(bus);                                                                                     \
        return bus->field;                                                                                   \
    }
GETTER(cv_bus_is_bus_client, bus_client)
GETTER(cv_bus_is_server, is_server)
GETTER(cv_bus_is_anonymous, anonymous_auth)
GETTER(cv_bus_is_trusted, trusted)
GETTER(cv_bus_is_monitor, is_monitor)
GETTER(cv_bus_get_allow_interactive_authorization, allow_interactive_authorization)
GETTER(cv_bus_get_watch_bind, watch_bind)
GETTER(cv_bus_get_connected_signal, connected_signal)
#undef GETTER

int cv_bus_get_exit_on_disconnect(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    return bus->exit_on_disconnect;
}

int cv_bus_get_close_on_exit(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    return bus->close_on_exit;
}

int cv_bus_get_creds_mask(cv_bus *bus, uint64_t *ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    *ret = bus->creds_mask;
    return 0;
}

int cv_bus_get_address(cv_bus *bus, const char **ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    // A connection made from descriptors or a program may have no address. The string returned
    // below still belongs to the connection and must not be freed.
    if (!bus->address)
        return -ENODATA;
    *ret = bus->address;
    return 0;
}

int cv_bus_get_fd(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    // One number can't stand for two descriptors. A new connection has -EBADF in both, passes this
    // check and ends with -ENOTCONN below.
    check_return(bus->input_fd == bus->output_fd, -EPERM);
    BUS_ORIGIN(bus);
    if (bus->state == BUS_CLOSED)
        return -ENOTCONN;
    // An open inotify descriptor comes first, as that is where the next event is awaited then.
    if (bus->inotify_fd >= 0)
        return bus->inotify_fd;
    return bus->input_fd >= 0 ? bus->input_fd : -ENOTCONN;
}

int cv_bus_get_sender(cv_bus *bus, const char **ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    if (!bus->patch_sender)
        return -ENODATA;
    *ret = bus->patch_sender;
    return 0;
}

int cv_bus_get_description(cv_bus *bus, const char **ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    // Without a description the name of the scope serves instead, and only when both are missing
    // does the call fail.
    const char *description =
        bus->description ? bus->description : runtime_scope_to_string(bus->runtime_scope);
    if (!description)
        return -ENXIO;
    *ret = description;
    return 0;
}

int cv_bus_get_scope(cv_bus *bus, const char **ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    // cv_bus_new() sets the invalid scope, so this is the answer until a scope has been assigned.
    if (bus->runtime_scope < 0)
        return -ENODATA;
    *ret = runtime_scope_to_string(bus->runtime_scope);
    return 0;
}

// NULL counts as not open and is no error.
int cv_bus_is_open(cv_bus *bus) {
    if (!bus)
        return 0;
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    return BUS_IS_OPEN(bus->state);
}

int cv_bus_is_ready(cv_bus *bus) {
    if (!bus)
        return 0;
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    // Stricter than cv_bus_is_open(): a connection that still authenticates or waits for the Hello
    // reply is not ready.
    return bus->state == BUS_RUNNING;
}

int cv_bus_get_bus_id(cv_bus *bus, cv_id128_t *ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    // A client learns the id from the server's OK line, so the connection has to be up before the
    // field can be relied on. This may therefore fail with a connection error.
    TRY(bus_ensure_running(bus));
    *ret = bus->server_id;
    return 0;
}
