/*
 * Checks the strings that name things on the bus, compares paths and namespaces for match rules,
 * and converts message types and address values. The validators keep no state and read
 * NUL-terminated text character by character: the plain functions answer false for NULL, the
 * cv_bus_ wrappers -EINVAL. Both path and dotted-name checks carry a flag that is true while an
 * element has yet to start, which is what makes empty elements fail. The pattern functions reduce
 * two strings to the point where they part and decide from that alone.
 */
#include "libcorvane/cv-bus/bus-names.h"

#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-escape.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

static bool is_label_character(char c) { return is_letter(c) || is_digit(c) || c == '_'; }

bool object_path_is_well_formed(const char *path) {
    if (!path || *path != '/')
        return false;
    const char *at = path + 1;
    // The root is the one path that may end in a slash.
    if (!*at)
        return true;
    // "/a/b" reaches its end with `separated` false and passes; "/a/" reaches it with true, as
    // "//a" does its second slash, and both fail.
    for (bool separated = true;; ++at) {
        if (is_label_character(*at))
            separated = false;
        else if (separated || (*at && *at != '/'))
            return false;
        else if (!*at)
            return true;
        else
            separated = true;
    }
}

bool object_path_is_valid(const char *path) {
    return object_path_is_well_formed(path) && strlen(path) <= BUS_PATH_SIZE_MAX;
}

struct DottedNameRule {
    bool dash;          // '-' may stand in elements
    bool leading_digit; // digits may begin them
};

// Elements with a dot between each two, at least two of them. *ret_refused says that a character was wrong.
static bool dotted_name_is_valid(const char *name, DottedNameRule rule, bool *ret_refused) {
    bool separated = true, found_dot = false;
    for (; *name; ++name)
        if (*name == '.') {
            if (separated)
                return false;
            separated = found_dot = true;
        } else {
            // In "a.1b" the digit directly follows a dot, so leading_digit decides; in "a.b1" it
            // is good under either rule.
            const bool good = is_letter(*name) || *name == '_' || (*name == '-' && rule.dash) ||
                              (is_digit(*name) && (!separated || rule.leading_digit));
            if (!good) {
                *ret_refused = true;
                return false;
            }
            separated = false;
        }
    // A trailing dot leaves `separated` true, and a name of one element leaves found_dot false.
    return !separated && found_dot;
}

bool service_name_is_valid(const char *name) {
    // strnlen reads at most 256 characters, so the length of an overlong name doesn't matter.
    if (is_empty(name) || strnlen(name, BUS_NAME_SIZE_MAX + 1) > BUS_NAME_SIZE_MAX)
        return false;
    const bool unique = *name == ':';
    bool refused;
    // `unique` counts as 0 or 1 here: for ":1.7" the check starts at "1.7", where digits may begin
    // elements.
    return dotted_name_is_valid(name + unique, {.dash = true, .leading_digit = unique}, &refused);
}

bool interface_name_is_valid(const char *name) {
    if (is_empty(name))
        return false;
    bool refused = false;
    const bool valid = dotted_name_is_valid(name, {.dash = false, .leading_digit = false}, &refused);
    // Just a wrong character is logged, not an empty element, a missing dot or excess length. The
    // name goes through cescape() because the refused character may be unprintable.
    if (refused && log_max_level >= LOG_DEBUG) {
        OwnedString escaped(cescape(name));
        log_debug("The interface %s is invalid as it contains special character",
                  escaped ? escaped.get() : "(null)");
    }
    return valid && strlen(name) <= BUS_NAME_SIZE_MAX;
}

bool member_name_is_valid(const char *name) {
    if (is_empty(name))
        return false;
    const char *at = name;
    while (is_label_character(*at))
        ++at;
    return !*at && static_cast<size_t>(at - name) <= BUS_NAME_SIZE_MAX;
}

