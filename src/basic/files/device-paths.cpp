#include "basic/files/device-paths.h"

#include "basic/files/safe-lookup.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

// Masked device nodes are replaced by these.
#define INACCESSIBLE_CHR "/run/corvane/inaccessible/chr"
#define INACCESSIBLE_BLK "/run/corvane/inaccessible/blk"

constexpr unsigned MAJOR_MAX = 4095, MINOR_MAX = 0xfffff;

int parse_devnum(const char *text, dev_t *ret) {
    check(text);
    const size_t digits = strspn(text, DIGITS);
    if (digits == 0 || digits > 21 || text[digits] != ':')
        return -EINVAL;
    char major_text[22];
    *static_cast<char *>(mempcpy(major_text, text, digits)) = '\0';

    unsigned major_number, minor_number;
    TRY(safe_atou(major_text, &major_number));
    TRY(safe_atou(text + digits + 1, &minor_number));
    if (major_number > MAJOR_MAX || minor_number > MINOR_MAX)
        return -ERANGE;
    *ret = makedev(major_number, minor_number);
    return 0;
}

int device_path_make_major_minor(mode_t mode, dev_t device, char **ret) {
    const char *kind = S_ISCHR(mode) ? "char" : S_ISBLK(mode) ? "block" : nullptr;
    if (!kind)
        return -ENODEV;
    *ret = TRY_NEW(format_text("/dev/%s/%u:%u", kind, major(device), minor(device))).release();
    return 0;
}

int device_path_make_inaccessible(mode_t mode, char **ret) {
    const char *path = S_ISCHR(mode) ? INACCESSIBLE_CHR : S_ISBLK(mode) ? INACCESSIBLE_BLK : nullptr;
    if (!path)
        return -ENODEV;
    *ret = TRY_NEW(copy_text(path)).release();
    return 0;
}

int device_path_make_canonical(mode_t mode, dev_t device, char **ret) {
    if (device == 0)
        return device_path_make_inaccessible(mode, ret);
    OwnedString path;
    TRY(device_path_make_major_minor(mode, device, Out(path)));
    return chase(path.get(), nullptr, ChaseFlags{}, ret, nullptr);
}

int device_path_parse_major_minor(const char *path, mode_t *ret_mode, dev_t *ret_device) {
    mode_t mode;
    dev_t device = 0;
    const char *number;
    if (path_equal(path, INACCESSIBLE_CHR)) {
        mode = S_IFCHR;
    } else if (path_equal(path, INACCESSIBLE_BLK)) {
        mode = S_IFBLK;
    } else {
        if ((number = path_startswith(path, "/dev/block/")))
            mode = S_IFBLK;
        else if ((number = path_startswith(path, "/dev/char/")))
            mode = S_IFCHR;
        else
            return -ENODEV;
        TRY(parse_devnum(number, &device));
    }
    if (ret_mode)
        *ret_mode = mode;
    if (ret_device)
        *ret_device = device;
    return 0;
}

bool allow_listed_char_for_devnode(char c, const char *extra) {
    return is_digit(c) || is_letter(c) || (c && (strchr("#+-.:=@_", c) || (extra && strchr(extra, c))));
}

int encode_devnode_name(const char *text, char *buffer, size_t size) {
    if (!text || !buffer)
        return -EINVAL;
    char *out = buffer, *const end = buffer + size;
    for (const char *at = text; *at;) {
        const int length = utf8_encoded_valid_unichar(at, SIZE_MAX);
        const bool keep = length > 1 || allow_listed_char_for_devnode(*at, nullptr);
        const size_t from = length > 1 ? static_cast<size_t>(length) : 1, to = keep ? from : 4;
        if (static_cast<size_t>(end - out) <= to)
            return -EINVAL;
        if (keep)
            memcpy(out, at, to);
        else
            snprintf(out, to + 1, "\\x%02x", static_cast<unsigned char>(*at));
        out += to;
        at += from;
    }
    if (out == end)
        return -EINVAL;
    *out = 0;
    return 0;
}

static bool lies_below(const char *path, const char *directory) {
    return !is_empty(path_startswith(path, directory));
}

bool is_device_path(const char *path) { return lies_below(path, "/dev/") || lies_below(path, "/sys/"); }

bool valid_device_node_path(const char *path) {
    return (path_startswith(path, "/dev/") || path_startswith(path, "/run/corvane/inaccessible/")) &&
           !endswith(path, "/") && path_is_normalized(path);
}

bool valid_device_allow_pattern(const char *pattern) {
    return startswith(pattern, "block-") || startswith(pattern, "char-") || valid_device_node_path(pattern);
}
