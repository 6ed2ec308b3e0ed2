/*
 * Hands each member of a JSON object to the callback that a table has for its key, and provides
 * callbacks that check a value and store it. json_dispatch_full() goes through the members first
 * and through the table second, to find required fields that didn't come. A Dispatch object
 * carries the marks of fields seen and the name of the bad field through both passes. The callback
 * of an entry writes to userdata plus the offset of that entry. Problems are logged, with their
 * place in the source where it is known, and end the run unless JSON_PERMISSIVE is set.
 */
#include "shared/json/json-fields.h"

#include "basic/log/log-records.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

#include <inttypes.h>
#include <limits.h>
#include <stdarg.h>
#include <sys/uio.h>

static const char *type_name(JsonVariantType type) { return or_none(json_variant_type_to_string(type)); }

// Whether an entry of the table takes the key. The last resort of a table takes any.
static const JsonDispatch *find_entry(const JsonDispatch *table, const char *key) {
    // The first match wins, so an entry with JSON_ANY_FIELD hides those after it. It is recognized
    // by its address, before strcmp() could read it as a name.
    for (; table->name; table++)
        if (table->name == JSON_ANY_FIELD || strcmp(table->name, key) == 0)
            return table;
    return nullptr;
}

// The one to name in messages and results. It outlives the value where the table has it.
static const char *field_name(const JsonDispatch *entry, const char *key) {
    return entry->name == JSON_ANY_FIELD ? key : entry->name;
}

namespace {

// One run over an object. Each step returns 1 for a member that was taken, 0 for one that was skipped.
class Dispatch {
public:
    Dispatch(const JsonDispatch *table, JsonDispatchCallback last_resort, JsonDispatchFlags flags,
             void *userdata, bool *seen)
        : table_(table), last_resort_(last_resort), flags_(flags), userdata_(userdata), seen_(seen) {}

    int member(const char *key, JsonVariant *value);
    int missing(JsonVariant *object, const JsonDispatch *entry);

    // Set by the step that ends the run, and possibly nullptr even then. It may point to a key
    // inside the object, which then has to outlive it.
    const char *bad_field = nullptr;

private:
    int known_member(const JsonDispatch *entry, const char *key, JsonVariant *value);

    // A problem ends the run unless it may be passed over.
    int problem(JsonDispatchFlags flags, const char *field, int result) {
        // A problem that is passed over becomes 0, so the member isn't counted and the run goes
        // on. Otherwise the field is noted for json_dispatch_full().
        if (flags & JSON_PERMISSIVE)
            return 0;
        bad_field = field;
        return result;
    }

    const JsonDispatch *const table_;
    const JsonDispatchCallback last_resort_;
    const JsonDispatchFlags flags_;
    void *const userdata_;
    bool *const seen_;
};

int Dispatch::known_member(const JsonDispatch *entry, const char *key, JsonVariant *value) {
    // The flags of an entry add to those of the run and can't take any away. One entry can be
    // permissive in a strict run, but none can be strict in a permissive one.
    const JsonDispatchFlags flags = flags_ | entry->flags;
    if (entry->type != _JSON_VARIANT_TYPE_INVALID && !json_variant_has_type(value, entry->type)) {
        json_log(value, flags, synthetic_errno(EINVAL), "Object field '%s' has wrong type %s, expected %s.",
                 key, type_name(json_variant_type(value)), type_name(entry->type));
        return problem(flags, field_name(entry, key), -EINVAL);
    }
    bool &seen = seen_[entry - table_];
    if (seen) {
        json_log(value, flags, synthetic_errno(ENOTUNIQ), "Duplicate object field '%s'.", key);
        return problem(flags, field_name(entry, key), -ENOTUNIQ);
    }
    // Set before the callback runs, so a value that it refuses in a permissive run still counts as
    // present, and a second member of that name as a duplicate. A value of the wrong type doesn't
    // get this far and leaves no mark.
    seen = true;
    // Without a callback the entry only checks the type and notes the presence. The member still
    // counts as taken.
    if (entry->callback) {
        // The offset is in bytes, hence the cast: with an offset of 16 the target begins 16 bytes
        // after userdata.
        const int r = entry->callback(key, value, flags, static_cast<char *>(userdata_) + entry->offset);
        if (r < 0)
            return problem(flags, key, r);
    }
    return 1;
}

int Dispatch::member(const char *key, JsonVariant *value) {
    if (const JsonDispatch *entry = find_entry(table_, key))
        return known_member(entry, key, value);
    // The last resort gets userdata itself, without an offset, as no entry belongs to the key. Any
    // result that isn't negative counts as one member.
    if (last_resort_) {
        const int r = last_resort_(key, value, flags_, userdata_);
        return r < 0 ? problem(flags_, key, r) : 1;
    }
    json_log(value, flags_, synthetic_errno(EADDRNOTAVAIL), "Unexpected object field '%s'.", key);
    return problem(flags_, key, -EADDRNOTAVAIL);
}

// Returns 0 or an error, so it adds nothing to the count. There is no key to name here, so a
// mandatory JSON_ANY_FIELD entry is reported without one.
int Dispatch::missing(JsonVariant *object, const JsonDispatch *entry) {
    const JsonDispatchFlags flags = flags_ | entry->flags;
    if (!(flags & JSON_MANDATORY) || seen_[entry - table_])
        return 0;
    json_log(object, flags, synthetic_errno(ENXIO), "Missing object field '%s'.",
             or_none(field_name(entry, nullptr)));
    return problem(flags, field_name(entry, nullptr), -ENXIO);
}

} // namespace

