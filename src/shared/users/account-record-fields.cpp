/*
 * Describes the JSON form of a user record as tables, where an entry ties a key to a JSON type, a
 * callback and the offset of the member to fill. The callbacks check a value, convert it and write
 * it through an untyped target pointer, or log an error against the variant and return it. Nested
 * objects, such as keys and the secret section, have tables of their own that callbacks walk with
 * json_dispatch_full(). The shared settings are joined at compile time with the identity fields
 * and with the machine matches, and the tables are exported at the end.
 */
#include "shared/users/account-record-fields.h"

#include "basic/system/resource-limits.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/passwd-files.h"
#include "fundamental/result.h"
#include "shared/dns/dns-names.h"
#include "shared/tokens/token-uris.h"
#include "shared/users/account-record.h"

#include <stddef.h>

// The result of every callback that doesn't like its value.
#define refuse(error, format, ...)                                                                           \
    json_log(variant, flags, synthetic_errno(error), format, or_none(name) __VA_OPT__(, ) __VA_ARGS__)

// The target must be a slot that owns a heap string or holds NULL, because the old value is freed
// when the new one goes in. Callbacks call this last, so a refused value leaves the slot as it
// was.
static int store_copy(JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    const int r = free_and_strdup(static_cast<char **>(target), json_variant_string(variant));
    return r < 0 ? json_log(variant, flags, r, "Failed to allocate string: %m") : 0;
}

int json_dispatch_realm(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    // Without a second name and without a place for the result this only checks the syntax. What
    // gets stored is the text as it was written, not a normalized form.
    const int r = dns_name_concat(json_variant_string(variant), nullptr, {}, nullptr);
    // The macro picks up variant, flags and name from the function around it, so a callback that
    // uses it has to give its parameters exactly these names.
    if (r == -EINVAL)
        return refuse(EINVAL, "JSON field '%s' is not a valid DNS domain.");
    if (r < 0)
        return json_log(variant, flags, r, "Failed to check if JSON field '%s' is a valid DNS domain.", name);
    return store_copy(variant, flags, target);
}

// Unlike the other text callbacks this one repairs a bad value instead of refusing it, so an odd
// real name doesn't make the whole record unreadable.
int json_dispatch_gecos(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    const char *text = json_variant_string(variant);
    if (valid_gecos(text))
        return store_copy(variant, flags, target);
    // Logged at debug level and with error 0, as this isn't a failure and reading goes on with the
    // mangled text.
    json_log(variant, flags | JSON_DEBUG, 0,
             "JSON field '%s' is not a valid GECOS compatible string, mangling.", name);
    // NULL means a failed allocation only if there was a text to mangle, hence the double test
    // below.
    OwnedString mangled(text ? mangle_gecos(text) : nullptr);
    if (text && !mangled)
        return json_log(variant, flags, ENOMEM, "Failed to allocate string: %m");
    // The old text is freed only now that the new one exists, so running out of memory keeps the
    // old value.
    free(*static_cast<char **>(target));
    *static_cast<char **>(target) = mangled.release();
    return 0;
}

// Values that are names in a table.
template <typename Value>
static int dispatch_name(JsonVariant *variant, JsonDispatchFlags flags, void *target, Value value,
                         const char *kind) {
    // The lookup functions give a negative value for an unknown name. Value is deduced from the
    // lookup's result and also used to write the target, so the member has to be of the same enum
    // type.
    if (value < 0)
        return json_log(variant, flags, synthetic_errno(EINVAL), "%s type '%s' not known.", kind,
                        or_none(json_variant_string(variant)));
    *static_cast<Value *>(target) = value;
    return 0;
}

int json_dispatch_user_disposition(const char *, JsonVariant *variant, JsonDispatchFlags flags,
                                   void *target) {
    return dispatch_name(variant, flags, target, user_disposition_from_string(json_variant_string(variant)),
                         "Disposition");
}

static int dispatch_storage(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_name(variant, flags, target, user_storage_from_string(json_variant_string(variant)),
                         "Storage");
}

// Calls the function for each text of an array.
static int each_text(const char *name, JsonVariant *variant, JsonDispatchFlags flags, auto take) {
    // The type is checked here although table entries may demand an array as well, so the function
    // doesn't depend on how its entry is written.
    if (!json_variant_is_array(variant))
        return refuse(EINVAL, "JSON field '%s' is not an array of strings.");
    for (JsonVariant *element : json_elements(variant)) {
        // The error is logged against the element, not the array, so that the message points at
        // the exact place in the JSON text.
        if (!json_variant_is_string(element))
            return json_log(element, flags, synthetic_errno(EINVAL), "JSON array element is not a string.");
        // The first negative result ends the walk. Elements before it have been taken already,
        // which is why the callers gather into a local list and touch their target only
        // afterwards.
        TRY(take(element, json_variant_string(element)));
    }
    return 0;
}

