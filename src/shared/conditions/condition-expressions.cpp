// Conditions whose parameters are comparisons: of the kernel's version, of fields of os-release and of the
// firmware.
#include "shared/conditions/condition-tests.h"

#include "basic/files/file-reading.h"
#include "basic/files/release-files.h"
#include "basic/log/log.h"
#include "basic/system/firmware-variables.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"
#include "shared/conditions/comparisons.h"

#include <sys/utsname.h>
#include <unistd.h>

// "=" wants the same text, so "=6.1" fails for "6.1.0", while "==" goes by the order of versions.
// Keywords stay off, so a glob that begins with "lt" or "ge" remains a glob.
static constexpr CompareOperatorParseFlags OPERATORS = COMPARE_ALLOW_FNMATCH | COMPARE_EQUAL_AS_STRING;

// Takes the name of a field off an expression such as "VERSION_ID>=3"; it ends where an operator may begin.
static int take_field(const char **expression, char **ret) {
    // For "VERSION_ID>=3" the length is 10 and ">=3" is left for the operator parser. A text that
    // has no operator character, or begins with one, is refused.
    const size_t length = strcspn(*expression, "!<=>$");
    if (length == 0 || !(*expression)[length])
        return -EINVAL;
    *ret = TRY_NEW(strndup(*expression, length));
    *expression += length;
    return 0;
}

// The word is an operator and its operand, or a glob. *more is where an operand stands that is a word of its
// own.
static int compare_kernel(const char *release, char *word, const char **more) {
    const char *expected = strstrip(word);
    CompareOperator op = parse_compare_operator(&expected, OPERATORS);
    // A word such as "6.1.*" has no operator, and the whole of it is the pattern.
    if (op < 0)
        op = COMPARE_FNMATCH_EQUAL;
    expected = skip_whitespace(expected);
    OwnedString next;
    if (!*expected) {
        // A null more means that the operand has to be in the same word. Otherwise the next word
        // is taken and *more moves behind it.
        if (!more || TRY(extract_first_word(more, Out(next))) == 0)
            return log_debug_errno(synthetic_errno(EINVAL), "Unexpected end of expression: %s", word);
        // The text belongs to next, which is declared outside this block so that it lasts until
        // the comparison.
        expected = next.get();
    }
    return version_or_fnmatch_compare(op, release, expected);
}

// All words have to hold; the first that doesn't, or that fails, decides. A parameter without
// words holds.
int condition_test_kernel_version(const char *parameter) {
    struct utsname kernel;
    check(uname(&kernel) >= 0);
    const char *rest = parameter;
    for (bool first = true;; first = false) {
        OwnedString word;
        int r = extract_first_word(&rest, Out(word), nullptr, EXTRACT_UNQUOTE);
        if (r < 0)
            return log_debug_errno(r, "Failed to parse condition string \"%s\": %m", parameter);
        if (r == 0)
            return true;
        // Only the first word may have its operand apart. With ">= 6.1 <6.9" on release 6.5, the
        // first round takes ">=" and "6.1" and moves rest, the second tests "<6.9", and the result
        // is true.
        r = compare_kernel(kernel.release, word.get(), first ? &rest : nullptr);
        if (r <= 0)
            return r;
    }
}

static int compare_release_field(const char *expression) {
    OwnedString key;
    int r = take_field(&expression, Out(key));
    const CompareOperator op =
        r < 0 ? _COMPARE_OPERATOR_INVALID : parse_compare_operator(&expression, OPERATORS);
    // Running out of memory keeps its own code, and other faults become -EINVAL. When no field was
    // taken, op is already invalid, so the unset key isn't looked at. The operand must follow the
    // operator directly, without a blank.
    if (r != -ENOMEM &&
        (op < 0 || !env_name_is_valid(key.get()) || !*expression || is_whitespace(*expression)))
        r = -EINVAL;
    if (r < 0)
        return log_debug_errno(r, "Failed to parse parameter, key/value format expected: %m");

    OwnedString value;
    r = parse_os_release(nullptr, key.get(), InOut(value));
    if (r < 0)
        return log_debug_errno(r, "Failed to parse os-release: %m");
    // The parser has moved expression past the operator, so what is left is the operand.
    return version_or_fnmatch_compare(op, value.get(), expression);
}

// Each word names its own field, and all have to hold: "ID=foo VERSION_ID>=3" needs both.
int condition_test_os_release(const char *parameter) {
    for (const char *rest = parameter;;) {
        OwnedString word;
        int r = extract_first_word(&rest, Out(word), nullptr, EXTRACT_UNQUOTE);
        if (r < 0)
            return log_debug_errno(r, "Failed to parse parameter: %m");
        if (r == 0)
            return true;
        r = compare_release_field(word.get());
        if (r <= 0)
            return r;
    }
}