int cv_bus_object_path_is_valid(const char *path) {
    check_return(path, -EINVAL);
    return object_path_is_valid(path);
}
int cv_bus_service_name_is_valid(const char *name) {
    check_return(name, -EINVAL);
    return service_name_is_valid(name);
}
int cv_bus_interface_name_is_valid(const char *name) {
    check_return(name, -EINVAL);
    return interface_name_is_valid(name);
}
int cv_bus_member_name_is_valid(const char *name) {
    check_return(name, -EINVAL);
    return member_name_is_valid(name);
}

const char *object_path_startswith(const char *path, const char *prefix) {
    if (!object_path_is_valid(path) || !object_path_is_valid(prefix))
        return nullptr;
    // The root already ends in its slash. Below, "/a" would leave "a" as the rest, which has no
    // slash in front, and be refused.
    if (streq(prefix, "/"))
        return path + 1;
    const char *rest = startswith(path, prefix);
    // Equal paths give the empty end of `path`, which is not NULL. "/ab" under "/a" leaves "b" and
    // is refused further down.
    if (!rest || !*rest)
        return rest;
    return *rest == '/' ? rest + 1 : nullptr;
}

// Where both texts part, and whether the separator is the last character that they share.
struct Parting {
    char a, b;
    bool after_separator;
};
static Parting parting(const char *a, const char *b, char separator) {
    size_t i = 0;
    // The check of a[i] also keeps the loop from running past the end of equal texts; both
    // characters are then 0.
    while (a[i] && a[i] == b[i])
        ++i;
    return {a[i], b[i], i > 0 && a[i - 1] == separator};
}

static bool simple_pattern(char separator, const char *pattern, const char *value) {
    if (!pattern || !value)
        return pattern == value;
    const Parting at = parting(pattern, value, separator);
    // "/foo" takes "/foo/bar" because the value goes on with a slash, "/foo/" takes it because the
    // shared part ends in one, and "/foo" refuses "/foobar".
    return !at.a && (!at.b || at.b == separator || at.after_separator);
}

static bool complex_pattern(char separator, const char *pattern, const char *value) {
    if (!pattern || !value)
        return pattern == value;
    const Parting at = parting(pattern, value, separator);
    // The characters are equal only when both texts ended. "/foo/" and "/foo/bar" match in either
    // order; "/foo" and "/foo/bar" don't, as the last shared character is 'o'.
    return at.a == at.b || (at.after_separator && (!at.a || !at.b));
}

bool path_simple_pattern(const char *pattern, const char *value) {
    return simple_pattern('/', pattern, value);
}
bool path_complex_pattern(const char *pattern, const char *value) {
    return complex_pattern('/', pattern, value);
}
bool namespace_simple_pattern(const char *pattern, const char *value) {
    return simple_pattern('.', pattern, value);
}
bool namespace_complex_pattern(const char *pattern, const char *value) {
    return complex_pattern('.', pattern, value);
}

static constexpr const char *message_types[] = {nullptr, "method_call", "method_return", "error", "signal"};

const char *bus_message_type_to_string(uint8_t type) {
    return type < sizeof message_types / sizeof *message_types ? message_types[type] : nullptr;
}

int bus_message_type_from_string(const char *name, uint8_t *ret) {
    // Entry 0 is NULL and would end the loop at once, so it starts at 1; type 5 is out of range
    // and ends it.
    for (uint8_t type = 1; bus_message_type_to_string(type); ++type)
        if (streq(message_types[type], name)) {
            *ret = type;
            return 0;
        }
    return -EINVAL;
}

char *bus_address_escape(const char *value) {
    // The worst case is three characters for each one, as a space becomes "%20", and the
    // terminator.
    OwnedString escaped(allocate<char>(strlen(value) * 3 + 1));
    if (!escaped)
        return nullptr;
    char *to = escaped.get();
    for (; *value; ++value)
        if (is_letter(*value) || is_digit(*value) || strchr("_-/.", *value))
            *to++ = *value;
        else {
            *to++ = '%';
            *to++ = hexchar(static_cast<unsigned char>(*value) >> 4);
            *to++ = hexchar(*value & 15);
        }
    return release_fitted(static_cast<OwnedString &&>(escaped), to);
}
