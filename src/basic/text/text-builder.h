#pragma once
// A text that is put together at its end, at constant cost for each byte.
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <string.h>

class TextBuilder {
public:
    [[nodiscard]] int add(const char *from, size_t length) {
        if (length_ + length >= room_) {
            if (!greedy_realloc(*InOut(text_), length_ + length + 1))
                return -ENOMEM;
            room_ = malloc_usable_size(text_.get());
        }
        memcpy_safe(text_.get() + length_, from, length);
        length_ += length;
        return 0;
    }
    [[nodiscard]] int add(const char *from) { return add(from, strlen(from)); }
    const char *text() const { return text_.get(); } // not ended yet
    size_t length() const { return length_; }

    // Hands the text over; NULL when memory is short.
    [[nodiscard]] char *release() {
        if (add(nullptr, 0) < 0)
            return nullptr;
        text_[length_] = 0;
        length_ = room_ = 0;
        return text_.release();
    }

private:
    OwnedString text_;
    size_t length_ = 0, room_ = 0;
};