int json_dispatch_user_group_list(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target) {
    OwnedStrings names;
    size_t n = 0;
    // The running count goes along by reference, so that appending needn't measure the list again
    // for each element.
    TRY(each_text(name, variant, flags, [&](JsonVariant *element, const char *text) {
        if (!valid_user_group_name(text, VALID_USER_RELAX))
            return json_log(element, flags, synthetic_errno(EINVAL),
                            "JSON array element is not a valid user/group name: %s", text);
        const int r = strv_extend_with_size(InOut(names), &n, text);
        return r < 0 ? json_log(element, flags, r, "Failed to append array element: %m") : 0;
    }));
    // Names are added to those already in the target rather than replacing them. As memberOf is in
    // the settings shared by both tables, groups from a machine's section come on top of the
    // regular ones.
    const int r = strv_extend_strv(static_cast<char ***>(target), names.get(), true);
    return r < 0 ? json_log(variant, flags, r, "Failed to merge user/group arrays: %m") : 0;
}

static int dispatch_token_uris(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                               void *target) {
    // Gathered here first and swapped in at the end: one bad URI keeps the old list. In contrast
    // to the group names, a new list replaces the old one, and an empty array thus clears it.
    OwnedStrings uris;
    size_t n = 0;
    TRY(each_text(name, variant, flags, [&](JsonVariant *element, const char *text) {
        if (!pkcs11_uri_valid(text))
            return json_log(element, flags, synthetic_errno(EINVAL),
                            "JSON array element in '%s' is not a valid RFC7512 PKCS#11 URI: %s", name, text);
        const int r = strv_extend_with_size(InOut(uris), &n, text);
        return r < 0 ? json_log(element, flags, r, "Failed to append array element: %m") : 0;
    }));
    strv_free(*static_cast<char ***>(target));
    *static_cast<char ***>(target) = uris.release();
    return 0;
}

static int dispatch_environment(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                void *target) {
    if (!json_variant_is_array(variant))
        return refuse(EINVAL, "JSON field '%s' is not an array.");
    // The block starts empty, so the assignments of an earlier section are dropped, not mixed with
    // the new ones. The target changes only after every element has been accepted.
    OwnedStrings block;
    for (JsonVariant *element : json_elements(variant)) {
        const char *assignment = json_variant_string(element);
        // An element that isn't a string gives NULL here, which takes the place of a separate type
        // check.
        if (!assignment)
            return refuse(EINVAL, "JSON field '%s' is not an array of strings.");
        if (!env_assignment_is_valid(assignment))
            return refuse(EINVAL, "JSON field '%s' is not an array of environment variables.");
        const int r = strv_env_replace_strdup(InOut(block), assignment);
        if (r < 0)
            return json_log(element, flags, r, "Failed to append element: %m");
    }
    strv_free(*static_cast<char ***>(target));
    *static_cast<char ***>(target) = block.release();
    return 0;
}

static int dispatch_shell(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    const char *text = json_variant_string(variant);
    // Either form will do: "bash" passes as a file name, "/bin/bash" as a normalized path. A text
    // such as "../bash" is neither, since it has a slash and goes up a directory.
    if (!filename_is_valid(text) && !path_is_normalized(text))
        return refuse(EINVAL, "JSON field '%s' is not a valid file name or normalized path.");
    return store_copy(variant, flags, target);
}

static int dispatch_path(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    const char *text = json_variant_string(variant);
    // Both tests are needed: "/etc/../skel" is absolute but not normalized, and "etc/skel" is
    // normalized but not absolute.
    if (!path_is_normalized(text))
        return refuse(EINVAL, "JSON field '%s' is not a normalized file system path.");
    if (!path_is_absolute(text))
        return refuse(EINVAL, "JSON field '%s' is not an absolute file system path.");
    return store_copy(variant, flags, target);
}

static int dispatch_home_directory(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                   void *target) {
    if (!valid_home(json_variant_string(variant)))
        return refuse(EINVAL, "JSON field '%s' is not a valid home directory path.");
    return store_copy(variant, flags, target);
}

static int dispatch_bound_image_path(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                     void *target) {
    const char *text = json_variant_string(variant);
    // The root directory would pass as a valid absolute path, but it can't be an image, so it is
    // ruled out first together with an empty text.
    if (empty_or_root(text) || !path_is_valid(text) || !path_is_absolute(text))
        return refuse(EINVAL, "JSON field '%s' is not a valid image path.");
    return store_copy(variant, flags, target);
}

// For numbers that may be taken back: null stores UINT64_MAX, the mark for a value that isn't set.
// A later section can in this way undo what an earlier one has set.
int json_dispatch_uint64_or_unset(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target) {
    if (!json_variant_is_null(variant))
        return json_dispatch_uint64(name, variant, flags, target);
    *static_cast<uint64_t *>(target) = UINT64_MAX;
    return 0;
}

// Accepts 1 up to and including max. Zero is refused with the same range error as a value that is
// too large, and the target is written only after both checks.
static int dispatch_bounded(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target,
                            uint64_t max) {
    if (!json_variant_is_unsigned(variant))
        return refuse(EINVAL, "JSON field '%s' is not an integer.");
    const uint64_t value = json_variant_unsigned(variant);
    if (value < 1 || value > max)
        return refuse(ERANGE, "JSON field '%s' is not in valid range %lu%s%lu.", 1ul,
                      special_glyph(GLYPH_ELLIPSIS), max);
    *static_cast<uint64_t *>(target) = value;
    return 0;
}

