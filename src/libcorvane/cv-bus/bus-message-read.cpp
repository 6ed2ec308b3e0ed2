/*
 * Reads the body of a sealed message from front to back, guided by its signature. A read position
 * and a stack of open containers, each with its own signature and index, say which value comes
 * next. The helpers work on a copy of the position, and the public calls store it once a value has
 * proved valid. Reading and entering give 1 for success, 0 at the end of the enclosing array and a
 * negative error otherwise. Containers have to be left in the reverse order of entering, after all
 * their values were read. The calls for several values are built from those for one.
 */
#include "basic/text/string-vector.h"
#include "basic/text/unicode-text.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/type-walk.h"

// For functions that return int. Values can be read only once the message is sealed, and the last
// check leaves its semicolon to the user of the macro.
#define SEALED_MESSAGE(m)                                                                                    \
    check_return(m, -EINVAL);                                                                                \
    check_return(m->sealed, -EPERM)

// ---- Bytes of the body ----

static const char *find_part(cv_bus_message *m, size_t index, size_t size) {
    // Reads mostly go forward, so the search starts at the part that served the last one. An index
    // before that part starts again at the first, and a body without parts finds nothing.
    BusBodyPart *part = m->cached_rindex_part;
    size_t begin = m->cached_rindex_part_begin;
    if (!part || index < begin) {
        part = m->n_body_parts ? &m->body : nullptr;
        begin = 0;
    }
    for (; part; begin += part->size, part = part->next) {
        // With parts of 8 and 8 bytes, the range from 6 to 10 does not fit the first, and the
        // second begins at 8, behind its start. A range must lie within one part.
        if (index < begin)
            return nullptr; // the range began in an earlier part
        if (index + size <= begin + part->size) {
            // A part without data is mapped only when a value in it is first wanted.
            if (!part->data && bus_body_part_map(part) < 0)
                return nullptr;
            m->cached_rindex_part = part;
            m->cached_rindex_part_begin = begin;
            return part->data ? static_cast<char *>(part->data) + (index - begin) : nullptr;
        }
    }
    return nullptr;
}

// Finds the bytes at the position and moves it behind them. The padding before them must be zero.
static int message_peek_body(cv_bus_message *m, size_t *position, size_t alignment, size_t size,
                             const char **ret) {
    // The alignment must be a power of two: position 6 with alignment 4 gives (6 + 3) & ~3 = 8, so
    // 2 bytes are padding. The caller's position changes only if the call succeeds.
    const size_t begin = (*position + alignment - 1) & ~(alignment - 1);
    size_t end;
    if (!add_fits(begin, size, &end) || end > m->user_body_size)
        return -EBADMSG;
    const size_t padding = begin - *position;
    // Padding and value are looked up together first, as they usually lie in one part. The loop
    // then leaves the pointer on the value itself.
    const char *bytes = find_part(m, *position, padding + size);
    if (bytes) {
        for (size_t i = 0; i < padding; ++i)
            if (*bytes++)
                return -EBADMSG;
    } else { // the padding can lie in a part of its own
        for (size_t at = *position; at < begin; ++at) {
            const char *zero = find_part(m, at, 1);
            if (!zero || *zero)
                return -EBADMSG;
        }
        bytes = find_part(m, begin, size);
        // No bytes may be asked for, just to pass the padding, and then there need not be a part
        // to point into.
        if (!bytes && size > 0)
            return -EBADMSG;
    }
    *position = end;
    if (ret)
        *ret = bytes;
    return 0;
}

static int peek_number(cv_bus_message *m, size_t *position, uint32_t *ret) {
    const char *bytes;
    TRY(message_peek_body(m, position, 4, 4, &bytes));
    uint32_t number;
    // Copied bytewise, since the bytes need not be aligned in memory, even if their position in
    // the body is.
    memcpy(&number, bytes, 4);
    *ret = bus_message_number(m, number);
    return 0;
}

