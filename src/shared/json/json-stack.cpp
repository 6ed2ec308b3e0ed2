#include "shared/json/json-stack.h"

#include "fundamental/check.h"
#include "fundamental/result.h"

JsonStack::~JsonStack() {
    for (size_t i = 0; i < n_; i++)
        json_record_release(elements_ + i);
    if (secret_)
        erase_and_free(elements_);
    else
        free(elements_);
    free(outer_);
}

int JsonStack::open(const JsonLevel &container) {
    // An innermost container without elements adds no depth.
    if (n_outer_ > JSON_DEPTH_MAX)
        return -ELNRNG;
    TRY_NEW(greedy_append(outer_, n_outer_, level));
    level = container;
    level.first = n_;
    return 0;
}

int JsonStack::grow() {
    const size_t capacity = capacity_ ? capacity_ * 2 : 16;
    void *bigger;
    if (secret_) {
        bigger = reallocarray(nullptr, capacity, sizeof(JsonVariant));
        if (bigger) {
            memcpy(bigger, elements_, n_ * sizeof(JsonVariant));
            erase_and_free(elements_);
        }
    } else
        bigger = reallocarray(elements_, capacity, sizeof(JsonVariant));
    elements_ = static_cast<JsonVariant *>(TRY_NEW(bigger));
    capacity_ = capacity;
    return 0;
}

int JsonStack::close(JsonVariantType type, JsonVariant *ret) {
    JsonVariant record = json_record(type);
    if (n_ > level.first) {
        JsonVariant *container;
        TRY(json_container_new(&container, type, elements_ + level.first, n_ - level.first));
        record = *container;
        record.is_reference = true;
        record.reference = container;
        n_ = level.first;
    }
    level = outer_[--n_outer_];
    *ret = record;
    return 0;
}

int JsonStack::finish(JsonVariant **ret) {
    check(n_outer_ == 0 && n_ == 1);
    TRY(json_variant_from_record(ret, elements_));
    n_ = 0;
    return 0;
}
