#pragma once
// Vectors of texts, ended by NULL, which own their texts; and packed lists of texts that each end with NUL.
// NULL is an empty vector everywhere.
#include "basic/text/word-split.h"
#include "fundamental/api.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/ownership.h"
#include "fundamental/text-basics.h"

#include <errno.h>
#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

using strv = char **;
using strv_view = const char *const *; // only read: takes tables of literals, too

// An entry that strv_new_internal() leaves out.
#define STRV_IGNORE (reinterpret_cast<const char *>(-1))

CV_API_BEGIN
strv strv_new_internal(const char *first, ...) __attribute__((sentinel));
strv strv_new_ap(const char *first, va_list more);
strv strv_copy_n(strv_view vector, size_t max);
size_t strv_length(strv_view vector);
strv strv_free(strv vector);
strv strv_free_erase(strv vector);
void strv_freep(strv *vector);
void strv_free_erasep(strv *vector);
void strv_free_many(strv *vectors, size_t count);

const char *strv_find(strv_view vector, const char *text);
const char *strv_find_case(strv_view vector, const char *text);
const char *strv_find_prefix(strv_view vector, const char *prefix);
const char *strv_find_startswith(strv_view vector, const char *prefix); // the position behind the prefix
const char *strv_find_first_field(strv_view needles, strv_view pairs);
bool strv_fnmatch_full(strv_view patterns, const char *text, int flags, size_t *ret_index);
bool strv_is_uniq(strv_view vector);
bool strv_overlap(strv_view a, strv_view b);
int strv_compare(strv_view a, strv_view b);
int string_contains_word_strv(const char *text, const char *separators, strv_view words,
                              const char **ret_word);

// Append in place. push: the vector takes the text over on success, consume: in any case, extend: it gets a
// copy. An absent text changes nothing. A cached length spares counting the vector; SIZE_MAX when it isn't
// known yet.
int strv_push_with_size(strv *vector, size_t *length, char *text);
int strv_consume_with_size(strv *vector, size_t *length, char *text);
int strv_extend_with_size(strv *vector, size_t *length, const char *text);
int strv_extendf(strv *vector, const char *format, ...) __attribute__((format(printf, 2, 3)));
int strv_push_pair(strv *vector, char *a, char *b);
int strv_consume_pair(strv *vector, char *a, char *b);
int strv_extend_assignment(strv *vector, const char *name, const char *value);
int strv_extend_n(strv *vector, const char *text, size_t count);
// These two return how many texts were appended.
int strv_extend_strv(strv *vector, strv_view more, bool filter_duplicates);
int strv_extend_strv_utf8_only(strv *vector, strv_view more, bool filter_duplicates);
int strv_extend_strv_concat(strv *vector, strv_view more, const char *suffix);
int strv_insert(strv *vector, size_t position, char *text);
int strv_consume_prepend(strv *vector, char *text);
int strv_prepend(strv *vector, const char *text);
int strv_extend_front(strv *vector, const char *text);

strv strv_remove(strv vector, const char *text);
strv strv_uniq(strv vector);
strv strv_sort(strv vector);
strv strv_reverse(strv vector);
strv strv_shell_escape(strv vector, const char *characters);

char *strv_join_full(strv_view vector, const char *separator, const char *prefix, bool escape_separator);
// These return the number of texts. Separators NULL: whitespace.
int strv_split_full(strv *ret, const char *text, const char *separators, ExtractFlags flags);
int strv_split_newlines_full(strv *ret, const char *text, ExtractFlags flags);
int strv_split_and_extend_full(strv *vector, const char *text, const char *separators, bool filter_duplicates,
                               ExtractFlags flags);
int strv_split_colon_pairs(strv *ret, const char *text);
int fputstrv(FILE *stream, strv_view vector, const char *separator, bool *space);
void strv_print_full(strv_view vector, const char *prefix);
strv strv_skip(strv vector, size_t count);

int strv_make_nulstr(strv_view vector, char **ret, size_t *ret_size);
strv strv_split_nulstr(const char *list);
strv strv_parse_nulstr_full(const char *bytes, size_t length, bool drop_trailing_nuls);
const char *nulstr_get(const char *list, const char *text);
CV_API_END

