/*
 * Turns a received block of bytes into a message object without copying the body. The entry point
 * first checks the fixed header and the two lengths in it, then walks the header fields with a
 * reader that only moves forward, and at last checks that the fields suit the message type. The
 * names found on the way are stored as pointers into the block, so it has to live as long as the
 * message, which takes it over only when everything has succeeded.
 */
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-signature.h"

constexpr unsigned FIELD_DEPTH_MAX = 64; // values of unknown fields can hold variants in variants

// Reads the array of header fields. Positions count from its start.
class FieldReader {
public:
    explicit FieldReader(cv_bus_message *m) : m_(m), fields_(reinterpret_cast<char *>(m->header + 1)) {}
    bool more() const { return position_ < m_->fields_size; }

    int read_bytes(size_t alignment, size_t size, const char **ret) {
        // Rounds up to a multiple of the alignment, which must be a power of two: position 5 with
        // alignment 4 gives (5 + 3) & ~3 = 8, and the padding bytes 5 to 7 must then be zero.
        const size_t begin = (position_ + alignment - 1) & ~(alignment - 1);
        size_t end;
        if (!add_fits(begin, size, &end) || end > m_->fields_size)
            return -EBADMSG;
        for (; position_ < begin; ++position_)
            if (fields_[position_])
                return -EBADMSG;
        position_ = end;
        if (ret)
            *ret = fields_ + begin;
        return 0;
    }
    int read_number(uint32_t *ret) {
        const char *bytes;
        TRY(read_bytes(4, 4, &bytes));
        memcpy(ret, bytes, 4);
        *ret = bus_message_number(m_, *ret);
        return 0;
    }
    int read_string(bool (*is_valid)(const char *text), const char **ret) {
        uint32_t length;
        TRY(read_number(&length));
        // Where size_t has 32 bits, adding 1 for the NUL would wrap to 0, so this length is
        // refused first.
        if (length == UINT32_MAX)
            return -EBADMSG;
        TRY(read_text(length, ret));
        return (is_valid ? is_valid(*ret) : utf8_is_valid_n(*ret, length) != nullptr) ? 0 : -EBADMSG;
    }
    int read_signature(const char **ret) {
        const char *length;
        TRY(read_bytes(1, 1, &length));
        if (static_cast<uint8_t>(*length) == 255)
            return -EBADMSG;
        TRY(read_text(static_cast<uint8_t>(*length), ret));
        return signature_is_valid(*ret, true) ? 0 : -EBADMSG;
    }

    // Passes over values of these types; the signature ends at the given position.
    int skip_values(const char *types, const char *end, unsigned depth) {
        // The types come from the message itself, so the recursion needs a bound. Each variant,
        // array, struct or dict entry adds one level.
        if (depth > FIELD_DEPTH_MAX)
            return -EBADMSG;
        while (types < end) {
            const char type = *types;
            const BusTypeFacts facts = bus_type_facts[type];
            size_t length = 1;
            const char *text;
            if (type == CV_BUS_TYPE_STRING || type == CV_BUS_TYPE_OBJECT_PATH)
                TRY(read_string(type == CV_BUS_TYPE_OBJECT_PATH ? object_path_is_valid : nullptr, &text));
            else if (type == CV_BUS_TYPE_SIGNATURE)
                TRY(read_signature(&text));
            else if (facts.basic)
                TRY(read_bytes(facts.alignment, facts.size, nullptr));
            else if (type == CV_BUS_TYPE_VARIANT) {
                TRY(read_signature(&text));
                TRY(skip_values(text, text + strlen(text), depth + 1));
            } else {
                // A container is passed as one element: for "a{sv}u" the length is 5, the elements
                // inside are of type "{sv}", and the walk goes on at "u".
                if (signature_element_length(types, &length) < 0)
                    return -EBADMSG;
                if (type == CV_BUS_TYPE_ARRAY) {
                    uint32_t size;
                    TRY(read_number(&size));
                    if (size > BUS_ARRAY_MAX_SIZE)
                        return -EBADMSG;
                    // Reading no bytes only passes the padding before the first element. The
                    // array's size does not count it, so the end can be worked out only
                    // afterwards.
                    TRY(read_bytes(bus_type_facts[types[1]].alignment, 0, nullptr));
                    for (const size_t array_end = position_ + size; position_ < array_end;)
                        TRY(skip_values(types + 1, types + length, depth + 1));
                } else {
                    TRY(read_bytes(8, 0, nullptr));
                    TRY(skip_values(types + 1, types + length - 1, depth + 1));
                }
            }
            types += length;
        }
        return 0;
    }

private:
    int read_text(size_t length, const char **ret) {
        TRY(read_bytes(1, length + 1, ret));
        // The first NUL must be the one behind the text. With length 3, the bytes a, NUL, b, NUL
        // have it at index 1 and are refused.
        return memchr(*ret, 0, length + 1) == *ret + length ? 0 : -EBADMSG;
    }

