/*
 * Builds outgoing D-Bus messages, seals them, counts references to them and answers questions
 * about them. A constructor allocates the record with an empty header behind it, then appends
 * header fields one by one; the header may move to a larger block as it grows, and the views into
 * it move along. Sealing comes last: it adds the signature and the descriptor count, writes the
 * sizes and the cookie, and from then on the setters for flags and names refuse to work. Two
 * counters keep a message alive, ordinary references that also hold the connection and queue
 * references that do not, and the record goes when both are zero.
 */
#include "basic/process/background-work.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"

#include <inttypes.h>
#include <sys/mman.h>

// ---- Life ----

static int message_new(cv_bus *bus, cv_bus_message **ret, uint8_t type) {
    // Record and first header share one zeroed block, so free_header stays false until
    // message_extend_fields moves the header out. The zeroes also mean no body part, no container
    // and no view yet.
    auto *m = static_cast<cv_bus_message *>(calloc(1, sizeof(cv_bus_message) + sizeof(BusHeader)));
    if (!m)
        return -ENOMEM;
    m->n_ref = 1;
    // Pairs with the n_ref of 1 above: every count in n_ref stands for one reference to the
    // connection, and cv_bus_message_unref gives them back one at a time.
    m->bus = cv_bus_ref(bus);
    m->header = reinterpret_cast<BusHeader *>(m + 1);
    m->header->endian = BUS_LITTLE_ENDIAN;
    m->header->type = type;
    m->header->version = static_cast<uint8_t>(bus->message_version ? bus->message_version : 1);
    // Before the connection is up nobody knows yet; sending checks again.
    m->allow_fds = bus->can_fds || !IN_SET(bus->state, BUS_HELLO, BUS_RUNNING);
    if (bus->allow_interactive_authorization)
        m->header->flags |= BUS_MESSAGE_ALLOW_INTERACTIVE_AUTHORIZATION;
    *ret = m;
    return 0;
}

// Releases a part by the way it got its memory. A part with no memory file and neither flag set
// owns no data, so at most its record is freed.
static void body_part_free(cv_bus_message *m, BusBodyPart *part) {
    // Only memory that the message filled itself can be erased: what is mapped is read-only and belongs to a
    // file.
    if (part->memfd >= 0)
        close_and_munmap(part->memfd, part->mmap_begin, part->mapped);
    else if (part->munmap_this)
        munmap(part->mmap_begin, part->mapped);
    else if (part->free_this) {
        // Erases the whole allocation and not just the used size. It has to be explicit_bzero,
        // since a compiler may drop an ordinary memset right before free.
        if (m->sensitive)
            explicit_bzero(part->data, part->allocated);
        free(part->data);
    }
    // The first part is embedded in the message and goes with it; the later ones are heap blocks
    // of their own.
    if (part != &m->body)
        free(part);
}

void bus_container_done(BusMessageContainer *container) {
    free(container->signature);
    free(container->peeked_signature);
    // Clearing the pointers makes a second call harmless.
    container->signature = container->peeked_signature = nullptr;
}

// Drops all open containers and sets the message back to the first type of its signature. The root
// container keeps its signature, so bus_message_free has to release that separately.
void bus_message_reset_containers(cv_bus_message *m) {
    for (size_t i = 0; i < m->n_containers; ++i)
        bus_container_done(&m->containers[i]);
    free(m->containers);
    m->containers = nullptr;
    m->n_containers = m->containers_room = 0;
    m->root_container.index = 0;
}

// Tears the message down from outside in: the sender's account and the pending work are dealt with
// first, while header, body and descriptors are still there. Callers go through free_when_unused,
// which has already cut the link to the connection.
void bus_message_free(cv_bus_message *m) {
    bus_message_leave_sender(m);
    if (m->free_work)
        m->free_work(m->work);
    // Without the test on n_body_parts, an unused embedded part would be released with its zeroed
    // memfd, and 0 counts as a descriptor there.
    for (BusBodyPart *part = m->n_body_parts ? &m->body : nullptr; part;) {
        // Must be read first, because body_part_free may free the part that holds it.
        BusBodyPart *next = part->next;
        body_part_free(m, part);
        part = next;
    }
    // False while the header still lies in the record's own block; free(m) at the end releases it
    // then.
    if (m->free_header) {
        // A received message is one block: its secrets lie behind the header.
        if (m->sensitive && m->header)
            explicit_bzero(m->header, malloc_usable_size(m->header));
        free(m->header);
    }
    if (m->free_fds) {
        close_received(m->fds, m->n_fds);
        free(m->fds);
    }
    // Small vectors live in iovec_fixed inside the record, which must not be passed to free. A
    // vector that was never set is null, and free ignores that.
    if (m->iovec != m->iovec_fixed)
        free(m->iovec);
    bus_message_reset_containers(m);
    bus_container_done(&m->root_container);
    bus_creds_done(&m->creds);
    free(m);
}

