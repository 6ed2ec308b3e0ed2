/*
 * Declares what a program calls to use the bus, around types that it mostly knows as pointers. A
 * message is created, filled value by value and sent; what arrives passes through cv_bus_process
 * to the handlers registered on the connection, which read the values in the same sequence and may
 * reply. The async calls take a handler for the answer instead of waiting for it, and the everyday
 * calls put several steps into one. At the end some of the types get an owner that releases them,
 * which for a connection means flush and close as well.
 */
#pragma once
// D-Bus: connections to a message broker or straight to a peer, the messages on them, and what a program
// publishes or watches there.
//
//     Owned<cv_bus, cv_bus_flush_close_unref> bus;
//     TRY(cv_bus_open_system(Out(bus)));
//     TRY(cv_bus_call_method(bus.get(), "org.example.Door", "/door", "org.example.Door", "Open", &error,
//     nullptr, "u", 3));
//
// Results are 1 or 0 on success and negative errno values on failure. Every call that takes a connection also
// takes one of the CV_BUS_DEFAULT values. A slot stands for one registration: it ends when its owner releases
// the slot. Who passes no place for a slot leaves it to the connection.
#include "basic/identifier-type.h"
#include "basic/io/io-vectors.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"
#include "libcorvane/cv-bus/bus-creds.h"
#include "libcorvane/cv-bus/bus-error.h"

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/types.h>

struct cv_bus;
struct cv_bus_message;
struct cv_bus_slot;
struct cv_bus_track;
// Programs fill in this one themselves, so its layout in cv-bus-vtable.h can't change freely; a
// static_assert there holds it at 56 bytes. A pointer is enough here, and that header includes
// this one.
struct cv_bus_vtable;
struct cv_event;
struct iovec;

// The connections that the calling thread shares: to the bus that started the program, the user's and the
// system's.
#define CV_BUS_DEFAULT (reinterpret_cast<cv_bus *>(1))
// A small number in place of an address: it must not be dereferenced, and code that is given a
// connection has to replace it by a real one before it touches a field. A reinterpret_cast is no
// constant expression, so these can't be constexpr variables.
#define CV_BUS_DEFAULT_USER (reinterpret_cast<cv_bus *>(2))
#define CV_BUS_DEFAULT_SYSTEM (reinterpret_cast<cv_bus *>(3))

// The numbers are those of the type byte in a D-Bus header: call 1, return 2, error 3, signal 4,
// and 0 is invalid. The order must therefore stay. The MAX value is 5, one past the last type.
enum : uint8_t {
    _CV_BUS_MESSAGE_TYPE_INVALID,
    CV_BUS_MESSAGE_METHOD_CALL,
    CV_BUS_MESSAGE_METHOD_RETURN,
    CV_BUS_MESSAGE_METHOD_ERROR,
    CV_BUS_MESSAGE_SIGNAL,
    _CV_BUS_MESSAGE_TYPE_MAX,
};

// Not the bits of the protocol's RequestName: there 1 allows replacement, 2 replaces and 4 means
// "do not queue", while here 1 replaces, 2 allows replacement and 4 asks to be queued. A value of
// this enum can't go to the broker unchanged.
enum : uint64_t {
    CV_BUS_NAME_REPLACE_EXISTING = 1 << 0,
    CV_BUS_NAME_ALLOW_REPLACEMENT = 1 << 1,
    CV_BUS_NAME_QUEUE = 1 << 2,
};

// The flags can be combined: both together are 3, which is also the mask of those known. A new
// flag has to join the mask, so that a test against it still tells known bits from others.
enum : uint64_t {
    CV_BUS_MESSAGE_DUMP_WITH_HEADER = 1 << 0,
    CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY = 1 << 1,
    _CV_BUS_MESSAGE_DUMP_KNOWN_FLAGS = CV_BUS_MESSAGE_DUMP_WITH_HEADER | CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY,
};

// Negative: the call failed (a filled error says so, too). 0: not handled, others may look at the message.
// Above 0: handled.
typedef int (*cv_bus_message_handler)(cv_bus_message *m, void *userdata, cv_bus_error *error);
// The value itself goes into reply, appended with the property's signature; the result carries
// only success or failure. A table entry without a getter stands for a plain field at an offset,
// so a getter is for values that must be computed or converted.
typedef int (*cv_bus_property_getter)(cv_bus *bus, const char *path, const char *interface,
                                      const char *property, cv_bus_message *reply, void *userdata,
                                      cv_bus_error *error);
