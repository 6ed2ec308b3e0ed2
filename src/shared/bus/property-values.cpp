/*
 * Moves fields of published objects into D-Bus messages, and a bool back out of one. The callbacks
 * get a bare userdata pointer, so the field behind it must be of the very type they cast to. The
 * string set getter runs on the append helper further down, which other code can call for messages
 * of its own. Failures go back to the caller as negative numbers.
 */
#include "shared/bus/property-values.h"

#include "basic/system/resource-limits.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

int bus_property_get_bool(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply,
                          void *userdata, cv_bus_error *) {
    return cv_bus_message_append(reply, "b", int(*static_cast<bool *>(userdata)));
}

int bus_property_set_bool(cv_bus *, const char *, const char *, const char *, cv_bus_message *value,
                          void *userdata, cv_bus_error *) {
    // "b" is read into an int, which is wider than a bool, so the value goes through a local. The
    // field stays untouched when reading fails.
    int b;
    TRY(cv_bus_message_read(value, "b", &b));
    *static_cast<bool *>(userdata) = b;
    return 0;
}

int bus_property_get_tristate(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply,
                              void *userdata, cv_bus_error *) {
    return cv_bus_message_append(reply, "b", int(*static_cast<int *>(userdata) > 0));
}

int bus_property_get_id128(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply,
                           void *userdata, cv_bus_error *) {
    const auto *id = static_cast<cv_id128_t *>(userdata);
    // A size of 0 makes the array empty instead of sixteen zero bytes.
    return cv_bus_message_append_array(reply, 'y', id, cv_id128_is_null(*id) ? 0 : sizeof *id);
}

int bus_property_get_string_set(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply,
                                void *userdata, cv_bus_error *) {
    return bus_message_append_string_set(reply, *static_cast<Set **>(userdata));
}

int bus_property_get_rlimit(cv_bus *, const char *, const char *, const char *property, cv_bus_message *reply,
                            void *userdata, cv_bus_error *) {
    // Points at the suffix, or is null for the hard limit. For "LimitNOFILESoft" the name after
    // "Limit" is "NOFILESoft", and soft - name is 6, which leaves "NOFILE" to look up.
    const char *soft = endswith(property, "Soft");
    struct rlimit own;
    const struct rlimit *limit = *static_cast<struct rlimit **>(userdata);
    if (!limit) {
        const char *name = strstr(property, "Limit");
        check(name);
        name += strlen("Limit");
        const OwnedString resource(TRY_NEW(strndup(name, soft ? size_t(soft - name) : strlen(name))));
        const int number = rlimit_from_string(resource.get());
        check(number >= 0);
        if (getrlimit(static_cast<__rlimit_resource>(number), &own) < 0)
            return -errno;
        // The limit now points at a local, which is why that is declared outside this block.
        limit = &own;
    }
    // With this equality an unlimited value passes through the cast below unchanged.
    static_assert(RLIM_INFINITY == UINT64_MAX);
    return cv_bus_message_append(reply, "t", uint64_t(soft ? limit->rlim_cur : limit->rlim_max));
}

int bus_message_append_string_set(cv_bus_message *m, const Set *set) {
    check(m);
    TRY(cv_bus_message_open_container(m, 'a', "s"));
    for (const char *text : values<const char>(set))
        TRY(cv_bus_message_append_basic(m, 's', text));
    return cv_bus_message_close_container(m);
}

int bus_reply_pair_array(cv_bus_message *call, char **pairs) {
    check(call);
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(call, Out(reply)));
    // The array is opened even when there are no pairs, so the caller gets an empty one. It must
    // be closed again before the reply is sent.
    TRY(cv_bus_message_open_container(reply.get(), 'a', "{ss}"));
    for (const auto [name, value] : each_pair(pairs))
        TRY(cv_bus_message_append(reply.get(), "{ss}", name, value));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}
