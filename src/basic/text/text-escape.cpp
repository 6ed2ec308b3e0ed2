/*
 * Turns bytes into C, octal, hex or shell escapes and decodes C escapes again. The encoders that
 * allocate reserve 4 bytes for an input byte, the longest escape, write through a moving end and
 * hand the block to release_fitted. cescape_char serves both cescape_length and the shell
 * functions, which use it for bytes that can't stand as they are. In the other direction,
 * cunescape_length_with_prefix copies plain bytes and leaves what follows a backslash to
 * cunescape_one.
 */
#include "basic/text/text-escape.h"

#include "basic/text/binary-text.h"
#include "basic/text/string-vector.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

// The cast keeps the sign of bytes from 128 up out of the first digit. Byte 27 becomes \033: 27 >>
// 6 is 0, 27 >> 3 is 3, and its low three bits are 3.
static char *put_octal(char *out, char c) {
    *out++ = '\\';
    *out++ = octchar(static_cast<uint8_t>(c) >> 6);
    *out++ = octchar(c >> 3);
    *out++ = octchar(c);
    return out;
}

int cescape_char(char c, char *buffer) {
    check(buffer);
    if (c >= '\a' && c <= '\r') {
        buffer[0] = '\\';
        // The letters follow the ASCII codes 7 to 13: a newline is 10, so index 3 gives n.
        buffer[1] = "abtnvfr"[c - '\a'];
        return 2;
    }
    if (c == '"' || c == '\'' || c == '\\') {
        buffer[0] = '\\';
        buffer[1] = c;
        return 2;
    }
    if (c < ' ' || c == 127) // bytes from 128 up are negative
        return static_cast<int>(put_octal(buffer, c) - buffer);
    buffer[0] = c;
    return 1;
}

char *cescape_length(const char *bytes, size_t length) {
    check(bytes || length == 0);
    OwnedString result(static_cast<char *>(malloc(length * 4 + 1)));
    if (!result)
        return nullptr;
    char *out = result.get();
    for (size_t i = 0; i < length; i++)
        out += cescape_char(bytes[i], out);
    return release_fitted(static_cast<OwnedString &&>(result), out);
}

char *cescape(const char *text) {
    check(text);
    return cescape_length(text, strlen(text));
}

// Reads a number of so many digits. In a text that ends with NUL, the NUL is no digit.
static int read_digits(const char *text, size_t length, unsigned count, unsigned bits_each,
                       int (*digit_value)(char), char32_t *ret) {
    if (length < count)
        return -EINVAL;
    char32_t number = 0;
    for (unsigned i = 0; i < count; i++)
        number = number << bits_each | static_cast<char32_t>(TRY(digit_value(text[i])));
    *ret = number;
    return 0;
}

// text begins behind the backslash and the returned length leaves the backslash out: x1b gives the
// byte 27 and the length 3.
int cunescape_one(const char *text, size_t length, char32_t *ret, bool *ret_eight_bit, bool accept_nul) {
    static constexpr char letters[] = "abfnrtvs\\\"'", meanings[] = "\a\b\f\n\r\t\v \\\"'";
    check(text && ret && ret_eight_bit);
    if (length == 0 || *text == 0)
        return -EINVAL;

    // A NUL had to be ruled out before, because strchr would find the one that ends letters. Both
    // strings must keep the same order.
    if (const char *letter = strchr(letters, *text)) {
        *ret = static_cast<char32_t>(meanings[letter - letters]);
        *ret_eight_bit = false;
        return 1;
    }

    char32_t c;
    int size;
    switch (*text) {
    case 'x':
        TRY(read_digits(text + 1, length - 1, 2, 4, unhexchar, &c));
        size = 3;
        break;
    case 'u':
        TRY(read_digits(text + 1, length - 1, 4, 4, unhexchar, &c));
        size = 5;
        break;
    case 'U':
        TRY(read_digits(text + 1, length - 1, 8, 4, unhexchar, &c));
        if (!unichar_is_valid(c))
            return -EINVAL;
        size = 9;
        break;
    default:
        // The octal form has no letter, so its digits begin at text itself. Three of them reach
        // 511, so 400, which is 256, is refused.
        TRY(read_digits(text, length, 3, 3, unoctchar, &c));
        if (c > 255)
            return -EINVAL;
        size = 3;
    }
    if (c == 0 && !accept_nul)
        return -EINVAL;
    *ret = c;
    *ret_eight_bit = size == 3;
    return size;
}

