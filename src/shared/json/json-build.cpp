/*
 * Turns a flat list of variadic arguments into one JSON value. Builder reads a command number and
 * then the arguments that belong to it, and puts what they make on a stack whose current level
 * tells what may come next. Containers open and close levels until the outermost value is
 * complete. The arguments carry no types, so a command must read exactly what its macro passed,
 * even inside parts that are left out, or the reads after it go astray. The public functions wrap
 * one such run, and three of them edit an existing variant with its result.
 */
#include "shared/json/json-build.h"

#include "basic/collections/hash-containers.h"
#include "basic/net/ip-address.h"
#include "basic/net/link-address.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-read.h"
#include "shared/json/json-stack.h"

#include <sys/uio.h>

namespace {

// One Builder serves one build. The methods share the argument list, the stack and the last name,
// so the order of their calls is the order in which the arguments are read.
class Builder {
public:
    // Works on a copy of the list, which the destructor ends. The caller still has to end the list
    // passed in.
    explicit Builder(va_list arguments) { va_copy(arguments_, arguments); }
    // A memberwise copy would end a list that it never started with va_copy.
    Builder(const Builder &) = delete;
    ~Builder() { va_end(arguments_); }

    int build(JsonVariant **ret);

private:
    int step(int command);
    int begin(JsonVariantType type, JsonExpect expect);
    int end(JsonExpect expect);
    int pair(bool wanted);
    int value(int command);
    int whole_pair(int command);

    // Values of each kind. They read their arguments also when nothing is to be made.
    int text(const char *text, JsonVariant *ret);
    // A NULL name passes only where nothing is made; elsewhere text would turn it into a null
    // standing as the object's key.
    int key(const char *name, JsonVariant *ret) { return name || !wanted() ? text(name, ret) : -EINVAL; }
    int bytes(int (*make)(JsonVariant **ret, const void *bytes, size_t n), JsonVariant *ret);
    int environment(const char *const *pairs, JsonVariant *ret);
    int string_set(const Set *set, JsonVariant *ret);
    int callback(JsonVariant *ret);

    // Holds while the current level takes what is made. done counts n_suppress down, so the answer
    // may change with each item.
    bool wanted() { return stack_.level.n_suppress == 0; }
    // Adds what a command made, or counts it among what is left out.
    int done(size_t n_items, const JsonVariant *items);