// The last reference from either side ends up here. With n_ref at 0 all references to the
// connection have been given back, so the pointer may already dangle; clearing it keeps the
// teardown from touching the connection.
static void free_when_unused(cv_bus_message *m) {
    if (m->n_ref == 0 && m->n_queued == 0) {
        m->bus = nullptr;
        bus_message_free(m);
    }
}

cv_bus_message *cv_bus_message_ref(cv_bus_message *m) {
    if (!m)
        return nullptr;
    // A message that only a queue holds may be taken up again, so n_queued alone is enough. From
    // then on it holds the connection again as well.
    check(m->n_ref > 0 || m->n_queued > 0);
    ++m->n_ref;
    cv_bus_ref(m->bus);
    return m;
}

cv_bus_message *cv_bus_message_unref(cv_bus_message *m) {
    if (!m)
        return nullptr;
    check(m->n_ref > 0);
    // This may free the connection with its queues, and they may hold this message: our own count keeps it.
    cv_bus_unref(m->bus);
    --m->n_ref;
    free_when_unused(m);
    return nullptr;
}

// A queue of the message's own connection must not hold that connection through the message:
// connection and message would keep each other alive for good. Such a queue therefore counts in
// n_queued, while a message of another connection gets an ordinary reference.
cv_bus_message *bus_message_ref_queued(cv_bus_message *m, cv_bus *bus) {
    if (!m)
        return nullptr;
    if (m->bus != bus)
        return cv_bus_message_ref(m);
    check(m->n_ref > 0 || m->n_queued > 0);
    ++m->n_queued;
    return m;
}

cv_bus_message *bus_message_unref_queued(cv_bus_message *m, cv_bus *bus) {
    if (!m)
        return nullptr;
    // Has to take the same branch as bus_message_ref_queued did, so the caller passes the same
    // connection to both.
    if (m->bus != bus)
        return cv_bus_message_unref(m);
    check(m->n_queued > 0);
    --m->n_queued;
    free_when_unused(m);
    return nullptr;
}

// ---- Header fields ----

static const char *moved(const char *view, const BusHeader *from, size_t size, BusHeader *to) {
    // Shifts a view that points into the old header by the same offset, so one at byte 24 stays at
    // byte 24. Anything else is returned as it is: null, or a constant such as the driver's name
    // that set_sender stores.
    const auto *begin = reinterpret_cast<const char *>(from);
    return view >= begin && view < begin + size ? reinterpret_cast<char *>(to) + (view - begin) : view;
}

// Reserves size bytes at the next multiple of 8 and returns where they start, for the caller to
// fill. Null means the message is poisoned and can no longer be sealed. A call may move the
// header, so pointers into it go stale, except for the six views that are adjusted here.
void *message_extend_fields(cv_bus_message *m, size_t size) {
    if (m->poisoned)
        return nullptr;
    // For example, a path "/a" as first field takes 11 bytes, from 16 to 27. A member "Get" of 12
    // bytes then begins at 32 and ends at 44, which makes fields_size 28.
    const size_t old_end = sizeof(BusHeader) + m->fields_size;
    const size_t begin = align8(old_end);
    size_t end;
    if (!add_fits(begin, size, &end) || end > BUS_MESSAGE_SIZE_LIMIT) {
        m->poisoned = true;
        return nullptr;
    }
    auto *header = m->header;
    // The order of the tests matters: before the first move the header is not the start of a heap
    // block, and malloc_usable_size may not be asked about it. Comparing with the rounded end
    // leaves room for the padding that sealing writes.
    if (!m->free_header || malloc_usable_size(header) < align8(end)) {
        // Room for the usual fields at once, then twice as much each time.
        const size_t room = align8(end) < 192 ? 256 : align8(end) * 2;
        // A fresh block instead of realloc: the first header is part of the record and cannot be
        // resized, and the views need the old address to be still valid while they are shifted.
        header = static_cast<BusHeader *>(malloc(room));
        if (!header) {
            m->poisoned = true;
            return nullptr;
        }
        memcpy(header, m->header, old_end);
        for (const char **view :
             {&m->path, &m->interface, &m->member, &m->destination, &m->sender, &m->error.name})
            *view = moved(*view, m->header, old_end, header);
        if (m->free_header)
            free(m->header);
        m->header = header;
        m->free_header = true;
    }
    // The new block is not zeroed, and the protocol wants zero bytes as padding between fields.
    memset(reinterpret_cast<char *>(header) + old_end, 0, begin - old_end);
    // Counts the padding between fields but not what follows the last one, as the wire format
    // does.
    m->fields_size = end - sizeof(BusHeader);
    return reinterpret_cast<char *>(header) + begin;
}

