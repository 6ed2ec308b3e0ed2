/*
 * Makes JSON values, reads them and frees them. A handle is a small number for a constant, an odd
 * address for a text of the program, or a pointer to a counted record on the heap. Constructors
 * prepare records, and fill_container() writes those of the elements into one block behind their
 * container, where large values become references. Accessors first follow a reference or reduce
 * the value to its constant, so that they meet one form of it. Elements have no count of their
 * own: holding one holds its container. When the last reference goes, release_contents() passes
 * through the block and erases what is marked as sensitive.
 */
#include "shared/json/json-value.h"

#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/name-table.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/json/json-value-internal.h"

#include <inttypes.h>
#include <math.h>

static constexpr NameTable<JsonVariantType, _JSON_VARIANT_TYPE_MAX> type_names{{
    {JSON_VARIANT_STRING, "string"},
    {JSON_VARIANT_INTEGER, "integer"},
    {JSON_VARIANT_UNSIGNED, "unsigned"},
    {JSON_VARIANT_REAL, "real"},
    {JSON_VARIANT_NUMBER, "number"},
    {JSON_VARIANT_BOOLEAN, "boolean"},
    {JSON_VARIANT_ARRAY, "array"},
    {JSON_VARIANT_OBJECT, "object"},
    {JSON_VARIANT_NULL, "null"},
}};
DEFINE_NAMES(json_variant_type, JsonVariantType, type_names);

// What the handles from 1 to 9 stand for.
static constexpr JsonVariantType constant_types[] = {
    _JSON_VARIANT_TYPE_INVALID, JSON_VARIANT_BOOLEAN,  JSON_VARIANT_BOOLEAN, JSON_VARIANT_NULL,
    JSON_VARIANT_INTEGER,       JSON_VARIANT_UNSIGNED, JSON_VARIANT_REAL,    JSON_VARIANT_STRING,
    JSON_VARIANT_ARRAY,         JSON_VARIANT_OBJECT,
};

// The handle is the address of the text plus 1. With the text at an even address this makes it
// odd, which tells it from a record: 0x2000 becomes 0x2001.
static const char *constant_text_of(const JsonVariant *v) { return reinterpret_cast<const char *>(v) - 1; }

// Whether the number survives the way to double and back. 2^53 + 1 doesn't, as it becomes 2^53.
// INT64_MAX is rounded up to 2^63, and converting that back would be undefined, so the range is
// tested first.
static bool fits_real(int64_t value) {
    const double real = static_cast<double>(value);
    return real < 0x1p63 && static_cast<int64_t>(real) == value;
}
// The same for unsigned numbers, where UINT64_MAX is rounded up to 2^64.
static bool fits_real(uint64_t value) {
    const double real = static_cast<double>(value);
    return real < 0x1p64 && static_cast<uint64_t>(real) == value;
}

JsonSource *json_source_new(const char *name) {
    check(name);
    const size_t length = strlen(name);
    // The name begins inside the struct and runs on behind it. Its declared 4 bytes already have
    // room for the NUL, so adding the length is enough.
    void *block = malloc(sizeof(JsonSource) + length);
    if (!block)
        return nullptr;
    JsonSource *source = new (block) JsonSource{.n_ref = 1, .max_line = 0, .max_column = 0, .name = {}};
    memcpy(static_cast<char *>(block) + offsetof(JsonSource, name), name, length + 1);
    return source;
}

JsonSource *json_source_ref(JsonSource *source) {
    if (source) {
        // A count that came round to 0 would free the source while values still point to it.
        check(source->n_ref > 0 && source->n_ref < UINT_MAX);
        source->n_ref++;
    }
    return source;
}

JsonSource *json_source_unref(JsonSource *source) {
    if (source) {
        check(source->n_ref > 0);
        if (--source->n_ref == 0)
            free(source);
    }
    // The null result lets a caller clear its pointer in the same statement.
    return nullptr;
}

// The source in the target is overwritten without being given up, so the target must not hold one
// yet. Constants have no position and leave the target unchanged.
void json_variant_copy_source(JsonVariant *to, JsonVariant *from) {
    if (!json_variant_is_regular(from))
        return;
    to->line = from->line;
    to->column = from->column;
    to->source = json_source_ref(from->source);
}

// A value that stands alone, with a text of the given length.
static JsonVariant *text_new(const char *text, size_t length) {
    const size_t before = offsetof(JsonVariant, short_text);
    if (length >= SIZE_MAX - before)
        return nullptr;
    // The text starts at short_text, 24 bytes into the record, and may run past its end: 20
    // characters take 24 + 20 + 1 = 45 bytes. A short one still gets a whole record, because the
    // assignment below writes all 32 bytes.
    const size_t size = before + length + 1;
    JsonVariant *v =
        static_cast<JsonVariant *>(malloc(size < sizeof(JsonVariant) ? sizeof(JsonVariant) : size));
    if (!v)
        return nullptr;
    *v = json_record(JSON_VARIANT_STRING);
    v->n_ref = 1;
    memcpy(v->text(), text, length);
    v->text()[length] = 0;
    return v;
}

