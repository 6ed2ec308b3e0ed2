#pragma once
// Everyday work on texts: joining, appending in place, stripping, comparing, lines and edit distance. Bytes
// and ASCII only.
#include "fundamental/api.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

#include <stdarg.h>
#include <stdio.h>

enum MakeCstringMode {
    MAKE_CSTRING_REFUSE_TRAILING_NUL,
    MAKE_CSTRING_ALLOW_TRAILING_NUL,
    MAKE_CSTRING_REQUIRE_TRAILING_NUL,
    _MAKE_CSTRING_MODE_MAX,
};

CV_API_BEGIN
// New texts; NULL when memory is short.
char *strnappend(const char *text, const char *suffix, size_t suffix_length);
char *strjoin_real(const char *first, ...) __attribute__((sentinel));
char *strrep(const char *text, unsigned count);
char *strreplace(const char *text, const char *old_text, const char *new_text);
char *strdupspn(const char *text, const char *accepted);
char *strdupcspn(const char *text, const char *rejected);
int split_pair(const char *text, const char *separator, char **ret_left, char **ret_right);
int make_cstring(const void *bytes, size_t length, MakeCstringMode mode, char **ret);

// Append to a heap text in place; an absent one counts as empty. After a failure it is as before.
char *strextend_with_separator_internal(char **text, const char *separator, ...) __attribute__((sentinel));
char *strextendn(char **text, const char *from, size_t length);
int strextendf_with_separator(char **text, const char *separator, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
// 1: replaced, 0: it was the same already.
int free_and_strdup(char **text, const char *value);
int free_and_strndup(char **text, const char *value, size_t length);
int strgrowpad0(char **text, size_t size);

// Edit in place. Where a set is NULL, whitespace is meant.
char *delete_chars(char *text, const char *set);
char *delete_trailing_chars(char *text, const char *set);
char *strstrip(char *text);
char *truncate_nl_full(char *text, size_t *ret_length);
char *strshorten(char *text, size_t length);
char *ascii_strlower(char *text);
char *ascii_strupper(char *text);
char *ascii_strlower_n(char *text, size_t length);
char *string_replace_char(char *text, char old_char, char new_char);
char *string_erase(char *text);

int ascii_strcasecmp_n(const char *a, const char *b, size_t length);
int ascii_strcasecmp_nn(const char *a, size_t length_a, const char *b, size_t length_b);
// Whether a shell pattern fits: 1, 0 or a negative errno value.
int fnmatch_no_case(const char *pattern, const char *text);
bool chars_intersect(const char *a, const char *b);
bool streq_skip_trailing_chars(const char *a, const char *b, const char *set);
size_t strspn_from_end(const char *text, const char *set);
// Behind the word and the whitespace after it; NULL when the text begins with another word.
const char *first_word(const char *text, const char *word);
// Behind the prefix in the first line that begins with it, or NULL.
const char *find_line_startswith(const char *text, const char *prefix);
const char *startswith_strv(const char *text, const char *const *prefixes);
// The edit distance, a swap of neighbours counting as one; or -ENOMEM.
ssize_t strlevenshtein(const char *a, const char *b);

// No control characters, quotes or backslashes.
bool string_is_safe(const char *text);
bool string_has_cc(const char *text, const char *allowed);
bool version_is_valid(const char *text);
bool version_is_valid_versionspec(const char *text);

// 1: more lines follow. *ret is NULL when the text is that one line and nothing else.
int string_extract_line(const char *text, size_t index, char **ret);
int string_truncate_lines(const char *text, size_t max_lines, char **ret);
CV_API_END

// Joins texts; an absent one counts as empty.
template <typename... Texts> [[nodiscard]] OwnedString strjoin(Texts... texts) {
    return OwnedString(strjoin_real(or_empty(texts)..., nullptr));
}

// Appends texts: strextend(InOut(line), key, "=", value). NULL when memory is short.
template <typename... Texts> [[nodiscard]] char *strextend(char **text, Texts... more) {
    return strextend_with_separator_internal(text, nullptr, or_empty(more)..., nullptr);
}
template <typename... Texts>
[[nodiscard]] char *strextend_with_separator(char **text, const char *separator, Texts... more) {
    return strextend_with_separator_internal(text, separator, or_empty(more)..., nullptr);
}
#define strextendf(text, ...) strextendf_with_separator(text, nullptr, __VA_ARGS__)

// A formatted text on the heap: OwnedString line = TRY_NEW(format_text("%s=%i", key, value));
[[nodiscard, gnu::format(printf, 1, 0)]] inline OwnedString format_textv(const char *format,
                                                                         va_list arguments) {
    char *text;
    return OwnedString(vasprintf(&text, format, arguments) < 0 ? nullptr : text);
}
// In a function with "...": what its arguments make of the format.
#define FORMATTED_ARGUMENTS(format)                                                                          \
    OwnedString(({                                                                                           \
        va_list arguments_;                                                                                  \
        va_start(arguments_, format);                                                                        \
        char *const text_ = format_textv(format, arguments_).release();                                      \
        va_end(arguments_);                                                                                  \
        text_;                                                                                               \
    }))
[[nodiscard, gnu::format(printf, 1, 2)]] inline OwnedString format_text(const char *format, ...) {
    return FORMATTED_ARGUMENTS(format);
}

[[nodiscard]] inline OwnedString copy_text(const char *text) { return OwnedString(strdup(text)); }
inline char *truncate_nl(char *text) { return truncate_nl_full(text, nullptr); }
