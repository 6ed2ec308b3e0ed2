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
    size_t first = 0;                            // where its elements begin; 0: outside of all containers
};

// A record for each open container is followed by those of its elements, as in a finished one.
class JsonStack {
public:
    JsonStack() = default;
    JsonStack(const JsonStack &) = delete;
    ~JsonStack();

    JsonLevel level; // the innermost one

    // Goes into a container. -ELNRNG: no valid value is nested as deeply.
    int open(JsonVariantType type, const JsonLevel &container);
    // Ends it: the finished container is an element of the one around it.
    int close(JsonVariant **ret_element);
    // Leaves it and forgets it.
    void drop();

    // Where the next element of the innermost container is to be written; NULL when memory is short.
    JsonVariant *place() {
        if (level.first == 0)
            return &top_;
        return n_ < capacity_ || grow() ? elements_ + n_ : nullptr;
    }
    // Takes it over, with what it holds.
    void placed(JsonVariant *element) {
        secret_ |= element->sensitive;
        if (level.first == 0) {
            has_top_ = true;
            return;
        }
        json_container_count(elements_ + level.first - 1, element, n_ - level.first);
        n_++;
    }

    // Hands out the value when everything is closed.
    int finish(JsonVariant **ret);

private:
    bool grow();

    JsonLevel *outer_ = nullptr;
    size_t n_outer_ = 0;
    JsonVariant *elements_ = nullptr;
    size_t n_ = 0, capacity_ = 0;
    JsonVariant top_;
    bool has_top_ = false;
    bool secret_ = false; // some element was one
};