// The bytes of a short text as a number, which its element holds. Calls would cost more than the copy.
static int64_t short_text(const char *text, size_t length) {
    uint64_t bytes = 0;
    // Two loads of 4 bytes cover 4 to 7 characters and may overlap, where both bring the same
    // bytes. For "hello" these are "hell" and "ello", the latter moved up by one byte. The bytes
    // above stay 0 and end the text, which is why the length must not exceed JSON_SHORT_TEXT_MAX.
    if (length >= 4) {
        uint32_t first, last;
        memcpy(&first, text, 4);
        memcpy(&last, text + length - 4, 4);
        bytes = first | uint64_t{last} << 8 * (length - 4);
    } else
        for (size_t i = 0; i < length; i++)
            bytes |= uint64_t{static_cast<uint8_t>(text[i])} << 8 * i;
    return static_cast<int64_t>(bytes);
}

// Takes over the caller's reference and adds none. The value must not be a reference itself, since
// json_variant_followed() goes one step only.
JsonVariant json_reference_record(JsonVariant *v) {
    JsonVariant record = json_record(json_variant_type(v));
    if (json_variant_is_regular(v)) {
        // Copied so that a container can work out its own depth and marks from its elements
        // without following them.
        record.depth = v->depth;
        record.sorted = v->sorted;
        record.normalized = v->normalized;
    }
    record.is_reference = true;
    record.reference = v;
    return record;
}

int json_text_record(JsonVariant *ret, const char *text, size_t length) {
    if (length <= JSON_SHORT_TEXT_MAX) {
        *ret = json_record(JSON_VARIANT_STRING);
        // Fills the same 8 bytes as short_text, with the NUL included.
        ret->integer = short_text(text, length);
        return 0;
    }
    *ret = json_reference_record(TRY_NEW(text_new(text, length)));
    return 0;
}

// Whether a value on the heap is too large for an element.
static bool needs_reference(const JsonVariant *v) {
    // Containers without elements, numbers and booleans fit into a record. So does a text with its
    // NUL among the first 8 bytes, which means up to 7 characters. Looking at 8 bytes is possible
    // for short texts too, as text_new() allocates at least a whole record.
    return v->is_container()
               ? v->n_elements > 0
               : v->type == JSON_VARIANT_STRING && !memchr(v->short_text, 0, sizeof(v->short_text));
}

JsonVariant json_variant_record(JsonVariant *v) {
    // References are followed first, so that a new one points to the value itself and no chains
    // arise.
    JsonVariant *const value = json_variant_followed(v);
    if (!value)
        return json_record(JSON_VARIANT_NULL);

    JsonVariant record;
    if (json_variant_is_constant_text(value)) {
        const char *text = constant_text_of(value);
        const size_t length = strnlen(text, JSON_SHORT_TEXT_MAX + 1);
        // Texts of the program aren't counted, so no reference has to be taken for them. A short
        // one is copied into the record instead, which turns it into a plain value.
        record = json_reference_record(value);
        if (length <= JSON_SHORT_TEXT_MAX) {
            record.is_reference = false;
            record.integer = short_text(text, length);
        }
    } else if (!json_variant_is_regular(value)) {
        // A record filled with zeros already is the number 0, false, the empty text or an empty
        // container. Of the constants only true needs a value written.
        record = json_record(constant_types[reinterpret_cast<uintptr_t>(value)]);
        if (value == JSON_VARIANT_CONST_TRUE)
            record.boolean = true;
    } else if (needs_reference(value))
        record = json_reference_record(json_variant_ref(value));
    else {
        // A copy of a small value, including its sensitive mark. The copy has no reference to the
        // source, so the pointer must be cleared before the position is set below.
        record = *value;
        record.is_embedded = false;
        record.line = record.column = 0;
        record.source = nullptr;
    }
    // The position comes from the handle that was passed in: a reference knows its own place in
    // the text, which may differ from that of its value.
    json_variant_copy_source(&record, v);
    return record;
}

// The block's size is checked against the largest number of elements, too.
static size_t container_size(size_t n) { return n <= UINT_MAX ? (n + 1) * sizeof(JsonVariant) : SIZE_MAX; }

// Too many elements give a size of SIZE_MAX, which malloc() refuses, so this ends like a shortage
// of memory. The elements are not initialized, although n_elements counts them already.
static JsonVariant *container_allocate(JsonVariantType type, size_t n) {
    JsonVariant *v = static_cast<JsonVariant *>(malloc(container_size(n)));
    if (!v)
        return nullptr;
    *v = json_record(type);
    v->n_ref = 1;
    v->n_elements = n;
    return v;
}

// Expects a string. The result points into the key's record or value, or to a text of the program,
// and lives no longer than that.
static const char *key_text(JsonVariant *key) {
    key = json_variant_followed(key);
    return json_variant_is_constant_text(key) ? constant_text_of(key) : key->text();
}

