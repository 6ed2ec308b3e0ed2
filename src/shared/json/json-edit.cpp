/*
 * Compares JSON values and changes containers, mostly by building a new one and swapping it in. An
 * editing function collects handles of the members or elements that stay, adds the new ones, makes
 * a container from the list and passes it to replace(). That is the last step, so an error on the
 * way leaves the variable alone. Sorting and normalizing follow the same path with a qsort()
 * before the new container is made. Only appending to an array without other holders may work in
 * place.
 */
#include "shared/json/json-edit.h"

#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "shared/json/json-value-internal.h"

#include <stdlib.h>
#include <utility>

namespace {

// Handles for a container in the making. Those that were made for it alone are kept until it stands.
class Handles {
public:
    explicit Handles(size_t capacity) : handles_(allocate<JsonVariant *>(capacity)) {}
    explicit operator bool() const { return static_cast<bool>(handles_); }
    // Nothing is checked against the capacity, so each caller must ask for the largest number it
    // could add. The handles are borrowed without a reference, so the container they came from has
    // to live until the new one is made.
    void add(JsonVariant *v) { handles_[n_++] = v; }
    void add_pair(JsonVariant *object, size_t index) {
        add(json_variant_by_index(object, index));
        add(json_variant_by_index(object, index + 1));
    }
    size_t size() const { return n_; }
    JsonVariant **begin() { return handles_.get(); }

private:
    OwnedBlock<JsonVariant *> handles_;
    size_t n_ = 0;
};

} // namespace

// What is made of a secret is one, too.
static void inherit_secrecy(const OwnedJson &made, JsonVariant *from) {
    if (json_variant_is_sensitive(from))
        json_variant_sensitive(made.get());
}

// Puts a new value into the variable.
static void replace(JsonVariant **v, OwnedJson value) {
    // The old value has to be there still when its secrecy is read, so the reference to it is
    // dropped only afterwards.
    inherit_secrecy(value, *v);
    json_variant_unref(*v);
    *v = value.release();
}

namespace {

struct Member {
    const char *key;
    JsonVariant *value;
    // Settles the order of repeated keys, as qsort() need not keep equal items in their order.
    size_t position;
};

} // namespace

// In the order of the keys, and of the object where a key is repeated.
static OwnedBlock<Member> members_by_key(JsonVariant *object) {
    const size_t n = json_variant_elements(object) / 2;
    OwnedBlock<Member> members(allocate<Member>(n));
    if (!members)
        return members;
    for (size_t i = 0; i < n; i++)
        members[i] = {json_variant_string(json_variant_by_index(object, 2 * i)),
                      json_variant_by_index(object, 2 * i + 1), i};
    qsort(members.get(), n, sizeof(Member), [](const void *a, const void *b) {
        const auto *x = static_cast<const Member *>(a), *y = static_cast<const Member *>(b);
        const int order = strcmp(x->key, y->key);
        return order ? order : (x->position > y->position) - (x->position < y->position);
    });
    return members;
}

// Both have the same number of members.
static bool objects_equal(JsonVariant *a, JsonVariant *b) {
    const size_t n = json_variant_elements(a);
    // With the keys in order on both sides, equal objects agree index by index, so one pass over
    // keys and values is enough.
    if (json_variant_is_sorted(a) && json_variant_is_sorted(b)) {
        for (size_t i = 0; i < n; i++)
            if (!json_variant_equal(json_variant_by_index(a, i), json_variant_by_index(b, i)))
                return false;
        return true;
    }
    const OwnedBlock<Member> ours = members_by_key(a), theirs = members_by_key(b);
    if (!ours || !theirs)
        return false; // when memory is short nothing can be shown to be equal
    // Each member of b matches once. Those that did stand in front.
    for (size_t i = 0; i < n / 2; i++) {
        // Both blocks are ordered by key, so a partner for ours[i] can only lie at i or later,
        // among entries with the same key. With a:1, a:2 against a:2, a:1, the first round passes
        // over a:2 at 0 and finds a:1 at 1. After the swap a:2 stands at 1, where the second round
        // looks.
        size_t match = i;
        while (match < n / 2 && strcmp(theirs[match].key, ours[i].key) == 0 &&
               !json_variant_equal(ours[i].value, theirs[match].value))
            match++;
        if (match == n / 2 || strcmp(theirs[match].key, ours[i].key) != 0)
            return false;
        // The swap stays among entries of one key, so the order that later rounds count on is
        // kept.
        std::swap(theirs[i], theirs[match]);
    }
    return true;
}

