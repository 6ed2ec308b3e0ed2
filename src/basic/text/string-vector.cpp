#include "basic/text/string-vector.h"

#include "basic/collections/hash-containers.h"
#include "basic/io/streams.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <fnmatch.h>
#include <malloc.h>

strv strv_new_ap(const char *first, va_list more) {
    va_list counting;
    va_copy(counting, more);
    size_t count = 0;
    for (const char *text = first; text; text = va_arg(counting, const char *))
        count += text != STRV_IGNORE;
    va_end(counting);

    OwnedStrings vector(allocate_zeroed<char *>(count + 1));
    if (!vector)
        return nullptr;
    size_t i = 0;
    for (const char *text = first; text; text = va_arg(more, const char *))
        if (text != STRV_IGNORE && !(vector[i++] = strdup(text)))
            return nullptr;
    return vector.release();
}

strv strv_new_internal(const char *first, ...) {
    va_list more;
    va_start(more, first);
    strv vector = strv_new_ap(first, more);
    va_end(more);
    return vector;
}

strv strv_copy_n(strv_view vector, size_t max) {
    const size_t length = strv_length(vector), count = length < max ? length : max;
    OwnedStrings copy(allocate_zeroed<char *>(count + 1));
    if (!copy)
        return nullptr;
    for (size_t i = 0; i < count; i++)
        if (!(copy[i] = strdup(vector[i])))
            return nullptr;
    return copy.release();
}

size_t strv_length(strv_view vector) {
    size_t length = 0;
    while (vector && vector[length])
        length++;
    return length;
}

strv strv_free(strv vector) {
    for (char *text : each_string(vector))
        free(text);
    free(vector);
    return nullptr;
}

strv strv_free_erase(strv vector) {
    for (char *text : each_string(vector))
        erase_and_free(text);
    free(vector);
    return nullptr;
}

void strv_freep(strv *vector) {
    if (vector)
        *vector = strv_free(*vector);
}

void strv_free_erasep(strv *vector) {
    if (vector)
        *vector = strv_free_erase(*vector);
}

void strv_free_many(strv *vectors, size_t count) {
    check(vectors || count == 0);
    for (size_t i = 0; i < count; i++)
        strv_free(vectors[i]);
    free(vectors);
}

const char *strv_find(strv_view vector, const char *text) {
    check(text);
    for (const char *element : each_string(vector))
        if (strcmp(element, text) == 0)
            return element;
    return nullptr;
}

const char *strv_find_case(strv_view vector, const char *text) {
    check(text);
    for (const char *element : each_string(vector))
        if (strcaseeq(element, text))
            return element;
    return nullptr;
}

const char *strv_find_prefix(strv_view vector, const char *prefix) {
    check(prefix);
    for (const char *element : each_string(vector))
        if (startswith(element, prefix))
            return element;
    return nullptr;
}

const char *strv_find_startswith(strv_view vector, const char *prefix) {
    const char *element = strv_find_prefix(vector, prefix);
    return element ? element + strlen(prefix) : nullptr;
}

const char *strv_find_first_field(strv_view needles, strv_view pairs) {
    for (const char *needle : each_string(needles))
        if (const char *value = strv_env_pairs_get(pairs, needle))
            return value;
    return nullptr;
}

bool strv_fnmatch_full(strv_view patterns, const char *text, int flags, size_t *ret_index) {
    check(text);
    size_t index = 0;
    bool found = false;
    for (const char *pattern : each_string(patterns)) {
        if ((found = fnmatch(pattern, text, flags) == 0))
            break;
        index++;
    }
    if (ret_index)
        *ret_index = found ? index : SIZE_MAX;
    return found;
}

// Vectors may come from anybody, with any number of texts, so each isn't compared with all others.
bool strv_is_uniq(strv_view vector) {
    OwnedSet seen;
    for (; !strv_is_empty(vector); vector++) {
        const int r = set_ensure_put(InOut(seen), &string_hash_ops, *vector);
        if (r == 0 || (r < 0 && strv_contains(vector + 1, *vector)))
            return false;
    }
    return true;
}

bool strv_overlap(strv_view a, strv_view b) {
    for (const char *text : each_string(a))
        if (strv_contains(b, text))
            return true;
    return false;
}

int strv_compare(strv_view a, strv_view b) {
    for (; !strv_is_empty(a) && !strv_is_empty(b); a++, b++)
        if (const int order = strcmp(*a, *b))
            return order;
    return strv_is_empty(b) - strv_is_empty(a);
}