    cv_bus_message *m_;
    const char *fields_;
    size_t position_ = 0;
};

static int read_name(FieldReader &fields, const char *type, char wanted, bool (*is_valid)(const char *),
                     const char **view) {
    // A view that is already set means that the field came twice. An empty type fails on its first
    // character, so the second is not read.
    if (*view || type[0] != wanted || type[1])
        return -EBADMSG;
    return fields.read_string(is_valid, view);
}

static int read_fields(cv_bus_message *m, uint32_t *ret_n_fds) {
    bool have_n_fds = false;
    for (FieldReader fields(m); fields.more();) {
        const char *code, *type;
        // Each field starts at a multiple of 8 with its code, followed by a variant: a signature
        // and then a value of that type.
        TRY(fields.read_bytes(8, 1, &code));
        TRY(fields.read_signature(&type));
        switch (static_cast<uint8_t>(*code)) {
        case BUS_MESSAGE_HEADER_INVALID:
            return -EBADMSG;
        case BUS_MESSAGE_HEADER_PATH:
            TRY(read_name(fields, type, CV_BUS_TYPE_OBJECT_PATH, object_path_is_well_formed, &m->path));
            break;
        case BUS_MESSAGE_HEADER_INTERFACE:
            TRY(read_name(fields, type, CV_BUS_TYPE_STRING, interface_name_is_valid, &m->interface));
            break;
        case BUS_MESSAGE_HEADER_MEMBER:
            TRY(read_name(fields, type, CV_BUS_TYPE_STRING, member_name_is_valid, &m->member));
            break;
        case BUS_MESSAGE_HEADER_ERROR_NAME:
            TRY(read_name(fields, type, CV_BUS_TYPE_STRING, interface_name_is_valid, &m->error.name));
            m->error.need_free = -1;
            break;
        case BUS_MESSAGE_HEADER_DESTINATION:
            TRY(read_name(fields, type, CV_BUS_TYPE_STRING, service_name_is_valid, &m->destination));
            break;
        case BUS_MESSAGE_HEADER_SENDER:
            TRY(read_name(fields, type, CV_BUS_TYPE_STRING, service_name_is_valid, &m->sender));
            if (*m->sender == ':' && m->bus->bus_client) {
                m->creds.unique_name = const_cast<char *>(m->sender);
                m->creds.mask |= CV_BUS_CREDS_UNIQUE_NAME & m->bus->creds_mask;
            }
            break;
        case BUS_MESSAGE_HEADER_SIGNATURE: {
            const char *signature;
            if (m->root_container.signature || !streq(type, "g"))
                return -EBADMSG;
            TRY(fields.read_signature(&signature));
            // The names stay in the buffer, but the root container gets a signature of its own.
            // Without this field it stays null, which the readers take as an empty body.
            m->root_container.signature = strdup(signature);
            if (!m->root_container.signature)
                return -ENOMEM;
            break;
        }
        case BUS_MESSAGE_HEADER_REPLY_SERIAL: {
            uint32_t cookie;
            if (m->reply_cookie || !streq(type, "u"))
                return -EBADMSG;
            TRY(fields.read_number(&cookie));
            // Zero is refused, so a cookie other than zero can also serve as the sign that the
            // field was seen.
            if (cookie == 0)
                return -EBADMSG;
            m->reply_cookie = cookie;
            break;
        }
        case BUS_MESSAGE_HEADER_UNIX_FDS:
            // A count of 0 is accepted, so the number cannot tell whether the field was seen, and
            // a flag is needed.
            if (have_n_fds || !streq(type, "u"))
                return -EBADMSG;
            TRY(fields.read_number(ret_n_fds));
            have_n_fds = true;
            break;
        default:
            TRY(fields.skip_values(type, type + strlen(type), 0));
        }
    }
    return 0;
}