// Writes one field as code, a signature of length 1 with its type and a NUL, then a 32-bit length
// and the text with its NUL; "Get" takes 8 + 3 + 1 = 12 bytes. The view returned points at the
// copy in the header. It survives later fields only if it is one of those that
// message_extend_fields adjusts.
int message_append_field_string(cv_bus_message *m, BusHeaderField code, char type, const char *text,
                                const char **ret_view) {
    const size_t length = strlen(text);
    if (length > UINT32_MAX)
        return -EINVAL;
    auto *field = static_cast<char *>(message_extend_fields(m, 8 + length + 1));
    if (!field)
        return -ENOMEM;
    const char head[] = {static_cast<char>(code), 1, type, 0};
    const auto size = static_cast<uint32_t>(length);
    memcpy(field, head, 4);
    memcpy(field + 4, &size, 4);
    memcpy(field + 8, text, length + 1);
    if (ret_view)
        *ret_view = field + 8;
    return 0;
}

// Same head as for a string, followed directly by the 32-bit value: 8 bytes in all.
static int append_field_number(cv_bus_message *m, BusHeaderField code, uint32_t value) {
    auto *field = static_cast<char *>(message_extend_fields(m, 8));
    if (!field)
        return -ENOMEM;
    const char head[] = {static_cast<char>(code), 1, CV_BUS_TYPE_UINT32, 0};
    memcpy(field, head, 4);
    memcpy(field + 4, &value, 4);
    return 0;
}

int message_append_reply_cookie(cv_bus_message *m, uint64_t cookie) {
    // Serials have 32 bits on the wire, so a larger cookie is refused rather than cut off.
    if (cookie > UINT32_MAX)
        return -EOPNOTSUPP;
    return append_field_number(m, BUS_MESSAGE_HEADER_REPLY_SERIAL, static_cast<uint32_t>(cookie));
}

// Finishes the header and fixes the cookie. Refuses a message that is already sealed, has a
// container open or has run out of memory. The size fields are filled only after the last field
// has been appended, since each one changes fields_size.
int cv_bus_message_seal(cv_bus_message *m, uint64_t cookie, uint64_t timeout_usec) {
    check_return(m, -EINVAL);
    if (m->sealed)
        return -EPERM;
    if (m->n_containers > 0)
        return -EBADMSG;
    if (m->poisoned)
        return -ESTALE;
    if (cookie > UINT32_MAX)
        return -EOPNOTSUPP;
    // Points at the container's own string and not into the header, so it stays valid when the
    // fields below move the header.
    const char *signature = or_empty(m->root_container.signature);
    // Only a normal return is held to the signature that was set for the call; an error may carry
    // its own body.
    if (m->header->type == CV_BUS_MESSAGE_METHOD_RETURN && m->enforced_reply_signature &&
        !streq(signature, m->enforced_reply_signature))
        return -ENOMSG;

    if (*signature) {
        // The wire format stores the length of a signature in a single byte.
        const size_t length = strlen(signature);
        if (length > 255)
            return -EINVAL;
        // Four bytes of head, one for the length, then text and NUL: "su" takes 4 + 1 + 2 + 1 = 8
        // bytes. An empty signature gets no field at all.
        auto *field = static_cast<char *>(message_extend_fields(m, 4 + 1 + length + 1));
        if (!field)
            return -ENOMEM;
        const char head[] = {BUS_MESSAGE_HEADER_SIGNATURE, 1, CV_BUS_TYPE_SIGNATURE, 0,
                             static_cast<char>(length)};
        memcpy(field, head, 5);
        memcpy(field + 5, signature, length + 1);
    }
    if (m->n_fds > 0)
        TRY(append_field_number(m, BUS_MESSAGE_HEADER_UNIX_FDS, m->n_fds));

    m->user_body_size = m->body_size;
    m->header->fields_size = static_cast<uint32_t>(m->fields_size);
    m->header->body_size = static_cast<uint32_t>(m->body_size);
    m->header->serial = static_cast<uint32_t>(cookie);
    // A timeout makes sense only where an answer is awaited; for anything else the caller's value
    // is dropped.
    m->timeout = bus_message_expects_reply(m) ? timeout_usec : 0;
    // Zeroes the gap between the fields and the body, which fields_size leaves out: with 28 bytes
    // of fields that is 4 bytes. The room was secured when the last field was appended.
    memset(reinterpret_cast<char *>(m->header) + sizeof(BusHeader) + m->fields_size, 0,
           align8(m->fields_size) - m->fields_size);
    m->sealed = true;
    // Writing moved the index to the end of the signature; reading starts at its first type.
    m->root_container.index = 0;
    return 0;
}