// The upper bound stops one short of UINT64_MAX, which json_dispatch_uint64_or_unset() uses as its
// mark for unset. A limit that was read can therefore never look like a missing one.
static int dispatch_limit(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_bounded(name, variant, flags, target, UINT64_MAX - 1);
}

// Shared by the CPU and IO weights and by the rebalance weight: 10000 is still accepted, 10001 is
// out of range.
constexpr uint64_t WEIGHT_MAX = 10000;

static int dispatch_weight(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_bounded(name, variant, flags, target, WEIGHT_MAX);
}

static int dispatch_rebalance_weight(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                     void *target) {
    // Four kinds of JSON value end up in one number: null becomes the mark for unset, true the
    // default weight, false the value for off, and an unsigned number is taken as the weight
    // itself. The entry in the table has to accept any type for this to work.
    uint64_t weight;
    if (json_variant_is_null(variant))
        weight = UINT64_MAX;
    else if (json_variant_is_boolean(variant))
        weight = json_variant_boolean(variant) ? REBALANCE_WEIGHT_DEFAULT : REBALANCE_WEIGHT_OFF;
    else if (!json_variant_is_unsigned(variant))
        return refuse(EINVAL, "JSON field '%s' is not an unsigned integer, boolean or null.");
    else {
        weight = json_variant_unsigned(variant);
        if (weight > WEIGHT_MAX)
            return json_log(variant, flags, synthetic_errno(ERANGE),
                            "Rebalance weight is out of valid range %lu%s%lu.", 1ul,
                            special_glyph(GLYPH_ELLIPSIS), WEIGHT_MAX);
    }
    *static_cast<uint64_t *>(target) = weight;
    return 0;
}

// JSON has no octal numbers, so a mode arrives in decimal: 493 is 0755. The value is compared as
// 64 bits before it is narrowed to mode_t, so a huge number can't be cut down to one that looks
// valid.
static int dispatch_mode(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target,
                         mode_t max) {
    if (!json_variant_is_unsigned(variant))
        return refuse(EINVAL, "JSON field '%s' is not a number.");
    const uint64_t mode = json_variant_unsigned(variant);
    if (mode > max)
        return refuse(EINVAL, "JSON field '%s' outside of valid range 0%s0%o.", special_glyph(GLYPH_ELLIPSIS),
                      max);
    *static_cast<mode_t *>(target) = static_cast<mode_t>(mode);
    return 0;
}

// Permission bits only: 511, which is 0777, is the largest value and 512 is refused.
static int dispatch_umask(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return dispatch_mode(name, variant, flags, target, 0777);
}
// Allows the set-user-ID, set-group-ID and sticky bits in addition, so the largest value is 4095,
// which is 07777.
static int dispatch_access_mode(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                void *target) {
    return dispatch_mode(name, variant, flags, target, 07777);
}

static int dispatch_nice_level(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                               void *target) {
    // INT_MAX is what null leaves behind. It lies far outside the nice levels, so it can't be
    // mistaken for one.
    int64_t level = INT_MAX;
    if (!json_variant_is_null(variant)) {
        if (!json_variant_is_integer(variant))
            return refuse(EINVAL, "JSON field '%s' is not an integer.");
        level = json_variant_integer(variant);
        // The two ends differ on purpose: on Linux PRIO_MIN is -20 and PRIO_MAX is 20, while nice
        // levels run from -20 to 19. So 19 passes and 20 doesn't.
        if (level < PRIO_MIN || level >= PRIO_MAX)
            return refuse(ERANGE, "JSON field '%s' is not a valid nice level.");
    }
    *static_cast<int *>(target) = static_cast<int>(level);
    return 0;
}

static int dispatch_auto_resize_mode(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                     void *target) {
    // A boolean is short for the two ends of the scale, true for both shrinking and growing, false
    // for off. Modes in between have to be given by name, and null takes the setting back.
    AutoResizeMode mode;
    if (json_variant_is_null(variant))
        mode = _AUTO_RESIZE_MODE_INVALID;
    else if (json_variant_is_boolean(variant))
        mode = json_variant_boolean(variant) ? AUTO_RESIZE_SHRINK_AND_GROW : AUTO_RESIZE_OFF;
    else if (!json_variant_is_string(variant))
        return refuse(EINVAL, "JSON field '%s' is not a string, boolean or null.");
    else {
        mode = auto_resize_mode_from_string(json_variant_string(variant));
        if (mode < 0)
            return refuse(EINVAL, "JSON field '%s' is not a valid automatic resize mode.");
    }
    *static_cast<AutoResizeMode *>(target) = mode;
    return 0;
}

// Reads one half of a limit. The name passed in is the key "cur" or "max", which is what the
// messages show.
static int read_rlimit_value(const char *name, JsonVariant *variant, JsonDispatchFlags flags, rlim_t *ret) {
    if (json_variant_is_null(variant)) {
        *ret = RLIM_INFINITY;
        return 0;
    }
    if (!json_variant_is_unsigned(variant))
        return refuse(EINVAL, "Resource limit value '%s' is not an unsigned integer.");
    const uint64_t value = json_variant_unsigned(variant);
    // Null is the only way to write "no limit". The number that happens to equal RLIM_INFINITY is
    // refused, so that nobody gets an unlimited resource by way of a plain number.
    if (value == RLIM_INFINITY)
        return refuse(ERANGE, "Resource limit value '%s' is out of range.");
    *ret = value;
    return 0;
}

