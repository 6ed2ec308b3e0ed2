/*
 * Builds the body of a message that isn't sealed yet, value by value. A value first passes
 * announce_type, which checks it against the signature of the innermost open container or lets the
 * message's own signature grow; then message_extend_body supplies aligned bytes, and move_past
 * steps the container's index on. Opening a container pushes an entry to m->containers that later
 * values are checked against, and closing pops it, so the calls must nest. The functions for
 * lists, vectors, caller-filled space and memory files are put together from these same steps.
 * Running out of memory or room sets m->poisoned, after which appends fail with -ESTALE.
 */
#include "basic/files/memory-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/io-vectors.h"
#include "basic/text/string-vector.h"
#include "basic/text/unicode-text.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/type-walk.h"

#define OPEN_MESSAGE(m)                                                                                      \
    check_return(m, -EINVAL);                                                                                \
    check_return(!m->sealed, -EPERM);                                                                        \
    check_return(!m->poisoned, -ESTALE)

// Also used when a size limit is passed: a value would be missing from the body, so the message
// must not be continued.
static int out_of_memory(cv_bus_message *m) {
    m->poisoned = true;
    return -ENOMEM;
}

// A type as it stands in a signature; a NUL in its first or last place is left out.
struct TypeText {
    char first;
    const char *contents = "";
    char last = 0;

    size_t length() const { return !!first + strlen(contents) + !!last; }
    // Compares piece by piece, so no joined text has to be allocated. signature[n] is read only
    // after n characters have matched, which keeps the read within the text and its NUL.
    bool begins(const char *signature) const {
        const size_t n = strlen(contents);
        return (!first || *signature++ == first) && strncmp(signature, contents, n) == 0 &&
               (!last || signature[n] == last);
    }
};

// Whether this type may come next. Only the message itself takes new types: its signature grows by them.
static int announce_type(cv_bus_message *m, BusMessageContainer *container, const TypeText &type) {
    // A type is already written at the index, so the new one has to agree with it. The index
    // itself moves later, in move_past, once the bytes are in the body.
    if (container->signature && container->signature[container->index])
        return type.begins(container->signature + container->index) ? 0 : -ENXIO;
    // A container's signature is fixed when it is opened, so its end means that it is full: a
    // third value in a struct of "si" gives -ENXIO.
    if (container->enclosing != 0)
        return -ENXIO;
    const size_t n = strlen(type.contents);
    // The 3 spare bytes are for the two brackets and the NUL. Behind a "u", at index 1, an array
    // of "s" asks for 1 + 1 + 3 = 5 bytes and makes the signature "uas".
    if (!greedy_realloc(container->signature, container->index + n + 3))
        return out_of_memory(m);
    char *to = container->signature + container->index;
    if (type.first)
        *to++ = type.first;
    memcpy(to, type.contents, n);
    to += n;
    if (type.last)
        *to++ = type.last;
    *to = 0;
    return 0;
}

// The same for a type of one character, which most are.
static int announce_type(cv_bus_message *m, BusMessageContainer *container, char type) {
    const char next = container->signature ? container->signature[container->index] : 0;
    return next == type ? 0 : next ? -ENXIO : announce_type(m, container, TypeText{type});
}

// In an array the index stays on the element type, so that the next element is checked against the
// same type. Elsewhere it moves past the type just used, by 4 for a struct "(si)".
static void move_past(BusMessageContainer *container, size_t length) {
    if (container->enclosing != CV_BUS_TYPE_ARRAY)
        container->index += static_cast<unsigned>(length);
}

// Copies the descriptor into the message; the value on the wire is its place there.
static int take_descriptor(cv_bus_message *m, int fd) {
    // The duplicate gets a number of 3 or more, clear of the standard streams.
    OwnedFd copy(fcntl(fd, F_DUPFD_CLOEXEC, 3));
    if (!copy)
        return -errno;
    if (!greedy_realloc(m->fds, m->n_fds + 1))
        return out_of_memory(m);
    // Stored but not counted yet: message_append_basic raises n_fds once the value is in the body,
    // and closes the duplicate if that fails.
    m->fds[m->n_fds] = copy.release();
    m->free_fds = true;
    return 0;
}

