// The usual sequences in one call each.
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-signature.h"

#include <unistd.h>

#define PROPERTIES_INTERFACE "org.freedesktop.DBus.Properties"

#define OPEN_CONNECTION(bus)                                                                                 \
    BUS_ARGUMENT(bus);                                                                                       \
    BUS_ORIGIN(bus);                                                                                         \
    if (!BUS_IS_OPEN(bus->state))                                                                            \
    return -ENOTCONN

// Collects the arguments of a variadic function for the form that does the work.
#define FORWARD(last, call)                                                                                  \
    ({                                                                                                       \
        va_list arguments;                                                                                   \
        va_start(arguments, last);                                                                           \
        const int r = call;                                                                                  \
        va_end(arguments);                                                                                   \
        r;                                                                                                   \
    })

static int append_values(cv_bus_message *m, const char *types, va_list arguments) {
    return is_empty(types) ? 0 : cv_bus_message_appendv(m, types, arguments);
}

// A failure that we found ourselves also goes into the caller's error.
static int note_error(cv_bus_error *error, int r) { return r < 0 ? cv_bus_error_set_errno(error, r) : r; }

int cv_bus_message_send(cv_bus_message *m) {
    check_return(m, -EINVAL);
    check_return(m->bus, -EINVAL);
    BUS_ORIGIN(m->bus);
    return cv_bus_send(m->bus, m, nullptr);
}

// ---- Signals ----

int cv_bus_emit_signal_tov(cv_bus *bus, const char *destination, const char *path, const char *interface,
                           const char *member, const char *types, va_list arguments) {
    OPEN_CONNECTION(bus);
    OwnedMessage m;
    TRY(cv_bus_message_new_signal_to(bus, Out(m), destination, path, interface, member));
    TRY(append_values(m.get(), types, arguments));
    return cv_bus_send(bus, m.get(), nullptr);
}

int cv_bus_emit_signal_to(cv_bus *bus, const char *destination, const char *path, const char *interface,
                          const char *member, const char *types, ...) {
    return FORWARD(types,
                   cv_bus_emit_signal_tov(bus, destination, path, interface, member, types, arguments));
}

int cv_bus_emit_signalv(cv_bus *bus, const char *path, const char *interface, const char *member,
                        const char *types, va_list arguments) {
    return cv_bus_emit_signal_tov(bus, nullptr, path, interface, member, types, arguments);
}

int cv_bus_emit_signal(cv_bus *bus, const char *path, const char *interface, const char *member,
                       const char *types, ...) {
    return FORWARD(types, cv_bus_emit_signalv(bus, path, interface, member, types, arguments));
}

// ---- Calls ----

int cv_bus_call_method_asyncv(cv_bus *bus, cv_bus_slot **ret_slot, const char *destination, const char *path,
                              const char *interface, const char *member, cv_bus_message_handler callback,
                              void *userdata, const char *types, va_list arguments) {
    OPEN_CONNECTION(bus);
    OwnedMessage m;
    TRY(cv_bus_message_new_method_call(bus, Out(m), destination, path, interface, member));
    TRY(append_values(m.get(), types, arguments));
    return cv_bus_call_async(bus, ret_slot, m.get(), callback, userdata, 0);
}

int cv_bus_call_method_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *destination, const char *path,
                             const char *interface, const char *member, cv_bus_message_handler callback,
                             void *userdata, const char *types, ...) {
    return FORWARD(types, cv_bus_call_method_asyncv(bus, ret_slot, destination, path, interface, member,
                                                    callback, userdata, types, arguments));
}

int cv_bus_call_methodv(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, cv_bus_error *error, cv_bus_message **ret_reply,
                        const char *types, va_list arguments) {
    OwnedMessage m;
    const int r = [&]() -> int {
        OPEN_CONNECTION(bus);
        TRY(cv_bus_message_new_method_call(bus, Out(m), destination, path, interface, member));
        return append_values(m.get(), types, arguments);
    }();
    return r < 0 ? note_error(error, r) : cv_bus_call(bus, m.get(), 0, error, ret_reply);
}