static int read_rlimit(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                       OwnedBlock<struct rlimit> *set) {
    // The prefix is required and then cut off: "RLIMIT_NOFILE" is looked up as "NOFILE", while a
    // bare "NOFILE" is unknown.
    const char *resource_name = startswith(name, "RLIMIT_");
    const int resource = resource_name ? rlimit_from_string(resource_name) : -EINVAL;
    if (resource < 0)
        return json_log(variant, flags, resource, "Resource limit '%s' not known.", name);
    if (!json_variant_is_object(variant))
        return refuse(EINVAL, "Resource limit '%s' has invalid value.");
    // Keys and values are counted separately, so an object with two fields has four elements.
    // Together with the two lookups below this leaves no room for a third field.
    if (json_variant_elements(variant) != 4)
        return refuse(EINVAL, "Resource limit '%s' value is does not have two fields as expected.");
    JsonVariant *soft = json_variant_by_key(variant, "cur"), *hard = json_variant_by_key(variant, "max");
    if (!soft)
        return refuse(EINVAL, "Resource limit '%s' lacks 'cur' field.");
    if (!hard)
        return refuse(EINVAL, "Resource limit '%s' lacks 'max' field.");
    // Both halves are read into a local value first. If the second one is bad, the limit that was
    // there before stays whole.
    struct rlimit limit;
    TRY(read_rlimit_value("cur", soft, flags, &limit.rlim_cur));
    TRY(read_rlimit_value("max", hard, flags, &limit.rlim_max));

    // The resource number is the index into the set. An empty slot means that no limit was given;
    // it gets its memory on first use, and a later value for the same resource overwrites it in
    // place.
    OwnedBlock<struct rlimit> &slot = set[resource];
    if (!slot)
        slot.reset(allocate<struct rlimit>(1));
    if (!slot)
        return log_oom();
    *slot = limit;
    return 0;
}

// The target is the first element of an array with RLIMIT_NLIMITS slots, one for each resource.
static int dispatch_rlimits(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    OwnedBlock<struct rlimit> *set = static_cast<OwnedBlock<struct rlimit> *>(target);
    // Null clears every limit, while an object changes only the resources it names and leaves the
    // others alone.
    if (json_variant_is_null(variant)) {
        for (int i = 0; i < RLIMIT_NLIMITS; i++)
            set[i].reset();
        return 0;
    }
    if (!json_variant_is_object(variant))
        return refuse(EINVAL, "JSON field '%s' is not an object.");
    // Limits are stored one after the other, so those before a bad entry have already taken effect
    // when the error is returned.
    for (auto [resource, limit] : json_members(variant))
        TRY(read_rlimit(resource, limit, flags, set));
    return 0;
}

// Bytes that are written in Base64.
template <typename Bytes>
static int read_bytes(JsonVariant *variant, JsonDispatchFlags flags, void *target, const char *what) {
    // Bytes can be any type with data and size members that can be moved. Decoding goes into a
    // local one, so text that isn't Base64 leaves the target untouched.
    Bytes bytes;
    const int r =
        unbase64mem_full(json_variant_string(variant), SIZE_MAX, true, Out(bytes.data), &bytes.size);
    if (r < 0)
        return json_log(variant, flags, r, "Failed to decode %s: %m", what);
    *static_cast<Bytes *>(target) = static_cast<Bytes &&>(bytes);
    return 0;
}

static int dispatch_encrypted_key(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return read_bytes<SecretBytes>(variant, flags, target, "encrypted PKCS#11 key");
}
static int dispatch_salt(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return read_bytes<SecretBytes>(variant, flags, target, "FIDO2 salt");
}
static int dispatch_credential(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    return read_bytes<Fido2HmacCredential>(variant, flags, target, "FIDO2 credential ID");
}

// The credentials are added to those in the target, whereas token URIs replace theirs. A machine's
// section therefore extends the regular list.
static int dispatch_credentials(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                void *target) {
    ItemList<Fido2HmacCredential> credentials;
    TRY(each_text(name, variant, flags, [&](JsonVariant *element, const char *) {
        Fido2HmacCredential credential;
        // each_text() has made sure that the element is a string, so it can go straight to the
        // callback for a single credential.
        TRY(dispatch_credential(name, element, flags, &credential));
        const int r = credentials.add(static_cast<Fido2HmacCredential &&>(credential));
        return r < 0 ? log_oom() : 0;
    }));
    // The local list is handed over as a whole after the last element has been decoded. If one
    // fails, none of them is added.
    const int r = static_cast<ItemList<Fido2HmacCredential> *>(target)->add_all(
        static_cast<ItemList<Fido2HmacCredential> &&>(credentials));
    return r < 0 ? log_oom() : 0;
}

static int dispatch_token_uri(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    if (!pkcs11_uri_valid(json_variant_string(variant)))
        return refuse(EINVAL, "JSON field '%s' is not a valid RFC7512 PKCS#11 URI.");
    return store_copy(variant, flags, target);
}

