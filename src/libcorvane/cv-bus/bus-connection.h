#pragma once
// The record behind a connection, and what the library's files call of each other on it.
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/collections/priority-queue.h"
#include "basic/io/descriptor.h"
#include "basic/net/socket-address.h"
#include "basic/system/system-facts.h"
#include "basic/text/string-vector.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "libcorvane/cv-bus/bus-match.h"
#include "libcorvane/cv-bus/bus-message.h"
#include "libcorvane/cv-event/event-loop.h"

#include <span>

enum BusState : int {
    BUS_UNSET,
    BUS_WATCH_BIND, // waits for a socket file to appear
    BUS_OPENING,
    BUS_AUTHENTICATING,
    BUS_HELLO,
    BUS_RUNNING,
    BUS_CLOSING,
    BUS_CLOSED,
    _BUS_STATE_MAX,
};
constexpr bool BUS_IS_OPEN(BusState state) { return state > BUS_UNSET && state < BUS_CLOSING; }
constexpr bool bus_is_connecting(BusState state) { return state > BUS_UNSET && state < BUS_HELLO; }

enum BusAuth { BUS_AUTH_NONE, BUS_AUTH_EXTERNAL, BUS_AUTH_ANONYMOUS };

constexpr size_t BUS_QUEUE_MAX = 0x60000;
constexpr usec_t BUS_DEFAULT_TIMEOUT = 25 * USEC_PER_SEC;
constexpr usec_t BUS_AUTH_TIMEOUT = 45 * USEC_PER_SEC;
constexpr uint64_t BUS_MESSAGE_SIZE_MAX = 128 * 1024 * 1024;
constexpr size_t BUS_AUTH_SIZE_MAX = 64 * 1024;
constexpr size_t BUS_PENDING_FDS_MAX = 1024;

// Messages in the order in which they came. Taking the first one costs the same however many wait.
struct BusQueue {
    cv_bus_message **messages;
    size_t begin, size;

    cv_bus_message *&operator[](size_t i) { return messages[begin + i]; }
    [[nodiscard]] int make_room();
    void append(cv_bus_message *m) { messages[begin + size++] = m; } // after make_room()
    [[nodiscard]] int prepend(cv_bus_message *m);
    cv_bus_message *take(size_t i);
};

struct BusNode;
struct BusReplyCallback;
struct BusFilterCallback;
struct BusUser;

struct cv_bus {
    unsigned n_ref;
    uint64_t origin_id; // tells a copy in a forked child
    char *description;
    cv_bus **default_bus_ptr; // the thread's place for a shared connection that this one fills
    pid_t tid;

    BusState state;
    int input_fd, output_fd;
    int inotify_fd;
    int *inotify_watches;
    size_t n_inotify_watches;
    char *address;
    size_t address_index; // where the alternative after the present one begins
    int last_connect_error;
    sockaddr_union sockaddr;
    socklen_t sockaddr_size;
    char *exec_path, **exec_argv;
    pid_t busexec_pid;
    char *machine;
    pid_t nspid;
    cv_id128_t server_id;

    bool is_local : 1, bus_client : 1, is_server : 1, anonymous_auth : 1, trusted : 1, is_monitor : 1;
    bool accept_fd : 1, can_fds : 1, prefer_readv : 1, prefer_writev : 1;
    bool watch_bind : 1, attach_timestamp : 1, connected_signal : 1, allow_interactive_authorization : 1;
    bool exit_on_disconnect : 1, exit_triggered : 1, exited : 1, close_on_exit : 1;
    bool filter_callbacks_modified : 1, match_callbacks_modified : 1;
    bool takes_turns : 1;   // many users call, and none may keep the others waiting
    bool escapes_texts : 1; // one that isn't UTF-8 doesn't make the whole message fail
    uint64_t creds_mask;
    RuntimeScope runtime_scope;
    usec_t method_call_timeout;
    char *patch_sender;
    int message_version;
    char message_endian;

    BusAuth auth;
    iovec auth_iovec[3];
    unsigned auth_index;
    char *auth_buffer;
    size_t auth_rbegin;
    usec_t auth_timeout;