int string_contains_word_strv(const char *text, const char *separators, strv_view words,
                              const char **ret_word) {
    const ExtractFlags flags = separators ? EXTRACT_DONT_COALESCE_SEPARATORS : ExtractFlags{};
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&text, Out(word), separators, flags)) == 0)
            return 0;
        if (const char *found = strv_find(words, word.get())) {
            if (ret_word)
                *ret_word = found;
            return 1;
        }
    }
}

// Room for a number of pointers with the final NULL.
static int make_room(strv *vector, size_t slots) {
    if (*vector && malloc_usable_size(*vector) / sizeof(char *) >= slots)
        return 0;
    *vector = static_cast<strv>(TRY_NEW(reallocarray(*vector, growing_size(slots), sizeof(char *))));
    return 0;
}

int strv_push_with_size(strv *vector, size_t *length, char *text) {
    check(vector);
    if (!text)
        return 0;
    const size_t count = length && *length != SIZE_MAX ? *length : strv_length(*vector);
    if (count > SIZE_MAX - 2)
        return -ENOMEM;
    TRY(make_room(vector, count + 2));
    (*vector)[count] = text;
    (*vector)[count + 1] = nullptr;
    if (length)
        *length = count + 1;
    return 0;
}

int strv_consume_with_size(strv *vector, size_t *length, char *text) {
    const int r = strv_push_with_size(vector, length, text);
    if (r < 0)
        free(text);
    return r;
}

int strv_extend_with_size(strv *vector, size_t *length, const char *text) {
    return text ? strv_consume_with_size(vector, length, TRY_NEW(strdup(text))) : 0;
}

int strv_extendf(strv *vector, const char *format, ...) {
    check(format);
    return strv_consume(vector, TRY_NEW(FORMATTED_ARGUMENTS(format)).release());
}

int strv_push_pair(strv *vector, char *a, char *b) {
    check(vector);
    if (!a && !b)
        return 0;
    size_t count = strv_length(*vector);
    TRY(make_room(vector, count + 3));
    if (a)
        (*vector)[count++] = a;
    if (b)
        (*vector)[count++] = b;
    (*vector)[count] = nullptr;
    return 0;
}

int strv_consume_pair(strv *vector, char *a, char *b) {
    const int r = strv_push_pair(vector, a, b);
    if (r < 0) {
        free(a);
        free(b);
    }
    return r;
}

int strv_extend_assignment(strv *vector, const char *name, const char *value) {
    check(name);
    return value ? strv_take(vector, strjoin(name, "=", value)) : 0;
}

// Appends copies; after a failure those of this call are gone again.
template <typename Source> static int append_copies(strv *vector, size_t count, Source source) {
    const size_t old_length = strv_length(*vector);
    size_t slots;
    if (!add_fits(old_length, count, &slots) || !add_fits(slots, size_t(1), &slots))
        return -ENOMEM;
    TRY(make_room(vector, slots));

    size_t length = old_length;
    for (size_t i = 0; i < count; i++) {
        (*vector)[length] = nullptr;
        const char *text = source(i);
        if (!text)
            continue;
        if (!((*vector)[length] = strdup(text))) {
            while (length > old_length)
                free((*vector)[--length]);
            (*vector)[old_length] = nullptr;
            return -ENOMEM;
        }
        length++;
    }
    (*vector)[length] = nullptr;
    return static_cast<int>(length - old_length);
}

int strv_extend_n(strv *vector, const char *text, size_t count) {
    check(vector);
    if (!text || count == 0)
        return 0;
    TRY(append_copies(vector, count, [&](size_t) { return text; }));
    return 0;
}

int strv_extend_strv(strv *vector, strv_view more, bool filter_duplicates) {
    check(vector);
    const size_t count = strv_length(more);
    if (count == 0)
        return 0;
    const bool itself = more == *vector;
    return append_copies(vector, count, [&](size_t i) -> const char * {
        const char *text = itself ? (*vector)[i] : more[i];
        return filter_duplicates && strv_contains(*vector, text) ? nullptr : text;
    });
}

int strv_extend_strv_utf8_only(strv *vector, strv_view more, bool filter_duplicates) {
    OwnedBlock<const char *> valid(TRY_NEW(allocate<const char *>(strv_length(more) + 1)));
    size_t count = 0;
    for (const char *text : each_string(more))
        if (utf8_is_valid(text))
            valid[count++] = text;
    valid[count] = nullptr;
    return strv_extend_strv(vector, valid.get(), filter_duplicates);
}