// To be called when the last element has been counted. An element of depth 2048 has given its
// container 2049, which is refused here.
int json_container_complete(JsonVariant *container) {
    if (container->depth > JSON_DEPTH_MAX)
        return -ELNRNG;
    if (container->type != JSON_VARIANT_OBJECT)
        return 0;
    JsonVariant *key = container->elements();
    // Compares neighbouring keys; n_elements counts keys and values, so a single pair is passed
    // without a comparison. Equal keys clear the mark as well: a sorted object has no duplicates,
    // and find_key() may search it by halves.
    for (size_t i = 2; i < container->n_elements; i += 2, key += 2)
        if (strcmp(key_text(key), key_text(key + 2)) >= 0) {
            container->sorted = container->normalized = false;
            break;
        }
    return 0;
}

// The count takes the place of the index, as both share a union. The record must therefore not be
// marked as an element, or json_variant_ref() would look for a container before it.
static JsonVariant *standalone(const JsonVariant &record) {
    JsonVariant *v = static_cast<JsonVariant *>(malloc(sizeof(JsonVariant)));
    if (v) {
        *v = record;
        v->n_ref = 1;
    }
    return v;
}

int json_variant_from_record(JsonVariant **ret, JsonVariant *record) {
    // Without a position nothing is lost by using a constant or the value referred to, whose
    // reference passes to the caller. Otherwise the record itself goes onto the heap. When that
    // fails, what it holds still belongs to the caller.
    if (!record->has_position()) {
        JsonVariant *v = json_variant_formalize(record);
        *ret = v == record ? TRY_NEW(standalone(*record)) : v;
        return 0;
    }
    JsonVariant *const v = json_variant_followed(record);
    if (v != record && json_variant_is_regular(v)) {
        // The value already says the same about its position, so the record's hold on the source
        // is one too many.
        if (v->source == record->source && v->line == record->line && v->column == record->column) {
            json_source_unref(record->source);
            *ret = v;
            return 0;
        }
        // A value that was made for this record alone can bear the position itself.
        if (v->n_ref == 1 && !v->has_position()) {
            v->line = record->line;
            v->column = record->column;
            v->source = record->source;
            *ret = v;
            return 0;
        }
    }
    *ret = TRY_NEW(standalone(*record));
    return 0;
}

// A bigger block; the old one keeps no secrets.
static JsonVariant *grow_container(JsonVariant *v, size_t size) {
    // Looks at the marks inside this block only. Longer texts lie in blocks of their own, which
    // don't move.
    bool secret = v->sensitive;
    for (size_t i = 0; i < v->n_elements && !secret; i++)
        secret = v->elements()[i].sensitive;
    // realloc() may move the block and leave its old bytes behind, which is acceptable only
    // without secrets. Either way a failure keeps the old block intact.
    if (!secret)
        return static_cast<JsonVariant *>(realloc(static_cast<void *>(v), size));

    void *grown = malloc(size);
    if (!grown)
        return nullptr;
    memcpy(grown, v, container_size(v->n_elements));
    erase_and_free(v);
    return static_cast<JsonVariant *>(grown);
}

// The array must be a record on the heap, not the constant for an empty one. On success it owns
// what the record holds; after an error that remains with the caller.
int json_array_take(JsonVariant **array, JsonVariant *record) {
    JsonVariant *v = *array;
    const size_t n = v->n_elements, size = container_size(n + 1);
    if (size == SIZE_MAX)
        return -ENOMEM;
    // Asks for twice the size needed, so that few appends have to move the block. With 3 elements
    // a fourth needs 5 * 32 = 160 bytes; 320 are requested, enough for 9 elements.
    if (malloc_usable_size(v) < size)
        *array = v = TRY_NEW(grow_container(v, size * 2));

    void *place = expand_to_usable(v, malloc_usable_size(v));
    memcpy(static_cast<char *>(place) + container_size(n), record, sizeof(JsonVariant));
    // Tested before the element is counted: the bytes copied behind the last element then don't
    // belong to the array, and its depth is unchanged.
    if (record->depth >= JSON_DEPTH_MAX)
        return -ELNRNG;
    json_container_count(v, v->elements() + n, n);
    v->n_elements++;
    return 0;
}

static int new_from_record(JsonVariant **ret, JsonVariant record) {
    return json_variant_from_record(ret, &record);
}

// A null text gives the JSON null, and SIZE_MAX as the length means up to the NUL. An empty text
// becomes a constant, so that memory is needed only for the others.
int json_variant_new_stringn(JsonVariant **ret, const char *text, size_t length) {
    check_return(ret, -EINVAL);
    if (!text) {
        check_return(length == 0 || length == SIZE_MAX, -EINVAL);
        *ret = JSON_VARIANT_CONST_NULL;
        return 0;
    }
    // A given length must not include a NUL, because the stored text is read up to its first one
    // and would lose the rest.
    if (length == SIZE_MAX)
        length = strlen(text);
    else if (memchr(text, 0, length))
        return -EINVAL;
    if (length == 0) {
        *ret = JSON_VARIANT_CONST_EMPTY_STRING;
        return 0;
    }
    if (!utf8_is_valid_n(text, length))
        return -EUCLEAN;
    *ret = TRY_NEW(text_new(text, length));
    return 0;
}

