/*
 * Fills the fields of a caller's record from a bus message that holds an array of property names
 * and variant values. A call first fetches all properties of an object, then each entry is looked
 * up by name in the map, whose offset gives the place in the record. The entry's own reader takes
 * the value if there is one; otherwise the type found in the message decides how it is stored. The
 * first failure ends the walk, and fields filled before it keep their new values.
 */
#include "shared/bus/property-maps.h"

#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

int bus_map_id128(cv_bus *, const char *, cv_bus_message *m, cv_bus_error *, void *field) {
    const void *bytes;
    size_t size;
    TRY(cv_bus_message_read_array(m, 'y', &bytes, &size));
    cv_id128_t id = {};
    // An empty array is accepted and gives the all-zero id; any other length than that of an id is
    // refused before the field is touched.
    if (size != 0 && size != sizeof id)
        return -EINVAL;
    memcpy_safe(&id, bytes, size);
    *static_cast<cv_id128_t *>(field) = id;
    return 0;
}

int bus_map_strv_sort(cv_bus *, const char *, cv_bus_message *m, cv_bus_error *, void *field) {
    auto *texts = static_cast<char ***>(field);
    // The new texts join those already in the vector, so the sort covers both.
    TRY(cv_bus_message_read_strv_extend(m, texts));
    strv_sort(*texts);
    return 0;
}

static int map_text(cv_bus_message *m, char type, BusMapFlags flags, void *field) {
    const char *text;
    TRY(cv_bus_message_read_basic(m, type, &text));
    // The old text is freed here, so the field must hold NULL or an allocated text beforehand.
    // Without the flag the field merely points into the message and must not be freed.
    if (flags & BUS_MAP_STRDUP)
        return free_and_strdup(static_cast<char **>(field), null_if_empty(text));
    *static_cast<const char **>(field) = null_if_empty(text);
    return 0;
}

static int map_value(cv_bus_message *m, BusMapFlags flags, void *field) {
    char type;
    TRY(cv_bus_message_peek_type(m, &type, nullptr));
    switch (type) {
    case 's':
    case 'o':
        return map_text(m, type, flags, field);
    case 'a':
        return cv_bus_message_read_strv_extend(m, static_cast<char ***>(field));
    case 'b': {
        // A boolean is read from the message as an int, so it needs a variable of that size before
        // it can go into a narrower bool.
        int b;
        TRY(cv_bus_message_read_basic(m, type, &b));
        if (flags & BUS_MAP_BOOLEAN_AS_BOOL)
            *static_cast<bool *>(field) = b;
        else
            *static_cast<int *>(field) = b;
        return 0;
    }
    case 'i':
    case 'u':
    case 'x':
    case 't':
    case 'd':
        // The number is written straight into the field, which must be as wide as the type: four
        // bytes for 'i' and 'u', eight for the others.
        return cv_bus_message_read_basic(m, type, field);
    }
    return -EOPNOTSUPP;
}

// Types whose values fit into the same field.
static char kind_of(const char *signature) {
    // Only the first character counts, so all arrays are of one kind here, and a missing signature
    // gives the kind 0.
    switch (const char type = *or_empty(signature)) {
    case 'o':
        return 's';
    case 'u':
        return 'i';
    case 't':
        return 'x';
    default:
        return type;
    }
}

static int map_property(cv_bus_message *m, const BusPropertiesMap *map, BusMapFlags flags,
                        cv_bus_error *error, void *userdata) {
    const char *member, *contents;
    TRY(cv_bus_message_read(m, "s", &member));
    // The entry without a member ends the map; leaving it out would let the search run past the
    // array. Of two entries with the same name the first wins.
    while (map->member && !streq(map->member, member))
        ++map;
    if (!map->member)
        return cv_bus_message_skip(m, "v");
    TRY(cv_bus_message_peek_type(m, nullptr, &contents));
    if (!map->set && kind_of(contents) != kind_of(map->signature)) // the field couldn't hold it
        return log_debug_errno(synthetic_errno(EINVAL), "Property %s has the type '%s' instead of '%s'.",
                               member, contents, map->signature);
    TRY(cv_bus_message_enter_container(m, 'v', contents));
    void *field = static_cast<uint8_t *>(userdata) + map->offset;
    TRY(map->set ? map->set(cv_bus_message_get_bus(m), member, m, error, field) : map_value(m, flags, field));
    return cv_bus_message_exit_container(m);
}

static int map_properties(cv_bus_message *m, const BusPropertiesMap *map, BusMapFlags flags,
                          cv_bus_error *error, void *userdata) {
    TRY(cv_bus_message_enter_container(m, 'a', "{sv}"));
    // Entering gives 0 once the array has no further entry, which ends the loop; a negative result
    // leaves the function.
    while (TRY(cv_bus_message_enter_container(m, 'e', "sv")) > 0) {
        TRY(map_property(m, map, flags, error, userdata));
        TRY(cv_bus_message_exit_container(m));
    }
    return cv_bus_message_exit_container(m);
}

int bus_message_map_all_properties(cv_bus_message *m, const BusPropertiesMap *map, BusMapFlags flags,
                                   cv_bus_error *error, void *userdata) {
    check(m);
    check(map);
    const int r = map_properties(m, map, flags, error, userdata);
    return r < 0 ? log_debug_errno(r, "Failed to parse bus message: %m") : 0;
}

int bus_map_all_properties(cv_bus *bus, const char *destination, const char *path,
                           const BusPropertiesMap *map, BusMapFlags flags, cv_bus_error *error,
                           cv_bus_message **ret_reply, void *userdata) {
    check(bus);
    check(destination);
    check(path);
    check(map);
    // Borrowed texts need the reply to stay alive, so a caller who doesn't ask for copies has to
    // take it over.
    check(ret_reply || (flags & BUS_MAP_STRDUP));
    OwnedMessage reply;
    TRY(cv_bus_call_method(bus, destination, path, "org.freedesktop.DBus.Properties", "GetAll", error,
                           Out(reply), "s", ""));
    TRY(bus_message_map_all_properties(reply.get(), map, flags, error, userdata));
    if (ret_reply)
        *ret_reply = reply.release();
    return 0;
}