// A text of this length with its NUL, and none before.
static int peek_text(cv_bus_message *m, size_t *position, size_t length, const char **ret) {
    TRY(message_peek_body(m, position, 1, length + 1, ret));
    // Finds both a missing NUL and an early one. With length 2 the first NUL must be at index 2.
    return memchr(*ret, 0, length + 1) == *ret + length ? 0 : -EBADMSG;
}

static int peek_signature(cv_bus_message *m, size_t *position, const char **ret) {
    const char *length;
    TRY(message_peek_body(m, position, 1, 1, &length));
    // Signatures have a single length byte, and 254 is the largest value accepted.
    if (static_cast<uint8_t>(*length) == 255)
        return -EBADMSG;
    TRY(peek_text(m, position, static_cast<uint8_t>(*length), ret));
    return signature_is_valid(*ret, true) ? 0 : -EBADMSG;
}

static int peek_string(cv_bus_message *m, size_t *position, char type, const char **ret) {
    uint32_t length;
    TRY(peek_number(m, position, &length));
    // Refused before 1 is added for the NUL, which would wrap to 0 where size_t has 32 bits.
    if (length == UINT32_MAX)
        return -EBADMSG;
    TRY(peek_text(m, position, length, ret));
    // Both checks see the whole text, because peek_text has already ruled out a NUL inside it.
    const bool valid = type == CV_BUS_TYPE_OBJECT_PATH ? object_path_is_valid(*ret)
                                                       : utf8_is_valid_n(*ret, length) != nullptr;
    return valid ? 0 : -EBADMSG;
}

// ---- Where the values of a container end ----

static bool message_end_of_signature(const BusMessageContainer *container) {
    // A message without a body has no signature at all, and that counts as the end.
    return !container->signature || !container->signature[container->index];
}

// The size is converted from the message's byte order at each call, as the container only points
// to it in the body. An array that begins at 8 with size 12 ends at 20.
static bool message_end_of_array(const cv_bus_message *m, const BusMessageContainer *container) {
    // Damaged elements can reach beyond the end that the array gives.
    return container->enclosing == CV_BUS_TYPE_ARRAY &&
           m->rindex >= container->begin + bus_message_number(m, *container->array_size);
}

// The signature of an array describes one element and is used again for each, so its index stays
// at 0. Elsewhere the index moves on: in "su" it goes from 0 to 1 after the string.
static void move_past(BusMessageContainer *container, size_t length) {
    if (container->enclosing != CV_BUS_TYPE_ARRAY)
        container->index += static_cast<unsigned>(length);
}

// ---- One value ----