// The overloads let dispatch_items() ask the same question of each type of item. A new item type
// needs one of its own, which should name the fields that its table marks as mandatory.
static bool is_complete(const Pkcs11EncryptedKey &key) {
    return key.uri && key.data.data && key.hashed_password;
}
// The three switches for presence, verification and PIN don't count, as their entries in the table
// are optional.
static bool is_complete(const Fido2HmacSalt &salt) {
    return salt.credential.data && salt.salt.data && salt.hashed_password;
}
static bool is_complete(const RecoveryKey &key) { return key.type && key.hashed_password; }

// Appends what the objects of an array describe.
template <typename Item>
static int dispatch_items(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target,
                          const JsonDispatch *fields) {
    if (!json_variant_is_array(variant))
        return refuse(EINVAL, "JSON field '%s' is not an array of objects.");
    // Items are collected here and appended in one step at the end, so an element that fails
    // leaves the target's list without any of its neighbours.
    ItemList<Item> items;
    for (JsonVariant *element : json_elements(variant)) {
        if (!json_variant_is_object(element))
            return json_log(element, flags, synthetic_errno(EINVAL), "JSON array element is not an object.");
        // A fresh item for each element, so nothing carries over from the one before. The offsets
        // in the fields table count from this item, not from the user record.
        Item item;
        // The caller's flags go down into the nested object, so a permissive reader is permissive
        // there, too. Then a missing mandatory field isn't an error, and the incomplete item is
        // skipped without failing the whole array.
        TRY(json_dispatch_full(element, fields, nullptr, flags, &item, nullptr));
        // Half a key, which a permissive reader lets through, is of no use to anybody.
        if (is_complete(item) && items.add(static_cast<Item &&>(item)) < 0)
            return log_oom();
    }
    const int r = static_cast<ItemList<Item> *>(target)->add_all(static_cast<ItemList<Item> &&>(items));
    return r < 0 ? log_oom() : 0;
}

// Short names that keep the tables readable. ANY leaves the type check to the callback; fields
// that take null as well as a number or a boolean need it, because a fixed type would turn null
// away before the callback could treat it as unset.
#define ANY _JSON_VARIANT_TYPE_INVALID
#define STRING JSON_VARIANT_STRING
#define UNSIGNED JSON_VARIANT_UNSIGNED
#define BOOLEAN JSON_VARIANT_BOOLEAN
#define ARRAY JSON_VARIANT_ARRAY
#define OBJECT JSON_VARIANT_OBJECT

static int dispatch_pkcs11_keys(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                void *target) {
    // The offsets belong to the key, not to the user record, so AT() can't be used here. The same
    // holds for the tables of the salts and of the recovery keys.
    static constexpr JsonDispatch fields[] = {
        {"uri", STRING, dispatch_token_uri, offsetof(Pkcs11EncryptedKey, uri), JSON_MANDATORY},
        {"data", STRING, dispatch_encrypted_key, offsetof(Pkcs11EncryptedKey, data), JSON_MANDATORY},
        {"hashedPassword", STRING, json_dispatch_string, offsetof(Pkcs11EncryptedKey, hashed_password),
         JSON_MANDATORY},
        {},
    };
    return dispatch_items<Pkcs11EncryptedKey>(name, variant, flags, target, fields);
}

static int dispatch_fido2_salts(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                void *target) {
    // All of credential, salt and hashed password are needed to make use of an entry. The rest are
    // tristates, which can tell "not said" from a plain no.
    static constexpr JsonDispatch fields[] = {
        {"credential", STRING, dispatch_credential, offsetof(Fido2HmacSalt, credential), JSON_MANDATORY},
        {"salt", STRING, dispatch_salt, offsetof(Fido2HmacSalt, salt), JSON_MANDATORY},
        {"hashedPassword", STRING, json_dispatch_string, offsetof(Fido2HmacSalt, hashed_password),
         JSON_MANDATORY},
        {"up", BOOLEAN, json_dispatch_tristate, offsetof(Fido2HmacSalt, up)},
        {"uv", BOOLEAN, json_dispatch_tristate, offsetof(Fido2HmacSalt, uv)},
        {"clientPin", BOOLEAN, json_dispatch_tristate, offsetof(Fido2HmacSalt, client_pin)},
        {},
    };
    return dispatch_items<Fido2HmacSalt>(name, variant, flags, target, fields);
}

static int dispatch_recovery_keys(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target) {
    // Only the hash of a recovery key is read, along with its type. The key itself has no field
    // here.
    static constexpr JsonDispatch fields[] = {
        {"type", STRING, json_dispatch_string, offsetof(RecoveryKey, type), JSON_MANDATORY},
        {"hashedPassword", STRING, json_dispatch_string, offsetof(RecoveryKey, hashed_password),
         JSON_MANDATORY},
        {},
    };
    return dispatch_items<RecoveryKey>(name, variant, flags, target, fields);
}

// Offset of a member in the user record. Tables that use it work only when json_dispatch_full() is
// given the record itself as its target.
#define AT(member) offsetof(UserRecord, member)

