#include "basic/units/unit-names.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/device-paths.h"
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/label-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <endian.h>

#define PREFIX_CHARACTERS DIGITS LETTERS ":-_.\\"
#define NAME_CHARACTERS PREFIX_CHARACTERS "@"
#define PATTERN_CHARACTERS NAME_CHARACTERS "[]!*?"
#define UNIT_PATH_PREFIX "/org/freedesktop/corvane1/unit/"

// The characters of a set, looked up by their value.
class CharacterSet {
public:
    consteval explicit CharacterSet(const char *characters) {
        for (; *characters; characters++)
            members_[static_cast<unsigned char>(*characters)] = true;
    }
    constexpr bool holds(char c) const { return members_[static_cast<unsigned char>(c)]; }
    bool holds_all(const char *text) const {
        while (holds(*text))
            text++;
        return !*text;
    }

private:
    bool members_[256] = {};
};
static constexpr CharacterSet prefix_characters(PREFIX_CHARACTERS), name_characters(NAME_CHARACTERS),
    pattern_characters(PATTERN_CHARACTERS);

// A unit name, taken apart where it stands. It is valid when its kind isn't 0.
struct NameParts {
    UnitNameFlags kind;
    UnitType type;
    const char *prefix_end; // the first "@", or the dot
    const char *dot;
};

static NameParts read_name(const char *name) {
    constexpr NameParts invalid{};
    const char *at = nullptr, *dot = nullptr, *p = name;
    if (!name)
        return invalid;
    for (; *p; p++) {
        if (*p == '.')
            dot = p;
        else if (*p == '@' && !at)
            at = p;
        if (!name_characters.holds(*p))
            return invalid;
    }
    if (!dot || dot == name || at == name || p - name >= static_cast<ssize_t>(UNIT_NAME_MAX))
        return invalid;
    const UnitType type = unit_type_from_string(dot + 1);
    if (type < 0)
        return invalid;
    const UnitNameFlags kind = !at ? UNIT_NAME_PLAIN : at + 1 < dot ? UNIT_NAME_INSTANCE : UNIT_NAME_TEMPLATE;
    return {kind, type, at ? at : dot, dot};
}

bool unit_name_is_valid(const char *name, UnitNameFlags flags) {
    check((flags & ~(UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE | UNIT_NAME_TEMPLATE)) == 0);
    return read_name(name).kind & flags;
}

bool unit_prefix_is_valid(const char *prefix) {
    return !is_empty(prefix) && prefix_characters.holds_all(prefix);
}
bool unit_instance_is_valid(const char *instance) {
    return !is_empty(instance) && name_characters.holds_all(instance);
}
bool unit_suffix_is_valid(const char *suffix) {
    return suffix && suffix[0] == '.' && unit_type_from_string(suffix + 1) >= 0;
}

bool unit_name_is_hashed(const char *name) {
    const NameParts parts = read_name(name);
    if (parts.kind != UNIT_NAME_PLAIN ||
        parts.dot - name < static_cast<ssize_t>(UNIT_NAME_HASH_LENGTH_CHARS) + 1)
        return false;
    const char *hash = parts.dot - UNIT_NAME_HASH_LENGTH_CHARS;
    return hash[-1] == '_' && strspn(hash, DIGITS "abcdef") == UNIT_NAME_HASH_LENGTH_CHARS;
}

bool slice_name_is_valid(const char *name) {
    const NameParts parts = read_name(name);
    if (parts.kind != UNIT_NAME_PLAIN || parts.type != UNIT_SLICE)
        return false;
    if (streq(name, "-.slice"))
        return true;
    return name[0] != '-' && parts.dot[-1] != '-' && !strstr(name, "--");
}

// Finish a result; a text that couldn't be put together is NULL.
static int store_text(OwnedString text, char **ret) {
    if (!text)
        return -ENOMEM;
    *ret = text.release();
    return 0;
}
static int store_name(OwnedString name, UnitNameFlags kinds, char **ret) {
    if (name && !unit_name_is_valid(name.get(), kinds))
        return -EINVAL;
    return store_text(static_cast<OwnedString &&>(name), ret);
}
static OwnedString copy_range(const char *start, const char *end) {
    return OwnedString(strndup(start, static_cast<size_t>(end - start)));
}
// The text up to a position, followed by others.
template <typename... Texts>
static OwnedString copy_and_append(const char *start, const char *end, Texts... more) {
    OwnedString text = copy_range(start, end);
    return text && strextend(InOut(text), more...) ? static_cast<OwnedString &&>(text) : OwnedString();
}