using OwnedStrings = Owned<char *, strv_free>;
using OwnedSecrets = Owned<char *, strv_free_erase>;

inline const char *or_ignored(const char *text) { return text ? text : STRV_IGNORE; }

// A new vector with copies; absent texts are left out: OwnedStrings command = TRY_NEW(strv_new("mount",
// options, path));
template <typename... Texts> [[nodiscard]] OwnedStrings strv_new(Texts... texts) {
    return OwnedStrings(strv_new_internal(or_ignored(texts)..., nullptr, nullptr));
}
[[nodiscard]] inline OwnedStrings strv_copy(strv_view vector) {
    return OwnedStrings(strv_copy_n(vector, SIZE_MAX));
}

inline bool strv_is_empty(strv_view vector) { return !vector || !*vector; }
inline bool strv_contains(strv_view vector, const char *text) { return strv_find(vector, text); }
inline bool strv_equal(strv_view a, strv_view b) { return strv_compare(a, b) == 0; }
inline bool strv_fnmatch(strv_view patterns, const char *text) {
    return strv_fnmatch_full(patterns, text, 0, nullptr);
}

inline int strv_push(strv *vector, char *text) { return strv_push_with_size(vector, nullptr, text); }
inline int strv_consume(strv *vector, char *text) { return strv_consume_with_size(vector, nullptr, text); }
inline int strv_extend(strv *vector, const char *text) {
    return strv_extend_with_size(vector, nullptr, text);
}

// Takes a new text over; an absent one is an allocation that failed: TRY(strv_take(InOut(paths), path_join(a,
// b)));
[[nodiscard]] inline int strv_take(strv *vector, OwnedString text) {
    return text ? strv_consume(vector, text.release()) : -ENOMEM;
}

[[nodiscard]] inline OwnedString strv_join(strv_view vector, const char *separator) {
    return OwnedString(strv_join_full(vector, separator, nullptr, false));
}
// Splits a text as it is written. Flags without EXTRACT_RETAIN_ESCAPE undo escapes, also those in the names
// of units.
inline int strv_split(strv *ret, const char *text, const char *separators = nullptr,
                      ExtractFlags flags = EXTRACT_RETAIN_ESCAPE) {
    return strv_split_full(ret, text, separators, flags);
}

// for (char *text : each_string(vector))
template <typename Text> struct StringRange {
    struct End {};
    struct Iterator {
        Text const *at;
        Text operator*() const { return *at; }
        Iterator &operator++() { return ++at, *this; }
        bool operator!=(End) const { return at && *at; }
    };
    Text const *first;
    Iterator begin() const { return {first}; }
    End end() const { return {}; }
};
inline StringRange<char *> each_string(strv vector) { return {vector}; }
inline StringRange<const char *> each_string(strv_view vector) { return {vector}; }
inline StringRange<char *> each_string(const OwnedStrings &vector) { return {vector.get()}; }

// for (auto [name, value] : each_pair(vector)), where names and values take turns.
template <typename Text> struct StringPairRange {
    struct Pair {
        Text first, second;
    };
    struct End {};
    struct Iterator {
        Text const *at;
        Pair operator*() const { return {at[0], at[1]}; }
        Iterator &operator++() { return at += 2, *this; }
        bool operator!=(End) const { return at && at[0] && at[1]; }
    };
    Text const *first;
    Iterator begin() const { return {first}; }
    End end() const { return {}; }
};
inline StringPairRange<char *> each_pair(strv vector) { return {vector}; }
inline StringPairRange<const char *> each_pair(strv_view vector) { return {vector}; }
inline StringPairRange<char *> each_pair(const OwnedStrings &vector) { return {vector.get()}; }

// for (const char *directory : each_nulstr("/etc\0/run\0"))
struct NulstrRange {
    struct End {};
    struct Iterator {
        const char *at;
        const char *operator*() const { return at; }
        Iterator &operator++() { return at += strlen(at) + 1, *this; }
        bool operator!=(End) const { return at && *at; }
    };
    const char *first;
    Iterator begin() const { return {first}; }
    End end() const { return {}; }
};
inline NulstrRange each_nulstr(const char *list) { return {list}; }