// For strings, paths and signatures value is the text itself, otherwise it points to the number.
// ret_stored, if given, receives the value's place in the body, behind the length for texts. A
// later append may move that memory, and part_make_space corrects only array lengths and
// error.message.
int message_append_basic(cv_bus_message *m, char type, const void *value, const void **ret_stored) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    const BusTypeFacts facts = bus_type_facts[type];
    check_return(facts.basic, -EINVAL);
    check_return(!m->poisoned, -ESTALE);
    BusMessageContainer *container = message_get_last_container(m);
    TRY(announce_type(m, container, type));

    const char *text = static_cast<const char *>(value);
    OwnedString valid;
    char *stored;
    switch (type) {
    case CV_BUS_TYPE_STRING:
    case CV_BUS_TYPE_OBJECT_PATH: {
        if (type == CV_BUS_TYPE_STRING) {
            // NULL counts as an empty string. Text that isn't UTF-8 is refused unless the bus has
            // escapes_texts set; then valid owns the escaped copy until the function returns, so
            // text stays usable for the copying below.
            text = text ? text : "";
            if (!utf8_is_valid(text)) {
                if (!m->bus->escapes_texts)
                    return -EINVAL;
                valid = TRY_NEW(OwnedString(utf8_escape_invalid(text)));
                text = valid.get();
            }
        } else if (!object_path_is_valid(text))
            return -EINVAL;
        const size_t length = strlen(text);
        // "abc" takes 4 + 3 + 1 = 8 bytes: the length 3, which leaves out the NUL, then the text
        // with its NUL.
        stored = static_cast<char *>(message_extend_body(m, 4, 4 + length + 1));
        if (!stored)
            return -ENOMEM;
        const auto size = static_cast<uint32_t>(length);
        memcpy(stored, &size, 4);
        memcpy(stored += 4, text, length + 1);
        break;
    }
    case CV_BUS_TYPE_SIGNATURE: {
        text = text ? text : "";
        if (!signature_is_valid(text, true))
            return -EINVAL;
        const size_t length = strlen(text);
        stored = static_cast<char *>(message_extend_body(m, 1, 1 + length + 1));
        if (!stored)
            return -ENOMEM;
        *stored++ = static_cast<char>(length);
        memcpy(stored, text, length + 1);
        break;
    }
    case CV_BUS_TYPE_BOOLEAN:
    case CV_BUS_TYPE_UNIX_FD: {
        uint32_t number;
        if (type == CV_BUS_TYPE_UNIX_FD) {
            check_return(value, -EINVAL);
            const int fd = *static_cast<const int *>(value);
            if (fd < 0)
                return -EINVAL;
            if (!m->allow_fds)
                return -EOPNOTSUPP;
            TRY(take_descriptor(m, fd));
            // Places count from 0: n_fds isn't raised yet, so the first descriptor gets 0.
            number = m->n_fds;
        } else
            number = value && *static_cast<const int *>(value);
        // A boolean fills four bytes and is 0 or 1 by now: an int of 7 has become 1, and a NULL
        // value 0.
        stored = static_cast<char *>(message_extend_body(m, 4, 4));
        if (!stored) {
            if (type == CV_BUS_TYPE_UNIX_FD)
                safe_close(m->fds[m->n_fds]);
            return -ENOMEM;
        }
        memcpy(stored, &number, 4);
        m->n_fds += type == CV_BUS_TYPE_UNIX_FD;
        break;
    }
    default:
        check_return(value, -EINVAL);
        stored = static_cast<char *>(message_extend_body(m, facts.alignment, facts.size));
        if (!stored)
            return -ENOMEM;
        memcpy(stored, value, facts.size);
    }
    move_past(container, 1);
    if (ret_stored)
        *ret_stored = stored;
    return 0;
}

int cv_bus_message_append_basic(cv_bus_message *m, char type, const void *value) {
    return message_append_basic(m, type, value, nullptr);
}

// ---- Containers ----

