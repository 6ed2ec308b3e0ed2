#include "libcorvane/cv-bus/bus-error.h"

#include "basic/log/error-names.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <errno.h>
#include <stdint.h>
#include <stdio.h>

#define SYSTEM_ERROR_PREFIX "System.Error."

constexpr int MAP_END = -120;

static const cv_bus_error out_of_memory = {BUS_ERROR_NO_MEMORY, "Out of memory", 0};
static const cv_bus_error operation_failed = {BUS_ERROR_FAILED, "Operation failed", 0};

// Where the linker puts the maps of all source files, one behind the other.
extern "C" cv_bus_error_map __start_CORVANE_BUS_ERROR_MAP[] __attribute__((visibility("hidden")));
extern "C" cv_bus_error_map __stop_CORVANE_BUS_ERROR_MAP[] __attribute__((visibility("hidden")));

static const cv_bus_error_map **additional_maps; // ended by NULL

static int found_code(const cv_bus_error_map *entry) {
    check(entry->code > 0);
    return entry->code;
}

int bus_error_name_to_errno(const char *name) {
    if (!name)
        return EINVAL;
    if (const char *symbol = startswith(name, SYSTEM_ERROR_PREFIX)) {
        const int error = errno_from_name(symbol);
        return error > 0 ? error : EIO;
    }
    for (const cv_bus_error_map **map = additional_maps; map && *map; ++map)
        for (const cv_bus_error_map *entry = *map; entry->code != MAP_END; ++entry)
            if (streq(entry->name, name))
                return found_code(entry);
    for (const cv_bus_error_map *entry = __start_CORVANE_BUS_ERROR_MAP; entry < __stop_CORVANE_BUS_ERROR_MAP;
         ++entry)
        if (entry->code != MAP_END && streq(entry->name, name))
            return found_code(entry);
    return EIO;
}

void errno_to_bus_error_const(cv_bus_error *e, int error) {
#define DBUS_ERROR(name, message) {"org.freedesktop.DBus.Error." name, message, 0}
    *e = [error]() -> cv_bus_error {
        switch (error) {
        case EACCES:
        case EPERM:
            return DBUS_ERROR("AccessDenied", "Access denied");
        case ENOENT:
            return DBUS_ERROR("FileNotFound", "File not found");
        case ESRCH:
            return DBUS_ERROR("UnixProcessIdUnknown", "No such process");
        case EIO:
            return DBUS_ERROR("IOError", "Input/output error");
        case ENOMEM:
            return out_of_memory;
        case EEXIST:
            return DBUS_ERROR("FileExists", "File exists");
        case EINVAL:
            return DBUS_ERROR("InvalidArgs", "Invalid argument");
        case ETIME:
        case ETIMEDOUT:
            return DBUS_ERROR("Timeout", "Timed out");
        case EBADMSG:
            return DBUS_ERROR("InconsistentMessage", "Inconsistent message");
        case EOPNOTSUPP:
            return DBUS_ERROR("NotSupported", "Not supported");
        case EADDRINUSE:
            return DBUS_ERROR("AddressInUse", "Address in use");
        case EADDRNOTAVAIL:
            return DBUS_ERROR("BadAddress", "Address not available");
        case ENETRESET:
        case ECONNABORTED:
        case ECONNRESET:
            return DBUS_ERROR("Disconnected", "Disconnected");
        case ENOBUFS:
            return DBUS_ERROR("LimitsExceeded", "Limits exceeded");
        default:
            return {};
        }
    }();
#undef DBUS_ERROR
}

// Makes the texts the error's own, so that one of them can be replaced.
static bool own_texts(cv_bus_error *e) {
    if (e->need_free > 0)
        return true;
    char *name = strdup(e->name);
    if (!name)
        return false;
    *e = {name, nullptr, 1};
    return true;
}

static void take_message(cv_bus_error *e, char *message) {
    free(const_cast<char *>(e->message));
    e->message = message;
}

void bus_error_strerror(cv_bus_error *e, int error) {
    check(e);
    for (size_t size = 64;; size *= 2) {
        OwnedString buffer(allocate<char>(size));
        if (!buffer)
            return;
        errno = 0;
        const char *text = strerror_r(error, buffer.get(), size);
        if (errno == ERANGE || strlen(text) >= size - 1)
            continue;
        if (errno)
            return;
        if (text != buffer.get()) { // a constant
            if (e->need_free <= 0)
                e->message = text;
            else if (char *copy = strdup(text))
                take_message(e, copy);
        } else if (own_texts(e))
            take_message(e, buffer.release());
        return;
    }
}

static int fill_name(cv_bus_error *e, const char *name) {
    char *copy = strdup(name);
    if (!copy) {
        *e = out_of_memory;
        return -ENOMEM;
    }
    *e = {copy, nullptr, 1};
    return 0;
}

int cv_bus_error_set(cv_bus_error *e, const char *name, const char *message) {
    if (!name)
        return 0;
    if (e) {
        check_return(!bus_error_is_dirty(e), -EINVAL);
        if (fill_name(e, name) < 0)
            return -ENOMEM;
        if (message)
            e->message = strdup(message);
    }
    return -bus_error_name_to_errno(name);
}

int cv_bus_error_setfv(cv_bus_error *e, const char *name, const char *format, va_list arguments) {
    if (!name)
        return 0;
    if (e) {
        check_return(!bus_error_is_dirty(e), -EINVAL);
        if (fill_name(e, name) < 0)
            return -ENOMEM;
        char *message;
        if (format && vasprintf(&message, format, arguments) >= 0)
            e->message = message;
    }
    return -bus_error_name_to_errno(name);
}