int cv_bus_message_read_basic(cv_bus_message *m, char type, void *ret) {
    SEALED_MESSAGE(m);
    const BusTypeFacts facts = bus_type_facts[type];
    check_return(facts.basic, -EINVAL);
    BusMessageContainer *container = message_get_last_container(m);
    // The index of an array stays at 0, so its end shows only in the position, which the next
    // check looks at. In other containers the end of the signature is an error.
    if (message_end_of_signature(container))
        return -ENXIO;
    if (message_end_of_array(m, container))
        return 0;
    if (container->signature[container->index] != type)
        return -ENXIO;

    // The message keeps its own position until the value is accepted, so after an error the same
    // value is still the next one.
    size_t position = m->rindex;
    // Types without a fixed size are texts. The caller gets a pointer into the body, not a copy.
    if (!facts.size) {
        const char *text;
        TRY(type == CV_BUS_TYPE_SIGNATURE ? peek_signature(m, &position, &text)
                                          : peek_string(m, &position, type, &text));
        if (ret)
            *static_cast<const char **>(ret) = text;
    } else {
        const char *bytes;
        TRY(message_peek_body(m, &position, facts.alignment, facts.size, &bytes));
        const bool swapped = bus_message_is_swapped(m);
        // The first argument only chooses the number type, and its value is overwritten at once.
        // Bytes are swapped if the message has the other byte order, and a boolean other than 0
        // becomes 1.
        auto give = [&]<typename Number>(Number number, auto swap) {
            memcpy(&number, bytes, sizeof number);
            number = swapped ? static_cast<Number>(swap(number)) : number;
            if (type == CV_BUS_TYPE_BOOLEAN)
                number = !!number;
            if (ret)
                memcpy(ret, &number, sizeof number);
        };
        if (type == CV_BUS_TYPE_UNIX_FD) {
            uint32_t index;
            memcpy(&index, bytes, 4);
            index = bus_message_number(m, index);
            // The body holds an index into the message's list of descriptors. With 2 descriptors,
            // index 2 is refused. The descriptor given out is the one in that list, not a
            // duplicate.
            if (index >= m->n_fds)
                return -EBADMSG;
            if (ret)
                *static_cast<int *>(ret) = m->fds[index];
        } else if (facts.size == 1)
            give(uint8_t(), [](uint8_t n) { return n; });
        else if (facts.size == 2)
            give(uint16_t(), [](uint16_t n) { return bswap_16(n); });
        else if (facts.size == 4)
            give(uint32_t(), [](uint32_t n) { return bswap_32(n); });
        else
            give(uint64_t(), [](uint64_t n) { return bswap_64(n); });
    }
    m->rindex = position;
    move_past(container, 1);
    return 1;
}

// Clears the results, so that a caller who compares the type finds 0, which matches no real type.
static int peek_nothing(char *ret_type, const char **ret_contents) {
    if (ret_type)
        *ret_type = 0;
    if (ret_contents)
        *ret_contents = nullptr;
    return 0;
}

int cv_bus_message_peek_type(cv_bus_message *m, char *ret_type, const char **ret_contents) {
    SEALED_MESSAGE(m);
    BusMessageContainer *container = message_get_last_container(m);
    if (message_end_of_signature(container) || message_end_of_array(m, container))
        return peek_nothing(ret_type, ret_contents);

    const char *at = container->signature + container->index;
    char type = *at;
    const char *contents = nullptr;
    if (type == CV_BUS_TYPE_VARIANT) {
        // The type in a variant stands in the body rather than in the signature, so it is read
        // there through a copy of the position. Without a wish for the contents, the body is not
        // touched.
        if (ret_contents) {
            size_t position = m->rindex;
            TRY(peek_signature(m, &position, &contents));
        }
    } else if (IN_SET(type, CV_BUS_TYPE_ARRAY, CV_BUS_TYPE_STRUCT_BEGIN, CV_BUS_TYPE_DICT_ENTRY_BEGIN)) {
        if (ret_contents) {
            size_t length;
            TRY(signature_element_length(at, &length));
            // Takes away the "a" of an array or both brackets: "a{sv}" has length 5 and leaves the
            // 4 characters "{sv}", while "(su)" leaves "su".
            length -= type == CV_BUS_TYPE_ARRAY ? 1 : 2;
            // Most readers look at the same elements again and again.
            const char *peeked = container->peeked_signature;
            // The last test runs only if the first characters are equal, so the old text is long
            // enough for it. It makes sure that the old text is not longer.
            if (!peeked || strncmp(peeked, at + 1, length) != 0 || peeked[length]) {
                char *copy = strndup(at + 1, length);
                if (!copy)
                    return -ENOMEM;
                // The container owns this text. A pointer from an earlier peek ends here if the
                // next element has other contents.
                free(container->peeked_signature);
                container->peeked_signature = copy;
            }
            contents = container->peeked_signature;
        }
        // The signature marks these containers by their opening bracket, but callers get and pass
        // the type codes of their own.
        if (type != CV_BUS_TYPE_ARRAY)
            type = type == CV_BUS_TYPE_STRUCT_BEGIN ? CV_BUS_TYPE_STRUCT : CV_BUS_TYPE_DICT_ENTRY;
    } else if (!bus_type_facts[type].basic)
        return -EINVAL;
    if (ret_type)
        *ret_type = type;
    if (ret_contents)
        *ret_contents = contents;
    return 1;
}