// ---- New messages ----

#define MESSAGE_CONNECTION(bus)                                                                              \
    check_return(bus, -ENOTCONN);                                                                            \
    bus = bus_resolve(bus);                                                                                  \
    check_return(bus, -ENOPKG);                                                                              \
    check_return(bus->state != BUS_UNSET, -ENOTCONN)

int cv_bus_message_new(cv_bus *bus, cv_bus_message **ret, uint8_t type) {
    // May replace bus by the connection it resolves to, so everything below has to use the
    // variable and not a copy made earlier.
    MESSAGE_CONNECTION(bus);
    check_return(ret, -EINVAL);
    check_return(type < _CV_BUS_MESSAGE_TYPE_MAX, -EINVAL);
    return message_new(bus, ret, type);
}

// Destination and interface may be left out, path and member may not. All names are checked before
// anything is allocated.
int cv_bus_message_new_method_call(cv_bus *bus, cv_bus_message **ret, const char *destination,
                                   const char *path, const char *interface, const char *member) {
    MESSAGE_CONNECTION(bus);
    check_return(!destination || service_name_is_valid(destination), -EINVAL);
    check_return(object_path_is_valid(path), -EINVAL);
    check_return(!interface || interface_name_is_valid(interface), -EINVAL);
    check_return(member_name_is_valid(member), -EINVAL);
    check_return(ret, -EINVAL);

    // Owns the unfinished message, so each TRY that fails below releases it and leaves the
    // caller's pointer alone.
    OwnedMessage m;
    TRY(message_new(bus, Out(m), CV_BUS_MESSAGE_METHOD_CALL));
    TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_PATH, CV_BUS_TYPE_OBJECT_PATH, path,
                                    &m->path));
    TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_MEMBER, CV_BUS_TYPE_STRING, member,
                                    &m->member));
    if (interface)
        TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_INTERFACE, CV_BUS_TYPE_STRING, interface,
                                        &m->interface));
    if (destination)
        TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_DESTINATION, CV_BUS_TYPE_STRING,
                                        destination, &m->destination));
    *ret = m.release();
    return 0;
}

// Unlike a call, a signal needs an interface. It is marked as wanting no reply, which also makes
// sealing drop any timeout.
int cv_bus_message_new_signal_to(cv_bus *bus, cv_bus_message **ret, const char *destination, const char *path,
                                 const char *interface, const char *member) {
    MESSAGE_CONNECTION(bus);
    check_return(!destination || service_name_is_valid(destination), -EINVAL);
    check_return(object_path_is_valid(path), -EINVAL);
    check_return(interface_name_is_valid(interface), -EINVAL);
    check_return(member_name_is_valid(member), -EINVAL);
    check_return(ret, -EINVAL);

    OwnedMessage m;
    TRY(message_new(bus, Out(m), CV_BUS_MESSAGE_SIGNAL));
    m->header->flags |= BUS_MESSAGE_NO_REPLY_EXPECTED;
    TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_PATH, CV_BUS_TYPE_OBJECT_PATH, path,
                                    &m->path));
    TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_INTERFACE, CV_BUS_TYPE_STRING, interface,
                                    &m->interface));
    TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_MEMBER, CV_BUS_TYPE_STRING, member,
                                    &m->member));
    if (destination)
        TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_DESTINATION, CV_BUS_TYPE_STRING,
                                        destination, &m->destination));
    *ret = m.release();
    return 0;
}

