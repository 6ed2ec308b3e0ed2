/*
 * Matches prefixes and suffixes, orders version texts and fills fixed buffers. A match is returned
 * as a position inside the caller's own text, so it lives no longer than that text. The copying
 * functions end in strnpcpy_full() or vsnprintf(). As long as the texts fit, a cursor form leaves
 * the cursor on the NUL it wrote and returns the room from there on, so both can go straight into
 * the next call; after a cut the room is 0 and later calls write nothing.
 */
#include "fundamental/text-basics.h"

#include "fundamental/check.h"

#include <errno.h>
#include <stdarg.h>
#include <stdio.h>

char ascii_tolower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

char ascii_toupper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

const char *startswith(const char *text, const char *prefix) {
    check(text && prefix);
    const size_t length = strlen(prefix);
    return strncmp(text, prefix, length) == 0 ? text + length : nullptr;
}

const char *startswith_no_case(const char *text, const char *prefix) {
    check(text && prefix);
    // A text that ends before the prefix differs from it at the NUL, so the loop doesn't run past
    // the end.
    for (; *prefix; text++, prefix++)
        if (ascii_tolower(*text) != ascii_tolower(*prefix))
            return nullptr;
    return text;
}

// Where a suffix of that length would begin, or NULL.
static const char *tail(const char *text, const char *suffix) {
    check(text && suffix);
    const size_t length = strlen(text), suffix_length = strlen(suffix);
    return length >= suffix_length ? text + length - suffix_length : nullptr;
}

const char *endswith(const char *text, const char *suffix) {
    const char *at = tail(text, suffix);
    return at && strcmp(at, suffix) == 0 ? at : nullptr;
}

const char *endswith_no_case(const char *text, const char *suffix) {
    const char *at = tail(text, suffix);
    return at && strcaseeq(at, suffix) ? at : nullptr;
}

bool line_begins(const char *line, size_t length, const char *word) {
    check(line && word);
    const size_t word_length = strlen(word);
    // The length is tested first, because the line need not end in NUL and both reads below must
    // stay inside it. The word "foo" matches "foo bar" but not "foobar".
    return length >= word_length && memcmp(line, word, word_length) == 0 &&
           (length == word_length || line[word_length] == ' ');
}

bool is_valid_version_char(char c) {
    return is_digit(c) || is_letter(c) || c == '~' || c == '-' || c == '^' || c == '.';
}

static int sign(long number) { return (number > 0) - (number < 0); }

// accept must refuse NUL, which is what ends the scan.
template <typename Accept> static size_t run_length(const char *text, Accept accept) {
    size_t length = 0;
    while (accept(text[length]))
        length++;
    return length;
}

// Each round skips characters that have no place in a version, compares the marks at the position
// and then one run of digits or letters. The first difference decides. NULL counts as an empty
// text.
int strverscmp_improved(const char *a, const char *b) {
    a = or_empty(a);
    b = or_empty(b);

    for (;;) {
        while (*a && !is_valid_version_char(*a))
            a++;
        while (*b && !is_valid_version_char(*b))
            b++;

        // A mark that only one side has makes that side older, "~" even than the end of the other.
        for (const char *mark = "~-^."; *mark; mark++) {
            // This is also where equal texts end, as two NULs give 0. Its place after "~" but
            // before "^" and "." matters: "1~rc1" has already been found older than "1", while "1"
            // is still found older than "1.1".
            if (*mark == '-' && (!*a || !*b))
                return sign(static_cast<unsigned char>(*a) - static_cast<unsigned char>(*b));
            if ((*a == *mark) != (*b == *mark))
                return *a == *mark ? -1 : 1;
            if (*a == *mark) {
                a++;
                b++;
            }
        }

        if (is_digit(*a) || is_digit(*b)) {
            size_t length_a = run_length(a, is_digit), length_b = run_length(b, is_digit);
            // A number is newer than letters or the end of the text.
            if (!length_a || !length_b)
                return length_a ? 1 : -1;
            const char *end_a = a + length_a, *end_b = b + length_b;
            // Without leading zeros the longer number is the larger one, and equal lengths compare
            // like text, so no number is too long to compare. "010" against "9" is two digits
            // against one, and "0" equals "000".
            while (*a == '0')
                a++;
            while (*b == '0')
                b++;
            if (end_a - a != end_b - b)
                return sign((end_a - a) - (end_b - b));
            if (const int order = memcmp(a, b, static_cast<size_t>(end_a - a)))
                return sign(order);
            a = end_a;
            b = end_b;
        } else {
            const size_t length_a = run_length(a, is_letter), length_b = run_length(b, is_letter);
            if (const int order = strncmp(a, b, length_a < length_b ? length_a : length_b))
                return sign(order);
            if (length_a != length_b)
                return length_a < length_b ? -1 : 1;
            a += length_a;
            b += length_b;
        }
    }
}

