#pragma once
// Containers in the making: those that are open, and the elements that were collected for them so far.
#include "shared/json/json-value-internal.h"

// What may come next.
enum JsonExpect : unsigned char {
    EXPECT_TOPLEVEL,
    EXPECT_END,
    EXPECT_OBJECT_FIRST_KEY,
    EXPECT_OBJECT_NEXT_KEY,
    EXPECT_OBJECT_COLON,
    EXPECT_OBJECT_VALUE,
    EXPECT_OBJECT_COMMA,
    EXPECT_ARRAY_FIRST_ELEMENT,
    EXPECT_ARRAY_NEXT_ELEMENT,
    EXPECT_ARRAY_COMMA,
    EXPECT_ARRAY_ELEMENT, // these two: while a value is built
    EXPECT_OBJECT_KEY,
};

struct JsonLevel {
    JsonExpect expect = EXPECT_TOPLEVEL;
    unsigned line_before = 0, column_before = 0; // of the opening bracket
    size_t n_suppress = 0;                       // how many items are still to be left out, SIZE_MAX: all
    size_t first = 0;                            // where its elements begin
};

class JsonStack {
public:
    JsonStack() = default;
    JsonStack(const JsonStack &) = delete;
    ~JsonStack();

    JsonLevel level; // the innermost one

    // Goes into a container. -ELNRNG: no valid value is nested as deeply.
    int open(const JsonLevel &container);
    // Adds an element to the innermost container, which takes over what the record holds; a failure releases
    // it.
    int add(const JsonVariant &record) {
        if (n_ == capacity_) [[unlikely]]
            if (const int r = grow(); r < 0) {
                release_copy(record);
                return r;
            }
        secret_ |= record.sensitive;
        elements_[n_++] = record;
        return 0;
    }
    static void release_copy(JsonVariant record) { json_record_release(&record); }
    // Ends the innermost container and makes a record of it.
    int close(JsonVariantType type, JsonVariant *ret);
    // Hands out the value when everything is closed.
    int finish(JsonVariant **ret);

private:
    int grow();

    JsonLevel *outer_ = nullptr;
    size_t n_outer_ = 0;
    JsonVariant *elements_ = nullptr;
    size_t n_ = 0, capacity_ = 0;
    bool secret_ = false; // some element was one
};