// The caller can only mark the value: the text on the way to it is erased in any case.
static int new_from_encoded(JsonVariant **ret, OwnedSecret text) {
    // No text means that the encoder had no memory.
    return text ? json_variant_new_stringn(ret, text.get(), SIZE_MAX) : -ENOMEM;
}

int json_variant_new_base64(JsonVariant **ret, const void *bytes, size_t length) {
    check_return(ret && (bytes || length == 0), -EINVAL);
    OwnedSecret text;
    if (const ssize_t r = base64mem(bytes, length, Out(text)); r < 0)
        return static_cast<int>(r);
    return new_from_encoded(ret, static_cast<OwnedSecret &&>(text));
}

int json_variant_new_base32hex(JsonVariant **ret, const void *bytes, size_t length) {
    check_return(ret && (bytes || length == 0), -EINVAL);
    return new_from_encoded(ret, OwnedSecret(base32hexmem(bytes, length, false)));
}

int json_variant_new_hex(JsonVariant **ret, const void *bytes, size_t length) {
    check_return(ret && (bytes || length == 0), -EINVAL);
    return new_from_encoded(ret, OwnedSecret(hexmem(bytes, length)));
}

int json_variant_new_octescape(JsonVariant **ret, const void *bytes, size_t length) {
    check_return(ret && (bytes || length == 0), -EINVAL);
    return new_from_encoded(ret, OwnedSecret(octescape(static_cast<const char *>(bytes), length)));
}

int json_variant_new_id128(JsonVariant **ret, cv_id128_t id) {
    // The temporary that holds the characters lives until the end of the full expression, long
    // enough for them to be copied.
    return json_variant_new_stringn(ret, id128_text(id).text, SIZE_MAX);
}

int json_variant_new_uuid(JsonVariant **ret, cv_id128_t id) {
    return json_variant_new_stringn(ret, id128_uuid_text(id).text, SIZE_MAX);
}

// 0 becomes a constant without memory of its own; other numbers get a record on the heap.
int json_variant_new_integer(JsonVariant **ret, int64_t value) {
    check_return(ret, -EINVAL);
    return new_from_record(ret, json_record(value));
}

int json_variant_new_unsigned(JsonVariant **ret, uint64_t value) {
    check_return(ret, -EINVAL);
    return new_from_record(ret, json_record(value));
}

// Infinities and NaN become the JSON null. Positive and negative zero both end as the one constant
// for a real 0.
int json_variant_new_real(JsonVariant **ret, double value) {
    check_return(ret, -EINVAL);
    return new_from_record(ret, json_record(value));
}

int json_variant_new_boolean(JsonVariant **ret, bool value) {
    check_return(ret, -EINVAL);
    *ret = value ? JSON_VARIANT_CONST_TRUE : JSON_VARIANT_CONST_FALSE;
    return 0;
}

int json_variant_new_null(JsonVariant **ret) {
    check_return(ret, -EINVAL);
    *ret = JSON_VARIANT_CONST_NULL;
    return 0;
}

// Makes a container whose elements a function writes one by one.
template <typename Write>
static int fill_container(JsonVariant **ret, JsonVariantType type, size_t n, Write write) {
    // Containers on the heap have at least one element; empty ones are constants, and the function
    // isn't called for them.
    if (n == 0) {
        *ret = type == JSON_VARIANT_ARRAY ? JSON_VARIANT_CONST_EMPTY_ARRAY : JSON_VARIANT_CONST_EMPTY_OBJECT;
        return 0;
    }
    OwnedJson v(TRY_NEW(container_allocate(type, n)));
    for (size_t i = 0; i < n; i++) {
        const int r = write(v->elements() + i, i);
        if (r < 0) {
            // The owner releases the container on return and goes by n_elements. If the element at
            // index 3 fails, the three before it are given up and the uninitialized ones are left
            // untouched.
            v->n_elements = i; // the rest was never written
            return r;
        }
        // Has to follow the writing, which replaces the whole record: the index and the mark as an
        // element would be lost, and the depth isn't known earlier.
        json_container_count(v.get(), v->elements() + i, i);
    }
    TRY(json_container_complete(v.get()));
    *ret = v.release();
    return 0;
}

// The container takes references of its own, so the caller keeps those it has. A null handle
// becomes a JSON null.
int json_variant_new_array(JsonVariant **ret, JsonVariant *const elements[], size_t n) {
    check_return(ret && (elements || n == 0), -EINVAL);
    return fill_container(ret, JSON_VARIANT_ARRAY, n, [&](JsonVariant *element, size_t i) {
        *element = json_variant_record(elements[i]);
        return 0;
    });
}