int unit_name_to_prefix(const char *name, char **ret) {
    check(name && ret);
    const NameParts parts = read_name(name);
    return parts.kind ? store_text(copy_range(name, parts.prefix_end), ret) : -EINVAL;
}

int unit_name_to_instance(const char *name, char **ret) {
    check(name);
    const NameParts parts = read_name(name);
    if (!parts.kind)
        return -EINVAL;
    if (!ret)
        return parts.kind;
    if (parts.kind == UNIT_NAME_PLAIN)
        *ret = nullptr;
    else
        TRY(store_text(copy_range(parts.prefix_end + 1, parts.dot), ret));
    return parts.kind;
}

int unit_name_to_prefix_and_instance(const char *name, char **ret) {
    check(name && ret);
    const NameParts parts = read_name(name);
    return parts.kind ? store_text(copy_range(name, parts.dot), ret) : -EINVAL;
}

UnitType unit_name_to_type(const char *name) {
    check(name);
    const NameParts parts = read_name(name);
    return parts.kind ? parts.type : _UNIT_TYPE_INVALID;
}

bool unit_name_prefix_equal(const char *a, const char *b) {
    check(a && b);
    const NameParts parts_a = read_name(a), parts_b = read_name(b);
    const ptrdiff_t length = parts_a.prefix_end - a;
    return parts_a.kind && parts_b.kind && length == parts_b.prefix_end - b &&
           memcmp(a, b, static_cast<size_t>(length)) == 0;
}

int unit_name_build(const char *prefix, const char *instance, const char *suffix, char **ret) {
    check(prefix && suffix && ret);
    if (!unit_suffix_is_valid(suffix))
        return -EINVAL;
    return unit_name_build_from_type(prefix, instance, unit_type_from_string(suffix + 1), ret);
}

int unit_name_build_from_type(const char *prefix, const char *instance, UnitType type, char **ret) {
    check(prefix && ret);
    check(type >= 0 && type < _UNIT_TYPE_MAX);
    if (!unit_prefix_is_valid(prefix) || (instance && !unit_instance_is_valid(instance)))
        return -EINVAL;
    const char *word = unit_type_to_string(type);
    return instance ? store_name(strjoin(prefix, "@", instance, ".", word), UNIT_NAME_INSTANCE, ret)
                    : store_name(strjoin(prefix, ".", word), UNIT_NAME_PLAIN, ret);
}

int unit_name_change_suffix(const char *name, const char *suffix, char **ret) {
    check(name && suffix && ret);
    const NameParts parts = read_name(name);
    if (!parts.kind || !unit_suffix_is_valid(suffix))
        return -EINVAL;
    return store_name(copy_and_append(name, parts.dot, suffix), UNIT_NAME_ANY, ret);
}

int unit_name_replace_instance(const char *name, const char *instance, char **ret) {
    check(name && instance && ret);
    const NameParts parts = read_name(name);
    if (!(parts.kind & (UNIT_NAME_TEMPLATE | UNIT_NAME_INSTANCE)) || !unit_instance_is_valid(instance))
        return -EINVAL;
    return store_name(copy_and_append(name, parts.prefix_end + 1, instance, parts.dot), UNIT_NAME_INSTANCE,
                      ret);
}

int unit_name_template(const char *name, char **ret) {
    check(name && ret);
    const NameParts parts = read_name(name);
    if (!(parts.kind & (UNIT_NAME_TEMPLATE | UNIT_NAME_INSTANCE)))
        return -EINVAL;
    return store_text(copy_and_append(name, parts.prefix_end + 1, parts.dot), ret);
}

// Copies what the set holds; "/" becomes "-" and the rest its code. Returns the end.
static char *write_escaped(char *to, const char *text, const CharacterSet &plain) {
    for (; *text; text++)
        if (*text == '/')
            *to++ = '-';
        else if (plain.holds(*text))
            *to++ = *text;
        else {
            *to++ = '\\';
            *to++ = 'x';
            *to++ = hexchar(*text >> 4);
            *to++ = hexchar(*text);
        }
    return to;
}

char *unit_name_escape(const char *text) {
    check(text);
    static constexpr CharacterSet plain(DIGITS LETTERS ":_.");
    OwnedString escaped(allocate<char>(strlen(text) * 4 + 1));
    if (!escaped)
        return nullptr;
    char *to = escaped.get();
    // A hidden file's name would be no good for a unit file.
    if (*text == '.') {
        to = stpcpy(to, "\\x2e");
        text++;
    }
    to = write_escaped(to, text, plain);
    return release_fitted(static_cast<OwnedString &&>(escaped), to);
}