    // A member, because a va_list handed to a function by value can't be relied on afterwards.
    // This way the methods move the same list on.
    va_list arguments_;
    JsonStack stack_;
    // Name from the latest JSON_BUILD_PAIR or JSON_BUILD_PAIR_IF, kept for a callback. It points
    // at the caller's text and is not a copy.
    const char *last_name_ = nullptr;
};

// Turns the handle that a constructor gives into a record.
template <typename... Arguments>
int record_of(JsonVariant *ret, int (*make)(JsonVariant **, Arguments...), Arguments... arguments) {
    // Holds the handle until the record is made and lets go of it on return.
    OwnedJson v;
    TRY(make(Out(v), arguments...));
    *ret = json_variant_record(v.get());
    return 0;
}

// Not a template, so a length of another integer type converts to size_t here.
int address_record(JsonVariant *ret, const void *bytes, size_t n) {
    return record_of(ret, json_variant_new_array_bytes, bytes, n);
}

// The list needs no end mark: the loop stops once the bottom level has got its one value, and
// whatever follows stays unread.
int Builder::build(JsonVariant **ret) {
    while (stack_.level.expect != EXPECT_END)
        TRY(step(va_arg(arguments_, int)));
    return stack_.finish(ret);
}

int Builder::step(int command) {
    switch (command) {
    case JSON_BUILD_ARRAY_BEGIN:
        return begin(JSON_VARIANT_ARRAY, EXPECT_ARRAY_ELEMENT);
    case JSON_BUILD_ARRAY_END:
        return end(EXPECT_ARRAY_ELEMENT);
    case JSON_BUILD_OBJECT_BEGIN:
        return begin(JSON_VARIANT_OBJECT, EXPECT_OBJECT_KEY);
    case JSON_BUILD_OBJECT_END:
        return end(EXPECT_OBJECT_KEY);
    case JSON_BUILD_PAIR:
        return pair(true);
    case JSON_BUILD_PAIR_IF:
        // The condition is taken here, ahead of the name that pair reads, as the macro passes them
        // in that order.
        return pair(va_arg(arguments_, int));
    default:
        // Commands for whole pairs have the highest numbers, so one comparison tells them from
        // values.
        return command >= JSON_BUILD_PAIR_UNSIGNED_NONZERO ? whole_pair(command) : value(command);
    }
}

// Takes over the items. While the level leaves things out they are only counted, not looked at or
// released. Callers may then pass nullptr, and must ask wanted() before they make anything that
// needs a release.
int Builder::done(size_t n_items, const JsonVariant *items) {
    size_t &n_suppress = stack_.level.n_suppress;
    if (n_suppress != 0) {
        // SIZE_MAX means the whole level and is not counted down. Any other count stops at 0: a
        // false JSON_BUILD_PAIR_IF sets 2, the name leaves 1, the value 0, and the next pair is
        // kept.
        if (n_suppress != SIZE_MAX)
            n_suppress -= n_items < n_suppress ? n_items : n_suppress;
        return 0;
    }
    for (size_t i = 0; i < n_items; i++) {
        JsonVariant *element = stack_.place();
        if (!element) {
            // Earlier items belong to the stack by now. The one that found no place and those
            // after it are released here.
            for (; i < n_items; i++) {
                JsonVariant lost = items[i];
                json_record_release(&lost);
            }
            return -ENOMEM;
        }
        *element = items[i];
        stack_.placed(element);
    }
    return 0;
}

// Checks that a value may stand here and moves the level on: an object wants a key again, an array
// stays as it is, and the top level is done.
static int after_value(JsonExpect *expect) {
    switch (*expect) {
    case EXPECT_TOPLEVEL:
        *expect = EXPECT_END;
        return 0;
    case EXPECT_OBJECT_VALUE:
        *expect = EXPECT_OBJECT_KEY;
        return 0;
    case EXPECT_ARRAY_ELEMENT:
        return 0;
    // A value came where a key is due, or after the end.
    default:
        return -EINVAL;
    }
}

// The outer level moves on first, because once the new one is open stack_.level is the inner one.
// Inside a part that is left out the new level gets SIZE_MAX, which passes on to containers at any
// depth.
int Builder::begin(JsonVariantType type, JsonExpect expect) {
    TRY(after_value(&stack_.level.expect));
    return stack_.open(type, {.expect = expect, .n_suppress = wanted() ? 0 : SIZE_MAX});
}

int Builder::end(JsonExpect expect) {
    // Also catches an object that ends between a key and its value, and an end of the wrong kind.
    if (stack_.level.expect != expect)
        return -EINVAL;
    if (wanted()) {
        JsonVariant *element;
        return stack_.close(&element);
    }
    // The inner level goes first, so that done works on the outer one, where the whole container
    // counts as a single item.
    stack_.drop();
    return done(1, nullptr);
}

int Builder::pair(bool wanted) {
    if (stack_.level.expect != EXPECT_OBJECT_KEY)
        return -EINVAL;
    last_name_ = va_arg(arguments_, const char *);
    stack_.level.expect = EXPECT_OBJECT_VALUE;
    // A level left out as a whole has to stay at SIZE_MAX, since adding 2 would wrap round to 1
    // and let later items in.
    if (!wanted && stack_.level.n_suppress != SIZE_MAX)
        stack_.level.n_suppress += 2; // the name and its value
    JsonVariant name;
    // Comes after the count is raised, so a NULL name is accepted when the condition is false.
    TRY(key(last_name_, &name));
    return done(1, &name);
}

// NULL becomes a JSON null, and text that is not valid UTF-8 ends the build with -EUCLEAN. In a
// part that is left out neither is looked at, and ret stays unset.
int Builder::text(const char *text, JsonVariant *ret) {
    if (!wanted())
        return 0;
    if (!text) {
        *ret = json_record(JSON_VARIANT_NULL);
        return 0;
    }
    const size_t length = strlen(text);
    return utf8_is_valid_n(text, length) ? json_text_record(ret, text, length) : -EUCLEAN;
}

// Pointer and size are read in the order of the macros, before the question whether they are
// needed.
int Builder::bytes(int (*make)(JsonVariant **ret, const void *bytes, size_t n), JsonVariant *ret) {
    const void *bytes = va_arg(arguments_, const void *);
    const size_t n = va_arg(arguments_, size_t);
    return wanted() ? record_of(ret, make, bytes, n) : 0;
}

// The list holds names and values in turn: "A", "1", "B", "2" gives the array ["A=1", "B=2"].
int Builder::environment(const char *const *pairs, JsonVariant *ret) {
    if (!wanted())
        return 0;
    OwnedStrings assignments;
    size_t n = 0;
    for (auto [name, value] : each_pair(pairs)) {
        OwnedString assignment = TRY_NEW(strjoin(name, "=", value));
        TRY(strv_consume_with_size(InOut(assignments), &n, assignment.release()));
    }
    // The template wants exactly the constructor's parameter type, so it is named here and the
    // argument converts to it.
    return record_of<const char *const *>(ret, json_variant_new_array_strv, assignments.get());
}

// Sorted, so the array does not depend on the order inside the hash table.
int Builder::string_set(const Set *set, JsonVariant *ret) {
    if (!wanted())
        return 0;
    OwnedBlock<void *> members;
    size_t n = 0;
    TRY(_hashmap_dump_sorted(set, Out(members), &n));
    // One zeroed place more than there are members, so the copied list ends with NULL: 3 members
    // take 4 places.
    OwnedBlock<const char *> texts = TRY_NEW(OwnedBlock<const char *>(allocate_zeroed<const char *>(n + 1)));
    memcpy_safe(texts.get(), members.get(), n * sizeof(char *));
    return record_of<const char *const *>(ret, json_variant_new_array_strv, texts.get());
}

int Builder::callback(JsonVariant *ret) {
    const JsonBuildCallback callback = va_arg(arguments_, JsonBuildCallback);
    void *userdata = va_arg(arguments_, void *);
    // The arguments are gone from the list by now, but the callback does not run for a part that
    // is left out, so its side effects stay out too.
    if (!wanted())
        return 0;
    OwnedJson v;
    if (callback)
        TRY(callback(Out(v), last_name_, userdata));
    // A further callback in the same array gets NULL and not the pair's name again.
    last_name_ = nullptr;
    *ret = json_variant_record(v.get());
    return 0;
}

int Builder::value(int command) {
    // A negative command is passed over: it takes no arguments and leaves what is expected next as
    // it was.
    if (command < 0)
        return 0;
    // Decided before the arguments are read, so a value in the wrong place fails without making a
    // record.
    TRY(after_value(&stack_.level.expect));
    JsonVariant record;
    switch (command) {
    case JSON_BUILD_STRING:
        TRY(text(va_arg(arguments_, const char *), &record));
        break;
    case JSON_BUILD_INTEGER:
        record = json_record(va_arg(arguments_, int64_t));
        break;
    case JSON_BUILD_UNSIGNED:
        record = json_record(va_arg(arguments_, uint64_t));
        break;
    case JSON_BUILD_REAL:
        record = json_record(va_arg(arguments_, double));
        break;
    case JSON_BUILD_BOOLEAN:
        record = json_record(va_arg(arguments_, int) != 0);
        break;
    case JSON_BUILD_NULL:
        record = json_record(JSON_VARIANT_NULL);
        break;
    case JSON_BUILD_VARIANT: {
        JsonVariant *v = va_arg(arguments_, JsonVariant *);
        if (wanted())
            record = json_variant_record(v);
        break;
    }
    case JSON_BUILD_VARIANT_ARRAY: {
        JsonVariant *const *elements = va_arg(arguments_, JsonVariant **);
        const size_t n = va_arg(arguments_, size_t);
        if (wanted())
            TRY(record_of(&record, json_variant_new_array, elements, n));
        break;
    }
    case JSON_BUILD_LITERAL: { // bad text is an error in any case
        const char *json = va_arg(arguments_, const char *);
        OwnedJson v;
        if (json)
            TRY(json_parse(json, {}, Out(v)));
        // When it isn't wanted, the parsed value goes away with v.
        if (wanted())
            record = json_variant_record(v.get());
        break;
    }
    case JSON_BUILD_STRV: {
        const char *const *texts = va_arg(arguments_, const char *const *);
        if (wanted())
            TRY(record_of(&record, json_variant_new_array_strv, texts));
        break;
    }
    case JSON_BUILD_STRV_ENV_PAIRS:
        TRY(environment(va_arg(arguments_, const char *const *), &record));
        break;
    case JSON_BUILD_BASE64:
        TRY(bytes(json_variant_new_base64, &record));
        break;
    case JSON_BUILD_IOVEC_BASE64: {
        const iovec *vector = va_arg(arguments_, const iovec *);
        // The vector is read below even when nothing is wanted, so NULL is not allowed behind a
        // false condition either. The same holds for the ids and the hardware address further
        // down.
        check(vector);
        // iov_base is a void *, while record_of needs the very type of the constructor's
        // parameter, hence this variable.
        const void *bytes = vector->iov_base;
        if (wanted())
            TRY(record_of(&record, json_variant_new_base64, bytes, vector->iov_len));
        break;
    }
    case JSON_BUILD_BASE32HEX:
        TRY(bytes(json_variant_new_base32hex, &record));
        break;
    case JSON_BUILD_HEX:
        TRY(bytes(json_variant_new_hex, &record));
        break;
    case JSON_BUILD_OCTESCAPE:
        TRY(bytes(json_variant_new_octescape, &record));
        break;
    case JSON_BUILD_ID128:
    case JSON_BUILD_UUID: {
        const cv_id128_t *id = va_arg(arguments_, const cv_id128_t *);
        check(id);
        if (wanted())
            TRY(record_of(&record,
                          command == JSON_BUILD_UUID ? json_variant_new_uuid : json_variant_new_id128, *id));
        break;
    }
    case JSON_BUILD_BYTE_ARRAY:
        TRY(bytes(json_variant_new_array_bytes, &record));
        break;
    case JSON_BUILD_HW_ADDR: {
        const hw_addr_data *address = va_arg(arguments_, const hw_addr_data *);
        check(address);
        if (wanted())
            TRY(address_record(&record, address->bytes, address->length));
        break;
    }
    case JSON_BUILD_STRING_SET:
        TRY(string_set(va_arg(arguments_, const Set *), &record));
        break;
    // Only JSON_BUILD_CALLBACK gets here: step keeps back the container and pair commands, and the
    // other values have cases above.
    default:
        TRY(callback(&record));
    }
    return done(1, &record);
}

// Here the value itself decides whether there is a pair. Leaving it out needs no count in
// n_suppress, since name and value are read in one go and the level expects a key before and
// after.
int Builder::whole_pair(int command) {
    // Numbers past the last command, and the gap at 33 behind JSON_BUILD_PAIR_VARIANT_NONNULL, do
    // nothing and take no arguments.
    if (command > JSON_BUILD_PAIR_HW_ADDR_NONNULL || command == JSON_BUILD_PAIR_VARIANT_NONNULL + 1)
        return 0;
    if (stack_.level.expect != EXPECT_OBJECT_KEY)
        return -EINVAL;
    const char *const name = va_arg(arguments_, const char *);

    // The value, or the bytes that become its array.
    JsonVariant value;
    // Stays null for kinds that make their value inside the switch. The address kinds set it and
    // get their array after the switch.
    const void *bytes = nullptr;
    size_t n_bytes = 0;
    bool present = false;
    switch (command) {
    case JSON_BUILD_PAIR_UNSIGNED_NONZERO:
    case JSON_BUILD_PAIR_FINITE_USEC: {
        const uint64_t number = va_arg(arguments_, uint64_t);
        // 0 is left out as a plain number but kept as a time; with UINT64_MAX it is the other way
        // round.
        present = number != (command == JSON_BUILD_PAIR_FINITE_USEC ? UINT64_MAX : 0);
        value = json_record(number);
        break;
    }
    case JSON_BUILD_PAIR_STRING_NONEMPTY: {
        const char *text = va_arg(arguments_, const char *);
        present = !is_empty(text);
        // The local text hides the method of that name, hence the this below.
        if (present)
            TRY(this->text(text, &value));
        break;
    }
    case JSON_BUILD_PAIR_STRV_NONEMPTY: {
        const char *const *texts = va_arg(arguments_, const char *const *);
        present = !strv_is_empty(texts);
        if (present && wanted())
            TRY(record_of(&value, json_variant_new_array_strv, texts));
        break;
    }
    case JSON_BUILD_PAIR_VARIANT_NONNULL: {
        JsonVariant *v = va_arg(arguments_, JsonVariant *);
        // A NULL pointer and a variant that holds null both leave the pair out.
        present = v && !json_variant_is_null(v);
        if (present && wanted())
            value = json_variant_record(v);
        break;
    }
    case JSON_BUILD_PAIR_IN4_ADDR_NONNULL: {
        const in_addr *address = va_arg(arguments_, const in_addr *);
        present = address && !in4_addr_is_null(address);
        bytes = address;
        n_bytes = sizeof(*address);
        break;
    }
    case JSON_BUILD_PAIR_IN6_ADDR_NONNULL: {
        const in6_addr *address = va_arg(arguments_, const in6_addr *);
        present = address && !in6_addr_is_null(address);
        bytes = address;
        n_bytes = sizeof(*address);
        break;
    }
    case JSON_BUILD_PAIR_IN_ADDR_NONNULL: {
        const in_addr_union *address = va_arg(arguments_, const in_addr_union *);
        const int family = va_arg(arguments_, int);
        // Only a plain 0 counts as present. A negative result leaves the pair out, and the
        // family's size is then not asked for.
        present = address && in_addr_is_null(family, address) == 0;
        bytes = address;
        n_bytes = present ? FAMILY_ADDRESS_SIZE(family) : 0;
        break;
    }
    case JSON_BUILD_PAIR_ETHER_ADDR_NONNULL: {
        const ether_addr *address = va_arg(arguments_, const ether_addr *);
        // An address made of zero bytes alone counts as absent.
        present = address && !memeqbyte(0, address, sizeof(*address));
        bytes = address;
        n_bytes = sizeof(*address);
        break;
    }
    default: {
        const hw_addr_data *address = va_arg(arguments_, const hw_addr_data *);
        present = address && !memeqbyte(0, address->bytes, address->length);
        if (present) {
            bytes = address->bytes;
            n_bytes = address->length;
        }
    }
    }
    if (!present || !wanted())
        return 0;
    // Past the return above a set pointer belongs to a present address, so its bytes can be read.
    if (bytes)
        TRY(address_record(&value, bytes, n_bytes));

    JsonVariant items[2];
    // The level is known to be wanted here, so a NULL name gives -EINVAL.
    const int r = key(name, &items[0]);
    if (r < 0) {
        // done is not reached on this path, so the finished value has to be released here.
        // Otherwise done takes over both items, also when it fails.
        json_record_release(&value);
        return r;
    }
    items[1] = value;
    return done(2, items);
}

} // namespace

