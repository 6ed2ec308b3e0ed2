#include "shared/bus/bus-clients.h"

#include "basic/text/label-text.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"

#include <inttypes.h>

int bus_name_has_owner(cv_bus *bus, const char *name, cv_bus_error *error) {
    check(bus);
    check(name);
    OwnedMessage reply;
    TRY(cv_bus_call_method(bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
                           "NameHasOwner", error, Out(reply), "s", name));
    int has_owner;
    const int r = cv_bus_message_read(reply.get(), "b", &has_owner);
    return r < 0 ? cv_bus_error_set_errno(error, r) : has_owner;
}

int bus_track_add_name_many(cv_bus_track *track, char **names) {
    check(track);
    int result = 0;
    for (const char *name : each_string(names)) {
        const int r = cv_bus_track_add_name(track, name);
        if (r < 0 && result == 0)
            result = r;
    }
    return result;
}

int bus_path_encode_unique(cv_bus *bus, const char *prefix, const char *sender_id, const char *external_id,
                           char **ret_path) {
    check_return(bus || (sender_id && external_id), -EINVAL);
    check_return(object_path_is_valid(prefix), -EINVAL);
    check_return(ret_path, -EINVAL);
    if (!sender_id)
        TRY(cv_bus_get_unique_name(bus, &sender_id));
    char counted[24];
    if (!external_id) {
        snprintf(counted, sizeof counted, "%" PRIu64, ++bus->cookie);
        external_id = counted;
    }
    const OwnedString sender(TRY_NEW(bus_label_escape(sender_id)));
    const OwnedString external(TRY_NEW(bus_label_escape(external_id)));
    OwnedString path = TRY_NEW(strjoin(prefix, "/", sender.get(), "/", external.get()));
    *ret_path = path.release();
    return 0;
}

int bus_path_decode_unique(const char *path, const char *prefix, char **ret_sender, char **ret_external) {
    check(object_path_is_valid(path));
    check(object_path_is_valid(prefix));
    check(ret_sender);
    check(ret_external);
    const char *rest = object_path_startswith(path, prefix);
    const char *slash = rest ? strchr(rest, '/') : nullptr;
    if (!slash) {
        *ret_sender = *ret_external = nullptr;
        return 0;
    }
    OwnedString sender(TRY_NEW(bus_label_unescape_n(rest, static_cast<size_t>(slash - rest))));
    OwnedString external(TRY_NEW(bus_label_unescape_n(slash + 1, strlen(slash + 1))));
    *ret_sender = sender.release();
    *ret_external = external.release();
    return 1;
}