int json_variant_new_array_bytes(JsonVariant **ret, const void *bytes, size_t n) {
    check_return(ret && (bytes || n == 0), -EINVAL);
    return fill_container(ret, JSON_VARIANT_ARRAY, n, [&](JsonVariant *element, size_t i) {
        *element = json_record(uint64_t{static_cast<const uint8_t *>(bytes)[i]});
        return 0;
    });
}

int json_variant_new_array_strv(JsonVariant **ret, const char *const *texts) {
    check_return(ret, -EINVAL);
    return fill_container(ret, JSON_VARIANT_ARRAY, strv_length(texts), [&](JsonVariant *element, size_t i) {
        const size_t length = strlen(texts[i]);
        // json_text_record() doesn't check its text, so invalid UTF-8 has to be stopped here.
        return utf8_is_valid_n(texts[i], length) ? json_text_record(element, texts[i], length) : -EUCLEAN;
    });
}

// The number covers keys and values together and must be even. Duplicate keys are accepted, but
// they leave the object unsorted.
int json_variant_new_object(JsonVariant **ret, JsonVariant *const keys_and_values[], size_t n) {
    check_return(ret && (keys_and_values || n == 0) && n % 2 == 0, -EINVAL);
    return fill_container(ret, JSON_VARIANT_OBJECT, n, [&](JsonVariant *element, size_t i) {
        // Even places hold the keys. key_text() relies on them being strings.
        if (i % 2 == 0 && !json_variant_is_string(keys_and_values[i]))
            return -EINVAL;
        *element = json_variant_record(keys_and_values[i]);
        return 0;
    });
}

// Between an element and its container lie as many records as its index says: the one with index 2
// is 3 records behind the container.
static JsonVariant *container_of_element(JsonVariant *element) { return element - element->index - 1; }

JsonVariant *json_variant_ref(JsonVariant *v) {
    if (!json_variant_is_regular(v))
        return v;
    // An element lies in its container's block and has an index where the count would be. Counting
    // the container instead keeps the whole block while somebody holds the element.
    JsonVariant *holder = v->is_embedded ? container_of_element(v) : v;
    check(holder->n_ref > 0 && holder->n_ref < UINT_MAX);
    holder->n_ref++;
    return v;
}

// Gives up what a value holds, and erases it when it or its container is sensitive.
static void release_contents(JsonVariant *v, bool sensitive) {
    if (v->source)
        json_source_unref(v->source);
    sensitive |= v->sensitive;
    if (v->is_reference) {
        // The mark has to be set before the reference is given up, as that may free the value at
        // once. If others still hold it, it is erased when the last of them lets go.
        if (sensitive)
            json_variant_sensitive(v->reference);
        json_variant_unref(v->reference);
        return;
    }
    size_t size = sizeof(JsonVariant);
    if (v->is_container()) {
        JsonVariant *element = v->elements();
        // An element that is a container here is an empty one, and the records behind it are its
        // neighbours, so none are visited. Elements with nothing to give up or erase are skipped.
        for (size_t i = v->is_embedded ? 0 : v->n_elements; i > 0; i--, element++)
            if (sensitive | element->is_reference | element->sensitive | !!element->source)
                release_contents(element, sensitive);
    } else if (v->type == JSON_VARIANT_STRING && !v->is_embedded && sensitive)
        size = offsetof(JsonVariant, short_text) + strlen(v->text()) + 1;
    // Comes last, because the number of elements and the length of the text are read from these
    // bytes. explicit_bzero() isn't optimized away, though the memory may be freed right
    // afterwards.
    if (sensitive)
        explicit_bzero(static_cast<void *>(v), size);
}

void json_record_release(JsonVariant *record) {
    record->is_embedded = true; // it is as long as an element
    // The record's own mark decides whether it is erased. Its memory stays with the caller.
    release_contents(record, false);
}

// For an element this gives up a reference to its container. Elements may lead back here through
// release_contents(), so calls nest as deeply as the values do; the depth limit bounds that.
JsonVariant *json_variant_unref(JsonVariant *v) {
    if (!json_variant_is_regular(v))
        return nullptr;
    if (v->is_embedded)
        v = container_of_element(v);
    check(v->n_ref > 0);
    if (--v->n_ref == 0) {
        release_contents(v, false);
        free(v);
    }
    return nullptr;
}

// Frees the array of handles too, which must come from malloc().
void json_variant_unref_many(JsonVariant **array, size_t n) {
    check(array || n == 0);
    for (size_t i = 0; i < n; i++)
        json_variant_unref(array[i]);
    free(array);
}

JsonVariantType json_variant_type(JsonVariant *v) {
    const uintptr_t handle = reinterpret_cast<uintptr_t>(v);
    // The table covers the handles from 0 to 9, with 0 as the null handle of invalid type. Of the
    // rest, even ones are records and odd ones are texts. A reference has the type of its value,
    // so it needn't be followed.
    if (handle < ELEMENTSOF(constant_types))
        return constant_types[handle];
    return json_variant_is_regular(v) ? v->type : JSON_VARIANT_STRING;
}