static void store(bool *ret, bool value) {
    if (ret)
        *ret = value;
}

size_t strnpcpy_full(char **cursor, size_t size, const char *source, size_t length, bool *ret_truncated) {
    check(cursor && *cursor && source);
    // Not even a NUL fits, so the cursor and the buffer stay untouched. An empty text still
    // doesn't count as cut.
    if (size == 0) {
        store(ret_truncated, length > 0);
        return 0;
    }
    // size includes the NUL. Five characters fit a size of 6 and return 1, the place of that NUL;
    // with a size of 4, three are copied and 0 is returned.
    const bool cut = length >= size;
    const size_t copied = cut ? size - 1 : length;
    memcpy(*cursor, source, copied);
    *cursor += copied;
    **cursor = 0;
    store(ret_truncated, cut);
    return cut ? 0 : size - length;
}

size_t strpcpy_full(char **cursor, size_t size, const char *source, bool *ret_truncated) {
    check(source);
    return strnpcpy_full(cursor, size, source, strlen(source), ret_truncated);
}

size_t strpcpyf_full(char **cursor, size_t size, bool *ret_truncated, const char *format, ...) {
    check(cursor && *cursor && format);
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(*cursor, size, format, arguments);
    va_end(arguments);

    if (length < 0) { // nothing was added
        if (size > 0)
            **cursor = 0;
        store(ret_truncated, false);
        return size;
    }
    if (static_cast<size_t>(length) < size) {
        *cursor += length;
        store(ret_truncated, false);
        return size - static_cast<size_t>(length);
    }
    // The cursor stays at the start of the cut text. A length of 0 gets here only with a size of
    // 0, and then nothing was lost.
    store(ret_truncated, length > 0);
    return 0;
}

static size_t copy_all(char **cursor, size_t size, bool *ret_truncated, const char *first, va_list more) {
    bool cut = false;
    for (const char *text = first; text; text = va_arg(more, const char *)) {
        bool this_cut;
        size = strpcpy_full(cursor, size, text, &this_cut);
        // Cuts are gathered, because an empty text after a cut one reports false.
        cut = cut || this_cut;
    }
    store(ret_truncated, cut);
    return size;
}

size_t strpcpyl_full(char **cursor, size_t size, bool *ret_truncated, const char *first, ...) {
    va_list more;
    va_start(more, first);
    const size_t left = copy_all(cursor, size, ret_truncated, first, more);
    va_end(more);
    return left;
}

size_t strnscpy_full(char *buffer, size_t size, const char *source, size_t length, bool *ret_truncated) {
    return strnpcpy_full(&buffer, size, source, length, ret_truncated);
}

size_t strscpy_full(char *buffer, size_t size, const char *source, bool *ret_truncated) {
    return strpcpy_full(&buffer, size, source, ret_truncated);
}

size_t strscpyl_full(char *buffer, size_t size, bool *ret_truncated, const char *first, ...) {
    va_list more;
    va_start(more, first);
    const size_t left = copy_all(&buffer, size, ret_truncated, first, more);
    va_end(more);
    return left;
}

ssize_t string_table_lookup(const char *const *table, size_t length, const char *key) {
    if (!key)
        return -EINVAL;
    // Slots may be NULL, for an index without a name.
    for (size_t i = 0; i < length; i++)
        if (table[i] && strcmp(table[i], key) == 0)
            return static_cast<ssize_t>(i);
    return -EINVAL;
}