ssize_t cunescape_length_with_prefix(const char *text, size_t length, const char *prefix, UnescapeFlags flags,
                                     char **ret) {
    check(text || length == 0);
    check(ret);
    const size_t prefix_length = prefix ? strlen(prefix) : 0;
    OwnedString result = TRY_NEW(OwnedString(static_cast<char *>(malloc(prefix_length + length + 1))));
    char *out = static_cast<char *>(mempcpy(result.get(), or_empty(prefix), prefix_length));

    for (const char *end = text + length; text < end;) {
        if (*text != '\\') {
            *out++ = *text++;
            continue;
        }
        char32_t c;
        bool eight_bit;
        const int size = cunescape_one(text + 1, static_cast<size_t>(end - text - 1), &c, &eight_bit,
                                       flags & UNESCAPE_ACCEPT_NUL);
        if (size < 0) {
            // The backslash is copied alone, and the next round takes the character behind it as a
            // plain one. It can't be another backslash, since that pair decodes.
            if (!(flags & UNESCAPE_RELAX))
                return size;
            *out++ = *text++;
            continue;
        }
        if (eight_bit)
            *out++ = static_cast<char>(c);
        else
            out += utf8_encode_unichar(out, c);
        text += 1 + size;
    }
    *out = 0;
    const ssize_t result_length = out - result.get();
    *ret = result.release();
    return result_length;
}

ssize_t cunescape(const char *text, UnescapeFlags flags, char **ret) {
    check(text);
    return cunescape_length_with_prefix(text, strlen(text), nullptr, flags, ret);
}

char *xescape_full(const char *text, const char *characters, size_t columns, XEscapeFlags flags) {
    check(text && characters);
    if (columns == 0)
        return strdup("");

    const size_t most_dots = 3, dots = columns < most_dots ? columns : most_dots;
    const bool forced = flags & XESCAPE_FORCE_ELLIPSIS;
    // A character takes at least one column, so no more than columns of them are written, however
    // long the text is.
    OwnedString result(static_cast<char *>(malloc(strnlen(text, columns) * 4 + most_dots + 1)));
    if (!result)
        return nullptr;

    size_t length = 0, last = 0, before_last = 0; // where the last two characters begin
    for (; *text; text++) {
        const bool escaped = (*text >= 0 && *text < ' ') ||
                             (static_cast<uint8_t>(*text) >= 127 && !(flags & XESCAPE_8_BIT)) ||
                             *text == '\\' || strchr(characters, *text);
        // Forced dots have their room held back from the start, so that a text which fits still
        // gets them within columns.
        if (length + (escaped ? 4 : 1) + (forced ? most_dots : 0) > columns)
            break;
        before_last = last;
        last = length;
        if (escaped) {
            result[length++] = '\\';
            result[length++] = 'x';
            result[length++] = hexchar(*text >> 4);
            result[length++] = hexchar(*text);
        } else
            result[length++] = *text;
    }

    if (*text || forced) {
        const size_t room = columns - dots;
        // Cuts where a character begins if one of the last two allows it. With 6 columns, "a",
        // byte 27, "b", "c" fills "a\x1bb" and stops at "c"; room is 3, last is 5 and before_last
        // is 1, so the result is "a...".
        const size_t at = room >= length        ? length
                          : room >= last        ? last
                          : room >= before_last ? before_last
                                                : room;
        memset(result.get() + at, '.', dots);
        length = at + dots;
    }
    return release_fitted(static_cast<OwnedString &&>(result), result.get() + length);
}

char *escape_non_printable_full(const char *text, size_t columns, XEscapeFlags flags) {
    return flags & XESCAPE_8_BIT
               ? xescape_full(text, "", columns, flags)
               : utf8_escape_non_printable_full(text, columns, flags & XESCAPE_FORCE_ELLIPSIS);
}