// These two sections are read on the way, into the same record.
static int dispatch_secret(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    // The offsets count from the whole record, which works because the "secret" entry in the
    // identity table gives no offset: the target passed in is the record's own address.
    static constexpr JsonDispatch fields[] = {
        {"password", ANY, json_dispatch_strv, AT(password)},
        {"tokenPin", ANY, json_dispatch_strv, AT(token_pin)},
        {"pkcs11Pin", ANY, json_dispatch_strv, AT(token_pin)}, // its older name
        {"pkcs11ProtectedAuthenticationPathPermitted", BOOLEAN, json_dispatch_tristate,
         AT(pkcs11_protected_authentication_path_permitted)},
        {"fido2UserPresencePermitted", BOOLEAN, json_dispatch_tristate, AT(fido2_user_presence_permitted)},
        {"fido2UserVerificationPermitted", BOOLEAN, json_dispatch_tristate,
         AT(fido2_user_verification_permitted)},
        {},
    };
    return json_dispatch_full(variant, fields, nullptr, flags, target, nullptr);
}

static int dispatch_privileged(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    // Like the secret section this fills the record itself. The three kinds of keys are arrays of
    // objects, and their callbacks append to lists in the record.
    static constexpr JsonDispatch fields[] = {
        {"passwordHint", STRING, json_dispatch_string, AT(password_hint)},
        {"hashedPassword", ANY, json_dispatch_strv, AT(hashed_password), JSON_SAFE},
        {"sshAuthorizedKeys", ANY, json_dispatch_strv, AT(ssh_authorized_keys)},
        {"pkcs11EncryptedKey", ARRAY, dispatch_pkcs11_keys, AT(pkcs11_encrypted_key)},
        {"fido2HmacSalt", ARRAY, dispatch_fido2_salts, AT(fido2_hmac_salt)},
        {"recoveryKey", ARRAY, dispatch_recovery_keys, AT(recovery_key)},
        {},
    };
    return json_dispatch_full(variant, fields, nullptr, flags, target, nullptr);
}