int cv_bus_message_new_signal(cv_bus *bus, cv_bus_message **ret, const char *path, const char *interface,
                              const char *member) {
    return cv_bus_message_new_signal_to(bus, ret, nullptr, path, interface, member);
}

// Common start of returns and errors. The call has to be sealed, because its cookie is what ties
// the reply to it, and a cookie of 0 gives nothing to refer to.
static int message_new_reply(cv_bus_message *call, uint8_t type, cv_bus_message **ret) {
    check_return(call, -EINVAL);
    check_return(call->sealed, -EPERM);
    check_return(call->header->type == CV_BUS_MESSAGE_METHOD_CALL, -EINVAL);
    check_return(call->bus->state != BUS_UNSET, -ENOTCONN);
    check_return(ret, -EINVAL);
    const uint64_t cookie = bus_message_cookie(call);
    if (cookie == 0)
        return -EOPNOTSUPP;

    OwnedMessage m;
    TRY(message_new(call->bus, Out(m), type));
    m->header->flags |= BUS_MESSAGE_NO_REPLY_EXPECTED;
    m->reply_cookie = cookie;
    TRY(message_append_reply_cookie(m.get(), cookie));
    // The reply goes back to whoever sent the call; without a known sender it simply has no
    // destination.
    if (call->sender)
        TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_DESTINATION, CV_BUS_TYPE_STRING,
                                        call->sender, &m->destination));
    // The reply is built even if the caller wants none, and only marked, so handlers can answer
    // every call the same way.
    m->dont_send = !bus_message_expects_reply(call);
    // Only the pointer is taken over, and freeing a message does not free it: the string has to
    // outlive both messages. Sealing compares against it.
    m->enforced_reply_signature = call->enforced_reply_signature;
    // The answer to a secret call counts as secret too, so its memory is erased as well.
    m->sensitive = call->sensitive;
    *ret = m.release();
    return 0;
}

int cv_bus_message_new_method_return(cv_bus_message *call, cv_bus_message **ret) {
    return message_new_reply(call, CV_BUS_MESSAGE_METHOD_RETURN, ret);
}

// The error's name goes into the header and its text into the body; the message's own record views both.
static int append_error(cv_bus_message *m, const cv_bus_error *e) {
    TRY(message_append_field_string(m, BUS_MESSAGE_HEADER_ERROR_NAME, CV_BUS_TYPE_STRING, e->name,
                                    &m->error.name));
    if (e->message) {
        // It may quote what somebody else wrote, and the caller has to get an answer all the same.
        OwnedString valid;
        if (!utf8_is_valid(e->message))
            valid = OwnedString(TRY_NEW(utf8_escape_invalid(e->message)));
        const void *stored;
        TRY(message_append_basic(m, CV_BUS_TYPE_STRING, valid ? valid.get() : e->message, &stored));
        m->error.message = static_cast<const char *>(stored);
    }
    m->error.need_free = -1;
    return 0;
}

// An error that is not set is refused, since there would be no name to put into the header.
int cv_bus_message_new_method_error(cv_bus_message *call, cv_bus_message **ret, const cv_bus_error *e) {
    check_return(cv_bus_error_is_set(e), -EINVAL);
    check_return(ret, -EINVAL);
    OwnedMessage m;
    TRY(message_new_reply(call, CV_BUS_MESSAGE_METHOD_ERROR, Out(m)));
    TRY(append_error(m.get(), e));
    *ret = m.release();
    return 0;
}

int cv_bus_message_new_method_errorf(cv_bus_message *call, cv_bus_message **ret, const char *name,
                                     const char *format, ...) {
    check_return(name, -EINVAL);
    check_return(ret, -EINVAL);
    BusError error;
    va_list arguments;
    va_start(arguments, format);
    (void) cv_bus_error_setfv(&error, name, format, arguments);
    va_end(arguments);
    // From here on it is an ordinary error reply, with the same checks on the call and on the
    // error.
    return cv_bus_message_new_method_error(call, ret, &error);
}

int cv_bus_message_new_method_errno(cv_bus_message *call, cv_bus_message **ret, int error,
                                    const cv_bus_error *e) {
    // A set error wins, and the number is ignored then; it is turned into an error of its own only
    // if there is none.
    if (cv_bus_error_is_set(e))
        return cv_bus_message_new_method_error(call, ret, e);
    BusError made;
    (void) cv_bus_error_set_errno(&made, error);
    return cv_bus_message_new_method_error(call, ret, &made);
}