int unit_name_unescape(const char *text, char **ret) {
    check(text && ret);
    OwnedString plain(allocate<char>(strlen(text) + 1));
    if (!plain)
        return -ENOMEM;
    char *to = plain.get();
    for (; *text; text++)
        if (*text == '-')
            *to++ = '/';
        else if (*text == '\\') {
            if (text[1] != 'x')
                return -EINVAL;
            const int high = TRY(unhexchar(text[2])), low = TRY(unhexchar(text[3]));
            if (!(high | low)) // the end of the text, if it were let through
                return -EINVAL;
            *to++ = static_cast<char>(high << 4 | low);
            text += 3;
        } else
            *to++ = *text;
    *ret = release_fitted(static_cast<OwnedString &&>(plain), to);
    return 0;
}

int unit_name_path_escape(const char *path, char **ret) {
    check(path && ret);
    OwnedString simple = TRY_NEW(copy_text(path));
    path_simplify(simple.get());
    if (empty_or_root(simple.get()))
        return store_text(copy_text("-"), ret);
    if (!path_is_normalized(simple.get()))
        return -EINVAL;
    return store_text(OwnedString(unit_name_escape(simple.get() + (simple[0] == '/'))), ret);
}

int unit_name_path_unescape(const char *text, char **ret) {
    check(text);
    if (!*text)
        return -EINVAL;
    OwnedString path;
    if (streq(text, "-"))
        path = TRY_NEW(copy_text("/"));
    else {
        OwnedString relative;
        TRY(unit_name_unescape(text, Out(relative)));
        if (relative[0] == '/' || endswith(relative.get(), "/"))
            return -EINVAL;
        path = TRY_NEW(strjoin("/", relative.get()));
        if (!path_is_normalized(path.get()))
            return -EINVAL;
    }
    if (ret)
        *ret = path.release();
    return 0;
}

int unit_name_hash_long(const char *name, char **ret) {
    check(name && ret);
    // Names on disk depend on it, so it never changes.
    static constexpr uint8_t key[16] = {0x5d, 0x0b, 0xe1, 0x72, 0x9c, 0x36, 0x48, 0xaf,
                                        0x81, 0x27, 0xd4, 0x6a, 0xf3, 0x1e, 0xb8, 0x95};
    const size_t length = strlen(name);
    if (length < UNIT_NAME_MAX)
        return -EMSGSIZE;
    const char *dot = strrchr(name, '.');
    if (!dot || !unit_suffix_is_valid(dot))
        return -EINVAL;

    const uint64_t hash = htole64(siphash24(name, length + 1, key));
    OwnedString digits = TRY_NEW(OwnedString(hexmem(&hash, sizeof hash)));
    const size_t kept = UNIT_NAME_MAX - 1 - strlen("_") - UNIT_NAME_HASH_LENGTH_CHARS - strlen(dot);
    OwnedString hashed = TRY_NEW(copy_and_append(name, name + kept, "_", digits.get(), dot));
    check(unit_name_is_valid(hashed.get(), UNIT_NAME_PLAIN));
    *ret = hashed.release();
    return 0;
}

int unit_name_from_path(const char *path, const char *suffix, char **ret) {
    check(path && suffix && ret);
    if (!unit_suffix_is_valid(suffix))
        return -EINVAL;
    OwnedString name;
    TRY(unit_name_path_escape(path, Out(name)));
    if (!strextend(InOut(name), suffix))
        return -ENOMEM;
    if (strlen(name.get()) >= UNIT_NAME_MAX) {
        log_debug("Unit name \"%s\" too long, falling back to hashed unit name.", name.get());
        OwnedString hashed;
        TRY(unit_name_hash_long(name.get(), Out(hashed)));
        name = static_cast<OwnedString &&>(hashed);
    }
    return store_name(static_cast<OwnedString &&>(name), UNIT_NAME_PLAIN, ret);
}

int unit_name_from_path_instance(const char *prefix, const char *path, const char *suffix, char **ret) {
    check(prefix && path && suffix && ret);
    if (!unit_prefix_is_valid(prefix) || !unit_suffix_is_valid(suffix))
        return -EINVAL;
    OwnedString instance;
    TRY(unit_name_path_escape(path, Out(instance)));
    OwnedString name = TRY_NEW(strjoin(prefix, "@", instance.get(), suffix));
    if (strlen(name.get()) >= UNIT_NAME_MAX)
        return -ENAMETOOLONG;
    return store_name(static_cast<OwnedString &&>(name), UNIT_NAME_INSTANCE, ret);
}