// The type of a decides: b must be readable as that type, and both are then read with the same
// accessor. Containers are compared recursively, arrays in their order.
bool json_variant_equal(JsonVariant *a, JsonVariant *b) {
    a = json_variant_formalize(a);
    b = json_variant_formalize(b);
    if (a == b)
        return true;
    const JsonVariantType type = json_variant_type(a);
    if (!a || !json_variant_has_type(b, type))
        return false;

    switch (type) {
    case JSON_VARIANT_STRING:
        return strcmp(json_variant_string(a), json_variant_string(b)) == 0;
    case JSON_VARIANT_INTEGER:
        return json_variant_integer(a) == json_variant_integer(b);
    case JSON_VARIANT_UNSIGNED:
        return json_variant_unsigned(a) == json_variant_unsigned(b);
    case JSON_VARIANT_REAL:
        return json_variant_real(a) == json_variant_real(b);
    case JSON_VARIANT_ARRAY:
    case JSON_VARIANT_OBJECT:
        break;
    default:
        return false; // equal booleans and nulls have equal handles
    }
    const size_t n = json_variant_elements(a);
    // Has to come before objects_equal(), which takes the count from a and uses it for both.
    if (n != json_variant_elements(b))
        return false;
    if (type == JSON_VARIANT_OBJECT)
        return objects_equal(a, b);
    for (size_t i = 0; i < n; i++)
        if (!json_variant_equal(json_variant_by_index(a, i), json_variant_by_index(b, i)))
            return false;
    return true;
}

JsonVariant *json_variant_find(JsonVariant *array, JsonVariant *value) {
    if (!json_variant_is_array(array))
        return nullptr;
    for (JsonVariant *element : json_elements(array))
        if (json_variant_equal(element, value))
            return element;
    return nullptr;
}

int json_variant_append_array(JsonVariant **v, JsonVariant *element) {
    check(v && element);
    if (json_variant_is_blank_array(*v)) {
        OwnedJson array;
        TRY(json_variant_new_array(Out(array), &element, 1));
        replace(v, static_cast<OwnedJson &&>(array));
        return 0;
    }
    if (!json_variant_is_array(*v))
        return -EINVAL;

    // What the record refers to shows whether the element lies in the array.
    if (json_variant_n_ref(*v) == 1 && !(*v)->is_reference) {
        // Holding the element raises the count of the record it lives in. If that is this array,
        // the count goes from 1 to 2 and the copy below is made instead, since growing could move
        // the memory that element points into.
        const OwnedJson held(json_variant_ref(element));
        if (json_variant_n_ref(*v) == 1) {
            JsonVariant record = json_variant_record(element);
            const int r = json_array_take(v, &record);
            // After a success the array has taken over the record. After a failure it is still
            // ours to release.
            if (r < 0)
                json_record_release(&record);
            return r;
        }
    }

    const size_t n = json_variant_elements(*v);
    Handles elements = TRY_NEW(Handles(n + 1));
    for (JsonVariant *old : json_elements(*v))
        elements.add(old);
    elements.add(element);
    OwnedJson array;
    TRY(json_variant_new_array(Out(array), elements.begin(), elements.size()));
    replace(v, static_cast<OwnedJson &&>(array));
    return 0;
}

int json_variant_append_array_nodup(JsonVariant **v, JsonVariant *element) {
    check(v && element);
    return json_variant_find(*v, element) ? 0 : json_variant_append_array(v, element);
}

int json_variant_filter(JsonVariant **v, const char *const *keys) {
    check(v);
    if (json_variant_is_blank_object(*v))
        return 0;
    if (!json_variant_is_object(*v))
        return -EINVAL;
    if (strv_is_empty(keys))
        return 0;

    const size_t n = json_variant_elements(*v);
    Handles kept = TRY_NEW(Handles(n));
    for (size_t i = 0; i < n; i += 2)
        if (!strv_contains(keys, json_variant_string(json_variant_by_index(*v, i))))
            kept.add_pair(*v, i);
    // Keys and values are counted singly: with 6 elements and 4 kept, (6 - 4) / 2 = 1 member was
    // removed.
    const size_t n_removed = (n - kept.size()) / 2;
    if (n_removed == 0)
        return 0;
    OwnedJson object;
    TRY(json_variant_new_object(Out(object), kept.begin(), kept.size()));
    replace(v, static_cast<OwnedJson &&>(object));
    return static_cast<int>(n_removed);
}