int cv_bus_message_new_method_errnof(cv_bus_message *call, cv_bus_message **ret, int error,
                                     const char *format, ...) {
    BusError made;
    va_list arguments;
    va_start(arguments, format);
    (void) cv_bus_error_set_errnofv(&made, error, format, arguments);
    va_end(arguments);
    return cv_bus_message_new_method_error(call, ret, &made);
}

// Makes an error that looks like the bus driver's answer to the call with this cookie, addressed
// to ourselves if we have a name yet. The result is not sealed; that is left to the caller.
int bus_message_new_synthetic_error(cv_bus *bus, uint64_t cookie, const cv_bus_error *e,
                                    cv_bus_message **ret) {
    check(bus && cv_bus_error_is_set(e) && ret);
    OwnedMessage m;
    TRY(message_new(bus, Out(m), CV_BUS_MESSAGE_METHOD_ERROR));
    m->header->flags |= BUS_MESSAGE_NO_REPLY_EXPECTED;
    m->reply_cookie = cookie;
    TRY(message_append_reply_cookie(m.get(), cookie));
    if (bus->unique_name)
        TRY(message_append_field_string(m.get(), BUS_MESSAGE_HEADER_DESTINATION, CV_BUS_TYPE_STRING,
                                        bus->unique_name, &m->destination));
    TRY(append_error(m.get(), e));
    bus_message_set_sender_driver(bus, m.get());
    *ret = m.release();
    return 0;
}

// Sets the sender in the record only, not as a header field. The name is not copied, so it must be
// a constant. Credentials are marked as present only as far as the connection asks for them.
static void set_sender(cv_bus *bus, cv_bus_message *m, const char *name) {
    m->sender = name;
    m->creds.unique_name = const_cast<char *>(name);
    m->creds.mask |= bus->creds_mask & (CV_BUS_CREDS_UNIQUE_NAME | CV_BUS_CREDS_WELL_KNOWN_NAMES);
}

void bus_message_set_sender_driver(cv_bus *bus, cv_bus_message *m) {
    set_sender(bus, m, BUS_DRIVER_NAME);
    m->creds.well_known_names_driver = true;
}

void bus_message_set_sender_local(cv_bus *bus, cv_bus_message *m) {
    set_sender(bus, m, BUS_LOCAL_NAME);
    m->creds.well_known_names_local = true;
}

// ---- What a message says about itself ----

static int get_present(cv_bus_message *m, uint64_t cv_bus_message::*field, uint64_t *ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    // Zero stands for a value that was never set; the caller's variable stays untouched then.
    if (m->*field == 0)
        return -ENODATA;
    *ret = m->*field;
    return 0;
}

int cv_bus_message_get_reply_cookie(cv_bus_message *m, uint64_t *ret) {
    return get_present(m, &cv_bus_message::reply_cookie, ret);
}
int cv_bus_message_get_monotonic_usec(cv_bus_message *m, uint64_t *ret) {
    return get_present(m, &cv_bus_message::monotonic, ret);
}
int cv_bus_message_get_realtime_usec(cv_bus_message *m, uint64_t *ret) {
    return get_present(m, &cv_bus_message::realtime, ret);
}
int cv_bus_message_get_seqnum(cv_bus_message *m, uint64_t *ret) {
    return get_present(m, &cv_bus_message::seqnum, ret);
}

// Not done through get_present, because the cookie lies in the header in the sender's byte order
// and may have to be swapped. It is 0 until an outgoing message is sealed.
int cv_bus_message_get_cookie(cv_bus_message *m, uint64_t *ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    const uint64_t cookie = bus_message_cookie(m);
    if (cookie == 0)
        return -ENODATA;
    *ret = cookie;
    return 0;
}

int cv_bus_message_get_type(cv_bus_message *m, uint8_t *ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    *ret = m->header->type;
    return 0;
}

static bool is_call(const cv_bus_message *m) { return m->header->type == CV_BUS_MESSAGE_METHOD_CALL; }

// Gives 0 for anything but a call, even if the flag that forbids a reply is not set.
int cv_bus_message_get_expect_reply(cv_bus_message *m) {
    check_return(m, -EINVAL);
    return is_call(m) && bus_message_expects_reply(m);
}
int cv_bus_message_get_auto_start(cv_bus_message *m) {
    check_return(m, -EINVAL);
    return !(m->header->flags & BUS_MESSAGE_NO_AUTO_START);
}
int cv_bus_message_get_allow_interactive_authorization(cv_bus_message *m) {
    check_return(m, -EINVAL);
    return is_call(m) && (m->header->flags & BUS_MESSAGE_ALLOW_INTERACTIVE_AUTHORIZATION);
}