typedef int (*cv_bus_property_setter)(cv_bus *bus, const char *path, const char *interface,
                                      const char *property, cv_bus_message *value, void *userdata,
                                      cv_bus_error *error);
// 1 and the object's own user data, or 0 when there is no such object.
typedef int (*cv_bus_object_finder)(cv_bus *bus, const char *path, const char *interface, void *userdata,
                                    void **ret_found, cv_bus_error *error);
typedef int (*cv_bus_node_enumerator)(cv_bus *bus, const char *path, void *userdata, char ***ret_paths,
                                      cv_bus_error *error);
typedef int (*cv_bus_track_handler)(cv_bus_track *track, void *userdata);
// Gets the user data and nothing else, so what has to be released must be reachable from it.
// on_answer_done in bus-turns.cpp gets the call, and finds in it the connection that it needs to
// give up the queued reference.
typedef void (*cv_bus_destroy_handler)(void *userdata);

CV_API_BEGIN
// ---- Connections ----

int cv_bus_default(cv_bus **ret);
int cv_bus_default_user(cv_bus **ret);
int cv_bus_default_system(cv_bus **ret);
void cv_bus_default_flush_close(void);

int cv_bus_open(cv_bus **ret);
int cv_bus_open_with_description(cv_bus **ret, const char *description);
int cv_bus_open_user(cv_bus **ret);
int cv_bus_open_user_with_description(cv_bus **ret, const char *description);
int cv_bus_open_system(cv_bus **ret);
int cv_bus_open_system_with_description(cv_bus **ret, const char *description);
int cv_bus_open_system_remote(cv_bus **ret, const char *host);
int cv_bus_open_user_machine(cv_bus **ret, const char *user_and_machine);
int cv_bus_open_system_machine(cv_bus **ret, const char *user_and_machine);

// By hand: a new connection, its settings, then the start.
int cv_bus_new(cv_bus **ret);
int cv_bus_set_address(cv_bus *bus, const char *address);
int cv_bus_set_fd(cv_bus *bus, int input_fd, int output_fd);
// argv comes without a length, so a null pointer has to end it, as with execv.
int cv_bus_set_exec(cv_bus *bus, const char *path, char *const *argv);
// At a broker the first message has to be the Hello call, whose answer brings the unique name. A
// direct peer has no such call, so the two kinds of connection must be told apart.
int cv_bus_set_bus_client(cv_bus *bus, int on);
// In the D-Bus handshake the server sends its id with the OK line, so this role needs an id as
// well.
int cv_bus_set_server(cv_bus *bus, int on, cv_id128_t server_id);
int cv_bus_set_anonymous(cv_bus *bus, int on);
int cv_bus_set_trusted(cv_bus *bus, int on);
int cv_bus_set_monitor(cv_bus *bus, int on);
int cv_bus_set_description(cv_bus *bus, const char *description);
int cv_bus_set_sender(cv_bus *bus, const char *name);
int cv_bus_set_allow_interactive_authorization(cv_bus *bus, int on);
int cv_bus_set_exit_on_disconnect(cv_bus *bus, int on);
int cv_bus_set_close_on_exit(cv_bus *bus, int on);
int cv_bus_set_watch_bind(cv_bus *bus, int on);
int cv_bus_set_connected_signal(cv_bus *bus, int on);
// Passing descriptors is agreed on in the handshake, so this belongs before cv_bus_start. In the
// body a value of type 'h' is only a 4-byte index; the descriptors themselves travel beside the
// data on a Unix socket.
int cv_bus_negotiate_fds(cv_bus *bus, int on);
int cv_bus_negotiate_timestamp(cv_bus *bus, int on);
int cv_bus_negotiate_creds(cv_bus *bus, int on, uint64_t mask);
int cv_bus_start(cv_bus *bus);

cv_bus *cv_bus_ref(cv_bus *bus);
cv_bus *cv_bus_unref(cv_bus *bus);
void cv_bus_close(cv_bus *bus);
int cv_bus_try_close(cv_bus *bus);
cv_bus *cv_bus_close_unref(cv_bus *bus);
// OwnedBus uses this one, so leaving its scope closes the connection even when others still hold
// references. Code that merely shares a connection needs cv_bus_unref instead.
cv_bus *cv_bus_flush_close_unref(cv_bus *bus);