    struct ucred ucred; // what the kernel says about the other end
    bool ucred_valid;
    char *label;
    gid_t *groups;
    size_t n_groups;
    sockaddr_union sockaddr_peer;
    socklen_t sockaddr_size_peer;
    char *unique_name;

    void *rbuffer;
    size_t rbuffer_size;
    char *ahead_buffer; // with takes_turns: small messages that are read at once
    std::span<const char> ahead;
    RateLimit with_descriptors; // messages whose descriptors are taken
    int *fds;
    size_t n_fds;
    BusQueue rqueue, wqueue;
    size_t windex; // how much of the first message in wqueue is written
    uint64_t cookie, read_counter;

    OrderedHashmap *senders; // with takes_turns: name → BusSender
    BusUser *turns;          // whose calls wait, the next one first
    size_t received;         // bytes, in this turn
    usec_t sorted_until;

    OrderedHashmap *reply_callbacks; // by cookie
    Prioq *reply_callbacks_prioq;    // those with a timeout

    BusFilterCallback *filter_callbacks;
    BusMatchNode match_callbacks;
    Hashmap *nodes;
    Hashmap *vtable_methods, *vtable_properties;
    uint64_t nodes_changes; // how often a registration came or went
    size_t longest_node_path;

    unsigned iteration_counter; // one for each message
    cv_bus_message *current_message;
    cv_bus_slot *current_slot;
    cv_bus_message_handler current_handler;
    void *current_userdata;
    cv_bus_slot *slots;
    cv_bus_track *tracks, *track_queue;
    Hashmap *watched_names;  // that tracks hold: name → NameWatch
    bool read_before_tracks; // a track that waits again lets messages through first

    cv_event *event;
    cv_event *exit_event; // the loop that was attached until the connection broke
    int64_t event_priority;
    usec_t rests_until; // memory was short
    cv_event_source *input_io_event_source, *output_io_event_source, *time_event_source, *quit_event_source,
        *inotify_event_source;
};

CV_API_BEGIN
void bus_set_state(cv_bus *bus, BusState state);
void bus_enter_closing(cv_bus *bus);
int bus_next_address(cv_bus *bus);
int bus_flush_within(cv_bus *bus, usec_t most); // -ETIMEDOUT: the other side doesn't read
int bus_start_running(cv_bus *bus);
cv_bus *bus_resolve(cv_bus *bus);
bool bus_origin_changed(cv_bus *bus);
void close_and_munmap(int fd, void *address, size_t size);
int bus_seal_synthetic_message(cv_bus *bus, cv_bus_message *m);

int bus_parse_next_address(cv_bus *bus); // 0: the list is at its end
void bus_reset_parsed_address(cv_bus *bus);
int bus_set_address_system(cv_bus *bus);
int bus_set_address_user(cv_bus *bus);
int bus_set_address_system_remote(cv_bus *bus, const char *host);
int bus_set_address_machine(cv_bus *bus, RuntimeScope scope, const char *user_and_machine);

int bus_socket_take_fd(cv_bus *bus);
int bus_socket_setup(cv_bus *bus);
int bus_socket_start_auth(cv_bus *bus);
int bus_socket_process_authenticating(cv_bus *bus);
bool bus_socket_auth_needs_write(cv_bus *bus);
int bus_socket_write_message(cv_bus *bus, cv_bus_message *m, size_t *index);
int bus_socket_read_message(cv_bus *bus);
int bus_socket_connect(cv_bus *bus);
int bus_socket_exec(cv_bus *bus);
int bus_socket_inotify_setup(cv_bus *bus);
int bus_socket_process_opening(cv_bus *bus);
int bus_socket_process_watch_bind(cv_bus *bus);
int bus_container_connect_socket(cv_bus *bus);

