#pragma once
// The record behind a message, and what the library's files call of each other on it.
//
// On the wire: 16 bytes with the sizes, the header fields, padding to 8 bytes, the body. We write little
// endian and read both.
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-type.h"
#include "libcorvane/cv-bus/cv-bus.h"

#include <byteswap.h>
#include <initializer_list>
#include <limits.h>
#include <string.h>
#include <sys/uio.h>

constexpr uint64_t BUS_MESSAGE_SIZE_LIMIT = UINT32_MAX; // of header and body each
constexpr uint32_t BUS_ARRAY_MAX_SIZE = 64 * 1024 * 1024;
constexpr size_t BUS_CONTAINER_DEPTH = 128;
constexpr char BUS_LITTLE_ENDIAN = 'l';
constexpr char BUS_BIG_ENDIAN = 'B';
constexpr uint64_t BUS_SYNTHETIC_COOKIE = 0xffffffff; // of messages that the library makes up itself

#define BUS_DRIVER_NAME "org.freedesktop.DBus"
#define BUS_DRIVER_PATH "/org/freedesktop/DBus"
#define BUS_LOCAL_NAME "org.freedesktop.DBus.Local"
#define BUS_LOCAL_PATH "/org/freedesktop/DBus/Local"

enum : uint8_t {
    BUS_MESSAGE_NO_REPLY_EXPECTED = 1,
    BUS_MESSAGE_NO_AUTO_START = 2,
    BUS_MESSAGE_ALLOW_INTERACTIVE_AUTHORIZATION = 4,
};

enum BusHeaderField : uint8_t {
    BUS_MESSAGE_HEADER_INVALID,
    BUS_MESSAGE_HEADER_PATH,
    BUS_MESSAGE_HEADER_INTERFACE,
    BUS_MESSAGE_HEADER_MEMBER,
    BUS_MESSAGE_HEADER_ERROR_NAME,
    BUS_MESSAGE_HEADER_REPLY_SERIAL,
    BUS_MESSAGE_HEADER_DESTINATION,
    BUS_MESSAGE_HEADER_SENDER,
    BUS_MESSAGE_HEADER_SIGNATURE,
    BUS_MESSAGE_HEADER_UNIX_FDS,
};

struct BusHeader {
    char endian;
    uint8_t type, flags, version;
    uint32_t body_size, serial, fields_size;
};
static_assert(sizeof(BusHeader) == 16);

// A piece of the body: heap memory, a few zero bytes, or a range of a memory file.
struct BusBodyPart {
    BusBodyPart *next;
    void *data;
    void *mmap_begin;
    size_t size, mapped, allocated;
    uint64_t memfd_offset;
    int memfd;
    bool free_this : 1, munmap_this : 1, sealed : 1, is_zero : 1;
};

// A container that is being written or read; the message itself is the outermost one.
struct BusMessageContainer {
    char enclosing;       // 'a', 'r', 'v', 'e', or 0 for the message itself
    unsigned index;       // the next type in the signature
    unsigned saved_index; // the one before the latest inner container was entered
    char *signature;
    size_t before, begin; // where the container starts in the body, and where its contents do
    uint32_t *array_size; // in the body
    char *peeked_signature;
};

struct BusSender;

struct cv_bus_message {
    unsigned n_ref;    // each one keeps the connection alive, too
    unsigned n_queued; // the connection's own queues
    cv_bus *bus;
    uint64_t reply_cookie;

    // These point into the header.
    const char *path, *interface, *member, *destination, *sender;
    cv_bus_error error;
    cv_bus_creds creds;

    usec_t monotonic, realtime;
    uint64_t seqnum;

    bool sealed : 1;
    bool dont_send : 1; // the answer to a call that wants none
    bool allow_fds : 1;
    bool free_header : 1;
    bool free_fds : 1;
    bool lacks_fds : 1; // they were dropped
    bool poisoned : 1;  // memory was short: it can only be freed
    bool sensitive : 1;

    BusHeader *header;
    size_t fields_size, body_size, user_body_size;
    BusBodyPart body, *body_end;
    unsigned n_body_parts;

    size_t rindex;
    BusBodyPart *cached_rindex_part;
    size_t cached_rindex_part_begin;

    unsigned n_fds;
    int *fds;

    BusMessageContainer root_container, *containers;
    size_t n_containers, containers_room;

    struct iovec *iovec, iovec_fixed[2];
    unsigned n_iovec;

    const char *enforced_reply_signature;
    usec_t timeout;
    uint64_t read_counter;

