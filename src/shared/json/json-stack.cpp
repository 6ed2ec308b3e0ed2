#include "shared/json/json-stack.h"

#include "fundamental/check.h"
#include "fundamental/result.h"

JsonStack::~JsonStack() {
    for (size_t i = 0; i < n_; i++)
        json_record_release(elements_ + i);
    if (has_top_)
        json_record_release(&top_);
    if (secret_)
        erase_and_free(elements_);
    else
        free(elements_);
    free(outer_);
}

bool JsonStack::grow() {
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
    if (!bigger)
        return false;
    elements_ = static_cast<JsonVariant *>(bigger);
    capacity_ = capacity;
    return true;
}

int JsonStack::open(JsonVariantType type, const JsonLevel &container) {
    // An innermost container without elements adds no depth.
    if (n_outer_ > JSON_DEPTH_MAX)
        return -ELNRNG;
    if (n_ == capacity_ && !grow())
        return -ENOMEM;
    TRY_NEW(greedy_append(outer_, n_outer_, level));
    elements_[n_++] = json_record(type);
    level = container;
    level.first = n_;
    return 0;
}

void JsonStack::drop() {
    n_ = level.first - 1;
    level = outer_[--n_outer_];
}

int JsonStack::close(JsonVariant **ret_element) {
    JsonVariant *container = elements_ + level.first - 1;
    const size_t size = (n_ - level.first + 1) * sizeof(JsonVariant);
    JsonVariant record = json_record(container->type);
    container->n_elements = n_ - level.first;
    if (container->n_elements > 0) {
        TRY(json_container_complete(container));
        if (n_outer_ == 1 && !secret_) {
            // Nothing else lies in the block, so it becomes the container's own.
            void *fitted = realloc(static_cast<void *>(elements_), size);
            if (fitted)
                container = static_cast<JsonVariant *>(fitted);
            elements_ = nullptr;
            n_ = capacity_ = 0;
        } else
            container = static_cast<JsonVariant *>(TRY_NEW(memdup(container, size)));
        container->n_ref = 1;
        record = json_reference_record(container);
    }
    drop();
    JsonVariant *element = place(); // there is room, since the container had taken some
    *element = record;
    placed(element);
    *ret_element = element;
    return 0;
}

int JsonStack::finish(JsonVariant **ret) {
    check(n_outer_ == 0 && has_top_);
    TRY(json_variant_from_record(ret, &top_));
    has_top_ = false;
    return 0;
}