int bus_rqueue_make_room(cv_bus *bus);
int bus_seal_message(cv_bus *bus, cv_bus_message *m, usec_t timeout);
int bus_ensure_running(cv_bus *bus);
int bus_handle_again(cv_bus_message *call); // that was handled before, without an answer
// For handlers whose work takes long: the function does some milliseconds of it, and returns 0 as long as
// there is more, which it does when the user has his next turn. The work belongs to the message.
int bus_work_in_parts(cv_bus_message *call, cv_bus_message_handler do_part, void *work,
                      void (*free_work)(void *work), cv_bus_error *error);
int bus_attach_io_events(cv_bus *bus);
int bus_attach_inotify_event(cv_bus *bus);
CV_API_END

void bus_free(cv_bus *bus);
void bus_close_io_fds(cv_bus *bus);
void bus_close_inotify_fd(cv_bus *bus);
void bus_reset_peer(cv_bus *bus); // what is known about it
int bus_exit_now(cv_bus *bus);
int bus_poll(cv_bus *bus, bool need_more, usec_t timeout);
int bus_dispatch_wqueue(cv_bus *bus);
// -ECONNRESET for the errors that mean a lost connection, which then starts closing.
int bus_note_lost(cv_bus *bus, int r);
void bus_log_message(const char *what, const char *gap, cv_bus_message *m);

// Where users take turns.
void bus_queue_received(cv_bus *bus, cv_bus_message *m); // after bus_rqueue_make_room()
bool bus_has_turn(const cv_bus *bus);
cv_bus_message *bus_take_turn(cv_bus *bus); // NULL: nobody has one
int bus_wait_for_next_turn(cv_bus_message *call);
void bus_drop_turns(cv_bus *bus);
void bus_forget_senders(cv_bus *bus);
int bus_read_connection_creds(cv_bus_message *reply, cv_bus_creds **ret);

// How a pending call ends.
int bus_end_timed_out_call(cv_bus *bus);
int bus_end_terminated_call(cv_bus *bus);
int bus_process_reply(cv_bus *bus, cv_bus_message *m);
usec_t bus_next_call_timeout(cv_bus *bus); // USEC_INFINITY: none
void bus_start_call_timeouts(cv_bus *bus);

template <auto do_part, typename Work>
int bus_work_in_parts(cv_bus_message *call, Work work, cv_bus_error *error) {
    Work *kept = make_object(static_cast<Work &&>(work));
    return !kept ? -ENOMEM
                 : bus_work_in_parts(
                       call,
                       [](cv_bus_message *m, void *rest, cv_bus_error *e) {
                           return do_part(m, *static_cast<Work *>(rest), e);
                       },
                       kept, [](void *rest) { destroy_object(static_cast<Work *>(rest)); }, error);
}

// Marks who is at work while a callback runs.
class BusCurrentSlot {
public:
    BusCurrentSlot(cv_bus *bus, cv_bus_slot *slot, void *userdata, cv_bus_message_handler handler = nullptr)
        : bus_(bus), slot_(bus->current_slot), userdata_(bus->current_userdata),
          handler_(bus->current_handler), keep_(cv_bus_slot_ref(slot)) {
        bus->current_slot = slot;
        bus->current_userdata = userdata;
        bus->current_handler = handler;
    }
    BusCurrentSlot(const BusCurrentSlot &) = delete;
    ~BusCurrentSlot() {
        bus_->current_slot = slot_;
        bus_->current_userdata = userdata_;
        bus_->current_handler = handler_;
    }

private:
    cv_bus *bus_;
    cv_bus_slot *slot_; // of an outer call
    void *userdata_;
    cv_bus_message_handler handler_;
    OwnedSlot keep_;
};

// Calls a handler as the one at work.
int bus_call_handler(cv_bus *bus, cv_bus_slot *slot, cv_bus_message_handler handler, cv_bus_message *m,
                     cv_bus_error *error);

// The checks at the beginning of a public call: which connection is meant, and is it this process's own?
#define BUS_ARGUMENT(bus)                                                                                    \
    check_return(bus, -EINVAL);                                                                              \
    bus = bus_resolve(bus);                                                                                  \
    check_return(bus, -ENOPKG)
#define BUS_ORIGIN(bus) check_return(!bus_origin_changed(bus), -ECHILD)