// Returns how many members were taken, or the first error that wasn't passed over. Targets filled
// before an error stay filled, so the caller still has to release what they own. The bad field is
// written only on failure.
int json_dispatch_full(JsonVariant *v, const JsonDispatch table[], JsonDispatchCallback last_resort,
                       JsonDispatchFlags flags, void *userdata, const char **reterr_bad_field) {
    check(table);
    if (!json_variant_is_object(v)) {
        json_log(v, flags, synthetic_errno(EINVAL), "JSON variant is not an object.");
        if (flags & JSON_PERMISSIVE)
            return 0;
        if (reterr_bad_field)
            *reterr_bad_field = nullptr;
        return -EINVAL;
    }

    size_t n_entries = 0;
    while (table[n_entries].name)
        n_entries++;
    // The marks go on the stack, so the size of the table has to be bounded first.
    check(n_entries < 4 * 1024 * 1024);
    // The extra byte keeps an empty table from asking for 0 bytes. The memory lasts until this
    // function returns, so it can't be allocated in a helper.
    bool *seen = static_cast<bool *>(__builtin_alloca(n_entries + 1));
    memset(seen, 0, n_entries + 1);

    Dispatch dispatch(table, last_resort, flags, userdata, seen);
    int r = 0, n_taken = 0;
    for (auto [key, value] : json_members(v)) {
        r = dispatch.member(key, value);
        if (r < 0)
            break;
        n_taken += r;
    }
    // After an error the table isn't looked through, so the field that caused it stays the one
    // that is named.
    for (const JsonDispatch *entry = table; entry->name && r >= 0; entry++)
        r = dispatch.missing(v, entry);
    if (r < 0) {
        if (reterr_bad_field)
            *reterr_bad_field = dispatch.bad_field;
        return r;
    }
    return n_taken;
}

int json_log_internal(JsonVariant *variant, int level, int error, const char *file, int line,
                      const char *func, const char *format, ...) {
    // The caller may still need errno, which is overwritten below for the message. The guard puts
    // it back on every return.
    const int saved_errno = errno;
    const OnExit restore([&] { errno = saved_errno; });

    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    // Accepts either sign and removes the mark that synthetic_errno() adds, so that a plain number
    // is left: -ENOMEM becomes ENOMEM.
    errno = (error < 0 ? -error : error) & ~synthetic_errno(0); // for "%m"
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);

    const char *source = nullptr;
    unsigned source_line = 0, source_column = 0;
    if (variant)
        json_variant_get_source(variant, &source, &source_line, &source_column);

#define JSON_MESSAGE_ID "MESSAGE_ID=c772d24e9a884cbeb9ea12625c306c01"
    // A line or column of 0 stands for an unknown place, so the message goes out without the
    // CONFIG_ fields.
    if (!source_line || !source_column)
        return log_struct_internal(level, error, file, line, func, JSON_MESSAGE_ID, LOG_MESSAGE("%s", text),
                                   NULL);
    if (!source)
        return log_struct_internal(level, error, file, line, func, JSON_MESSAGE_ID, "CONFIG_LINE=%u",
                                   source_line, "CONFIG_COLUMN=%u", source_column,
                                   LOG_MESSAGE("(string):%u:%u: %s", source_line, source_column, text), NULL);
    return log_struct_internal(level, error, file, line, func, JSON_MESSAGE_ID, "CONFIG_FILE=%s", source,
                               "CONFIG_LINE=%u", source_line, "CONFIG_COLUMN=%u", source_column,
                               LOG_MESSAGE("%s:%u:%u: %s", source, source_line, source_column, text), NULL);
}

// The result of every callback that doesn't like its value.
#define refuse(format, ...)                                                                                  \
    json_log(variant, flags, synthetic_errno(EINVAL), format, or_none(name) __VA_OPT__(, ) __VA_ARGS__)