static int compare_firmware_field(const char *expression) {
    OwnedString field, expected, value;
    TRY(take_field(&expression, Out(field)));
    // The field reaches up to the operator, so "board_name = X" leaves a blank at its end that
    // would spoil the file name.
    delete_trailing_chars(field.get(), WHITESPACE);
    const CompareOperator op = parse_compare_operator(&expression, OPERATORS);
    if (op < 0)
        return -EINVAL;
    // Exactly one word may follow, in quotes if it contains blanks; leftover text makes the
    // expression invalid.
    if (TRY(extract_first_word(&expression, Out(expected), nullptr, EXTRACT_UNQUOTE)) == 0 ||
        !is_empty(expression))
        return -EINVAL;
    // The field becomes the last part of a path, so it must be a plain file name that can't lead
    // out of the directory.
    if (!filename_is_valid(field.get()))
        return log_debug_errno(synthetic_errno(EINVAL), "Invalid SMBIOS field name");

    const OwnedString path = TRY_NEW(path_join("/sys/class/dmi/id", field.get()));
    const int r = read_virtual_file(path.get(), SIZE_MAX, Out(value), nullptr);
    // A field that this machine lacks makes the condition fail whatever the operator is, "!="
    // included.
    if (r == -ENOENT)
        return false;
    if (r < 0)
        return log_debug_errno(r, "Failed to read %s: %m", path.get());
    // The newline that ends a sysfs value would otherwise break comparisons for equal text.
    delete_trailing_chars(value.get(), WHITESPACE);
    return version_or_fnmatch_compare(op, value.get(), expected.get());
}

static bool has_device_tree(void) {
    if (access("/sys/firmware/devicetree/", F_OK) >= 0)
        return true;
    if (errno != ENOENT)
        (void) log_debug_errno(errno, "Unexpected error when checking for /sys/firmware/devicetree/: %m");
    return false;
}

// The file holds the names of all boards that this one is compatible with, each ended by NUL.
static bool device_tree_is_compatible(const char *board) {
    static constexpr char path[] = "/proc/device-tree/compatible";
    OwnedString names;
    size_t size = 0;
    const int r = read_full_virtual_file(path, Out(names), &size);
    if (r == -ENOENT)
        return false;
    if (r < 0) {
        (void) log_debug_errno(r, "Failed to open() '%s', assuming machine is incompatible: %m", path);
        return false;
    }
    if (size == 0) {
        log_debug("%s has zero length, assuming machine is incompatible", path);
        return false;
    }
    // The loop below relies on strlen(), and only a NUL in the last byte keeps it inside the
    // buffer.
    if (names[size - 1] != 0) {
        log_debug("%s is in an unknown format, assuming machine is incompatible", path);
        return false;
    }
    // Each step skips a name and its NUL. The names "a,b" and "c" take 6 bytes: the loop looks at
    // offsets 0 and 4 and stops at 6.
    for (const char *name = names.get(); name < names.get() + size; name += strlen(name) + 1)
        if (streq(name, board))
            return true;
    return false;
}

// What stands between the parentheses that the parameter has to end with. 0 without them.
static int take_argument(const char *text, char **ret) {
    // The last parenthesis counts, so the argument may contain parentheses of its own.
    const char *end = strrchr(text, ')');
    if (!end || end[1])
        return 0;
    *ret = TRY_NEW(strndup(text, static_cast<size_t>(end - text)));
    return 1;
}

// Plain words are compared whole; the forms with an argument are known by their prefix, opening
// parenthesis included. An unknown word doesn't hold, but it is no error.
int condition_test_firmware(const char *parameter) {
    if (streq(parameter, "device-tree"))
        return has_device_tree();
    if (streq(parameter, "uefi"))
        return is_efi_boot();

    OwnedString argument;
    if (const char *rest = startswith(parameter, "device-tree-compatible(")) {
        if (TRY(take_argument(rest, Out(argument))) > 0)
            return device_tree_is_compatible(argument.get());
        log_debug("Malformed ConditionFirmware=%s", parameter);
        return false;
    }
    if (const char *rest = startswith(parameter, "smbios-field(")) {
        const int r =
            TRY(take_argument(rest, Out(argument))) > 0 ? compare_firmware_field(argument.get()) : -EINVAL;
        // Errors are passed on here, whereas a malformed device-tree-compatible() just doesn't
        // hold.
        return r < 0 ? log_debug_errno(r, "Malformed ConditionFirmware=%s: %m", parameter) : r;
    }
    log_debug("Unsupported Firmware condition \"%s\"", parameter);
    return false;
}
