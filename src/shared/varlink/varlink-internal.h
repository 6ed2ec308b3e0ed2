#pragma once
// The records of a connection and of a server, and what the sources of this folder share.
#include "basic/collections/linked-list.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/time/time-units.h"
#include "libcorvane/cv-event/event-loop.h"
#include "shared/json/json-value.h"
#include "shared/varlink/varlink-link.h"
#include "shared/varlink/varlink-listen.h"

#include <stdarg.h>
#include <sys/socket.h>

struct Hashmap;
struct VarlinkSymbol;

constexpr usec_t VARLINK_DEFAULT_TIMEOUT_USEC = 45 * USEC_PER_SEC;
constexpr size_t VARLINK_BUFFER_MAX = size_t{16} << 20;
constexpr size_t VARLINK_KEPT_MAX = size_t{4} << 20;   // larger buffers are freed when they are empty
constexpr size_t VARLINK_READ_SIZE = size_t{64} << 10; // how much room one read gets at most
constexpr size_t VARLINK_FDS_MAX = 16 << 10;

enum VarlinkState : int {
    VARLINK_IDLE_CLIENT,
    VARLINK_AWAITING_REPLY,
    VARLINK_AWAITING_REPLY_MORE,
    VARLINK_CALLING, // a synchronous call waits
    VARLINK_CALLED,
    VARLINK_PROCESSING_REPLY,

    VARLINK_IDLE_SERVER,
    VARLINK_PROCESSING_METHOD,
    VARLINK_PROCESSING_METHOD_MORE,
    VARLINK_PROCESSING_METHOD_ONEWAY,
    VARLINK_PROCESSED_METHOD, // answered while the callback still runs
    VARLINK_PENDING_METHOD,   // the callback returned, the answer comes later
    VARLINK_PENDING_METHOD_MORE,

    // Connections in the states below are past use.
    VARLINK_PENDING_DISCONNECT,
    VARLINK_PENDING_TIMEOUT,
    VARLINK_PROCESSING_DISCONNECT,
    VARLINK_PROCESSING_TIMEOUT,
    VARLINK_PROCESSING_FAILURE,
    VARLINK_DISCONNECTED,
    _VARLINK_STATE_MAX,
    _VARLINK_STATE_INVALID = -EINVAL,
};

constexpr bool is_alive(VarlinkState state) { return state >= 0 && state < VARLINK_PENDING_DISCONNECT; }
constexpr bool awaits_reply(VarlinkState state) {
    return IN_SET(state, VARLINK_AWAITING_REPLY, VARLINK_AWAITING_REPLY_MORE, VARLINK_CALLING);
}
constexpr bool reads_messages(VarlinkState state) {
    return awaits_reply(state) || state == VARLINK_IDLE_SERVER;
}

// Bytes that came in or wait to go out. The block is reused; what was used up leaves a gap at its start.
struct VarlinkBuffer {
    char *bytes = nullptr;
    size_t index = 0, size = 0;
    bool sensitive = false; // nothing stays in memory after use

    char *begin() const { return bytes + index; }
    char *end() const { return begin() + size; }
    size_t room() const;
    int make_room(size_t n); // behind the data
    void drop(size_t n);     // from the start of the data
    void close_gap();
    void free();
};

struct VarlinkFds {
    int *fds = nullptr;
    size_t n = 0;

    void close() {
        close_many(fds, n);
        n = 0;
    }
    void free();
};

struct VarlinkJsonQueueItem {
    ListLinks<VarlinkJsonQueueItem> links;
    JsonVariant *data;
    size_t n_fds;
    int fds[0];
};

// What a connection that a server accepted does besides; a client has none of it.
struct VarlinkServerSide {
    int (*dispatch_method)(Varlink *link);
    void (*detach)(Varlink *link);
};

struct Varlink {
    unsigned n_ref = 1;
    VarlinkServer *server = nullptr;
    const VarlinkServerSide *server_side = nullptr;
    ListLinks<Varlink> connections; // of the server

    VarlinkState state = _VARLINK_STATE_INVALID;
    bool connect_in_progress = false;
    unsigned n_pending = 0; // calls without their final reply

    int fd = -EBADF;
    int socket_family = -1; // AF_UNSPEC: no socket, -1: not known yet
    VarlinkBuffer input, output;
    size_t input_unscanned = 0; // the last bytes of the input, in which nobody looked for a NUL yet
    char *input_control_buffer = nullptr;
    VarlinkFds input_fds;  // of the current message
    VarlinkFds output_fds; // go with the next bytes
    VarlinkFds pushed_fds; // for the next message
    VarlinkJsonQueueItem *output_queue = nullptr, *output_queue_tail = nullptr;