int cv_bus_error_setf(cv_bus_error *e, const char *name, const char *format, ...) {
    if (!format)
        return cv_bus_error_set(e, name, nullptr);
    va_list arguments;
    va_start(arguments, format);
    const int r = cv_bus_error_setfv(e, name, format, arguments);
    va_end(arguments);
    return r;
}

int cv_bus_error_set_const(cv_bus_error *e, const char *name, const char *message) {
    if (!name)
        return 0;
    if (e) {
        check_return(!bus_error_is_dirty(e), -EINVAL);
        *e = {name, message, 0};
    }
    return -bus_error_name_to_errno(name);
}

// The name for an errno value, without the text that says what happened.
static int fill_errno_name(cv_bus_error *e, int error) {
    errno_to_bus_error_const(e, error);
    if (e->name)
        return 0;
    const char *symbol = errno_to_name(error);
    if (!symbol) {
        *e = operation_failed;
        return 0;
    }
    OwnedString name = strjoin(SYSTEM_ERROR_PREFIX, symbol);
    if (!name) {
        *e = out_of_memory;
        return -ENOMEM;
    }
    *e = {name.release(), nullptr, 1};
    return 0;
}

int cv_bus_error_set_errno(cv_bus_error *e, int error) {
    error = abs(error);
    if (!e || !error)
        return -error;
    check_return(!bus_error_is_dirty(e), -EINVAL);
    if (fill_errno_name(e, error) >= 0)
        bus_error_strerror(e, error);
    return -error;
}

int cv_bus_error_set_errnofv(cv_bus_error *e, int error, const char *format, va_list arguments) {
    error = abs(error);
    if (!e || !error)
        return -error;
    check_return(!bus_error_is_dirty(e), -EINVAL);
    const int saved = errno;
    OnExit restore([saved] {
        if (saved >= 0)
            errno = saved;
    });
    TRY(fill_errno_name(e, error));
    if (format) {
        errno = error; // for "%m"
        char *message;
        if (vasprintf(&message, format, arguments) >= 0) {
            if (own_texts(e)) {
                take_message(e, message);
                return -error;
            }
            free(message);
        }
    }
    bus_error_strerror(e, error);
    return -error;
}

int cv_bus_error_set_errnof(cv_bus_error *e, int error, const char *format, ...) {
    if (!format)
        return cv_bus_error_set_errno(e, error);
    va_list arguments;
    va_start(arguments, format);
    const int r = cv_bus_error_set_errnofv(e, error, format, arguments);
    va_end(arguments);
    return r;
}

int cv_bus_error_copy(cv_bus_error *target, const cv_bus_error *source) {
    if (!cv_bus_error_is_set(source))
        return 0;
    if (target && source->need_free == 0) {
        check_return(!bus_error_is_dirty(target), -EINVAL);
        *target = *source;
        return -bus_error_name_to_errno(source->name);
    }
    return cv_bus_error_set(target, source->name, source->message);
}

int cv_bus_error_move(cv_bus_error *target, cv_bus_error *source) {
    if (!cv_bus_error_is_set(source)) {
        if (target)
            *target = {};
        return 0;
    }
    const int r = -bus_error_name_to_errno(source->name);
    if (target) {
        *target = *source;
        *source = {};
    } else
        cv_bus_error_free(source);
    return r;
}

void cv_bus_error_free(cv_bus_error *e) {
    if (!e)
        return;
    if (e->need_free > 0) {
        free(const_cast<char *>(e->name));
        free(const_cast<char *>(e->message));
    }
    *e = {};
}

int cv_bus_error_is_set(const cv_bus_error *e) { return e && e->name; }
bool bus_error_is_dirty(const cv_bus_error *e) { return e && (e->name || e->message || e->need_free); }
int cv_bus_error_has_name(const cv_bus_error *e, const char *name) { return e && streq(e->name, name); }

int cv_bus_error_has_names_sentinel(const cv_bus_error *e, ...) {
    if (!cv_bus_error_is_set(e))
        return false;
    va_list names;
    va_start(names, e);
    bool found = false;
    while (const char *name = va_arg(names, const char *))
        if ((found = streq(e->name, name)))
            break;
    va_end(names);
    return found;
}

int cv_bus_error_get_errno(const cv_bus_error *e) {
    return cv_bus_error_is_set(e) ? bus_error_name_to_errno(e->name) : 0;
}

bool bus_error_is_unknown_service(const cv_bus_error *e) {
    return cv_bus_error_has_names(e, BUS_ERROR_SERVICE_UNKNOWN, BUS_ERROR_NAME_HAS_NO_OWNER,
                                  "org.freedesktop.corvane1.NoSuchUnit");
}

static bool map_is_valid(const cv_bus_error_map *map) {
    for (; map->code != MAP_END; ++map)
        if (!map->name || map->code <= 0)
            return false;
    return true;
}

int cv_bus_error_add_map(const cv_bus_error_map *map) {
    check_return(map, -EINVAL);
    check_return(map_is_valid(map), -EINVAL);
    size_t count = 0;
    for (; additional_maps && additional_maps[count]; ++count)
        if (additional_maps[count] == map)
            return 0;
    void *grown = reallocarray(additional_maps, count + 2, sizeof *additional_maps);
    if (!grown)
        return -ENOMEM;
    additional_maps = static_cast<const cv_bus_error_map **>(grown);
    additional_maps[count] = map;
    additional_maps[count + 1] = nullptr;
    return 1;
}

const char *_bus_error_message(const cv_bus_error *e, int error, char buffer[1024]) {
    if (e) {
        // The reason for a refusal is often misleading; that it was one says enough.
        if (cv_bus_error_has_name(e, BUS_ERROR_ACCESS_DENIED))
            return "Access denied";
        if (e->message)
            return e->message;
    }
    return strerror_r(abs(error), buffer, 1024);
}
