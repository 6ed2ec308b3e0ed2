/*
 * Builds new heap texts, appends to existing ones, and edits, compares or searches them byte by
 * byte. Joining and replacing take two passes: the first adds up the size with overflow checks,
 * the second fills a single block, so both passes must count the same things. Functions that swap
 * the caller's pointer do so after the step that can fail, which leaves the old text in place on
 * failure. Nothing is kept between calls.
 */
#include "basic/text/text-edit.h"

#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <errno.h>
#include <fnmatch.h>

static const char *or_whitespace(const char *set) { return set ? set : WHITESPACE; }

// When there is a text to join to, the suffix must have suffix_length readable bytes, because
// memcpy doesn't stop at a NUL.
char *strnappend(const char *text, const char *suffix, size_t suffix_length) {
    if (!suffix)
        return strdup(or_empty(text));
    if (!text)
        return strndup(suffix, suffix_length);

    const size_t length = strlen(text);
    size_t size;
    // A sum of SIZE_MAX passes add_fits, but size + 1 would then wrap to 0.
    if (!add_fits(length, suffix_length, &size) || size == SIZE_MAX)
        return nullptr;
    char *joined = allocate<char>(size + 1);
    if (!joined)
        return nullptr;
    memcpy(joined, text, length);
    memcpy(joined + length, suffix, suffix_length);
    joined[size] = 0;
    return joined;
}

char *strjoin_real(const char *first, ...) {
    va_list more, again;
    va_start(more, first);
    // A va_list can't be rewound, so the copying pass needs its own, taken before the first
    // va_arg.
    va_copy(again, more);

    size_t size = 1;
    bool fits = true;
    for (const char *text = first; text && fits; text = va_arg(more, const char *))
        fits = add_fits(size, strlen(text), &size);
    va_end(more);

    char *joined = fits ? allocate<char>(size) : nullptr;
    if (joined) {
        char *end = joined;
        for (const char *text = first; text; text = va_arg(again, const char *))
            end = stpcpy(end, text);
        *end = 0;
    }
    va_end(again);
    return joined;
}

char *strrep(const char *text, unsigned count) {
    check(text);
    const size_t length = strlen(text);
    size_t size;
    if (!multiply_fits(length, size_t(count), &size) || size == SIZE_MAX)
        return nullptr;
    char *repeated = allocate<char>(size + 1);
    if (!repeated)
        return nullptr;
    for (size_t at = 0; at < size; at += length)
        memcpy(repeated + at, text, length);
    repeated[size] = 0;
    return repeated;
}

char *strreplace(const char *text, const char *old_text, const char *new_text) {
    check(old_text && new_text);
    if (!text)
        return nullptr;
    const size_t old_length = strlen(old_text), new_length = strlen(new_text);
    // An empty old_text is found right where the search begins, and advancing by its length 0
    // would make the counting loop endless.
    if (old_length == 0)
        return strdup(text);

    // size includes the NUL. Turning "x" into "yy" in "axbx": 5 bytes, 2 finds, 5 - 2 * 1 + 2 * 2
    // = 7, which is "ayybyy" with its NUL.
    size_t size = strlen(text) + 1, count = 0, grown;
    for (const char *at = text; (at = strstr(at, old_text)); at += old_length)
        count++;
    if (!multiply_fits(count, new_length, &grown) || !add_fits(size - count * old_length, grown, &size))
        return nullptr;
    char *replaced = allocate<char>(size);
    if (!replaced)
        return nullptr;

    char *end = replaced;
    for (const char *found; (found = strstr(text, old_text)); text = found + old_length) {
        end = static_cast<char *>(mempcpy(end, text, static_cast<size_t>(found - text)));
        end = static_cast<char *>(mempcpy(end, new_text, new_length));
    }
    strcpy(end, text);
    return replaced;
}

char *strdupspn(const char *text, const char *accepted) {
    return is_empty(text) || is_empty(accepted) ? strdup("") : strndup(text, strspn(text, accepted));
}

char *strdupcspn(const char *text, const char *rejected) {
    return strndup(or_empty(text), strcspn(or_empty(text), or_empty(rejected)));
}

// Splits at the first separator: "a=b=c" at "=" gives "a" and "b=c". An empty separator counts as
// one that isn't found.
int split_pair(const char *text, const char *separator, char **ret_left, char **ret_right) {
    check(text && separator && ret_left && ret_right);
    const char *at = *separator ? strstr(text, separator) : nullptr;
    if (!at)
        return -EINVAL;
    // left owns its copy until the second one has succeeded; if that fails, left is freed and
    // neither result is set.
    OwnedString left(TRY_NEW(strndup(text, static_cast<size_t>(at - text))));
    *ret_right = TRY_NEW(strdup(at + strlen(separator)));
    *ret_left = left.release();
    return 0;
}