static int open_array(cv_bus_message *m, BusMessageContainer *enclosing, const char *contents,
                      uint32_t **ret_array_size) {
    if (!signature_is_single(contents, true))
        return -EINVAL;
    TRY(announce_type(m, enclosing, {CV_BUS_TYPE_ARRAY, contents}));
    const size_t alignment = bus_type_facts[*contents].alignment;
    auto *size = static_cast<uint32_t *>(message_extend_body(m, 4, 4));
    if (!size)
        return -ENOMEM;
    // The padding before the first element doesn't count. It may move the part that holds the length.
    BusBodyPart *part = m->body_end;
    // Kept as an offset because the next call may give this part new memory. The part is looked up
    // before that call, which may also append another part and so change body_end.
    const size_t offset =
        static_cast<size_t>(reinterpret_cast<char *>(size) - static_cast<char *>(part->data));
    // The new array isn't in m->containers yet, so this padding is added to the lengths of arrays
    // around it but not to its own. With the length at bytes 0 to 3 and elements aligned to 8, 4
    // bytes of padding follow and the length stays 0.
    if (!message_extend_body(m, alignment, 0))
        return -ENOMEM;
    size = reinterpret_cast<uint32_t *>(static_cast<char *>(part->data) + offset);
    *size = 0;
    move_past(enclosing, 1 + strlen(contents));
    *ret_array_size = size;
    return 0;
}

static int open_variant(cv_bus_message *m, BusMessageContainer *enclosing, const char *contents) {
    if (!signature_is_single(contents, false))
        return -EINVAL;
    TRY(announce_type(m, enclosing, CV_BUS_TYPE_VARIANT));
    const size_t length = strlen(contents);
    if (length > BUS_SIGNATURE_LENGTH_MAX)
        return -EINVAL;
    // The enclosing signature says just "v"; what is inside stands in the body, as a length of one
    // byte, the text and a NUL. For "as" that makes 4 bytes.
    auto *signature = static_cast<char *>(message_extend_body(m, 1, 1 + length + 1));
    if (!signature)
        return -ENOMEM;
    *signature = static_cast<char>(length);
    memcpy(signature + 1, contents, length + 1);
    move_past(enclosing, 1);
    return 0;
}

static int open_struct(cv_bus_message *m, BusMessageContainer *enclosing, const char *contents) {
    if (!signature_is_valid(contents, false) || !*contents)
        return -EINVAL;
    const TypeText type{CV_BUS_TYPE_STRUCT_BEGIN, contents, CV_BUS_TYPE_STRUCT_END};
    TRY(announce_type(m, enclosing, type));
    if (!message_extend_body(m, 8, 0))
        return -ENOMEM;
    move_past(enclosing, type.length());
    return 0;
}

static int open_dict_entry(cv_bus_message *m, const BusMessageContainer *enclosing, const char *contents) {
    if (!signature_is_pair(contents))
        return -EINVAL;
    const TypeText type{CV_BUS_TYPE_DICT_ENTRY_BEGIN, contents, CV_BUS_TYPE_DICT_ENTRY_END};
    // A dict entry can be opened only directly in an array whose element type is this very entry.
    // The array's index isn't moved, since the next pair has the same type.
    if (enclosing->enclosing != CV_BUS_TYPE_ARRAY || !type.begins(enclosing->signature + enclosing->index))
        return -ENXIO;
    return message_extend_body(m, 8, 0) ? 0 : -ENOMEM;
}

int cv_bus_message_open_container(cv_bus_message *m, char type, const char *contents) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(contents, -EINVAL);
    check_return(!m->poisoned, -ESTALE);
    if (!message_reserve_container(m))
        return out_of_memory(m);
    OwnedString signature = copy_text(contents);
    if (!signature)
        return out_of_memory(m);

    // Looked up only after the reservation, so that a reservation that moves the containers can't
    // leave this pointer dangling.
    BusMessageContainer *enclosing = message_get_last_container(m);
    const size_t before = m->body_size;
    uint32_t *array_size = nullptr;
    enclosing->saved_index = enclosing->index;
    switch (type) {
    case CV_BUS_TYPE_ARRAY:
        TRY(open_array(m, enclosing, contents, &array_size));
        break;
    case CV_BUS_TYPE_VARIANT:
        TRY(open_variant(m, enclosing, contents));
        break;
    case CV_BUS_TYPE_STRUCT:
        TRY(open_struct(m, enclosing, contents));
        break;
    case CV_BUS_TYPE_DICT_ENTRY:
        TRY(open_dict_entry(m, enclosing, contents));
        break;
    default:
        return -EINVAL;
    }
    // Pushed last, so a failure above leaves no open container behind and the copied signature is
    // freed. before is the body size ahead of the container's own padding and length.
    m->containers[m->n_containers++] = {
        .enclosing = type,
        .signature = signature.release(),
        .before = before,
        .array_size = array_size,
    };
    return 0;
}