static bool has_required_fields(const cv_bus_message *m) {
    switch (m->header->type) {
    case CV_BUS_MESSAGE_METHOD_CALL:
        return m->path && m->member && !m->reply_cookie;
    case CV_BUS_MESSAGE_SIGNAL:
        return m->path && m->interface && m->member && !m->reply_cookie;
    case CV_BUS_MESSAGE_METHOD_RETURN:
        return m->reply_cookie;
    case CV_BUS_MESSAGE_METHOD_ERROR:
        return m->reply_cookie && m->error.name;
    default:
        return true;
    }
}

int bus_message_from_malloc(cv_bus *bus, void *buffer, size_t length, int *fds, size_t n_fds,
                            const char *label, cv_bus_message **ret) {
    check(bus && (buffer || length == 0) && (fds || n_fds == 0) && ret);
    if (length < sizeof(BusHeader))
        return -EBADMSG;
    auto *header = static_cast<BusHeader *>(buffer);
    if (!IN_SET(header->version, 1, 2) || header->type == 0 ||
        !IN_SET(header->endian, BUS_LITTLE_ENDIAN, BUS_BIG_ENDIAN))
        return -EBADMSG;

    const size_t label_size = label ? strlen(label) + 1 : 0;
    // The label is stored right behind the message in the same allocation. The zeroed memory
    // matters too: read_fields takes a pointer that is not null for a repeated field.
    OwnedMessage m(static_cast<cv_bus_message *>(calloc(1, sizeof(cv_bus_message) + label_size)));
    if (!m)
        return -ENOMEM;
    m->n_ref = 1;
    m->bus = cv_bus_ref(bus);
    // The functions that read values refuse a message that is not sealed, and one of them is used
    // below.
    m->sealed = true;
    m->header = header;
    if (bus_message_cookie(m.get()) == 0)
        return -EBADMSG;

    const uint64_t fields_size = bus_message_number(m.get(), header->fields_size);
    const uint64_t body_size = bus_message_number(m.get(), header->body_size);
    // The sum is made in 64 bits, so two large lengths cannot wrap. Fields of 13 bytes are padded
    // to 16, and the body starts there.
    const uint64_t body_begin = sizeof(BusHeader) + align8(fields_size);
    // The first test keeps the subtraction from going below zero. The second demands an exact fit,
    // with no bytes left over behind the body.
    if (body_begin > length || body_size != length - body_begin)
        return -EBADMSG;
    m->fields_size = fields_size;
    m->body_size = m->user_body_size = body_size;
    m->fds = fds;
    m->n_fds = static_cast<unsigned>(n_fds);
    if (label) {
        m->creds.label = static_cast<char *>(memcpy(m.get() + 1, label, label_size));
        m->creds.mask |= CV_BUS_CREDS_SELINUX_CONTEXT;
    }
    if (body_size > 0) {
        m->body.data = static_cast<char *>(buffer) + body_begin;
        m->body.size = body_size;
        m->body.sealed = true;
        m->body.memfd = -EBADF;
        m->body_end = &m->body;
        m->n_body_parts = 1;
    }
    m->iovec = m->iovec_fixed;
    m->iovec_fixed[0] = {buffer, length};
    m->n_iovec = 1;

    uint32_t announced_fds = 0;
    TRY(read_fields(m.get(), &announced_fds));
    // Too few descriptors are accepted on a bus that takes turns, and the message remembers it: 2
    // announced and 1 received sets lacks_fds. With 3 received the message is refused on any bus.
    m->lacks_fds = bus->takes_turns && n_fds < announced_fds; // dropped in a flood, or a served file
    if ((announced_fds != n_fds && !m->lacks_fds) || !has_required_fields(m.get()))
        return -EBADMSG;
    // Only the library itself speaks as the local peer.
    if (streq(m->path, BUS_LOCAL_PATH) || streq(m->interface, BUS_LOCAL_NAME) ||
        streq(m->sender, BUS_LOCAL_NAME))
        return -EBADMSG;
    // The text is optional, so a failure is ignored. When it is there, the read position stands
    // behind it afterwards.
    if (header->type == CV_BUS_MESSAGE_METHOD_ERROR)
        (void) cv_bus_message_read_basic(m.get(), CV_BUS_TYPE_STRING, &m->error.message);

    // Set last on purpose: when an earlier step fails, the message is destroyed with both flags
    // still false, and the buffer and descriptors stay with the caller.
    m->free_header = m->free_fds = true;
    *ret = m.release();
    return 0;
}