// A NUL may stand in the last byte alone, and is dropped. The 3 bytes of "ab" and a NUL give "ab",
// or -EINVAL in the refusing mode. Without ret the bytes are checked and not copied.
int make_cstring(const void *bytes, size_t length, MakeCstringMode mode, char **ret) {
    check(bytes || length == 0);
    check(mode >= 0 && mode < _MAKE_CSTRING_MODE_MAX);
    const char *text = static_cast<const char *>(bytes);
    const void *nul = length ? memchr(text, 0, length) : nullptr;
    if (nul) {
        if (nul != text + length - 1 || mode == MAKE_CSTRING_REFUSE_TRAILING_NUL)
            return -EINVAL;
        length--;
    } else if (mode == MAKE_CSTRING_REQUIRE_TRAILING_NUL)
        return -EINVAL;
    if (ret)
        *ret = static_cast<char *>(TRY_NEW(memdup_suffix0(text, length)));
    return 0;
}

// Returns the new end of the text, not its beginning. "a" with the separator "," and the pieces
// "b" and "c" needs 2 + 2 + 2 = 6 bytes for "a,b,c" and its NUL. The pieces must not point into
// *text, because realloc may move it before they are copied.
char *strextend_with_separator_internal(char **text, const char *separator, ...) {
    check(text);
    separator = or_empty(separator);
    const size_t separator_length = strlen(separator), old_length = strlen(or_empty(*text));
    va_list more, again;
    va_start(more, separator);
    va_copy(again, more);

    size_t size = old_length + 1;
    // A separator goes before a piece when old text or an earlier piece precedes it, even if that
    // piece is empty.
    bool fits = true, separate = old_length > 0;
    for (const char *piece; fits && (piece = va_arg(more, const char *)); separate = true)
        fits = add_fits(size, strlen(piece) + (separate ? separator_length : 0), &size);
    va_end(more);

    char *end = nullptr;
    if (char *extended = fits ? static_cast<char *>(realloc(*text, growing_size(size))) : nullptr) {
        *text = extended;
        end = extended + old_length;
        // The first pass has changed this. It has to start over, or the second pass would write
        // more than was measured.
        separate = old_length > 0;
        for (const char *piece; (piece = va_arg(again, const char *)); separate = true)
            end = stpcpy(separate ? stpcpy(end, separator) : end, piece);
        *end = 0;
    }
    va_end(again);
    return end;
}

// length is an upper limit, since a NUL in from ends the copy earlier. from must not point into
// *text, which may move.
char *strextendn(char **text, const char *from, size_t length) {
    check(text);
    check(from || length == 0);
    length = from ? strnlen(from, length) : 0;
    const size_t old_length = strlen(or_empty(*text));
    if (!greedy_realloc(*text, old_length + length + 1))
        return nullptr;
    memcpy_safe(*text + old_length, from, length);
    (*text)[old_length + length] = 0;
    return *text;
}

int strextendf_with_separator(char **text, const char *separator, const char *format, ...) {
    check(text && format);
    // Formatted aside, so that the text itself may be among the arguments.
    const OwnedString piece = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return strextend_with_separator_internal(text, separator, piece.get(), nullptr) ? 0 : -ENOMEM;
}

int free_and_strdup(char **text, const char *value) {
    check(text);
    if (streq(*text, value))
        return 0;
    // Copied before the old text is freed: value may point into it, and when memory is short the
    // old text stays.
    char *copy = value ? TRY_NEW(strdup(value)) : nullptr;
    free(*text);
    *text = copy;
    return 1;
}

int free_and_strndup(char **text, const char *value, size_t length) {
    check(text);
    check(value || length == 0);
    if (!value)
        return free_and_strdup(text, nullptr);
    // The second test makes sure that the old text ends there too. With value "abcdef" and length
    // 3, "abc" stays, but "abcd" is replaced: strnlen gives 3, strlen 4.
    if (*text && strncmp(*text, value, length) == 0 && strnlen(*text, length) == strlen(*text))
        return 0;
    char *copy = TRY_NEW(strndup(value, length));
    free(*text);
    *text = copy;
    return 1;
}

// size is that of the whole block, not an increase. "abc" grown to 8 keeps its 4 bytes, NUL
// included, and bytes 4 to 7 become 0.
int strgrowpad0(char **text, size_t size) {
    check(text);
    const size_t used = *text ? strlen(*text) + 1 : 0;
    if (used >= size)
        return 0;
    char *grown = static_cast<char *>(TRY_NEW(realloc(*text, size)));
    memset(grown + used, 0, size - used);
    *text = grown;
    return 0;
}