int cv_bus_message_close_container(cv_bus_message *m) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(m->n_containers > 0, -EINVAL);
    check_return(!m->poisoned, -ESTALE);
    BusMessageContainer *container = message_get_last_container(m);
    // An array may end after whichever element, or with none. The others must have used up their
    // signature: a struct of "si" with just the string stands at 'i' and can't be closed. No bytes
    // are written here, as message_extend_containers has kept the array lengths current.
    if (container->enclosing != CV_BUS_TYPE_ARRAY && container->signature[container->index])
        return -EINVAL;
    bus_container_done(container);
    --m->n_containers;
    return 0;
}

// ---- Several values at once ----

int cv_bus_message_appendv(cv_bus_message *m, const char *types, va_list arguments) {
    check_return(m, -EINVAL);
    check_return(types, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(!m->poisoned, -ESTALE);
    // When the types of a container run out, it is closed and the walk goes on in the one around
    // it; with none left, the call is done. An error on the way undoes nothing: earlier values
    // stay and containers may still be open.
    for (TypeWalk walk(types);;) {
        if (walk.container_done()) {
            if (!walk.type_stack_pop())
                return 1;
            TRY(cv_bus_message_close_container(m));
            continue;
        }
        const char type = walk.next();
        switch (type) {
        case CV_BUS_TYPE_BYTE:
        case CV_BUS_TYPE_INT16:
        case CV_BUS_TYPE_UINT16:
        case CV_BUS_TYPE_BOOLEAN:
        case CV_BUS_TYPE_INT32:
        case CV_BUS_TYPE_UINT32:
        case CV_BUS_TYPE_UNIX_FD: {
            // Narrower arguments are promoted to int, so int has to be read. The basic append
            // copies as many bytes as the type has: 300 passed for a byte stores 44.
            const int value = va_arg(arguments, int); // the lower bytes come first
            TRY(message_append_basic(m, type, &value, nullptr));
            break;
        }
        case CV_BUS_TYPE_INT64:
        case CV_BUS_TYPE_UINT64: {
            const uint64_t value = va_arg(arguments, uint64_t);
            TRY(message_append_basic(m, type, &value, nullptr));
            break;
        }
        case CV_BUS_TYPE_DOUBLE: {
            const double value = va_arg(arguments, double);
            TRY(message_append_basic(m, type, &value, nullptr));
            break;
        }
        case CV_BUS_TYPE_STRING:
        case CV_BUS_TYPE_OBJECT_PATH:
        case CV_BUS_TYPE_SIGNATURE:
            TRY(message_append_basic(m, type, va_arg(arguments, const char *), nullptr));
            break;
        case CV_BUS_TYPE_ARRAY:
            // Measuring comes first, as contents() is what open_container needs. The element count
            // is the next argument, an unsigned ahead of the elements: "as", 2, "x", "y".
            TRY(walk.measure_array());
            TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_ARRAY, walk.contents()));
            TRY(walk.enter_array(va_arg(arguments, unsigned)));
            break;
        case CV_BUS_TYPE_VARIANT: {
            // The variant's type is an argument of its own, followed by the values for it: "v",
            // "u", 7 appends a variant that holds the number 7.
            const char *contents = va_arg(arguments, const char *);
            if (!contents)
                return -EINVAL;
            TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_VARIANT, contents));
            TRY(walk.enter_variant(contents));
            break;
        }
        case CV_BUS_TYPE_STRUCT_BEGIN:
        case CV_BUS_TYPE_DICT_ENTRY_BEGIN:
            TRY(walk.measure_members());
            TRY(cv_bus_message_open_container(
                m, type == CV_BUS_TYPE_STRUCT_BEGIN ? CV_BUS_TYPE_STRUCT : CV_BUS_TYPE_DICT_ENTRY,
                walk.contents()));
            TRY(walk.enter_members());
            break;
        default:
            return -EINVAL;
        }
    }
}

int cv_bus_message_append(cv_bus_message *m, const char *types, ...) {
    va_list arguments;
    va_start(arguments, types);
    const int r = cv_bus_message_appendv(m, types, arguments);
    va_end(arguments);
    return r;
}

