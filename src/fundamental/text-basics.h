#pragma once
// The smallest questions about NUL-terminated texts, version order, and copies into fixed buffers.
#include "fundamental/api.h"

#include <stddef.h>
#include <string.h>
#include <sys/types.h>

#define WHITESPACE " \t\n\r"
#define NEWLINE "\n\r"
#define DIGITS "0123456789"
#define LOWERCASE_LETTERS "abcdefghijklmnopqrstuvwxyz"
#define UPPERCASE_LETTERS "ABCDEFGHIJKLMNOPQRSTUVWXYZ"
#define LETTERS LOWERCASE_LETTERS UPPERCASE_LETTERS
#define HEXDIGITS DIGITS "abcdefABCDEF"

CV_API_BEGIN
// Case means that of ASCII letters, whatever the locale says: in Turkish "I" and "i" are two letters.
char ascii_tolower(char c);
char ascii_toupper(char c);

// Behind the prefix, or where the suffix begins; NULL without a match.
const char *startswith(const char *text, const char *prefix);
const char *startswith_no_case(const char *text, const char *prefix);
const char *endswith(const char *text, const char *suffix);
const char *endswith_no_case(const char *text, const char *suffix);

// True when the line begins with the word and a blank or its end follows.
bool line_begins(const char *line, size_t length, const char *word);

bool is_valid_version_char(char c);
// Orders version texts: -1, 0 or 1. "1~rc1" comes before "1", "1.0" before "1.0.1".
int strverscmp_improved(const char *a, const char *b);

// Copies into fixed buffers, always ended by NUL. They return the bytes left, 0 when the text was cut.
// Those with a "p" move a cursor, so that calls follow each other.
size_t strnpcpy_full(char **cursor, size_t size, const char *source, size_t length, bool *ret_truncated);
size_t strpcpy_full(char **cursor, size_t size, const char *source, bool *ret_truncated);
size_t strpcpyf_full(char **cursor, size_t size, bool *ret_truncated, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
size_t strpcpyl_full(char **cursor, size_t size, bool *ret_truncated, const char *first, ...)
    __attribute__((sentinel));
size_t strnscpy_full(char *buffer, size_t size, const char *source, size_t length, bool *ret_truncated);
size_t strscpy_full(char *buffer, size_t size, const char *source, bool *ret_truncated);
size_t strscpyl_full(char *buffer, size_t size, bool *ret_truncated, const char *first, ...)
    __attribute__((sentinel));

// The index of the slot that holds the key, or -EINVAL.
ssize_t string_table_lookup(const char *const *table, size_t length, const char *key);
CV_API_END

// A writable text gives a writable position.
inline char *startswith(char *text, const char *prefix) {
    return const_cast<char *>(startswith(const_cast<const char *>(text), prefix));
}
inline char *endswith(char *text, const char *suffix) {
    return const_cast<char *>(endswith(const_cast<const char *>(text), suffix));
}

// NULL and "" are both empty.
constexpr bool is_empty(const char *text) { return !text || !*text; }
constexpr const char *or_empty(const char *text) { return text ? text : ""; }
constexpr const char *or_none(const char *text) { return text ? text : "n/a"; }
constexpr const char *null_if_empty(const char *text) { return is_empty(text) ? nullptr : text; }
constexpr const char *yes_no(bool value) { return value ? "yes" : "no"; }

// Two absent texts are equal.
inline bool streq(const char *a, const char *b) { return a && b ? strcmp(a, b) == 0 : a == b; }
inline bool strneq(const char *a, const char *b, size_t length) {
    return a && b ? strncmp(a, b, length) == 0 : a == b;
}
inline bool strcaseeq(const char *a, const char *b) {
    const char *rest = a && b ? startswith_no_case(a, b) : nullptr;
    return rest ? !*rest : a == b;
}
template <typename... Texts> bool streq_any(const char *text, Texts... candidates) {
    return (streq(text, candidates) || ...);
}

// ASCII only, as well.
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool is_whitespace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
constexpr bool is_control(char c) { return (c >= 0 && c < ' ') || c == 127; }
inline bool only_characters(const char *text, const char *set) { return text[strspn(text, set)] == 0; }
inline const char *skip_whitespace(const char *text) { return text + strspn(text, WHITESPACE); }

inline size_t strpcpy(char **cursor, size_t size, const char *source) {
    return strpcpy_full(cursor, size, source, nullptr);
}
inline size_t strscpy(char *buffer, size_t size, const char *source) {
    return strscpy_full(buffer, size, source, nullptr);
}
template <size_t size> size_t strscpy(char (&buffer)[size], const char *source) {
    return strscpy_full(buffer, size, source, nullptr);
}
template <typename... Texts> size_t strscpyl(char *buffer, size_t size, Texts... texts) {
    return strscpyl_full(buffer, size, nullptr, or_empty(texts)..., nullptr);
}