int cv_bus_call_method(cv_bus *bus, const char *destination, const char *path, const char *interface,
                       const char *member, cv_bus_error *error, cv_bus_message **ret_reply, const char *types,
                       ...) {
    return FORWARD(types, cv_bus_call_methodv(bus, destination, path, interface, member, error, ret_reply,
                                              types, arguments));
}

// ---- Replies ----

// 0 when the caller waits for no reply.
static int check_call(cv_bus_message *call) {
    check_return(call, -EINVAL);
    check_return(call->sealed, -EPERM);
    check_return(call->header->type == CV_BUS_MESSAGE_METHOD_CALL, -EINVAL);
    check_return(call->bus, -EINVAL);
    BUS_ORIGIN(call->bus);
    if (!BUS_IS_OPEN(call->bus->state))
        return -ENOTCONN;
    return bus_message_expects_reply(call);
}

int cv_bus_reply_method_returnv(cv_bus_message *call, const char *types, va_list arguments) {
    if (const int r = check_call(call); r <= 0)
        return r;
    OwnedMessage m;
    TRY(cv_bus_message_new_method_return(call, Out(m)));
    TRY(append_values(m.get(), types, arguments));
    return cv_bus_message_send(m.get());
}

int cv_bus_reply_method_return(cv_bus_message *call, const char *types, ...) {
    return FORWARD(types, cv_bus_reply_method_returnv(call, types, arguments));
}

int cv_bus_reply_method_error(cv_bus_message *call, const cv_bus_error *e) {
    check_return(call, -EINVAL);
    check_return(call->sealed, -EPERM);
    check_return(call->header->type == CV_BUS_MESSAGE_METHOD_CALL, -EINVAL);
    check_return(cv_bus_error_is_set(e), -EINVAL);
    if (const int r = check_call(call); r <= 0)
        return r;
    OwnedMessage m;
    TRY(cv_bus_message_new_method_error(call, Out(m), e));
    return cv_bus_message_send(m.get());
}

int cv_bus_reply_method_errno(cv_bus_message *call, int error, const cv_bus_error *e) {
    if (const int r = check_call(call); r <= 0)
        return r;
    if (cv_bus_error_is_set(e))
        return cv_bus_reply_method_error(call, e);
    BusError made;
    (void) cv_bus_error_set_errno(&made, error);
    return cv_bus_reply_method_error(call, &made);
}

int cv_bus_reply_method_errorfv(cv_bus_message *call, const char *name, const char *format,
                                va_list arguments) {
    if (const int r = check_call(call); r <= 0)
        return r;
    BusError error;
    (void) cv_bus_error_setfv(&error, name, format, arguments);
    return cv_bus_reply_method_error(call, &error);
}

int cv_bus_reply_method_errorf(cv_bus_message *call, const char *name, const char *format, ...) {
    return FORWARD(format, cv_bus_reply_method_errorfv(call, name, format, arguments));
}

int cv_bus_reply_method_errnofv(cv_bus_message *call, int error, const char *format, va_list arguments) {
    if (const int r = check_call(call); r <= 0)
        return r;
    BusError made;
    (void) cv_bus_error_set_errnofv(&made, error, format, arguments);
    return cv_bus_reply_method_error(call, &made);
}

int cv_bus_reply_method_errnof(cv_bus_message *call, int error, const char *format, ...) {
    return FORWARD(format, cv_bus_reply_method_errnofv(call, error, format, arguments));
}

// ---- Properties of others ----

static int check_property(cv_bus **bus, const char *interface, const char *member, bool arguments_are_valid) {
    BUS_ARGUMENT(*bus);
    check_return(is_empty(interface) || interface_name_is_valid(interface), -EINVAL);
    check_return(member_name_is_valid(member), -EINVAL);
    check_return(arguments_are_valid, -EINVAL);
    BUS_ORIGIN((*bus));
    return BUS_IS_OPEN((*bus)->state) ? 0 : -ENOTCONN;
}

static int ask_property(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, bool arguments_are_valid, cv_bus_error *error,
                        OwnedMessage *ret) {
    const int r = check_property(&bus, interface, member, arguments_are_valid);
    if (r < 0)
        return note_error(error, r);
    return cv_bus_call_method(bus, destination, path, PROPERTIES_INTERFACE, "Get", error, Out(*ret), "ss",
                              or_empty(interface), member);
}