int cv_bus_message_verify_type(cv_bus_message *m, char type, const char *contents) {
    SEALED_MESSAGE(m);
    check_return(!type || bus_type_is_valid(type), -EINVAL);
    check_return(!contents || signature_is_valid(contents, true), -EINVAL);
    check_return(type || contents, -EINVAL);
    check_return(!type || !contents || bus_type_facts[type].container, -EINVAL);
    char found;
    const char *found_contents;
    const int r = cv_bus_message_peek_type(m, &found, &found_contents);
    // At the end the answer is 0, the same as for a value of another type.
    if (r <= 0)
        return r;
    return (!type || type == found) && (!contents || streq(contents, found_contents));
}

// ---- Containers ----

static bool signature_has(const BusMessageContainer *container, char first, const char *contents, char last) {
    // For "(su)u" and the contents "su" this checks the "(", the two letters and the ")" at index
    // 3. Arrays have no closing sign and pass 0, which is enough because their contents are one
    // complete type.
    const char *at = container->signature + container->index;
    const size_t n = strlen(contents);
    return *at == first && strncmp(at + 1, contents, n) == 0 && (!last || at[1 + n] == last);
}

static int enter_array(cv_bus_message *m, BusMessageContainer *enclosing, const char *contents,
                       size_t *position, uint32_t **ret_array_size) {
    if (!signature_is_single(contents, true))
        return -EINVAL;
    if (!signature_has(enclosing, CV_BUS_TYPE_ARRAY, contents, 0))
        return -ENXIO;
    const char *size;
    TRY(message_peek_body(m, position, 4, 4, &size));
    uint32_t number;
    memcpy(&number, size, 4);
    if (bus_message_number(m, number) > BUS_ARRAY_MAX_SIZE)
        return -EBADMSG;
    // The elements start at their own alignment, even if there are none. With the size at 0 to 4
    // and elements aligned to 8, they begin at 8, and the size does not count the 4 bytes between.
    TRY(message_peek_body(m, position, bus_type_facts[*contents].alignment, 0, nullptr));
    // Done after the last step that can fail, so that the enclosing container is unchanged after
    // an error.
    move_past(enclosing, 1 + strlen(contents));
    // Values stay where they are as long as the message, so the length is read there.
    *ret_array_size = reinterpret_cast<uint32_t *>(const_cast<char *>(size));
    return 0;
}

static int enter_variant(cv_bus_message *m, BusMessageContainer *enclosing, const char *contents,
                         size_t *position) {
    if (!signature_is_single(contents, false) || *contents == CV_BUS_TYPE_DICT_ENTRY_BEGIN)
        return -EINVAL;
    if (enclosing->signature[enclosing->index] != CV_BUS_TYPE_VARIANT)
        return -ENXIO;
    const char *found;
    TRY(peek_signature(m, position, &found));
    // The caller's types must match those in the body. On a mismatch the message has not moved, so
    // other contents can be tried.
    if (!streq(found, contents))
        return -ENXIO;
    move_past(enclosing, 1);
    return 0;
}

static int enter_members(cv_bus_message *m, BusMessageContainer *enclosing, char type, const char *contents,
                         size_t *position) {
    if (type == CV_BUS_TYPE_STRUCT) {
        if (!signature_is_valid(contents, false))
            return -EINVAL;
        if (!signature_has(enclosing, CV_BUS_TYPE_STRUCT_BEGIN, contents, CV_BUS_TYPE_STRUCT_END))
            return -ENXIO;
    } else {
        if (!signature_is_pair(contents))
            return -EINVAL;
        // Dict entries stand only directly in an array.
        if (enclosing->enclosing != CV_BUS_TYPE_ARRAY ||
            !signature_has(enclosing, CV_BUS_TYPE_DICT_ENTRY_BEGIN, contents, CV_BUS_TYPE_DICT_ENTRY_END))
            return -ENXIO;
    }
    TRY(message_peek_body(m, position, 8, 0, nullptr));
    // The 2 is for the brackets. For a dict entry nothing moves, since its enclosing container is
    // an array.
    move_past(enclosing, strlen(contents) + 2);
    return 0;
}