int cv_bus_is_open(cv_bus *bus);
int cv_bus_is_ready(cv_bus *bus);
int cv_bus_is_bus_client(cv_bus *bus);
int cv_bus_is_server(cv_bus *bus);
int cv_bus_is_anonymous(cv_bus *bus);
int cv_bus_is_trusted(cv_bus *bus);
int cv_bus_is_monitor(cv_bus *bus);
int cv_bus_can_send(cv_bus *bus, char type);
int cv_bus_get_address(cv_bus *bus, const char **ret);
int cv_bus_get_fd(cv_bus *bus);
int cv_bus_get_bus_id(cv_bus *bus, cv_id128_t *ret);
int cv_bus_get_scope(cv_bus *bus, const char **ret);
int cv_bus_get_tid(cv_bus *bus, pid_t *ret);
int cv_bus_get_description(cv_bus *bus, const char **ret);
int cv_bus_get_sender(cv_bus *bus, const char **ret);
int cv_bus_get_creds_mask(cv_bus *bus, uint64_t *ret);
int cv_bus_get_allow_interactive_authorization(cv_bus *bus);
int cv_bus_get_exit_on_disconnect(cv_bus *bus);
int cv_bus_get_close_on_exit(cv_bus *bus);
int cv_bus_get_watch_bind(cv_bus *bus);
int cv_bus_get_connected_signal(cv_bus *bus);
int cv_bus_get_method_call_timeout(cv_bus *bus, uint64_t *ret_usec);
int cv_bus_set_method_call_timeout(cv_bus *bus, uint64_t usec);
int cv_bus_get_n_queued_read(cv_bus *bus, uint64_t *ret);
// A write queue that keeps growing means that the other side takes messages more slowly than they
// are sent. bus-turns.cpp heeds wqueue for this reason: nobody gets a turn while it holds
// anything, and once it has 1000 messages refused calls get no answer.
int cv_bus_get_n_queued_write(cv_bus *bus, uint64_t *ret);

// ---- Work ----

int cv_bus_attach_event(cv_bus *bus, cv_event *event, int64_t priority);
int cv_bus_detach_event(cv_bus *bus);
cv_event *cv_bus_get_event(cv_bus *bus);

// Without an event loop: process while it returns above 0, wait when it returns 0.
int cv_bus_process(cv_bus *bus, cv_bus_message **ret);
int cv_bus_process_priority(cv_bus *bus, int64_t priority, cv_bus_message **ret);
int cv_bus_wait(cv_bus *bus, uint64_t timeout_usec);
int cv_bus_flush(cv_bus *bus);
// For a loop of one's own, together with cv_bus_get_fd and cv_bus_get_timeout. Poll only after
// cv_bus_process has returned 0: messages that were already read into memory don't make the
// descriptor readable again.
int cv_bus_get_events(cv_bus *bus);
int cv_bus_get_timeout(cv_bus *bus, uint64_t *ret_usec);

// What is being handled right now.
cv_bus_slot *cv_bus_get_current_slot(cv_bus *bus);
cv_bus_message *cv_bus_get_current_message(cv_bus *bus);
cv_bus_message_handler cv_bus_get_current_handler(cv_bus *bus);
void *cv_bus_get_current_userdata(cv_bus *bus);

// The cookie is the serial number of the message, which an answer repeats as its reply cookie. Ask
// for it when the answer is to be recognised by hand; the calls below that take a reply or a
// callback do the matching themselves.
int cv_bus_send(cv_bus *bus, cv_bus_message *m, uint64_t *ret_cookie);
int cv_bus_send_to(cv_bus *bus, cv_bus_message *m, const char *destination, uint64_t *ret_cookie);
// The caller stands still until the outcome is there. bus-turns.cpp uses the async forms towards
// the broker, so calls of other users go on while a question is open.
int cv_bus_call(cv_bus *bus, cv_bus_message *m, uint64_t usec, cv_bus_error *error,
                cv_bus_message **ret_reply);
// Failures reach the callback as messages, too, so it has to look at cv_bus_message_get_errno
// before it reads values. on_sender_known does so and asks again after -ETIMEDOUT; ask_who gives
// its attempts 2, 4, 8 and 16 seconds in usec. Without a place for the slot the caller has nothing
// to cancel with, so userdata must live until the callback has run.
int cv_bus_call_async(cv_bus *bus, cv_bus_slot **ret_slot, cv_bus_message *m, cv_bus_message_handler callback,
                      void *userdata, uint64_t usec);
int cv_bus_enqueue_for_read(cv_bus *bus, cv_bus_message *m);