int cv_bus_get_property(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, cv_bus_error *error, cv_bus_message **ret_reply,
                        const char *type) {
    OwnedMessage reply;
    TRY(ask_property(bus, destination, path, interface, member, ret_reply && signature_is_single(type, false),
                     error, &reply));
    const int r = cv_bus_message_enter_container(reply.get(), CV_BUS_TYPE_VARIANT, type);
    if (r < 0)
        return note_error(error, r);
    *ret_reply = reply.release();
    return 0;
}

int cv_bus_get_property_trivial(cv_bus *bus, const char *destination, const char *path, const char *interface,
                                const char *member, cv_bus_error *error, char type, void *ret) {
    OwnedMessage reply;
    TRY(ask_property(bus, destination, path, interface, member, bus_type_is_trivial(type) && ret, error,
                     &reply));
    const char contents[] = {type, 0};
    int r = cv_bus_message_enter_container(reply.get(), CV_BUS_TYPE_VARIANT, contents);
    if (r >= 0)
        r = cv_bus_message_read_basic(reply.get(), type, ret);
    return r < 0 ? note_error(error, r) : 0;
}

int cv_bus_get_property_string(cv_bus *bus, const char *destination, const char *path, const char *interface,
                               const char *member, cv_bus_error *error, char **ret) {
    OwnedMessage reply;
    TRY(ask_property(bus, destination, path, interface, member, ret, error, &reply));
    const char *text;
    int r = cv_bus_message_enter_container(reply.get(), CV_BUS_TYPE_VARIANT, "s");
    if (r >= 0)
        r = cv_bus_message_read_basic(reply.get(), CV_BUS_TYPE_STRING, &text);
    OwnedString copy(r >= 0 ? strdup(text) : nullptr);
    if (r >= 0 && !copy)
        r = -ENOMEM;
    if (r < 0)
        return note_error(error, r);
    *ret = copy.release();
    return 0;
}

int cv_bus_get_property_strv(cv_bus *bus, const char *destination, const char *path, const char *interface,
                             const char *member, cv_bus_error *error, char ***ret) {
    OwnedMessage reply;
    TRY(ask_property(bus, destination, path, interface, member, ret, error, &reply));
    int r = cv_bus_message_enter_container(reply.get(), CV_BUS_TYPE_VARIANT, nullptr);
    if (r >= 0)
        r = cv_bus_message_read_strv(reply.get(), ret);
    return r < 0 ? note_error(error, r) : 0;
}

int cv_bus_set_propertyv(cv_bus *bus, const char *destination, const char *path, const char *interface,
                         const char *member, cv_bus_error *error, const char *type, va_list arguments) {
    OwnedMessage m;
    const int r = [&]() -> int {
        TRY(check_property(&bus, interface, member, signature_is_single(type, false)));
        TRY(cv_bus_message_new_method_call(bus, Out(m), destination, path, PROPERTIES_INTERFACE, "Set"));
        TRY(cv_bus_message_append(m.get(), "ss", or_empty(interface), member));
        TRY(cv_bus_message_open_container(m.get(), CV_BUS_TYPE_VARIANT, type));
        TRY(cv_bus_message_appendv(m.get(), type, arguments));
        return cv_bus_message_close_container(m.get());
    }();
    return r < 0 ? note_error(error, r) : cv_bus_call(bus, m.get(), 0, error, nullptr);
}

int cv_bus_set_property(cv_bus *bus, const char *destination, const char *path, const char *interface,
                        const char *member, cv_bus_error *error, const char *type, ...) {
    return FORWARD(type,
                   cv_bus_set_propertyv(bus, destination, path, interface, member, error, type, arguments));
}

// ---- Matches ----