int cv_bus_message_enter_container(cv_bus_message *m, char type, const char *contents) {
    SEALED_MESSAGE(m);
    check_return(type || !contents, -EINVAL);
    // What the caller left out is taken from the next value. With neither given at the end of an
    // array, the type is 0 and the check further down returns 0.
    if (!type || !contents) {
        char found;
        const char *found_contents;
        TRY(cv_bus_message_peek_type(m, &found, &found_contents));
        if (type && type != found)
            return -ENXIO;
        type = found;
        contents = found_contents;
    }
    if (m->n_containers >= BUS_CONTAINER_DEPTH)
        return -EBADMSG;
    // Room is made before the pointer to the enclosing container is taken, since growing the list
    // could move it.
    if (!message_reserve_container(m))
        return -ENOMEM;
    BusMessageContainer *enclosing = message_get_last_container(m);
    if (message_end_of_signature(enclosing))
        return -ENXIO;
    if (message_end_of_array(m, enclosing))
        return 0;
    // The new container needs a signature of its own, because the contents can belong to the
    // caller or to the enclosing container.
    OwnedString signature = TRY_NEW(copy_text(or_empty(contents)));

    // The helpers move the enclosing index on, so it is noted first. Together with the position
    // before the container it lets undo_enter go back.
    const unsigned index = enclosing->index;
    const size_t before = m->rindex;
    size_t position = m->rindex;
    uint32_t *array_size = nullptr;
    switch (type) {
    case CV_BUS_TYPE_ARRAY:
        TRY(enter_array(m, enclosing, signature.get(), &position, &array_size));
        break;
    case CV_BUS_TYPE_VARIANT:
        TRY(enter_variant(m, enclosing, signature.get(), &position));
        break;
    case CV_BUS_TYPE_STRUCT:
    case CV_BUS_TYPE_DICT_ENTRY:
        TRY(enter_members(m, enclosing, type, signature.get(), &position));
        break;
    default:
        return -EINVAL;
    }
    // Nothing from here on can fail, so the message changes either completely or not at all.
    enclosing->saved_index = index;
    m->rindex = position;
    m->containers[m->n_containers++] = {
        .enclosing = type,
        .signature = signature.release(),
        .before = before,
        .begin = position,
        .array_size = array_size,
    };
    return 1;
}

int cv_bus_message_exit_container(cv_bus_message *m) {
    SEALED_MESSAGE(m);
    if (m->n_containers == 0)
        return -ENXIO;
    BusMessageContainer *container = message_get_last_container(m);
    // An array must end exactly where its size says, so elements that reach beyond it also give
    // -EBUSY. The container then stays open. The enclosing index already moved on when the
    // container was entered.
    if (container->enclosing == CV_BUS_TYPE_ARRAY) {
        if (container->begin + bus_message_number(m, *container->array_size) != m->rindex)
            return -EBUSY;
    } else if (!message_end_of_signature(container))
        return -EBUSY;
    bus_container_done(container);
    --m->n_containers;
    return 1;
}

// Leaves a container as if it had never been entered.
static void undo_enter(cv_bus_message *m) {
    BusMessageContainer *container = message_get_last_container(m);
    // The position from before the container is taken out first, as the container is cleaned up
    // next. The enclosing container then becomes the last one again and gets its old index back.
    m->rindex = container->before;
    bus_container_done(container);
    --m->n_containers;
    container = message_get_last_container(m);
    container->index = container->saved_index;
}