int cv_bus_add_filter(cv_bus *bus, cv_bus_slot **ret_slot, cv_bus_message_handler callback, void *userdata);
int cv_bus_add_match(cv_bus *bus, cv_bus_slot **ret_slot, const char *match, cv_bus_message_handler callback,
                     void *userdata);
// Adding a match is itself a call to the broker. install_callback gets the answer to it, callback
// the messages that match later. Signals sent before the broker knows the rule are not delivered
// for it, so a program that also reads the present state should read it after the installation.
int cv_bus_add_match_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *match,
                           cv_bus_message_handler callback, cv_bus_message_handler install_callback,
                           void *userdata);
// Spares writing the rule: sender org.example.Door, path /door, the same interface and member
// Opened amount to
// type='signal',sender='org.example.Door',path='/door',interface='org.example.Door',member='Opened'.
int cv_bus_match_signal(cv_bus *bus, cv_bus_slot **ret_slot, const char *sender, const char *path,
                        const char *interface, const char *member, cv_bus_message_handler callback,
                        void *userdata);
int cv_bus_match_signal_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *sender, const char *path,
                              const char *interface, const char *member, cv_bus_message_handler callback,
                              cv_bus_message_handler install_callback, void *userdata);

// ---- Slots ----

cv_bus_slot *cv_bus_slot_ref(cv_bus_slot *slot);
cv_bus_slot *cv_bus_slot_unref(cv_bus_slot *slot);
cv_bus *cv_bus_slot_get_bus(cv_bus_slot *slot);
void *cv_bus_slot_get_userdata(cv_bus_slot *slot);
void *cv_bus_slot_set_userdata(cv_bus_slot *slot, void *userdata);
// Tied to the end of the slot and not to an answer, so it is the place to release what userdata
// holds. ask_whether_gone first takes the reference that the callback will give up and then sets
// the callback; the other way round a slot that ended early would release too much.
int cv_bus_slot_set_destroy_callback(cv_bus_slot *slot, cv_bus_destroy_handler callback);
int cv_bus_slot_get_destroy_callback(cv_bus_slot *slot, cv_bus_destroy_handler *ret);
// Hands the registration over to the connection. ask_whether_gone does this before it releases its
// own reference; otherwise that release would end the slot and with it the pending call.
int cv_bus_slot_set_floating(cv_bus_slot *slot, int floating);
int cv_bus_slot_get_floating(cv_bus_slot *slot);
int cv_bus_slot_set_description(cv_bus_slot *slot, const char *description);
int cv_bus_slot_get_description(cv_bus_slot *slot, const char **ret);
cv_bus_message *cv_bus_slot_get_current_message(cv_bus_slot *slot);
cv_bus_message_handler cv_bus_slot_get_current_handler(cv_bus_slot *slot);
void *cv_bus_slot_get_current_userdata(cv_bus_slot *slot);

// ---- Messages: making them ----

int cv_bus_message_new(cv_bus *bus, cv_bus_message **ret, uint8_t type);
// By the protocol a call needs a path and a member, while the interface may be missing. Nothing is
// sent yet: as in ask_who, the arguments are appended next, and then the message is passed on.
int cv_bus_message_new_method_call(cv_bus *bus, cv_bus_message **ret, const char *destination,
                                   const char *path, const char *interface, const char *member);
// By the protocol a signal needs path, interface and member alike. Without a destination it goes
// to those whose rules match; the next call names one receiver.
int cv_bus_message_new_signal(cv_bus *bus, cv_bus_message **ret, const char *path, const char *interface,
                              const char *member);
int cv_bus_message_new_signal_to(cv_bus *bus, cv_bus_message **ret, const char *destination, const char *path,
                                 const char *interface, const char *member);
// Takes the call and no connection, because an answer must carry the serial of the call and go to
// its sender. Signals and answers can't be answered: refuse and on_sender_known test the type
// before they reply.
int cv_bus_message_new_method_return(cv_bus_message *call, cv_bus_message **ret);
int cv_bus_message_new_method_error(cv_bus_message *call, cv_bus_message **ret, const cv_bus_error *e);
// The attribute counts parameters from 1: format is the 4th and its arguments start at the 5th.
// With another parameter before format both numbers have to move.
int cv_bus_message_new_method_errorf(cv_bus_message *call, cv_bus_message **ret, const char *name,
                                     const char *format, ...) __attribute__((format(printf, 4, 5)));
