#pragma once
// Turns the members of a JSON object into fields of a record, as a table says:
//
//     static const JsonDispatch fields[] = {
//         {"name", JSON_VARIANT_STRING, json_dispatch_string, offsetof(Request, name), JSON_MANDATORY},
//         {"size", JSON_VARIANT_UNSIGNED, json_dispatch_uint64, offsetof(Request, size), {}},
//         {},
//     };
//     TRY(json_dispatch_full(parameters, fields, nullptr, JSON_LOG, &request, nullptr));
#include "basic/log/log.h"
#include "fundamental/flags.h"
#include "shared/json/json-value.h"

enum JsonDispatchFlags : unsigned {
    JSON_PERMISSIVE = 1u << 0, // skip what is wrong
    JSON_MANDATORY = 1u << 1,
    JSON_LOG = 1u << 2,
    JSON_SAFE = 1u << 3,  // no control characters, quotes or backslashes in texts
    JSON_RELAX = 1u << 4, // the relaxed rules for user and group names
    JSON_DEBUG = 1u << 5,
    JSON_WARNING = 1u << 6,
};
CV_FLAGS(JsonDispatchFlags);

// Writes the target only on success.
typedef int (*JsonDispatchCallback)(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                    void *target);

// An entry without a name ends the table. One named JSON_ANY_FIELD takes a member that no entry before it
// names.
struct JsonDispatch {
    const char *name = nullptr;
    JsonVariantType type = _JSON_VARIANT_TYPE_INVALID; // that one accepts any type
    JsonDispatchCallback callback = nullptr;
    size_t offset = 0;
    JsonDispatchFlags flags = {};
};
#define JSON_ANY_FIELD (reinterpret_cast<const char *>(-1))

CV_API_BEGIN
// Returns how many members were taken. Members that no entry names go to the last resort, when there is one.
// -EADDRNOTAVAIL: unexpected, -ENOTUNIQ: there twice, -ENXIO: missing; *reterr_bad_field names the member.
int json_dispatch_full(JsonVariant *v, const JsonDispatch table[], JsonDispatchCallback last_resort,
                       JsonDispatchFlags flags, void *userdata, const char **reterr_bad_field);

// Targets: bool, int (-1 for null), and the integer that the name says.
int json_dispatch_boolean(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_tristate(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_int64(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_int32(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_int16(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_uint64(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_uint32(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_uint16(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
// char *, const char * (belongs to the value), and a vector of texts.
int json_dispatch_string(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_const_string(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_strv(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
// JsonVariant *, with and without a reference.
int json_dispatch_variant(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_variant_noref(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                void *target);
// uid_t or gid_t, char *, cv_id128_t, and struct iovec with a buffer of its own.
int json_dispatch_uid_gid(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_user_group_name(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target);
int json_dispatch_id128(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_unbase64_iovec(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                 void *target);
// Refuses the member.
int json_dispatch_unsupported(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);

// Logs a problem with the place that the value was read from; returns the negative error.
int json_log_internal(JsonVariant *variant, int level, int error, const char *file, int line,
                      const char *func, const char *format, ...) __attribute__((format(printf, 7, 8)));
CV_API_END

constexpr int json_dispatch_level(JsonDispatchFlags flags) {
    return !(flags & JSON_LOG) || flags & JSON_DEBUG  ? LOG_DEBUG
           : flags & (JSON_PERMISSIVE | JSON_WARNING) ? LOG_WARNING
                                                      : LOG_ERR;
}

// return json_log(variant, flags, synthetic_errno(EINVAL), "JSON field '%s' is not a path.", name);
#define json_log_full(variant, level, error, ...)                                                            \
    ({                                                                                                       \
        const int macro_level = (level), macro_error = (error);                                              \
        failure_result((macro_level & LOG_PRIMASK) <= log_max_level                                          \
                           ? json_log_internal(variant, macro_level, macro_error, __FILE__, __LINE__,        \
                                               __func__, __VA_ARGS__)                                        \
                           : -((macro_error < 0 ? -macro_error : macro_error) & ~(1 << 30)));                \
    })
#define json_log(variant, flags, error, ...)                                                                 \
    json_log_full(variant, json_dispatch_level(flags), error, __VA_ARGS__)
