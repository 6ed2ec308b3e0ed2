/*
 * Checks and measures D-Bus type strings with one recursive function that moves over a single
 * complete type and returns where it ends, or null if the type is malformed or nested too deep.
 * The other functions call it once or in a loop and then judge what stands behind the result. No
 * state is kept: the depths travel down as arguments, so types side by side don't add up.
 */
#include "libcorvane/cv-bus/bus-signature.h"

#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-type.h"

// Returns the position behind the first complete type, or NULL.
static const char *skip_type(const char *s, bool allow_dict_entry, unsigned arrays, unsigned structs) {
    if (bus_type_facts[*s].basic || *s == CV_BUS_TYPE_VARIANT)
        return s + 1;

    // An array is the one place inside a type where a dictionary entry may follow.
    if (*s == CV_BUS_TYPE_ARRAY)
        return arrays < BUS_ARRAY_DEPTH_MAX ? skip_type(s + 1, true, arrays + 1, structs) : nullptr;

    if (*s == CV_BUS_TYPE_STRUCT_BEGIN && structs < BUS_STRUCT_DEPTH_MAX) {
        const char *member = s + 1;
        // The body runs at least once, so a struct without members, "()", is refused.
        do {
            member = skip_type(member, false, arrays, structs + 1);
            if (!member)
                return nullptr;
        } while (*member != CV_BUS_TYPE_STRUCT_END);
        return member + 1;
    }

    if (*s == CV_BUS_TYPE_DICT_ENTRY_BEGIN && allow_dict_entry && structs < BUS_STRUCT_DEPTH_MAX) {
        // The key must be a basic type and exactly one value follows: in "{sv}" the key is s, v is
        // skipped, and "}" has to come next.
        if (!bus_type_facts[s[1]].basic)
            return nullptr;
        const char *end = skip_type(s + 2, false, arrays, structs + 1);
        return end && *end == CV_BUS_TYPE_DICT_ENTRY_END ? end + 1 : nullptr;
    }
    return nullptr;
}

int signature_element_length(const char *signature, size_t *ret) {
    const char *end = signature ? skip_type(signature, true, 0, 0) : nullptr;
    if (!end)
        return -EINVAL;
    *ret = static_cast<size_t>(end - signature);
    return 0;
}

bool signature_is_single(const char *signature, bool allow_dict_entry) {
    const char *end = signature ? skip_type(signature, allow_dict_entry, 0, 0) : nullptr;
    return end && !*end;
}

// Skipping the first character is enough, as basic types are one character long.
bool signature_is_pair(const char *signature) {
    return signature && bus_type_facts[*signature].basic && signature_is_single(signature + 1, false);
}

bool signature_is_valid(const char *signature, bool allow_dict_entry) {
    if (!signature)
        return false;
    for (const char *at = signature; *at;) {
        at = skip_type(at, allow_dict_entry, 0, 0);
        // The limit is for the whole signature, so 255 characters pass and 256 don't.
        if (!at || at - signature > static_cast<ptrdiff_t>(BUS_SIGNATURE_LENGTH_MAX))
            return false;
    }
    return true;
}

bool names_are_valid(const char *signature, const char **names, unsigned *flags) {
    if ((*flags & (NAMES_FIRST_PART | NAMES_SINGLE_PART)) && **names)
        *flags |= NAMES_PRESENT;
    // Without names the pointer stays where it is. For "su" with the names "a" and "b" it moves on
    // by 4, past both terminators.
    if (*flags & NAMES_PRESENT) {
        for (const char *type = signature; *type;) {
            type = skip_type(type, false, 0, 0);
            if (!type || !member_name_is_valid(*names))
                return false;
            *names += strlen(*names) + 1;
        }
        // Only a second list may follow.
        if (**names && !(*flags & NAMES_FIRST_PART))
            return false;
    }
    *flags &= ~NAMES_FIRST_PART;
    return true;
}