// JSON_VARIANT_NUMBER is missing on purpose: it is a type to ask for, which
// json_variant_has_type() answers itself.
static bool is_number(JsonVariantType type) {
    return type == JSON_VARIANT_INTEGER || type == JSON_VARIANT_UNSIGNED || type == JSON_VARIANT_REAL;
}

// A number also has the other numeric types that can hold it without loss: 3.0 counts as integer
// and unsigned, 2.5 only as real, and -1 not as unsigned.
bool json_variant_has_type(JsonVariant *v, JsonVariantType type) {
    v = json_variant_followed(v);
    if (!v)
        return false;
    const JsonVariantType own = json_variant_type(v);
    if (own == type)
        return true;
    if (!is_number(own))
        return false;
    if (type == JSON_VARIANT_NUMBER || !json_variant_is_regular(v))
        return type == JSON_VARIANT_NUMBER || is_number(type); // the constants are all 0
    if (type == JSON_VARIANT_REAL)
        return own == JSON_VARIANT_INTEGER ? fits_real(v->integer) : fits_real(v->unsigned_integer);
    // Equal types were answered above, so what isn't a real here is the other kind of whole
    // number. Both share their bytes, and the comparison excludes the values that they read
    // differently.
    if (type == JSON_VARIANT_INTEGER)
        return own == JSON_VARIANT_REAL ? json_real_fits_integer(v->real) : v->unsigned_integer <= INT64_MAX;
    if (type == JSON_VARIANT_UNSIGNED)
        return own == JSON_VARIANT_REAL ? json_real_fits_unsigned(v->real) : v->integer >= 0;
    return false;
}

static bool is_blank(JsonVariant *v, JsonVariantType container) {
    const JsonVariantType type = json_variant_type(v);
    // The type is compared first, since json_variant_elements() would report a value that is no
    // container.
    return !v || type == JSON_VARIANT_NULL || (type == container && json_variant_elements(v) == 0);
}
bool json_variant_is_blank_object(JsonVariant *v) { return is_blank(v, JSON_VARIANT_OBJECT); }
bool json_variant_is_blank_array(JsonVariant *v) { return is_blank(v, JSON_VARIANT_ARRAY); }

// Reduces booleans, zeros, nulls and empty values to their constants, so that handles can be
// compared instead of contents. The position in the text is lost by this; callers that need it
// must look at the original handle. No reference is added.
JsonVariant *json_variant_formalize(JsonVariant *v) {
    v = json_variant_followed(v);
    if (json_variant_is_constant_text(v))
        return *constant_text_of(v) ? v : JSON_VARIANT_CONST_EMPTY_STRING;
    if (!json_variant_is_regular(v))
        return v;
    switch (v->type) {
    case JSON_VARIANT_STRING:
        return *v->text() ? v : JSON_VARIANT_CONST_EMPTY_STRING;
    case JSON_VARIANT_INTEGER:
        return v->integer ? v : JSON_VARIANT_CONST_ZERO_INTEGER;
    case JSON_VARIANT_UNSIGNED:
        return v->unsigned_integer ? v : JSON_VARIANT_CONST_ZERO_UNSIGNED;
    case JSON_VARIANT_REAL:
        // Negative zero compares equal to 0 and is reduced as well.
        return v->real != 0 ? v : JSON_VARIANT_CONST_ZERO_REAL;
    case JSON_VARIANT_BOOLEAN:
        return v->boolean ? JSON_VARIANT_CONST_TRUE : JSON_VARIANT_CONST_FALSE;
    case JSON_VARIANT_ARRAY:
        return v->n_elements ? v : JSON_VARIANT_CONST_EMPTY_ARRAY;
    case JSON_VARIANT_OBJECT:
        return v->n_elements ? v : JSON_VARIANT_CONST_EMPTY_OBJECT;
    default:
        return JSON_VARIANT_CONST_NULL;
    }
}

const char *json_variant_string(JsonVariant *v) {
    v = json_variant_followed(v);
    if (!v)
        return nullptr;
    // This handle is a small number and no address, so the text has to come from elsewhere.
    if (v == JSON_VARIANT_CONST_EMPTY_STRING)
        return "";
    if (json_variant_is_constant_text(v))
        return constant_text_of(v);
    // The pointer leads into the value, and for a short element into its container's block. It is
    // valid while that is held.
    if (json_variant_is_regular(v) && v->type == JSON_VARIANT_STRING)
        return v->text();
    log_debug("Non-string JSON variant requested as string, returning NULL.");
    return nullptr;
}

bool json_variant_boolean(JsonVariant *v) {
    v = json_variant_formalize(v);
    // After the reduction a boolean is one of these two, so comparing handles is enough.
    if (v == JSON_VARIANT_CONST_TRUE || v == JSON_VARIANT_CONST_FALSE)
        return v == JSON_VARIANT_CONST_TRUE;
    log_debug("Non-boolean JSON variant requested as boolean, returning false.");
    return false;
}