int cv_bus_message_new_method_errno(cv_bus_message *call, cv_bus_message **ret, int error,
                                    const cv_bus_error *e);
int cv_bus_message_new_method_errnof(cv_bus_message *call, cv_bus_message **ret, int error,
                                     const char *format, ...) __attribute__((format(printf, 4, 5)));
cv_bus_message *cv_bus_message_ref(cv_bus_message *m);
cv_bus_message *cv_bus_message_unref(cv_bus_message *m);

// In the header this flag and the next are stored the other way round: the bits 1 and 2 mean "no
// reply expected" and "no auto start", so they are set when these are off. Interactive
// authorization, bit 4, is set when it is on.
int cv_bus_message_set_expect_reply(cv_bus_message *m, int on);
int cv_bus_message_set_auto_start(cv_bus_message *m, int on);
int cv_bus_message_set_allow_interactive_authorization(cv_bus_message *m, int on);
int cv_bus_message_set_destination(cv_bus_message *m, const char *destination);
int cv_bus_message_set_sender(cv_bus_message *m, const char *sender);
int cv_bus_message_set_priority(cv_bus_message *m, int64_t priority);
int cv_bus_message_sensitive(cv_bus_message *m); // its memory is erased when it is freed

// Values by a signature. Arrays are preceded by their number of elements, variants by their signature:
// cv_bus_message_append(m, "sa{sv}", name, 1u, "Size", "t", uint64_t(5)).
int cv_bus_message_append(cv_bus_message *m, const char *types, ...);
// The list may be used up afterwards, so who needs the values again has to va_copy it before.
// Small integers arrive as int, but 't' and 'x' need the full 64 bits: a plain 5 there would be
// read at the wrong width.
int cv_bus_message_appendv(cv_bus_message *m, const char *types, va_list arguments);
int cv_bus_message_append_basic(cv_bus_message *m, char type, const void *value);
// The type is 'a', 'v', 'r' or 'e', and contents what is inside, without the struct's or entry's
// own brackets. An "a{sv}" with one number: open 'a' with "{sv}", open 'e' with "sv", append the
// 's', open 'v' with "t", append the 't', then close three times, innermost first.
int cv_bus_message_open_container(cv_bus_message *m, char type, const char *contents);
int cv_bus_message_close_container(cv_bus_message *m);
int cv_bus_message_append_strv(cv_bus_message *m, char **texts);
// Gives room inside the message for the caller to fill. D-Bus strings are UTF-8 without zero
// bytes, and what is written there has to keep to that.
int cv_bus_message_append_string_space(cv_bus_message *m, size_t size, char **ret);
int cv_bus_message_append_string_iovec(cv_bus_message *m, const iovec *vectors, unsigned n);
int cv_bus_message_append_string_memfd(cv_bus_message *m, int memfd, uint64_t offset, uint64_t size);
// Whole arrays of numbers.
int cv_bus_message_append_array(cv_bus_message *m, char type, const void *values, size_t size);
// In the message an array begins with its length in bytes, not in elements: five 't' values give
// 40. The data starts at the alignment of the element, 8 for 't', and padding before it is not
// counted.
int cv_bus_message_append_array_space(cv_bus_message *m, char type, size_t size, void **ret);
int cv_bus_message_append_array_iovec(cv_bus_message *m, char type, const iovec *vectors, unsigned n);
int cv_bus_message_append_array_memfd(cv_bus_message *m, char type, int memfd, uint64_t offset,
                                      uint64_t size);
int cv_bus_message_copy(cv_bus_message *m, cv_bus_message *source, int all);
// The header holds length and signature of the body beside the cookie, so the values have to be
// complete by now.
int cv_bus_message_seal(cv_bus_message *m, uint64_t cookie, uint64_t timeout_usec);

// ---- Messages: reading them ----

