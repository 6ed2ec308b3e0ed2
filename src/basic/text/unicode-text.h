#pragma once
// UTF-8 and UTF-16: what is valid, conversions, safe display, and widths in terminal columns. No locale is
// asked.
#include "fundamental/api.h"
#include "fundamental/text-basics.h"

#include <stddef.h>
#include <stdint.h>

CV_API_BEGIN
// The length of a character by its first byte.
extern const uint8_t utf8_skip_data[256];

bool unichar_is_valid(char32_t c);
bool unichar_iswide(char32_t c);

// Return the number of units written, 0 for what can't be encoded.
size_t utf8_encode_unichar(char *ret, char32_t c);
size_t utf16_encode_unichar(char16_t *ret, char32_t c);

// Return the character's length or -EINVAL. The first one accepts long forms and any code point; it reads as
// far as the first byte says or up to a byte that doesn't continue the character.
int utf8_encoded_to_unichar(const char *text, char32_t *ret);
int utf8_encoded_valid_unichar(const char *text, size_t length);
const char *utf8_prev_char(const char *position);

// These return the text when it is valid, else NULL.
const char *utf8_is_valid_n(const char *text, size_t length);
const char *ascii_is_valid(const char *text);
const char *ascii_is_valid_n(const char *bytes, size_t length);
bool utf8_is_printable_newline(const char *bytes, size_t length, bool allow_newline);

// SIZE_MAX when the text isn't valid.
size_t utf8_n_codepoints(const char *text);
size_t utf8_console_width(const char *text);

char *utf8_escape_invalid(const char *text);
char *utf8_escape_non_printable_full(const char *text, size_t columns, bool force_ellipsis);
int utf8_to_ascii(const char *text, char replacement, char **ret);

// Lengths are bytes.
char16_t *utf8_to_utf16(const char *text, size_t length);
char *utf16_to_utf8(const char16_t *text, size_t length);
size_t char16_strlen(const char16_t *text);
CV_API_END

// How many columns a terminal takes for it; none for a mark on the character before.
size_t unichar_columns(char32_t c);
// Decodes only within the given length, which isn't 0.
int utf8_encoded_to_unichar_n(const char *text, size_t length, char32_t *ret);

// How many bytes the control character has that stands here; 0: it is another one. Terminals obey those above
// 127, too.
inline size_t utf8_control_size(const char *text) {
    return is_control(*text) ? 1 : *text == '\xc2' && (text[1] & 0xe0) == 0x80 ? 2 : 0;
}

#define UTF8_REPLACEMENT_CHARACTER "\xef\xbf\xbd"

inline bool utf8_is_valid(const char *text) { return utf8_is_valid_n(text, SIZE_MAX); }
inline bool utf8_is_printable(const char *bytes, size_t length) {
    return utf8_is_printable_newline(bytes, length, true);
}
inline char *utf8_escape_non_printable(const char *text) {
    return utf8_escape_non_printable_full(text, SIZE_MAX, false);
}