// For an entry that names a field only to reject it, whatever its value. The macro takes variant,
// flags and name from the function around it, so each callback that uses it needs parameters with
// these names.
int json_dispatch_unsupported(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *) {
    check(variant);
    return refuse("JSON field '%s' is not allowed in this object.");
}

int json_dispatch_boolean(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    if (!json_variant_is_boolean(variant))
        return refuse("JSON field '%s' is not a boolean.");
    *static_cast<bool *>(target) = json_variant_boolean(variant);
    return 0;
}

// The target is an int, not a bool: it gets 1 for true, 0 for false and -1 for null.
int json_dispatch_tristate(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    int *value = static_cast<int *>(target);
    if (json_variant_is_null(variant)) {
        *value = -1;
        return 0;
    }
    if (!json_variant_is_boolean(variant))
        return refuse("JSON field '%s' is not a boolean.");
    *value = json_variant_boolean(variant);
    return 0;
}

int json_dispatch_int64(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    int64_t *value = static_cast<int64_t *>(target);
    // Senders without 64-bit integers write them as texts.
    if (json_variant_is_string(variant) && safe_atolli(json_variant_string(variant), value) >= 0)
        return 0;
    if (!json_variant_is_integer(variant))
        return refuse("JSON field '%s' is not an integer, nor one formatted as decimal string.");
    *value = json_variant_integer(variant);
    return 0;
}

int json_dispatch_uint64(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    uint64_t *value = static_cast<uint64_t *>(target);
    // Text is tried first, so "42" and 42 both store 42. A text that can't be parsed goes on to
    // the type test below and is refused there.
    if (json_variant_is_string(variant) && safe_atollu(json_variant_string(variant), value) >= 0)
        return 0;
    if (!json_variant_is_unsigned(variant))
        return refuse("JSON field '%s' is not an unsigned integer, nor one formatted as decimal string.");
    *value = json_variant_unsigned(variant);
    return 0;
}

// The narrower integers, read as wide ones first.
template <typename Narrow, typename Wide>
static int dispatch_narrow(JsonDispatchCallback wide, const char *name, JsonVariant *variant,
                           JsonDispatchFlags flags, void *target) {
    check(target);
    // The wide callback writes here and not to target, which may have room only for the narrow
    // type.
    Wide value = 0;
    TRY(wide(name, variant, flags, &value));
    // The cast shows whether the number fits: 70000 as uint16_t becomes 4464, which differs, so it
    // is refused. The target then keeps its old value.
    if (value != static_cast<Narrow>(value))
        return json_log(variant, flags, synthetic_errno(ERANGE), "JSON field '%s' out of bounds.",
                        or_none(name));
    *static_cast<Narrow *>(target) = static_cast<Narrow>(value);
    return 0;
}

int json_dispatch_int32(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_narrow<int32_t, int64_t>(json_dispatch_int64, name, variant, flags, target);
}
int json_dispatch_int16(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_narrow<int16_t, int64_t>(json_dispatch_int64, name, variant, flags, target);
}
int json_dispatch_uint32(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_narrow<uint32_t, uint64_t>(json_dispatch_uint64, name, variant, flags, target);
}
int json_dispatch_uint16(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_narrow<uint16_t, uint64_t>(json_dispatch_uint64, name, variant, flags, target);
}

static int refuse_unsafe(const char *name, JsonVariant *variant, JsonDispatchFlags flags, JsonVariant *text) {
    if (flags & JSON_SAFE && !string_is_safe(json_variant_string(text)))
        return refuse("JSON field '%s' contains unsafe characters, refusing.");
    return 0;
}

// Replaces the text that the target owns, so the target must be initialized beforehand. Results
// above 0 are turned into 0.
static int store_copy(JsonVariant *variant, JsonDispatchFlags flags, const char *text, char **target) {
    const int r = free_and_strdup(target, text);
    return r < 0 ? json_log(variant, flags, r, "Failed to allocate string: %m") : 0;
}

// Stores a pointer to the text of the value and not a copy, so the target is good only as long as
// the JSON value lives.
int json_dispatch_const_string(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                               void *target) {
    check(variant && target);
    const char **text = static_cast<const char **>(target);
    if (json_variant_is_null(variant)) {
        *text = nullptr;
        return 0;
    }
    if (!json_variant_is_string(variant))
        return refuse("JSON field '%s' is not a string.");
    TRY(refuse_unsafe(name, variant, flags, variant));
    *text = json_variant_string(variant);
    return 0;
}