// The three zeros, which all numeric accessors read as 0.
static bool is_zero(const JsonVariant *v) {
    return v == JSON_VARIANT_CONST_ZERO_INTEGER || v == JSON_VARIANT_CONST_ZERO_UNSIGNED ||
           v == JSON_VARIANT_CONST_ZERO_REAL;
}

// A number's record, NULL for 0 and for values that aren't numbers; those are reported.
static JsonVariant *number_or_zero(JsonVariant *v, const char *complaint) {
    // Zeros in records become constants here, and a record that comes out holds a number other
    // than 0. The callers answer 0 or false for NULL and can't tell a zero from a wrong type.
    v = json_variant_formalize(v);
    if (is_zero(v))
        return nullptr;
    if (json_variant_is_regular(v) && is_number(v->type))
        return v;
    if (complaint)
        log_debug("%s", complaint);
    return nullptr;
}

int64_t json_variant_integer(JsonVariant *v) {
    v = number_or_zero(v, "Non-integer JSON variant requested as integer, returning 0.");
    if (!v)
        return 0;
    if (v->type == JSON_VARIANT_INTEGER)
        return v->integer;
    if (v->type == JSON_VARIANT_UNSIGNED) {
        // Up to INT64_MAX both types have the same bytes, so the signed member gives the number
        // unchanged.
        if (v->unsigned_integer <= INT64_MAX)
            return v->integer;
        log_debug("Unsigned integer %" PRIu64 " requested as signed integer and out of range, returning 0.",
                  v->unsigned_integer);
        return 0;
    }
    // 3.0 gives 3, while 2.5 and 2^63 are reported and give 0.
    if (json_real_fits_integer(v->real))
        return static_cast<int64_t>(v->real);
    log_debug("Real %g requested as integer, and cannot be converted losslessly, returning 0.", v->real);
    return 0;
}

uint64_t json_variant_unsigned(JsonVariant *v) {
    v = number_or_zero(v, "Non-integer JSON variant requested as unsigned, returning 0.");
    if (!v)
        return 0;
    if (v->type == JSON_VARIANT_UNSIGNED)
        return v->unsigned_integer;
    if (v->type == JSON_VARIANT_INTEGER) {
        // Numbers from 0 up have the same bytes as unsigned ones; negative ones are out of range.
        if (v->integer >= 0)
            return v->unsigned_integer;
        log_debug("Signed integer %" PRIi64 " requested as unsigned integer and out of range, returning 0.",
                  v->integer);
        return 0;
    }
    if (json_real_fits_unsigned(v->real))
        return static_cast<uint64_t>(v->real);
    log_debug("Real %g requested as unsigned integer, and cannot be converted losslessly, returning 0.",
              v->real);
    return 0;
}

// Values that aren't numbers give 0 without a message, as no complaint is passed on.
double json_variant_real(JsonVariant *v) {
    v = number_or_zero(v, nullptr);
    if (!v)
        return 0;
    if (v->type == JSON_VARIANT_REAL)
        return v->real;
    if (v->type == JSON_VARIANT_INTEGER) {
        // Beyond 2^53 not every integer has a double: 9007199254740992 is converted,
        // 9007199254740993 gives 0.
        if (fits_real(v->integer))
            return static_cast<double>(v->integer);
        log_debug("Signed integer %" PRIi64
                  " requested as real, and cannot be converted losslessly, returning 0.",
                  v->integer);
        return 0;
    }
    if (fits_real(v->unsigned_integer))
        return static_cast<double>(v->unsigned_integer);
    log_debug("Unsigned integer %" PRIu64
              " requested as real, and cannot be converted losslessly, returning 0.",
              v->unsigned_integer);
    return 0;
}

bool json_variant_is_negative(JsonVariant *v) {
    v = number_or_zero(v, "Non-integer JSON variant tested for negativity, returning false.");
    // Unsigned numbers can't be negative, and a negative zero has already been reduced to 0.
    return v &&
           (v->type == JSON_VARIANT_REAL ? v->real < 0 : v->type == JSON_VARIANT_INTEGER && v->integer < 0);
}

// The record of a container that may have elements. Other values than containers are reported.
static JsonVariant *container_or_null(JsonVariant *v, bool object_only, const char *complaint) {
    v = json_variant_followed(v);
    // Null handles and empty containers have no elements and are no mistake, so they pass without
    // a message. An empty array is reported where an object is required.
    if (!v || v == JSON_VARIANT_CONST_EMPTY_OBJECT || (v == JSON_VARIANT_CONST_EMPTY_ARRAY && !object_only))
        return nullptr;
    if (json_variant_is_regular(v) && (object_only ? v->type == JSON_VARIANT_OBJECT : v->is_container()))
        return v;
    log_debug("%s", complaint);
    return nullptr;
}

// For an object keys and values are both counted: one pair gives 2.
size_t json_variant_elements(JsonVariant *v) {
    v = container_or_null(v, false,
                          "Number of elements in non-array/non-object JSON variant requested, returning 0.");
    return v ? v->n_elements : 0;
}