int cv_bus_message_at_end(cv_bus_message *m, int complete) {
    SEALED_MESSAGE(m);
    if (complete && m->n_containers > 0)
        return 0;
    const BusMessageContainer *container = message_get_last_container(m);
    return message_end_of_signature(container) || message_end_of_array(m, container);
}

int cv_bus_message_rewind(cv_bus_message *m, int complete) {
    SEALED_MESSAGE(m);
    // A complete rewind leaves all open containers, the other kind only goes back to the first
    // value of the current one. The result says whether the signature there holds a type at all.
    if (complete) {
        bus_message_reset_containers(m);
        m->rindex = 0;
        return !is_empty(m->root_container.signature);
    }
    BusMessageContainer *container = message_get_last_container(m);
    container->index = 0;
    m->rindex = container->begin;
    return !is_empty(container->signature);
}

// ---- Several values at once ----

int cv_bus_message_skip(cv_bus_message *m, const char *types) {
    SEALED_MESSAGE(m);
    char next[BUS_SIGNATURE_LENGTH_MAX + 1];
    // Without types, one complete value is passed, whatever it contains. Its part of the signature
    // is copied to end it with a NUL.
    if (!types) {
        const BusMessageContainer *container = message_get_last_container(m);
        if (message_end_of_signature(container))
            return -ENXIO;
        if (message_end_of_array(m, container))
            return 0;
        size_t length;
        TRY(signature_element_length(container->signature + container->index, &length));
        memcpy(next, container->signature + container->index, length);
        next[length] = 0;
        types = next;
    }
    if (!*types)
        return 0;
    while (*types) {
        const char type = *types;
        if (bus_type_facts[type].basic) {
            const int r = cv_bus_message_read_basic(m, type, nullptr);
            if (r <= 0)
                return r;
            ++types;
            continue;
        }
        // Arrays of plain numbers are passed in one step instead of one by one. Swapped messages
        // take the long way, because cv_bus_message_read_array refuses them.
        if (type == CV_BUS_TYPE_ARRAY && bus_type_facts[types[1]].trivial && !bus_message_is_swapped(m)) {
            const void *numbers;
            size_t size;
            const int r = cv_bus_message_read_array(m, types[1], &numbers, &size);
            if (r <= 0)
                return r;
            // With numbers of 4 bytes, a size of 6 leaves 2. Going through the elements would pass
            // the end as well, and leaving the array would then give the same error.
            if (size % bus_type_facts[types[1]].size != 0) // the last one is cut
                return -EBUSY;
            types += 2;
            continue;
        }
        const char *contents;
        char found = type;
        char inner[BUS_SIGNATURE_LENGTH_MAX + 1];
        // What a variant holds is known only from the body, while the contents of the other
        // containers are cut out of the given types.
        if (type == CV_BUS_TYPE_VARIANT) {
            const int r = cv_bus_message_peek_type(m, &found, &contents);
            if (r <= 0)
                return r;
            if (found != CV_BUS_TYPE_VARIANT)
                return -ENXIO;
            ++types;
        } else if (IN_SET(type, CV_BUS_TYPE_ARRAY, CV_BUS_TYPE_STRUCT_BEGIN, CV_BUS_TYPE_DICT_ENTRY_BEGIN)) {
            size_t length;
            TRY(signature_element_length(types, &length));
            if (length < 2)
                return -ERANGE;
            if (length > BUS_SIGNATURE_LENGTH_MAX)
                return -EINVAL;
            // For "a{sv}" the length is 5 and 4 characters are copied, for "(su)" it is 4 and 2
            // are copied.
            const size_t n = type == CV_BUS_TYPE_ARRAY ? length - 1 : length - 2;
            memcpy(inner, types + 1, n);
            inner[n] = 0;
            contents = inner;
            if (type != CV_BUS_TYPE_ARRAY)
                found = type == CV_BUS_TYPE_STRUCT_BEGIN ? CV_BUS_TYPE_STRUCT : CV_BUS_TYPE_DICT_ENTRY;
            types += length;
        } else
            return -EINVAL;

        const int r = cv_bus_message_enter_container(m, found, contents);
        if (r <= 0)
            return r;
        if (found == CV_BUS_TYPE_ARRAY) {
            // Each round passes one element, until the end of the array gives 0.
            for (;;) {
                const int more = TRY(cv_bus_message_skip(m, inner));
                if (more == 0)
                    break;
            }
        } else
            TRY(cv_bus_message_skip(m, message_get_last_container(m)->signature));
        TRY(cv_bus_message_exit_container(m));
    }
    return 1;
}