// Settings that may differ from machine to machine.
static constexpr JsonDispatch settings[] = {
    {"iconName", STRING, json_dispatch_string, AT(icon_name), JSON_SAFE},
    {"location", STRING, json_dispatch_string, AT(location)},
    {"shell", STRING, dispatch_shell, AT(shell)},
    {"umask", UNSIGNED, dispatch_umask, AT(umask)},
    {"environment", ARRAY, dispatch_environment, AT(environment)},
    {"timeZone", STRING, json_dispatch_string, AT(time_zone), JSON_SAFE},
    {"preferredLanguage", STRING, json_dispatch_string, AT(preferred_language), JSON_SAFE},
    {"niceLevel", ANY, dispatch_nice_level, AT(nice_level)},
    {"resourceLimits", ANY, dispatch_rlimits, AT(rlimits)},
    {"locked", BOOLEAN, json_dispatch_tristate, AT(locked)},
    {"notBeforeUSec", ANY, json_dispatch_uint64_or_unset, AT(not_before_usec)},
    {"notAfterUSec", ANY, json_dispatch_uint64_or_unset, AT(not_after_usec)},
    {"storage", STRING, dispatch_storage, AT(storage)},
    {"diskSize", ANY, json_dispatch_uint64_or_unset, AT(disk_size)},
    {"diskSizeRelative", ANY, json_dispatch_uint64_or_unset, AT(disk_size_relative)},
    {"skeletonDirectory", STRING, dispatch_path, AT(skeleton_directory)},
    {"accessMode", UNSIGNED, dispatch_access_mode, AT(access_mode)},
    {"tasksMax", UNSIGNED, dispatch_limit, AT(tasks_max)},
    {"memoryHigh", UNSIGNED, dispatch_limit, AT(memory_high)},
    {"memoryMax", UNSIGNED, dispatch_limit, AT(memory_max)},
    {"cpuWeight", UNSIGNED, dispatch_weight, AT(cpu_weight)},
    {"ioWeight", UNSIGNED, dispatch_weight, AT(io_weight)},
    {"mountNoDevices", BOOLEAN, json_dispatch_boolean, AT(mount_no_devices)},
    {"mountNoSuid", BOOLEAN, json_dispatch_boolean, AT(mount_no_suid)},
    {"mountNoExecute", BOOLEAN, json_dispatch_boolean, AT(mount_no_execute)},
    {"cifsDomain", STRING, json_dispatch_string, AT(cifs_domain), JSON_SAFE},
    {"cifsUserName", STRING, json_dispatch_string, AT(cifs_user_name), JSON_SAFE},
    {"cifsService", STRING, json_dispatch_string, AT(cifs_service), JSON_SAFE},
    {"cifsExtraMountOptions", STRING, json_dispatch_string, AT(cifs_extra_mount_options)},
    {"imagePath", STRING, dispatch_path, AT(image_path)},
    {"uid", UNSIGNED, json_dispatch_uid_gid, AT(uid)},
    {"gid", UNSIGNED, json_dispatch_uid_gid, AT(gid)},
    {"memberOf", ARRAY, json_dispatch_user_group_list, AT(member_of), JSON_RELAX},
    {"capabilityBoundingSet", ARRAY, json_dispatch_strv, AT(capability_bounding_set), JSON_SAFE},
    {"capabilityAmbientSet", ARRAY, json_dispatch_strv, AT(capability_ambient_set), JSON_SAFE},
    {"fileSystemType", STRING, json_dispatch_string, AT(file_system_type), JSON_SAFE},
    {"partitionUuid", STRING, json_dispatch_id128, AT(partition_uuid)},
    {"luksUuid", STRING, json_dispatch_id128, AT(luks_uuid)},
    {"fileSystemUuid", STRING, json_dispatch_id128, AT(file_system_uuid)},
    {"luksDiscard", ANY, json_dispatch_tristate, AT(luks_discard)},
    {"luksOfflineDiscard", ANY, json_dispatch_tristate, AT(luks_offline_discard)},
    {"luksCipher", STRING, json_dispatch_string, AT(luks_cipher), JSON_SAFE},
    {"luksCipherMode", STRING, json_dispatch_string, AT(luks_cipher_mode), JSON_SAFE},
    {"luksVolumeKeySize", ANY, json_dispatch_uint64_or_unset, AT(luks_volume_key_size)},
    {"luksPbkdfHashAlgorithm", STRING, json_dispatch_string, AT(luks_pbkdf_hash_algorithm), JSON_SAFE},
    {"luksPbkdfType", STRING, json_dispatch_string, AT(luks_pbkdf_type), JSON_SAFE},
    {"luksPbkdfForceIterations", ANY, json_dispatch_uint64_or_unset, AT(luks_pbkdf_force_iterations)},
    {"luksPbkdfTimeCostUSec", ANY, json_dispatch_uint64_or_unset, AT(luks_pbkdf_time_cost_usec)},
    {"luksPbkdfMemoryCost", ANY, json_dispatch_uint64_or_unset, AT(luks_pbkdf_memory_cost)},
    {"luksPbkdfParallelThreads", ANY, json_dispatch_uint64_or_unset, AT(luks_pbkdf_parallel_threads)},
    {"luksSectorSize", ANY, json_dispatch_uint64_or_unset, AT(luks_sector_size)},
    {"luksExtraMountOptions", STRING, json_dispatch_string, AT(luks_extra_mount_options)},
    {"dropCaches", BOOLEAN, json_dispatch_tristate, AT(drop_caches)},
    {"autoResizeMode", ANY, dispatch_auto_resize_mode, AT(auto_resize_mode)},
    {"rebalanceWeight", ANY, dispatch_rebalance_weight, AT(rebalance_weight)},
    {"rateLimitIntervalUSec", ANY, json_dispatch_uint64_or_unset, AT(ratelimit_interval_usec)},
    {"rateLimitBurst", ANY, json_dispatch_uint64_or_unset, AT(ratelimit_burst)},
    {"enforcePasswordPolicy", BOOLEAN, json_dispatch_tristate, AT(enforce_password_policy)},
    {"autoLogin", BOOLEAN, json_dispatch_tristate, AT(auto_login)},
    {"stopDelayUSec", ANY, json_dispatch_uint64_or_unset, AT(stop_delay_usec)},
    {"killProcesses", BOOLEAN, json_dispatch_tristate, AT(kill_processes)},
    {"passwordChangeMinUSec", ANY, json_dispatch_uint64_or_unset, AT(password_change_min_usec)},
    {"passwordChangeMaxUSec", ANY, json_dispatch_uint64_or_unset, AT(password_change_max_usec)},
    {"passwordChangeWarnUSec", ANY, json_dispatch_uint64_or_unset, AT(password_change_warn_usec)},
    {"passwordChangeInactiveUSec", ANY, json_dispatch_uint64_or_unset, AT(password_change_inactive_usec)},
    {"passwordChangeNow", BOOLEAN, json_dispatch_tristate, AT(password_change_now)},
    {"pkcs11TokenUri", ARRAY, dispatch_token_uris, AT(pkcs11_token_uri)},
    {"fido2HmacCredential", ARRAY, dispatch_credentials, AT(fido2_hmac_credential)},
};

// What holds for the account wherever it is used, so none of it may appear in a machine's section.
// Entries without a callback make a key known but store nothing at this point. The table has no
// closing entry, because joined() puts the settings behind it.
static constexpr JsonDispatch identity[] = {
    {"userName", STRING, json_dispatch_user_group_name, AT(user_name), JSON_RELAX},
    {"realm", STRING, json_dispatch_realm, AT(realm)},
    {"realName", STRING, json_dispatch_gecos, AT(real_name)},
    {"emailAddress", STRING, json_dispatch_string, AT(email_address), JSON_SAFE},
    {"disposition", STRING, json_dispatch_user_disposition, AT(disposition)},
    {"lastChangeUSec", ANY, json_dispatch_uint64_or_unset, AT(last_change_usec)},
    {"lastPasswordChangeUSec", ANY, json_dispatch_uint64_or_unset, AT(last_password_change_usec)},
    {"homeDirectory", STRING, dispatch_home_directory, AT(home_directory)},
    {"service", STRING, json_dispatch_string, AT(service), JSON_SAFE},
    {"recoveryKeyType", ARRAY, json_dispatch_strv, AT(recovery_key_type)},
    {"secret", OBJECT, dispatch_secret},
    {"privileged", OBJECT, dispatch_privileged},
    {"perMachine", ARRAY}, // these three are read afterwards
    {"binding", OBJECT},
    {"status", OBJECT},
    {"signature", ARRAY},
};