int json_dispatch_string(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(target);
    const char *text;
    // The checks run on a local pointer, so the target is touched only once the text has been
    // accepted. For null the pointer is nullptr and goes on to store_copy() like that.
    TRY(json_dispatch_const_string(name, variant, flags, &text));
    return store_copy(variant, flags, text, static_cast<char **>(target));
}

// Takes an array of strings, a single string as a list of one, or null as an empty list. The texts
// are collected apart, so a bad third element leaves the target with its old vector.
int json_dispatch_strv(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    OwnedSecrets texts; // passwords come this way, too
    if (json_variant_is_string(variant)) {
        TRY(refuse_unsafe(name, variant, flags, variant));
        if (strv_extend(InOut(texts), json_variant_string(variant)) < 0)
            return log_oom();
    } else if (!json_variant_is_null(variant)) {
        if (!json_variant_is_array(variant))
            return refuse("JSON field '%s' is not an array.");
        size_t n = 0;
        for (JsonVariant *element : json_elements(variant)) {
            if (!json_variant_is_string(element))
                return json_log(element, flags, synthetic_errno(EINVAL),
                                "JSON array element is not a string.");
            TRY(refuse_unsafe(name, element, flags, element));
            const int r = strv_extend_with_size(InOut(texts), &n, json_variant_string(element));
            if (r < 0)
                return json_log(element, flags, r, "Failed to append array element: %m");
        }
    }
    char ***vector = static_cast<char ***>(target);
    // What the target held is erased and freed, so it must be initialized before the first run.
    strv_free_erase(*vector);
    *vector = texts.release();
    return 0;
}

int json_dispatch_variant(const char *, JsonVariant *variant, JsonDispatchFlags, void *target) {
    check(variant && target);
    JsonVariant **value = static_cast<JsonVariant **>(target), *old = *value;
    *value = json_variant_ref(variant);
    // Dropped last, since the target may already hold this very value, and giving up its reference
    // first could free it.
    json_variant_unref(old);
    return 0;
}

// Only borrows the value: the target mustn't be used once the object is gone, and what it held
// before isn't released.
int json_dispatch_variant_noref(const char *, JsonVariant *variant, JsonDispatchFlags, void *target) {
    check(variant && target);
    *static_cast<JsonVariant **>(target) = variant;
    return 0;
}

int json_dispatch_uid_gid(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    uid_t *id = static_cast<uid_t *>(target);
    if (json_variant_is_null(variant)) {
        *id = UID_INVALID;
        return 0;
    }
    if (!json_variant_is_unsigned(variant))
        return refuse("JSON field '%s' is not an integer.");
    const uint64_t value = json_variant_unsigned(variant);
    // The range is tested before the cast, which would turn 4294967296 into 0, the number of root.
    if (value > UINT32_MAX || !uid_is_valid(static_cast<uid_t>(value)))
        return refuse("JSON field '%s' is not a valid UID/GID.");
    *id = static_cast<uid_t>(value);
    return 0;
}

int json_dispatch_user_group_name(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target) {
    check(variant && target);
    // Stays nullptr for null, which skips the tests and is handed to store_copy() in place of a
    // name.
    const char *text = nullptr;
    if (!json_variant_is_null(variant)) {
        if (!json_variant_is_string(variant))
            return refuse("JSON field '%s' is not a string.");
        text = json_variant_string(variant);
        if (!valid_user_group_name(text, flag_if(flags & JSON_RELAX, VALID_USER_RELAX)))
            return refuse("JSON field '%s' is not a valid user/group name.");
    }
    return store_copy(variant, flags, text, static_cast<char **>(target));
}

int json_dispatch_id128(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    check(variant && target);
    cv_id128_t *id = static_cast<cv_id128_t *>(target);
    if (json_variant_is_null(variant)) {
        *id = CV_ID128_NULL;
        return 0;
    }
    if (!json_variant_is_string(variant))
        return refuse("JSON field '%s' is not a string.");
    // The result of the parser is returned as it is, with no message from here.
    return cv_id128_from_string(json_variant_string(variant), id);
}

int json_dispatch_unbase64_iovec(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                 void *target) {
    check(variant && target);
    if (!json_variant_is_string(variant))
        return refuse("JSON field '%s' is not a string.");
    void *bytes;
    size_t n;
    const int r = json_variant_unbase64(variant, &bytes, &n);
    if (r < 0)
        return json_log(variant, flags, r, "JSON field '%s' is not valid Base64 data.", or_none(name));
    iovec *vector = static_cast<iovec *>(target);
    // Freed only after the decoding worked, so bad data leaves the old bytes in place. The vector
    // owns the new block, and iov_base must be null or allocated when this is called.
    free(vector->iov_base);
    *vector = {.iov_base = bytes, .iov_len = n};
    return 0;
}