int cv_bus_message_readv(cv_bus_message *m, const char *types, va_list arguments) {
    SEALED_MESSAGE(m);
    check_return(types, -EINVAL);
    if (!*types)
        return 0;
    bool first = true;
    // The walk goes through the given types and opens and closes its levels in step with the
    // containers of the message.
    for (TypeWalk walk(types);; first = false) {
        if (walk.container_done()) {
            // At the outermost level there is nothing to go back to, so all types have been read.
            if (!walk.type_stack_pop())
                return 1;
            TRY(cv_bus_message_exit_container(m));
            continue;
        }
        const char type = walk.next();
        int r;
        if (bus_type_facts[type].basic)
            r = cv_bus_message_read_basic(m, type, va_arg(arguments, void *));
        else if (type == CV_BUS_TYPE_ARRAY) {
            // The contents must be measured before the array can be entered. The caller's element
            // count is taken from the arguments only afterwards: "a(su)" with count 2 is followed
            // by four pointers.
            TRY(walk.measure_array());
            r = cv_bus_message_enter_container(m, CV_BUS_TYPE_ARRAY, walk.contents());
            if (r > 0)
                TRY(walk.enter_array(va_arg(arguments, unsigned)));
        } else if (type == CV_BUS_TYPE_VARIANT) {
            // The caller has to name the expected contents of a variant, ahead of the pointers for
            // its values. Structs and dict entries take no argument of their own.
            const char *contents = va_arg(arguments, const char *);
            if (!contents)
                return -EINVAL;
            r = cv_bus_message_enter_container(m, CV_BUS_TYPE_VARIANT, contents);
            if (r > 0)
                TRY(walk.enter_variant(contents));
        } else if (IN_SET(type, CV_BUS_TYPE_STRUCT_BEGIN, CV_BUS_TYPE_DICT_ENTRY_BEGIN)) {
            TRY(walk.measure_members());
            r = cv_bus_message_enter_container(
                m, type == CV_BUS_TYPE_STRUCT_BEGIN ? CV_BUS_TYPE_STRUCT : CV_BUS_TYPE_DICT_ENTRY,
                walk.contents());
            if (r > 0)
                TRY(walk.enter_members());
        } else
            return -EINVAL;
        if (r < 0)
            return r;
        // The end of an array is a normal answer only before the first value. Later it means that
        // the types asked for more than there was, and what was read until then stays read.
        if (r == 0)
            return first ? 0 : -ENXIO;
    }
}

int cv_bus_message_read(cv_bus_message *m, const char *types, ...) {
    va_list arguments;
    va_start(arguments, types);
    const int r = cv_bus_message_readv(m, types, arguments);
    va_end(arguments);
    return r;
}