// Has no letter escapes: a newline becomes \012 and a double quote \042, while a single quote
// stays.
char *octescape(const char *bytes, size_t length) {
    check(bytes || length == 0);
    OwnedString result(static_cast<char *>(malloc(length * 4 + 1)));
    if (!result)
        return nullptr;
    char *out = result.get();
    for (size_t i = 0; i < length; i++)
        if (bytes[i] < ' ' || bytes[i] > '~' || bytes[i] == '"' || bytes[i] == '\\')
            out = put_octal(out, bytes[i]);
        else
            *out++ = bytes[i];
    return release_fitted(static_cast<OwnedString &&>(result), out);
}

// The size of the character when a shell can take it as it is, otherwise negative.
static int plain_character(const char *text) {
    return is_control(*text) ? -EINVAL : utf8_encoded_valid_unichar(text, SIZE_MAX);
}

char *strcpy_backslash_escaped(char *destination, const char *text, const char *characters) {
    check(destination && text && characters);
    while (*text) {
        // Valid characters of several bytes are copied whole. A control character or a byte that
        // begins no valid UTF-8 is escaped alone, and the next byte is judged anew.
        const int size = plain_character(text);
        if (size < 0) {
            destination += cescape_char(*text++, destination);
            continue;
        }
        if (*text == '\\' || strchr(characters, *text))
            *destination++ = '\\';
        destination = static_cast<char *>(mempcpy(destination, text, static_cast<size_t>(size)));
        text += size;
    }
    return destination;
}

char *shell_escape(const char *text, const char *characters) {
    check(text && characters);
    OwnedString result(static_cast<char *>(malloc(strlen(text) * 4 + 1)));
    if (!result)
        return nullptr;
    char *end = strcpy_backslash_escaped(result.get(), text, characters);
    return release_fitted(static_cast<OwnedString &&>(result), end);
}

// A text without special characters is copied unquoted. Otherwise the part before the first one is
// copied as it is and the rest is escaped: a$b becomes "a\$b", or $'a$b' with SHELL_ESCAPE_POSIX.
char *shell_maybe_quote(const char *text, ShellEscapeFlags flags) {
    static constexpr char meaningful[] = " \t\n\r\"\\`$*?['()<>|&;!";
    check(text);
    if (!*text)
        return strdup(flags & SHELL_ESCAPE_EMPTY ? "\"\"" : "");

    const char *rest = text;
    for (int size; *rest && (size = plain_character(rest)) > 0 && !strchr(meaningful, *rest);)
        rest += size;
    if (!*rest)
        return strdup(text);

    const bool posix = flags & SHELL_ESCAPE_POSIX;
    const size_t plain = static_cast<size_t>(rest - text);
    // The plain part can't grow, so it counts once. "$''" stands for the longer pair of quotes,
    // and the last byte is for the NUL.
    OwnedString result(static_cast<char *>(malloc(plain + strlen(rest) * 4 + strlen("$''") + 1)));
    if (!result)
        return nullptr;
    char *out = stpcpy(result.get(), posix ? "$'" : "\"");
    out = static_cast<char *>(mempcpy(out, text, plain));
    out = strcpy_backslash_escaped(out, rest, posix ? "\\'" : "\"\\`$");
    *out++ = posix ? '\'' : '"';
    return release_fitted(static_cast<OwnedString &&>(result), out);
}

// An empty list gives NULL, as a lack of memory does. Arguments are quoted before they are joined,
// so blanks inside them can't be taken for the separating ones.
char *quote_command_line(const char *const *arguments, ShellEscapeFlags flags) {
    check(arguments);
    if (!*arguments)
        return nullptr;
    OwnedStrings quoted;
    size_t count = 0;
    for (const char *argument : each_string(arguments)) {
        char *text = shell_maybe_quote(argument, flags);
        if (!text || strv_consume_with_size(InOut(quoted), &count, text) < 0)
            return nullptr;
    }
    return strv_join_full(quoted.get(), " ", nullptr, false);
}