int cv_bus_message_append_strv(cv_bus_message *m, char **texts) {
    OPEN_MESSAGE(m);
    TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_ARRAY, "s"));
    for (const char *text : each_string(texts))
        TRY(message_append_basic(m, CV_BUS_TYPE_STRING, text, nullptr));
    return cv_bus_message_close_container(m);
}

// ---- Space for the caller, and memory files ----

int cv_bus_message_append_string_space(cv_bus_message *m, size_t size, char **ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(!m->poisoned, -ESTALE);
    BusMessageContainer *container = message_get_last_container(m);
    TRY(announce_type(m, container, CV_BUS_TYPE_STRING));
    // Leaves room for the length and the NUL, which size doesn't include. Subtracting from the
    // limit avoids a wrap: with a size of SIZE_MAX, which total_length returns for an overflow, 4
    // + size + 1 would be 4.
    if (size > BUS_MESSAGE_SIZE_LIMIT - 5)
        return out_of_memory(m);
    auto *space = static_cast<char *>(message_extend_body(m, 4, 4 + size + 1));
    if (!space)
        return -ENOMEM;
    const auto length = static_cast<uint32_t>(size);
    memcpy(space, &length, 4);
    // The caller has yet to write the size bytes before this NUL, and should do so before
    // appending more, because the body's memory may move then.
    space[4 + size] = 0;
    move_past(container, 1);
    *ret = space + 4;
    return 0;
}

int cv_bus_message_append_array_space(cv_bus_message *m, char type, size_t size, void **ret) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(bus_type_facts[type].trivial && type != CV_BUS_TYPE_BOOLEAN, -EINVAL);
    check_return(ret || size == 0, -EINVAL);
    check_return(!m->poisoned, -ESTALE);
    const BusTypeFacts facts = bus_type_facts[type];
    if (size % facts.size != 0)
        return -EINVAL;
    const char contents[] = {type, 0};
    TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_ARRAY, contents));
    // The array is open here, so these bytes are added to its length. Closing leaves the body
    // alone, and space stays valid. For size 0 it points to a placeholder that must not be written
    // to.
    void *space = message_extend_body(m, facts.alignment, size);
    if (!space)
        return -ENOMEM;
    TRY(cv_bus_message_close_container(m));
    if (ret)
        *ret = space;
    return 0;
}

int cv_bus_message_append_array(cv_bus_message *m, char type, const void *values, size_t size) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(bus_type_facts[type].trivial, -EINVAL);
    check_return(values || size == 0, -EINVAL);
    void *space;
    TRY(cv_bus_message_append_array_space(m, type, size, &space));
    memcpy_safe(space, values, size);
    return 0;
}

// The length of all vectors; more than any message holds when the sum doesn't fit.
static size_t total_length(const iovec *vectors, unsigned n) {
    size_t size = 0;
    for (unsigned i = 0; i < n; ++i)
        if (!add_fits(size, vectors[i].iov_len, &size))
            return SIZE_MAX;
    return size;
}

// Vectors without a base stand for that many filling bytes.
static void gather(char *to, const iovec *vectors, unsigned n, char filling) {
    for (unsigned i = 0; i < n; to += vectors[i++].iov_len)
        if (vectors[i].iov_base)
            memcpy_safe(to, vectors[i].iov_base, vectors[i].iov_len);
        else
            memset(to, filling, vectors[i].iov_len);
}

int cv_bus_message_append_string_iovec(cv_bus_message *m, const iovec *vectors, unsigned n) {
    OPEN_MESSAGE(m);
    check_return(vectors || n == 0, -EINVAL);
    char *space;
    TRY(cv_bus_message_append_string_space(m, total_length(vectors, n), &space));
    gather(space, vectors, n, ' ');
    return 0;
}

int cv_bus_message_append_array_iovec(cv_bus_message *m, char type, const iovec *vectors, unsigned n) {
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(bus_type_facts[type].trivial, -EINVAL);
    check_return(vectors || n == 0, -EINVAL);
    check_return(!m->poisoned, -ESTALE);
    const size_t size = total_length(vectors, n);
    // Checked before the space is asked for: an overflowed sum of SIZE_MAX isn't a multiple of 4,
    // for example, and would come back as -EINVAL without poisoning the message.
    if (size > BUS_MESSAGE_SIZE_LIMIT)
        return out_of_memory(m);
    void *space;
    TRY(cv_bus_message_append_array_space(m, type, size, &space));
    gather(static_cast<char *>(space), vectors, n, 0);
    return 0;
}

