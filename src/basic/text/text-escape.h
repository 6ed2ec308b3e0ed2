#pragma once
// Escapes: C escapes in both directions, escapes for display within a number of columns, and quoting for
// shells.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>
#include <sys/types.h>

enum UnescapeFlags : unsigned {
    UNESCAPE_RELAX = 1u << 0, // a backslash that begins no escape stays
    UNESCAPE_ACCEPT_NUL = 1u << 1,
};
CV_FLAGS(UnescapeFlags);

enum XEscapeFlags : unsigned {
    XESCAPE_8_BIT = 1u << 0,          // bytes from 127 up stay as they are
    XESCAPE_FORCE_ELLIPSIS = 1u << 1, // also when the text fits
};
CV_FLAGS(XEscapeFlags);

enum ShellEscapeFlags : unsigned {
    SHELL_ESCAPE_POSIX = 1u << 1, // $'...' in place of double quotes
    SHELL_ESCAPE_EMPTY = 1u << 2, // an empty argument becomes ""
};
CV_FLAGS(ShellEscapeFlags);

CV_API_BEGIN
// Writes 1, 2 or 4 characters without NUL and returns their number.
int cescape_char(char c, char *buffer);
char *cescape_length(const char *bytes, size_t length);
char *cescape(const char *text);

// Decodes the escape that follows a backslash and returns its length. In the 8-bit forms *ret is a raw byte,
// otherwise a code point.
int cunescape_one(const char *text, size_t length, char32_t *ret, bool *ret_eight_bit, bool accept_nul);
// These return the length of the result, which may hold NUL bytes.
ssize_t cunescape_length_with_prefix(const char *text, size_t length, const char *prefix, UnescapeFlags flags,
                                     char **ret);
ssize_t cunescape(const char *text, UnescapeFlags flags, char **ret);

// For display, cut to a number of columns. The first one writes what isn't plain ASCII, and the characters of
// the given set, as "\x1b"; the second one lets printable UTF-8 through.
char *xescape_full(const char *text, const char *characters, size_t columns, XEscapeFlags flags);
char *escape_non_printable_full(const char *text, size_t columns, XEscapeFlags flags);
char *octescape(const char *bytes, size_t length);

// Returns the end of what it wrote, up to 4 bytes for each one of the text, without NUL.
char *strcpy_backslash_escaped(char *destination, const char *text, const char *characters);
char *shell_escape(const char *text, const char *characters);
char *shell_maybe_quote(const char *text, ShellEscapeFlags flags);
char *quote_command_line(const char *const *arguments, ShellEscapeFlags flags);
CV_API_END

inline char *xescape(const char *text, const char *characters) {
    return xescape_full(text, characters, static_cast<size_t>(-1), XEscapeFlags{});
}
inline char *escape_non_printable(const char *text) {
    return escape_non_printable_full(text, static_cast<size_t>(-1), XEscapeFlags{});
}