// These say for which machine a section is meant. They have no callback and no offset, so reading
// the section accepts the keys without storing them in the record.
static constexpr JsonDispatch matches[] = {{"matchMachineId"}, {"matchHostname"}};

// A plain array can't be returned from a function, so it is wrapped in a struct.
template <size_t size> struct FieldTable { JsonDispatch fields[size]{}; };

// Both tables in one, with the entry that ends it.
template <size_t n_first, size_t n_second>
static consteval auto joined(const JsonDispatch (&first)[n_first], const JsonDispatch (&second)[n_second]) {
    // One entry more than both tables have. The loops never reach it, so it stays empty and ends
    // the table for json_dispatch_full().
    FieldTable<n_first + n_second + 1> table;
    for (size_t i = 0; i < n_first; i++)
        table.fields[i] = first[i];
    // Continues right behind the first table: with the two matches in front, the first setting
    // lands at index 2. An empty entry inside either input would end the joined table early, so
    // neither of them may bring its own.
    for (size_t i = 0; i < n_second; i++)
        table.fields[n_first + i] = second[i];
    return table;
}

// The settings are written down once and used in both tables, so a field added there can be set
// for the account and for a single machine alike.
static constexpr auto regular = joined(identity, settings);
static constexpr auto per_machine = joined(matches, settings);

// Fills the same members as the settings and the home directory of the identity table, so a value
// read from here later replaces the earlier one. The image path has its own check, which rules out
// the root directory. Unlike the joined tables this one has to bring its closing entry itself.
static constexpr JsonDispatch binding[] = {
    {"imagePath", STRING, dispatch_bound_image_path, AT(image_path)},
    {"homeDirectory", STRING, dispatch_home_directory, AT(home_directory)},
    {"partitionUuid", STRING, json_dispatch_id128, AT(partition_uuid)},
    {"luksUuid", STRING, json_dispatch_id128, AT(luks_uuid)},
    {"fileSystemUuid", STRING, json_dispatch_id128, AT(file_system_uuid)},
    {"uid", UNSIGNED, json_dispatch_uid_gid, AT(uid)},
    {"gid", UNSIGNED, json_dispatch_uid_gid, AT(gid)},
    {"storage", STRING, dispatch_storage, AT(storage)},
    {"fileSystemType", STRING, json_dispatch_string, AT(file_system_type), JSON_SAFE},
    {"luksCipher", STRING, json_dispatch_string, AT(luks_cipher), JSON_SAFE},
    {"luksCipherMode", STRING, json_dispatch_string, AT(luks_cipher_mode), JSON_SAFE},
    {"luksVolumeKeySize", ANY, json_dispatch_uint64_or_unset, AT(luks_volume_key_size)},
    {},
};

// Mostly usage, counters and times, which are found only here. Disk size, access mode, file system
// type and service share their members with other tables, so what the status reports takes the
// place of what was configured if it is read after them.
static constexpr JsonDispatch status[] = {
    {"diskUsage", ANY, json_dispatch_uint64_or_unset, AT(disk_usage)},
    {"diskFree", ANY, json_dispatch_uint64_or_unset, AT(disk_free)},
    {"diskSize", ANY, json_dispatch_uint64_or_unset, AT(disk_size)},
    {"diskCeiling", ANY, json_dispatch_uint64_or_unset, AT(disk_ceiling)},
    {"diskFloor", ANY, json_dispatch_uint64_or_unset, AT(disk_floor)},
    {"state", STRING, json_dispatch_string, AT(state), JSON_SAFE},
    {"service", STRING, json_dispatch_string, AT(service), JSON_SAFE},
    {"signedLocally", ANY, json_dispatch_tristate, AT(signed_locally)},
    {"goodAuthenticationCounter", ANY, json_dispatch_uint64_or_unset, AT(good_authentication_counter)},
    {"badAuthenticationCounter", ANY, json_dispatch_uint64_or_unset, AT(bad_authentication_counter)},
    {"lastGoodAuthenticationUSec", ANY, json_dispatch_uint64_or_unset, AT(last_good_authentication_usec)},
    {"lastBadAuthenticationUSec", ANY, json_dispatch_uint64_or_unset, AT(last_bad_authentication_usec)},
    {"rateLimitBeginUSec", ANY, json_dispatch_uint64_or_unset, AT(ratelimit_begin_usec)},
    {"rateLimitCount", ANY, json_dispatch_uint64_or_unset, AT(ratelimit_count)},
    {"removable", BOOLEAN, json_dispatch_tristate, AT(removable)},
    {"accessMode", UNSIGNED, dispatch_access_mode, AT(access_mode)},
    {"fileSystemType", STRING, json_dispatch_string, AT(file_system_type), JSON_SAFE},
    {},
};

// Points into the joined table, which has static storage, so the pointer holds for the whole run
// of the program. Its length isn't exported; the empty last entry marks the end.
const JsonDispatch *const user_record_fields = regular.fields;
// The sections that the regular table only accepts by name, each with the table to read it with.
// All three fill a user record, so they must be given the same record as target.
const AccountSections user_record_sections = {
    .per_machine = per_machine.fields, .binding = binding, .status = status};
