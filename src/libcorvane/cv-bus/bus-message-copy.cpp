/*
 * Copies values from a sealed message to one still being built, and rebuilds whole messages that
 * way. cv_bus_message_copy takes one value or the rest of the source's current container, and
 * copy_value calls it again for what is inside a container, so both messages go in and out of
 * containers together. bus_message_remarshal makes a new message of the same type, carries header
 * fields over, copies the body and seals the result before it replaces the old one.
 */
#include "libcorvane/cv-bus/bus-connection.h"

// Copies one value; 0 at the end of the source's container.
static int copy_value(cv_bus_message *m, cv_bus_message *source) {
    char type;
    const char *contents;
    const int r = cv_bus_message_peek_type(source, &type, &contents);
    if (r <= 0)
        return r;
    if (bus_type_facts[type].container) {
        TRY(cv_bus_message_open_container(m, type, contents));
        TRY(cv_bus_message_enter_container(source, type, contents));
        TRY(cv_bus_message_copy(m, source, true));
        TRY(cv_bus_message_close_container(m));
        return cv_bus_message_exit_container(source);
    }
    uint64_t value = 0; // large enough for every number and pointer
    TRY(cv_bus_message_read_basic(source, type, &value));
    // Texts have size 0 in the table. For them value has received a pointer, which is passed on
    // itself; for numbers its address is passed.
    const bool is_text = !bus_type_facts[type].size;
    TRY(message_append_basic(m, type, is_text ? reinterpret_cast<void *>(value) : &value, nullptr));
    return 1;
}

int cv_bus_message_copy(cv_bus_message *m, cv_bus_message *source, int all) {
    check_return(m, -EINVAL);
    check_return(source, -EINVAL);
    check_return(!m->sealed, -EPERM);
    check_return(source->sealed, -EPERM);
    bool copied = false;
    do {
        if (TRY(copy_value(m, source)) == 0)
            break;
        copied = true;
    } while (all);
    return copied;
}

int bus_message_remarshal(cv_bus *bus, cv_bus_message **m) {
    check(bus && m && *m && (*m)->sealed);
    cv_bus_message *old = *m;
    OwnedMessage copy;
    switch (old->header->type) {
    case CV_BUS_MESSAGE_METHOD_CALL:
        TRY(cv_bus_message_new_method_call(bus, Out(copy), old->destination, old->path, old->interface,
                                           old->member));
        break;
    case CV_BUS_MESSAGE_SIGNAL:
        TRY(cv_bus_message_new_signal(bus, Out(copy), old->path, old->interface, old->member));
        break;
    case CV_BUS_MESSAGE_METHOD_RETURN:
    case CV_BUS_MESSAGE_METHOD_ERROR:
        TRY(cv_bus_message_new(bus, Out(copy), old->header->type));
        copy->reply_cookie = old->reply_cookie;
        TRY(message_append_reply_cookie(copy.get(), old->reply_cookie));
        if (old->header->type == CV_BUS_MESSAGE_METHOD_ERROR && old->error.name) {
            TRY(message_append_field_string(copy.get(), BUS_MESSAGE_HEADER_ERROR_NAME, CV_BUS_TYPE_STRING,
                                            old->error.name, &copy->error.name));
            copy->error.need_free = -1;
        }
        break;
    default:
        return -EINVAL;
    }
    // A method call was given its destination on creation, so the check keeps the field from being
    // added twice.
    if (old->destination && !copy->destination)
        TRY(message_append_field_string(copy.get(), BUS_MESSAGE_HEADER_DESTINATION, CV_BUS_TYPE_STRING,
                                        old->destination, &copy->destination));
    if (old->sender && !copy->sender)
        TRY(message_append_field_string(copy.get(), BUS_MESSAGE_HEADER_SENDER, CV_BUS_TYPE_STRING,
                                        old->sender, &copy->sender));
    copy->header->flags |= old->header->flags & (BUS_MESSAGE_NO_REPLY_EXPECTED | BUS_MESSAGE_NO_AUTO_START);
    // Set before the body is copied, so that part_make_space wipes the memory it outgrows.
    copy->sensitive = old->sensitive;
    copy->dont_send = old->dont_send;

    // Somebody may have read from the old message already.
    TRY(cv_bus_message_rewind(old, true));
    TRY(cv_bus_message_copy(copy.get(), old, true));
    usec_t timeout = old->timeout;
    if (timeout == 0 && bus_message_expects_reply(old))
        TRY(cv_bus_get_method_call_timeout(bus, &timeout));
    // The old cookie is kept, so that a reply still finds its call.
    TRY(cv_bus_message_seal(copy.get(), bus_message_cookie(old), timeout));
    // The old message goes last, as its strings and body were read until here. On an earlier error
    // *m still holds it, and the unfinished copy is dropped.
    cv_bus_message_unref(old);
    *m = copy.release();
    return 0;
}