    // Where users take turns.
    BusSender *known_sender;
    size_t counted; // how much memory, for him
    bool has_begun; // he has had his turn with it
    // A call that takes several turns.
    cv_bus_message_handler do_part;
    void *work;
    void (*free_work)(void *work);
};

constexpr size_t align8(size_t size) { return (size + 7) & ~size_t(7); }

inline size_t bus_message_header_size(const cv_bus_message *m) {
    return sizeof(BusHeader) + align8(m->fields_size);
}
inline size_t bus_message_size(const cv_bus_message *m) { return bus_message_header_size(m) + m->body_size; }

// Numbers of a message in the byte order of this machine.
inline bool bus_message_is_swapped(const cv_bus_message *m) { return m->header->endian != BUS_LITTLE_ENDIAN; }
inline uint32_t bus_message_number(const cv_bus_message *m, uint32_t value) {
    return bus_message_is_swapped(m) ? bswap_32(value) : value;
}
inline uint64_t bus_message_cookie(const cv_bus_message *m) {
    return bus_message_number(m, m->header->serial);
}
inline bool bus_message_expects_reply(const cv_bus_message *m) {
    return !(m->header->flags & BUS_MESSAGE_NO_REPLY_EXPECTED);
}

inline BusMessageContainer *message_get_last_container(cv_bus_message *m) {
    return m->n_containers ? &m->containers[m->n_containers - 1] : &m->root_container;
}

// Makes room for one more container; false when memory is short.
inline bool message_reserve_container(cv_bus_message *m) {
    if (m->n_containers == m->containers_room) {
        const size_t room = m->containers_room + 8;
        if (!greedy_realloc(m->containers, room))
            return false;
        m->containers_room = room;
    }
    return true;
}

CV_API_BEGIN
int bus_message_new_synthetic_error(cv_bus *bus, uint64_t cookie, const cv_bus_error *e,
                                    cv_bus_message **ret);
int bus_message_from_malloc(cv_bus *bus, void *buffer, size_t length, int *fds, size_t n_fds,
                            const char *label, cv_bus_message **ret);
void bus_message_set_sender_driver(cv_bus *bus, cv_bus_message *m);
void bus_message_set_sender_local(cv_bus *bus, cv_bus_message *m);
cv_bus_message *bus_message_ref_queued(cv_bus_message *m, cv_bus *bus);
cv_bus_message *bus_message_unref_queued(cv_bus_message *m, cv_bus *bus);
char **bus_message_make_log_fields(cv_bus_message *m);

int bus_message_get_arg(cv_bus_message *m, unsigned i, const char **ret);
int bus_message_get_arg_strv(cv_bus_message *m, unsigned i, char ***ret);
int bus_message_remarshal(cv_bus *bus, cv_bus_message **m);
int bus_message_get_blob(cv_bus_message *m, void **ret, size_t *ret_size);
int bus_body_part_map(BusBodyPart *part);
void bus_body_part_unmap(BusBodyPart *part);
// Answers a call with the failure of its handler, and logs it: 1 then, else the result as it was.
int bus_maybe_reply_error(cv_bus_message *m, int r, const cv_bus_error *error);

BusBodyPart *message_append_part(cv_bus_message *m);
// Room at the end of the body; every open array grows by it. NULL when memory is short.
void *message_extend_body(cv_bus_message *m, size_t alignment, size_t size);
void message_extend_containers(cv_bus_message *m, size_t added);
void *message_extend_fields(cv_bus_message *m, size_t size);
int message_append_field_string(cv_bus_message *m, BusHeaderField code, char type, const char *text,
                                const char **ret_view);
int message_append_reply_cookie(cv_bus_message *m, uint64_t cookie);
// Appends one value and says where it went, or where its characters did.
int message_append_basic(cv_bus_message *m, char type, const void *value, const void **ret_stored);
CV_API_END

void bus_message_free(cv_bus_message *m);
void bus_message_leave_sender(cv_bus_message *m);
cv_bus_creds *bus_sender_creds(const BusSender *sender);
void bus_message_reset_containers(cv_bus_message *m);
void bus_container_done(BusMessageContainer *container);

// The names and numbers of a message as every log line about one shows them.
#define BUS_MESSAGE_LOG_FORMAT                                                                               \
    "type=%s sender=%s destination=%s path=%s interface=%s member=%s%scookie=%" PRIu64                       \
    " reply_cookie=%" PRIu64 " signature=%s error-name=%s error-message=%s"