    VarlinkReply reply_callback = nullptr;
    JsonVariant *current = nullptr; // the message being handled
    const VarlinkSymbol *current_method = nullptr;

    struct ucred peer_creds = {0, static_cast<uid_t>(-1), static_cast<gid_t>(-1)};
    bool peer_creds_acquired = false;
    bool write_disconnected = false;
    bool read_disconnected = false;
    bool use_read_write = false; // no socket: recv() and send() don't work
    bool got_pollhup = false;
    bool allow_fd_passing_input = false;
    bool allow_fd_passing_output = false;

    usec_t timestamp = USEC_INFINITY; // the reply timeout counts from here
    usec_t timeout = VARLINK_DEFAULT_TIMEOUT_USEC;

    void *userdata = nullptr;
    char *description = nullptr;
    cv_event *event = nullptr;
    cv_event_source *io_event_source = nullptr;
    cv_event_source *time_event_source = nullptr;
    cv_event_source *quit_event_source = nullptr;
    cv_event_source *defer_event_source = nullptr;
    pid_t child_pid = 0;
};

struct VarlinkServerSocket {
    VarlinkServer *server = nullptr;
    int fd = -EBADF;
    char *address = nullptr;
    cv_event_source *event_source = nullptr;
    ListLinks<VarlinkServerSocket> links;
};

struct VarlinkServer {
    unsigned n_ref = 1;
    VarlinkServerFlags flags = {};
    VarlinkServerSocket *sockets = nullptr;
    Hashmap *methods = nullptr;
    Hashmap *interfaces = nullptr;
    Hashmap *symbols = nullptr; // methods and errors by their full names
    VarlinkConnect on_connect = nullptr;
    VarlinkDisconnect on_disconnect = nullptr;
    cv_event *event = nullptr;
    int64_t event_priority = 0;

    Varlink *connections = nullptr;
    unsigned n_connections = 0;
    Hashmap *connections_by_uid = nullptr; // UID + 1 to how many
    void *userdata = nullptr;
    char *description = nullptr;
    usec_t flush_deadline = USEC_INFINITY; // for all connections, when the loop ends
    unsigned connections_max = 0;
    unsigned connections_per_uid_max = 0;
    unsigned connections_per_other_max = 0; // above 0: the one before is only root's
    size_t call_size_max = VARLINK_BUFFER_MAX;
    bool exit_on_idle = false;
};

constexpr const char *varlink_name(const Varlink *link) {
    return link->description ? link->description : "varlink";
}
constexpr const char *varlink_name(const VarlinkServer *server) {
    return server->description ? server->description : "varlink";
}

// For connections and servers, whose description comes first.
#define varlink_log(link, format, ...) log_debug("%s: " format, varlink_name(link) __VA_OPT__(, ) __VA_ARGS__)
#define varlink_log_errno(link, error, format, ...)                                                          \
    log_debug_errno(error, "%s: " format, varlink_name(link) __VA_OPT__(, ) __VA_ARGS__)

int varlink_new(Varlink **ret);
void varlink_set_state(Varlink *link, VarlinkState state);
void varlink_clear_current(Varlink *link);
int varlink_acquire_ucred(Varlink *link);
void varlink_dispatch_local_error(Varlink *link, const char *error_id);

int varlink_dispatch_method(Varlink *link); // the server's step of varlink_process()

// The transfer steps of varlink_process().
int varlink_write(Varlink *link);
int varlink_read(Varlink *link);
int varlink_parse_message(Varlink *link);
int varlink_enqueue_json(Varlink *link, JsonVariant *message);
void varlink_clear_transfers(Varlink *link);
inline bool has_output(const Varlink *link) { return link->output.size > 0 || link->output_queue; }

// Absent parameters become an empty object; anything but an object is refused.
int varlink_sanitize_parameters(const Varlink *link, JsonVariant **v);
int varlink_build_parameters(const Varlink *link, JsonVariant **ret, va_list items);

// For functions that take a json_build() list as their last arguments: declares `parameters` with what it
// builds.
#define PARAMETERS_BEHIND(link, last_argument)                                                               \
    OwnedJson parameters;                                                                                    \
    {                                                                                                        \
        va_list items;                                                                                       \
        va_start(items, last_argument);                                                                      \
        const int built = varlink_build_parameters(link, Out(parameters), items);                            \
        va_end(items);                                                                                       \
        if (built < 0)                                                                                       \
            return built;                                                                                    \
    }