// Moves the characters that stay to the front. end can't pass at, so nothing is overwritten before
// it is read.
char *delete_chars(char *text, const char *set) {
    if (!text)
        return nullptr;
    set = or_whitespace(set);
    char *end = text;
    for (const char *at = text; *at; at++)
        if (!strchr(set, *at))
            *end++ = *at;
    *end = 0;
    return text;
}

char *delete_trailing_chars(char *text, const char *set) {
    if (!text)
        return nullptr;
    set = or_whitespace(set);
    char *end = text + strlen(text);
    while (end > text && strchr(set, end[-1]))
        end--;
    *end = 0;
    return text;
}

// The result may point behind the start of the block, so keep text for free(). The two calls may
// run in either order: two blanks give text + 0 or text + 2, and a NUL stands at both.
char *strstrip(char *text) {
    return text ? delete_trailing_chars(text, nullptr) + strspn(text, WHITESPACE) : nullptr;
}

char *truncate_nl_full(char *text, size_t *ret_length) {
    check(text);
    const size_t length = strcspn(text, NEWLINE);
    text[length] = 0;
    if (ret_length)
        *ret_length = length;
    return text;
}

char *strshorten(char *text, size_t length) {
    check(text);
    // Equality means that at least length characters exist, so text[length] is one of the text's
    // own bytes or its NUL.
    if (strnlen(text, length) == length)
        text[length] = 0;
    return text;
}

char *ascii_strlower(char *text) {
    check(text);
    for (char *at = text; *at; at++)
        *at = ascii_tolower(*at);
    return text;
}

char *ascii_strupper(char *text) {
    check(text);
    for (char *at = text; *at; at++)
        *at = ascii_toupper(*at);
    return text;
}

char *ascii_strlower_n(char *text, size_t length) {
    check(text || length == 0);
    for (size_t i = 0; i < length; i++)
        text[i] = ascii_tolower(text[i]);
    return text;
}

char *string_replace_char(char *text, char old_char, char new_char) {
    check(text);
    // Searching for 0 would find the ending NUL and carry the loop on behind the text; writing 0
    // would cut the text short.
    check(old_char != 0 && new_char != 0 && old_char != new_char);
    for (char *at = text; (at = strchr(at, old_char)); at++)
        *at = new_char;
    return text;
}

char *string_erase(char *text) {
    if (text)
        explicit_bzero(text, strlen(text));
    return text;
}

int ascii_strcasecmp_n(const char *a, const char *b, size_t length) {
    check((a && b) || length == 0);
    for (size_t i = 0; i < length; i++) {
        const int order =
            static_cast<unsigned char>(ascii_tolower(a[i])) - static_cast<unsigned char>(ascii_tolower(b[i]));
        if (order != 0)
            return order;
    }
    return 0;
}

int ascii_strcasecmp_nn(const char *a, size_t length_a, const char *b, size_t length_b) {
    if (const int order = ascii_strcasecmp_n(a, b, length_a < length_b ? length_a : length_b))
        return order;
    // With equal common parts the shorter one comes first: "ab" against "ABC" gives 0 - 1 = -1.
    return (length_a > length_b) - (length_a < length_b);
}

int fnmatch_no_case(const char *pattern, const char *text) {
    const OwnedString lower_pattern = TRY_NEW(copy_text(pattern)), lower_text = TRY_NEW(copy_text(text));
    const int r = fnmatch(ascii_strlower(lower_pattern.get()), ascii_strlower(lower_text.get()), 0);
    return r == 0 ? 1 : r == FNM_NOMATCH ? 0 : -EINVAL;
}

bool chars_intersect(const char *a, const char *b) {
    check(a && b);
    return strpbrk(a, b);
}

// "abc \n" equals "abc" when whitespace is skipped: the loop stops behind "abc" and the rest of
// both is checked against the set.
bool streq_skip_trailing_chars(const char *a, const char *b, const char *set) {
    if (!a || !b)
        return a == b;
    while (*a && *a == *b) {
        a++;
        b++;
    }
    return only_characters(a, or_whitespace(set)) && only_characters(b, or_whitespace(set));
}

size_t strspn_from_end(const char *text, const char *set) {
    if (is_empty(text) || is_empty(set))
        return 0;
    size_t length = strlen(text), run = 0;
    while (run < length && strchr(set, text[length - run - 1]))
        run++;
    return run;
}