// Builder reads a copy, so the caller's list is not moved on.
int json_buildv(JsonVariant **ret, va_list arguments) {
    check_return(ret, -EINVAL);
    return Builder(arguments).build(ret);
}

int json_build(JsonVariant **ret, ...) {
    va_list arguments;
    va_start(arguments, ret);
    const int r = json_buildv(ret, arguments);
    va_end(arguments);
    return r;
}

// Only the arguments after field describe the new value. If building it fails, *v is left as it
// was, and value lets go of its result on either path.
int json_variant_set_fieldb(JsonVariant **v, const char *field, ...) {
    OwnedJson value;
    va_list arguments;
    va_start(arguments, field);
    const int r = json_buildv(Out(value), arguments);
    va_end(arguments);
    return r < 0 ? r : json_variant_set_field(v, field, value.get());
}

// The arguments are built into a complete value first, so an error in them is returned before the
// merge touches *v.
int json_variant_merge_objectb(JsonVariant **v, ...) {
    OwnedJson value;
    va_list arguments;
    va_start(arguments, v);
    const int r = json_buildv(Out(value), arguments);
    va_end(arguments);
    return r < 0 ? r : json_variant_merge_object(v, value.get());
}

// The arguments build one value, which is appended as such; a failed build leaves *v alone.
int json_variant_append_arrayb(JsonVariant **v, ...) {
    OwnedJson value;
    va_list arguments;
    va_start(arguments, v);
    const int r = json_buildv(Out(value), arguments);
    va_end(arguments);
    return r < 0 ? r : json_variant_append_array(v, value.get());
}