// A sealed range of a memory file, ready to become a part of a body.
struct FileRange {
    OwnedFd fd;
    uint64_t offset, size;
};
static int take_file_range(int memfd, uint64_t offset, uint64_t size, FileRange *ret) {
    // This seals the caller's own file if it wasn't sealed, and does so before the size is read,
    // since the range is checked against that size.
    if (TRY(memfd_get_sealed(memfd)) == 0)
        TRY(memfd_set_sealed(memfd));
    ret->fd.reset(fcntl(memfd, F_DUPFD_CLOEXEC, 3));
    if (!ret->fd)
        return -errno;
    uint64_t file_size;
    TRY(memfd_get_size(ret->fd.get(), &file_size));
    // Offset 0 with UINT64_MAX means the whole file. Otherwise the range must lie inside: in a
    // file of 4096 bytes, offset 4000 leaves 96, so a size of 200 fails. Subtracting avoids the
    // overflow that offset + size could have.
    if (offset == 0 && size == UINT64_MAX)
        size = file_size;
    else if (offset > file_size || size > file_size - offset)
        return -EMSGSIZE;
    ret->offset = offset;
    ret->size = size;
    return 0;
}

static int append_file_range(cv_bus_message *m, FileRange *range) {
    if (range->size == 0)
        return 0;
    if (m->body_size + range->size > BUS_MESSAGE_SIZE_LIMIT)
        return out_of_memory(m);
    BusBodyPart *part = message_append_part(m);
    if (!part)
        return -ENOMEM;
    // Released only now that there is a part to hold it; on the failures above, the range still
    // closes the descriptor.
    part->memfd = range->fd.release();
    part->memfd_offset = range->offset;
    part->size = range->size;
    // Keeps message_extend_body from writing behind the file's bytes in this part; what follows
    // gets a part of its own.
    part->sealed = true;
    m->body_size += range->size;
    message_extend_containers(m, range->size);
    return 0;
}

int cv_bus_message_append_array_memfd(cv_bus_message *m, char type, int memfd, uint64_t offset,
                                      uint64_t size) {
    check_return(m, -EINVAL);
    check_return(memfd >= 0, -EBADF);
    check_return(bus_type_facts[type].trivial, -EINVAL);
    check_return(size > 0, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(!m->poisoned, -ESTALE);
    FileRange range;
    TRY(take_file_range(memfd, offset, size, &range));
    const BusTypeFacts facts = bus_type_facts[type];
    // The offset must be aligned because bus_body_part_map carries its place within the page over
    // to the address in memory. The size must be whole elements and fit the array's length of 32
    // bits. An empty file passes when the whole of it is asked for, and gives an empty array.
    if (offset % facts.alignment != 0 || range.size % facts.size != 0 || range.size > UINT32_MAX)
        return -EINVAL;
    const char contents[] = {type, 0};
    TRY(cv_bus_message_open_container(m, CV_BUS_TYPE_ARRAY, contents));
    TRY(append_file_range(m, &range));
    return cv_bus_message_close_container(m);
}

int cv_bus_message_append_string_memfd(cv_bus_message *m, int memfd, uint64_t offset, uint64_t size) {
    check_return(m, -EINVAL);
    check_return(memfd >= 0, -EBADF);
    check_return(size > 0, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(!m->poisoned, -ESTALE);
    FileRange range;
    TRY(take_file_range(memfd, offset, size, &range));
    // An empty file can still arrive here through a size of UINT64_MAX; without a NUL to leave
    // out, range.size - 1 would wrap.
    if (range.size == 0 || range.size > UINT32_MAX) // the file holds the string's NUL, too
        return -EINVAL;
    BusMessageContainer *container = message_get_last_container(m);
    TRY(announce_type(m, container, CV_BUS_TYPE_STRING));
    // The length goes into ordinary memory and the text stays in the file: one that holds "abc"
    // and its NUL has a range of 4 and a length of 3.
    auto *length = static_cast<uint32_t *>(message_extend_body(m, 4, 4));
    if (!length)
        return -ENOMEM;
    *length = static_cast<uint32_t>(range.size - 1);
    TRY(append_file_range(m, &range));
    move_past(container, 1);
    return 0;
}