int cv_bus_message_read_array(cv_bus_message *m, char type, const void **ret, size_t *ret_size) {
    // Gives an empty array a pointer that is not null and is aligned for any number. Being static,
    // it outlives the call.
    static constexpr uint64_t nothing = 0;
    SEALED_MESSAGE(m);
    check_return(bus_type_facts[type].trivial, -EINVAL);
    check_return(ret && ret_size, -EINVAL);
    // The caller gets the bytes as they lie in the body, so there is no place to convert them.
    if (bus_message_is_swapped(m))
        return -EOPNOTSUPP;
    const char contents[] = {type, 0};
    if (TRY(cv_bus_message_enter_container(m, CV_BUS_TYPE_ARRAY, contents)) == 0) {
        *ret = nullptr;
        *ret_size = 0;
        return 0;
    }
    // Read without conversion, as swapped messages were turned away above.
    const size_t size = *message_get_last_container(m)->array_size;
    const char *bytes = reinterpret_cast<const char *>(&nothing);
    // This moves the message's own position directly, which undo_enter puts right if a step fails.
    // The numbers must lie in one part of the body.
    int r = size ? message_peek_body(m, &m->rindex, bus_type_facts[type].alignment, size, &bytes) : 0;
    if (r >= 0)
        r = cv_bus_message_exit_container(m);
    if (r < 0) {
        undo_enter(m);
        return r;
    }
    *ret = bytes;
    *ret_size = size;
    return 1;
}

int cv_bus_message_read_strv_extend(cv_bus_message *m, char ***texts) {
    SEALED_MESSAGE(m);
    check_return(texts, -EINVAL);
    char type;
    const char *contents;
    TRY(cv_bus_message_peek_type(m, &type, &contents));
    if (type != CV_BUS_TYPE_ARRAY || !streq_any(contents, "s", "o", "g"))
        return -ENXIO;
    const char element = *contents;
    const int r = cv_bus_message_enter_container(m, CV_BUS_TYPE_ARRAY, nullptr);
    if (r <= 0)
        return r;
    size_t length = SIZE_MAX; // counted once
    const char *text;
    // The loop ends at 0, the end of the array. After an error the list keeps the texts added so
    // far, and the array stays open.
    while (TRY(cv_bus_message_read_basic(m, element, &text)) > 0)
        TRY(strv_extend_with_size(texts, &length, text));
    return cv_bus_message_exit_container(m);
}

int cv_bus_message_read_strv(cv_bus_message *m, char ***ret) {
    check_return(ret, -EINVAL);
    // Collected in a list of its own, so the caller's pointer is set only on success and a
    // half-filled list is freed.
    OwnedStrings texts;
    const int r = cv_bus_message_read_strv_extend(m, InOut(texts));
    if (r > 0)
        *ret = texts.release();
    return r;
}

// ---- Arguments that match rules look at ----

// Moves to the argument, as long as only texts and lists of them stand before it.
static int go_to_argument(cv_bus_message *m, unsigned i, char *ret_type) {
    // Starts from the first argument each time, so open containers are left and the previous read
    // position is lost.
    TRY(cv_bus_message_rewind(m, true));
    for (;; --i) {
        char type;
        const char *contents;
        TRY(cv_bus_message_peek_type(m, &type, &contents));
        const bool is_text = IN_SET(type, CV_BUS_TYPE_STRING, CV_BUS_TYPE_OBJECT_PATH, CV_BUS_TYPE_SIGNATURE);
        // For the types "sasu" and argument 3, the string and the list are passed, and the number
        // at index 3 would give -ENXIO. An index behind the last argument ends the same way, since
        // the type is then 0.
        if (!is_text && (type != CV_BUS_TYPE_ARRAY || !streq_any(contents, "s", "o", "g")))
            return -ENXIO;
        if (i == 0) {
            *ret_type = type;
            return 0;
        }
        TRY(cv_bus_message_skip(m, nullptr));
    }
}

int bus_message_get_arg(cv_bus_message *m, unsigned i, const char **ret) {
    char type;
    TRY(go_to_argument(m, i, &type));
    // The text points into the message. A list is refused here, and anything but a list in the
    // function below.
    return type == CV_BUS_TYPE_ARRAY ? -ENXIO : cv_bus_message_read_basic(m, type, ret);
}

int bus_message_get_arg_strv(cv_bus_message *m, unsigned i, char ***ret) {
    char type;
    TRY(go_to_argument(m, i, &type));
    return type == CV_BUS_TYPE_ARRAY ? cv_bus_message_read_strv(m, ret) : -ENXIO;
}