// The string belongs to the message. Before sealing, a further field may move the header, so a
// pointer fetched earlier can go stale.
static const char *get_view(cv_bus_message *m, const char *cv_bus_message::*view) {
    check_return(m, nullptr);
    return m->*view;
}
const char *cv_bus_message_get_path(cv_bus_message *m) { return get_view(m, &cv_bus_message::path); }
const char *cv_bus_message_get_interface(cv_bus_message *m) {
    return get_view(m, &cv_bus_message::interface);
}
const char *cv_bus_message_get_member(cv_bus_message *m) { return get_view(m, &cv_bus_message::member); }
const char *cv_bus_message_get_destination(cv_bus_message *m) {
    return get_view(m, &cv_bus_message::destination);
}
const char *cv_bus_message_get_sender(cv_bus_message *m) { return get_view(m, &cv_bus_message::sender); }

cv_bus *cv_bus_message_get_bus(cv_bus_message *m) {
    check_return(m, nullptr);
    return m->bus;
}
cv_bus_creds *cv_bus_message_get_creds(cv_bus_message *m) {
    check_return(m, nullptr);
    // The record shared by a known sender comes first. The message's own credentials count only if
    // at least one of them was filled in.
    return m->known_sender ? bus_sender_creds(m->known_sender) : m->creds.mask ? &m->creds : nullptr;
}
const cv_bus_error *cv_bus_message_get_error(cv_bus_message *m) {
    check_return(m, nullptr);
    return cv_bus_error_is_set(&m->error) ? &m->error : nullptr;
}
int cv_bus_message_get_errno(cv_bus_message *m) {
    // Positive, unlike elsewhere: this function returns a plain errno value, and 0 for a message
    // that is no error.
    check_return(m, EINVAL);
    return m->header->type == CV_BUS_MESSAGE_METHOD_ERROR ? cv_bus_error_get_errno(&m->error) : 0;
}

// A null name matches anything, so callers can ask about the type alone.
static bool equals_if_given(const char *wanted, const char *value) { return !wanted || streq(wanted, value); }

static int is_about(cv_bus_message *m, uint8_t type, const char *interface, const char *member) {
    check_return(m, -EINVAL);
    return m->header->type == type && equals_if_given(interface, m->interface) &&
           equals_if_given(member, m->member);
}
int cv_bus_message_is_signal(cv_bus_message *m, const char *interface, const char *member) {
    return is_about(m, CV_BUS_MESSAGE_SIGNAL, interface, member);
}
int cv_bus_message_is_method_call(cv_bus_message *m, const char *interface, const char *member) {
    return is_about(m, CV_BUS_MESSAGE_METHOD_CALL, interface, member);
}
int cv_bus_message_is_method_error(cv_bus_message *m, const char *name) {
    check_return(m, -EINVAL);
    return m->header->type == CV_BUS_MESSAGE_METHOD_ERROR && equals_if_given(name, m->error.name);
}

// Either the signature of the whole body or that of the innermost open container; an empty string
// instead of null if there is none.
const char *cv_bus_message_get_signature(cv_bus_message *m, int complete) {
    check_return(m, nullptr);
    return or_empty((complete ? &m->root_container : message_get_last_container(m))->signature);
}
int cv_bus_message_is_empty(cv_bus_message *m) {
    check_return(m, -EINVAL);
    return is_empty(m->root_container.signature);
}
// Null and the empty string count as the same signature on both sides.
int cv_bus_message_has_signature(cv_bus_message *m, const char *signature) {
    check_return(m, -EINVAL);
    return streq(or_empty(m->root_container.signature), or_empty(signature));
}

// The exchange lets exactly one caller see false, even with several threads. Relaxed order is
// enough, as no other data depends on the flag.
static void note_once(bool *noted, const char *text) {
    if (!__atomic_exchange_n(noted, true, __ATOMIC_RELAXED))
        log_debug("%s", text);
}
int cv_bus_message_get_priority(cv_bus_message *, int64_t *ret) {
    static bool noted;
    note_once(&noted, "cv_bus_message_get_priority() is deprecated and always returns 0.");
    *ret = 0;
    return 0;
}
int cv_bus_message_set_priority(cv_bus_message *, int64_t) {
    static bool noted;
    note_once(&noted, "cv_bus_message_set_priority() is deprecated and does nothing.");
    return 0;
}