int json_variant_set_field(JsonVariant **v, const char *field, JsonVariant *value) {
    check(v && field);
    const bool blank = json_variant_is_blank_object(*v);
    if (!blank && !json_variant_is_object(*v))
        return -EINVAL;

    const size_t n = blank ? 0 : json_variant_elements(*v);
    // Two places more than the old object, in case no member had the name. Otherwise some stay
    // unused, and members.size() gives the true number.
    Handles members = TRY_NEW(Handles(n + 2));
    for (size_t i = 0; i < n; i += 2)
        if (strcmp(json_variant_string(json_variant_by_index(*v, i)), field) != 0)
            members.add_pair(*v, i);
    OwnedJson key, object;
    TRY(json_variant_new_string(Out(key), field));
    members.add(key.get());
    members.add(value);
    TRY(json_variant_new_object(Out(object), members.begin(), members.size()));
    replace(v, static_cast<OwnedJson &&>(object));
    return 1;
}

// Makes the value, lends it to json_variant_set_field() and drops its own reference on return,
// whether that worked or not. The setters for numbers and string vectors do the same.
int json_variant_set_field_string(JsonVariant **v, const char *field, const char *value) {
    OwnedJson made;
    TRY(json_variant_new_string(Out(made), value));
    return json_variant_set_field(v, field, made.get());
}

int json_variant_set_field_integer(JsonVariant **v, const char *field, int64_t value) {
    OwnedJson made;
    TRY(json_variant_new_integer(Out(made), value));
    return json_variant_set_field(v, field, made.get());
}

int json_variant_set_field_unsigned(JsonVariant **v, const char *field, uint64_t value) {
    OwnedJson made;
    TRY(json_variant_new_unsigned(Out(made), value));
    return json_variant_set_field(v, field, made.get());
}

int json_variant_set_field_boolean(JsonVariant **v, const char *field, bool value) {
    return json_variant_set_field(v, field, value ? JSON_VARIANT_CONST_TRUE : JSON_VARIANT_CONST_FALSE);
}

int json_variant_set_field_strv(JsonVariant **v, const char *field, const char *const *values) {
    OwnedJson made;
    TRY(json_variant_new_array_strv(Out(made), values));
    return json_variant_set_field(v, field, made.get());
}

// Members of *v that more doesn't name come first, then those of more in its order: a:1, b:2
// merged with b:3, c:4 gives a:1, b:3, c:4.
int json_variant_merge_object(JsonVariant **v, JsonVariant *more) {
    check(v);
    const bool blank = json_variant_is_blank_object(*v);
    if (!blank && !json_variant_is_object(*v))
        return -EINVAL;
    if (json_variant_is_blank_object(more))
        return 0;
    if (!json_variant_is_object(more))
        return -EINVAL;
    if (blank) {
        replace(v, OwnedJson(json_variant_ref(more)));
        return 1;
    }

    const size_t n = json_variant_elements(*v), n_more = json_variant_elements(more);
    size_t total;
    if (!add_fits(n, n_more, &total))
        return -ENOMEM;
    Handles members = TRY_NEW(Handles(total));
    for (size_t i = 0; i < n; i += 2)
        if (!json_variant_by_key(more, json_variant_string(json_variant_by_index(*v, i))))
            members.add_pair(*v, i);
    for (size_t i = 0; i < n_more; i += 2)
        members.add_pair(more, i);
    OwnedJson object;
    TRY(json_variant_new_object(Out(object), members.begin(), members.size()));
    // replace() carries over the secrecy of the old value only, so that of more has to be passed
    // on here.
    inherit_secrecy(object, more);
    replace(v, static_cast<OwnedJson &&>(object));
    return 1;
}