// What is handed out for an element: itself where it knows its place in a text.
static JsonVariant *reduced(JsonVariant *element) {
    return element->has_position() ? element : json_variant_formalize(element);
}

// In an object even indexes give keys and odd ones values. An index past the end gives NULL
// without a message. The result is borrowed: it needs json_variant_ref() to outlive the container.
JsonVariant *json_variant_by_index(JsonVariant *v, size_t index) {
    v = container_or_null(v, false,
                          "Element in non-array/non-object JSON variant requested by index, returning NULL.");
    return v && index < v->n_elements ? reduced(v->elements() + index) : nullptr;
}

// Finds the key's element, or NULL.
static JsonVariant *find_key(JsonVariant *object, const char *key) {
    JsonVariant *const elements = object->elements();
    const size_t n = object->n_elements / 2;
    // Without order the keys are compared from the front, so the first of several equal ones is
    // found.
    if (!object->sorted) {
        for (size_t i = 0; i < n; i++)
            if (strcmp(key, key_text(elements + 2 * i)) == 0)
                return elements + 2 * i;
        return nullptr;
    }
    // Needs the order that json_container_complete() has verified, with the same strcmp(). The key
    // lies within [low, high) if it exists: of "a", "b", "c" the search for "c" looks at 1, then
    // at 2.
    for (size_t low = 0, high = n; low < high;) {
        const size_t middle = (low + high) / 2;
        const int order = strcmp(key, key_text(elements + 2 * middle));
        if (order == 0)
            return elements + 2 * middle;
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return nullptr;
}

JsonVariant *json_variant_by_key_full(JsonVariant *v, const char *key, JsonVariant **ret_key) {
    JsonVariant *found = nullptr;
    if (key)
        v = container_or_null(v, true,
                              "Element in non-object JSON variant requested by key, returning NULL.");
    if (key && v)
        found = find_key(v, key);
    if (ret_key)
        *ret_key = found ? reduced(found) : nullptr;
    // The value lies right behind its key. A JSON null is returned as its constant, so NULL means
    // that there is no such key.
    return found ? reduced(found + 1) : nullptr;
}

JsonVariant *json_variant_by_key(JsonVariant *v, const char *key) {
    return json_variant_by_key_full(v, key, nullptr);
}

int json_variant_unbase64(JsonVariant *v, void **ret, size_t *ret_size) {
    // json_variant_string() would give NULL for another type, which must not reach the decoder.
    if (!json_variant_is_string(v))
        return -EINVAL;
    return unbase64mem_full(json_variant_string(v), SIZE_MAX, false, ret, ret_size);
}

int json_variant_unhex(JsonVariant *v, void **ret, size_t *ret_size) {
    if (!json_variant_is_string(v))
        return -EINVAL;
    return unhexmem_full(json_variant_string(v), SIZE_MAX, false, ret, ret_size);
}

// Follows a reference and marks the value itself. Constants are shared and hold nothing to erase,
// so they stay unmarked. A small value is copied into a container together with its mark; setting
// it afterwards doesn't reach that copy.
void json_variant_sensitive(JsonVariant *v) {
    v = json_variant_formalize(v);
    if (json_variant_is_regular(v))
        v->sensitive = true;
}

// Answers for this value alone; json_variant_holds_secrets() looks into the elements too.
bool json_variant_is_sensitive(JsonVariant *v) {
    v = json_variant_formalize(v);
    return json_variant_is_regular(v) && v->sensitive;
}

bool json_variant_holds_secrets(JsonVariant *v) {
    v = json_variant_followed(v);
    if (!json_variant_is_regular(v))
        return false;
    if (v->sensitive)
        return true;
    // An embedded container is empty, and the records behind it belong to the container around it.
    if (v->is_container() && !v->is_embedded)
        for (size_t i = 0; i < v->n_elements; i++)
            if (json_variant_holds_secrets(v->elements() + i))
                return true;
    return false;
}

// Reads the handle as it is, without following it, because a reference has its own position. The
// name belongs to the source and lives as long as something holds that. Constants give NULL and 0.
int json_variant_get_source(JsonVariant *v, const char **ret_source, unsigned *ret_line,
                            unsigned *ret_column) {
    check_return(v, -EINVAL);
    const bool regular = json_variant_is_regular(v);
    if (ret_source)
        *ret_source = regular && v->source ? v->source->name : nullptr;
    if (ret_line)
        *ret_line = regular ? v->line : 0;
    if (ret_column)
        *ret_column = regular ? v->column : 0;
    return 0;
}

// Constants and references to containers carry the answer along.
bool json_variant_is_sorted(JsonVariant *v) { return !json_variant_is_regular(v) || v->sorted; }
// Stricter than being sorted, which concerns an object's own keys: an unsorted object in an array
// clears this mark of the array, but not the other. A real with a fraction clears it as well.
bool json_variant_is_normalized(JsonVariant *v) { return !json_variant_is_regular(v) || v->normalized; }