int unit_name_to_path(const char *name, char **ret) {
    check(name && ret);
    OwnedString prefix;
    TRY(unit_name_to_prefix(name, Out(prefix)));
    if (unit_name_is_hashed(name))
        return -ENAMETOOLONG;
    return unit_name_path_unescape(prefix.get(), ret);
}

// The unit that stands for a device or a mount point; -EINVAL when the path gives no name.
static int unit_name_of_absolute_path(const char *path, char **ret) {
    OwnedString simple = TRY_NEW(copy_text(path));
    path_simplify(simple.get());
    if (is_device_path(simple.get())) {
        const int r = unit_name_from_path(simple.get(), ".device", ret);
        if (r != -EINVAL)
            return r;
    }
    return unit_name_from_path(simple.get(), ".mount", ret);
}

int unit_name_mangle_with_suffix(const char *name, const char *operation, UnitNameMangleFlags flags,
                                 const char *suffix, char **ret) {
    check(name && suffix && ret);
    const int level = flags & UNIT_NAME_MANGLE_WARN ? LOG_NOTICE : LOG_DEBUG;
    const bool patterns = flags & UNIT_NAME_MANGLE_GLOB;
    const char *hint = " (maybe you should use corvane-escape?)";

    if (is_empty(name) || !unit_suffix_is_valid(suffix))
        return -EINVAL;
    if (unit_name_is_valid(name, UNIT_NAME_ANY))
        return store_text(copy_text(name), ret);
    if (strpbrk(name, "*?[") && pattern_characters.holds_all(name)) {
        if (patterns)
            return store_text(copy_text(name), ret);
        log_full(level, "Glob pattern passed%s%s, but globs are not supported for this.",
                 operation ? " " : "", or_empty(operation));
        hint = "";
    }
    if (*name == '/') {
        const int r = unit_name_of_absolute_path(name, ret);
        if (r != -EINVAL)
            return r < 0 ? r : 1;
    }

    OwnedString mangled = TRY_NEW(OwnedString(allocate<char>(strlen(name) * 4 + strlen(suffix) + 1)));
    char *end = write_escaped(mangled.get(), name, patterns ? pattern_characters : name_characters);
    *end = 0;
    if (!streq(mangled.get(), name))
        log_full(level, "Invalid unit name \"%s\" escaped as \"%s\"%s.", name, mangled.get(), hint);
    if (unit_name_to_type(mangled.get()) < 0 && !(patterns && strpbrk(mangled.get(), "*?[")))
        strcpy(end, suffix);
    if (!patterns && !unit_name_is_valid(mangled.get(), UNIT_NAME_ANY))
        return -EINVAL;
    *ret = mangled.release();
    return 1;
}

int slice_build_parent_slice(const char *slice, char **ret) {
    check(slice && ret);
    if (!slice_name_is_valid(slice))
        return -EINVAL;
    if (streq(slice, "-.slice")) {
        *ret = nullptr;
        return 0;
    }
    const char *dash = strrchr(slice, '-');
    TRY(store_text(dash ? copy_and_append(slice, dash, ".slice") : copy_text("-.slice"), ret));
    return 1;
}

int slice_build_subslice(const char *slice, const char *name, char **ret) {
    check(slice && name && ret);
    if (!slice_name_is_valid(slice) || !unit_prefix_is_valid(name))
        return -EINVAL;
    if (streq(slice, "-.slice"))
        return store_text(strjoin(name, ".slice"), ret);
    return store_text(copy_and_append(slice, endswith(slice, ".slice"), "-", name, ".slice"), ret);
}

const char *unit_dbus_interface_from_name(const char *name) {
    return unit_dbus_interface_from_type(unit_name_to_type(name));
}

char *unit_dbus_path_from_name(const char *name) {
    check(name);
    const OwnedString label(bus_label_escape(name));
    return label ? strjoin(UNIT_PATH_PREFIX, label.get()).release() : nullptr;
}

int unit_name_from_dbus_path(const char *path, char **ret) {
    check(path && ret);
    const char *label = startswith(path, UNIT_PATH_PREFIX);
    if (!label)
        return -EINVAL;
    return store_text(OwnedString(bus_label_unescape_n(label, strlen(label))), ret);
}