int json_variant_strv(JsonVariant *v, char ***ret) {
    check(ret);
    const bool none = !v || json_variant_is_null(v);
    if (!none && !json_variant_is_array(v))
        return -EINVAL;

    const size_t n = none ? 0 : json_variant_elements(v);
    bool sensitive = json_variant_is_sensitive(v);
    // The extra place is for the null pointer at the end. As the memory starts zeroed, the vector
    // also ends properly when the loop stops halfway and the copies have to be freed.
    OwnedStrings texts(TRY_NEW(allocate_zeroed<char *>(n + 1)));
    for (size_t i = 0; i < n; i++) {
        JsonVariant *element = json_variant_by_index(v, i);
        // Gathered along the way, so one secret element is enough to have the copies made so far
        // erased on an error.
        sensitive |= json_variant_is_sensitive(element);
        const bool is_text = json_variant_is_string(element);
        texts[i] = is_text ? strdup(json_variant_string(element)) : nullptr;
        if (!texts[i]) {
            if (sensitive)
                strv_free_erase(texts.release());
            return is_text ? -ENOMEM : -EINVAL;
        }
    }
    *ret = texts.release();
    return 0;
}

// Texts are ordered by their bytes. If either value isn't a text the addresses decide, which gives
// an order without meaning.
int json_cmp_strings(JsonVariant *const *a, JsonVariant *const *b) {
    if (json_variant_is_string(*a) && json_variant_is_string(*b))
        return strcmp(json_variant_string(*a), json_variant_string(*b));
    const uintptr_t x = reinterpret_cast<uintptr_t>(*a), y = reinterpret_cast<uintptr_t>(*b);
    return (x > y) - (x < y);
}

static int compare_keys(const void *a, const void *b) {
    return json_cmp_strings(static_cast<JsonVariant *const *>(a), static_cast<JsonVariant *const *>(b));
}

int json_variant_sort(JsonVariant **v) {
    check(v);
    if (json_variant_is_sorted(*v))
        return 0;
    const size_t n = json_variant_elements(*v);
    Handles members = TRY_NEW(Handles(n));
    for (size_t i = 0; i < n; i += 2)
        members.add_pair(*v, i);
    // Each item is a pair of handles, so a value moves along with its key: b:1, a:2 makes 4
    // handles, sorted as 2 items.
    qsort(members.begin(), n / 2, 2 * sizeof(JsonVariant *), compare_keys);
    OwnedJson object;
    TRY(json_variant_new_object(Out(object), members.begin(), n));
    inherit_secrecy(object, *v);
    // The keys were just put in order, so an object that still doesn't count as sorted has a key
    // twice. The variable hasn't been touched yet.
    if (!json_variant_is_sorted(object.get()))
        return -ENOTUNIQ;
    replace(v, static_cast<OwnedJson &&>(object));
    return 1;
}

int json_variant_normalize(JsonVariant **v) {
    check(v);
    if (json_variant_is_normalized(*v))
        return 0;
    const bool object = json_variant_is_object(*v);
    if (!object && !json_variant_is_array(*v))
        return -EMEDIUMTYPE;

    const size_t n = json_variant_elements(*v);
    JsonVariant **elements = TRY_NEW(allocate<JsonVariant *>(n));
    size_t n_held = 0;
    // Runs on every return below and reads n_held at that moment, so n_held must be the number of
    // slots that own a reference.
    OnExit let_go([&] { json_variant_unref_many(elements, n_held); });
    for (; n_held < n; n_held++) {
        // Each slot owns a reference, unlike those in Handles, because the call below may replace
        // what the slot holds and then drops the old value.
        elements[n_held] = json_variant_ref(json_variant_by_index(*v, n_held));
        const int r = json_variant_normalize(elements + n_held);
        if (r < 0) {
            // This slot owns a reference already, but the return skips the increment of the loop.
            // Without this step the reference would be left over.
            n_held++;
            return r;
        }
    }
    // Arrays stay as they are, since their order is part of their value.
    if (object)
        qsort(elements, n / 2, 2 * sizeof(JsonVariant *), compare_keys);
    OwnedJson made;
    TRY(object ? json_variant_new_object(Out(made), elements, n)
               : json_variant_new_array(Out(made), elements, n));
    inherit_secrecy(made, *v);
    if (!json_variant_is_normalized(made.get()))
        return -ENOTUNIQ;
    replace(v, static_cast<OwnedJson &&>(made));
    return 1;
}