static int make_signal_match(cv_bus **bus, const char *sender, const char *path, const char *interface,
                             const char *member, OwnedString *ret) {
    BUS_ARGUMENT(*bus);
    BUS_ORIGIN((*bus));
    check_return(!sender || service_name_is_valid(sender), -EINVAL);
    check_return(!path || object_path_is_valid(path), -EINVAL);
    check_return(!interface || interface_name_is_valid(interface), -EINVAL);
    check_return(!member || member_name_is_valid(member), -EINVAL);
    auto prefix = [](const char *value, const char *text) { return value ? text : ""; };
    auto end = [](const char *value) { return value ? "'" : ""; };
    *ret = TRY_NEW(strjoin("type='signal'", prefix(sender, ",sender='"), or_empty(sender), end(sender),
                           prefix(path, ",path='"), or_empty(path), end(path),
                           prefix(interface, ",interface='"), or_empty(interface), end(interface),
                           prefix(member, ",member='"), or_empty(member), end(member)));
    return 0;
}

int cv_bus_match_signal(cv_bus *bus, cv_bus_slot **ret_slot, const char *sender, const char *path,
                        const char *interface, const char *member, cv_bus_message_handler callback,
                        void *userdata) {
    OwnedString match;
    TRY(make_signal_match(&bus, sender, path, interface, member, &match));
    return cv_bus_add_match(bus, ret_slot, match.get(), callback, userdata);
}

int cv_bus_match_signal_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *sender, const char *path,
                              const char *interface, const char *member, cv_bus_message_handler callback,
                              cv_bus_message_handler install_callback, void *userdata) {
    OwnedString match;
    TRY(make_signal_match(&bus, sender, path, interface, member, &match));
    return cv_bus_add_match_async(bus, ret_slot, match.get(), callback, install_callback, userdata);
}

// ---- Who calls? ----

static int check_received(cv_bus_message *call) {
    check_return(call, -EINVAL);
    check_return(call->sealed, -EPERM);
    check_return(call->bus, -EINVAL);
    BUS_ORIGIN(call->bus);
    return 0;
}

int cv_bus_query_sender_creds(cv_bus_message *call, uint64_t mask, cv_bus_creds **ret) {
    TRY(check_received(call));
    check_return(ret, -EINVAL);
    if (!BUS_IS_OPEN(call->bus->state))
        return -ENOTCONN;
    cv_bus_creds *known = cv_bus_message_get_creds(call);
    if (known && !(mask & ~CV_BUS_CREDS_AUGMENT & ~known->mask)) {
        *ret = cv_bus_creds_ref(known);
        return 0;
    }
    if (known && ((known->mask & CV_BUS_CREDS_PID) || call->known_sender)) { // there is no more to ask for
        const int r = bus_creds_extend_by_pid(known, mask, ret);
        if (r != -ESRCH)
            return r;
        *ret = cv_bus_creds_ref(known); // the process has gone: what the message says is all there is
        return 0;
    }
    return call->sender ? cv_bus_get_name_creds(call->bus, call->sender, mask, ret)
                        : cv_bus_get_owner_creds(call->bus, mask, ret);
}

int cv_bus_query_sender_privilege(cv_bus_message *call, int capability) {
    TRY(check_received(call));
    if (!BUS_IS_OPEN(call->bus->state))
        return -ENOTCONN;
    OwnedCreds creds;
    const uid_t own_uid = getuid();
    uint64_t mask = CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID;
    if (capability >= 0)
        mask |= CV_BUS_CREDS_EFFECTIVE_CAPS;
    TRY(cv_bus_query_sender_creds(call, mask, Out(creds)));
    // What was read from /proc may belong to another process by now.
    const uint64_t augmented = cv_bus_creds_get_augmented_mask(creds.get());
    if (capability >= 0) {
        check_return(!(augmented & CV_BUS_CREDS_EFFECTIVE_CAPS), -EPERM);
        const int r = cv_bus_creds_has_effective_cap(creds.get(), capability);
        if (r > 0)
            return 1;
        if (r == 0 && own_uid == 0) // root's own services insist on the capability where it is known
            return 0;
    }
    check_return(!(augmented & (CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID)), -EPERM);
    uid_t uid;
    if (cv_bus_creds_get_euid(creds.get(), &uid) < 0 && cv_bus_creds_get_uid(creds.get(), &uid) < 0)
        return 0;
    return uid == own_uid || uid == 0;
}