int strv_extend_strv_concat(strv *vector, strv_view more, const char *suffix) {
    for (const char *text : each_string(more))
        TRY(strv_take(vector, strjoin(text, suffix)));
    return 0;
}

int strv_insert(strv *vector, size_t position, char *text) {
    check(vector);
    if (!text)
        return 0;
    const size_t length = strv_length(*vector);
    if (position > length)
        position = length;
    strv longer = TRY_NEW(allocate<char *>(length + 2));
    memcpy_safe(longer, *vector, position * sizeof(char *));
    longer[position] = text;
    memcpy_safe(longer + position + 1, *vector ? *vector + position : nullptr,
                (length - position) * sizeof(char *));
    longer[length + 1] = nullptr;
    free(*vector);
    *vector = longer;
    return 0;
}

int strv_consume_prepend(strv *vector, char *text) {
    const int r = strv_insert(vector, 0, text);
    if (r < 0)
        free(text);
    return r;
}

int strv_prepend(strv *vector, const char *text) {
    return text ? strv_consume_prepend(vector, TRY_NEW(strdup(text))) : 0;
}

int strv_extend_front(strv *vector, const char *text) {
    check(vector);
    if (!text)
        return 0;
    const size_t length = strv_length(*vector);
    OwnedString copy(TRY_NEW(strdup(text)));
    TRY(make_room(vector, length + 2));
    memmove(*vector + 1, *vector, length * sizeof(char *));
    (*vector)[0] = copy.release();
    (*vector)[length + 1] = nullptr;
    return 0;
}

strv strv_remove(strv vector, const char *text) {
    check(text);
    if (!vector)
        return nullptr;
    strv end = vector;
    for (char *element : each_string(vector))
        if (strcmp(element, text) == 0)
            free(element);
        else
            *end++ = element;
    *end = nullptr;
    return vector;
}

strv strv_uniq(strv vector) {
    for (strv at = vector; !strv_is_empty(at); at++)
        strv_remove(at + 1, *at);
    return vector;
}

strv strv_sort(strv vector) {
    const size_t length = strv_length(vector);
    if (length > 1)
        qsort(vector, length, sizeof(char *), [](const void *a, const void *b) {
            return strcmp(*static_cast<const char *const *>(a), *static_cast<const char *const *>(b));
        });
    return vector;
}

strv strv_reverse(strv vector) {
    for (size_t i = 0, length = strv_length(vector); i < length / 2; i++) {
        char *text = vector[i];
        vector[i] = vector[length - 1 - i];
        vector[length - 1 - i] = text;
    }
    return vector;
}

strv strv_shell_escape(strv vector, const char *characters) {
    for (strv at = vector; !strv_is_empty(at); at++) {
        char *escaped = shell_escape(*at, characters);
        if (!escaped)
            return nullptr;
        free(*at);
        *at = escaped;
    }
    return vector;
}

char *strv_join_full(strv_view vector, const char *separator, const char *prefix, bool escape_separator) {
    separator = separator ? separator : " ";
    prefix = or_empty(prefix);
    const size_t separator_length = strlen(separator), prefix_length = strlen(prefix);
    check(!escape_separator || separator_length == 1);

    size_t size = 1;
    for (const char *text : each_string(vector)) {
        size += separator_length + prefix_length + strlen(text);
        for (; escape_separator && (text = strchr(text, *separator)); text++)
            size++;
    }
    char *joined = allocate<char>(size), *end = joined;
    if (!joined)
        return nullptr;
    for (strv_view at = vector; !strv_is_empty(at); at++) {
        if (at != vector)
            end = stpcpy(end, separator);
        end = stpcpy(end, prefix);
        if (!escape_separator) {
            end = stpcpy(end, *at);
            continue;
        }
        for (const char *c = *at; *c; c++) {
            if (*c == *separator)
                *end++ = '\\';
            *end++ = *c;
        }
    }
    *end = 0;
    return joined;
}

int strv_split_full(strv *ret, const char *text, const char *separators, ExtractFlags flags) {
    check(ret && text);
    OwnedStrings words;
    size_t count = 0;
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&text, Out(word), separators, flags)) == 0)
            break;
        TRY(strv_push_with_size(InOut(words), &count, word.get()));
        (void) word.release();
    }
    if (!words)
        words.reset(TRY_NEW(allocate_zeroed<char *>()));
    *ret = words.release();
    return static_cast<int>(count);
}