int cv_bus_message_get_type(cv_bus_message *m, uint8_t *ret);
int cv_bus_message_get_cookie(cv_bus_message *m, uint64_t *ret);
int cv_bus_message_get_reply_cookie(cv_bus_message *m, uint64_t *ret);
int cv_bus_message_get_priority(cv_bus_message *m, int64_t *ret);
int cv_bus_message_get_expect_reply(cv_bus_message *m);
int cv_bus_message_get_auto_start(cv_bus_message *m);
int cv_bus_message_get_allow_interactive_authorization(cv_bus_message *m);
const char *cv_bus_message_get_path(cv_bus_message *m);
const char *cv_bus_message_get_interface(cv_bus_message *m);
const char *cv_bus_message_get_member(cv_bus_message *m);
const char *cv_bus_message_get_destination(cv_bus_message *m);
// May be missing: bus_queue_received tests for null before it looks for the ':' that begins a
// unique name. On a bus the broker fills in this field.
const char *cv_bus_message_get_sender(cv_bus_message *m);
int cv_bus_message_get_monotonic_usec(cv_bus_message *m, uint64_t *ret);
int cv_bus_message_get_realtime_usec(cv_bus_message *m, uint64_t *ret);
int cv_bus_message_get_seqnum(cv_bus_message *m, uint64_t *ret);
cv_bus *cv_bus_message_get_bus(cv_bus_message *m);
cv_bus_creds *cv_bus_message_get_creds(cv_bus_message *m);
const cv_bus_error *cv_bus_message_get_error(cv_bus_message *m);
// 0 when the message is no error. on_sender_known negates it, so that one test for r < 0 covers
// error replies as well as failures of its own reading.
int cv_bus_message_get_errno(cv_bus_message *m); // positive
const char *cv_bus_message_get_signature(cv_bus_message *m, int complete);
int cv_bus_message_is_signal(cv_bus_message *m, const char *interface, const char *member);
int cv_bus_message_is_method_call(cv_bus_message *m, const char *interface, const char *member);
int cv_bus_message_is_method_error(cv_bus_message *m, const char *name);
int cv_bus_message_is_empty(cv_bus_message *m);
int cv_bus_message_has_signature(cv_bus_message *m, const char *signature);

// Values stay valid as long as the message. 0: the container has no more of them.
int cv_bus_message_read(cv_bus_message *m, const char *types, ...);
int cv_bus_message_readv(cv_bus_message *m, const char *types, va_list arguments);
// ret has no type that the compiler could check, so its size must fit: 1 byte for 'y', 2 for 'n'
// and 'q', 4 for 'b', 'i' and 'u', 8 for 'x', 't' and 'd'. A boolean needs an int and not a bool,
// as in on_answer.
int cv_bus_message_read_basic(cv_bus_message *m, char type, void *ret);
int cv_bus_message_read_array(cv_bus_message *m, char type, const void **ret, size_t *ret_size);
int cv_bus_message_read_strv(cv_bus_message *m, char ***ret);
int cv_bus_message_read_strv_extend(cv_bus_message *m, char ***texts);
int cv_bus_message_skip(cv_bus_message *m, const char *types);
// Reading goes on inside until cv_bus_message_exit_container. A loop over the elements has to test
// for above 0: 0 is the regular end and a negative value a failure, and neither has filled the
// variables.
int cv_bus_message_enter_container(cv_bus_message *m, char type, const char *contents);
int cv_bus_message_exit_container(cv_bus_message *m);
int cv_bus_message_peek_type(cv_bus_message *m, char *ret_type, const char **ret_contents);
int cv_bus_message_verify_type(cv_bus_message *m, char type, const char *contents);
int cv_bus_message_at_end(cv_bus_message *m, int complete);
int cv_bus_message_rewind(cv_bus_message *m, int complete);

int cv_bus_message_dump(cv_bus_message *m, FILE *f, uint64_t flags);

// ---- Everyday calls ----

int cv_bus_message_send(cv_bus_message *m);
int cv_bus_emit_signal(cv_bus *bus, const char *path, const char *interface, const char *member,
                       const char *types, ...);
int cv_bus_emit_signalv(cv_bus *bus, const char *path, const char *interface, const char *member,
                        const char *types, va_list arguments);
int cv_bus_emit_signal_to(cv_bus *bus, const char *destination, const char *path, const char *interface,
                          const char *member, const char *types, ...);
int cv_bus_emit_signal_tov(cv_bus *bus, const char *destination, const char *path, const char *interface,
                           const char *member, const char *types, va_list arguments);
int cv_bus_call_method(cv_bus *bus, const char *destination, const char *path, const char *interface,
                       const char *member, cv_bus_error *error, cv_bus_message **ret_reply, const char *types,
                       ...);
int cv_bus_call_methodv(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, cv_bus_error *error, cv_bus_message **ret_reply,
                        const char *types, va_list arguments);
int cv_bus_call_method_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *destination, const char *path,
                             const char *interface, const char *member, cv_bus_message_handler callback,
                             void *userdata, const char *types, ...);
