#pragma once
// Walks a signature with all the containers in it, for calls that append or read values one after the other.
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-message.h"
#include "libcorvane/cv-bus/bus-signature.h"

class TypeWalk {
public:
    explicit TypeWalk(const char *types) { levels_[0] = {types, strlen(types), NO_ARRAY}; }

    // Whether the present container has no more values: leave it then.
    bool container_done() const {
        return at_->n_elements == 0 || (at_->n_elements == NO_ARRAY && at_->length == 0);
    }
    // False when no container was open.
    bool type_stack_pop() {
        if (at_ == levels_)
            return false;
        --at_;
        return true;
    }

    // The next type. Inside of an array it stays for the elements that follow.
    char next() {
        type_ = at_->types;
        if (at_->n_elements != NO_ARRAY)
            --at_->n_elements;
        else
            skip(1);
        return *type_;
    }

    // The contents of the container whose type came last, for the calls that open or enter one.
    int measure_array() {
        TRY(signature_element_length(type_ + 1, &length_));
        return copy_contents(length_);
    }
    int measure_members() {
        TRY(signature_element_length(type_, &length_));
        if (length_ < 2)
            return -ERANGE;
        return copy_contents(length_ -= 2);
    }
    const char *contents() const { return contents_; }

    // Into the container that was measured, or into a variant.
    int enter_array(unsigned n_elements) {
        skip_outside_array(length_);
        return type_stack_push({type_ + 1, length_, n_elements});
    }
    int enter_members() {
        skip_outside_array(length_ + 1);
        return type_stack_push({type_ + 1, length_, NO_ARRAY});
    }
    int enter_variant(const char *types) { return type_stack_push({types, strlen(types), NO_ARRAY}); }

private:
    static constexpr size_t NO_ARRAY = SIZE_MAX;
    struct Level {
        const char *types;
        size_t length, n_elements;
    };

    void skip(size_t n) {
        at_->types += n;
        at_->length -= n;
    }
    void skip_outside_array(size_t n) {
        if (at_->n_elements == NO_ARRAY)
            skip(n);
    }
    int type_stack_push(Level inner) {
        if (at_ == levels_ + BUS_CONTAINER_DEPTH)
            return -EINVAL;
        *++at_ = inner;
        return 0;
    }
    int copy_contents(size_t length) {
        if (length > BUS_SIGNATURE_LENGTH_MAX)
            return -EINVAL;
        memcpy(contents_, type_ + 1, length);
        contents_[length] = 0;
        return 0;
    }

    Level *at_ = levels_; // the present container
    const char *type_ = nullptr;
    size_t length_ = 0;
    char contents_[BUS_SIGNATURE_LENGTH_MAX + 1];
    Level levels_[BUS_CONTAINER_DEPTH + 1];
};