int strv_split_newlines_full(strv *ret, const char *text, ExtractFlags flags) {
    OwnedStrings lines;
    int count = TRY(strv_split_full(Out(lines), text, NEWLINE, flags));
    if (count > 0 && !*lines[count - 1]) {
        count--;
        free(lines[count]);
        lines[count] = nullptr;
    }
    *ret = lines.release();
    return count;
}

int strv_split_and_extend_full(strv *vector, const char *text, const char *separators, bool filter_duplicates,
                               ExtractFlags flags) {
    OwnedStrings words;
    TRY(strv_split_full(Out(words), text, separators, flags));
    TRY(strv_extend_strv(vector, words.get(), filter_duplicates));
    return static_cast<int>(strv_length(*vector));
}

int strv_split_colon_pairs(strv *ret, const char *text) {
    check(ret && text);
    OwnedStrings pairs(TRY_NEW(allocate_zeroed<char *>()));
    size_t count = 0;
    for (;;) {
        OwnedString pair, left, right;
        if (TRY(extract_first_word(&text, Out(pair), nullptr, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE)) == 0)
            break;
        const char *rest = pair.get();
        const int fields = TRY(extract_many_words(&rest, ":", EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS,
                                                  Out(left), Out(right), nullptr));
        if (fields == 0)
            continue;
        if (!is_empty(rest))
            return -EINVAL;
        if (!right)
            right.reset(TRY_NEW(strdup("")));
        TRY(strv_consume_pair(InOut(pairs), left.release(), right.release()));
        count += 2;
    }
    *ret = pairs.release();
    return static_cast<int>(count);
}

int fputstrv(FILE *stream, strv_view vector, const char *separator, bool *space) {
    bool own_space = false;
    for (const char *text : each_string(vector))
        TRY(fputs_with_space(stream, text, separator, space ? space : &own_space));
    return 0;
}

void strv_print_full(strv_view vector, const char *prefix) {
    for (const char *text : each_string(vector))
        printf("%s%s\n", or_empty(prefix), text);
}

strv strv_skip(strv vector, size_t count) {
    for (; count > 0 && !strv_is_empty(vector); count--)
        vector++;
    return vector;
}

int strv_make_nulstr(strv_view vector, char **ret, size_t *ret_size) {
    check(ret);
    OwnedString list;
    size_t size = 0;
    for (const char *text : each_string(vector)) {
        const size_t text_size = strlen(text) + 1;
        if (!greedy_realloc(list, size + text_size + 1))
            return -ENOMEM;
        memcpy(list.get() + size, text, text_size);
        size += text_size;
    }
    if (!list)
        list.reset(TRY_NEW(allocate_zeroed<char>(2)));
    list[size] = 0;
    *ret = list.release();
    if (ret_size)
        *ret_size = size;
    return 0;
}

strv strv_split_nulstr(const char *list) {
    OwnedStrings vector(allocate_zeroed<char *>());
    if (!vector)
        return nullptr;
    size_t count = 0;
    for (const char *text : each_nulstr(list))
        if (strv_extend_with_size(InOut(vector), &count, text) < 0)
            return nullptr;
    return vector.release();
}

strv strv_parse_nulstr_full(const char *bytes, size_t length, bool drop_trailing_nuls) {
    check(bytes || length == 0);
    while (drop_trailing_nuls && length > 0 && !bytes[length - 1])
        length--;

    const char *end = bytes + length;
    size_t count = length > 0 && end[-1] != 0;
    for (const char *at = bytes; at < end; at++)
        count += *at == 0;

    OwnedStrings vector(allocate_zeroed<char *>(count + 1));
    if (!vector)
        return nullptr;
    for (size_t i = 0; i < count; i++) {
        const size_t text_length = strnlen(bytes, static_cast<size_t>(end - bytes));
        if (!(vector[i] = static_cast<char *>(memdup_suffix0(bytes, text_length))))
            return nullptr;
        bytes += text_length + 1;
    }
    return vector.release();
}

const char *nulstr_get(const char *list, const char *text) {
    check(text);
    for (const char *element : each_nulstr(list))
        if (strcmp(element, text) == 0)
            return element;
    return nullptr;
}
