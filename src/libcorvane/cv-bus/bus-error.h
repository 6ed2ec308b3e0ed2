#pragma once
// Errors as they cross the bus: a name like "org.freedesktop.DBus.Error.AccessDenied" and a text for people.
// Inside of a program they are negative errno values; maps translate between the two.
#include "fundamental/api.h"

#include <stdarg.h>

struct cv_bus_error {
    const char *name = nullptr; // NULL while the error is unset
    const char *message = nullptr;
    int need_free = 0; // 1: the texts belong to this record, 0: they are constants, -1: to a message
};

// An element of a map from names to errno values; CV_BUS_ERROR_MAP_END closes the map.
struct cv_bus_error_map {
    const char *name;
    int code;
};
#define CV_BUS_ERROR_MAP_END                                                                                 \
    { nullptr, -120 }

// Puts a map among those that the library knows from the start:
//     CV_BUS_ERROR_MAP_SECTION cv_bus_error_map my_errors[] = {{"org.example.NoSuchThing", ENOENT},
//     CV_BUS_ERROR_MAP_END};
#if __has_attribute(retain)
#define CV_BUS_ERROR_MAP_SECTION                                                                             \
    [[gnu::section("CORVANE_BUS_ERROR_MAP"), gnu::used, gnu::retain, gnu::aligned(8)]]
#else
#define CV_BUS_ERROR_MAP_SECTION [[gnu::section("CORVANE_BUS_ERROR_MAP"), gnu::used, gnu::aligned(8)]]
#endif

#define BUS_ERROR_FAILED "org.freedesktop.DBus.Error.Failed"
#define BUS_ERROR_NO_MEMORY "org.freedesktop.DBus.Error.NoMemory"
#define BUS_ERROR_NO_REPLY "org.freedesktop.DBus.Error.NoReply"
#define BUS_ERROR_ACCESS_DENIED "org.freedesktop.DBus.Error.AccessDenied"
#define BUS_ERROR_INVALID_ARGS "org.freedesktop.DBus.Error.InvalidArgs"
#define BUS_ERROR_INVALID_SIGNATURE "org.freedesktop.DBus.Error.InvalidSignature"
#define BUS_ERROR_INCONSISTENT_MESSAGE "org.freedesktop.DBus.Error.InconsistentMessage"
#define BUS_ERROR_UNKNOWN_OBJECT "org.freedesktop.DBus.Error.UnknownObject"
#define BUS_ERROR_UNKNOWN_INTERFACE "org.freedesktop.DBus.Error.UnknownInterface"
#define BUS_ERROR_UNKNOWN_METHOD "org.freedesktop.DBus.Error.UnknownMethod"
#define BUS_ERROR_UNKNOWN_PROPERTY "org.freedesktop.DBus.Error.UnknownProperty"
#define BUS_ERROR_PROPERTY_READ_ONLY "org.freedesktop.DBus.Error.PropertyReadOnly"
#define BUS_ERROR_SERVICE_UNKNOWN "org.freedesktop.DBus.Error.ServiceUnknown"
#define BUS_ERROR_NAME_HAS_NO_OWNER "org.freedesktop.DBus.Error.NameHasNoOwner"
#define BUS_ERROR_NO_SECURITY_CONTEXT "org.freedesktop.DBus.Error.SELinuxSecurityContextUnknown"

CV_API_BEGIN
extern cv_bus_error_map bus_common_errors[], bus_standard_errors[];

// These fill an unset error and return the negative errno value that it stands for. Without an error to fill
// they only return it; without a name, or for errno 0, they return 0.
int cv_bus_error_set(cv_bus_error *e, const char *name, const char *message);
int cv_bus_error_setf(cv_bus_error *e, const char *name, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int cv_bus_error_setfv(cv_bus_error *e, const char *name, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
int cv_bus_error_set_const(cv_bus_error *e, const char *name, const char *message);
int cv_bus_error_set_errno(cv_bus_error *e, int error);
int cv_bus_error_set_errnof(cv_bus_error *e, int error, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int cv_bus_error_set_errnofv(cv_bus_error *e, int error, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
int cv_bus_error_copy(cv_bus_error *target, const cv_bus_error *source);
int cv_bus_error_move(cv_bus_error *target, cv_bus_error *source);
void cv_bus_error_free(cv_bus_error *e);

int cv_bus_error_is_set(const cv_bus_error *e);
int cv_bus_error_has_name(const cv_bus_error *e, const char *name);
int cv_bus_error_has_names_sentinel(const cv_bus_error *e, ...) __attribute__((sentinel));
int cv_bus_error_get_errno(const cv_bus_error *e); // positive
bool bus_error_is_dirty(const cv_bus_error *e);
bool bus_error_is_unknown_service(const cv_bus_error *e);

// The map stays in use for as long as the process lives. 1: added, 0: it was known.
int cv_bus_error_add_map(const cv_bus_error_map *map);
int bus_error_name_to_errno(const char *name); // positive; EIO for an unknown name
void errno_to_bus_error_const(cv_bus_error *e, int error);
void bus_error_strerror(cv_bus_error *e, int error);
const char *_bus_error_message(const cv_bus_error *e, int error, char buffer[1024]);
CV_API_END

// An error that frees its texts with the scope.
struct BusError : cv_bus_error {
    BusError() = default;
    BusError(const BusError &) = delete;
    ~BusError() { cv_bus_error_free(this); }
};

template <typename... Names> bool cv_bus_error_has_names(const cv_bus_error *e, Names... names) {
    return cv_bus_error_has_names_sentinel(e, names..., nullptr);
}

// What to log about a failed call: log_warning_errno(r, "No answer: %s", BusErrorText(&error, r).text);
struct BusErrorText {
    char buffer[1024];
    const char *text;

    BusErrorText(const cv_bus_error *e, int error) : text(_bus_error_message(e, error, buffer)) {}
    BusErrorText(const BusErrorText &) = delete;
};