// "foo bar" with "foo" gives "bar", "foo" alone gives its empty end, and "foobar" gives NULL. An
// empty word returns text with its leading whitespace.
const char *first_word(const char *text, const char *word) {
    check(text && word);
    if (!*word)
        return text;
    const char *after = startswith(text, word);
    return after && (!*after || is_whitespace(*after)) ? skip_whitespace(after) : nullptr;
}

const char *find_line_startswith(const char *text, const char *prefix) {
    check(text && prefix);
    for (;;) {
        if (const char *after = startswith(text, prefix))
            return after;
        text = strchr(text, '\n');
        if (!text)
            return nullptr;
        text++;
    }
}

// The order of the list decides: with "a" before "ab", the text "abc" gives "bc". A NULL list
// matches nothing.
const char *startswith_strv(const char *text, const char *const *prefixes) {
    check(text);
    for (; prefixes && *prefixes; prefixes++)
        if (const char *after = startswith(text, *prefixes))
            return after;
    return nullptr;
}

// Keeps three rows of the distance table instead of the whole. For "ab" and "ba", replacing,
// adding or removing would make the last cell 2, but the swap takes before_last[0] + 1 = 1.
ssize_t strlevenshtein(const char *a, const char *b) {
    a = or_empty(a);
    b = or_empty(b);
    if (streq(a, b))
        return 0;
    const size_t length_a = strlen(a), length_b = strlen(b), width = length_b + 1;
    if (!length_a || !length_b)
        return static_cast<ssize_t>(length_a + length_b);

    size_t cells;
    if (!multiply_fits(width, size_t(3), &cells))
        return -ENOMEM;
    OwnedBlock<size_t> rows(TRY_NEW(allocate_zeroed<size_t>(cells)));
    size_t *before_last = rows.get(), *last = before_last + width, *row = last + width;
    for (size_t k = 0; k <= length_b; k++)
        last[k] = k;

    for (size_t j = 0; j < length_a; j++) {
        row[0] = j + 1;
        for (size_t k = 0; k < length_b; k++) {
            size_t best = last[k] + (a[j] != b[k]);
            const auto consider = [&](size_t cost) { best = cost < best ? cost : best; };
            if (j > 0 && k > 0 && b[k] == a[j - 1] && a[j] == b[k - 1])
                consider(before_last[k - 1] + 1);
            consider(row[k] + 1);
            consider(last[k + 1] + 1);
            row[k + 1] = best;
        }
        // The rows trade places by pointer, and the oldest is reused because the next round writes
        // each of its cells. rows still owns the block.
        size_t *oldest = before_last;
        before_last = last;
        last = row;
        row = oldest;
    }
    return static_cast<ssize_t>(last[length_b]);
}

bool string_has_cc(const char *text, const char *allowed) {
    check(text);
    for (; *text; text++)
        if (is_control(*text) && !(allowed && strchr(allowed, *text)))
            return true;
    return false;
}

bool string_is_safe(const char *text) {
    return text && !string_has_cc(text, nullptr) && !strpbrk(text, "\"'\\");
}

bool version_is_valid(const char *text) {
    return !is_empty(text) && filename_part_is_valid(text) && only_characters(text, DIGITS LETTERS ".,_-+");
}

bool version_is_valid_versionspec(const char *text) {
    return filename_part_is_valid(text) && only_characters(text, DIGITS LETTERS "-.~^");
}

int string_extract_line(const char *text, size_t index, char **ret) {
    check(text && ret);
    const char *line = text, *end = strchrnul(line, '\n');
    if (index == 0 && !*end) {
        *ret = nullptr;
        return 0;
    }
    for (; index > 0 && *end; index--) {
        line = end + 1;
        end = strchrnul(line, '\n');
    }
    if (index > 0) // there are fewer lines
        line = end;
    *ret = TRY_NEW(strndup(line, static_cast<size_t>(end - line)));
    return *end && end[1];
}

// Drops empty lines at the end of what is kept, so "a\n\nb" cut to 2 lines gives "a". The result
// is 1 when more than newlines was cut off; "a\n\n" cut to 1 line gives 0.
int string_truncate_lines(const char *text, size_t max_lines, char **ret) {
    check(text && ret);
    const char *kept = text;
    for (const char *line = text; max_lines > 0; max_lines--) {
        const char *end = strchrnul(line, '\n');
        if (end > line)
            kept = end;
        // This was the last line, and end + 1 would lie behind the NUL.
        if (!*end)
            break;
        line = end + 1;
    }
    *ret = TRY_NEW(strndup(text, static_cast<size_t>(kept - text)));
    return !only_characters(kept, "\n");
}
