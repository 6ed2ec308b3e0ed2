#pragma once
// Names of enumeration values, written once as a table. An owner declares the lookups in its header,
//     DECLARE_NAMES(job_mode, JobMode);
// and defines them in its source; a value without a name doesn't compile there:
//     constexpr NameTable<JobMode, _JOB_MODE_MAX> job_modes{{{JOB_FAIL, "fail"}, {JOB_REPLACE, "replace"}}};
//     DEFINE_NAMES(job_mode, JobMode, job_modes);
#include "fundamental/text-basics.h"

#include <errno.h>

void a_value_has_two_names(); // not constexpr: the compiler's complaint bears its name

// Names for the values from 0 up to, but without, the given end; in any order.
template <typename Value, auto end> class NameTable {
public:
    struct Entry {
        Value value;
        const char *name;
    };

    template <size_t count> consteval NameTable(const Entry (&entries)[count]) {
        for (const Entry &entry : entries) {
            if (names_[static_cast<size_t>(entry.value)])
                a_value_has_two_names();
            names_[static_cast<size_t>(entry.value)] = entry.name;
        }
    }

    static constexpr size_t size = static_cast<size_t>(end);
    constexpr bool complete() const {
        for (const char *name : names_)
            if (!name)
                return false;
        return true;
    }

    // The name, NULL for a value without one.
    constexpr const char *name(Value value) const {
        const long index = static_cast<long>(value);
        return index >= 0 && static_cast<size_t>(index) < size ? names_[index] : nullptr;
    }
    // The value, or -EINVAL.
    Value value(const char *name) const {
        return static_cast<Value>(string_table_lookup(names_, size, name));
    }
    constexpr const char *const *names() const { return names_; }

private:
    const char *names_[size] = {};
};

CV_API_BEGIN
// What the functions of DEFINE_NAMES_OR_NUMBERS have in common: names for some values, numbers for the rest.
int name_or_number_to_string_alloc(const char *const *names, size_t length, int value, int max, char **ret);
int name_or_number_from_string(const char *const *names, size_t length, const char *text, int max);
// "yes" and its likes stand for one value, "no" and its likes for 0.
int name_or_boolean_from_string(const char *const *names, size_t length, const char *text, int yes_value);
CV_API_END

// For headers, inside CV_API_BEGIN where others need them. A value can be -EINVAL: give the enumeration an
// int base.
#define DECLARE_NAMES(prefix, Type)                                                                          \
    const char *prefix##_to_string(Type value);                                                              \
    Type prefix##_from_string(const char *name)

#define DECLARE_NAMES_OR_NUMBERS(prefix, Type)                                                               \
    int prefix##_to_string_alloc(Type value, char **ret);                                                    \
    Type prefix##_from_string(const char *text);                                                             \
    bool prefix##_is_valid(Type value)

// For sources.
#define DEFINE_NAMES(prefix, Type, table)                                                                    \
    static_assert((table).complete(), "every value of " #Type " needs a name");                              \
    DEFINE_NAMES_WITH_GAPS(prefix, Type, table)

#define DEFINE_NAMES_WITH_GAPS(prefix, Type, table)                                                          \
    const char *prefix##_to_string(Type value) { return (table).name(value); }                               \
    Type prefix##_from_string(const char *name) { return (table).value(name); }                              \
    static_assert(static_cast<Type>(-EINVAL) < static_cast<Type>(0), #Type " needs a signed base")

#define DEFINE_NAMES_OR_BOOLEAN(prefix, Type, table, yes_value)                                              \
    static_assert((table).complete(), "every value of " #Type " needs a name");                              \
    const char *prefix##_to_string(Type value) { return (table).name(value); }                               \
    Type prefix##_from_string(const char *text) {                                                            \
        return static_cast<Type>(                                                                            \
            name_or_boolean_from_string((table).names(), (table).size, text, yes_value));                    \
    }                                                                                                        \
    static_assert(static_cast<Type>(-EINVAL) < static_cast<Type>(0), #Type " needs a signed base")

#define DEFINE_NAMES_OR_NUMBERS(prefix, Type, table, max)                                                    \
    bool prefix##_is_valid(Type value) { return value >= 0 && value <= (max); }                              \
    int prefix##_to_string_alloc(Type value, char **ret) {                                                   \
        return name_or_number_to_string_alloc((table).names(), (table).size, value, max, ret);               \
    }                                                                                                        \
    Type prefix##_from_string(const char *text) {                                                            \
        return static_cast<Type>(name_or_number_from_string((table).names(), (table).size, text, max));      \
    }                                                                                                        \
    static_assert(static_cast<Type>(-EINVAL) < static_cast<Type>(0), #Type " needs a signed base")