int cv_bus_call_method_asyncv(cv_bus *bus, cv_bus_slot **ret_slot, const char *destination, const char *path,
                              const char *interface, const char *member, cv_bus_message_handler callback,
                              void *userdata, const char *types, va_list arguments);
// A call gets one answer at most. A handler that has sent it returns above 0; with a negative
// result the same call would count as failed.
int cv_bus_reply_method_return(cv_bus_message *call, const char *types, ...);
int cv_bus_reply_method_returnv(cv_bus_message *call, const char *types, va_list arguments);
int cv_bus_reply_method_error(cv_bus_message *call, const cv_bus_error *e);
int cv_bus_reply_method_errorf(cv_bus_message *call, const char *name, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
// With a va_list there are no arguments to compare, so the last number is 0 and only the format
// string is checked.
int cv_bus_reply_method_errorfv(cv_bus_message *call, const char *name, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
// on_sender_known passes the negative value of a failed step straight on, with null for e.
int cv_bus_reply_method_errno(cv_bus_message *call, int error, const cv_bus_error *e);
int cv_bus_reply_method_errnof(cv_bus_message *call, int error, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int cv_bus_reply_method_errnofv(cv_bus_message *call, int error, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
// The protocol's Get call answers with a variant; type is the signature expected inside of it.
int cv_bus_get_property(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, cv_bus_error *error, cv_bus_message **ret_reply,
                        const char *type);
int cv_bus_get_property_trivial(cv_bus *bus, const char *destination, const char *path, const char *interface,
                                const char *member, cv_bus_error *error, char type, void *ret);
int cv_bus_get_property_string(cv_bus *bus, const char *destination, const char *path, const char *interface,
                               const char *member, cv_bus_error *error, char **ret);
int cv_bus_get_property_strv(cv_bus *bus, const char *destination, const char *path, const char *interface,
                             const char *member, cv_bus_error *error, char ***ret);
int cv_bus_set_property(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, cv_bus_error *error, const char *type, ...);
int cv_bus_set_propertyv(cv_bus *bus, const char *destination, const char *path, const char *interface,
                         const char *member, cv_bus_error *error, const char *type, va_list arguments);

// Who sent a call, and whether it may do what needs a capability (negative: the uid alone decides).
int cv_bus_query_sender_creds(cv_bus_message *call, uint64_t mask, cv_bus_creds **ret);
int cv_bus_query_sender_privilege(cv_bus_message *call, int capability);

// ---- Names ----

int cv_bus_get_unique_name(cv_bus *bus, const char **ret);
int cv_bus_request_name(cv_bus *bus, const char *name, uint64_t flags);
// An answer without an error doesn't yet mean that the name is owned: RequestName gives 1 for the
// owner, 2 for a place in the queue, 3 when somebody else has it and 4 when it was owned already.
int cv_bus_request_name_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *name, uint64_t flags,
                              cv_bus_message_handler callback, void *userdata);
int cv_bus_release_name(cv_bus *bus, const char *name);
int cv_bus_release_name_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *name,
                              cv_bus_message_handler callback, void *userdata);
int cv_bus_list_names(cv_bus *bus, char ***ret_acquired, char ***ret_activatable);
int cv_bus_get_name_creds(cv_bus *bus, const char *name, uint64_t mask, cv_bus_creds **ret);
int cv_bus_get_owner_creds(cv_bus *bus, uint64_t mask, cv_bus_creds **ret);
int cv_bus_get_name_machine_id(cv_bus *bus, const char *name, cv_id128_t *ret);

// ---- Objects that a program publishes; their tables are described in cv-bus-vtable.h ----

int cv_bus_add_object(cv_bus *bus, cv_bus_slot **ret_slot, const char *path, cv_bus_message_handler callback,
                      void *userdata);
int cv_bus_add_fallback(cv_bus *bus, cv_bus_slot **ret_slot, const char *prefix,
                        cv_bus_message_handler callback, void *userdata);
// No length is passed, so the table has to begin with bus_vtable_start() and close with
// bus_vtable_end().
int cv_bus_add_object_vtable(cv_bus *bus, cv_bus_slot **ret_slot, const char *path, const char *interface,
                             const cv_bus_vtable *vtable, void *userdata);
// One registration for many objects: with the prefix /door, find gets a path such as /door/2 and
// turns the common userdata into that of the one door, or returns 0.
int cv_bus_add_fallback_vtable(cv_bus *bus, cv_bus_slot **ret_slot, const char *prefix, const char *interface,
                               const cv_bus_vtable *vtable, cv_bus_object_finder find, void *userdata);
int cv_bus_add_node_enumerator(cv_bus *bus, cv_bus_slot **ret_slot, const char *path,
                               cv_bus_node_enumerator callback, void *userdata);
// Clients fetch the objects below the path at once and then follow the signals InterfacesAdded and
// InterfacesRemoved, so a program has to announce objects that come and go with the emit calls
// below.
int cv_bus_add_object_manager(cv_bus *bus, cv_bus_slot **ret_slot, const char *path);

// The names end with a null pointer, which the attribute makes the compiler check; a plain 0 would
// be an int. Whether a signal carries the new value or the name alone depends on the property's
// flags in its table.
int cv_bus_emit_properties_changed(cv_bus *bus, const char *path, const char *interface, const char *name,
                                   ...) __attribute__((sentinel));
int cv_bus_emit_properties_changed_strv(cv_bus *bus, const char *path, const char *interface, char **names);
int cv_bus_emit_object_added(cv_bus *bus, const char *path);
int cv_bus_emit_object_removed(cv_bus *bus, const char *path);
int cv_bus_emit_interfaces_added(cv_bus *bus, const char *path, const char *interface, ...)
    __attribute__((sentinel));
int cv_bus_emit_interfaces_added_strv(cv_bus *bus, const char *path, char **interfaces);
int cv_bus_emit_interfaces_removed(cv_bus *bus, const char *path, const char *interface, ...)
    __attribute__((sentinel));
int cv_bus_emit_interfaces_removed_strv(cv_bus *bus, const char *path, char **interfaces);

// The path of an object that stands for a named thing, and the name again.
int cv_bus_path_encode(const char *prefix, const char *external_id, char **ret_path);
// An element of a D-Bus path may hold only ASCII letters, digits and underscores, so a name like
// "front-door" can't stand there as it is and has to be decoded again.
int cv_bus_path_decode(const char *path, const char *prefix, char **ret_external_id);
int cv_bus_path_encode_many(char **ret, const char *path_template, ...);
int cv_bus_path_decode_many(const char *path, const char *path_template, ...);

// ---- Peers that a program waits for: the handler runs when none is left ----

int cv_bus_track_new(cv_bus *bus, cv_bus_track **ret, cv_bus_track_handler handler, void *userdata);
cv_bus_track *cv_bus_track_ref(cv_bus_track *track);
cv_bus_track *cv_bus_track_unref(cv_bus_track *track);
int cv_bus_track_add_name(cv_bus_track *track, const char *name);
int cv_bus_track_add_sender(cv_bus_track *track, cv_bus_message *m);
int cv_bus_track_remove_name(cv_bus_track *track, const char *name);
int cv_bus_track_remove_sender(cv_bus_track *track, cv_bus_message *m);
unsigned cv_bus_track_count(cv_bus_track *track);
int cv_bus_track_count_name(cv_bus_track *track, const char *name);
int cv_bus_track_count_sender(cv_bus_track *track, cv_bus_message *m);
const char *cv_bus_track_contains(cv_bus_track *track, const char *name);
const char *cv_bus_track_first(cv_bus_track *track);
// No cursor is passed, the place is kept in the track. Two walks over one track can't be nested:
// the inner one would move the outer one's place.
const char *cv_bus_track_next(cv_bus_track *track);
// Matters for a peer that holds two things: when on, two adds and one remove leave its name in the
// track, and the handler has to wait.
int cv_bus_track_set_recursive(cv_bus_track *track, int on); // every add needs its own remove
int cv_bus_track_get_recursive(cv_bus_track *track);
cv_bus *cv_bus_track_get_bus(cv_bus_track *track);
void *cv_bus_track_get_userdata(cv_bus_track *track);
void *cv_bus_track_set_userdata(cv_bus_track *track, void *userdata);
int cv_bus_track_set_destroy_callback(cv_bus_track *track, cv_bus_destroy_handler callback);
int cv_bus_track_get_destroy_callback(cv_bus_track *track, cv_bus_destroy_handler *ret);
CV_API_END

using OwnedBus = Owned<cv_bus, cv_bus_flush_close_unref>;
using OwnedMessage = Owned<cv_bus_message, cv_bus_message_unref>;
using OwnedSlot = Owned<cv_bus_slot, cv_bus_slot_unref>;
using OwnedTrack = Owned<cv_bus_track, cv_bus_track_unref>;