// ---- Changes until the message is sealed ----

static void set_flag(cv_bus_message *m, uint8_t flag, bool on) {
    // The operators work on int, hence the cast back. Clearing flag 1 in 5 leaves 4.
    m->header->flags = static_cast<uint8_t>(on ? m->header->flags | flag : m->header->flags & ~flag);
}

int cv_bus_message_set_expect_reply(cv_bus_message *m, int on) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(is_call(m), -EPERM);
    // The flag on the wire says the opposite, that no reply is expected, so the value is turned
    // round.
    set_flag(m, BUS_MESSAGE_NO_REPLY_EXPECTED, !on);
    return 0;
}
int cv_bus_message_set_auto_start(cv_bus_message *m, int on) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    set_flag(m, BUS_MESSAGE_NO_AUTO_START, !on);
    return 0;
}
int cv_bus_message_set_allow_interactive_authorization(cv_bus_message *m, int on) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    // Accepted for any type of message, but the getter reports it for calls only.
    set_flag(m, BUS_MESSAGE_ALLOW_INTERACTIVE_AUTHORIZATION, on);
    return 0;
}

// Each name can be set once. Fields are only ever appended, so a second one would leave two of the
// same kind in the header; a view that is already there therefore gives -EEXIST.
static int set_name(cv_bus_message *m, BusHeaderField code, const char *cv_bus_message::*view,
                    const char *name) {
    check_return(m, -EINVAL);
    check_return(service_name_is_valid(name), -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(!(m->*view), -EEXIST);
    return message_append_field_string(m, code, CV_BUS_TYPE_STRING, name, &(m->*view));
}
int cv_bus_message_set_destination(cv_bus_message *m, const char *destination) {
    return set_name(m, BUS_MESSAGE_HEADER_DESTINATION, &cv_bus_message::destination, destination);
}
int cv_bus_message_set_sender(cv_bus_message *m, const char *sender) {
    return set_name(m, BUS_MESSAGE_HEADER_SENDER, &cv_bus_message::sender, sender);
}
// Also allowed after sealing, since it changes only how memory is released and nothing on the
// wire. There is no way back, and replies made from this message later inherit it.
int cv_bus_message_sensitive(cv_bus_message *m) {
    check_return(m, -EINVAL);
    m->sensitive = true;
    return 0;
}

// ---- Logging ----

char **bus_message_make_log_fields(cv_bus_message *m) {
    // Best effort: a line that cannot be allocated is left out and the rest is still returned. The
    // caller has to free the list.
    strv fields = nullptr;
    auto add = [&](const char *name, const char *value) {
        if (value)
            (void) strv_extend_assignment(&fields, name, value);
    };
    add("DBUS_MESSAGE_TYPE", bus_message_type_to_string(m->header->type));
    add("DBUS_SENDER", m->sender);
    add("DBUS_DESTINATION", m->destination);
    add("DBUS_PATH", m->path);
    add("DBUS_INTERFACE", m->interface);
    add("DBUS_MEMBER", m->member);
    (void) strv_extendf(&fields, "DBUS_MESSAGE_COOKIE=%" PRIu64, bus_message_cookie(m));
    // Zero means that the message answers nothing. The cookie above is written even when it is 0.
    if (m->reply_cookie)
        (void) strv_extendf(&fields, "DBUS_MESSAGE_REPLY_COOKIE=%" PRIu64, m->reply_cookie);
    add("DBUS_SIGNATURE", m->root_container.signature);
    add("DBUS_ERROR_NAME", m->error.name);
    add("DBUS_ERROR_MESSAGE", m->error.message);
    return fields;
}

void bus_log_message(const char *what, const char *gap, cv_bus_message *m) {
    // The arguments must follow the order in BUS_MESSAGE_LOG_FORMAT. The format has no space
    // between the member and "cookie=", so gap has to bring its own separators.
    log_debug("%s " BUS_MESSAGE_LOG_FORMAT, what, or_none(bus_message_type_to_string(m->header->type)),
              or_none(m->sender), or_none(m->destination), or_none(m->path), or_none(m->interface),
              or_none(m->member), gap, bus_message_cookie(m), m->reply_cookie,
              or_none(m->root_container.signature), or_none(m->error.name), or_none(m->error.message));
}
